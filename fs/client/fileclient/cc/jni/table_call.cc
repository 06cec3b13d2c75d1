/*
 * Runs the steps that the natives on an open table share. The constructor turns Java's two handles
 * into a client and a pinned inode, which the later steps read. CheckTable() has to pass before
 * CheckStickyError(), which dereferences the inode. Bind() starts a timer if the native has a line
 * for slow calls, and Finish() reads it once the operation is over.
 */
#include "fs/client/fileclient/cc/jni/table_call.h"

#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableCall;

}  // namespace

// The client of `held` steps in only if the handle no longer finds one and `held` keeps this same
// inode.
TableCall::TableCall(JNIEnv* env, const TableNative& native, jlong clntPtr, jlong filePtr,
                     const HeldTable* held)
    : user_(env),
      env_(env),
      native_(native),
      hold_(clntPtr),
      client_(!hold_ && clntPtr && held && held->inode() == reinterpret_cast<Inode*>(filePtr)
                  ? held->client.get()
                  : hold_.get()),
      isClosed_(clntPtr && !client_),
      inode_(client_ ? reinterpret_cast<Inode*>(filePtr) : nullptr),
      pinned_(inode_) {}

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
  const int err = user_.Bind(env_, client_, userInfo);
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
  // Tests the code that JudgeTableError() answers, which may differ from the operation's own, so
  // this can't move above it.
  if (err == ESTALE && native_.dropsPath) client_->fidCache_->ForgetStale(name(), fid());
  if (const uint64_t millis = timer_ ? timer_->MillisIfSlow() : 0) {
    GTRACE(JniCommon, ERROR, *native_.slowLine, name(), millis);
  }
  return err;
}

HeldTable::HeldTable(const TableCall& call) : client(call.table().client()), table(call.inode()) {}

}  // namespace vorl::fs
