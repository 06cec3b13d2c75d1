#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/quibra/cc/clusters.h"
#include "fs/client/quibra/cc/quibraconfig.h"
#include "fs/client/quibra/cc/types.h"

class _jobject;

namespace vorl::fs {

class ColumnFamily;
class Inode;
class JavaUser;
class JoinGroupRequest;
class JoinGroupResponse;
class QuibraClient;
class QuibraTopicMetaEntry;
class RpcBinding;
class SubscriptionRequest;
class SubscriptionResponse;
class SubscriptionUpdateAck;
class TableUpstreamDesc;
class TopicFeedStatInfo;
template <class Answer>
class NamedUser;

// An open stream. Whoever lets go of it last closes its table, which may take a remote
// call: hold no lock then. It may outlive its client.
struct QuibraStreamInfo {
  QuibraStreamInfo(std::string_view streamName, Inode* inode, ClusterClient* clusterclient);
  ~QuibraStreamInfo();
  QuibraStreamInfo(const QuibraStreamInfo&) = delete;
  QuibraStreamInfo& operator=(const QuibraStreamInfo&) = delete;

  const std::string streamName_;  // normalised
  Inode* const inode_;
  ClusterClient* const clusterclient_;
  const Fid fid_;  // of its table: a stream that was made anew has another
};
using StreamRef = std::shared_ptr<const QuibraStreamInfo>;

// Whom a stream client works for. With neither, the process's user.
struct StreamUser {
  const CredentialsMsg* creds = nullptr;
  _jobject* userInfo = nullptr;
};

// The calling thread acts for a stream client's user on one cluster, until the end of the
// scope. It may call Java: hold no lock. Callbacks run outside of it.
class UserScope {
 public:
  UserScope(const QuibraClient& client, ClusterClient* cluster);
  UserScope(const StreamUser& user, ClusterClient* cluster);

  // Unless it is 0, nothing may be sent. EACCES for a user who is refused.
  int error() const { return error_; }

 private:
  ThreadIdentity identity_{nullptr};
  const int error_;
};

// One operation on a stream: binds the client's user, opens the stream, and closes it with
// the result, so that after ESTALE it is opened afresh.
//
//   StreamScope stream(client, name);
//   if (stream.error()) return stream.error();
//   return stream.EndsWith(stream.cluster()->Something(stream.inode()));
class StreamScope {
 public:
  // Without `canCache` a stream that isn't open yet is opened for this scope alone. `user`
  // takes the place of the client's own.
  StreamScope(QuibraClient* client, std::string_view streamName, bool canCache = true,
              const StreamUser* user = nullptr);
  // For a stream that the caller has open.
  StreamScope(QuibraClient* client, StreamRef sinfo);
  ~StreamScope();

  // That of binding the user, ENOMEM, or EINVAL for any other stream that can't be opened. Then
  // `cause` tells why: ENOENT if there is no such stream, else a positive code.
  int error() const { return error_; }
  int cause() const { return cause_; }

  // Without an error. A copy of `info` keeps the stream open.
  const StreamRef& info() const { return sinfo_; }
  Inode* inode() const { return sinfo_->inode_; }
  ClusterClient* cluster() const { return sinfo_->clusterclient_; }
  const char* name() const { return sinfo_->streamName_.c_str(); }

  // Notes the result, and answers its positive code: EHOSTUNREACH if no server was found, and
  // ESTALE if another stream is there now.
  int EndsWith(int result);

 private:
  int Bind(const StreamUser* user, ClusterClient* cluster);

  QuibraClient* const client_;
  std::optional<UserScope> user_;
  StreamRef sinfo_;
  int error_ = 0;
  int cause_ = 0;
  bool stale_ = false;
};

// The answer of a change that wants its topic's record written. No error code.
inline constexpr int WriteTopic = INT32_MIN;

// What producer, consumer and administrator have in common: settings, a user, open streams,
// and the records of topics.
//
// Any thread may use it. Unless a method says otherwise it answers 0 or a positive error code,
// and may make remote calls: hold no lock.
class QuibraClient : public QuibraMagic {
 public:
  // Its life and its user (quibraclient.cc).

  // All but `magic` may be null. The calling thread stays bound as it was.
  QuibraClient(const QuibraConfig* config, int32_t magic, JNIEnv* env, _jobject* userInfo,
               const CredentialsMsg* userCreds);
  // Closes the client, unless that is done.
  ~QuibraClient() override;
  QuibraClient(const QuibraClient&) = delete;

  // Unless it is 0, the user can't be resolved, and the client must not be handed out.
  int initError() const { return initError_; }
  // Lets go of the open streams and the Java user. Nobody may use the client any more.
  void CloseClient();

  virtual bool isChangelog() const { return false; }
  const QuibraConfig& config() const { return config_; }
  // Of the client's user on the default cluster: the client id of who has set none. ENOENT if
  // there is no such cluster.
  int GetOwnUserName(std::string* name) const;

  // Open streams (openstreams.cc).

  // For who keeps a stream open beyond one operation. The codes are StreamScope's; `cause`
  // may be null.
  int OpenStream(std::string_view streamName, bool canCache, StreamRef* sinfo,
                 int* cause = nullptr);
  // With ESTALE or -ESTALE the next open finds the stream afresh. Null is ignored.
  void CloseStream(StreamRef sinfo, int err);
  // The open stream that has this table, or null. No remote call.
  StreamRef LookupFid(const Fid& fid);

  struct StreamDefaults {
    uint32_t topicMetaFamilyId = 0;
    bool autoCreateTopics = false;
    int defaultFeedsPerTopic = 0;
  };
  // Asks the table's server. A scope that has failed gives its error.
  static int GetStreamInodeAndDefaults(StreamScope& stream, std::string_view streamName,
                                       StreamDefaults* defaults);

  // The records of topics (topicmeta.cc; their format is in topicrecord.h).

  // One read for all; `topicEntries` and `retErrs` have a place for each topic. A topic gets
  // 0, ENOENT without a record, EIO for one that can't be decoded, or the error of its read. With
  // `populateMaxSeqNum` each partition's last offset is asked for, -1 if it has no rows.
  // Without, PerFeedMaxSeqNum holds fillers.
  int LookupTopicMetaEntries(StreamScope& stream, std::span<const std::string_view> topicNames,
                             bool populateMaxSeqNum, QuibraTopicMetaEntry* topicEntries,
                             int* retErrs);
  // Answers the topic's code.
  int LookupTopicMetaEntry(StreamScope& stream, std::string_view topicName, bool populateMaxSeqNum,
                           QuibraTopicMetaEntry* topicEntry);
  // With `headOnly` only the tablet of the partition's newest rows is asked.
  static int StatPartition(StreamScope& stream, std::string_view topicName, int feedId,
                           uint32_t topicUniq, bool headOnly, TopicFeedStatInfo* fstat);
  // The offset of its last message, -1 if it has no rows.
  static int FindMaxSeq(StreamScope& stream, std::string_view topicName, int feedId,
                        uint32_t topicUniq, bool headOnly, int64_t* maxSeq);

  // Creates a topic, also in place of a deleted one; 0 partitions are the stream's default.
  // One that exists gives EEXIST and its record, unless it is a change log that may be reused.
  // `pUpstreamDesc` and `entryp` may be null.
  int MatchOrCreateTopicInternal(std::string_view streamName, std::string_view topicName,
                                 int numFeeds, bool isAutoCreate, const ColumnFamily* cfList,
                                 int cfListSize, const TableUpstreamDesc* pUpstreamDesc,
                                 bool useExistingTopic, QuibraTopicMetaEntry* entryp);
  int CreateTopicInternal(std::string_view streamName, std::string_view topicName, int numFeeds,
                          bool isAutoCreate, QuibraTopicMetaEntry* entryp);
  int MergeTopicEntryColumnFamily(std::string_view topicFullName, const ColumnFamily* srcCfList,
                                  int srcCfListSize);

  // The meta tablet, which is a stream's first, and its server (metatablet.cc). An output
  // that is a pointer to a plain value may be null; `cause` is a failure's true cause.

  int FindMetaServerBinding(std::string_view streamName, RpcBinding** binding,
                            ClusterClient** cluster = nullptr, Fid* fid = nullptr);
  int QuibraSubscriptionRequest(std::string_view streamName, SubscriptionRequest* req,
                                SubscriptionResponse* resp, int* cause = nullptr);
  int QuibraSubscriptionAck(std::string_view streamName, SubscriptionUpdateAck* req);
  // To the consumer's default stream. Every failure is a JoinStatus.
  void QuibraJoinGroupRequest(JoinGroupRequest* req, JoinGroupResponse* resp);

 protected:
  // What becomes of a topic's record. `entry` is the stored one, or empty after a `readErr`.
  // It is written, with the next UpdateSeq, if the answer is WriteTopic. Any other answer is
  // the result.
  using TopicChange = std::function<int(int readErr, QuibraTopicMetaEntry* entry)>;
  // Reads, changes and writes on condition, and again if somebody else was faster. A record that
  // has been written although its reply was lost is known again. `entry` is left as it was
  // written, or as `change` left it.
  int ChangeTopic(StreamScope& stream, std::string_view topicName, uint32_t topicMetaFamilyId,
                  const TopicChange& change, QuibraTopicMetaEntry* entry);
  // The same by a full name, for a topic that must have a record.
  using ExistingChange = std::function<int(std::string_view topic, QuibraTopicMetaEntry* entry)>;
  int ChangeExistingTopic(std::string_view topicFullName, const ExistingChange& change);

  // Steps of operations on topics, each with its line in the log if it fails.
  static int SplitTopicName(std::string_view topicFullName, std::string_view* streamName,
                            std::string_view* topicName);
  static int CheckStream(StreamScope& stream, std::string_view streamName,
                         StreamDefaults* defaults);
  static int TellLookupFailure(std::string_view topicName, int err);
  static int RefuseIfDeleted(std::string_view topicName, const QuibraTopicMetaEntry& entry);

  // Runs what is left of a close that mustn't wait. It may call the application.
  static void FinishLater(const std::function<void()>& rest);

  QuibraConfig config_;  // fixed once the constructors are through

 private:
  friend class StreamScope;
  friend class UserScope;

  int BindUser(ClusterClient* cluster) const;
  int ResolveUser(ClusterClient* cluster) const;
  StreamRef FindOpenStream(std::string_view normalizedName);
  int OpenStreamOn(ClusterClient* cluster, std::string_view streamName, bool canCache,
                   StreamRef* sinfo);
  int CheckAndPutTopicEntry(StreamScope& stream, std::string_view topicKey,
                            uint32_t topicMetaFamilyId, const int64_t* oldUpdateSeq,
                            const QuibraTopicMetaEntry& newEntry, bool* putExecutedp,
                            bool* replyLost);

  std::shared_ptr<const JavaUser> userInfo_;
  // Looks the user up again now and then, for groups change and grants expire. It is set by
  // the first look-up that succeeds, together with userResolved_.
  mutable std::unique_ptr<const NamedUser<const JavaUser>> user_;
  mutable std::once_flag userFound_;
  mutable std::atomic<bool> userResolved_{false};
  std::unique_ptr<const CredentialsMsg> userCreds_;
  int initError_ = 0;

  std::mutex openStreamMutex_;  // guards these two; innermost
  NameMap<StreamRef> openStreams_;
  std::unordered_map<Fid, StreamRef, QuibraHashFid> openFids_;
};

}  // namespace vorl::fs
