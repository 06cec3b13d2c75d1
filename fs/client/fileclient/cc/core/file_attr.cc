#include "fs/client/fileclient/cc/core/file_attr.h"

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CoreFileAttr;

void TraceAttrs(const AttrMsg& attr) {
  if (attr.has_type()) GTRACE(Client, DEBUG, "type = %llu", attr.type());
  if (attr.has_subtype()) GTRACE(Client, DEBUG, "subtype = %llu", attr.subtype());
  if (attr.has_mode()) GTRACE(Client, DEBUG, "mode = %llu", attr.mode());
  if (attr.has_uid()) GTRACE(Client, DEBUG, "uid = %llu", attr.uid());
  if (attr.has_gid()) GTRACE(Client, DEBUG, "gid = %llu", attr.gid());
  if (attr.has_size()) GTRACE(Client, DEBUG, "fileSize = %llu", attr.size());
  if (attr.has_chunksize()) GTRACE(Client, DEBUG, "chunkSize = %llu", attr.chunksize());
  if (attr.has_numreplicas()) GTRACE(Client, DEBUG, "replication = %lld", attr.numreplicas());
  if (attr.has_nblocks()) GTRACE(Client, DEBUG, "nblocks = %llu", attr.nblocks());
  if (attr.has_ctime()) {
    GTRACE(Client, DEBUG, "ctime from server = %llu %llu", attr.ctime().sec(),
           attr.ctime().husec());
    GTRACE(Client, DEBUG, "ctime in millisec =  %llu", MillisOf(attr.ctime()));
  }
  if (attr.has_mtime()) {
    GTRACE(Client, DEBUG, "mtime from server = %llu %llu", attr.mtime().sec(),
           attr.mtime().husec());
    GTRACE(Client, DEBUG, "mtime in millisec =  %llu", MillisOf(attr.mtime()));
  }
  if (attr.has_atime()) {
    GTRACE(Client, DEBUG, "atime from server = %llu %llu", attr.atime().sec(),
           attr.atime().husec());
    GTRACE(Client, DEBUG, "atime in millisec =  %llu", MillisOf(attr.atime()));
  }
  if (attr.has_major()) GTRACE(Client, DEBUG, "major number - %d", attr.major());
  if (attr.has_minor()) GTRACE(Client, DEBUG, "minor number - %d", attr.minor());
  if (attr.has_nlink()) GTRACE(Client, DEBUG, "nlink - %d", attr.nlink());
}

}  // namespace

void GetAttrFromMsg(const AttrMsg& attr, PlainFileAttr* fattr) {
  if (GTrace::Records(TraceModule::Client, TraceLevel::DEBUG)) TraceAttrs(attr);
  // A server may leave out the type of a regular file.
  if (attr.has_type() || !fattr->valid) fattr->fileType = attr.type();
  if (attr.has_subtype()) fattr->filesubType = attr.subtype();
  if (attr.has_parent()) fattr->parentFid = attr.parent();
  if (attr.has_mode()) fattr->mode = attr.mode();
  if (attr.has_uid()) fattr->uid = attr.uid();
  if (attr.has_gid()) fattr->gid = attr.gid();
  if (attr.has_size()) fattr->fileSize = attr.size();
  if (attr.has_keytype()) fattr->keytype = attr.keytype();
  if (attr.has_hasace()) fattr->hasAce = attr.hasace();
  if (attr.has_cancompress()) fattr->canCompress = attr.cancompress();
  if (attr.has_compressortype()) fattr->compressorType = attr.compressortype();
  if (attr.has_wiresecurityenabled()) fattr->wireSecurityEnabled = attr.wiresecurityenabled();
  if (attr.has_chunksize()) fattr->chunkSize = attr.chunksize();
  if (attr.has_numreplicas()) fattr->replication = attr.numreplicas();
  if (attr.has_nblocks()) fattr->nblocks = attr.nblocks();
  if (attr.has_ctime()) fattr->ctime = MillisOf(attr.ctime());
  if (attr.has_mtime()) fattr->mtime = MillisOf(attr.mtime());
  if (attr.has_atime()) fattr->atime = MillisOf(attr.atime());
  if (attr.has_audit()) fattr->audit = attr.audit();
  if (attr.has_major()) fattr->major = attr.major();
  if (attr.has_minor()) fattr->minor = attr.minor();
  if (attr.has_nlink()) fattr->nlink = attr.nlink();
  fattr->valid = true;
}

}  // namespace vorl::fs
