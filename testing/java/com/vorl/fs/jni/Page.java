package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/**
 * The 8192 bytes of a file from `pageId` * 8192 on. Only `validLen` of them count, from
 * `validStart` on.
 */
public class Page {
  static { System.loadLibrary("vorlclient"); }

  public static final int SIZE = 8192;

  public boolean isCompressed;
  public ByteBuffer bbuf;
  public int validStart;
  public int validLen;
  public long pageId;

  /**
   * Allocates `bbuf`, unless it is set. Returns true if the memory is shared with the servers of
   * this host.
   */
  public native boolean allocateByteBuf(int size, boolean inShm, boolean allocateForRA);

  /** Call this once for each buffer. The field `bbuf` stays as it is. */
  public native int releaseMemory(ByteBuffer bbuf, boolean inShm, boolean allocatedForRA);

  public native int decompress();
}
