#pragma once

#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/tableops/c_get.h"

namespace vorl::fs {

// A range of rows to be read for a C caller. Used by one thread at a time.
class VorlCScan final : public ApiCommonScan {
 public:
  VorlCScan() { rowConstraint.setMaxVersions = true; }

  ApiCommonRowConstraint* getRowConstraint() override { return &rowConstraint; }
  void releaseRowConstraint(ApiCommonRowConstraint*) override {}
  FilterMsg* getFilterMsg() override { return filtSer ? filtSer->getFilterMsg() : nullptr; }
  void releaseFilterMsg(FilterMsg* filterMsg) override {
    if (filterMsg) filtSer->releaseFilterMsg();
  }
  StringRef* getStartKey() override { return &startKey; }
  StringRef* getStopKey() override { return &stopKey; }
  void releaseStartKey(StringRef*) override {}
  void releaseStopKey(StringRef*) override {}
  bool getShouldFlush() override { return true; }
  bool getShouldDecompress() override { return false; }

  std::string_view tableName;  // these four are borrowed
  std::string_view nsName;
  StringRef startKey;
  StringRef stopKey;
  VorlCRowConstraint rowConstraint;
  uint32_t maxRows = 32768;                   // in one batch
  std::unique_ptr<FilterSerializer> filtSer;  // a parsed filter, or null
  VorlCResult::FamilyNames familyIdMap;
};

}  // namespace vorl::fs
