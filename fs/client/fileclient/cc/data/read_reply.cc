#include "fs/client/fileclient/cc/data/read_reply.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/common/compress/compressor.h"
#include "fs/common/security/cipher.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::DataReadReply;

void TakeSparePages(size_t count, std::vector<iovec>* pages) {
  pages->resize(count);
  if (count > 0) AllocRegIov(pages->data(), count);
}

// Whether the data is in the reply's payload. If the request named no pages, the reply needn't say
// so.
bool IsInPayload(const ReadFileRequest& request, const ReadFileResponse& reply) {
  return request.isremote() || reply.isremote();
}

}  // namespace

bool IsSoundReply(const ReadFileRequest& request, const ReadFileResponse& reply,
                  uint64_t payloadLen) {
  const uint64_t offset = request.offset(), blocks = reply.blockinfo_size();
  if (reply.count() > request.count()) return false;
  if (blocks != PagesTouched(offset, reply.count())) return false;

  uint64_t total = 0;
  for (uint64_t k = 0; k < blocks; k++) {
    const ReadResponseBlockInfo& block = reply.blockinfo(k);
    const bool fits = block.iscompressed()
                          ? block.length() <= BlockSize && (k > 0 || offset % BlockSize == 0)
                          : block.length() == ShareOfPage(offset, reply.count(), k);
    if (!fits) return false;
    total += block.length();
  }

  if (blocks == 0 && payloadLen == 0) return true;
  if (!IsInPayload(request, reply)) return !reply.has_datakey() && payloadLen == 0;
  if (!reply.has_datakey()) return payloadLen == total;
  return payloadLen == total + Cipher::Overhead && payloadLen == reply.encryptedlength();
}

void ReadReceiver::Expect(std::span<const iovec> iov, std::span<const iovec> named) {
  ReleasePages();
  iov_ = iov;
  named_ = named;
  refused_ = outOfMemory_ = hasRoom_ = false;
}

void ReadReceiver::ReleasePages() {
  for (std::vector<iovec>* pages : {&cIov_, &cipherIov_}) {
    if (!pages->empty()) FreeRegIov(pages->data(), pages->size());
    pages->clear();
  }
}

void ReadReceiver::SetupReadIovCB(void* cbarg, int numBytesPendingOnWire, int* niovs,
                                  iovec** iovp) {
  auto* self = static_cast<ReadReceiver*>(cbarg);
  const ReadFileRequest& request = *self->readReq_;
  const ReadFileResponse& reply = *self->readResp_;
  GTRACE(Client, DEBUG, "SetupRd(%llu, %llu) bInfo(%lld)", request.offset(), request.count(),
         reply.blockinfo_size());
  *niovs = 0;
  self->refused_ = reply.status() != 0 || !IsSoundReply(request, reply, numBytesPendingOnWire);
  if (self->refused_) return;

  self->refused_ = !self->MakeRoom(numBytesPendingOnWire);
  if (self->refused_) return;
  std::vector<iovec>& room = self->cipherIov_.empty() ? self->blocks_ : self->cipherIov_;
  *niovs = room.size();
  *iovp = room.data();
}

bool ReadReceiver::MakeRoom(uint32_t payloadLen) try {
  const auto& infos = readResp_->blockinfo();
  const auto isCompressed = [](const ReadResponseBlockInfo& info) { return info.iscompressed(); };
  TakeSparePages(std::count_if(infos.begin(), infos.end(), isCompressed), &cIov_);
  blocks_.clear();
  const iovec* spare = cIov_.data();
  for (const ReadResponseBlockInfo& info : infos) {
    const iovec& place = info.iscompressed() ? *spare++ : iov_[blocks_.size()];
    blocks_.push_back({place.iov_base, info.length()});
  }
  if (readResp_->has_datakey()) {
    TakeSparePages(PagesTouched(0, payloadLen), &cipherIov_);
    for (size_t k = 0; k < cipherIov_.size(); k++) {
      cipherIov_[k].iov_len = ShareOfPage(0, payloadLen, k);
    }
  }
  return hasRoom_ = true;
} catch (const std::bad_alloc&) {
  outOfMemory_ = true;
  return false;
}

ReadReceiver::Outcome ReadReceiver::Finish(uint32_t payloadLen) {
  if (refused_) return Damaged;
  if (!hasRoom_) {
    if (!IsSoundReply(*readReq_, *readResp_, payloadLen)) return Damaged;
    if (!MakeRoom(payloadLen)) return OutOfMemory;
  }
  if (!blocks_.empty() && !cipherIov_.empty() && !Decrypt()) return Undecryptable;

  for (int k = 0; k < std::ssize(blocks_); k++) {
    if (!ChecksumFits(k)) return Damaged;
    if (readResp_->blockinfo(k).iscompressed() && !Decompress(k)) return Damaged;
  }
  return Placed;
}

bool ReadReceiver::Decrypt() {
  int length = 0;
  return Security::Decrypt(&readResp_->datakey(), cipherIov_.data(), cipherIov_.size(),
                           blocks_.data(), blocks_.size(), &length) == 0;
}

// Answers the checksum of the k-th block. If a server has written it to the page pool, copies it to
// the caller's memory at the same time, so that the checksum is of the bytes that the caller gets.
uint32_t ReadReceiver::TakeAndSum(int k) const {
  void* const place = blocks_[k].iov_base;
  const uint64_t position = k == 0 ? readReq_->offset() : 0;
  const size_t length = blocks_[k].iov_len;
  if (IsInPayload(*readReq_, *readResp_) || named_[k].iov_base == place) {
    return XorCrc32::ComputeAt(place, position, length);
  }
  return XorCrc32::CopyAt(place, named_[k].iov_base, position, length);
}

bool ReadReceiver::ChecksumFits(int k) const {
  const ReadResponseBlockInfo& info = readResp_->blockinfo(k);
  const uint32_t crc = TakeAndSum(k);
  if (crc == info.crc()) return true;
  GTRACE(Client, ERROR,
         "*** Read: CRC FAILURE on%s block %lld, bad crc %x, expect %x eof(%lld) len(%lld) "
         "isRemote(%lld)",
         info.iscompressed() ? " Compressed" : "", k, crc, info.crc(), readResp_->eof(),
         info.length(), readResp_->isremote());
  return false;
}

bool ReadReceiver::Decompress(int k) const {
  const ReadResponseBlockInfo& info = readResp_->blockinfo(k);
  const uint32_t type = info.has_compressortype() ? info.compressortype() : uint32_t{FCT_LZF};
  const int share = ShareOfPage(readReq_->offset(), readResp_->count(), k);
  // The decompressor fills a whole page. If the range ends within this one, the caller's memory may
  // end there, too.
  char page[BlockSize];
  void* const place = iov_[k].iov_base;
  const bool hasRoom = ShareOfPage(readReq_->offset(), readReq_->count(), k) == BlockSize;
  void* const to = hasRoom ? place : page;
  if (Compressor::Decompress(type, &blocks_[k], 1, to, share) != share) return false;
  if (!hasRoom) memcpy(place, page, share);
  return true;
}

}  // namespace vorl::fs
