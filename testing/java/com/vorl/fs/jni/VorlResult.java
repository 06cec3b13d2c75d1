package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/** One row that was read: of a scan first its key, then the bytes of each family. */
public class VorlResult {
  public byte[] bufBytes;
  public int bufSize;
  public int keyLength;
  public int[] cfIds;
  public int[] familyOffsets;
  public boolean isDelete;
  public ByteBuffer bbuf;
}
