package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/**
 * One row that was read. Its bytes are those of each family. After a scan, the row's key comes
 * first.
 */
public class VorlResult {
  public byte[] bufBytes;
  public int bufSize;
  public int keyLength;
  public int[] cfIds;
  public int[] familyOffsets;
  public boolean isDelete;
  public ByteBuffer bbuf;
}
