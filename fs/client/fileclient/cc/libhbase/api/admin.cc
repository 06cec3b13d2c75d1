// Tables and their families.

#include <cstdlib>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/libhbase/admin_handle.h"
#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/common/errors.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::ApiAdmin;

constexpr int TableMode = 0644;
constexpr int DefaultAudit = -1;

using Connection = VoduZOConnectionHandle;
using ChangeOfFamily = decltype(apiCommonCreateColumnFamily);

// What a vdb_columndesc points to. It is a local record: the setters change schFamily here, and a
// create, add or modify call later passes it on with the family's name.
struct VoduZOColDescHandle final : HandleOfType<VDB_HANDLE_TYPE::COLDESC> {
  std::string familyName;
  ColumnFamilyAttr schFamily;
};

VoduZOColDescHandle* DescriptorOf(vdb_columndesc handle) {
  return As<VoduZOColDescHandle>(handle, "column descriptor handle");
}

// Value is deduced from the setter alone, as type_identity_t keeps the argument out of the
// deduction. So an int32_t can be given to a setter of a wider type and is converted at the call.
template <class Value>
int32_t SetInFamily(vdb_columndesc handle, void (SchemaFamily::*set)(Value),
                    std::type_identity_t<Value> value) {
  auto* const descriptor = DescriptorOf(handle);
  if (!descriptor) return EINVAL;
  (descriptor->schFamily.mutable_schfamily()->*set)(value);
  return 0;
}

// Runs work(connection, path) as the connection's user, and answers its code as a positive number.
template <class Work>
int32_t WithTable(vdb_admin_t handle, const char* tableName, Work work) {
  auto* const admin = As<VoduZOAdminHandle>(handle, "admin handle");
  if (!admin || IsNull(tableName, "tableName")) return EINVAL;
  // Freed when WithTable() returns, so work must not keep the pointer.
  const std::unique_ptr<char[]> path = TablePathOf(tableName);
  if (!path) return EINVAL;
  // Stays in scope until work has returned, so that the whole call runs as that user. If it
  // reports an error, work is not run.
  const ConnectionUser user(*admin->vdbConn);
  // A negative code from work changes its sign here: -2 becomes 2, and 0 stays 0.
  return user.error() ? user.error() : std::abs(work(*admin->vdbConn, path.get()));
}

int SetEnabled(vdb_admin_t admin, const char* tableName, bool enabled) {
  return WithTable(admin, tableName, [&](Connection& connection, const char* path) {
    const int err = connection.setTableEnabled(path, enabled);
    if (err && enabled) {
      GTRACE(LibHdfsApi, ERROR, "Could not enable table %s: %s(%d)", tableName, STRERROR(err), err);
    } else if (err) {
      GTRACE(LibHdfsApi, ERROR, "Could not disable table %s: %s(%d)", tableName, STRERROR(err),
             err);
    }
    return err;
  });
}

// Takes the table by its id, so it serves both a table that was just created and one that was
// opened by path. The create and modify functions share one signature, so either can be the
// change.
int ChangeFamily(ChangeOfFamily* change, ClusterClient* client, const FidMsg& table,
                 const char* tableName, const VoduZOColDescHandle& family) {
  const int err = change(client, &table, family.familyName.c_str(), &family.schFamily);
  if (err) {
    GTRACE(LibHdfsApi, ERROR, "Failed to create column family on table %s, err: %s%lld)", tableName,
           STRERROR(err), err);
  }
  return err;
}

int32_t OpenAndChangeFamily(ChangeOfFamily* change, vdb_admin_t admin, const char* tableName,
                            vdb_columndesc descriptor) {
  return WithTable(admin, tableName, [&](Connection& connection, const char* path) {
    // Checked before the path is expired or the table opened, so a bad descriptor has no effect on
    // either.
    const VoduZOColDescHandle* const family = DescriptorOf(descriptor);
    if (!family) return EINVAL;
    connection.expireTable(path);
    int err = 0;
    // The open provides the table's id, which ChangeFamily() takes in place of a path.
    const BorrowedTable table(apiCommonOpenTable(connection.clusterClient, path, nullptr, &err));
    if (!table) {
      GTRACE(LibHdfsApi, ERROR, "Could not open table %s. err = %s(%lld)", path, STRERROR(err),
             err);
      return err;
    }
    return ChangeFamily(change, connection.clusterClient, table->fid().ToMsg(), tableName, *family);
  });
}

// Creates the table and then its families one by one, and stops at the first failure without
// undoing earlier steps. With three families of which the second fails, the table and the first
// family stay, the third is not tried, and the second's code is the answer.
int CreateTable(Connection& connection, const char* path, const char* tableName,
                std::span<const vdb_columndesc> families) {
  // Looks at every descriptor beforehand, so that a bad one is refused before the table is
  // created. The loop below can then dereference DescriptorOf() without a test.
  for (const vdb_columndesc family : families) {
    if (!DescriptorOf(family)) return EINVAL;
  }
  ClusterClient* const client = connection.clusterClient;
  FidMsg table;
  int err = apiCommonCreateTable(client, path, &table, nullptr, TableMode, nullptr, nullptr,
                                 nullptr, 0, DefaultAudit);
  // The connection may still have another table open that was at this path before.
  connection.expireTable(path);
  if (err) GTRACE(LibHdfsApi, ERROR, "CreateTable failed with error: %s(%lld)", STRERROR(err), err);
  for (size_t i = 0; !err && i < families.size(); ++i) {
    err = ChangeFamily(apiCommonCreateColumnFamily, client, table, tableName,
                       *DescriptorOf(families[i]));
  }
  return err;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_admin_create(vdb_connection_t handle, vdb_admin_t* admin_ptr) {
  auto* const connection = As<Connection>(handle, "connection handle");
  if (!connection || IsNull(admin_ptr, "admin pointer")) return EINVAL;
  // Comes before the admin is made, so a failure leaves nothing to free and *admin_ptr untouched.
  if (const int err = VorlThreadPool::Init()) return err;  // without workers no callback would come
  *admin_ptr = (new VoduZOAdminHandle(connection))->opaque();
  return 0;
}

int32_t vdb_admin_destroy(vdb_admin_t handle, hb_admin_disconnection_cb cb, void* userContext) {
  auto* const admin = As<VoduZOAdminHandle>(handle, "admin handle");
  // If Destroy() succeeds, the callback comes from doWork(), so Report() calls it only for a
  // failure and then answers 0. Without a callback, the code itself is the answer.
  return Report(admin ? admin->Destroy(cb, userContext) : EINVAL, cb, handle, userContext);
}

int32_t vdb_admin_table_exists(vdb_admin_t admin, const char*, const char* tableName) {
  return WithTable(admin, tableName, [](Connection& connection, const char* path) {
    return lookupattr(connection.clusterClient, path, /*needSlashVorl=*/false);
  });
}

int32_t vdb_admin_table_delete(vdb_admin_t admin, const char*, const char* tableName) {
  return WithTable(admin, tableName, [](Connection& connection, const char* path) {
    connection.expireTable(path);
    apiCommonForgetDirectory(connection.clusterClient, path);
    return vorl::fs::remove(connection.clusterClient, path, /*recursive=*/false);
  });
}

int32_t vdb_admin_table_enabled(vdb_admin_t admin, const char*, const char* tableName) {
  // Starts as true so that a failure before the check, such as a null tableName, is answered with
  // its own code. HB_ERROR_TABLE_DISABLED is answered only if the check has set this to false.
  bool enabled = true;
  const int err = WithTable(admin, tableName, [&](Connection& connection, const char* path) {
    const int failure = connection.isTableEnabled(path, &enabled);
    if (failure) {
      GTRACE(LibHdfsApi, ERROR, "Could not check if table %s is enabled: %s(%d)", tableName,
             STRERROR(failure), failure);
    }
    return failure;
  });
  return enabled ? err : HB_ERROR_TABLE_DISABLED;
}

int32_t vdb_admin_table_enable(vdb_admin_t admin, const char*, const char* tableName) {
  return SetEnabled(admin, tableName, true);
}

int32_t vdb_admin_table_disable(vdb_admin_t admin, const char*, const char* tableName) {
  return SetEnabled(admin, tableName, false);
}

int32_t vdb_admin_table_create(vdb_admin_t admin, const char*, const char* tableName,
                               const vdb_columndesc* families, size_t numFamilies) {
  return WithTable(admin, tableName, [&](Connection& connection, const char* path) {
    // A table may be created with no families, even with a null array, so the array is looked at
    // only if the count is above 0.
    if (numFamilies > 0 && IsEmpty(families, numFamilies, "column descriptor array")) {
      return EINVAL;
    }
    return CreateTable(connection, path, tableName, {families, numFamilies});
  });
}

int32_t vdb_admin_table_add_column_family(vdb_admin_t admin, const char*, const char* tableName,
                                          vdb_columndesc family) {
  return OpenAndChangeFamily(apiCommonCreateColumnFamily, admin, tableName, family);
}

int32_t vdb_admin_table_modify_column_family(vdb_admin_t admin, const char*, const char* tableName,
                                             vdb_columndesc family) {
  return OpenAndChangeFamily(apiCommonModifyColumnFamily, admin, tableName, family);
}

// Name() cuts the family at its first NUL: the four bytes c, f, NUL, x give the family cf. The
// handle is given out last, and until then the unique_ptr frees the descriptor if copying the name
// throws.
int32_t vdb_coldesc_create(const byte_t* family, size_t family_len, vdb_columndesc* col_desc) {
  if (IsEmpty(family, family_len, "family name") ||
      IsNull(col_desc, "column descriptor handle pointer")) {
    return EINVAL;
  }
  auto descriptor = std::make_unique<VoduZOColDescHandle>();
  descriptor->familyName = Name(family, family_len);
  *col_desc = descriptor.release()->opaque();
  return 0;
}

// Unlike a get, a descriptor has no pending mark, so the program may free it only once the calls
// that read it have returned.
int32_t vdb_coldesc_destroy(vdb_columndesc handle) {
  auto* const descriptor = DescriptorOf(handle);
  if (!descriptor) return EINVAL;
  delete descriptor;
  return 0;
}

int32_t vdb_coldesc_set_maxversions(vdb_columndesc descriptor, int32_t max_versions) {
  return SetInFamily(descriptor, &SchemaFamily::set_maxversions, max_versions);
}

int32_t vdb_coldesc_set_minversions(vdb_columndesc descriptor, int32_t min_versions) {
  return SetInFamily(descriptor, &SchemaFamily::set_minversions, min_versions);
}

int32_t vdb_coldesc_set_ttl(vdb_columndesc descriptor, int32_t ttl) {
  // Widened to 64 bits before the multiplication: a ttl of 3000000 gives 3000000000, which is
  // above INT32_MAX.
  return SetInFamily(descriptor, &SchemaFamily::set_ttl, int64_t{1000} * ttl);
}

int32_t vdb_coldesc_set_inmemory(vdb_columndesc descriptor, int32_t in_memory) {
  return SetInFamily(descriptor, &SchemaFamily::set_inmemory, in_memory != 0);
}

}  // namespace vorl::bodies
