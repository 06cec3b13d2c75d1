#include "fs/client/fileclient/cc/tableops/row_sender.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsRowSender;

}  // namespace

int RowSender::Locate() {
  const int err = table_.tablets().GetTabletEntry(key_.view(), &tablet_);
  located_ = err == 0;
  return err;
}

void RowSender::ForgetTablet() {
  table_.tablets().InvalidateTabletEntry(*tablet_);
  pace_.Relocated();
}

// Looks up where the row has gone. Answers whether to send the request again.
bool RowSender::FollowTablet(int* err) {
  if (!IsTabletStale(*err)) return false;
  const auto [lookupErr, isFinal] =
      table_.tablets().FollowTablet(*err, key_.view(), &tablet_, &pace_);
  if (lookupErr) {
    located_ = false;
    *err = lookupErr;
  }
  if (lookupErr || isFinal) return false;
  if (*err == ERANGE && !operation_.namesTable) {
    GTRACE(ApiCommon, DEBUG, "ERANGE in %s operation. Retrying with new tablet.", operation_.name);
  } else {
    GTRACE(ApiCommon, DEBUG, "%sTable %s, %s in %s operation. Retrying with new tablet.",
           operation_.prefix, table_.inode()->name(), *err == ERANGE ? "ERANGE" : "ESTALE",
           operation_.name);
  }
  return true;
}

}  // namespace vorl::fs
