#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/rowfmt/documents/time_descriptor.h"
#include "fs/proto/dbserver.pb.h"

// How the rows of both kinds of table are kept, written and read. This is plain code on memory: a
// function that can fail returns 0 or EINVAL.
//
// A stored row is one string. For each family that has something, by rising id:
//
//   id      4 bytes
//   length  4 bytes
//   shape   1 byte
//   bytes   what a read of all its versions sends
namespace vorl::fs::standin {

class Filter;

// All that is known of a table, except its tablets. It never changes once tablets have it.
struct Schema {
  struct Denial {
    uint32_t uid;
    int family;
    AccessResponse::Action action;
  };
  static constexpr int DefaultFamily = 1;  // of a JSON table

  uint64_t version = 1;
  std::string uuid;
  TableAttr attr;
  TableAces aces;
  std::vector<ColumnFamilyAttr> families;  // by rising id
  std::vector<TableReplicaDesc> replicas, indexes;
  std::vector<TableUpstreamDesc> upstreams;
  int lastFamily = 0;
  uint32_t lastReplica = 0, lastUpstream = 0;  // indexes count as replicas
  std::vector<Denial> denials;

  // Returns null if there is no such family.
  const SchemaFamily* Family(int id) const;
};

struct FamilyBytes {
  enum Shape : uint8_t {
    Plain,     // can be sent as it is
    Versions,  // cells, of which some have several
    Hidden,    // a document that has lost its "v": it takes changes, but is never sent
  };
  int id;
  std::string_view bytes;
  Shape shape = Plain;
};

// Takes the first family off a stored row that isn't empty.
FamilyBytes TakeFamily(std::string_view* row);

// One change of one row. It borrows its bytes, which nothing has checked yet.
struct RowWrite {
  std::string_view key;
  std::vector<FamilyBytes> families = {};
  std::optional<int64_t> deleteUpTo = {};  // deletes the row up to this time; INT64_MAX: up to now
};

// Applies a write to the stored row `old`, and puts the result into `next`. An empty string means
// that there is no row.
int ApplyWrite(const Schema& schema, const TimeAndUniq& stamp, const RowWrite& write,
               std::string_view old, std::string* next);
// Returns the row without what has expired, and without families that the schema lacks.
std::string Compacted(const Schema& schema, int64_t now, std::string_view row);

// One version of a column. It borrows its strings.
struct Cell {
  const SchemaFamily* family;
  std::string_view qualifier;
  int64_t timestamp;
  std::string_view value;
};

// Reads rows under one constraint and one filter. It borrows all that it is given.
class RowReader {
 public:
  using Index = google::protobuf::RepeatedPtrField<FamilyValueIndex>;

  RowReader(const Schema& schema, int64_t now) : schema_(schema), now_(now) {}

  // Returns EINVAL for an unknown family or a malformed path. `filter` may be null.
  int Prepare(const RowConstraint& constraint, Filter* filter);
  bool Wants(int family) const { return wanted_.empty() || wanted_.count(family) > 0; }

  // Appends to `payload` what constraint and filter leave of a stored row, and lists its families
  // in `index`.
  void Read(std::string_view key, std::string_view row, std::string* payload, Index* index) const;
  // Whether constraint and filter leave anything of the row. Also true if there is no such row, but
  // the filter passes a missing one.
  bool Holds(std::string_view key, std::string_view row) const;
  // Returns what is left of a binary table's row. The cells are valid until the row changes, or
  // until this thread calls this again.
  std::vector<Cell> Cells(std::string_view key, std::string_view row) const;

 private:
  // Defined in cell_rows.cc.
  std::vector<Cell> Unfiltered(std::string_view row) const;
  void ReadCells(std::string_view key, std::string_view row, std::string* payload,
                 Index* index) const;
  bool SendsAsStored(std::string_view row) const;
  // Defined in document_rows.cc.
  std::vector<FamilyBytes> Living(std::string_view row) const;
  bool Passes(std::string_view key, std::span<const FamilyBytes> living) const;
  void ReadDocument(std::string_view key, std::string_view row, std::string* payload,
                    Index* index) const;
  std::string Project(const FamilyBytes& family) const;

  static void Send(int family, std::string_view bytes, std::string* payload, Index* index);

  const Schema& schema_;
  const int64_t now_;
  const RowConstraint* constraint_ = nullptr;
  Filter* filter_ = nullptr;
  // Maps each wanted family to its wanted columns or paths, sorted. If a family has none here, all
  // its columns are wanted; if the map is empty, all families are.
  std::map<int, std::vector<std::string_view>> wanted_;
};

// The functions below are for rows.cc. The Merge functions apply a write to what one family has.

// Defined in cell_rows.cc.
int MergeCells(const SchemaFamily& family, int64_t now, std::string_view write,
               std::string_view old, std::string* next, FamilyBytes::Shape* shape);
std::string LivingCells(const SchemaFamily& family, int64_t now, std::string_view stored);
// Encodes the cells of one family, which come in the order of a cell stream.
void EncodeCells(std::span<const Cell> cells, std::string* stream);
std::string FamilyDelete(int64_t upTo);

// Defined in document_rows.cc.
int MergeDocument(const Schema& schema, const SchemaFamily& family, const TimeAndUniq& stamp,
                  std::string_view write, std::string_view old, std::string* next,
                  FamilyBytes::Shape* shape);
bool HasExpired(const SchemaFamily& family, int64_t now, std::string_view document);

// Cells and documents that are older than this have outlived the family's time to live.
inline int64_t OldestLiving(const SchemaFamily& family, int64_t now) {
  return family.ttl() > 0 ? now - family.ttl() : INT64_MIN;
}

// A PrinterCB that appends to a std::string.
inline void PrintToString(void* text, const uint8_t* bytes, uint64_t length) {
  static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes), length);
}

}  // namespace vorl::fs::standin
