#include "fs/client/fileclient/cc/libhbase/mutation_handle.h"

#include <cstdlib>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/libhbase/open_puts.h"
#include "fs/client/fileclient/cc/libhbase/result_handle.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_increment.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

using Type = VDB_MUTATION_TYPE;

VorlCMutation* Begin(Type type, std::variant<VorlCPut, VorlCIncrement>* operation) {
  if (type == Type::INCREMENT) return &operation->emplace<VorlCIncrement>();
  auto* const put = &std::get<VorlCPut>(*operation);
  put->setType(type == Type::PUT       ? ApiCommonPut::AsyncPut
               : type == Type::DELETEX ? ApiCommonPut::AsyncDeleteRow
                                       : ApiCommonPut::SyncPut);
  put->setNeedResult(type == Type::APPEND);
  return put;
}

}  // namespace

VoduZOMutationHandle::VoduZOMutationHandle(std::string_view rowKey, Type type)
    : RowOpHandle(VDB_OPERATION_TYPE::MUTATION), mutType(type), vorlMut(Begin(type, &operation)) {
  vorlMut->setRow(rowKey.data(), rowKey.size());
  if (!IsPutOrDelete()) return;
  put().setCallBackMethod(PutOrDeleteCallBack, /*isBrief=*/true);
  put().setCallBackParam(this);
}

void VoduZOMutationHandle::ResetForSend() {
  if (IsPutOrDelete()) put().ForgetRowSize();
  isRetry_ = false;
  ResetForRun();
  vorlMut->result.reset();
}

// A row that can't be encoded would fail its whole put buffer, with the rows of other mutations.
bool VoduZOMutationHandle::CanBeEncoded() {
  if (!IsPutOrDelete()) return true;
  for (const auto& family : rc().columnFamilies) {
    for (const VorlCKeyValue& cell : family->kvs) {
      if (cell.qualifier().size() > UINT16_MAX) return false;
    }
  }
  return true;
}

void VoduZOMutationHandle::ResetForRun() {
  mutState.store(INIT_STATE, std::memory_order_relaxed);
  flushDone = false;
  flow = nullptr;
}

std::string_view VoduZOMutationHandle::key() {
  return mutType == Type::INCREMENT ? static_cast<VorlCIncrement*>(vorlMut)->rowKey.view()
                                    : put().key.view();
}

// A put or delete only goes into its table's buffers. For that its worker waits at most for room
// there, or for a look-up of the row's tablet. While no server is slow, the pool needn't know which
// of the two it is, and ServerOfAll() stands for both.
ServerName VoduZOMutationHandle::Server() {
  if (flushDone) return NoServer;
  TableState& table = vdbInode->inode->table();
  if (!IsPutOrDelete()) return table.tablets().ServerOf(key());
  if (VorlThreadPool::Normal().numSlowServers() == 0) return table.puts().ServerOfAll();
  return table.tablets().FindCached(key()) ? table.puts().ServerOfPut(key())
                                           : table.tablets().ServerOf(key());
}

void VoduZOMutationHandle::doWork() {
  if (flushDone) return setMutationState(RPC_FLUSH_DONE);

  EndWaiting();
  bool buffered = false;
  int status = isRetry_ ? PrepareRetry() : 0;
  // If no second run is possible, PrepareRetry() gives the first run's status again: that run's
  // outcome stands, with its result.
  if (isRetry_ && status != flushErr) vorlMut->result.reset();
  if (status == 0) status = std::abs(CodeOf([&] { return RunOnce(&buffered); }));
  // A flush that waits for this row may have emptied the buffers before the row's second run.
  if (retryCount > 0 || (isRetry_ && buffered)) vdbClient->vdbConn->flushInodes();
  if (!isRetry_) {
    QueuedRows::Gets gets;
    vdbClient->dequeueMutation(this, &gets);
    VoduZOGetHandle::AfterMutation(&gets);
  }
  if (buffered) return setMutationState(VDB_DEQUEUE_DONE);
  flushErr = status;
  setMutationState(VDB_DEQUEUE_DONE | RPC_FLUSH_DONE);
}

// If `*buffered` is set, the answer doesn't count: PutOrDeleteCallBack() will get the row's status.
int VoduZOMutationHandle::RunOnce(bool* buffered) {
  const ConnectionUser user(*vdbClient->vdbConn);
  if (user.error()) return user.error();
  Inode* const inode = vdbInode->inode;
  ClusterClient* const client = vdbClient->vdbConn->clusterClient;
  if (mutType == Type::INCREMENT) {
    return JudgeTableError(
        inode, apiCommonIncrement(static_cast<VorlCIncrement*>(vorlMut), inode, client, false));
  }
  if (mutType == Type::APPEND) {
    return JudgeTableError(inode, apiCommonAppend(&put(), inode, client, false, true));
  }

  std::vector<ApiCommonPut*> rows = {&put()};
  const int err = apiCommonPutOrDelete(rows, inode, client, /*shouldFlush=*/!bufferable,
                                       /*shouldBlock=*/false, /*isRowMut=*/false);
  *buffered = rows[0] == nullptr;
  return JudgeTableError(inode, err);
}

// Runs on a thread of the writer pool, where no code of the program may run and nothing may wait.
// So a worker of the high-priority pool does the rest.
void VoduZOMutationHandle::PutOrDeleteCallBack(int status, void* handle) {
  auto* const mutation = static_cast<VoduZOMutationHandle*>(handle);
  mutation->flushErr = std::abs(status);
  mutation->flushDone = true;
  mutation->flow = mutation->vdbClient;  // so no client waits for all callbacks of another
  VorlThreadPool::EnqueueHighPriHandle(mutation);
}

void VoduZOMutationHandle::setMutationState(uint32_t reached) {
  if ((mutState.fetch_or(reached) | reached) != (VDB_DEQUEUE_DONE | RPC_FLUSH_DONE)) return;
  // An increment that has a result was carried out, but for its bad counters.
  const bool wasCounted = flushErr == EINVAL && vorlMut->result;
  if (!wasCounted && TakeRetry(flushErr)) {
    isRetry_ = true;
    ResetForRun();
    VorlThreadPool::EnqueueHandle(this, /*failIfQueueFull=*/false);
    return;
  }
  std::unique_ptr<VoduZOResultHandle> result;
  const int err = CodeOf([&] {
    if (!vorlMut->result) return 0;
    result = std::make_unique<VoduZOResultHandle>(vdbInode, std::move(vorlMut->result));
    return result->DetachFromOperation(), 0;
  });
  if (err) result.reset();
  const bool isPut = IsPutOrDelete();
  Complete(flushErr ? flushErr : err, std::move(result));
  if (isPut) VorlThreadPool::Puts().NoteCalledBack();
}

}  // namespace vorl::fs
