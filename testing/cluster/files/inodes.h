#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/catalog.h"
#include "testing/cluster/files/contents.h"

// What lies behind FileTree and the file servers. Tests and other services use
// file_tree.h.
namespace vorl::fs::standin {

struct Fid {
  uint32_t cid = 0, cinum = 0, uniq = 0;

  Fid() = default;
  Fid(uint32_t cid, uint32_t cinum, uint32_t uniq) : cid(cid), cinum(cinum), uniq(uniq) {}
  Fid(const FidMsg& fid) : Fid(fid.cid(), fid.cinum(), fid.uniq()) {}
  bool operator==(const Fid&) const = default;
  void CopyTo(FidMsg* fid) const;
  FidMsg ToMsg() const;
};

// Returns the names in a path, without the empty ones that extra slashes leave.
std::vector<std::string> SplitPath(const std::string& path);

// The names in a directory, without "." and "..".
struct Directory {
  static constexpr uint64_t DotCookie = 1, DotDotCookie = 2;
  struct Entry {
    Fid fid;
    uint64_t cookie;
  };
  std::map<std::string, Entry> byName;
  // Cookies only rise, so that a listing can go on behind a name that is gone.
  std::map<uint64_t, const std::pair<const std::string, Entry>*> byCookie;
  uint64_t lastCookie = DotDotCookie;

  void Add(const std::string& name, Fid fid);
  void Remove(const std::string& name);
};

// The pairs of a key-value file, by SortKey.
using Pairs = std::map<std::string, KvMsg>;
std::string SortKey(const KvStoreKey& key);

// Anything that has a fid.
struct Inode {
  struct Place {
    Fid directory;
    std::string name;
    bool operator==(const Place&) const = default;
  };

  Fid fid;
  AttrMsg attr;  // without the fields that Describe() takes from elsewhere
  // The names of this inode. The root of a mounted volume has the mount's name.
  std::vector<Place> places;
  std::map<std::string, std::string> xattrs;

  // Each of these is used only in inodes of the type that its comment names.
  std::unique_ptr<Directory> directory;  // FTDirectory
  std::unique_ptr<Pairs> pairs;          // FTKvstore
  std::string target;                    // FTSymlink
  std::shared_ptr<Contents> contents;    // FTRegular
  std::map<uint64_t, Fid> chunks;        // FTRegular, by number
  uint64_t chunkNumber = 0;              // FTFilelet; `attr.parent` is its file

  // Several writes at once set the times in `attr`, for they share the tree's lock. A thread that
  // has only a Reading takes this lock, too, to read or change the times.
  mutable std::mutex timesMtx;

  bool Is(FileType type) const { return attr.type() == type; }
  bool IsMount() const {
    return Is(FTVolLink) && attr.vollinkattr().type() == VolLinkAttrTypeDefault;
  }
  // The cluster's root is its own parent.
  Fid Parent() const { return places.empty() ? fid : places.front().directory; }
  void Describe(AttrMsg* to) const;
  void StampChanged();   // sets ctime
  void StampModified();  // sets ctime and mtime
};

// The user for whom something is done. An empty record means root.
class Caller {
 public:
  enum Right { Search = 1, Write = 2, Read = 4 };

  Caller(const CredentialsMsg& creds) : creds_(creds) {}
  static Caller Root() { return CredentialsMsg::default_instance(); }

  uint32_t uid() const { return creds_.uid(); }
  uint32_t gid() const { return creds_.gids().empty() ? 0 : creds_.gids(0); }
  bool IsRoot() const { return uid() == 0; }
  bool IsIn(uint32_t gid) const;
  // Root owns everything.
  bool Owns(const Inode& inode) const { return IsRoot() || uid() == inode.attr.uid(); }
  bool May(Right right, const Inode& inode) const;
  // Whether the user may read or write the file's bytes. Without `checkOwner` the owner always may:
  // the kernel has checked the owner's rights when the file was opened.
  bool May(Right right, const Inode& inode, bool checkOwner) const {
    return (!checkOwner && Owns(inode)) || May(right, inode);
  }

 private:
  const CredentialsMsg& creds_;
};

// All inodes of a cluster, and the rules of its name space. A method that can fail returns 0 or an
// errno. If it fails, it has changed nothing.
//
// Make a Reading before you call a const method, and a Changing before any other: they hold the
// lock. Lock order: this lock before Inode::timesMtx, Contents' lock and the catalog's.
class Inodes {
 public:
  static constexpr char SnapshotsName[] = ".snapshot";
  static constexpr uint32_t RootInum = 16, SnapshotsInum = 17;
  using Listener = std::function<void(const FidMsg&)>;

  class Reading {
   public:
    explicit Reading(const Inodes* inodes) : lock_(inodes->mtx_) {}

   private:
    std::shared_lock<std::shared_mutex> lock_;
  };
  // Its destructor releases the lock. Then it calls the listeners for the tables that were removed.
  class Changing {
   public:
    explicit Changing(Inodes* inodes) : inodes_(inodes), lock_(inodes->mtx_) {}
    ~Changing();

   private:
    Inodes* const inodes_;
    std::unique_lock<std::shared_mutex> lock_;
  };

  explicit Inodes(Catalog* catalog) : catalog_(catalog) {}
  Catalog& catalog() const { return *catalog_; }

  // Returns null if there is no such inode. A `uniq` of 0 matches any inode of this number.
  Inode* Find(Fid fid) const;
  // Returns 0 or the first of these that applies: ESTALE, ENOTDIR, EINVAL or ENAMETOOLONG for a bad
  // name, EACCES, ENOENT.
  int Lookup(Caller caller, Fid directory, const std::string& name, Inode** found) const;
  // Returns null if the volume is unknown.
  Inode* RootOf(const std::string& volume) const;
  // Finds the path within the inode's volume: empty for the root, else with a slash in front.
  // Returns ENOENT if the inode has no name.
  int PathOf(const Inode& inode, std::string* path) const;
  // Every inode counts as one block.
  uint64_t BlocksOf(uint32_t cid) const;
  // For a snapshot's container, returns the container that it is a copy of; for others, 0.
  uint32_t OriginOf(uint32_t cid) const;

  // Makes an inode in the directory's container, unless `cid` names another. If the name exists,
  // returns EEXIST, and `made` is the inode that has the name.
  int Make(Caller caller, Fid directory, const std::string& name, FileType type,
           const SetattrMsg& sattr, Inode** made, uint32_t cid = 0);
  // Makes an inode without a name. It inherits from `model`, unless that is null.
  Inode* MakeNameless(Caller caller, uint32_t cid, FileType type, const SetattrMsg& sattr,
                      const Inode* model);
  Fid NewFid(uint32_t cid);
  // Gives a file its first name, or one more.
  int Link(Caller caller, Fid directory, const std::string& name, Fid file);
  enum class Removal { File, Directory, Mount, VolumeLink };
  int Remove(Caller caller, Fid directory, const std::string& name, Removal removal);
  int Rename(Caller caller, Fid from, const std::string& fromName, Fid to,
             const std::string& toName);
  // Removes an inode that has no name.
  void Discard(Inode* inode);
  int Change(Caller caller, Inode* inode, const SetattrMsg& sattr, bool checkOwner);
  // Returns the chunk's fid. Makes the chunk if the file doesn't have it yet.
  Fid Allocate(Inode* file, uint64_t chunk);

  // A link of type VolLinkAttrTypeDefault mounts the volume.
  int LinkVolume(Caller caller, Fid directory, const std::string& name, const std::string& volume,
                 const SetattrMsg& sattr, Inode** link);
  Inode* AddVolume(const Volume& volume, const SetattrMsg& sattr);
  void AddSnapshot(const Snapshot& snapshot);
  void RemoveSnapshot(const Snapshot& snapshot);

  void AddListener(Listener listener) { listeners_.push_back(std::move(listener)); }
  void set_renameReplaces(bool replaces) { renameReplaces_ = replaces; }

 private:
  struct Container {
    std::unordered_map<uint32_t, std::unique_ptr<Inode>> inodes;  // by inode number
    uint32_t lastInum = 31;
    uint32_t origin = 0;
  };

  Inode* Put(Fid fid, FileType type);
  Inode* MakeAt(Fid fid, Caller caller, FileType type, const SetattrMsg& sattr, const Inode* model);
  int MayAdd(Caller caller, Fid directory, const std::string& name, Inode** taken) const;
  int MayChange(Caller caller, const Inode& directory) const;
  int MayTake(Caller caller, const Inode& directory, const Inode& entry) const;
  int MayReplace(const Inode& moved, const Inode& old) const;
  bool IsWithin(Fid directory, Fid ancestor) const;
  bool InOneVolume(uint32_t cid, uint32_t other) const;
  void Enter(Inode* directory, const std::string& name, Inode* inode);
  void Leave(Inode* directory, const std::string& name, Inode* inode);
  void Unlink(Inode* directory, const std::string& name, Inode* inode);
  void Resize(Inode* file, uint64_t size);
  void DropChunks(Inode* file, uint64_t first);
  void PublishMounts();

  Catalog* const catalog_;

  mutable std::shared_mutex mtx_;  // guards all below
  std::unordered_map<uint32_t, Container> containers_;
  std::map<std::string, Fid> roots_;   // by volume
  std::map<std::string, Fid> mounts_;  // by volume: the link that mounts it
  uint32_t lastUniq_ = 131'000;
  bool renameReplaces_ = true;
  std::vector<Listener> listeners_;
  std::vector<Fid> removedTables_;  // for which the listeners weren't called yet
};

}  // namespace vorl::fs::standin
