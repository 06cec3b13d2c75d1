/*
 * Checks what C programs pass in, and carries out steps that several kinds of operation share. A
 * check logs why it refuses an argument and answers true, so callers chain checks with || and the
 * first refusal ends the chain. Sending and destroying rest on the operation's own Send() and
 * MarkPending().
 */
#include "fs/client/fileclient/cc/libhbase/api/arguments.h"

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/tableops/c_cells.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ApiArguments;

}  // namespace

bool IsNull(const void* pointer, const char* what) {
  if (!pointer) GTRACE(LibHdfsApi, ERROR, "%s is NULL", what);
  return !pointer;
}

bool IsTooLong(const void* bytes, size_t length, const char* what) {
  if (!bytes || length <= INT32_MAX) return false;
  GTRACE(LibHdfsApi, ERROR, "%s len is too large", what);
  return true;
}

bool IsEmpty(const void* bytes, size_t length, const char* what, const char* lengthOf) {
  // Length 0 is looked at last, so a refused argument gets one log line, not several.
  if (IsNull(bytes, what) || IsTooLong(bytes, length, what)) return true;
  if (length == 0) GTRACE(LibHdfsApi, ERROR, "%s len is 0", lengthOf ? lengthOf : what);
  return length == 0;
}

bool IsNegative(int64_t timestamp, const char* what) {
  if (timestamp < 0) GTRACE(LibHdfsApi, ERROR, "%s cannot be negative", what);
  return timestamp < 0;
}

bool IsNoSingleTimestamp(int64_t timestamp) {
  if (timestamp != INT64_MAX) return IsNegative(timestamp);
  GTRACE(LibHdfsApi, ERROR, "timestamp is too large");
  return true;
}

void TellOfOtherKind(const char* what) {
  GTRACE(LibHdfsApi, ERROR, "%s is of another kind", what);
}

std::unique_ptr<FilterSerializer> ParseFilter(const byte_t* text, int32_t length) {
  if (!text || length < 0) return nullptr;
  auto filter = std::make_unique<FilterSerializer>(reinterpret_cast<const char*>(text), length);
  if (!filter->parseFilter()) filter.reset();
  return filter;
}

void AddColumnToRead(VorlCRowConstraint* rc, const void* family, size_t familyLength,
                     const byte_t* qualifier, size_t qualifierLength) {
  // A null qualifier is taken as an empty one, whatever length came with it.
  rc->addColumn(Name(family, familyLength), Bytes(qualifier, qualifier ? qualifierLength : 0));
}

int32_t SendRowOp(vdb_client_t client, void* handle, RowOpHandle* (*find)(void*), hb_get_cb cb,
                  void* extra) {
  // Without a callback, the refusal can only be the answer. Every later failure goes to the
  // callback with a null result, and the answer is then 0.
  if (IsNoCallback(cb)) return EINVAL;
  auto* const sender = As<VoduZOClientHandle>(client, "client handle");
  RowOpHandle* const op = sender ? find(handle) : nullptr;
  if (const int err = op ? op->Send(sender, cb, extra) : EINVAL) {
    CallBack(cb, err, client, handle, nullptr, extra);
  }
  return 0;
}

int32_t DestroyIfIdle(VoduZOOpHandle* op) {
  if (!op) return EINVAL;
  // Marking the operation as pending is also the test whether it is in use. If the mark is
  // refused, the operation is left as it is.
  if (!op->MarkPending()) {
    GTRACE(LibHdfsApi, ERROR, "An asynchronous operation is already in progress.");
    return EINVAL;
  }
  delete op;
  return 0;
}

}  // namespace vorl::fs
