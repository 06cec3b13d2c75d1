package com.vorl.fs.jni;

/** Who named the gateways: 0 nobody, 1 DNS, 2 the location service, 3 a file. */
public final class GatewaySource { public int source; }
