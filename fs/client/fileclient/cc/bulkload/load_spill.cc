#include "fs/client/fileclient/cc/bulkload/load_spill.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/rowfmt/cells/reduce_emitter.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::BulkloadLoadSpill;

}  // namespace

int BulkLoadSpill::Begin(BulkLoader* loader, const StringRef& key,
                         std::unique_ptr<BulkLoadSpill>* spill) {
  TabletRef tablet;
  if (const int err = loader->table()->table().tablets().GetTabletEntry(key.view(), &tablet)) {
    GTRACE(BulkLoadClient, ERROR, "Failed to get the tablet entry for table %s, err %u",
           loader->table()->name(), err);
    return err;
  }
  GTRACE(BulkLoadClient, DEBUG,
         "maxKey=[%s] @ key=[%s] for tablet %llu.%llu.%llu during spill init.",
         Printable(tablet->endKey), Printable(key.view()), FID_ARGS(tablet->fid));
  *spill = std::make_unique<BulkLoadSpill>(loader, *tablet);
  return 0;
}

BulkLoadSpill::BulkLoadSpill(BulkLoader* loader, const TabletEntry& tablet)
    : loader_(loader),
      table_(loader->table()),
      tabletFid_(tablet.fid),
      maxAllowedKey_(tablet.endKey),
      familyInfoBuilder_(loader->schemaFamilyIds()),
      spill_(loader->schemaFamilyIds(), this, /*spillV2FormatEnabled=*/true, nullptr,
             loader->isJson(), loader->chunks()) {}

void BulkLoadSpill::AppendRow(const BulkLoadRow& row, const DBTimeRange* times) {
  spill_.StartRow(row.key);
  for (int i = 0; i < row.nFam; ++i) {
    const BulkLoadRow::FamilyInfo& family = row.famInfos[i];
    if (family.data.empty()) continue;
    spill_.AddData(family.id, family.data, nullptr);
    familyInfoBuilder_.Widen(family.id, times[i]);
  }
  spill_.FinishRow({});
}

const SchemaFamily* BulkLoadSpill::FindFamily(int familyId) const {
  schema_ = table_->table().schema();
  const SchemaFamily* const family = schema_->FindFamily(static_cast<uint32_t>(familyId));
  if (!family) {
    GTRACE(BulkLoadClient, ERROR,
           "GetSchemaFamily failed to get entry for table %s, error %lld for familyid %lld fid "
           "%llu.%llu.%llu",
           table_->name(), ENOENT, familyId, FID_ARGS(table_->primaryFid()));
  }
  return family;
}

int BulkLoadSpill::RefreshTablet() {
  TabletCache& tablets = table_->table().tablets();
  TabletRef tablet;
  if (const int err = tablets.GetTabletEntry(FirstKey().view(), &tablet)) {
    GTRACE(BulkLoadClient, ERROR, "Got err %lld for spillfid = %llu.%llu.%llu table %s", err,
           FID_ARGS(spillFid_), table_->name());
    return err;
  }
  if (tablet->fid == tabletFid_) {
    tablets.InvalidateTabletEntry(*tablet);
    if (const int err = tablets.GetTabletEntry(FirstKey().view(), &tablet)) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed refresh tablet for spillfile with error %s(%lld) for spillfid %llu.%llu.%llu",
             STRERROR(err), err, FID_ARGS(spillFid_));
      return err;
    }
  }
  tabletFid_ = tablet->fid;
  GTRACE(BulkLoadClient, DEBUG,
         "Refreshed the tablet for spillfile for spillfid %llu.%llu.%llu, tabletfid %llu.%llu.%llu",
         FID_ARGS(spillFid_), FID_ARGS(tabletFid_));
  return 0;
}

void BulkLoadSpill::Trace(const char* what, int status) const {
  GTRACE(BulkLoadClient, DEBUG,
         "%s, keys [%s] tablet %llu.%llu.%llu spillfid %llu.%llu.%llu status %d", what,
         Printable(FirstKey().view()).substr(0, 30) + ", " + Printable(LastKey().view()),
         FID_ARGS(tabletFid_), FID_ARGS(spillFid_), status);
}

}  // namespace vorl::fs
