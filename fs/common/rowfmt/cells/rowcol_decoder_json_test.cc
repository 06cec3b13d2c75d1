/*
 * Checks that the version passed to the document decoder counts only if the document has none.
 * Documents are compared by serializing them again, with both settings of fullDecode.
 */
#include <gmock/gmock.h>

#include <string>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/documents/document_testing.h"

namespace vorl::fs {
namespace {

TEST(DecodeJsonDocFromBuffer, TheRowsVersionIsForDocumentsWithoutOne) {
  const TimeAndUniq own = {500, 2}, rows = {700, 3};
  for (const bool hasOwn : {false, true}) {
    Arena arena;
    Document* doc = Document::Alloc(&arena, true, false);
    if (hasOwn) doc->SetRowTs(own);
    Add(doc, "a")->SetBool(true);
    const std::string bytes = Serialize(doc, false);
    // Set after `bytes` was made, so the input stays as it was. The expected version is {500, 2}
    // if the document had its own, and {700, 3} if not.
    doc->SetRowTs(hasOwn ? own : rows);
    const std::string expected = Serialize(doc, false);
    for (const bool fullDecode : {false, true}) {
      Document* parsed;
      ASSERT_EQ(RowColDecoder::DecodeJsonDocFromBuffer(&arena, bytes.data(),
                                                       static_cast<uint32_t>(bytes.size()),
                                                       fullDecode, &rows, nullptr, 0, &parsed),
                0);
      EXPECT_EQ(Serialize(parsed, false), expected);
    }
  }
}

}  // namespace
}  // namespace vorl::fs
