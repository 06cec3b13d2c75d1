// Splits documents into the pieces that the families hold, and writes these to the table.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <deque>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/rowfmt/documents/family_split.h"

namespace vorl::fs {
namespace {

// Splits documents by one version of the schema.
class Splitter {
 public:
  // The schema is taken from the table once, here, so later changes of it don't reach this object.
  // All records that one Splitter splits thus follow the same version.
  explicit Splitter(Inode* table);

  // Splits one document. `pieces` gets those that aren't empty, in the order of their families'
  // IDs.
  int Split(Arena* arena, JsonRecord* record, std::vector<PerCFRowCol>* pieces);

 private:
  const SchemaRef schema_;
  // Kept with the longest JSON path first, not by ID. Split also uses it as scratch space, for the
  // bytes of each family are read from its `serBuf`. So one Splitter can't split two records at
  // the same time.
  std::vector<SerFamInfo> families_;
};

Splitter::Splitter(Inode* table) : schema_(table->table().schema()) {
  for (size_t i = 0; i < schema_->sortedCFIds.size(); ++i) {
    const uint32_t id = schema_->sortedCFIds[i];
    SerFamInfo family = {id, StringRef(schema_->cfIdToJsonPath.at(id))};
    if (!schema_->clientCompressionTypes.empty()) {
      // The types are in the order of `sortedCFIds`, so the index fits only until families_ is
      // sorted below.
      family.clientCompressionType = schema_->clientCompressionTypes[i];
    }
    families_.push_back(family);
  }
  // A family takes its field with all that is still in it. So inner families must come first.
  std::sort(families_.begin(), families_.end(), [](const SerFamInfo& a, const SerFamInfo& b) {
    // The path of an inner family is longer than that of the family around it, so the length alone
    // gives a valid order: "a.b.c" (5) comes before "a.b" (3), and that before "a" (1). The order
    // of unrelated paths doesn't matter.
    return a.jsonPath.size_ > b.jsonPath.size_;
  });
}

// All errors are returned before the first piece is added, so a failed call leaves `pieces` empty.
// A successful one can do so, too, if no family got any bytes: jsonPut makes that an EINVAL, while
// jsonCheckAndHelper still sends its request.
int Splitter::Split(Arena* arena, JsonRecord* record, std::vector<PerCFRowCol>* pieces) {
  pieces->clear();
  if (!record || !record->getDocument()) {
    puts("ERROR: Caller needs to provide a valid json record to encode.");
    return EINVAL;
  }
  if (families_.empty()) {
    printf("ERROR: Failed to get CF map, err %d\n", 0);
    return EINVAL;
  }
  if (const int err = getPerFamilySerBuffers(arena, record->getDocument(), families_)) return err;
  for (const SerFamInfo& family : families_) {
    StringRef piece = family.serBuf;
    if (piece.empty()) continue;
    if (family.clientCompressionType != CompressionType::OFF) {
      piece = Document::CompressSerializedDoc(piece, family.clientCompressionType, arena);
    }
    pieces->push_back({static_cast<int32_t>(family.famId), piece});
  }
  // The loop above went by path length. If family 1 has the path "a" and family 2 has "a.b", the
  // pieces were added as 2, 1 and are now put into the order 1, 2.
  std::sort(pieces->begin(), pieces->end(),
            [](const PerCFRowCol& a, const PerCFRowCol& b) { return a.cfid < b.cfid; });
  return 0;
}

// The puts of one call, and their results on the way to its callback.
//
// It deletes itself before it reports the last result. So if you have added a result, touch this
// object only as long as you know of another result that is still missing.
class JsonPutCBCommonCtx {
 public:
  // The two arrays come from the arena and not from this object, because the last callback reads
  // them when the object is already gone. So the arena must live until that callback has returned.
  JsonPutCBCommonCtx(Arena* arena, int numRecs, cbJsonFunc callback, void* ctx)
      : userCB_(callback),
        userCBCtx_(ctx),
        numRecs_(numRecs),
        errList_(NewZeroedArray<int>(arena, numRecs)),
        doneIndexList_(NewZeroedArray<int>(arena, numRecs)) {}

  ApiCommonPut* NewPut(int index, const StringRef& key, const std::vector<PerCFRowCol>& pieces);
  void AddResults(std::span<const std::pair<int, int>> indexesAndErrors);

 private:
  static constexpr int BatchSize = 21;

  struct JsonPutCBCtx {
    JsonPutCBCommonCtx* jcc;
    int putIndex;
    VorlCPut put;
  };

  static void JsonPutCBImpl(int err, void* arg) {
    const auto* const done = static_cast<JsonPutCBCtx*>(arg);
    const std::pair<int, int> result = {done->putIndex, err};
    // This may delete the JsonPutCBCommonCtx and its puts_, and so also what `done` points to.
    // Nothing may use `done` after it.
    done->jcc->AddResults({&result, 1});
  }

  const cbJsonFunc userCB_;
  void* const userCBCtx_;
  const int numRecs_;
  // The rows for apiCommonPutOrDelete and the parameters of the callbacks point to the elements. A
  // deque leaves these in place when it grows at its end; a vector would move them.
  std::deque<JsonPutCBCtx> puts_;

  std::mutex listLock_;  // guards all below
  // The results, in the order in which they came. Each call of the callback gets the next slice.
  int* const errList_;
  int* const doneIndexList_;
  int numDone_ = 0;
  int numTold_ = 0;
  bool telling_ = false;  // a thread calls the callback, and will do so for later results, too
};

ApiCommonPut* JsonPutCBCommonCtx::NewPut(int index, const StringRef& key,
                                         const std::vector<PerCFRowCol>& pieces) {
  JsonPutCBCtx& ctx = puts_.emplace_back();
  ctx.jcc = this;
  ctx.putIndex = index;
  VorlCPut& put = ctx.put;
  put.type = ApiCommonPut::AsyncPut;
  put.isJson = true;
  put.key = key;
  put.setCallBackMethod(JsonPutCBImpl);
  put.setCallBackParam(&ctx);
  for (const PerCFRowCol& piece : pieces)
    put.rc.addFamilyById(piece.cfid).jsonData = piece.cfRowCol.view();
  return &put;
}

// Only one thread at a time calls the callback, and it does so without the lock, so others can add
// results meanwhile. If the results of 50 records come one by one, the slices have 21, 21 and 8.
// If 25 come while the first slice is told, the second one has all 25, and the last 4 follow.
void JsonPutCBCommonCtx::AddResults(std::span<const std::pair<int, int>> indexesAndErrors) {
  std::unique_lock<std::mutex> lock(listLock_);
  for (const auto& [index, err] : indexesAndErrors) {
    // The arrays have numRecs_ places, so each record must get exactly one result. A second one
    // for the same record would end the count too early.
    doneIndexList_[numDone_] = index;
    errList_[numDone_++] = err;
  }
  while (!telling_ && (numDone_ == numRecs_ || numDone_ - numTold_ >= BatchSize)) {
    // These are copied because the members are gone when the last callback is made.
    const cbJsonFunc callback = userCB_;
    void* const ctx = userCBCtx_;
    int* const errors = errList_ + numTold_;
    int* const indexes = doneIndexList_ + numTold_;
    const int count = numDone_ - numTold_;
    const bool isLast = numDone_ == numRecs_;
    // This is set before the lock is released, so results that come during the callback begin the
    // next slice.
    numTold_ = numDone_;
    telling_ = true;
    lock.unlock();
    if (isLast) delete this;
    if (callback) callback(ctx, errors, indexes, count);
    // The mutex no longer exists here. That does no harm, as `lock` doesn't hold it and so its
    // destructor leaves it alone.
    if (isLast) return;
    lock.lock();
    // Threads that added results during the callback saw `telling_` and left. The loop must
    // therefore check again, or their results, perhaps the last ones, would never be told.
    telling_ = false;
  }
}

int CheckAndChange(Inode* table, const FilterMsg* filter, StringRef key,
                   const std::vector<PerCFRowCol>& pieces, bool isDelete, bool isChangelog,
                   VorlCUpdateAndGet* outcome) {
  RowConstraint read;
  std::vector<StringRef> records;
  std::vector<int> ids;
  for (const PerCFRowCol& piece : pieces) {
    // The request reads just the families that it also changes.
    read.add_qualifiers()->set_family(piece.cfid);
    records.push_back(piece.cfRowCol);
    ids.push_back(piece.cfid);
  }
  // This string isn't const because the call wants a mutable pointer to its bytes.
  std::string constraint = read.SerializeAsString();
  const std::string condition = filter ? filter->SerializeAsString() : "";
  return apiCommonUpdateAndGetRPC(
      outcome, table, table->table().client(), /*shouldFlush=*/true, &key, records.data(),
      ids.data(), ids.size(), reinterpret_cast<uint8_t*>(constraint.data()), constraint.size(),
      StringRef(condition), isDelete, /*isMutationRecord=*/false, isChangelog);
}

// Sends one request for each record, one after the other. A record that fails doesn't stop those
// after it, so look into `*retErrors` for the result of each.
int jsonCheckAndHelper(Arena* arena, Inode* table, FilterMsg* const* filters,
                       JsonRecord* const* jsonRecs, int numRecs, int** retErrors, bool** opExecuted,
                       bool isDelete, bool isChangelog, PutDoubts* doubts) {
  if (numRecs < 0 || (numRecs > 0 && !jsonRecs) || !retErrors || !opExecuted) return EINVAL;
  int* const errors = *retErrors = NewZeroedArray<int>(arena, numRecs);
  // Records that are skipped below keep the false from here.
  bool* const executed = *opExecuted = NewZeroedArray<bool>(arena, numRecs);
  std::vector<PerCFRowCol> pieces;
  int last = 0;
  for (int i = 0; i < numRecs; ++i) {
    // Each record gets a new Splitter, since the request before may have brought a new schema.
    last = errors[i] = Splitter(table).Split(arena, jsonRecs[i], &pieces);
    if (last) {
      printf("ERROR %d during encoding @ %d. Ret col = %p\n", last, i, nullptr);
      continue;
    }
    const FilterMsg* const filter = filters ? filters[i] : nullptr;
    // Such a filter can't be serialized: the change would be made without a condition.
    if (filter && filter->ByteSizeLong() > INT32_MAX) {
      printf("ERROR during serialization of filter @ %d.\n", i);
      errors[i] = EINVAL;
      continue;
    }
    VorlCUpdateAndGet outcome;
    last = errors[i] = CheckAndChange(table, filter, jsonRecs[i]->getKey(), pieces, isDelete,
                                      isChangelog, &outcome);
    // Error 0 together with false means that the request went through, but its `condStatus` wasn't
    // 0.
    executed[i] = last == 0 && outcome.condStatus == 0;
    if (doubts) {
      // The doubts add up over all records and are never cleared here. A lost reply counts even if
      // the record succeeded in the end, but being busy counts only if it failed.
      doubts->replyLost |= outcome.replyLost;
      doubts->wasBusy |= last != 0 && outcome.wasBusy;
    }
  }
  return last;
}

}  // namespace

int jsonPut(Arena* arena, Inode* table, JsonRecord* const* jsonRecs, int numRecs, cbJsonFunc cb,
            void* ctx) {
  // Without records no result would ever come, and the JsonPutCBCommonCtx would never delete
  // itself.
  if (numRecs == 0) return 0;
  if (numRecs < 0) return EINVAL;
  auto* const jcc = new JsonPutCBCommonCtx(arena, numRecs, cb, ctx);
  Splitter splitter(table);
  std::vector<PerCFRowCol> pieces;
  std::vector<ApiCommonPut*> rows;
  std::vector<int> indexes;  // the record's index for each row
  std::vector<std::pair<int, int>> failed;
  for (int i = 0; i < numRecs; ++i) {
    // A null `jsonRecs` fails each record with EINVAL. Such errors reach the caller through the
    // callback only, not through the return value.
    const int err = splitter.Split(arena, jsonRecs ? jsonRecs[i] : nullptr, &pieces);
    if (err || pieces.empty()) {
      printf("ERROR %d during encoding @ %d. Ret col = %p, cfs=%d\n", err, i, nullptr, 0);
      failed.emplace_back(i, err ? err : EINVAL);
      continue;
    }
    rows.push_back(jcc->NewPut(i, jsonRecs[i]->getKey(), pieces));
    indexes.push_back(i);
  }
  // If no record could be split, these are all the results, and `jcc` is gone after this.
  // Otherwise each row still lacks its result, which keeps `jcc` alive.
  if (!failed.empty()) jcc->AddResults(failed);
  if (rows.empty()) return 0;

  const int err = apiCommonPutOrDelete(rows, table, table->table().client(), /*shouldFlush=*/false,
                                       /*shouldBlock=*/false, /*isRowMut=*/false);
  if (err) printf("ERROR %d during put submission\n", err);
  failed.clear();
  for (size_t i = 0; i < rows.size(); ++i) {
    // A row that was taken is now null, and its own callback reports it. One that is left was
    // never taken, so its result must be added here. With no error it was ignored as empty, which
    // counts as EINVAL.
    if (rows[i]) failed.emplace_back(indexes[i], err ? err : EINVAL);
  }
  // Don't touch `jcc` if no row is left: the callbacks may have brought the last result already,
  // and then it is deleted.
  if (!failed.empty()) jcc->AddResults(failed);
  return err;
}

int jsonDelete(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut) {
  if (!ids || !errOut || numIds < 0) {
    printf("ERROR: Invalid arguments for get ids=%p errOut=%p\n", ids, errOut);
    return EINVAL;
  }
  std::vector<ApiCommonPut*> rows;
  for (int i = 0; i < numIds; ++i) {
    auto* const row = new VorlCPut;
    row->type = ApiCommonPut::SyncDeleteRow;
    row->isJson = true;
    row->key = ids[i];
    row->freedByBuffer = true;
    rows.push_back(row);
  }
  const int err = apiCommonPutOrDelete(rows, table, table->table().client(), /*shouldFlush=*/true,
                                       /*shouldBlock=*/true, /*isRowMut=*/false);
  if (err) printf("ERROR: %d during delete.\n", err);
  // Rows that were taken are null by now, and deleting null does nothing. So this frees just those
  // that the buffers didn't take over.
  for (ApiCommonPut* untaken : rows) delete untaken;
  *errOut = NewZeroedArray<int>(arena, numIds);
  // There is one error for the whole call, and each ID gets it: with three IDs and error 5, the
  // array is 5, 5, 5.
  std::fill_n(*errOut, numIds, err);
  return err;
}

int jsonCheckAndPut(Arena* arena, Inode* table, FilterMsg* const* filters,
                    JsonRecord* const* jsonRecs, int numRecs, int** retErrors, bool** putExecuted,
                    bool isChangelog, PutDoubts* doubts) {
  return jsonCheckAndHelper(arena, table, filters, jsonRecs, numRecs, retErrors, putExecuted,
                            /*isDelete=*/false, isChangelog, doubts);
}

int jsonCheckAndDelete(Arena* arena, Inode* table, FilterMsg* const* filters,
                       JsonRecord* const* jsonRecs, int numRecs, int** retErrors,
                       bool** deleteExecuted, bool isChangelog) {
  return jsonCheckAndHelper(arena, table, filters, jsonRecs, numRecs, retErrors, deleteExecuted,
                            /*isDelete=*/true, isChangelog, /*doubts=*/nullptr);
}

}  // namespace vorl::fs
