#pragma once

#include <jni.h>

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/jni/java_buffer.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"
#include "fs/common/rowfmt/cells/cell_deletes.h"
#include "fs/common/rowfmt/cells/row_records.h"

namespace vorl::fs {

class RowColEncoder;

// What several puts have in common that one native call reads: the IDs of their fields, and a frame
// for their local references. To make these anew for each put would cost as much as a small put
// itself.
class JavaPuts {
 public:
  explicit JavaPuts(JNIEnv* env)
      : env(env), putIds(PutFieldsInfo::GetInfo(env)), kvIds(KVFieldsInfo::GetInfo(env)) {}

  // Call this before each put is read. The local references of earlier puts may end. False if
  // memory is short.
  bool BeginPut();

  JNIEnv* const env;
  const PutFieldsInfo* const putIds;
  const KVFieldsInfo* const kvIds;

 private:
  std::optional<LocalFrame> frame_;
  int putsInFrame_ = 0;
};

// A Java VorlPut that is being read and checked. Each field is read once. The values stay in their
// Java arrays until Encode() copies them to where the row is built.
//
// Lives on the stack of a native. A row of a few cells takes nothing from the heap.
class JavaRow {
 public:
  enum Kind {
    Cells,     // the cells of a put or delete
    Document,  // encoded bytes for each family
    Append,    // cells, each a column of its own
  };

  struct Cell {
    std::string_view qualifier;
    JavaSlice value;  // in a document: all bytes of a family
    int64_t timestamp = 0;
    CellDelete::Kind deletes = CellDelete::UpToVersion;
  };
  // A column family for which the put has something to write.
  struct Family {
    int32_t id;
    size_t firstCell;
    size_t numCells;
  };

  JavaRow(const JavaPuts& puts, jobject put, Kind kind)
      : ids(puts.putIds), env_(puts.env), put_(put), kind_(kind), kvIds_(puts.kvIds) {}

  // A row keeps the values of at most this many cells in their Java arrays. The values of later
  // cells are copied at once, for Java allows only a limited number of local references.
  static constexpr int MaxCellsHeld = 256;
  static constexpr int MaxReferences = 3 * MaxCellsHeld + 16;

  // These answer 0, EINVAL, E2BIG if the row is too large, or ENOMEM.
  int ReadHead();  // fills the members from `type` to `rowTimeStamp`
  int ReadFamilies();

  std::span<Cell> CellsOf(const Family& family) {
    return std::span(cells_).subspan(family.firstCell, family.numCells);
  }
  // An upper limit for the bytes that Encode() writes for all families together.
  size_t EncodedBound() const;
  // Writes the family's encoded cells to `*out`, and moves `*out` to their end. Answers 0 or
  // EINVAL.
  int Encode(const Family& family, char** out, DBTimeRange* timeRange);

 private:
  alignas(std::max_align_t) char stack_[2048];
  std::pmr::monotonic_buffer_resource scratch_{stack_, sizeof stack_};

 public:
  const PutFieldsInfo* const ids;
  char type = 0;
  JavaSlice key;
  JavaSlice tableUuid;
  int64_t rowTimeStamp = 0;
  std::pmr::vector<Family> families{&scratch_};
  int numCells = 0;
  int64_t size = 0;                // of key, uuid, qualifiers and values
  jobjectArray keyvals = nullptr;  // a local reference, good until the next JavaPuts::BeginPut()

 private:
  int ReadCellFamilies(std::span<const jint> familyIds);
  int ReadCell(int index, bool beginsFamily);
  int ReadCellFields(jobject kv, bool beginsFamily, bool isHeld);
  bool ReadSlices(jobject kv, bool needsQualifier, JavaSlice* qualifier, JavaSlice* value);
  int ReadDocument(std::span<const jint> familyIds);
  int ReadPiece(jobject buffer, int index, jint position, jint limit, JavaSlice* piece);
  std::string_view Stage(const JavaSlice& bytes);
  int Count(int64_t bytes);
  int EncodePuts(std::span<Cell> cells, RowColEncoder* encoder, char** out) const;
  int EncodeDeletes(std::span<const Cell> cells, RowColEncoder* encoder);
  int RefuseCell(int err) const;

  JNIEnv* const env_;
  const jobject put_;
  const Kind kind_;
  const KVFieldsInfo* const kvIds_;
  std::pmr::vector<Cell> cells_{&scratch_};
};

}  // namespace vorl::fs
