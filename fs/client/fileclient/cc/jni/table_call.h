#pragma once

#include <jni.h>

#include <cerrno>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

// The head of a native method's definition; its parameters follow.
#define VORL_TABLE_TOOLS(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_VorlTableTools_##Name

// What the natives of VorlTableTools share.
namespace vorl::fs {

// How one native differs from the others in the steps that they share. Java programs rely on the
// error codes and on their signs.
struct TableNative {
  using FidLine = TraceFormat<uint32_t, uint32_t, uint32_t>;
  using SlowLine = TraceFormat<std::string, uint64_t>;

  int noTable = -EINVAL;
  int stickyError = -EIO;
  bool dropsPath = true;  // after ESTALE, the path cache forgets the table's path
  FidLine noTableLine = "Invalid table handle %llu.%llu.%llu";
  uint8_t noTableLevel = TraceLevel::ERROR;
  std::optional<SlowLine> slowLine = std::nullopt;
};

// Keeps a table's inode alive, even if Java closes the table meanwhile. The client must outlive
// this object.
class PinnedTable {
 public:
  // Pins nothing unless `inode` is valid and a table's.
  explicit PinnedTable(Inode* inode);
  ~PinnedTable();
  PinnedTable(const PinnedTable&) = delete;
  PinnedTable& operator=(const PinnedTable&) = delete;

  explicit operator bool() const { return inode_ != nullptr; }
  Inode* inode() const { return inode_; }

 private:
  Inode* inode_ = nullptr;
};

// The scope of one native call on an open table, on its stack. Each step answers 0, or the code
// that the native has to return. A native calls the steps in the order that its callers know:
//
//   TableCall call(env, Increment, clntPtr, filePtr);
//   if (const int err = call.CheckTable()) return err;
//   if (const int err = call.CheckStickyError()) return err;
//   if (const int err = call.Bind(userInfo)) return err;
//   return call.Finish(apiCommonIncrement(..., call.inode(), call.client(), ...));
class TableCall {
 public:
  TableCall(JNIEnv* env, const TableNative& native, jlong clntPtr, jlong filePtr)
      : env_(env),
        native_(native),
        client_(reinterpret_cast<ClusterClient*>(clntPtr)),
        inode_(reinterpret_cast<Inode*>(filePtr)),
        pinned_(client_ ? inode_ : nullptr) {}

  JNIEnv* env() const { return env_; }
  ClusterClient* client() const { return client_; }
  Inode* inode() const { return inode_; }
  TableState& table() const { return inode_->table(); }
  // For log lines. Both may be called even if Java passed 0 as a handle.
  std::string name() const { return inode_ ? inode_->name() : "(nil)"; }
  Fid fid() const { return inode_ ? inode_->primaryFid() : Fid(); }

  int CheckTable() const;
  // Fails if a buffered put has failed since this was last asked. This clears the error, so the
  // caller has to report it.
  int CheckStickyError() const;
  int Bind(jobject userInfo);
  // Calls CheckTable(), CheckStickyError() and Bind().
  int Begin(jobject userInfo);
  // Call this last, with the operation's result. Answers the code that the native has to return.
  int Finish(int err) const;

  // True if the table is gone: its handle was good once, but CheckTable() will always refuse it
  // now.
  bool IsGone() const { return client_ && inode_ && !inode_->valid(); }

 private:
  JNIEnv* const env_;
  const TableNative& native_;
  ClusterClient* const client_;
  Inode* const inode_;
  const PinnedTable pinned_;  // a put's done() may close the table during the call
  std::optional<SlowOperation> timer_;
};

// Keeps a table and its client alive for an object that Java holds beyond one call, such as a
// scanner. It can go on after closeFile and CloseClient.
struct HeldTable {
  // Call `call.CheckTable()` before; it must have answered 0.
  explicit HeldTable(const TableCall& call);

  explicit operator bool() const { return client && table; }
  Inode* inode() const { return table.inode(); }

  const std::shared_ptr<ClusterClient> client;
  const PinnedTable table;
};

}  // namespace vorl::fs
