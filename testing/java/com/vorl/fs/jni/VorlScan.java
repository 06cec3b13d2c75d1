package com.vorl.fs.jni;

/** A range of rows to read. An empty key leaves that end of the range open. */
public class VorlScan {
  public byte[] startRow;
  public byte[] stopRow;
  public VorlRowConstraint rowConstraint = new VorlRowConstraint();

  /** A serialized FilterMsg, or null. */
  public byte[] filter;

  public boolean shouldFlush;
  public boolean shouldDecompress;
  public int batch;
  public int caching;
}
