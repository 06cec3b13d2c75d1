package com.vorl.fs.jni;

/** Where a piece of a file lies. `names` and `master` are "host:port". */
public final class JNIBlockLocation {
  public final String[] names;
  public final String[] hosts;
  public final String master;
  public final long offset;
  public final long length;
  public final int cid;
  public final int cinum;
  public final int uniq;
  public final long diskBlocks;

  public JNIBlockLocation(String[] names, String[] hosts, String master, long offset, long length,
      int cid, int cinum, int uniq, long diskBlocks) {
    this.names = names;
    this.hosts = hosts;
    this.master = master;
    this.offset = offset;
    this.length = length;
    this.cid = cid;
    this.cinum = cinum;
    this.uniq = uniq;
    this.diskBlocks = diskBlocks;
  }
}
