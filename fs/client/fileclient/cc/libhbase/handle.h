#pragma once

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhbase/thread_pool.h"

// The objects behind the handles of tables.h. Each keeps alive what its arrow points to:
//
//   scanner -> client -> connection <- admin, flusher, listed descriptor
//                            ^
//   operation, scanner, result -> cached table
//
// A client or admin counts its operations that are under way, and doesn't end before them.
namespace vorl::fs {

enum class VDB_HANDLE_TYPE {
  INVAL_HANDLE,
  CONNECTION,
  CLIENT,
  ADMIN,
  COLDESC,
  RESULT,
  TABLE,
  OP,
  INODE_FLUSHER,
  REPL_ITERATOR,
  REPL_STATS,
  REPL_COLUMN,
};

class VoduZOHandle : public ClientAsyncHandle {
 public:
  VoduZOHandle(const VoduZOHandle&) = delete;
  VoduZOHandle& operator=(const VoduZOHandle&) = delete;

  void doWork() override {}
  virtual ~VoduZOHandle() = default;

  // The handle that the program gets for this object.
  void* opaque() { return this; }

  const VDB_HANDLE_TYPE handleType;

 protected:
  explicit VoduZOHandle(VDB_HANDLE_TYPE type) : handleType(type) {}
};

// The base of all classes that programs have handles of. X::Is(object) tells whether the object is
// an X.
template <VDB_HANDLE_TYPE Type>
class HandleOfType : public VoduZOHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return handle.handleType == Type; }

 protected:
  HandleOfType() : VoduZOHandle(Type) {}
};

}  // namespace vorl::fs
