#pragma once

#include <compare>
#include <cstdint>

#include "fs/common/arena.h"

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

// Says that a stamp is set, but that this process doesn't know the time: the server puts it in.
inline constexpr TimeAndUniq kPlaceholderStamp{1, 0};

// The stamp that a reader will see when `stamp` is written relative to `parent`.
inline const TimeAndUniq& StampAsRead(const TimeAndUniq& stamp, const TimeAndUniq& parent,
                                      bool storeFullTs) {
  const bool isExplicit = storeFullTs && stamp != kPlaceholderStamp;
  if (isExplicit || !stamp.IsValid()) return stamp;
  return parent.IsValid() ? parent : kPlaceholderStamp;
}

// How one explicit stamp is written relative to the parent's: a time code and a uniquifier code (0
// the parent's, 1 one byte, 2 two bytes, 3 four bytes).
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
  static constexpr uint8_t kHasCompression = 1 << 4;  // among the flags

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
//
// Nearly all fields of a document have the same three stamps, so they share
// them; a node that changes one takes a copy of its own.
class TimeDescriptor {
  enum Which { Create, Update, Delete, NumStamps };
  using Stamps = TimeAndUniq[NumStamps];

 public:
  static constexpr uint32_t kMaxSize = 33;

  // What was found in the last descriptor that was read below the same parent. The next field
  // mostly has the same.
  struct Siblings {
    const Stamps* stamps = nullptr;
    uint8_t kinds = 0;
  };

  explicit TimeDescriptor(Arena* arena) : arena_(arena) {}
  TimeDescriptor(const TimeDescriptor&) = delete;
  TimeDescriptor& operator=(const TimeDescriptor&) = delete;

  Arena* GetArena() const { return arena_; }

  const TimeAndUniq& GetCreateTime() const { return (*stamps_)[Create]; }
  const TimeAndUniq& GetUpdateTime() const { return (*stamps_)[Update]; }
  const TimeAndUniq& GetDeleteTime() const { return (*stamps_)[Delete]; }
  void SetCreateTime(const TimeAndUniq& stamp) { Set(Create, stamp); }
  void SetUpdateTime(const TimeAndUniq& stamp) { Set(Update, stamp); }
  void SetDeleteTime(const TimeAndUniq& stamp) { Set(Delete, stamp); }
  void ResetCreateTime() { Set(Create, {}); }
  void ResetUpdateTime() { Set(Update, {}); }
  void ResetDeleteTime() { Set(Delete, {}); }

  // These mark a stamp as set. The server fills in the time.
  void SetCreateTimeValid() { SetTimesValid(CreateTime); }
  void SetUpdateTimeValid() { SetTimesValid(UpdateTime); }
  void SetDeleteTimeValid() { SetTimesValid(DeleteTime); }
  void SetTimesValid(uint8_t which) {  // `which` is a sum of the constants below, or 0
    if (!IsMarked()) return MarkOwn(which);
    kinds_ |= which;
    stamps_ = &kMarked.at[kinds_];
  }
  enum : uint8_t { CreateTime = 0x01, UpdateTime = 0x04, DeleteTime = 0x10 };

  // Copies all three stamps from a node, which may live in another arena.
  void CopyTimes(const TimeDescriptor& from);

  // Whether the stamps are those that an update gives to a node to delete it: a delete stamp, no
  // create stamp.
  bool MarksDeletion() const { return (kinds_ & 0x33) == 0x10; }

  // The length of the stamps when they are written relative to a parent's stamp. Without full
  // time-stamps every stamp that is set is written as "the parent's".
  uint32_t GetRowColSerializedSize(const TimeAndUniq& parent, bool storeFullTs) const {
    return storeFullTs ? FullSize(parent) : 1;
  }

  // Answers the end, like RootTimeDescriptor::RowColSerialize. Null when the parent's stamp is
  // absent and a stamp would have to be written relative to it, which no reader accepts.
  uint8_t* RowColSerialize(uint8_t* out, const TimeAndUniq& parent, bool storeFullTs) const {
    if (storeFullTs) return WriteFull(out, parent);
    *out = kinds_;
    return out + 1;
  }

  // Answers the end, like RootTimeDescriptor::ParseFromRowCol. Null for malformed bytes.
  const uint8_t* ParseFromRowCol(const uint8_t* p, const TimeAndUniq& parent, Siblings* siblings) {
    if (!siblings->stamps || siblings->kinds != *p) return Parse(p, parent, siblings);
    stamps_ = siblings->stamps;
    kinds_ = *p;
    return p + 1;
  }

 protected:
  Arena* const arena_;  // of the node and of all below it

 private:
  // All combinations of stamps that are absent or placeholders. `kinds_` is the index.
  struct MarkedStamps {
    Stamps at[0x15 + 1] = {};
    constexpr MarkedStamps();
  };
  static const MarkedStamps kMarked;

  bool IsMarked() const { return stamps_ == &kMarked.at[kinds_]; }
  void MarkOwn(uint8_t which);
  void Set(Which which, const TimeAndUniq& stamp);
  Stamps& TakeOwnStamps();
  uint32_t FullSize(const TimeAndUniq& parent) const;
  uint8_t* WriteFull(uint8_t* out, const TimeAndUniq& parent) const;
  const uint8_t* Parse(const uint8_t* p, const TimeAndUniq& parent, Siblings* siblings);

  const Stamps* stamps_ = &kMarked.at[0];
  // Which stamps are set: the byte `kinds` as it is written without full time-stamps.
  uint8_t kinds_ = 0;
  bool ownsStamps_ = false;
};

}  // namespace vorl::fs
