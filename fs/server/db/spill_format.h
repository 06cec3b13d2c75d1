#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

// A spill: sorted rows of one tablet, in a file that table servers adopt as it is. All integers are
// little-endian; the bytes between the areas are never written.
//
//   0        header       SpillHeader
//   12       key index    ldb/table_builder.h: for each row its key and its key entry
//            entry        SpillMapEntry, without `Bloom` and `Usage`
//            bloom        in a sorted bucket only
//   512 KiB  families     for each the values that aren't inlined, back to back
//
// If the four areas in front of the families may need more than 512 KiB, the families begin at the
// next multiple of 64 KiB. A compressed family begins at a multiple of 64 KiB, and so does the one
// behind it. A further spill may share the file: its header then lies at a multiple of 8 KiB in the
// first 512 KiB, and its families behind those of the other spills.
//
// A key entry of version 2:
//
//   descriptor     4 + 12 * nFam bytes   SpillKeyEntryDesc
//   inline area    inlineBufLen bytes
//   row indexes    a length of 4 bytes for each value that has one, then the records
//   row meta info  if the entry says `HasRowMetaInfo`: a length for each value, then
//                  the records
//
// A row index is a length of 4 bytes, a RowIndexHeader of that length, and a block
// (ldb/block_builder.h) of RowIndexEntry. Row meta info is a RowMetaInfo whose base row time counts
// back from the entry's `BaseTime`, and whose other times count back from the base row time;
// differences of 0 are left out.
//
// A key entry of version 0 is a SpillKeyEntry. It has neither row indexes nor row meta info.
namespace vorl::fs {

inline constexpr uint32_t SpillHeaderMagic = 0x4C495053;  // "SPIL"
inline constexpr uint32_t MaxSpillMapEntrySize = 2016;
inline constexpr uint32_t SpillBlockSize = 8192;
inline constexpr uint32_t SpillClusterSize = 65536;
inline constexpr uint32_t SpillFamilyDataOffset = 512 << 10;
inline constexpr uint32_t MaxSharedSpillFileSize = 4 << 20;

inline constexpr uint32_t SpillBloomSize = 1000;  // in an entry; a sorted bucket's may be longer
inline constexpr uint32_t MaxSpillBloomSize = 512 << 10;

// Stands in place of a container's number: for the container of the segment, or of the sorted
// bucket itself.
inline constexpr uint32_t LocalCid = 0xFFFFFFFF;
// If the key of a record in a spill map has this bit, the record holds the extension of a spill's
// entry.
inline constexpr uint32_t SpillMapExtnBit = 0x80000000;

struct SpillHeader {
  uint32_t magic = SpillHeaderMagic;
  uint32_t keyIndexLength = 0;
  uint32_t spillIndex : 8 = 0;  // the low bits of its number in the segment
  uint32_t smeSize : 16 = 0;
  uint32_t unused : 8 = 0;
};
static_assert(sizeof(SpillHeader) == 12);

struct SpillKeyEntryDesc {
  static constexpr uint32_t MaxValues = 64;
  static constexpr uint32_t MaxInlineSize = 160;
  static constexpr uint32_t MaxFamilyId = (1 << 30) - 1;

  struct FamilyValue {
    uint32_t id : 30;
    uint32_t hasRowIndex : 1;
    uint32_t inlined : 1;
    uint32_t offset;  // in the inline area, or in the family's region
    uint32_t length;
  };

  static constexpr size_t SizeWith(uint32_t nFam) { return 4 + sizeof(FamilyValue) * nFam; }
  // The size with which it is stored: only with the values in use.
  size_t Size() const { return SizeWith(nFam); }

  uint32_t nFam : 10;
  uint32_t inlineBufLen : 10;
  uint32_t unused : 12;
  FamilyValue values[MaxValues];
};
static_assert(sizeof(SpillKeyEntryDesc) == 772);

// A piece of the file that is to be written. Its bytes belong to the writer that has made it.
struct SpillWriteRegion {
  // Sets bytes that must not be compressed.
  void Init(uint64_t at, uint32_t length, const iovec* vectors, uint32_t count) {
    *this = {.offset = at, .len = length, .iovs = vectors, .numIov = count};
    markCompressFailed = true;
  }
  void InitZeroLen(bool flush, bool done) { *this = {.needFlush = flush, .writeDone = done}; }

  uint64_t offset = 0;
  uint32_t len = 0;     // 0: it only carries flags
  uint32_t padLen = 0;  // bytes behind it that stay unwritten
  const iovec* iovs = nullptr;
  uint32_t numIov = 0;
  bool canCompress = false;
  bool markCompressFailed = false;
  bool needFlush = false;      // see SpillWriter::AddSpillUsageNumBlocks
  bool writeDone = false;      // this is the last region
  uint8_t compressorType = 0;  // with canCompress
};

}  // namespace vorl::fs
