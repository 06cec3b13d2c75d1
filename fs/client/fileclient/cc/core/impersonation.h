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
// Either may be withdrawn, and come back.
//
// Part of a client; any thread may use it.
class Impersonation {
 public:
  Impersonation(bool secure, uid_t clientUid);

  bool enabled() const { return ImpersonationEnabled; }
  // Whether any client of the process has ever been able to. Then whoever isn't valid is
  // refused; until then he gets the process's own rights.
  bool hasEverBeenEnabled() const;
  // Also true for a process that has never had the right, and doesn't ask for it.
  bool UserValidForOperation(uid_t userID, const char* userName);
  // Looks at once whether the right is there, on a plain cluster.
  void CheckImpersonation();

 private:
  static constexpr uint64_t RecheckMillis = 300'000;

  const bool secure_;
  const uid_t clientUid_;
  std::atomic<bool> PerformImpersonationCheck{false};  // it is asked for
  std::atomic<bool> ImpersonationEnabled;
  std::atomic<uint64_t> lastImpersonationCheck{0};  // steady ms
};

}  // namespace vorl::fs
