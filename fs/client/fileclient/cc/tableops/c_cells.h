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

// How C callers describe a row that they write or read: a constraint holds families, and families
// hold cells. All these objects belong to one request. Only one thread at a time may use them.
namespace vorl::fs {

struct DBTimeRange;

// A family's name, shared by all results that have the family.
using SharedStringRef = std::shared_ptr<const std::string>;

// One cell. Its qualifier and value are borrowed, unless `copy` is set.
class VorlCKeyValue final : public ApiCommonKeyValue {
 public:
  VorlCKeyValue(std::string_view name, std::string_view bytes, int64_t version, bool copy);
  VorlCKeyValue(VorlCKeyValue&&) = default;
  VorlCKeyValue& operator=(VorlCKeyValue&&) = default;

  std::string_view qualifier() const { return qualifier_; }
  // If the value is a number, its bytes lie in this object. So the answer is good only until the
  // cell moves.
  std::string_view value() const {
    return longValueSet ? std::string_view(reinterpret_cast<const char*>(&longValue), 8) : value_;
  }
  // Sets another value. From now on, the cell owns copies of its qualifier and value.
  void updateValue(const std::string& newValue) override;
  // Encodes the cell for a put. Answers 0 or the encoder's error.
  int readKeyValue(RowColEncoder* enc) const;

  int64_t ts;
  int64_t longValue = 0;
  bool longValueSet = false;
  bool firstCell = true;  // the first of the cells with its qualifier
  bool lastCell = true;
  bool deleteColumn = false;

 private:
  std::string_view qualifier_;
  std::string_view value_;
  std::unique_ptr<char[]> copies_;
};

// A cell that a caller has asked for. Its texts point into the family's memory, or into `copies` if
// `doesCopyMem` is set.
struct VorlCCell {
  // Call this after you have changed family, qualifier or value. If `doesCopyMem` is set, it copies
  // them.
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
  // These fill `cell`, except for its row. They answer 0; if there is no such cell, getCellAt
  // answers ERANGE, and getCell ENOENT.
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

  std::string_view family;  // borrowed, unless setFamily() has set it
  int id = 0;               // 0 until it was looked up in the table's schema

 protected:
  struct CellBytes {
    std::string_view qualifier;
    std::string_view value;
    int64_t ts;
  };
  virtual CellBytes CellAt(uint32_t index) const = 0;
  // Answers the index of the first cell with this qualifier, or the number of cells if there is
  // none.
  virtual uint32_t Find(std::string_view qualifier) const;

 private:
  SharedStringRef familyRef_;
};

class VorlCColumnFamily final : public VorlColumnFamily {
 public:
  uint32_t getCellCount() const override { return kvs.size(); }

  // Adds a cell. The answer is good until the next cell is added.
  VorlCKeyValue& addColVal(std::string_view qualifier, std::string_view value = {},
                           int64_t ts = kRowColDefaultVersion) {
    return kvs.emplace_back(qualifier, value, ts, copyValues);
  }
  // Sorts the cells by qualifier and version, as the encoding needs them. Cells that are equal in
  // both keep their order.
  void SortCells();
  // Encodes the cells for a put or a delete of this type. Widens `timeRange`, unless it is null, so
  // that it holds all versions that the caller has given. Answers 0 or the encoder's error.
  int EncodeCells(RowColEncoder* enc, DBTimeRange* timeRange, int type) const;

  // Adds a column that is to be read, unless it is there already.
  void addName(std::string_view qualifier);

  std::vector<VorlCKeyValue> kvs;
  bool copyValues = false;
  std::string_view jsonData;  // what the family holds of a document; borrowed

 private:
  CellBytes CellAt(uint32_t index) const override {
    return {kvs[index].qualifier(), kvs[index].value(), kvs[index].ts};
  }
  int EncodePuts(RowColEncoder* enc, int type, size_t* failed) const;
  int EncodeDeletes(RowColEncoder* enc, int type, size_t* failed) const;

  // The cells' qualifiers. Empty until addName() has added many.
  std::unordered_set<std::string_view> names_;
};

// The cells of a row that a server has sent. They point into the reply's memory.
class VorlCRowcolColumnFamily final : public VorlColumnFamily {
 public:
  explicit VorlCRowcolColumnFamily(const ParsedRow& row);

  uint32_t getCellCount() const override { return cells_.size(); }

 private:
  CellBytes CellAt(uint32_t index) const override { return cells_[index]; }
  uint32_t Find(std::string_view qualifier) const override;

  std::vector<CellBytes> cells_;
  bool isSorted_ = true;  // by qualifier, as servers send them
};

// The families, columns and cells that a C caller reads or writes in a row. If there is no memory
// for a cell, its new family isn't added either: a family without cells could stand for all its
// cells.
class VorlCRowConstraint final : public ApiCommonRowConstraint {
 public:
  static constexpr int64_t NoMinStamp = INT64_MIN + 1;
  static constexpr int64_t NoMaxStamp = INT64_MAX;

  VorlCRowConstraint() : ApiCommonRowConstraint(false) {}

  // Answers the family of this name, and adds it if there is none. The name is borrowed.
  VorlCColumnFamily& addFamily(std::string_view family);
  // Adds a family without a name.
  VorlCColumnFamily& addFamilyById(int id);
  // Adds a column that is to be read, unless it is there already. With an empty qualifier, adds
  // only the family.
  VorlCColumnFamily& addColumn(std::string_view family, std::string_view qualifier);
  // Adds a cell. The answer is good until the next cell is added.
  VorlCKeyValue& addCell(std::string_view family, std::string_view qualifier,
                         std::string_view value, int64_t ts = kRowColDefaultVersion,
                         bool deleteColumn = false);

  // Call this once all families have their IDs, and before the request is sent.
  void Sort();
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isStream) override;
  void EncodeColumns(RowConstraint* message) const;
  size_t CountCells() const;

  std::vector<std::unique_ptr<VorlCColumnFamily>> columnFamilies;
  int64_t minStamp = NoMinStamp;
  int64_t maxStamp = NoMaxStamp;
  int numVersions = 1;  // counts only if setMaxVersions is set

 private:
  template <class Fill>
  VorlCColumnFamily& FillFamily(std::string_view family, Fill fill);
};

bool sortColumnFamilyFunc(const VorlColumnFamily& l, const VorlColumnFamily& r);
// Orders cells by qualifier. Of cells with the same qualifier, the newest comes first.
bool sortKeyValueFunc(const VorlCKeyValue& l, const VorlCKeyValue& r);

}  // namespace vorl::fs
