#include "testing/cluster/files/open_writes.h"

namespace vorl::fs::standin {
namespace {

// How many bytes of the payload are compared to recognise a copy. Checksums alone tell too little:
// any page full of one letter has the checksum 0.
constexpr size_t SampleLen = 256;

}  // namespace

OpenWrites::Write::Write(const WriteFileRequest& request, const std::string& payload)
    : fid_(request.fid()),
      offset_(request.offset()),
      count_(request.count()),
      sample_(payload, 0, SampleLen) {
  blocks_.reserve(3 * request.blockinfo().size());
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    const uint32_t place = block.shmiov().empty() ? 0 : block.shmiov(0).base();
    blocks_.insert(blocks_.end(), {block.length(), block.crc(), place});
  }
}

bool OpenWrites::Write::Overlaps(const Write& other) const {
  return fid_ == other.fid_ && offset_ < other.offset_ + other.count_ &&
         other.offset_ < offset_ + count_;
}

bool OpenWrites::Write::IsCopyOf(const Write& other) const {
  return offset_ == other.offset_ && count_ == other.count_ && blocks_ == other.blocks_ &&
         (sample_.empty() || other.sample_.empty() || sample_ == other.sample_);
}

std::shared_ptr<OpenWrites::Write> OpenWrites::Begin(const WriteFileRequest& request,
                                                     const std::string& payload, bool* collides) {
  auto write = std::make_shared<Write>(request, payload);
  std::lock_guard<std::mutex> hold(mtx_);
  std::erase_if(writes_, [](const auto& other) { return other.expired(); });
  *collides = false;
  for (const std::weak_ptr<Write>& known : writes_) {
    const std::shared_ptr<Write> other = known.lock();
    if (!other || !write->Overlaps(*other)) continue;
    if (write->IsCopyOf(*other)) {
      *collides = false;
      other->resent_ = true;
      return other;
    }
    *collides |= !other->resent_;
  }
  writes_.push_back(write);
  return write;
}

bool OpenWrites::ApplyOnce(Write* write, const std::function<bool()>& apply) {
  std::lock_guard<std::mutex> holdWrite(write->mtx_);
  if (write->happened_) return true;
  if (!apply()) return false;
  write->happened_ = true;
  std::lock_guard<std::mutex> hold(mtx_);
  std::erase_if(writes_, [write](const auto& other) { return other.lock().get() == write; });
  return true;
}

}  // namespace vorl::fs::standin
