// The natives of VorlTableTools that load a table in bulk (docs/bulk-load.md).

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"
#include "fs/client/fileclient/cc/core/user_lookups.h"
#include "fs/client/fileclient/cc/jni/java_buffer.h"
#include "fs/client/fileclient/cc/jni/put_adapter.h"
#include "fs/client/fileclient/cc/jni/table_call.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"
#include "fs/client/fileclient/cc/jni/vorl_jni_ui.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniBulkLoad;
constexpr int MaxFamilies = BulkLoadRow::MaxFamilies;

constexpr TableNative Open = {.noTableLine = "Invalid operation GetBulkLoader on %llu.%llu.%llu"};
constexpr TableNative Append = {.noTable = EINVAL,
                                .noTableLine = "JNI BulkLoaderAppend, Invalid inode%llu.%llu.%llu",
                                .noTableLevel = TraceLevel::DEBUG};
constexpr TableNative AppendEncoded = {
    .noTable = EINVAL,
    .dropsPath = false,
    .noTableLine = "JNI BulkLoaderAppendEncoded, Invalid inode%llu.%llu.%llu",
    .noTableLevel = TraceLevel::DEBUG};
constexpr TableNative Close = {.noTableLevel = TraceLevel::DEBUG};

struct EncodedPutFields : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID key = Field("key", "[B");
  const jfieldID familyIdList = Field("familyIdList", "[I");
  const jfieldID recordList = Field("recordList", "[Ljava/nio/ByteBuffer;");
  const jfieldID nFamilies = Field("nFamilies", "I");
};

// A bulk load that Java has open, and knows by its handle. Several threads may call, but they take
// turns.
class JavaLoad {
 public:
  explicit JavaLoad(const TableCall& call) : table_(call) {}

  const HeldTable* table() const { return &table_; }
  // The calling thread must act for the user whom `userInfo` describes.
  int Init(JNIEnv* env, jobject userInfo, const StringRef& uuid);
  int AppendPuts(JNIEnv* env, jobjectArray puts) { return ForEach(env, puts, &JavaLoad::AddPut); }
  int AppendEncoded(JNIEnv* env, jobjectArray puts) {
    return ForEach(env, puts, &JavaLoad::AddEncoded);
  }
  int Finish() {
    const ThreadIdentity asUser(User());
    std::lock_guard turn(mtx_);
    return loader_.FinishBulkLoad();
  }

 private:
  void NameUser(JNIEnv* env, jobject userInfo);
  std::shared_ptr<const currentUserInfo> User() const {
    return user_ ? user_->Get() : ThreadIdentity::Current();
  }
  int ForEach(JNIEnv* env, jobjectArray puts, int (JavaLoad::*add)(JNIEnv*, jobject));
  int AddPut(JNIEnv* env, jobject put);
  int AddEncoded(JNIEnv* env, jobject put);
  int FindRecord(JNIEnv* env, jobject buffer, int index, JavaSlice* record) const;
  // Logs the reason and answers `err`. Only this call fails: the load can go on.
  int Refuse(const char* reason, int err = EINVAL) const;

  std::string name() const { return table_.inode()->name(); }
  const Fid& fid() const { return table_.inode()->primaryFid(); }

  const HeldTable table_;
  // The load's user, if he has a grant, which expires. Java doesn't pass him to all natives, and
  // may pass an old grant to the others.
  std::optional<const NamedUser<const currentUserInfo>> user_;

  std::mutex mtx_;  // guards all below; held for a whole call
  BulkLoader loader_;
  BulkLoadRow row_;
  bool warnedOfDeletes_ = false;
};

int JavaLoad::Init(JNIEnv* env, jobject userInfo, const StringRef& uuid) {
  if (!table_) return EINVAL;
  NameUser(env, userInfo);
  return loader_.Init(table_.client.get(), table_.inode(), uuid);
}

void JavaLoad::NameUser(JNIEnv* env, jobject userInfo) {
  const std::shared_ptr<const currentUserInfo> user = ThreadIdentity::Current();
  if (!user || user->encryptedImpersonationMsg.empty()) return;
  VorlJniUserInfo info(env, userInfo);
  std::vector<std::string> names;
  for (const char* name : {info.getUserName(), info.getFullUserName()}) {
    if (name) names.emplace_back(name);
  }
  ClusterClient* const client = table_.client.get();
  const auto lookUp = [client, names] {
    std::shared_ptr<const currentUserInfo> found;
    for (const std::string& name : names) {
      if (!found) found = FindNamedUser(client, name);
    }
    return found;
  };
  // The grant that Java has passed may be an old one. But don't look the user up here: the location
  // service may not answer for hours, and the load can begin without it.
  user_.emplace(client->userLookups_.get(), user, lookUp, /*isOld=*/true);
}

int JavaLoad::ForEach(JNIEnv* env, jobjectArray puts, int (JavaLoad::*add)(JNIEnv*, jobject)) {
  const ThreadIdentity asUser(User());
  std::lock_guard turn(mtx_);
  for (jsize i = 0, count = LengthOf(env, puts); i < count; ++i) {
    const JavaLocal<> put(env, env->GetObjectArrayElement(puts, i));
    if (const int err = (this->*add)(env, put)) return err;
  }
  return 0;
}

int JavaLoad::Refuse(const char* reason, int err) const {
  GTRACE(JniCommon, ERROR, "BulkLoaderAppend failed for table %s, error: %s", name(), reason);
  return err;
}

int JavaLoad::AddPut(JNIEnv* env, jobject object) {
  if (!object) {
    GTRACE(JniCommon, ERROR,
           "BulkLoaderAppend failed for table %s, error: Mismatch in number of rows in a put "
           "request received fid %llu.%llu.%llu",
           name(), FID_ARGS(fid()));
    return EINVAL;
  }
  if (loader_.isJson()) return Refuse("documents come through BulkLoaderAppendEncoded");
  std::unique_ptr<VorlJniPut> put;
  if (const int err = VorlJniPut::Read(env, object, /*isJson=*/false, &put)) {
    return Refuse(err == EINVAL ? "the put isn't sound" : STRERROR(err), err);
  }
  GTRACE(JniCommon, DEBUG, "BulkLoaderAppend: table %s, numCells = %lld", name(),
         put->getNumCells());
  if (put->families().size() > MaxFamilies) return Refuse("more than 64 families");
  if (put->deletesWholeRow() && !std::exchange(warnedOfDeletes_, true)) {
    GTRACE(BulkLoadClient, WARN, "The bulk load of table %s leaves out deletes of whole rows",
           name());
  }

  row_.key = *put->getKey();
  row_.nFam = 0;
  for (const VorlJniPut::Family& family : put->families()) {
    row_.famInfos[row_.nFam++] = {
        family.id, static_cast<int>(family.len), {family.data, family.len}, family.timeRange};
  }
  return loader_.AppendRow(&row_);
}

int JavaLoad::FindRecord(JNIEnv* env, jobject object, int index, JavaSlice* record) const {
  if (!object) {
    *record = JavaSlice::Of(jsondeleteCFBuf);
    return loader_.isJson() ? 0 : Refuse("only a family of documents may have a null record");
  }
  const std::optional<JavaBuffer> buffer = JavaBuffer::Of(env, object);
  if (buffer && buffer->isDirect()) {
    *record = buffer->all();  // its position and limit don't count: callers rely on that
    return 0;
  }
  const std::optional<JavaSlice> rest = buffer ? buffer->Remaining(env) : std::nullopt;
  if (!rest) return Refuse("a record's buffer can't be read");
  *record = *rest;
  if (record->length > 0) return 0;
  GTRACE(JniCommon, ERROR, "Invalid record for bulk append operation for fam index=%lld", index);
  return Refuse("an empty record", -EINVAL);
}

int JavaLoad::AddEncoded(JNIEnv* env, jobject put) {
  if (!put) {
    GTRACE(JniCommon, ERROR,
           "BulkLoaderAppendEncodedEncoded failed for table %s,error: Mismatch in number of rows "
           "in a put request received fid %llu.%llu.%llu",
           name(), FID_ARGS(fid()));
    return EINVAL;
  }
  const auto* fields = IdsOf<EncodedPutFields>(env, put);
  if (!fields) return Refuse("the encoded put lacks a field");
  const jint count = env->GetIntField(put, fields->nFamilies);
  if (count < 0 || count > MaxFamilies) return Refuse("nFamilies isn't from 0 to 64");
  const LocalFrame frame(env, 8 + 2 * count);
  if (!frame) {
    ClearJavaException(env);
    return Refuse("Java has no memory left");
  }
  const auto key = JavaSlice::OfWhole(env, env->GetObjectField(put, fields->key));
  const auto idList = static_cast<jintArray>(env->GetObjectField(put, fields->familyIdList));
  const auto recordList = static_cast<jobjectArray>(env->GetObjectField(put, fields->recordList));
  if (!key || !idList || !recordList) return Refuse("its key or a list is null");
  if (count > LengthOf(env, idList) || count > LengthOf(env, recordList)) {
    return Refuse("nFamilies goes beyond a list");
  }

  jint ids[MaxFamilies];
  env->GetIntArrayRegion(idList, 0, count, ids);
  JavaSlice records[MaxFamilies];
  int64_t size = key->length, inArrays = key->length;
  for (int i = 0; i < count; ++i) {
    const jobject buffer = env->GetObjectArrayElement(recordList, i);
    if (const int err = FindRecord(env, buffer, i, &records[i])) return err;
    size += records[i].length;
    if (records[i].array) inArrays += records[i].length;
  }
  if (size > INT32_MAX) {
    GTRACE(JniCommon, ERROR,
           "BulkLoaderAppend failed for table %s, error: rowSize %lld > max supported %d", name(),
           size, INT32_MAX);
    return E2BIG;
  }

  const auto copies = std::make_unique_for_overwrite<char[]>(inArrays);
  auto inMemory = [&, place = copies.get()](const JavaSlice& bytes) mutable {
    if (!bytes.array) return StringRef(bytes.address + bytes.offset, bytes.length);
    bytes.CopyTo(env, place);
    return StringRef(std::exchange(place, place + bytes.length), bytes.length);
  };
  const int64_t now = Clock::Get().WallMillis();
  row_.key = inMemory(*key);
  row_.nFam = count;
  for (int i = 0; i < count; ++i) {
    row_.famInfos[i] = {ids[i], records[i].length, inMemory(records[i]), {now, now}};
  }
  return loader_.AppendRow(&row_);
}

// A native's pin on its load. Declare it before the native's TableCall, so that it is dropped
// later: it may be the last to hold that call's table and client.
using LoadPin = std::shared_ptr<JavaLoad>;

const HeldTable* TableOf(const LoadPin& load) {
  return load ? load->table() : nullptr;
}

int NoSuchLoad(const TableCall& call, const char* native) {
  GTRACE(JniCommon, DEBUG, "JNI %s, Invalid bulkLoaderId for table %s", native, call.name());
  return EINVAL;
}

}  // namespace

VORL_TABLE_TOOLS(jlong, GetBulkLoader)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jbyteArray jtableUuidForPuts,
 jobject userInfo) {
  TableCall call(env, Open, clntPtr, filePtr);
  if (call.CheckTable()) return 0;
  if (const int err = call.Bind(userInfo)) return err;  // no handle is equal to an error code
  GTRACE(JniCommon, DEBUG, "-- Enter JNI GetBulkLoader -- table %s fid = %llu.%llu.%llu",
         call.name(), FID_ARGS(call.fid()));
  if (jtableUuidForPuts) {
    GTRACE(JniCommon, DEBUG, "TableUuid present for bulkload on table %s, fid = %llu.%llu.%llu",
           call.name(), FID_ARGS(call.fid()));
  }
  auto load = std::make_shared<JavaLoad>(call);
  if (const int err = load->Init(env, userInfo, StringRef(CopyJavaBytes(env, jtableUuidForPuts)))) {
    GTRACE(JniCommon, ERROR,
           "Failed to init bulkloader for table %s, error = %s(%lld) fid %llu.%llu.%llu",
           call.name(), STRERROR(err), err, FID_ARGS(call.fid()));
    call.Finish(err);
    return 0;
  }
  const jlong handle = LiveHandles<JavaLoad>::Add(std::move(load));
  GTRACE(JniCommon, DEBUG, "-- Exit JNI GetBulkLoader -- table %s, bulkLoader=%p", call.name(),
         handle);
  return handle;
}

VORL_TABLE_TOOLS(jint, BulkLoaderAppend)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong bulkLoaderPtr, jobjectArray putArray,
 jobject userInfo) {
  const LoadPin load = LiveHandles<JavaLoad>::Find(bulkLoaderPtr);
  TableCall call(env, Append, clntPtr, filePtr, TableOf(load));
  if (const int err = call.CheckTable()) return err;
  if (!load) return NoSuchLoad(call, "BulkLoaderAppend");
  if (const int err = call.Bind(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, " -- Enter BulkLoaderAppend -- table %s bulkLoader=%p", call.name(),
         bulkLoaderPtr);
  if (LengthOf(env, putArray) == 0) {
    GTRACE(JniCommon, DEBUG, " -- Exit JNI BulkLoaderAppend -- table %s, error = %lld", call.name(),
           EINVAL);
    return EINVAL;
  }
  const int err = load->AppendPuts(env, putArray);
  GTRACE(JniCommon, DEBUG, " -- Exit BulkLoaderAppend -- table %s bulkLoader %p", call.name(),
         bulkLoaderPtr);
  return call.Finish(err);
}

VORL_TABLE_TOOLS(jint, BulkLoaderAppendEncoded)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong bulkLoaderPtr, jobjectArray putArray) {
  const LoadPin load = LiveHandles<JavaLoad>::Find(bulkLoaderPtr);
  const TableCall call(env, AppendEncoded, clntPtr, filePtr, TableOf(load));
  if (const int err = call.CheckTable()) return err;
  if (!load) return NoSuchLoad(call, "BulkLoaderAppendEncoded");
  return putArray ? load->AppendEncoded(env, putArray) : EINVAL;
}

VORL_TABLE_TOOLS(jint, BulkLoaderClose)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong bulkLoaderPtr) {
  const LoadPin load = LiveHandles<JavaLoad>::Find(bulkLoaderPtr);
  const TableCall call(env, Close, clntPtr, filePtr, TableOf(load));
  const int noTable = call.CheckTable();
  // If the table is gone, the load is dropped nevertheless: no later close would succeed either.
  const bool isClosed =
      (!noTable || call.IsGone()) && LiveHandles<JavaLoad>::Remove(bulkLoaderPtr) != nullptr;
  if (noTable) return noTable;
  if (!isClosed) return EINVAL;
  GTRACE(JniCommon, DEBUG,
         "-- Enter JNI BulkLoaderClose -- table %s fid = %llu.%llu.%llu bulkLoader=%p", call.name(),
         FID_ARGS(call.fid()), bulkLoaderPtr);
  const int err = load->Finish();
  GTRACE(JniCommon, DEBUG,
         "-- Exit JNI BulkLoaderClose -- table %s fid = %llu.%llu.%llu bulkLoader=%p", call.name(),
         FID_ARGS(call.fid()), bulkLoaderPtr);
  return err;
}

}  // namespace vorl::fs
