// The user of a Java producer or consumer, in several clusters. Each numbers its users itself.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/quibra/cc/quibraclient.h"
#include "testing/cluster/cluster.h"

// The Java virtual machine handles these signals itself, and never frees its memory.
extern "C" JNIEXPORT const char* __asan_default_options() {
  return "detect_leaks=0:handle_segv=0:handle_sigbus=0:handle_sigfpe=0:handle_sigill=0";
}

namespace vorl::fs {
namespace {

using standin::Cluster;

JNIEnv* StartJava() {
  void* const library = dlopen(LIBJVM, RTLD_NOW);
  if (!library) return nullptr;
  const auto create =
      reinterpret_cast<decltype(&JNI_CreateJavaVM)>(dlsym(library, "JNI_CreateJavaVM"));
  char classes[] = "-Djava.class.path=" CLASSES, checks[] = "-Xcheck:jni";
  JavaVMOption options[] = {{classes, nullptr}, {checks, nullptr}};
  JavaVMInitArgs args = {JNI_VERSION_1_8, std::size(options), options, false};
  JavaVM* vm = nullptr;
  JNIEnv* env = nullptr;
  return create(&vm, reinterpret_cast<void**>(&env), &args) == JNI_OK ? env : nullptr;
}

TEST(JavaUser, IsWhomEachClusterKnowsByTheName) {
  Cluster plain({.name = "plain", .servers = 1}), second({.name = "second", .secure = true}),
      first({.name = "first", .secure = true});
  first.installRoot().Write(
      "conf/vorl-clusters.conf",
      first.ClustersFileLine() + second.ClustersFileLine() + plain.ClustersFileLine());
  std::ostringstream fileKey;
  fileKey << std::ifstream(first.installRoot().path() + "/conf/vorlfilekey").rdbuf();
  first.installRoot().Write(
      Cluster::TicketFile,
      first.TicketFileLine(first.MakeTicket()) +
          standin::TicketFileLine("second", second.MakeTicket(), fileKey.str()));
  JNIEnv* const env = StartJava();
  ASSERT_TRUE(env);
  const auto user = [&](const char* name, bool impersonated = true) {
    const jclass type = env->FindClass("com/vorl/fs/jni/VorlUserInfo");
    const jobject object = env->AllocObject(type);
    for (const char* field : {"userName", "fullUserName"}) {
      env->SetObjectField(object, env->GetFieldID(type, field, "Ljava/lang/String;"),
                          env->NewStringUTF(name));
    }
    env->SetBooleanField(object, env->GetFieldID(type, "impersonated", "Z"), impersonated);
    return object;
  };
  const auto asked = [](const QuibraClient& client, const char* stream) {
    int err = 0;
    ClusterClient* const cluster = LookupOrAddCluster(stream, &err);
    const UserScope scope(client, cluster);
    CredentialsMsg creds;
    if (!(err = scope.error())) err = cluster->AddCredentials(&creds);
    return err ? "errno " + std::to_string(err) : std::to_string(creds.uid());
  };
  const std::string process = std::to_string(getuid());
  const QuibraClient own(nullptr, QuibraMagic::ProducerMagic, env, nullptr, nullptr);
  EXPECT_EQ(asked(own, "/vorl/second/s"), process);

  resolveUserAtServer = true;
  first.location().AddUser({"alice", 5001, {5001}});
  first.location().AddUser({"carol", 7001, {7001}});
  second.location().AddUser({"alice", 5002, {5002}});
  const jobject alicesObject = user("alice");
  const QuibraClient alice(nullptr, QuibraMagic::ProducerMagic, env, alicesObject, nullptr);
  ASSERT_EQ(alice.initError(), 0);
  const int before = second.rada().Calls(RadaProgramId, rada::ResolveUserProc);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(asked(alice, "/s"), "5001");
    EXPECT_EQ(asked(alice, "/vorl/second/s"), "5002");
    EXPECT_EQ(asked(alice, "/vorl/plain/s"), process) << "the process can't act for her there";
  }
  EXPECT_EQ(second.rada().Calls(RadaProgramId, rada::ResolveUserProc), before + 1);

  // Java passes such an object for the process's own user, too. Then its name doesn't count.
  const QuibraClient self(nullptr, QuibraMagic::ProducerMagic, env, user("alice", false), nullptr);
  EXPECT_EQ(asked(self, "/vorl/second/s"), process);

  const QuibraClient carol(nullptr, QuibraMagic::ProducerMagic, env, user("carol"), nullptr);
  ASSERT_EQ(carol.initError(), 0);
  EXPECT_EQ(asked(carol, "/vorl/second/s"), "errno 13");
  second.location().AddUser({"carol", 7002, {7002}});
  EXPECT_EQ(asked(carol, "/vorl/second/s"), "7002") << "known by now";
  EXPECT_EQ(asked(carol, "/s"), "7001");
}

}  // namespace
}  // namespace vorl::fs
