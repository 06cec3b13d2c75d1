package com.vorl.fs.jni;

/**
 * Consumes the topics of streams. An int is 0 or an error code. Partitions are named by two arrays
 * of one length: full names of topics, and ids. Callbacks may be null, and run on any thread.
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

  /** 0 without a cluster, or if the user can't be resolved. Null is the process's user. */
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
  /** -1 is the beginning, Long.MAX_VALUE the end. */
  public native int Seek(long clntPtr, String[] streamTopicNames, int[] feedIds, long[] offsets);
  public native int QueryCursor(
      long clntPtr, String streamTopicName, int feedId, Object nativeresult);
  public native int QueryPosition(
      long clntPtr, String streamTopicName, int feedId, Object nativeresult);

  /** The number of partitions, or a negated error code. */
  public native int GetTopicInfo(long clntPtr, String streamTopicName);
  public native int GetTopicsFromStream(long clntPtr, String streamName, Object result);

  /** Takes a JoinGroupDesc, and answers a JoinGroupResponse. */
  public native byte[] Join(long clntPtr, byte[] serialDesc, Object callbackObj);
}
