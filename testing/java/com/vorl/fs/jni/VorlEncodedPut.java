package com.vorl.fs.jni;

import java.nio.ByteBuffer;

/** One row of a bulk load, whose families are encoded already. */
public class VorlEncodedPut {
  public byte[] key;
  public int nFamilies;
  public int[] familyIdList;

  /**
   * Each family's document, or its cells. A direct buffer counts as a whole, a heap buffer from its
   * position to its limit. Null deletes a family of documents.
   */
  public ByteBuffer[] recordList;
}
