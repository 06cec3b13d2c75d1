/*
 * Resolves slash-separated paths and fids to inodes and makes, changes, inspects and removes them
 * in one shared Inodes store. A path is walked name by name from the cluster root as
 * Caller::Root(), and an error number on the way becomes a std::system_error carrying the path.
 * The methods near the end instead return error numbers, and Create and Change there use the
 * credentials they are given. Operations take a Changing or Reading hold on the store first, and
 * those built from other public methods let each of these take its own. The catalog calls back
 * into the tree as volumes and snapshots come and go.
 */
#include "testing/cluster/files/file_tree.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include "testing/cluster/files/inodes.h"

namespace vorl::fs::standin {
namespace {

const std::string ClustersDir = "/vorl";

void Check(int error, const std::string& path) {
  if (error != 0) throw std::system_error(error, std::generic_category(), path);
}

// Copies over just the options that are set, so an absent one stays absent from the message and
// the attribute is not touched. FCT_OFF sends cancompress false and no type; another compressor
// sends cancompress true together with its type.
SetattrMsg ChangesOf(const FileOptions& options) {
  SetattrMsg sattr;
  if (options.mode) sattr.set_mode(*options.mode);
  if (options.uid) sattr.set_uid(*options.uid);
  if (options.gid) sattr.set_gid(*options.gid);
  if (options.chunkSize) sattr.set_chunksize(*options.chunkSize);
  if (options.compressor) sattr.set_cancompress(*options.compressor != FCT_OFF);
  if (options.compressor.value_or(FCT_OFF) != FCT_OFF)
    sattr.set_compressortype(*options.compressor);
  if (options.wireSecurity) sattr.set_wiresecurityenabled(*options.wireSecurity);
  return sattr;
}

// Takes the options by value to fill in the owner of a new inode: the process's effective user and
// group unless given. MakeDir uses ChangesOf directly for a directory that exists, so that its
// owner is not reset.
SetattrMsg AttributesOf(FileOptions options) {
  if (!options.uid) options.uid = geteuid();
  if (!options.gid) options.gid = getegid();
  return ChangesOf(options);
}

// Walks start from this inode and dereference it, so the root container must have been added
// before a path is used. VolumeAdded therefore calls AddVolume before MakeDir.
Inode* ClusterRoot(const Inodes& inodes) {
  return inodes.Find(Catalog::RootOf(Catalog::RootContainer));
}

// Moves `*at` to what `name` leads to from there.
int Step(const Inodes& inodes, const std::string& name, bool isLast, Inode** at) {
  Inode* next;
  if (const int error = inodes.Lookup(Caller::Root(), (*at)->fid, name, &next)) return error;
  // A mount is crossed even as the last name, so its path means the root of the mounted volume. A
  // volume link is crossed only when more names follow: with a link at /a/v, "/a/v" is the link
  // itself and "/a/v/b" is b inside the volume. Symlinks are not followed.
  if (next->IsMount() || (next->Is(FTVolLink) && !isLast)) {
    next = inodes.RootOf(next->attr.volname());
    if (!next) return ENODEV;
  }
  *at = next;
  return 0;
}

// On failure *at holds the last inode reached, not the one asked for, so callers must test the
// result before using it. A path with no names gives the root.
int Walk(const Inodes& inodes, const std::string& path, Inode** at) {
  *at = ClusterRoot(inodes);
  const std::vector<std::string> names = SplitPath(path);
  for (const std::string& name : names) {
    // The address comparison finds the last name by position, so a repeated name as in /a/a is
    // handled. It works only while name is a reference into names, not a copy.
    if (const int error = Step(inodes, name, &name == &names.back(), at)) return error;
  }
  return 0;
}

Inode& At(const Inodes& inodes, const std::string& path) {
  Inode* inode;
  Check(Walk(inodes, path, &inode), path);
  return *inode;
}

Inode& FileAt(const Inodes& inodes, const std::string& path) {
  Inode& file = At(inodes, path);
  Check(file.contents ? 0 : EINVAL, path);
  return file;
}

// Says whether PlaceOf creates absent parent directories or reports ENOENT for them.
enum class Missing { Fail, Make };

// Returns the path's last name and the directory that has it, or would have it.
Inode::Place PlaceOf(Inodes* inodes, const std::string& path, Missing missing) {
  std::vector<std::string> names = SplitPath(path);
  // Keeps names.back() valid for the root, which is then named "." within itself. RemoveAll
  // refuses that name, so the root cannot be removed.
  if (names.empty()) names = {"."};
  Inode* at = ClusterRoot(*inodes);
  // Stops before the last name, which need not exist: for /a/b/c it steps through a and b and
  // returns b's fid with "c". Passing false for isLast lets volume links be crossed here.
  for (size_t i = 0; i + 1 < names.size(); ++i) {
    int error = Step(*inodes, names[i], false, &at);
    if (error == ENOENT && missing == Missing::Make) {
      // Parents made on the way get default attributes, not the options meant for the final name.
      // They stay if a later step throws.
      error = inodes->Make(Caller::Root(), at->fid, names[i], FTDirectory, AttributesOf({}), &at);
    }
    Check(error, path);
  }
  return {at->fid, names.back()};
}

// Makes absent parents too. The options, including the container in options.cid, apply only to the
// last name.
Inode& Make(Inodes* inodes, const std::string& path, FileType type, const FileOptions& options) {
  const Inode::Place place = PlaceOf(inodes, path, Missing::Make);
  Inode* made;
  Check(inodes->Make(Caller::Root(), place.directory, place.name, type, AttributesOf(options),
                     &made, options.cid),
        path);
  return *made;
}

void WriteTo(Inodes* inodes, Inode* file, uint64_t offset, std::string_view bytes) {
  // An empty write does not stamp the file as modified or allocate a chunk.
  if (bytes.empty()) return;
  const uint64_t chunkSize = file->attr.chunksize();
  // Allocates each chunk that the write touches at or beyond PrimaryLen; bytes below it belong to
  // the file's own fid, as in FidAt. With chunk size 1000 and PrimaryLen below 2300, writing 1500
  // bytes at 2300 visits 2300 and 3000, then stops at 4000, past the end 3800: chunks 2 and 3. A
  // chunk size of zero means no chunks, and the test also guards the divisions.
  for (uint64_t at = std::max(offset, PrimaryLen); chunkSize != 0 && at < offset + bytes.size();
       at += chunkSize - at % chunkSize) {
    inodes->Allocate(file, at / chunkSize);
  }
  file->contents->Write(offset, bytes);
  file->StampModified();
}

// Removes depth first, since a directory has to be emptied before it goes. It uses Lookup rather
// than Step, so a mount is removed as an entry without descending into its volume. An error
// partway leaves the earlier removals done.
int RemoveAll(Inodes* inodes, Fid directory, const std::string& name) {
  using Removal = Inodes::Removal;
  Inode* inode;
  if (const int error = inodes->Lookup(Caller::Root(), directory, name, &inode)) return error;
  // Without this, "." would empty the directory being searched and ".." would climb to its parent.
  if (name == "." || name == "..") return EINVAL;
  while (inode->directory && !inode->directory->byName.empty()) {
    // Each pass fetches the first name afresh and copies it, because the recursive call erases
    // that entry from byName.
    const std::string first = inode->directory->byName.begin()->first;
    if (const int error = RemoveAll(inodes, inode->fid, first)) return error;
  }
  const Removal other = inode->IsMount() ? Removal::Mount : Removal::File;
  return inodes->Remove(Caller::Root(), directory, name,
                        inode->directory ? Removal::Directory : other);
}

}  // namespace

FileTree::FileTree(Catalog* catalog) : inodes_(std::make_unique<Inodes>(catalog)) {
  catalog->SetWatcher(this);
}

FileTree::~FileTree() {
  // Unregisters so that the catalog does not call a destroyed tree. The catalog must therefore
  // outlive this object.
  inodes_->catalog().SetWatcher(nullptr);
}

void FileTree::VolumeAdded(const Volume& volume) {
  {
    // This hold ends with the block, before MakeDir or MakeVolumeLink takes its own.
    const Inodes::Changing hold(inodes_.get());
    inodes_->AddVolume(volume, AttributesOf({}));
  }
  // The volume must have at least one container. The volume that starts with the root container
  // gets the clusters directory; others are linked at their mountDir if they have one.
  if (*volume.containers.begin() == Catalog::RootContainer) {
    MakeDir(ClustersDir);
  } else if (!volume.mountDir.empty()) {
    MakeVolumeLink(volume.mountDir, volume.name, VolLinkAttrTypeDefault);
  }
}

void FileTree::SnapshotAdded(const Snapshot& snapshot) {
  const Inodes::Changing hold(inodes_.get());
  inodes_->AddSnapshot(snapshot);
}

void FileTree::SnapshotRemoved(const Snapshot& snapshot) {
  const Inodes::Changing hold(inodes_.get());
  inodes_->RemoveSnapshot(snapshot);
}

// Building.

FidMsg FileTree::MakeDir(const std::string& path, const FileOptions& options) {
  const Inodes::Changing hold(inodes_.get());
  Inode* existing;
  // Any failed walk goes on to Make, which creates what is absent or throws the error. A path that
  // leads to something other than a directory goes there as well.
  if (Walk(*inodes_, path, &existing) != 0 || !existing->directory) {
    return Make(inodes_.get(), path, FTDirectory, options).fid.ToMsg();
  }
  // An existing directory is kept and receives only the options that were given, so repeating the
  // call is harmless.
  Check(inodes_->Change(Caller::Root(), existing, ChangesOf(options), false), path);
  return existing->fid.ToMsg();
}

FidMsg FileTree::MakeFile(const std::string& path, std::string_view bytes,
                          const FileOptions& options) {
  const Inodes::Changing hold(inodes_.get());
  Inode& file = Make(inodes_.get(), path, FTRegular, options);
  WriteTo(inodes_.get(), &file, 0, bytes);
  return file.fid.ToMsg();
}

FidMsg FileTree::MakeSymlink(const std::string& path, const std::string& target) {
  const Inodes::Changing hold(inodes_.get());
  Inode& link = Make(inodes_.get(), path, FTSymlink, {});
  // The target is stored as plain text and need not exist.
  link.target = target;
  return link.fid.ToMsg();
}

FidMsg FileTree::MakeDevice(const std::string& path, FileSubType kind, int major, int minor) {
  const Inodes::Changing hold(inodes_.get());
  Inode& device = Make(inodes_.get(), path, FTDevice, {});
  device.attr.set_subtype(kind);
  device.attr.set_major(major);
  device.attr.set_minor(minor);
  return device.fid.ToMsg();
}

void FileTree::MakeHardLink(const std::string& path, const std::string& existing) {
  const Inodes::Changing hold(inodes_.get());
  // Looking up the existing file first means that an absent one throws before any parent
  // directories are made for the new path.
  const Fid file = At(*inodes_, existing).fid;
  const Inode::Place place = PlaceOf(inodes_.get(), path, Missing::Make);
  Check(inodes_->Link(Caller::Root(), place.directory, place.name, file), path);
}

FidMsg FileTree::MakeVolume(const std::string& path, const std::string& volume,
                            const FileOptions& options) {
  // No hold is taken here because the catalog's callback, VolumeAdded, takes its own. The volume
  // must be mounted at path by the time this returns: MakeDir then crosses the mount and applies
  // the options to the volume's root, instead of making an ordinary directory.
  inodes_->catalog().AddVolume({.name = volume, .mountDir = path});
  return MakeDir(path, options);
}

FidMsg FileTree::MakeVolumeLink(const std::string& path, const std::string& volume,
                                VolLinkAttributeType type, bool hidden) {
  SetattrMsg sattr = AttributesOf({.mode = 0755});
  sattr.mutable_vollinkattr()->set_type(type);
  sattr.mutable_vollinkattr()->set_hidden(hidden);
  const Inodes::Changing hold(inodes_.get());
  const Inode::Place place = PlaceOf(inodes_.get(), path, Missing::Make);
  Inode* link;
  Check(inodes_->LinkVolume(Caller::Root(), place.directory, place.name, volume, sattr, &link),
        path);
  return link->fid.ToMsg();
}

FidMsg FileTree::MakeKvFile(const std::string& path, FSKeyType keyType,
                            const FileOptions& options) {
  const Inodes::Changing hold(inodes_.get());
  Inode& file = Make(inodes_.get(), path, FTKvstore, options);
  // Put compares keys with this type.
  file.attr.set_keytype(keyType);
  return file.fid.ToMsg();
}

void FileTree::AddOtherCluster(const std::string& name) {
  // The link's target is its own path. Walks here do not follow symlinks, so this cannot loop.
  MakeSymlink(ClustersDir + '/' + name, ClustersDir + '/' + name);
}

// Changing.

void FileTree::Change(const std::string& path, const FileOptions& options) {
  // FidOf releases its hold before Change takes another, so the two are not one atomic step. If
  // the inode goes away in between, Change returns ESTALE, which is thrown with the path.
  Check(Change({}, FidOf(path), ChangesOf(options)), path);
}

void FileTree::Write(const std::string& path, uint64_t offset, std::string_view bytes) {
  const Inodes::Changing hold(inodes_.get());
  WriteTo(inodes_.get(), &FileAt(*inodes_, path), offset, bytes);
}

void FileTree::Write(const FidMsg& file, uint64_t offset, std::string_view bytes) {
  const Inodes::Changing hold(inodes_.get());
  Inode* inode = inodes_->Find(file);
  // ESTALE means that the fid leads to no inode, EINVAL that the inode has no byte contents. There
  // is no path to report, so a fixed phrase takes its place.
  Check(!inode ? ESTALE : !inode->contents ? EINVAL : 0, "the bytes of a file");
  WriteTo(inodes_.get(), inode, offset, bytes);
}

void FileTree::Truncate(const std::string& path, uint64_t size) {
  SetattrMsg sattr;
  sattr.set_size64(size);
  sattr.set_setservermtime(true);
  Check(Change({}, FidOf(path), sattr), path);
}

void FileTree::SetXAttr(const std::string& path, const std::string& name,
                        const std::string& value) {
  const Inodes::Changing hold(inodes_.get());
  At(*inodes_, path).xattrs[name] = value;
}

void FileTree::Put(const std::string& kvFile, const KvStoreKey& key, const std::string& value) {
  const Inodes::Changing hold(inodes_.get());
  Inode& file = At(*inodes_, kvFile);
  // A file whose key type is InvalidKey accepts keys of any type; otherwise the types must match.
  const bool fits = file.attr.keytype() == InvalidKey || file.attr.keytype() == key.type();
  Check(file.pairs && fits ? 0 : EINVAL, kvFile);
  // Pairs are filed under SortKey(key), so a second Put with the same sort key overwrites the
  // first. The original key is kept inside the pair.
  KvMsg& pair = (*file.pairs)[SortKey(key)];
  *pair.mutable_key() = key;
  pair.set_value(value);
}

void FileTree::Rename(const std::string& from, const std::string& to) {
  const Inodes::Changing hold(inodes_.get());
  // Both parent directories must exist already. Working with directory and name moves the entry
  // itself, even when it is a mount or volume link.
  const Inode::Place source = PlaceOf(inodes_.get(), from, Missing::Fail);
  const Inode::Place target = PlaceOf(inodes_.get(), to, Missing::Fail);
  Check(
      inodes_->Rename(Caller::Root(), source.directory, source.name, target.directory, target.name),
      from);
}

void FileTree::Remove(const std::string& path) {
  const Inodes::Changing hold(inodes_.get());
  const Inode::Place place = PlaceOf(inodes_.get(), path, Missing::Fail);
  Check(RemoveAll(inodes_.get(), place.directory, place.name), path);
}

void FileTree::SetRenameReplaces(bool replaces) {
  const Inodes::Changing hold(inodes_.get());
  inodes_->set_renameReplaces(replaces);
}

// Inspecting.

bool FileTree::Exists(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  Inode* inode;
  // Any error counts as absent, including ENODEV for a mount whose volume has no root. A volume
  // link at the end of the path exists whether or not its volume does.
  return Walk(*inodes_, path, &inode) == 0;
}

FidMsg FileTree::FidOf(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  return At(*inodes_, path).fid.ToMsg();
}

AttrMsg FileTree::Stat(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  AttrMsg attr;
  At(*inodes_, path).Describe(&attr);
  return attr;
}

std::optional<AttrMsg> FileTree::Stat(const FidMsg& fid) const {
  const Inodes::Reading hold(inodes_.get());
  std::optional<AttrMsg> attr;
  // emplace creates the message only when the inode is found, so an unknown fid gives an empty
  // optional instead of throwing.
  if (const Inode* inode = inodes_->Find(fid)) inode->Describe(&attr.emplace());
  return attr;
}

std::vector<std::string> FileTree::List(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  const Inode& inode = At(*inodes_, path);
  Check(inode.directory ? 0 : ENOTDIR, path);
  std::vector<std::string> names;
  for (const auto& [name, entry] : inode.directory->byName) names.push_back(name);
  return names;
}

std::vector<std::string> FileTree::ListAll(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  std::vector<std::string> paths;
  // Trailing slashes are cut so that joining adds just one: "/a/b/" becomes "/a/b", and "/"
  // becomes "" because npos + 1 wraps to 0, giving children such as "/x".
  std::vector<std::pair<std::string, Inode*>> toList = {
      {path.substr(0, path.find_last_not_of('/') + 1), &At(*inodes_, path)}};
  Check(toList.back().second->directory ? 0 : ENOTDIR, path);
  while (!toList.empty()) {
    // Takes the entry out before pop_back, since emplace_back below may reallocate the vector
    // while prefix and directory are still in use.
    const auto [prefix, directory] = std::move(toList.back());
    toList.pop_back();
    for (const auto& [name, entry] : directory->directory->byName) {
      paths.push_back(prefix + '/' + name);
      Inode* inode = directory;
      // Passing true for isLast descends into mounted volumes but lists volume links without
      // entering them.
      Check(Step(*inodes_, name, true, &inode), paths.back());
      if (inode->directory) toList.emplace_back(paths.back(), inode);
    }
  }
  // The stack visits directories out of path order, so the result is sorted at the end.
  std::sort(paths.begin(), paths.end());
  return paths;
}

std::string FileTree::ReadLink(const std::string& path) const {
  const Inodes::Reading hold(inodes_.get());
  const Inode& link = At(*inodes_, path);
  Check(link.Is(FTSymlink) ? 0 : EINVAL, path);
  return link.target;
}

std::optional<std::string> FileTree::XAttr(const std::string& path, const std::string& name) const {
  const Inodes::Reading hold(inodes_.get());
  const auto& xattrs = At(*inodes_, path).xattrs;
  const auto found = xattrs.find(name);
  // Only a missing attribute gives an empty optional; a missing path throws in At.
  if (found == xattrs.end()) return {};
  return found->second;
}

std::string FileTree::Read(const std::string& path, uint64_t offset, uint64_t count) const {
  return Read(FidOf(path), offset, count);
}

std::string FileTree::Read(const FidMsg& file, uint64_t offset, uint64_t count) const {
  // The shared pointer keeps the contents alive after the hold ends, even if the file is removed
  // meanwhile. The bytes are read outside the hold, so a read may overlap a Write to the same
  // contents.
  std::shared_ptr<const Contents> contents;
  {
    const Inodes::Reading hold(inodes_.get());
    const Inode* inode = inodes_->Find(file);
    Check(!inode ? ESTALE : !inode->contents ? EINVAL : 0, "the bytes of a file");
    contents = inode->contents;
  }
  return contents->Read(offset, count);
}

FidMsg FileTree::FidAt(const std::string& path, uint64_t offset) const {
  const Inodes::Reading hold(inodes_.get());
  const Inode& file = FileAt(*inodes_, path);
  // The start of a file, and all of a file without chunks, is served under the file's own fid.
  // Beyond that the chunk index decides: with chunk size 1000, offset 2500 looks up chunk 2. A
  // chunk that was not allocated gives a default Fid.
  if (offset < PrimaryLen || file.attr.chunksize() == 0) return file.fid.ToMsg();
  const auto chunk = file.chunks.find(offset / file.attr.chunksize());
  return (chunk == file.chunks.end() ? Fid() : chunk->second).ToMsg();
}

// For other services.

int FileTree::Create(const CredentialsMsg& creds, const FidMsg& directory, const std::string& name,
                     const NewFile& file, FidMsg* fid) {
  const Inodes::Changing hold(inodes_.get());
  Inode* made = nullptr;
  int error = 0;
  // A nameless file gets no directory entry; the directory only supplies the container and serves
  // as the model. A container with a nonzero origin is refused with EROFS.
  if (file.nameless) {
    const Inode* model = inodes_->Find(directory);
    if (!model) return ESTALE;
    if (inodes_->OriginOf(directory.cid()) != 0) return EROFS;
    made = inodes_->MakeNameless(creds, directory.cid(), file.type, file.sattr, model);
  } else {
    error = inodes_->Make(creds, directory, name, file.type, file.sattr, &made);
  }
  if (error == 0) made->attr.set_subtype(file.subtype);
  // For EEXIST the caller also gets a fid, that of the inode Make reported, while its subtype is
  // left alone. On other errors *fid is not written.
  if (error == 0 || error == EEXIST) made->fid.CopyTo(fid);
  return error;
}

int FileTree::Change(const CredentialsMsg& creds, const FidMsg& fid, const SetattrMsg& sattr) {
  const Inodes::Changing hold(inodes_.get());
  Inode* inode = inodes_->Find(fid);
  return inode ? inodes_->Change(creds, inode, sattr, true) : ESTALE;
}

int FileTree::Discard(const FidMsg& fid) {
  const Inodes::Changing hold(inodes_.get());
  Inode* inode = inodes_->Find(fid);
  if (!inode) return ESTALE;
  // Only an inode that no directory entry names can be discarded, such as one made nameless by
  // Create. Directories and filelets are refused even without a name.
  if (!inode->places.empty() || inode->directory || inode->Is(FTFilelet)) return EBUSY;
  inodes_->Discard(inode);
  return 0;
}

FidMsg FileTree::NewFid(int cid) {
  const Inodes::Changing hold(inodes_.get());
  return inodes_->NewFid(cid).ToMsg();
}

void FileTree::OnTableRemoved(std::function<void(const FidMsg&)> listener) {
  const Inodes::Changing hold(inodes_.get());
  inodes_->AddListener(std::move(listener));
}

}  // namespace vorl::fs::standin
