package org.apache.hadoop.net.unix;

/** There are no such sockets here; it only leaves a note that it was told. */
public class DomainSocket {
  public static void disableBindPathValidation() { System.setProperty("validate.paths", "no"); }
}
