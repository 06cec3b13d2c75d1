package com.vorl.fs.jni;

/** Where a native method tells more than its result. Success leaves `error` as it was. */
public final class ErrorValue {
  public int error;
  /** The file that a read has used, or opened. */
  public long fileptr;
  /** As "cid.cinum.uniq". */
  public String fid;
  /** With error PathLeavesCluster: how the path goes on in another cluster. */
  public String trailpath;
}
