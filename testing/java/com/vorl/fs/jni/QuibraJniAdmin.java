package com.vorl.fs.jni;

/**
 * Administers the topics of streams. A method that returns an int returns 0 or an error code. One
 * that returns bytes returns a serialized message. If it fails, it returns null, and the int field
 * `error` of `errorValue` has the error code.
 */
public final class QuibraJniAdmin {
  static { System.loadLibrary("vorlclient"); }

  /** Returns 0 if the user can't be resolved. A null user means the process's own. */
  public native long OpenAdmin(VorlUserInfo userInfo);
  public native void CloseAdmin(long clntPtr);

  public native int CreateTopic(long clntPtr, String topic, int nfeeds);
  public native int CreateTopicWithDefaultFeeds(long clntPtr, String topic);
  public native int EditTopic(long clntPtr, String topic, int nfeeds);
  public native int DeleteTopic(long clntPtr, String topic);

  /** Returns a QuibraTopicMetaEntry. */
  public native byte[] GetTopicMetaEntry(long clntPtr, String topic, Object errorValue);
  /** Returns a TopicFeedStatInfo. */
  public native byte[] StatTopicFeed(
      long clntPtr, String topic, int feedId, boolean headOnly, Object errorValue);
  /** Returns a TopicFeedStatResponse. Asks as `userInfo`, not as the administrator's user. */
  public native byte[] StatFeedsOnTablet(long clntPtr, String stream, int cid, int cinum, int uniq,
      Object errorValue, VorlUserInfo userInfo);
}
