// A table's column families and attributes.

#include <cerrno>

#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesFamilies;
// Appears only in the log text. That a table is full is learned from the E2BIG that comes back for
// the request.
constexpr int MaxFamilies = 64;

// Refreshes the schema after a change. The change has been made, so a failure here is only logged.
void RefreshSchema(ClusterClient* client, const FidMsg& fid, const char* change) {
  // The table is borrowed just for the refresh and given up at the end of this statement. If it
  // cannot be had, the client goes on with the schema it knew before.
  if (const BorrowedTable table(client, fid); table) {
    table->UpdateSchema();
  } else {
    GTRACE(Client, ERROR, "%s: Refresh schema failed for fid %llu.%llu.%llu", change,
           FID_ARGS(fid));
  }
}

}  // namespace

// Creates a family and then brings the client's schema up to date. `table` must not be null, while
// a null `name` gives EINVAL before anything is sent. The code returned is that of the request
// alone: a refresh that fails does not change it.
int ClusterClient::CreateColumnFamily(const FidMsg* table, const char* name,
                                      const ColumnFamilyAttr& attr) {
  if (!name) return EINVAL;
  GTRACE(Client, DEBUG, "-- Enter CreateColumnFamily -- cfname %s, table %llu.%llu.%llu", name,
         FID_ARGS(*table));
  ColumnFamilyCreateRequest request;
  *request.mutable_table() = *table;
  *request.mutable_cfattr() = attr;
  // The name has to be set after `attr` was copied, or the copy would overwrite it. `name` thus
  // wins over a name in `attr`, and the copy of the family in the next statement carries it too.
  request.mutable_cfattr()->mutable_schfamily()->set_name(name);
  *request.mutable_schfamily() = request.cfattr().schfamily();
  ColumnFamilyCreateResponse reply;
  int err = SendAsCaller(this, TableRequest(ColumnFamilyCreateProc, "ColumnFamilyCreateProc"),
                         *table, &request, &reply);
  if (err == 0) {
    GTRACE(Client, DEBUG, "ColumnFamilyCreate: cfname %s, success", name);
    // Done before returning, so that a caller who uses the new family at once does not depend on a
    // later refresh.
    RefreshSchema(this, *table, "ColumnFamilyCreate");
  } else if (err == E2BIG) {
    GTRACE(Client, ERROR,
           "ColumnFamilyCreate failed for column family %s, number of column families exceeds the "
           "maximum supported value (%lld) for fid %llu.%llu.%llu",
           name, MaxFamilies, FID_ARGS(*table));
    // The caller sees a full table as EINVAL, the same code as for a null name. Only the log tells
    // the two apart.
    err = EINVAL;
  } else {
    GTRACE(Client, ERROR,
           "ColumnFamilyCreate failed for column family %s, error %s(%lld) for fid %llu.%llu.%llu",
           name, STRERROR(err), err, FID_ARGS(*table));
  }
  GTRACE(Client, DEBUG, "-- Exit CreateColumnFamily -- cfname %s, table %llu.%llu.%llu", name,
         FID_ARGS(*table));
  return err;
}

// Works like CreateColumnFamily, but `name` only tells which family is meant. The attributes are
// sent as they are, including whatever name they contain, and errors are returned without
// translation.
int ClusterClient::ModifyColumnFamily(const FidMsg* table, const char* name,
                                      const ColumnFamilyAttr& attr) {
  if (!name) return EINVAL;
  GTRACE(Client, DEBUG, "-- Enter ModifyColumnFamily -- cfname %s, table %llu.%llu.%llu", name,
         FID_ARGS(*table));
  ColumnFamilyModifyRequest request;
  *request.mutable_table() = *table;
  // Goes into a field of its own, so it does not touch the family within `attr`.
  request.set_cfname(name);
  *request.mutable_schfamily() = attr.schfamily();
  *request.mutable_cfattr() = attr;
  ColumnFamilyModifyResponse reply;
  const int err = SendAsCaller(this, TableRequest(ColumnFamilyModifyProc, "ColumnFamilyModifyProc"),
                               *table, &request, &reply);
  if (err == 0) {
    GTRACE(Client, DEBUG, "ColumnFamilyModify: cfname %s, success", name);
    RefreshSchema(this, *table, "ColumnFamilyModify");
  } else {
    GTRACE(Client, ERROR,
           "ColumnFamilyModify failed for column family %s, error %s(%lld) for fid %llu.%llu.%llu",
           name, STRERROR(err), err, FID_ARGS(*table));
  }
  GTRACE(Client, DEBUG, "-- Exit ModifyColumnFamily -- cfname %s, table %llu.%llu.%llu", name,
         FID_ARGS(*table));
  return err;
}

// Deletes a family by its name. A failure returns early and leaves the client's schema alone,
// since nothing has changed that it would have to learn.
int ClusterClient::DeleteColumnFamily(const FidMsg* table, const char* name) {
  if (!name) return EINVAL;
  GTRACE(Client, DEBUG, "-- Enter DeleteColumnFamily name %s, table %llu.%llu.%llu", name,
         FID_ARGS(*table));
  ColumnFamilyDeleteRequest request;
  *request.mutable_table() = *table;
  request.set_cfname(name);
  ColumnFamilyDeleteResponse reply;
  if (const int err =
          SendAsCaller(this, TableRequest(ColumnFamilyDeleteProc, "ColumnFamilyDeleteProc"), *table,
                       &request, &reply)) {
    GTRACE(Client, ERROR,
           "ColumnFamilyDelete failed for name %s, error %s(%lld) for fid %llu.%llu.%llu", name,
           STRERROR(err), err, FID_ARGS(*table));
    return err;
  }
  GTRACE(Client, DEBUG, "ColumnFamilyDelete: Column %s, success", name);
  RefreshSchema(this, *table, "ColumnFamilyDelete");
  return 0;
}

// Reads the families into the caller's `resp`. The schema that the client keeps is neither used
// nor refreshed, so the answer is the server's present state. After an error `resp` should not be
// read.
int ClusterClient::ListColumnFamily(const FidMsg* table, bool wantAces, bool wantBasicStats,
                                    ColumnFamilyScanResponse* resp) {
  GTRACE(Client, DEBUG,
         "-- Enter ListColumnFamily -- table %llu.%llu.%llu, wantAces is %dwantBasicStats is %d",
         FID_ARGS(*table), wantAces, wantBasicStats);
  ColumnFamilyScanRequest request;
  *request.mutable_table() = *table;
  request.set_wantaces(wantAces);
  request.set_wantbasicstats(wantBasicStats);
  const int err = SendAsCaller(this, TableRequest(ColumnFamilyScanProc, "ColumnFamilyScanProc"),
                               *table, &request, resp);
  if (err) {
    GTRACE(Client, ERROR, "ColumnFamilyScan failed, error %s(%lld)", STRERROR(err), err);
  } else {
    GTRACE(Client, DEBUG, "ColumnFamilyScan: success");
    // Older servers send only the families, without their attributes.
    if (resp->cfattrlist().empty()) {
      // Fills in the list that callers read, so they need not care which form the server sent. For
      // two entries in sflist they find two in cfattrlist, each with just its family set and
      // everything else at its default.
      for (const SchemaFamily& family : resp->sflist()) {
        *resp->add_cfattrlist()->mutable_schfamily() = family;
      }
    }
  }
  GTRACE(Client, DEBUG, "-- Exit ListColumnFamily -- table %llu.%llu.%llu", FID_ARGS(*table));
  return err;
}

// Changes a table's attributes, its access rights or both; a null `attr` or `aces` leaves that
// part out of the request. Unlike the changes to families, this one does not refresh the client's
// schema. The caller learns the new version through `schemaVersion`, which may be null and is
// written only on success.
int ClusterClient::ModifyTableAttr(const FidMsg* table, const TableAttr* attr,
                                   const TableAces* aces, bool genUuid, uint64_t* schemaVersion) {
  GTRACE(Client, DEBUG, "-- Enter ModifyTableAttr -- table %llu.%llu.%llu", FID_ARGS(*table));
  AttrModifyRequest request;
  *request.mutable_table() = *table;
  if (attr) *request.mutable_attr() = *attr;
  // Rights without a single entry are treated like null and not sent. One default entry for
  // families is enough: 0 + 1 > 0, and the whole message goes along.
  if (aces && aces->aces_size() + aces->defaultcolumnfamilyaces_size() > 0) {
    *request.mutable_tableaces() = *aces;
  }
  // The field is left unset instead of being sent as false.
  if (genUuid) request.set_genuuid(true);
  AttrModifyResponse reply;
  const int err =
      SendAsCaller(this, TableRequest(AttrModifyProc, "AttrModifyProc"), *table, &request, &reply);
  if (err == 0) {
    GTRACE(Client, DEBUG, "ModifyTableAttr success");
    if (schemaVersion) *schemaVersion = reply.vn();
  } else if (err == EOPNOTSUPP) {
    // Only the log explains this case; the caller gets EOPNOTSUPP unchanged.
    GTRACE(Client, ERROR,
           "ModifyTableAttr failed, cannot change table type, it can be set only at table "
           "creation.\n error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*table));
  } else {
    GTRACE(Client, ERROR, "ModifyTableAttr failed, error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*table));
  }
  GTRACE(Client, DEBUG, "-- Exit ModifyTableAttr -- table %llu.%llu.%llu", FID_ARGS(*table));
  return err;
}

// Asks for attributes and access rights but not for the families, which ListColumnFamily delivers.
// It also has a side effect on the client, described below.
int ClusterClient::GetTableAttr(const FidMsg* table, bool wantUpstreams,
                                GetTableSchemaResponse* resp) {
  GTRACE(Client, DEBUG, "-- Enter GetTableAttr -- table %llu.%llu.%llu", FID_ARGS(*table));
  GetTableSchemaRequest request;
  *request.mutable_table() = *table;
  request.set_wantcfs(false);
  request.set_wantattr(true);
  request.set_wantaces(true);
  request.set_wantupstreams(wantUpstreams);
  const int err = SendAsCaller(this, TableRequest(GetTableSchemaProc, "GetTableSchemaProc", false),
                               *table, &request, resp);
  if (err) {
    GTRACE(Client, ERROR, "GetTableAttr failed for table error %s(%lld) for fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*table));
  } else {
    GTRACE(Client, DEBUG, "GetTableAttr: success");
    // The flag belongs to the client and not to the table, so the latest successful reply decides
    // for all tables. A failed call keeps the earlier value.
    dbStreamsExtendedSupportEnabled_ = resp->dbstreamsextendedsupportenabled();
  }
  GTRACE(Client, DEBUG, "-- Exit GetTableAttr -- table %llu.%llu.%llu", FID_ARGS(*table));
  return err;
}

}  // namespace vorl::fs
