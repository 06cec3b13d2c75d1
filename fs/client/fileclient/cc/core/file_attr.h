#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/core/fid.h"

namespace vorl::fs {

// Which members of a ClientFileAttr a change carries.
enum BitMask {
  UserBit = 1,
  GroupBit = 2,
  MtimeBit = 4,
  AtimeBit = 8,
  ModeBit = 16,
  ReplBit = 32,
  CompressBit = 64,
  ChunkSizeBit = 128,
  TruncateBit = 256,
  CompressorTypeBit = 512,
  ServerMtimeBit = 1024,
  ServerCtimeBit = 2048,
  WireSecureBit = 4096,
  AuditBit = 8192,
};

// The attributes that only a volume link has.
struct ClientVolAttr {
  std::string volName;
  VolLinkAttributeType volLinkAttrType = VolLinkAttrTypeDefault;
  Fid fid;  // of the link itself, not of the root that it leads to
};

// The attributes that are copied without allocating.
struct PlainFileAttr {
  bool IsTable() const {
    return fileType == FTKvstore && (filesubType == FSTKvTable || filesubType == FSTKvIndexTable);
  }

  int32_t nlink = 0;
  int32_t mask = 0;  // bits of BitMask
  int32_t replication = 0;
  uint64_t chunkSize = 0;  // 0: all of the file lies in its primary fid
  int32_t mode = 0;
  int32_t keytype = 0;
  int32_t uid = 0;
  int32_t gid = 0;
  uint64_t ctime = 0;  // ms since the epoch, like the next two
  uint64_t mtime = 0;
  uint64_t atime = 0;
  uint64_t fileSize = 0;
  int32_t fileType = 0;     // a FileType
  int32_t filesubType = 0;  // a FileSubType
  Fid fid;
  Fid parentFid;
  bool canCompress = true;
  bool hasAce = false;
  uint8_t compressorType = 0;  // a FileCompressionType
  bool valid = false;          // whether a server has told the attributes
  uint64_t nblocks = 0;
  bool wireSecurityEnabled = false;
  uint32_t major = 0;
  uint32_t minor = 0;
  uint64_t offset = 0;  // in a listing: the entry's cookie
  bool audit = false;
};

// A file's attributes. A plain value.
struct ClientFileAttr : PlainFileAttr {
  std::string name;
  std::optional<ClientVolAttr> volAttr;
  uint64_t asked = 0;  // when a server was asked for the size (WriteStamp in data/inode.h)
};

// On the wire, time is seconds and units of 100 microseconds.
inline uint64_t MillisOf(const FileTimeMsg& time) {
  return uint64_t{time.sec()} * 1000 + time.husec() / 10;
}
inline void SetMillis(uint64_t millis, FileTimeMsg* time) {
  time->set_sec(millis / 1000);
  time->set_husec(millis % 1000 * 10);
}

// Copies the attributes that the message has. All others stay as they are, and so does the fid.
void GetAttrFromMsg(const AttrMsg& attr, PlainFileAttr* fattr);

}  // namespace vorl::fs
