// Converts between the client's records and those of POSIX.

#include <sys/sysmacros.h>
#include <unistd.h>

#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/proto/fileserver.pb.h"

using namespace vorl::fs;

namespace {

static_assert(+VORL_ATTR_UID == UserBit && +VORL_ATTR_GID == GroupBit &&
              +VORL_ATTR_MTIME == MtimeBit && +VORL_ATTR_ATIME == AtimeBit &&
              +VORL_ATTR_MODE == ModeBit && +VORL_ATTR_COMPRESS == CompressBit &&
              +VORL_ATTR_CHUNK_SIZE == ChunkSizeBit && +VORL_ATTR_SIZE == TruncateBit &&
              +VORL_ATTR_COMPRESSOR == CompressorTypeBit &&
              +VORL_ATTR_SERVER_MTIME == ServerMtimeBit &&
              +VORL_ATTR_SERVER_CTIME == ServerCtimeBit);

constexpr int OpenToExecute = 040;  // the kernel's own flag
constexpr uint64_t StatBlock = 512;

constexpr struct {
  mode_t type;
  FileSubType subtype;
} Devices[] = {
    {S_IFIFO, FSTDevPipe}, {S_IFSOCK, FSTDevSocket}, {S_IFBLK, FSTDevBlock}, {S_IFCHR, FSTDevChar}};

uint64_t InodeNumber(const Fid& fid) {
  const uint64_t plain = uint64_t{fid.cid()} << 28 | fid.cinum();
  const bool packs = fid.uniq() <= 0x7FFF && fid.cid() <= 0xFFFF;
  return packs ? uint64_t{1} << 63 | plain << 15 | fid.uniq() : plain;
}

mode_t TypeBits(const ClientFileAttr& fattr) {
  if (fattr.fileType == FTRegular) return S_IFREG;
  if (fattr.fileType == FTDirectory) return S_IFDIR;
  if (fattr.fileType == FTSymlink || fattr.fileType == FTVolLink || fattr.IsTable()) return S_IFLNK;
  for (const auto& device : Devices) {
    if (fattr.fileType == FTDevice && fattr.filesubType == device.subtype) return device.type;
  }
  return 0;
}

timespec TimeOf(uint64_t millis) {
  return {static_cast<time_t>(millis / 1000), static_cast<long>(millis % 1000 * 1'000'000)};
}

uint64_t MillisOfTime(const timespec& time) {
  return static_cast<uint64_t>(time.tv_sec) * 1000 + time.tv_nsec / 1'000'000;
}

}  // namespace

namespace vorl::fs {

bool HasInodeNumber(const Fid& fid) {
  return fid.cinum() <= 0x0FFF'FFFF && fid.cid() <= 0x7FFF'FFFF;
}

bool IsDeviceMode(mode_t mode) {
  for (const auto& device : Devices) {
    if ((mode & S_IFMT) == device.type) return true;
  }
  return false;
}

void AddConfiguredChunkSize(ClientFileAttr* fattr) {
  const SiteOptions& site = *ccp.load();
  if (!site.chunkSizePresentInConf) return;
  fattr->mask |= ChunkSizeBit;
  fattr->chunkSize = site.chunkSize;
}

}  // namespace vorl::fs

VORL_EXPORT FidMsg convertToFidMsg(FuseFid fid) {
  return FidOf(&fid).ToMsg();
}

void fusePopulateStatMode(const ClientFileAttr* fattr, struct stat* stbuf) {
  if (!fattr || !stbuf) return;
  stbuf->st_mode = fattr->mode | TypeBits(*fattr);
  if (fattr->fileType == FTDevice) stbuf->st_rdev = makedev(fattr->major, fattr->minor);
}

void FillDeviceAttrs(ClientFileAttr* fattr, const dev_t* device, mode_t mode) {
  if (!fattr || S_ISREG(mode)) return;
  fattr->fileType = FTDevice;
  fattr->chunkSize = 0;
  for (const auto& known : Devices) {
    if ((mode & S_IFMT) == known.type) fattr->filesubType = known.subtype;
  }
  if (!device || !(S_ISCHR(mode) || S_ISBLK(mode))) return;
  fattr->major = major(*device);
  fattr->minor = minor(*device);
}

int fuseGetVorlAccessBits(int flags) {
  return getVorlAccessBits(flags) | (flags & OpenToExecute ? AccessExecute : AccessZero);
}

int posix2vorl_access(int mask, bool isDir) {
  int bits = 0;
  if (mask & R_OK) bits |= AccessRead;
  if (mask & W_OK) bits |= AccessModify;
  if (mask & X_OK) bits |= isDir ? AccessLookup : AccessExecute;
  return bits;
}

int vorl2posix_access(int allowed, bool isDir) {
  int mask = 0;
  if (allowed & AccessRead) mask |= R_OK;
  if (allowed & AccessModify) mask |= W_OK;
  if ((allowed & AccessExecute) || (isDir && (allowed & AccessLookup))) mask |= X_OK;
  return mask;
}

void fuseConvertToClientAttrs(const FuseFileAttr* attr, int mask, ClientFileAttr* fattr) {
  if (!attr || !fattr) return;
  const struct stat& stbuf = attr->stbuf;
  if (mask & ModeBit) fattr->mode = stbuf.st_mode;
  if (mask & UserBit) fattr->uid = stbuf.st_uid;
  if (mask & GroupBit) fattr->gid = stbuf.st_gid;
  if (mask & AtimeBit) fattr->atime = MillisOfTime(stbuf.st_atim);
  if (mask & MtimeBit) fattr->mtime = MillisOfTime(stbuf.st_mtim);
  if (mask & TruncateBit) fattr->fileSize = stbuf.st_size;
  if (mask & ChunkSizeBit) fattr->chunkSize = attr->chunkSize;
  if (mask & CompressBit) fattr->canCompress = attr->canCompress;
  if (mask & CompressorTypeBit) fattr->compressorType = attr->compressorType;
}

int fuseConvertToFuseFileAttrs(const ClientFileAttr* fattr, FuseFileAttr* attr) {
  if (!fattr || !attr) return EINVAL;
  attr->hasAce = fattr->hasAce;
  attr->chunkSize = fattr->chunkSize;
  attr->compressorType = fattr->compressorType;
  attr->canCompress = fattr->canCompress;
  return fuseCreateStatFileInfo(fattr, &attr->stbuf);
}

int fuseCreateStatFileInfo(const ClientFileAttr* fattr, struct stat* stbuf) {
  if (!fattr || !stbuf) return EINVAL;
  stbuf->st_size = fattr->fileSize;
  stbuf->st_mtim = TimeOf(fattr->mtime);
  stbuf->st_atim = TimeOf(fattr->atime);
  stbuf->st_ctim = TimeOf(fattr->ctime);
  stbuf->st_uid = fattr->uid;
  stbuf->st_gid = fattr->gid;
  stbuf->st_blksize = StatBlock;
  stbuf->st_blocks = fattr->fileSize / StatBlock + (fattr->fileSize % StatBlock != 0);
  if (!HasInodeNumber(fattr->fid)) return ENOENT;
  stbuf->st_ino = InodeNumber(fattr->fid);
  stbuf->st_nlink = fattr->nlink;
  fusePopulateStatMode(fattr, stbuf);
  return 0;
}
