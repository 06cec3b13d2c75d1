package com.vorl.security;

/** The keys, tickets and cluster options of this process. */
public final class JNISecurity {
  static { System.loadLibrary("vorlclient"); }

  /** Takes the error code of native methods that return bytes. */
  public static final class MutableErr {
    private int value;

    public void SetValue(int value) { this.value = value; }

    public int GetValue() { return value; }
  }

  private JNISecurity() {}

  public static native int Initialize();

  public static native boolean IsSecurityEnabled(String cluster);
  public static native boolean IsKerberosEnabled(String cluster);
  public static native boolean IsReplayDetectionDisabled(String cluster);
  public static native int GetRadaHttpsPort(String cluster);
  public static native String GetRadaPrincipal(String cluster);
  public static native String GetClusterOption(String cluster, String key);
  public static native int SetClusterOption(String cluster, String key, String value);
  public static native boolean IsParsingDone();
  public static native void SetParsingDone();

  public static native long GenerateRandomNumber();
  public static native void GenerateRandomBlock(byte[] buf);
  public static native int GetEncryptedSize(int n);
  public static native int GetDecryptedSize(int n);
  public static native byte[] Encrypt(byte[] key, byte[] plain, MutableErr err);
  public static native byte[] Decrypt(byte[] key, byte[] encrypted, MutableErr err);
  public static native byte[] GetHash(int hashType, byte[] data);

  public static native byte[] EncodeDataForWritingToKeyFile(byte[] data, MutableErr err);
  public static native byte[] DecodeDataFromKeyFile(byte[] line, MutableErr err);
  public static native int SetKeyFileInternal(int keyType, String path);
  public static native int SetKeyInternal(int keyType, byte[] key);
  public static native byte[] GetKeyInternal(int keyType, MutableErr err);
  public static native int SetTicketAndKeyFileInternal(String path);
  public static native int UseClusterTicketAsServerTicketInternal();
  public static native String GetUserTicketAndKeyFileLocation();
  public static native int SetTicketAndKeyInternal(
      int keyType, String cluster, byte[] ticketAndKey);
  public static native byte[] GetTicketAndKeyForClusterInternal(
      int keyType, String cluster, MutableErr err);

  public static native byte[] GenerateTicketAndKeyInternal(int keyType, String userName, int uid,
      int[] gids, long expiryTime, long maxRenewableTimeSec, boolean isExternal,
      boolean canUserImpersonate, boolean isTenant, int[] ips, int[] impersonatedUids,
      int[] impersonatedGids, MutableErr err);
  public static native byte[] GenerateTicketAndKeyUsingServerKeyInternal(int keyType,
      byte[] serverKey, String userName, int uid, int[] gids, long expiryTime,
      long maxRenewableTimeSec, boolean isExternal, MutableErr err);
  public static native byte[] RenewTicketAndKeyInternal(
      int keyType, byte[] ticketAndKey, long expiryTime, MutableErr err);
  public static native byte[] DecryptTicketInternal(byte[] encryptedTicket, MutableErr err);
  public static native byte[] DecryptTicketInternal2(
      byte[] encryptedTicket, MutableErr err, int clientIp);

  /**
   * Asks the location service for the server key and a ticket. The bindings are handles of
   * RpcNative.
   */
  public static native int PopulateServerKeyAndTicket(long[] radaBindings, String cluster);

  /** Refuses the users' tickets that are older than these times, which are in milliseconds. */
  public static native void BlacklistAndCloseConnections(
      int[] uids, long[] blacklistTimes, boolean reinitBlacklist);
  public static native void RemoveFromBlacklist(int[] uids);
}
