// Truncations, and other changes of a file's attributes, while the client writes to the file.

#include "fs/client/fileclient/cc/data/write_testing.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

using standin::Fault;

TEST_F(Writes, TruncationsAndChangesFlushFirst) {
  Inode* const inode = Make("/f");
  const FidMsg fid = files_.FidOf("/f");
  ASSERT_EQ(Write(inode, 0, "hello"), 0);
  ASSERT_EQ(Truncate(inode, 2), 0);
  ASSERT_EQ(Flush(inode), 0);
  EXPECT_EQ(files_.Read("/f"), "he");

  ClientFileAttr change;
  change.mask = MtimeBit;
  ASSERT_EQ(Write(inode, 2, "y"), 0);
  ASSERT_EQ(client_->SetAttr(&fid, &change, false, nullptr, false), 0);
  EXPECT_EQ(files_.Read("/f"), "he");
  ASSERT_EQ(client_->SetAttr(&fid, &change, false), 0);
  EXPECT_EQ(files_.Read("/f"), "hey");

  ASSERT_EQ(Write(inode, 3, "!"), 0);
  client_->LocalTruncate(&fid, nullptr, 1);
  EXPECT_EQ(files_.Read("/f"), "hey!");
  EXPECT_EQ(inode->fileSize(), 1u);
}

TEST_F(Writes, BytesTakenDuringATruncationCountForTheSize) {
  Inode* const inode = Make("/f");
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  ASSERT_EQ(Write(inode, 0, "hello"), 0);
  server().EndDelays();
  EXPECT_EQ(truncate.get(), 0);
  EXPECT_EQ(Read(inode, 2, 9), "llo");
}

TEST_F(Writes, BytesSentDuringATruncationCountIfTheyCameBehindIt) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  EXPECT_EQ(Truncate(inode, 1), 0);
  EXPECT_EQ(files_.Read("/f"), "hello");
  EXPECT_EQ(inode->fileSize(), 5u);
}

TEST_F(Writes, ATruncationTakesBackWhatTheServerHadMadeBefore) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "0123456789") | Flush(inode), 0);
  Inject(SetattrSUProc, {.delayMillis = Fault::Long});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  std::promise<void> answer = WriteUnanswered(inode, 100, "abc");
  ASSERT_TRUE(Eventually([&] { return files_.Stat("/f").size() == 103; }));
  server().EndDelays();
  EXPECT_TRUE(IsStuck(truncate));
  // These bytes are written after the truncation in any case.
  ASSERT_EQ(Write(inode, 20, "d"), 0);
  answer.set_value();
  EXPECT_EQ(truncate.get(), 0);
  EXPECT_EQ(inode->fileSize(), 21u);
}

TEST_F(Writes, ATruncationMayCountThoughNobodyHasHeardOfIt) {
  enum Who { Truncater, Opener, Creator };  // which call hears the new size from the server
  const FidMsg root = files_.FidOf("/");
  for (const bool acts : {true, false}) {
    for (const Who asks : {Truncater, Opener, Creator}) {
      SCOPED_TRACE(testing::Message() << "acts " << acts << ", who asks " << asks);
      const std::string name = std::to_string(3 * acts + asks), path = "/" + name;
      Inode* const inode = Make(path);
      ASSERT_EQ(Write(inode, 0, "0123456789") | Flush(inode), 0);
      const auto version = inode->changes().version;
      Inject(SetattrSUProc, {.times = 99, .drop = !acts, .loseReply = acts, .hangUp = acts});
      if (asks != Truncater) Inject(GetattrProc, {.times = 99, .status = EACCES});
      EXPECT_NE(Truncate(inode, 1), 0);
      EXPECT_GT(inode->changes().version, version);
      Heal();
      // While a buffer is unwritten, replies don't lower the file's size, but here one must.
      ASSERT_EQ(Write(inode, 3, "d"), 0);
      if (asks == Opener) Open(path);
      if (ClientFileAttr wanted, there; asks == Creator) {
        int err = 0;
        client_->Create(&root, name.c_str(), &wanted, nullptr, &err, &there);
        EXPECT_EQ(err, EEXIST);
      }
      EXPECT_EQ(inode->fileSize(), acts ? 4u : 10u);
      EXPECT_EQ(Flush(inode), 0);
    }
  }
}

TEST_F(Writes, ATruncationThatNobodyHasHeardOfWaitsForWhatItHasCrossed) {
  Inode* const inode = Make("/f");
  int attempts = 0;
  const auto writeAtTheLast = [&](standin::Frame&) {
    if (++attempts < 3) return;
    Inject(FileWriteMCProc, {.times = 9, .delayMillis = Fault::Long});
    EXPECT_EQ(Write(inode, 100, "abc") | client_->FlushBuffersNoWait(inode), 0);
  };
  Inject(SetattrSUProc, {.times = 3, .forge = writeAtTheLast, .loseReply = true, .hangUp = true});
  auto truncate = Aside([&] { return Truncate(inode, 1); });
  ASSERT_TRUE(server().WaitForDelayed(1));
  EXPECT_TRUE(IsStuck(truncate));
  Heal();
  server().EndDelays();
  EXPECT_NE(truncate.get(), 0);
  EXPECT_EQ(inode->fileSize(), 103u);
}

TEST_F(Writes, ASizeFromBeforeATruncationSettlesNothing) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  const auto truncateAgain = [&](standin::Frame&) { EXPECT_EQ(Truncate(inode, 1), 0); };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  Inject(GetattrProc, {.delayMillis = 1, .forge = truncateAgain});
  EXPECT_EQ(Truncate(inode, 3), 0);
  EXPECT_EQ(inode->fileSize(), 1u);
}

TEST_F(Writes, ASizeThatNobodyCouldAskForIsAskedForByWhoOpensTheFile) {
  Inode* const inode = Make("/f");
  const auto write = [&](standin::Frame&) {
    EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  };
  Inject(SetattrSUProc, {.delayMillis = 1, .forge = write});
  Inject(GetattrProc, {.times = 99, .status = EACCES});
  EXPECT_EQ(Truncate(inode, 1), 0);
  Heal();
  // Another client truncates the file. The bytes that it has cut off must not count again.
  EXPECT_EQ(Write(inode, 0, "hello") | Flush(inode), 0);
  files_.Truncate("/f", 3);
  Open("/f");
  EXPECT_EQ(inode->fileSize(), 3u);
}

TEST_F(Writes, AModeMayHaveChangedThoughNobodyHasHeardOfIt) {
  client_->cidCache_.setHardMount(false);
  Inode* const inode = Make("/f");
  const FidMsg fid = files_.FidOf("/f");
  ClientFileAttr change;
  change.mask = ModeBit;
  change.mode = 0600;
  Inject(SetattrSUProc, {.times = 99, .loseReply = true, .hangUp = true});
  EXPECT_NE(client_->SetAttr(&fid, &change, false), 0);
  EXPECT_EQ(inode->Attrs().mode, 0600);
}

TEST_F(Writes, CutOffDuringAReadLeaveNoZerosInIt) {
  Inode* const inode = Make("/f");
  ASSERT_EQ(Write(inode, 0, "abc") | Flush(inode) | Write(inode, 100, "d"), 0);
  const auto truncate = [&](standin::Frame&) { EXPECT_EQ(Truncate(inode, 1), 0); };
  Inject(FileReadMCProc, {.delayMillis = 1, .forge = truncate});
  EXPECT_EQ(Read(inode, 0, 9), "abc");
}

TEST_F(Writes, FollowAChunkThatTruncationsReplace) {
  for (const auto& [truncations, code] : {std::pair{5, 0}, {100, ESTALE}}) {
    const std::string path = "/" + std::to_string(truncations);
    Inode* const inode = Make(path, {.chunkSize = 64 * K});
    ASSERT_EQ(Write(inode, 64 * K, "old") | Flush(inode), 0);
    const auto truncate = [&](standin::Frame&) { files_.Truncate(path, 0); };
    files_.Truncate(path, 0);
    Inject(AllocateFidProc, {.times = truncations, .delayMillis = 1, .forge = truncate});
    EXPECT_EQ(Write(inode, 64 * K, "new") | Flush(inode), code);
    Heal();
  }
}

}  // namespace
}  // namespace vorl::fs
