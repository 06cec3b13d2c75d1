#pragma once

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/string_ref.h"

namespace vorl::fs {

// How an operation is named in the log.
struct RowOperation {
  const char* name;
  const char* prefix = "";
  bool namesTable = true;  // whether the line about a split tablet names the table
};

// Sends the request of an operation on one row to the row's tablet, even if that has been split or
// moved. Lives on the operation's stack. When it ends, it refreshes the table's schema if a server
// has asked for that.
class RowSender {
 public:
  RowSender(const RowOperation& operation, Inode* inode, const StringRef& key)
      : operation_(operation), table_(inode->table()), key_(key) {}
  ~RowSender() {
    if (schemaIsOld_) table_.UpdateSchema();
  }

  // Sends the buffered puts of this row, so that the server sees them first. If they fail, the
  // operation goes on: the failure is reported to the callers that have put the rows.
  void Flush() const { table_.puts().FlushRange(key_.view()); }

  // Calls `send(tablet)`, again if the row has gone to another tablet. Answers what the last call
  // of `send` did, or the error of a look-up. ESTALE means that the row's tablet is stale, and that
  // there is no newer one.
  template <class Request, class Reply, class SendOnce>
  int Send(Request* request, Reply* reply, SendOnce send) {
    int err = Locate();
    for (bool again = !err; again; again = FollowTablet(&err)) {
      request->set_schemaversion(table_.schemaVersion());
      reply->Clear();
      err = send(tablet_->fid);
      schemaIsOld_ |= reply->schemaversionold();
    }
    return err;
  }
  // Forgets the row's tablet, so that the next Send() looks it up anew.
  void ForgetTablet();

  // After Send() has failed: whether a request failed, and not a look-up.
  bool wasSent() const { return located_; }
  const Fid& tablet() const { return tablet_->fid; }

 private:
  int Locate();
  bool FollowTablet(int* err);

  const RowOperation& operation_;
  TableState& table_;
  const StringRef key_;
  TabletRef tablet_;
  RetryPace pace_;
  bool located_ = false;
  bool schemaIsOld_ = false;
};

}  // namespace vorl::fs
