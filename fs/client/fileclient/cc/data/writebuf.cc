#include "fs/client/fileclient/cc/data/writebuf.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <tuple>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/common/assert.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataWritebuf;

// Beyond these a buffer takes no further cluster.
constexpr uint32_t FullOnTheWire = 65536;
constexpr int FullOfRanges = 48;
constexpr uint32_t MaxCount = 512 << 10;

constinit std::mutex availMtx_;
ClientWriteBuffer* avail_ = nullptr;  // guarded by availMtx_

uint32_t GetClusterLenToAdd(const Piece& piece) {
  return std::min(piece.length, ClusterSize - piece.offsetInFid % ClusterSize);
}

// The next bytes that lie in one vector, at most `len`.
iovec Peek(const IovCursor& source, uint32_t len) {
  iovec run = {};
  uint64_t bytes = 0;
  source.Fill(&run, 1, len, &bytes);
  return run;
}

// Null if they don't lie together; then none is taken.
char* TakeInPlace(IovCursor* source, uint32_t len) {
  const iovec run = Peek(*source, len);
  if (run.iov_len < len) return nullptr;
  source->Advance(len);
  return static_cast<char*>(run.iov_base);
}

char* TakeCopy(IovCursor* source, uint32_t len, char* to) {
  for (uint32_t done = 0; done < len;) {
    const iovec run = Peek(*source, len - done);
    memcpy(to + done, run.iov_base, run.iov_len);
    source->Advance(run.iov_len);
    done += run.iov_len;
  }
  return to;
}

}  // namespace

ClientWriteBuffer* ClientWriteBuffer::Allocate() {
  {
    std::lock_guard lock(availMtx_);
    if (avail_) return std::exchange(avail_, avail_->next_);
  }
  return new ClientWriteBuffer;
}

void ClientWriteBuffer::Free(JNIEnv*) {
  Reset();
  std::lock_guard lock(availMtx_);
  next_ = std::exchange(avail_, this);
}

void ClientWriteBuffer::Reset() {
  file_.reset();
  writer_ = {};
  writeReq_.Clear();
  ctotal_ = wirelen_ = nsendiov_ = 0;
  blocking_ = false;
}

int ClientWriteBuffer::Start(std::shared_ptr<FileWrites> file, const Piece& piece,
                             const WriteMode& mode) {
  Inode* const inode = file->inode();
  ClusterClient* const client = file->client();
  writer_ = BufferOwner(client->identity());  // first, in case the ticket is renewed meanwhile
  if (const int err = client->AddCredentials(writeReq_.mutable_creds())) {
    GTRACE(Client, ERROR,
           "CreateNewBuffer: table: %s, failed to add credentials, rc %lld for fid %llu.%llu.%llu",
           inode->name(), err, FID_ARGS(inode->primaryFid()));
    return EINVAL;
  }
  GTRACE(Client, DEBUG, "CreateNewBuffer: table: %s, added credentials for user %lld",
         inode->name(), writeReq_.creds().uid());
  if (const int err =
          client->fidmap_->GetFidForOffset(client, inode, piece.offset, Fidmap::IsUpdate,
                                           writeReq_.mutable_fid(), nullptr, nullptr)) {
    return err;
  }
  writeReq_.set_offset(piece.offsetInFid);
  writeReq_.set_compressortype(mode.compressorType);
  offsetInPrimary_ = piece.offset;
  fidEnd_ = FirstPiece(piece.offset, UINT64_MAX - piece.offset, mode.chunkSize).end();
  inline_ = mode.doInline;
  compressedPagesFromShm_ = !mode.direct;
  file_ = std::move(file);

  client->idleFlusherList_->BufferBegun();
  inode->iTab()->Pin(inode);
  inode->BufferBegun();
  return 0;
}

bool ClientWriteBuffer::FlushRequired(const Piece& piece) const {
  const uint32_t len = GetClusterLenToAdd(piece);
  GTRACE(Client, DEBUG,
         "*>WBUF FlushRequired: File %s, offsetInPrimary %lld len %lld fid %llu.%llu.%llu off %lld",
         file_->inode()->name(), piece.offset, len, FID_ARGS(writeReq_.fid()), piece.offsetInFid);
  if (piece.offset >= fidEnd_) {
    GTRACE(Client, DEBUG, "FlushRequired: fids don't match, flush");
  } else if (piece.offset != endPos_ + 1) {
    GTRACE(Client, DEBUG, "FlushRequired: req not contigous, flush");
  } else if (!Inode::IsPrebufEnabled() && NextInFid() % BlockSize != 0) {
    return true;
  } else if (wirelen_ > FullOnTheWire || ctotal_ > FullOnTheWire) {
    GTRACE(Client, DEBUG, "FlushRequired: wirelen > 64k");
  } else if (nsendiov_ + (prebuflen_ > 0) > FullOfRanges) {
    GTRACE(Client, DEBUG, "FlusherRequired: nsediov reached maximum");
  } else if (len + prebuflen_ + writeReq_.count() > MaxCount) {
    GTRACE(Client, DEBUG, "FlushRequired: larger write");
  } else {
    return !writer_.IsCaller(file_->client()->identity());
  }
  return true;
}

bool ClientWriteBuffer::AddClusters(Piece* piece, IovCursor* source, const WriteMode& mode) {
  for (;;) {
    const uint32_t len = GetClusterLenToAdd(*piece);
    if (mode.usePrebuf) {
      AddThroughPrebuf(source, len, mode);
    } else {
      AddCluster(source, len, mode);
    }
    *piece = {piece->offset + len, piece->offsetInFid + len, piece->length - len};
    endPos_ = piece->offset - 1;
    if (piece->length == 0) return wirelen_ > FullOnTheWire || !aggregateWrites;
    if (FlushRequired(*piece)) return true;
  }
}

// A single page goes this way too, and so is never compressed.
void ClientWriteBuffer::AddThroughPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode) {
  const uint64_t position = NextInFid() + prebuflen_;
  const uint32_t head = position % BlockSize == 0 ? 0 : ShareOfPage(position, len, 0);
  const uint32_t rest = len - head;
  const uint32_t tail = rest <= BlockSize ? rest : rest % BlockSize;
  if (head > 0) CopyIntoPrebuf(source, head, mode);
  if (rest > tail) AddCluster(source, rest - tail, mode);
  if (tail > 0) CopyIntoPrebuf(source, tail, mode);
}

void ClientWriteBuffer::CopyIntoPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode) {
  GTRACE(Client, DEBUG, "--- Enter CopyIntoPrebuf --- %lu %d",
         offsetInPrimary_ + writeReq_.count() + prebuflen_, len);
  if (prebuflen_ == 0) prebufMarkCompressFailed_ = mode.markCompressFailed;
  VORL_ASSERT(prebuflen_ + len <= BlockSize);
  TakeCopy(source, len, NextRawPage() + prebuflen_);
  prebuflen_ += len;
  if ((NextInFid() + prebuflen_) % BlockSize == 0) AddPrebufToCluster();
}

void ClientWriteBuffer::AddPrebufToCluster() {
  if (prebuflen_ == 0) return;
  GTRACE(Client, DEBUG, "--- Enter %s --- %llu.%llu.%llu", "AddPrebufToCluster",
         FID_ARGS(writeReq_.fid()));
  AddRawBlock(NextRawPage(), std::exchange(prebuflen_, 0), prebufMarkCompressFailed_);
}

void ClientWriteBuffer::AddCluster(IovCursor* source, uint32_t len, const WriteMode& mode) {
  AddPrebufToCluster();
  const uint32_t count = writeReq_.count();
  const uint64_t off = NextInFid();
  GTRACE(
      Client, DEBUG,
      "*>WBUF Enter AddCluster: File %s, offsetInPrimary %lld len %lld fid %llu.%llu.%llu off %lld",
      file_->inode()->name(), offsetInPrimary_ + count, len, FID_ARGS(writeReq_.fid()), off);
  if (mode.direct) {
    GTRACE(Client, DEBUG,
           "AddCluster: Using the direct write pages for file %s fid %llu.%llu.%llu off %lld",
           file_->inode()->name(), FID_ARGS(writeReq_.fid()), off);
  }

  const IovCursor from = *source;
  const auto before = std::tuple(nsendiov_, wirelen_, ctotal_);
  const int blocks = writeReq_.blockinfo_size();
  const bool compress = mode.canCompress && off >= ClusterSize;
  if (!AddBlocks(source, len, compress, mode.markCompressFailed, mode.direct)) {
    // One block that doesn't shrink has the whole cluster go raw.
    *source = from;
    std::tie(nsendiov_, wirelen_, ctotal_) = before;
    while (writeReq_.blockinfo_size() > blocks) writeReq_.mutable_blockinfo()->RemoveLast();
    writeReq_.set_count(count);
    AddBlocks(source, len, false, true, mode.direct);
  }
  VORL_ASSERT(wirelen_ <= 128 * 1024);
  GTRACE(
      Client, DEBUG,
      "*>WBUF Exit AddCluster: File %s, offsetInPrimary %lld len %lld fid %llu.%llu.%llu off %lld "
      "wirelen %lld, niov %lld",
      file_->inode()->name(), offsetInPrimary_ + count, len, FID_ARGS(writeReq_.fid()), off,
      wirelen_, nsendiov_);
}

bool ClientWriteBuffer::AddBlocks(IovCursor* source, uint32_t len, bool compress, bool markFailed,
                                  bool direct) {
  if (!compress && !direct) EnsurePages(PagesUsed() + PagesTouched(NextInFid(), len));
  const int firstOwnRange = nsendiov_;
  while (len > 0) {
    const uint32_t lenInBlock = ShareOfPage(NextInFid(), len, 0);
    len -= lenInBlock;
    if (compress && lenInBlock == BlockSize) {
      if (!AddCompressedBlock(source, firstOwnRange)) return false;
      continue;
    }
    char* bytes = direct ? TakeInPlace(source, lenInBlock) : nullptr;
    if (!bytes) bytes = TakeCopy(source, lenInBlock, NextRawPage());
    AddRawBlock(bytes, lenInBlock, markFailed);
  }
  return true;
}

bool ClientWriteBuffer::AddCompressedBlock(IovCursor* source, int firstOwnRange) {
  char gathered[BlockSize];
  const char* input = TakeInPlace(source, BlockSize);
  if (!input) input = TakeCopy(source, BlockSize, gathered);

  const int page = ctotal_ / BlockSize;
  const uint32_t inPage = ctotal_ % BlockSize;
  const int pages = std::min(inPage == 0 ? 1 : 2, MaxPages - page);
  EnsurePages(page + pages);
  uint16_t length;
  uint32_t crc;
  if (ClusterClient::Compress(writeReq_.compressortype(), input, BlockSize, compressIOV_ + page,
                              pages, inPage, &length, &crc) != 0) {
    return false;
  }

  WriteRequestBlockInfo* block = writeReq_.add_blockinfo();
  block->set_length(length);
  block->set_iscompressed(true);
  block->set_crc(crc);
  for (uint32_t left = length; left > 0;) {
    const uint32_t at = ctotal_ % BlockSize, share = ShareOfPage(at, left, 0);
    AddRange(block, static_cast<char*>(compressIOV_[ctotal_ / BlockSize].iov_base) + at, share,
             at != 0 && nsendiov_ > firstOwnRange);
    left -= share;
  }
  writeReq_.set_count(writeReq_.count() + BlockSize);
  return true;
}

// One that stays with the caller counts as a page, too.
void ClientWriteBuffer::AddRawBlock(char* bytes, uint32_t len, bool markFailed) {
  WriteRequestBlockInfo* block = writeReq_.add_blockinfo();
  if (markFailed) block->set_compressfailed(true);
  block->set_length(len);
  block->set_iscompressed(false);
  block->set_crc(XorCrc32::ComputeAt(bytes, NextInFid(), len));
  ctotal_ = PagesUsed() * BlockSize;
  AddRange(block, bytes, len, false);
  writeReq_.set_count(writeReq_.count() + len);
}

void ClientWriteBuffer::AddRange(WriteRequestBlockInfo* block, char* bytes, uint32_t len,
                                 bool mayExtend) {
  iovec* last = mayExtend ? &sendIOV_[nsendiov_ - 1] : nullptr;
  if (last && static_cast<char*>(last->iov_base) + last->iov_len == bytes) {
    last->iov_len += len;
  } else {
    VORL_ASSERT(nsendiov_ < MaxSendIov);
    sendIOV_[nsendiov_++] = {bytes, len};
  }
  if (ctotal_ < npoolPages_ * BlockSize) {
    ShmIovec* place = block->add_shmiov();
    place->set_base(shmem.GetShmOff(bytes));
    place->set_len(len);
  }
  ctotal_ += len;
  wirelen_ += len;
}

char* ClientWriteBuffer::NextRawPage() {
  EnsurePages(PagesUsed() + 1);
  return static_cast<char*>(compressIOV_[PagesUsed()].iov_base);
}

// Pages are taken as they are needed, so that a few bytes hold only one. After a spare
// page the write goes the remote way anyhow.
void ClientWriteBuffer::EnsurePages(int count) {
  if (count <= ncompressiov_) return;
  VORL_ASSERT(count <= MaxPages);
  iovec* const more = compressIOV_ + ncompressiov_;
  compressedPagesFromShm_ = compressedPagesFromShm_ && shmem.AllocIov(more, count - ncompressiov_);
  if (compressedPagesFromShm_) {
    npoolPages_ = count;
  } else {
    AllocRegIov(more, count - ncompressiov_);
  }
  ncompressiov_ = count;
}

void ClientWriteBuffer::FreePages() {
  if (npoolPages_ > 0) shmem.FreeIov(compressIOV_, npoolPages_);
  if (ncompressiov_ > npoolPages_) {
    FreeRegIov(compressIOV_ + npoolPages_, ncompressiov_ - npoolPages_);
  }
  ncompressiov_ = npoolPages_ = 0;
}

ServerName ClientWriteBuffer::Server() {
  return ServerOfCid{file_->client(), writeReq_.fid().cid()}();
}

int ClientWriteBuffer::FlushWrite(JNIEnv**) {
  Inode* const inode = file_->inode();
  IdleFlusherList* const ofClient = file_->client()->idleFlusherList_.get();
  const int err = CodeOf([this] { return AddPrebufToCluster(), FlushWriteBuffer(); });
  if (err) {
    GTRACE(Client, ERROR,
           "FlushWrite failed: File %s, error: %s(%lld), pfid %llu.%llu.%llu, off %lld, fid "
           "%llu.%llu.%llu",
           inode->name(), STRERROR(err), err, FID_ARGS(inode->primaryFid()), offsetInPrimary_,
           FID_ARGS(writeReq_.fid()));
    file_->Fail(err);
  }
  FreePages();

  // The pin goes before anybody is woken: who then closes the file is the last to hold
  // it, and the next to open it doesn't meet its error.
  inode->BufferEnded();
  inode->iTab()->Unpin(inode);
  file_->MarkBufferClean(this);
  ofClient->BufferEnded();
  return err;
}

int ClientWriteBuffer::FlushWriteBuffer() {
  Inode* const inode = file_->inode();
  ClusterClient* const client = file_->client();
  const ThreadIdentity asItsWriter(writer_.user());
  for (int repeats = 0;; ++repeats) {
    if (const int err = file_->error()) return err;
    GTRACE(Client, DEBUG,
           "FlushWrite begin: File: %s, %lld, len: %lld, fid: %llu.%llu.%llu, off: %lld, wirelen: "
           "%lld, niov %lld",
           inode->name(), offsetInPrimary_, writeReq_.count(), FID_ARGS(writeReq_.fid()),
           writeReq_.offset(), wirelen_, nsendiov_);
    int err = client->DoWriteRPC(inode, &writeReq_, compressedPagesFromShm_, nsendiov_, sendIOV_,
                                 offsetInPrimary_, &writeResp_);
    if (err == 0) break;
    if (err != ESTALE || repeats > Fidmap::MaxReplacements) return err;
    const Fid refused(writeReq_.fid());
    const SendsBuffered waits;
    client->fidmap_->ClearEntryForOffset(inode, offsetInPrimary_);
    err = client->fidmap_->GetFidForOffset(client, inode, offsetInPrimary_, Fidmap::IsUpdate,
                                           writeReq_.mutable_fid(), nullptr, nullptr);
    if (err) return err;
    if (repeats > 0 && Fid(writeReq_.fid()) == refused) return ESTALE;
  }
  GTRACE(Client, DEBUG,
         "FlushWrite done: File: %s, %lld, len: %lld, fid: %llu.%llu.%llu, off: %lld, wirelen: "
         "%lld, niov %lld",
         inode->name(), offsetInPrimary_, writeReq_.count(), FID_ARGS(writeReq_.fid()),
         writeReq_.offset(), wirelen_, nsendiov_);
  return 0;
}

}  // namespace vorl::fs
