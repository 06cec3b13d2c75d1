// Open files of a mount: their bytes, their size, their removal, and other instances.

#include <pthread.h>

#include <chrono>
#include <thread>

#include "fs/client/fileclient/cc/fuse/fuse_testing.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

constexpr uint32_t K = 1024, M = K * K;

// The file "f" is open while the tests remove it in one way or another.
class Removal : public FuseTest {
 protected:
  int Remove(const std::string& name) {
    const FuseFid fid = FidAt(name);
    return remove_ll(fs_, &here_, name.c_str(), &fid, false);
  }
  void Mark() {
    bool canDelete = true;
    EXPECT_TRUE(mark_delete(fs_, &f_, &here_, &canDelete) == 0 && !canDelete);
  }
  static std::string HiddenByFid(const FuseFid& fid) {
    return ".fuse1." + std::to_string(fid.cinum) + "." + std::to_string(fid.uniq);
  }
  void Link(const char* name) { files_.MakeHardLink(Path(name), Path("f")); }

  FuseFid f_ = {};
};

TEST_F(Removal, ExactlyTheRightFilesRemain) {
  const std::string longName(255, 'n');
  const struct {
    const char* what;
    std::function<void(Opened&)> act;
    Names whileOpen, afterwards;  // "*" is the hidden name by fid
  } kCases[] = {
      {"plain", [&](Opened&) { EXPECT_EQ(Remove("f"), 0); }, {".fusef"}, {}},
      {"a second open and a late look",
       [&](Opened&) {
         EXPECT_EQ(Remove("f"), 0);
         Opened second(fs_, f_);
         world_.clock.Advance(5000);
         EXPECT_EQ(SizeOf(fs_, f_), 3);
       },
       {".fusef"},
       {}},
      {"the hide fails",
       [&](Opened&) {
         // By this call the client learns the file's name.
         EXPECT_EQ(create_ll(fs_, &here_, "f", 0, 0, 0644, 0, 0, 0, &attr_), 0);
         Inject(RenameProc, {.status = EACCES});
         EXPECT_EQ(Remove("f"), EACCES);
       },
       {"f"},
       {"f"}},
      {"the hide's reply is lost",
       [&](Opened&) {
         cluster_.server(0).Inject(FileServerProgramId, RenameProc,
                                   {.loseReply = true, .hangUp = true});
         EXPECT_EQ(Remove("f"), 0);
       },
       {".fusef"},
       {}},
      {"the hide finds no name, and the hidden one is somebody's file",
       [&](Opened&) {
         Inject(RenameProc, {.status = ENOENT, .forge = [&](auto&) { File(".fusef"); }});
         EXPECT_EQ(Remove("f"), ENOENT);
       },
       {".fusef", "f"},
       {".fusef", "f"}},
      {"the look at the hidden name fails",
       [&](Opened&) {
         File(".fusef");
         Inject(PathWalkPlusProc, {.delayMillis = 1});
         Inject(PathWalkPlusProc, {.status = EACCES});
         EXPECT_EQ(Remove("f"), EACCES);
       },
       {".fusef", "f"},
       {".fusef", "f"}},
      {"the same name twice",
       [&](Opened&) {
         EXPECT_EQ(Remove("f"), 0);
         Opened next(fs_, File("f", "next"));
         EXPECT_EQ(Remove("f"), 0);
         EXPECT_EQ(Listed().size(), 2u);
         EXPECT_EQ(next.Read(), "next");
       },
       {".fusef"},
       {}},
      {"the hidden name is somebody's file",
       [&](Opened&) {
         File(".fusef");
         EXPECT_EQ(Remove("f"), 0);
       },
       {"*", ".fusef"},
       {".fusef"}},
      {"a name of 255 bytes",
       [&](Opened&) {
         EXPECT_EQ(rename_ll(fs_, &here_, "f", &here_, longName.c_str()), 0);
         EXPECT_EQ(Remove(longName), 0);
       },
       {"*"},
       {}},
      {"a second link is renamed",
       [&](Opened&) {
         Link("g");
         EXPECT_EQ(Remove("f") | rename_ll(fs_, &here_, "g", &here_, "h"), 0);
       },
       {".fusef", "h"},
       {"h"}},
      {"a second link is removed",
       [&](Opened&) {
         Link("g");
         EXPECT_EQ(Remove("f"), 0);
         EXPECT_EQ(Remove("g"), 0);
       },
       {".fusef"},
       {}},
      {"mark, then hide", [&](Opened&) { Mark(), make_hidden(fs_, &here_, "f"); }, {".fusef"}, {}},
      {"hide, then mark", [&](Opened&) { make_hidden(fs_, &here_, "f"), Mark(); }, {".fusef"}, {}},
      {"hide where the name is taken",
       [&](Opened&) { File(".fusef"), make_hidden(fs_, &here_, "f"), Mark(); },
       {"*", ".fusef"},
       {".fusef"}},
      {"not the primary instance",
       [&](Opened& file) { EXPECT_EQ(set_primary_ll(fs_, file, 0) | Remove("f"), 0); },
       {".fusef"},
       {".fusef"}},
      {"a secondary mark, and a new file of that name",
       [&](Opened&) {
         EXPECT_EQ(create_ll(fs_, &here_, "f", 0, 0, 0644, 0, 0, 0, &attr_), 0);
         EXPECT_EQ(make_hidden(other_, &here_, "f") | unlink_ll_secondary(fs_, &here_, &f_), 0);
         File("f");
       },
       {".fusef", "f"},
       {".fusef", "f"}},
      {"a secondary mark, and the other link is renamed",
       [&](Opened&) {
         Link("g");
         EXPECT_EQ(unlink_ll(other_, &here_, "f") | unlink_ll_secondary(fs_, &here_, &f_), 0);
         EXPECT_EQ(rename_ll(fs_, &here_, "g", &here_, "h"), 0);
       },
       {"h"},
       {"h"}},
  };
  for (auto c : kCases) {
    SCOPED_TRACE(c.what);
    Opened file(fs_, f_ = File("f"));
    file.Write(0, "one");
    c.act(file);
    file.Write(3, " two");
    EXPECT_EQ(file.Read(), "one two");
    if (c.whileOpen[0] == "*") c.whileOpen[0] = HiddenByFid(f_);
    EXPECT_EQ(Listed(), c.whileOpen);
    EXPECT_EQ(file.Close(), 0);
    EXPECT_EQ(Listed(), c.afterwards);
    Heal();
    for (const std::string& name : Listed()) files_.Remove(Path(name));
  }
}

TEST_F(Removal, WhatIsNotOpenGoesAtOnce) {
  f_ = File("f");
  Link("g");
  bool canDelete = false;
  EXPECT_TRUE(mark_delete(fs_, &f_, &here_, &canDelete) == 0 && canDelete);
  EXPECT_EQ(Remove("f"), 0);
  EXPECT_TRUE(SizeOf(fs_, f_) == 0 && stat_.st_nlink == 1);
  Opened file(fs_, f_);
  EXPECT_EQ(remove_ll(fs_, &here_, "g", nullptr, false), 0);
  EXPECT_EQ(Listed(), Names{});
  EXPECT_EQ(file.Read(), "errno 116");
}

TEST_F(Removal, WhatOthersHaveMadeAfterALostReplyStays) {
  const std::function<void()> kMakes[] = {[&] { File("f"); }, [&] { files_.MakeDir(Path("f")); }};
  for (const auto& make : kMakes) {
    make();
    for (const int procedure : {UnlinkProc, RmdirProc}) {
      cluster_.server(0).Inject(
          FileServerProgramId, procedure,
          {.forge = [&](auto&) { make(); }, .loseReply = true, .hangUp = true});
    }
    EXPECT_EQ(Remove("f"), 0);
    EXPECT_EQ(Listed(), Names{"f"});
    Heal();
    files_.Remove(Path("f"));
  }
}

TEST_F(Removal, AnOpenNeverSucceedsForAFileThatIsJustGoing) {
  standin::Node& server = cluster_.server(0);
  const struct {
    const char* what;
    bool atLastClose, hasLink;
    int status, code;  // the server's answer to the removal, and the open's
  } kCases[] = {
      {"at once", false, false, 0, ESTALE},
      {"at its last close", true, false, 0, ESTALE},
      {"but for another link", false, true, 0, 0},
      {"in vain", false, false, EACCES, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    f_ = File("f", "text");
    if (c.hasLink) Link("g");
    const hdfsFile last = c.atLastClose ? open_ll(fs_, &f_, O_RDONLY, 0, 0, 0, 0) : nullptr;
    EXPECT_EQ(last ? Remove("f") : 0, 0);
    std::thread remover, end;
    // The server tells the opener the attributes, and then gets the request to remove the file.
    const auto remove = [&](standin::Frame&) {
      Inject(UnlinkProc, {.delayMillis = standin::Fault::Long, .status = c.status});
      remover =
          std::thread([&] { EXPECT_EQ(last ? fuseCloseFile(fs_, last) : Remove("f"), c.status); });
      EXPECT_TRUE(server.WaitForDelayed(1));
      end = std::thread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        server.EndDelays();
      });
    };
    server.Inject(FileServerProgramId, GetattrProc, {.delayMillis = 1, .forge = remove});
    const hdfsFile file = open_ll(fs_, &f_, O_RDONLY, 0, nullptr, nullptr, 0);
    EXPECT_EQ(Failure(file), c.code);
    if (file) {
      EXPECT_EQ(Opened(fs_, file).Read(), "text");
    }
    remover.join();
    end.join();
    Heal();
    for (const std::string& name : Listed()) files_.Remove(Path(name));
  }
}

TEST_F(Removal, NothingMovesIntoOrOutOfAMarkedDirectory) {
  File("d/in");
  File("out");
  f_ = FidAt("d");
  int err;
  Inode* const open = fs_->clnt->Open(Msg(&f_), &err, /*failIfNotRegular=*/false);
  Mark();
  EXPECT_EQ(rename_ll(fs_, &f_, "in", &here_, nullptr), ENOENT);
  EXPECT_EQ(rename_ll(fs_, &here_, "out", &f_, nullptr), ENOENT);
  fs_->clnt->Close(open, /*flush=*/false);
}

TEST_F(Removal, TheLastCloseActsForWhoRemoved) {
  files_.MakeDir(dir_, {.uid = Ann});
  Opened file(fs_, File("f"));
  fusePopulateUserInfo(fs_, Ann, Ann, 0);
  EXPECT_EQ(Remove("f"), 0);
  files_.MakeDir(dir_, {.mode = 0700});
  fusePopulateUserInfo(fs_, Ann + 1, Ann + 1, 0);
  EXPECT_EQ(file.Close(), 0);
  EXPECT_EQ(Listed(), Names{});
}

TEST_F(FuseTest, BufferedWritesCountForTheSize) {
  const FuseFid fid = File("f");
  Opened file(fs_, fid);
  const std::string bytes = RandomText(64 * K);
  standin::Node& master = cluster_.server(0);
  master.Inject(FileServerProgramId, FileWriteMCProc, {.delayMillis = standin::Fault::Long});
  file.Write(0, bytes);
  world_.clock.Advance(3000);
  ASSERT_TRUE(master.WaitForDelayed(1));
  EXPECT_EQ(inode_has_pending_bufs(fs_, &fid), 1);

  constexpr int64_t Size = 64 * K;
  EXPECT_EQ(SizeOf(fs_, fid), Size);
  EXPECT_EQ(SizeOf(fs_, fid, SERVER), 0);
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == Size);
  pathwalk_resp_t walked;
  EXPECT_TRUE(pathwalk(fs_, P("f"), 1, &walked) == 0 && walked.attr.stbuf.st_size == Size);
  ReadDirEntry entry;
  int count = 1, code;
  readdir_ll(fs_, &here_, 0, 0, 0, &count, &code, 2, true, &entry, 4096);
  EXPECT_TRUE(count == 1 && entry.stbuf.st_size == Size);
  struct stat regions[3];
  uint64_t cookie = 2;
  fuseListDirectory(fs_, dir_.c_str(), &count, &cookie, (char*)regions, sizeof *regions);
  EXPECT_TRUE(count == 1 && regions[0].st_size == Size);
  EXPECT_TRUE(link_ll(fs_, &fid, &here_, "g", &attr_) == 0 && stat_.st_size == Size);
  Opened second(fs_, fid, O_WRONLY | O_APPEND);
  EXPECT_EQ(hdfsWrite(fs_, second, "end", 3), 3);
  master.EndDelays();
  EXPECT_EQ(flush_ino_ll(fs_, &fid), 0);
  EXPECT_EQ(inode_has_pending_bufs(fs_, &fid), 0);
  EXPECT_TRUE(files_.Read(Path("f")) == bytes + "end");
}

TEST_F(FuseTest, AnOpenFileTellsItsOwnSizeButSeesOthersAppend) {
  const FuseFid fid = File("f", "one");
  Opened file(fs_, fid);
  ASSERT_EQ(fuseSetFileSize(fs_, file, 5), 0);  // another instance has buffered two more
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == 5);
  ReadDirEntry entry;
  int count = 1, code;
  readdir_ll(fs_, &here_, 0, 0, 0, &count, &code, 2, true, &entry, 4096);
  EXPECT_EQ(entry.stbuf.st_size, 5);
  EXPECT_TRUE(fuseGetAttr(fs_, P("f"), &attr_) == 0 && stat_.st_size == 5);

  world_.clock.Advance(3000);
  EXPECT_EQ(file.Read(), "one");
  files_.Write(Path("f"), 3, " two");
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == 7);
  EXPECT_EQ(file.Read(), "one two") << "the cached page ends sooner";

  // The server's reply counts at once if it tells a larger size, and the client's streams see it.
  files_.Write(Path("f"), 7, " three");
  EXPECT_EQ(SizeOf(fs_, fid), 7) << "from the cache";
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == 13);
  EXPECT_EQ(SizeOf(fs_, fid), 13);
  EXPECT_EQ(file.Read(), "one two three");
}

// A kernel drops its pages once it is told a new time. Then it must get the new bytes.
TEST_F(FuseTest, AnOpenFileShowsWhatOthersReplaceOnceItsNewTimeIsTold) {
  const FuseFid fid = File("f");
  ReadDirEntry entry;
  int count, code;
  const std::pair<const char*, std::function<int()>> kCases[] = {
      {"attributes",
       [&] { return world_.clock.Advance(3000), getattr_ll(fs_, &fid, &attr_, DEFAULT); }},
      {"a look-up", [&] { return lookup_ll(fs_, &here_, "f", &fid_, &attr_); }},
      {"a listing",
       [&] {
         readdir_ll(fs_, &here_, 0, 0, 0, &(count = 1), &code, 2, true, &entry, 4096);
         return code;
       }},
      {"another open", [&] { return Opened(fs_, fid).Close(); }},
  };
  for (const auto& [what, tell] : kCases) {
    files_.Write(Path("f"), 0, "old");
    Opened file(fs_, fid);
    EXPECT_EQ(file.Read(), "old") << what;
    usleep(2000);  // the file's times have milliseconds
    files_.Write(Path("f"), 0, "new");
    EXPECT_EQ(tell(), 0) << what;
    EXPECT_EQ(file.Read(), "new") << what;
  }
}

TEST_F(FuseTest, OwnAppendsLeaveEarlierPagesInTheCache) {
  const FuseFid fid = File("f", std::string(64 * K, 'x'));
  Opened file(fs_, fid);
  const auto look = [&] { EXPECT_EQ(lookup_ll(fs_, &here_, "f", &fid_, &attr_), 0); };
  // Each case comes after a change by another client.
  const std::pair<const char*, std::function<void()>> kCases[] = {
      {"nothing", [] {}},
      {"sent bytes", [&] { file.Write(stat_.st_size, "x"), flush_ll(fs_, file); }},
  };
  for (const auto& [what, append] : kCases) {
    const auto begin = std::chrono::system_clock::now();
    usleep(2000);  // the file's times have milliseconds
    files_.Write(Path("f"), 0, what);
    look();
    append();
    EXPECT_TRUE(file.Read().starts_with(what));
    const int before = Calls(FileReadMCProc);
    for (int i = 0; i < 3; ++i) {
      usleep(2000);
      append();
      look();
      EXPECT_TRUE(file.Read().starts_with(what));
    }
    // After a second without an own write, the next one outdates all pages.
    if (std::chrono::system_clock::now() - begin > std::chrono::seconds(1)) continue;
    EXPECT_EQ(Calls(FileReadMCProc), before) << what;
  }
}

TEST_F(FuseTest, ANewTimeDoesntShrinkAnOpenFile) {
  const FuseFid fid = File("f", "one");
  Opened file(fs_, fid);
  ASSERT_EQ(fuseSetFileSize(fs_, file, 5), 0);  // another instance has buffered two more
  usleep(2000);                                 // the file's times have milliseconds
  files_.Write(Path("f"), 0, "O");
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == 5);
  EXPECT_EQ(SizeOf(fs_, fid), 5);
}

TEST_F(FuseTest, AClosedFileKeepsTheSizeThatALookUpHasTold) {
  const FuseFid fid = File("f", "one");
  EXPECT_EQ(SizeOf(fs_, fid), 3);
  files_.Write(Path("f"), 3, " two");
  EXPECT_TRUE(lookup_ll(fs_, &here_, "f", &fid_, &attr_) == 0 && stat_.st_size == 7);
  EXPECT_EQ(SizeOf(fs_, fid), 7);
}

TEST_F(FuseTest, AReadIsShortOnlyAtTheEnd) {
  const std::string bytes = RandomText(M + 5);
  Opened file(fs_, File("f", bytes), O_RDONLY);
  EXPECT_TRUE(file.Read(7, 100 * K) == bytes.substr(7, 100 * K) && file.mode == 0);
  EXPECT_TRUE(file.Read(1, M) == bytes.substr(1, M) && file.mode == 1) << "more than its cache";
  EXPECT_TRUE(file.Read(M, 100) == bytes.substr(M) && file.mode == 0 && !file.eof);
  errno = EIO;
  EXPECT_TRUE(file.Read(M + 5).empty() && file.eof && errno == 0);

  const std::string longer = RandomText(2 * M, 2);
  files_.Write(Path("f"), M + 5, longer);
  EXPECT_TRUE(file.Read(M + 16 * K, M) == longer.substr(16 * K - 5, M)) << "beyond the known size";
}

TEST_F(FuseTest, AHoleBeforeBufferedBytesIsNotTheEnd) {
  for (const int flags : {O_RDONLY, O_RDONLY | O_DIRECT}) {
    const FuseFid fid = File(std::to_string(flags));
    Opened reader(fs_, fid, flags), writer(fs_, fid);
    writer.Write(M, "far");
    EXPECT_EQ(reader.Read(), std::string(100, '\0'));
  }
}

TEST_F(FuseTest, BufferedBytesGoFirst) {
  FuseFid fid;
  const std::pair<const char*, std::function<int()>> kCases[] = {
      {"a time is set",
       [&] { return setattr_ll(fs_, &fid, VORL_ATTR_MTIME, &attr_, 0, nullptr, true); }},
      {"elsewhere", [&] { return setattr_ll_secondary(fs_, &fid, VORL_ATTR_MTIME, nullptr); }},
      {"another stream is closed", [&] { return Opened(fs_, fid).Close(); }},
  };
  for (const auto& [what, act] : kCases) {
    Opened file(fs_, fid = File(what));
    file.Write(0, "buffered");
    EXPECT_EQ(act(), 0) << what;
    EXPECT_EQ(files_.Read(Path(what)), "buffered") << what;
  }
}

TEST_F(FuseTest, WhatOpenByFidAccepts) {
  const FuseFid file = File("f", "kept", {.mode = 0444});
  const dev_t device = 0;
  FuseFid pipe, disk;
  create_ll(fs_, &here_, "pipe", 0, 0, S_IFIFO | 0644, 0, &device, &pipe, 0);
  create_ll(fs_, &here_, "disk", 0, 0, S_IFBLK | 0644, 0, &device, &disk, 0);
  fusePopulateUserInfo(fs_, Ann, Ann, 0);
  const struct {
    const char* what;
    FuseFid fid;
    int flags, code;
  } kCases[] = {
      {"no access is checked", file, O_WRONLY, 0},
      {"a truncation that fails", file, O_WRONLY | O_TRUNC, EACCES},
      {"a reader's truncation", file, O_RDONLY | O_TRUNC, EACCES},
      {"the same of a pipe", pipe, O_RDONLY | O_TRUNC, 0},
      {"the same of a disk", disk, O_RDONLY | O_TRUNC, EACCES},
      {"a disk", disk, O_RDWR | O_TRUNC, 0},
      {"a directory", here_, O_RDONLY, EINVAL},
  };
  for (const auto& c : kCases) {
    const hdfsFile opened = open_ll(fs_, &c.fid, c.flags, 0, nullptr, nullptr, 0);
    EXPECT_EQ(Failure(opened), c.code) << c.what;
    if (opened) fuseCloseFile(fs_, opened);
  }
  EXPECT_EQ(files_.Read(Path("f")), "kept");
}

TEST_F(FuseTest, OpenByPathChecksBeforeItTruncates) {
  File("dropbox", "kept", {.mode = 0602});
  fusePopulateUserInfo(fs_, Ann, Ann, 0);
  for (const bool create : {false, true}) {
    EXPECT_EQ(Failure(fuseOpenFile(fs_, P("dropbox"), O_RDWR | O_TRUNC, 0, create)), EACCES);
    Inject(SetattrSUProc, {.status = EDQUOT});
    EXPECT_EQ(Failure(fuseOpenFile(fs_, P("dropbox"), O_WRONLY | O_TRUNC, 0, create)), EDQUOT);
    Heal();
  }
  EXPECT_EQ(files_.Read(Path("dropbox")), "kept");
  Opened(fs_, fuseCreateFile(fs_, P("dropbox"), O_WRONLY | O_TRUNC, 0, 0));
  EXPECT_EQ(files_.Read(Path("dropbox")), "");

  for (const int flag : {O_SYNC, O_DSYNC, O_DIRECT}) {
    const std::string name = std::to_string(flag);
    const Opened own(fs_, fuseCreateFile(fs_, P(name), O_WRONLY | O_TRUNC | flag, 0, 0444));
    own.Write(0, "at once");
    EXPECT_EQ(files_.Read(Path(name)), "at once");
  }
}

TEST_F(FuseTest, OpenByPathMakesAFileAnewOnlyIfItMay) {
  for (const int flag : {O_EXCL, 0}) {
    File("log");
    Inject(CreateProc, {.forge = [&](auto&) { files_.Remove(Path("log")); }});
    const hdfsFile file = fuseCreateFile(fs_, P("log"), O_WRONLY | flag, 0, 0644);
    EXPECT_EQ(Failure(file), flag ? EEXIST : 0);
    EXPECT_EQ(files_.Exists(Path("log")), !flag);
    if (file) fuseCloseFile(fs_, file);
    Heal();
  }
}

TEST_F(FuseTest, OpenByPathWritesToNoFileThatHasMovedAway) {
  for (const std::string dir : {"a", "b"}) {
    const std::string file = dir + "/f";
    File(file, "old");
    for (const std::string& path : {dir, file}) EXPECT_EQ(fuseGetAttr(fs_, P(path), &attr_), 0);
    const std::string& renamed = dir == "a" ? dir : file;
    files_.Rename(Path(renamed), Path(renamed + ".old"));
    File(file, "new");
    Opened(fs_, fuseOpenFile(fs_, P(file), O_WRONLY, 0, /*create=*/false)).Write(0, "N");
    EXPECT_EQ(files_.Read(Path(file)), "New") << renamed;
  }
}

TEST_F(FuseTest, AnOutageEndsNoStreamWhosePathIsLookedUp) {
  const FuseFid fid = File("f", "old", {.cid = cluster_.AddContainer()});
  Opened file(fs_, fid);
  EXPECT_EQ(fuseGetAttr(fs_, P("f"), &attr_), 0);
  world_.clock.Advance(2000);
  EXPECT_EQ(fuseGetAttr(fs_, P("f"), &attr_), 0);
  world_.clock.Advance(2000);
  // The container has no server for the moment.
  Inject(GetattrProc, {.status = ESRCH});
  cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc, {.times = 1, .status = ENOENT});
  fuseGetAttr(fs_, P("f"), &attr_);
  file.Write(0, "N");
}

TEST_F(FuseTest, AStreamGivesBackOnlyItsOwnSession) {
  const FuseFid fid = File("f");
  const auto left = [] {
    int count = 0;
    while (canReadAhead()) ++count;
    for (int i = 0; i < count; ++i) closeRASession();
    return count;
  };
  for (int i = 0; i < 200; ++i) closeRASession();
  ASSERT_EQ(left(), 100);
  Opened holder(fs_, fid);
  Opened(fs_, fid, O_RDWR | O_DIRECT);
  EXPECT_FALSE(open_ll(fs_, &fid, O_RDONLY | O_TRUNC, 0, nullptr, nullptr, 0));
  EXPECT_EQ(left(), 99);
  holder.Close();
  EXPECT_EQ(left(), 100);
  EXPECT_EQ(closefile_ll(fs_, open_ll(fs_, &fid, O_RDWR, 0, nullptr, nullptr, 0), true), 0);
  EXPECT_EQ(left(), 99);
  closeRASession();
}

TEST_F(FuseTest, ReadAheadRunsAsTheOpenerBetweenItsCallbacks) {
  static std::atomic<uint64_t> locks, unlocks;
  const std::string bytes = RandomText(512 * K);
  const FuseFid fid = File("f", bytes, {.mode = 0600, .uid = Ann});
  fusePopulateUserInfo(fs_, Ann, Ann, 0);
  Opened file(fs_, open_ll(
                       fs_, &fid, O_RDWR, 0, [](uint64_t n) { locks += n; },
                       [](uint64_t n) { unlocks += n; }, 7));
  fusePopulateUserInfo(fs_, Ann + 1, Ann + 1, 0);
  fuseReadAhead(fs_, file, 0, 512 * K - 1, 256 * K);
  EXPECT_TRUE(file.Read(0, 512 * K) == bytes);
  file.Close();
  EXPECT_TRUE(locks == 14 && unlocks == 14);
}

TEST_F(FuseTest, ACancelledThreadStillFlushesAndCloses) {
  const FuseFid fid = File("f");
  const hdfsFile file = open_ll(fs_, &fid, O_WRONLY, 0, nullptr, nullptr, 0);
  const hdfsFile other = open_ll(fs_, &fid, O_WRONLY, 0, nullptr, nullptr, 0);
  bool isThrough = false;
  std::thread([&] {
    pthread_cancel(pthread_self());
    EXPECT_EQ(flush_ll(fs_, file), 0);
    EXPECT_EQ(flush_ino_ll(fs_, &fid), 0);
    EXPECT_EQ(flush_ll_secondary(fs_, &fid, 0), 0);
    EXPECT_EQ(fuseFlushBuffers(fs_, file), 0);
    EXPECT_EQ(closefile_ll(fs_, file, true), 0);
    EXPECT_EQ(fuseCloseFile(fs_, other), 0);
    isThrough = true;
    getattr_ll(fs_, &fid, &attr_, SERVER);
    ADD_FAILURE() << "it goes on for ever";
  }).join();
  EXPECT_TRUE(isThrough);
}

TEST_F(FuseTest, AWriteErrorReachesEveryFlush) {
  const FuseFid fid = File("f");
  const hdfsFile file = open_ll(fs_, &fid, O_WRONLY, 0, nullptr, nullptr, 0);
  Opened reader(fs_, fid, O_RDONLY), writer(fs_, fid, O_WRONLY);
  Inject(FileWriteMCProc, {.status = ENOSPC});
  writer.Write(0, "lost");
  EXPECT_EQ(fuseFlushBuffers(fs_, reader), 0);
  EXPECT_EQ(fuseFlushBuffers(fs_, writer), ENOSPC);
  EXPECT_EQ(Failure(flush_ll(fs_, file)), ENOSPC);
  EXPECT_EQ(Failure(flush_ino_ll(fs_, &fid)), ENOSPC);
  EXPECT_EQ(flush_ll_secondary(fs_, &fid, 0), ENOSPC);
  EXPECT_EQ(Failure(closefile_ll(fs_, file, true)), ENOSPC);
  closeRASession();
  EXPECT_EQ(writer.Close(), ENOSPC);
  EXPECT_EQ(invalidate_inode(fs_, &fid, true), 0);
  EXPECT_EQ(reader.Read(), "errno 9");
  reader.Close();
}

TEST_F(FuseTest, AProgramMayGoOnAfterAWriteError) {
  const FuseFid fid = File("f");
  Opened file(fs_, fid, O_WRONLY);
  const auto write = [&] {
    const iovec iov = {const_cast<char*>("a"), 1};
    return writev_ll(fs_, file, &iov, 1, 0, 1) == 1 ? 0 : errno;
  };
  const auto flush = [&] { return Failure(flush_ll(fs_, file)); };
  const struct {
    const char* what;
    int status;  // what the server says meanwhile
    int code;
    std::function<int()> call;
  } kSteps[] = {
      {"a write whose byte is lost", ENOSPC, 0, write},
      {"a child that ends", ENOSPC, ENOSPC, flush},
      {"a write after the error", 0, ENOSPC, write},
      {"a write that is refused", EACCES, EACCES, write},
      {"another one", EACCES, EACCES, write},
      {"the program goes on", 0, 0, write},
      {"the lost byte stays lost", 0, ENOSPC, flush},
      {"later bytes are buffered again", EDQUOT, 0, write},
      {"its last close", 0, ENOSPC, [&] { return file.Close(); }},
  };
  for (const auto& step : kSteps) {
    if (step.status) Inject(FileWriteMCProc, {.times = 99, .status = step.status});
    EXPECT_EQ(step.call(), step.code) << step.what;
    Heal();
  }
}

TEST_F(FuseTest, WhoMayNotWriteHarmsNobodyElse) {
  const FuseFid fid = File("f");
  const iovec iov = {const_cast<char*>("mine"), 4};
  Opened refused(fs_, fid, O_WRONLY);
  Inject(FileWriteMCProc, {.times = 99, .status = EACCES});
  refused.Write(0, "mine");
  EXPECT_EQ(Failure(flush_ll(fs_, refused)), EACCES);
  Opened other(fs_, fid, O_WRONLY);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Failure(writev_ll(fs_, refused, &iov, 1, 0, 4)), EACCES);
  Heal();
  other.Write(0, "kept");
  EXPECT_EQ(other.Close(), 0);
  EXPECT_EQ(files_.Read(Path("f")), "kept");
  EXPECT_EQ(refused.Close(), EACCES);
}

TEST_F(FuseTest, LostBytesDontCountForTheFilesEnd) {
  const FuseFid fid = File("f", "kept");
  const Opened reader(fs_, fid, O_RDONLY);
  Opened writer(fs_, fid, O_WRONLY);
  Inject(FileWriteMCProc, {.status = ENOSPC});
  writer.Write(4, "lost");
  EXPECT_EQ(SizeOf(fs_, fid), 8);
  EXPECT_EQ(writer.Close(), ENOSPC);
  EXPECT_EQ(SizeOf(fs_, fid), 4);
}

TEST_F(FuseTest, ASecondInstanceSeesChangedBytesAtOnce) {
  const std::string old = RandomText(20 * K);
  FuseFid fid;
  const auto cut = [&] {
    stat_.st_size = 10 * K;
    EXPECT_EQ(setattr_ll(other_, &fid, VORL_ATTR_SIZE, &attr_, 0, nullptr, true), 0);
  };
  const auto write = [&] { Opened(other_, fid).Write(9 * K, "new"); };
  const std::pair<const char*, std::function<int()>> kCases[] = {
      {"truncated by path",
       [&] {
         return cut(), fuseTruncateSecondary(fs_, P("f"), fuseGetFid(fs_, P("f")), 10 * K, 1);
       }},
      {"truncated", [&] { return cut(), setattr_ll_secondary(fs_, &fid, VORL_ATTR_SIZE, &stat_); }},
      {"written", [&] { return write(), fuseIncrVersion(fs_, &fid, 9 * K); }},
      {"flushed", [&] { return write(), flush_ll_secondary(fs_, &fid, 9 * K); }},
      {"its mode", [&] { return write(), setattr_ll_secondary(fs_, &fid, VORL_ATTR_MODE, 0); }},
  };
  fid = File("f");
  for (const auto& [what, change] : kCases) {
    files_.Write(Path("f"), 0, old);
    Opened file(fs_, fid, O_RDONLY);
    ASSERT_TRUE(file.Read(0, 30 * K) == old);
    EXPECT_EQ(change(), 0) << what;
    const std::string now = files_.Read(Path("f"));
    EXPECT_EQ(fuseGetFileSize(fs_, file), now.size()) << what;
    EXPECT_TRUE(now != old && file.Read(0, 30 * K) == now) << what;
    EXPECT_EQ(SizeOf(fs_, fid), std::ssize(now)) << what;
  }
}

TEST_F(FuseTest, ASecondInstanceSeesChangedNamesAtOnce) {
  const FuseFid fid = File("a/f"), a = FidAt("a"), b = FuseFidOf(files_.MakeDir(Path("b")));
  const Opened file(fs_, fid);
  // Shows what `fs_` sees. This fills its caches, too.
  const auto seen = [&] {
    std::string text = std::to_string(SizeOf(fs_, a)) + std::to_string(SizeOf(fs_, b));
    for (const char* name : {"a/f", "b/f"}) text += fuseGetAttr(fs_, P(name), &attr_) ? '-' : 'f';
    return text;
  };
  EXPECT_EQ(seen(), "10f-");
  stat_.st_mode = 0600;
  EXPECT_EQ(setattr_ll(other_, &fid, VORL_ATTR_MODE, &attr_, 0, nullptr, true), 0);
  EXPECT_EQ(setattr_ll_secondary(fs_, &fid, VORL_ATTR_MODE, nullptr), 0);
  EXPECT_TRUE(SizeOf(fs_, fid) == 0 && stat_.st_mode == 0100600);

  EXPECT_EQ(fuseRename(other_, P("a/f"), P("b/f")), 0);
  EXPECT_EQ(fuseRenameSecondary(fs_, P("a/f"), P("b/f")), 0);
  EXPECT_EQ(seen(), "01-f");

  EXPECT_EQ(link_ll(fs_, &fid, &here_, "spare", &attr_), 0);
  void* const gone = fuseGetFid(fs_, P("b/f"));
  EXPECT_EQ(unlink_ll(other_, &b, "f"), 0);
  EXPECT_EQ(fuseUnlinkSecondary(fs_, P("b/f"), gone, 1), 0);
  EXPECT_EQ(seen(), "00--");
  EXPECT_TRUE(SizeOf(fs_, fid) == 0 && stat_.st_nlink == 1);

  ASSERT_EQ(SizeOf(fs_, here_), 3);
  EXPECT_EQ(rename_ll(other_, &here_, "spare", &a, nullptr), 0);
  EXPECT_EQ(rename_ll_secondary(fs_, &here_, &a), 0);
  EXPECT_TRUE(SizeOf(fs_, here_) == 2 && SizeOf(fs_, a) == 1);
  EXPECT_EQ(Failure(fuseRenameSecondary(fs_, P("no/f"), P("b/f"))), ENOENT);
}

}  // namespace
}  // namespace vorl::fs
