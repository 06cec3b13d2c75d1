// What the operations on names send: for whom, to which server, and with which line in
// the profile.

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr uid_t Ann = 1001;

// Whom a request names as its sender, and as the owner of what it makes.
struct Users {
  uint32_t sender;
  std::optional<uint32_t> owner;
};

template <class Request>
Users UsersOf(const std::string& message) {
  Request request;
  EXPECT_TRUE(request.ParseFromString(message));
  EXPECT_GT(request.creds().gids_size(), 0);
  Users users = {request.creds().uid(), {}};
  if constexpr (requires { request.sattr(); }) {
    if (request.sattr().has_uid()) users.owner = request.sattr().uid();
  }
  return users;
}

class Operations : public ClientTest {
 protected:
  enum Kind { Reads, Updates, Makes };
  struct Case {
    int procedure;
    Kind kind;
    Users (*usersOf)(const std::string&);
    std::function<int()> call;
  };

  Operations() {
    cluster_.AddVolume({.name = "spare"});
    files_.MakeFile("/ann/f", "", {.uid = Ann});
    file_ = files_.FidOf("/ann/f");
    kv_ = files_.MakeKvFile("/ann/kv", UintKey);
    key_.set_type(UintKey);
    files_.Put("/ann/kv", key_, "value");
    attr_.mode = 0644;
    attr_.mask = ModeBit;
    attr_.filesubType = FSTDevPipe;
  }

  // Each case may need what those before it have made.
  std::vector<Case> Cases() {
    ClusterClient* const c = client_.get();
    return {
        {PathWalkPlusProc, Reads, UsersOf<PathWalkPlusRequest>,
         [=, this] { return c->LookupFid("f", &fid_, true, {.startFid = &dir_}); }},
        {GetattrProc, Reads, UsersOf<GetattrRequest>,
         [=, this] { return c->DoGetAttr(&file_, &got_); }},
        {GetRootProc, Reads, UsersOf<GetRootRequest>, [=, this] { return c->GetRootInfo(&fid_); }},
        {SetattrSUProc, Updates, UsersOf<SetattrRequest>,
         [=, this] { return c->SetAttr(&file_, &attr_, false); }},
        {PermissionProc, Reads, UsersOf<PermissionRequest>,
         [=, this] { return c->hasAccess(&file_, AccessRead); }},
        {SetXAttrProc, Updates, UsersOf<SetXAttrRequest>,
         [=, this] { return c->SetXAttr(&file_, "user.a", 6, "v", 1); }},
        {GetXAttrProc, Reads, UsersOf<GetXAttrRequest>,
         [=, this] { return c->GetXAttr(&file_, "user.a", 6, nullptr); }},
        {ListXAttrProc, Reads, UsersOf<ListXAttrRequest>,
         [=, this] { return c->ListXAttr(&file_, nullptr); }},
        {RemoveXAttrProc, Updates, UsersOf<RemoveXAttrRequest>,
         [=, this] { return c->RemoveXAttr(&file_, "user.a", 6); }},
        {ReaddirProc, Reads, UsersOf<ReaddirRequest>,
         [=, this] { return c->ReaddirLite(&dir_, "ann", &listed_, false, 0, 0); }},
        {CreateProc, Makes, UsersOf<CreateRequest>,
         [=, this] {
           c->Close(c->Create(&dir_, "new", &attr_, "/ann/new", &err_, &got_), false);
           return err_;
         }},
        {CreateDevProc, Makes, UsersOf<CreateDevRequest>,
         [=, this] {
           c->CreateDevice(&dir_, "pipe", &attr_, "/ann/pipe", &err_, nullptr);
           return err_;
         }},
        {CreateKvstoreProc, Makes, UsersOf<CreateKvstoreRequest>,
         [=, this] { return c->CreateKvStore(&dir_, "store", &attr_); }},
        {CreateDanglingWithTimeoutProc, Makes, UsersOf<CreateDanglingWithTimeoutRequest>,
         [=, this] {
           CredentialsMsg creds;
           c->AddCredentials(&creds);
           return c->CreateDanglingWithTimeout(dir_.cid(), &kv_, FTRegular, FSTRegSpill, &creds,
                                               &fid_);
         }},
        {MkdirSUProc, Makes, UsersOf<MkdirRequest>,
         [=, this] { return c->Mkdir(&dir_, "d", {.mode = 0755, .chunkSize = 65536}, &fid_); }},
        {ReaddirProc, Reads, UsersOf<ReaddirRequest>,
         [=, this] { return c->RmdirsBatched(&fid_, nullptr); }},
        {RmdirProc, Updates, UsersOf<RmdirRequest>, [=, this] { return c->Rmdir(&dir_, "d"); }},
        {SymlinkProc, Makes, UsersOf<SymlinkRequest>,
         [=, this] { return c->createSymlink(&dir_, "/t", "s", &fid_); }},
        {ReadlinkProc, Reads, UsersOf<ReadlinkRequest>,
         [=, this] {
           char target[8];
           return c->Readlink(&fid_, target, sizeof target);
         }},
        {HardLinkProc, Updates, UsersOf<HardLinkRequest>,
         [=, this] { return c->Link(&file_, &dir_, "g"); }},
        {RenameProc, Updates, UsersOf<RenameRequest>,
         [=, this] { return c->Rename(&dir_, &dir_, "g", "h"); }},
        {UnlinkProc, Updates, UsersOf<UnlinkRequest>, [=, this] { return c->Unlink(&dir_, "h"); }},
        {VolMountProc, Makes, UsersOf<VolMountRequest>,
         [=, this] { return c->MountVolume(&dir_, "m", "/ann/m", "spare", nullptr, 0755); }},
        {VolUnmountProc, Updates, UsersOf<VolUnmountRequest>,
         [=, this] { return c->UnmountVolume(&dir_, "m", "spare", nullptr); }},
        {VolLinkAddProc, Makes, UsersOf<VolLinkAddRequest>,
         [=, this] { return c->createVolLink("spare", &dir_, "l", true, false); }},
        {VolLinkRemoveProc, Updates, UsersOf<VolLinkRemoveRequest>,
         [=, this] { return c->deleteVolLink(&dir_, "l"); }},
        {GetPathForFidProc, Reads, UsersOf<GetPathForFidRequest>,
         [=, this] {
           char* const path = c->GetMountPath(&file_, nullptr);
           const int err = path ? 0 : EIO;
           free(path);
           return err;
         }},
        {ContainerStatProc, Reads, UsersOf<ContainerStatRequest>,
         [=, this] {
           uint64_t size;
           return c->GetNameContainerSize(&dir_, &size);
         }},
        {KvstoreLookupProc, Reads, UsersOf<KvstoreLookupRequest>,
         [=, this] {
           KvstoreLookupResponse reply;
           return c->LookupKV(&kv_, &key_, &reply);
         }},
        {KvstoreScanProc, Reads, UsersOf<KvstoreScanRequest>,
         [=, this] {
           KvstoreScanResponse reply;
           return c->ScanKVBatch(&kv_, &key_, nullptr, &reply);
         }},
        {KvstoreScanProc, Updates, UsersOf<KvstoreScanRequest>,
         [=, this] {
           KvList list;
           return c->ScanKV(&kv_, "kv", nullptr, nullptr, 0, false, &list);
         }},
        {SnapVolumeV2Proc, Updates, UsersOf<SnapVolumeV2Request>,
         [=, this] {
           return c->createSnapshot("ann", cluster_.VolumeIdOf(dir_.cid()), dir_.cid(), "monday",
                                    false, 0, static_cast<const char*>(nullptr));
         }},
    };
  }

  standin::FileTree& files_ = cluster_.files();
  const FidMsg dir_ = files_.MakeVolume("/ann", "ann", {.uid = Ann});
  FidMsg file_, kv_, fid_;
  KvStoreKey key_;
  ClientFileAttr attr_, got_;
  std::vector<ClientFileAttr> listed_;
  int err_ = -1;
};

TEST_F(Operations, AreMadeForTheThreadsUserAndUpdatesGoToTheMaster) {
  // Reads go to the first of the replicas, server 0. Updates go to the master, server 2.
  cluster_.PlaceContainer(dir_.cid(), {2, 0, 1});
  cluster_.rada().Inject(
      RadaProgramId, rada::ContainerLookupProc,
      {.times = 99, .forge = standin::Change<rada::ContainerLookupResponse>([](auto* reply) {
                      for (auto& container : *reply->mutable_containers()) {
                        container.mutable_aservers()->SwapElements(0, 1);
                      }
                    })});
  ThreadIdentity ann(TestUser(Ann));
  for (const Case& c : Cases()) {
    SCOPED_TRACE(testing::Message() << "procedure " << c.procedure);
    const int server = c.kind == Reads ? 0 : 2;
    const int everywhere = Calls(c.procedure);
    const int there = cluster_.server(server).Calls(FileServerProgramId, c.procedure);
    ASSERT_EQ(c.call(), 0);
    // A path within a mount takes a request for each volume.
    EXPECT_EQ(Calls(c.procedure) - everywhere, c.procedure == GetPathForFidProc ? 2 : 1);
    ASSERT_GT(cluster_.server(server).Calls(FileServerProgramId, c.procedure), there);
    const Users users = c.usersOf(cluster_.server(server).Log().back().message);
    EXPECT_EQ(users.sender, Ann);
    EXPECT_EQ(users.owner, c.kind == Makes ? std::optional(Ann) : std::nullopt);
  }
}

TEST_F(Operations, ForANameThatNobodyHasSendNothing) {
  const char* const user = "no such user";
  uint64_t size;
  EXPECT_EQ(client_->LookupFid("/ann", &fid_, true, {.username = user}), EINVAL);
  EXPECT_EQ(client_->GetAttr(&file_, &got_, user), EINVAL);
  EXPECT_EQ(client_->GetFileSize(&file_, &size, user), EINVAL);
  EXPECT_EQ(client_->MountVolume(&dir_, "m", "/ann/m", "spare", user, 0755), EINVAL);
  EXPECT_EQ(client_->UnmountVolume(&dir_, "m", "spare", user), EINVAL);
  EXPECT_EQ(client_->GetMountPath(&file_, user), nullptr);
  EXPECT_EQ(client_->createSnapshot("ann", 1, dir_.cid(), "monday", false, 0, user), EINVAL);
  for (int i = 0; i < options_.servers; ++i) EXPECT_TRUE(cluster_.server(i).Log().empty());
}

TEST_F(Operations, SayInTheProfileWhatTheyDid) {
  testing::internal::CaptureStderr();
  GTrace::SetModuleLevel(TraceModule::ClntProfileRpc, TraceLevel::DEBUG);
  for (const Case& c : Cases()) c.call();
  GTrace::SetModuleLevel(TraceModule::ClntProfileRpc, GTrace::DefaultLevel);
  GT.load()->Flush();
  const std::string lines = testing::internal::GetCapturedStderr();

  const std::string dir = std::to_string(dir_.cid()) + ".16.2";
  for (const std::string& tail : std::vector<std::string>{
           "  Create File new, ppath /ann/new",
           "  CreateDev major 0, minor 0 File pipe, ppath /ann/pipe",
           "  Mkdir compress 1 chunksize 65536 DirName d ",
           "  Symlink Target = /t, File = s",
           "  Hardlink targetDirFid " + dir + " name g",
           "  Rename srcFid " + dir + "  dstFid  " + dir + " src g dst h ",
           "  VolMount volume spare Path /ann/m",
           "  VolLinkAdd vlink l vname spare",
           "  SnapVolumeV2 volume ann snapshot monday",
           std::to_string(kv_.uniq()) + "name kv",
       }) {
    EXPECT_NE(lines.find(tail + "\n"), std::string::npos) << tail << " in\n" << lines;
  }
}

}  // namespace
}  // namespace vorl::fs
