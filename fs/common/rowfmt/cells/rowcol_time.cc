/*
 * Compares times and packs them into a descriptor byte and up to three fields. Encode picks a code
 * for each field, for the two times by how near they are to baseTS; ByteSize and DecodeFrom read
 * the codes back with the same size tables. A reader must use the writer's baseTS, or times stored
 * as differences come out shifted.
 */
#include "fs/common/rowfmt/cells/rowcol_time.h"

namespace vorl::fs {
namespace {

// Bytes of each field by its code.
constexpr uint8_t EntryTSSz[] = {0, 0, 4, 8};
constexpr uint8_t CellTSSz[] = {0, 2, 4, 8};
constexpr uint8_t MSUniqSz[] = {0, 1, 2, 4};

// Two bits a field, from bits 4, 2 and 0 up: 0x25 means entry 2, cell 1, uniq 1, so 4 + 2 + 1
// bytes follow.
struct Codes {
  explicit Codes(uint8_t descriptor)
      : entry(descriptor >> 4 & 3), cell(descriptor >> 2 & 3), uniq(descriptor & 3) {}
  uint8_t entry, cell, uniq;
};

// Times lie anywhere in 64 bits, so their differences wrap.
int64_t Minus(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}

template <class T>
bool Fits(int64_t value) {
  return value == static_cast<T>(value);
}

uint8_t* Append(uint8_t* out, uint64_t value, int size) {
  memcpy(out, &value, size);
  return out + size;
}

uint64_t Take(const uint8_t** from, int size) {
  uint64_t value = 0;
  memcpy(&value, *from, size);
  *from += size;
  return value;
}

// Moves the field's sign bit to the top and back: the bytes FE FF become -2. The size must not be
// 0, as the shift would be 64 bits wide.
int64_t TakeSigned(const uint8_t** from, int size) {
  const int unused = 64 - 8 * size;
  return static_cast<int64_t>(Take(from, size) << unused) >> unused;
}

template <class T>
int Compare(T a, T b) {
  return a > b ? 1 : a < b ? -1 : 0;
}

}  // namespace

int RowColTime::CmpEntryTS(const RowColTime& other) const {
  const int order = Compare(entryTS_, other.entryTS_);
  return order ? order : Compare(msUniq_, other.msUniq_);
}

// mergeSeq_ counts only if one of the two lacks an entry time.
int RowColTime::CmpVersion(const RowColTime& other) const {
  if (const int order = Compare(cellTS_, other.cellTS_)) return order;
  if (HasEntryTS() && other.HasEntryTS()) return CmpEntryTS(other);
  return Compare(mergeSeq_, other.mergeSeq_);
}

// Writes at most 21 bytes and returns their number. With base 1000, entry time 990, uniquifier 3
// and cell time 5, the differences are 10 and 995: descriptor 0x25, 8 bytes in all.
int RowColTime::Encode(int64_t baseTS, uint8_t* buffer) const {
  const int64_t entryDelta = Minus(baseTS, entryTS_);
  const int entry = entryTS_ == 0 ? 0 : entryDelta == 0 ? 1 : Fits<int32_t>(entryDelta) ? 2 : 3;
  const int64_t cellDelta = Minus(baseTS, cellTS_);
  const int cell = cellTS_ == entryTS_        ? 0
                   : Fits<int16_t>(cellDelta) ? 1
                   : Fits<int32_t>(cellDelta) ? 2
                                              : 3;
  const int uniq = msUniq_ == 0 ? 0 : msUniq_ < 1 << 8 ? 1 : msUniq_ < 1 << 16 ? 2 : 3;

  uint8_t* out = buffer;
  *out++ = static_cast<uint8_t>(entry << 4 | cell << 2 | uniq);
  out = Append(out, entry == 3 ? entryTS_ : entryDelta, EntryTSSz[entry]);
  out = Append(out, cell == 3 ? cellTS_ : cellDelta, CellTSSz[cell]);
  out = Append(out, msUniq_, MSUniqSz[uniq]);
  return static_cast<int>(out - buffer);
}

int RowColTime::ByteSize(uint8_t descriptor) {
  const Codes codes(descriptor);
  return EntryTSSz[codes.entry] + CellTSSz[codes.cell] + MSUniqSz[codes.uniq];
}

// `fields` must hold ByteSize(descriptor) bytes.
void RowColTime::DecodeFrom(int64_t baseTS, uint8_t descriptor, const uint8_t* fields,
                            int32_t mergeSeq) {
  const Codes codes(descriptor);
  isInitialized_ = true;
  mergeSeq_ = mergeSeq;
  // Has to come before the cell time, which may be a copy of it and lies behind it in the bytes.
  entryTS_ = codes.entry == 0   ? 0
             : codes.entry == 1 ? baseTS
             : codes.entry == 2 ? Minus(baseTS, TakeSigned(&fields, 4))
                                : TakeSigned(&fields, 8);
  cellTS_ = codes.cell == 0   ? entryTS_
            : codes.cell == 3 ? TakeSigned(&fields, 8)
                              : Minus(baseTS, TakeSigned(&fields, CellTSSz[codes.cell]));
  msUniq_ = static_cast<uint32_t>(Take(&fields, MSUniqSz[codes.uniq]));
}

}  // namespace vorl::fs
