package com.vorl.fs.jni;

/** Whether a table's indexes have caught up. */
public class IndexSyncStateTracker {
  public long jniPtr;
  public boolean haveIndexesSynced;
  public long estimatedWaitMs;
}
