// Reading a range of a file, piece by piece.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/read_rpc.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataRead;

// Well below the limits of a frame and of the cipher.
constexpr uint64_t MaxRequestLen = 128 << 20;

bool HasRoom(uint64_t offset, uint64_t length, std::span<const iovec> iov) {
  const uint64_t pages = PagesTouched(offset, length);
  if (iov.size() < pages) return false;
  for (uint64_t k = 0; k < pages; k++) {
    if (!iov[k].iov_base || iov[k].iov_len < ShareOfPage(offset, length, k)) return false;
  }
  return true;
}

// One call of ReadRPC. Its methods answer 0 or a positive error code, and move at_ behind what they
// have read. If they don't get all of a piece, the file ends there.
class Reader {
 public:
  Reader(ClusterClient* client, uint64_t offset, uint32_t length, std::span<const iovec> iov)
      : client_(client), start_(offset), end_(offset + length), iov_(iov) {}

  int ReadOpenFile(Inode* inode, SecondaryFid* sfid);
  // `*inode` receives the open file as soon as its fid is known, also if the read then fails.
  int ReadByName(const FidMsg& dirFid, const char* file, SecondaryFid* sfid, Inode** inode);

  uint64_t total() const { return at_ - start_; }
  uint64_t localBytes() const { return localBytes_; }

 private:
  int ReadPiece(Inode* inode, const Piece& piece, SecondaryFid* sfid);
  int ReadHole(Inode* inode, const Piece& piece);
  int Fetch(ReadFileRequest* request, const Piece& piece, const ReadCall::Options& options);
  int Open(const FidMsg& dirFid, const char* file, Inode** inode);
  void ZerosUpTo(uint64_t end);
  uint64_t IndexOfPage(uint64_t offset) const { return offset / BlockSize - start_ / BlockSize; }

  ClusterClient* const client_;
  const uint64_t start_, end_;
  const std::span<const iovec> iov_;
  ReadCall call_;
  uint64_t at_ = start_;
  uint64_t localBytes_ = 0;
};

void Reader::ZerosUpTo(uint64_t end) {
  while (at_ < end) {
    const uint64_t k = IndexOfPage(at_);
    const uint64_t inVector = k == 0 ? at_ - start_ : at_ % BlockSize;
    const uint32_t length = ShareOfPage(at_, end - at_, 0);
    memset(static_cast<char*>(iov_[k].iov_base) + inVector, 0, length);
    at_ += length;
  }
}

int Reader::Fetch(ReadFileRequest* request, const Piece& piece, const ReadCall::Options& options) {
  request->set_offset(piece.offsetInFid);
  request->set_count(piece.length);
  const auto iov =
      iov_.subspan(IndexOfPage(piece.offset), PagesTouched(piece.offset, piece.length));
  if (const int err = call_.Run(client_, iov, options)) return err;
  at_ += call_.reply().count();
  if (call_.wasLocal()) localBytes_ += call_.reply().count();
  return 0;
}

int Reader::ReadOpenFile(Inode* inode, SecondaryFid* sfid) {
  const uint64_t chunkSize = inode->chunkSize();
  if (!IsValidChunkSize(chunkSize)) return EINVAL;
  // Read no further than the file reaches now, though the servers may have more. What other threads
  // append meanwhile gets there in any order, and gaps in it would read as zeros. What another
  // client appends may end in the middle of a record. On a mount the read goes on behind this end,
  // for another host may have made the file longer.
  const uint64_t size = inode->fileSize();
  const uint64_t end = client_->isFuseClient_ ? end_ : std::min(end_, size);
  if (at_ > end) {
    GTRACE(Client, DEBUG,
           "ReadRPC: Attempting to read past end of file for file %s, EOF is at offset %lld, "
           "request starts at offset %lld",
           inode->name(), size, at_);
  }
  if (at_ >= end) return 0;
  inode->CheckIfReadOverlapsWrite(client_, at_, end - 1, nullptr);
  // Ask for this after the wait: bytes whose write has failed don't count.
  const uint64_t unsentEnd = std::min(size, inode->MaxBufPosition(nullptr));
  while (at_ < end) {
    const uint64_t length = std::min(end - at_, MaxRequestLen - at_ % BlockSize);
    const Piece piece = FirstPiece(at_, length, chunkSize);
    if (const int err = ReadPiece(inode, piece, sfid)) return err;
    // What the servers lack below unsent bytes is a hole, unless another thread has truncated the
    // file since.
    ZerosUpTo(std::min({piece.end(), unsentEnd, inode->fileSize()}));
    if (at_ < piece.end()) break;
  }
  return 0;
}

int Reader::ReadPiece(Inode* inode, const Piece& piece, SecondaryFid* sfid) {
  Fid refused;
  for (int repeats = 0;; ++repeats) {
    ReadFileRequest* request = call_.NewRequest();
    bool eof = false;
    GTRACE(Client, DEBUG, "ReadRPC: %s >GetFidForOffset off: %lld", inode->name(), piece.offset);
    if (const int err = client_->fidmap_->GetFidForOffset(client_, inode, piece.offset, false,
                                                          request->mutable_fid(), sfid, &eof)) {
      GTRACE(Client, ERROR,
             "Read: Failed for file %s, fid %llu.%llu.%llu off %lld len %lld, error %lld",
             inode->name(), FID_ARGS(inode->primaryFid()), piece.offset, piece.length, err);
      return err;
    }
    GTRACE(Client, DEBUG, "ReadRPC: %s <GetFidForOffset off: %lld, offset fid %llu.%llu.%llu",
           inode->name(), piece.offset, FID_ARGS(request->fid()));
    if (eof) {
      GTRACE(Client, WARN, "Read: Finished for file %s, off %lld len %lld, with EOF", inode->name(),
             piece.offset, piece.length);
      return 0;
    }
    if (request->fid().cid() == 0) return ReadHole(inode, piece);

    const Fid fid(request->fid());
    const bool mayBeReplaced =
        repeats == 0 || (fid != refused && repeats <= Fidmap::MaxReplacements);
    const int err = Fetch(request, piece,
                          {.inode = inode, .offset = piece.offset, .staleEndsIt = mayBeReplaced});
    if (err != ESTALE) return err;
    refused = fid;
    client_->fidmap_->ClearEntryForOffset(inode, piece.offset);
    if (sfid) *sfid = {};
    if (!mayBeReplaced) return err;
    GTRACE(Client, DEBUG, "ReadRPC: %s, Got ESTALE, retry-ing read for off %lld, len %lld",
           inode->name(), piece.offset, piece.length);
  }
}

int Reader::ReadHole(Inode* inode, const Piece& piece) {
  uint64_t size = inode->fileSize();
  // On a mount, another client may have made the file longer.
  if (size < piece.end() && client_->isFuseClient_) {
    FidMsg fid = inode->primaryFid().ToMsg();
    ClientFileAttr fattr;
    if (const int err = client_->GetAttr(&fid, &fattr)) return err;
    size = fattr.fileSize;
  }
  ZerosUpTo(std::min(piece.end(), size));
  return 0;
}

int Reader::Open(const FidMsg& dirFid, const char* file, Inode** inode) {
  int err = 0;
  *inode =
      file ? client_->OpenFid(&dirFid, file, nullptr, 0, &err) : client_->Open(&dirFid, &err, true);
  return err;
}

// Reads a file that isn't open yet. The first request is only for the file's primary part, for the
// chunk size isn't known before its reply.
int Reader::ReadByName(const FidMsg& dirFid, const char* file, SecondaryFid* sfid, Inode** inode) {
  if (at_ == end_) return 0;
  if (at_ < PrimaryPartSize) {
    ReadFileRequest* request = call_.NewRequest();
    request->set_needrespattrs(true);
    *(file ? request->mutable_dirfid() : request->mutable_fid()) = dirFid;
    if (file) request->set_filepath(file);
    const Piece piece = FirstPiece(at_, end_ - at_, PrimaryPartSize);
    const WriteStamp asked = client_->itab_->Stamp();
    if (const int err = Fetch(request, piece, {.offset = at_})) return err;

    const ReadFileResponse& reply = call_.reply();
    if (reply.has_attr() && reply.has_child()) {
      // Take over the new attributes, as with any open: with an older size, the rest of the read
      // would end too soon.
      *inode = client_->itab_->CreateOrUpdate(
          file ? reply.child() : dirFid,
          {.attrMsg = &reply.attr(), .asked = asked, .getRef = true, .updateIfCreated = true});
      if (!*inode) return ENFILE;
    }
    if (*inode && (*inode)->HasHadBuffersSince(asked)) {
      at_ = start_;  // the reply may lack the bytes of these buffers
    } else if (at_ < piece.end() || at_ == end_) {
      return 0;
    }
  }
  if (const int err = *inode ? 0 : Open(dirFid, file, inode)) return err;
  return ReadOpenFile(*inode, sfid);
}

}  // namespace

int64_t ClusterClient::ReadRPC(Inode* inode, uint64_t startOff, uint32_t reqLength,
                               uint64_t intendReadTillOffset, int iovlen, const iovec* iov,
                               bool* eofp, SecondaryFid* sfid, uint64_t* localBytesReadp,
                               const FidMsg* dirFid, const char* file, uint64_t dirChunkSize,
                               Inode** retInode) {
  if (!inode && retInode) *retInode = nullptr;
  if (!inode && !dirFid) return -EINVAL;
  if (iovlen == 0) {
    const Fid fid = inode ? inode->primaryFid() : Fid(*dirFid);
    GTRACE(Client, DEBUG, "ReadRPC: iovLen is zero, fid %llu.%llu.%llu, off %lu, length %u",
           FID_ARGS(fid), startOff, reqLength);
    return 0;
  }
  if (!eofp || !localBytesReadp) return -EINVAL;
  *eofp = false;
  *localBytesReadp = 0;
  if (iovlen < 0 || !iov || startOff + reqLength < startOff) return -EINVAL;
  const std::span<const iovec> vectors(iov, iovlen);
  if (!HasRoom(startOff, reqLength, vectors)) return -EINVAL;
  if (!inode && !IsValidChunkSize(dirChunkSize)) return -EINVAL;
  if (RefusesForkedChild()) return -ENOTCONN;

  const auto name = [inode] { return inode ? inode->name() : " for openFid2"; };
  GTRACE(Client, DEBUG, "ReadRPC startOff %llu, length %llu, intendReadTillOffset %llu", startOff,
         reqLength, intendReadTillOffset);
  GTRACE(Client, DEBUG, " -- Enter ReadRPC -- %s", name());
  CheckIfNewRpcsEnabled();

  Reader reader(this, startOff, reqLength, vectors);
  Inode* opened = nullptr;
  const int err = CodeOf([&] {
    return inode ? reader.ReadOpenFile(inode, sfid)
                 : reader.ReadByName(*dirFid, file, sfid, &opened);
  });
  if (opened && (err || !retInode)) itab_->Release(std::exchange(opened, nullptr));
  if (err) return -err;

  if (opened) *retInode = opened;
  *eofp = reader.total() < reqLength;
  *localBytesReadp = reader.localBytes();
  GTRACE(Client, DEBUG, " -- Exit ReadRPC -- %s, returning %lld bytes", name(), reader.total());
  return reader.total();
}

}  // namespace vorl::fs
