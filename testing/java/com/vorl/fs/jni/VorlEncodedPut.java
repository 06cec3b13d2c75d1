package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/** One row of a bulk load, whose families are encoded already. */
public class VorlEncodedPut {
  public byte[] key;
  public int nFamilies;
  public int[] familyIdList;

  /**
   * For each family a document, or its cells: all of a direct buffer, or a heap buffer from
   * position to limit. Null deletes a family of documents.
   */
  public ByteBuffer[] recordList;
}
