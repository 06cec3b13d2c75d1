#include "fs/client/fileclient/cc/core/client.h"

#include <algorithm>

#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/common/user_database.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Client;

bool IsSecure(const std::string& clusterName) {
  return Security::GetSecurityInstance()->vorlClusterOptions().IsSecurityEnabled(
      clusterName.c_str());
}

}  // namespace

ClusterClient::ClusterClient(const char* clusterName)
    : clusterName_(clusterName ? clusterName : ""),
      identity_(ProcessIdentity::Read()),
      userName_(GetUserName(identity_.clientUid)),
      dataSecurityOn_(IsSecure(clusterName_)),
      cidCache_(this, clusterName_) {}

int ClusterClient::AddCredentials(CredentialsMsg* creds) const {
  creds->Clear();
  const auto user = ThreadIdentity::Current();
  if (!user || user->userID == identity_.clientUid) {
    creds->set_uid(identity_.clientUid);
    creds->mutable_gids()->Add(identity_.clientGids.begin(), identity_.clientGids.end());
  } else {
    creds->set_uid(user->userID);
    creds->mutable_gids()->Add(user->groupIDList.begin(), user->groupIDList.end());
    const auto& gids = creds->gids();
    if (user->egid != currentUserInfo::NoGid &&
        std::find(gids.begin(), gids.end(), user->egid) == gids.end()) {
      creds->add_gids(user->egid);
    }
    if (gids.empty()) {
      GTRACE(Client, ERROR, "Could not retrieve group information for uid %lld", user->userID);
      return EINVAL;
    }
    if (!user->encryptedImpersonationMsg.empty()) {
      creds->set_encryptedimpersonationmsg(user->encryptedImpersonationMsg);
    }
  }
  if (user && user->clientIp != 0) creds->set_clientip(user->clientIp);
  return 0;
}

std::string ClusterClient::zkConnectString() const {
  std::lock_guard<std::mutex> hold(zkMtx_);
  return zkConnectString_;
}

void ClusterClient::SetZkConnectString(const std::string& text) {
  std::lock_guard<std::mutex> hold(zkMtx_);
  zkConnectString_ = text;
}

}  // namespace vorl::fs
