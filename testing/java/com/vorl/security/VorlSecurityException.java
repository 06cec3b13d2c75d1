package com.vorl.security;

/** A server doesn't accept this process's ticket, or the process has none. */
public class VorlSecurityException extends RuntimeException {
  private static final long serialVersionUID = 1;

  public VorlSecurityException(String message) { super(message); }
}
