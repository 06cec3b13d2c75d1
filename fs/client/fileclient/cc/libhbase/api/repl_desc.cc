// Replication descriptors: those that a program fills in, and those that it gets from a list.

#include <cstdio>
#include <functional>

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/repl_handle.h"
#include "fs/client/fileclient/cc/libhbase/repl_table.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

using namespace vorl::fs;

namespace {

// Fills in replication descriptors and reads them back. A descriptor either belongs to the
// program, with its values in param, or comes from a list response, with its values in tdc; gFlag
// tells which, and only vdb_repl_list_next_desc() sets it here. Column functions edit the family
// map and drop the cached column list, which vdb_repl_get_columns() builds again when asked.
// Paths, uuids, stats and columns are handed out as pointers and not as copies, so the descriptor
// must outlive their use.
constexpr auto ThisFile = TraceFile::ApiReplDesc;

constexpr size_t MaxColumnText = 4095;
constexpr size_t UuidBytes = 16;

using Descriptor = VoduZOReplHandle;
using Param = VoduZOReplParam;

Descriptor* ToSet(vdb_repl_desc_t handle) {
  return As<Descriptor>(handle, "hb_repl_t pointer");
}

// Writes one parameter, chosen by a pointer to member. Options such as throttle are std::optional,
// so a stored false differs from an option never set, although the getters read both as false.
template <class Field, class Value>
int32_t Set(vdb_repl_desc_t handle, Field Param::* field, Value value) {
  Descriptor* const descriptor = ToSet(handle);
  if (!descriptor) return EINVAL;
  descriptor->param.*field = value;
  return 0;
}

// Keeps the pointer and makes no copy of the path. The program's string must stay valid for as
// long as the descriptor refers to it.
int32_t SetPath(vdb_repl_desc_t handle, const char* Param::* field, const char* path,
                const char* what) {
  return ToSet(handle) && !IsNull(path, what) ? Set(handle, field, path) : EINVAL;
}

// Reads the column that a function is about to add or remove. That function must call Accept() in
// the end. Null if an argument isn't valid.
Descriptor* ReadColumn(vdb_repl_desc_t handle, const char* text, size_t size, ReplColumn* column) {
  // The inner call resolves the handle and the outer one names the part to set. If a check below
  // fails, COLUMN is left without an Accept(), and HasRefusedPart() is what stops such a
  // descriptor when it is sent.
  Descriptor* const descriptor = ToSet(ToSet(handle), Descriptor::COLUMN);
  if (!descriptor || IsNull(text, "column pointer") || IsTooLong(text, size, "column")) {
    return nullptr;
  }
  const std::string_view whole = Name(text, size);
  // The limit covers the whole text, with family, colon and qualifier together: 4095 bytes pass
  // and 4096 don't.
  if (whole.size() > MaxColumnText) {
    GTRACE(LibHdfsApi, ERROR, "column is too long");
    return nullptr;
  }
  // Splits at the first colon, so "cf:a:b" has the qualifier "a:b". "cf" has no qualifier at all,
  // while "cf:" has one that is present but empty.
  const size_t colon = whole.find(':');
  column->family = whole.substr(0, colon);
  if (colon != whole.npos) column->qualifier = whole.substr(colon + 1);
  // The caller is about to change the columns, so the next vdb_repl_get_columns() must build a new
  // list.
  descriptor->tdc.columnsAreListed = false;
  return descriptor;
}

Descriptor* ToRead(vdb_repl_desc_t handle, const void* out) {
  auto* const descriptor = As<Descriptor>(handle, "table descriptor");
  return descriptor && !IsNull(out, "output pointer") ? descriptor : nullptr;
}

// An entry of an upstream list has its data in tdc.upstream and leaves tdc.replica unfilled, so
// options and stats read from there would mean nothing.
bool LacksAsUpstream(const Descriptor& descriptor, const char* what) {
  if (descriptor.tdc.of.uflag) GTRACE(LibHdfsApi, ERROR, "upstream list has no %s", what);
  return descriptor.tdc.of.uflag;
}

// Takes one pointer to member for each source: `own` for a descriptor of the program and `listed`
// for one from a list. An option that the program never set reads as false.
int32_t GetOption(vdb_repl_desc_t handle, bool* out, std::optional<bool> Param::* own,
                  bool (TableReplicaDesc::*listed)() const, const char* what) {
  const Descriptor* const descriptor = ToRead(handle, out);
  if (!descriptor || LacksAsUpstream(*descriptor, what)) return EINVAL;
  *out = descriptor->gFlag ? (descriptor->tdc.replica.*listed)()
                           : (descriptor->param.*own).value_or(false);
  return 0;
}

// std::invoke() lets `read` be either a getter of TableReplicaStatus or a lambda that works out a
// value from several calls.
template <class Out, class Read>
int32_t GetStatistic(vdb_repl_stats_t handle, Out* out, Read read) {
  const auto* const stats = As<ReplStats>(handle, "stats handle");
  if (!stats || IsNull(out, "output pointer")) return EINVAL;
  *out = std::invoke(read, stats->status);
  return 0;
}

template <class Desc>
void KeepPathAndUuid(const Desc& listed, TableDesc* tdc) {
  // No slash is put between the cluster and the table path, so the path must bring its own: "c1"
  // and "/t" give "/vorl/c1/t".
  tdc->path = "/vorl/" + listed.clustername() + listed.tablepath();
  // With any other size the uuid stays empty, and vdb_repl_stats_get_uuid() then reports that
  // there is none.
  if (listed.tableuuid().size() != UuidBytes) return;
  for (size_t i = 0; i < UuidBytes; ++i) {
    // Dashes before bytes 4, 6, 8 and 10 give groups of 8, 4, 4, 4 and 12 digits, 36 characters in
    // all.
    if (i == 4 || i == 6 || i == 8 || i == 10) tdc->uuid += '-';
    char digits[3];
    // The buffer holds two digits and the final null. Without the cast, a byte such as 0xab would
    // be negative where char is signed, print as ffffffab and be cut to "ff".
    snprintf(digits, sizeof digits, "%02x", static_cast<uint8_t>(listed.tableuuid()[i]));
    tdc->uuid += digits;
  }
}

// Describes the entry of the list that is next.
void Describe(const TableListResponse& listing, TableDesc* tdc) {
  // Keeps the context of the list in the descriptor, because AddListedColumns() later needs its
  // connection, cluster and table.
  tdc->of = listing.of;
  if (listing.of.uflag) {
    KeepPathAndUuid(tdc->upstream = listing.ulistResp.upstreams(listing.iter), tdc);
    return;
  }
  KeepPathAndUuid(tdc->replica = listing.rlistResp.replicas(listing.iter), tdc);
  // A status belongs to a replica by its index, not by its position in the response. If none
  // matches, the stats keep their initial values, and if several do, the last one wins.
  for (const TableReplicaStatus& status : listing.rlistResp.replicastatus()) {
    if (status.replicaidx() == tdc->replica.idx()) tdc->stats.status = status;
  }
}

template <class Qualifiers>
void AddColumns(const std::string& family, const Qualifiers& qualifiers,
                TableDesc::ColumnList* list) {
  const auto add = [&](std::optional<std::string> qualifier) {
    ReplColumn& column = list->columns.emplace_back();
    column.family = family;
    column.qualifier = std::move(qualifier);
    // The handle stands for the element inside the list, so the columns must keep their addresses
    // while more are added and when the list is moved.
    list->handles.push_back(column.opaque());
  };
  // A family without qualifiers stands for the whole family and gets a single entry with no
  // qualifier.
  if (qualifiers.empty()) add(std::nullopt);
  for (const std::string& qualifier : qualifiers) add(qualifier);
}

// The servers list families by their ids. Only the source table has their names, so it is opened.
int AddListedColumns(const TableDesc& tdc, TableDesc::ColumnList* list) {
  // Upstream entries carry no columns, so their list is empty and the source table isn't opened.
  if (tdc.of.uflag) return 0;
  ReplTable source;
  source.cluster = tdc.of.cluster;
  source.path = tdc.of.tbl;
  if (const int err = source.Open(*tdc.of.connection, HB_ERROR_BAD_SOURCE)) return err;
  const ConnectionUser user(*tdc.of.connection, source.client);
  if (user.error()) return user.error();
  for (const Qualifier& columns : tdc.replica.qualifiers()) {
    const std::optional<std::string> family = source.inode->table().GetFamilyName(columns.family());
    // One unknown family id fails the whole listing. The entries added so far are dropped with the
    // local list of ListColumns().
    if (!family) return HB_ERROR_NO_SUCH_COLUMN;
    AddColumns(*family, columns.qualifiers(), list);
  }
  return 0;
}

int ListColumns(Descriptor* descriptor) {
  TableDesc& tdc = descriptor->tdc;
  TableDesc::ColumnList list;
  if (!descriptor->gFlag) {
    for (const auto& [family, names] : descriptor->param.cfmap) AddColumns(family, names, &list);
  } else if (const int err = AddListedColumns(tdc, &list)) {
    return err;
  }
  // The list is added only once it is complete. Earlier lists stay in columnLists, since a program
  // may still hold handles from them.
  tdc.columnLists.push_back(std::move(list));
  tdc.columnsAreListed = true;
  return 0;
}

int32_t GetPartOfColumn(vdb_repl_column_t handle, bool qualifier, char** text, size_t* length) {
  auto* const column = As<ReplColumn>(handle, "column handle");
  if (!column || IsNull(text, "output pointer") || IsNull(length, "output pointer")) return EINVAL;
  // A column that covers a whole family has no qualifier. That isn't an error: the text becomes
  // null, the length 0, and the call returns 0.
  std::string* const part = !qualifier          ? &column->family
                            : column->qualifier ? &*column->qualifier
                                                : nullptr;
  *text = part ? part->data() : nullptr;
  *length = part ? part->size() : 0;
  return 0;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_create_repl(vdb_repl_desc_t* rp) {
  if (IsNull(rp, "hb_repl_t pointer")) return EINVAL;
  *rp = (new Descriptor)->opaque();
  return 0;
}

int32_t vdb_repl_destory_config(vdb_repl_desc_t rp) {
  // Takes descriptors of both kinds, those from vdb_create_repl() and those from a list. One that
  // a request still uses must not be freed.
  return DestroyIfIdle(As<Descriptor>(rp, "repl handle"));
}

int32_t vdb_repl_set_src(vdb_repl_desc_t rp, const char* src) {
  return SetPath(rp, &Param::table, src, "src pointer");
}

int32_t vdb_repl_set_dst(vdb_repl_desc_t rp, const char* dst) {
  return SetPath(rp, &Param::replica, dst, "replica pointer");
}

int32_t vdb_repl_set_new_replica(vdb_repl_desc_t rp, const char* replica) {
  return SetPath(rp, &Param::newreplica, replica, "new replica pointer");
}

int32_t vdb_repl_set_pause(vdb_repl_desc_t rp, bool pause) {
  return Set(rp, &Param::pause, pause);
}

int32_t vdb_repl_set_sync(vdb_repl_desc_t rp, bool sync) {
  return Set(rp, &Param::sync, sync);
}

int32_t vdb_repl_set_throttle(vdb_repl_desc_t rp, bool throttle) {
  return Set(rp, &Param::throttle, throttle);
}

int32_t vdb_repl_set_mmaster(vdb_repl_desc_t rp, bool multimaster) {
  return Set(rp, &Param::multimaster, multimaster);
}

int32_t vdb_repl_set_encrypt(vdb_repl_desc_t rp, bool encrypt) {
  return Set(rp, &Param::encrpt, encrypt);
}

int32_t vdb_repl_set_cmprs(vdb_repl_desc_t rp, hb_compression_type_t compression) {
  return Set(rp, &Param::compress, compression);
}

// Together with multi-master this makes an automatic setup fail. The pair is checked when the
// request is sent, so the two setters can be called in either order.
int32_t vdb_repl_desc_set_use_existing_replica(vdb_repl_desc_t rp, bool useExisting) {
  return Set(rp, &Param::ereplica, useExisting);
}

int32_t vdb_repl_add_col(vdb_repl_desc_t rp, const char* col, size_t col_size) {
  ReplColumn column;
  Descriptor* const descriptor = ReadColumn(rp, col, col_size, &column);
  if (!descriptor) return EINVAL;
  // A text with neither a family nor a colon allows all families, and the map of single families
  // stays as it is.
  if (column.family.empty() && !column.qualifier) {
    descriptor->param.allowAllCf = true;
  } else if (column.qualifier.value_or("").empty()) {
    // "cf" and "cf:" both select the whole family. An empty set means just that, so any qualifiers
    // added before are removed.
    descriptor->param.cfmap[column.family].clear();
  } else {
    // Makes the set before it adds the family. If there were no memory for it afterwards, the
    // family would stay without qualifiers, and that means the whole family.
    std::set<std::string> qualifiers = {*column.qualifier};
    // Adds to what is there: "cf:a" and then "cf:b" leave the set {a, b}, and a repeated qualifier
    // changes nothing.
    descriptor->param.cfmap[column.family].merge(qualifiers);
  }
  return descriptor->Accept(Descriptor::COLUMN);
}

int32_t vdb_repl_remove_col(vdb_repl_desc_t rp, const char* col, size_t col_size) {
  ReplColumn column;
  Descriptor* const descriptor = ReadColumn(rp, col, col_size, &column);
  if (!descriptor) return EINVAL;
  // The text itself was valid, so the part is accepted before the search. A column that isn't in
  // the map gives an error here but doesn't block a later request.
  descriptor->Accept(Descriptor::COLUMN);
  auto& families = descriptor->param.cfmap;
  const auto family = families.find(column.family);
  // The check against end() must come first, as the second half uses the entry. erase() both
  // removes the qualifier and returns 0 if it wasn't there, so "cf:q" isn't found in a family that
  // was added whole.
  if (family == families.end() || (column.qualifier && !family->second.erase(*column.qualifier))) {
    return HB_ERROR_NO_SUCH_COLUMN;
  }
  // When the last qualifier goes, the family must go too. With {a}, removing "cf:a" leaves an
  // empty set, which would otherwise mean the whole family.
  if (!column.qualifier || family->second.empty()) families.erase(family);
  return 0;
}

int32_t vdb_repl_clear_col(vdb_repl_desc_t rp) {
  Descriptor* const descriptor = ToSet(rp);
  if (!descriptor) return EINVAL;
  descriptor->param.cfmap.clear();
  descriptor->tdc.columnsAreListed = false;
  // Clearing also settles a column that was refused earlier, so it no longer holds up a request.
  return descriptor->Accept(Descriptor::COLUMN);
}

int32_t vdb_repl_list_next_desc(vdb_repl_desc_iter_t iterator, vdb_repl_desc_t* desc) {
  auto* const listing = As<TableListResponse>(iterator, "iterator");
  if (!listing || IsNull(desc, "output pointer")) return EINVAL;
  *desc = nullptr;
  const int count =
      listing->of.uflag ? listing->ulistResp.upstreams_size() : listing->rlistResp.replicas_size();
  // The end of the list is no error: the call returns 0 and the output is null. Programs must test
  // the pointer to stop their loop.
  if (listing->iter == count) return 0;
  // The smart pointer frees the descriptor if filling it in throws. The position moves on only
  // afterwards, so such a failure doesn't skip an entry.
  auto descriptor = std::make_unique<Descriptor>();
  descriptor->gFlag = true;
  Describe(*listing, &descriptor->tdc);
  ++listing->iter;
  *desc = descriptor.release()->opaque();
  return 0;
}

// For a descriptor of the program this gives back the very pointer passed to vdb_repl_set_src().
// For a listed one it is the path that KeepPathAndUuid() built.
int32_t vdb_repl_get_table(vdb_repl_desc_t desc, char** table) {
  Descriptor* const descriptor = ToRead(desc, table);
  if (!descriptor) return EINVAL;
  *table =
      descriptor->gFlag ? descriptor->tdc.path.data() : const_cast<char*>(descriptor->param.table);
  return 0;
}

int32_t vdb_repl_stats_get_uuid(vdb_repl_desc_t desc, char** uuid) {
  Descriptor* const descriptor = ToRead(desc, uuid);
  if (!descriptor) return EINVAL;
  if (descriptor->tdc.uuid.empty()) {
    GTRACE(LibHdfsApi, ERROR, "table descriptor has no uuid");
    return EINVAL;
  }
  *uuid = descriptor->tdc.uuid.data();
  return 0;
}

int32_t vdb_repl_desc_get_replication_state(vdb_repl_desc_t desc, hb_replication_state_t* state) {
  const Descriptor* const descriptor = ToRead(desc, state);
  if (!descriptor) return EINVAL;
  // Every state other than replicating is reported as a copy in progress, because the result here
  // has only these two values.
  const bool replicating = descriptor->tdc.replica.rstate() == REPLICA_STATE_REPLICATING;
  *state = replicating ? REPLICATING : COPY_IN_PROGRESS;
  return 0;
}

int32_t vdb_repl_get_pause(vdb_repl_desc_t desc, bool* paused) {
  const Descriptor* const descriptor = ToRead(desc, paused);
  if (!descriptor) return EINVAL;
  // Doesn't use GetOption(), which refuses upstream entries, since an upstream has a paused flag
  // of its own.
  const TableDesc& tdc = descriptor->tdc;
  *paused = !descriptor->gFlag ? descriptor->param.pause.value_or(false)
            : tdc.of.uflag     ? tdc.upstream.ispaused()
                               : tdc.replica.ispaused();
  return 0;
}

int32_t vdb_repl_get_throttle(vdb_repl_desc_t desc, bool* throttled) {
  return GetOption(desc, throttled, &Param::throttle, &TableReplicaDesc::throttle,
                   "throttle field");
}

int32_t vdb_repl_desc_get_isencrpted(vdb_repl_desc_t desc, bool* encrypted) {
  return GetOption(desc, encrypted, &Param::encrpt, &TableReplicaDesc::encryptonwire,
                   "encryption field");
}

int32_t vdb_repl_desc_get_issynchronous(vdb_repl_desc_t desc, bool* synchronous) {
  return GetOption(desc, synchronous, &Param::sync, &TableReplicaDesc::synchronous,
                   "synchronous field");
}

int32_t vdb_repl_get_compress(vdb_repl_desc_t desc, hb_compression_type_t* compression) {
  const Descriptor* const descriptor = ToRead(desc, compression);
  if (!descriptor) return EINVAL;
  if (!descriptor->gFlag) *compression = descriptor->param.compress.value_or(off);
  for (const auto& [callers, servers] : ReplCompressions) {
    if (descriptor->tdc.replica.compressonwire() == servers) *compression = callers;
  }
  return 0;
}

// The stats handle is part of the descriptor. It needs no release of its own and ends with the
// descriptor.
int32_t vdb_repl_get_stats(vdb_repl_desc_t desc, vdb_repl_stats_t* stats) {
  Descriptor* const descriptor = ToRead(desc, stats);
  if (!descriptor || LacksAsUpstream(*descriptor, "stats")) return EINVAL;
  *stats = descriptor->tdc.stats.opaque();
  return 0;
}

int32_t vdb_repl_get_columns(vdb_repl_desc_t desc, vdb_repl_column_t** col_list,
                             size_t* col_list_length) {
  Descriptor* const descriptor = ToRead(desc, col_list);
  if (!descriptor || IsNull(col_list_length, "output pointer")) return EINVAL;
  // For a listed descriptor the first call opens the source table, so it can fail with errors from
  // there. Later calls use the cached list until a column is added, removed or cleared.
  if (const int err = descriptor->tdc.columnsAreListed ? 0 : ListColumns(descriptor)) return err;
  // There is at least one list at this point, either cached or just added, so back() is valid.
  std::vector<hb_repl_column_t>& handles = descriptor->tdc.columnLists.back().handles;
  *col_list = handles.data();
  *col_list_length = handles.size();
  return 0;
}

int32_t vdb_repl_desc_get_family(vdb_repl_column_t column, char** text, size_t* length) {
  return GetPartOfColumn(column, /*qualifier=*/false, text, length);
}

int32_t vdb_repl_desc_get_qualifier(vdb_repl_column_t column, char** text, size_t* length) {
  return GetPartOfColumn(column, /*qualifier=*/true, text, length);
}

int32_t vdb_repl_stats_get_minpendingts(vdb_repl_stats_t stats, uint64_t* ts) {
  return GetStatistic(stats, ts, &TableReplicaStatus::minpendingts);
}

int32_t vdb_repl_stats_get_maxpendingts(vdb_repl_stats_t stats, uint64_t* ts) {
  return GetStatistic(stats, ts, &TableReplicaStatus::maxpendingts);
}

int32_t vdb_repl_stats_get_bucketspending(vdb_repl_stats_t stats, uint64_t* buckets) {
  return GetStatistic(stats, buckets, &TableReplicaStatus::bucketspending);
}

int32_t vdb_repl_stats_get_bytespending(vdb_repl_stats_t stats, uint64_t* bytes) {
  return GetStatistic(stats, bytes, &TableReplicaStatus::bytespending);
}

int32_t vdb_repl_stats_get_putspending(vdb_repl_stats_t stats, uint64_t* puts) {
  return GetStatistic(stats, puts, &TableReplicaStatus::putspending);
}

int32_t vdb_repl_stats_get_copy_percentage(vdb_repl_stats_t stats, uint8_t* percentage) {
  return GetStatistic(stats, percentage, &TableReplicaStatus::copytablecompletionpct);
}

// Looks at pending puts alone. Pending bytes or buckets don't affect the answer.
int32_t vdb_repl_stats_get_isuptodate(vdb_repl_stats_t stats, bool* upToDate) {
  return GetStatistic(stats, upToDate,
                      [](const TableReplicaStatus& status) { return status.putspending() == 0; });
}

// Reports the first error of the status and ignores the others. With no errors the code is 0.
int32_t vdb_repl_stats_get_error_code(vdb_repl_stats_t stats, int32_t* code) {
  return GetStatistic(stats, code, [](const TableReplicaStatus& status) {
    return status.eerrors().empty() ? 0 : static_cast<int32_t>(status.eerrors(0).ecode());
  });
}

}  // namespace vorl::bodies

// Lives in vorl::db, unlike the functions above in vorl::bodies. A definition with a qualified
// name needs an earlier declaration in that namespace.
int32_t vorl::db::vdb_repl_set_refreshnow(vdb_repl_desc_t rp, bool refresh) {
  return Set(rp, &Param::refreshnow, refresh);
}
