#include "testing/cluster/tables/table.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "testing/cluster/seal.h"

namespace vorl::fs::standin {

std::shared_ptr<Tablet> Table::TabletAtLocked(std::string_view key) const {
  const auto behind = tablets.upper_bound(key);
  if (behind == tablets.begin()) return nullptr;
  const std::shared_ptr<Tablet>& tablet = std::prev(behind)->second;
  return tablet->Holds(key) ? tablet : nullptr;
}

void Table::PublishLocked(Schema next, int64_t now) {
  const bool losesFamily = next.families.size() < schema->families.size();
  schema = std::make_shared<const Schema>(std::move(next));
  for (const auto& [key, tablet] : tablets) {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    tablet->schema = schema;
    if (losesFamily) tablet->Compact(now);
  }
}

int Table::TakeFault(int procedure, std::string_view key) {
  if (!hasFaults) return 0;
  const bool reads = procedure == GetProc || procedure == MultiTabletGetProc;
  std::lock_guard<std::mutex> hold(faultsMtx);
  for (auto fault = faults.begin(); fault != faults.end(); ++fault) {
    if (fault->procedure == 0 ? reads : fault->procedure != procedure) continue;
    if (fault->matches && !fault->matches(key)) continue;
    const int status = fault->status;
    if (--fault->times <= 0) faults.erase(fault);
    hasFaults = !faults.empty();
    return status;
  }
  return 0;
}

Tables::Tables(Catalog* catalog, FileTree* files) : catalog_(catalog), files_(files) {
  files->OnTableRemoved([this](const FidMsg& fid) { Remove(fid); });
}

Tables::~Tables() {
  // A table and its tablets hold pointers to each other, so neither would ever be freed.
  for (const auto& [fid, table] : tables_) table->tablets.clear();
}

std::shared_ptr<Table> Tables::FindTable(const FidMsg& fid) const {
  std::shared_lock<std::shared_mutex> hold(mtx_);
  const auto found = tables_.find(KeyOf(fid));
  return found == tables_.end() ? nullptr : found->second;
}

std::shared_ptr<Tablet> Tables::FindTablet(const FidMsg& fid) const {
  std::shared_lock<std::shared_mutex> hold(mtx_);
  const auto found = tablets_.find(KeyOf(fid));
  return found == tablets_.end() ? nullptr : found->second;
}

int64_t Tables::Now() {
  const auto wall = std::chrono::system_clock::now().time_since_epoch();
  RaiseTo(&lastTime_, wall / std::chrono::milliseconds(1) + clockAhead_);
  return lastTime_;
}

void Tables::AdvanceClock(int64_t millis) {
  const int64_t before = Now();
  clockAhead_ += millis;
  RaiseTo(&lastTime_, before + millis);
}

int Tables::Create(const TableCreateRequest& request, TableCreateResponse* reply) {
  constexpr size_t UuidLen = 16;
  if (const int error = CheckAttr(request.tattr())) return error;
  const auto table = std::make_shared<Table>();
  table->isIndex = request.isindextable();
  Schema schema;
  schema.uuid = RandomBytes(UuidLen);
  schema.attr = request.tattr();
  schema.aces = request.tableaces();
  if (schema.attr.json()) {
    ColumnFamilyAttr& family = schema.families.emplace_back();
    family.mutable_schfamily()->set_id(++schema.lastFamily);
    family.mutable_schfamily()->set_name(DBInternalDefaults().jsondefaultcfname());
    family.set_jsonfamilypath("");
    *family.mutable_aces() = schema.aces.defaultcolumnfamilyaces();
  }
  table->schema = std::make_shared<const Schema>(std::move(schema));

  std::lock_guard<std::mutex> holdTable(table->mtx);
  {
    // Holds the lock until the table is entered: so a call that finds the file finds the table,
    // too, and waits for its tablet.
    std::lock_guard<std::shared_mutex> hold(mtx_);
    const FileTree::NewFile file = {.subtype = table->isIndex ? FSTKvIndexTable : FSTKvTable,
                                    .sattr = request.sattr(),
                                    .nameless = request.skipdirconnect()};
    const int error =
        files_->Create(request.creds(), request.parent(), request.name(), file, &table->fid);
    if (error != 0) return error;
    tables_[KeyOf(table->fid)] = table;
  }
  *reply->mutable_child() = table->fid;
  return CraftLocked(table, "", request.endkeyforinitialtablet(), reply->mutable_tablet());
}

void Tables::Remove(const FidMsg& fid) {
  std::shared_ptr<Table> table;
  {
    std::lock_guard<std::shared_mutex> hold(mtx_);
    auto entry = tables_.extract(KeyOf(fid));
    if (!entry) return;
    table = std::move(entry.mapped());
  }
  std::unique_lock<std::mutex> lock(table->mtx);
  table->isGone = true;
  for (const auto& [key, tablet] : std::exchange(table->tablets, {})) {
    {
      std::lock_guard<std::mutex> hold(tablet->mtx);
      RetireLocked(tablet.get());
    }
    Notify(tablet->fid);
  }
  const std::shared_ptr<const Schema> schema = table->schema;
  lock.unlock();
  for (const TableReplicaDesc& index : schema->indexes) files_->Discard(index.siinfo().indexfid());
}

// Returns the container of slot n, whose first master is server n. Makes it at the first call.
int Tables::ContainerAt(int volume, int slot) {
  constexpr int Replicas = 3;
  std::lock_guard<std::mutex> hold(containersMtx_);
  int& cid = containers_[{volume, slot}];
  if (cid != 0) return cid;
  std::vector<int> servers;
  for (int i = 0; i < std::min<int>(Replicas, servers_); ++i) {
    servers.push_back((slot + i) % servers_);
  }
  return cid = catalog_->AddContainer(servers, catalog_->FindVolume({.id = volume})->name);
}

// Chooses the container for a tablet of this range: never the one that has the range now. Prefers
// the container whose master has the fewest neighbours of this tablet, then the one with the fewest
// of the table's tablets.
int Tables::ChooseContainerLocked(const Table& table, const std::string& startKey,
                                  const std::string& endKey) {
  const auto masterOf = [this](int cid) {
    int server = 0;
    while (server < servers_ && !catalog_->IsMaster(cid, server)) ++server;
    return server;
  };
  const std::shared_ptr<Tablet> present = table.TabletAtLocked(startKey);
  std::vector<int> neighbours;
  std::map<int, int> load;
  for (const auto& [key, tablet] : table.tablets) {
    ++load[tablet->fid.cid()];
    if (tablet == present || (!startKey.empty() && tablet->endKey == startKey) ||
        (!endKey.empty() && key == endKey)) {
      neighbours.push_back(masterOf(tablet->fid.cid()));
    }
  }
  const int volume = catalog_->VolumeIdOf(table.fid.cid());
  std::tuple<int, int, int> best = {INT32_MAX, 0, 0};
  for (int slot = 0; slot < std::max<int>(servers_, 3); ++slot) {
    const int cid = ContainerAt(volume, slot);
    const auto isOf = [cid](const FidMsg& fid) { return static_cast<int>(fid.cid()) == cid; };
    if (isOf(table.fid) || (present && isOf(present->fid))) continue;
    const int shared = std::count(neighbours.begin(), neighbours.end(), masterOf(cid));
    best = std::min(best, {shared, load[cid], cid});
    if (shared == 0 && load[cid] == 0) break;
  }
  return std::get<2>(best);
}

std::shared_ptr<Tablet> Tables::NewTabletLocked(const std::shared_ptr<Table>& table,
                                                const std::string& startKey,
                                                const std::string& endKey) {
  const FidMsg fid = files_->NewFid(ChooseContainerLocked(*table, startKey, endKey));
  auto tablet = std::make_shared<Tablet>(table, fid, startKey);
  tablet->endKey = endKey;
  tablet->schema = table->schema;
  return tablet;
}

// Adds a tablet to its table. From here on calls can find it.
void Tables::EnterLocked(const std::shared_ptr<Tablet>& tablet) {
  tablet->table->tablets[tablet->startKey] = tablet;
  ++tablet->table->mapVersion;
  std::lock_guard<std::shared_mutex> hold(mtx_);
  tablets_[KeyOf(tablet->fid)] = tablet;
}

// Takes a tablet of a removed table out of use. The caller holds the tablet's lock, too.
void Tables::RetireLocked(Tablet* tablet) {
  tablet->isGone = true;
  std::lock_guard<std::shared_mutex> hold(mtx_);
  tablets_.erase(KeyOf(tablet->fid));
}

int Tables::CraftLocked(const std::shared_ptr<Table>& table, const std::string& startKey,
                        const std::string& endKey, FidMsg* fid) {
  const auto same = table->tablets.find(startKey);
  if (same != table->tablets.end() && same->second->endKey == endKey) {
    *fid = same->second->fid;
    return 0;
  }
  if (!table->tablets.empty() &&
      (startKey.empty() || table->tablets.rbegin()->second->endKey != startKey)) {
    return EINVAL;
  }
  if (!endKey.empty() && endKey <= startKey) return EINVAL;
  const std::shared_ptr<Tablet> tablet = NewTabletLocked(table, startKey, endKey);
  EnterLocked(tablet);
  *fid = tablet->fid;
  return 0;
}

int Tables::SplitLocked(Tablet* tablet, std::optional<std::string> key, bool* tooSmall) {
  std::unique_lock<std::mutex> lock(tablet->mtx);
  *tooSmall = !key && tablet->rows.size() < 2;
  if (*tooSmall) return EINVAL;
  if (!key) key = std::next(tablet->rows.begin(), tablet->rows.size() / 2)->first;
  if (*key == tablet->startKey || !tablet->Holds(*key)) return EINVAL;
  if (streamHook && tablet->schema->attr.isquibratable() &&
      !streamHook->AllowsSplit(*tablet, *key)) {
    return EINVAL;
  }
  const std::shared_ptr<Tablet> upper = NewTabletLocked(tablet->table, *key, tablet->endKey);
  upper->TakeRows(tablet, *key);
  tablet->endKey = *key;
  EnterLocked(upper);
  lock.unlock();
  Notify(tablet->fid);
  return 0;
}

int Tables::MergeLocked(Tablet* tablet) {
  Table& table = *tablet->table;
  const auto next = table.tablets.upper_bound(tablet->startKey);
  if (next == table.tablets.end()) return EINVAL;
  const std::shared_ptr<Tablet> upper = next->second;
  {
    std::scoped_lock hold(tablet->mtx, upper->mtx);
    tablet->TakeRows(upper.get(), "");
    tablet->pending.Add(upper->pending);
    tablet->endKey = upper->endKey;
    upper->isGone = true;
    table.former = upper.get();
  }
  table.tablets.erase(next);
  ++table.mapVersion;
  Notify(tablet->fid);
  Notify(upper->fid);
  return 0;
}

int Tables::MoveLocked(Tablet* tablet) {
  const std::shared_ptr<Tablet> moved =
      NewTabletLocked(tablet->table, tablet->startKey, tablet->endKey);
  {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    moved->TakeRows(tablet, "");
    moved->pending = tablet->pending;
    tablet->isGone = true;
    tablet->table->former = tablet;
  }
  Notify(tablet->fid);
  EnterLocked(moved);
  return 0;
}

}  // namespace vorl::fs::standin
