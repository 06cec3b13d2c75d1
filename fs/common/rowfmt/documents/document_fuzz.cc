/*
 * Parses arbitrary bytes, both lazily and fully decoded, and checks that each accepted document
 * survives being written, read and written again without a changed byte.
 */
#include "fs/common/rowfmt/documents/document_testing.h"

using namespace vorl::fs;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) ? 0 : 1;  // every refusal prints its reason
}

// What can be read can be written, and comes back as it was.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const bool fullDecode : {false, true}) {
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    ByteReader in(data, static_cast<uint32_t>(size));
    if (doc->ParseFromRowCol(&in, fullDecode) != 0) continue;
    // A lazy parse may accept bytes whose inner parts fail to decode later; that is a refusal too,
    // not a failed check.
    if (doc->EnsureFullyDecoded() != 0) continue;
    for (const bool storeFullTs : {false, true}) {
      const std::string bytes = Serialize(doc, storeFullTs);
      VORL_ASSERT(!bytes.empty());
      Document* again = Document::Alloc(&arena, true, false);
      ByteReader written(bytes.data(), static_cast<uint32_t>(bytes.size()));
      VORL_ASSERT(again->ParseFromRowCol(&written, /*fullDecode=*/true) == 0);
      // Bytes are compared per storeFullTs setting, as each setting is written separately.
      VORL_ASSERT(Serialize(again, storeFullTs) == bytes);
    }
  }
  return 0;
}
