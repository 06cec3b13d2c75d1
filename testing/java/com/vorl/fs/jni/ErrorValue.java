package com.vorl.fs.jni;

/**
 * What a native method tells besides its result. A method that succeeds leaves `error` as it was.
 */
public final class ErrorValue {
  public int error;
  /** The handle of the file that a read has used, or opened. */
  public long fileptr;
  /** The file's fid, as "cid.cinum.uniq". */
  public String fid;
  /** With error PathLeavesCluster: how the path goes on in the other cluster. */
  public String trailpath;
}
