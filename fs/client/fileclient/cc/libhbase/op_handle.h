#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/libhbase/client_handle.h"

namespace vorl::fs {

class VoduZOResultHandle;
class VorlCRowConstraint;

enum class VDB_OPERATION_TYPE { INVAL_OP, GET, SCAN, MUTATION, REPL };

// An operation: the program sends it, and a callback answers it.
//
// It belongs to the program, except while it is pending. That ends just before the callback, which
// may destroy the operation or send it again: from then on the library touches nothing of it.
class VoduZOOpHandle : public HandleOfType<VDB_HANDLE_TYPE::OP> {
 public:
  // The first step of every send. False if the operation is pending already.
  bool MarkPending() { return !pending_.exchange(true, std::memory_order_acquire); }
  void MarkIdle() { pending_.store(false, std::memory_order_release); }

  // Counts the operation among those that wait for `table`, until a worker begins it and calls
  // EndWaiting(). Does nothing if `table` is null. False if `failIfFull` is set and so many wait
  // for the table already that this operation must not be sent.
  bool BeginWaiting(VoduZOTableInode* table, bool failIfFull);
  void EndWaiting();

  // The parts of an operation that the program sets. An operation isn't sent while one of them is
  // refused: without that part it might do more than the program wants, and the program may not
  // have looked at the setter's answer. Each setter calls BeginSetting() first, which makes the
  // part refused, and ends with Accept() if the value is good.
  enum Part : uint8_t { TABLE = 1, ROW = 2, END_ROW = 4, COLUMN = 8, TIME = 16 };
  void BeginSetting(Part part) { refused_ |= part; }
  int32_t Accept(int parts) {
    refused_ &= ~parts;
    return 0;
  }
  // Whether a part is refused. If so, this also writes a line to the log.
  bool HasRefusedPart() const;

  const VDB_OPERATION_TYPE opType;
  uint64_t sequenceNumber = UINT64_MAX;  // a mutation's place among its client's flushes

 protected:
  explicit VoduZOOpHandle(VDB_OPERATION_TYPE type) : opType(type) {}
  static bool IsOp(const VoduZOHandle& handle, VDB_OPERATION_TYPE type) {
    return HandleOfType::Is(handle) && static_cast<const VoduZOOpHandle&>(handle).opType == type;
  }

 private:
  std::atomic<bool> pending_{false};
  uint8_t refused_ = 0;  // the refused parts, a bit for each
  VoduZOTableInode* waitsFor_ = nullptr;
};

// What gets and mutations share: their send, their retries and their completion.
class RowOpHandle : public VoduZOOpHandle {
 public:
  using Callback = hb_get_cb;

  // Answers 0, or the code that the caller must report.
  int Send(VoduZOClientHandle* client, Callback callback, void* context);

  virtual std::string_view tableName() = 0;
  virtual std::string_view key() = 0;
  uint64_t HashOfRow();  // of the table and the key
  virtual VorlCRowConstraint& rc() = 0;

 protected:
  using VoduZOOpHandle::VoduZOOpHandle;

  virtual void ResetForSend() {}
  // False if a cell is too long for the wire format.
  virtual bool CanBeEncoded() { return true; }
  // Whether the operation must run again after this status: after EINVAL if that is the first
  // failure of this send, and after ESTALE once in the operation's life.
  bool TakeRetry(int status);
  // Call this before the operation runs again. If this fails, its code is the operation's outcome,
  // and vdbInode is unchanged.
  int PrepareRetry();
  void Complete(int status, std::unique_ptr<VoduZOResultHandle> result);

  // The next two are set while the operation is pending.
  VoduZOClientHandle* vdbClient = nullptr;
  CachedTable vdbInode;
  int32_t retryCount = 0;  // runs that were repeated after ESTALE, in the operation's whole life

 private:
  bool isMutation() const { return opType == VDB_OPERATION_TYPE::MUTATION; }
  int reopenTable();
  int PrepareAndEnqueue();
  int prepareForEnqueue(const char* tablePath);

  Callback callback_ = nullptr;
  void* userContext = nullptr;
  uint64_t schemaVersion_ = 0;  // of the schema from which the families have their ids
  int retriedFor_ = 0;          // the last status that TakeRetry() got in this send
};

// A ServerName for a read that flushes this range of the table first. NoServer if no rows are
// buffered there. NoServer, too, while no server is slow, for then `pool` needs no exact name.
ServerName ServerOfRowsBefore(const WorkerPool& pool, Inode* inode, std::string_view start,
                              std::string_view end);

// The path for a table's name. If the name has none, answers null and writes a line to the log.
std::unique_ptr<char[]> TablePathOf(std::string_view tableName);

// The id of a family, from the cached schema; 0 if that doesn't have the family.
int KnownFamilyId(Inode* inode, std::string_view name);
// Sets the id of each family in `rc`. May ask the servers, as the user that the thread is bound to.
// Answers 0 or ENOENT.
int populate_family_ids(ClusterClient* clusterClient, Inode* inode, VorlCRowConstraint* rc);
// Opens the table at `path`, and sets the id of each family in `rc`. If the connection's open table
// lacks a family, another table may have taken the path over: this then opens the new table.
// `*table` stays empty if no table can be opened.
int OpenWithFamilies(VoduZOConnectionHandle* connection, const char* path, VorlCRowConstraint* rc,
                     CachedTable* table, uint64_t* schemaVersion);
// Call this after an EINVAL from the servers. They answer that if a family was deleted and made
// anew, because its id has changed; rows that were sent together with such a row get the same
// answer. Sets the new ids in `rc`. False if the schema still has version `*schemaVersion`, or
// lacks one of the families now.
bool TakeNewFamilyIds(Inode* inode, uint64_t* schemaVersion, VorlCRowConstraint* rc);

}  // namespace vorl::fs
