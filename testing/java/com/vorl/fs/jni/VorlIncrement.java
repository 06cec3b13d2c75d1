package com.vorl.fs.jni;

/** Adds to the counters of one row. There is one delta for each column of the constraint. */
public class VorlIncrement {
  public byte[] key;
  public VorlRowConstraint rowConstraint;
  public long[] deltas;

  public long[] newValues;
  public long timestamp;
}
