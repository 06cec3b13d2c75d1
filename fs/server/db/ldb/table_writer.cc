/*
 * Hands out the two parts of a finished table, first the index, then the data right behind it.
 * Init must come first. The first GetNextWriteRegion also fills the caller's index handle, and the
 * second sets writeDone.
 */
#include "fs/server/db/ldb/table_writer.h"

#include "fs/common/trace/trace.h"
#include "fs/proto/common.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LdbTableWriter;

}  // namespace

void LDBTableWriter::Init(LDBTableBuilder* table, const FidMsg* fid, uint64_t offset,
                          BlockHandle* idxHandle) {
  VORL_ASSERT(table->finished_);
  tableBuilder_ = table;
  fid_ = fid;
  offset_ = offset;
  idxHandle_ = idxHandle;
  state_ = nextState_ = StateGetIndexBlock;
}

void LDBTableWriter::GetNextWriteRegion(SpillWriteRegion* r) {
  // state_ catches up with nextState_ only here, so GetState names the region that was handed out
  // last.
  state_ = nextState_;
  const bool isIndex = state_ == StateGetIndexBlock;
  FixedIOVWriter& bytes = isIndex ? tableBuilder_->idxFiov_ : tableBuilder_->dataFiov_;
  const uint32_t indexLength = tableBuilder_->GetLDBIndexLength();
  r->Init(offset_, bytes.CurrentOffset(), bytes.vecs(), bytes.NVecsUsed());
  if (isIndex) {
    *idxHandle_ = {static_cast<uint32_t>(offset_), indexLength};
    // The region above already has the old offset. An index of 20 bytes at 12 puts the data at 32.
    offset_ += indexLength;
    nextState_ = StateGetDataBlock;
    GTRACE(Global, DEBUG, "Write Idx Block handle on %u.%u.%u as %u-%u", fid_->cid(), fid_->cinum(),
           fid_->uniq(), 0, indexLength);
  } else {
    r->writeDone = true;
    GTRACE(Global, DEBUG, "Write Data Block handle on %u.%u.%u as %u-%u", fid_->cid(),
           fid_->cinum(), fid_->uniq(), indexLength, indexLength);
  }
}

const char* LDBTableWriter::GetState() const {
  return state_ == StateGetIndexBlock ? "StateGetIndexBlock" : "StateGetDataBlock";
}

}  // namespace vorl::fs
