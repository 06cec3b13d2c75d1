// Files that can't be opened or written for want of memory.

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/scarce_memory_testing.h"

namespace vorl::fs {
namespace {

// If a failed call left the file open, nothing would ever close it. The file would keep its write
// error, and a removal would wait for the close.
TEST(OpenMemory, AFailedCallLeavesNoFileOpen) {
  ClientRig rig;
  rig.cluster_.files().MakeFile("/file", "text", {.mode = 0666});
  const Fid fid(rig.cluster_.files().FidOf("/file"));
  ClusterClient* const client = rig.client_.get();
  const StreamOptions options = {.type = READ_WRITE_STREAM};
  const struct {
    const char* what;
    std::function<std::unique_ptr<InodePlus>(int* err)> open;
  } cases[] = {
      {"open", [&](int* err) { return open(client, "/file", err, &options); }},
      {"create", [&](int* err) { return create(client, "/file", 0, 0666, true, 1, 0, err); }},
  };
  for (const auto& c : cases) {
    int err = ENOMEM;
    for (int affordable = 0; err && affordable < 500; ++affordable) {
      allocationsLeft = affordable;
      const int failure = CodeOf([&] { return c.open(&err) ? 0 : err; });
      allocationsLeft = INT64_MAX;
      err = failure;
      ASSERT_EQ(client->itab_->OpenCount(fid), 0u) << c.what << " with " << affordable;
    }
    EXPECT_EQ(err, 0) << c.what;
  }
}

// The first bytes of an append may have found memory, and the later ones none.
TEST(OpenMemory, ARepeatedAppendGoesWhereTheFailedOneWent) {
  ClientRig rig;
  rig.cluster_.files().MakeFile("/file", "text", {.mode = 0666});
  const StreamOptions options = {.type = OUTPUT_STREAM, .append = true};
  const auto stream = open(rig.client_.get(), "/file", nullptr, &options);
  const std::string bytes(100'000, 'x');
  const auto append = [&] {
    const int64_t wrote = stream->write(/*pwrite=*/false, bytes.data(), 0, bytes.size());
    return wrote < 0 ? static_cast<int>(-wrote) : 0;
  };
  IN_SCARCITY(append());
  EXPECT_EQ(stream->closeFile(/*flush=*/true), 0);
  EXPECT_TRUE(rig.cluster_.files().Read("/file") == "text" + bytes);
}

}  // namespace
}  // namespace vorl::fs
