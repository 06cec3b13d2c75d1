// Names and attributes.

#include <sys/statvfs.h>
#include <sys/xattr.h>

#include <climits>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "kernel_size.h"
#include "requests.h"

namespace vorl::mount {
namespace {

using Malloced = std::unique_ptr<char, decltype(&free)>;

bool IsAttributeFile(std::string_view name) {
  return name == ".dfs_attributes";
}

// Call this after a change, and after a failure that may have changed something. Returns `code`.
int Changed(int code) {
  NoteChange();
  return code;
}

int ReplyEntry(fuse_req_t req, fuse_ino_t parent, const Node& node, const FuseFileAttr& attr,
               double attrIsValid = ValidSeconds) {
  // A key-value file has no type that the kernel knows. The kernel would drop the entry without a
  // word.
  if (!(attr.stbuf.st_mode & S_IFMT)) return EIO;
  fuse_entry_param entry =
      Remember(node, attr.stbuf, ValidityOfName(*FidOf(parent), node, attr.stbuf));
  entry.attr_timeout = attrIsValid;
  if (fuse_reply_entry(req, &entry) != 0) Forget(entry.ino, 1);
  return 0;
}

int LookUp(fuse_req_t req, fuse_ino_t parent, const char* name) {
  Node node = {{}, IsAttributeFile(name), *FidOf(parent)};
  FuseFileAttr attr = {};
  const int code = lookup_ll(fs, FidOf(parent), name, &node.fid, &attr);
  return code ? code : ReplyEntry(req, parent, node, attr);
}

void ForgetOne(fuse_req_t req, fuse_ino_t id, uint64_t lookups) {
  Forget(id, lookups);
  fuse_reply_none(req);
}

int GetAttributes(fuse_req_t req, fuse_ino_t id, fuse_file_info*) {
  const Node& node = NodeOf(id);
  FuseFileAttr attr = {};
  const int code = node.isAttributeFile ? dfs_getattr_ll(fs, &node.directory, node.fid, &attr)
                                        : CodeOf(getattr_ll(fs, &node.fid, &attr, DEFAULT));
  if (code) return code;
  KernelSizeOf(id).Told(attr.stbuf.st_size);
  attr.stbuf.st_blksize = BytesAtOnce;
  fuse_reply_attr(req, &attr.stbuf, ValidSeconds);
  return 0;
}

int MaskOf(int toSet) {
  int mask = 0;
  if (toSet & FUSE_SET_ATTR_MODE) mask |= VORL_ATTR_MODE;
  if (toSet & FUSE_SET_ATTR_UID) mask |= VORL_ATTR_UID;
  if (toSet & FUSE_SET_ATTR_GID) mask |= VORL_ATTR_GID;
  if (toSet & FUSE_SET_ATTR_SIZE) mask |= VORL_ATTR_SIZE;
  if (toSet & FUSE_SET_ATTR_ATIME) mask |= VORL_ATTR_ATIME;
  if (toSet & FUSE_SET_ATTR_MTIME) {
    mask |= toSet & FUSE_SET_ATTR_MTIME_NOW ? VORL_ATTR_SERVER_MTIME : VORL_ATTR_MTIME;
  }
  return mask;
}

int SetAttributes(fuse_req_t req, fuse_ino_t id, struct stat* wanted, int toSet,
                  fuse_file_info* open) {
  if (NodeOf(id).isAttributeFile) return EPERM;
  FuseFileAttr change = {}, attr = {};
  change.stbuf = *wanted;
  change.stbuf.st_mode &= ALLPERMS;
  const auto set = [&](int mask) {
    // A program that has the file open for writing may truncate it, whatever its mode is by now.
    return Changed(CodeOf(setattr_ll(fs, FidOf(id), mask, &change, 0, &attr, !open)));
  };
  const int mask = MaskOf(toSet);
  int code = set(mask);
  // A user who may write may set the times to now, but servers let only the owner set the time of
  // access. So try again without the time of access.
  if (code == EPERM && (toSet & FUSE_SET_ATTR_ATIME_NOW)) code = set(mask & ~VORL_ATTR_ATIME);
  if (code) return code;
  double isValid = ValidSeconds;
  if (toSet & FUSE_SET_ATTR_SIZE) {
    KernelSizeOf(id).Truncated(attr.stbuf.st_size);
  } else {
    isValid = KernelSizeOf(id).ToldOfChange(&attr.stbuf);
  }
  attr.stbuf.st_blksize = BytesAtOnce;
  fuse_reply_attr(req, &attr.stbuf, isValid);
  return 0;
}

int ReadLink(fuse_req_t req, fuse_ino_t id) {
  const Malloced target(readlink_ll(fs, FidOf(id)), free);
  if (!target) return errno;
  fuse_reply_readlink(req, target.get());
  return 0;
}

// The modes that the next functions get lack the bits of the caller's umask already.

int MakeNode(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode, dev_t device) {
  Node node = {};
  FuseFileAttr attr = {};
  const int code =
      create_ll(fs, FidOf(parent), name, O_EXCL, 0, mode, nullptr, &device, &node.fid, &attr);
  return Changed(code) ? code : ReplyEntry(req, parent, node, attr);
}

int MakeDirectory(fuse_req_t req, fuse_ino_t parent, const char* name, mode_t mode) {
  Node node = {};
  FuseFileAttr attr = {};
  const int code = CodeOf(mkdir_ll(fs, FidOf(parent), name, 0, mode, true, &node.fid, &attr));
  return Changed(code) ? code : ReplyEntry(req, parent, node, attr);
}

int MakeSymlink(fuse_req_t req, const char* target, fuse_ino_t parent, const char* name) {
  Node node = {};
  FuseFileAttr attr = {};
  const int code = symlink_ll(fs, target, FidOf(parent), name, 0, &node.fid, &attr) ? errno : 0;
  return Changed(code) ? code : ReplyEntry(req, parent, node, attr);
}

int Link(fuse_req_t req, fuse_ino_t id, fuse_ino_t parent, const char* name) {
  if (NodeOf(id).isAttributeFile) return EPERM;
  FuseFileAttr attr = {};
  const int code = CodeOf(link_ll(fs, FidOf(id), FidOf(parent), name, &attr));
  if (Changed(code)) return code;
  const double isValid = KernelSizeOf(id).ToldOfChange(&attr.stbuf);
  return ReplyEntry(req, parent, {*FidOf(id), false, {}}, attr, isValid);
}

int Rename(fuse_req_t req, fuse_ino_t from, const char* name, fuse_ino_t to, const char* newName,
           unsigned flags) {
  if (flags) return EINVAL;
  if (IsAttributeFile(name) || IsAttributeFile(newName)) return EPERM;
  return Reply(req, Changed(rename_ll(fs, FidOf(from), name, FidOf(to), newName)));
}

// Removes a directory, or with `isDirectory` false another file, and puts its fid into `file`.
// Returns an error code or 0. The kernel has seen of which kind it is, but another host may have
// replaced it since, and remove_ll would take either kind.
int Remove(fuse_ino_t parent, const char* name, bool isDirectory, FuseFid* file) {
  FuseFileAttr attr = {};
  if (const int code = lookup_ll(fs, FidOf(parent), name, file, &attr)) return code;
  if (S_ISDIR(attr.stbuf.st_mode) != isDirectory) return isDirectory ? ENOTDIR : EISDIR;
  return remove_ll(fs, FidOf(parent), name, file, false) ? errno : 0;
}

int Unlink(fuse_req_t req, fuse_ino_t parent, const char* name) {
  if (IsAttributeFile(name)) return EPERM;
  FuseFid file;
  const int code = Remove(parent, name, /*isDirectory=*/false, &file);
  if (code == 0) NoteRemoval(*FidOf(parent), file);
  return Reply(req, Changed(code));
}

int RemoveDirectory(fuse_req_t req, fuse_ino_t parent, const char* name) {
  FuseFid directory;
  int code = Remove(parent, name, /*isDirectory=*/true, &directory);
  // The kernel releases a file after close() has returned. Until then, a removed file has a hidden
  // name in the directory.
  if (code == ENOTEMPTY) {
    WaitForReleases(directory);
    code = Remove(parent, name, /*isDirectory=*/true, &directory);
  }
  return Reply(req, Changed(code));
}

int TellSpace(fuse_req_t req, fuse_ino_t id) {
  constexpr uint64_t Block = 4096;
  const Node& node = NodeOf(id);
  uint64_t capacity, used;
  if (statfs_ll(fs, node.isAttributeFile ? &node.directory : &node.fid, &capacity, &used)) {
    return errno;
  }
  struct statvfs space = {};
  space.f_bsize = space.f_frsize = Block;
  space.f_blocks = capacity / Block;
  space.f_bfree = space.f_bavail = capacity > used ? (capacity - used) / Block : 0;
  space.f_namemax = NAME_MAX;
  fuse_reply_statfs(req, &space);
  return 0;
}

// Whether an attribute of this name can be stored. The kernel asks for a "security." one before
// every write. And `cp -p` skips its chmod if a "system." one, an ACL, seems to be stored.
bool IsKept(fuse_ino_t id, std::string_view name) {
  return !NodeOf(id).isAttributeFile && !name.starts_with("security.") &&
         !name.starts_with("system.");
}

// Replies with the value of an attribute, or without a name with the list of all names.
int GetXAttr(fuse_req_t req, fuse_ino_t id, const char* name, size_t size) {
  if (!IsKept(id, name ? name : "")) return EOPNOTSUPP;
  char* value;
  int length;
  const int code = getxattr_ll(fs, FidOf(id), name, &value, &length, size, !name);
  const Malloced owner(value, free);
  if (code) return code;
  if (size > 0 && static_cast<size_t>(length) > size) return ERANGE;
  size > 0 ? fuse_reply_buf(req, value, length) : fuse_reply_xattr(req, length);
  return 0;
}

int ListXAttrs(fuse_req_t req, fuse_ino_t id, size_t size) {
  return GetXAttr(req, id, nullptr, size);
}

int SetXAttr(fuse_req_t req, fuse_ino_t id, const char* name, const char* value, size_t size,
             int flags) {
  if (!IsKept(id, name)) return EOPNOTSUPP;
  if (int length; flags & (XATTR_CREATE | XATTR_REPLACE)) {
    const int code = getxattr_ll(fs, FidOf(id), name, nullptr, &length, 0, false);
    if (code == 0 && (flags & XATTR_CREATE)) return EEXIST;
    if (code != 0 && (code != ENODATA || (flags & XATTR_REPLACE))) return code;
  }
  return Reply(req, Changed(setxattr_ll(fs, FidOf(id), name, value, size)));
}

int RemoveXAttr(fuse_req_t req, fuse_ino_t id, const char* name) {
  if (!IsKept(id, name)) return EOPNOTSUPP;
  return Reply(req, Changed(removexattr_ll(fs, FidOf(id), name)));
}

}  // namespace

void ServeNames(fuse_lowlevel_ops* operations) {
  operations->lookup = Serve<LookUp>;
  operations->forget = ForgetOne;
  operations->getattr = Serve<GetAttributes, As::Opener>;
  operations->setattr = Serve<SetAttributes, As::Opener>;
  operations->readlink = Serve<ReadLink>;
  operations->mknod = Serve<MakeNode>;
  operations->mkdir = Serve<MakeDirectory>;
  operations->symlink = Serve<MakeSymlink>;
  operations->link = Serve<Link>;
  operations->rename = Serve<Rename>;
  operations->unlink = Serve<Unlink>;
  operations->rmdir = Serve<RemoveDirectory>;
  operations->statfs = Serve<TellSpace>;
  operations->getxattr = Serve<GetXAttr>;
  operations->listxattr = Serve<ListXAttrs>;
  operations->setxattr = Serve<SetXAttr>;
  operations->removexattr = Serve<RemoveXAttr>;
}

}  // namespace vorl::mount
