package com.vorl.fs.jni;

/** The chunk that was read last. It is kept from one read to the next. */
public final class SecondaryFid {
  public int cid;
  public int cinum;
  public int uniq;
  /** The chunk's index; -1 for none. */
  public long offset = -1;
}
