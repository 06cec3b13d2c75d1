package com.vorl.fs.jni;

/**
 * The cluster's files. docs/java.md tells what each method returns.
 *
 * <p>Clients and open files are handles; 0 is none. A null user is the process's own.
 */
public class VorlClient {
  static { System.loadLibrary("vorlclient"); }

  // The client and its user.

  public native long OpenClient(
      String cluster, long[] ips, String auth, boolean dontCache, Object initParams);
  public native long OpenClient2(String cluster, long[] ips, String auth, boolean dontCache,
      Object initParams, String buildVersion, String patchVersion, boolean bailOutOnLibMismatch);
  public native void CloseClient(long clntPtr);
  public native int GetUserInfo(long clusterPtr, VorlUserInfo userInfo);
  public static native int initSpoofedUser(String user, int uid, String group, int gid);
  public static native void cleanup();
  public static native int getNumAvailRAPages();
  public static native int getNumRAPages();

  // File status.

  public native JNIFileStatus getattr(long clntPtr, String path, boolean needSlashVorl,
      String authority, ErrorValue errorValue, VorlUserInfo userInfo);
  public static native long getAttrs(long clntPtr, long filePtr, InodeAttributes inoAttr);
  public native JNIFsStatus getStatus(long clntPtr);

  // Open files and pages.

  public native InodeAttributes open(
      long clntPtr, String path, int readWrite, ErrorValue errorValue, VorlUserInfo userInfo);
  public native InodeAttributes openFid(long clntPtr, String pfidname, String filename, long[] ips,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native InodeAttributes openFidWithParams(long clntPtr, String fidname, long[] ips,
      long chunkSize, long fileSize, ErrorValue errorValue, VorlUserInfo userInfo);
  public static native int writeRPC(long clntPtr, long filePtr, Page[] pages, long flushToPos,
      boolean flushToServer, VorlUserInfo userInfo);
  public static native int readRPC(long clntPtr, long filePtr, Page[] pages,
      long intendReadTillOffset, SecondaryFid sFid, String pFidStr, long[] ips, String file,
      ErrorValue errorValue, InodeAttributes iattr, VorlUserInfo userInfo);
  public static native int flushJniBuffers(long clntPtr, long filePtr, long flushToPos);
  public static native int adviseFile(
      long clntPtr, long filePtr, int type, long offset, long count, VorlUserInfo userInfo);
  public static native int closeFile(long clntPtr, long filePtr);
  public native int truncate(
      long cptr, String path, long newsize, ErrorValue errorValue, VorlUserInfo userInfo);

  // Create, directories, links.

  public native long create(long clntPtr, String path, int mask, int mode, boolean create,
      boolean append, boolean overwrite, short replication, long blockSize, boolean createParent,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native long createFid(long clntPtr, String pfidname, String filename, int mask, int mode,
      long chunkSize, ErrorValue errorValue, VorlUserInfo userInfo);
  public native long createFid2(long clntPtr, String pfidname, String filename, int mask, int mode,
      long chunkSize, boolean overwrite, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int mkdirs(long clntPtr, String path, int mask, int mode, boolean compress,
      long chunkSize, ErrorValue errorValue, boolean needFid, boolean createParent,
      VorlUserInfo userInfo);
  public native String mkdirsFid(long clntPtr, String pfidname, String dirname, int mask, int mode,
      boolean compress, long chunkSize, ErrorValue errorValue, VorlUserInfo userInfo);
  public native void createSymlink(long clntPtr, String target, String src, boolean createParent,
      int mask, int mode, long chunkSize, ErrorValue errorValue, VorlUserInfo userInfo);
  public native String readlink(long clntPtr, String path, ErrorValue errorValue);
  public native void createHardlink(
      long clntPtr, String src, String dst, ErrorValue errorValue, VorlUserInfo userInfo);

  // Remove, rename, counting.

  public native int remove(long clntPtr, String path, boolean recursive, boolean batched,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native int removeFid(
      long clntPtr, String pfidname, String dirname, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int rename(
      long clntPtr, String src, String dst, ErrorValue errorValue, VorlUserInfo userInfo);
  public native String getPathFromFid(
      long clntPtr, String user, int pCid, int pCinum, int pUniq, VorlUserInfo userInfo);
  public native VorlFileCount fileCount(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);

  // Volumes and snapshots.

  public native int createVolLink(long clntPtr, String volName, String volLink, boolean writeable,
      boolean hidden, VorlUserInfo userInfo);
  public native int deleteVolLink(long clntPtr, String volLink, VorlUserInfo userInfo);
  public native int mountVolume(
      long clntPtr, String vName, String mName, String user, VorlUserInfo userInfo, int mode);
  public native int unmountVolume(long clntPtr, String vName, String mName, String user, int pCid,
      int pCinum, int pUniq, VorlUserInfo userInfo);
  public native int createSnapshot(long clntPtr, String volName, int volId, int rootCid,
      String snapshot, boolean mirrorSnapshot, long expirationTime, String user,
      VorlUserInfo userInfo);

  // Listing.

  public native JNIFileStatus[] readdirlite(long clntPtr, String path, int cid, int cinum, int uniq,
      int count, long cookie, boolean showhidden, String authority, ErrorValue errorValue,
      VorlUserInfo userInfo);
  public native JNIFileStatus[] readdirplus(long clntPtr, String path, boolean showVols,
      boolean needSlashVorl, boolean showHidden, String authority, ErrorValue errorValue,
      VorlUserInfo userInfo);

  // Attributes and access control.

  public native int setattr(long clntPtr, String path, int mask, String user, String group,
      long mtime, long atime, int mode, short replication, boolean canCompress,
      String compressionName, long chunkSize, boolean wireSecurityEnabled, boolean audit,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native int setxattr(long clntPtr, String path, String name, byte[] value,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] getxattr(
      long clntPtr, String path, String name, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int removexattr(
      long clntPtr, String path, String name, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] listxattr(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] getace(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int setace(long clntPtr, String path, byte[] aces, boolean isSet,
      String hintAcePath, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int delace(long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native int getuserpermission(
      long clntPtr, String path, int accessBitsIn, ErrorValue errorValue, VorlUserInfo userInfo);

  // Cluster and block locations.

  public native JNIBlockLocation[] getBlockInfo(long clntPtr, String path, long start, long len,
      boolean usePrimaryFid, boolean needDiskBlocks, ErrorValue errorValue);
  public static native String getZkConnectString(long clntPtr, boolean cached);
  public static native long[] getFidServers(long clntPtr, int cid);
  public native String getServerForCid(long clntPtr, int cid, ErrorValue errorValue);
  public native byte[] getContainerInfo(
      long clntPtr, int[] cids, ErrorValue errValue, VorlUserInfo userInfo);

  // Key-value store.

  public native byte[] scanKV(long clntPtr, String path, byte[] start, byte[] end, int maxkeys,
      boolean fromFsck, ErrorValue errorValue);
  public native byte[] scankvgivenfid(
      long clntPtr, byte[] fid, byte[] startKey, byte[] endKey, ErrorValue errorValue);
  public native byte[] lookupkv(long clntPtr, String path, byte[] key, ErrorValue errorValue);

  // Tables. VorlTableTools works on an open table, and closeFile closes it. Arrays of bytes that
  // aren't keys are serialized messages.

  public native long opentable(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native long opentablewithfid(
      long clntPtr, String indexFid, ErrorValue errorValue, VorlUserInfo userInfo);
  public native String createtable(long clntPtr, String path, String user, byte[] attr, byte[] aces,
      int mode, byte[][] splitKeys, boolean needServerInfo, int auditValue, ErrorValue errorValue,
      VorlUserInfo userInfo);
  public native void modifytableattr(long clntPtr, String path, byte[] attr, byte[] aces,
      boolean genUuid, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] gettableattr(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] gettablebasicattrs(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] gettablestats(
      long clntPtr, String path, String indexFid, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] getscanrangestats(long clntPtr, String path, String indexFid,
      byte[] startKey, byte[] endKey, ErrorValue errorValue, VorlUserInfo userInfo);

  // The families of tables.

  public native void createcolumnfamily(long clntPtr, String path, String name, byte[] family,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native void modifycolumnfamily(long clntPtr, String path, String name, byte[] family,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native void deletecolumnfamily(
      long clntPtr, String path, String name, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] listcolumnfamily(long clntPtr, String path, boolean wantAces,
      boolean useCached, ErrorValue errorValue, VorlUserInfo userInfo);

  // The tablets of tables.

  public native byte[] gettablets(long clntPtr, String path, byte[] startKey, byte[] endKey,
      boolean needSpaceUsage, boolean prefetchTabletMap, ErrorValue errorValue,
      VorlUserInfo userInfo);
  public native byte[] gettabletswithfid(long clntPtr, String fid, byte[] startKey, byte[] endKey,
      boolean needSpaceUsage, boolean prefetchTabletMap, ErrorValue errorValue,
      VorlUserInfo userInfo);
  public native byte[] tabletstat(long clntPtr, String fid, ErrorValue errorValue);
  public native void splittableregion(
      long clntPtr, String fid, boolean ignoreRegionTooSmallError, ErrorValue errorValue);
  public native void packtableregion(long clntPtr, String fid, int comtype, ErrorValue errorValue);
  public native void mergetableregion(long clntPtr, String fid, ErrorValue errorValue);

  // The replicas and upstreams of tables.

  public native int addtablereplica(long clntPtr, String path, byte[] replicaDesc,
      byte[] autoSetupInfo, ErrorValue errorValue, VorlUserInfo userInfo);
  public native void edittablereplica(long clntPtr, String path, String cluster, String replicaPath,
      String topic, boolean allowAllCfs, byte[] replicaDesc, ErrorValue errorValue,
      VorlUserInfo userInfo);
  public native void removetablereplica(
      long clntPtr, String path, byte[] replicaDesc, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] listtablereplicas(long clntPtr, String path, boolean wantStats,
      boolean skipFieldsReadPermCheck, boolean refreshNow, boolean getSindexes,
      ErrorValue errorValue, VorlUserInfo userInfo);
  public native void addtableupstream(
      long clntPtr, String path, byte[] upstreamDesc, ErrorValue errorValue, VorlUserInfo userInfo);
  public native void removetableupstream(
      long clntPtr, String path, byte[] upstreamDesc, ErrorValue errorValue, VorlUserInfo userInfo);
  public native byte[] listtableupstreams(
      long clntPtr, String path, ErrorValue errorValue, VorlUserInfo userInfo);
  public static native IPPort[] getGatewayIps(long clntPtr, String file, String dstCluster,
      boolean skipCache, GatewaySource source, ErrorValue errorValue, VorlUserInfo userInfo);
}
