// If ReadPlainMessageRow accepts a row, reading it through a Document must give the same messages.

#include <cstdio>
#include <cstring>

#include "fs/common/quibra/message_row_reader.h"
#include "fs/common/quibra/message_row_testing.h"
#include "fs/common/rowfmt/documents/document.h"

using namespace vorl::fs;

namespace {

template <class Value>
bool Same(const Value& a, const Value& b) {
  return a.len == b.len && (a.len == 0 || memcmp(a.data, b.data, a.len) == 0);
}

// Answers whether the row is of the plain form.
bool Compare(std::string_view row) {
  // A copy of just the right size, so that a sanitizer notices reads past its end.
  const std::vector<char> bytes(row.begin(), row.end());
  const StringRef stored(bytes.data(), bytes.size());
  bool compressed;
  uint32_t size;
  if (Document::ComputeSizePostUncompression(stored, &compressed, &size) == 0 && size > 1 << 20) {
    return false;
  }
  Arena arena;
  RowMessages plain, tree;
  if (!ReadPlainMessageRow(stored, &arena, &plain)) {
    ReadMessageRow(stored, &arena, &tree);
    return false;
  }
  Document* const root = Document::Alloc(&arena, true, false);
  ByteReader in(bytes.data(), bytes.size());
  VORL_ASSERT(root->ParseFromRowCol(&in, /*fullDecode=*/true) == 0);
  VORL_ASSERT(ReadMessageDocument(root, &arena, &tree) == 0);
  VORL_ASSERT(plain.timestamp == tree.timestamp && plain.numMsgs == tree.numMsgs);
  VORL_ASSERT(Same(plain.producer, tree.producer));
  for (uint32_t i = 0; i < plain.numMsgs; ++i) {
    VORL_ASSERT(Same(plain.keys[i], tree.keys[i]) && Same(plain.values[i], tree.values[i]));
  }
  return true;
}

}  // namespace

// Documents print their errors to standard output.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) == nullptr;
}

// The input is read as a row. Then its bytes are used again, to tell which row a producer writes
// and how that row is damaged:
//
//   count, key size, value size, compression, then places (2 bytes) and what is put there
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Compare({reinterpret_cast<const char*>(data), size});
  if (size < 4) return 0;
  const std::string key(data[1] % 20, 'k'), value(data[2] * (data[3] & 2 ? 3 : 1), 'v');
  std::string row = MessageRowBytes(std::vector<RowMessage>(data[0] % 64 + 1, {key, value}), "me",
                                    data[3] & 1 ? CompressionType::LZ4 : CompressionType::OFF);
  VORL_ASSERT(Compare(row));
  for (size_t i = 4; i + 3 <= size && i < 40; i += 3) {
    row[(data[i] | data[i + 1] << 8) % row.size()] = data[i + 2];
    Compare(row);
  }
  return 0;
}
