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

// What is sent, and answered by a callback.
//
// Its caller's, but the library's while it is pending. That ends just before the callback,
// which may destroy it or send it again: after that nothing of it is touched.
class VoduZOOpHandle : public HandleOfType<VDB_HANDLE_TYPE::OP> {
 public:
  // The first step of every send. False if it is pending already.
  bool MarkPending() { return !pending_.exchange(true, std::memory_order_acquire); }
  void MarkIdle() { pending_.store(false, std::memory_order_release); }

  // From its send until it begins it counts for this table, if it has one. False if there
  // are so many that it isn't to be sent.
  bool BeginWaiting(VoduZOTableInode* table);
  void EndWaiting();

  // What a caller sets. Without it the operation may do more than he wants, and he may not
  // have looked at its setter's answer: so a part that was refused keeps it from being sent,
  // until one like it is accepted. Each setter begins, and ends with 0 if it accepts.
  enum Part : uint8_t { TABLE = 1, ROW = 2, END_ROW = 4, COLUMN = 8, TIME = 16 };
  void BeginSetting(Part part) { refused_ |= part; }
  int32_t Accept(int parts) {
    refused_ &= ~parts;
    return 0;
  }
  // Whoever asks has it logged.
  bool HasRefusedPart() const;

  const VDB_OPERATION_TYPE opType;
  uint64_t sequenceNumber = UINT64_MAX;  // of a mutation, among its client's flushes

 protected:
  explicit VoduZOOpHandle(VDB_OPERATION_TYPE type) : opType(type) {}
  static bool IsOp(const VoduZOHandle& handle, VDB_OPERATION_TYPE type) {
    return HandleOfType::Is(handle) && static_cast<const VoduZOOpHandle&>(handle).opType == type;
  }

 private:
  std::atomic<bool> pending_{false};
  uint8_t refused_ = 0;  // parts
  VoduZOTableInode* waitsFor_ = nullptr;
};

// What gets and mutations share: their send, their one retry and their completion.
class RowOpHandle : public VoduZOOpHandle {
 public:
  using Callback = hb_get_cb;

  // 0, or the code that the caller is to report.
  int Send(VoduZOClientHandle* client, Callback callback, void* context);

  virtual std::string_view tableName() = 0;
  virtual VorlCRowConstraint& rc() = 0;

 protected:
  using VoduZOOpHandle::VoduZOOpHandle;

  virtual void ResetForSend() {}
  // Whether its cells have a form on the wire.
  virtual bool CanBeEncoded() { return true; }
  // Whether this status is to be answered with a second run; then there is no third.
  bool TakeRetry(int status);
  // For that run. A failure is the operation's outcome; then the old table is still held.
  int PrepareRetry();
  void Complete(int status, std::unique_ptr<VoduZOResultHandle> result);

  // These two are set while it is pending.
  VoduZOClientHandle* vdbClient = nullptr;
  CachedTable vdbInode;
  int32_t retryCount = 0;  // of ESTALE, in all its life

 private:
  bool isMutation() const { return opType == VDB_OPERATION_TYPE::MUTATION; }
  int reopenTable();
  int PrepareAndEnqueue();
  int prepareForEnqueue(const char* tablePath);

  Callback callback_ = nullptr;
  void* userContext = nullptr;
  uint64_t schemaVersion_ = 0;  // by which its families have their ids
  int retriedFor_ = 0;          // which status, since its send
};

// A ServerName for a read that flushes this range of the table first. NoServer if no rows are
// buffered there. NoServer, too, while no server is slow, for then the pool needs no exact name.
ServerName ServerOfRowsBefore(Inode* inode, std::string_view start, std::string_view end);

// The path for a table's name; or null, and a line in the log.
std::unique_ptr<char[]> TablePathOf(std::string_view tableName);

// By the schema at hand; 0 if that doesn't have it.
int KnownFamilyId(Inode* inode, std::string_view name);
// Gives each family its id, as the user that the thread is bound to. 0 or ENOENT.
int populate_family_ids(ClusterClient* clusterClient, Inode* inode, VorlCRowConstraint* rc);
// Opens the table and does that. One that lacks a family may have been replaced, and is then opened
// anew. `table` stays empty if nothing opens.
int OpenWithFamilies(VoduZOConnectionHandle* connection, const char* path, VorlCRowConstraint* rc,
                     CachedTable* table, uint64_t* schemaVersion);
// After an EINVAL, which a family gives that was deleted and made anew: it has another id then.
// So does a row that was put together with one of its. False if the schema is still of this
// version, or has one of the families no more.
bool TakeNewFamilyIds(Inode* inode, uint64_t* schemaVersion, VorlCRowConstraint* rc);

}  // namespace vorl::fs
