// Changes that are sent again after a lost reply, while others use the same names.

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using standin::Fault;

class Repeats : public ClientTest {
 protected:
  static constexpr int Master = 0;  // the server that is the master of the root's container

  // The server does what it is asked, or refuses it with `status`. Then `others` does what other
  // clients would do, and then the connection breaks before the reply.
  static Fault Unheard(std::function<void()> others = [] {}, int status = 0) {
    return {.status = status,
            .forge = [others](standin::Frame&) { others(); },
            .loseReply = true,
            .hangUp = true};
  }

  // Shows which names in the root are the file that the test began with: "log=ours old=theirs".
  std::string Show() {
    std::string text;
    for (const std::string& name : files_.List("/")) {
      if (name == "vorl") continue;
      text += (text.empty() ? "" : " ") + name;
      text += Fid(files_.FidOf("/" + name)) == Fid(ours_) ? "=ours" : "=theirs";
    }
    return text;
  }

  // Cuts the file to one byte.
  int CutLog() {
    ClientFileAttr change;
    change.mask = TruncateBit;
    change.fileSize = 1;
    const FidMsg fid = files_.FidOf("/log");
    return client_->SetAttr(&fid, &change, /*perm=*/true);
  }

  standin::FileTree& files_ = cluster_.files();
  const FidMsg root_ = files_.FidOf("/");
  FidMsg ours_;
};

TEST_F(Repeats, HitNothingThatOthersHaveMade) {
  const auto unlink = [&] { return client_->Unlink(&root_, "log", &ours_); };
  const FidMsg unknown;
  const auto blindly = [&] { return client_->Unlink(&root_, "log", &unknown); };
  const auto rmdir = [&] { return client_->Rmdir(&root_, "log", &ours_); };
  const auto tree = [&] { return client_->Rmdirs(&root_, "log"); };
  const auto batches = [&] { return client_->RmdirsBatched(&root_, "log"); };
  const auto rename = [&] { return client_->Rename(&root_, &root_, "log", "old", &ours_); };
  const auto onMount = [&] {
    client_->isFuseClient_ = true;
    const int err = client_->Rename(&root_, &root_, "log", "old");
    client_->isFuseClient_ = false;
    return err;
  };
  const auto anew = [&] { files_.MakeFile("/log"); };
  const auto dirAnew = [&] { files_.MakeDir("/log"); };
  const auto swap = [&] {
    files_.Rename("/log", "/kept");
    files_.MakeFile("/log");
  };
  const auto replaceBoth = [&] {
    files_.Remove("/old");
    files_.MakeFile("/old");
    files_.MakeFile("/log");
  };
  const Fault notDone = Unheard([] {}, EIO);
  // If a look-up fails in one of these ways, that doesn't mean that the name has gone.
  const Fault noWord = {.status = ENOENT}, refused = {.status = EACCES};
  const struct {
    const char* what;
    std::function<int()> change;
    int procedure;
    Fault fault;
    int code;
    const char* left;
    int requests = 1;
    const Fault* lookUp = nullptr;
    bool isDir = false;
  } kCases[] = {
      {"unlink", unlink, UnlinkProc, Unheard(anew), 0, "log=theirs"},
      {"unlink, no other file", unlink, UnlinkProc, Unheard(), 0, ""},
      {"unlink, of an unknown file", blindly, UnlinkProc, Unheard(), 0, ""},
      {"unlink, not done", unlink, UnlinkProc, notDone, 0, "", 2},
      {"unlink, not done, of an unknown file", blindly, UnlinkProc, notDone, 0, "", 2},
      {"unlink, not done, no word", unlink, UnlinkProc, notDone, 0, "", 2, &noWord},
      {"unlink, not done, look-up refused", unlink, UnlinkProc, notDone, 0, "", 2, &refused},
      {"unlink, look-up refused", unlink, UnlinkProc, Unheard(), 0, "", 2, &refused},
      {"unlink, not done, moved by others", unlink, UnlinkProc, Unheard(swap, EIO), 0,
       "kept=ours log=theirs"},
      {"rmdir", rmdir, RmdirProc, Unheard(dirAnew), 0, "log=theirs", 1, nullptr, true},
      {"tree", tree, RmdirProc, Unheard(dirAnew), 0, "log=theirs", 1, nullptr, true},
      {"batches", batches, RmdirProc, Unheard(dirAnew), 0, "log=theirs", 1, nullptr, true},
      {"rename", rename, RenameProc, Unheard(anew), 0, "log=theirs old=ours"},
      {"rename on a mount", onMount, RenameProc, Unheard(anew), 0, "log=theirs old=ours"},
      {"rename, no other file", rename, RenameProc, Unheard(), 0, "old=ours"},
      {"rename, look-up refused", rename, RenameProc, Unheard(), 0, "old=ours", 2, &refused},
      {"rename, not done", rename, RenameProc, notDone, 0, "old=ours", 2},
      {"rename, not done, moved by others", rename, RenameProc, Unheard(swap, EIO), ENOENT,
       "kept=ours log=theirs"},
      {"rename, undone by others", rename, RenameProc, Unheard(replaceBoth), ENOENT,
       "log=theirs old=theirs"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    ours_ = c.isDir ? files_.MakeDir("/log") : files_.MakeFile("/log");
    const int before = Calls(c.procedure);
    cluster_.server(Master).Inject(FileServerProgramId, c.procedure, c.fault);
    if (c.lookUp) Inject(PathWalkPlusProc, *c.lookUp);
    EXPECT_EQ(c.change(), c.code);
    EXPECT_EQ(Show(), c.left);
    EXPECT_EQ(Calls(c.procedure) - before, c.requests);
    Heal();
    for (const std::string& name : files_.List("/")) {
      if (name != "vorl") files_.Remove("/" + name);
    }
  }
}

TEST_F(Repeats, TakeNoVolumeAwayThatOthersHavePutInItsPlace) {
  const FidMsg dir = files_.MakeDir("/closed", {.mode = 0700});
  const struct {
    const char* what;
    int procedure;
    std::function<void(const char*)> add;
    std::function<int()> remove;
  } kCases[] = {
      {"unmount, for a user who isn't the thread's", VolUnmountProc,
       [&](const char* volume) { files_.MakeVolume("/closed/vol", volume); },
       [&] {
         const ThreadIdentity stranger(TestUser(1234));
         return client_->UnmountVolume(&dir, "vol", "projects", "root");
       }},
      {"volume link", VolLinkRemoveProc,
       [&](const char* volume) { files_.MakeVolumeLink("/closed/vol", volume); },
       [&] { return client_->deleteVolLink(&dir, "vol"); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    c.add("projects");
    const auto addNext = [&] { c.add("archive"); };
    cluster_.server(Master).Inject(FileServerProgramId, c.procedure, Unheard(addNext));
    EXPECT_EQ(c.remove(), 0);
    EXPECT_TRUE(files_.Exists("/closed/vol"));
    EXPECT_EQ(Calls(c.procedure), 1);
    files_.Remove("/closed/vol");

    // Nothing is sent, for a repeat could remove a volume that comes later.
    EXPECT_EQ(c.remove(), ENOENT);
    EXPECT_EQ(Calls(c.procedure), 1);
  }
}

TEST_F(Repeats, TakeTheFirstFileThatTheyFindForTheOneThatWasMeant) {
  ours_ = files_.MakeFile("/log");
  standin::Node& master = cluster_.server(Master);
  master.Inject(FileServerProgramId, UnlinkProc, Unheard([] {}, EIO));
  master.Inject(FileServerProgramId, UnlinkProc, Unheard([&] { files_.MakeFile("/log"); }));
  EXPECT_EQ(client_->Unlink(&root_, "log"), 0);
  EXPECT_EQ(Show(), "log=theirs");
}

TEST_F(Repeats, RememberALossThroughLaterRefusals) {
  ours_ = files_.MakeFile("/log");
  const auto swap = [&](standin::Frame&) {
    files_.Rename("/log", "/kept");
    files_.MakeFile("/log");
  };
  standin::Node& master = cluster_.server(Master);
  master.Inject(FileServerProgramId, UnlinkProc, Unheard([] {}, EIO));
  master.Inject(FileServerProgramId, UnlinkProc, {.status = ESRCH, .forge = swap});
  EXPECT_EQ(client_->Unlink(&root_, "log", &ours_), 0);
  EXPECT_EQ(Show(), "kept=ours log=theirs");
}

TEST_F(Repeats, FindNoNameInADirectoryThatHasGone) {
  const std::function<int(const FidMsg&)> kChanges[] = {
      [&](const FidMsg& dir) { return client_->Unlink(&dir, "log", &ours_); },
      [&](const FidMsg& dir) { return client_->Rename(&dir, &root_, "log", "log", &ours_); },
  };
  for (const auto& change : kChanges) {
    const FidMsg dir = files_.MakeDir("/d");
    ours_ = files_.MakeFile("/d/log");
    for (const int procedure : {UnlinkProc, RenameProc}) {
      cluster_.server(Master).Inject(FileServerProgramId, procedure,
                                     Unheard([&] { files_.Remove("/d"); }));
    }
    EXPECT_EQ(change(dir), 0) << &change - kChanges;
    Heal();
  }
  EXPECT_EQ(Show(), "log=ours");
}

// Each attempt may take minutes, so there must be few.
TEST_F(Repeats, EndSoonOnASoftMountWhileNoServerAnswers) {
  client_->cidCache_.setHardMount(false);
  ours_ = files_.MakeFile("/log", "ours");
  const std::function<int()> kChanges[] = {
      [&] { return client_->Unlink(&root_, "log", &ours_); },
      [&] { return client_->Rename(&root_, &root_, "log", "old", &ours_); },
      [&] { return CutLog(); },
  };
  for (const auto& change : kChanges) {
    int requests = 0;
    Fault silence = Unheard([&] { ++requests; }, EIO);
    silence.times = 99;
    for (const int procedure :
         {UnlinkProc, RenameProc, SetattrSUProc, PathWalkPlusProc, GetattrProc}) {
      Inject(procedure, silence);
    }
    EXPECT_EQ(change(), EAGAIN);
    EXPECT_LE(requests, &change == &kChanges[2] ? 7 : 4) << &change - kChanges;
    Heal();
  }
}

TEST_F(Repeats, HaveNotTakenPlaceBecauseNoServerIsKnown) {
  ours_ = files_.MakeFile("/log");
  const std::function<int()> kChanges[] = {
      [&] { return client_->Unlink(&root_, "log", &ours_); },
      [&] { return client_->Rename(&root_, &root_, "log", "old", &ours_); },
  };
  const auto hideServers = [&] {
    client_->cidCache_.RemoveEntryForCid(root_.cid());
    cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc,
                           {.times = 99, .status = ENOENT});
  };
  for (const auto& change : kChanges) {
    for (const int procedure : {UnlinkProc, RenameProc}) {
      cluster_.server(Master).Inject(FileServerProgramId, procedure, Unheard(hideServers, EIO));
    }
    EXPECT_EQ(change(), ENOENT) << &change - kChanges;
    Heal();
    cluster_.rada().Heal();
  }
  EXPECT_EQ(Show(), "log=ours");
}

TEST_F(Repeats, CutOffNothingThatOthersHaveAppended) {
  const struct {
    const char* what;
    int status;  // of the first attempt: 0 if the file was cut
    const char* left;
    bool wasCut = false;  // whether other clients have cut the file some time before
    const char* before = "0123456789";
  } kCases[] = {{"done", 0, "0new"},
                {"not done", EIO, "0"},
                {"not done either", EIO, "0", true},
                {"done, with nothing to cut", 0, "0new", false, "0"}};
  for (const auto& c : kCases) {
    files_.MakeFile("/log", c.before);
    int err = 0;
    Inode* const file = client_->Open("/log", &err, /*failIfNotRegular=*/true, nullptr);
    if (c.wasCut) files_.Truncate("/log", 5);
    clock().Advance(c.wasCut ? 3000 : 0);
    const auto append = [&] { files_.Write("/log", files_.Stat("/log").size(), "new"); };
    cluster_.server(Master).Inject(FileServerProgramId, SetattrSUProc, Unheard(append, c.status));
    EXPECT_EQ(CutLog(), 0) << c.what;
    EXPECT_EQ(files_.Read("/log"), c.left) << c.what;
    EXPECT_EQ(file->fileSize(), strlen(c.left)) << c.what;
    client_->Close(file, false);
    files_.Remove("/log");
  }
}

TEST_F(Repeats, KnowTheirOwnWork) {
  files_.MakeVolume("/vol", "v");
  files_.MakeVolumeLink("/link", "v");
  files_.MakeKvFile("/theirs", UintKey);
  const FidMsg file = files_.MakeFile("/f");
  for (const char* name : {"user.a", "ace"}) {
    ASSERT_EQ(client_->SetXAttr(&file, name, strlen(name), "", 0), 0);
  }
  ClientFileAttr store;
  store.mode = 0644;
  store.keytype = UintKey;
  const struct {
    const char* what;
    int procedure;
    std::function<int()> change;
    int again;  // what a second call answers if its reply comes
  } kCases[] = {
      {"unmount", VolUnmountProc,
       [&] { return client_->UnmountVolume(&root_, "vol", "v", nullptr); }, ENOENT},
      {"volume link", VolLinkRemoveProc, [&] { return client_->deleteVolLink(&root_, "link"); },
       ENOENT},
      {"attribute", RemoveXAttrProc, [&] { return client_->RemoveXAttr(&file, "user.a", 6); },
       ENOENT},
      {"access expressions", RemoveXAttrProc, [&] { return client_->RemoveXAttr(&file, "ace", 3); },
       ENOENT},
      {"store", CreateKvstoreProc, [&] { return client_->CreateKvStore(&root_, "kv", &store); },
       EEXIST},
  };
  for (const auto& c : kCases) {
    cluster_.server(Master).Inject(FileServerProgramId, c.procedure, Unheard());
    EXPECT_EQ(c.change(), 0) << c.what;
    EXPECT_EQ(c.change(), c.again) << c.what;
  }
  cluster_.server(Master).Inject(FileServerProgramId, CreateKvstoreProc, Unheard());
  EXPECT_EQ(client_->CreateKvStore(&root_, "theirs", &store), EEXIST);
}

TEST_F(Repeats, AskTheMasterAlone) {
  ours_ = files_.MakeFile("/log");
  standin::Node& master = cluster_.server(Master);
  const auto asked = [&] { return master.Calls(FileServerProgramId, PathWalkPlusProc); };
  // After this answer, the client sends its ordinary look-ups to the other servers.
  master.Inject(FileServerProgramId, PathWalkPlusProc, {.status = ENODEV});
  FidMsg fid;
  ASSERT_EQ(client_->LookupFid("log", &fid, false, {.startFid = &root_}), 0);
  ASSERT_EQ(client_->LookupFid("log", &fid, false, {.startFid = &root_}), 0);
  ASSERT_EQ(asked(), 1);
  master.Inject(FileServerProgramId, UnlinkProc, Unheard());
  EXPECT_EQ(client_->Unlink(&root_, "log", &ours_), 0);
  EXPECT_EQ(asked(), 2);

  files_.MakeFile("/log", "0123456789");
  master.Inject(FileServerProgramId, SetattrSUProc, Unheard());
  EXPECT_EQ(CutLog(), 0);
  EXPECT_EQ(master.Calls(FileServerProgramId, GetattrProc), 1);
}

TEST_F(Repeats, TellTheSizeThatTheFileHasByThen) {
  const FidMsg log = files_.MakeFile("/log", "text");
  int err = 0;
  const std::function<Inode*()> byPath = [&] { return client_->Open("/log", &err, true, nullptr); };
  const std::function<Inode*()> byFid = [&] { return client_->Open(&log, &err, true); };
  const std::function<Inode*()> byCreating = [&] {
    ClientFileAttr attr;
    Inode* const inode = client_->Create(&root_, "log", &attr, nullptr, &err, &attr);
    err = err == EEXIST ? 0 : EIO;
    return inode;
  };
  // A reply to another thread tells the old size, and then another client empties the file.
  const auto others = [&] {
    if (files_.Stat("/log").size() == 0) return;
    client_->itab_->CacheThisInode(log, files_.Stat("/log"), client_->itab_->Stamp());
    files_.Truncate("/log", 0);
  };
  Inode* const reader = byPath();
  for (const auto& [procedure, open] :
       {std::pair{PathWalkPlusProc, byPath}, {GetattrProc, byFid}, {CreateProc, byCreating}}) {
    files_.Write("/log", 0, "text");
    Inject(procedure, Unheard(others));
    Inode* const writer = open();
    ASSERT_EQ(err, 0);
    EXPECT_EQ(writer->fileSize(), 0u) << procedure;
    client_->Close(writer, false);
  }
  client_->Close(reader, false);
}

}  // namespace
}  // namespace vorl::fs
