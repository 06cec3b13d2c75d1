// A consumer's requests to the server of a stream's meta tablet.

#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/quibraserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CcMetatablet;

// Comes before all keys of a stream, so it lies in the meta tablet.
constexpr std::string_view MetaKey = "";

template <class Work>
int OnStream(QuibraClient* client, std::string_view streamName, int* cause, Work work) {
  StreamScope stream(client, streamName);
  const int err = stream.error() ? stream.error() : stream.EndsWith(work(stream));
  if (cause) *cause = stream.error() ? stream.cause() : err;
  return err;
}

JoinStatusCode JoinStatusOf(int err) {
  switch (err) {
    case EINVAL:
      return ARGUMENTS_INVALID;
    case ENOSYS:
      return FUNCTION_UNAVAILABLE;
    case EACCES:
      return STREAM_AUTHORIZATION_FAILED;
    default:
      return RPC_FAILURE;
  }
}

}  // namespace

int QuibraClient::FindMetaServerBinding(std::string_view streamName, RpcBinding** binding,
                                        ClusterClient** cluster, Fid* fid) {
  return OnStream(this, streamName, nullptr, [&](const StreamScope& stream) {
    TabletRef tablet;
    if (const int err = stream.inode()->table().tablets().GetTabletEntry(MetaKey, &tablet)) {
      GTRACE(StreamsClient, ERROR, "GetTabletEntry in FindMetaServerId failed with error %d", err);
      return err;
    }
    if (cluster) *cluster = stream.cluster();
    if (fid) *fid = tablet->fid;
    return stream.cluster()->GetMasterServerId(tablet->fid, binding);
  });
}

int QuibraClient::QuibraSubscriptionRequest(std::string_view streamName, SubscriptionRequest* req,
                                            SubscriptionResponse* resp, int* cause) {
  return OnStream(this, streamName, cause, [&](const StreamScope& stream) {
    return stream.cluster()->QuibraSubscription(stream.inode(), MetaKey, req, resp);
  });
}

int QuibraClient::QuibraSubscriptionAck(std::string_view streamName, SubscriptionUpdateAck* req) {
  return OnStream(this, streamName, nullptr, [req](const StreamScope& stream) {
    return stream.cluster()->QuibraSubscriptionAck(stream.inode(), MetaKey, req);
  });
}

void QuibraClient::QuibraJoinGroupRequest(JoinGroupRequest* req, JoinGroupResponse* resp) {
  StreamScope stream(this, config_.consumerDefaultStreamName_);
  if (stream.error()) {
    GTRACE(StreamsClient, ERROR, "OpenStreamAndCache failed with error %d", stream.error());
    resp->set_joinstatus(stream.error() == EACCES ? STREAM_AUTHORIZATION_FAILED
                                                  : STREAM_UNAVAILABLE);
    return;
  }
  const int err = stream.cluster()->QuibraJoinGroup(stream.inode(), MetaKey, req, resp);
  if (stream.EndsWith(err)) resp->set_joinstatus(JoinStatusOf(err));
}

}  // namespace vorl::fs
