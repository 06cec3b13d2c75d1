#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <set>
#include <string>

namespace vorl::fs {

class RpcBinding;

// Knows whether a cluster's location service is away, so that the user hears of it once when that
// begins and once when it ends, however many clients of the cluster the process has.
//
// All clients of a cluster share one object. It is never freed. Any thread may use it.
class Outage {
 public:
  static Outage* OfCluster(const std::string& name);

  // Call this when a server has answered. True if the user is to hear that the service is back.
  bool EndsWithAnswer();
  // Call this when one of the service's servers, asked at `askedMillis`, has not answered, and the
  // request goes on waiting. True if the user is to hear that the service is away: none of its
  // servers has answered for two seconds.
  bool BeginsWithSilence(const RpcBinding* server, size_t numServers, uint64_t askedMillis);

 private:
  Outage() = default;

  std::mutex mtx_;  // guards all below
  uint64_t lastAnswerMillis_ = 0;
  std::set<const RpcBinding*> silent_;  // the servers that haven't answered since lastAnswerMillis_
  uint64_t sinceMillis_ = 0;            // when the first server in silent_ was asked
  bool isTold_ = false;
};

}  // namespace vorl::fs
