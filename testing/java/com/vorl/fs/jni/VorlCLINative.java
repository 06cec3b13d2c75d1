package com.vorl.fs.jni;

/** What the platform's command-line tools ask the library. */
public final class VorlCLINative {
  static { System.loadLibrary("vorlclient"); }

  private VorlCLINative() {}

  public static native boolean validateRolePresence(String role);
}
