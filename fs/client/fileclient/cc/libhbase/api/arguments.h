#pragma once

#include <cerrno>
#include <cstring>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/common/trace/trace.h"

// How the C functions check their arguments. A check that refuses one has also written the reason
// to the log: the quoted texts, in which WHAT is `what`.
namespace vorl::fs {

class FilterSerializer;

// "WHAT is NULL"
bool IsNull(const void* pointer, const char* what);
// "WHAT len is too large": the length is above INT32_MAX, for example because the program has
// passed a negative number. If `bytes` is null, any length is good.
bool IsTooLong(const void* bytes, size_t length, const char* what);
// True if IsNull() or IsTooLong() is, or if the length is 0: "WHAT len is 0". In this last text,
// WHAT is `lengthOf`, unless that is null.
bool IsEmpty(const void* bytes, size_t length, const char* what, const char* lengthOf = nullptr);
// "WHAT cannot be negative"
bool IsNegative(int64_t timestamp, const char* what = "timestamp");
// True for a negative time, and for INT64_MAX: a single time `t` is sent as the range from t to
// t + 1, and INT64_MAX + 1 doesn't exist.
bool IsNoSingleTimestamp(int64_t timestamp);
void TellOfOtherKind(const char* what);

template <class Function>
bool IsNoCallback(Function* callback) {
  return !callback && IsNull(nullptr, "callback");
}

// The object behind a handle. Null if the handle is null, or of another kind.
template <class Handle>
Handle* As(void* opaque, const char* what) {
  if (IsNull(opaque, what)) return nullptr;
  auto* const handle = static_cast<VoduZOHandle*>(opaque);
  if (Handle::Is(*handle)) return static_cast<Handle*>(handle);
  TellOfOtherKind(what);
  return nullptr;
}

// Every function that sets a part of an operation calls this first. Answers `op`, which may be
// null.
template <class Handle>
Handle* ToSet(Handle* op, VoduZOOpHandle::Part part) {
  if (op) op->BeginSetting(part);
  return op;
}

inline std::string_view Bytes(const void* bytes, size_t length) {
  return {static_cast<const char*>(bytes), length};
}

// The name of a family: it ends at its first NUL, if it has one.
inline std::string_view Name(const void* bytes, size_t length) {
  return Bytes(bytes, strnlen(static_cast<const char*>(bytes), length));
}

// Null if the text is no filter.
std::unique_ptr<FilterSerializer> ParseFilter(const byte_t* text, int32_t length);
// Adds a column to those that a get or scan reads.
void AddColumnToRead(VorlCRowConstraint* rc, const void* family, size_t familyLength,
                     const byte_t* qualifier, size_t qualifierLength);

// Reports a failed destruction: through its callback, or as the answer if it has none.
template <class Function>
int32_t Report(int err, Function* callback, void* handle, void* extra) {
  if (!err || !callback) return err;
  CallBack(callback, err, handle, extra);
  return 0;
}

// Sends a get or mutation. `find` gives the object behind `handle`.
int32_t SendRowOp(vdb_client_t client, void* handle, RowOpHandle* (*find)(void*), hb_get_cb cb,
                  void* extra);
// Frees a get, mutation or descriptor, unless it is null or pending.
int32_t DestroyIfIdle(VoduZOOpHandle* op);

}  // namespace vorl::fs
