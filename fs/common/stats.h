#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vorl::fs {

// A counter that several threads, and other processes, use without a lock.
class StatsCounter {
 public:
  constexpr StatsCounter(uint64_t value = 0) : value_(value) {}
  StatsCounter(const StatsCounter& other) : value_(uint64_t{other}) {}
  StatsCounter& operator=(const StatsCounter& other) { return *this = uint64_t{other}; }
  StatsCounter& operator=(uint64_t value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }

  operator uint64_t() const { return value_.load(std::memory_order_relaxed); }
  void operator+=(uint64_t n) { value_.fetch_add(n, std::memory_order_relaxed); }
  void operator-=(uint64_t n) { value_.fetch_sub(n, std::memory_order_relaxed); }
  void operator++() { *this += 1; }
  void operator--() { *this -= 1; }

 private:
  std::atomic<uint64_t> value_;
};

enum StatsProcessId {
  StatsProcessIdFileServer,
  StatsProcessIdRada,
  StatsProcessIdNfs,
  StatsProcessIdFuse,
  StatsProcessIdClient,
  StatsProcessIdGateway,
  StatsProcessIdHost,
  StatsProcessIdTool,
  StatsProcessIdMax
};

struct StatsProcessInfo {
  char procName[8];
  int32_t pid;
  uint64_t startTime;  // in clock ticks since the node started
};

struct NFSServerStats {
  StatsCounter numRequests, droppedCalls, inReadReqs, outReadResp, inReadDataReq, outReadDataResp,
      inWriteReq, outWriteResp, inWriteDataReq, outWriteDataResp;
};

struct ClientStats {
  StatsCounter rpcsinprogress, totalrpcscompleted, stgaalloc, mtgaalloc, aafree, getrpcsinprogress,
      getrpcscompleted, getnumrows, multitabletgetrpcsinprogress, multitabletgetrpcscompleted,
      multitabletgetnumrows, putrpcsinprogress, putrpcscompleted, putnumrows, scanrpcsinprogress,
      scanrpcscompleted, scannumrows, scannumrowsprocessed, incrrpcsinprogress, incrrpcscompleted,
      incrnumrows, apprpcsinprogress, apprpcscompleted, appnumrows, cfscanrpcsinprogress,
      cfscanrpcscompleted, schemarpcsinprogress, schemarpcscompleted, thrpoolsize,
      highprithrpoolsize, writequeuesize, numtabletentriesfetched, fsrpcsinprogress,
      fsrpcscompleted, writerpcsinprogress, writerpcscompleted, readrpcsinprogress,
      readrpcscompleted, createrpcsinprogress, createrpcscompleted, unlinkrpcsinprogress,
      unlinkrpcscompleted, pathwalkrpcsinprogress, pathwalkrpcscompleted, messagefetchrpcscompleted,
      messagefetchrpcsinprogress;
};

struct GatewayStats {
  StatsCounter numAppendRows, numAppendBytes, numCompressedAppendBytes, numActiveStreams,
      numStreamsAlloced, numStreamsFreed;
};

struct DiskStats {
  StatsCounter diskCount, readOps, readKBytes, writeOps, writeKBytes;
};

struct MemoryStats {
  StatsCounter totalMB, usedMB, cached, shared, buffers, swapTotal, swapFree;
};

struct NetworkStats {
  StatsCounter bytesIn[8], bytesOut[8], pktsIn[8], pktsOut[8];
};

struct TaskTrackerStats {
  StatsCounter totalMapSlots, runningMaps, totalReduceSlots, runningReducers;
};

struct FileServerAddStats {
  StatsCounter servercapacitysizemb, serveravailablesizemb, serverusedsizemb, totalvorldisks,
      faileddisks;
};

struct LoadStats {
  StatsCounter load_one_perc, load_five_perc, load_fifteen_perc, proc_run;
};

struct SwapStats {
  StatsCounter swapin, swapout;
};

struct LocalDiskStats {
  StatsCounter flags;
};

struct CpuStats {
  StatsCounter cpuCount, uptime, idle, user, nice, sys, wio;
};

struct RpcStats {
  StatsCounter callsRecd, bytesRecd, callsMade, bytesSent, localCallsRecd, splicedBytes, pokes,
      falsePokes;
};

struct FileserverStats {
  StatsCounter reads, readBytes, localReads, localReadBytes, writes, writeBytes, localWrites,
      localWriteBytes, readCacheHits, readCacheMisses, readAheadIOS, readAheadBlocks,
      readAheadSessions, uncacheBlocks, penalizedReadAheads, slowReads, outOfWindowReads,
      randomReads, verySlowReads, raNone, raMedium, raLarge, raJumbo, compressedBlocks,
      unCompressedBlocks, compressFailedBlocks, bulkWrites, bulkWriteBytes, shmats, shmdts,
      advUncacheBlocks, stats[27];
};

struct AllocatorStats {
  StatsCounter allocInLevel[8];
};

struct CacheStats {
  StatsCounter lookups[7], miss[7], nfadviseUncache, fadvlistiter, fadvlistmiss, fadvhashlookups,
      fadvhashmiss;
};

struct CleanerStats {
  StatsCounter iDirties, dataDirties, metaDirties, nonRemapDirties, numDataCleans, numMetaCleans,
      numNonRemapCleans, numICleans, iReqCleans, dReqCleans, dReqBCleans, aReqCleans, numBlocksLeft,
      fileLockConflicts, numFlushAttempts, numIncompleteCleaners, allDfRefs, numFifoRetrails,
      emptyDirtyFiles, numFlushedContainers, numContainerFlushes;
};

struct IoStats {
  StatsCounter reads, readBytes, readsInode, readInodeBytes, readsBTree, readBTreeBytes, readsData,
      readDataBytes, writes, writeBytes, writesInode, writeInodeBytes, writesBTree, writeBTreeBytes,
      writesData, writeDataBytes, trims, trimBytes, trimTime;
};

struct LogStats {
  StatsCounter logFlushes, forceFlushes, freeSpace, cleanerSpace, spaceConsumed, numTxns,
      icLogWaiters, logSpaceWaiters;
};

struct BTreeStats {
  StatsCounter cachehits, cachemisses, logbytes, lookups, inserts, deletes, reorgs, splits, merges,
      cows;
};

struct ResyncStats {
  StatsCounter resyncCount, inodeResyncCount, blocksReadCount, numReadReqs, numBulkReadReqs,
      timedoutBulkReadReqs, msgSentCount, bytesSentCount, restoreCount, bytesReceivedCount,
      msgReceivedCount, throttleThreads, throttleTimeCount;
};

struct DBStats {
  StatsCounter tabletLoads, resvFree, resvWaits, putAllRpcs, putRpcs, putCurRpcs, putRpcRows,
      tabletPuts, tabletPutsWithSI, tabletPutsWithOldValue, bucketWrites, bucketWriteBytes, flushes,
      forceFlushes, segFlushes, curFullCompacts, fullCompacts, miniCompacts, ttlCompacts,
      segCreates, spillCreates, splitBlockedPuts, getAllRpcs, getRpcs, getCurRpcs, getRpcRows,
      tabletGets, bucketGets, segGets, segBgets, spillGets, bloomskips, mtGetRpcs, mtGetCurRpcs,
      valueCacheUsedSize, valueCacheLookups, valueCacheHits, valueCacheFills, spillmapCacheUsedSize,
      spillmapCacheLookups, spillmapCacheHits, spillmapCacheFills, rowIndexIOBytesSaved,
      rowIndexIOs, scanRpcs, scanCurRpcs, scanRpcRows, bucketScans, segScans, spillScans,
      spillScanRows, ldbReads, blockReads, scanRASegments, scanRASpills, scanRAAdviseRanges,
      scanRABlocks, scanRASessions, incrementRpcs, incrementCurRpcs, checkAndPutAllRpcs,
      checkAndPutRpcs, checkAndPutCurRpcs, updateAndGetAllRpcs, updateAndGetRpcs,
      updateAndGetCurRpcs, appendRpcs, appendCurRpcs, tabletLookupRpcs, tabletLookupCurRpcs,
      importSegmentRpcs, importBucketRpcs, getPartitionSplitsRpcs;
};

struct DBReplStats {
  StatsCounter bytesReceived, putsReceived, putsSent, bucketsSent, preCompressedBytesSent,
      postCompressedBytesSent;
};

struct QuibraStats {
  StatsCounter produceRpcs, produceMsgs, produceBytes, listenRpcs, listenCurRpcs, listenMsgs,
      listenBytes;
};

struct HeartBeatStats {
  StatsCounter numACRs, toQueryRada, queryRada, becomeMaster, resyncCon, activeCon, pendingQuery,
      pendingActive, numCon, numSnapCon, numStaleCon;
};

// The statistics block of a process, usually in a System V segment where the
// node's monitoring reads it: other programs know this layout. Each process that
// attaches to a segment fills the slot of its kind in attachedProcesses.
//
// The library counts in `client` and `rpc`; the rest belongs to the servers and
// to the node's own collector.
struct Stats {
  static constexpr size_t MaxStatsSize = 4096;

  StatsProcessInfo attachedProcesses[StatsProcessIdMax];
  alignas(8) int32_t lastPid;
  NFSServerStats nfs;
  ClientStats client;
  GatewayStats gateway;
  DiskStats disk;
  MemoryStats mem;
  NetworkStats netw;
  TaskTrackerStats tt;
  FileServerAddStats fsadd;
  LoadStats load;
  SwapStats swap;
  LocalDiskStats localdisk;
  CpuStats cpu;
  RpcStats rpc;
  FileserverStats fs;
  AllocatorStats alloc;
  CacheStats cache;
  CleanerStats cleaner;
  IoStats io;
  LogStats log;
  BTreeStats btree;
  ResyncStats resync;
  DBStats db;
  DBReplStats dbrepl;
  QuibraStats quibra;
  HeartBeatStats hb;

  // Writes the calling process's name, id and start time into the slot of its
  // kind.
  static void FillProcessInfo(Stats* segment, StatsProcessId kind);

  // If one of the functions below fails, it says so on standard error and
  // answers null, or an errno code.

  // Makes a segment for this process alone. The system removes it when the
  // process ends.
  static Stats* CreateAnonymousShm(size_t size, int* shmid, StatsProcessId kind);

  // Opens the segment with this key, or makes it. It outlives the process. If
  // there is one whose permissions don't grant `mode`, a new one replaces it.
  static Stats* CreateShm(key_t key, size_t size, StatsProcessId kind, int mode);

  static Stats* AttachShm(int shmid, StatsProcessId kind);
  static Stats* AttachShm(key_t key, size_t size, StatsProcessId kind);

  // Gives the segment with this key another owner, group or mode. Where `user`
  // or `group` is null or `mode` is 0, the old value stays.
  static int ShmChangePerms(key_t key, size_t size, int mode, const char* user, const char* group);
};

static_assert(offsetof(Stats, nfs) == 200);
static_assert(offsetof(Stats, client) == 280);
static_assert(offsetof(Stats, gateway) == 648);
static_assert(offsetof(Stats, disk) == 696);
static_assert(offsetof(Stats, mem) == 736);
static_assert(offsetof(Stats, netw) == 792);
static_assert(offsetof(Stats, tt) == 1048);
static_assert(offsetof(Stats, fsadd) == 1080);
static_assert(offsetof(Stats, load) == 1120);
static_assert(offsetof(Stats, swap) == 1152);
static_assert(offsetof(Stats, localdisk) == 1168);
static_assert(offsetof(Stats, cpu) == 1176);
static_assert(offsetof(Stats, rpc) == 1232);
static_assert(offsetof(Stats, fs) == 1296);
static_assert(offsetof(Stats, alloc) == 1760);
static_assert(offsetof(Stats, cache) == 1824);
static_assert(offsetof(Stats, cleaner) == 1976);
static_assert(offsetof(Stats, io) == 2144);
static_assert(offsetof(Stats, log) == 2296);
static_assert(offsetof(Stats, btree) == 2360);
static_assert(offsetof(Stats, resync) == 2440);
static_assert(offsetof(Stats, db) == 2544);
static_assert(offsetof(Stats, dbrepl) == 3128);
static_assert(offsetof(Stats, quibra) == 3176);
static_assert(offsetof(Stats, hb) == 3232);
static_assert(sizeof(Stats) == 3320);

// The block in which this process counts: one in its own memory, until the
// pointer is set to a shared segment. Never null.
//
//   ++serverStats->rpc.callsMade;
struct ServerStatsPointer : std::atomic<Stats*> {
  using std::atomic<Stats*>::atomic;
  using std::atomic<Stats*>::operator=;
  Stats* operator->() const { return load(std::memory_order_acquire); }
};
extern ServerStatsPointer serverStats;

// Answers when this process was started, in clock ticks since the node's start,
// or 0 if that can't be read.
uint64_t GetProcessStartTime();

}  // namespace vorl::fs
