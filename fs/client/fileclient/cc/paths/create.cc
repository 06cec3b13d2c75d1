// Opening files, and making files, directories and links.

#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsCreate;

// One call of create.
struct Creation {
  int MakeParent() {
    GTRACE(LibHdfsApiSupport, DEBUG, "parent = %s, end = %s", call.parent(), call.leaf() - 1);
    return call.MakeParent({.mask = fattr.mask, .mode = fattr.mode, .chunkSize = fattr.chunkSize},
                           &parent);
  }

  int MakeLeaf() {
    if (!call.HasPlainLeaf()) {
      existing.fileType = FTDirectory;
      return EEXIST;
    }
    int err = 0;
    Inode* const inode = call.MakeLeaf(parent, fattr, &err, &existing, isDevice, nameSize);
    if (inode) stream = InodePlus::Make(call.client(), inode);
    if (std::abs(err) != EISDIR) return err;
    existing.fileType = FTDirectory;
    return EEXIST;
  }

  PathCall call;
  const bool isDevice;
  uint64_t* const nameSize;
  ClientFileAttr fattr = {};
  FidMsg parent = {};
  ClientFileAttr existing = {};
  std::unique_ptr<InodePlus> stream = nullptr;
};

int MeetExisting(const char* name, bool overwrite, Creation* creation) {
  const int type = creation->existing.fileType;
  if (!overwrite || type != FTRegular || !creation->stream) {
    GTRACE(LibHdfsApiSupport, DEBUG, "Create failed for file %s, it already exists %s", name,
           type == FTDirectory ? "as a directory" : "");
    return EEXIST;
  }
  return creation->stream->truncateToZero();
}

// Finds the directory and the name for a new link to `srcName`. If `dst` is a directory, the link
// goes into it.
int FindPlaceOfLink(PathCall* dst, const char* srcName, FidMsg* dir, const char** name) {
  ClientFileAttr attr;
  if (dst->LookUpAnew(/*resolveLast=*/true, dir, &attr) == 0) {
    *name = srcName;
    if (attr.fileType == FTDirectory) return 0;
    GTRACE(LibHdfsApiSupport, DEBUG,
           "createHardlink: Destination path exists: %s, fid = %llu.%llu.%llu", dst->path(),
           FID_ARGS(*dir));
    return EEXIST;
  }
  if (const int err = dst->client()->GetParentFid(dst->path(), dir, &attr)) {
    GTRACE(LibHdfsApiSupport, DEBUG, "link: Path %s, LookupFid rpc error = %lld", dst->path(), err);
    return err;
  }
  *name = dst->leaf();
  if (attr.fileType == FTDirectory) return 0;
  GTRACE(LibHdfsApiSupport, DEBUG, "link: Parent path not a directory %s, fid = %llu.%llu.%llu",
         dst->path(), FID_ARGS(*dir));
  return ENOTDIR;
}

int MakeHardlink(ClusterClient* client, const char* srcp, const char* dstp) {
  if (!srcp || !*srcp || !dstp || !*dstp) return EINVAL;
  PathCall src(client, srcp), dst(client, dstp);
  FidMsg srcFid, dir;
  ClientFileAttr attr;
  if (const int err = src.LookUpAnew(/*resolveLast=*/false, &srcFid, &attr)) {
    GTRACE(LibHdfsApiSupport, DEBUG, "createHardlink: Path %s, LookupFid rpc error = %lld", srcp,
           err);
    return err;
  }
  if (attr.fileType == FTDirectory) {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "createHardlink: Source path is a directory %s, fid = %llu.%llu.%llu", srcp,
           FID_ARGS(srcFid));
    return EISDIR;
  }
  const char* name;
  if (const int err = FindPlaceOfLink(&dst, src.leaf(), &dir, &name)) return err;
  GTRACE(LibHdfsApiSupport, DEBUG, "createHardlink: name: %s ", name);
  const int err = client->Link(&srcFid, &dir, name);
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "createHardlink: failed with error code %d from %s <-> %s",
           err, srcp, dstp);
  }
  return err;
}

}  // namespace

std::unique_ptr<InodePlus> open(ClusterClient* clusterClient, const char* name, int* perr,
                                const StreamOptions* options) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs Open -- %s", name);
  PathCall call(clusterClient, name);
  std::unique_ptr<InodePlus> stream;
  const auto lookUp = [&] {
    int err = 0;
    Inode* const inode =
        call.client()->Open(call.path(), &err, /*failIfNotRegular=*/true, call.trail());
    if (inode) stream = InodePlus::Make(call.client(), inode);
    return err;
  };
  // Opening may get by with what is cached. Preparing asks a server for the opener's rights, and so
  // notices if the file is gone. Then call.Run() looks the path up again.
  const auto prepare = [&] {
    const int err = options ? stream->prepare(*options) : 0;
    if (err) stream.reset();
    return err;
  };
  const int err = call.Run({.lookUp = lookUp, .act = prepare, .retriesAct = 9});
  if (perr) *perr = err;
  GTRACE(LibHdfsApiSupport, DEBUG, "-- Exit libhdfs Open -- %s, inode %p, err %lld", name,
         stream ? stream->inode() : nullptr, err);
  return stream;
}

std::unique_ptr<InodePlus> create(ClusterClient* clusterClient, const char* name, int mask,
                                  int mode, bool overwrite, short replication, uint64_t blockSize,
                                  int* perr, uint64_t* nameSizeInBytes,
                                  const ClientFileAttr* dev_attr) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs Create -- %s", name);
  Creation creation = {{clusterClient, name}, dev_attr != nullptr, nameSizeInBytes};
  ClientFileAttr& fattr = creation.fattr;
  if (dev_attr) fattr = *dev_attr;
  fattr.keytype = 0;
  fattr.replication = replication;
  fattr.chunkSize = blockSize;
  fattr.mode = mode;
  fattr.mask = mask;
  GTRACE(LibHdfsApiSupport, DEBUG, "start = %s, end = %s", name, creation.call.leaf() - 1);

  int err = creation.call.Run({
      .lookUp = [&] { return creation.MakeParent(); },
      .act = [&] { return creation.MakeLeaf(); },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR,
                   "Create failed for file %s, parent mkdir error: %s(%lld)", name, STRERROR(code),
                   code);
          },
      .actFailed =
          [&](int code) {
            if (code == EEXIST) return;
            GTRACE(LibHdfsApiSupport, ERROR, "Create failed for file %s, error: %s(%lld)", name,
                   STRERROR(code), code);
          },
      .retriesLookUp = true,
  });
  if (err == 0) {
    GTRACE(LibHdfsApiSupport, DEBUG, "<VorlClient::create %s, inode %p", name,
           creation.stream ? creation.stream->inode() : nullptr);
  } else if (err == EEXIST) {
    err = MeetExisting(name, overwrite, &creation);
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs Create -- %s", name);
  if (perr) *perr = err;
  return err ? nullptr : std::move(creation.stream);
}

int mkdirs(ClusterClient* clusterClient, const char* name, int mask, int mode, bool compress,
           uint64_t chunkSize, uint64_t* nameSizeInBytes) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs mkdirs -- %s", name);
  PathCall call(clusterClient, name);
  FidMsg fid;
  const NewDirs dirs = {.mask = mask,
                        .mode = mode,
                        .compress = compress,
                        .chunkSize = chunkSize,
                        .nameSizeInBytes = nameSizeInBytes};
  const int err =
      call.Run({.lookUp = [&] { return call.MakeDirectory(dirs, &fid); }, .retriesLookUp = true});
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR, "mkdirs failed for %s, error %s(%lld)", name, STRERROR(err),
           err);
  } else {
    GTRACE(LibHdfsApiSupport, DEBUG,
           "mkdirs created %s, compress = %s, mode = %o, Fid=%llu.%llu.%llu", name,
           compress ? "true" : "false", mode, FID_ARGS(fid));
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs mkdirs -- %s", name);
  return err;
}

int createSymlink(ClusterClient* clusterClient, const char* target, const char* linkname,
                  bool createParent, int mask, int mode) {
  if (!target || !*target || !linkname || !*linkname) {
    errno = EINVAL;
    return -1;
  }
  PathCall call(clusterClient, linkname);
  FidMsg parent;
  return call.Run({
      .lookUp =
          [&] {
            return clusterClient->TraverseAndCreateDirs(call.parent().c_str(), nullptr,
                                                        {.mask = mask,
                                                         .mode = mode,
                                                         .chunkSize = Startup().site.chunkSize,
                                                         .onTheWay = createParent},
                                                        &parent);
          },
      .act = [&] { return clusterClient->createSymlink(&parent, target, call.leaf()); },
      .lookUpFailed =
          [&](int err) {
            GTRACE(LibHdfsApiSupport, DEBUG,
                   "createsymlink: File %s, TraverseAndCreateDirs error = %lld", linkname, err);
          },
      .actFailed =
          [&](int err) {
            GTRACE(LibHdfsApiSupport, DEBUG, "createsymlink failed for file %s, rpc error %s(%lld)",
                   linkname, STRERROR(err), err);
          },
      .follows = false,
  });
}

int createHardlink(ClusterClient* clusterClient, const char* srcp, const char* dstp) {
  const int err = MakeHardlink(clusterClient, srcp, dstp);
  if (err) errno = err;
  return err;
}

int getModeBits(int mode) {
  return mode & ~Startup().site.globalUmask;
}

}  // namespace vorl::fs
