// Requests about single tablets, and about a cluster's gateways.

#include <cerrno>

#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesTabletAdmin;

// Sends a request that changes a tablet. A failure for which `excused` is true counts as success.
template <class Reply, class Request>
int ChangeRegion(ClusterClient* client, uint16_t procedure, const char* name, const FidMsg& tablet,
                 Request request, bool (*excused)(int err, const Reply&) = nullptr) {
  GTRACE(Client, DEBUG, "-- Enter %s -- region %llu.%llu.%llu", name, FID_ARGS(tablet));
  *request.mutable_tablet() = tablet;
  Reply reply;
  int err = SendAsCaller(client, TableRequest(procedure, name), tablet, &request, &reply);
  if (err == 0) {
    GTRACE(Client, DEBUG, "%s success", name);
  } else if (excused && excused(err, reply)) {
    GTRACE(Client, DEBUG,
           "%s failed because region is too small for region %llu.%llu.%llu. Ignoring the error as "
           "caller passed flag to ignore region too small error.",
           name, FID_ARGS(tablet));
    err = 0;
  } else {
    GTRACE(Client, ERROR, "%s failed with error %s(%lld) for region %llu.%llu.%llu", name,
           STRERROR(err), err, FID_ARGS(tablet));
  }
  GTRACE(Client, DEBUG, "-- Exit %s -- region %llu.%llu.%llu", name, FID_ARGS(tablet));
  return err;
}

bool IsTooSmall(int err, const TabletSplitResponse& reply) {
  return err == EINVAL && reply.regiontoosmall();
}

constexpr RequestPolicy Unchecked(uint16_t procedure, const char* name) {
  RequestPolicy policy = TableRequest(procedure, name);
  policy.checksAlive = false;
  return policy;
}

// Ends a request at once after ESTALE and ERANGE: the caller has to look the tablet up again.
struct StaleTabletEnds final : RequestSteps {
  bool EndsWith(Attempt* attempt) override {
    return attempt->err == 0 && IsTabletStale(attempt->status);
  }
};

}  // namespace

int ClusterClient::SplitTableRegion(const FidMsg* tablet, bool ignoreRegionTooSmall) {
  return ChangeRegion<TabletSplitResponse>(this, TabletSplitProc, "SplitTableRegion", *tablet,
                                           TabletSplitRequest(),
                                           ignoreRegionTooSmall ? IsTooSmall : nullptr);
}

int ClusterClient::PackTableRegion(const FidMsg* tablet, int compactionType) {
  if (!ForcedCompactionType_IsValid(compactionType)) return EINVAL;
  TabletCompactRequest request;
  request.set_type(static_cast<ForcedCompactionType>(compactionType));
  return ChangeRegion<TabletCompactResponse>(this, TabletCompactProc, "PackTableRegion", *tablet,
                                             request);
}

int ClusterClient::MergeTableRegion(const FidMsg* tablet) {
  return ChangeRegion<TabletMergeResponse>(this, TabletMergeProc, "MergeTableRegion", *tablet,
                                           TabletMergeRequest());
}

int ClusterClient::TabletStat(const FidMsg* tablet, TabletStatResponse* resp) {
  GTRACE(Client, DEBUG, "-- Enter TabletStat -- table %llu.%llu.%llu", FID_ARGS(*tablet));
  TabletStatRequest request;
  *request.mutable_tablet() = *tablet;
  const int err =
      SendAsCaller(this, TableRequest(TabletStatProc, "TabletStatProc"), *tablet, &request, resp);
  if (err) {
    GTRACE(Client, ERROR, "TabletStat failed, error %s(%lld), tablet %llu.%llu.%llu", STRERROR(err),
           err, FID_ARGS(*tablet));
  } else {
    GTRACE(Client, DEBUG, "TabletStat: success");
  }
  GTRACE(Client, DEBUG, "-- Exit TabletStat -- table %llu.%llu.%llu", FID_ARGS(*tablet));
  return err;
}

int ClusterClient::SendSegmentImportRequest(const FidMsg* tablet, const ImportSegmentRequest& req,
                                            ImportSegmentResponse* resp) {
  StaleTabletEnds steps;
  const int err = !NamesAUser(&req.creds())
                      ? EINVAL
                      : Send(this, Unchecked(ImportSegmentProc, "ImportSegmentProc"), *tablet, req,
                             resp, {.steps = &steps});
  if (err) {
    GTRACE(Client, ERROR, "ImportSegmentProc failed with error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*tablet));
  }
  return err;
}

int ClusterClient::SendBucketImportRequest(const FidMsg* tablet, const ImportBucketRequest& req,
                                           ImportBucketResponse* resp) {
  if (!NamesAUser(&req.creds())) return EINVAL;
  StaleTabletEnds steps;
  return Send(this, Unchecked(ImportBucketProc, "ImportBucketProc"), *tablet, req, resp,
              {.steps = &steps});
}

int ClusterClient::GetGatewayIps(const char* clusterName, const char* file, bool skipCache,
                                 std::vector<std::vector<uint64_t>>* gateways, int* source) {
  gateways->clear();
  GTRACE(Client, DEBUG, ">GetGatewayIps: file %s", file);
  FidMsg fid;
  if (const int err = LookupFid(file, &fid, /*resolve_last=*/true)) {
    TRACE_FAILED_LOOKUP(err, "GetGatewayIps failed for file %s, LookupFid error %s(%lld)", file,
                        STRERROR(err), err);
    return err;
  }
  GatewayLookupRequest request;
  request.set_clustername(clusterName ? clusterName : clusterName_);
  request.set_skipcache(skipCache);
  GatewayLookupResponse reply;
  const int err =
      SendAsCaller(this, Unchecked(GatewayLookupProc, "GatewayLookupProc"), fid, &request, &reply);
  if (source && reply.has_source()) *source = reply.source();
  if (err) {
    GTRACE(Client, ERROR, "GetGatewayIps failed to lookup gateway IPs %s(%lld)", STRERROR(err),
           err);
    return err;
  }
  for (const IPPort& gateway : reply.ipports()) {
    std::vector<uint64_t>& addresses = gateways->emplace_back();
    for (const uint32_t host : gateway.hosts()) {
      addresses.push_back(uint64_t{host} << 32 | static_cast<uint16_t>(gateway.port()));
    }
  }
  return 0;
}

}  // namespace vorl::fs
