// Making files.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesCreate;

// Two hours, after which the server is asked to delete a file made without a name.
constexpr uint32_t DanglingSeconds = 7200;

// Fills in what all requests for a new name have. The modification time is a stamp by which the
// client knows its own file again.
template <class Request>
int FillCreate(const ClusterClient& client, const FidMsg& parent, const char* name, int mode,
               Request* request) {
  *request->mutable_parent() = parent;
  request->set_name(name);
  SetattrMsg* const sattr = request->mutable_sattr();
  sattr->set_mode(mode);
  const timeval now = Clock::Get().WallTime();
  sattr->mutable_mtime()->set_sec(now.tv_sec);
  // Counts units of 100 us: 123456 us become 1234. Two requests within the same unit get equal
  // stamps.
  sattr->mutable_mtime()->set_husec(now.tv_usec / 100);
  return client.AddCredentials(request->mutable_creds(), nullptr, sattr);
}

// Whether the file that is in the way was made by this very request, whose reply got lost. The
// stamp alone doesn't prove it: two calls within 100 us have the same.
bool IsOwnCreation(const AttrMsg& existing, const FileTimeMsg& stamp, bool replyLost) {
  const auto isStamp = [&stamp](const FileTimeMsg& time) {
    return time.sec() == stamp.sec() && time.husec() == stamp.husec();
  };
  // All signs must agree: a lost reply, an empty file, and both times equal to the stamp. Create
  // and CreateDevice therefore send the access time equal to the modification time. A file that
  // has been written since is not taken for the client's own.
  return replyLost && existing.size() == 0 && isStamp(existing.mtime()) &&
         isStamp(existing.atime());
}

// Whether the key-value store that is in the way was made by this very request. Its reply says only
// that the name is taken, so `existing` comes from a look-up.
bool IsOwnStore(const ClientFileAttr& existing, const CreateKvstoreRequest& request) {
  // The stamp goes through the same conversion as attributes from a server, so that the two times
  // can be compared exactly.
  AttrMsg stamp;
  *stamp.mutable_mtime() = request.sattr().mtime();
  ClientFileAttr own;
  GetAttrFromMsg(stamp, &own);
  // The access time isn't compared, because CreateKvStore doesn't set it in its request.
  return existing.fileType == FTKvstore && existing.keytype == request.sattr().keytype() &&
         existing.mtime == own.mtime;
}

bool LooksInvalid(const FidMsg& fid) {
  // The top bit of the joined numbers is set if it is set in one of them: a cid of 0x80000000 is
  // enough. Callers only log this and go on.
  return static_cast<int32_t>(fid.cid() | fid.cinum() | fid.uniq()) < 0;
}

}  // namespace

// After EEXIST on a request whose reply was lost, looks up what now has the name. True means only
// that something was found, and the caller must still check whether it is its own. In other cases
// `fid` and `attr` stay untouched.
bool FindOwnWork(ClusterClient* client, int err, bool replyLost, const FidMsg& dir,
                 const char* name, FidMsg* fid, ClientFileAttr* attr) {
  if (err != EEXIST || !replyLost) return false;
  // If the lost request took effect, the directory has changed, and the attributes held for it no
  // longer fit.
  client->itab_->OutdateAttrs(dir);
  const WalkOptions options = {.startFid = &dir, .fattr = attr};
  // A link in the way is to be seen as itself, not as what it leads to.
  return client->LookupFid(name, fid, /*resolve_last=*/false, options) == 0;
}

// Makes a file, or opens the one that has the name already. An inode comes back with *perror 0 or
// EEXIST, and the caller owns a reference to it that must be closed in both cases. With other
// errors the result is null.
Inode* ClusterClient::Create(const FidMsg* parent, const char* file, const ClientFileAttr* fattr,
                             const char* parent_path, int* perror, ClientFileAttr* respFattr,
                             uint64_t* nameSizeInBytes, uint64_t purges) {
  const char* const ppath = parent_path ? parent_path : "";
  GTRACE(Client, DEBUG, ">Create: File %s, ppath %s, pfid %llu.%llu.%llu", file, ppath,
         FID_ARGS(*parent));
  const auto fail = [&](int err) -> Inode* {
    GTRACE(Client, ERROR, "Create failed for file %s, error %s(%lld) fid %llu.%llu.%llu", file,
           STRERROR(err), err, FID_ARGS(*parent));
    *perror = err;
    return nullptr;
  };
  // Key-value files are made by CreateKvStore.
  if (fattr->keytype != 0) return fail(EINVAL);
  // A file with a wrong chunk size would refuse all bytes.
  if ((fattr->mask & ChunkSizeBit) && !IsValidChunkSize(fattr->chunkSize)) return fail(EINVAL);
  CreateRequest request;
  if ((*perror = FillCreate(*this, *parent, file, fattr->mode, &request))) return nullptr;
  // IsOwnCreation later expects this stamp in both times.
  SetattrMsg* const sattr = request.mutable_sattr();
  *sattr->mutable_atime() = sattr->mtime();
  if (fattr->mask & ChunkSizeBit) sattr->set_chunksize(fattr->chunkSize);
  request.set_needrespattrs(true);
  if (nameSizeInBytes) request.set_needcontainersize(true);

  // Send gets `sending` as its steps, through which `asked` is set. The inode table receives it
  // with the attributes and can tell how they stand to writes made in the meantime.
  WriteStamp asked = NoStamp;
  NotesSending sending(itab_.get(), &asked);
  // The count is taken before the request goes out, so that a purge during the call is noticed
  // when the path is to be cached. A caller that began earlier passes its own count: with 7 from
  // the caller and 9 now, 7 holds, and the two purges between count as well.
  purges = std::min(purges, fidCache_->Purges());
  CreateResponse reply;
  bool replyLost = false;
  int err = Send(this, FileUpdate(CreateProc, "CreateProc"), *parent, request, &reply,
                 {.words = ProfileText("Create File %s", file),
                  .of = ProfileText(", ppath %s", ppath),
                  .steps = &sending,
                  .replyLost = &replyLost});
  // EEXIST goes on, as its reply describes the file in the way, which may be the client's own.
  if (err != 0 && err != EEXIST) return fail(err);
  // Without attributes neither the type nor the owner of the stamp can be checked, so even a
  // reported success ends as EINVAL.
  if (!reply.has_postchildattr()) {
    GTRACE(Client, ERROR,
           "Create failed for file %s, No attributes returned in response. fid %llu.%llu.%llu",
           file, FID_ARGS(*parent));
    TellContainerSize(reply, nameSizeInBytes);
    *perror = EINVAL;
    return nullptr;
  }
  if (!reply.has_child()) return fail(EINVAL);
  const AttrMsg& attr = reply.postchildattr();
  // A directory can't be opened as a file, so EISDIR replaces the server's EEXIST.
  if (attr.type() == FTDirectory) return fail(EISDIR);

  // InodeRef holds the reference taken here and gives it back if the function leaves early.
  InodeRef inode(itab_->CreateOrUpdate(
      reply.child(),
      {.attrMsg = &attr, .asked = asked, .getRef = true, .touch = true, .updateIfCreated = true}));
  // The table has given no inode. The file itself remains on the server.
  if (!inode) return fail(ENFILE);
  // Has to come before the attributes are copied out for the caller.
  if (inode->IsSizeUnsure()) RefreshAttrs(this, reply.child(), /*truncated=*/true);
  inode->SetName(file);
  // The place tells which name to remove if the file is marked for deletion and then closed.
  itab_->SetPlace(inode.get(), *parent, file);
  *respFattr = inode->Attrs();
  GTRACE(Client, DEBUG, "Create: File %s using chunkSize %llu", file, respFattr->chunkSize);
  if (respFattr->chunkSize == 0)
    GTRACE(Client, DEBUG, "Create: File %s, No fidmap for the file", file);

  // The inode is returned either way. This decides only whether the caller hears that the file is
  // new.
  if (err == EEXIST && IsOwnCreation(attr, sattr->mtime(), replyLost)) err = 0;
  if (err == 0 && reply.has_postparentattr())
    itab_->CacheThisInode(*parent, reply.postparentattr());
  if (LooksInvalid(reply.child())) {
    GTRACE(Client, ERROR, "INVALID_FID: fid %llu.%llu.%llu for the file %s, ppath %s is invalid",
           FID_ARGS(reply.child()), file, ppath);
  }
  // The path of a link stands for what the link leads to, so the path cache doesn't get it.
  if (parent_path && attr.type() != FTSymlink && attr.type() != FTVolLink) {
    // Done for EEXIST as well, since the path leads to that file all the same. The cache uses
    // `purges` to refuse an entry that a purge has overtaken.
    fidCache_->CreateFidCacheEntry(parent_path, reply.child(), purges, nullptr, *parent);
  }
  TellContainerSize(reply, nameSizeInBytes);
  GTRACE(Client, DEBUG, "<Create: File %s, ppath %s, pfid %llu.%llu.%llu", file, ppath,
         FID_ARGS(*parent));
  *perror = err;
  // The reference passes to the caller.
  return inode.release();
}

// Returns null even on success, as no inode is opened for a device. Callers must go by *perror,
// and find the attributes in `respFattr`.
Inode* ClusterClient::CreateDevice(const FidMsg* parent, const char* file,
                                   const ClientFileAttr* fattr, const char* parent_path,
                                   int* perror, ClientFileAttr* respFattr, uint64_t purges) {
  const char* const ppath = parent_path ? parent_path : "";
  GTRACE(Client, DEBUG, ">Create: File %s, ppath %s, pfid %llu.%llu.%llu", file, ppath,
         FID_ARGS(*parent));
  *perror = EINVAL;
  if (fattr->keytype != 0 || !FileSubType_IsValid(fattr->filesubType)) return nullptr;
  CreateDevRequest request;
  if ((*perror = FillCreate(*this, *parent, file, fattr->mode, &request))) return nullptr;
  *request.mutable_sattr()->mutable_atime() = request.sattr().mtime();
  request.set_subtype(static_cast<FileSubType>(fattr->filesubType));
  request.set_major(fattr->major);
  request.set_minor(fattr->minor);
  request.set_needrespattrs(true);

  purges = std::min(purges, fidCache_->Purges());
  CreateDevResponse reply;
  bool replyLost = false;
  int err = Send(this, FileUpdate(CreateDevProc, "CreateDevProc"), *parent, request, &reply,
                 {.words = ProfileText("CreateDev major %u, minor %u File %s", fattr->major,
                                       fattr->minor, file),
                  .of = ProfileText(", ppath %s", ppath),
                  .replyLost = &replyLost});
  // Reading this before any check is allowed: protobuf gives an empty message for a field that
  // isn't set, and its zero times don't match the stamp.
  const AttrMsg& attr = reply.postchildattr();
  // An EEXIST that remains is a failure here, while Create would hand out the existing file.
  if (err == EEXIST && IsOwnCreation(attr, request.sattr().mtime(), replyLost)) err = 0;
  if (err == 0 && !(reply.has_child() && reply.has_postchildattr())) err = EINVAL;
  *perror = err;
  if (err) {
    GTRACE(Client, ERROR, "CreateDevice failed for file %s, error %s(%lld) fid %llu.%llu.%llu",
           file, STRERROR(err), err, FID_ARGS(*parent));
    return nullptr;
  }

  if (reply.has_postparentattr()) itab_->CacheThisInode(*parent, reply.postparentattr());
  if (LooksInvalid(reply.child())) {
    GTRACE(Client, ERROR,
           "CreateDevice INVALID_FID: fid %llu.%llu.%llu for the file %s, ppath %s is invalid",
           FID_ARGS(reply.child()), file, ppath);
  }
  TellAttrs(attr, reply.child(), respFattr);
  itab_->CacheThisInode(reply.child(), attr);
  if (parent_path) {
    fidCache_->CreateFidCacheEntry(parent_path, reply.child(), purges, nullptr, *parent);
  }
  GTRACE(Client, DEBUG, "<CreateDevice: File %s, ppath %s, pfid %llu.%llu.%llu", file, ppath,
         FID_ARGS(*parent));
  return nullptr;
}

// Returns 0 or an error, and no fid: a caller who needs one has to look up the name.
int ClusterClient::CreateKvStore(const FidMsg* parent, const char* file,
                                 const ClientFileAttr* fattr) {
  if (!FSKeyType_IsValid(fattr->keytype)) return EINVAL;
  CreateKvstoreRequest request;
  if (const int err = FillCreate(*this, *parent, file, fattr->mode, &request)) return err;
  // With 0 the field stays unset in the request.
  if (fattr->keytype != 0)
    request.mutable_sattr()->set_keytype(static_cast<FSKeyType>(fattr->keytype));
  GTRACE(Client, DEBUG, "sec = %llu husec = %llu", request.sattr().mtime().sec(),
         request.sattr().mtime().husec());

  CreateKvstoreResponse reply;
  bool replyLost = false;
  int err = Send(this, FileUpdate(CreateKvstoreProc, "CreateKvstore"), *parent, request, &reply,
                 {.words = "CreateKvstoreProc file ", .of = file, .replyLost = &replyLost});
  FidMsg found;
  ClientFileAttr existing;
  // The order matters: FindOwnWork fills `existing`, and IsOwnStore may read it only after that
  // has succeeded.
  if (FindOwnWork(this, err, replyLost, *parent, file, &found, &existing) &&
      IsOwnStore(existing, request)) {
    err = 0;
  }
  GTRACE(Client, DEBUG, "CreateKvstore: File %s, resp status %lld", file, err);
  if (reply.has_child()) {
    GTRACE(Client, DEBUG, "CreateKvstore: File %s, resp fid %llu.%llu.%llu", file,
           FID_ARGS(reply.child()));
  }
  return err;
}

// Makes a regular file without a name in container `cid`, to be deleted when its time is up.
// `parent` may be null. `retfid` is written only on success.
int ClusterClient::CreateDanglingWithTimeout(uint32_t cid, const FidMsg* parent, FileType ft,
                                             FileSubType fst, const CredentialsMsg* creds,
                                             FidMsg* retfid) {
  // The check of `creds` has to come first, because the code below copies them and reads their
  // first group.
  if (ft != FTRegular || !FileSubType_IsValid(fst) || !NamesAUser(creds)) return EINVAL;
  CreateDanglingWithTimeoutRequest request;
  request.set_cid(cid);
  request.set_ftype(ft);
  request.set_fsubtype(fst);
  request.set_deleteaftersecs(DanglingSeconds);
  request.set_deleteflags(DeleteTypeMe);
  request.set_needrespattrs(false);
  *request.mutable_creds() = *creds;
  SetattrMsg* const sattr = request.mutable_sattr();
  sattr->set_mode(0666);
  sattr->set_uid(creds->uid());
  sattr->set_gid(creds->gids(0));
  sattr->set_chunksize(0);
  sattr->set_cancompress(true);
  sattr->set_compressortype(FCT_LZ4);
  if (parent) {
    *request.mutable_parent() = *parent;
    GTRACE(Client, DEBUG, "CreateDanglingwith parent tableFid %u.%u.%u\n", FID_ARGS(*parent));
  }

  // The file has no fid yet, so the request is directed by the container number alone.
  const Fid container(cid, 0, 0);
  CreateDanglingWithTimeoutResponse reply;
  int err = Send(this, FileUpdate(CreateDanglingWithTimeoutProc, "CreateDanglingWithTimeoutProc,"),
                 container, request, &reply, {.words = "CreateDanglingWithTimeout"});
  // A success that names no file is of no use to the caller, who would have no way to reach it.
  if (err == 0 && !reply.has_child()) err = EINVAL;
  if (err) {
    GTRACE(Client, ERROR,
           "CreateDanglingWithTimeoutProc failed with error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(container));
    return err;
  }
  *retfid = reply.child();
  return 0;
}

}  // namespace vorl::fs
