#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/libhbase/handle.h"
#include "fs/client/fileclient/cc/libhbase/table_cache.h"

namespace vorl::fs {

class ApiCommonUserInfo;
class ClusterClient;

// Closes the tables that its connection no longer needs, off the operations' path.
class VoduZOInodeFlusherHandle final : public HandleOfType<VDB_HANDLE_TYPE::INODE_FLUSHER> {
 public:
  void doWork() override;

  std::shared_ptr<VoduZOConnectionHandle> vdbConn;  // while it is queued
};

// A cluster, a user, and the tables that are open for him.
//
// Its caller's until shutdown; it lives and works on for as long as anything pins it. Any
// thread may use it. Codes are positive.
class VoduZOConnectionHandle final : public HandleOfType<VDB_HANDLE_TYPE::CONNECTION>,
                                     public std::enable_shared_from_this<VoduZOConnectionHandle> {
 public:
  using User = NamedUser<ApiCommonUserInfo>;

  // A null user is the process's.
  static VoduZOConnectionHandle* Create(ClusterClient* client, std::unique_ptr<const User> user);
  ~VoduZOConnectionHandle() override;
  // Tables that are in use are closed at their last release.
  void shutdown();

  // They are counted only to warn at the shutdown.
  void CountClients(int change);
  void CountAdmins(int change);

  // Opens it if need be, as the user that the thread is bound to. While another table has taken
  // the path over it may answer the old one, but not for much longer than a schema is good.
  int getVorlTableInode(const char* path, CachedTable* table);
  // Whoever asks for it from now on opens it anew.
  void expireTable(const char* path);
  // After an ESTALE: the next look-up asks the servers where the path leads.
  void expireStaleInode(const CachedTable& table);
  // Looks where the path leads. True if that is another table, which is found from now on.
  bool CheckPath(const PathCheck& check);
  // Hands the buffered rows of all tables in use to the writer pool, and waits for none. The
  // caller pins the connection.
  void flushInodes();

  int isTableEnabled(const char* path, bool* enabled);
  int setTableEnabled(const char* path, bool enabled);

  ClusterClient* const clusterClient;
  const std::unique_ptr<const User> vorlUserInfo;

 private:
  friend class CachedTable;
  friend class VoduZOInodeFlusherHandle;
  using Lock = std::unique_lock<std::mutex>;
  enum class Flusher { Idle, Queued, Running };

  VoduZOConnectionHandle(ClusterClient* client, std::unique_ptr<const User> user)
      : clusterClient(client), vorlUserInfo(std::move(user)) {}

  int FindOrOpen(const char* path, Lock& lock, CachedTable* table);
  // False once there is no more need.
  bool CheckPaths();
  void QueueFlusherIfDueLocked();
  void RunFlusher();
  // It may be the end of this object.
  void releaseVorlTableInode(VoduZOTableInode* entry);
  int FindForFlag(const char* path, CachedTable* table);

  // Guards all below. Taken before the pool's lock; no table is opened, flushed or closed
  // under it.
  std::mutex connMutex;
  std::condition_variable connCV;  // an open or the flusher has ended
  VoduZOTableCache vorlTableCache;
  std::map<std::string, bool, std::less<>> opening_;  // true: expired before it was open
  int numClients = 0;
  int numAdmins = 0;
  bool inShutDown = false;
  Flusher flusher_ = Flusher::Idle;
  VoduZOInodeFlusherHandle inodeFlusherHandle;
  std::shared_ptr<VoduZOConnectionHandle> callersPin_;
  std::once_flag checksPaths_;  // not guarded
};

// Binds a connection's user to the thread, for as long as it lives. It stands around all
// that may send a request, and around no callback.
class ConnectionUser {
 public:
  // `client` is for requests to another cluster than the connection's. Who is himself on one
  // of the two is so on both.
  explicit ConnectionUser(const VoduZOConnectionHandle& connection,
                          ClusterClient* client = nullptr);

  // Unless it is 0, nothing may be sent. It has been logged.
  int error() const { return error_; }

 private:
  static int Bind(const VoduZOConnectionHandle& connection, ClusterClient* client);

  const ThreadIdentity guard_{nullptr};
  const int error_;
};

// At the end of a connection, client or admin.
void FlushTraceOutput();

}  // namespace vorl::fs
