#include "fs/client/fileclient/cc/tableops/api_user.h"

#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsApiUser;

}  // namespace

int apiCommonSetThreadUser(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo) {
  GTRACE(ApiCommon, DEBUG,
         "ApiCommonSetThreadUser: Obtaining the object info for UserInfo object %p", userInfo);
  if (!userInfo || !userInfo->isImpersonatedUser()) {
    clusterClient->SetThreadLocalDefaultUserInfo();
    return 0;
  }

  const uid_t uid = userInfo->getUserID();
  switch (clusterClient->WhoeverActsFor(uid)) {
    case ClusterClient::ActsAs::TheUser:
      GTRACE(ApiCommon, DEBUG, "ApiCommonSetThreadUser: userID set to %u", uid);
      break;
    case ClusterClient::ActsAs::TheProcess:
      GTRACE(
          ApiCommon, DEBUG,
          "ApiCommonSetThreadUser: Setting to default user because impersonation is not enabled");
      clusterClient->SetThreadLocalDefaultUserInfo();
      return 0;
    case ClusterClient::ActsAs::Nobody:
      GTRACE(ApiCommon, ERROR,
             "ApiCommonSetThreadUser: User %u is not authorized to perform this operation, check "
             "the impersonation configuration",
             uid);
      return -EACCES;
  }
  // Ask for the bytes before their length: some callers' objects know the length only after that.
  const gid_t* const gids = userInfo->getGroupIDList();
  const auto* const message = reinterpret_cast<const char*>(userInfo->getEncryptedImpMsg());
  ClusterClient::SetThreadLocalUserInfo(uid, gids, userInfo->getNumGroupIDs(),
                                        currentUserInfo::NoGid, message,
                                        userInfo->getEncryptedLen(), 0);
  return 0;
}

int apiCommonGetUserInfo(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo) {
  GTRACE(ApiCommon, DEBUG, "GetUserInfo: Getting info for object %p\n", userInfo);
  const char* const name = userInfo->getUserName();
  if (!name) {
    GTRACE(
        ApiCommon, ERROR,
        "ApiCommonGetUserInfo: Unable to get the value of userName field of VorlUserInfo object");
    return -1;
  }
  GTRACE(ApiCommon, DEBUG, "GetUserInfo: Getting user info for user %s", name);

  const bool impersonated = userInfo->isImpersonatedUser();
  CredentialsMsg creds;
  int err = clusterClient->AddCredentials(&creds, impersonated ? name : nullptr);
  // Only ask again if there is another name: without a name, AddCredentials() would answer the
  // process's user.
  if (const char* fullName = err && impersonated ? userInfo->getFullUserName() : nullptr) {
    err = clusterClient->AddCredentials(&creds, fullName);
  }
  if (err) return err;

  std::vector<gid_t> gids(creds.gids().begin(), creds.gids().end());
  if (!gids.empty()) err = userInfo->setGroupIDList(gids.data(), gids.size());
  userInfo->setUserID(creds.uid());
  if (err || !creds.has_encryptedimpersonationmsg()) return err;
  const std::string& message = creds.encryptedimpersonationmsg();
  return userInfo->setEncryptedImpersonationMsg(reinterpret_cast<const uint8_t*>(message.data()),
                                                message.size());
}

int apiCommonInitSpoofedUser(const char*, int, const char*, int) {
  return 0;
}

void apiCommonCleanupSpoofedUser() {}

}  // namespace vorl::fs
