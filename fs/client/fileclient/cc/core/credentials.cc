// Decides for which user a client's requests are made.

#include <algorithm>
#include <span>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/impersonation.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/core/uidcache.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/host/thread_id.h"
#include "fs/common/host/user_database.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreCredentials;

template <class Gids>
bool containsGid(gid_t gid, const Gids& gids) {
  return std::find(gids.begin(), gids.end(), gid) != gids.end();
}

// Adds a user who isn't the process's own. Answers the group of files that the user creates, or
// NoGid if the user has no group.
gid_t AddOtherUser(const currentUserInfo& user, UidCache* uidCache, CredentialsMsg* creds) {
  creds->set_uid(user.userID);
  if (!user.groupIDList.empty()) {
    creds->mutable_gids()->Add(user.groupIDList.begin(), user.groupIDList.end());
  } else if (const UidCache::Groups gids = uidCache->getGroups(user.userID)) {
    creds->mutable_gids()->Add(gids->begin(), gids->end());
  }
  if (!user.encryptedImpersonationMsg.empty()) {
    creds->set_encryptedimpersonationmsg(user.encryptedImpersonationMsg);
  }
  if (user.egid == currentUserInfo::NoGid) {
    return creds->gids().empty() ? currentUserInfo::NoGid : creds->gids(0);
  }
  if (!containsGid(user.egid, creds->gids())) creds->add_gids(user.egid);
  return user.egid;
}

int FindOnThisHost(const char* username, currentUserInfo* user) {
  GTRACE(Client, DEBUG, "AddCredsForUserName: entered with user name %s", username);
  HostUser found;
  if (const int err = FindUser(username, &found)) {
    GTRACE(Client, ERROR, "GetUid failed, could not get userinfo for user %s, error %lld", username,
           err);
    return -1;
  }
  GTRACE(Client, DEBUG, "AddCredsForUserName: Setting user %s ID as %lld in credentials", username,
         found.uid);
  user->userID = found.uid;
  if (const int err = FindGroupsOf(found, &user->groupIDList)) {
    GTRACE(Client, ERROR, "Failed to get group information for user %s, Error: %s", username,
           STRERROR(err));
    return -1;
  }
  return 0;
}

// Two threads may each have a copy of the same user.
bool AreEqual(const currentUserInfo* one, const currentUserInfo* other) {
  return one == other || (one && other && *one == *other);
}

}  // namespace

int ClusterClient::AddCredentials(CredentialsMsg* creds) const {
  return AddCredentials(creds, nullptr);
}

int ClusterClient::AddCredentials(CredentialsMsg* creds, const char* username,
                                  SetattrMsg* sattr) const {
  creds->Clear();
  const ProcessIdentity& process = identity();
  const currentUserInfo* user = nullptr;
  std::shared_ptr<const currentUserInfo> known;
  currentUserInfo named;
  if (username) {
    if (AddCredsForUsername(username, &named) != 0) return EINVAL;
    user = &named;
  } else if (const int err = FindThreadsUser(&known, &user)) {
    return err;
  }

  gid_t gid = process.clientGid;
  if (!username && (!user || user->userID == process.clientUid)) {
    creds->set_uid(process.clientUid);
    creds->mutable_gids()->Add(process.clientGids.begin(), process.clientGids.end());
  } else {
    GTRACE(Client, DEBUG,
           "AddCredentials: Setting user ID as %lld in credentials from thread storage at %p in "
           "thread %lld",
           user->userID, user, GetMyThreadId());
    gid = AddOtherUser(*user, uidCache_.get(), creds);
    if (gid == currentUserInfo::NoGid) {
      GTRACE(Client, ERROR, "Could not retrieve group information for uid %lld", user->userID);
      return EINVAL;
    }
  }

  if (user && user->clientIp != 0) creds->set_clientip(user->clientIp);
  if (setSeperateAuditPath_) creds->set_loginseperateauditpath(true);
  creds->set_isprivilegedprocess(isPrivilegedProcess);
  if (sattr) {
    sattr->set_uid(creds->uid());
    sattr->set_gid(gid);
  }
  return 0;
}

int ClusterClient::AddCredsForUsername(const char* username, currentUserInfo* user) const {
  *user = {};
  const ProcessIdentity& process = identity();
  if (!username) {
    user->userID = process.clientUid;
    user->groupIDList = process.clientGids;
    return 0;
  }
  if (!resolveUserAtServer && !process.scopedImpersonation) return FindOnThisHost(username, user);
  const int err = cidCache_.GetUserInfoFromRADA(username, &user->userID, &user->groupIDList,
                                                &user->encryptedImpersonationMsg);
  return err ? -1 : 0;
}

void ClusterClient::SetThreadLocalUserInfo(uid_t userID, const gid_t* groupIDList, int num_groups,
                                           gid_t egid, const char* encryptedImpersonationMsg,
                                           int encryptedLen, uint32_t clientIp) {
  const std::span<const gid_t> gids(groupIDList, groupIDList ? std::max(num_groups, 0) : 0);
  const std::string_view message(encryptedImpersonationMsg,
                                 encryptedImpersonationMsg ? std::max(encryptedLen, 0) : 0);
  // Faces bind a user before every call, and mostly it is the same one as before.
  const currentUserInfo* const bound = ThreadIdentity::Peek();
  if (bound && bound->userID == userID && std::ranges::equal(bound->groupIDList, gids) &&
      bound->egid == egid && bound->clientIp == clientIp &&
      bound->encryptedImpersonationMsg == message) {
    return;
  }
  try {
    auto user = std::make_shared<currentUserInfo>(
        currentUserInfo{userID, {gids.begin(), gids.end()}, egid, clientIp, std::string(message)});
    GTRACE(Client, DEBUG, "SetThreadLocalUserInfo: set user ID to %lld in thread memory at %p",
           userID, user.get());
    ThreadIdentity::Bind(std::move(user));
  } catch (...) {
    // Some callers go on after this failure. Their requests must be made neither for the process's
    // user nor for the one who was bound before.
    ThreadIdentity::BindNobody();
    throw;
  }
}

void ClusterClient::SetThreadLocalDefaultUserInfo() const {
  GTRACE(Client, DEBUG, "SetThreadLocalDefaultUserInfo: setting default user ID of %lld",
         identity().clientUid);
  // Binds no user, rather than this client's own: the process may have another user in another
  // cluster, or after a new ticket.
  ThreadIdentity::Bind(nullptr);
}

const currentUserInfo* ClusterClient::PeekThreadsUser() const {
  const currentUserInfo* const user = ThreadIdentity::Peek();
  const bool isTheProcess = user && user->IsNamed() && !user->onPlainClusters && !securityEnabled_;
  return isTheProcess ? nullptr : user;
}

// Finds the IDs that the thread's requests to this cluster carry. Sets `*user` to null for those of
// the process's own user. `known` keeps `*user` alive. Asks nobody, for the caller may hold a lock.
int ClusterClient::FindThreadsUser(std::shared_ptr<const currentUserInfo>* known,
                                   const currentUserInfo** user) const {
  *user = PeekThreadsUser();
  if (!*user || !(*user)->IsNamed()) return 0;
  *known = (*user)->named->Last(*this);
  if (!*known) {
    GTRACE(Client, ERROR, "User %s isn't known in cluster %s", (*user)->name, clusterName_);
    return EACCES;
  }
  *user = known->get();
  return 0;
}

uid_t ClusterClient::GetThreadLocalUserId() const {
  std::shared_ptr<const currentUserInfo> known;
  const currentUserInfo* user;
  if (FindThreadsUser(&known, &user)) return currentUserInfo::Nobody;
  return user ? user->userID : identity().clientUid;
}

int ClusterClient::AdmitThreadsUser() {
  const currentUserInfo* const user = PeekThreadsUser();
  if (!user || !user->IsNamed()) return 0;
  const std::shared_ptr<const currentUserInfo> known = user->named->Get(this);
  if (!known) return EACCES;
  return MayNameOthers() && WhoeverActsFor(known->userID) == ActsAs::Nobody ? EACCES : 0;
}

BufferOwner::BufferOwner(const ClusterClient& client)
    : process_(&client.identity()),
      user_(client.PeekThreadsUser() ? ThreadIdentity::Current() : nullptr) {}

bool BufferOwner::IsCaller(const ClusterClient& client) const {
  return process_ == &client.identity() && AreEqual(client.PeekThreadsUser(), user_.get());
}

bool BufferOwner::HasSameRights(const BufferOwner& other) const {
  return process_ == other.process_ &&
         (user_ && other.user_ ? user_->HasSameRights(*other.user_) : user_ == other.user_);
}

void ClusterClient::SetIdentity(ProcessIdentity identity) {
  std::lock_guard<std::mutex> hold(identityMtx_);
  auto kept = std::find(identities_.begin(), identities_.end(), identity);
  if (kept == identities_.end()) kept = identities_.insert(kept, std::move(identity));
  identity_ = &*kept;
}

int ClusterClient::UpdateCredentials() {
  TicketAndKey ticket;
  if (const int err = Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
          ServerKey, clusterName_.c_str(), &ticket)) {
    GTRACE(Client, ERROR, "Failed to get ticket Info error %d", err);
    return err;
  }
  const CredentialsMsg& holder = ticket.usercreds();
  if (!holder.has_uid()) {
    // Without a user ID, the identity would read as root's.
    GTRACE(Client, ERROR, "Failed to get ticket Info error %d", EINVAL);
    return EINVAL;
  }
  ProcessIdentity next = identity();
  if (next.clientUid != holder.uid()) {
    // The ticket now belongs to another user, who has neither the groups nor the limits of the
    // former one.
    next = ProcessIdentity::Read();
    // The pages of shared memory belong to the process's real user, so another one can't use them.
    if (next.clientUid != holder.uid()) configuredLocalIO = false;
    next.clientUid = holder.uid();
  }
  if (holder.gids().empty()) {
    GTRACE(Client, ERROR, "Failed to get groups info.");
  } else {
    next.clientGid = holder.gids(0);
    next.clientGids.assign(holder.gids().begin(), holder.gids().end());
  }
  next.scopedImpersonation =
      !ticket.impersonateduids().empty() || !ticket.impersonatedgids().empty();
  GTRACE(Client, DEBUG, "Default uid set to secure uid = %llu", next.clientUid);
  SetIdentity(std::move(next));
  return 0;
}

std::string ClusterClient::userName() const {
  return GetUserName(identity().clientUid);
}

bool ClusterClient::IsPartOfGroup(uid_t uid, gid_t gid) const {
  const UidCache::Groups gids = uidCache_->getGroups(uid);
  return gids && containsGid(gid, *gids);
}

bool ClusterClient::ImpersonationEnabled() const {
  return impersonation_->enabled();
}

bool ClusterClient::UserValidForOperation(uid_t userID, const char* userName) {
  return impersonation_->UserValidForOperation(userID, userName);
}

void ClusterClient::CheckImpersonation() {
  impersonation_->CheckImpersonation();
}

bool ClusterClient::MayNameOthers() const {
  return impersonation_->hasEverBeenEnabled();
}

ClusterClient::ActsAs ClusterClient::WhoeverActsFor(uid_t userID) {
  if (MayNameOthers()) {
    constexpr char AnyName[] = "";  // the check only wants to know that there is a name
    return UserValidForOperation(userID, AnyName) ? ActsAs::TheUser : ActsAs::Nobody;
  }
  const uid_t own = identity().clientUid;
  if (userID == own) return ActsAs::TheUser;
  if (!warnedOfImpersonation_ && !warnedOfImpersonation_.exchange(true)) {
    GTRACE(Client, ERROR,
           "Impersonation is not enabled: requests for other users run with the rights of user %u",
           own);
  }
  return ActsAs::TheProcess;
}

}  // namespace vorl::fs
