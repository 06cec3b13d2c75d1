// Puts and deletes: rows go into the table's put buffers, which are sent at once if the caller
// wants that.

#include <cerrno>
#include <memory>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/put_buffer.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsPut;

int PutEach(std::vector<ApiCommonPut*>& rows, Inode* table, PutCall* call) {
  PutBuffers& puts = table->table().puts();
  const bool isOnlyRow = call && rows.size() == 1;
  for (size_t i = 0; i < rows.size(); ++i) {
    ApiCommonPut* const row = rows[i];
    if (!row || row->isEmpty()) {
      GTRACE(ApiCommon, DEBUG,
             "PutOrDeleteRPC: Ignoring put request with no data for table %s, row# %lld",
             table->name(), i);
      continue;
    }
    __builtin_prefetch(row->getKey()->data_);  // the key will be hashed
    const int64_t size = row->sizeEstimate();
    row->acquireGlobalReference();
    const auto put = [&] {
      return isOnlyRow ? puts.PutOnlyRow(row, size, call) : puts.PutRow(row, size, call);
    };
    if (const int err = CodeOf(put)) {
      GTRACE(ApiCommon, ERROR, "PutRow failed for table %s, error: %s (%lld), row# %lld",
             table->name(), STRERROR(err), err, i);
      row->releaseInternalReference();
      return err;
    }
    rows[i] = nullptr;
  }
  return 0;
}

int PutTogether(std::vector<ApiCommonPut*>& rows, Inode* table, PutCall* call) {
  if (rows.empty() || !rows[0]) return rows.empty() ? 0 : EINVAL;
  StringRef key;
  rows[0]->getKey(&key);
  const std::unique_ptr<const char[]> keyBytes(key.data_);

  std::vector<size_t> places;
  std::vector<ApiCommonPut*> parts;
  std::vector<int64_t> sizes;
  int64_t total = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (!rows[i] || rows[i]->isEmpty()) {
      GTRACE(ApiCommon, DEBUG,
             "PutRowMut: Ignoring put request with no data for table %s, row# %lld", table->name(),
             i);
      continue;
    }
    if ((total += sizes.emplace_back(rows[i]->sizeEstimate())) > MaxRowSize) {
      GTRACE(ApiCommon, ERROR,
             "Skipping a large row for table %s, key = %s, size = %lu, limit = %lld, iter=%lld",
             table->name(), Printable(key.view()), total, MaxRowSize + 1, i);
      return E2BIG;
    }
    places.push_back(i);
    parts.push_back(rows[i]);
  }

  for (ApiCommonPut* part : parts) {
    part->acquireGlobalReference();
    // Ask for the table's UUID now: some faces can fetch it only on this thread.
    part->getTableUuid();
  }
  const auto put = [&] { return table->table().puts().PutRowMut(key.view(), parts, sizes, call); };
  if (const int err = CodeOf(put)) {
    GTRACE(ApiCommon, ERROR, "PutRowMut failed for table %s, error: %s (%lld), row# %lld",
           table->name(), STRERROR(err), err, rows.size());
    for (ApiCommonPut* part : parts) part->releaseInternalReference();
    return err;
  }
  for (const size_t place : places) rows[place] = nullptr;
  return 0;
}

// Call this if a put has waited for its buffers, but returns another error. The buffers' errors
// then fail the table's next put or flush.
void MakeFailureSticky(const PutCall& call, Inode* table) {
  for (const PutCall::Touched& touched : call.buffers) {
    if (touched.withSyncRow && touched.buffer->flushError) {
      table->table().set_periodic_flush_failed(touched.buffer->flushError);
    }
  }
}

}  // namespace

int apiCommonPutOrDelete(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient*,
                         bool shouldFlush, bool shouldBlock, bool isRowMut) {
  GTRACE(ApiCommon, DEBUG, " -- Enter API PutOrDeleteRPC -- table %s", inode->name());
  PutCall call = {.blocks = shouldBlock};
  // A callback may close the table while this call still uses it, so the table is pinned. A pin
  // takes a lock of the whole client, so a single row for which the call doesn't wait does without.
  const bool pins = (shouldFlush && (shouldBlock || isRowMut)) || rows.size() > 1 ||
                    GTrace::Records(TraceModule::ApiCommon, TraceLevel::DEBUG);
  if (pins) inode->iTab()->Pin(inode);
  int err = CodeOf([&] {
    return (isRowMut ? PutTogether : PutEach)(rows, inode, shouldFlush ? &call : nullptr);
  });
  if (!call.buffers.empty()) {
    GTRACE(ApiCommon, DEBUG, "PutOrDeleteRPC: Flushing %lld", call.buffers.size());
    const int flushErr =
        CodeOf([&] { return inode->table().puts().FlushSpecificPutBuffers(call); });
    if (err && flushErr) MakeFailureSticky(call, inode);
    if (err == 0) err = flushErr;
  }
  if (!pins) return err;
  GTRACE(ApiCommon, DEBUG, " -- Exit API PutOrDeleteRPC -- table %s, error = %lld", inode->name(),
         err);
  inode->iTab()->Unpin(inode);
  return err;
}

int apiCommonFlushPuts(ClusterClient*, Inode* inode) {
  return inode->table().check_and_clear_periodic_flush() ? EIO : inode->FlushPutBuffers();
}

}  // namespace vorl::fs
