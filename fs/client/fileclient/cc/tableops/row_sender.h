#pragma once

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/string_ref.h"

namespace vorl::fs {

// How an operation calls itself in the log.
struct RowOperation {
  const char* name;
  const char* prefix = "";
  bool namesTable = true;  // also when it tells of a split
};

// Brings the request of an operation on one row to that row's tablet, wherever it has gone.
// On the operation's stack; its end refreshes the schema if a server has asked for that.
class RowSender {
 public:
  RowSender(const RowOperation& operation, Inode* inode, const StringRef& key)
      : operation_(operation), table_(inode->table()), key_(key) {}
  ~RowSender() {
    if (schemaIsOld_) table_.UpdateSchema();
  }

  // Sends the puts that the server is to see first. Their failure is told to their writers.
  void Flush() const { table_.puts().FlushRange(key_.view()); }

  // Answers what `send(tablet)` did at last, or the code of a look-up. ESTALE means that the
  // tablet is stale, and still the row's.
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
  // The next request will look the row up anew.
  void ForgetTablet();

  // Whether the code of Send is that of a request.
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
