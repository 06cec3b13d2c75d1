#include "fs/common/rowfmt/documents/time_descriptor.h"

#include <iterator>

#include "fs/common/rowfmt/byte_cursor.h"

namespace vorl::fs {
namespace {

constexpr uint8_t kAbsoluteTime = 4;
constexpr uint64_t kMaxTime = (uint64_t{1} << 48) - 1;  // 6 bytes

// Numbers of bytes, by time code and by uniquifier code.
constexpr uint8_t kTimeWidth[8] = {0, 1, 2, 4, 6, 4, 2, 1};
constexpr uint8_t kUniqWidth[4] = {0, 1, 2, 4};

enum Kind { Absent, SameAsParent, Explicit };

uint8_t UniqCode(uint32_t uniq) {
  return uniq < 256 ? 1 : uniq < 65536 ? 2 : 3;
}

uint8_t TimeCode(uint64_t time, uint64_t parent) {
  if (time == parent) return 0;
  const bool later = time > parent;
  const uint64_t distance = later ? time - parent : parent - time;
  if (distance > UINT32_MAX) return kAbsoluteTime;
  const uint8_t width = distance < 256 ? 1 : distance < 65536 ? 2 : 3;
  return later ? width : 8 - width;
}

Kind KindOf(const TimeAndUniq& stamp, const TimeAndUniq& parent) {
  if (!stamp.IsValid()) return Absent;
  if (stamp == parent || stamp == kPlaceholderStamp) return SameAsParent;
  return Explicit;
}

}  // namespace

StampCodes StampCodes::Choose(const TimeAndUniq& stamp, const TimeAndUniq& parent) {
  if (stamp == kPlaceholderStamp) return {};
  return {TimeCode(stamp.time_, parent.time_),
          stamp.uniq_ == parent.uniq_ ? uint8_t{0} : UniqCode(stamp.uniq_)};
}

uint32_t StampCodes::Size() const {
  return kTimeWidth[time] + kUniqWidth[uniq];
}

uint8_t* StampCodes::Write(uint8_t* out, const TimeAndUniq& stamp,
                           const TimeAndUniq& parent) const {
  const uint64_t value = time == kAbsoluteTime  ? stamp.time_
                         : time < kAbsoluteTime ? stamp.time_ - parent.time_
                                                : parent.time_ - stamp.time_;
  out = StoreUint(out, value, kTimeWidth[time]);
  return StoreUint(out, stamp.uniq_, kUniqWidth[uniq]);
}

const uint8_t* StampCodes::Read(const uint8_t* p, const TimeAndUniq& parent,
                                TimeAndUniq* stamp) const {
  const uint64_t value = LoadUint(p, kTimeWidth[time]);
  p += kTimeWidth[time];
  stamp->time_ = time == kAbsoluteTime  ? value
                 : time < kAbsoluteTime ? parent.time_ + value
                                        : parent.time_ - value;
  // In malformed bytes, the time may lie before 0. Then it is cut to the 6 bytes that will be
  // written, so that it comes back as it was. This is no error: to a reader that doesn't know the
  // row's version, a valid element key may look the same.
  if (time > kAbsoluteTime && value > parent.time_) stamp->time_ &= kMaxTime;
  stamp->uniq_ = uniq ? static_cast<uint32_t>(LoadUint(p, kUniqWidth[uniq])) : parent.uniq_;
  return p + kUniqWidth[uniq];
}

uint32_t RootTimeDescriptor::GetRowColSerializedSize() const {
  return 1 + (timeStamp_.time_ ? 6 : 0) +
         (timeStamp_.uniq_ ? kUniqWidth[UniqCode(timeStamp_.uniq_)] : 0);
}

uint8_t* RootTimeDescriptor::RowColSerialize(uint8_t* out) const {
  const uint8_t uniqCode = timeStamp_.uniq_ ? UniqCode(timeStamp_.uniq_) : 0;
  *out++ = (timeStamp_.time_ != 0) | uniqCode << 1 | hasDeletes_ << 3 | hasCompression_ << 4 |
           version_ << 5;
  if (timeStamp_.time_) out = StoreUint(out, timeStamp_.time_, 6);
  return StoreUint(out, timeStamp_.uniq_, kUniqWidth[uniqCode]);
}

const uint8_t* RootTimeDescriptor::ParseFromRowCol(const uint8_t* p) {
  const uint8_t flags = *p++;
  if (HasValidTimeDescriptor(flags)) {
    timeStamp_.time_ = LoadUint(p, 6);
    p += 6;
  }
  if (const uint8_t width = kUniqWidth[flags >> 1 & 3]) {
    timeStamp_.uniq_ = static_cast<uint32_t>(LoadUint(p, width));
    p += width;
  }
  hasDeletes_ = flags >> 3 & 1;
  hasCompression_ = flags >> 4 & 1;
  version_ = flags >> 5;
  return p;
}

constexpr TimeDescriptor::MarkedStamps::MarkedStamps() {
  for (size_t kinds = 0; kinds < std::size(at); ++kinds) {
    for (int i = 0; i < NumStamps; ++i) {
      if (kinds >> 2 * i & 1) at[kinds][i] = kPlaceholderStamp;
    }
  }
}
constinit const TimeDescriptor::MarkedStamps TimeDescriptor::kMarked;

TimeDescriptor::Stamps& TimeDescriptor::TakeOwnStamps() {
  auto* own = static_cast<Stamps*>(arena_->AllocateAligned(sizeof(Stamps)));
  memcpy(own, stamps_, sizeof(Stamps));
  stamps_ = own;
  ownsStamps_ = true;
  return *own;
}

void TimeDescriptor::Set(Which which, const TimeAndUniq& stamp) {
  if ((*stamps_)[which] == stamp) return;
  const bool wasMarked = IsMarked();
  kinds_ = (kinds_ & ~(3 << 2 * which)) | (stamp.IsValid() ? SameAsParent : Absent) << 2 * which;
  if (wasMarked && (stamp == kPlaceholderStamp || !stamp.IsValid())) {
    stamps_ = &kMarked.at[kinds_];
    return;
  }
  Stamps& own = ownsStamps_ ? const_cast<Stamps&>(*stamps_) : TakeOwnStamps();
  own[which] = stamp;
}

void TimeDescriptor::MarkOwn(uint8_t which) {
  for (int i = 0; i < NumStamps; ++i) {
    if (which >> 2 * i & 1) Set(static_cast<Which>(i), kPlaceholderStamp);
  }
}

void TimeDescriptor::CopyTimes(const TimeDescriptor& from) {
  kinds_ = from.kinds_;
  stamps_ = from.stamps_;
  ownsStamps_ = false;
  if (!IsMarked()) TakeOwnStamps();
}

uint32_t TimeDescriptor::FullSize(const TimeAndUniq& parent) const {
  uint32_t size = 0;
  for (const TimeAndUniq& stamp : *stamps_) {
    if (KindOf(stamp, parent) == Explicit) size += StampCodes::Choose(stamp, parent).Size();
  }
  return size ? 1 + 2 + size : 1;  // `size` is 0 only if no stamp is explicit
}

uint8_t* TimeDescriptor::WriteFull(uint8_t* out, const TimeAndUniq& parent) const {
  uint8_t kinds = 0;
  uint16_t sizeInfo = 0;
  uint8_t* end = out + 3;
  for (int i = 0; i < NumStamps; ++i) {
    const TimeAndUniq& stamp = (*stamps_)[i];
    const Kind kind = KindOf(stamp, parent);
    kinds |= kind << 2 * i;
    if (kind != Explicit) continue;
    if (!parent.IsValid()) return nullptr;
    const StampCodes codes = StampCodes::Choose(stamp, parent);
    sizeInfo |= (codes.time | codes.uniq << 3) << 5 * i;
    end = codes.Write(end, stamp, parent);
  }
  out[0] = kinds;
  if (!sizeInfo) return out + 1;
  memcpy(out + 1, &sizeInfo, sizeof(sizeInfo));
  return end;
}

const uint8_t* TimeDescriptor::Parse(const uint8_t* p, const TimeAndUniq& parent,
                                     Siblings* siblings) {
  const uint8_t wireKinds = *p++;
  const auto kindOf = [&](int i) { return wireKinds >> 2 * i & 3; };
  kinds_ = 0;
  bool anyExplicit = false;
  for (int i = 0; i < NumStamps; ++i) {
    kinds_ |= (kindOf(i) == SameAsParent) << 2 * i;
    anyExplicit |= kindOf(i) == Explicit;
  }
  stamps_ = &kMarked.at[kinds_];
  ownsStamps_ = false;
  if (anyExplicit && !parent.IsValid()) return nullptr;
  if (anyExplicit || (kinds_ && parent.IsValid() && parent != kPlaceholderStamp)) {
    Stamps& own = TakeOwnStamps();
    const auto sizeInfo = static_cast<uint16_t>(LoadUint(p, anyExplicit ? 2 : 0));
    if (anyExplicit) p += 2;
    for (int i = 0; i < NumStamps; ++i) {
      const int bits = sizeInfo >> 5 * i;
      const StampCodes codes{uint8_t(bits & 7), uint8_t(bits >> 3 & 3)};
      if (kindOf(i) == SameAsParent) own[i] = parent;
      if (kindOf(i) == Explicit) p = codes.Read(p, parent, &own[i]);
    }
  }
  kinds_ = 0;
  for (int i = 0; i < NumStamps; ++i) {
    kinds_ |= ((*stamps_)[i].IsValid() ? SameAsParent : Absent) << 2 * i;
  }
  if (!anyExplicit && kinds_ == wireKinds) {
    ownsStamps_ = false;
    *siblings = {stamps_, kinds_};
  }
  return p;
}

}  // namespace vorl::fs
