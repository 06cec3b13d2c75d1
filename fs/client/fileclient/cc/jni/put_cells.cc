/*
 * Checks the fields of one Java put, delete or append, and turns them first into cells and then
 * into the bytes of the row. ReadHead() must come first, because ReadFamilies() chooses the layout
 * by `type`; only after both do EncodedBound() and Encode() have cells to work on. Qualifiers are
 * copied into the row's scratch memory, while the values of the first cells stay in Java arrays
 * until Encode() copies them to their final place. The sizes read on the way add up in `size`,
 * which limits the row and later gives the bound for the output.
 */
#include "fs/client/fileclient/cc/jni/put_cells.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/schema.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniPutCells;

using Put = ApiCommonPut;
constexpr char SyncDeleteColumns = 20;

// The most bytes that the encoding adds to a cell: the start of the map, two lengths, the token and
// the version.
constexpr size_t MaxCellOverhead = 1 + 2 + 4 + 1 + 8;

// Tests a range, so no type other than a row delete may have a value between these two constants.
bool DeletesRow(char type) {
  return type >= Put::SyncDeleteRow && type <= Put::BufferedDeleteRow;
}

bool HasSeparateLayout(char type) {
  return type == Put::AsyncPut || type == Put::AsyncDeleteColumns || type == Put::AsyncDeleteExact;
}

bool HasSerializedLayout(char type) {
  return type == Put::SyncPut || type == Put::BufferedPut || type == SyncDeleteColumns ||
         type == Put::BufferedDeleteColumns;
}

int Refuse(const char* why) {
  GTRACE(JniCommon, ERROR, "Invalid put request: %s", why);
  return EINVAL;
}

// The encoder writes through this function. `place` points to the pointer to write at, which moves
// on. If `bytes` is null, it only leaves room for them.
void WriteAt(void* place, const uint8_t* bytes, uint64_t length) {
  // A reference to the caller's own pointer, so that Encode() and its caller see it move.
  // EncodePuts() needs this to find the room left for a value.
  char*& at = *static_cast<char**>(place);
  if (bytes) memcpy(at, bytes, length);
  at += length;
}

// Within a column the newest version comes first: b@1, a@5, a@9 become a@9, a@5, b@1.
bool ComesBefore(const JavaRow::Cell& a, const JavaRow::Cell& b) {
  const int order = a.qualifier.compare(b.qualifier);
  return order != 0 ? order < 0 : a.timestamp > b.timestamp;
}

}  // namespace

bool JavaPuts::BeginPut() {
  constexpr int PutsPerFrame = 32;
  // Puts 0, 32, 64 and so on open a new frame. emplace() ends the old frame before it makes the
  // next, so the references of the 32 puts before die here. One frame has room for 32 * 784 =
  // 25088 references.
  if (putsInFrame_++ % PutsPerFrame != 0) return true;
  if (frame_.emplace(env, PutsPerFrame * JavaRow::MaxReferences)) return true;
  ClearJavaException(env);
  return false;
}

int JavaRow::Count(int64_t bytes) {
  if ((size += bytes) <= INT32_MAX) return 0;
  GTRACE(JniCommon, ERROR, "Invalid put request: a row of more than %lld bytes", INT32_MAX);
  return E2BIG;
}

// The copy lives as long as the JavaRow, because the monotonic `scratch_` gives nothing back
// earlier. So cells may keep views of it even when `cells_` grows and moves.
std::string_view JavaRow::Stage(const JavaSlice& bytes) {
  if (bytes.length == 0) return "";
  char* const copy = static_cast<char*>(scratch_.allocate(bytes.length, 1));
  bytes.CopyTo(env_, copy);
  return {copy, static_cast<size_t>(bytes.length)};
}

int JavaRow::ReadHead() {
  if (!put_ || !ids) return EINVAL;
  type = env_->GetByteField(put_, ids->FID_PUTtype);
  const bool isKnown = DeletesRow(type) || HasSeparateLayout(type) || HasSerializedLayout(type);
  if (kind_ == Append ? type != Put::SyncPut : !isKnown) {
    GTRACE(JniCommon, ERROR, "Invalid put request: type %d", type);
    return EINVAL;
  }
  const auto bytesOf = [this](jfieldID field) {
    return JavaSlice::OfWhole(env_, env_->GetObjectField(put_, field)).value_or(JavaSlice());
  };
  key = bytesOf(ids->FID_PUTkey);
  tableUuid = bytesOf(ids->FID_PUTtableUuid);
  rowTimeStamp = env_->GetLongField(put_, ids->FID_PUTrowTimeStamp);
  return Count(int64_t{key.length} + tableUuid.length);
}

int JavaRow::ReadFamilies() {
  if (DeletesRow(type)) return 0;
  // Java's own total is tested first, so that an oversized row is refused before its cells are
  // read. Passing INT32_MAX + 1 makes Count() fail whatever `size` is by now.
  if (env_->GetLongField(put_, ids->FID_PUTrowTotalBytes) > INT32_MAX) {
    return Count(int64_t{INT32_MAX} + 1);
  }
  std::pmr::vector<jint> familyIds(&scratch_);
  const jint count = env_->GetIntField(put_, ids->FID_PUTnumFamilies);
  if (!ReadLeadingInts(env_, put_, ids->FID_PUTfamilies, count, &familyIds)) {
    return Refuse("numFamilies doesn't fit families");
  }
  families.reserve(count);
  return kind_ == Document ? ReadDocument(familyIds) : ReadCellFamilies(familyIds);
}

// The cells of all families lie one after another in `keyvals`, and the counts cut them up. With
// counts {2, 0, 1}, cells 0 and 1 go to the first family, the second gets no entry, and cell 2
// goes to the third.
int JavaRow::ReadCellFamilies(std::span<const jint> familyIds) {
  std::pmr::vector<jint> counts(&scratch_);
  if (!ReadLeadingInts(env_, put_, ids->FID_PUTcellsPerFamily, familyIds.size(), &counts)) {
    return Refuse("numFamilies doesn't fit cellsPerFamily");
  }
  int64_t total = 0;
  for (const jint count : counts) {
    if (count < 0) return Refuse("a negative number of cells");
    total += count;
  }
  keyvals = static_cast<jobjectArray>(env_->GetObjectField(put_, ids->FID_PUTkeyvals));
  if (total > 0 && !keyvals) return Refuse("cellsPerFamily doesn't fit keyvals");
  if (!kvIds_) return EINVAL;

  // The total comes from Java and hasn't been compared with the array's length, so a huge one
  // mustn't reserve memory here. ReadCell() notices where the array really ends.
  cells_.reserve(std::min<int64_t>(total, MaxCellsHeld));
  for (size_t i = 0; i < counts.size(); ++i) {
    if (counts[i] == 0) continue;
    GTRACE(ApiCommon, DEBUG, "encodeRow cf_id=%lld cells=%lld typ=%lld", familyIds[i], counts[i],
           type);
    const size_t first = cells_.size();
    for (int j = 0; j < counts[i]; ++j, ++numCells) {
      if (const int err = ReadCell(numCells, j == 0)) {
        GTRACE(ApiCommon, ERROR, "read key values failed @ %lld : %lld cellpos %lld err %lld", i, j,
               numCells, err);
        return err;
      }
    }
    // ReadCellFields() can drop cells of an AsyncDeleteExact. So the family lists what was really
    // stored, and is left out if that is nothing.
    if (cells_.size() > first) families.push_back({familyIds[i], first, cells_.size() - first});
  }
  return 0;
}

int JavaRow::ReadCell(int index, bool beginsFamily) {
  const SlowOperation timer;
  std::optional<LocalFrame> own;
  // From cell 256 on, each cell has a frame of its own, which ends with this call. It holds three
  // references at most: the cell, its qualifier array and its value array. Since the value's array
  // can't be reached afterwards, `isHeld` is false and the value is copied at once.
  if (index >= MaxCellsHeld && !own.emplace(env_, 4)) return ClearJavaException(env_), ENOMEM;
  const jobject kv = env_->GetObjectArrayElement(keyvals, index);
  if (!kv) {
    ClearJavaException(env_);  // `index` lies beyond the array's end
    GTRACE(ApiCommon, ERROR, "Mismatch in number of key values received index = %lld", index);
    return EINVAL;
  }
  const int err = ReadCellFields(kv, beginsFamily, /*isHeld=*/!own);
  if (const uint64_t millis = timer.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "Encoding took %lld ms", millis);
  }
  return err;
}

// Finds a cell's qualifier and value in its Java object. A delete has no value.
bool JavaRow::ReadSlices(jobject kv, bool needsQualifier, JavaSlice* qualifier, JavaSlice* value) {
  const auto whole = [&](jfieldID field) {
    return JavaSlice::OfWhole(env_, env_->GetObjectField(kv, field));
  };
  const auto take = [](const std::optional<JavaSlice>& found, JavaSlice* to) {
    if (found) *to = *found;
    return found.has_value();
  };
  const bool needsValue = !(type & Put::DeleteBit);
  if (HasSerializedLayout(type)) {
    if (const auto bytes = whole(kvIds_->FID_KVbytebuf)) {
      const auto part = [&](jfieldID offset, jfieldID length) {
        return bytes->Part(env_->GetIntField(kv, offset), env_->GetIntField(kv, length));
      };
      return take(part(kvIds_->FID_KVcoffset, kvIds_->FID_KVclength), qualifier) &&
             (!needsValue || take(part(kvIds_->FID_KVvoffset, kvIds_->FID_KVvlength), value));
    }
    // Only an append may fall back to separate arrays if it has no `bytebuf`.
    if (kind_ != Append) return false;
  }
  return (!needsQualifier || take(whole(kvIds_->FID_KVqualifier), qualifier)) &&
         (!needsValue || take(whole(kvIds_->FID_KVvalue), value));
}

int JavaRow::ReadCellFields(jobject kv, bool beginsFamily, bool isHeld) {
  Cell cell;
  cell.timestamp = env_->GetLongField(kv, kvIds_->FID_KVtimestamp);
  const bool isDelete = type & Put::DeleteBit;
  const bool firstCell =
      isDelete || kind_ == Append || env_->GetBooleanField(kv, kvIds_->FID_KVfirstCell);
  JavaSlice qualifier;
  if (!ReadSlices(kv, firstCell, &qualifier, &cell.value)) {
    return Refuse("a cell lacks an array, or a slice lies outside");
  }
  GTRACE(ApiCommon, DEBUG,
         "index = %lld, firstCell = %lld, timestamp = %lld type=%lld len=%lld vlen=%lld", numCells,
         firstCell, cell.timestamp, type, qualifier.length, cell.value.length);
  // A cell that isn't the first of its column borrows the qualifier of the cell before it. The
  // first cell of a family can't do that: it would take a column of another family, or read from
  // an empty `cells_`.
  if (firstCell ? qualifier.length > UINT16_MAX : beginsFamily) return RefuseCell(-1);
  if (const int err = Count(int64_t{cell.value.length} + (firstCell ? qualifier.length : 0))) {
    return err;
  }
  cell.qualifier = firstCell ? Stage(qualifier) : cells_.back().qualifier;
  if (!isHeld) cell.value = JavaSlice::Of(Stage(cell.value));

  // The order of these tests matters. An exact delete without a qualifier is dropped,
  // `deleteColumn` wins over an empty qualifier, and only after that does an empty qualifier mean
  // the whole family. A cell that matches none keeps UpToVersion. Puts can get WholeFamily too,
  // but EncodePuts() doesn't look at it.
  if (type == Put::AsyncDeleteExact) {
    if (cell.qualifier.empty()) return 0;
    cell.deletes = CellDelete::ExactVersion;
  } else if (isDelete && HasSerializedLayout(type) &&
             env_->GetBooleanField(kv, kvIds_->FID_KVdeleteColumn)) {
    cell.deletes = CellDelete::ExactVersion;
  } else if (cell.qualifier.empty()) {
    cell.deletes = CellDelete::WholeFamily;
  }
  cells_.push_back(cell);
  return 0;
}

// Logs that the encoder refuses a cell, or would refuse it, and answers EINVAL.
int JavaRow::RefuseCell(int err) const {
  if (type == Put::AsyncDeleteColumns) {
    GTRACE(ApiCommon, ERROR, "Del async failed %lld", err);
  } else if (type == Put::AsyncDeleteExact) {
    GTRACE(ApiCommon, ERROR, "Del exact async failed %lld", err);
  } else if (type == Put::AsyncPut) {
    GTRACE(ApiCommon, ERROR, "Put KV failed %lld", err);
  } else if (type & Put::DeleteBit) {
    GTRACE(ApiCommon, ERROR, "Delete Encoder failed%lld", err);
  } else {
    GTRACE(ApiCommon, ERROR, "PutRow Enc failed %lld", err);
  }
  return EINVAL;
}

int JavaRow::ReadDocument(std::span<const jint> familyIds) {
  numCells = familyIds.size();
  const auto buffers =
      static_cast<jobjectArray>(env_->GetObjectField(put_, ids->FID_PUTencBuffers));
  if (const jsize have = LengthOf(env_, buffers); have < numCells) {
    GTRACE(ApiCommon, ERROR, "Invalid index - %lld, limit=%lld", numCells - 1, have);
    return EINVAL;
  }
  std::pmr::vector<jint> positions(&scratch_), limits(&scratch_);
  if (!ReadLeadingInts(env_, put_, ids->FID_PUTencPositions, numCells, &positions) ||
      !ReadLeadingInts(env_, put_, ids->FID_PUTencLimits, numCells, &limits)) {
    return Refuse("fewer positions or limits than families");
  }
  for (int i = 0; i < numCells; ++i) {
    std::optional<LocalFrame> own;
    if (i >= MaxCellsHeld && !own.emplace(env_, 4)) return ClearJavaException(env_), ENOMEM;
    Cell cell;
    if (const int err = ReadPiece(env_->GetObjectArrayElement(buffers, i), i, positions[i],
                                  limits[i], &cell.value)) {
      return err;
    }
    if (cell.value.length == 0) continue;
    if (own) cell.value = JavaSlice::Of(Stage(cell.value));
    // `firstCell` is a place in `cells_`, not `i`, because empty pieces are skipped. If the second
    // of three families is empty, the third gets firstCell 1.
    families.push_back({familyIds[i], cells_.size(), 1});
    cells_.push_back(cell);
  }
  return 0;
}

int JavaRow::ReadPiece(jobject buffer, int index, jint position, jint limit, JavaSlice* piece) {
  if (!buffer) {
    // A missing buffer means that the family is to be deleted, and a fixed piece of bytes takes
    // its place.
    GTRACE(ApiCommon, DEBUG, "del @ fam idx %d\n", index);
    *piece = JavaSlice::Of(jsondeleteCFBuf);
    return Count(piece->length);
  }
  if (position >= limit) {
    GTRACE(ApiCommon, ERROR, "Buf @ %lld, limit=%lld should be > than position=%lld", index, limit,
           position);
  }
  const auto opened = JavaBuffer::Of(env_, buffer);
  if (!opened) return Refuse("a buffer that doesn't show its array");
  const auto range = opened->all().Part(position, int64_t{limit} - position);
  if (!range) return Refuse("a range outside its buffer");
  if (opened->isDirect()) GTRACE(ApiCommon, ERROR, "JNI expects buffer to be nonDirectBuffer");
  GTRACE(ApiCommon, DEBUG, "encoded buffer capacity=%d @ fam idx %d\n", range->length, index);
  *piece = *range;
  return Count(piece->length);
}

// Call this after ReadFamilies(). It takes off key and uuid, which Encode() doesn't write, and
// adds 16 bytes for each cell. One column with a 3-byte qualifier and two 10-byte values gives 23
// + 32 = 55.
size_t JavaRow::EncodedBound() const {
  return size - key.length - tableUuid.length + cells_.size() * MaxCellOverhead;
}

int JavaRow::Encode(const Family& family, char** out, DBTimeRange* timeRange) {
  const std::span<Cell> cells = CellsOf(family);
  if (kind_ == Document) {
    cells[0].value.CopyTo(env_, *out);
    *out += cells[0].value.length;
    return 0;
  }
  for (const Cell& cell : cells) {
    if (cell.timestamp != kRowColDefaultVersion) timeRange->Widen(cell.timestamp);
  }
  RowColEncoder encoder;
  encoder.Init(WriteAt, out);
  const int err =
      type & Put::DeleteBit ? EncodeDeletes(cells, &encoder) : EncodePuts(cells, &encoder, out);
  return err ? RefuseCell(err) : 0;
}

// Java's field `lastCell` isn't read: a column ends where the next qualifier begins.
int JavaRow::EncodePuts(std::span<Cell> cells, RowColEncoder* encoder, char** out) const {
  // std::stable_sort may take a buffer from the heap, so cells that are in order already skip it.
  // Being stable, it keeps cells with equal qualifier and timestamp in Java's order.
  if (!std::is_sorted(cells.begin(), cells.end(), ComesBefore)) {
    std::stable_sort(cells.begin(), cells.end(), ComesBefore);
  }
  bool beginsColumn = true;
  for (size_t i = 0; i < cells.size(); ++i) {
    const Cell& cell = cells[i];
    int err = beginsColumn ? encoder->PutColumn(cell.qualifier.data(), cell.qualifier.size()) : 0;
    // From here on the flag tells whether the next cell begins a column, which also means that
    // this one ends its own. For a@9, a@5, b@1, PutColumn() runs for the first and third cell, and
    // PutValue() gets false, true, true.
    beginsColumn = i + 1 == cells.size() || cells[i + 1].qualifier != cell.qualifier;
    if (!err) err = encoder->PutValue(cell.timestamp, beginsColumn);
    // Given null, WriteAt() only leaves room for the value. `*out` then stands right behind that
    // gap, so the value can be copied straight from its Java array, with no buffer between.
    if (!err) err = encoder->PutBinary(nullptr, cell.value.length);
    if (err) return err;
    cell.value.CopyTo(env_, *out - cell.value.length);
  }
  return 0;
}

int JavaRow::EncodeDeletes(std::span<const Cell> cells, RowColEncoder* encoder) {
  std::pmr::vector<CellDelete> deletes(&scratch_);
  deletes.reserve(cells.size());
  // Unlike puts, deletes aren't sorted here but handed on in Java's order.
  for (const Cell& cell : cells) deletes.push_back({cell.deletes, cell.qualifier, cell.timestamp});
  size_t failed;
  return EncodeCellDeletes(deletes, encoder, &failed);
}

}  // namespace vorl::fs
