// Files of a process that is short of memory.

#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/scarce_memory_testing.h"

namespace vorl::fs {
namespace {

TEST(WriteMemory, AFailedLookUpOfAChunkHoldsUpNobody) {
  WriteRig rig({});
  Inode* const inode = rig.Make("/file");
  const auto find = [&](bool isUpdate) {
    return CodeOf([&] {
      FidMsg fid;
      return rig.client_->fidmap_->GetFidForOffset(rig.client_.get(), inode, inode->chunkSize(),
                                                   isUpdate, &fid, nullptr, nullptr);
    });
  };
  IN_SCARCITY(find(!Fidmap::IsUpdate));
  IN_SCARCITY(find(Fidmap::IsUpdate));
  EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), 0);
}

TEST(WriteMemory, ABufferThatCantBeEncryptedFails) {
  WriteRig rig({.secure = true, .serverKey = std::string(32, 0x6b)});
  configuredLocalIO = false;
  const std::string bytes = Noise(20 * K);
  for (const bool flushInline : {false, true}) {
    SCOPED_TRACE(flushInline ? "on the writer's thread" : "on the pool");
    Inode* const inode = rig.Make(flushInline ? "/inline" : "/buffered", {.wireSecurity = true});
    EXPECT_EQ(rig.Write(inode, 0, bytes), 0);
    FreeSparePages();
    unaffordable = BlockSize;
    const int err = flushInline ? rig.Write(inode, 0, bytes, true) : 0;
    const int flushErr = rig.Flush(inode);
    unaffordable = SIZE_MAX;
    EXPECT_EQ(err ? err : flushErr, ENOMEM);
    EXPECT_EQ(rig.client_->Close(inode, /*flush=*/true), ENOMEM);

    Inode* const again = rig.Open(flushInline ? "/inline" : "/buffered");
    EXPECT_EQ(rig.Write(again, 0, bytes), 0);
    EXPECT_EQ(rig.Flush(again), 0);
    EXPECT_EQ(rig.Read(again, 0, bytes.size()), bytes);
    EXPECT_EQ(rig.client_->Close(again, /*flush=*/true), 0);
  }
}

}  // namespace
}  // namespace vorl::fs
