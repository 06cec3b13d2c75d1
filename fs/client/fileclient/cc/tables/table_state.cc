#include "fs/client/fileclient/cc/tables/table_state.h"

#include <memory>

#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesTableState;
constexpr uint64_t BlockSize = 8192;

}  // namespace

TableState& Inode::table() {
  TableState* state = table_.state.load(std::memory_order_acquire);
  if (state) return *state;
  auto fresh = std::make_unique<TableState>(this);
  return table_.state.compare_exchange_strong(state, fresh.get()) ? *fresh.release() : *state;
}

void Inode::TableHolder::Reset() {
  delete state.exchange(nullptr);
}

TableState::TableState(Inode* inode)
    : inode_(inode), tablets_(inode), tabletMap_(inode), indexInfo_(inode), puts_(inode) {}

TableState::~TableState() = default;

void TableState::setTableAttr(const TableAttr& attr) {
  json_ = attr.json();
  quibra_ = attr.isquibratable();
  clientCompression_ = attr.clientcompression();
  hasSecondaryIndex_ = attr.hassecondaryindex();
}

OpenBasicAttrs TableState::getTableBasicAttrs() const {
  OpenBasicAttrs attrs;
  attrs.set_isjson(json_);
  attrs.set_hassecondaryindex(hasSecondaryIndex_);
  attrs.set_isquibra(quibra_);
  return attrs;
}

TableBasicStats TableState::getStats() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return tableBasicStats_;
}

void TableState::PopulateTabletStats(TabletLookupResponse* resp) const {
  GTRACE(Inode, DEBUG, "PopulateTabletStats for fid %llu.%llu.%llu totaltablets %d",
         FID_ARGS(fid()), resp->desc_size());
  const TableBasicStats totals = getStats();
  const uint64_t tablets = resp->numtotaltablets();
  for (TabletDesc& desc : *resp->mutable_desc()) {
    SpaceUsage* const usage = desc.mutable_spaceusage();
    usage->set_numrows(tablets ? totals.numrows() / tablets : 0);
    usage->set_numlogicalblocks(tablets ? totals.size() / tablets / BlockSize : 0);
  }
}

int TableState::check_and_clear_periodic_flush() {
  if (periodicFlushError_.load(std::memory_order_relaxed) == 0) return 0;
  const int err = periodicFlushError_.exchange(0);
  if (err) {
    GTRACE(Inode, ERROR, "A background flush/put failed for table %s, aborting operation",
           inode_->name());
  }
  return err;
}

}  // namespace vorl::fs
