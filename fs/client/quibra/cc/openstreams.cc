// The streams that a client has open.

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/quibra/cc/cause.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CcOpenstreams;

std::string_view PathInCluster(std::string_view streamName) {
  return streamName.substr(GetIndexOfStreamPath(streamName));
}

}  // namespace

QuibraStreamInfo::QuibraStreamInfo(std::string_view streamName, Inode* inode,
                                   ClusterClient* clusterclient)
    : streamName_(streamName),
      inode_(inode),
      clusterclient_(clusterclient),
      fid_(inode->primaryFid()) {}

QuibraStreamInfo::~QuibraStreamInfo() {
  ThreadIdentity process(nullptr);
  CodeOf([this] { return clusterclient_->Close(inode_, /*flush=*/true); });
}

StreamScope::StreamScope(QuibraClient* client, std::string_view streamName, bool canCache,
                         const StreamUser* user)
    : client_(client) {
  // A NUL would end the path early, and so open another stream.
  if (streamName.empty() || streamName.find('\0') != std::string_view::npos) {
    error_ = cause_ = EINVAL;
    return;
  }
  StreamRef open = client->FindOpenStream(GetNormalizedStreamName(streamName));
  int err = 0;
  ClusterClient* const cluster = open ? open->clusterclient_ : LookupOrAddCluster(streamName, &err);
  if (cluster) {
    if ((error_ = cause_ = Bind(user, cluster))) return;
    err = open ? 0 : client->OpenStreamOn(cluster, streamName, canCache, &open);
  }
  sinfo_ = std::move(open);
  if (sinfo_) return;
  cause_ = CauseOf(err);
  error_ = cause_ == ENOMEM ? ENOMEM : EINVAL;
}

StreamScope::StreamScope(QuibraClient* client, StreamRef sinfo)
    : client_(client), sinfo_(std::move(sinfo)) {
  error_ = cause_ = Bind(nullptr, cluster());
}

StreamScope::~StreamScope() {
  client_->CloseStream(std::move(sinfo_), stale_ ? ESTALE : 0);
}

int StreamScope::Bind(const StreamUser* user, ClusterClient* cluster) {
  return (user ? user_.emplace(*user, cluster) : user_.emplace(*client_, cluster)).error();
}

// Once a result was ESTALE, no later result changes that.
int StreamScope::EndsWith(int result) {
  result = CauseOf(JudgeTableError(inode(), PathInCluster(name()), result));
  stale_ |= result == ESTALE;
  return result;
}

StreamRef QuibraClient::FindOpenStream(std::string_view normalizedName) {
  std::lock_guard<std::mutex> hold(openStreamMutex_);
  const auto found = openStreams_.find(normalizedName);
  return found == openStreams_.end() ? nullptr : found->second;
}

// Answers 0, or the true cause of a failure.
int QuibraClient::OpenStreamOn(ClusterClient* cluster, std::string_view streamName, bool canCache,
                               StreamRef* sinfo) {
  const std::string path(PathInCluster(streamName));
  GTRACE(StreamsClient, INFO, "Opening stream with path %s, clusterclient (%p)", path, cluster);
  int err = 0;
  Inode* const inode = cluster->OpenTable(path.c_str(), nullptr, &err);
  if (!inode) {
    GTRACE(StreamsClient, ERROR, "%s does not exist", std::string(streamName));
    return err == ENOTDIR ? ENOENT : err;
  }
  InodeRef reference(inode);
  const StreamRef opened =
      std::make_shared<QuibraStreamInfo>(GetNormalizedStreamName(streamName), inode, cluster);
  reference.release();
  if (!inode->table().quibra()) {
    GTRACE(StreamsClient, ERROR, "%s is not a stream, cannot open", std::string(streamName));
    return ENOENT;
  }
  *sinfo = opened;
  if (!canCache) return 0;

  std::lock_guard<std::mutex> hold(openStreamMutex_);
  const auto [entry, isNew] = openStreams_.emplace(opened->streamName_, opened);
  if (isNew) {
    const int failure = CodeOf([&] { return openFids_.emplace(opened->fid_, opened), 0; });
    if (failure) openStreams_.erase(entry);
    return failure;
  }
  GTRACE(StreamsClient, INFO, "Another thread opened %s, deleting the new one", entry->first);
  *sinfo = entry->second;
  return 0;
}

int QuibraClient::OpenStream(std::string_view streamName, bool canCache, StreamRef* sinfo,
                             int* cause) {
  const StreamScope stream(this, streamName, canCache);
  *sinfo = stream.info();
  if (cause) *cause = stream.cause();
  return stream.error();
}

void QuibraClient::CloseStream(StreamRef sinfo, int err) {
  if (!sinfo || (err != ESTALE && err != -ESTALE)) return;
  std::lock_guard<std::mutex> hold(openStreamMutex_);
  const auto byName = openStreams_.find(sinfo->streamName_);
  if (byName == openStreams_.end() || byName->second != sinfo) return;
  openStreams_.erase(byName);
  const auto byFid = openFids_.find(sinfo->fid_);
  if (byFid != openFids_.end() && byFid->second == sinfo) openFids_.erase(byFid);
}

StreamRef QuibraClient::LookupFid(const Fid& fid) {
  std::lock_guard<std::mutex> hold(openStreamMutex_);
  const auto found = openFids_.find(fid);
  return found == openFids_.end() ? nullptr : found->second;
}

int QuibraClient::GetStreamInodeAndDefaults(StreamScope& stream, std::string_view streamName,
                                            StreamDefaults* defaults) {
  if (stream.error()) {
    GTRACE(StreamsClient, ERROR, "OpenStream for stream %s failed with err %d",
           PrintableName(streamName), stream.error());
    return stream.error();
  }
  const FidMsg table = stream.info()->fid_.ToMsg();
  GetTableSchemaResponse reply;
  if (const int err = stream.cluster()->GetTableAttr(&table, /*wantUpstreams=*/false, &reply)) {
    GTRACE(StreamsClient, ERROR, "GetTableAttr() for inode %s failed %d", stream.inode()->name(),
           err);
    return stream.EndsWith(err);
  }
  if (!reply.attr().isquibratable()) {
    GTRACE(StreamsClient, ERROR, "File %s is not a quibra table", stream.name());
    return EINVAL;
  }
  const char* const family = quibraInternalDefaults().cftopicmeta().c_str();
  if (const int err = stream.inode()->table().GetFamilyId(family, &defaults->topicMetaFamilyId)) {
    GTRACE(StreamsClient, ERROR, "GetFamilyId() for stream %s family %s failed with err %d",
           stream.name(), family, err);
    return stream.EndsWith(err);
  }
  defaults->autoCreateTopics = reply.attr().quibraattr().autocreatetopics();
  defaults->defaultFeedsPerTopic = reply.attr().quibraattr().defaultnumfeedspertopic();
  return 0;
}

}  // namespace vorl::fs
