// The printed form of documents, for people who look for a fault.
#include <algorithm>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>

#include "fs/common/rowfmt/documents/document.h"

namespace vorl::fs {
namespace {

// The room that must be left before a document or field is printed: enough for all of its own text
// except long names, which are cut.
constexpr uint32_t kRoomToBegin = 512;
constexpr uint32_t kRoomToGoOn = 128;  // the room that must be left before each child

// Appends text to a buffer, and cuts it at the buffer's end.
class TextWriter {
 public:
  TextWriter(char* buffer, uint32_t length, uint32_t* offset)
      : buffer_(buffer), length_(length), offset_(offset) {}

  // The first test keeps the unsigned subtraction from wrapping when the offset is past the end.
  bool HasRoom(uint32_t wanted) const { return *offset_ < length_ && length_ - *offset_ >= wanted; }

  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) {
    if (!HasRoom(1)) return;
    va_list args;
    va_start(args, format);
    // vsnprintf returns the length of the uncut text, so the offset moves by at most what fitted.
    // With 10 bytes left and 25 wanted it moves by 9 and stays on the final NUL; later calls then
    // add nothing. A negative result, an error, counts as 0.
    const int wanted = vsnprintf(buffer_ + *offset_, length_ - *offset_, format, args);
    va_end(args);
    *offset_ += std::min<uint32_t>(std::max(wanted, 0), length_ - *offset_ - 1);
  }

  void PrintStamp(const char* name, const TimeAndUniq& stamp) {
    // Both parts are in hex without padding: {0x1F, 2} gives 1f.2.
    Print("%s:%" PRIx64 ".%" PRIx32, name, stamp.time_, stamp.uniq_);
  }

 private:
  char* const buffer_;
  const uint32_t length_;
  // Belongs to the caller. Nested ToString calls make their own writers on the same offset, so
  // each goes on where the last one stopped.
  uint32_t* const offset_;
};

void PrintKey(TextWriter* out, const DocKeyValue& field, bool detail) {
  if (!field.IsArrayElement()) {
    // The name is printed by length, not up to a NUL. printf takes that length as an int and would
    // ignore a negative one, hence the limit.
    const int length = static_cast<int>(std::min<uint32_t>(field.GetKeyLen(), INT32_MAX));
    out->Print("order %u, key:%.*s, ", field.getOrderOfField(), length, field.GetKey());
    return;
  }
  const ArrayIndexDescriptor& key = *field.GetArrayIndexDescriptor();
  if (!detail || key.type_ != ArrayIndexTypeAssociative) return;
  out->Print("arrayindex type:%u, ", key.type_);
  out->PrintStamp("time", key.index_);
  uint32_t position;
  // Takes the first four bytes as one number, whatever uniqSize_ says. On a little-endian machine
  // the bytes 1, 2, 0, 0 print as 201.
  memcpy(&position, key.uniq_, sizeof(position));
  out->Print(" uniqsize:%u, uniq %x ", key.uniqSize_, position);
}

// Texts and bytes are not shown: they may be long, or secret.
void PrintValue(TextWriter* out, const DocValue& value) {
  const DocValue::Storage& v = value.value;
  switch (value.type) {
    case FIELD_TYPE_NULL:
      return out->Print("value:NULL ");
    case FIELD_TYPE_BOOL:
      return out->Print("value: %u", v.v_bool);
    case FIELD_TYPE_UTF8:
      return out->Print("value:strsize %u, ", v.v_utf8.len);
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      return out->Print("value: %" PRId64 " ", value.INT64Value());
    case FIELD_TYPE_TIMESTAMP:
      return out->Print("value: %" PRId64 " ", v.v_timestamp);
    case FIELD_TYPE_FLOAT:
    case FIELD_TYPE_DOUBLE:
      // %f writes out all digits before the point, over 300 for the largest doubles. kRoomToBegin
      // has to cover that.
      return out->Print("value: %f ", value.DoubleValue());
    case FIELD_TYPE_DECIMAL:
      return out->Print("value: decimal precision %d, scale %d, len %d ", v.v_decimal->precision,
                        v.v_decimal->scale, v.v_decimal->len);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_INTERVAL:
      return out->Print("value: %" PRIx64 " ", v.v_interval);
    case FIELD_TYPE_BINARY:
      return out->Print("value:binary size %u, ", v.v_binary.len);
    default:
      printf("Invalid type (%u) in the json document\n", value.type);
  }
}

}  // namespace

// Appends at *offset, which the caller must have set. With fewer than 512 bytes left it writes
// nothing, not even a NUL, and leaves the offset alone.
void DocKeyValue::ToString(char* buffer, uint32_t length, uint32_t* offset, bool detail) const {
  TextWriter out(buffer, length, offset);
  if (!out.HasRoom(kRoomToBegin)) return;
  if (detail) {
    out.PrintStamp("ct", GetCreateTime());
    out.PrintStamp(", ut", GetUpdateTime());
    out.PrintStamp(", dt", GetDeleteTime());
    out.Print(", ");
  }
  out.Print("type %u, keysize %u, valuesize %u, ", GetType(), keySize_, valueSize_);
  PrintKey(&out, *this, detail);
  if (value_ && value_->IsDocument()) {
    // Document::ToString calls back here for each child, so the two recurse together down the
    // tree.
    value_->GetDocument()->ToString(buffer, length, offset, detail);
  } else {
    PrintValue(&out, value_ ? *value_ : DocValue());
  }
}

void DocKeyValue::printOrder() const {
  // Only the first character of the name is shown. An empty name prints a NUL character, and key_
  // isn't read.
  if (!isArrayElement_) printf(" (%c/%u %u)", keySize_ ? *key_ : '\0', keySize_, orderOfField_);
}

void Document::ToString(char* buffer, uint32_t length, uint32_t* offset, bool detail) const {
  TextWriter out(buffer, length, offset);
  if (!out.HasRoom(kRoomToBegin)) return;
  // Only the root prints its own stamps; for a nested document, the field that holds it has
  // printed them already.
  if (isRoot_ && detail) {
    out.Print("hasDeletes %u, ", HasDeletes());
    out.PrintStamp("rowts", GetRowTs());
    out.PrintStamp(", ct", GetCreateTime());
    out.PrintStamp(", ut", GetUpdateTime());
    out.PrintStamp(": dt", GetDeleteTime());
    out.Print(", ");
  }
  if (!isFullyDecoded_) {
    out.Print("not fully encoded, bufLen %u, bufOffset %u\n", docInfo_.partial.bufLen_,
              docInfo_.partial.bufOffset_);
    return;
  }
  out.Print("numchild %u :  { ", GetNumChild());
  for (uint32_t i = 0; i < GetNumChild(); ++i) {
    // Leaves without the closing brace. A child needs 512 bytes, so with 128 to 511 left the loop
    // still runs but adds only separators: from 300 bytes, a line break and a comma leave 297.
    if (!out.HasRoom(kRoomToGoOn)) return;
    const DocKeyValue* child = GetKeyValueAtIndex(i);
    if (!child) continue;
    out.Print("\n");
    child->ToString(buffer, length, offset, detail);
    if (i + 1 < GetNumChild()) out.Print(", ");
  }
  out.Print(isRoot_ ? " }\n" : " }");
}

void Document::print(bool detail) {
  // Longer documents are cut to 3999 characters and the NUL.
  char text[4000] = "";
  uint32_t length = 0;
  ToString(text, sizeof(text), &length, detail);
  fputs(text, stdout);
}

// Lists the direct children only; those inside nested documents are left out.
void Document::printChildOrder() const {
  for (uint32_t i = 0; i < GetNumChild(); ++i) {
    if (const DocKeyValue* child = GetKeyValueAtIndex(i)) child->printOrder();
  }
}

}  // namespace vorl::fs
