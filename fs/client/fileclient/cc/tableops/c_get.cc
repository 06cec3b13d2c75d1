#include "fs/client/fileclient/cc/tableops/c_get.h"

#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsCGet;

}  // namespace

int VorlCResult::AddCells(int id, const char* bytes, uint32_t length, ParsedRow* prow) {
  if (length == 0) return 0;  // the server names a family in which the row has nothing
  prow->Clear(bytes);
  if (decoder.Decode(bytes, length, prow) != 0) {
    GTRACE(ApiCommon, ERROR, "Decoder failed");
    return -EINVAL;
  }
  columnFamilies.push_back(std::make_unique<VorlCRowcolColumnFamily>(*prow));
  columnFamilies.back()->id = id;
  GTRACE(ApiCommon, DEBUG, "ExtractResult: Got row with #cells %lld, #columns %lld",
         prow->vvalinfo.size(), prow->vcolinfo.size());
  return 0;
}

int VorlCResult::extractResult(const char* startRowBase, const GetResponse::Row& grow) {
  columnFamilies.clear();
  ParsedRow prow;
  uint64_t offset = grow.offset();
  for (const FamilyValueIndex& value : grow.values()) {
    if (isJson) {
      auto family = std::make_unique<VorlCColumnFamily>();
      family->id = value.id();
      family->jsonData = {startRowBase + offset, value.length()};
      columnFamilies.push_back(std::move(family));
    } else if (const int err = AddCells(value.id(), startRowBase + offset, value.length(), &prow)) {
      return err;
    }
    offset += value.length();
  }
  return 0;
}

int VorlCResult::parseScannedRow(ScannedRow& srow, ParsedRow& prow, bool) {
  columnFamilies.clear();
  const size_t size = srow.keyLength + srow.rowLength;
  rowBuffer_.reset(new char[size]);
  if (size) memcpy(rowBuffer_.get(), srow.data, size);
  rowKey = {rowBuffer_.get(), srow.keyLength};
  const char* next = rowBuffer_.get() + srow.keyLength;
  for (int f = 0; f < srow.families; ++f) {
    if (const int err = AddCells(srow.fIds[f], next, srow.fLengths[f], &prow)) return err;
    next += srow.fLengths[f];
  }
  return 0;
}

void VorlCResult::populateFamilyQualifierNames(const VorlCRowConstraint& rc) {
  columnFamilies.clear();
  for (const auto& asked : rc.columnFamilies) {
    auto family = std::make_unique<VorlCColumnFamily>();
    family->id = asked->getFamilyId();
    family->setFamily(std::make_shared<const std::string>(asked->family));
    family->copyValues = true;
    for (const VorlCKeyValue& cell : asked->kvs) family->addColVal(cell.qualifier());
    columnFamilies.push_back(std::move(family));
  }
}

int VorlCResult::extractResult(const AppendResponse& resp) {
  if (getCellCount() != static_cast<uint32_t>(resp.newvalues_size())) return EINVAL;
  int next = 0;
  for (const auto& family : columnFamilies) {
    for (VorlCKeyValue& cell : static_cast<VorlCColumnFamily&>(*family).kvs) {
      cell.updateValue(resp.newvalues(next++));
      cell.ts = resp.timestamp();
    }
  }
  return 0;
}

int VorlCResult::extractResult(const IncrementResponse& resp) {
  if (getCellCount() != static_cast<uint32_t>(resp.cells_size())) return EINVAL;
  int next = 0, err = 0;
  for (size_t f = 0; f < columnFamilies.size(); ++f) {
    bool failed = false;
    for (VorlCKeyValue& cell : static_cast<VorlCColumnFamily&>(*columnFamilies[f]).kvs) {
      if (const int status = resp.cells(next).status()) {
        GTRACE(ApiCommon, ERROR, "Error in increment operation for cell %lld", next);
        err = status;
        failed = true;
      }
      cell.longValue = resp.cells(next++).newvalue();
      cell.longValueSet = true;
      cell.ts = resp.timestamp();
    }
    if (failed) GTRACE(ApiCommon, ERROR, "Error in increment operation for column family: %lld", f);
  }
  return err;
}

int VorlCResult::populateFamilyNames(Inode* inode, FamilyNames* known) {
  FamilyNames unshared;
  for (const auto& family : columnFamilies) {
    SharedStringRef& name = (known ? *known : unshared)[family->getFamilyId()];
    if (!name) {
      std::optional<std::string> found = inode->table().GetFamilyName(family->id);
      if (!found) return ENOMEM;
      name = std::make_shared<const std::string>(std::move(*found));
    }
    family->setFamily(name);
  }
  return 0;
}

uint32_t VorlCResult::getCellCount() const {
  uint32_t cells = 0;
  for (const auto& family : columnFamilies) cells += family->getCellCount();
  return cells;
}

int VorlCResult::getCellAt(uint32_t index, VorlCCell* cell) const {
  cell->row = rowKey;
  for (const auto& family : columnFamilies) {
    if (index < family->getCellCount()) return family->getCellAt(index, cell);
    index -= family->getCellCount();
  }
  return ERANGE;
}

int VorlCResult::getCell(std::string_view family, std::string_view qualifier,
                         VorlCCell* cell) const {
  cell->row = rowKey;
  for (const auto& mine : columnFamilies) {
    if (mine->family == family) return mine->getCell(qualifier, cell);
  }
  return ENOENT;
}

void VorlCGet::releaseFilterMsg(FilterMsg* filterMsg) {
  if (filterMsg) filtSer->releaseFilterMsg();
}

int VorlCGet::setResult(const iovec* iov, const GetResponse::Row& grow, bool isJson,
                        Arena* userArena) {
  if (!result) result = std::make_unique<VorlCResult>();
  result->nsName = nsName;
  result->tableName = tableName;
  result->rowKey = rowKey.view();
  result->isJson = isJson && userArena;
  return result->extractResult(static_cast<const char*>(iov->iov_base), grow);
}

}  // namespace vorl::fs
