#include "requests.h"

#include <atomic>
#include <map>
#include <mutex>

#include "kernel_size.h"

namespace vorl::mount {
namespace {

constexpr int PathLeavesCluster = 136, NoTicket = 20020, InvalidTicket = 20021, LastErrno = 133;

// The files that the kernel knows. Their addresses here are the kernel's ids. An inode number won't
// do as an id, for its plain form has lost `uniq`.
struct KnownNode : Node {
  // The kernel takes over the size that the first reply tells of a file.
  KnownNode(const Node& node, off_t size)
      : Node(node), size(reinterpret_cast<uintptr_t>(this), size) {}

  KernelSize size;
  uint64_t lookups = 0;  // guarded by nodesMtx
};
KnownNode root({}, 0);
std::mutex nodesMtx;
std::map<FuseFid, KnownNode> nodes;  // guarded by nodesMtx

KnownNode& KnownNodeOf(fuse_ino_t id) {
  return id == FUSE_ROOT_ID ? root : *reinterpret_cast<KnownNode*>(id);
}

std::atomic<uint64_t> changes{0};

int ErrnoOf(int code) {
  if (code == NoTicket || code == InvalidTicket) return EACCES;
  if (code == PathLeavesCluster) return EXDEV;
  return code < 0 || code > LastErrno ? EIO : code;
}

}  // namespace

hdfsFS fs = nullptr;
fuse_session* session = nullptr;

void SetRoot(const FuseFid& fid) {
  root.fid = fid;
}

const Node& NodeOf(fuse_ino_t id) {
  return KnownNodeOf(id);
}

KernelSize& KernelSizeOf(fuse_ino_t id) {
  return KnownNodeOf(id).size;
}

double ValidityOfNames(const FuseFid& directory) {
  FuseFileAttr attr = {};
  return getattr_ll(fs, &directory, &attr, DEFAULT) == 0 && !attr.hasAce ? ValidSeconds : 0;
}

double ValidityOfName(const FuseFid& directory, const Node& node, const struct stat& attr) {
  // The attribute file gets a new fid at each look-up. If its name expired at once, the kernel
  // would take it for another file each time.
  return S_ISREG(attr.st_mode) && !node.isAttributeFile ? 0 : ValidityOfNames(directory);
}

fuse_entry_param Remember(const Node& node, const struct stat& attr, double nameIsValid) {
  fuse_entry_param entry = {};
  entry.attr = attr;
  entry.attr.st_blksize = BytesAtOnce;
  entry.attr_timeout = ValidSeconds;
  entry.entry_timeout = nameIsValid;
  std::unique_lock lock(nodesMtx);
  KnownNode& known = nodes.try_emplace(node.fid, node, attr.st_size).first->second;
  ++known.lookups;
  lock.unlock();
  known.size.Told(attr.st_size, KernelSize::With::Name);
  entry.ino = reinterpret_cast<uintptr_t>(&known);
  return entry;
}

void Forget(fuse_ino_t id, uint64_t lookups) {
  if (id == FUSE_ROOT_ID) return;
  std::lock_guard hold(nodesMtx);
  const auto place = nodes.find(*FidOf(id));
  if ((place->second.lookups -= lookups) == 0) nodes.erase(place);
}

void NoteChange() {
  ++changes;
}

uint64_t Changes() {
  return changes;
}

int Reply(fuse_req_t req, int code) {
  fuse_reply_err(req, ErrnoOf(code));
  return 0;
}

}  // namespace vorl::mount
