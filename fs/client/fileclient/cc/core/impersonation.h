#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace vorl::fs {

// Whether the process may act for other users on one cluster.
//
// On a secure cluster it may always try, and the servers decide by its ticket. On a plain cluster,
// the environment variable VORL_IMPERSONATION_ENABLED must be set, and conf/proxy must have a file
// with the name of the process's user. The variable, the directory and the file are checked again
// now and then, so the right may come and go while the process runs.
//
// Part of a client; any thread may use it.
class Impersonation {
 public:
  Impersonation(bool secure, uid_t clientUid);

  bool enabled() const { return ImpersonationEnabled; }
  // Whether any client of the process has ever had this right. If so, a user for whom the process
  // may not act is refused. If not, such a user's requests are made with the process's own rights.
  bool hasEverBeenEnabled() const;
  // Whether the process may act for this user. Also true if the process has never had the right,
  // and VORL_IMPERSONATION_ENABLED isn't set.
  bool UserValidForOperation(uid_t userID, const char* userName);
  // On a plain cluster, checks now whether the process has the right.
  void CheckImpersonation();

 private:
  static constexpr uint64_t RecheckMillis = 300'000;

  const bool secure_;
  const uid_t clientUid_;
  std::atomic<bool> PerformImpersonationCheck{false};  // VORL_IMPERSONATION_ENABLED is set
  std::atomic<bool> ImpersonationEnabled;
  std::atomic<uint64_t> lastImpersonationCheck{0};  // steady ms
};

}  // namespace vorl::fs
