#pragma once

#include <jni.h>

#include <cerrno>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/pinned_inode.h"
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

// The same for a table. Pins nothing if `inode` is anything else.
struct PinnedTable : PinnedInode {
  explicit PinnedTable(Inode* inode)
      : PinnedInode(inode && inode->valid() && inode->IsTable() ? inode : nullptr) {}
};

struct HeldTable;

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
  // `held` is what the scanner or load that Java has passed holds, if there is one. With it, the
  // call works even if Java has closed the client.
  TableCall(JNIEnv* env, const TableNative& native, jlong clntPtr, jlong filePtr,
            const HeldTable* held = nullptr);

  JNIEnv* env() const { return env_; }
  // These two are null if Java has no open client with the handle that it has passed.
  ClusterClient* client() const { return client_; }
  Inode* inode() const { return inode_; }
  TableState& table() const { return inode_->table(); }
  // For log lines. Both may be called even if inode() is null.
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

  // True if the table is gone, or its client closed: its handle was good once, but CheckTable()
  // will always refuse it now.
  bool IsGone() const { return isClosed_ || (inode_ && !inode_->valid()); }

 private:
  CallersUser user_;  // ends last
  JNIEnv* const env_;
  const TableNative& native_;
  const ClientHold hold_;
  ClusterClient* const client_;
  const bool isClosed_;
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

  const ClientHold client;
  const PinnedTable table;
};

}  // namespace vorl::fs
