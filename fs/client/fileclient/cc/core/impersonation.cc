#include "fs/client/fileclient/cc/core/impersonation.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "fs/common/clock.h"
#include "fs/common/host/user_database.h"
#include "fs/common/install_root.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreImpersonation;
constexpr char Switch[] = "VORL_IMPERSONATION_ENABLED";
constexpr mode_t ProxyDirMode = 0755;

// When a client of this process last found that it may act for others on a plain cluster; 0: never.
constinit std::atomic<uint64_t> lastGranted{0};

// Answers a number that shows the mode's octal digits when it is printed in hexadecimal.
unsigned OctalAsHex(mode_t mode) {
  return (mode & 07000) << 3 | (mode & 0700) << 2 | (mode & 070) << 1 | (mode & 07);
}

// Whether only root can put files into this directory.
bool IsSoundProxyDir(const std::string& dir) {
  struct stat st;
  if (lstat(dir.c_str(), &st) != 0) {
    GTRACE(Client, DEBUG, "CheckImpersonation: Unable to stat the directory %s, errno %d", dir,
           errno);
  } else if (S_ISLNK(st.st_mode)) {
    GTRACE(Client, ERROR, "CheckImpersonation: The directory %s is invalid, it is a symbolic link",
           dir);
  } else if (st.st_uid != 0) {
    GTRACE(Client, ERROR, "CheckImpersonation: The directory %s is not owned by root", dir);
  } else if ((st.st_mode & 07777) != ProxyDirMode) {
    GTRACE(Client, ERROR,
           "CheckImpersonation: The permissions for directory %s are not valid; permissions are "
           "%04x but should be %04x",
           dir, OctalAsHex(st.st_mode), OctalAsHex(ProxyDirMode));
  } else if (const int rc = access(dir.c_str(), R_OK | X_OK)) {
    GTRACE(Client, DEBUG,
           "CheckImpersonation: Access to %s is not allowed for this user, rc = %lld", dir, rc);
  } else {
    GTRACE(Client, DEBUG, "CheckImpersonation: Access to %s is allowed for this user", dir);
    return true;
  }
  return false;
}

bool IsProxyUser(const std::string& userName) {
  std::string dir = InstallRoot();
  if (!dir.ends_with('/')) dir += '/';
  dir += "conf/proxy";
  if (!IsSoundProxyDir(dir)) return false;

  const std::string file = dir + "/" + userName;
  struct stat st;
  if (lstat(file.c_str(), &st) != 0) {
    GTRACE(Client, DEBUG, "CheckImpersonation: Unable to stat the file %s. errno %d", file, errno);
    return false;
  }
  if (S_ISLNK(st.st_mode)) {
    GTRACE(Client, ERROR, "CheckImpersonation: The file %s is invalid, it is a symbolic link",
           file);
    return false;
  }
  return true;
}

}  // namespace

Impersonation::Impersonation(bool secure, uid_t clientUid)
    : secure_(secure), clientUid_(clientUid), ImpersonationEnabled(secure) {
  if (!secure) CheckImpersonation();
}

void Impersonation::CheckImpersonation() {
  const uint64_t now = Clock::Get().SteadyMillis();
  lastImpersonationCheck = now;
  const char* const value = getenv(Switch);
  PerformImpersonationCheck = value != nullptr;
  if (!value) {
    GTRACE(Client, DEBUG,
           "CheckImpersonation: Impersonation is disabled; all attempts at impersonation will use "
           "the process user");
    ImpersonationEnabled = false;
    return;
  }
  GTRACE(Client, DEBUG, "CheckImpersonation: environment variable %s=%s", Switch, value);
  ImpersonationEnabled = IsProxyUser(GetUserName(clientUid_));
  if (ImpersonationEnabled) {
    lastGranted = now;
  } else {
    GTRACE(Client, DEBUG, "Impersonation not allowed for this process");
  }
}

bool Impersonation::hasEverBeenEnabled() const {
  return secure_ || lastGranted != 0;
}

bool Impersonation::UserValidForOperation(uid_t userID, const char* userName) {
  if (secure_ || (!PerformImpersonationCheck && lastGranted == 0)) {
    GTRACE(Client, DEBUG, "UserValidForOperation: Impersonation check not required");
    return true;
  }
  if (userID == clientUid_) {
    GTRACE(Client, DEBUG,
           "UserValidForOperation: userID passed, %u, is the same as default userID %u; "
           "impersonation not in effect",
           userID, clientUid_);
    return true;
  }
  if (!userName) {
    GTRACE(Client, ERROR,
           "User %d is attempting to impersonate user %u but no user name was found for user ID %u",
           clientUid_, userID, userID);
    return false;
  }
  const uint64_t last = lastImpersonationCheck;
  // Another client may have found meanwhile that the process has the right now.
  const bool isNews = !ImpersonationEnabled && last <= lastGranted;
  if (isNews || Clock::Get().SteadyMillis() - last > RecheckMillis) CheckImpersonation();
  if (ImpersonationEnabled) return true;
  GTRACE(Client, ERROR,
         "User %d is attempting to impersonate user %d but impersonation is not enabled for %u.  "
         "Check your configuration to ensure that impersonation is enabled for %u",
         clientUid_, userID, clientUid_, clientUid_);
  return false;
}

}  // namespace vorl::fs
