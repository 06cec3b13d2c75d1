#pragma once

#include <cstdint>

#include "fs/server/db/ldb/table_builder.h"
#include "fs/server/db/spill_format.h"

namespace vorl::fs {

class FidMsg;

// Hands out a finished table as two regions, which point into it.
class LDBTableWriter {
 public:
  enum LDBTableWriterState { StateGetIndexBlock, StateGetDataBlock };

  // The table will lie at `offset` in the file `fid`. `idxHandle` receives the place of its index
  // block. `table`, `fid` and `idxHandle` have to outlive this object.
  void Init(LDBTableBuilder* table, const FidMsg* fid, uint64_t offset, BlockHandle* idxHandle);
  void GetNextWriteRegion(SpillWriteRegion* r);
  const char* GetState() const;

 private:
  LDBTableBuilder* tableBuilder_ = nullptr;
  LDBTableWriterState state_ = StateGetIndexBlock;
  LDBTableWriterState nextState_ = StateGetIndexBlock;
  uint64_t offset_ = 0;
  const FidMsg* fid_ = nullptr;
  BlockHandle* idxHandle_ = nullptr;
};

}  // namespace vorl::fs
