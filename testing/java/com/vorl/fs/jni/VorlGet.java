package com.vorl.fs.jni;

/** One row to read. */
public class VorlGet {
  public byte[] key;
  public VorlRowConstraint rowConstraint = new VorlRowConstraint();

  /** A serialized FilterMsg, or null. */
  public byte[] filter;

  public boolean isEncodedResult;
  public VorlResult result = new VorlResult();

  /** The address for FreeArena. Only the first get of a call that has succeeded has it. */
  public long arenaAddr;
}
