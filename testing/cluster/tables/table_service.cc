/*
 * Gives a test direct access to the tables that the servers answer from, without a client. Both
 * sides work on the one Tables object: Serve hands it to each node's handlers, and the other
 * methods change or read it in place. Work on a table as a whole goes through Held, which keeps
 * the table's mutex until the statement or method ends; reads and writes of single rows go through
 * a Visit, which must be entered before its schema or tablet is used. A tablet's own mutex and the
 * faults mutex are taken after the table's. Errors travel as errno values until Must turns them
 * into exceptions.
 */
#include "testing/cluster/tables/table_service.h"

#include <unistd.h>

#include <system_error>

#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

// Takes an errno value, where 0 means success. The generic category lets a test compare the
// exception's code with std::errc.
void Must(int error, const std::string& what) {
  if (error != 0) throw std::system_error(error, std::generic_category(), what);
}

// Finds a table and holds its lock. Throws if the table is gone.
class Held {
 public:
  // Reads isGone after it has the lock, so a table that was removed while this call waited is
  // refused too. If no table is found, lock_ stays empty and the same ESTALE is thrown.
  Held(const Tables& tables, const FidMsg& fid) : table_(tables.FindTable(fid)) {
    if (table_) lock_ = std::unique_lock<std::mutex>(table_->mtx);
    Must(table_ && !table_->isGone ? 0 : ESTALE, "no such table");
  }
  Table* operator->() const { return table_.get(); }
  const std::shared_ptr<Table>& table() const { return table_; }

  // Turns a missing tablet into ERANGE, so callers may use the result without a check of their
  // own.
  std::shared_ptr<Tablet> TabletAt(const std::string& key) const {
    std::shared_ptr<Tablet> tablet = table_->TabletAtLocked(key);
    Must(tablet ? 0 : ERANGE, key);
    return tablet;
  }

 private:
  // Declared before lock_ and so destroyed after it: the mutex lies inside the table and has to be
  // unlocked while the table still exists.
  const std::shared_ptr<Table> table_;
  std::unique_lock<std::mutex> lock_;
};

int IdOf(const Schema& schema, const std::string& name) {
  const ColumnFamilyAttr* family = FindFamily(schema, name);
  Must(family ? 0 : ENOENT, name);
  return family->schfamily().id();
}

ColumnFamilyCreateRequest RequestFor(const FamilyOptions& options) {
  ColumnFamilyCreateRequest request;
  SchemaFamily* family = request.mutable_schfamily();
  family->set_name(options.name);
  family->set_maxversions(options.maxVersions);
  family->set_minversions(options.minVersions);
  family->set_ttl(options.ttlMillis);
  request.mutable_cfattr()->set_jsonfamilypath(options.jsonPath);
  return request;
}

}  // namespace

TableService::TableService(Catalog* catalog, FileTree* files)
    : tables_(std::make_unique<Tables>(catalog, files)) {}

TableService::~TableService() = default;

void TableService::Serve(Node* node, int number) {
  tables_->AddServer();
  for (const auto serve :
       {ServeReads, ServeWrites, ServeSchemas, ServeTablets, ServeReplicas, ServeImports}) {
    // All nodes share one Tables, so a tablet's rows need not be copied when another server takes
    // it over.
    serve({node, number, tables_.get()});
  }
}

FidMsg TableService::Create(const std::string& path, const TableOptions& options) {
  // For "t", rfind gives npos, and npos + 1 wraps to 0: the directory is "/" and the name is the
  // whole path. For "/a/t" the result is 3, which leaves "t" as the name and "//a/" as the
  // directory.
  const size_t name = path.rfind('/') + 1;
  const std::string directory = '/' + path.substr(0, name);
  FileTree& files = tables_->files();
  const std::vector<std::string>& keys = options.splitKeys;
  TableCreateRequest request;
  *request.mutable_parent() =
      files.Exists(directory) ? files.FidOf(directory) : files.MakeDir(directory);
  request.set_name(path.substr(name));
  request.mutable_sattr()->set_mode(0644);
  request.mutable_sattr()->set_uid(getuid());
  request.mutable_sattr()->set_gid(getgid());
  *request.mutable_tattr() = options.attr;
  if (options.json) request.mutable_tattr()->set_json(true);
  // The request makes just the first tablet, which ends at the first split key. The loop below
  // adds the others.
  if (!keys.empty()) request.set_endkeyforinitialtablet(keys.front());
  TableCreateResponse made;
  Must(tables_->Create(request, &made), path);
  if (options.wireSecurity) files.Change(path, {.wireSecurity = true});

  // Tablets and families are added under one hold of the lock, so whoever waits for it finds all
  // of them. If a step throws, the table stays, with what it has got so far.
  const Held held(*tables_, made.child());
  for (size_t i = 0; i < keys.size(); ++i) {
    // An empty end key means the end of the table. The keys "m" and "x" give the tablets "" to
    // "m", "m" to "x" and "x" to the end.
    const std::string end = i + 1 < keys.size() ? keys[i + 1] : "";
    Must(tables_->CraftLocked(held.table(), keys[i], end, made.mutable_tablet()), keys[i]);
  }
  // The order of this loop decides the ids that TableOptions promises for the families.
  for (const FamilyOptions& family : options.families) {
    Must(CreateFamily(tables_.get(), held.table().get(), RequestFor(family), nullptr), family.name);
  }
  return made.child();
}

int TableService::FamilyId(const FidMsg& table, const std::string& name) const {
  // The temporary Held lives until the statement ends, so the schema can't be replaced while IdOf
  // searches it.
  return IdOf(*Held(*tables_, table)->schema, name);
}

void TableService::Split(const FidMsg& table, const std::string& key) {
  const Held held(*tables_, table);
  bool tooSmall;
  // The pointer from TabletAt also lives until the statement ends. So the tablet outlasts the call
  // even if the table drops it meanwhile; Merge and Move rely on the same.
  Must(tables_->SplitLocked(held.TabletAt(key).get(), key, &tooSmall), "split at " + key);
}

void TableService::Merge(const FidMsg& table, const std::string& key) {
  const Held held(*tables_, table);
  Must(tables_->MergeLocked(held.TabletAt(key).get()), "merge at " + key);
}

void TableService::Move(const FidMsg& table, const std::string& key) {
  const Held held(*tables_, table);
  Must(tables_->MoveLocked(held.TabletAt(key).get()), "move at " + key);
}

std::vector<TabletDesc> TableService::Tablets(const FidMsg& table) const {
  const Held held(*tables_, table);
  std::vector<TabletDesc> all;
  // The table's lock stays held for the whole loop, so the ranges fit together. Each tablet's lock
  // is held just while that tablet is described.
  for (const auto& [key, tablet] : held->tablets) {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    TabletDesc& desc = all.emplace_back();
    *desc.mutable_fid() = tablet->fid;
    desc.set_startkey(key);
    desc.set_endkey(tablet->endKey);
    tablet->Describe(desc.mutable_spaceusage());
  }
  return all;
}

void TableService::Put(const FidMsg& table, const std::string& key, const Row& row) {
  Visit visit(tables_.get());
  Must(visit.Enter(table, key), key);
  // An unknown family throws ENOENT while the write is still being put together, so nothing of the
  // row is stored then.
  RowWrite write = {key};
  for (const auto& [name, bytes] : row)
    write.families.push_back({IdOf(visit.schema(), name), bytes});
  Must(visit.Apply({&write, 1}), key);
}

void TableService::Delete(const FidMsg& table, const std::string& key) {
  Visit visit(tables_.get());
  Must(visit.Enter(table, key), key);
  // INT64_MAX is PutCell's sign for the servers' time. One less is the largest real timestamp, so
  // cells stamped in the future are deleted as well.
  const RowWrite write = {.key = key, .deleteUpTo = INT64_MAX - 1};
  Must(visit.Apply({&write, 1}), key);
}

TableService::Row TableService::Get(const FidMsg& table, const std::string& key) const {
  Visit visit(tables_.get());
  Must(visit.Enter(table, key), key);
  RowConstraint all;
  all.set_maxversions(INT32_MAX);
  RowReader reader(visit.schema(), visit.now());
  reader.Prepare(all, nullptr);
  std::string payload;
  RowReader::Index index;
  reader.Read(key, visit.tablet().Find(key), &payload, &index);
  Row row;
  size_t at = 0;
  // The payload holds the families' bytes one after the other, in the order of the index. With
  // lengths 4, 0 and 3, the first family gets bytes 0 to 3, the second gets no entry, and the
  // third gets bytes 4 to 6.
  for (const FamilyValueIndex& family : index) {
    if (family.length() == 0) continue;
    row[visit.schema().Family(family.id())->name()] = payload.substr(at, family.length());
    at += family.length();
  }
  return row;
}

std::vector<std::string> TableService::Keys(const FidMsg& table) const {
  const Held held(*tables_, table);
  // One reading of the clock serves the whole table, so all rows are judged by the same time.
  RowReader reader(*held->schema, tables_->Now());
  reader.Prepare(RowConstraint::default_instance(), nullptr);
  std::vector<std::string> keys;
  for (const auto& [start, tablet] : held->tablets) {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    for (const auto& [key, row] : tablet->rows) {
      if (reader.Holds(key, row)) keys.push_back(key);
    }
  }
  return keys;
}

void TableService::PutCell(const FidMsg& table, const std::string& key, const std::string& family,
                           const std::string& qualifier, const std::string& value,
                           int64_t timestamp) {
  const Cell cell = {nullptr, qualifier, timestamp, value};
  Row row;
  EncodeCells({&cell, 1}, &row[family]);
  Put(table, key, row);
}

std::optional<std::string> TableService::GetCell(const FidMsg& table, const std::string& key,
                                                 const std::string& family,
                                                 const std::string& qualifier) const {
  Visit visit(tables_.get());
  Must(visit.Enter(table, key), key);
  // Checked before the family is looked up, so a JSON table gives EINVAL whatever the family's
  // name is.
  Must(visit.schema().attr.json() ? EINVAL : 0, "a JSON table has no cells");
  RowConstraint column;
  column.add_qualifiers()->set_family(IdOf(visit.schema(), family));
  column.mutable_qualifiers(0)->add_qualifiers(qualifier);
  RowReader reader(visit.schema(), visit.now());
  reader.Prepare(column, nullptr);
  const std::vector<Cell> cells = reader.Cells(key, visit.tablet().Find(key));
  if (cells.empty()) return std::nullopt;
  return std::string(cells.front().value);
}

void TableService::Inject(const FidMsg& table, RowFault fault) {
  const Held held(*tables_, table);
  std::lock_guard<std::mutex> hold(held->faultsMtx);
  held->faults.push_back(std::move(fault));
  // Set after the fault is in the list: whoever sees the flag and then takes faultsMtx finds the
  // fault there.
  held->hasFaults = true;
}

void TableService::Deny(const FidMsg& table, uint32_t uid, const std::string& family,
                        AccessResponse::Action action) {
  const Held held(*tables_, table);
  // Works on a copy and publishes it as a whole, so the schema in use isn't altered in place. An
  // unknown family throws before anything is published.
  Schema next = *held->schema;
  next.denials.push_back({uid, IdOf(next, family), action});
  held->PublishLocked(std::move(next), Now());
}

void TableService::ScriptImports(const FidMsg& table, const std::vector<ImportAnswer>& answers) {
  const Held held(*tables_, table);
  std::lock_guard<std::mutex> hold(held->faultsMtx);
  held->importAnswers.insert(held->importAnswers.end(), answers.begin(), answers.end());
}

void TableService::DropImports(bool drop) {
  tables_->dropsImports = drop;
}

// Leaves heldAt alone, so replication that is held back stays so until ReleaseReplication.
void TableService::Heal(const FidMsg& table) {
  const Held held(*tables_, table);
  Schema next = *held->schema;
  next.denials.clear();
  held->PublishLocked(std::move(next), Now());
  std::lock_guard<std::mutex> hold(held->faultsMtx);
  held->faults.clear();
  held->importAnswers.clear();
  held->hasFaults = false;
}

void TableService::HoldReplication(const FidMsg& table) {
  const Held held(*tables_, table);
  // A negative heldAt means that nothing is held. A second call keeps the first call's point in
  // time.
  if (held->heldAt < 0) held->heldAt = held->lastPutTs.load();
  // If the clock stood still, a put in this very millisecond would seem to have been replicated.
  AdvanceClock(1);
}

void TableService::ReleaseReplication(const FidMsg& table) {
  const Held held(*tables_, table);
  held->heldAt = -1;
  for (const auto& [key, tablet] : held->tablets) {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    tablet->pending = {};
  }
}

int64_t TableService::Now() const {
  return tables_->Now();
}

void TableService::AdvanceClock(int64_t millis) {
  tables_->AdvanceClock(millis);
}

void TableService::SetGetReplyLimit(uint64_t bytes) {
  tables_->getReplyLimit = bytes;
}

void TableService::SetExtendedStreamSupport(bool enabled) {
  tables_->extendedStreamSupport = enabled;
}

void TableService::SetGateways(const std::vector<IPPort>& gateways) {
  // A reader that takes this mutex sees the old list or the new one, but no mixture.
  std::lock_guard<std::mutex> hold(tables_->gatewaysMtx);
  tables_->gateways = gateways;
}

}  // namespace vorl::fs::standin
