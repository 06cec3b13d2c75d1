package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/** 8192 bytes of a file, from `pageId` * 8192 on; or the valid part of them. */
public class Page {
  static { System.loadLibrary("vorlclient"); }

  public static final int SIZE = 8192;

  public boolean isCompressed;
  public ByteBuffer bbuf;
  public int validStart;
  public int validLen;
  public long pageId;

  /** Sets `bbuf`, unless it is set. True if the memory is shared with the servers of this host. */
  public native boolean allocateByteBuf(int size, boolean inShm, boolean allocateForRA);

  /** Once for each buffer. The field stays as it is. */
  public native int releaseMemory(ByteBuffer bbuf, boolean inShm, boolean allocatedForRA);

  public native int decompress();
}
