#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/location/outage.h"
#include "fs/client/fileclient/cc/location/radalist.h"

namespace google::protobuf {
class MessageLite;
template <typename Element>
class RepeatedPtrField;
}  // namespace google::protobuf

namespace vorl::fs {

class CidCacheOwner;
class IPPort;
namespace rada {
class ContainerRootLookupResponse;
}

// How a request to the location service differs from others. The lengths of
// sleeps are the same for all.
struct RadaPolicy {
  int procedure;         // of rada::RADAProg
  const char* function;  // "GetCidForVolume": names it in lines that tell of sleeps
  const char* what;      // "ContainerLookup RPC": begins lines that tell of missing tickets

  // Others start at any server and turn to the master when told so.
  bool masterFirst = false;

  // When a soft mount gives up because a server knows no master yet (status ESRCH),
  // and when because none has answered: after so many tries. 0: once all servers
  // have been tried.
  int maxNoMaster = 0;
  int maxSilent = 0;
  // It waits for a master as long as it takes, on a soft mount too.
  bool awaitsMaster = false;
  // On a soft mount it doesn't sleep between a silent server and the next.
  bool movesOnAtOnce = false;

  // Status ServerAsksToRetry sends it to the next server; else it is final.
  bool retriesWhenAsked = false;
  // Older servers don't have the procedure, so ENOSYS is final. Else ENOSYS comes from
  // one that is still starting.
  bool mayBeUnknown = false;
  // The server has work to do. Others are answered in milliseconds, so they pass over
  // who is silent for seconds, until all have had their turn.
  bool takesTime = false;

  // What a soft mount answers once all servers have been tried; 0: what the last
  // one did.
  int exhausted = 0;
};

// One try of a request, for the lines that its operation writes.
struct RadaAttempt {
  int err;        // of the transport; 0: there is a reply
  int status;     // the reply's
  uint64_t rada;  // the server, as RpcBinding::GetPeer names it
  int numTries;
};

// Asks a cluster's location service, whose servers it keeps in a list.
//
// Part of a CidCache. Any thread may use it.
class RadaClient {
 public:
  RadaClient(CidCacheOwner* client, const std::string& clusterName)
      : client_(client), clusterName_(clusterName), outage_(Outage::OfCluster(clusterName)) {}

  // Before the first request. Each server as address << 32 | port; the first 50
  // count.
  void Init(int count, const uint64_t* radaIps);

  // Whether there is anybody to ask. Never turns back to false.
  bool HasRadas() const { return radas_.size() > 0; }

  // Runs one request until a server has answered it, or all hope is gone.
  // `attempted` is called after each try. Answers 0 and fills `reply`, or an
  // error code:
  //
  //   EPIPE          there is no server to ask, on a hard mount too
  //   NoTicket       no ticket for the cluster
  //   InvalidTicket  a wrong ticket
  //   other          of the transport, or the reply's status
  //
  // On a hard mount it takes no silence for an answer.
  template <class Reply>
  int MakeRADARpcCall(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
                      Reply* reply, const std::function<void(const RadaAttempt&)>& attempted = {}) {
    return Call(
        policy, request, reply, [reply] { return reply->status(); }, attempted);
  }

  // Takes over the servers that a reply lists, if any. Answers the client's
  // class, as CidCacheOwner::clientClass has it.
  int TakeRadas(const rada::ContainerRootLookupResponse& reply);

  // Requests are repeated without end.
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
    int numTries = 0;
    int passedOver = 0;
  };

  int Call(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
           google::protobuf::MessageLite* reply, const std::function<int()>& status,
           const std::function<void(const RadaAttempt&)>& attempted);
  int PrepareNextTry(const RadaPolicy& policy, RpcBinding* failed, int err, int status,
                     Progress* progress);
  bool MoveToNextRada(RpcBinding* failed, Progress* progress);
  // With `briefly` it gives up after some seconds.
  static int SendReqToRADA(RpcBinding* rada, int procedure,
                           const google::protobuf::MessageLite& request,
                           google::protobuf::MessageLite* reply, bool briefly);

  // A request that has tried that often has tried them all.
  int TriesOfAll() const { return 2 * radas_.size(); }

  // What is behind the list of servers.
  using Radas = RadaList::Radas;
  void SetUnreachableRadas(Radas* radas);
  void ShareSuspects(Radas suspects) const;
  int GetClientClass(const rada::ContainerRootLookupResponse& reply) const;
  int FindInConf(const google::protobuf::RepeatedPtrField<IPPort>& radas, int clientClass) const;
  void ProcessRADAIPs(const rada::ContainerRootLookupResponse& reply, int clientClass);

  // Look for new servers in the clusters file; false if it has none.
  bool RereadIfModified(bool allFailed);
  bool rereadRadaInfo(bool allFailed);
  Radas FindNewRadas() const;

  CidCacheOwner* const client_;
  const std::string clusterName_;  // empty: not known, the clusters file isn't read again

  Outage* const outage_;

  std::atomic<bool> hardMount_{false};
  // Nobody has got an answer since some request tried them all: no reason for
  // others on a soft mount to do that, too.
  std::atomic<bool> allRadaServersChecked_{false};

  RadaList radas_;

  // How the other processes' hint has fared, which is known before the first request.
  Radas hinted_;              // servers that are tried late for it, so nobody here has asked them
  bool uselessHint_ = false;  // it named all

  std::atomic<uint32_t> radaConfLastCheckedTime_{0};
  std::mutex rereadMtx_;  // held while the clusters file is read and new servers are tried
  std::filesystem::file_time_type radaConfFileMtime_;  // guarded by rereadMtx_
  bool newRadaWasSilent_ = false;  // when the file was read last; guarded by rereadMtx_
};

}  // namespace vorl::fs
