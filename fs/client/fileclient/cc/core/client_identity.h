#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/assert.h"

namespace vorl::fs {

class ClusterClient;
template <class Answer>
class UserOfClusters;

// A user for whom a thread acts, in place of the process's own user.
struct currentUserInfo {
  static constexpr gid_t NoGid = -1;
  static constexpr uid_t Nobody = -1;

  uid_t userID = 0;
  std::vector<gid_t> groupIDList;  // if empty, the groups that this host knows count
  // If set, one more group of the user. Files that the user creates belong to it.
  gid_t egid = NoGid;
  uint32_t clientIp = 0;  // of the remote client that the thread serves; 0: none
  std::string encryptedImpersonationMsg;

  // Set for a user whom a caller has named. Each cluster numbers its users itself. So the members
  // above stay empty then, and each client looks up who has this name in its cluster.
  std::shared_ptr<UserOfClusters<const currentUserInfo>> named = nullptr;
  std::string name = {};
  // Whether plain clusters are asked for the named user, too. If not, the process's own user takes
  // this one's place there, because the process has never had the right to act for others.
  bool onPlainClusters = false;

  bool IsNamed() const { return named != nullptr; }
  bool IsSameUser(const currentUserInfo& other) const {
    return userID == other.userID && name == other.name && onPlainClusters == other.onPlainClusters;
  }
  // The location service seals each grant anew, so the same user may have different ones.
  bool HasSameRights(const currentUserInfo& other) const {
    return IsSameUser(other) && groupIDList == other.groupIDList && egid == other.egid &&
           clientIp == other.clientIp &&
           encryptedImpersonationMsg.empty() == other.encryptedImpersonationMsg.empty();
  }
  // Two callers may have named the same user, so `named` doesn't count here.
  bool operator==(const currentUserInfo& other) const {
    return HasSameRights(other) && encryptedImpersonationMsg == other.encryptedImpersonationMsg;
  }
};

// Binds a user to the calling thread until this object ends. Allocates no memory. Apart from this
// class, only SetThreadLocalUserInfo binds users. These objects may be nested, and the innermost
// one counts. So they must end in the reverse order, and on the same thread.
class ThreadIdentity {
 public:
  // A null `user` stands for the process's own.
  explicit ThreadIdentity(std::shared_ptr<const currentUserInfo> user) noexcept
      : user_(std::move(user)), outer_(innermost_) {
    innermost_ = this;
  }
  ~ThreadIdentity() {
    VORL_ASSERT(innermost_ == this);
    innermost_ = outer_;
  }
  ThreadIdentity(const ThreadIdentity&) = delete;
  ThreadIdentity& operator=(const ThreadIdentity&) = delete;

  // Answers the user that is bound now. If you hand work to another thread, hand this on with it.
  static std::shared_ptr<const currentUserInfo> Current() noexcept {
    return innermost_ ? innermost_->user_ : nullptr;
  }
  // The same without a reference: good only until the thread's user changes.
  static const currentUserInfo* Peek() noexcept {
    return innermost_ ? innermost_->user_.get() : nullptr;
  }

 private:
  friend class ClusterClient;  // for SetThreadLocalUserInfo
  // Replaces the innermost user. If none is bound, the new one stays bound until the thread ends.
  static void Bind(std::shared_ptr<const currentUserInfo> user);
  // Binds a user who can make no request. Needs no memory.
  static void BindNobody() noexcept;
  static std::shared_ptr<const currentUserInfo>& Innermost() noexcept;

  std::shared_ptr<const currentUserInfo> user_;
  ThreadIdentity* const outer_;
  static constinit thread_local ThreadIdentity* innermost_;
};

// The user who began something that may outlast his grant: an open file, a scan or a load. All that
// belongs to it is done for this user, whichever user's thread makes it go on. His groups change
// and his grant expires, so his present ones are taken over whenever he comes back to it himself.
//
// Any thread may use it.
class LastingUser {
 public:
  // The calling thread's user becomes this one.
  void Begin();
  // Call this wherever a user makes the work go on. If the calling thread acts for this user, takes
  // over the groups and the grant that the thread has for him. Answers what Present() does.
  std::shared_ptr<const currentUserInfo> Renew();
  // Bind this with a ThreadIdentity to act for the user. Null stands for the process's own user.
  // A thread that works on for long should ask again between two requests.
  std::shared_ptr<const currentUserInfo> Present() const;

 private:
  mutable std::mutex mtx_;                       // no other lock is taken under it
  std::shared_ptr<const currentUserInfo> user_;  // guarded by mtx_
};

// The user that this process runs as; on a secure cluster, the user of its ticket.
struct ProcessIdentity {
  static ProcessIdentity Read();

  uid_t clientUid = 0;
  gid_t clientGid = 0;            // the group of the files that the process creates
  std::vector<gid_t> clientGids;  // the effective group comes first
  // Whether the ticket allows the process to act only for some users. The location service checks
  // that.
  bool scopedImpersonation = false;

  bool operator==(const ProcessIdentity&) const = default;
};

// The user whose bytes or rows wait in a buffer. They are sent for this user. Unless the user is a
// named one, the groups and the impersonation message are those from when the buffer was made. So
// the buffer takes more bytes only from the same user, and under the same ticket.
class BufferOwner {
 public:
  BufferOwner() = default;
  // The calling thread's user becomes the owner. `client` is the one that will send the buffer,
  // here and in IsCaller.
  explicit BufferOwner(const ClusterClient& client);

  bool IsCaller(const ClusterClient& client) const;
  // Whether both are the same user, with the same groups and under the same ticket. But one's grant
  // may have expired.
  bool HasSameRights(const BufferOwner& other) const;
  // Bind this user with a ThreadIdentity to act for the owner.
  const std::shared_ptr<const currentUserInfo>& user() const { return user_; }

 private:
  const ProcessIdentity* process_ = nullptr;  // a client has one such object for each of its users
  std::shared_ptr<const currentUserInfo> user_;
};

// These look up the ID of a name. They answer 0, EINVAL if there is no such name, or the error of
// the look-up.
int GetUid(const char* username, uid_t* uid);
int GetGid(const char* groupname, gid_t* gid);

}  // namespace vorl::fs
