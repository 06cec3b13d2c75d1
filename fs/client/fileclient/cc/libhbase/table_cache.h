#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/core/fid.h"

namespace vorl::fs {

class Inode;
class VoduZOConnectionHandle;

// For a check whether `path` still leads to `table`. If `isDue`, the table is opened anew then.
struct PathCheck {
  const std::string path;
  const Fid table;
  const bool isDue = false;
};

// One open table of a connection. Owned by the connection's cache, until the cache hands it out to
// be closed.
struct VoduZOTableInode {
  using List = std::list<VoduZOTableInode>;

  VoduZOTableInode(std::shared_ptr<VoduZOConnectionHandle> owner, std::string_view path,
                   Inode* table, int64_t expires)
      : connection(std::move(owner)), name(path), inode(table), expireTime(expires) {}

  const std::shared_ptr<VoduZOConnectionHandle> connection;
  const std::string name;
  Inode* const inode;
  const int64_t expireTime;  // wall ms
  // This count leaves 0 and gets back to 0 only under connMutex.
  std::atomic<uint64_t> refCount{1};
  std::atomic<uint32_t> numWaiting{0};  // operations that were sent, and haven't begun
  // False after hb_admin_table_disable(). Not in the inode, because other connections share that.
  std::atomic<bool> enabled{true};

  // Guarded by connMutex.
  bool isExpired = false;
  bool isDue = false;  // was used when its time was nearly over, so it is to be opened anew
  List::iterator place;
};

// A counted reference to a VoduZOTableInode, or to none. The destructor may take connMutex, so
// don't destroy a CachedTable while you hold that mutex.
class CachedTable {
 public:
  CachedTable() = default;
  // Takes over a reference.
  explicit CachedTable(VoduZOTableInode* entry) : entry_(entry) {}
  CachedTable(const CachedTable& other) : entry_(other.entry_) {
    if (entry_) ++entry_->refCount;
  }
  CachedTable(CachedTable&& other) noexcept : entry_(std::exchange(other.entry_, nullptr)) {}
  CachedTable& operator=(CachedTable other) {
    std::swap(entry_, other.entry_);
    return *this;
  }
  ~CachedTable();  // connection.cc

  explicit operator bool() const { return entry_ != nullptr; }
  bool operator==(const CachedTable&) const = default;
  VoduZOTableInode* get() const { return entry_; }
  VoduZOTableInode* operator->() const { return entry_; }

 private:
  VoduZOTableInode* entry_ = nullptr;
};

// The tables that a connection has open, by path. The cache itself opens and closes none.
//
// Part of its connection, and guarded by the connection's connMutex.
class VoduZOTableCache {
 public:
  using List = VoduZOTableInode::List;

  // The open table at `path`. Empty if there is none, or if it was opened too long ago.
  CachedTable Find(std::string_view path);
  CachedTable Add(std::shared_ptr<VoduZOConnectionHandle> owner, std::string_view path,
                  Inode* inode);
  void Release(VoduZOTableInode* entry);
  // For a walk through all tables in use: gives the one behind `table`, or the first if `table` is
  // empty. Expired tables are among them, for they may have rows in their buffers.
  CachedTable NextRefed(const CachedTable& table);
  size_t referenced() const { return refList.size(); }

  // From now on Find() doesn't give this table, and it is closed once it has no references.
  void expireInode(VoduZOTableInode* entry);
  void expireTable(std::string_view path);
  void ExpireAll();
  // One for each table that Find() would give.
  std::vector<PathCheck> PathChecks() const;
  // Expires the table that `check` names. False if the cache has another table for the path by now,
  // or none.
  bool ExpireReplaced(const PathCheck& check);

  bool shouldCleanupExcessInodes() const;
  // Takes tables out of the cache, and leaves it to the caller to close them: all that are expired
  // and not referenced, and if too many are open, also those that were released first.
  List getOverflowInodes();

 private:
  bool shouldCleanupUnrefedInodes() const;

  std::map<std::string_view, VoduZOTableInode*> lookupMap;  // all tables that aren't expired
  List refList;
  List unrefList;    // not referenced; the one that was released last comes first
  List expiredList;  // expired and not referenced
};

}  // namespace vorl::fs
