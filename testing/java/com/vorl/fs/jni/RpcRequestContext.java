package com.vorl.fs.jni;

/** What is known of a call that this process serves. The library fills it. */
public final class RpcRequestContext {
  public long binding;
  public long context;
  public long peerIpPort;
  public int programId;
  public int procedureId;
  public int bindingEpoch;
  public boolean allowsImpersonation;
  public boolean isCrossClusterCall;
  public boolean isLocal;
  public byte[] credsArray;
}
