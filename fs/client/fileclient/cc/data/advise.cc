// Tells servers which bytes will be needed soon, or no longer. This is only a hint: each request is
// sent once, and a failure is ignored.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataAdvise;

// Tries the server of the fid's container one time. Nothing is returned, so a failure is only
// traced and AdviseFile carries on with the next piece.
void SendAdvice(const ClusterClient& client, Inode* inode, const Piece& piece,
                const AdviseFileRequest& request) {
  int serverId = 0, err = 0;
  RpcBinding* binding = client.cidCache_.GetBinding(request.fid().cid(), false, &serverId, &err);
  if (!binding) {
    GTRACE(Client, DEBUG, "AdviseFile: Failed for file %s, no server found for cid %llu",
           inode->name(), request.fid().cid());
    return;
  }
  AdviseFileResponse reply;
  err = SendOnce(client, binding, FileServerProgramId, AdviseFileProc, request, &reply);
  if (err) {
    GTRACE(Client, DEBUG,
           "AdviseFile: Failed for file %s, error %s(%lld), fid %llu.%llu.%llu off %lld len %lld",
           inode->name(), STRERROR(err), err, FID_ARGS(request.fid()), request.offset(),
           request.count());
    return;
  }
  GTRACE(Client, DEBUG,
         "AdviseFile: file %s off %lld len %lld req sent for fid %llu.%llu.%llu off %lld len %lld",
         inode->name(), piece.offset, piece.length, FID_ARGS(request.fid()), request.offset(),
         request.count());
}

}  // namespace

int ClusterClient::AdviseFile(Inode* inode, int type, uint64_t startOff, uint64_t length) {
  if (!AdviseFileType_IsValid(type)) return EINVAL;
  AdviseFileRequest request;
  request.set_type(static_cast<AdviseFileType>(type));
  // Only a bad type or a failure to add the credentials reaches the caller as an error. Later
  // failures are traced and the call still returns 0.
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  const uint64_t size = inode->fileSize(), chunkSize = inode->chunkSize();
  if (startOff >= size) return 0;
  // A length of 0 means up to the end of the file. Capping the length before it is added keeps the
  // sum from overflowing: with size 100, startOff 40 and the largest length, min gives 60 and
  // `end` is 100.
  const uint64_t end = length == 0 ? size : startOff + std::min(length, size - startOff);
  for (uint64_t at = startOff; at < end;) {
    const Piece piece = FirstPiece(at, end - at, chunkSize);
    bool eof = false;
    // isUpdate is false, so a hint does not allocate a chunk. The one request serves all pieces,
    // with its fid, offset and count overwritten before each sending.
    if (const int err = fidmap_->GetFidForOffset(this, inode, at, false, request.mutable_fid(),
                                                 nullptr, &eof)) {
      GTRACE(Client, DEBUG,
             "AdviseFile: GetFidmap failed for file %s at off %lld len %lld error %lld",
             inode->name(), at, piece.length, err);
      break;
    }
    if (eof) break;
    request.set_offset(piece.offsetInFid);
    request.set_count(piece.length);
    // A cid of 0 marks a hole, which has no container to advise, so the loop moves on to the next
    // piece.
    if (request.fid().cid() != 0) SendAdvice(*this, inode, piece, request);
    at = piece.end();
  }
  return 0;
}

}  // namespace vorl::fs
