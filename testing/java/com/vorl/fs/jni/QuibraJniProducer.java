package com.vorl.fs.jni;

/** Sends records to the topics of streams. The library calls the methods named `handle...`. */
public class QuibraJniProducer {
  static { System.loadLibrary("vorlclient"); }

  /**
   * Returns 0 without a cluster, or if the user can't be resolved. A null user means the process's
   * own.
   */
  public native long OpenProducer(String clientid, int rpcTimeout, boolean hardMount,
      boolean parallelFlushersPerPartition, long bufferMaxSize, long bufferMaxMillis,
      long metadataMaxAgeMillis, String producerDefaultStreamName, VorlUserInfo userInfo);
  /** Returns after the last callback, unless a callback calls it. */
  public native void CloseProducer(long clntPtr);

  /**
   * `topicKeyValue` holds each record's topic, key and value, and `offsets` where each of these
   * ends. A feed id of -1 leaves the partition to the library. `ctxs` must stay as it is until all
   * its records have been called back; the other arrays are copied. Returns 0, or EINVAL if it has
   * sent nothing.
   */
  public native int Send(long clntPtr, long producerId, byte[] topicKeyValue, int topicKeyValueSz,
      int[] offsets, int[] feedids, QuibraProducerResult[] ctxs, int numrecords);
  public native int Flush(long clntPtr);

  /** Returns the number of partitions, or a negated error code. */
  public native int GetTopicInfo(long clntPtr, String streamTopicName);
  public native String GetDefaultClusterPath(long clntPtr);

  /** Only the first `count` elements of the arrays are in use. */
  protected void handleJniCallbacks(
      int count, long[] offsets, QuibraProducerResult[] results, int partition, int error) {
    for (int i = 0; i < count; i++) results[i].done(error, partition, offsets[i]);
  }

  /** Called for records that were sent without an open producer. */
  protected void handleJniCallbacks(
      long[] offsets, QuibraProducerResult[] results, int partition, int error) {
    handleJniCallbacks(offsets.length, offsets, results, partition, error);
  }

  /**
   * Tells of topics that the library has read again, with the number of partitions that they had
   * before, or has forgotten, with 0. `names` holds the topics' names one after the other.
   */
  protected void handleJniTopicMetadata(String names, int[] lengths, int[] partitions, int count) {}
}
