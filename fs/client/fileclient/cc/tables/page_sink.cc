#include "fs/client/fileclient/cc/tables/page_sink.h"

#include <algorithm>
#include <cstring>

#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr size_t PageSize = BlockSize;

}  // namespace

PageSink::~PageSink() {
  FreeRegIov(pages_.data(), pages_.size());
}

void PageSink::AddBytes(const void* bytes, size_t length) {
  const char* from = static_cast<const char*>(bytes);
  while (length > 0) {
    if (size_ % PageSize == 0) {
      AllocRegIov(&pages_.emplace_back(), 1);
      pages_.back().iov_len = 0;
    }
    iovec& page = pages_.back();
    const size_t part = std::min(length, PageSize - page.iov_len);
    if (from) {
      memcpy(static_cast<char*>(page.iov_base) + page.iov_len, from, part);
      from += part;
    }
    page.iov_len += part;
    size_ += part;
    length -= part;
  }
}

template <class Visit>
void PageSink::ForEachPiece(size_t start, size_t end, Visit visit) const {
  while (start < end) {
    const size_t offset = start % PageSize, part = std::min(end - start, PageSize - offset);
    visit(static_cast<char*>(pages_[start / PageSize].iov_base) + offset, part);
    start += part;
  }
}

std::vector<iovec> PageSink::Slice(size_t start, size_t end) const {
  std::vector<iovec> pieces;
  ForEachPiece(start, end, [&](char* bytes, size_t length) { pieces.push_back({bytes, length}); });
  return pieces;
}

std::string PageSink::Copy(size_t start, size_t end) const {
  std::string copy;
  ForEachPiece(start, end, [&](char* bytes, size_t length) { copy.append(bytes, length); });
  return copy;
}

uint32_t PageSink::ComputeCRC(size_t start) const {
  uint32_t crc = 0;
  size_t position = 0;
  ForEachPiece(start, size_, [&](char* bytes, size_t length) {
    crc ^= XorCrc32::ComputeAt(bytes, position, length);
    position += length;
  });
  return crc;
}

}  // namespace vorl::fs
