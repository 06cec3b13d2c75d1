// A table's schema, and how it is kept current.

#include "fs/client/fileclient/cc/tables/schema.h"

#include <cerrno>
#include <list>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/client/fileclient/cc/tables/tablet_lookup.h"
#include "fs/common/errors.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesSchema;

using Hold = std::lock_guard<std::mutex>;

void SchemaRefresh(ClusterClient* client, const Fid& tablet, uint64_t version) {
  GTRACE(Client, DEBUG, "-- Enter SchemaRefresh -- region %llu.%llu.%llu", FID_ARGS(tablet));
  SchemaRefreshRequest request;
  tablet.CopyTo(request.mutable_tablet());
  request.set_vn(version);
  SchemaRefreshResponse reply;
  if (const int err = SendAsCaller(client, TableRequest(SchemaRefreshProc, "SchemaRefreshProc"),
                                   tablet, &request, &reply)) {
    GTRACE(Client, ERROR, "SchemaRefresh failed, error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(tablet));
  } else {
    GTRACE(Client, DEBUG, "SchemaRefresh: success");
  }
  GTRACE(Client, DEBUG, "-- Exit SchemaRefresh -- region %llu.%llu.%llu", FID_ARGS(tablet));
}

}  // namespace

TableSchema::TableSchema(const ColumnFamilyScanResponse& scan, const TableAttr& attr)
    : loaded(true), version(scan.version()), serialized(scan.SerializePartialAsString()) {
  for (const ColumnFamilyAttr& family : scan.cfattrlist()) {
    families.push_back(family.schfamily());
    if (!attr.json()) continue;
    cfIdToJsonPath[family.schfamily().id()] = family.jsonfamilypath();
    jsonPathToId[family.jsonfamilypath()] = family.schfamily().id();
  }
  for (const auto& [id, path] : cfIdToJsonPath) {
    sortedCFIds.push_back(id);
    if (attr.clientcompression()) clientCompressionTypes.push_back(FindFamily(id)->compression());
  }
}

const SchemaFamily* TableSchema::FindFamily(uint32_t id) const {
  for (const SchemaFamily& family : families) {
    if (static_cast<uint32_t>(family.id()) == id) return &family;
  }
  return nullptr;
}

const SchemaFamily* TableSchema::FindFamily(std::string_view name) const {
  for (const SchemaFamily& family : families) {
    if (family.name() == name) return &family;
  }
  return nullptr;
}

SchemaRef TableState::schema() const {
  Hold hold(mtx_);
  return schema_;
}

bool TableState::needsSchemaRefresh() const {
  Hold hold(mtx_);
  const char* const why =
      !schema_->loaded ? ", does not have schema cached"
      : quibra()       ? " is a quibra table and needs schema refresh"
      : Clock::Get().SteadyMillis() - lastSchemaUpdateTime_ > TABLE_SCHEMA_TTL_MILLIS
          ? ", cached schema has expired"
          : nullptr;
  GTRACE(Inode, DEBUG, "needsSchemaRefresh: table fid = %llu.%llu.%llu%s", FID_ARGS(fid()),
         why ? why : ", cached schema is still valid");
  return why;
}

int TableState::UseCachedOrGetSchema() {
  GTRACE(Inode, DEBUG, "UseCachedOrGetSchema: table fid = %llu.%llu.%llu", FID_ARGS(fid()));
  return needsSchemaRefresh() ? UpdateSchema() : 0;
}

int TableState::UpdateSchema() {
  const FidMsg table = fid().ToMsg();
  GTRACE(Client, DEBUG, "--- Enter UpdateSchema -- table fid %llu.%llu.%llu", FID_ARGS(table));
  ColumnFamilyScanResponse scan;
  if (const int err = client()->ListColumnFamily(&table, false, true, &scan)) {
    GTRACE(Client, ERROR,
           "Failed to get recent schema for table %s, fid = %llu.%llu.%llu, schemaVersion = %lld, "
           "error = %lld",
           inode_->name(), FID_ARGS(table), schemaVersion(), err);
    return err;
  }
  GTRACE(Client, DEBUG, "UpdateSchema: table %s, schema version from rpc = %llu, on inode = %llu",
         inode_->name(), scan.version(), schemaVersion());
  schemaVersionPri_ = scan.versionpri();
  tabletMap_.ClearIfOlderThan(scan.has_tabletmapversion()
                                  ? std::optional<uint64_t>(scan.tabletmapversion())
                                  : std::nullopt);

  if (const SchemaRef known = schema(); !known->loaded || known->version < scan.version()) {
    GetTableSchemaResponse attrs;
    if (const int err = client()->GetTableAttr(&table, false, &attrs)) {
      GTRACE(Client, ERROR,
             "Failed to fetch table attributes for table %llu.%llu.%llu, error = %lld",
             FID_ARGS(table), err);
      return err;
    }
    Install(std::make_shared<const TableSchema>(scan, attrs.attr()), attrs.attr());
  }
  Hold hold(mtx_);
  if (scan.has_tablebasicstats()) tableBasicStats_ = scan.tablebasicstats();
  lastSchemaUpdateTime_ = Clock::Get().SteadyMillis();
  GTRACE(Client, DEBUG, "UpdateSchema: Table %s, cached latest schema at time %llu ms",
         inode_->name(), Clock::Get().WallMillis());
  return 0;
}

void TableState::UpdateSchemaUnlessUnderWay() {
  if (isUpdateUnderWay_.exchange(true)) return;
  CodeOf([this] { return UpdateSchema(); });
  isUpdateUnderWay_ = false;
}

// Makes `schema` the table's schema, unless another thread has installed it or a newer one by now.
void TableState::Install(SchemaRef schema, const TableAttr& attr) {
  Hold hold(mtx_);
  if (schema_->loaded && schema_->version >= schema->version) return;
  GTRACE(Client, DEBUG, "UpdateSchema: table %s, numCfs = %lld", inode_->name(),
         schema->families.size());
  for (const SchemaFamily& family : schema->families) {
    GTRACE(Client, DEBUG, "UpdateSchema: Table %s, adding cf = %s and id = %lld", inode_->name(),
           family.name(), family.id());
  }
  setTableAttr(attr);
  indexInfo_.ClearCachedIndexInfo();
  schemaVersion_ = schema->version;
  schema_ = std::move(schema);
}

int TableState::GetFamilyId(const char* name, uint32_t* id) {
  *id = 0;
  if (!name) return ENOENT;
  const std::optional<SchemaFamily> family = FindOrRefresh(std::string_view(name));
  if (!family) return ENOENT;
  *id = family->id();
  return 0;
}

std::optional<std::string> TableState::GetFamilyName(uint32_t id) {
  const std::optional<SchemaFamily> family = FindOrRefresh(id);
  return family ? std::optional(family->name()) : std::nullopt;
}

const std::string* TableState::GetKeptFamilyName(uint32_t id) {
  const std::optional<std::string> name = GetFamilyName(id);
  Hold hold(mtx_);
  return name ? &*keptFamilyNames_.insert(*name).first : nullptr;
}

template <class Key>
std::optional<SchemaFamily> TableState::FindOrRefresh(Key key) {
  for (bool refreshed = false;; refreshed = true) {
    const SchemaRef known = schema();
    if (const SchemaFamily* family = known->FindFamily(key)) return *family;
    if (refreshed) return std::nullopt;
    UpdateSchema();
  }
}

std::string TableState::GetSerializedSchemaBytes(uint64_t callersVersion) const {
  const SchemaRef known = schema();
  return callersVersion < known->version ? known->serialized : "";
}

std::string TableState::GetFreshSerializedSchemaBytes(bool useCached) {
  useCached ? UseCachedOrGetSchema() : UpdateSchema();
  return schema()->serialized;
}

void ClusterClient::RefreshSchemaOnAllTablets(Inode* table, uint64_t schemaVersion) {
  GTRACE(Client, DEBUG, "-- Enter RefreshSchemaOnAllTablets -- table %s", table->name());
  ForEachTabletPage(table, [&](const TabletLookupResponse& page) {
    std::list<PoolWork> requests;
    for (const TabletDesc& tablet : page.desc()) {
      requests.emplace_back([&] { SchemaRefresh(this, tablet.fid(), schemaVersion); },
                            PoolTerms{.server = {this, tablet.fid().cid()}});
    }
    return true;
  });
  GTRACE(Client, DEBUG, "-- Exit RefreshSchemaOnAllTablets -- table %s", table->name());
}

}  // namespace vorl::fs
