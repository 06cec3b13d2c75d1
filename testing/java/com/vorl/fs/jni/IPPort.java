package com.vorl.fs.jni;

/** A gateway's addresses. */
public final class IPPort {
  public int[] ips;
  public int port;
}
