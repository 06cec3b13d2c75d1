#include "fs/client/fileclient/cc/data/writebuf.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/idle_flusher.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/kept_messages.h"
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

using ThreadsMessages =
    KeptMessages<google::protobuf::RepeatedPtrField<WriteRequestBlockInfo>, WriteFileResponse>;

// Beyond these a buffer takes no further cluster.
constexpr uint32_t FullOnTheWire = 65536;
constexpr int FullOfRanges = 48;
constexpr uint32_t MaxCount = 512 << 10;

uint32_t GetClusterLenToAdd(const Piece& piece) {
  return std::min(piece.length, ClusterSize - piece.offsetInFid % ClusterSize);
}

// Answers the next bytes of `source` that lie in one vector, at most `len`. Doesn't take them.
iovec Peek(const IovCursor& source, uint32_t len) {
  iovec run = {};
  uint64_t bytes = 0;
  source.Fill(&run, 1, len, &bytes);
  return run;
}

// Takes the next `len` bytes and answers where they lie. If they don't lie together, takes none and
// answers null.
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

int ClientWriteBuffer::Start(std::shared_ptr<FileWrites> file, const Piece& piece,
                             const WriteMode& mode) {
  Inode* const inode = file->inode();
  ClusterClient* const client = file->client();
  // Note the owner before the credentials are added, for the ticket may be renewed in between.
  writer_ = BufferOwner(*client);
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
  knownErrors_ = mode.knownErrors;
  compressedPagesFromShm_ = !mode.direct;
  file_ = std::move(file);
  flow = file_.get();
  return 0;
}

void ClientWriteBuffer::Pin() {
  Inode* const inode = file_->inode();
  file_->client()->idleFlusherList_->BufferBegun(*file_);
  inode->iTab()->Pin(inode);
  inode->BufferBegun();
}

bool ClientWriteBuffer::FlushRequired(const Piece& piece, const WriteMode& mode) const {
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
  } else if (contents_.wirelen > FullOnTheWire || contents_.ctotal > FullOnTheWire) {
    GTRACE(Client, DEBUG, "FlushRequired: wirelen > 64k");
  } else if (contents_.nsendiov + (contents_.prebuflen > 0) > FullOfRanges) {
    GTRACE(Client, DEBUG, "FlusherRequired: nsediov reached maximum");
  } else if (len + contents_.prebuflen + contents_.count > MaxCount) {
    GTRACE(Client, DEBUG, "FlushRequired: larger write");
  } else {
    return knownErrors_ != mode.knownErrors || !writer_.IsCaller(*file_->client());
  }
  return true;
}

bool ClientWriteBuffer::AddClusters(Piece* piece, IovCursor* source, const WriteMode& mode) {
  for (;;) {
    const uint32_t len = GetClusterLenToAdd(*piece);
    const Contents before = contents_;
    try {
      mode.usePrebuf ? AddThroughPrebuf(source, len, mode) : AddCluster(source, len, mode);
    } catch (...) {
      contents_ = before;
      throw;
    }
    *piece = {piece->offset + len, piece->offsetInFid + len, piece->length - len};
    endPos_ = piece->offset - 1;
    if (piece->length == 0) return contents_.wirelen > FullOnTheWire || !aggregateWrites;
    if (FlushRequired(*piece, mode)) return true;
  }
}

// Adds a cluster whose first and last page may be incomplete: these are gathered in the prebuffer.
// If only one page is left, it goes there too, even if it is whole, and so is never compressed.
void ClientWriteBuffer::AddThroughPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode) {
  const uint64_t position = NextInFid() + contents_.prebuflen;
  const uint32_t head = position % BlockSize == 0 ? 0 : ShareOfPage(position, len, 0);
  const uint32_t rest = len - head;
  const uint32_t tail = rest <= BlockSize ? rest : rest % BlockSize;
  if (head > 0) CopyIntoPrebuf(source, head, mode);
  if (rest > tail) AddCluster(source, rest - tail, mode);
  if (tail > 0) CopyIntoPrebuf(source, tail, mode);
}

void ClientWriteBuffer::CopyIntoPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode) {
  GTRACE(Client, DEBUG, "--- Enter CopyIntoPrebuf --- %lu %d",
         offsetInPrimary_ + contents_.count + contents_.prebuflen, len);
  if (contents_.prebuflen == 0) contents_.prebufMarkCompressFailed = mode.markCompressFailed;
  VORL_ASSERT(contents_.prebuflen + len <= BlockSize);
  TakeCopy(source, len, NextRawPage() + contents_.prebuflen);
  contents_.prebuflen += len;
  if ((NextInFid() + contents_.prebuflen) % BlockSize == 0) AddPrebufToCluster();
}

void ClientWriteBuffer::AddPrebufToCluster() {
  if (contents_.prebuflen == 0) return;
  GTRACE(Client, DEBUG, "--- Enter %s --- %llu.%llu.%llu", "AddPrebufToCluster",
         FID_ARGS(writeReq_.fid()));
  AddRawBlock(NextRawPage(), std::exchange(contents_.prebuflen, 0),
              contents_.prebufMarkCompressFailed);
}

void ClientWriteBuffer::AddCluster(IovCursor* source, uint32_t len, const WriteMode& mode) {
  AddPrebufToCluster();
  const uint32_t count = contents_.count;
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
  const Contents before = contents_;
  const bool compress = mode.canCompress && off >= ClusterSize;
  if (!AddBlocks(source, len, compress, mode.markCompressFailed, mode.direct)) {
    // If one of its blocks doesn't shrink, the whole cluster is sent uncompressed.
    *source = from;
    contents_ = before;
    AddBlocks(source, len, false, true, mode.direct);
  }
  VORL_ASSERT(contents_.wirelen <= 128 * 1024);
  GTRACE(
      Client, DEBUG,
      "*>WBUF Exit AddCluster: File %s, offsetInPrimary %lld len %lld fid %llu.%llu.%llu off %lld "
      "wirelen %lld, niov %lld",
      file_->inode()->name(), offsetInPrimary_ + count, len, FID_ARGS(writeReq_.fid()), off,
      contents_.wirelen, contents_.nsendiov);
}

bool ClientWriteBuffer::AddBlocks(IovCursor* source, uint32_t len, bool compress, bool markFailed,
                                  bool direct) {
  if (!compress && !direct) EnsurePages(PagesUsed() + PagesTouched(NextInFid(), len));
  const int firstOwnRange = contents_.nsendiov;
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

  const int page = contents_.ctotal / BlockSize;
  const uint32_t inPage = contents_.ctotal % BlockSize;
  const int pages = std::min(inPage == 0 ? 1 : 2, MaxPages - page);
  EnsurePages(page + pages);
  uint16_t length;
  uint32_t crc;
  if (ClusterClient::Compress(writeReq_.compressortype(), input, BlockSize, compressIOV_ + page,
                              pages, inPage, &length, &crc) != 0) {
    return false;
  }

  AddBlock({.at = contents_.ctotal, .crc = crc, .length = length, .isCompressed = true});
  for (uint32_t left = length; left > 0;) {
    const uint32_t at = contents_.ctotal, share = ShareOfPage(at, left, 0);
    AddRange(PlaceOf(at), share, at % BlockSize != 0 && contents_.nsendiov > firstOwnRange);
    left -= share;
  }
  contents_.count += BlockSize;
  return true;
}

// Adds an uncompressed block. It counts as a page of the buffer even if its bytes stay in the
// caller's memory.
void ClientWriteBuffer::AddRawBlock(char* bytes, uint32_t len, bool markFailed) {
  contents_.ctotal = PagesUsed() * BlockSize;
  AddBlock({.at = contents_.ctotal,
            .crc = XorCrc32::ComputeAt(bytes, NextInFid(), len),
            .length = static_cast<uint16_t>(len),
            .compressFailed = markFailed});
  AddRange(bytes, len, false);
  contents_.count += len;
}

void ClientWriteBuffer::AddBlock(const Block& block) {
  VORL_ASSERT(contents_.numBlocks < MaxBlocks);
  blocks_[contents_.numBlocks++] = block;
}

void ClientWriteBuffer::AddRange(char* bytes, uint32_t len, bool mayExtend) {
  iovec* last = mayExtend ? &sendIOV_[contents_.nsendiov - 1] : nullptr;
  if (last && static_cast<char*>(last->iov_base) + last->iov_len == bytes) {
    last->iov_len += len;
  } else {
    VORL_ASSERT(contents_.nsendiov < MaxSendIov);
    sendIOV_[contents_.nsendiov++] = {bytes, len};
  }
  contents_.ctotal += len;
  contents_.wirelen += len;
}

char* ClientWriteBuffer::NextRawPage() {
  EnsurePages(PagesUsed() + 1);
  return PlaceOf(PagesUsed() * BlockSize);
}

// Takes pages only as they are needed, so that a few bytes occupy only one. Once the page pool is
// short of pages, the buffer goes on with spare pages only: one of these is enough for the whole
// write to travel as a payload.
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
    file_->Fail(knownErrors_, err);
  }
  FreePages();

  // Unpin before a waiting thread is woken. If that thread closes the file, nothing else then holds
  // the inode, and the next open doesn't meet the old write error.
  inode->BufferEnded();
  // The cached size counts the lost bytes. On a mount, the next append would leave a hole for them.
  if (err) inode->iTab()->OutdateAttrs(inode->primaryFid());
  inode->iTab()->Unpin(inode);
  file_->MarkBufferClean(this);
  ofClient->BufferEnded(*file_);
  return err;
}

void ClientWriteBuffer::CompleteRequest() {
  writeReq_.set_count(contents_.count);
  for (const Block& block : std::span(blocks_, contents_.numBlocks)) {
    WriteRequestBlockInfo* const info = writeReq_.add_blockinfo();
    if (block.compressFailed) info->set_compressfailed(true);
    info->set_length(block.length);
    info->set_iscompressed(block.isCompressed);
    info->set_crc(block.crc);
    const uint32_t endInPool = std::min(block.at + block.length, npoolPages_ * BlockSize);
    for (uint32_t at = block.at; at < endInPool;) {
      const uint32_t len = ShareOfPage(at, endInPool - at, 0);
      ShmIovec* const place = info->add_shmiov();
      place->set_base(shmem.GetShmOff(PlaceOf(at)));
      place->set_len(len);
      at += len;
    }
  }
}

int ClientWriteBuffer::FlushWriteBuffer() {
  Inode* const inode = file_->inode();
  ClusterClient* const client = file_->client();
  const ThreadIdentity asItsWriter(writer_.user());
  WriteFileResponse reply;
  ThreadsMessages::Take(writeReq_.mutable_blockinfo(), &reply);
  CompleteRequest();
  for (int repeats = 0;; ++repeats) {
    if (const int err = file_->ErrorSince(knownErrors_)) return err;
    GTRACE(Client, DEBUG,
           "FlushWrite begin: File: %s, %lld, len: %lld, fid: %llu.%llu.%llu, off: %lld, wirelen: "
           "%lld, niov %lld",
           inode->name(), offsetInPrimary_, contents_.count, FID_ARGS(writeReq_.fid()),
           writeReq_.offset(), contents_.wirelen, contents_.nsendiov);
    int err = client->DoWriteRPC(inode, &writeReq_, compressedPagesFromShm_, contents_.nsendiov,
                                 sendIOV_, offsetInPrimary_, &reply);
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
         inode->name(), offsetInPrimary_, contents_.count, FID_ARGS(writeReq_.fid()),
         writeReq_.offset(), contents_.wirelen, contents_.nsendiov);
  ThreadsMessages::Keep(writeReq_.mutable_blockinfo(), &reply);
  return 0;
}

}  // namespace vorl::fs
