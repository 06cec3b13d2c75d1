// All requests to stream servers except the fetch of messages.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/proto/quibraserver.pb.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesStreamRpc;

// Ends a request at once after ESTALE and ERANGE: another server would answer the same.
class EndsIfStale final : public RequestSteps {
  bool EndsWith(Attempt* attempt) override {
    return attempt->err == 0 && IsTabletStale(attempt->status);
  }
};

template <class Request, class Reply>
int SendToTablet(ClusterClient* client, QuibraProg procedure, const char* name, const Fid& tablet,
                 Request* request, Reply* reply) {
  const RequestPolicy policy = {.program = QuibraServerProgramId,
                                .procedure = static_cast<uint16_t>(procedure),
                                .name = name,
                                .isUpdate = true,
                                .checksAlive = false,
                                .ofTable = true};
  EndsIfStale steps;
  return SendAsCaller(client, policy, tablet, request, reply, {.steps = &steps});
}

int TellOfLookup(int err, const char* sender) {
  if (err) GTRACE(Client, ERROR, "GetTabletEntry in %s failed with error %d", sender, err);
  return err;
}

int FindTablet(Inode* inode, std::string_view key, const char* sender, TabletRef* tablet) {
  return TellOfLookup(inode->table().tablets().GetTabletEntry(key, tablet), sender);
}

// Sends a request of a consumer group to the tablet that holds `rowKey`. `tabletFid` is the
// request's field for the tablet. Answers ESTALE if the table is gone, and ERANGE if the tablet has
// moved: then the next call finds it.
template <class Request, class Reply>
int SendByKey(QuibraProg procedure, const char* sender, Inode* inode, std::string_view rowKey,
              FidMsg* tabletFid, Request* request, Reply* reply) {
  TabletRef tablet;
  if (const int err = FindTablet(inode, rowKey, sender, &tablet)) return err;
  tablet->fid.CopyTo(tabletFid);
  TableState& table = inode->table();
  int err = SendToTablet(table.client(), procedure, sender, tablet->fid, request, reply);
  if (IsTabletStale(err)) {
    const int lookupErr = table.tablets().FollowTablet(err, rowKey, &tablet).err;
    err = lookupErr ? lookupErr : ERANGE;
  }

  if (err == ERANGE) {
    GTRACE(Client, DEBUG, "Table %s, ERANGE in %s.", inode->name(), sender);
  } else if (err && procedure == ListenerSubscrUpdateAckProc) {
    GTRACE(Client, ERROR,
           "QuibraSubscriptionAck failed for table %s, error = %s, fid %llu.%llu.%llu",
           inode->name(), STRERROR(err), FID_ARGS(tablet->fid));
  } else if (err) {
    GTRACE(Client, DEBUG, "%s, error = %s, fid %llu.%llu.%llu",
           sender + (" failed for table " + inode->name()), STRERROR(err), FID_ARGS(tablet->fid));
  }
  return err;
}

int SendStat(Inode* inode, const Fid& tablet, TopicFeedStatRequest* request,
             TopicFeedStatResponse* reply) {
  TableState& table = inode->table();
  tablet.CopyTo(request->mutable_tabletfid());
  request->set_schemaversion(table.schemaVersion());
  reply->Clear();
  return SendToTablet(table.client(), TopicFeedStatProc, "TopicFeedStatProc", tablet, request,
                      reply);
}

// Asks the tablet that holds the request's start key, even if that has just split or moved.
int StatFrom(Inode* inode, TopicFeedStatRequest* request, TopicFeedStatResponse* reply,
             TabletRef* tablet) {
  constexpr const char* Sender = "QuibraTopicFeedStat";
  if (const int err = FindTablet(inode, request->startkey(), Sender, tablet)) return err;
  for (RetryPace pace;;) {
    const Fid asked = (*tablet)->fid;
    const int err = SendStat(inode, asked, request, reply);
    if (err == 0) return 0;
    if (!IsTabletStale(err)) {
      GTRACE(Client, ERROR,
             "TopicFeedStatProcRPC failed for table %s, error = %s, fid %llu.%llu.%llu",
             inode->name(), STRERROR(err), FID_ARGS(asked));
      return err;
    }
    const auto [lookupErr, isFinal] =
        inode->table().tablets().FollowTablet(err, request->startkey(), tablet, &pace);
    if (lookupErr) return TellOfLookup(lookupErr, Sender);
    if (err == ERANGE) {
      GTRACE(Client, DEBUG, "Table %s, ERANGE in TopicFeedStat. Retrying with new tablet",
             inode->name());
    } else if (!isFinal) {
      GTRACE(Client, DEBUG,
             "Table %s, ESTALE in TopicFeedStat operation. Retrying with new tablet.",
             inode->name());
    } else {
      GTRACE(Client, ERROR, "Error in TopicFeedStat for table %s, error: %s(%lld)", inode->name(),
             STRERROR(err), err);
      return err;
    }
  }
}

// Adds the figures of the next tablet. Tablets must come in the order of their keys.
void AddUp(const TopicFeedStatInfo& part, TopicFeedStatInfo* sum) {
  sum->set_physicalsize(sum->physicalsize() + part.physicalsize());
  sum->set_logicalsize(sum->logicalsize() + part.logicalsize());
  // A server may leave out an offset that is 0. And it may tell of a tablet without messages, too,
  // with -1.
  if (part.has_maxseq() || part.logicalsize() > 0) {
    const bool isFirst = !sum->has_maxseq() || sum->maxseq() < 0;
    if (isFirst) sum->set_minseq(part.minseq());
    if (isFirst || part.maxseq() > sum->maxseq()) sum->set_maxseq(part.maxseq());
  }
  if (!part.has_timerange()) return;
  const TimeRange known = sum->has_timerange() ? sum->timerange() : part.timerange();
  sum->mutable_timerange()->set_mints(std::min(known.mints(), part.timerange().mints()));
  sum->mutable_timerange()->set_maxts(std::max(known.maxts(), part.timerange().maxts()));
}

void AddLocation(CidCache* cidCache, const Fid& tablet, TopicFeedStatInfo* stat) {
  tablet.CopyTo(stat->mutable_fid());
  std::vector<std::string> hosts;
  std::vector<uint16_t> ports;
  const char* master = nullptr;
  uint16_t masterPort = 0;
  if (cidCache->GetHostsPortsForCid(tablet.cid(), &hosts, &ports, &master, &masterPort) < 0) return;
  if (master) {
    stat->set_master(master);
    stat->set_masterport(masterPort);
  }
  for (const std::string& host : hosts) stat->add_servers(host);
  for (const uint16_t port : ports) stat->add_serverports(port);
}

}  // namespace

int ClusterClient::QuibraHeartbeat(RpcBinding* binding, HeartbeatRequest* req,
                                   HeartbeatResponse* resp) {
  if (!binding) return -ENOENT;
  if (const int err = AddCredentials(req->mutable_creds())) return err;
  const int err =
      SendOnce(*this, binding, QuibraServerProgramId, ListenerHeartbeatProc, *req, resp);
  if (err) {
    GTRACE(Client, DEBUG, "Failed to send heartbeat to binding %p, %lld.%lld.%lld.%lld:%lld err %s",
           binding, PEER_ARGS(binding->GetPeer()), STRERROR(err));
  }
  return err;
}

int ClusterClient::QuibraSubscription(Inode* inode, std::string_view rowKey,
                                      SubscriptionRequest* req, SubscriptionResponse* resp) {
  return SendByKey(ListenerSubscriptionProc, "QuibraSubscription", inode, rowKey,
                   req->mutable_tabletfid(), req, resp);
}

int ClusterClient::QuibraSubscriptionAck(Inode* inode, std::string_view rowKey,
                                         SubscriptionUpdateAck* req) {
  SubscriptionUpdateAckResponse resp;
  return SendByKey(ListenerSubscrUpdateAckProc, "QuibraSubscriptionAck", inode, rowKey,
                   req->mutable_tabletfid(), req, &resp);
}

int ClusterClient::QuibraJoinGroup(Inode* inode, std::string_view rowKey, JoinGroupRequest* req,
                                   JoinGroupResponse* resp) {
  return SendByKey(QuibraJoinGroupProc, "QuibraJoinGroup", inode, rowKey,
                   req->mutable_metatabletfid(), req, resp);
}

int ClusterClient::QuibraStatFeedsOnTablet(Inode* inode, const Fid& tabletFid,
                                           TopicFeedStatResponse* resp) {
  const Fid& table = inode->primaryFid();
  GTRACE(Client, DEBUG, "-- Enter QuibraStatFeedsOnTablet -- table %llu.%llu.%llu",
         FID_ARGS(table));
  TopicFeedStatRequest request;
  const int err = SendStat(inode, tabletFid, &request, resp);
  if (err) {
    GTRACE(Client, ERROR, "TopicFeedStat failed, error %s(%lld), tablet %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(tabletFid));
  } else {
    GTRACE(Client, DEBUG, "QuibraStatFeedsOnTablet: success");
  }
  GTRACE(Client, DEBUG, "-- Exit QuibraStatFeedsOnTablet -- table %llu.%llu.%llu", FID_ARGS(table));
  return err;
}

int ClusterClient::QuibraTopicFeedStat(Inode* inode, std::string_view startKey,
                                       std::string_view endKey, TopicFeedStatInfo* statp) {
  statp->Clear();
  TopicFeedStatRequest request;
  request.set_startkey(std::string(startKey));
  request.set_endkey(std::string(endKey));
  while (request.startkey() < endKey) {
    TopicFeedStatResponse reply;
    TabletRef tablet;
    if (const int err = StatFrom(inode, &request, &reply, &tablet)) return err;
    if (reply.feedinfos_size() > 0) AddUp(reply.feedinfos(0), statp);
    if (!reply.has_nextkey()) {
      AddLocation(&cidCache_, tablet->fid, statp);
      break;
    }
    if (reply.nextkey() <= request.startkey()) return EIO;
    request.set_startkey(reply.nextkey());
  }
  return 0;
}

int ClusterClient::GetMasterServerId(const Fid& fid, RpcBinding** outBinding) {
  int serverId = 0, err = 0;
  RpcBinding* const binding = cidCache_.GetBinding(fid.cid(), /*isUpdate=*/true, &serverId, &err);
  if (!binding) return err;
  if (!cidCache_.IsServerAlive(serverId)) return EHOSTUNREACH;
  *outBinding = binding;
  return 0;
}

bool ClusterClient::VerifySnapshotInode(Inode* inode) {
  TabletRef tablet;
  if (FindTablet(inode, "a", "VerifySnapshotInode", &tablet)) return false;
  const uint32_t cid = tablet->fid.cid();
  int serverId = 0, err = 0;
  return cidCache_.GetBinding(cid, /*isUpdate=*/false, &serverId, &err) &&
         cidCache_.IsServerAlive(serverId) && cidCache_.IsSnapOrMirror(cid);
}

}  // namespace vorl::fs
