#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/client/fileclient/cc/tableops/c_cells.h"

namespace vorl::fs {

class Inode;

// A row as a C caller gets it; one that is missing has no families.
//
// A scanned row is the result's own. That of a get lies in the get's arenas, which must
// outlive the result. Used by one thread at a time.
class VorlCResult final : public ApiCommonResult {
 public:
  using FamilyNames = std::map<int, SharedStringRef>;

  VorlCResult() { decoder.Init(&RowColToParsedRow, false); }

  // 0, or -EINVAL for a family that can't be decoded; those before it stay.
  int extractResult(const char* startRowBase, const GetResponse::Row& grow);
  int parseScannedRow(ScannedRow& srow, ParsedRow& prow, bool) override;
  int extractResult(const char*, const CompressedRow*) override { return 0; }

  // For an append or increment: first its columns, then their new values. EINVAL unless each
  // gets one.
  void populateFamilyQualifierNames(const VorlCRowConstraint& rc);
  int extractResult(const AppendResponse& resp);
  // Else the status of the last cell that has failed; all have their numbers even so.
  int extractResult(const IncrementResponse& resp);

  // Replies know families by their ids only. `known`, unless it is null, keeps the names
  // for the next result. 0, or ENOMEM for a family that the table doesn't have.
  int populateFamilyNames(Inode* inode, FamilyNames* known);

  // Cells are numbered through all families. 0, or ERANGE and ENOENT if there is no such cell.
  uint32_t getCellCount() const;
  int getCellAt(uint32_t index, VorlCCell* cell) const;
  int getCell(std::string_view family, std::string_view qualifier, VorlCCell* cell) const;

  std::string_view nsName;  // these three are borrowed, but for a scanned row's key
  std::string_view tableName;
  std::string_view rowKey;
  // Families are then VorlCColumnFamily, and have `jsonData` in place of cells.
  bool isJson = false;
  std::vector<std::unique_ptr<VorlColumnFamily>> columnFamilies;  // in the reply's order

 private:
  int AddCells(int id, const char* bytes, uint32_t length, ParsedRow* prow);

  std::unique_ptr<char[]> rowBuffer_;
};

// One row to be read for a C caller. Used by one thread at a time.
class VorlCGet final : public ApiCommonGet {
 public:
  Arena* getAllocator() override { return arena; }
  void setAllocator(uint64_t handle) override { arena = reinterpret_cast<Arena*>(handle); }
  ApiCommonRowConstraint* getRowConstraint() override { return &rc; }
  void releaseRowConstraint(ApiCommonRowConstraint*) override {}
  FilterMsg* getFilterMsg() override { return filtSer ? filtSer->getFilterMsg() : nullptr; }
  void releaseFilterMsg(FilterMsg* filterMsg) override;
  StringRef* getKey() override { return &rowKey; }
  void releaseKey(StringRef*) override {}
  // Only a caller with an arena reads documents.
  int setResult(const iovec* iov, const GetResponse::Row& grow, bool isJson,
                Arena* userArena) override;
  void setEnv(void*) override {}
  void* getEnv() override { return nullptr; }

  StringRef rowKey;  // these three are borrowed
  std::string_view tableName;
  std::string_view nsName;
  VorlCRowConstraint rc;
  std::unique_ptr<FilterSerializer> filtSer;  // one that has been parsed, or null

  Arena* arena = nullptr;  // the caller's to free, with apiCommonFreeArenas
  std::unique_ptr<VorlCResult> result;
};

}  // namespace vorl::fs
