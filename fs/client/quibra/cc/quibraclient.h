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
class ApiCommonUserInfo;
template <class Answer>
class NamedUser;
template <class Answer>
class UserOfClusters;

// An open stream. When the last StreamRef to it goes, its table is closed, which may take a remote
// call: so hold no lock when you let go of one. A stream may outlive the client that has opened it.
struct QuibraStreamInfo {
  QuibraStreamInfo(std::string_view streamName, Inode* inode, ClusterClient* clusterclient);
  ~QuibraStreamInfo();
  QuibraStreamInfo(const QuibraStreamInfo&) = delete;
  QuibraStreamInfo& operator=(const QuibraStreamInfo&) = delete;

  const std::string streamName_;  // normalised
  Inode* const inode_;
  ClusterClient* const clusterclient_;
  const Fid fid_;  // of its table; a stream that is removed and made again has another
};
using StreamRef = std::shared_ptr<const QuibraStreamInfo>;

// The user that a stream client works for. If both are null, that is the process's user.
struct StreamUser {
  const CredentialsMsg* creds = nullptr;
  _jobject* userInfo = nullptr;
};

// While this object lives, the calling thread acts for a stream client's user on one cluster. The
// constructor may call Java, so hold no lock. Don't call the application meanwhile: its callbacks
// mustn't run as this user.
class UserScope {
 public:
  UserScope(const QuibraClient& client, ClusterClient* cluster);
  UserScope(const StreamUser& user, ClusterClient* cluster);

  // If this isn't 0, the thread doesn't act for the user, and must not send anything. EACCES if the
  // user is refused.
  int error() const { return error_; }

 private:
  ThreadIdentity identity_{nullptr};
  const int error_;
};

// One operation on a stream. It binds the client's user and opens the stream. EndsWith() takes the
// operation's result: after ESTALE the next operation opens the stream afresh.
//
//   StreamScope stream(client, name);
//   if (stream.error()) return stream.error();
//   return stream.EndsWith(stream.cluster()->Something(stream.inode()));
class StreamScope {
 public:
  // Without `canCache` a stream that isn't open yet is opened for this scope alone. Unless it is
  // null, `user` takes the place of the client's own user.
  StreamScope(QuibraClient* client, std::string_view streamName, bool canCache = true,
              const StreamUser* user = nullptr);
  // For a stream that the caller has open.
  StreamScope(QuibraClient* client, StreamRef sinfo);
  ~StreamScope();

  // 0 if the stream is open. Else it is the error of binding the user, ENOMEM, or EINVAL if the
  // stream can't be opened for another reason. That reason is cause(): ENOENT if there is no such
  // stream, or another positive code.
  int error() const { return error_; }
  int cause() const { return cause_; }

  // For a stream that is open. A copy of info() keeps it open.
  const StreamRef& info() const { return sinfo_; }
  Inode* inode() const { return sinfo_->inode_; }
  ClusterClient* cluster() const { return sinfo_->clusterclient_; }
  const char* name() const { return sinfo_->streamName_.c_str(); }

  // Call this with the operation's result. Answers its positive code: EHOSTUNREACH if no server was
  // found, and ESTALE if there is another stream at this path now.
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

// The answer of a TopicChange that wants the topic's record to be written. It is no error code.
inline constexpr int WriteTopic = INT32_MIN;

// What producer, consumer and administrator have in common: settings, a user, open streams,
// and the records of topics.
//
// Any thread may use a client. Unless its comment says otherwise, a method answers 0 or a positive
// error code, and may make remote calls: so hold no lock.
class QuibraClient : public QuibraMagic {
 public:
  // The client's life and its user (quibraclient.cc).

  // All pointers may be null. The calling thread acts for the same user afterwards as before.
  QuibraClient(const QuibraConfig* config, int32_t magic, JNIEnv* env, _jobject* userInfo,
               const CredentialsMsg* userCreds);
  // Closes the client, unless it is closed already.
  ~QuibraClient() override;
  QuibraClient(const QuibraClient&) = delete;

  // If this isn't 0, the user couldn't be resolved, and the client must not be given to a caller.
  int initError() const { return initError_; }
  // Lets go of the open streams and of the Java user. After that, the client must not be used.
  void CloseClient();

  virtual bool isChangelog() const { return false; }
  const QuibraConfig& config() const { return config_; }
  // Answers the setting "client.id", or else the login name of the client's user. That name is kept
  // once it is known. Empty until the client has got a cluster that can tell the user.
  std::string ClientId() const;

  // Open streams (openstreams.cc).

  // Call this to keep a stream open beyond one operation. The codes are those of StreamScope;
  // `cause` may be null.
  int OpenStream(std::string_view streamName, bool canCache, StreamRef* sinfo,
                 int* cause = nullptr);
  // If `err` is ESTALE or -ESTALE, the client forgets this open stream, and the next OpenStream()
  // opens it afresh. A null `sinfo` is ignored.
  void CloseStream(StreamRef sinfo, int err);
  // The open stream that has this table, or null. No remote call.
  StreamRef LookupFid(const Fid& fid);

  struct StreamDefaults {
    uint32_t topicMetaFamilyId = 0;
    bool autoCreateTopics = false;
    int defaultFeedsPerTopic = 0;
  };
  // Asks the table's server for the stream's defaults. If `stream` couldn't be opened, its error is
  // the answer.
  static int GetStreamInodeAndDefaults(StreamScope& stream, std::string_view streamName,
                                       StreamDefaults* defaults);

  // The records of topics (topicmeta.cc; their format is in topicrecord.h).

  // Reads the records of all these topics at once. `topicEntries` and `retErrs` have a place for
  // each topic. A topic's error is 0, ENOENT if it has no record, EIO if the record can't be
  // decoded, or the error of reading it. With `populateMaxSeqNum` the servers are also asked for
  // the last offset of each partition, and PerFeedMaxSeqNum holds these; -1 is for a partition
  // without rows. Without it, PerFeedMaxSeqNum holds only fillers.
  int LookupTopicMetaEntries(StreamScope& stream, std::span<const std::string_view> topicNames,
                             bool populateMaxSeqNum, QuibraTopicMetaEntry* topicEntries,
                             int* retErrs);
  // The same for one topic. Answers its error.
  int LookupTopicMetaEntry(StreamScope& stream, std::string_view topicName, bool populateMaxSeqNum,
                           QuibraTopicMetaEntry* topicEntry);
  // Gives a partition's statistics. With `headOnly` only the tablet that holds its newest rows is
  // asked.
  static int StatPartition(StreamScope& stream, std::string_view topicName, int feedId,
                           uint32_t topicUniq, bool headOnly, TopicFeedStatInfo* fstat);
  // Gives the offset of the partition's last message, or -1 if it has no rows. Asks the tablet for
  // the newest rows, and the others only if that one has none.
  static int FindMaxSeq(StreamScope& stream, std::string_view topicName, int feedId,
                        uint32_t topicUniq, int64_t* maxSeq);

  // Creates a topic, also in place of a deleted one. If `numFeeds` is 0, the topic gets as many
  // partitions as the stream's default says. A topic that exists gives EEXIST and its record,
  // unless it is a change log that may be reused. `pUpstreamDesc` and `entryp` may be null.
  int MatchOrCreateTopicInternal(std::string_view streamName, std::string_view topicName,
                                 int numFeeds, bool isAutoCreate, const ColumnFamily* cfList,
                                 int cfListSize, const TableUpstreamDesc* pUpstreamDesc,
                                 bool useExistingTopic, QuibraTopicMetaEntry* entryp);
  int CreateTopicInternal(std::string_view streamName, std::string_view topicName, int numFeeds,
                          bool isAutoCreate, QuibraTopicMetaEntry* entryp);
  int MergeTopicEntryColumnFamily(std::string_view topicFullName, const ColumnFamily* srcCfList,
                                  int srcCfListSize);

  // The meta tablet, which is a stream's first tablet, and its server (metatablet.cc). An output
  // whose default is null may be left out. `cause` gets the true cause of a failure.

  int FindMetaServerBinding(std::string_view streamName, RpcBinding** binding,
                            ClusterClient** cluster = nullptr, Fid* fid = nullptr);
  int QuibraSubscriptionRequest(std::string_view streamName, SubscriptionRequest* req,
                                SubscriptionResponse* resp, int* cause = nullptr);
  int QuibraSubscriptionAck(std::string_view streamName, SubscriptionUpdateAck* req);
  // Sends the request to the server of the consumer's default stream. `resp` tells every failure as
  // a JoinStatus.
  void QuibraJoinGroupRequest(JoinGroupRequest* req, JoinGroupResponse* resp);

 protected:
  // Changes a topic's record, or decides against it. `entry` is the stored record, or empty if
  // reading it has given a `readErr`. If the answer is WriteTopic, `entry` is written with the next
  // UpdateSeq. Any other answer is the result of the whole operation.
  using TopicChange = std::function<int(int readErr, QuibraTopicMetaEntry* entry)>;
  // Reads a topic's record, lets `change` change it, and writes it unless another client has
  // changed the record meanwhile. In that case it begins again. If the reply to a write was lost,
  // it finds out whether the record has been written. At the end `entry` is the record that was
  // written, or what `change` has left there.
  int ChangeTopic(StreamScope& stream, std::string_view topicName, uint32_t topicMetaFamilyId,
                  const TopicChange& change, QuibraTopicMetaEntry* entry);
  // The same for the topic with this full name, which must have a record.
  using ExistingChange = std::function<int(std::string_view topic, QuibraTopicMetaEntry* entry)>;
  int ChangeExistingTopic(std::string_view topicFullName, const ExistingChange& change);

  // Steps of operations on topics. A step that fails writes a line to the log.
  static int SplitTopicName(std::string_view topicFullName, std::string_view* streamName,
                            std::string_view* topicName);
  static int CheckStream(StreamScope& stream, std::string_view streamName,
                         StreamDefaults* defaults);
  static int TellLookupFailure(std::string_view topicName, int err);
  static int RefuseIfDeleted(std::string_view topicName, const QuibraTopicMetaEntry& entry);

  // Runs `rest`, the rest of a close, on another thread, because the calling thread must not wait.
  // `rest` may call the application.
  static void FinishLater(const std::function<void()>& rest);

  QuibraConfig config_;  // fixed once the constructors are through

 private:
  friend class StreamScope;
  friend class UserScope;

  int BindUser(ClusterClient* cluster) const;
  int BindUserElsewhere(ClusterClient* cluster) const;
  int ResolveUser(ClusterClient* cluster) const;
  StreamRef FindOpenStream(std::string_view normalizedName);
  int OpenStreamOn(ClusterClient* cluster, std::string_view streamName, bool canCache,
                   StreamRef* sinfo);
  int CheckAndPutTopicEntry(StreamScope& stream, std::string_view topicKey,
                            uint32_t topicMetaFamilyId, const int64_t* oldUpdateSeq,
                            const QuibraTopicMetaEntry& newEntry, bool* putExecutedp,
                            bool* replyLost);

  std::shared_ptr<const JavaUser> userInfo_;
  // The cluster that tells the user's login name: the default cluster, or else the first one that
  // the client has used. The Java object holds what this cluster says of the user.
  mutable std::atomic<ClusterClient*> usersCluster_{nullptr};
  mutable std::mutex loginNameMutex_;
  mutable std::string loginName_;  // guarded by loginNameMutex_; empty until it is known
  // What the other clusters say.
  std::unique_ptr<UserOfClusters<ApiCommonUserInfo>> userElsewhere_;
  // The Java user. Looks him up again now and then, because groups change and grants expire. Set by
  // the first look-up that succeeds, together with userResolved_.
  mutable std::unique_ptr<const NamedUser<const JavaUser>> user_;
  mutable std::once_flag userFound_;
  mutable std::atomic<bool> userResolved_{false};
  std::unique_ptr<const CredentialsMsg> userCreds_;
  int initError_ = 0;

  std::mutex openStreamMutex_;  // guards the two maps; innermost
  NameMap<StreamRef> openStreams_;
  std::unordered_map<Fid, StreamRef, QuibraHashFid> openFids_;
};

}  // namespace vorl::fs
