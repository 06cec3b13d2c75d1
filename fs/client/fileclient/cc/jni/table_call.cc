#include "fs/client/fileclient/cc/jni/table_call.h"

#include "fs/client/fileclient/cc/jni/client_open.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableCall;

}  // namespace

PinnedTable::PinnedTable(Inode* inode) {
  if (!inode || !inode->valid() || !inode->IsTable()) return;
  // The inode is looked up by its fid. That is safe even if the table was closed and is only cached
  // now.
  Inode* const found = inode->iTab()->PinIfCached(inode->primaryFid());
  if (found == inode) {
    inode_ = inode;
  } else if (found) {
    found->iTab()->Unpin(found);
  }
}

PinnedTable::~PinnedTable() {
  if (inode_) inode_->iTab()->Unpin(inode_);
}

int TableCall::CheckTable() const {
  if (pinned_) return 0;
  if (GTrace::Records(TraceModule::JniCommon, native_.noTableLevel)) {
    TraceLine<uint32_t, uint32_t, uint32_t>(ThisFile, __LINE__, TraceModule::JniCommon,
                                            native_.noTableLevel, native_.noTableLine,
                                            FID_ARGS(fid()));
  }
  return native_.noTable;
}

int TableCall::CheckStickyError() const {
  return table().check_and_clear_periodic_flush() ? native_.stickyError : 0;
}

int TableCall::Bind(jobject userInfo) {
  const int err = SetThreadUser(env_, client_, userInfo);
  if (err) GTRACE(JniCommon, ERROR, "Error setting thread user: %s(%lld)", STRERROR(err), err);
  if (native_.slowLine) timer_.emplace();
  return err;
}

int TableCall::Begin(jobject userInfo) {
  if (const int err = CheckTable()) return err;
  if (const int err = CheckStickyError()) return err;
  return Bind(userInfo);
}

int TableCall::Finish(int err) const {
  err = JudgeTableError(inode_, err);
  if (err == ESTALE && native_.dropsPath) client_->fidCache_->ForgetStale(name(), fid());
  if (const uint64_t millis = timer_ ? timer_->MillisIfSlow() : 0) {
    GTRACE(JniCommon, ERROR, *native_.slowLine, name(), millis);
  }
  return err;
}

HeldTable::HeldTable(const TableCall& call)
    : client(PinJavaClient(reinterpret_cast<jlong>(call.table().client()))), table(call.inode()) {}

}  // namespace vorl::fs
