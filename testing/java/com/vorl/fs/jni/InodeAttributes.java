package com.vorl.fs.jni;

/** An open file; `filePtr` is its handle. */
public final class InodeAttributes {
  public int cid;
  public int cinum;
  public int uniq;
  public long filesize;
  public long chunksize;
  public boolean compress;
  public long filePtr;

  public InodeAttributes(
      int cid, int cinum, int uniq, long filesize, long chunksize, boolean compress, long filePtr) {
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    this.filesize = filesize;
    this.chunksize = chunksize;
    this.compress = compress;
    this.filePtr = filePtr;
  }
}
