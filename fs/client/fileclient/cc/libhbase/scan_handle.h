#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/tableops/c_scan.h"

namespace vorl::fs {

class Scanner;

// A scan. Its client counts each hb_scanner_next() as an operation, and hb_scanner_destroy() as
// another one.
class VoduZOScanHandle final : public VoduZOOpHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::SCAN); }

  explicit VoduZOScanHandle(VoduZOClientHandle* client);
  ~VoduZOScanHandle() override;

  // Both answer 0, or the code that the caller must report.
  int Next(hb_scanner_cb callback, void* context);
  int Destroy(hb_scanner_destroy_cb callback, void* context);

  bool IsScan() const override { return !queuesBehind_; }
  ServerName Server() override;
  void doWork() override;

  VorlCScan vorlScan;
  std::atomic<bool> scanStarted{false};

 private:
  int Start();
  int StartAndEnqueue();
  int Enqueue();
  int ReadBatch(std::vector<hb_result_t>* batch);
  int TakeBatch(std::vector<hb_result_t>* batch);
  bool BeginAnew();
  int FillRows(int* count);
  void CallBackWithBatch();
  void destroy();

  const std::shared_ptr<VoduZOClientHandle> vdbClient;
  // The next two are set once the scan has begun. The scanner doesn't pin its table, so the scanner
  // must be deleted first.
  CachedTable vdbInode;
  std::unique_ptr<Scanner> scanner;
  std::vector<std::unique_ptr<VorlCResult>> rows_;  // null where a row was handed out
  std::string lastKey_;                             // of the last row that was handed out
  int failure_ = 0;                                 // an error that has lost rows: the scan's end
  uint64_t schemaVersion_ = 0;  // of the schema from which the families have their ids
  bool beganAnew_ = false;
  // The scan is queued behind other operations, in their pool, and goes on to its own one from
  // there. A program that scans right behind its puts expects to find them.
  bool queuesBehind_ = false;

  hb_scanner_cb scanNextCb = nullptr;  // null if the scan is queued to be destroyed
  hb_scanner_destroy_cb scanDestroyCb = nullptr;
  void* userContext = nullptr;
};

}  // namespace vorl::fs
