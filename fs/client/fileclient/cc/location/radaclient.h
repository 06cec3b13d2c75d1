#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/location/outage.h"
#include "fs/client/fileclient/cc/location/radalist.h"
#include "fs/proto/common.pb.h"

namespace google::protobuf {
class MessageLite;
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf

namespace vorl::fs {

struct RADAHost;
namespace rada {
class ContainerRootLookupResponse;
}

// The rules for one kind of request to the location service. Only the lengths of the sleeps are the
// same for all kinds.
struct RadaPolicy {
  int procedure;         // of rada::RADAProg
  const char* function;  // "GetCidForVolume": the name in log lines about sleeps
  const char* what;      // "ContainerLookup RPC": begins log lines about missing tickets

  // The first try goes to the master. Other requests start at any server, and turn to the master
  // when a server tells them to.
  bool masterFirst = false;

  // After how many tries a soft mount gives up: `maxNoMaster` holds if servers know no master yet
  // (status ESRCH), `maxSilent` if none has answered. 0: once all servers have been tried.
  int maxNoMaster = 0;
  int maxSilent = 0;
  // The request waits for a master as long as it takes, on a soft mount too.
  bool awaitsMaster = false;
  // On a soft mount the request goes from a silent server to the next one without a sleep.
  bool movesOnAtOnce = false;

  // The status ServerAsksToRetry sends the request to the next server. For other requests it is the
  // final answer.
  bool retriesWhenAsked = false;
  // Older servers don't have the procedure, so ENOSYS is the final answer. For other requests
  // ENOSYS means that the server is still starting, and they go on to the next one.
  bool mayBeUnknown = false;
  // The server needs time for the request, so it may be silent for long. Other requests are
  // answered in milliseconds: if there are several servers, they go on to the next one after
  // seconds of silence, until all have had their turn.
  bool takesTime = false;

  // What a soft mount answers once all servers have been tried. 0: the last server's error or
  // status.
  int exhausted = 0;
};

// One try of a request, for the log lines of the caller.
struct RadaAttempt {
  int err;        // the transport's; 0: there is a reply
  int status;     // the reply's
  uint64_t rada;  // the server, as RpcBinding::GetPeer names it
  int numTries;
};

// Asks a cluster's location service, whose servers it keeps in a list.
//
// Shared by a CidCache and the thread that looks for new servers, so make it with std::make_shared.
// That thread may wait for the names' resolver while the client ends. Any thread may use this
// object.
class RadaClient : public std::enable_shared_from_this<RadaClient> {
 public:
  explicit RadaClient(const std::string& clusterName)
      : clusterName_(clusterName), outage_(Outage::OfCluster(clusterName)) {}

  // Call this before the first request. `radaIps` has the servers, each as address << 32 | port.
  // Only the first 50 are used.
  void Init(int count, const uint64_t* radaIps);

  // Whether any server is known. Never turns back to false.
  bool HasRadas() const { return radas_.size() > 0; }

  // Sends one request, again and again if need be, until a server has answered it or `policy` says
  // to give up. Calls `attempted` after each try. Answers 0 and fills `reply`, or an error code:
  //
  //   EPIPE          there is no server to ask, on a hard mount too
  //   NoTicket       no ticket for the cluster
  //   InvalidTicket  a wrong ticket
  //   other          of the transport, or the reply's status
  //
  // On a hard mount it goes on as long as no server answers.
  template <class Reply>
  int MakeRADARpcCall(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
                      Reply* reply, const std::function<void(const RadaAttempt&)>& attempted = {}) {
    return Call(policy, request, reply, [reply] { return reply->status(); }, attempted);
  }

  // Takes over the servers that a reply lists, if any. `answered` is the server that has sent the
  // reply, as RpcBinding::GetPeer names it, or 0. Answers what getIPType answers from now on.
  IPType TakeRadas(const rada::ContainerRootLookupResponse& reply, uint64_t answered = 0);

  // The client's class: on which side of the cluster's network it is. So these are the addresses
  // that it wants when it asks for servers.
  IPType getIPType() const { return static_cast<IPType>(clientClass_.load()); }

  // Whether requests are repeated without end.
  bool isHardMount() const { return hardMount_; }
  void setHardMount(bool hard) { hardMount_ = hard; }

  // Where the processes of this host tell each other which servers they didn't
  // reach.
  std::string unreachableRadaDir_ = "/tmp/radainfo";

  // The binding that all clients share for the RADA at these addresses.
  RpcBinding* GetBindingTo(const std::vector<uint32_t>& ips, uint16_t port) const;

 private:
  // How far a request has come.
  struct Progress {
    bool toMaster;
    int numFinds;  // numFinds_, as this request has last seen it
    int numTries = 0;
    int timeouts = 0;                // the tries that a server let time out
    RpcBinding* answered = nullptr;  // the last server that has answered, if any
  };

  int Call(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
           google::protobuf::MessageLite* reply, const std::function<int()>& status,
           const std::function<void(const RadaAttempt&)>& attempted);
  int PrepareNextTry(const RadaPolicy& policy, RpcBinding* failed, int err, int status,
                     Progress* progress);
  bool MoveToNextRada(RpcBinding* failed, Progress* progress);
  // How long a server gets to answer if others can be asked instead.
  static constexpr uint64_t BriefMillis = 3000;
  // Gives up after `maxMillis`, or if that is 0, after the usual time.
  static int SendReqToRADA(RpcBinding* rada, int procedure,
                           const google::protobuf::MessageLite& request,
                           google::protobuf::MessageLite* reply, uint64_t maxMillis);

  // A request with more tries than this has tried all servers.
  int TriesOfAll() const { return 2 * radas_.size(); }

  // The functions that keep the list of servers.
  using Radas = RadaList::Radas;
  void SetUnreachableRadas(Radas* radas);
  void ShareSuspects(Radas suspects) const;
  int GetClientClass(const rada::ContainerRootLookupResponse& reply) const;
  int FindInConf(const google::protobuf::RepeatedPtrField<IPPort>& radas, int clientClass) const;
  bool Lists(const google::protobuf::RepeatedPtrField<IPPort>& radas, uint64_t server) const;
  // Does the same as TakeRadas, but leaves the clusters file out of account. With `onlyNews`, keeps
  // the list as it is if the reply names no server that it lacks. Answers whether the reply names
  // one.
  bool ProcessRADAIPs(const rada::ContainerRootLookupResponse& reply, uint64_t answered,
                      bool onlyNews = false);

  // These look for new servers.
  bool StartSearch(bool allFailed, Progress* progress);
  void EndSearch(bool allFailed, bool found);
  bool FindRadas(bool allFailed, RpcBinding* answered);
  bool rereadRadaInfo();

  int AskForRadas(RpcBinding* rada, rada::ContainerRootLookupResponse* reply) const;
  std::vector<RADAHost> ReadHosts() const;
  Radas FindNewRadas(bool* lacksAddress) const;

  const std::string clusterName_;  // empty: not known, the clusters file isn't read again

  Outage* const outage_;

  std::atomic<bool> hardMount_{false};
  // A request has tried all servers in vain, and no other has got an answer since. So other
  // requests on a soft mount needn't try them all, too.
  std::atomic<bool> allRadaServersChecked_{false};

  RadaList radas_;

  // Other processes of this host leave a hint which servers they didn't reach (unreachableradas.h).
  // Init sets both of these by that hint.
  Radas hinted_;  // the servers in the hint: tried last, so this client may not have asked them
  bool uselessHint_ = false;  // the hint named all servers, so it was ignored

  std::atomic<int> clientClass_{INTERNAL_ONLY};  // an IPType

  std::atomic<uint32_t> radaConfLastCheckedTime_{0};
  std::atomic<int> numFinds_{0};  // how many searches have added new servers to radas_

  std::mutex searchMtx_;  // guards the next three
  std::condition_variable searchEnded_;
  bool isSearching_ = false;
  // Three seconds after the last search began. Until then requests wait for it, and if it was in
  // vain, no other one begins.
  uint64_t awaitedUntilMillis_ = 0;

  // Only the search under way uses these.
  std::filesystem::file_time_type radaConfFileMtime_;  // of the clusters file that was last read
  // If all known servers fail after this time, the clusters file is read again, though it hasn't
  // changed: names in it may lead to other hosts by then. 0 if the file was read, or couldn't be,
  // and no new host has answered, or one has no address yet. It may still be starting.
  uint64_t fileCountsUntilMillis_ = 0;
};

}  // namespace vorl::fs
