// Makes two spills of one, if a tablet's boundary has come to run through it.

#include <span>

#include "fs/client/fileclient/cc/bulkload/load_spill.h"
#include "fs/common/rowfmt/cells/reduce_emitter.h"

namespace vorl::fs {

int BulkLoadSpill::SplitSpill(const StringRef& splitKey, SpillList* halves) {
  std::string scratch;
  BulkLoadSpill* half = nullptr;
  bool halfIsLower = false;
  for (const Spill::IdxEntry* row = spill_.GetFirstEntry(); row; row = row->next) {
    if (!half || (halfIsLower && row->key >= splitKey)) {
      std::unique_ptr<BulkLoadSpill> next;
      if (const int err = Begin(loader_, row->key, &next)) return err;
      next->isFirstSpill_ = isFirstSpill_ && !half;
      next->familyInfoBuilder_.Widen(familyInfoBuilder_);
      half = halves->emplace_back(std::move(next)).get();
      halfIsLower = row->key < splitKey;
    }
    CopyRow(*row, &half->spill_, &scratch);
  }
  return 0;
}

void BulkLoadSpill::CopyRow(const Spill::IdxEntry& row, Spill* to, std::string* scratch) {
  SpillKeyEntryDesc desc;
  char inlineArea[SpillKeyEntryDesc::MaxInlineSize];
  const bool parsed = Spill::ParseKeyEntryV2(row.data, &desc, sizeof(desc), inlineArea, false);
  VORL_ASSERT(parsed);
  to->StartRow(row.key);
  for (const SpillKeyEntryDesc::FamilyValue& value : std::span(desc.values, desc.nFam)) {
    if (!value.inlined) {
      if (scratch->size() < value.length) scratch->resize(value.length);
      spill_.CopyFromRegion(value, scratch->data());
    }
    to->AddData(value.id,
                {value.inlined ? inlineArea + value.offset : scratch->data(), value.length},
                nullptr);
  }
  to->FinishRow({});
}

}  // namespace vorl::fs
