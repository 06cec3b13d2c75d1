#pragma once

#include "fs/client/fileclient/cc/tableops/c_put.h"

namespace vorl::fs {

// An increment of one row's counters: each cell's `longValue` is an amount. Used by one
// thread at a time.
class VorlCIncrement final : public VorlCMutation, public ApiCommonIncrement {
 public:
  int setRow(const char* rk, size_t rkLen) override;

  void encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) override;
  int getNumColumns() override { return rc.CountCells(); }
  void encodeIncDeltas(IncrementRequest* request) override;
  StringRef* getKey() override { return &rowKey; }
  void releaseKey(StringRef*) override {}
  // Sets `result`, even if a cell has failed.
  int processResponse(IncrementResponse* reply) override;

  StringRef rowKey;  // borrowed
};

}  // namespace vorl::fs
