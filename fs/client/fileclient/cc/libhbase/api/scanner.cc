// Describing scans, and asking for their rows.

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/scan_handle.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::ApiScanner;

using Part = VoduZOOpHandle::Part;

VoduZOScanHandle* ScannerOf(vdb_scanner_t handle) {
  return As<VoduZOScanHandle>(handle, "scanner handle");
}

bool HasStarted(const VoduZOScanHandle* scanner) {
  if (!scanner->scanStarted) return false;
  GTRACE(LibHdfsApi, ERROR, "Cannot modify the scanner object after scan has started.");
  return true;
}

template <class Field>
int32_t SetBytes(VoduZOScanHandle* scanner, Field VorlCScan::* field, const void* bytes,
                 size_t length, const char* what, const char* lengthOf = nullptr) {
  if (!scanner || IsEmpty(bytes, length, what, lengthOf) || HasStarted(scanner)) return EINVAL;
  scanner->vorlScan.*field = Field(Bytes(bytes, length));
  return 0;
}

int32_t SetBound(vdb_scanner_t handle, Part part, StringRef VorlCScan::* field, const byte_t* row,
                 size_t length, const char* what) {
  VoduZOScanHandle* const scanner = ScannerOf(handle);
  // An empty key is refused, too, but the scan may still be sent: the program may want no bound.
  if (length > 0) ToSet(scanner, part);
  const int32_t err = SetBytes(scanner, field, row, length, what);
  return err ? err : scanner->Accept(part);
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_scanner_create(vdb_client_t handle, vdb_scanner_t* scanner) {
  auto* const client = As<VoduZOClientHandle>(handle, "client handle");
  if (!client || IsNull(scanner, "scanner pointer")) return EINVAL;
  *scanner = (new VoduZOScanHandle(client))->opaque();
  return 0;
}

int32_t vdb_scanner_set_table(vdb_scanner_t handle, const char* table, size_t len) {
  VoduZOScanHandle* const scanner = ToSet(ScannerOf(handle), Part::TABLE);
  const int32_t err = SetBytes(scanner, &VorlCScan::tableName, table, len, "table name");
  return err ? err : scanner->Accept(Part::TABLE);
}

int32_t vdb_scanner_set_namespace(vdb_scanner_t scanner, const char* ns, size_t len) {
  return SetBytes(ScannerOf(scanner), &VorlCScan::nsName, ns, len, "namespace", "namespace name");
}

int32_t vdb_scanner_set_start_row(vdb_scanner_t scanner, const byte_t* row, size_t len) {
  return SetBound(scanner, Part::ROW, &VorlCScan::startKey, row, len, "start row");
}

int32_t vdb_scanner_set_end_row(vdb_scanner_t scanner, const byte_t* row, size_t len) {
  return SetBound(scanner, Part::END_ROW, &VorlCScan::stopKey, row, len, "stop row");
}

int32_t vdb_scanner_set_num_versions(vdb_scanner_t handle, uint32_t n) {
  auto* const scanner = ScannerOf(handle);
  if (!scanner || HasStarted(scanner)) return EINVAL;
  scanner->vorlScan.rowConstraint.numVersions = n;
  return 0;
}

int32_t vdb_scanner_set_num_max_rows(vdb_scanner_t handle, uint32_t n) {
  auto* const scanner = ScannerOf(handle);
  if (!scanner || HasStarted(scanner)) return EINVAL;
  scanner->vorlScan.maxRows = n;
  return 0;
}

int32_t vdb_scanner_set_timestamp(vdb_scanner_t handle, int64_t ts) {
  if (!ToSet(ScannerOf(handle), Part::TIME) || IsNoSingleTimestamp(ts)) return EINVAL;
  return vdb_scanner_set_timerange(handle, ts, ts + 1);
}

int32_t vdb_scanner_set_timerange(vdb_scanner_t handle, int64_t min, int64_t max) {
  auto* const scanner = ToSet(ScannerOf(handle), Part::TIME);
  if (!scanner || IsNegative(min, "min timestamp") || IsNegative(max, "max timestamp")) {
    return EINVAL;
  }
  if (max <= min) {
    GTRACE(LibHdfsApi, ERROR, "max timestamp cannot be <= min timestamp");
    return EINVAL;
  }
  if (HasStarted(scanner)) return EINVAL;
  scanner->vorlScan.rowConstraint.minStamp = min;
  scanner->vorlScan.rowConstraint.maxStamp = max;
  return scanner->Accept(Part::TIME);
}

int32_t vdb_scanner_add_column(vdb_scanner_t handle, const byte_t* family, size_t family_len,
                               const byte_t* qualifier, size_t qual_len) {
  auto* const scanner = ToSet(ScannerOf(handle), Part::COLUMN);
  if (!scanner || IsNull(family, "family") || IsTooLong(family, family_len, "family") ||
      IsTooLong(qualifier, qual_len, "qualifier") || HasStarted(scanner)) {
    return EINVAL;
  }
  AddColumnToRead(&scanner->vorlScan.rowConstraint, family, family_len, qualifier, qual_len);
  return scanner->Accept(Part::COLUMN);
}

int32_t vdb_scanner_set_filter(vdb_scanner_t handle, const byte_t* filter, int32_t len) {
  auto* const scanner = ScannerOf(handle);
  if (!scanner || HasStarted(scanner)) return EINVAL;
  if ((scanner->vorlScan.filtSer = ParseFilter(filter, len))) return 0;
  GTRACE(LibHdfsApi, ERROR, "Could not serialize filter string");
  return EINVAL;
}

int32_t vdb_scanner_next(vdb_scanner_t handle, hb_scanner_cb cb, void* extra) {
  if (IsNoCallback(cb)) return EINVAL;
  auto* const scanner = ScannerOf(handle);
  if (const int err = scanner ? scanner->Next(cb, extra) : EINVAL) {
    CallBack(cb, err, handle, nullptr, 0, extra);
  }
  return 0;
}

int32_t vdb_scanner_destroy(vdb_scanner_t handle, hb_scanner_destroy_cb cb, void* extra) {
  auto* const scanner = ScannerOf(handle);
  return Report(scanner ? scanner->Destroy(cb, extra) : EINVAL, cb, handle, extra);
}

}  // namespace vorl::bodies
