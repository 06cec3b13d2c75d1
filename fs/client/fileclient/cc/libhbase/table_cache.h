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

// A look at whether a table's path still leads to it, which goes on for as long as this lives.
struct PathCheck {
  const std::string path;
  const Fid table;
};

// One open of a table. Owned by its connection's cache, until that hands it out to be closed.
struct VoduZOTableInode {
  using List = std::list<VoduZOTableInode>;

  VoduZOTableInode(std::shared_ptr<VoduZOConnectionHandle> owner, std::string_view path,
                   Inode* table, int64_t expires)
      : connection(std::move(owner)), name(path), inode(table), expireTime(expires) {}

  const std::shared_ptr<VoduZOConnectionHandle> connection;
  const std::string name;
  Inode* const inode;
  const int64_t expireTime;  // wall ms
  // It leaves and reaches 0 only under connMutex.
  std::atomic<uint64_t> refCount{1};
  std::atomic<uint32_t> numWaiting{0};  // operations that were sent, and haven't begun
  // Not in the inode, which other connections share.
  std::atomic<bool> enabled{true};

  // Guarded by connMutex.
  bool isExpired = false;
  std::weak_ptr<const PathCheck> check;
  List::iterator place;
};

// A counted reference to such an entry, or to none. Not to be dropped under connMutex.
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

// The tables that a connection has open, by path. It opens and closes none itself.
//
// Part of its connection, and guarded by that one's connMutex.
class VoduZOTableCache {
 public:
  using List = VoduZOTableInode::List;

  // None if the path isn't there, or was opened too long ago.
  CachedTable Find(std::string_view path);
  CachedTable Add(std::shared_ptr<VoduZOConnectionHandle> owner, std::string_view path,
                  Inode* inode);
  void Release(VoduZOTableInode* entry);
  // The first, or the one behind `table`, which stays in its place meanwhile. Expired ones too:
  // they may have rows in their buffers.
  CachedTable NextRefed(const CachedTable& table);
  size_t referenced() const { return refList.size(); }

  // It is found no more, and closed once nobody uses it.
  void expireInode(VoduZOTableInode* entry);
  void expireTable(std::string_view path);
  void ExpireAll();
  // For each table that is found, and has none under way.
  std::vector<std::shared_ptr<const PathCheck>> NewPathChecks();
  // False if another operation has opened the new table already.
  bool ExpireReplaced(const PathCheck& check);

  bool shouldCleanupExcessInodes() const;
  // Those that are to be closed.
  List getOverflowInodes();

 private:
  bool shouldCleanupUnrefedInodes() const;

  std::map<std::string_view, VoduZOTableInode*> lookupMap;  // all that aren't expired
  List refList;
  List unrefList;    // the last to be released first
  List expiredList;  // and not referenced
};

}  // namespace vorl::fs
