package com.vorl.fs.jni;

/** How the conditional update of a document has ended. */
public class VorlUpdateAndGet {
  public int status;
  public int numSuccess;
  public int numFailed;
  public boolean conditionSuccess;
  public byte opType;
}
