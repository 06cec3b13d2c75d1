// Increments, and changes of one row on a condition.

#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "fs/client/fileclient/cc/jni/java_buffer.h"
#include "fs/client/fileclient/cc/jni/put_adapter.h"
#include "fs/client/fileclient/cc/jni/table_call.h"
#include "fs/client/fileclient/cc/jni/update_adapters.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableUpdate;

// The native's own text for the case that there is no table. Its three numbers are those of the
// file's ID.
constexpr TableNative Increment = {.noTableLine =
                                       "Invalid operation IncrementRPC on %llu.%llu.%llu"};
constexpr TableNative UpdateAndGet = {
    .noTableLine = "Invalid operation UpdateAndGetRPC on %llu.%llu.%llu",
    .slowLine = TableNative::SlowLine("UpdateAndGet() operation for table %s took %lld ms")};

using OwnedRows = std::vector<std::unique_ptr<VorlJniPut>>;

// Appends one adapter per Java put to *rows, in the order of the array. After an error the rows
// read so far stay in *rows, and the caller's vector frees them.
int ReadMutations(const TableCall& call, jobjectArray putArray, jsize count, OwnedRows* rows) {
  JNIEnv* const env = call.env();
  for (jsize i = 0; i < count; ++i) {
    JavaLocal<> put(env, env->GetObjectArrayElement(putArray, i));
    if (!put) {
      GTRACE(JniCommon, ERROR,
             "UpdateAndGet failed for table %s, error: Mismatch in number of rows in a put request "
             "received",
             call.name());
      return EINVAL;
    }
    // emplace_back adds an empty pointer, which Read fills through its address. That address holds
    // only until the next emplace_back, but the adapter it points to stays where it is.
    if (const int err = VorlJniPut::Read(env, put, /*isJson=*/false, &rows->emplace_back())) {
      return err;
    }
    // Only the first put is told whether the condition held.
    if (i == 0) rows->front()->ReportTo(put.Release());
  }
  return 0;
}

// How the three natives that change a document differ.
struct DocumentNative {
  // The type parameters list the arguments of a log line in order. FidLine begins with the three
  // numbers of a file ID, and TableLine puts the table's name before them. A text must have its
  // placeholders in that order.
  template <class... More>
  using FidLine = TraceFormat<uint32_t, uint32_t, uint32_t, More...>;
  template <class... More>
  using TableLine = TraceFormat<std::string, uint32_t, uint32_t, uint32_t, More...>;

  TableNative steps;
  // This flag also decides whether null records may pass and which bytes of a condition in a heap
  // buffer count, and it is handed on to the update itself.
  bool isMutation;  // if false, the records replace whole families
  TraceFormat<std::string> notJson;
  FidLine<const void*, int> badDirectKey;
  FidLine<int> badKey;
  TraceFormat<int, int> countsDiffer;
  TraceFormat<const char*> keyLine;
  TableLine<int> exitLine;
};

// The texts are matched to the fields by position: notJson, badDirectKey, badKey, countsDiffer,
// keyLine, exitLine. A field added in the middle of the struct needs a text at the same place in
// all three constants.
constexpr DocumentNative CheckAndReplace = {
    {.dropsPath = false,
     .noTableLine = "Invalid operation CheckAndReplaceOrDeleteRPC on %llu.%llu.%llu"},
    /*isMutation=*/false,
    "CheckAndReplaceOrDeleteRPC not supported for non-json table %s",
    "Invalid key for checkAndReplace/Delete operation %llu.%llu.%llu - %p/%lld",
    "Invalid key for checkAndReplace/Delete operation %llu.%llu.%llu - %lld",
    "Invalid list of family ids - expected%lld, but familyList has %lld",
    "CheckAndReplaceOrDelete key=%s",
    "-- Exit JNI CheckAndReplaceOrDeleteRPC for %s, fid = %llu.%llu.%llu err=%lld"};
constexpr DocumentNative CheckAndMutate = {
    {.dropsPath = false, .noTableLine = "Invalid operation CheckAndMutate on %llu.%llu.%llu"},
    /*isMutation=*/true,
    "CheckAndMutate not supported for non-json table %s",
    "Invalid key for checkAndMutate operation %llu.%llu.%llu -%p/%lld",
    "Invalid key for checkAndMutate operation %llu.%llu.%llu - %lld",
    "Invalid list of family ids/record mutations, recs=%lld and familyList has %lld",
    "CheckAndMutate Key key=%s",
    "-- Exit JNI CheckAndMutate for %s, fid = %llu.%llu.%llu err=%lld"};
// Takes the same path as CheckAndMutate and differs from it only in its texts. That it has no
// condition is settled in UpdateRecordRPC.
constexpr DocumentNative UpdateRecord = {
    {.dropsPath = false, .noTableLine = "Invalid operation updateRecord on %llu.%llu.%llu"},
    /*isMutation=*/true,
    "updateRecord not supported for non-json table %s",
    "Invalid key for updateRecord operation %llu.%llu.%llu - %p/%lld",
    "Invalid key for updateRecord operation %llu.%llu.%llu - %lld",
    "Invalid list of family ids/record mutations, recs=%lld and familyList has %lld",
    "updateRecord key=%s",
    "-- Exit JNI updateRecord for %s, fid = %llu.%llu.%llu err=%lld"};

// Filled by position in the three natives below. The two flags are neighbours of the same type, so
// the compiler would not notice if they were swapped. The references are local ones of the native
// and are valid until it returns.
struct DocumentArguments {
  jobject key;
  jobjectArray records;
  jintArray familyIds;
  // Null counts as an empty constraint.
  jbyteArray rowConstraint;
  // Null means that there is no condition.
  jobject condition;
  bool shouldFlush;
  // Allows `records` to be null. Only CheckAndReplaceOrDeleteRPC can set it.
  bool isDelete;
  jobject muag;
};

// One call of such a native, on its stack. These natives take no user, so they act for the user to
// whom the thread is bound.
class DocumentCall {
 public:
  // Creates the TableCall but checks nothing. Run does the checks, so a native can log its entry
  // first.
  DocumentCall(JNIEnv* env, const DocumentNative& native, jlong clntPtr, jlong filePtr)
      : env_(env), native_(native), call_(env, native.steps, clntPtr, filePtr) {}

  const TableCall* operator->() const { return &call_; }
  int Run(const DocumentArguments& java);

 private:
  // Which bytes of a heap buffer count: those from its position to its limit, or its whole backing
  // array. It makes no difference for a direct buffer.
  enum HeapBytes { Remaining, WholeArray };

  int CheckTableAndArguments(const DocumentArguments& java, bool hasOutcome) const;
  StringRef BytesOf(jobject buffer, HeapBytes heapBytes = Remaining);
  bool ReadKey(jobject buffer, StringRef* key);
  bool ReadRecords(jobjectArray buffers, std::vector<StringRef>* records);
  bool ReadCondition(const DocumentArguments& java, StringRef* condition);
  bool RefuseMutation() const;

  JNIEnv* const env_;
  const DocumentNative& native_;
  const TableCall call_;
  // A deque, because StringRefs point into these strings. Adding to its end leaves the earlier
  // strings in place, while a vector would move them, and the bytes of short strings with them.
  std::deque<std::string> copies_;         // copies of the bytes in heap buffers
  // Global references, since the local ones of BytesOf end with its frame. They keep the buffers
  // from being collected while StringRefs point straight into their memory.
  std::vector<JavaGlobal> directBuffers_;  // kept, for this call uses their memory
};

// The order decides which error Java sees. The table comes first, because the next test reads it,
// then its type, and only then the arguments. So a table that is not JSON gives -EOPNOTSUPP even
// if arguments are missing too.
int DocumentCall::CheckTableAndArguments(const DocumentArguments& java, bool hasOutcome) const {
  if (const int err = call_.CheckTable()) return err;
  if (!call_.table().json()) {
    GTRACE(JniCommon, ERROR, native_.notJson, call_.name());
    return -EOPNOTSUPP;
  }
  // Null records would clear the families, so a replace accepts them only if Java asks for a
  // delete. This comes before the sticky error, which therefore does not hide it.
  if (!native_.isMutation && !java.records && !java.isDelete) {
    GTRACE(JniCommon, ERROR,
           "Invalid empty object being inserted in CheckAndReplace request for table %s",
           call_.name());
    return -EINVAL;
  }
  if (const int err = call_.CheckStickyError()) return err;
  // For the two mutating natives isDelete is false, so they need records in any case. Run relies
  // on familyIds not being null after this.
  if (!hasOutcome || !java.familyIds || (!java.records && !java.isDelete)) {
    GTRACE(JniCommon, ERROR, "Invalid update of table %s, an argument is missing", call_.name());
    return -EINVAL;
  }
  return 0;
}

// Answers a buffer's bytes, or nothing if it can't be read. All bytes of a direct buffer count,
// whatever its position and limit.
StringRef DocumentCall::BytesOf(jobject buffer, HeapBytes heapBytes) {
  // Local references made in here end with the frame, so reading many records does not pile them
  // up.
  const LocalFrame frame(env_, 4);
  // An exception left by the frame is cleared. The callers see an empty answer and refuse the
  // call.
  if (!frame) return ClearJavaException(env_), StringRef();
  const auto opened = JavaBuffer::Of(env_, buffer);
  if (!opened) return {};
  if (opened->isDirect()) {
    // The reference is taken before the view, so that no view exists of a buffer that is not kept.
    if (!directBuffers_.emplace_back(env_, buffer)) return ClearJavaException(env_), StringRef();
    return StringRef(opened->all().View(env_, nullptr));
  }
  // For an array of 100 bytes with position 10 and limit 20, Remaining gives 10 bytes and
  // WholeArray gives 100.
  const auto bytes = heapBytes == WholeArray ? JavaSlice::OfWhole(env_, opened->all().array)
                                             : opened->Remaining(env_);
  // View gets a string in copies_ to copy into, so the bytes last as long as this object, not just
  // this function.
  return bytes ? StringRef(bytes->View(env_, &copies_.emplace_back())) : StringRef();
}

bool DocumentCall::ReadKey(jobject buffer, StringRef* key) {
  *key = BytesOf(buffer);
  // BytesOf answers empty both for a buffer without bytes and for one that it could not read, so
  // both are refused here.
  if (!key->empty()) return true;
  // The key is the first buffer that Run reads, so an entry in directBuffers_ can only be the
  // key's. Reading another buffer before it would make this choose the wrong line.
  if (directBuffers_.empty()) {
    GTRACE(JniCommon, ERROR, native_.badKey, FID_ARGS(call_.fid()), 0);
  } else {
    GTRACE(JniCommon, ERROR, native_.badDirectKey, FID_ARGS(call_.fid()),
           static_cast<const void*>(key->data_), 0);
  }
  return false;
}

bool DocumentCall::RefuseMutation() const {
  // The last number is the length, which is 0 whenever this is called. The function answers false
  // so that callers can log and refuse in one statement.
  GTRACE(JniCommon, ERROR, "Invalid mutation for update operation %llu.%llu.%llu - %lld",
         FID_ARGS(call_.fid()), 0);
  return false;
}

// Refuses an empty record. It would delete its family, and only null may mean that.
bool DocumentCall::ReadRecords(jobjectArray buffers, std::vector<StringRef>* records) {
  // Each record then stays an empty StringRef. CheckTableAndArguments lets this pass only for a
  // delete.
  if (!buffers) return true;
  const int count = records->size();
  // `records` has one place for each family ID, and record i belongs to family i. Three buffers
  // for two families are therefore refused, as the third would have neither a family nor a place.
  if (const int have = env_->GetArrayLength(buffers); have != count) {
    GTRACE(JniCommon, ERROR, native_.countsDiffer, have, count);
    return false;
  }
  for (int i = 0; i < count; ++i) {
    const JavaLocal<> buffer(env_, env_->GetObjectArrayElement(buffers, i));
    // A null element skips the reading and leaves its StringRef empty, which stands for deleting
    // that family. A buffer that is there must yield at least one byte.
    if (buffer && ((*records)[i] = BytesOf(buffer)).empty()) return RefuseMutation();
  }
  return true;
}

// Refuses an empty condition, for it would count as none.
bool DocumentCall::ReadCondition(const DocumentArguments& java, StringRef* condition) {
  // Leaves *condition empty, which the update takes as no condition.
  if (!java.condition) return true;
  *condition = BytesOf(java.condition, native_.isMutation ? Remaining : WholeArray);
  if (!condition->empty()) return true;
  // The replacing native has its own log line for this, which also tells whether it was a delete.
  if (native_.isMutation) return RefuseMutation();
  GTRACE(JniCommon, ERROR,
         "Invalid condition for checkAndReplaceDec operation %llu.%llu.%llu - %lld isDel=%lld",
         FID_ARGS(call_.fid()), 0, java.isDelete);
  return false;
}

int DocumentCall::Run(const DocumentArguments& java) {
  VorlJniUpdateAndGet outcome(env_, java.muag);
  // The outcome object is made before the checks, but whether it can be used is judged among them,
  // so a missing table is still reported first.
  if (const int err = CheckTableAndArguments(java, outcome.isSound())) return err;
  std::vector<jint> familyIds(env_->GetArrayLength(java.familyIds));
  // An empty list is let through, but there is nothing to copy then, and data() of an empty vector
  // may be null.
  if (!familyIds.empty()) {
    env_->GetIntArrayRegion(java.familyIds, 0, familyIds.size(), familyIds.data());
  }
  StringRef key, condition;
  // Sized by the families, which is the count that ReadRecords compares with.
  std::vector<StringRef> records(familyIds.size());
  // The key must be read first, for ReadKey depends on it. The first failure stops the rest, and
  // the function that failed has already logged the reason.
  if (!ReadKey(java.key, &key) || !ReadRecords(java.records, &records) ||
      !ReadCondition(java, &condition)) {
    return -EINVAL;
  }
  // Not const, because the update takes a pointer to bytes that may be changed.
  std::string constraint = CopyJavaBytes(env_, java.rowConstraint);

  char printable[64];
  GTRACE(JniCommon, DEBUG, native_.keyLine,
         static_cast<const char*>(DumpPrintableString(key, printable, sizeof printable)));
  // The records and family IDs go as two parallel arrays with one count. The key, the records and
  // the condition point into copies_ or into the kept direct buffers, which stay until this object
  // ends.
  const int err = call_.Finish(apiCommonUpdateAndGetRPC(
      &outcome, call_.inode(), call_.client(), java.shouldFlush, &key, records.data(),
      familyIds.data(), familyIds.size(), reinterpret_cast<uint8_t*>(constraint.data()),
      constraint.size(), condition, java.isDelete, native_.isMutation, /*isChangelog=*/false));
  GTRACE(JniCommon, DEBUG, native_.exitLine, call_.name(), FID_ARGS(call_.fid()), err);
  return err;
}

}  // namespace

VORL_TABLE_TOOLS(jint, IncrementRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject incrObj, jboolean shouldFlush,
 jobject userInfo) {
  TableCall call(env, Increment, clntPtr, filePtr);
  // Comes before anything that touches call.table(), which the test for JSON below needs.
  if (const int err = call.CheckTable()) return err;
  if (!incrObj) {
    GTRACE(JniCommon, ERROR, "Empty increment object received for table %s", call.name());
    return -EINVAL;
  }
  if (call.table().json()) {
    GTRACE(JniCommon, ERROR, "Increment is not allowed on json type table %s", call.name());
    return -EOPNOTSUPP;
  }
  if (const int err = call.Begin(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI IncrementRPC -- table %s, fid = %llu.%llu.%llu",
         call.name(), FID_ARGS(call.fid()));
  VorlJniIncrement increment;
  // If the increment cannot be read, nothing is sent and Finish is skipped, but the exit line is
  // still logged.
  int err = increment.Read(env, incrObj, call.table());
  if (!err) {
    err = call.Finish(apiCommonIncrement(&increment, call.inode(), call.client(), shouldFlush));
  }
  GTRACE(JniCommon, DEBUG, "-- Exit JNI IncrementRPC -- table %s, fid = %llu.%llu.%llu",
         call.name(), FID_ARGS(call.fid()));
  return err;
}

VORL_TABLE_TOOLS(jint, UpdateAndGetRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jbyteArray jkey, jboolean useCf,
 jboolean checkForNonExist, jobject jCheckConstraint, jbyteArray jfilter, jobjectArray putArray,
 jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, UpdateAndGet, clntPtr, filePtr);
  if (const int err = call.CheckTable()) return err;
  // Tested before the arguments, so a sticky error wins over a missing key.
  if (const int err = call.CheckStickyError()) return err;
  if (!jkey) {
    GTRACE(JniCommon, ERROR, "Invalid UpdateAndGet request for table %s, missing row key",
           call.name());
    return -EINVAL;
  }
  // A check that something does not exist and a filter exclude each other. The test is for null,
  // so even an empty filter array is refused here.
  if (checkForNonExist && jfilter) {
    GTRACE(JniCommon, ERROR,
           "Invalid UpdateAndGet request for table %s, filter should not be set when check for "
           "lack of column",
           call.name());
    return -EINVAL;
  }
  if (const int err = call.Bind(userInfo)) return err;
  // A null array counts as length 0, so it is refused below like an empty one.
  const jsize count = LengthOf(env, putArray);
  GTRACE(JniCommon, DEBUG,
         " -- Enter JNI UpdateAndGetRPC -- table %s, fid = %llu.%llu.%llu, numRows= %lld, "
         "flush=%lld, useCf=%lld",
         call.name(), FID_ARGS(call.fid()), count, shouldFlush, useCf);
  if (count == 0) {
    GTRACE(JniCommon, DEBUG,
           " -- Exit JNI UpdateAndGetRPC -- table %s, mutation is empty, error = %lld", call.name(),
           -EINVAL);
    return -EINVAL;
  }
  VorlJniRowConstraint constraint(/*setMaxVersions=*/true);
  // The constraint is read before the puts, so a bad one is refused before any adapter is made for
  // them.
  if (!constraint.Read(env, jCheckConstraint, call.table())) return -EINVAL;
  OwnedRows owned;
  if (const int err = ReadMutations(call, putArray, count, &owned)) return err;

  // The update takes bare pointers. `owned` keeps the adapters alive until this native returns, so
  // it must stay in scope through the call below.
  std::vector<ApiCommonPut*> rows;
  for (const auto& row : owned) rows.push_back(row.get());
  const std::string keyBytes = CopyJavaBytes(env, jkey), filterBytes = CopyJavaBytes(env, jfilter);
  // These only refer to the two strings above, which must outlive the update. filterBytes is empty
  // both for a null filter and for an empty one, so jfilter itself decides whether a filter is
  // passed.
  StringRef key(keyBytes), filter(filterBytes);
  const int err = call.Finish(apiCommonUpdateAndGetRPC(
      rows, call.inode(), call.client(), shouldFlush, &key, checkForNonExist, &constraint,
      jfilter ? &filter : nullptr, useCf, /*isChangelog=*/false));
  GTRACE(JniCommon, DEBUG, "-- Exit JNI UpdateAndGetRPC table %s, fid = %llu.%llu.%llu err=%lld",
         call.name(), FID_ARGS(call.fid()), err);
  return err;
}

VORL_TABLE_TOOLS(jint, CheckAndReplaceOrDeleteRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject jkey, jobjectArray serRecords,
 jintArray recordFamilyIds, jbyteArray serRowConstraint, jobject condition, jboolean shouldFlush,
 jboolean isDelete, jobject muag) {
  DocumentCall call(env, CheckAndReplace, clntPtr, filePtr);
  GTRACE(JniCommon, DEBUG,
         "-- Enter JNI CheckAndReplaceOrDeleteRPC -- table %s, fid = %llu.%llu.%llu", call->name(),
         FID_ARGS(call->fid()));
  // The comparisons turn jboolean, an unsigned byte, into bool. Without them the braces would
  // reject the conversion as narrowing.
  return call.Run({jkey, serRecords, recordFamilyIds, serRowConstraint, condition,
                   shouldFlush != JNI_FALSE, isDelete != JNI_FALSE, muag});
}

VORL_TABLE_TOOLS(jint, CheckAndMutateRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject jkey, jobjectArray recordMutations,
 jintArray mutationsFamilyIds, jbyteArray serRowConstraint, jobject condition, jboolean shouldFlush,
 jobject muag) {
  DocumentCall call(env, CheckAndMutate, clntPtr, filePtr);
  GTRACE(JniCommon, DEBUG, "-- Enter JNI CheckAndMutate -- table %s, fid = %llu.%llu.%llu",
         call->name(), FID_ARGS(call->fid()));
  // Without a delete, null recordMutations are refused with -EINVAL. To delete a single family,
  // Java passes null as its element.
  return call.Run({jkey, recordMutations, mutationsFamilyIds, serRowConstraint, condition,
                   shouldFlush != JNI_FALSE, /*isDelete=*/false, muag});
}

VORL_TABLE_TOOLS(jint, UpdateRecordRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject jkey, jobjectArray recordMutations,
 jintArray jfamilyIds, jbyteArray serRowConstraint, jboolean shouldFlush, jobject muag) {
  DocumentCall call(env, UpdateRecord, clntPtr, filePtr);
  // This runs before the arguments are checked, so it uses LengthOf, which accepts a null list.
  // Run refuses that list afterwards.
  GTRACE(JniCommon, DEBUG, "-- Enter JNI updateRecord -- table %s,fid = %llu.%llu.%llu fam=%lld",
         call->name(), FID_ARGS(call->fid()), LengthOf(env, jfamilyIds));
  // There is no condition to test, but the row constraint is still handed on.
  return call.Run({jkey, recordMutations, jfamilyIds, serRowConstraint, /*condition=*/nullptr,
                   shouldFlush != JNI_FALSE, /*isDelete=*/false, muag});
}

}  // namespace vorl::fs
