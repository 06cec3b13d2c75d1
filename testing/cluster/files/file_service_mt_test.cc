#include <gmock/gmock.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <sstream>
#include <thread>

#include "testing/cluster/files/files_testing.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class FileServers : public FileServersTest {
 protected:
  std::pair<FidMsg, std::string> PlaceOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    return {files_.FidOf(path.substr(0, slash)), path.substr(slash + 1)};
  }

  template <class Request>
  Request At(const std::string& path) {
    Request request;
    std::tie(*request.mutable_parent(), *request.mutable_name()) = PlaceOf(path);
    if constexpr (requires { request.needrespattrs(); }) request.set_needrespattrs(true);
    return request;
  }

  PathWalkPlusResponse Walk(const FidMsg& from, const std::vector<std::string>& names) {
    PathWalkPlusRequest request;
    *request.mutable_parent() = from;
    for (const std::string& name : names) request.add_pathcomponents(name);
    return Ask<PathWalkPlusResponse>(PathWalkPlusProc, request);
  }

  GetattrResponse GetAttr(const FidMsg& fid) {
    GetattrRequest request;
    *request.mutable_node() = fid;
    return Ask<GetattrResponse>(GetattrProc, request);
  }

  // Runs one of the commands below, such as "mkdir /a/b", and returns the reply's status.
  int Do(const std::string& line) {
    std::string command, a, b;
    std::istringstream(line) >> command >> a >> b;
    if (command == "create") return Ask<CreateResponse>(CreateProc, At<CreateRequest>(a)).status();
    if (command == "mkdir") return Ask<MkdirResponse>(MkdirSUProc, At<MkdirRequest>(a)).status();
    if (command == "unlink") return Ask<UnlinkResponse>(UnlinkProc, At<UnlinkRequest>(a)).status();
    if (command == "rmdir") return Ask<RmdirResponse>(RmdirProc, At<RmdirRequest>(a)).status();
    if (command == "unmount") {
      return Ask<VolUnmountResponse>(VolUnmountProc, At<VolUnmountRequest>(a)).status();
    }
    if (command == "unlinkvol") {
      return Ask<VolLinkRemoveResponse>(VolLinkRemoveProc, At<VolLinkRemoveRequest>(a)).status();
    }
    if (command == "mount") {
      auto request = At<VolMountRequest>(a);
      request.set_volname(b);
      return Ask<VolMountResponse>(VolMountProc, request).status();
    }
    if (command == "linkvol") {
      auto request = At<VolLinkAddRequest>(a);
      request.set_volname(b);
      request.mutable_sattr()->mutable_vollinkattr()->set_type(VolLinkAttrTypeMirror);
      return Ask<VolLinkAddResponse>(VolLinkAddProc, request).status();
    }
    if (command == "symlink") {
      auto request = At<SymlinkRequest>(a);
      request.set_symname(b);
      return Ask<SymlinkResponse>(SymlinkProc, request).status();
    }
    if (command == "link") {
      HardLinkRequest request;
      *request.mutable_sourcefid() = files_.FidOf(a);
      std::tie(*request.mutable_targetdirfid(), *request.mutable_linkname()) = PlaceOf(b);
      return Ask<HardLinkResponse>(HardLinkProc, request).status();
    }
    EXPECT_EQ(command, "rename");
    RenameRequest request;
    std::tie(*request.mutable_srcparent(), *request.mutable_srcname()) = PlaceOf(a);
    std::tie(*request.mutable_dstparent(), *request.mutable_dstname()) = PlaceOf(b);
    return Ask<RenameResponse>(RenameProc, request).status();
  }

  std::string PathOf(const FidMsg& fid) {
    GetPathForFidRequest request;
    *request.mutable_node() = fid;
    const auto reply = Ask<GetPathForFidResponse>(GetPathForFidProc, request);
    return cluster_.FindVolume({.id = static_cast<int>(reply.volid())})->name + ':' +
           reply.pathname();
  }

  SnapVolumeResponse Snap(const std::string& volume, const std::string& name, uint64_t verifier) {
    SnapVolumeV2Request request;
    request.set_snapname(name);
    request.set_volid(cluster_.FindVolume({.name = volume})->id);
    request.set_rwrootcid(*cluster_.FindVolume({.name = volume})->containers.begin());
    request.set_verifier(verifier);
    return Ask<SnapVolumeResponse>(SnapVolumeV2Proc, request);
  }
};

TEST_F(FileServers, StartWithARootOfThisUser) {
  EXPECT_EQ(files_.Stat("/").uid(), geteuid());
  EXPECT_EQ(files_.Stat("/").chunksize(), 256u << 20);
  EXPECT_FALSE(files_.Stat("/").cancompress());
  Cluster other({.otherClusters = {"far"}});
  EXPECT_THAT(other.files().ListAll("/"), ElementsAre("/vorl", "/vorl/far"));
  EXPECT_EQ(other.files().ReadLink("/vorl/far"), "/vorl/far");
  EXPECT_THROW(files_.Stat("/missing"), std::system_error);
}

TEST_F(FileServers, AnswerOnlyWhatIsTheirs) {
  server_ = 3;
  EXPECT_EQ(GetAttr(files_.FidOf("/")).status(), ENODEV);
  EXPECT_EQ(Do("mkdir /d"), ENODEV);
  server_ = 1;
  EXPECT_EQ(GetAttr(files_.FidOf("/")).status(), 0);
  EXPECT_EQ(Do("mkdir /d"), ESRCH);
  cluster_.KillServer(0);
  EXPECT_EQ(Do("mkdir /d"), 0);

  FidMsg fid = files_.FidOf("/d");
  const uint32_t uniq = fid.uniq();
  fid.set_uniq(0);
  EXPECT_EQ(GetAttr(fid).attr().childuniq(), uniq);
  fid.set_uniq(uniq + 1);
  EXPECT_EQ(GetAttr(fid).status(), ESTALE);
}

TEST_F(FileServers, WalkAsFarAsTheyCan) {
  files_.MakeFile("/a/b/f");
  files_.MakeSymlink("/a/link", "/a/b");
  files_.MakeDir("/a/far", {.cid = cluster_.AddContainer()});
  files_.MakeDir("/a/closed", {.mode = 0700, .uid = Bob});
  AddVolume("v", "/a/vol");
  const struct {
    std::vector<std::string> names;
    int status;
    PathWalkStatus stop;
    int results;
  } cases[] = {
      {{"."}, 0, WalkDone, 1},
      {{"a", "b", "f"}, 0, WalkDone, 3},
      {{"..", "a", "b", "..", ".", "b"}, 0, WalkDone, 6},
      {{"a", "link", "f"}, 0, WalkAbortedAtSymlink, 2},
      {{"a", "link"}, 0, WalkAbortedAtSymlink, 2},
      {{"a", "vol", "x"}, 0, WalkAbortedAtVolLink, 2},
      {{"a", "far", "x"}, 0, WalkAbortedAtContainer, 2},
      {{"a", "x", "y"}, ENOENT, WalkAbortedOnError, 1},
      {{"a", "b", "f", "x"}, ENOTDIR, WalkAbortedOnError, 3},
      {{"a", "closed"}, 0, WalkDone, 2},
      {{"a", "closed", "x"}, EACCES, WalkAbortedOnError, 2},
      {{"a/b"}, EINVAL, WalkAbortedOnError, 0},
      {{std::string(256, 'x')}, ENAMETOOLONG, WalkAbortedOnError, 0},
  };
  user_ = Ann;
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.names));
    const auto reply = Walk(files_.FidOf("/"), c.names);
    EXPECT_EQ(reply.status(), c.status);
    EXPECT_EQ(reply.pstatus(), c.stop);
    EXPECT_EQ(reply.presult_size(), c.results);
  }
  EXPECT_EQ(Show(Walk(files_.FidOf("/a"), {"b", "f"}).presult(1).node()),
            Show(files_.FidOf("/a/b/f")));
  EXPECT_EQ(Walk(files_.FidOf("/a"), {"vol"}).presult(0).attr().volname(), "v");
  EXPECT_EQ(Walk(files_.FidOf("/a/closed"), {"."}).status(), 0);
  EXPECT_EQ(Show(Walk(files_.FidOf("/a/vol"), {".."}).presult(0).node()), Show(files_.FidOf("/a")));
}

TEST_F(FileServers, CreateAsTheyAreTold) {
  files_.MakeDir("/d", {.chunkSize = 1 << 20, .compressor = FCT_ZLIB});
  auto request = At<CreateRequest>("/d/f");
  request.set_needcontainersize(true);
  SetattrMsg* sattr = request.mutable_sattr();
  sattr->set_mode(0100640);
  sattr->set_uid(Ann);
  sattr->mutable_atime()->set_sec(5);
  sattr->mutable_atime()->set_husec(1234);
  *sattr->mutable_mtime() = sattr->atime();
  const auto made = Ask<CreateResponse>(CreateProc, request);
  const AttrMsg& attr = made.postchildattr();
  EXPECT_EQ(made.status(), 0);
  EXPECT_EQ(attr.mode(), 0640u);
  EXPECT_EQ(attr.uid(), Ann);
  EXPECT_EQ(attr.nlink(), 1u);
  EXPECT_EQ(attr.mtime().husec(), 1234u);
  EXPECT_EQ(attr.atime().sec(), 5u);
  EXPECT_EQ(attr.chunksize(), 1u << 20);
  EXPECT_TRUE(attr.cancompress());
  EXPECT_EQ(attr.compressortype(), uint32_t{FCT_ZLIB});
  EXPECT_EQ(Show(attr.parent()), Show(files_.FidOf("/d")));
  EXPECT_EQ(made.postparentattr().size(), 1u);
  EXPECT_EQ(made.containernumblocks(), 5u);  // with /, /.snapshot and /vorl

  const auto again = Ask<CreateResponse>(CreateProc, request);
  EXPECT_EQ(again.status(), EEXIST);
  EXPECT_EQ(Show(again.child()), Show(made.child()));
  EXPECT_EQ(again.postchildattr().SerializeAsString(), attr.SerializeAsString());

  auto device = At<CreateDevRequest>("/d/tty");
  EXPECT_EQ(Ask<CreateDevResponse>(CreateDevProc, device).status(), EINVAL);
  device.set_subtype(FSTDevChar);
  device.set_major(4);
  EXPECT_EQ(Ask<CreateDevResponse>(CreateDevProc, device).postchildattr().major(), 4);
  EXPECT_EQ(files_.Stat("/d/tty").type(), FTDevice);

  EXPECT_EQ(Do("symlink /d/l ../x"), 0);
  ReadlinkRequest link;
  *link.mutable_node() = files_.FidOf("/d/l");
  EXPECT_EQ(Ask<ReadlinkResponse>(ReadlinkProc, link).symname(), "../x");
  *link.mutable_node() = made.child();
  EXPECT_EQ(Ask<ReadlinkResponse>(ReadlinkProc, link).status(), EINVAL);
}

TEST_F(FileServers, RefuseChangesAsPosixDoes) {
  files_.MakeDir("/", {.mode = 0777});
  files_.MakeDir("/d", {.mode = 0777});
  files_.MakeDir("/d/sub", {.mode = 0777});
  files_.MakeDir("/empty");
  files_.MakeFile("/f");
  files_.MakeFile("/g");
  files_.MakeDir("/bobs", {.uid = Bob});
  files_.MakeFile("/bobs/f");
  files_.MakeDir("/tmp", {.mode = 01777, .uid = Bob});
  files_.MakeFile("/tmp/bobs", "", {.uid = Bob});
  AddVolume("v", "/vol");
  files_.MakeDir("/vol", {.mode = 0777});
  AddVolume("spare");
  files_.MakeVolumeLink("/vlink", "spare");
  files_.MakeDir("/vlink/d", {.mode = 0777});
  cluster_.AddSnapshot("v", "s");
  files_.SetRenameReplaces(false);
  const std::vector<std::string> before = files_.ListAll("/");

  const std::pair<const char*, int> cases[] = {
      {"create /f/x", ENOTDIR},
      {"create /bobs/x", EACCES},
      {"mkdir /bobs/f", EEXIST},
      {"mkdir /d/..", EEXIST},
      {"mkdir /d/", EINVAL},
      {"mkdir /vol/.snapshot/x", EROFS},
      {"mkdir /vol/.snapshot/s/x", EROFS},
      {"symlink /l", ENOENT},
      {"unlink /x", ENOENT},
      {"unlink /empty", EISDIR},
      {"unlink /vol", EBUSY},
      {"unlink /bobs/f", EACCES},
      {"unlink /tmp/bobs", EPERM},
      {"rmdir /f", ENOTDIR},
      {"rmdir /d", ENOTEMPTY},
      {"rmdir /d/sub/.", EINVAL},
      {"rmdir /vol", EBUSY},
      {"rmdir /vlink", ENOTDIR},
      {"rmdir /.snapshot", EROFS},
      {"rmdir /vol/.snapshot/s", EROFS},
      {"link /f /g", EEXIST},
      {"link /d /x", EPERM},
      {"link /f /vol/x", EXDEV},
      {"rename /x /g", ENOENT},
      {"rename /f /g", EEXIST},
      {"rename /f /f", 0},
      {"rename /bobs/f /g", EACCES},
      {"rename /f /bobs/f", EACCES},
      {"rename /f /tmp/bobs", EPERM},
      {"rename /f /vol/x", EXDEV},
      {"rename /f /empty", EISDIR},
      {"rename /empty /f", ENOTDIR},
      {"rename /empty /d", ENOTEMPTY},
      {"rename /d /d/sub/x", EINVAL},
      {"rename /d/sub /d", ENOTEMPTY},
      {"rename /vol /x", EBUSY},
      {"rename /empty /vol", EBUSY},
      {"mount /x unknown", ENOENT},
      {"mount /x v", EBUSY},
      {"mount /x vorl.cluster.root", EBUSY},
      {"mount /vol v", EEXIST},
      {"mount /vlink/d/x spare", EINVAL},
      {"unmount /vlink", EINVAL},
      {"linkvol /x unknown", ENOENT},
      {"unlinkvol /vol", EBUSY},
      {"unlinkvol /f", EINVAL},
  };
  user_ = Ann;
  for (const auto& [command, status] : cases) EXPECT_EQ(Do(command), status) << command;
  EXPECT_EQ(files_.ListAll("/"), before);
}

TEST_F(FileServers, KeepAFileUntilItsLastNameGoes) {
  const FidMsg file = files_.MakeFile("/a/f", "bytes");
  const FidMsg replaced = files_.MakeFile("/b/g");
  EXPECT_EQ(Do("link /a/f /b/f"), 0);
  EXPECT_EQ(files_.Stat("/a/f").nlink(), 2u);
  EXPECT_EQ(Do("unlink /a/f"), 0);
  EXPECT_EQ(Do("rename /b/f /b/g"), 0);
  EXPECT_EQ(GetAttr(replaced).status(), ESTALE);
  EXPECT_EQ(Do("rename /b /a/b"), 0);
  EXPECT_EQ(files_.Stat("/a").nlink(), 3u);
  EXPECT_EQ(files_.Stat("/").nlink(), 4u);
  EXPECT_EQ(PathOf(file), "vorl.cluster.root:/a/b/g");
  EXPECT_EQ(files_.Read("/a/b/g"), "bytes");
  EXPECT_EQ(Do("unlink /a/b/g"), 0);
  EXPECT_EQ(GetAttr(file).status(), ESTALE);
  EXPECT_EQ(Do("rmdir /a/b"), 0);
  EXPECT_THAT(files_.ListAll("/"), ElementsAre("/a", "/vorl"));
}

TEST_F(FileServers, LetOnlyTheRightUsersChangeAttributes) {
  using Sattr = SetattrMsg*;
  const struct {
    const char* what;
    uint32_t user, mode;
    std::function<void(Sattr)> change;
    int status;
    bool checkOwner = true;
  } cases[] = {
      {"the owner's mode", Ann, 0, [](Sattr s) { s->set_mode(0600); }, 0},
      {"another's mode", Bob, 0666, [](Sattr s) { s->set_mode(0600); }, EPERM},
      {"a writer clears set-id", Bob, 06666, [](Sattr s) { s->set_mode(0666); }, 0},
      {"a writer sets set-id", Bob, 0666, [](Sattr s) { s->set_mode(04666); }, EPERM},
      {"a reader clears set-id", Bob, 04644, [](Sattr s) { s->set_mode(0644); }, EPERM},
      {"giving away", Ann, 0644, [](Sattr s) { s->set_uid(Bob); }, EPERM},
      {"root gives away", Root, 0644, [](Sattr s) { s->set_uid(Bob); }, 0},
      {"a group of one's own", Ann, 0644, [](Sattr s) { s->set_gid(Ann); }, 0},
      {"a foreign group", Ann, 0644, [](Sattr s) { s->set_gid(Bob); }, EPERM},
      {"another's chunk size", Bob, 0666, [](Sattr s) { s->set_chunksize(0); }, EPERM},
      {"a writer's server time", Bob, 0660, [](Sattr s) { s->set_setservermtime(true); }, 0},
      {"a reader's server time", Bob, 0646, [](Sattr s) { s->set_setservermtime(true); }, EACCES},
      {"a writer truncates", Bob, 0660, [](Sattr s) { s->set_size64(1); }, 0},
      {"the owner may not write", Ann, 0444, [](Sattr s) { s->set_size64(1); }, EACCES},
      {"and isn't checked", Ann, 0444, [](Sattr s) { s->set_size64(1); }, 0, false},
      {"others still are", Bob, 0444, [](Sattr s) { s->set_size64(1); }, EACCES, false},
      {"too large", Ann, 0644, [](Sattr s) { s->set_size64(UINT64_MAX); }, EFBIG},
  };
  for (const auto& c : cases) {
    SetattrRequest request;
    *request.mutable_node() =
        files_.MakeFile(c.what, "", {.mode = c.mode, .uid = Ann, .gid = Staff});
    request.set_checkpermsforowner(c.checkOwner);
    request.set_needrespattrs(true);
    c.change(request.mutable_sattr());
    const std::string before = files_.Stat(c.what).SerializeAsString();
    user_ = c.user;
    const auto reply = Ask<SetattrResponse>(SetattrSUProc, request);
    EXPECT_EQ(reply.status(), c.status) << c.what;
    EXPECT_EQ(files_.Stat(c.what).SerializeAsString(),
              c.status == 0 ? reply.attr().SerializeAsString() : before)
        << c.what;
  }
  EXPECT_EQ(files_.Stat("the owner's mode").mode(), 0600u);
  EXPECT_EQ(files_.Stat("root gives away").uid(), Bob);
  EXPECT_EQ(files_.Stat("a group of one's own").gid(), Ann);
  EXPECT_EQ(files_.Stat("a writer truncates").size(), 1u);
}

TEST_F(FileServers, GrantRightsByModeBits) {
  PermissionRequest request;
  *request.mutable_fid() = files_.MakeFile("/f", "", {.mode = 0460, .uid = Ann, .gid = Staff});
  request.set_access(AccessRead | AccessModify | AccessExecute);
  for (const auto& [user, granted] : {std::pair{Ann, 1u}, {Bob, 5u}, {Root, 5u}}) {
    user_ = user;
    EXPECT_EQ(Ask<PermissionResponse>(PermissionProc, request).access(), granted) << user;
  }
}

TEST_F(FileServers, ListInBatchesWhileNamesGo) {
  for (const char* name : {"/d/e", "/d/b", "/d/c"}) files_.MakeFile(name);
  files_.MakeDir("/d/a");
  files_.MakeVolumeLink("/d/hidden", "v", VolLinkAttrTypeWritable, true);
  ReaddirRequest request;
  *request.mutable_parent() = files_.FidOf("/d");
  // Returns the next part of the listing: "*" marks a name with attributes, "$" the end.
  const auto next = [&] {
    const auto reply = Ask<ReaddirResponse>(ReaddirProc, request);
    std::string text;
    for (const ReaddirEnt& entry : reply.ent()) {
      text += entry.name() + (entry.has_attr() ? "* " : " ");
      request.set_cookie(entry.cookie());
    }
    return reply.eod() ? text + '$' : text;
  };
  request.set_dircount(3);
  request.set_dironlyattrs(true);
  EXPECT_EQ(next(), ".* ..* e ");
  files_.Remove("/d/e");
  EXPECT_EQ(next(), "b c a* $");
  request.set_showhidden(true);
  request.set_dironlyattrs(false);
  request.set_needrespattrschild(true);
  EXPECT_EQ(next(), "hidden* $");
  EXPECT_EQ(next(), "$");

  request.set_cookie(0);
  request.set_dircount(100);
  request.set_bytecount(300);
  const auto limited = Ask<ReaddirResponse>(ReaddirProc, request);
  EXPECT_LE(limited.ByteSizeLong(), 300u);
  EXPECT_GT(limited.ent_size(), 1);
  EXPECT_FALSE(limited.eod());
  request.set_bytecount(1);
  EXPECT_EQ(next(), ".* ");

  files_.Change("/d", {.mode = 0711, .uid = Bob});
  user_ = Ann;
  EXPECT_EQ(Ask<ReaddirResponse>(ReaddirProc, request).status(), EACCES);
}

TEST_F(FileServers, KeepExtendedAttributes) {
  const FidMsg file = files_.MakeFile("/f", "", {.uid = Ann});
  SetXAttrRequest set;
  GetXAttrRequest get;
  ListXAttrRequest list;
  RemoveXAttrRequest remove;
  *set.mutable_node() = *get.mutable_node() = *list.mutable_node() = *remove.mutable_node() = file;
  *set.mutable_name() = *get.mutable_name() = *remove.mutable_name() = "user.a";
  set.set_value(std::string("x\0y", 3));
  user_ = Bob;
  EXPECT_EQ(Ask<SetXAttrResponse>(SetXAttrProc, set).status(), EACCES);
  user_ = Ann;
  EXPECT_EQ(Ask<ListXAttrResponse>(ListXAttrProc, list).status(), ENOENT);
  EXPECT_EQ(Ask<SetXAttrResponse>(SetXAttrProc, set).status(), 0);
  EXPECT_EQ(Ask<GetXAttrResponse>(GetXAttrProc, get).value(), set.value());
  set.set_name("ace");
  EXPECT_EQ(Ask<SetXAttrResponse>(SetXAttrProc, set).status(), 0);
  EXPECT_TRUE(files_.Stat("/f").hasace());
  EXPECT_THAT(Ask<ListXAttrResponse>(ListXAttrProc, list).names(), ElementsAre("user.a"));
  EXPECT_EQ(Ask<RemoveXAttrResponse>(RemoveXAttrProc, remove).status(), 0);
  EXPECT_EQ(Ask<RemoveXAttrResponse>(RemoveXAttrProc, remove).status(), ENOENT);
  EXPECT_EQ(Ask<GetXAttrResponse>(GetXAttrProc, get).status(), ENOENT);
}

TEST_F(FileServers, TellTheLocationServiceOfMounts) {
  AddVolume("v");
  files_.MakeDir("/a");
  EXPECT_EQ(Do("mount /a/vol v"), 0);
  const FidMsg file = files_.MakeFile("/a/vol/d/f");
  EXPECT_EQ(PathOf(file), "v:/d/f");
  EXPECT_EQ(PathOf(files_.FidOf("/a/vol")), "v:");
  EXPECT_EQ(cluster_.FindVolume({.name = "v"})->mountDir, "/a/vol");
  EXPECT_EQ(Do("rename /a /b"), 0);
  EXPECT_EQ(PathOf(cluster_.FindVolume({.mountDir = "/b/vol"}).value().mountFid),
            "vorl.cluster.root:/b/vol");

  EXPECT_EQ(Do("linkvol /l1 v"), 0);
  EXPECT_EQ(Do("linkvol /l2 v"), 0);
  EXPECT_EQ(Do("unmount /b/vol"), 0);
  EXPECT_EQ(cluster_.FindVolume({.name = "v"})->mountDir, "");
  EXPECT_EQ(Show(files_.FidOf("/l1/d/f")), Show(file));
  EXPECT_EQ(Do("unlink /l1"), 0);
  EXPECT_EQ(Do("unlinkvol /l2"), 0);
  EXPECT_EQ(Do("mount /again v"), 0);
  EXPECT_THAT(files_.ListAll("/"), ElementsAre("/again", "/again/d", "/again/d/f", "/b", "/vorl"));
}

TEST_F(FileServers, TakeSnapshots) {
  const int cid = AddVolume("v", "/vol");
  files_.MakeDir("/vol/far", {.cid = cluster_.AddContainer({0}, "v")});
  files_.MakeFile("/vol/far/f", "old");
  files_.Change("/vol", {.uid = Ann});
  user_ = Bob;
  EXPECT_EQ(Snap("v", "s", 7).status(), EPERM);
  user_ = Ann;
  const auto taken = Snap("v", "s", 7);
  EXPECT_EQ(taken.status(), 0);
  const auto again = Snap("v", "s", 8);
  EXPECT_EQ(again.status(), EEXIST);
  EXPECT_EQ(again.snapshotinfo().verifier(), 7u);
  EXPECT_FALSE(again.snapshotinfo().snapshotinprogress());

  files_.Write("/vol/far/f", 0, "new");
  files_.Remove("/vol/far");
  EXPECT_EQ(files_.Read("/vol/.snapshot/s/far/f"), "old");
  EXPECT_THAT(files_.List("/vol"), IsEmpty());
  EXPECT_THAT(files_.List("/vol/.snapshot"), ElementsAre("s"));
  EXPECT_EQ(PathOf(files_.FidOf("/vol/.snapshot/s/far/f")), "v:/.snapshot/s/far/f");

  const auto walk = Walk(files_.FidOf("/vol"), {".snapshot", "s", "far"});
  ASSERT_EQ(walk.presult_size(), 2);
  EXPECT_EQ(walk.pstatus(), WalkAbortedAtContainer);
  EXPECT_EQ(walk.presult(0).node().cinum(), 17u);
  EXPECT_EQ(walk.presult(1).snapmap().rwcid(), static_cast<uint32_t>(cid));
  EXPECT_EQ(walk.presult(1).snapmap().snapcid(), walk.presult(1).node().cid());
  EXPECT_EQ(Walk(walk.presult(1).node(), {"far"}).pstatus(), WalkAbortedAtContainer);

  cluster_.RemoveSnapshot(taken.snapshotinfo().snapshotid());
  EXPECT_THAT(files_.List("/vol/.snapshot"), IsEmpty());
  EXPECT_FALSE(files_.Stat(walk.presult(1).node()));
}

TEST_F(FileServers, ScanKeysInPages) {
  auto create = At<CreateKvstoreRequest>("/kv");
  create.mutable_sattr()->set_keytype(LongKey);
  const FidMsg store = Ask<CreateKvstoreResponse>(CreateKvstoreProc, create).child();
  const auto key = [](uint64_t number) {
    KvStoreKey key;
    key.set_type(LongKey);
    key.set_longkey(number);
    return key;
  };
  for (const int i : {256, 1, 900, 2, 3, 255, 1000}) files_.Put("/kv", key(i), std::to_string(i));

  KvstoreLookupRequest lookup;
  *lookup.mutable_fid() = store;
  *lookup.mutable_key() = key(255);
  EXPECT_EQ(Ask<KvstoreLookupResponse>(KvstoreLookupProc, lookup).value(), "255");
  *lookup.mutable_key() = key(4);
  EXPECT_EQ(Ask<KvstoreLookupResponse>(KvstoreLookupProc, lookup).status(), ENOENT);
  lookup.mutable_key()->set_type(VarKey);
  EXPECT_EQ(Ask<KvstoreLookupResponse>(KvstoreLookupProc, lookup).status(), EINVAL);

  KvstoreScanRequest scan;
  *scan.mutable_fid() = store;
  *scan.mutable_startkey() = key(2);
  *scan.mutable_endkey() = key(900);
  std::string pages;
  for (bool more = true; more; pages += "| ") {
    const auto page = Ask<KvstoreScanResponse>(KvstoreScanProc, scan);
    for (const KvMsg& pair : page.kvmsg()) pages += pair.value() + ' ';
    *scan.mutable_startkey() = page.cookie();
    more = page.hasmore();
  }
  EXPECT_EQ(pages, "2 3 255 256 | 900 | ");

  scan.Clear();
  *scan.mutable_fid() = files_.FidOf("/");
  EXPECT_EQ(Ask<KvstoreScanResponse>(KvstoreScanProc, scan).status(), EINVAL);
  scan.set_scandir(true);
  EXPECT_EQ(Ask<KvstoreScanResponse>(KvstoreScanProc, scan).kvmsg(0).key().varkey(), "kv");
}

TEST_F(FileServers, NameTablesLateAndTellOfTheirEnd) {
  std::vector<std::string> removed;
  std::mutex mtx;
  files_.OnTableRemoved([&](const FidMsg& table) {
    std::lock_guard<std::mutex> hold(mtx);
    if (!files_.Stat(table)) removed.push_back(Show(table));
  });
  FidMsg table;
  ASSERT_EQ(files_.Create({}, files_.FidOf("/"), "", {.nameless = true}, &table), 0);

  CreateDanglingWithTimeoutRequest dangling;
  dangling.set_cid(cluster_.AddContainer({0}));
  *dangling.mutable_parent() = table;
  dangling.set_fsubtype(FSTRegSpill);
  dangling.mutable_sattr()->set_chunksize(0);
  const FidMsg spill =
      Ask<CreateDanglingWithTimeoutResponse>(CreateDanglingWithTimeoutProc, dangling).child();
  EXPECT_EQ(spill.cid(), dangling.cid());
  const AttrMsg attr = files_.Stat(spill).value();
  EXPECT_EQ(attr.chunksize(), 0u);
  EXPECT_EQ(attr.subtype(), FSTRegSpill);
  EXPECT_EQ(Show(attr.parent()), Show(table));

  auto connect = At<DirConnectRequest>("/vorl");
  *connect.mutable_child() = table;
  EXPECT_EQ(Ask<DirConnectResponse>(DirConnectProc, connect).status(), EEXIST);
  connect.set_name("t");
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(Ask<DirConnectResponse>(DirConnectProc, connect).status(), 0);
  EXPECT_EQ(files_.Stat("/t").subtype(), FSTKvTable);
  EXPECT_EQ(files_.Discard(table), EBUSY);
  EXPECT_EQ(files_.Discard(spill), 0);
  EXPECT_EQ(Do("unlink /t"), 0);
  std::lock_guard<std::mutex> hold(mtx);
  EXPECT_THAT(removed, ElementsAre(Show(table)));
}

TEST_F(FileServers, ServeManyAtOnce) {
  std::vector<std::thread> threads;
  for (const std::string dir : {"/a", "/b", "/c"}) {
    files_.MakeDir(dir);
    threads.emplace_back([this, dir] {
      for (int i = 0; i < 30; ++i) {
        EXPECT_EQ(Do("create " + dir + "/f"), 0);
        EXPECT_EQ(Snap("vorl.cluster.root", dir.substr(1) + std::to_string(i), 1).status(), 0);
        EXPECT_EQ(Walk(files_.FidOf(dir), {"f"}).status(), 0);
        EXPECT_EQ(Do("unlink " + dir + "/f"), 0);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(files_.Exists("/.snapshot/b29/b/f"));
}

}  // namespace
}  // namespace vorl::fs::standin
