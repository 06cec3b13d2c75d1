// Finds the rows in a scan's reply, decompresses them and decodes them.

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/compress/compressor.h"
#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

int32_t* AllocateInts(Arena* arena, int count) {
  return static_cast<int32_t*>(arena->AllocateAligned(count * sizeof(int32_t)));
}

// How many bytes the decompressed rows need; 0 if nothing is compressed. A value that can't be
// decompressed is copied as it is, so each value gets room for the larger of its two sizes.
uint64_t RoomToDecompress(const std::vector<ScannedRow>& rows) {
  uint64_t room = CompressChunkSize;
  bool any = false;
  for (const ScannedRow& row : rows) {
    room += row.keyLength;
    const char* next = row.data + row.keyLength;
    for (int f = 0; f < row.families; ++f) {
      const StringRef value(next, row.fLengths[f]);
      bool compressed = false;
      uint32_t size = 0;
      if (Document::ComputeSizePostUncompression(value, &compressed, &size) != 0) size = 0;
      any |= compressed;
      room += std::max<uint64_t>(size, value.size_);
      next += value.size_;
    }
  }
  return any ? room : 0;
}

int DecompressRows(Scanner::BufferInfo* buffer) {
  const uint64_t room = RoomToDecompress(buffer->rows_);
  if (room == 0) return 0;
  // These sizes stand in the rows themselves, and may be far too large.
  std::unique_ptr<char[]> plain(room <= INT32_MAX ? new (std::nothrow) char[room] : nullptr);
  if (!plain) return ENOMEM;

  char* out = plain.get();
  for (ScannedRow& row : buffer->rows_) {
    const char* in = std::exchange(row.data, out);
    out = std::copy_n(in, row.keyLength, out);
    in += row.keyLength;
    for (int f = 0; f < row.families; ++f) {
      const StringRef value(in, row.fLengths[f]);
      if (value.empty()) continue;  // the row has nothing in this family
      uint32_t used = 0;
      if (const int err = Document::DecompressSerializedDoc(value, reinterpret_cast<uint8_t*>(out),
                                                            plain.get() + room - out, &used)) {
        row.err = err;
        used = value.view().copy(out, value.size_);
      }
      row.fLengths[f] = used;
      in += value.size_;
      out += used;
    }
    row.rowLength = out - row.data - row.keyLength;
  }
  buffer->buffer_ = std::move(plain);
  return 0;
}

}  // namespace

// The caller has checked that the reply fits its payload.
int Scanner::PopulateFetchedRows(const ScanResponse& resp, BufferInfo* buffer,
                                 RowDecoder decoder) const {
  buffer->rows_.reserve(resp.rows_size());
  char* next = buffer->buffer_.get();
  for (const ScanRow& told : resp.rows()) {
    ScannedRow& row = buffer->rows_.emplace_back();
    row.data = next;
    row.keyLength = told.keylength();
    row.families = told.values_size();
    row.fIds = AllocateInts(&buffer->scratchMem_, row.families);
    row.fLengths = AllocateInts(&buffer->scratchMem_, row.families);
    for (int f = 0; f < row.families; ++f) {
      row.fIds[f] = told.values(f).id();
      row.fLengths[f] = told.values(f).length();
      row.rowLength += told.values(f).length();
    }
    next += row.keyLength + row.rowLength;
  }
  // Decompresses before the decoder runs, because its results point into the rows.
  if (shouldDecompress_ && inode_->table().quibra()) {
    if (const int err = DecompressRows(buffer)) return err;
  }
  for (ScannedRow& row : buffer->rows_) {
    if (decoder && !row.err) row.err = decoder(inode_, &buffer->scratchMem_, &row);
  }
  buffer->totalMemUsage_ = buffer->size_ + buffer->scratchMem_.blocksMemSz();
  return 0;
}

}  // namespace vorl::fs
