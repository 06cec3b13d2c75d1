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

// Where one native differs from the others in their common steps. Callers rely on the signs.
struct TableNative {
  using FidLine = TraceFormat<uint32_t, uint32_t, uint32_t>;
  using SlowLine = TraceFormat<std::string, uint64_t>;

  int noTable = -EINVAL;
  int stickyError = -EIO;
  bool dropsPath = true;  // after ESTALE
  FidLine noTableLine = "Invalid table handle %llu.%llu.%llu";
  uint8_t noTableLevel = TraceLevel::ERROR;
  std::optional<SlowLine> slowLine = std::nullopt;
};

// Keeps a table's inode, also once Java has closed it. Its client must outlive it.
class PinnedTable {
 public:
  // Empty unless the inode is valid, and a table's.
  explicit PinnedTable(Inode* inode);
  ~PinnedTable();
  PinnedTable(const PinnedTable&) = delete;
  PinnedTable& operator=(const PinnedTable&) = delete;

  explicit operator bool() const { return inode_ != nullptr; }
  Inode* inode() const { return inode_; }

 private:
  Inode* inode_ = nullptr;
};

// The scope of one native call on an open table, on its stack. The steps answer 0 or what
// the native is to return, and it takes them in an order of its own:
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
  // For log lines; these two bear a zero handle.
  std::string name() const { return inode_ ? inode_->name() : "(nil)"; }
  Fid fid() const { return inode_ ? inode_->primaryFid() : Fid(); }

  int CheckTable() const;
  // Takes it: the caller is the only one to learn of it.
  int CheckStickyError() const;
  int Bind(jobject userInfo);
  // The last three at once.
  int Begin(jobject userInfo);
  // With the operation's result, which it answers.
  int Finish(int err) const;

  // The handle was good once, and no call on it will pass CheckTable again.
  bool IsGone() const { return client_ && inode_ && !inode_->valid(); }

 private:
  JNIEnv* const env_;
  const TableNative& native_;
  ClusterClient* const client_;
  Inode* const inode_;
  const PinnedTable pinned_;  // `done` may close the table in mid-call
  std::optional<SlowOperation> timer_;
};

// For what Java holds beyond a call: neither closeFile nor CloseClient ends what it needs.
struct HeldTable {
  // The call's table has passed its check.
  explicit HeldTable(const TableCall& call);

  explicit operator bool() const { return client && table; }
  Inode* inode() const { return table.inode(); }

  const std::shared_ptr<ClusterClient> client;
  const PinnedTable table;
};

}  // namespace vorl::fs
