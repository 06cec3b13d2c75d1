#pragma once

#include <cstdint>
#include <cstring>

// The cell stream: one column family of one row of a binary table.
//
//   base time        0x16, 8 bytes; only in the compact form
//   family deletes   token, time; each deletes cells of the whole family
//   map start        0x84; only when columns follow
//   columns          in the order of their names, for each:
//     nameLen        2 bytes
//     name
//     values         deletes first, then data, newest first:
//       token        type in bits 0-6; bit 7: the last value of the column
//       time
//       payload      as the type says; see RowColValType
//
// There is no end mark and no count. When no column follows, the last family
// delete has bit 7 set. All integers are little-endian.
//
// A raw time is the cell timestamp in 8 bytes. A compact time is relative to the
// base time, which is greater than 0: a descriptor byte, then the entry time,
// the cell timestamp and the uniquifier, each as its code in the descriptor says:
//
//   bits   field        0            1               2               3
//   4-5    entry time   0            base            base - 4 bytes  8 bytes
//   2-3    cell         entry time   base - 2 bytes  base - 4 bytes  8 bytes
//   0-1    uniquifier   0            1 byte          2 bytes         4 bytes
namespace vorl::fs {

enum RowColValType : uint8_t {
  kRowColDeleteAll = 1,       // the versions up to this one
  kRowColMap = 4,             // no time
  kRowColExternalFile = 8,    // container, inode and uniquifier, 4 bytes each
  kRowColBinary8 = 16,        // length in 1 byte, data
  kRowColBinary16 = 17,       // length in 2 bytes, data
  kRowColBinary32 = 18,       // length in 4 bytes, data
  kRowColDeleteExact = 20,    // the version with just this timestamp
  kRowColBaseTS = 22,         // no time
  kRowColLastValue = 1 << 7,  // the flag beside the type
};

// The cell timestamp of a put that gives none.
inline constexpr int64_t kRowColDefaultVersion = INT64_MAX;

// When a value or a delete was written.
struct RowColTime {
  static constexpr int kMaxBufSz = 21;  // the most bytes that a compact time takes

  int64_t entryTS_ = 0;   // when the server stored it; 0 when not known
  int64_t cellTS_ = 0;    // the version, as users see it
  uint32_t msUniq_ = 0;   // tells entries of one millisecond apart
  int32_t mergeSeq_ = 0;  // the number of the merged input that it comes from
  bool isInitialized_ = false;

  static RowColTime OfCell(int64_t cellTS) { return {.cellTS_ = cellTS, .isInitialized_ = true}; }

  bool HasEntryTS() const { return entryTS_ != 0; }

  // Positive when this one is newer, 0 for the same.
  int CmpEntryTS(const RowColTime& other) const;
  int CmpVersion(const RowColTime& other) const;

  // Writes the compact form. `buffer` has room for kMaxBufSz bytes; answers how many it took.
  int Encode(int64_t baseTS, uint8_t* buffer) const;

  // ByteSize tells how many bytes follow a descriptor. DecodeFrom reads them; the caller has
  // checked that they are all there.
  static int ByteSize(uint8_t descriptor);
  void DecodeFrom(int64_t baseTS, uint8_t descriptor, const uint8_t* fields, int32_t mergeSeq);
};

// Which form the times of a stream have, and how its tokens are written with it.
struct RowColTimeForm {
  int64_t baseTS = 0;  // 0: raw

  // Writes a token and its time. `out` has room for kMaxTokenSz bytes; answers the end of what was
  // written.
  static constexpr int kMaxTokenSz = 1 + RowColTime::kMaxBufSz;
  uint8_t* WriteToken(uint8_t* out, RowColValType type, bool isLast, const RowColTime& time) const {
    *out++ = type | (isLast ? kRowColLastValue : 0);
    if (baseTS > 0) return out + time.Encode(baseTS, out);
    memcpy(out, &time.cellTS_, sizeof(time.cellTS_));
    return out + sizeof(time.cellTS_);
  }

  // Writes the beginning of a stream, which is empty in the raw form.
  static constexpr int kMaxStartSz = 1 + sizeof(baseTS);
  uint8_t* WriteStart(uint8_t* out) const {
    if (baseTS <= 0) return out;
    *out++ = kRowColBaseTS;
    memcpy(out, &baseTS, sizeof(baseTS));
    return out + sizeof(baseTS);
  }
};

}  // namespace vorl::fs
