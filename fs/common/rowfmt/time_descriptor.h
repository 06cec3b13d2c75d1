#pragma once

#include <compare>
#include <cstdint>

// The version stamps of documents, and their bytes.
//
// Root time descriptor, the first bytes of every serialized document:
//
//   flags     1 byte      bit 0     a time follows
//                         bits 1-2  width of the uniquifier: 0, 1, 2 or 4 bytes
//                         bit 3     the document has deletes
//                         bit 4     the body is compressed
//                         bits 5-7  format version, 0
//   time      6 bytes
//   uniq      as the flags say
//
// Time descriptor, of a document and of every field:
//
//   kinds     1 byte      two bits each for the stamps create, update, delete:
//                         0 absent, 1 the parent's stamp, 2 explicit
//   sizeInfo  2 bytes     only with an explicit stamp: for each stamp three bits
//                         of time code and two bits of uniquifier width
//   stamps                the explicit ones: time, then uniquifier
//
// Time codes: 0 the parent's time; 1, 2, 3 the parent's time + 1, 2, 4 bytes;
// 4 the time itself in 6 bytes; 5, 6, 7 the parent's time - 4, 2, 1 bytes.
// All integers are little-endian.
namespace vorl::fs {

// A version: milliseconds, and what tells two versions of one millisecond apart.
struct TimeAndUniq {
  uint64_t time_ = 0;
  uint32_t uniq_ = 0;

  bool IsValid() const { return time_ != 0 || uniq_ != 0; }

  friend bool operator==(const TimeAndUniq&, const TimeAndUniq&) = default;
  friend auto operator<=>(const TimeAndUniq&, const TimeAndUniq&) = default;
};

// "Set, but the time isn't known here": the server replaces it.
inline constexpr TimeAndUniq kPlaceholderStamp{1, 0};

// How one explicit stamp is written beside a parent's: a time code and a
// uniquifier code (0 the parent's, 1 one byte, 2 two bytes, 3 four bytes).
struct StampCodes {
  uint8_t time = 0;
  uint8_t uniq = 0;

  static StampCodes Choose(const TimeAndUniq& stamp, const TimeAndUniq& parent);
  uint32_t Size() const;
  uint8_t* Write(uint8_t* out, const TimeAndUniq& stamp, const TimeAndUniq& parent) const;
  const uint8_t* Read(const uint8_t* p, const TimeAndUniq& parent, TimeAndUniq* stamp) const;
};

// What a document says about the row that it is part of.
struct RootTimeDescriptor {
  static constexpr uint32_t kMaxSize = 11;

  TimeAndUniq timeStamp_;
  bool hasDeletes_ = false;
  bool hasCompression_ = false;
  uint8_t version_ = 0;

  uint32_t GetRowColSerializedSize() const;

  // Writes at `out`, which has room for kMaxSize bytes; returns the end.
  uint8_t* RowColSerialize(uint8_t* out) const;

  // Reads at `p`, where kMaxSize bytes (and 8 more) can be read whether or not
  // they belong to the input; returns the end. What the flags don't announce
  // stays as it is: a reader that knows the row's version presets it.
  const uint8_t* ParseFromRowCol(const uint8_t* p);

  static bool HasValidTimeDescriptor(uint8_t flags) { return flags & 1; }
};

// When a document, field or element was created, updated and deleted.
// A stamp of {0, 0} is absent.
class TimeDescriptor {
 public:
  static constexpr uint32_t kMaxSize = 33;

  const TimeAndUniq& GetCreateTime() const { return stamps_[Create]; }
  const TimeAndUniq& GetUpdateTime() const { return stamps_[Update]; }
  const TimeAndUniq& GetDeleteTime() const { return stamps_[Delete]; }
  void SetCreateTime(const TimeAndUniq& stamp) { stamps_[Create] = stamp; }
  void SetUpdateTime(const TimeAndUniq& stamp) { stamps_[Update] = stamp; }
  void SetDeleteTime(const TimeAndUniq& stamp) { stamps_[Delete] = stamp; }
  void ResetCreateTime() { stamps_[Create] = {}; }
  void ResetUpdateTime() { stamps_[Update] = {}; }
  void ResetDeleteTime() { stamps_[Delete] = {}; }

  // Marks a stamp as set; the server knows the time.
  void SetCreateTimeValid() { stamps_[Create] = kPlaceholderStamp; }
  void SetUpdateTimeValid() { stamps_[Update] = kPlaceholderStamp; }
  void SetDeleteTimeValid() { stamps_[Delete] = kPlaceholderStamp; }

  // How the stamps are written beside a parent's stamp. Without full
  // time-stamps every stamp that is set becomes "the parent's".
  uint32_t GetRowColSerializedSize(const TimeAndUniq& parent, bool storeFullTs) const;

  // As RootTimeDescriptor's. Null when a stamp would have to be written beside
  // an absent parent's, which no reader accepts.
  uint8_t* RowColSerialize(uint8_t* out, const TimeAndUniq& parent, bool storeFullTs) const;
  const uint8_t* ParseFromRowCol(const uint8_t* p, const TimeAndUniq& parent);

 private:
  enum { Create, Update, Delete, NumStamps };

  TimeAndUniq stamps_[NumStamps];
};

}  // namespace vorl::fs
