package com.vorl.fs.jni;

/** Sends records to the topics of streams. The library calls the methods that handle things. */
public class QuibraJniProducer {
  static { System.loadLibrary("vorlclient"); }

  /** 0 without a cluster, or if the user can't be resolved. Null is the process's user. */
  public native long OpenProducer(String clientid, int rpcTimeout, boolean hardMount,
      boolean parallelFlushersPerPartition, long bufferMaxSize, long bufferMaxMillis,
      long metadataMaxAgeMillis, String producerDefaultStreamName, VorlUserInfo userInfo);
  /** Returns after the last callback, unless it is called in one. */
  public native void CloseProducer(long clntPtr);

  /**
   * The bytes hold each record's topic, key and value, and `offsets` where these three end. A feed
   * id of -1 leaves the partition to the library. `ctxs` must stay as it is until all its records
   * have been called back; the other arrays are copied. 0, or EINVAL with nothing sent.
   */
  public native int Send(long clntPtr, long producerId, byte[] topicKeyValue, int topicKeyValueSz,
      int[] offsets, int[] feedids, QuibraProducerResult[] ctxs, int numrecords);
  public native int Flush(long clntPtr);

  /** The number of partitions, or a negated error code. */
  public native int GetTopicInfo(long clntPtr, String streamTopicName);
  public native String GetDefaultClusterPath(long clntPtr);

  /** Of the arrays, `count` elements are in use. */
  protected void handleJniCallbacks(
      int count, long[] offsets, QuibraProducerResult[] results, int partition, int error) {
    for (int i = 0; i < count; i++) results[i].done(error, partition, offsets[i]);
  }

  /** For records that were sent without an open producer. */
  protected void handleJniCallbacks(
      long[] offsets, QuibraProducerResult[] results, int partition, int error) {
    handleJniCallbacks(offsets.length, offsets, results, partition, error);
  }

  /**
   * Topics that were read again, with the partitions that they had before, or that were forgotten,
   * with 0. Their names follow each other in one string.
   */
  protected void handleJniTopicMetadata(String names, int[] lengths, int[] partitions, int count) {}
}
