package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/**
 * The native methods for the rows of tables. `filePtr` comes from VorlClient.opentable. A parameter
 * of type Object may have any class with the fields of VorlGet, VorlScan, VorlIncrement,
 * VorlUpdateAndGet or IndexSyncStateTracker.
 */
public final class VorlTableTools {
  static { System.loadLibrary("vorlclient"); }

  private VorlTableTools() {}

  // Writing.
  public static native int PutOrDeleteRPC(long clntPtr, long filePtr, VorlPut[] putArray,
      boolean shouldBlock, boolean shouldFlush, boolean isRowMut, VorlUserInfo userInfo);
  public static native int FlushPuts(long clntPtr, long filePtr);
  public static native long GetLastUpdateTime(long filePtr);
  public static native int AppendRPC(long clntPtr, long filePtr, VorlPut putObj, boolean needResult,
      boolean shouldFlush, VorlUserInfo userInfo);
  public static native int IncrementRPC(
      long clntPtr, long filePtr, Object incrObj, boolean shouldFlush, VorlUserInfo userInfo);

  // Writing on a condition.
  public static native int CheckAndPutOrDeleteRPC(long clntPtr, long filePtr, byte[] key,
      boolean useCf, int familyId, byte[] column, byte[] value, VorlPut putObj, boolean shouldFlush,
      VorlUserInfo userInfo);
  public static native int UpdateAndGetRPC(long clntPtr, long filePtr, byte[] key, boolean useCf,
      boolean checkForNonExist, VorlRowConstraint checkConstraint, byte[] filter,
      VorlPut[] putArray, boolean shouldFlush, VorlUserInfo userInfo);

  // Documents. These methods act for the user whom the calling thread has served last.
  public static native int CheckAndReplaceOrDeleteRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] serRecords, int[] recordFamilyIds, byte[] serRowConstraint, ByteBuffer condition,
      boolean shouldFlush, boolean isDelete, Object muag);
  public static native int CheckAndMutateRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] recordMutations, int[] mutationsFamilyIds, byte[] serRowConstraint,
      ByteBuffer condition, boolean shouldFlush, Object muag);
  public static native int UpdateRecordRPC(long clntPtr, long filePtr, ByteBuffer key,
      ByteBuffer[] recordMutations, int[] familyIds, byte[] serRowConstraint, boolean shouldFlush,
      Object muag);

  // Reading.
  public static native int GetRPC(long clntPtr, long filePtr, Object[] getArray,
      boolean shouldFlush, boolean doMultiGet, VorlUserInfo userInfo);
  public static native int FreeArena(long clntPtr, long filePtr, long arenaPtr);
  public static native long GetScanner(
      long clntPtr, long filePtr, Object scanObj, VorlUserInfo userInfo);
  public static native int ScanNext(long clntPtr, long filePtr, long scannerPtr, int numRows,
      VorlResult[] resultsArray, VorlUserInfo userInfo);
  public static native int ScannerClose(long clntPtr, long filePtr, long scannerPtr);

  // The schema. Families are looked up for the user whom the calling thread has served last.
  public static native byte[] GetSchema(long clntPtr, long filePtr, long version);
  public static native String GetColumnFamilyName(
      long clntPtr, long filePtr, int id, ErrorValue errorValue);
  public static native int GetColumnFamilyId(
      long clntPtr, long filePtr, String cfName, ErrorValue errorValue);
  public static native boolean HasSecondaryIndex(long clntPtr, long filePtr);

  // Waiting for indexes. A tracker asks for the user whom the thread that made it had served last.
  public static native int CreateJNISyncStateTracker(
      long clntPtr, long filePtr, Object tracker, byte[][] startKeys, byte[][] endKeys, long maxTs);
  public static native int CheckIndexSyncState(Object tracker, long jniP);
  public static native int ReleaseJNISyncStateTracker(long jniP);

  // Bulk load (docs/bulk-load.md). An encoded put is any object with the fields of VorlEncodedPut.
  public static native long GetBulkLoader(
      long clntPtr, long filePtr, byte[] jtableUuidForPuts, VorlUserInfo userInfo);
  public static native int BulkLoaderAppend(
      long clntPtr, long filePtr, long bulkLoaderPtr, VorlPut[] putArray, VorlUserInfo userInfo);
  public static native int BulkLoaderAppendEncoded(
      long clntPtr, long filePtr, long bulkLoaderPtr, Object[] putArray);
  public static native int BulkLoaderClose(long clntPtr, long filePtr, long bulkLoaderPtr);
}
