/*
 * Reads rows of messages back into arrays of keys and values. ReadMessageRow first tries a quick
 * reader that accepts just the layout MessageRowWriter produces, walking over the bytes once
 * without building a document. If anything differs, it parses the row again as a full Document and
 * picks the fields by name. So a failure of the quick reader means only that the row isn't plain;
 * the second way decides whether it is invalid. Results may point into the input or the arena, so
 * both have to outlive them.
 */
#include "fs/common/quibra/message_row_reader.h"

#include <cerrno>
#include <cstring>

#include "fs/common/rowfmt/documents/body_compression.h"
#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/size_descriptor.h"

namespace vorl::fs {
namespace {

// One allocation serves both arrays: with 3 messages, places 0 to 2 hold the keys and 3 to 5 the
// values.
void MakeRoom(uint32_t numMsgs, Arena* arena, RowMessages* messages) {
  messages->numMsgs = numMsgs;
  messages->keys =
      static_cast<BinaryValue*>(arena->AllocateAligned(sizeof(BinaryValue) * 2 * numMsgs));
  messages->values = messages->keys + numMsgs;
}

// Reads the fields that are expected in a body. If something else is there, the position stays
// where it was.
class PlainFields {
 public:
  explicit PlainFields(const ByteReader& in) : in_(in) {}

  // Reads the head of a field, up to its value. Answers false if the next field has another type or
  // name.
  bool Field(FIELDTYPE type, char name, uint32_t* valueSize) {
    return Head(type, /*isArrayElement=*/false, valueSize, [name](const uint8_t* p, uint32_t size) {
      uint32_t order, none;
      p = kOrderNumber.Deserialize(p, &order, &none);
      // The order number is read but ignored. Names here have one letter.
      return size == 1 && *p == name ? p + 1 : nullptr;
    });
  }

  // Reads the head of a document in an array.
  bool Element() {
    // The body's length isn't used, for ReadPlainMessage finds the end by the end byte.
    uint32_t size;
    return Head(FIELD_TYPE_DOCUMENT, /*isArrayElement=*/true, &size,
                [](const uint8_t* p, uint32_t) {
                  return ArrayIndexDescriptor().ParseFromRowCol(p, kPlaceholderStamp);
                });
  }

  // Takes the next `size` bytes as a value. If fewer are left, the value's pointer is null.
  template <class Value>
  Value Take(uint32_t size) {
    return {in_.Take(size), size};
  }

  // Looks at the byte only if one is left, and takes it only if it is the end byte.
  bool End() { return in_.Left() && in_.buf[in_.i] == FIELD_TYPE_EOD && in_.Take(1); }

 private:
  // Heads are read without a check for each byte. Near the end of the input they are read from a
  // copy with zeros behind it.
  static constexpr uint32_t Window =
      3 + KeyValueSizeDescriptor::kMaxSize + ArrayIndexDescriptor::kMaxSize + sizeof(uint64_t);
  static constexpr uint8_t StampsOfItsOwn = 0xaa;

  template <class ReadKey>
  bool Head(FIELDTYPE type, bool isArrayElement, uint32_t* valueSize, ReadKey readKey) {
    const uint8_t* start = in_.buf + in_.i;
    if (!in_.Left() || (*start & 0x1f) != type) return false;
    uint8_t copy[Window];
    // From here on `start` may point to the copy, and `p` with it, so their difference is still
    // the length of the head.
    if (in_.Left() < Window) [[unlikely]] {
      memset(copy, 0, Window);
      start = static_cast<const uint8_t*>(memcpy(copy, start, in_.Left()));
    }
    uint32_t nameSize;
    const uint8_t* p = KeyValueSizeDescriptor::Of(type, isArrayElement)
                           .Deserialize(start + 1, &nameSize, valueSize);
    // The writer's stamps, 05, have none of these bits. A field that has one is left to the full
    // parser.
    if (*p++ & StampsOfItsOwn) return false;
    p = readKey(p, nameSize);
    // This also catches a head that ran into the zeros behind the input: if 5 bytes are left and
    // the head took 7, Take fails.
    return p && in_.Take(p - start);
  }

  ByteReader in_;
};

bool ReadPlainMessage(PlainFields* in, BinaryValue* key, BinaryValue* value) {
  uint32_t size;
  if (!in->Element()) return false;
  *key = {nullptr, 0};
  // The key is optional. If the next field isn't "k", the position hasn't moved, and the same
  // bytes are tried as "v".
  if (in->Field(FIELD_TYPE_BINARY, 'k', &size)) {
    *key = in->Take<BinaryValue>(size);
    if (!key->data) return false;
  }
  if (!in->Field(FIELD_TYPE_BINARY, 'v', &size)) return false;
  *value = in->Take<BinaryValue>(size);
  return value->data && in->End();
}

// The fields lie in the order of their names.
bool ReadPlainBody(PlainFields in, Arena* arena, RowMessages* messages) {
  uint32_t size;
  if (!in.Field(FIELD_TYPE_INT8, 'c', &size)) return false;
  // The count is a single byte, so a damaged row can't ask for room for more than 255 messages.
  const uint8_t* const count = in.Take<BinaryValue>(1).data;
  if (!count || !in.Field(FIELD_TYPE_ARRAY, 'm', &size)) return false;
  MakeRoom(*count, arena, messages);
  for (uint32_t i = 0; i < messages->numMsgs; ++i) {
    if (!ReadPlainMessage(&in, &messages->keys[i], &messages->values[i])) return false;
  }
  if (!in.End() || !in.Field(FIELD_TYPE_UTF8, 'p', &size)) return false;
  messages->producer = in.Take<StringValue>(size);
  // Unlike ReadMessageDocument, this insists on a producer.
  return messages->producer.data && in.End();
}

bool Uncompress(ByteReader* body, Arena* arena) {
  RowColCompressionDesc chunks;
  // The descriptor is read from a copy of the reader, because Decompress needs `body` to stand at
  // the descriptor still.
  if (ByteReader descriptor = *body; chunks.Deserialize(&descriptor)) return false;
  auto* const plain = static_cast<uint8_t*>(arena->Allocate(chunks.OutputSize()));
  uint32_t size = 0;
  if (!plain || RowColCompressor::Decompress(body, plain, chunks.OutputSize(), &size)) return false;
  *body = ByteReader(plain, size);
  return true;
}

bool IsBytes(const DocValue* value) {
  return value && (value->type == FIELD_TYPE_BINARY || value->type == FIELD_TYPE_UTF8);
}

}  // namespace

// If this answers false, `messages` may be partly filled and must not be used.
bool ReadPlainMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages) {
  ByteReader in(bytes.data_, bytes.size_);
  Document header(arena, /*isRoot=*/true, /*isArray=*/false);
  // Without full decoding this takes in just the root's head and leaves `in` at the body.
  if (header.ParseFromRowCol(&in, /*fullDecode=*/false)) return false;
  messages->timestamp = header.GetUpdateTime().time_;
  // buf[0] is the row's first byte, wherever the reader stands now.
  if (in.buf[0] & RootTimeDescriptor::kHasCompression && !Uncompress(&in, arena)) return false;
  return ReadPlainBody(PlainFields(in), arena, messages);
}

// Takes the number of messages from the array itself and doesn't look at "c". A missing producer
// is accepted.
int ReadMessageDocument(Document* root, Arena* arena, RowMessages* messages) {
  const Document* const list = root->getArrayDoc(StringRef("m"));
  if (!list) return EINVAL;
  *messages = {.timestamp = static_cast<int64_t>(root->GetUpdateTime().time_)};
  if (const StringValue* producer = root->getString(StringRef("p"))) messages->producer = *producer;
  MakeRoom(list->GetNumChild(), arena, messages);
  for (uint32_t i = 0; i < messages->numMsgs; ++i) {
    const DocKeyValue* const element = list->GetKeyValueAtIndex(i);
    if (!element || element->GetType() != FIELD_TYPE_DOCUMENT) return EINVAL;
    Document* const message = element->GetValue()->GetDocument();
    const DocValue* const key = message->getValue(StringRef("k"));
    const DocValue* const value = message->getValue(StringRef("v"));
    // A key that is null counts as missing, while one of another type, such as a number, makes the
    // row invalid. A value has to be there.
    const bool hasKey = key && key->type != FIELD_TYPE_NULL;
    if (!IsBytes(value) || (hasKey && !IsBytes(key))) return EINVAL;
    messages->keys[i] = {nullptr, 0};
    if (hasKey) key->GetBinaryValue(&messages->keys[i]);
    value->GetBinaryValue(&messages->values[i]);
  }
  return 0;
}

int ReadMessageRow(const StringRef& bytes, Arena* arena, RowMessages* messages) {
  if (ReadPlainMessageRow(bytes, arena, messages)) return 0;
  // This root is in the arena, not on the stack like `header` above, since the results may refer
  // to its contents after the return.
  Document* const root = Document::Alloc(arena, /*isRoot=*/true, /*isArray=*/false);
  // Starts again at the first byte.
  ByteReader in(bytes.data_, bytes.size_);
  if (root->ParseFromRowCol(&in, /*fullDecode=*/true)) return EINVAL;
  return ReadMessageDocument(root, arena, messages);
}

}  // namespace vorl::fs
