/*
 * Keeps the inodes of a cluster in memory, grouped by container and inode number, and carries out
 * the operations of file servers on them. A name is stored in two places that must agree: the
 * directory's entry leads to a fid, and the inode's `places` lead back to the directory; Enter and
 * Leave change both. Operations that take a Caller return an errno, and make all checks before
 * their first change, so a refused request leaves the tree as it was. Upward walks follow
 * `places`, which also carry them from a mounted volume's root into the volume around it. Tables
 * that are discarded are collected, and reported when a Changing ends.
 */
#include "testing/cluster/files/inodes.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <utility>

namespace vorl::fs::standin {
namespace {

constexpr size_t MaxNameLen = 255;
constexpr uint32_t ModeBits = 07777, SetIdBits = 06000, StickyBit = 01000;
constexpr uint64_t RootChunkSize = 256 << 20;

FileTimeMsg Now() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  FileTimeMsg time;
  time.set_sec(now.tv_sec);
  // Counts units of 100 microseconds, so the value is 0 to 9999: 123,456,789 ns become 1234.
  time.set_husec(now.tv_nsec / 100'000);
  return time;
}

bool IsDots(const std::string& name) {
  return name == "." || name == "..";
}

// Sets what `sattr` has, except the size.
void Apply(const SetattrMsg& sattr, AttrMsg* attr) {
  // Bits outside ModeBits are dropped: 0100644 is stored as 0644.
  if (sattr.has_mode()) attr->set_mode(sattr.mode() & ModeBits);
  if (sattr.has_uid()) attr->set_uid(sattr.uid());
  if (sattr.has_gid()) attr->set_gid(sattr.gid());
  if (sattr.setserveratime()) *attr->mutable_atime() = Now();
  if (sattr.setservermtime()) *attr->mutable_mtime() = Now();
  // Explicit times come after the server's time, so they win if a request has both.
  if (sattr.has_atime()) *attr->mutable_atime() = sattr.atime();
  if (sattr.has_mtime()) *attr->mutable_mtime() = sattr.mtime();
  if (sattr.has_chunksize()) attr->set_chunksize(sattr.chunksize());
  if (sattr.has_cancompress()) attr->set_cancompress(sattr.cancompress());
  if (sattr.has_compressortype()) attr->set_compressortype(sattr.compressortype());
  if (sattr.has_wiresecurityenabled()) attr->set_wiresecurityenabled(sattr.wiresecurityenabled());
  if (sattr.has_audit()) attr->set_audit(sattr.audit());
}

// Decides on everything but the size, which Change checks itself. Root may set anything, an owner
// nearly anything, and others only what the end of this function allows.
int MaySet(Caller caller, const Inode& inode, const SetattrMsg& sattr) {
  if (caller.IsRoot()) return 0;
  const AttrMsg& attr = inode.attr;
  const bool owns = caller.Owns(inode);
  // An owner may name the uid that the file has already, but only root can give a file away. A new
  // group must be one of the caller's own.
  if (sattr.has_uid() && (!owns || sattr.uid() != attr.uid())) return EPERM;
  if (sattr.has_gid() && (!owns || (sattr.gid() != attr.gid() && !caller.IsIn(sattr.gid())))) {
    return EPERM;
  }
  if (owns) return 0;
  if (sattr.has_atime() || sattr.has_mtime() || sattr.has_chunksize() || sattr.has_cancompress() ||
      sattr.has_compressortype() || sattr.has_wiresecurityenabled() || sattr.has_audit()) {
    return EPERM;
  }
  // Anybody who may write may do the rest: set the server's time, and clear set-id bits.
  const bool writes = caller.May(Caller::Write, inode);
  if (!sattr.has_mode()) return writes ? 0 : EACCES;
  // With mode 04755, a request for 0755 changes 04000, a set-id bit that is set now, and passes. A
  // request for 02755 changes 06000; 02000 of this would be newly set, so it fails.
  const uint32_t changed = (sattr.mode() & ModeBits) ^ attr.mode();
  return writes && (changed & ~(attr.mode() & SetIdBits)) == 0 ? 0 : EPERM;
}

// Returns 0 if the inode is of the kind that this removal takes. A mount can only go by
// Removal::Mount, while any other volume link also goes as a file.
int CheckRemoval(const Inode& inode, Inodes::Removal removal) {
  switch (removal) {
    case Inodes::Removal::File:
      if (inode.IsMount()) return EBUSY;
      return inode.directory ? EISDIR : 0;
    case Inodes::Removal::Directory:
      if (inode.IsMount()) return EBUSY;
      if (!inode.directory) return ENOTDIR;
      return inode.directory->byName.empty() ? 0 : ENOTEMPTY;
    case Inodes::Removal::Mount:
      return inode.IsMount() ? 0 : EINVAL;
    case Inodes::Removal::VolumeLink:
      if (inode.IsMount()) return EBUSY;
      return inode.Is(FTVolLink) ? 0 : EINVAL;
  }
  return EINVAL;
}

}  // namespace

void Fid::CopyTo(FidMsg* fid) const {
  fid->set_cid(cid);
  fid->set_cinum(cinum);
  fid->set_uniq(uniq);
}

FidMsg Fid::ToMsg() const {
  FidMsg fid;
  CopyTo(&fid);
  return fid;
}

// Empty parts vanish: "//a/b/" gives "a" and "b", and "/" gives nothing. The `min` also ends the
// loop: with npos, `end + 1` would wrap to 0 and start over.
std::vector<std::string> SplitPath(const std::string& path) {
  std::vector<std::string> names;
  for (size_t begin = 0, end; begin < path.size(); begin = end + 1) {
    end = std::min(path.find('/', begin), path.size());
    if (end > begin) names.push_back(path.substr(begin, end - begin));
  }
  return names;
}

// The name must be new; otherwise a second cookie would lead to the old entry. Cookies only grow,
// so a new entry always belongs at the end of `byCookie`, which points into `byName`.
void Directory::Add(const std::string& name, Fid fid) {
  const auto added = byName.emplace(name, Entry{fid, ++lastCookie}).first;
  byCookie.emplace_hint(byCookie.end(), lastCookie, &*added);
}

// The name must exist. `byCookie` goes first, because the cookie is read from the entry that the
// second erase destroys.
void Directory::Remove(const std::string& name) {
  const auto found = byName.find(name);
  byCookie.erase(found->second.cookie);
  byName.erase(found);
}

// Makes strings whose byte order is the order of the keys: first by type, then by value. Numbers
// are written as 8 bytes, highest first, so 255 (…00 FF) sorts before 258 (…01 02).
std::string SortKey(const KvStoreKey& key) {
  std::string bytes(1, static_cast<char>(key.type()));
  if (key.type() == VarKey) return bytes + key.varkey();
  const uint64_t number = key.type() == UintKey ? key.intkey() : key.longkey();
  for (int shift = 56; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

// Completes the stored attributes with those that are derived from the inode's state. The copy is
// made under `timesMtx`, since the Stamp methods write the times under it.
void Inode::Describe(AttrMsg* to) const {
  {
    std::lock_guard<std::mutex> hold(timesMtx);
    *to = attr;
  }
  // A chunk has no places, so it keeps the parent that Allocate stored in `attr`.
  if (!places.empty()) Parent().CopyTo(to->mutable_parent());
  // A file has as many links as names. A directory's count is kept in `attr` by Enter and Leave.
  if (!directory) to->set_nlink(places.size());
  to->set_hasace(!xattrs.empty() && xattrs.count("ace") > 0);
  Contents::Usage usage = {directory ? directory->byName.size() : target.size(), 0};
  if (contents) usage = contents->usage();
  to->set_size(usage.size);
  to->set_nblocks(usage.pages);
  // Like any field whose absence says nothing else, this is left out if it has its default value.
  if (Is(FTRegular)) to->clear_type();
}

void Inode::StampChanged() {
  std::lock_guard<std::mutex> hold(timesMtx);
  *attr.mutable_ctime() = Now();
}

// One call of Now serves both times, so they are equal.
void Inode::StampModified() {
  std::lock_guard<std::mutex> hold(timesMtx);
  *attr.mutable_mtime() = *attr.mutable_ctime() = Now();
}

bool Caller::IsIn(uint32_t gid) const {
  return std::find(creds_.gids().begin(), creds_.gids().end(), gid) != creds_.gids().end();
}

// Only the first class that fits counts: with mode 0077 the owner gets nothing, though everybody
// else gets all. Root passes, except that searching a file needs at least one execute bit.
bool Caller::May(Right right, const Inode& inode) const {
  const uint32_t mode = inode.attr.mode();
  if (IsRoot()) return right != Search || inode.directory || (mode & 0111) != 0;
  const int shift = uid() == inode.attr.uid() ? 6 : IsIn(inode.attr.gid()) ? 3 : 0;
  return (mode >> shift & right) != 0;
}

Inodes::Changing::~Changing() {
  if (inodes_->removedTables_.empty()) return;
  // Takes the list and copies the listeners while the lock is held. They are called after
  // unlocking, so a listener can use the tree without a deadlock, and no table is reported twice.
  const std::vector<Fid> tables = std::exchange(inodes_->removedTables_, {});
  const std::vector<Listener> listeners = inodes_->listeners_;
  lock_.unlock();
  for (const Fid& table : tables) {
    for (const Listener& listener : listeners) listener(table.ToMsg());
  }
}

// Looking.

Inode* Inodes::Find(Fid fid) const {
  const auto container = containers_.find(fid.cid);
  if (container == containers_.end()) return nullptr;
  const auto found = container->second.inodes.find(fid.cinum);
  if (found == container->second.inodes.end()) return nullptr;
  // A uniq of 0 matches whatever inode has the number. Any other must be equal, so a fid of a
  // removed file doesn't lead to a later one.
  return fid.uniq == 0 || fid.uniq == found->second->fid.uniq ? found->second.get() : nullptr;
}

// ENOENT means that the directory exists, may be searched, and lacks the name; MayAdd and Rename
// build on this. `*found` is then null, while earlier errors leave it untouched.
int Inodes::Lookup(Caller caller, Fid directory, const std::string& name, Inode** found) const {
  const Inode* parent = Find(directory);
  if (!parent) return ESTALE;
  if (!parent->directory) return ENOTDIR;
  // The length 2 is needed to search for the NUL, too: without it, the literal would end after the
  // slash.
  if (name.empty() || name.find_first_of("/\0", 0, 2) != std::string::npos) return EINVAL;
  if (name.size() > MaxNameLen) return ENAMETOOLONG;
  if (!caller.May(Caller::Search, *parent)) return EACCES;

  Fid fid;
  const auto& names = parent->directory->byName;
  if (const auto entry = names.find(name); entry != names.end()) {
    fid = entry->second.fid;
  } else if (IsDots(name)) {
    fid = name == "." ? parent->fid : parent->Parent();
  } else if (name == SnapshotsName && directory.cinum == RootInum) {
    // In a snapshot's root this finds nothing, because AddSnapshot doesn't copy the .snapshot
    // directory.
    fid = {directory.cid, SnapshotsInum, 0};
  }
  *found = Find(fid);
  return *found ? 0 : ENOENT;
}

Inode* Inodes::RootOf(const std::string& volume) const {
  const auto found = roots_.find(volume);
  return found == roots_.end() ? nullptr : Find(found->second);
}

// Builds the path from the volume's root, which itself has the path "". A file with several names
// gets its first. For /b/f in the snapshot "monday" the result is "/.snapshot/monday/b/f", as the
// snapshot's root has RootInum but also an origin, and so doesn't end the climb.
int Inodes::PathOf(const Inode& inode, std::string* path) const {
  path->clear();
  // The path of something in a snapshot goes on through the volume that the snapshot was taken of.
  for (const Inode* step = &inode; step->fid.cinum != RootInum || OriginOf(step->fid.cid) != 0;
       step = Find(step->Parent())) {
    if (step->places.empty()) return ENOENT;
    path->insert(0, '/' + step->places.front().name);
  }
  return 0;
}

uint64_t Inodes::BlocksOf(uint32_t cid) const {
  const auto found = containers_.find(cid);
  return found == containers_.end() ? 0 : found->second.inodes.size();
}

// Returns 0 for a container that isn't a snapshot's copy. Elsewhere a result other than 0 means
// read-only.
uint32_t Inodes::OriginOf(uint32_t cid) const {
  const auto found = containers_.find(cid);
  return found == containers_.end() ? 0 : found->second.origin;
}

// A directory is within itself. The climb passes through mounts and ends at an inode without a
// name. `directory` must exist, and `ancestor` must be a full fid, since a uniq of 0 is no
// wildcard here.
bool Inodes::IsWithin(Fid directory, Fid ancestor) const {
  for (const Inode* step = Find(directory); step->fid != ancestor; step = Find(step->Parent())) {
    if (step->places.empty()) return false;
  }
  return true;
}

// A snapshot's container is in one volume with itself only, so nothing can be linked or moved
// between a snapshot and its volume.
bool Inodes::InOneVolume(uint32_t cid, uint32_t other) const {
  return cid == other || (OriginOf(cid) == 0 && OriginOf(other) == 0 &&
                          catalog_->VolumeIdOf(cid) == catalog_->VolumeIdOf(other));
}

// Who may do what to a directory.

int Inodes::MayChange(Caller caller, const Inode& directory) const {
  // Comes before the caller's rights, so that snapshots are read-only for root, too.
  if (directory.fid.cinum == SnapshotsInum || OriginOf(directory.fid.cid) != 0) return EROFS;
  return caller.May(Caller::Write, directory) ? 0 : EACCES;
}

// Returns 0 if the name is free and the caller may write to the directory. With EEXIST, `*taken`
// is the inode that has the name.
int Inodes::MayAdd(Caller caller, Fid directory, const std::string& name, Inode** taken) const {
  const int error = Lookup(caller, directory, name, taken);
  if (error == ENOENT) return MayChange(caller, *Find(directory));
  return error == 0 ? EEXIST : error;
}

int Inodes::MayTake(Caller caller, const Inode& directory, const Inode& entry) const {
  if (const int error = MayChange(caller, directory)) return error;
  // Lookup finds .snapshot, but the root has no entry for it that could be taken out.
  if (entry.fid.cinum == SnapshotsInum) return EROFS;
  // In a directory with mode 01777 everybody may make files, but Ann can't remove or rename Bob's
  // unless the directory is hers.
  const bool sticky = (directory.attr.mode() & StickyBit) != 0;
  return !sticky || caller.Owns(directory) || caller.Owns(entry) ? 0 : EPERM;
}

// A directory can replace only an empty directory, and anything else only what isn't a directory.
// `renameReplaces_` matters just for the second case.
int Inodes::MayReplace(const Inode& moved, const Inode& old) const {
  if (moved.directory) return CheckRemoval(old, Removal::Directory);
  if (const int error = CheckRemoval(old, Removal::File)) return error;
  return renameReplaces_ ? 0 : EEXIST;
}

// Making.

Fid Inodes::NewFid(uint32_t cid) {
  // Neither counter ever goes back, so numbers of removed files aren't used again. An unknown
  // container is created here.
  return {cid, ++containers_[cid].lastInum, ++lastUniq_};
}

// Destroys an inode that had this number before. Doesn't make Contents: MakeAt and AddSnapshot add
// them, and chunks have none.
Inode* Inodes::Put(Fid fid, FileType type) {
  auto inode = std::make_unique<Inode>();
  inode->fid = fid;
  inode->attr.set_type(type);
  if (type == FTDirectory) inode->directory = std::make_unique<Directory>();
  if (type == FTKvstore) inode->pairs = std::make_unique<Pairs>();
  return (containers_[fid.cid].inodes[fid.cinum] = std::move(inode)).get();
}

// Later values win: first the defaults for the type, then what `model` passes on, then `sattr`. A
// new volume's root has no model.
Inode* Inodes::MakeAt(Fid fid, Caller caller, FileType type, const SetattrMsg& sattr,
                      const Inode* model) {
  Inode* inode = Put(fid, type);
  if (type == FTRegular) inode->contents = std::make_shared<Contents>();
  AttrMsg& attr = inode->attr;
  attr.set_mode(type == FTDirectory ? 0755 : type == FTSymlink ? 0777 : 0644);
  attr.set_uid(caller.uid());
  attr.set_gid(caller.gid());
  // Two links for an empty directory; each subdirectory adds one in Enter.
  if (type == FTDirectory) attr.set_nlink(2);
  *attr.mutable_atime() = *attr.mutable_mtime() = *attr.mutable_ctime() = Now();
  attr.set_chunksize(model ? model->attr.chunksize() : RootChunkSize);
  attr.set_cancompress(model && model->attr.cancompress());
  attr.set_compressortype(model ? model->attr.compressortype() : uint32_t{FCT_LZF});
  attr.set_wiresecurityenabled(model && model->attr.wiresecurityenabled());
  attr.set_audit(model && model->attr.audit());
  attr.set_numreplicas(model ? model->attr.numreplicas() : catalog_->ReplicasOf(fid.cid));
  // The key type is fixed here for good, as Apply doesn't set it.
  if (type == FTKvstore && sattr.has_keytype()) attr.set_keytype(sattr.keytype());
  Apply(sattr, &attr);
  return inode;
}

// The inode has no places until somebody passes it to Enter.
Inode* Inodes::MakeNameless(Caller caller, uint32_t cid, FileType type, const SetattrMsg& sattr,
                            const Inode* model) {
  return MakeAt(NewFid(cid), caller, type, sattr, model);
}

// With `cid` 0 the file goes to the directory's container. If the name exists, `*made` is the file
// that has it, and the result is EEXIST.
int Inodes::Make(Caller caller, Fid directory, const std::string& name, FileType type,
                 const SetattrMsg& sattr, Inode** made, uint32_t cid) {
  if (const int error = MayAdd(caller, directory, name, made)) return error;
  if (cid == 0) cid = directory.cid;
  if (!InOneVolume(cid, directory.cid)) return EXDEV;
  Inode* parent = Find(directory);
  *made = MakeNameless(caller, cid, type, sattr, parent);
  Enter(parent, name, *made);
  return 0;
}

int Inodes::Link(Caller caller, Fid directory, const std::string& name, Fid file) {
  Inode* inode = Find(file);
  if (!inode) return ESTALE;
  Inode* taken;
  if (const int error = MayAdd(caller, directory, name, &taken)) return error;
  if (!InOneVolume(file.cid, directory.cid)) return EXDEV;
  // Directories and volume links must have a single place, since upward walks take only the first
  // one.
  if (inode->directory || inode->Is(FTVolLink) || inode->Is(FTFilelet)) return EPERM;
  Enter(Find(directory), name, inode);
  inode->StampChanged();
  return 0;
}

// Checks nothing: the name must be free and the caller's rights settled.
void Inodes::Enter(Inode* directory, const std::string& name, Inode* inode) {
  directory->directory->Add(name, inode->fid);
  if (inode->directory) directory->attr.set_nlink(directory->attr.nlink() + 1);
  directory->StampModified();
  inode->places.push_back({directory->fid, name});
}

// Removing and moving.

void Inodes::Leave(Inode* directory, const std::string& name, Inode* inode) {
  // Undoes Enter for one name. The inode lives on even without a name, so that Rename can enter it
  // elsewhere.
  directory->directory->Remove(name);
  if (inode->directory) directory->attr.set_nlink(directory->attr.nlink() - 1);
  directory->StampModified();
  std::erase(inode->places, Inode::Place{directory->fid, name});
  inode->StampChanged();
}

// If this was the last name, `inode` dangles afterwards.
void Inodes::Unlink(Inode* directory, const std::string& name, Inode* inode) {
  Leave(directory, name, inode);
  if (inode->places.empty()) Discard(inode);
}

void Inodes::Discard(Inode* inode) {
  // Copied, because the last line needs the fid while it destroys the inode.
  const Fid fid = inode->fid;
  const FileSubType subtype = inode->attr.subtype();
  if (inode->Is(FTKvstore) && (subtype == FSTKvTable || subtype == FSTKvIndexTable)) {
    removedTables_.push_back(fid);
  }
  if (inode->IsMount()) {
    const std::string& volume = inode->attr.volname();
    // Without places the volume's root is unmounted, but stays in `roots_` with all its files, and
    // LinkVolume can mount it again.
    RootOf(volume)->places.clear();
    mounts_.erase(volume);
    catalog_->SetMount(volume, "", {});
  }
  // Chunks are inodes of their own, often in other containers, and would be left behind.
  DropChunks(inode, 0);
  containers_[fid.cid].inodes.erase(fid.cinum);
}

int Inodes::Remove(Caller caller, Fid directory, const std::string& name, Removal removal) {
  Inode* inode;
  if (const int error = Lookup(caller, directory, name, &inode)) return error;
  // Must come before Unlink, as "." and ".." are found without having entries. Rights are checked
  // before the kind, so a caller without them gets EACCES rather than ENOTEMPTY.
  if (IsDots(name)) return removal == Removal::File ? EISDIR : EINVAL;
  Inode* parent = Find(directory);
  if (const int error = MayTake(caller, *parent, *inode)) return error;
  if (const int error = CheckRemoval(*inode, removal)) return error;
  Unlink(parent, name, inode);
  return 0;
}

int Inodes::Rename(Caller caller, Fid from, const std::string& fromName, Fid to,
                   const std::string& toName) {
  Inode* moved;
  Inode* old = nullptr;
  if (const int error = Lookup(caller, from, fromName, &moved)) return error;
  if (const int error = Lookup(caller, to, toName, &old); error != 0 && error != ENOENT) {
    return error;
  }
  if (IsDots(fromName) || IsDots(toName)) return EINVAL;
  if (!InOneVolume(from.cid, to.cid)) return EXDEV;
  Inode* source = Find(from);
  Inode* target = Find(to);
  if (const int error = MayTake(caller, *source, *moved)) return error;
  // Replacing a file takes its entry away, so a sticky target directory protects it as it does in
  // Remove.
  if (const int error = old ? MayTake(caller, *target, *old) : MayChange(caller, *target)) {
    return error;
  }
  // Two names of one file: both stay, and the rename succeeds.
  if (moved == old) return 0;
  if (moved->IsMount()) return EBUSY;
  // Moving /a to /a/b/c would cut the directory off from the root and make upward walks run in a
  // circle.
  if (moved->directory && IsWithin(to, moved->fid)) return EINVAL;
  if (old) {
    if (const int error = MayReplace(*moved, *old)) return error;
    // Must come before Enter, which needs a free name. `old` can't be the source directory: that
    // one still holds `moved`, so MayReplace has refused it.
    Unlink(target, toName, old);
  }
  Leave(source, fromName, moved);
  Enter(target, toName, moved);
  // Mounts below the directory have new paths now. Other files have nothing below them.
  if (moved->directory) PublishMounts();
  return 0;
}

// Attributes and chunks.

int Inodes::Change(Caller caller, Inode* inode, const SetattrMsg& sattr, bool checkOwner) {
  if (inode->fid.cinum == SnapshotsInum || OriginOf(inode->fid.cid) != 0) return EROFS;
  if (const int error = MaySet(caller, *inode, sattr)) return error;
  // With another chunk size, the bytes in existing chunks would be looked for in the wrong ones.
  if (sattr.has_chunksize() && sattr.chunksize() != inode->attr.chunksize() && inode->contents &&
      (!inode->chunks.empty() || inode->contents->usage().size > PrimaryLen)) {
    return EINVAL;
  }
  if (sattr.has_size64() || sattr.has_size()) {
    const uint64_t size = sattr.has_size64() ? sattr.size64() : sattr.size();
    // Only inodes with Contents have a size that can be set.
    if (!inode->contents) return inode->directory ? EISDIR : EINVAL;
    if (!caller.May(Caller::Write, *inode, checkOwner)) return EACCES;
    if (size > MaxFileSize) return EFBIG;
    Resize(inode, size);
  }
  Apply(sattr, &inode->attr);
  inode->StampChanged();
  return 0;
}

void Inodes::Resize(Inode* file, uint64_t size) {
  if (const uint64_t chunkSize = file->attr.chunksize()) {
    // Keeps the chunks up to the one with the last byte. With chunks of 100 bytes, and sizes above
    // PrimaryLen, 200 bytes keep chunks 0 and 1, and 201 bytes keep chunk 2 as well. Small files
    // keep none, which also spares size 0 the subtraction. A chunk size of 0 skips all this, and
    // so the division.
    DropChunks(file, size <= PrimaryLen ? 0 : (size - 1) / chunkSize + 1);
  }
  file->contents->Resize(size);
}

// Drops the chunks numbered `first` and higher, with their inodes. The bytes in Contents stay as
// they are.
void Inodes::DropChunks(Inode* file, uint64_t first) {
  for (auto chunk = file->chunks.lower_bound(first); chunk != file->chunks.end();
       chunk = file->chunks.erase(chunk)) {
    containers_[chunk->second.cid].inodes.erase(chunk->second.cinum);
  }
}

// Returns the chunk's fid, and makes the chunk only if it doesn't exist yet.
Fid Inodes::Allocate(Inode* file, uint64_t chunk) {
  const auto [slot, isNew] = file->chunks.try_emplace(chunk);
  if (isNew) {
    // The new chunk goes to the container after that of the nearest earlier chunk, or of the file
    // if there is none. If chunks 0 and 5 exist, chunk 3 follows chunk 0.
    const Fid before = slot == file->chunks.begin() ? file->fid : std::prev(slot)->second;
    Inode* inode = Put(NewFid(catalog_->ContainerAfter(before.cid)), FTFilelet);
    inode->chunkNumber = chunk;
    file->fid.CopyTo(inode->attr.mutable_parent());
    slot->second = inode->fid;
  }
  return slot->second;
}

// Volumes and snapshots.

Inode* Inodes::AddVolume(const Volume& volume, const SetattrMsg& sattr) {
  // The volume's first container holds its root, so there must be at least one. AddSnapshot relies
  // on this, too.
  const Fid fid = Catalog::RootOf(*volume.containers.begin());
  Inode* root = MakeAt(fid, Caller::Root(), FTDirectory, sattr, nullptr);
  roots_[volume.name] = fid;
  // The root has no entry for .snapshot, so that it is found by name, but never listed.
  Inode* snapshots = MakeAt({fid.cid, SnapshotsInum, 3}, Caller::Root(), FTDirectory, sattr, root);
  // Set directly instead of by Enter, so that walks lead from .snapshot up to the root.
  snapshots->places = {{fid, SnapshotsName}};
  return root;
}

int Inodes::LinkVolume(Caller caller, Fid directory, const std::string& name,
                       const std::string& volume, const SetattrMsg& sattr, Inode** link) {
  if (const int error = MayAdd(caller, directory, name, link)) return error;
  const bool mounts = sattr.vollinkattr().type() == VolLinkAttrTypeDefault;
  Inode* root = RootOf(volume);
  // A volume has one mount at most, the root volume none, and none may be mounted inside itself,
  // or upward walks would never end. Links of other types skip these checks.
  if (mounts) {
    if (!root) return ENOENT;
    if (!root->places.empty() || root->fid.cid == uint32_t{Catalog::RootContainer}) return EBUSY;
    if (IsWithin(directory, root->fid)) return EINVAL;
  }
  // Can't fail: MayAdd has passed, and the link goes into its directory's own container.
  Make(caller, directory, name, FTVolLink, sattr, link);
  (*link)->attr.set_volname(volume);
  *(*link)->attr.mutable_vollinkattr() = sattr.vollinkattr();
  if (mounts) {
    (*link)->attr.mutable_vollinkattr()->set_type(VolLinkAttrTypeDefault);
    // The root takes over the link's place, so ".." leads from it to the directory that holds the
    // link.
    root->places = (*link)->places;
    mounts_[volume] = (*link)->fid;
    PublishMounts();
  }
  return 0;
}

// Tells the location service where the volumes are mounted by now.
void Inodes::PublishMounts() {
  // Goes through all mounts, since moving one directory can change the paths of many, nested ones
  // included. Each climb starts at the link and ends at an inode without a name.
  for (const auto& [volume, link] : mounts_) {
    std::string path;
    for (const Inode* step = Find(link); !step->places.empty(); step = Find(step->Parent())) {
      path.insert(0, '/' + step->places.front().name);
    }
    catalog_->SetMount(volume, path, link.ToMsg());
  }
}

void Inodes::AddSnapshot(const Snapshot& snapshot) {
  // A copy keeps its inode number and uniq and changes only the container. References to
  // containers outside the snapshot stay the same.
  const auto copyOf = [&](Fid fid) {
    const auto copy = snapshot.containers.find(static_cast<int>(fid.cid));
    if (copy != snapshot.containers.end()) fid.cid = copy->second;
    return fid;
  };
  for (const auto& [cid, copyCid] : snapshot.containers) {
    containers_[copyCid].origin = cid;
    for (const auto& [inum, inode] : containers_[cid].inodes) {
      // Otherwise each snapshot would contain the earlier ones.
      if (inum == SnapshotsInum) continue;
      Inode* copy = Put(copyOf(inode->fid), inode->attr.type());
      copy->attr = inode->attr;
      if (copy->attr.has_parent()) copyOf(copy->attr.parent()).CopyTo(copy->attr.mutable_parent());
      for (const auto& [directory, name] : inode->places) {
        copy->places.push_back({copyOf(directory), name});
      }
      copy->xattrs = inode->xattrs;
      if (inode->directory) {
        // Goes by cookie, not by name, to keep the order: entries with cookies 1, 4 and 7 get new,
        // consecutive ones in the same order.
        for (const auto& [cookie, entry] : inode->directory->byCookie) {
          copy->directory->Add(entry->first, copyOf(entry->second.fid));
        }
      }
      if (inode->pairs) *copy->pairs = *inode->pairs;
      copy->target = inode->target;
      // Sharing the object would let later writes to the volume show in the snapshot.
      if (inode->contents) copy->contents = std::make_shared<Contents>(*inode->contents);
      for (const auto& [number, fid] : inode->chunks) copy->chunks[number] = copyOf(fid);
      copy->chunkNumber = inode->chunkNumber;
    }
  }
  const auto [cid, copyCid] = *snapshot.containers.begin();
  Inode* root = Find(Catalog::RootOf(copyCid));
  // The copied place is where the volume is mounted. The copy's only place must be the one below
  // .snapshot.
  root->places.clear();
  Enter(Find(Fid(cid, SnapshotsInum, 0)), snapshot.info.snapshotname(), root);
}

void Inodes::RemoveSnapshot(const Snapshot& snapshot) {
  if (Inode* root = Find(Catalog::RootOf(snapshot.info.rootcontainerid()))) {
    // Leave rather than Unlink: the root goes with its container below, but its entry in .snapshot
    // must go first, while the inode exists.
    Leave(Find(root->Parent()), snapshot.info.snapshotname(), root);
  }
  // Drops the inodes without Discard, so copied links don't unmount volumes, and copied tables
  // aren't reported as removed.
  for (const auto& [cid, copyCid] : snapshot.containers) containers_.erase(copyCid);
}

}  // namespace vorl::fs::standin
