#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/errors.h"
#include "fs/common/rowfmt/cells/parsed_row.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsScan;

int Deliver(std::span<ScannedRow> rows, std::vector<ApiCommonResult*>& results, Inode* inode) {
  const SlowOperation slow;
  const bool isJson = inode->table().json();
  ParsedRow parsed;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (const int err = results[i]->parseScannedRow(rows[i], parsed, isJson)) {
      GTRACE(ApiCommon, ERROR, "Decoder failed for table %s, row # %lld", inode->name(), i);
      return err;
    }
  }
  if (const uint64_t millis = slow.MillisIfSlow()) {
    GTRACE(ApiCommon, ERROR, "Scan() decoding for table %s, numRows %lld, took %lld ms",
           inode->name(), rows.size(), millis);
  }
  return 0;
}

}  // namespace

Scanner* apiCommonGetScanner(ApiCommonScan* scan, Inode* inode, ClusterClient* client) {
  GTRACE(ApiCommon, DEBUG, "-- Enter API GetScanner -- table %s", inode->name());
  auto scanner = std::make_unique<Scanner>();
  RowConstraint constraint;
  if (ApiCommonRowConstraint* const rc = scan->getRowConstraint()) {
    rc->encodeRowConstraintMsg(&constraint, inode->table().json(), inode->table().quibra());
    scan->releaseRowConstraint(rc);
  }
  FilterMsg* const filter = scan->getFilterMsg();
  if (filter) scanner->filter_ = *filter;
  scan->releaseFilterMsg(filter);

  StringRef* const start = scan->getStartKey();
  StringRef* const stop = scan->getStopKey();
  GTRACE(ApiCommon, DEBUG, "GetScanner: table %s, startkeyLen = %lld, stopkeyLen = %lld",
         inode->name(), start->size_, stop->size_);
  if (constraint.has_mintimestamp()) {
    GTRACE(ApiCommon, DEBUG, "GetScanner: minTimestamp = %lld", constraint.mintimestamp());
  }
  if (constraint.has_maxtimestamp()) {
    GTRACE(ApiCommon, DEBUG, "GetScanner: maxTimestamp = %lld", constraint.maxtimestamp());
  }
  const int err = scanner->Init(client, inode, start, stop, constraint, scan->getShouldFlush(),
                                scan->getShouldDecompress());
  scan->releaseStartKey(start);
  scan->releaseStopKey(stop);
  if (err) {
    GTRACE(ApiCommon, ERROR, "Failed to init scanner for table %s, error = %s(%lld)", inode->name(),
           STRERROR(err), err);
    return nullptr;
  }
  GTRACE(ApiCommon, DEBUG, "-- Exit API GetScanner -- table %s, scanner %p", inode->name(),
         scanner.get());
  return scanner.release();
}

int apiCommonScanNext(std::vector<ApiCommonResult*>& results, Inode* inode, Scanner* scanner,
                      int* retRows) {
  GTRACE(ApiCommon, DEBUG, "-- Enter JNI ScanNext -- table %s, rows = %lld, scanner = %lld",
         inode->name(), results.size(), scanner);
  std::span<ScannedRow> rows;
  int err = scanner->Next(results.size(), &rows);
  if (!err) {
    err = Deliver(rows, results, inode);
    // The next call will deliver these rows again, so that no row is skipped.
    if (err) scanner->rowIterator_ -= std::exchange(rows, {}).size();
  } else if (inode->table().json() && std::abs(err) == EINVAL) {
    err = EAGAIN;  // the caller may know the table's families from an old schema
  } else {
    GTRACE(ApiCommon, ERROR, "Scanner failed to get %lld rows error = %lld", results.size(), err);
  }
  *retRows = rows.size();
  GTRACE(ApiCommon, DEBUG,
         "-- Exit API ScanNext -- table %s, rows = %lld, scanner = %lld, error = %lld",
         inode->name(), *retRows, scanner, err);
  return err;
}

}  // namespace vorl::fs
