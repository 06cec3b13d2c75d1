// Gets, scans, and what a table's schema tells.

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <vector>

#include "fs/client/fileclient/cc/jni/read_adapters.h"
#include "fs/client/fileclient/cc/jni/table_call.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableRead;

// Bounds the vector of results that one ScanNext allocates, whatever number Java passes.
constexpr jint MaxRowsInStep = 32768;

// These constants tell TableCall how each native reports trouble. A member that is not named keeps
// the default of TableNative.
constexpr TableNative Get = {
    .stickyError = EIO,
    .noTableLine = "JNI GetRPC, Invalid Inode %llu.%llu.%llu",
    .noTableLevel = TraceLevel::DEBUG,
    .slowLine = TableNative::SlowLine("Get() operation for table %s took %lld ms")};
constexpr TableNative NewScanner = {.noTableLine =
                                        "Invalid operation GetScanner on %llu.%llu.%llu"};
constexpr TableNative Scan = {
    .noTableLevel = TraceLevel::DEBUG,
    .slowLine = TableNative::SlowLine("Scan() operation for table %s took %lld ms")};
constexpr TableNative Plain = {.noTableLevel = TraceLevel::DEBUG};

// Holds the replies of one GetRPC until Java calls FreeArena.
struct JavaArenas {
  // Runs when the last shared_ptr goes, which is normally when FreeArena removes the handle.
  ~JavaArenas() { apiCommonFreeArenas(head); }
  Arena* head = nullptr;
};

// What a scanner handle stands for. The order of members matters: `scanner` is declared after
// `held`, so it is destroyed first, while the client that it was made with is still held.
struct JavaScanner {
  explicit JavaScanner(const TableCall& call) : held(call) {}

  const HeldTable held;
  std::mutex mtx;  // held for a whole ScanNext; guards all below
  std::unique_ptr<Scanner> scanner;
};

int RunGets(const TableCall& call, jobjectArray getArray, jsize count, bool shouldFlush,
            bool doMultiGet) {
  JNIEnv* const env = call.env();
  // Sized once and not grown afterwards, because `gets` points into it. Growing it would move the
  // adapters and leave those pointers dangling.
  std::vector<VorlJniGet> adapters(count);
  std::vector<ApiCommonGet*> gets;
  gets.reserve(count);
  for (jsize i = 0; i < count; ++i) {
    // The reference lasts for one turn of the loop, so a long array does not pile up local
    // references.
    const JavaLocal<> get(env, env->GetObjectArrayElement(getArray, i));
    if (!get) {
      // The gets before this one are still carried out.
      GTRACE(JniCommon, ERROR,
             "Mismatch in number of rows in a get request received for table %s fid %llu.%llu.%llu",
             call.name(), FID_ARGS(call.fid()));
      break;
    }
    // Unlike a null element, a get that cannot be read refuses the whole call. Nothing has been
    // sent by then.
    if (!adapters[i].Read(env, getArray, i, get, call.table())) return -EINVAL;
    gets.push_back(&adapters[i]);
  }
  // Happens when the very first element is null. The call then succeeds without asking for
  // anything, and the code below can rely on adapters[0] being a get that was read.
  if (gets.empty()) return 0;
  const int err =
      doMultiGet ? apiCommonMultiTabletGet(gets, shouldFlush, call.inode(), call.client(), nullptr)
                 : apiCommonGet(gets, shouldFlush, call.inode(), call.client(), nullptr, false);
  // Only a successful call gives Java a handle. The first get carries it for the whole call, so
  // Java has one handle to free, however many gets there were.
  if (!err) {
    auto arenas = std::make_shared<JavaArenas>();
    arenas->head = adapters[0].getAllocator();
    adapters[0].SetArenaHandle(LiveHandles<JavaArenas>::Add(std::move(arenas)));
  }
  return call.Finish(err);
}

// Looked up on the interface, so the ID works for whatever list class asList returns.
struct ListMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID indexOf = Method("indexOf", "(Ljava/lang/Object;)I");
};

struct ArraysMethods : JavaIds {
  using JavaIds::JavaIds;
  // In JNI a varargs parameter is a plain array, so the Java array is passed as the single
  // argument. The list is a view of that array, not a copy.
  const jmethodID asList = StaticMethod("asList", "([Ljava/lang/Object;)Ljava/util/List;");
};

// Answers 0 if none of the first `count` elements is null, else -EINVAL, or ENOMEM. It asks a
// method of Java, which looks at a thousand elements in the time that JNI takes for twenty.
int CheckLeadingElements(JNIEnv* env, jobjectArray array, jsize count) {
  // A null array is refused even if count is 0.
  if (!array || env->GetArrayLength(array) < count) return -EINVAL;
  const auto* arrays = IdsOfName<ArraysMethods>(env, "java/util/Arrays");
  const auto* lists = IdsOfName<ListMethods>(env, "java/util/List");
  if (!arrays || !lists) return -EINVAL;
  const JavaLocal<> list(env, env->CallStaticObjectMethod(arrays->type, arrays->asList, array));
  // ENOMEM is positive, unlike -EINVAL, so ScanStep passes it on without logging a mismatch of
  // rows.
  if (ClearJavaException(env)) return ENOMEM;
  const jint firstNull = env->CallIntMethod(list, lists->indexOf, nullptr);
  if (ClearJavaException(env)) return ENOMEM;
  // indexOf answers -1 if there is no null. Nulls behind the leading elements do no harm: with a
  // count of 3, a first null at index 3 gives 0, but one at index 2 gives -EINVAL.
  return firstNull < 0 || firstNull >= count ? 0 : -EINVAL;
}

// Checks the Java array before it takes the lock and moves the scanner, so a refused call has
// consumed no rows.
int ScanStep(const TableCall& call, JavaScanner* open, jobjectArray resultsArray, jsize count) {
  const auto* ids = ResultFieldsInfo::GetInfo(call.env());
  const int bad = ids ? CheckLeadingElements(call.env(), resultsArray, count) : -EINVAL;
  if (bad == -EINVAL) {
    GTRACE(JniCommon, ERROR, "Mismatch in number of rows in a scan request for table %s",
           call.name());
  }
  if (bad) return bad;
  // One adapter serves all rows. It is given the whole Java array, and the vector below holds the
  // same pointer `count` times, so memory for adapters does not grow with the number of rows.
  VorlJniResult inTurn(call.env(), *ids, resultsArray);
  std::vector<ApiCommonResult*> results(count, &inTurn);
  // Threads that use the same handle wait here for each other, so that each step runs alone on the
  // scanner.
  std::lock_guard<std::mutex> hold(open->mtx);
  // The call needs a place for this number, but it is not passed on to Java.
  int rows;
  return apiCommonScanNext(results, open->held.inode(), open->scanner.get(), &rows);
}

// Shared by ScanNext and ScannerClose for a handle that is not live, such as one closed before.
int RefuseScanner(const TableCall& call) {
  GTRACE(JniCommon, ERROR, "Invalid Scanner for table %s", call.name());
  return -EINVAL;
}

}  // namespace

VORL_TABLE_TOOLS(jint, GetRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobjectArray getArray, jboolean shouldFlush,
 jboolean doMultiGet, jobject userInfo) {
  TableCall call(env, Get, clntPtr, filePtr);
  if (const int err = call.Begin(userInfo)) return err;
  // A null array has length 0 here and is refused by the same check as an empty one.
  const jsize count = LengthOf(env, getArray);
  if (count == 0) {
    GTRACE(JniCommon, ERROR, "No rows specified in the get request");
    return -EINVAL;
  }
  GTRACE(JniCommon, DEBUG, "-- Enter JNI GetRPC -- table %s, numRows = %lld", call.name(), count);
  const int err = RunGets(call, getArray, count, shouldFlush, doMultiGet);
  GTRACE(JniCommon, DEBUG, "-- Exit JNI GetRPC -- table %s, error = %lld", call.name(), err);
  return err;
}

VORL_TABLE_TOOLS(jint, FreeArena)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong arenaPtr) {
  const TableCall call(env, Plain, clntPtr, filePtr);
  GTRACE(JniCommon, DEBUG, "-- Enter JNI FreeArena -- table %s, sizeof(jlong)=%d", call.name(),
         sizeof(jlong));
  // If the table is gone, the arenas are released all the same, though the call still answers the
  // error. After another error the handle stays valid and Java can try again.
  if (const int err = call.CheckTable()) {
    if (call.IsGone()) LiveHandles<JavaArenas>::Remove(arenaPtr);
    return err;
  }
  GTRACE(JniCommon, DEBUG, "-- FreeArena -- table %s", call.name());
  // A handle of 0 means that there is nothing to free, and succeeds. Any other value must be live,
  // so freeing the same handle twice gives -EINVAL the second time.
  if (arenaPtr && !LiveHandles<JavaArenas>::Remove(arenaPtr)) {
    GTRACE(JniCommon, ERROR, "Invalid arena for table %s", call.name());
    return -EINVAL;
  }
  GTRACE(JniCommon, DEBUG, "-- Exit JNI FreeArena -- table %s", call.name());
  return 0;
}

VORL_TABLE_TOOLS(jlong, GetScanner)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject scanObj, jobject userInfo) {
  TableCall call(env, NewScanner, clntPtr, filePtr);
  // Most failures of this native answer 0, which Java must take as no scanner. The cause is then
  // to be found only in the log.
  if (call.CheckTable()) {
    VORL_ASSERT(!getenv("VORL_ASSERT_ON_INVALID_INODE"));
    return 0;
  }
  if (call.CheckStickyError()) {
    GTRACE(JniCommon, ERROR,
           "Failing the scanner create operation for table %s because periodic flusher had errors "
           "on %llu.%llu.%llu",
           call.name(), FID_ARGS(call.fid()));
    return 0;
  }
  if (!scanObj) {
    GTRACE(JniCommon, ERROR, "Invalid scan request for table %s. Empty scan object received.",
           call.name());
    return 0;
  }
  // Java programs may test for this error code. No scanner has such a handle.
  if (const int err = call.Bind(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI GetScanner -- table %s fid = %llu.%llu.%llu", call.name(),
         FID_ARGS(call.fid()));
  // Takes its own hold on the client and table, because the scanner outlives this call.
  const auto open = std::make_shared<JavaScanner>(call);
  if (VorlJniScan scan; open->held && scan.Read(env, scanObj, call.table())) {
    // The scanner gets the client from `held`, not from `call`, for `call` ends with this native.
    // If the hold or the reading of the scan fails, `scanner` stays null.
    open->scanner.reset(apiCommonGetScanner(&scan, call.inode(), open->held.client.get()));
  }
  GTRACE(JniCommon, DEBUG, "-- Exit JNI GetScanner -- table %s, scanner=%p", call.name(),
         open->scanner.get());
  // The live handles take a share of `open`. Without a scanner, `open` is the only owner and drops
  // its hold on return.
  return open->scanner ? LiveHandles<JavaScanner>::Add(open) : 0;
}

VORL_TABLE_TOOLS(jint, ScanNext)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong scannerPtr, jint numRows,
 jobjectArray resultsArray, jobject userInfo) {
  // Declared before `call`, so that it is dropped later: it may be the last to hold the client.
  const std::shared_ptr<JavaScanner> open = LiveHandles<JavaScanner>::Find(scannerPtr);
  // `open` shares ownership of the scanner, so a ScannerClose on another thread cannot destroy it
  // during this step. The call is given the hold that the scanner already has.
  TableCall call(env, Scan, clntPtr, filePtr, open ? &open->held : nullptr);
  if (const int err = call.CheckTable()) return err;
  if (const int err = call.CheckStickyError()) return err;
  // Tested after the table and the sticky error, so those errors win over a dead handle.
  if (!open) return RefuseScanner(call);
  if (const int err = call.Bind(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI ScanNext -- table %s, rows = %lld, scanner = %lld",
         call.name(), numRows, scannerPtr);
  // Cuts the number without an error: 40000 becomes 32768 and -5 becomes 0.
  const jsize count = std::clamp(numRows, 0, MaxRowsInStep);
  const int err = call.Finish(ScanStep(call, open.get(), resultsArray, count));
  GTRACE(JniCommon, DEBUG,
         "-- Exit JNI ScanNext -- table %s, rows = %lld, scanner = %lld, error = %lld", call.name(),
         count, scannerPtr, err);
  return err;
}

VORL_TABLE_TOOLS(jint, ScannerClose)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong scannerPtr) {
  // Declared before `call`, so that it is dropped later: it may be the last to hold the client.
  const std::shared_ptr<JavaScanner> open = LiveHandles<JavaScanner>::Find(scannerPtr);
  const TableCall call(env, Plain, clntPtr, filePtr, open ? &open->held : nullptr);
  if (const int err = call.CheckTable()) {
    // A table that is gone must not keep the scanner alive, so the handle is dropped even though
    // the close answers an error.
    if (call.IsGone()) LiveHandles<JavaScanner>::Remove(scannerPtr);
    return err;
  }
  if (const int err = call.CheckStickyError()) return err;
  // Removing the handle drops only one share. The scanner is destroyed when `open`, and a ScanNext
  // that may still be running, let go of it too.
  return LiveHandles<JavaScanner>::Remove(scannerPtr) ? 0 : RefuseScanner(call);
}

VORL_TABLE_TOOLS(jbyteArray, GetSchema)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong version) {
  const TableCall call(env, Plain, clntPtr, filePtr);
  GTRACE(JniCommon, DEBUG, " -- Enter JNI GetSchema -- table %s", call.name());
  if (call.CheckTable()) return nullptr;
  const std::string schema = call.table().GetSerializedSchemaBytes(version);
  // An empty schema gives null, just as a missing table does.
  const jbyteArray bytes = schema.empty() ? nullptr : NewJavaBytes(env, StringRef(schema));
  // If the array cannot be allocated, the exception is cleared, so Java sees null and not an
  // OutOfMemoryError.
  if (ClearJavaException(env)) {
    GTRACE(JniCommon, ERROR, "Failed to allocate jni byte array of size %lld", schema.size());
  }
  GTRACE(JniCommon, DEBUG, " -- Exit JNI GetSchema -- table %s", call.name());
  return bytes;
}

// GetColumnFamilyName and GetColumnFamilyId take no user: if they have to refresh the schema, they
// ask as the user to whom the thread is bound.
VORL_TABLE_TOOLS(jstring, GetColumnFamilyName)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jint id, jobject errorValue) {
  // The return value can only say null, so the error code travels through errorValue.
  JniCall outcome(env, clntPtr, errorValue);
  const TableCall call(env, Plain, clntPtr, filePtr);
  GTRACE(JniCommon, DEBUG, " -- Enter JNI GetColumnFamilyName -- table %s", call.name());
  if (outcome.Outcome(call.CheckTable())) return nullptr;
  // The name comes as an array that this call owns, and it is deleted on return. The Java string
  // has to be made before that.
  const std::unique_ptr<char[]> name(apiCommonGetFamilyName(call.client(), call.inode(), id));
  const jstring text = NewJavaString(env, name.get());
  ClearJavaException(env);
  // No text is reported as ENOENT, whatever the cause was.
  outcome.Outcome(text ? 0 : ENOENT);
  GTRACE(JniCommon, DEBUG, " -- Exit JNI GetColumnFamilyName -- table %s, error = %lld",
         call.name(), outcome.err());
  return text;
}

VORL_TABLE_TOOLS(jint, GetColumnFamilyId)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jstring jcfname, jobject errorValue) {
  JniCall outcome(env, clntPtr, errorValue);
  const JavaString name(env, jcfname);
  const TableCall call(env, Plain, clntPtr, filePtr);
  if (outcome.Outcome(call.CheckTable())) return 0;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI GetColumnFamilyId -- table %s", call.name());
  // Stays 0 if the lookup does not set it, so the return value alone does not show whether there
  // was an error.
  int id = 0;
  if (name) {
    outcome.Outcome(apiCommonGetFamilyId(call.client(), call.inode(), name.c_str(), &id));
  } else {
    // Getting the characters of the name may have thrown, so the exception is cleared before the
    // call goes on.
    ClearJavaException(env);
    GTRACE(JniCommon, ERROR, "GetColumnFamilyId failed for table %s, no name", call.name());
    outcome.Outcome(EINVAL);
  }
  GTRACE(JniCommon, DEBUG, " -- Exit JNI GetColumnFamilyId -- table %s", call.name());
  return id;
}

VORL_TABLE_TOOLS(jboolean, HasSecondaryIndex)(JNIEnv*, jclass, jlong clntPtr, jlong filePtr) {
  const ClientHold client(clntPtr);
  // The client is tested first and stays held while the table is asked. False stands for no index,
  // but also for no client or no file, and nothing is logged.
  return client && filePtr && reinterpret_cast<Inode*>(filePtr)->table().hasSecondaryIndex();
}

}  // namespace vorl::fs
