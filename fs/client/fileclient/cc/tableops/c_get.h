#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/client/fileclient/cc/tableops/c_cells.h"

namespace vorl::fs {

class Inode;

// A row that a C caller reads. If the row doesn't exist, it has no families.
//
// The result of a scan owns the row's bytes. For a get, they lie in the get's arenas, which must
// outlive the result. Used by one thread at a time.
class VorlCResult final : public ApiCommonResult {
 public:
  using FamilyNames = std::map<int, SharedStringRef>;

  VorlCResult() { decoder.Init(&RowColToParsedRow, false); }

  // Reads the row of a get's reply. Answers 0, or -EINVAL if a family can't be decoded; the
  // families before that one stay.
  int extractResult(const char* startRowBase, const GetResponse::Row& grow);
  int parseScannedRow(ScannedRow& srow, ParsedRow& prow, bool) override;
  int extractResult(const char*, const CompressedRow*) override { return 0; }

  // For an append or increment. First call populateFamilyQualifierNames() with its columns, then
  // extractResult() with the reply, which has their new values. extractResult() answers EINVAL
  // unless there is one value for each column.
  void populateFamilyQualifierNames(const VorlCRowConstraint& rc);
  int extractResult(const AppendResponse& resp);
  // If cells have failed, answers the status of the last of them. All cells get their new numbers
  // nevertheless.
  int extractResult(const IncrementResponse& resp);

  // Looks up the families' names, for replies have only IDs. `known` keeps the names for the next
  // result; it may be null. Answers 0, or ENOMEM if the table doesn't have one of the families.
  int populateFamilyNames(Inode* inode, FamilyNames* known);

  // The cells of all families are numbered together. If there is no such cell, getCellAt answers
  // ERANGE, and getCell ENOENT.
  uint32_t getCellCount() const;
  int getCellAt(uint32_t index, VorlCCell* cell) const;
  int getCell(std::string_view family, std::string_view qualifier, VorlCCell* cell) const;

  std::string_view nsName;  // these three are borrowed, except for a scanned row's key
  std::string_view tableName;
  std::string_view rowKey;
  // If set, the families are VorlCColumnFamily objects, and have `jsonData` in place of cells.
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
  // In a JSON table, the result has documents only if `userArena` isn't null.
  int setResult(const iovec* iov, const GetResponse::Row& grow, bool isJson,
                Arena* userArena) override;
  void setEnv(void*) override {}
  void* getEnv() override { return nullptr; }

  StringRef rowKey;  // these three are borrowed
  std::string_view tableName;
  std::string_view nsName;
  VorlCRowConstraint rc;
  std::unique_ptr<FilterSerializer> filtSer;  // a parsed filter, or null

  Arena* arena = nullptr;  // the caller frees it with apiCommonFreeArenas
  std::unique_ptr<VorlCResult> result;
};

}  // namespace vorl::fs
