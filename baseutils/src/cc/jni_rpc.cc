// The native methods of com.vorl.fs.jni.RpcNative. With them a Java program calls servers of the
// cluster, and serves calls itself. It encodes and decodes the messages on its own.
//
// Bindings, and the contexts of calls that Java serves, are handed to Java as addresses. A peer's
// IP address and port have the form that RpcBinding::GetPeer returns.
#include <cerrno>
#include <cstdio>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/clusterconf.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/rpc_thr.h"

#define NATIVE(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_RpcNative_##Name

namespace vorl::fs {
namespace {

// Reads the options in the clusters file, unless an earlier call has read them. A new binding has
// to know whether its cluster is secure, and so has the RPC layer when it starts. In a program that
// uses only RpcNative, nothing else reads these options.
void LearnClusterOptions() {
  static std::mutex mtx;
  static bool learnt = false;
  std::lock_guard<std::mutex> hold(mtx);
  if (learnt) return;
  std::vector<std::string> lines;
  learnt = ReadClusterLines(ClusterConfPath(), &lines) == 0;
  for (const std::string& line : lines) ParseClusterLine(line, 1, OptionTokens::Apply);
}

// Ports, programs and procedures have 16 bits.
bool FitsFrame(jint number) {
  return number == static_cast<uint16_t>(number);
}

jint Start(JNIEnv* env, jint port, jstring clusterName, std::vector<uint16_t> programIds) {
  const JavaString name(env, clusterName);
  if (clusterName && !name) return -ENOMEM;
  if (!FitsFrame(port)) return -EINVAL;
  LearnClusterOptions();
  RpcThr::Options options;
  options.port = port;
  options.programIds = std::move(programIds);
  if (name) options.clusterName = name.c_str();
  return RpcThr::Initialize(options);
}

// Whether Java can serve this program. If not, an exception is pending.
bool CanBeServed(JNIEnv* env, jint programId) {
  if (programId != ReservedProgramId && FitsFrame(programId)) return true;
  const std::string text = "No program can have the number " + std::to_string(programId);
  ThrowJava(env, "java/lang/IllegalArgumentException", text.c_str());
  return false;
}

jlong MakeBinding(JNIEnv* env, std::span<const jint> ips, jint port, jint srcPort,
                  jstring clusterName, jint keyType, jint flags) {
  const JavaString name(env, clusterName);
  if (ips.empty() || (clusterName && !name) || !FitsFrame(port) || !FitsFrame(srcPort)) return 0;
  LearnClusterOptions();
  RpcBinding::Options options;
  options.keyType = static_cast<ServerKeyType>(keyType);
  options.flags = flags;
  options.listenPort = srcPort;
  return reinterpret_cast<jlong>(RpcBinding::GetBindingTo(
      ips.size(), reinterpret_cast<const uint32_t*>(ips.data()), port, name.c_str(), options));
}

jlong MakeBinding(JNIEnv* env, jintArray ips, jint port, jint srcPort, jstring clusterName,
                  jint keyType, jint flags) {
  const JavaInts addresses(env, ips);
  return MakeBinding(env, std::span<const jint>(addresses.begin(), addresses.end()), port, srcPort,
                     clusterName, keyType, flags);
}

RpcBinding* ToBinding(jlong handle) {
  return reinterpret_cast<RpcBinding*>(handle);
}

RpcCallContext* ToContext(jlong handle) {
  return reinterpret_cast<RpcCallContext*>(handle);
}

// Throws an exception if the error is one of the ticket. Java learns of no other errors.
void ThrowTicketError(JNIEnv* env, int err, RpcBinding* binding) {
  if (!IsOfTicket(err)) return;
  char text[512];
  snprintf(text, sizeof text,
           "%s %d.%d.%d.%d:%d. Retry after obtaining a new ticket using vorllogin",
           err == NoTicket ? "You do not have a ticket to communicate with"
                           : "Unable to communicate with",
           PEER_ARGS(binding->GetPeer()));
  ThrowJava(env, "com/vorl/security/VorlSecurityException", text);
}

// The fields of the object that describes a call to Java. Looking them up takes
// less than a microsecond; keeping them would keep their class loaded.
struct ContextFields {
  // Returns false if the class lacks one of the fields.
  bool Find(JNIEnv* env, jclass type) {
    const struct {
      const char *name, *signature;
      jfieldID* id;
    } kFields[] = {
        {"binding", "J", &binding},
        {"context", "J", &context},
        {"peerIpPort", "J", &peerIpPort},
        {"programId", "I", &programId},
        {"procedureId", "I", &procedureId},
        {"bindingEpoch", "I", &bindingEpoch},
        {"allowsImpersonation", "Z", &allowsImpersonation},
        {"isCrossClusterCall", "Z", &isCrossClusterCall},
        {"isLocal", "Z", &isLocal},
        {"credsArray", "[B", &credsArray},
    };
    for (const auto& field : kFields) {
      *field.id = env->GetFieldID(type, field.name, field.signature);
      if (*field.id) continue;
      env->ExceptionClear();
      return false;
    }
    return true;
  }

  jfieldID binding, context, peerIpPort, programId, procedureId, bindingEpoch, allowsImpersonation,
      isCrossClusterCall, isLocal, credsArray;
};

}  // namespace

NATIVE(jint, init)(JNIEnv* env, jclass, jint port, jstring clusterName) {
  return Start(env, port, clusterName, {});
}

NATIVE(jint, initAndExport)
(JNIEnv* env, jclass, jint port, jstring clusterName, jintArray programIds) {
  const JavaInts numbers(env, programIds);
  if (programIds && !numbers) return -ENOMEM;
  std::vector<uint16_t> served;
  for (jint programId : numbers) {
    if (!CanBeServed(env, programId)) return -EINVAL;
    served.push_back(programId);
  }
  return Start(env, port, clusterName, std::move(served));
}

NATIVE(void, registerProgramId)(JNIEnv* env, jclass, jint programId) {
  if (CanBeServed(env, programId)) RpcThr::ExportProgram(programId);
}

NATIVE(jlong, createBindingFor2)
(JNIEnv* env, jclass, jint ip, jint port, jstring clusterName, jint keyType, jint flags) {
  return MakeBinding(env, {&ip, 1}, port, 0, clusterName, keyType, flags);
}

NATIVE(jlong, createBindingFor)
(JNIEnv* env, jclass, jint ip, jint port, jstring clusterName, jint keyType) {
  return MakeBinding(env, {&ip, 1}, port, 0, clusterName, keyType, 0);
}

NATIVE(jlong, createBindingForIps)
(JNIEnv* env, jclass, jintArray ips, jint port, jstring clusterName, jint keyType) {
  return MakeBinding(env, ips, port, 0, clusterName, keyType, 0);
}

NATIVE(jlong, createBindingForIps2)
(JNIEnv* env, jclass, jintArray ips, jint port, jstring clusterName, jint keyType, jint flags) {
  return MakeBinding(env, ips, port, 0, clusterName, keyType, flags);
}

NATIVE(jlong, createBindingForIpsWithSrcPort)
(JNIEnv* env, jclass, jintArray ips, jint port, jint srcPort, jstring clusterName, jint keyType) {
  return MakeBinding(env, ips, port, srcPort, clusterName, keyType, 0);
}

NATIVE(jlong, createBindingForIpsWithSrcPort2)
(JNIEnv* env, jclass, jintArray ips, jint port, jint srcPort, jstring clusterName, jint keyType,
 jint flags) {
  return MakeBinding(env, ips, port, srcPort, clusterName, keyType, flags);
}

NATIVE(jlong, getIpPortFromBinding)(JNIEnv*, jclass, jlong binding) {
  return binding ? ToBinding(binding)->GetPeer() : 0;
}

// Returns null for an empty reply, and when the call fails.
NATIVE(jbyteArray, sendRequest)
(JNIEnv* env, jclass, jlong binding, jint programId, jint procedureId, jbyteArray request) {
  const JavaBytes message(env, request);
  if (!binding || !message || !FitsFrame(programId) || !FitsFrame(procedureId)) return nullptr;
  struct Reply {
    JNIEnv* env;
    jbyteArray array;
  } reply = {env, nullptr};
  const auto take = [](uint32_t msgLen, const uint8_t* msg, void* arg) {
    auto* reply = static_cast<Reply*>(arg);
    if (msgLen == 0) return;
    reply->array = NewJavaBytes(reply->env, {reinterpret_cast<const char*>(msg), msgLen});
  };
  const int err = RpcThr::SendRawRequest(ToBinding(binding), programId, procedureId, message.data(),
                                         message.size(), take, &reply);
  ThrowTicketError(env, err, ToBinding(binding));
  return reply.array;
}

NATIVE(void, doNotTimeout)(JNIEnv*, jclass, jlong binding) {
  if (binding) ToBinding(binding)->doNotTimeout_ = true;
}

NATIVE(void, setAllowImpersonation)(JNIEnv*, jclass, jlong binding) {
  if (binding) ToBinding(binding)->allowImpersonation_ = true;
}

NATIVE(void, closeBinding)(JNIEnv*, jclass, jlong binding) {
  if (binding) RpcThr::CloseBinding(ToBinding(binding));
}

// Waits for the next call of a program that Java serves. Returns the call's message, and puts all
// else into `description`.
NATIVE(jbyteArray, waitForRequest)(JNIEnv* env, jclass, jobject description) {
  ContextFields fields;
  if (!description || !fields.Find(env, env->GetObjectClass(description))) return nullptr;
  RpcCallContext* ctx = RpcThr::FetchNewCall();
  const jbyteArray creds =
      ctx->validCreds ? NewJavaBytes(env, StringRef(ctx->creds.SerializeAsString())) : nullptr;
  const jbyteArray request =
      NewJavaBytes(env, {reinterpret_cast<const char*>(ctx->request.msg()), ctx->request.msgLen()});
  if (!request) {
    // Java has no memory for the call. Reject it, or its sender would wait for an answer.
    RpcThr::RejectCall(ctx);
    return nullptr;
  }
  env->SetLongField(description, fields.binding, reinterpret_cast<jlong>(ctx->binding));
  env->SetLongField(description, fields.context, reinterpret_cast<jlong>(ctx));
  env->SetLongField(description, fields.peerIpPort, ctx->binding->GetPeer());
  env->SetIntField(description, fields.programId, ctx->program->programId_);
  env->SetIntField(description, fields.procedureId, ctx->procedureId);
  env->SetIntField(description, fields.bindingEpoch, ctx->bindingEpoch);
  env->SetBooleanField(description, fields.allowsImpersonation, ctx->allowImpersonation);
  env->SetBooleanField(description, fields.isCrossClusterCall, ctx->keyType == ClusterKey);
  env->SetBooleanField(description, fields.isLocal, ctx->isLocal());
  if (creds) env->SetObjectField(description, fields.credsArray, creds);
  return request;
}

// `binding` is the call's binding, not its context.
NATIVE(jbyteArray, getTicketFromContext)(JNIEnv* env, jclass, jlong binding) {
  const auto peer = binding ? ToBinding(binding)->peerTicket() : nullptr;
  return peer ? NewJavaBytes(env, StringRef(peer->ticket().SerializeAsString())) : nullptr;
}

NATIVE(void, sendReply)(JNIEnv* env, jclass, jlong, jlong context, jbyteArray reply) {
  const JavaBytes message(env, reply);
  if (!context || !message) return;
  const iovec iov = {message.data(), static_cast<size_t>(message.size())};
  RpcThr::SendReply(ToContext(context), nullptr, 1, &iov);
}

NATIVE(void, rejectCall)(JNIEnv*, jclass, jlong, jlong context) {
  if (context) RpcThr::RejectCall(ToContext(context));
}

}  // namespace vorl::fs
