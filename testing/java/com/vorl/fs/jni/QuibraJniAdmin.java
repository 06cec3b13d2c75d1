package com.vorl.fs.jni;

/**
 * Administers the topics of streams. An int is 0 or an error code. Bytes are a serialized message;
 * in place of them comes null, with the code in the int field `error` of `errorValue`.
 */
public final class QuibraJniAdmin {
  static { System.loadLibrary("vorlclient"); }

  /** 0 if the user can't be resolved. Null is the process's user. */
  public native long OpenAdmin(VorlUserInfo userInfo);
  public native void CloseAdmin(long clntPtr);

  public native int CreateTopic(long clntPtr, String topic, int nfeeds);
  public native int CreateTopicWithDefaultFeeds(long clntPtr, String topic);
  public native int EditTopic(long clntPtr, String topic, int nfeeds);
  public native int DeleteTopic(long clntPtr, String topic);

  /** A QuibraTopicMetaEntry. */
  public native byte[] GetTopicMetaEntry(long clntPtr, String topic, Object errorValue);
  /** A TopicFeedStatInfo. */
  public native byte[] StatTopicFeed(
      long clntPtr, String topic, int feedId, boolean headOnly, Object errorValue);
  /** A TopicFeedStatResponse. It is asked for as `userInfo`, not as the administrator's user. */
  public native byte[] StatFeedsOnTablet(long clntPtr, String stream, int cid, int cinum, int uniq,
      Object errorValue, VorlUserInfo userInfo);
}
