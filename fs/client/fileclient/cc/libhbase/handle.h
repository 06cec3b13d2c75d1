#pragma once

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhbase/thread_pool.h"

// The objects behind the handles of tables.h, and who keeps whom alive:
//
//   scanner -> client -> connection <- admin, flusher, listed descriptor
//                            ^
//   operation, scanner, result -> cached table
//
// An operation that is under way is counted by its client or admin, which waits for it.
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

  // As callers know it.
  void* opaque() { return this; }

  const VDB_HANDLE_TYPE handleType;

 protected:
  explicit VoduZOHandle(VDB_HANDLE_TYPE type) : handleType(type) {}
};

// Each class that callers have handles of can tell its own.
template <VDB_HANDLE_TYPE Type>
class HandleOfType : public VoduZOHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return handle.handleType == Type; }

 protected:
  HandleOfType() : VoduZOHandle(Type) {}
};

}  // namespace vorl::fs
