#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/common/assert.h"
#include "fs/common/rowfmt/cells/parsed_row.h"

// How C callers describe a row that they write or read: a constraint holds families, and
// these hold cells. All of it belongs to one request, and to one thread at a time.
namespace vorl::fs {

struct DBTimeRange;

// The name of a family, for all results that have it.
using SharedStringRef = std::shared_ptr<const std::string>;

// Its qualifier and its value are borrowed, unless it has been told to copy them.
class VorlCKeyValue final : public ApiCommonKeyValue {
 public:
  VorlCKeyValue(std::string_view name, std::string_view bytes, int64_t version, bool copy);
  VorlCKeyValue(VorlCKeyValue&&) = default;
  VorlCKeyValue& operator=(VorlCKeyValue&&) = default;

  std::string_view qualifier() const { return qualifier_; }
  // A number's bytes lie in the cell, so they move with it.
  std::string_view value() const {
    return longValueSet ? std::string_view(reinterpret_cast<const char*>(&longValue), 8) : value_;
  }
  // It is a copy from now on.
  void updateValue(const std::string& newValue) override;
  // Writes it as a cell of a put. 0 or the encoder's status.
  int readKeyValue(RowColEncoder* enc) const;

  int64_t ts;
  int64_t longValue = 0;
  bool longValueSet = false;
  bool firstCell = true;  // of the run with its qualifier
  bool lastCell = true;
  bool deleteColumn = false;

 private:
  std::string_view qualifier_;
  std::string_view value_;
  std::unique_ptr<char[]> copies_;
};

// A cell as a caller gets it. It points into its family, or with `doesCopyMem` into
// `copies`.
struct VorlCCell {
  // With `doesCopyMem`, for who has changed family, qualifier or value.
  void CopyIfWanted();

  std::string_view row;
  std::string_view family;
  std::string_view qualifier;
  std::string_view value;
  int familyId = 0;
  int64_t ts = 0;
  bool doesCopyMem = false;
  std::unique_ptr<char[]> copies;
};

class VorlColumnFamily {
 public:
  virtual ~VorlColumnFamily() = default;

  virtual uint32_t getCellCount() const = 0;
  // These leave the cell's row alone. 0, or ERANGE and ENOENT if there is no such cell.
  int getCellAt(uint32_t index, VorlCCell* cell) const;
  int getCell(std::string_view qualifier, VorlCCell* cell) const;

  int getFamilyId() const {
    VORL_ASSERT(id != 0);
    return id;
  }
  void setFamily(SharedStringRef name) {
    family = *name;
    familyRef_ = std::move(name);
  }

  std::string_view family;  // borrowed, unless it was set
  int id = 0;               // 0 until the table's schema has been asked

 protected:
  struct CellBytes {
    std::string_view qualifier;
    std::string_view value;
    int64_t ts;
  };
  virtual CellBytes CellAt(uint32_t index) const = 0;
  // The first of this name, or the number of cells.
  virtual uint32_t Find(std::string_view qualifier) const;

 private:
  SharedStringRef familyRef_;
};

class VorlCColumnFamily final : public VorlColumnFamily {
 public:
  uint32_t getCellCount() const override { return kvs.size(); }

  // Good until the next one is added.
  VorlCKeyValue& addColVal(std::string_view qualifier, std::string_view value = {},
                           int64_t ts = kRowColDefaultVersion) {
    return kvs.emplace_back(qualifier, value, ts, copyValues);
  }
  // Into the order of a cell stream; equal ones stay as they were added.
  void SortCells();
  // As a stream of its own, for a put or a delete of this type. `timeRange`, unless it is
  // null, is widened by the versions that were given. 0 or the encoder's status.
  int EncodeCells(RowColEncoder* enc, DBTimeRange* timeRange, int type) const;

  // Names a column to be read, once.
  void addName(std::string_view qualifier);

  std::vector<VorlCKeyValue> kvs;
  bool copyValues = false;
  std::string_view jsonData;  // its piece of a document; borrowed

 private:
  CellBytes CellAt(uint32_t index) const override {
    return {kvs[index].qualifier(), kvs[index].value(), kvs[index].ts};
  }
  int EncodePuts(RowColEncoder* enc, int type, size_t* failed) const;
  int EncodeDeletes(RowColEncoder* enc, int type, size_t* failed) const;

  std::unordered_set<std::string_view> names_;  // of the cells, once addName has made many
};

// The cells of a row that a server has sent, where they lie.
class VorlCRowcolColumnFamily final : public VorlColumnFamily {
 public:
  explicit VorlCRowcolColumnFamily(const ParsedRow& row);

  uint32_t getCellCount() const override { return cells_.size(); }

 private:
  CellBytes CellAt(uint32_t index) const override { return cells_[index]; }
  uint32_t Find(std::string_view qualifier) const override;

  std::vector<CellBytes> cells_;
  bool isSorted_ = true;  // by name, as servers send them
};

// What can't be added for lack of memory leaves no trace: a family without cells could stand
// for all that it has.
class VorlCRowConstraint final : public ApiCommonRowConstraint {
 public:
  static constexpr int64_t NoMinStamp = INT64_MIN + 1;
  static constexpr int64_t NoMaxStamp = INT64_MAX;

  VorlCRowConstraint() : ApiCommonRowConstraint(false) {}

  // The one of this name, which is borrowed; made if there is none.
  VorlCColumnFamily& addFamily(std::string_view family);
  // A new one, without a name.
  VorlCColumnFamily& addFamilyById(int id);
  // Names a column to be read, once; with an empty qualifier only its family.
  VorlCColumnFamily& addColumn(std::string_view family, std::string_view qualifier);
  // Good until the next one is added.
  VorlCKeyValue& addCell(std::string_view family, std::string_view qualifier,
                         std::string_view value, int64_t ts = kRowColDefaultVersion,
                         bool deleteColumn = false);

  // Before it is sent, and once all families have their ids.
  void Sort();
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isStream) override;
  void EncodeColumns(RowConstraint* message) const;
  size_t CountCells() const;

  std::vector<std::unique_ptr<VorlCColumnFamily>> columnFamilies;
  int64_t minStamp = NoMinStamp;
  int64_t maxStamp = NoMaxStamp;
  int numVersions = 1;  // if setMaxVersions

 private:
  template <class Fill>
  VorlCColumnFamily& FillFamily(std::string_view family, Fill fill);
};

bool sortColumnFamilyFunc(const VorlColumnFamily& l, const VorlColumnFamily& r);
// By qualifier, then the newest first.
bool sortKeyValueFunc(const VorlCKeyValue& l, const VorlCKeyValue& r);

}  // namespace vorl::fs
