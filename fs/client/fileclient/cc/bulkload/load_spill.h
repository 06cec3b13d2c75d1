#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"
#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/tables/schema.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/server/db/spill_writer.h"

namespace vorl::fs {

// The rows of a load that go into one file, and into one tablet. It keeps them until
// they are imported, for they may have to be written again, or split.
//
// Its loader outlives it. One thread at a time, under the loader's identity.
class BulkLoadSpill final : public TableSchemaBase {
 public:
  // An empty one for the tablet that holds `key`. 0, or the error of the look-up.
  static int Begin(BulkLoader* loader, const StringRef& key, std::unique_ptr<BulkLoadSpill>* spill);
  BulkLoadSpill(BulkLoader* loader, const TabletEntry& tablet);
  ~BulkLoadSpill() { FlushFile(); }

  // Of a row that has been checked; `times` are those of its values.
  void AppendRow(const BulkLoadRow& row, const DBTimeRange* times);
  // For a key above those that it has.
  bool IsKeyInSpill(const StringRef& key) const {
    return maxAllowedKey_.empty() || key.view() < maxAllowedKey_;
  }
  uint64_t Size() const { return spill_.Size(); }
  const StringRef& FirstKey() const { return spill_.FirstKey(); }
  const StringRef& LastKey() const { return spill_.LastKey(); }
  const Fid& tabletFid() const { return tabletFid_; }
  const Fid& spillFid() const { return spillFid_; }

  // Its file (spill_file.cc).

  // Into a new one in its tablet's container, each time. The bytes may still be on
  // their way; FlushFile waits for them and closes it.
  int WriteToFile();
  int FlushFile();
  void AddSpillImportInfo(ImportSegment* segment) const;
  void AddBucketImportInfo(ImportBucketRequest* request) const;

  // ESTALE if its first key is still in its tablet, by the table's server. Else 0, or the
  // error of a look-up.
  int CheckStale();
  // Makes the tablet that holds its first key its own.
  int RefreshTablet();

  // split.cc: appends the spills of its rows below `splitKey` and of the rest, as far as
  // there are such rows. They have no files yet.
  int SplitSpill(const StringRef& splitKey, SpillList* halves);

  const SchemaFamily* FindFamily(int familyId) const override;
  bool ClientCompression() const override { return false; }

  // A DEBUG line with its keys and fids.
  void Trace(const char* what, int status = 0) const;

  bool isFirstSpill_ = false;  // of the whole load

 private:
  int CreateFile();
  int WriteRegions();
  int Write(const SpillWriteRegion& region);
  void CopyRow(const Spill::IdxEntry& row, Spill* to, std::string* scratch);

  BulkLoader* const loader_;
  Inode* const table_;
  Fid tabletFid_;
  const std::string maxAllowedKey_;  // the end of the tablet that it was begun for
  mutable SchemaRef schema_;         // what FindFamily has pointed into
  FamilyInfoBuilder familyInfoBuilder_;
  Spill spill_;

  SpillWriter spillWriter_;
  Fid spillFid_;
  Inode* spillInode_ = nullptr;  // while the file is open
  uint32_t totalNumLogicalBlocks_ = 0;
};

}  // namespace vorl::fs
