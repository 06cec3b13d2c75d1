// A spill's file: how it is written, and what an import says about it.

#include <algorithm>
#include <span>
#include <utility>

#include "fs/client/fileclient/cc/bulkload/load_spill.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::BulkloadSpillFile;
constexpr size_t ChunksInWrite = (1 << 20) / SpillBlockSize;

// Counts the blocks that the regions of a file touch. Regions that adjoin and are compressed alike
// share the block in which they meet.
class BlockCounter {
 public:
  void Add(const SpillWriteRegion& r) {
    const int compression = r.canCompress ? r.compressorType : -1;
    const bool goesOn = r.offset == end_ && compression == compression_;
    const uint64_t first = goesOn ? BlocksUpTo(end_) : r.offset / SpillBlockSize;
    end_ = r.offset + r.len;
    compression_ = compression;
    blocks_ += BlocksUpTo(end_) - first;
  }
  uint32_t blocks() const { return blocks_; }

 private:
  static uint64_t BlocksUpTo(uint64_t end) { return (end + SpillBlockSize - 1) / SpillBlockSize; }

  uint64_t end_ = UINT64_MAX;
  int compression_ = -1;
  uint32_t blocks_ = 0;
};

}  // namespace

int BulkLoadSpill::WriteToFile() {
  FlushFile();  // closes an earlier file, which the server removes by itself
  bool createNewSpill;
  int err = spillWriter_.Init(&spill_, &familyInfoBuilder_, {.uuid = StringRef(loader_->uuid())},
                              &createNewSpill);
  if (!err) err = CreateFile();
  if (!err) err = WriteRegions();
  spillWriter_.FreeMem();
  if (err) return err;

  loader_->client()->FlushBuffersNoWait(spillInode_);  // if this fails, FlushFile tells
  GTRACE(BulkLoadClient, DEBUG,
         "Successfully completed write to spillfile with spillfid %llu.%llu.%llu tabletfid "
         "%llu.%llu.%llu numLogicalBlocks %lu",
         FID_ARGS(spillFid_), FID_ARGS(tabletFid_), totalNumLogicalBlocks_);
  return 0;
}

int BulkLoadSpill::CreateFile() {
  if (const int err = loader_->GetSavedError()) return err;
  ClusterClient* const client = loader_->client();
  const FidMsg table = table_->primaryFid().ToMsg();
  CredentialsMsg creds;
  if (const int err = client->AddCredentials(&creds)) return err;
  FidMsg file;
  const uint64_t start = Clock::Get().SteadyMillis();
  if (const int err = client->CreateDanglingWithTimeout(tabletFid_.cid(), &table, FTRegular,
                                                        FSTRegSpill, &creds, &file)) {
    GTRACE(BulkLoadClient, ERROR,
           "Failed to create dangling spill with error %s(%lld) for tablet fid %llu.%llu.%llu, "
           "incr=%lld",
           STRERROR(err), err, FID_ARGS(tabletFid_), 0);
    return err;
  }
  ++loader_->stats().numCreates;
  loader_->stats().totalCreateTimeMillis += Clock::Get().SteadyMillis() - start;
  spillFid_ = file;
  spillWriter_.UpdateSpillFid(&file);

  int err = EINVAL;
  spillInode_ = client->OpenFidWithParams(&file, nullptr, 0, /*chunkSize=*/0, /*fileSize=*/0, &err);
  if (spillInode_) {
    spillInode_->writes()->isOfLoad = true;
    spillInode_->writes()->needsWireSecurity = table_->PlainAttrs().wireSecurityEnabled;
    return 0;
  }
  GTRACE(BulkLoadClient, ERROR,
         "Failed to open dangling spill with error %s(%lld) for spillfid %llu.%llu.%llu tabletfid "
         "%llu.%llu.%llu",
         STRERROR(err), err, FID_ARGS(spillFid_), FID_ARGS(tabletFid_));
  return err;
}

int BulkLoadSpill::WriteRegions() {
  totalNumLogicalBlocks_ = 0;
  BlockCounter counter;
  for (SpillWriteRegion r; !r.writeDone;) {
    if (const int err = spillWriter_.GetNextWriteRegion(&r)) return err;
    GTRACE(BulkLoadClient, DEBUG, "Spill state %s len=%lld off=%lld flush=%lld",
           spillWriter_.GetState(), r.len, r.offset, r.needFlush);
    if (r.len > 0) {
      counter.Add(r);
      GTRACE(BulkLoadClient, DEBUG,
             "Writing to FID %llu.%llu.%llu offset %u, len %u, numiov %u, numLogicalBlocks %u %d",
             FID_ARGS(spillFid_), r.offset, r.len, r.numIov, counter.blocks(), r.canCompress);
      if (const int err = Write(r)) return err;
    }
    if (!r.needFlush) continue;
    const uint32_t blocks = std::exchange(counter, {}).blocks();
    GTRACE(BulkLoadClient, DEBUG, "Writing to FID %llu.%llu.%llu updating numLogicalBlocks %u",
           FID_ARGS(spillFid_), blocks);
    spillWriter_.AddSpillUsageNumBlocks(0, blocks);
    totalNumLogicalBlocks_ += blocks;
  }
  return 0;
}

// Writes the region in pieces, and ends between two of them if the load has failed.
int BulkLoadSpill::Write(const SpillWriteRegion& r) {
  uint64_t offset = r.offset;
  for (std::span<const iovec> rest(r.iovs, r.numIov); !rest.empty();) {
    if (const int err = loader_->GetSavedError()) return err;
    const std::span<const iovec> chunks = rest.first(std::min(rest.size(), ChunksInWrite));
    rest = rest.subspan(chunks.size());
    int length = 0;
    for (const iovec& chunk : chunks) length += chunk.iov_len;
    const WriteCompression compression = {r.canCompress, r.compressorType, r.markCompressFailed};
    const int written = loader_->client()->WriteBuffered(
        spillInode_, offset, length, chunks.size(), chunks.data(), {.compression = compression});
    if (written < 0) {
      GTRACE(BulkLoadClient, ERROR,
             "Failed to write to spillfile with error %s(%lld) for spillfid %llu.%llu.%llu "
             "tabletfid %llu.%llu.%llu",
             STRERROR(written), -written, FID_ARGS(spillFid_), FID_ARGS(tabletFid_));
      return -written;
    }
    offset += length;
  }
  return 0;
}

int BulkLoadSpill::FlushFile() {
  if (!spillInode_) return 0;
  const int err = loader_->client()->Close(std::exchange(spillInode_, nullptr), /*flush=*/true);
  if (err) {
    GTRACE(BulkLoadClient, ERROR,
           "Failed to flush/close spillfile with error %s(%lld) for spillfid %llu.%llu.%llu "
           "tabletfid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(spillFid_), FID_ARGS(tabletFid_));
  }
  return err;
}

void BulkLoadSpill::AddSpillImportInfo(ImportSegment* segment) const {
  *segment->mutable_smentry() = spillWriter_.GetSpillMapEntry();
  segment->mutable_smentry()->set_smesize(spillWriter_.GetSpillHeaderSmeSize());
  segment->set_numlogicalblocks(totalNumLogicalBlocks_);
  segment->set_startkey(FirstKey().ToString());
  segment->set_endkey(LastKey().ToString());
  if (isFirstSpill_) segment->set_isfirstsegment(true);
}

void BulkLoadSpill::AddBucketImportInfo(ImportBucketRequest* request) const {
  spillFid_.CopyTo(request->mutable_bucketfid());
  request->set_numlogicalblocks(totalNumLogicalBlocks_);
  request->set_startkey(FirstKey().ToString());
  request->set_endkey(LastKey().ToString());
}

}  // namespace vorl::fs
