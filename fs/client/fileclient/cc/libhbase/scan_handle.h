#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/client/fileclient/cc/tableops/c_scan.h"

namespace vorl::fs {

class Scanner;

// A scan. Each next is one operation of its client, and its destruction one more.
class VoduZOScanHandle final : public VoduZOOpHandle {
 public:
  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::SCAN); }

  explicit VoduZOScanHandle(VoduZOClientHandle* client);
  ~VoduZOScanHandle() override;

  // Both answer 0, or the code that the caller is to report.
  int Next(hb_scanner_cb callback, void* context);
  int Destroy(hb_scanner_destroy_cb callback, void* context);

  ServerName Server() override;
  void doWork() override;

  VorlCScan vorlScan;
  std::atomic<bool> scanStarted{false};

 private:
  int Start();
  int StartAndEnqueue();
  int ReadBatch(std::vector<hb_result_t>* batch);
  int TakeBatch(std::vector<hb_result_t>* batch);
  bool BeginAnew();
  int FillRows(int* count);
  void CallBackWithBatch();
  void destroy();

  const std::shared_ptr<VoduZOClientHandle> vdbClient;
  // From the start on. The scanner doesn't pin its table, so it goes first.
  CachedTable vdbInode;
  std::unique_ptr<Scanner> scanner;
  std::vector<std::unique_ptr<VorlCResult>> rows_;  // null where one was handed out
  std::string lastKey_;                             // that was handed out
  int failure_ = 0;                                 // that has cost rows, and so ends the scan
  uint64_t schemaVersion_ = 0;                      // by which its families have their ids
  bool beganAnew_ = false;

  hb_scanner_cb scanNextCb = nullptr;  // null: it is queued to be destroyed
  hb_scanner_destroy_cb scanDestroyCb = nullptr;
  void* userContext = nullptr;
};

}  // namespace vorl::fs
