// Tests of the natives in situations that a Java program can't bring about: minutes pass, or a
// server answers in an unusual way. The natives are called from C++, in a Java virtual machine.

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/jni/client_open.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/natives.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"

// The Java virtual machine handles these signals itself, and never frees its memory.
extern "C" JNIEXPORT const char* __asan_default_options() {
  return "detect_leaks=0:handle_segv=0:handle_sigbus=0:handle_sigfpe=0:handle_sigill=0";
}

VORL_CLIENT(jint, mkdirs)
(JNIEnv*, jobject, jlong, jstring, jint, jint, jboolean, jlong, jobject, jboolean, jboolean,
 jobject);
VORL_CLIENT(jint, setace)
(JNIEnv*, jobject, jlong, jstring, jbyteArray, jboolean, jstring, jobject, jobject);
VORL_CLIENT(jstring, getPathFromFid)(JNIEnv*, jobject, jlong, jstring, jint, jint, jint, jobject);
VORL_CLIENT(jobjectArray, getBlockInfo)
(JNIEnv*, jobject, jlong, jstring, jlong, jlong, jboolean, jboolean, jobject);
VORL_CLIENT(jint, closeFile)(JNIEnv*, jclass, jlong, jlong);
VORL_CLIENT(jint, rename)(JNIEnv*, jobject, jlong, jstring, jstring, jobject, jobject);
VORL_CLIENT(jint, truncate)(JNIEnv*, jobject, jlong, jstring, jlong, jobject, jobject);
VORL_CLIENT(jint, remove)
(JNIEnv*, jobject, jlong, jstring, jboolean, jboolean, jobject, jobject);

namespace vorl::fs {
namespace {

class FileNatives : public ClientTest {
 protected:
  static void SetUpTestSuite() {
    void* const library = dlopen(LIBJVM, RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    const auto create =
        reinterpret_cast<decltype(&JNI_CreateJavaVM)>(dlsym(library, "JNI_CreateJavaVM"));
    char classes[] = "-Djava.class.path=" CLASSES, checks[] = "-Xcheck:jni";
    JavaVMOption options[] = {{classes, nullptr}, {checks, nullptr}};
    JavaVMInitArgs args = {JNI_VERSION_1_8, std::size(options), options, false};
    ASSERT_EQ(create(&vm_, reinterpret_cast<void**>(&env_), &args), JNI_OK);
  }
  static void TearDownTestSuite() { vm_->DestroyJavaVM(); }

  // Java never closes the handle, so the test stays the client's owner.
  static jlong Handle(const std::unique_ptr<ClusterClient>& client) {
    return HandClientToJava(client.get());
  }
  static jobject New(const char* className) {
    return env_->AllocObject(env_->FindClass(className));
  }
  static jfieldID Field(jobject object, const char* name, const char* signature) {
    return env_->GetFieldID(env_->GetObjectClass(object), name, signature);
  }
  FidMsg FidOf(const char* path) {
    FidMsg fid;
    EXPECT_EQ(0, client_->LookupFid(path, &fid, true));
    return fid;
  }

  static inline JavaVM* vm_;
  static inline JNIEnv* env_;
  const LocalFrame frame_{env_, 100};
};

TEST_F(FileNatives, ARefusedUserIs13AndSendsNothing) {
  if (getuid() != 0) GTEST_SKIP() << "only root can grant the right";
  const std::string dir = cluster_.installRoot().path() + "/conf/proxy";
  cluster_.installRoot().Write("conf/proxy/root", "");
  chmod(dir.c_str(), 0755);
  setenv("VORL_IMPERSONATION_ENABLED", "1", 1);
  const auto proxy = Connect();
  const jobject user = New("com/vorl/fs/jni/VorlUserInfo");
  const jobject error = New("com/vorl/fs/jni/ErrorValue");
  env_->SetBooleanField(user, Field(user, "impersonated", "Z"), true);
  env_->SetIntField(user, Field(user, "uid", "I"), 5000);
  const ThreadIdentity guard(nullptr);
  EXPECT_EQ(0, SetThreadUser(env_, proxy.get(), user));
  EXPECT_EQ(0, SetThreadUser(env_, proxy.get(), nullptr));

  std::filesystem::remove_all(dir);
  clock().Advance(301'000);
  EXPECT_EQ(EACCES, Java_com_vorl_fs_jni_VorlClient_mkdirs(env_, nullptr, Handle(proxy),
                                                           NewJavaString(env_, "/d"), 0, 0755,
                                                           false, 0, error, false, true, user));
  EXPECT_EQ(EACCES, env_->GetIntField(error, Field(error, "error", "I")));
  EXPECT_FALSE(cluster_.files().Exists("/d"));
  unsetenv("VORL_IMPERSONATION_ENABLED");
}

TEST_F(FileNatives, AUserIsBoundWithAllThatHeBrings) {
  ClientRig secure({.name = "secure", .secure = true});
  const jobject user = New("com/vorl/fs/jni/VorlUserInfo");
  env_->SetBooleanField(user, Field(user, "impersonated", "Z"), true);
  const ThreadIdentity guard(nullptr);
  for (const int size : {2, 2000}) {
    const std::vector<jint> gids(size, 7);
    const std::string message(size, 'm');
    env_->SetObjectField(user, Field(user, "gids", "[I"), NewJavaInts(env_, gids));
    env_->SetObjectField(user, Field(user, "msg", "[B"), NewJavaBytes(env_, StringRef(message)));
    ASSERT_EQ(0, SetThreadUser(env_, secure.client_.get(), user));
    EXPECT_EQ(std::vector<gid_t>(size, 7), ThreadIdentity::Peek()->groupIDList);
    EXPECT_EQ(message, ThreadIdentity::Peek()->encryptedImpersonationMsg);
  }
}

TEST_F(FileNatives, AChangeThatWasNotHeardOfHitsNothingThatOthersHaveMade) {
  standin::FileTree& files = cluster_.files();
  const auto loseReply = [&](int procedure, std::function<void()> others) {
    Inject(procedure,
           {.forge = [others](standin::Frame&) { others(); }, .loseReply = true, .hangUp = true});
  };
  const auto rename = [&] {
    return Java_com_vorl_fs_jni_VorlClient_rename(env_, nullptr, Handle(client_),
                                                  NewJavaString(env_, "/log"),
                                                  NewJavaString(env_, "/old"), nullptr, nullptr);
  };
  files.MakeFile("/log", "ours");
  loseReply(RenameProc, [&] { files.MakeFile("/log", "theirs"); });
  EXPECT_EQ(0, rename());
  EXPECT_EQ("ours", files.Read("/old"));
  Heal();

  loseReply(RenameProc, [&] {
    files.Rename("/old", "/older");
    files.MakeFile("/log", "third");
  });
  EXPECT_EQ(ENOENT, rename());
  EXPECT_EQ("theirs", files.Read("/older"));
  Heal();

  const auto remove = [&](const char* path) {
    return Java_com_vorl_fs_jni_VorlClient_remove(
        env_, nullptr, Handle(client_), NewJavaString(env_, path), false, false, nullptr, nullptr);
  };
  loseReply(UnlinkProc, [&] { files.MakeFile("/log", "fourth"); });
  EXPECT_EQ(0, remove("/log"));
  EXPECT_EQ("fourth", files.Read("/log"));
  Heal();

  files.MakeDir("/dir");
  loseReply(RmdirProc, [&] { files.MakeDir("/dir"); });
  EXPECT_EQ(0, remove("/dir"));
  EXPECT_TRUE(files.Exists("/dir"));
  Heal();

  // If no server is known for the file's container, that doesn't mean that the file is gone.
  const auto hideServers = [&](standin::Frame&) {
    client_->cidCache_.RemoveEntryForCid(files.FidOf("/").cid());
    cluster_.rada().Inject(RadaProgramId, rada::ContainerLookupProc,
                           {.times = 99, .status = ENOENT});
  };
  Inject(UnlinkProc, {.status = EIO, .forge = hideServers, .loseReply = true, .hangUp = true});
  EXPECT_EQ(ENOENT, remove("/log"));
  EXPECT_TRUE(files.Exists("/log"));
}

TEST_F(FileNatives, AChangeHitsNothingThatHasMovedAway) {
  standin::FileTree& files = cluster_.files();
  files.MakeFile("/f", "old");
  files.MakeDir("/d");
  for (const char* path : {"/f", "/d"}) {
    FidOf(path);
    files.Rename(path, path + std::string(".old"));
  }
  files.MakeFile("/f", "new");
  files.MakeDir("/d");
  EXPECT_EQ(0, Java_com_vorl_fs_jni_VorlClient_truncate(
                   env_, nullptr, Handle(client_), NewJavaString(env_, "/f"), 0, nullptr, nullptr));
  EXPECT_EQ("old", files.Read("/f.old"));
  EXPECT_EQ(0, Java_com_vorl_fs_jni_VorlClient_rename(env_, nullptr, Handle(client_),
                                                      NewJavaString(env_, "/f"),
                                                      NewJavaString(env_, "/d"), nullptr, nullptr));
  EXPECT_TRUE(files.Exists("/d/f"));
}

TEST_F(FileNatives, TheServerLearnsOfAHint) {
  cluster_.files().MakeFile("/hint/f");
  EXPECT_EQ(
      0, Java_com_vorl_fs_jni_VorlClient_setace(
             env_, nullptr, Handle(client_), NewJavaString(env_, "/hint/f"),
             NewJavaBytes(env_, FileACEs()), true, NewJavaString(env_, "/hint"), nullptr, nullptr));
  EXPECT_EQ(Fid(FidOf("/hint")), Fid(Requests<SetXAttrRequest>(SetXAttrProc).at(0).hintace()));
}

TEST_F(FileNatives, AMergeTakesOnlyStoredRulesThatItKnows) {
  const auto rule = [](char type, char text) { return std::string{10, 5, 8, type, 18, 1, text}; };
  const struct {
    const char* what;
    std::string before;
    int err;
    std::string after;
  } cases[] = {
      {"a foreign one is no read rule", rule(7, 'x') + rule(3, 'e'), 0,
       rule(2, 'w') + rule(3, 'e')},
      {"nor does it hide that", rule(30, 'x') + rule(1, 'r'), 0, rule(1, 'r') + rule(2, 'w')},
      {"no message", "\n\5", EIO, "\n\5"},
  };
  cluster_.files().MakeFile("/f");
  const FidMsg fid = FidOf("/f");
  for (const auto& c : cases) {
    ASSERT_EQ(0, client_->SetXAttr(&fid, "ace", 3, c.before.data(), c.before.size()));
    EXPECT_EQ(c.err,
              Java_com_vorl_fs_jni_VorlClient_setace(
                  env_, nullptr, Handle(client_), NewJavaString(env_, "/f"),
                  NewJavaBytes(env_, StringRef(rule(2, 'w'))), false, nullptr, nullptr, nullptr))
        << c.what;
    GetXAttrResponse stored;
    ASSERT_EQ(0, client_->GetXAttr(&fid, "ace", 3, &stored));
    EXPECT_EQ(c.after, stored.value()) << c.what;
  }

  const auto fresh = Connect();
  Inject(PathWalkPlusProc, {.times = 1, .status = ENOENT});
  EXPECT_EQ(ENOENT, Java_com_vorl_fs_jni_VorlClient_setace(
                        env_, nullptr, Handle(fresh), NewJavaString(env_, "/f"),
                        NewJavaBytes(env_, FileACEs()), false, nullptr, nullptr, nullptr))
      << "a file that isn't found for a moment keeps its rules";
}

TEST_F(FileNatives, APartHasThePathOfItsWhole) {
  const struct {
    FileType type;
    FileSubType subType;
    const char* path;
  } cases[] = {
      {FTRegular, FSTInval, "/whole/part"}, {FTKvstore, FSTKvTable, "/whole/part"},
      {FTFilelet, FSTInval, "/whole"},      {FTRegular, FSTRegSpill, "/whole"},
      {FTKvstore, FSTKvTablet, "/whole"},   {FTKvstore, FSTKvIndexTable, "/whole"},
      {FTKvstore, FSTKvKeyMap, nullptr},    {FTRegular, FSTRegCF, nullptr},
  };
  cluster_.files().MakeFile("/whole/part");
  const FidMsg whole = FidOf("/whole"), part = FidOf("/whole/part");
  for (const auto& c : cases) {
    const auto client = Connect();
    Forge<GetattrResponse>(GetattrProc, [&](GetattrResponse* reply) {
      reply->mutable_attr()->set_type(c.type);
      reply->mutable_attr()->set_subtype(c.subType);
      *reply->mutable_attr()->mutable_parent() = whole;
      // This value stands for the container of the file itself.
      reply->mutable_attr()->mutable_parent()->set_cid(UINT32_MAX);
    });
    const JavaString path(
        env_, Java_com_vorl_fs_jni_VorlClient_getPathFromFid(env_, nullptr, Handle(client), nullptr,
                                                             FID_ARGS(part), nullptr));
    EXPECT_STREQ(c.path, path.c_str()) << c.type << "/" << c.subType;
    Heal();
  }
}

TEST_F(FileNatives, APieceTellsTheDiskBlocksOfItsChunk) {
  cluster_.files().MakeFile("/f", std::string(70'000, 'x'));
  for (const bool needDiskBlocks : {true, false}) {
    const auto client = Connect();
    Forge<PathWalkPlusResponse>(PathWalkPlusProc, [](PathWalkPlusResponse* reply) {
      reply->mutable_presult()->rbegin()->mutable_attr()->set_nblocks(9);
    });
    if (needDiskBlocks) {
      Forge<GetattrResponse>(GetattrProc,
                             [](auto* reply) { reply->mutable_attr()->set_nblocks(2); });
    }
    const jobjectArray pieces = Java_com_vorl_fs_jni_VorlClient_getBlockInfo(
        env_, nullptr, Handle(client), NewJavaString(env_, "/f"), 0, 70'000,
        /*usePrimaryFid=*/true, needDiskBlocks, nullptr);
    ASSERT_EQ(2, env_->GetArrayLength(pieces));
    for (int i = 0; i < 2; ++i) {
      const jobject piece = env_->GetObjectArrayElement(pieces, i);
      const jlong expected = !needDiskBlocks ? 0 : i == 0 ? 9 : 2;
      EXPECT_EQ(expected, env_->GetLongField(piece, Field(piece, "diskBlocks", "J")));
    }
  }
}

TEST_F(FileNatives, MorePiecesThanMemoryHoldsAre12) {
  cluster_.files().MakeFile("/f", "x");
  Forge<PathWalkPlusResponse>(PathWalkPlusProc, [](PathWalkPlusResponse* reply) {
    reply->mutable_presult()->rbegin()->mutable_attr()->set_size(int64_t{1} << 60);
  });
  const jobject error = New("com/vorl/fs/jni/ErrorValue");
  EXPECT_EQ(nullptr, Java_com_vorl_fs_jni_VorlClient_getBlockInfo(
                         env_, nullptr, Handle(client_), NewJavaString(env_, "/f"), 0, INT64_MAX,
                         /*usePrimaryFid=*/true, /*needDiskBlocks=*/false, error));
  EXPECT_EQ(ENOMEM, env_->GetIntField(error, Field(error, "error", "I")));
}

TEST_F(FileNatives, AClosePrintsWhatWasLogged) {
  cluster_.files().MakeFile("/f");
  int err = 0;
  Inode* const file = client_->Open("/f", &err, /*failIfNotRegular=*/true, nullptr);
  ASSERT_NE(nullptr, file);
  testing::internal::CaptureStderr();
  Java_com_vorl_fs_jni_VorlClient_getBlockInfo(env_, nullptr, Handle(client_), nullptr, 0, 0, false,
                                               false, nullptr);
  EXPECT_EQ(0, Java_com_vorl_fs_jni_VorlClient_closeFile(env_, nullptr, Handle(client_),
                                                         reinterpret_cast<jlong>(file)));
  EXPECT_NE(testing::internal::GetCapturedStderr().find("could not get name"), std::string::npos);
}

}  // namespace
}  // namespace vorl::fs
