#include "fs/rpc/security_helper.h"

#include <cerrno>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/assert.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/cipher.h"
#include "fs/common/security/clusterconf.h"
#include "fs/common/security/security.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/call.h"
#include "fs/rpc/server.h"

namespace vorl::fs {
namespace {

constexpr uint64_t NeverExpires = 922337203685477;  // in seconds

using Done = std::function<void(int err)>;

// A question to the location service, which any of its servers may answer. Deletes
// itself at the end, after `done`. It all runs on the RPC thread, and ends with ENOMEM
// if there is no memory for a step.
template <class Request, class Reply>
class ServerKeyRetriever {
 public:
  using Install = std::function<int(const Reply&)>;

  struct Question {
    const char* name;
    int procedure;
    Request request;
    Install install;  // takes a good answer
  };

  static void Start(std::vector<RpcBinding*> radas, Question question, Done done) {
    if (!RpcServer::Get()) return done(ENOTCONN);
    auto* retriever =
        new ServerKeyRetriever(std::move(radas), std::move(question), std::move(done));
    GlobalDispatch::ExecuteAt(CpuQ_Rpc, Begin, retriever, 0, 0, &retriever->wa_);
  }

 private:
  enum RadaStatus { NotPermitted = 1, BecomingMaster = 3, NotMaster = EROFS };
  // How the question has ended; none if it goes on.
  using Verdict = std::optional<int>;
  static constexpr uint64_t MillisToMaster = 3000;
  // How long each server may take, until all have had their turn.
  static constexpr uint64_t BriefMillis = 3000;

  ServerKeyRetriever(std::vector<RpcBinding*> radas, Question question, Done done)
      : radas_(std::move(radas)), question_(std::move(question)), done_(std::move(done)) {}

  static void Begin(void* arg, int) {
    auto* retriever = static_cast<ServerKeyRetriever*>(arg);
    retriever->Take([retriever] {
      // These bindings show the ticket by which the location service knows this host.
      for (RpcBinding*& rada : retriever->radas_) rada = rada->BorrowForRadaKey();
      retriever->turns_ = retriever->radas_;
      return retriever->Ask();
    });
  }

  static void AskAgain(void* arg, int) {
    auto* retriever = static_cast<ServerKeyRetriever*>(arg);
    retriever->Take([retriever] { return retriever->Ask(); });
  }

  template <class Step>
  void Take(Step step) {
    Verdict verdict;
    if (const int err = CodeOf([&] { return verdict = step(), 0; })) verdict = err;
    if (verdict) End(*verdict);
  }

  Verdict Ask() {
    // A binding that was made before its cluster was known to be secure is plain:
    // keys mustn't travel on it, and anybody could answer.
    while (asked_ < turns_.size() && !turns_[asked_]->secure_) ++asked_;
    if (asked_ == turns_.size()) return NotMaster;
    if (const int err = call_.frame.SetMessage(&question_.request)) return err;
    call_.reply.Expect(&reply_.emplace());
    call_.programId = RadaProgramId;
    call_.procedureId = question_.procedure;
    call_.timeoutMillis_ = RpcBinding::TimeoutMillis();
    if (IsBrief()) call_.timeoutMillis_ = std::min(call_.timeoutMillis_, BriefMillis);
    call_.cbarg_ = this;
    call_.doneCB_ = [](void* arg, int err) {
      auto* retriever = static_cast<ServerKeyRetriever*>(arg);
      retriever->Take([retriever, err] { return retriever->Answered(err); });
    };
    turns_[asked_]->SendRequest(&call_);
    return {};
  }

  bool IsBrief() const { return radas_.size() > 1 && asked_ < radas_.size(); }

  Verdict Answered(int err) {
    if (err == 0) err = call_.reply.Parse();
    const int status = reply_->status();
    if (err || status == NotMaster) {
      if (err == ETIMEDOUT && IsBrief()) turns_.push_back(turns_[asked_]);
      ++asked_;
      return Ask();
    }
    if (status == 0) return question_.install(*reply_);
    if (status == BecomingMaster) {
      GlobalDispatch::AddTimed(MillisToMaster, AskAgain, this, 0, 0, &wa_);
      return {};
    }
    const uint64_t rada = turns_[asked_]->GetPeer();
    if (status == NotPermitted) {
      LogLine(
          "%s RPC to RADA %d.%d.%d.%d:%d failed with status: %d. The provided uid %d lacks "
          "privileges to send this RPC.\n\n",
          question_.name, PEER_ARGS(rada), status, question_.request.creds().uid());
    } else {
      LogLine("%s RPC to RADA %d.%d.%d.%d:%d failed with status: %d. Exiting..\n\n", question_.name,
              PEER_ARGS(rada), status);
    }
    return status;
  }

  void End(int err) {
    const std::unique_ptr<ServerKeyRetriever> self(this);
    for (RpcBinding* rada : radas_) rada->GiveBack();
    done_(err);
  }

  std::vector<RpcBinding*> radas_;
  std::vector<RpcBinding*> turns_;  // a server that didn't answer in time has a second turn
  const Question question_;
  const Done done_;
  size_t asked_ = 0;
  std::optional<Reply> reply_;  // made anew for each server: the last one may be half made
  RpcWorkArea call_;
  GlobalDispatchWA wa_;
};

using KeyRetriever = ServerKeyRetriever<rada::GetServerKeyRequest, rada::GetServerKeyResponse>;
using TicketRetriever =
    ServerKeyRetriever<rada::GetServerTicketRequest, rada::GetServerTicketResponse>;

TicketAndKeyStore& Tickets() {
  return Security::GetSecurityInstance()->ticketAndKeyStore();
}

bool HasTicket(ServerKeyType keyType, const char* clusterName) {
  TicketAndKey unused;
  return Tickets().GetTicketAndKeyForCluster(keyType, clusterName, &unused) == 0;
}

// Like HasTicket, but looks into the ticket file too.
bool FindsTicket(ServerKeyType keyType, const char* clusterName) {
  TicketAndKey unused;
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(keyType, clusterName,
                                                                    &unused) == 0;
}

bool HasServerKey() {
  Key unused;
  return Security::GetSecurityInstance()->keyStore().GetKey(ServerKey, &unused) == 0;
}

// Gets the user whom this host's ticket for the location service names.
int GetRadaUser(const char* clusterName, CredentialsMsg* creds) {
  TicketAndKey ticket;
  if (const int err = Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
          RadaKey, clusterName, &ticket)) {
    return err;
  }
  *creds = ticket.usercreds();
  return creds->has_uid() ? 0 : EINVAL;  // without a uid the request would be taken for root's
}

int InstallServerKeyAndTicket(const rada::GetServerKeyResponse& reply, const std::string& cluster,
                              bool isDefaultCluster, const CredentialsMsg& creds) {
  Security& security = *Security::GetSecurityInstance();
  std::vector<uint32_t> uids;
  std::vector<uint64_t> times;
  for (const rada::BlacklistedAeMsg& user : reply.blacklistedaes()) {
    uids.push_back(user.id());
    times.push_back(user.blacklisttime());
  }
  if (!uids.empty()) {
    RpcBinding::BlacklistUsersAndCloseConnections(uids.data(), times.data(), uids.size(), false);
  }

  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(creds.uid());
  *wanted.mutable_usercreds()->mutable_gids() = creds.gids();
  wanted.set_expirytime(NeverExpires);
  TicketAndKey ticket;
  if (const int err = Security::GenerateTicketAndKeyUsingServerKey(ServerKey, reply.serverkey(),
                                                                   wanted, &ticket)) {
    return err;
  }
  if (isDefaultCluster) {
    security.keyStore().SetKey(ServerKey, reply.serverkey());
    if (Cipher::IsUsable(reply.clusterkey())) {
      security.keyStore().SetKey(ClusterKey, reply.clusterkey());
    }
  }
  return Tickets().SetTicketAndKey(ServerKey, cluster, ticket);
}

bool IsDefaultCluster(const std::string& cluster) {
  ClusterConfParser clusters(nullptr, OptionTokens::Skip);
  const char* const name = clusters.GetDefaultClusterName();
  return name && name == cluster;
}

void RetrieveServerKey(RpcBinding* const* radas, int count, const char* clusterName,
                       bool ticketWillDo, Done done) {
  CredentialsMsg creds;
  int err = Security::GetSecurityInstance()->LoadVorlServerTicketEntries();
  if (!err) err = GetRadaUser(clusterName, &creds);
  // The user's own ticket will do only if this host has none: a server whose user has a ticket too
  // must still get its key.
  if (err == ENOENT && ticketWillDo && FindsTicket(ServerKey, clusterName)) return done(0);
  if (err) return done(err);
  const std::string cluster = clusterName;
  // This is found out here and not in `install`, for that runs on the RPC thread, which reads no
  // files.
  const bool isDefault = IsDefaultCluster(cluster);
  KeyRetriever::Question question = {"GetServerKeyRequest", rada::GetServerKeyProc, {}, {}};
  *question.request.mutable_creds() = creds;
  question.request.set_sendblacklistinfo(true);
  question.install = [=](const rada::GetServerKeyResponse& reply) {
    return InstallServerKeyAndTicket(reply, cluster, isDefault, creds);
  };
  KeyRetriever::Start({radas, radas + count}, std::move(question), std::move(done));
}

// Answers a function that runs the callback on the work queue of the thread that calls CallBack.
Done CallBack(CallbackFunc callback, void* arg) {
  struct Step {
    CallbackFunc callback;
    void* arg;
    GlobalDispatchWA wa = {};
    std::shared_ptr<Step> self = {};  // keeps the step alive while it is queued
  };
  // The step is allocated now, for there may be no memory when the answer comes.
  const auto step = std::make_shared<Step>(Step{callback, arg});
  return [step, qid = MyCpuQid()](int err) {
    if (qid == 0 || qid == MyCpuQid()) return step->callback(step->arg, err);
    const auto run = [](void* arg, int err) {
      const std::shared_ptr<Step> step = std::move(static_cast<Step*>(arg)->self);
      step->callback(step->arg, err);
    };
    step->self = step;
    GlobalDispatch::ExecuteAt(qid, run, step.get(), err, 0, &step->wa);
  };
}

}  // namespace

int SecurityHelper::PopulateVorlServerKeyAwait(RpcBinding* const* radas, int numOfBindings,
                                               const char* clusterName) {
  if (!Session::IsNeeded(clusterName) || HasTicket(ServerKey, clusterName)) return 0;
  VORL_ASSERT(MyCpuQid() != CpuQ_Rpc);
  // The promise is shared: the RPC thread may still be in set_value when this thread goes on.
  const auto result = std::make_shared<std::promise<int>>();
  RetrieveServerKey(radas, numOfBindings, clusterName, true,
                    [=](int err) { result->set_value(err); });
  return result->get_future().get();
}

void SecurityHelper::PopulateVorlServerKey(RpcBinding* const* radas, int numOfBindings,
                                           const char* clusterName, bool checkKeyPresence,
                                           CallbackFunc callback, void* arg) {
  const bool isThere = checkKeyPresence ? HasServerKey() : HasTicket(ServerKey, clusterName);
  if (!Session::IsNeeded(clusterName) || isThere) return callback(arg, 0);
  RetrieveServerKey(radas, numOfBindings, clusterName, !checkKeyPresence, CallBack(callback, arg));
}

void SecurityHelper::PopulateVorlServerTicket(RpcBinding* const* radas, int numOfBindings,
                                              const char* curClusterName,
                                              const char* targetClusterName, ServerKeyType keyType,
                                              CallbackFunc callback, void* arg) {
  if (!Session::IsNeeded(curClusterName) || FindsTicket(keyType, targetClusterName)) {
    return callback(arg, 0);
  }
  CredentialsMsg creds;
  if (const int err = GetRadaUser(curClusterName, &creds)) return callback(arg, err);
  TicketRetriever::Question question = {
      "GetServerTicketRequest", rada::GetServerTicketProc, {}, {}};
  *question.request.mutable_creds() = creds;
  question.request.set_keytype(keyType);
  question.request.set_clustername(targetClusterName);
  question.install =
      [=, target = std::string(targetClusterName)](const rada::GetServerTicketResponse& reply) {
        const TicketAndKey& ticket = reply.serverticket();
        if (!Cipher::IsUsable(ticket.userkey())) return EINVAL;
        return Tickets().SetTicketAndKey(keyType, target, ticket);
      };
  TicketRetriever::Start({radas, radas + numOfBindings}, std::move(question),
                         CallBack(callback, arg));
}

}  // namespace vorl::fs
