#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/document_testing.h"
#include "fs/common/rowfmt/documents/partial_decode.h"

// Two documents, or two parts of one, whatever they hold: they are merged or refused.
namespace {

using namespace vorl::fs;

const StringRef kWanted[] = {StringRef("a.b"), StringRef("c[1]")};

void MergeDocuments(uint8_t flags, std::span<const StringRef> bytes) {
  Arena arena;
  RowColReducer reducer;
  reducer.InitRCReducer({.minDelEntryTS = flags & 1 ? 1000 : 0,
                         .fields = std::span(kWanted, flags & 2),
                         .keepDeletes = (flags & 4) != 0,
                         .insertionOrder = (flags & 8) != 0,
                         .isFinalReduce = (flags & 16) != 0,
                         .getDeletes = (flags & 32) != 0});
  Document* merged;
  if (reducer.ReduceJson(&arena, bytes, {}, &merged) == 0 && merged) Serialize(merged, true);
}

void MergeParts(std::span<const StringRef> bytes) {
  Arena arena;
  Document doc(&arena, true, false);
  doc.SetCreateTime({1000, 0});
  doc.SetUpdateTime({1000, 0});
  RowIndexHeader header;
  header.mutable_baserowtime()->set_time(1000);
  SetStamps(doc, {}, true, header.mutable_rootinfo());
  RowIndexEntry entry;
  for (int i = 0; i < 2; ++i) SetStamps(doc, {}, true, entry.add_ancestorsinfo());

  const PartialReadInfo reads[] = {
      {.buf = bytes[0], .rowIdxHdr = &header},
      {bytes[1], 70000, &entry, {"a\0a", 3}, &header},
  };
  Document* merged;
  const int err = RowColDecoder::DecodePartialJsonDocFromBuffer(&arena, {0, kWanted}, reads,
                                                                nullptr, true, &merged);
  if (!err && merged) Serialize(merged, true);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) ? 0 : 1;  // every refusal prints its reason
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  const char* const bytes = reinterpret_cast<const char*>(data) + 2;
  const size_t first = std::min<size_t>(data[1], size - 2);
  const StringRef inputs[] = {{bytes, first}, {bytes + first, size - 2 - first}};
  MergeDocuments(data[0], inputs);
  MergeParts(inputs);
  return 0;
}
