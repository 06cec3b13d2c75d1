#include <vector>

#include "fs/server/db/spill.h"

// Whatever a key entry holds, and however small the buffers are: if the entry is accepted, it must
// lie inside the buffers.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace vorl::fs;
  if (size < 3) return 0;
  const StringRef entry(reinterpret_cast<const char*>(data) + 3, size - 3);
  std::vector<char> room(4 + 4 * data[1]), inlined(1 + 4 * data[2]);
  auto* const kd = reinterpret_cast<SpillKeyEntryDesc*>(room.data());
  if (!Spill::ParseKeyEntry(data[0] & 3, entry, kd, room.size(), inlined, data[0] & 4)) return 0;

  SpillKeyEntryDesc desc;
  memcpy(&desc, room.data(), std::min(room.size(), sizeof desc));
  VORL_ASSERT(desc.nFam >= 1 && desc.nFam <= 64 && desc.Size() <= room.size());
  for (uint32_t i = 0; i < desc.nFam; ++i) {
    const SpillKeyEntryDesc::FamilyValue& value = desc.values[i];
    VORL_ASSERT(!value.inlined || uint64_t{value.offset} + value.length <= inlined.size());
    RowMetaInfo info;
    Spill::RowMetaInfoRead(kd, room.size(), i, 1000, &info);
  }
  return 0;
}
