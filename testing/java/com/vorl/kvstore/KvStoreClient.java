package com.vorl.kvstore;

/** Key-value files on one file server, without a location service. Fids are serialized messages. */
public class KvStoreClient {
  static { System.loadLibrary("vorlclient"); }

  public native long OpenClient(String cluster);
  public native long OpenClientWithCid(String cluster, int rootCid, String fsH, int fsPort);
  public native void CloseClient(long clntPtr);
  public native void setNoDelete(long clntPtr, int cid, boolean val);

  public native byte[] lookup(long clntPtr, String path);
  public native int create(long cptr, String path, int mode, int keytype);
  public native int gettype(long clntPtr, byte[] fid);
  public native int remove(long clntPtr, String path);
}
