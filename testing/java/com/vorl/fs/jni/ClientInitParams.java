package com.vorl.fs.jni;

/** The options of the library. Only those of a process's first open count. */
public final class ClientInitParams {
  public String allTrace;
  public boolean aggregateWrites = true;
  public int dbPutBufSize;
  public int dbPutThresholdMB;
  public int dbPutThresholdSec;
  public int dbTableSchemaTTLMillis = 10000;
  public int dbTabletMapTTLMillis = 3600000;
  public int dbTableCacheMaxLruSizeMB = 128;
  public int dbTableCacheMaxSizeMB = 150;
  public boolean disableLocalIO;
  public int memPoolSize = 2560;
  public int numWriters = 8;
  public int tabletLruLimitKB;
  public boolean readBuffering = true;
  public boolean hardMount = true;
  public boolean setSeperateAuditPath;
  public int rpcTimeout;
  public int connectTimeout;
  public int slowOpsThreshold;
  public int spoofedGid;
  public String spoofedGroup = "root";
  public int spoofedUid;
  public String spoofedUser = "root";
  public int blQueueSizeMB;
  public int blFlags;
  public int numThreadPoolThreads = 10;
  public int maxThreadPoolQueueSize = 10000;
  public int maxThreadPoolBatchSize = 128;
  public int highPriThreadPoolThreads = 2;
  public boolean idleFlusherEnabled = true;
  public int idleFlusherTimeout = 3;
  public boolean resolveUserAtServer;
  public boolean flushUnaligned;
  public boolean bindRetries;
  public int uidCacheTimeoutSeconds = 1800;
  public boolean flushInline;
}
