package com.vorl.fs.jni;

/**
 * Consumes the topics of streams. A method that returns an int returns 0 or an error code, unless
 * its comment says otherwise. Two arrays of one length name partitions: full names of topics, and
 * ids of partitions. Callbacks may be null, and run on any thread.
 */
public class QuibraJniListener {
  static { System.loadLibrary("vorlclient"); }

  public interface RebalanceCallback {
    void onPartitionsAssigned(NativeData partitions);
    void onPartitionsRevoked(NativeData partitions);
  }

  public interface CommitCallback {
    void onComplete(NativeData partitions, long[] offsets, int error);
  }

  /** The bytes are a JoinGroupInfo. */
  public interface JoinCallback {
    void onJoin(byte[] info);
    void onRejoin(byte[] info);
  }

  /** The names follow each other in one string. `partitions` is null for a subscription. */
  public interface Names {
    void SetStringArrayElements(String names, int[] lengths, int[] partitions, int count);
  }

  /**
   * Returns 0 without a cluster, or if the user can't be resolved. A null user means the process's
   * own.
   */
  public native long OpenListener(String clientId, String groupId, int rpcTimeout,
      boolean hardMount, boolean autoCommitEnabled, long autoCommitIntervalMillis,
      long metadataMaxAgeMillis, int fetchMsgMaxBytesPerPartition, int fetchMinBytes,
      int fetchMaxWaitMs, String autoResetEarliest, String defaultStream, long bufferMaxSize,
      boolean negativeOffsetOnEof, Object userInfo);
  public native void CloseListener(long clntPtr);

  public native int SubscribeTopics(long clntPtr, String[] streamTopicNames, Object callbackObj);
  public native int SubscribeRegex(long clntPtr, String regex, Object callbackObj);
  public native int AssignFeeds(long clntPtr, String[] streamTopicNames, int[] feedIds);
  public native int Unsubscribe(long clntPtr);
  public native int AssignmentList(long clntPtr, Object result);
  public native int SubscriptionList(long clntPtr, Object result);

  /** `nativeresult` may hold messages also after EINTR and EINVAL. */
  public native int Poll(long clntPtr, long timeout, Object nativeresult);
  public native void Wakeup(long clntPtr);
  public native int Pause(long clntPtr, String[] topics, int[] feedids);
  public native int Resume(long clntPtr, String[] topics, int[] feedids);

  public native int Commit(long clntPtr, String[] streamTopicNames, int[] feedIds, long[] offsets,
      boolean sync, Object callback);
  public native int CommitAll(long clntPtr, boolean sync, Object callback);
  /** The offset -1 stands for the partition's beginning, Long.MAX_VALUE for its end. */
  public native int Seek(long clntPtr, String[] streamTopicNames, int[] feedIds, long[] offsets);
  public native int QueryCursor(
      long clntPtr, String streamTopicName, int feedId, Object nativeresult);
  public native int QueryPosition(
      long clntPtr, String streamTopicName, int feedId, Object nativeresult);

  /** Returns the number of partitions, or a negated error code. */
  public native int GetTopicInfo(long clntPtr, String streamTopicName);
  public native int GetTopicsFromStream(long clntPtr, String streamName, Object result);

  /** Takes a JoinGroupDesc, and returns a JoinGroupResponse. */
  public native byte[] Join(long clntPtr, byte[] serialDesc, Object callbackObj);
}
