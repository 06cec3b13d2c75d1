package com.vorl.fs.jni;

/** What has named the gateways: 0 nothing, 1 DNS, 2 the location service, 3 a file. */
public final class GatewaySource {
  public int source;
}
