package org.apache.hadoop.net.unix;

/** There are no such sockets here. The class only notes that its method was called. */
public class DomainSocket {
  public static void disableBindPathValidation() { System.setProperty("validate.paths", "no"); }
}
