package com.vorl.fs.jni;

/** Goes with a record to the library, and comes back with its outcome. */
public class QuibraProducerResult {
  public int error;
  public int partition = -1;
  public long offset = -1;

  /** On a thread of the library, or on the sender's for a record that was refused. */
  protected void done(int error, int partition, long offset) {
    this.error = error;
    this.partition = partition;
    this.offset = offset;
  }
}
