#include "fs/common/rowfmt/cells/rowcol_reducer.h"

#include <string>

// Two inputs, whatever they hold: a merge that succeeds writes a stream that can
// be read, and merging that again changes nothing. Raw times don't tell when a
// delete was entered, so there a second merge may find more deletes redundant;
// a third doesn't.
namespace {

using namespace vorl::fs;

int Merge(const RowColReducer& reducer, std::span<const StringRef> inputs, std::string* out) {
  const PrinterCB append = [](void* text, const uint8_t* bytes, uint64_t length) {
    static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes), length);
  };
  return reducer.Reduce(inputs, {}, nullptr, append, out);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;
  const char* const bytes = reinterpret_cast<const char*>(data) + 2;
  const size_t first = std::min<size_t>(data[1], size - 2);
  const StringRef inputs[] = {{bytes, first}, {bytes + first, size - 2 - first}};

  RowColReducer reducer;
  reducer.InitRCReducer({.maxNumValues = data[0] & 4 ? 1 : INT32_MAX,
                         .keepDeletes = (data[0] & 1) != 0,
                         .compressTime = (data[0] & 2) != 0});
  const bool forgetsEntries = (data[0] & 3) == 1;
  std::string once, twice, thrice;
  if (Merge(reducer, inputs, &once) != 0 || once.empty()) return 0;
  StringRef again(once);
  VORL_ASSERT(Merge(reducer, {&again, 1}, &twice) == 0);
  VORL_ASSERT(once == twice || forgetsEntries);
  again = StringRef(twice);
  VORL_ASSERT(Merge(reducer, {&again, 1}, &thrice) == 0);
  VORL_ASSERT(twice == thrice);
  return 0;
}
