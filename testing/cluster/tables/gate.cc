#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {

int TableServer::Check(uint32_t cid, Asked asked) const {
  const Catalog::Role role = tables->catalog().RoleOf(static_cast<int>(cid), number);
  if (role == Catalog::Role::None) return ENODEV;
  if (role == Catalog::Role::Snapshot) return EOPNOTSUPP;  // snapshots hold no rows
  return role == Catalog::Role::Master || asked == AnyReplica ? 0 : ESRCH;
}

Visit::~Visit() {
  if (!hasWritten_) return;
  lock_.unlock();
  tables_->Notify(tablet_->fid);
}

int Visit::Enter(const TableServer& server, const FidMsg& tablet, Purpose purpose) {
  if (const int refusal = server.Check(tablet.cid())) return refusal;
  tablet_ = tables_->FindTablet(tablet);
  if (!tablet_) return ESTALE;
  lock_ = std::unique_lock<std::mutex>(tablet_->mtx);
  if (tablet_->isGone) {
    tablet_->hasRefused |= purpose == Rows;
    return ESTALE;
  }
  now_ = tables_->Now();
  return purpose != Import && schema().attr.bulkload() ? EOPNOTSUPP : 0;
}

// Releases the table's lock before it waits for a busy tablet: other calls need the table's lock.
int Visit::Enter(const FidMsg& fid, std::string_view key) {
  const std::shared_ptr<Table> table = tables_->FindTable(fid);
  if (!table) return ESTALE;
  for (;;) {
    {
      std::lock_guard<std::mutex> hold(table->mtx);
      tablet_ = table->TabletAtLocked(key);
      if (!tablet_) return table->isGone ? ESTALE : ERANGE;
    }
    lock_ = std::unique_lock<std::mutex>(tablet_->mtx);
    if (!tablet_->isGone && tablet_->Holds(key)) break;
    lock_.unlock();  // the tablet has split, moved or merged meanwhile
  }
  now_ = tables_->Now();
  return 0;
}

int Visit::CheckKey(int procedure, std::string_view key) const {
  return tablet_->Holds(key) ? tablet_->table->TakeFault(procedure, key) : ERANGE;
}

int Visit::Apply(std::span<const RowWrite> writes) {
  const int error = tablet_->Apply(writes, now_);
  hasWritten_ |= error == 0;
  return error;
}

}  // namespace vorl::fs::standin
