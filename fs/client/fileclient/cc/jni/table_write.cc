// Puts, deletes and appends.

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/jni/put_adapter.h"
#include "fs/client/fileclient/cc/jni/put_cells.h"
#include "fs/client/fileclient/cc/jni/table_call.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tables/put_flusher.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableWrite;

constexpr TableNative PutOrDelete = {
    .noTable = EINVAL,
    .stickyError = EIO,
    .noTableLine = "JNI PutOrDeleteRPC, Invalid inode%llu.%llu.%llu",
    .noTableLevel = TraceLevel::DEBUG,
    .slowLine = TableNative::SlowLine("PutOrDelete() operation for table %s took %lld ms")};
constexpr TableNative Append = {.noTableLine = "Invalid operation AppendRPC on %llu.%llu.%llu"};
constexpr TableNative CheckAndPut = {
    .dropsPath = false,
    .noTableLine = "Invalid operation CheckAndPutOrDeleteRPC on %llu.%llu.%llu"};
constexpr TableNative Flush = {};

// Rows on their way to the put buffers. Deletes those that the buffers haven't taken.
struct Rows : std::vector<ApiCommonPut*> {
  ~Rows() {
    for (const ApiCommonPut* row : *this) delete row;
  }
};

// Reads all rows. None is buffered before that, so a bad row stops them all.
int ReadRows(const TableCall& call, jobjectArray putArray, jsize count, Rows* rows) {
  const bool isJson = call.table().json();
  rows->reserve(count);
  JavaPuts puts(call.env());
  for (jsize i = 0; i < count; ++i) {
    if (!puts.BeginPut()) return ENOMEM;
    const jobject put = call.env()->GetObjectArrayElement(putArray, i);
    if (!put) {
      GTRACE(JniCommon, ERROR,
             "PutRowMut failed for table %s, error: Mismatch in number of rows in a put request "
             "received",
             call.name());
      return EINVAL;
    }
    std::unique_ptr<VorlJniPut> row;
    int err = VorlJniPut::Read(puts, put, isJson, &row);
    if (!err && row->isCalledBack()) err = row->AwaitDone(put);
    if (err) {
      GTRACE(JniCommon, ERROR, "PutOrDeleteRPC refused for table %s, row# %lld, error = %lld",
             call.name(), i, err);
      return err;
    }
    rows->push_back(row.release());
  }
  return 0;
}

int Put(const TableCall& call, jobjectArray putArray, jsize count, bool shouldBlock,
        bool shouldFlush, bool isRowMut) {
  Rows rows;
  if (const int err = ReadRows(call, putArray, count, &rows)) return err;
  const int err = call.Finish(
      apiCommonPutOrDelete(rows, call.inode(), call.client(), shouldFlush, shouldBlock, isRowMut));
  // Look for a sticky error only after success. Otherwise it would be cleared here, but not
  // reported.
  return err ? err : call.CheckStickyError();
}

// AppendRPC and CheckAndPutOrDeleteRPC answer -EINVAL for a bad row; PutOrDeleteRPC answers EINVAL.
int RowRefusal(int err) {
  return err == EINVAL ? -EINVAL : err;
}

}  // namespace

VORL_TABLE_TOOLS(jint, PutOrDeleteRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobjectArray putArray, jboolean shouldBlock,
 jboolean shouldFlush, jboolean isRowMut, jobject userInfo) {
  TableCall call(env, PutOrDelete, clntPtr, filePtr);
  if (const int err = call.Begin(userInfo)) return err;
  if (!putArray) {
    GTRACE(JniCommon, ERROR, "Invalid put request for table %s, no rows", call.name());
    return EINVAL;
  }
  const jsize count = env->GetArrayLength(putArray);
  GTRACE(JniCommon, DEBUG,
         " -- Enter JNI PutOrDeleteRPC -- table %s, numRows = %lld, block=%lld, flush=%lld, "
         "rowMut=%lld",
         call.name(), count, shouldBlock, shouldFlush, isRowMut);
  const int err = count == 0 ? 0 : Put(call, putArray, count, shouldBlock, shouldFlush, isRowMut);
  GTRACE(JniCommon, DEBUG, " -- Exit JNI PutOrDeleteRPC -- table %s, error = %lld", call.name(),
         err);
  return err;
}

// This works even if the table is gone: the program that has put the rows still has to learn why
// they failed.
VORL_TABLE_TOOLS(jint, FlushPuts)(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr) {
  const TableCall call(env, Flush, clntPtr, filePtr);
  if (!call.inode()) return call.CheckTable();
  if (const int sticky = call.table().check_and_clear_periodic_flush()) return call.Finish(sticky);
  GTRACE(JniCommon, DEBUG, " -- Enter JNI FlushPuts -- table %s", call.name());
  // If the table is gone, `call` doesn't pin it. But a put's done() is likely to close it during
  // the flush, so pin it here.
  Inode* const inode = call.inode();
  const bool pinned = call.IsGone() && inode->iTab()->client()->putFlusher_->PinIfBuffered(inode);
  const int err = call.Finish(apiCommonFlushPuts(call.client(), inode));
  GTRACE(JniCommon, DEBUG, " -- Exit JNI FlushPuts -- table %s", call.name());
  if (pinned) inode->iTab()->Unpin(inode);
  return err;
}

VORL_TABLE_TOOLS(jlong, GetLastUpdateTime)(JNIEnv*, jclass, jlong filePtr) {
  Inode* const inode = reinterpret_cast<Inode*>(filePtr);
  if (!inode) return 0;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI GetLastUpdateTime -- table %s", inode->name());
  const jlong time = apiCommonGetLastUpdateTime(inode);
  GTRACE(JniCommon, DEBUG, " -- Exit JNI GetLastUpdateTime -- table %s", inode->name());
  return time;
}

VORL_TABLE_TOOLS(jint, AppendRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject putObj, jboolean needResult,
 jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, Append, clntPtr, filePtr);
  if (const int err = call.CheckTable()) return err;
  if (!putObj) {
    GTRACE(JniCommon, ERROR, "Invalid Append request for table %s", call.name());
    return -EINVAL;
  }
  if (const int err = call.Begin(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI AppendRPC -- table %s, fid = %llu.%llu.%llu", call.name(),
         FID_ARGS(call.fid()));
  std::unique_ptr<VorlJniAppend> row;
  int err = RowRefusal(VorlJniAppend::Read(env, putObj, call.table().json(), &row));
  if (!err) {
    row->setNeedResult(needResult);
    err = call.Finish(
        apiCommonAppend(row.get(), call.inode(), call.client(), shouldFlush, needResult));
  }
  GTRACE(JniCommon, DEBUG, "-- Exit JNI AppendRPC -- table %s, fid = %llu.%llu.%llu", call.name(),
         FID_ARGS(call.fid()));
  return err ? err : row->responseError();
}

VORL_TABLE_TOOLS(jint, CheckAndPutOrDeleteRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jbyteArray jkey, jboolean useCf, jint familyid,
 jbyteArray jcolumn, jbyteArray jvalue, jobject putObj, jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, CheckAndPut, clntPtr, filePtr);
  if (const int err = call.CheckTable()) return err;
  if (call.table().json()) {
    GTRACE(JniCommon, ERROR, "CheckAndPutOrDelete not supported for json table %s", call.name());
    return -EOPNOTSUPP;
  }
  if (!jkey || !putObj) {
    GTRACE(JniCommon, ERROR, "Invalid CheckAndPutOrDelete request for table %s", call.name());
    return -EINVAL;
  }
  if (const int err = call.Begin(userInfo)) return err;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI CheckAndPutOrDeleteRPC -- table %s, fid = %llu.%llu.%llu",
         call.name(), FID_ARGS(call.fid()));
  std::unique_ptr<VorlJniPut> row;
  int err = RowRefusal(VorlJniPut::Read(env, putObj, /*isJson=*/false, &row));
  if (!err) {
    row->ReportTo(putObj);
    const std::string bytes[] = {CopyJavaBytes(env, jkey), CopyJavaBytes(env, jcolumn),
                                 CopyJavaBytes(env, jvalue)};
    StringRef key(bytes[0]), column(bytes[1]), value(bytes[2]);
    err = call.Finish(apiCommonCheckAndPutOrDeleteRPC(
        row.get(), call.inode(), call.client(), shouldFlush, &key, familyid,
        jcolumn ? &column : nullptr, jvalue ? &value : nullptr, useCf));
  }
  GTRACE(JniCommon, DEBUG,
         "-- Exit JNI CheckAndPutOrDeleteRPC table %s, fid = %llu.%llu.%llu err=%lld", call.name(),
         FID_ARGS(call.fid()), err);
  return err;
}

}  // namespace vorl::fs
