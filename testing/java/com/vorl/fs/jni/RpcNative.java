package com.vorl.fs.jni;

/**
 * Calls between this process and the cluster's servers.
 *
 * <p>Bindings and contexts are handles; 0 is none. Messages are bytes.
 */
public final class RpcNative {
  static { System.loadLibrary("vorlclient"); }

  private RpcNative() {}

  /** Returns the port on which this process listens. */
  public static native int init(int port, String clusterName);
  public static native int initAndExport(int port, String clusterName, int[] programIds);
  public static native void registerProgramId(int programId);

  public static native long createBindingFor(int ip, int port, String clusterName, int keyType);
  public static native long createBindingFor2(
      int ip, int port, String clusterName, int keyType, int flags);
  public static native long createBindingForIps(
      int[] ips, int port, String clusterName, int keyType);
  public static native long createBindingForIps2(
      int[] ips, int port, String clusterName, int keyType, int flags);
  public static native long createBindingForIpsWithSrcPort(
      int[] ips, int port, int srcPort, String clusterName, int keyType);
  public static native long createBindingForIpsWithSrcPort2(
      int[] ips, int port, int srcPort, String clusterName, int keyType, int flags);
  public static native long getIpPortFromBinding(long binding);
  public static native void doNotTimeout(long binding);
  /** Lets the peer act for others, even if its ticket doesn't say so. */
  public static native void setAllowImpersonation(long binding);
  public static native void closeBinding(long binding);

  /** Returns null for an empty reply, and for a call that failed. */
  public static native byte[] sendRequest(
      long binding, int programId, int procedureId, byte[] request);

  /** Blocks until a call comes for a program that Java serves. */
  public static native byte[] waitForRequest(Object requestContext);
  /**
   * Returns the ticket that the caller has shown, or null. `binding` is the one in the request's
   * context.
   */
  public static native byte[] getTicketFromContext(long binding);
  public static native void sendReply(long binding, long context, byte[] reply);
  public static native void rejectCall(long binding, long context);
}
