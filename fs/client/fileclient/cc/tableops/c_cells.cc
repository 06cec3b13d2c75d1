#include "fs/client/fileclient/cc/tableops/c_cells.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

#include "fs/common/rowfmt/cells/cell_deletes.h"
#include "fs/common/rowfmt/cells/row_records.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsCCells;

// Copies the texts into one block of memory. Each text then points to its copy, which has a NUL
// behind it.
std::unique_ptr<char[]> CopyTogether(std::initializer_list<std::string_view*> texts) {
  size_t size = 0;
  for (const std::string_view* text : texts) size += text->size() + 1;
  auto copies = std::make_unique<char[]>(size);
  char* next = copies.get();
  for (std::string_view* text : texts) {
    *text = {next, text->copy(next, text->size())};
    next += text->size() + 1;
  }
  return copies;
}

bool IsPutOfCells(int type) {
  return type >= ApiCommonPut::SyncPut && type <= ApiCommonPut::BufferedPut;
}

bool IsDeleteOfCells(int type) {
  constexpr int SyncDeleteCells = 20;
  return type == SyncDeleteCells || type == ApiCommonPut::AsyncDeleteColumns ||
         type == ApiCommonPut::BufferedDeleteColumns || type == ApiCommonPut::AsyncDeleteExact ||
         type == ApiCommonPut::BufferedDeleteExact;
}

CellDelete::Kind KindOfDelete(const VorlCKeyValue& cell, int type) {
  if (cell.deleteColumn && type != ApiCommonPut::AsyncDeleteColumns)
    return CellDelete::ExactVersion;
  return cell.qualifier().empty() ? CellDelete::WholeFamily : CellDelete::UpToVersion;
}

}  // namespace

VorlCKeyValue::VorlCKeyValue(std::string_view name, std::string_view bytes, int64_t version,
                             bool copy)
    : ts(version), qualifier_(name), value_(bytes) {
  if (copy) copies_ = CopyTogether({&qualifier_, &value_});
}

void VorlCKeyValue::updateValue(const std::string& newValue) {
  longValueSet = false;
  value_ = newValue;
  copies_ = CopyTogether({&qualifier_, &value_});
}

int VorlCKeyValue::readKeyValue(RowColEncoder* enc) const {
  if (firstCell) {
    if (const int err = enc->PutColumn(qualifier_.data(), qualifier_.size())) return err;
  }
  if (const int err = enc->PutValue(ts, lastCell)) return err;
  return enc->PutBinary(value().data(), value().size());
}

void VorlCCell::CopyIfWanted() {
  if (doesCopyMem) copies = CopyTogether({&family, &qualifier, &value});
}

int VorlColumnFamily::getCellAt(uint32_t index, VorlCCell* cell) const {
  if (index >= getCellCount()) {
    GTRACE(LibHdfsApi, ERROR, "Invalid index %d, only %d cells present", index, getCellCount());
    return ERANGE;
  }
  const CellBytes bytes = CellAt(index);
  cell->family = family;
  cell->familyId = id;
  cell->qualifier = bytes.qualifier;
  cell->value = bytes.value;
  cell->ts = bytes.ts;
  cell->CopyIfWanted();
  return 0;
}

int VorlColumnFamily::getCell(std::string_view qualifier, VorlCCell* cell) const {
  const uint32_t index = Find(qualifier);
  return index < getCellCount() ? getCellAt(index, cell) : ENOENT;
}

uint32_t VorlColumnFamily::Find(std::string_view qualifier) const {
  uint32_t index = 0;
  while (index < getCellCount() && CellAt(index).qualifier != qualifier) ++index;
  return index;
}

void VorlCColumnFamily::addName(std::string_view qualifier) {
  constexpr size_t Few = 16;  // so few are searched faster than hashed
  if (kvs.size() >= Few && names_.empty()) {
    std::unordered_set<std::string_view> names;
    for (const VorlCKeyValue& cell : kvs) names.insert(cell.qualifier());
    names_.swap(names);
  }
  if (names_.empty() ? Find(qualifier) < kvs.size() : names_.contains(qualifier)) return;
  // This is the cell's own qualifier, which may be a copy of the caller's.
  const std::string_view added = addColVal(qualifier).qualifier();
  if (names_.empty()) return;
  try {
    names_.insert(added);
  } catch (const std::bad_alloc&) {
    kvs.pop_back();
    throw;
  }
}

void VorlCColumnFamily::SortCells() {
  if (!std::is_sorted(kvs.begin(), kvs.end(), sortKeyValueFunc)) {
    std::stable_sort(kvs.begin(), kvs.end(), sortKeyValueFunc);
  }
  for (size_t i = 0; i < kvs.size(); ++i) {
    kvs[i].firstCell = i == 0 || kvs[i - 1].lastCell;
    kvs[i].lastCell = i + 1 == kvs.size() || kvs[i + 1].qualifier() != kvs[i].qualifier();
  }
}

int VorlCColumnFamily::EncodeCells(RowColEncoder* enc, DBTimeRange* timeRange, int type) const {
  for (size_t i = 0; i < kvs.size(); ++i) {
    const VorlCKeyValue& cell = kvs[i];
    GTRACE(ApiCommon, DEBUG,
           "index = %lld, firstCell = %lld, lastCell = %lld, timestamp = %lld, type = %lld", i,
           cell.firstCell, cell.lastCell, cell.ts, type);
    if (timeRange && cell.ts != kRowColDefaultVersion) timeRange->Widen(cell.ts);
  }
  size_t failed = 0;
  const int err = IsPutOfCells(type)      ? EncodePuts(enc, type, &failed)
                  : IsDeleteOfCells(type) ? EncodeDeletes(enc, type, &failed)
                                          : 0;
  if (err) {
    GTRACE(ApiCommon, ERROR, "Encoding cf: %s failed %d at %d\n", family.empty() ? "(nil)" : family,
           err, failed);
  }
  return err;
}

int VorlCColumnFamily::EncodePuts(RowColEncoder* enc, int type, size_t* failed) const {
  enc->Reset();
  for (size_t i = 0; i < kvs.size(); ++i) {
    if (const int err = kvs[i].readKeyValue(enc)) {
      GTRACE(ApiCommon, ERROR, "Put row failed %lld type %lld", err, type);
      *failed = i;
      return err;
    }
  }
  return 0;
}

int VorlCColumnFamily::EncodeDeletes(RowColEncoder* enc, int type, size_t* failed) const {
  std::vector<CellDelete> deletes;
  deletes.reserve(kvs.size());
  for (const VorlCKeyValue& cell : kvs) {
    deletes.push_back({KindOfDelete(cell, type), cell.qualifier(), cell.ts});
  }
  const int err = EncodeCellDeletes(deletes, enc, failed);
  if (!err) return 0;
  const CellDelete& refused = deletes[*failed];
  if (type == ApiCommonPut::AsyncDeleteColumns) {
    GTRACE(ApiCommon, ERROR, "Delete async failed %lld type %lld qual %lld", err, type,
           refused.qualifier.size());
  } else {
    GTRACE(ApiCommon, ERROR, "Delete failed %lld type %lld qual %lld del %lld", err, type,
           refused.qualifier.size(), refused.kind == CellDelete::ExactVersion);
  }
  return err;
}

VorlCRowcolColumnFamily::VorlCRowcolColumnFamily(const ParsedRow& row) {
  const auto* const base = reinterpret_cast<const char*>(row.baseAddr);
  cells_.reserve(row.vvalinfo.size());
  for (const ParsedRow::Colinfo& column : row.vcolinfo) {
    for (int i = 0; i < column.versions; ++i) {
      const ParsedRow::Valinfo& value = row.vvalinfo[cells_.size()];
      const std::string_view name(base + column.coff, column.clen);
      if (!cells_.empty() && name < cells_.back().qualifier) isSorted_ = false;
      cells_.push_back({name, {base + value.valoff, value.vallen}, value.ts});
    }
  }
}

uint32_t VorlCRowcolColumnFamily::Find(std::string_view qualifier) const {
  if (!isSorted_) return VorlColumnFamily::Find(qualifier);
  const auto found = std::ranges::lower_bound(cells_, qualifier, {}, &CellBytes::qualifier);
  const bool isThere = found != cells_.end() && found->qualifier == qualifier;
  return isThere ? found - cells_.begin() : cells_.size();
}

template <class Fill>
VorlCColumnFamily& VorlCRowConstraint::FillFamily(std::string_view family, Fill fill) {
  for (const auto& known : columnFamilies) {
    if (known->family == family) return fill(*known), *known;
  }
  auto added = std::make_unique<VorlCColumnFamily>();
  added->family = family;
  fill(*added);
  return *columnFamilies.emplace_back(std::move(added));
}

VorlCColumnFamily& VorlCRowConstraint::addFamily(std::string_view family) {
  return FillFamily(family, [](VorlCColumnFamily&) {});
}

VorlCColumnFamily& VorlCRowConstraint::addFamilyById(int id) {
  columnFamilies.push_back(std::make_unique<VorlCColumnFamily>());
  columnFamilies.back()->id = id;
  return *columnFamilies.back();
}

VorlCColumnFamily& VorlCRowConstraint::addColumn(std::string_view family,
                                                 std::string_view qualifier) {
  return FillFamily(family, [&](VorlCColumnFamily& found) {
    if (!qualifier.empty()) found.addName(qualifier);
  });
}

VorlCKeyValue& VorlCRowConstraint::addCell(std::string_view family, std::string_view qualifier,
                                           std::string_view value, int64_t ts, bool deleteColumn) {
  VorlCKeyValue* added = nullptr;
  FillFamily(family, [&](VorlCColumnFamily& found) {
    added = &found.addColVal(qualifier, value, ts);
    added->deleteColumn = deleteColumn;
  });
  return *added;
}

void VorlCRowConstraint::Sort() {
  std::sort(columnFamilies.begin(), columnFamilies.end(),
            [](const auto& l, const auto& r) { return sortColumnFamilyFunc(*l, *r); });
  for (const auto& family : columnFamilies) family->SortCells();
}

void VorlCRowConstraint::encodeRowConstraintMsg(RowConstraint* message, bool, bool) {
  if (setMaxVersions) message->set_maxversions(numVersions);
  if (minStamp != NoMinStamp) message->set_mintimestamp(minStamp);
  if (maxStamp != NoMaxStamp) message->set_maxtimestamp(maxStamp);
  EncodeColumns(message);
}

void VorlCRowConstraint::EncodeColumns(RowConstraint* message) const {
  for (const auto& family : columnFamilies) {
    Qualifier* const columns = message->add_qualifiers();
    columns->set_family(family->getFamilyId());
    for (const VorlCKeyValue& cell : family->kvs) {
      columns->add_qualifiers()->assign(cell.qualifier());
    }
  }
}

size_t VorlCRowConstraint::CountCells() const {
  size_t cells = 0;
  for (const auto& family : columnFamilies) cells += family->kvs.size();
  return cells;
}

bool sortColumnFamilyFunc(const VorlColumnFamily& l, const VorlColumnFamily& r) {
  return l.getFamilyId() < r.getFamilyId();
}

bool sortKeyValueFunc(const VorlCKeyValue& l, const VorlCKeyValue& r) {
  const int order = l.qualifier().compare(r.qualifier());
  return order != 0 ? order < 0 : l.ts > r.ts;
}

}  // namespace vorl::fs
