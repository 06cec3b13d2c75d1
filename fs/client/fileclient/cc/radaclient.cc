#include "fs/client/fileclient/cc/radaclient.h"

#include <errno.h>

#include <algorithm>

#include "fs/proto/common.pb.h"
#include "fs/rpc/rpc_thr.h"

namespace vorl::fs {
namespace {

constexpr uint32_t BindingFlags = RpcBinding::AdvertiseLocalIps | RpcBinding::AdvertiseExternalIps |
                                  RpcBinding::TellPeersApart | RpcBinding::Unsent;

}  // namespace

void RadaClient::Init(int count, const uint64_t* radaIps) {
  std::lock_guard<std::mutex> hold(radaMtx_);
  for (int i = 0; i < std::min(count, RadaTabSz); ++i) {
    const uint32_t ip = radaIps[i] >> 32;
    RpcBinding::Options options;
    options.flags = BindingFlags;
    radaBinding_.push_back(RpcBinding::GetBindingTo(1, &ip, static_cast<uint16_t>(radaIps[i]),
                                                    clusterName_.c_str(), options));
  }
  hasRadas_ = !radaBinding_.empty();
}

// Each server gets one chance, in turn.
int RadaClient::Call(const RadaPolicy& policy, const google::protobuf::MessageLite& request,
                     google::protobuf::MessageLite* reply, const std::function<int()>& status,
                     const std::function<void(const RadaAttempt&)>& attempted) {
  int result = EPIPE;
  for (size_t tries = 1;; ++tries) {
    RpcBinding* rada;
    {
      std::lock_guard<std::mutex> hold(radaMtx_);
      if (tries > radaBinding_.size()) return result;
      rada = radaBinding_[curRada_];
      curRada_ = (curRada_ + 1) % radaBinding_.size();
    }
    reply->Clear();
    const int err =
        RpcThr::SendRequest(rada, RadaProgramId, policy.procedure, &request, 0, nullptr, reply);
    result = err ? err : status();
    if (attempted) attempted({err, err ? 0 : result, rada->GetPeer(), static_cast<int>(tries)});
    if (result == 0) return 0;
  }
}

}  // namespace vorl::fs
