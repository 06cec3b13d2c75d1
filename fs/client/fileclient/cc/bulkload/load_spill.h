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
// The loader must outlive it. Only one thread at a time may use it, and must act for the loader's
// user.
class BulkLoadSpill final : public TableSchemaBase {
 public:
  // Makes an empty spill for the tablet that holds `key`. Answers 0, or the error of the look-up.
  static int Begin(BulkLoader* loader, const StringRef& key, std::unique_ptr<BulkLoadSpill>* spill);
  BulkLoadSpill(BulkLoader* loader, const TabletEntry& tablet);
  ~BulkLoadSpill() { FlushFile(); }

  // Adds a row that has been checked. `times` are the time ranges of its values.
  void AppendRow(const BulkLoadRow& row, const DBTimeRange* times);
  // Whether `key` belongs to the tablet that the spill is for. `key` must be above the keys in the
  // spill.
  bool IsKeyInSpill(const StringRef& key) const {
    return maxAllowedKey_.empty() || key.view() < maxAllowedKey_;
  }
  uint64_t Size() const { return spill_.Size(); }
  const StringRef& FirstKey() const { return spill_.FirstKey(); }
  const StringRef& LastKey() const { return spill_.LastKey(); }
  const Fid& tabletFid() const { return tabletFid_; }
  const Fid& spillFid() const { return spillFid_; }

  // The spill's file (spill_file.cc).

  // Writes the rows to a new file in the tablet's container, each time that it is called. The bytes
  // may still be on their way afterwards; FlushFile waits for them and closes the file.
  int WriteToFile();
  int FlushFile();
  void AddSpillImportInfo(ImportSegment* segment) const;
  void AddBucketImportInfo(ImportBucketRequest* request) const;

  // Looks up which tablet holds the first key now, and makes it the spill's tablet.
  int RefreshTablet();

  // Appends two spills to `halves`: one with the rows below `splitKey`, one with the others. A
  // spill that would have no rows is left out. The new spills have no files yet. See split.cc.
  int SplitSpill(const StringRef& splitKey, SpillList* halves);

  const SchemaFamily* FindFamily(int familyId) const override;
  bool ClientCompression() const override { return false; }

  // Logs a DEBUG line with the spill's keys and fids.
  void Trace(const char* what, int status = 0) const;

  bool isFirstSpill_ = false;  // the first spill of the whole load

 private:
  int CreateFile();
  int WriteRegions();
  int Write(const SpillWriteRegion& region);
  void CopyRow(const Spill::IdxEntry& row, Spill* to, std::string* scratch);

  BulkLoader* const loader_;
  Inode* const table_;
  Fid tabletFid_;
  const std::string maxAllowedKey_;  // the end of the tablet that the spill was begun for
  mutable SchemaRef schema_;         // what the last answer of FindFamily points into
  FamilyInfoBuilder familyInfoBuilder_;
  Spill spill_;

  SpillWriter spillWriter_;
  Fid spillFid_;
  Inode* spillInode_ = nullptr;  // while the file is open
  uint32_t totalNumLogicalBlocks_ = 0;
};

}  // namespace vorl::fs
