// Tables, their attributes and their families.
#include <algorithm>

#include "fs/common/rowfmt/documents/field_path.h"
#include "testing/cluster/seal.h"
#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

constexpr size_t MaxFamilies = 64;

void Total(const Table& table, TableBasicStats* stats) {
  stats->set_numtablets(table.tablets.size());
  for (const auto& [key, tablet] : table.tablets) {
    std::lock_guard<std::mutex> hold(tablet->mtx);
    stats->set_numrows(stats->numrows() + tablet->rows.size());
    stats->set_size(stats->size() + tablet->bytes);
  }
}

template <class Reply>
void ListFamilies(const Schema& schema, bool withAces, Reply* reply) {
  for (const ColumnFamilyAttr& family : schema.families) {
    *reply->add_sflist() = family.schfamily();
    ColumnFamilyAttr& listed = *reply->add_cfattrlist() = family;
    if (withAces) continue;
    listed.clear_aces();
    listed.clear_columnattr();
  }
}

int GetSchema(Tables* tables, Table* table, const GetTableSchemaRequest& request,
              GetTableSchemaResponse* reply) {
  const std::optional<AttrMsg> file = tables->files().Stat(table->fid);
  if (!file) return ESTALE;
  reply->set_mode(file->mode());
  reply->set_uid(file->uid());
  reply->set_gid(file->gid());
  reply->set_audit(file->audit());
  reply->set_wiresecurityenabled(file->wiresecurityenabled());
  if (file->has_parent()) *reply->mutable_parent() = file->parent();

  const Schema& schema = *table->schema;
  reply->set_version(schema.version);
  reply->set_uuid(schema.uuid);
  reply->set_isindextable(table->isIndex);
  reply->set_dbstreamsextendedsupportenabled(tables->extendedStreamSupport);
  if (request.wantattr()) *reply->mutable_attr() = schema.attr;
  if (request.wantaces()) *reply->mutable_tableaces() = schema.aces;
  if (request.wantcfs()) ListFamilies(schema, request.wantaces(), reply);
  if (request.wantreplicas()) {
    reply->mutable_replicas()->Add(schema.replicas.begin(), schema.replicas.end());
    reply->mutable_replicas()->Add(schema.indexes.begin(), schema.indexes.end());
  }
  if (request.wantupstreams()) {
    reply->mutable_upstreams()->Add(schema.upstreams.begin(), schema.upstreams.end());
  }
  return 0;
}

int GetOpenAttrs(Tables*, Table* table, const GetTableOpenAttrsRequest& request,
                 GetTableOpenAttrsResponse* reply) {
  if (request.wantbasicattrs()) {
    const TableAttr& attr = table->schema->attr;
    reply->mutable_basicattrs()->set_isjson(attr.json());
    reply->mutable_basicattrs()->set_hassecondaryindex(attr.hassecondaryindex());
    reply->mutable_basicattrs()->set_isquibra(attr.isquibratable());
  }
  if (request.wantbasicstats()) Total(*table, reply->mutable_basicstats());
  return 0;
}

int ScanFamilies(Tables*, Table* table, const ColumnFamilyScanRequest& request,
                 ColumnFamilyScanResponse* reply) {
  reply->set_version(table->schema->version);
  reply->set_tabletmapversion(table->mapVersion);
  ListFamilies(*table->schema, request.wantaces(), reply);
  if (request.wantbasicstats()) Total(*table, reply->mutable_tablebasicstats());
  return 0;
}

// Stores access rules. A new rule replaces the stored one for the same kind of access.
void ReplaceAces(const google::protobuf::RepeatedPtrField<AccessControlExpression>& rules,
                 google::protobuf::RepeatedPtrField<AccessControlExpression>* stored) {
  for (const AccessControlExpression& rule : rules) {
    const auto same = std::find_if(stored->begin(), stored->end(), [&](const auto& other) {
      return other.accesstype() == rule.accesstype();
    });
    *(same == stored->end() ? stored->Add() : &*same) = rule;
  }
}

int ModifyAttr(Tables* tables, Table* table, const AttrModifyRequest& request,
               AttrModifyResponse* reply) {
  if (const int error = CheckAttr(request.attr())) return error;
  Schema next = *table->schema;
  next.attr.MergeFrom(request.attr());
  if (next.attr.json() != table->schema->attr.json() ||
      next.attr.isquibratable() != table->schema->attr.isquibratable()) {
    return EOPNOTSUPP;
  }
  ReplaceAces(request.tableaces().aces(), next.aces.mutable_aces());
  ReplaceAces(request.tableaces().defaultcolumnfamilyaces(),
              next.aces.mutable_defaultcolumnfamilyaces());
  if (request.genuuid()) next.uuid = RandomBytes(next.uuid.size());
  reply->set_vn(table->ChangeLocked(std::move(next), tables->Now()));
  return 0;
}

int Refresh(Tables*, Tablet*, const SchemaRefreshRequest&, SchemaRefreshResponse*) {
  return 0;  // tablets have the latest schema already
}

// Changes a family as a create or modify request says, and leaves the rest of it.
template <class Request>
void Describe(const Request& request, ColumnFamilyAttr* family) {
  SchemaFamily* schema = family->mutable_schfamily();
  const int id = schema->id();
  schema->MergeFrom(request.cfattr().schfamily());
  schema->MergeFrom(request.schfamily());
  schema->set_id(id);
  ReplaceAces(request.cfattr().aces(), family->mutable_aces());
  for (const ColumnAttr& column : request.cfattr().columnattr()) {
    auto& stored = *family->mutable_columnattr();
    const auto same = std::find_if(stored.begin(), stored.end(), [&](const ColumnAttr& other) {
      return other.qualifier() == column.qualifier();
    });
    *(same == stored.end() ? stored.Add() : &*same) = column;
  }
}

bool IsFreePath(const Schema& schema, const std::string& path) {
  return JsonFieldNameParser::IsValid(path.data(), path.size()) &&
         std::none_of(
             schema.families.begin(), schema.families.end(),
             [&](const ColumnFamilyAttr& other) { return other.jsonfamilypath() == path; });
}

int ModifyFamily(Tables* tables, Table* table, const ColumnFamilyModifyRequest& request,
                 ColumnFamilyModifyResponse*) {
  const ColumnFamilyAttr* old = FindFamily(*table->schema, request.cfname());
  if (!old) return ENOENT;
  Schema next = *table->schema;
  ColumnFamilyAttr& family = next.families[old - table->schema->families.data()];
  Describe(request, &family);
  const std::string& name = family.schfamily().name();
  if (name != request.cfname() && FindFamily(*table->schema, name)) return EEXIST;
  // With another path, what is stored would turn up at another place of its documents.
  const bool movesPath = next.attr.json() && request.cfattr().has_jsonfamilypath() &&
                         request.cfattr().jsonfamilypath() != old->jsonfamilypath();
  const bool isDefault = next.attr.json() && old->schfamily().id() == Schema::DefaultFamily;
  if (name.empty() || movesPath || (isDefault && name != request.cfname())) return EINVAL;
  table->ChangeLocked(std::move(next), tables->Now());
  return 0;
}

int DeleteFamily(Tables* tables, Table* table, const ColumnFamilyDeleteRequest& request,
                 ColumnFamilyDeleteResponse*) {
  Schema next = *table->schema;
  const ColumnFamilyAttr* family = FindFamily(next, request.cfname());
  if (!family) return ENOENT;
  if (next.attr.json() && family->schfamily().id() == Schema::DefaultFamily) return EINVAL;
  next.families.erase(next.families.begin() + (family - next.families.data()));
  table->ChangeLocked(std::move(next), tables->Now());
  return 0;
}

}  // namespace

int CheckAttr(const TableAttr& attr) {
  constexpr int RegionTooSmall = 137;
  return attr.has_regionsizemb() && attr.regionsizemb() < 256 ? RegionTooSmall : 0;
}

const ColumnFamilyAttr* FindFamily(const Schema& schema, const std::string& name) {
  for (const ColumnFamilyAttr& family : schema.families) {
    if (family.schfamily().name() == name) return &family;
  }
  return nullptr;
}

int CreateFamily(Tables* tables, Table* table, const ColumnFamilyCreateRequest& request,
                 ColumnFamilyCreateResponse*) {
  Schema next = *table->schema;
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_id(++next.lastFamily);
  *family.mutable_aces() = next.aces.defaultcolumnfamilyaces();
  Describe(request, &family);
  if (family.schfamily().name().empty()) return EINVAL;
  if (FindFamily(next, family.schfamily().name())) return EEXIST;
  if (next.families.size() == MaxFamilies) return E2BIG;
  if (next.attr.json()) {
    if (!IsFreePath(next, request.cfattr().jsonfamilypath())) return EINVAL;
    family.set_jsonfamilypath(request.cfattr().jsonfamilypath());
  }
  next.families.push_back(std::move(family));
  table->ChangeLocked(std::move(next), tables->Now());
  return 0;
}

void ServeSchemas(const TableServer& server) {
  server.Teach<TableCreateRequest, TableCreateResponse>(
      TableCreateProc, [](const TableServer& self, const auto& request, auto* reply, Call&) {
        const int refusal = self.Check(request.parent().cid());
        return refusal != 0 ? refusal : self.tables->Create(request, reply);
      });
  server.Administer(GetTableSchemaProc, &GetTableSchemaRequest::table, GetSchema,
                    TableServer::AnyReplica);
  server.Administer(GetTableOpenAttrsProc, &GetTableOpenAttrsRequest::table, GetOpenAttrs);
  server.Administer(AttrModifyProc, &AttrModifyRequest::table, ModifyAttr);
  server.Administer(SchemaRefreshProc, &SchemaRefreshRequest::tablet, Refresh);
  server.Administer(ColumnFamilyCreateProc, &ColumnFamilyCreateRequest::table, CreateFamily);
  server.Administer(ColumnFamilyModifyProc, &ColumnFamilyModifyRequest::table, ModifyFamily);
  server.Administer(ColumnFamilyDeleteProc, &ColumnFamilyDeleteRequest::table, DeleteFamily);
  server.Administer(ColumnFamilyScanProc, &ColumnFamilyScanRequest::table, ScanFamilies);
}

}  // namespace vorl::fs::standin
