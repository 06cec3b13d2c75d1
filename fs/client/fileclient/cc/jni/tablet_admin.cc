// Tablets, and how much a table holds.

#include <string>

#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/jni/admin_call.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTabletAdmin;

constexpr int MaxTabletsListed = 50;

// Opens the index `indexFid` if it is given, else the table `path`, and calls `work`.
template <class Work>
void OnTableOrIndex(AdminCall* call, const JavaString& path, const JavaString& indexFid,
                    jobject userInfo, Work work) {
  indexFid ? call->OnTableWithFid(indexFid, userInfo, work) : call->OnTable(path, userInfo, work);
}

int GetFullTabletMap(Inode* table, const std::string& startKey, const std::string& endKey,
                     TabletLookupResponse* tablets) {
  const int err = table->table().tabletMap().GetFullTabletMap(startKey, endKey, tablets);
  if (err) GTRACE(JniCommon, ERROR, "GetFullTabletMap failed with error %d", err);
  return err;
}

// Estimates the range's share of the table by the number of its tablets.
int EstimateRange(Inode* table, const std::string& startKey, const std::string& endKey,
                  TableBasicStats* stats) {
  *stats = table->table().getStats();
  if (startKey.empty() && endKey.empty()) {
    GTRACE(JniCommon, DEBUG,
           "getscanrangestats: start key and end key are empty, returning full table stats from "
           "the inode for fid %llu.%llu.%llu",
           FID_ARGS(table->primaryFid()));
    return 0;
  }
  GTRACE(JniCommon, DEBUG,
         "getscanrangestats: Prefetching and caching the entire tablet map for fid %llu.%llu.%llu",
         FID_ARGS(table->primaryFid()));
  TabletLookupResponse tablets;
  if (const int err = GetFullTabletMap(table, startKey, endKey, &tablets)) return err;
  if (tablets.numtotaltablets() == 0) return 0;
  const auto share = [&](__uint128_t whole) -> uint64_t {
    return whole * tablets.desc_size() / tablets.numtotaltablets();
  };
  stats->set_numrows(share(stats->numrows()));
  stats->set_size(share(stats->size()));
  stats->set_numtablets(tablets.desc_size());
  return 0;
}

struct TabletListing {
  int Fill(ClusterClient* client, Inode* table, const char* native);

  std::string startKey;
  std::string endKey;
  bool needSpaceUsage;
  bool prefetchTabletMap;
  TabletLookupResponse reply = {};
};

int TabletListing::Fill(ClusterClient* client, Inode* table, const char* native) {
  if (prefetchTabletMap) {
    GTRACE(JniCommon, DEBUG,
           "%s: Prefetching and caching the entire tablet map for fid %llu.%llu.%llu", native,
           FID_ARGS(table->primaryFid()));
    if (GetFullTabletMap(table, startKey, endKey, &reply) == 0) {
      clientStats().client.numtabletentriesfetched += reply.desc_size();
      if (needSpaceUsage) table->table().PopulateTabletStats(&reply);
      return 0;
    }
  }
  if (const int err = client->GetTabletsRPC(table, startKey, MaxTabletsListed, &reply)) return err;
  clientStats().client.numtabletentriesfetched += reply.desc_size();
  for (TabletDesc& tablet : *reply.mutable_desc()) {
    // In this native, an empty end key doesn't stand for the table's end. Callers know that.
    if (!needSpaceUsage || tablet.startkey() > endKey) break;
    TabletStatResponse stat;
    if (const int err = client->TabletStat(&tablet.fid(), &stat)) {
      GTRACE(JniCommon, ERROR,
             "GetTabletEntrySpaceUsage for tablet fid %llu.%llu.%llu failed with error %lld\n",
             FID_ARGS(tablet.fid()), err);
      return err;
    }
    *tablet.mutable_spaceusage() = stat.usage();
  }
  return 0;
}

struct TabletNative {
  const char* name;
  AdminCall::Complaint noFid, emptyFid;
};

// These natives take no user, so they act for the user to whom the thread is bound.
template <class Work>
void OnTablet(const TabletNative& native, AdminCall* call, jstring fidname, Work work) {
  const JavaString text(call->env(), fidname);
  call->Need(text, native.noFid);
  if (call->err()) return;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI %s -- fid = %s", native.name, text.c_str());
  call->Need(*text.c_str(), native.emptyFid);
  FidMsg fid;
  if (!call->CheckClient() && !call->Outcome(createFidFromStr(text.c_str(), &fid))) {
    call->Outcome(work(&fid));
  }
  GTRACE(JniCommon, DEBUG, "-- Exit JNI %s-- %s, err %lld", native.name, text.c_str(), call->err());
}

}  // namespace

VORL_CLIENT(jbyteArray, gettablestats)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtablePath, jstring jindexFid, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtablePath), indexFid(env, jindexFid);
  call.Need(jtablePath, "GetTableStats failed, table path cannot be null");
  call.Need(path, "GetTableStats failed, could not get table path");
  call.Need(indexFid || !jindexFid, "GetTableStats failed, could not get index fid");
  TableBasicStats stats;
  OnTableOrIndex(&call, path, indexFid, userInfo, [&](Inode* table, const FidMsg*) {
    stats = table->table().getStats();
    return 0;
  });
  return call.Reply(stats);
}

VORL_CLIENT(jbyteArray, getscanrangestats)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtablePath, jstring jindexFid, jbyteArray jstkey,
 jbyteArray jendkey, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtablePath), indexFid(env, jindexFid);
  call.Need(jtablePath, "GetScanRangeStats failed, table path cannot be null");
  call.Need(path, "GetScanRangeStats failed, could not get table path");
  call.Need(indexFid || !jindexFid, "GetScanRangeStats failed, could not get index fid");
  call.Need(jstkey, "GetScanRangeStats failed, could not get start key");
  call.Need(jendkey, "GetScanRangeStats failed, could not get end key");
  TableBasicStats stats;
  OnTableOrIndex(&call, path, indexFid, userInfo, [&](Inode* table, const FidMsg*) {
    return EstimateRange(table, CopyJavaBytes(env, jstkey), CopyJavaBytes(env, jendkey), &stats);
  });
  return call.Reply(stats);
}

VORL_CLIENT(jbyteArray, gettablets)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jstkey, jbyteArray jendkey,
 jboolean needSpaceUsage, jboolean prefetchTabletMap, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  TabletListing listing = {CopyJavaBytes(env, jstkey), CopyJavaBytes(env, jendkey),
                           needSpaceUsage != JNI_FALSE, prefetchTabletMap != JNI_FALSE};
  const JavaString path(env, jtpath);
  call.Need(path, "GetTablets failed, could not get path name");
  call.Need(jstkey, "GetTablets failed, could not get start key");
  call.Need(jendkey, "GetTablets failed, could not get end key");
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg*) {
    return listing.Fill(call.client(), table, "gettablets");
  });
  return call.Reply(listing.reply);
}

VORL_CLIENT(jbyteArray, gettabletswithfid)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtfid, jbyteArray jstkey, jbyteArray jendkey,
 jboolean needSpaceUsage, jboolean prefetchTabletMap, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  TabletListing listing = {CopyJavaBytes(env, jstkey), CopyJavaBytes(env, jendkey),
                           needSpaceUsage != JNI_FALSE, prefetchTabletMap != JNI_FALSE};
  const JavaString fid(env, jtfid);
  call.Need(fid, "GetTabletsWithFid failed, could not get index fid");
  call.Need(jstkey, "GetTabletsWithFid failed, could not get start key");
  call.Need(jendkey, "GetTabletsWithFid failed, could not get end key");
  call.OnTableWithFid(fid, userInfo, [&](Inode* table, const FidMsg*) {
    return listing.Fill(call.client(), table, "gettabletswithfid");
  });
  return call.Reply(listing.reply);
}

VORL_CLIENT(jbyteArray, tabletstat)
(JNIEnv* env, jobject, jlong clntPtr, jstring fidname, jobject errorValue) {
  AdminCall call(env, clntPtr, errorValue);
  TabletStatResponse reply;
  OnTablet({"tabletstat", "tabletstat failed, could not extract fid",
            "tabletstat failed, invalid fid, FID name length of 0"},
           &call, fidname,
           [&](const FidMsg* fid) { return call.client()->TabletStat(fid, &reply); });
  return call.Reply(reply);
}

VORL_CLIENT(void, splittableregion)
(JNIEnv* env, jobject, jlong clntPtr, jstring fidname, jboolean ignoreRegionTooSmallError,
 jobject errorValue) {
  AdminCall call(env, clntPtr, errorValue);
  OnTablet({"splittableregion", "splittableregion failed, could not get fid",
            "splittableregion failed, invalid fid"},
           &call, fidname, [&](const FidMsg* fid) {
             return call.client()->SplitTableRegion(fid, ignoreRegionTooSmallError);
           });
}

VORL_CLIENT(void, packtableregion)
(JNIEnv* env, jobject, jlong clntPtr, jstring fidname, jint comtype, jobject errorValue) {
  AdminCall call(env, clntPtr, errorValue);
  OnTablet({"packtableregion", "packtableregion failed, could not get fid",
            "packtableregion failed, invalid fid"},
           &call, fidname,
           [&](const FidMsg* fid) { return call.client()->PackTableRegion(fid, comtype); });
}

VORL_CLIENT(void, mergetableregion)
(JNIEnv* env, jobject, jlong clntPtr, jstring fidname, jobject errorValue) {
  AdminCall call(env, clntPtr, errorValue);
  OnTablet({"mergetableregion", "mergetableregion failed, could not get fid",
            "mergetableregion failed, invalid fid"},
           &call, fidname, [&](const FidMsg* fid) { return call.client()->MergeTableRegion(fid); });
}

}  // namespace vorl::fs
