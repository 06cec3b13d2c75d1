package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/** One row of a put, delete or append. */
public class VorlPut {
  public static final byte SYNC_PUT = 0;
  public static final byte ASYNC_PUT = 1;
  public static final byte BUFFERED_PUT = 2;
  public static final byte SYNC_DELETE_ROW = 17;
  public static final byte ASYNC_DELETE_ROW = 18;
  public static final byte BUFFERED_DELETE_ROW = 19;
  public static final byte SYNC_DELETE = 20;
  public static final byte ASYNC_DELETE = 24;
  public static final byte BUFFERED_DELETE = 25;
  public static final byte ASYNC_DELETE_EXACT = 28;

  public byte type;
  public byte[] key;
  public byte[] tableUuid;
  public long rowTimeStamp = Long.MAX_VALUE;
  public long rowTotalBytes;

  public int numFamilies;
  public int[] families;

  /** For a binary table: the cells, family by family. */
  public VorlKeyValue[] keyvals;

  public int numCells;
  public int[] cellsPerFamily;

  /** For a document table: a piece for each family. Null deletes what the family holds. */
  public ByteBuffer[] encBuffers;

  public boolean isEncoded;
  public int[] encPositions;
  public int[] encLimits;

  /**
   * In the first put of a chain, the status of the whole chain. After a put on a condition, 1 if it
   * held.
   */
  public int status;

  public VorlPut next;

  /** Runs on a thread of the library, for the first of a chain of puts that have left together. */
  public void done() {}
}
