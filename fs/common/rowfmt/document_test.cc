/*
 * Compares the bytes of small serialized documents with the exact ones expected, and parses one of
 * them back.
 */
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "fs/common/rowfmt/document_context.h"

namespace vorl::fs {
namespace {

std::string Bytes(std::initializer_list<int> bytes) {
  return std::string(bytes.begin(), bytes.end());
}

// Also checks that the size computed in advance equals the number of bytes really written.
std::string Write(Document* doc, bool storeFullTs = false) {
  std::string out;
  ByteWriter writer(
      [](void* to, const uint8_t* p, uint64_t n) {
        static_cast<std::string*>(to)->append(reinterpret_cast<const char*>(p), n);
      },
      &out);
  EXPECT_EQ(doc->RowColSerialize(&writer, storeFullTs), 0);
  EXPECT_EQ(doc->GetRowColSerializedSize(storeFullTs), out.size());
  return out;
}

TEST(Document, Empty) {
  Arena arena;
  // Two descriptor bytes of the header, then the end mark.
  EXPECT_EQ(Write(Document::Alloc(&arena, true, false)), Bytes({0, 0, 0}));
}

TEST(Document, OneField) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  DocKeyValue* a = DocKeyValue::AllocWithValue(&arena, false);
  a->GetValue()->SetInt32(5);
  a->SetKeyValue("a", 1, a->GetValue());
  a->SetCreateTimeValid();
  a->SetUpdateTimeValid();
  doc->AppendElement(a, true);
  const std::string bytes = Write(doc);
  // 0, 0 is the header; 6 the type; 1, 5, 0 the descriptors for sizes, times and order; then the
  // name, 5 in four bytes and the end mark.
  EXPECT_EQ(bytes, Bytes({0, 0, 6, 1, 5, 0, 'a', 5, 0, 0, 0, 0}));
  ByteReader in(bytes.data(), bytes.size());
  Document* parsed = Document::Alloc(&arena, true, false);
  EXPECT_EQ(parsed->ParseFromRowCol(&in, nullptr, 0, true), 0);
  EXPECT_EQ(parsed->GetKeyValueAtIndex(0)->GetValue()->INT64Value(), 5);
}

}  // namespace
}  // namespace vorl::fs
