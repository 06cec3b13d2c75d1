#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/common/assert.h"

namespace vorl::fs {

// Whom a thread acts for, if not for the process's own user.
struct currentUserInfo {
  static constexpr gid_t NoGid = -1;

  uid_t userID = 0;
  std::vector<gid_t> groupIDList;  // empty: those that this host knows
  gid_t egid = NoGid;              // a further group
  uint32_t clientIp = 0;           // of the remote client that the thread serves; 0: none
  std::string encryptedImpersonationMsg;

  bool operator==(const currentUserInfo&) const = default;
};

// Binds an identity to the calling thread until this object ends, which takes no memory. Nothing
// else does but SetThreadLocalUserInfo. They nest: the innermost one counts, so these objects end
// in the reverse order of their making, on the same thread.
class ThreadIdentity {
 public:
  // Null for the process's own.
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

  // Work that is handed to another thread takes this along.
  static std::shared_ptr<const currentUserInfo> Current() noexcept {
    return innermost_ ? innermost_->user_ : nullptr;
  }
  // The same for a look: good until the thread's identity changes.
  static const currentUserInfo* Peek() noexcept {
    return innermost_ ? innermost_->user_.get() : nullptr;
  }

 private:
  friend class ClusterClient;  // for SetThreadLocalUserInfo
  // Takes the place of the innermost user, or is the thread's until it ends.
  static void Bind(std::shared_ptr<const currentUserInfo> user);
  // The same for one who can make no request. Needs no memory.
  static void BindNobody() noexcept;
  static std::shared_ptr<const currentUserInfo>& Innermost() noexcept;

  std::shared_ptr<const currentUserInfo> user_;
  ThreadIdentity* const outer_;
  static constinit thread_local ThreadIdentity* innermost_;
};

// The user that this process runs as; on a secure cluster, that of its ticket.
struct ProcessIdentity {
  static ProcessIdentity Read();

  uid_t clientUid = 0;
  gid_t clientGid = 0;            // of what it creates
  std::vector<gid_t> clientGids;  // the effective one first
  // The ticket allows to act for some users only, which the location service checks.
  bool scopedImpersonation = false;

  bool operator==(const ProcessIdentity&) const = default;
};

// Whose bytes or rows wait in a buffer. They leave in his name, with the groups and the grant
// that he had; so a buffer takes more only from the same user, and under the same ticket.
class BufferOwner {
 public:
  BufferOwner() = default;
  // The calling thread's user. `process` is the client's identity(), as in IsCaller.
  explicit BufferOwner(const ProcessIdentity& process)
      : process_(&process), user_(ThreadIdentity::Current()) {}

  bool IsCaller(const ProcessIdentity& process) const {
    const currentUserInfo* const caller = ThreadIdentity::Peek();
    return process_ == &process &&
           (caller == user_.get() || (caller && user_ && *caller == *user_));
  }
  // For ThreadIdentity.
  const std::shared_ptr<const currentUserInfo>& user() const { return user_; }

 private:
  const ProcessIdentity* process_ = nullptr;  // a client has one object for each of its own
  std::shared_ptr<const currentUserInfo> user_;
};

// Ids by name. 0, EINVAL for a name that nobody has, or the error of the look-up.
int GetUid(const char* username, uid_t* uid);
int GetGid(const char* groupname, gid_t* gid);

}  // namespace vorl::fs
