package com.vorl.fs.jni;

/** One row to read. */
public class VorlGet {
  public byte[] key;
  public VorlRowConstraint rowConstraint = new VorlRowConstraint();

  /** A serialized FilterMsg, or null. */
  public byte[] filter;

  public boolean isEncodedResult;
  public VorlResult result = new VorlResult();

  /** In the first get of a call that has succeeded: for FreeArena. */
  public long arenaAddr;
}
