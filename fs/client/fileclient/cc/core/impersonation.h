#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace vorl::fs {

// Whether the process may act for other users on one cluster.
//
// On a secure cluster it may try, and the servers go by its ticket. On a plain one
// it takes VORL_IMPERSONATION_ENABLED, and a file of its user's name in conf/proxy.
//
// Part of a client; any thread may use it.
class Impersonation {
 public:
  Impersonation(bool secure, uid_t clientUid);

  bool enabled() const { return ImpersonationEnabled; }
  // Also true while impersonation isn't asked for: callers then act as the process.
  bool UserValidForOperation(uid_t userID, const char* userName);

 private:
  static constexpr uint64_t RecheckMillis = 300'000;

  void CheckImpersonation();

  const uid_t clientUid_;
  std::atomic<bool> PerformImpersonationCheck;
  std::atomic<bool> ImpersonationEnabled;
  std::atomic<uint64_t> lastImpersonationCheck{0};  // steady ms
};

}  // namespace vorl::fs
