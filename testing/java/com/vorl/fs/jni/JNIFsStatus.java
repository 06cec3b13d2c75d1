package com.vorl.fs.jni;

/** The cluster's space, in bytes. */
public final class JNIFsStatus {
  public final long capacity;
  public final long used;
  public final long remaining;

  public JNIFsStatus(long capacity, long used, long remaining) {
    this.capacity = capacity;
    this.used = used;
    this.remaining = remaining;
  }
}
