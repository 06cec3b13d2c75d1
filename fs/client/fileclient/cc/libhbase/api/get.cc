// Building and sending gets.

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/get_handle.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::ApiGet;

using Part = VoduZOOpHandle::Part;

// Answers the base type so that SendRowOp() can take it as its `find`. As() has checked the kind,
// so the casts below back to VoduZOGetHandle hold, and null stays null.
RowOpHandle* HandleOf(vdb_get_t handle) {
  return As<VoduZOGetHandle>(handle, "get handle");
}

VoduZOGetHandle* ToSet(vdb_get_t handle, Part part) {
  return ToSet(static_cast<VoduZOGetHandle*>(HandleOf(handle)), part);
}

// For the settings that aren't tracked as a Part: namespace, filter and number of versions. These
// go without BeginSetting() and Accept().
VorlCGet* GetOf(vdb_get_t handle) {
  auto* const get = static_cast<VoduZOGetHandle*>(HandleOf(handle));
  return get ? &get->vorlGet : nullptr;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_get_create(const byte_t* rk, size_t rk_len, vdb_get_t* get_ptr) {
  if (IsNull(get_ptr, "get pointer") || IsEmpty(rk, rk_len, "row key")) return EINVAL;
  *get_ptr = (new VoduZOGetHandle(Bytes(rk, rk_len)))->opaque();
  return 0;
}

// Shows the order that the setters of a Part keep: ToSet() begins the part even if an argument is
// then refused, and Accept() is reached only once the value is stored.
int32_t vdb_get_set_table(vdb_get_t handle, const char* tableName, size_t tableLen) {
  VoduZOGetHandle* const get = ToSet(handle, Part::TABLE);
  if (!get || IsEmpty(tableName, tableLen, "table name")) return EINVAL;
  get->vorlGet.tableName = {tableName, tableLen};
  return get->Accept(Part::TABLE);
}

int32_t vdb_get_set_namespace(vdb_get_t handle, const char* nameSpace, size_t nameSpaceLen) {
  VorlCGet* const get = GetOf(handle);
  if (!get || IsEmpty(nameSpace, nameSpaceLen, "namespace")) return EINVAL;
  get->nsName = {nameSpace, nameSpaceLen};
  return 0;
}

int32_t vdb_get_set_row(vdb_get_t handle, const byte_t* rowKey, size_t rowKeyLen) {
  VoduZOGetHandle* const get = ToSet(handle, Part::ROW);
  if (!get || IsEmpty(rowKey, rowKeyLen, "row key")) return EINVAL;
  get->vorlGet.rowKey = StringRef(Bytes(rowKey, rowKeyLen));
  return get->Accept(Part::ROW);
}

int32_t vdb_get_add_column(vdb_get_t handle, const char* family, size_t familyLen,
                           const byte_t* qualifier, size_t qualLen) {
  VoduZOGetHandle* const get = ToSet(handle, Part::COLUMN);
  // The qualifier is optional: null passes this check with any length, and AddColumnToRead() then
  // adds it as empty.
  if (!get || IsEmpty(family, familyLen, "family") || IsTooLong(qualifier, qualLen, "qualifier")) {
    return EINVAL;
  }
  AddColumnToRead(&get->rc(), family, familyLen, qualifier, qualLen);
  return get->Accept(Part::COLUMN);
}

int32_t vdb_get_set_filter(vdb_get_t handle, const byte_t* filter, int32_t filterLen) {
  VorlCGet* const get = GetOf(handle);
  if (!get) return EINVAL;
  // The result is stored even if it is null, so a text that can't be parsed also drops a filter
  // that was set before.
  if ((get->filtSer = ParseFilter(filter, filterLen))) return 0;
  // A negative length is logged as (nil) because it would turn into a huge size in Bytes().
  GTRACE(LibHdfsApi, ERROR, "Could not serialize filter string: %s",
         filter && filterLen >= 0 ? Bytes(filter, filterLen) : "(nil)");
  return EINVAL;
}

int32_t vdb_get_set_num_versions(vdb_get_t handle, int32_t numVersions) {
  VorlCGet* const get = GetOf(handle);
  if (!get) return EINVAL;
  get->rc.numVersions = numVersions;
  return 0;
}

int32_t vdb_get_set_timestamp(vdb_get_t handle, int64_t ts) {
  if (!ToSet(handle, Part::TIME) || IsNoSingleTimestamp(ts)) return EINVAL;
  // The upper bound lies one past the time asked for: 5 becomes the range from 5 to 6. INT64_MAX
  // was refused above, so the addition can't overflow.
  return vdb_get_set_timerange(handle, ts, ts + 1);
}

int32_t vdb_get_set_timerange(vdb_get_t handle, int64_t min_ts, int64_t max_ts) {
  VoduZOGetHandle* const get = ToSet(handle, Part::TIME);
  // Both bounds are checked before either is stored, so a refused call keeps the old range.
  if (!get || IsNegative(min_ts) || IsNegative(max_ts)) return EINVAL;
  get->vorlGet.rc.minStamp = min_ts;
  get->vorlGet.rc.maxStamp = max_ts;
  return get->Accept(Part::TIME);
}

int32_t vdb_get_send(vdb_client_t client, vdb_get_t get, hb_get_cb cb, void* userContext) {
  return SendRowOp(client, get, HandleOf, cb, userContext);
}

int32_t vdb_get_destroy(vdb_get_t get) {
  return DestroyIfIdle(HandleOf(get));
}

}  // namespace vorl::bodies
