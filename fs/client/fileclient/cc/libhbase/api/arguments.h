#pragma once

#include <cerrno>
#include <cstring>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/common/trace/trace.h"

// How the C functions check their arguments. Whoever refuses one has logged why.
namespace vorl::fs {

class FilterSerializer;

// "WHAT is NULL"
bool IsNull(const void* pointer, const char* what);
// "WHAT len is too large", as that of a negative number is. None is, if the pointer is null.
bool IsTooLong(const void* bytes, size_t length, const char* what);
// Both, or "WHAT len is 0"; with `lengthOf` in place of WHAT if there is one.
bool IsEmpty(const void* bytes, size_t length, const char* what, const char* lengthOf = nullptr);
// "WHAT cannot be negative"
bool IsNegative(int64_t timestamp, const char* what = "timestamp");
// No range can be made of just this one.
bool IsNoSingleTimestamp(int64_t timestamp);
void TellOfOtherKind(const char* what);

template <class Function>
bool IsNoCallback(Function* callback) {
  return !callback && IsNull(nullptr, "callback");
}

// Null if it is null, or of another kind.
template <class Handle>
Handle* As(void* opaque, const char* what) {
  if (IsNull(opaque, what)) return nullptr;
  auto* const handle = static_cast<VoduZOHandle*>(opaque);
  if (Handle::Is(*handle)) return static_cast<Handle*>(handle);
  TellOfOtherKind(what);
  return nullptr;
}

// For a setter of this part.
template <class Handle>
Handle* ToSet(Handle* op, VoduZOOpHandle::Part part) {
  if (op) op->BeginSetting(part);
  return op;
}

inline std::string_view Bytes(const void* bytes, size_t length) {
  return {static_cast<const char*>(bytes), length};
}

// A family's: it ends at its first NUL, and needs none.
inline std::string_view Name(const void* bytes, size_t length) {
  return Bytes(bytes, strnlen(static_cast<const char*>(bytes), length));
}

// Null if the text is no filter.
std::unique_ptr<FilterSerializer> ParseFilter(const byte_t* text, int32_t length);
// For a get or scan.
void AddColumnToRead(VorlCRowConstraint* rc, const void* family, size_t familyLength,
                     const byte_t* qualifier, size_t qualifierLength);

// How a failed destruction is told: by its callback, or without one by the answer.
template <class Function>
int32_t Report(int err, Function* callback, void* handle, void* extra) {
  if (!err || !callback) return err;
  callback(err, handle, extra);
  return 0;
}

// The send of a get or mutation, which `find` gives for `handle`.
int32_t SendRowOp(vdb_client_t client, void* handle, RowOpHandle* (*find)(void*), hb_get_cb cb,
                  void* extra);
// Frees a get, mutation or descriptor, unless it is null or pending.
int32_t DestroyIfIdle(VoduZOOpHandle* op);

}  // namespace vorl::fs
