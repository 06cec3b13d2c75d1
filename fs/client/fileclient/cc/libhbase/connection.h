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
#include "fs/client/fileclient/cc/tables/put_flusher.h"

namespace vorl::fs {

class ApiCommonUserInfo;
class ClusterClient;

// Closes the tables that its connection no longer needs. A worker does this, so that no operation
// has to wait for it.
class VoduZOInodeFlusherHandle final : public HandleOfType<VDB_HANDLE_TYPE::INODE_FLUSHER> {
 public:
  void doWork() override;

  std::shared_ptr<VoduZOConnectionHandle> vdbConn;  // set while this is queued
};

// The connection behind an hb_connection_t: a cluster, a user, and the tables that are open for
// this user.
//
// The program may use it until shutdown(). Even after that, it lives and works for as long as a
// client, an admin or an open table pins it. Any thread may use it. All its codes are positive.
class VoduZOConnectionHandle final : public HandleOfType<VDB_HANDLE_TYPE::CONNECTION>,
                                     public std::enable_shared_from_this<VoduZOConnectionHandle> {
 public:
  using User = UserOfClusters<ApiCommonUserInfo>;

  // If `user` is null, the connection works as the process's own user.
  static VoduZOConnectionHandle* Create(ClusterClient* client, std::unique_ptr<User> user);
  ~VoduZOConnectionHandle() override;
  // Ends the program's use of the connection, and closes its tables. A table that is still in use
  // is closed when its last CachedTable goes.
  void shutdown();

  // Clients and admins are counted only so that shutdown() can warn of those that are left.
  void CountClients(int change);
  void CountAdmins(int change);

  // Gives the open table at `path`, or opens it as the user that the thread is bound to. If another
  // table has taken the path over, this may still give the old one, until CheckPath() notices. That
  // takes some 10 seconds.
  int getVorlTableInode(const char* path, CachedTable* table);
  // From now on, getVorlTableInode() opens the table at `path` anew.
  void expireTable(const char* path);
  // Call this after the servers have answered ESTALE for the table. The next getVorlTableInode()
  // for its path asks the servers where the path leads.
  void expireStaleInode(const CachedTable& table);
  // Asks the servers where the path leads. True if another table has taken the place of the one in
  // `check`: from now on getVorlTableInode() gives the new table.
  bool CheckPath(const PathCheck& check);
  // Hands the buffered rows of all tables in use to the writer pool, and doesn't wait until they
  // are sent. The caller must pin the connection.
  void flushInodes();

  int isTableEnabled(const char* path, bool* enabled);
  int setTableEnabled(const char* path, bool enabled);

  ClusterClient* const clusterClient;
  const std::unique_ptr<User> vorlUserInfo;

 private:
  friend class CachedTable;
  friend class VoduZOInodeFlusherHandle;
  using Lock = std::unique_lock<std::mutex>;
  enum class Flusher { Idle, Queued, Running };

  VoduZOConnectionHandle(ClusterClient* client, std::unique_ptr<User> user)
      : clusterClient(client), vorlUserInfo(std::move(user)) {}

  int FindOrOpen(const char* path, Lock& lock, CachedTable* table);
  // Adds a CheckPath() for each open table to `steps`. Called every 10 seconds until it answers
  // false, which it does after shutdown().
  bool CheckPaths(PutFlusher::Steps* steps);
  void QueueFlusherIfDueLocked();
  void RunFlusher();
  // Gives back one reference to the table. This may delete the connection.
  void releaseVorlTableInode(VoduZOTableInode* entry);
  int FindForFlag(const char* path, CachedTable* table);

  // Guards all below. Taken before the pool's lock; no table is opened, flushed or closed
  // under it.
  std::mutex connMutex;
  std::condition_variable connCV;  // an open or the flusher has ended
  VoduZOTableCache vorlTableCache;
  // The paths that threads are opening. True: the path was expired meanwhile.
  std::map<std::string, bool, std::less<>> opening_;
  int numClients = 0;
  int numAdmins = 0;
  bool inShutDown = false;
  Flusher flusher_ = Flusher::Idle;
  VoduZOInodeFlusherHandle inodeFlusherHandle;
  std::shared_ptr<VoduZOConnectionHandle> callersPin_;
  std::once_flag checksPaths_;  // not guarded
};

// Binds a connection's user to the thread, for as long as this object lives. There must be one
// around all code that may send a request, and none around a callback.
class ConnectionUser {
 public:
  // `client` is for requests to another cluster than the connection's. They are made for the user
  // whom that cluster knows by the name, if the process may act for others there or on the
  // connection's cluster. Hold no lock, for the user may have to be looked up.
  explicit ConnectionUser(const VoduZOConnectionHandle& connection,
                          ClusterClient* client = nullptr);

  // Unless this is 0, the user couldn't be bound, and nothing may be sent. The error is logged.
  int error() const { return error_; }

 private:
  static int Bind(const VoduZOConnectionHandle& connection, ClusterClient* client);

  const ThreadIdentity guard_{nullptr};
  const int error_;
};

// Writes the buffered part of the log out. Called at the end of a connection, client or admin.
void FlushTraceOutput();

}  // namespace vorl::fs
