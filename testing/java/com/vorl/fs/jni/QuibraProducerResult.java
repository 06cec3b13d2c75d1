package com.vorl.fs.jni;

/** Goes to the library with a record, and comes back with the record's outcome. */
public class QuibraProducerResult {
  public int error;
  public int partition = -1;
  public long offset = -1;

  /** Called on a thread of the library, or on the sender's thread if the record was refused. */
  protected void done(int error, int partition, long offset) {
    this.error = error;
    this.partition = partition;
    this.offset = offset;
  }
}
