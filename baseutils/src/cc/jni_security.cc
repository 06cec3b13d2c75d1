// The native methods of com.vorl.security.JNISecurity: what a Java program does
// with the keys, tickets and cluster options of its process.
//
// A method that returns bytes returns null if it fails, and puts the error code into its last
// argument, a MutableErr. Messages are passed serialised.
#include "baseutils/src/cc/jni_security.h"

#include <cryptopp/sha.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <string>
#include <vector>

#include "baseutils/src/cc/jni_support.h"
#include "fs/common/host/protobuf_origin.h"
#include "fs/common/random.h"
#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/rpc/rpc_binding.h"
#include "fs/rpc/security_helper.h"

// The JVM finds a native method by this long exported name, so a method renamed here no longer
// links with its Java declaration. Within such a function __func__ is the long name too, which
// Refuse relies on.
#define NATIVE(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_security_JNISecurity_##Name

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniSecurity;

// FindClass wants slashes between packages and a $ before a nested class.
constexpr char MutableErrName[] = "com/vorl/security/JNISecurity$MutableErr";
// Holds a global reference, or null. Whoever swaps the reference out has to delete it.
// SetMutableInt doesn't need it, as it asks the object for its class.
constinit std::atomic<jclass> mutableErrClass{nullptr};

// The size in bytes of the stack buffers into which the getters below have an option written.
constexpr int MaxOption = 4096;

Security& MySecurity() {
  return *Security::GetSecurityInstance();
}

// Throws an exception with the text "JNISecurity_<native>: <text>".
void Refuse(JNIEnv* env, const char* nativeFunction, const char* text) {
  // sizeof counts the closing zero, hence the - 1. The 23 characters of the prefix are skipped, so
  // Java_com_vorl_security_JNISecurity_GetHash gives "JNISecurity_GetHash". The name has to be the
  // __func__ of a NATIVE function: with a shorter one the pointer would run past its end.
  constexpr size_t Package = sizeof "Java_com_vorl_security_" - 1;
  const std::string message = std::string(nativeFunction + Package) + ": " + text;
  ThrowJava(env, "java/lang/IllegalArgumentException", message.c_str());
}

// Returns null if it has refused the call.
const VorlClusterOptions* OptionsToRead(JNIEnv* env, const char* nativeFunction,
                                        bool hasArguments) {
  // The options belong to the Security instance, so callers don't free them. After a null an
  // exception is pending, and the caller has to return without making further Java objects.
  const VorlClusterOptions& options = MySecurity().vorlClusterOptions();
  if (!hasArguments) {
    Refuse(env, nativeFunction, "NULL cluster name argument");
  } else if (!options.IsParsingDone()) {
    Refuse(env, nativeFunction, "called before Parsing Done");
  } else {
    return &options;
  }
  return nullptr;
}

// Puts the code into `err`, which may be null.
void SetMutableInt(JNIEnv* env, jobject err, int code) {
  // With an exception pending, JNI forbids the calls below. The code is dropped then, and Java
  // gets the exception instead.
  if (!err || env->ExceptionCheck()) return;
  jmethodID setValue = env->GetMethodID(env->GetObjectClass(err), "SetValue", "(I)V");
  if (setValue) {
    env->CallVoidMethod(err, setValue, code);
  } else {
    // GetMethodID has left a NoSuchMethodError pending, so Java learns of this too once the native
    // method returns.
    GTRACE(JniCommon, ERROR, "Could not find JNI methodid for mutableIntSerValue method");
  }
}

// Ends the methods that return bytes. On success `err` isn't touched and keeps what it held
// before, so Java should go by the null and not by the code alone. If Java has no memory for the
// array, the result is null as well, with an exception pending and no code set.
jbyteArray Answer(JNIEnv* env, jobject err, int code, const std::string& bytes) {
  if (code == 0) return NewJavaBytes(env, StringRef(bytes));
  SetMutableInt(env, err, code);
  return nullptr;
}

jbyteArray Answer(JNIEnv* env, jobject err, int code,
                  const google::protobuf::MessageLite& message) {
  // The message is serialised only on success, so one that a failed call left half filled never
  // reaches Java.
  return Answer(env, err, code, code == 0 ? message.SerializeAsString() : std::string());
}

// Returns an empty key if `bytes` is null.
Key ReadKey(JNIEnv* env, jbyteArray bytes) {
  Key key;
  // For a null array the field stays unset rather than set to nothing. SetKeyInternal tells the
  // two apart with has_key().
  if (const JavaBytes in(env, bytes); in) key.set_key(in.bytes().ToString());
  return key;
}

// EBADMSG stands both for an array that is null or can't be read and for bytes that don't parse.
// The message may be partly filled then, so callers use it only after a 0.
template <class Message>
int ReadMessage(JNIEnv* env, jbyteArray bytes, Message* message) {
  const JavaBytes in(env, bytes);
  return in && message->ParseFromArray(in.data(), in.size()) ? 0 : EBADMSG;
}

// Returns false if memory is short. A null array stands for an empty list.
template <class Number>
bool ReadNumbers(JNIEnv* env, jintArray numbers,
                 google::protobuf::RepeatedField<Number>* destination) {
  const JavaInts in(env, numbers);
  destination->Assign(in.begin(), in.end());
  // `in` is false for a null array as well as for one that couldn't be read. Only the second is a
  // failure, and `numbers` tells which it was.
  return in || !numbers;
}

// Fills the fields that both ways of generating a ticket share. The result is only a description,
// from which GenerateTicketAndKey or GenerateTicketAndKeyUsingServerKey makes the real ticket. A
// null user name leaves that field unset.
Ticket DescribeTicket(JNIEnv* env, jstring userName, jint uid, jintArray gids, jlong expiryTime,
                      jlong maxRenewableTimeSec, jboolean isExternal) {
  Ticket ticket;
  CredentialsMsg* creds = ticket.mutable_usercreds();
  if (const JavaString name(env, userName); name) creds->set_username(name.c_str());
  creds->set_uid(uid);
  ReadNumbers(env, gids, creds->mutable_gids());
  ticket.set_expirytime(expiryTime);
  ticket.set_maxrenewaldurationsec(maxRenewableTimeSec);
  ticket.set_isexternal(isExternal);
  return ticket;
}

}  // namespace

int SecurityCacheAndRefClasses(JNIEnv* env) {
  // Later calls take no further reference, so a single SecurityUnRefClasses() undoes any number of
  // calls.
  if (mutableErrClass) return 0;
  jclass found = env->FindClass(MutableErrName);
  if (!found) {
    GTRACE(JniCommon, ERROR, "Could not find Key class %s", MutableErrName);
    // The exception that FindClass threw is still pending here. The caller has to clear it or
    // return to Java.
    return 1;
  }
  // `found` is a local reference, which dies when the native method returns to Java. Only a global
  // one may be kept across calls and used by other threads.
  auto kept = static_cast<jclass>(env->NewGlobalRef(found));
  if (!kept) {
    GTRACE(JniCommon, ERROR, "Could not get global ref for class %s", MutableErrName);
    return 1;
  }
  // Another thread may have been quicker.
  jclass none = nullptr;
  // The exchange succeeds only while the pointer is null, so one thread stores its reference. The
  // loser has to delete its own, or nobody could ever release it and the class would stay loaded.
  if (!mutableErrClass.compare_exchange_strong(none, kept)) env->DeleteGlobalRef(kept);
  return 0;
}

void SecurityUnRefClasses(JNIEnv* env) {
  // Taking the pointer out and clearing it is one step, so two threads can't delete the same
  // reference. A second call finds null and does nothing, and a later SecurityCacheAndRefClasses()
  // can fill the cache again.
  if (jclass kept = mutableErrClass.exchange(nullptr)) env->DeleteGlobalRef(kept);
}

// Options of clusters.

NATIVE(jint, Initialize)(JNIEnv*, jclass) {
  return CheckProtobufOrigin();
}

NATIVE(jboolean, IsSecurityEnabled)(JNIEnv* env, jclass, jstring cluster) {
  const auto* options = OptionsToRead(env, __func__, cluster);
  // After a refusal Java sees the exception, not the false. The temporary JavaString lives until
  // the whole expression ends, so its c_str() holds during the call; a pointer kept for longer
  // would dangle.
  return options && options->IsSecurityEnabled(JavaString(env, cluster).c_str());
}

NATIVE(jboolean, IsKerberosEnabled)(JNIEnv* env, jclass, jstring cluster) {
  const auto* options = OptionsToRead(env, __func__, cluster);
  return options && options->IsUseKerberoseEnabled(JavaString(env, cluster).c_str());
}

NATIVE(jboolean, IsReplayDetectionDisabled)(JNIEnv* env, jclass, jstring cluster) {
  const auto* options = OptionsToRead(env, __func__, cluster);
  return options && options->IsReplayDetectionDisabled(JavaString(env, cluster).c_str());
}

NATIVE(jint, GetRadaHttpsPort)(JNIEnv* env, jclass, jstring cluster) {
  const auto* options = OptionsToRead(env, __func__, cluster);
  return options ? options->GetRadaHttpsPort(JavaString(env, cluster).c_str()) : -1;
}

NATIVE(jstring, GetRadaPrincipal)(JNIEnv* env, jclass, jstring cluster) {
  const auto* options = OptionsToRead(env, __func__, cluster);
  char value[MaxOption];
  // Any result but 0 is a failure and gives null without an exception, whereas a refusal gives
  // null with one. `value` isn't initialised, so it may be read only after a 0.
  if (!options || options->GetRadaPrincipal(JavaString(env, cluster).c_str(), value, MaxOption)) {
    return nullptr;
  }
  return NewJavaString(env, value);
}

NATIVE(jstring, GetClusterOption)(JNIEnv* env, jclass, jstring cluster, jstring key) {
  // Both strings are needed, and a null key is refused just like a null cluster.
  const auto* options = OptionsToRead(env, __func__, cluster && key);
  char value[MaxOption];
  if (!options || options->GetClusterOption(JavaString(env, cluster).c_str(),
                                            JavaString(env, key).c_str(), value, MaxOption)) {
    return nullptr;
  }
  return NewJavaString(env, value);
}

NATIVE(jint, SetClusterOption)
(JNIEnv* env, jclass, jstring cluster, jstring key, jstring value) {
  // Unlike the getters, this doesn't ask whether parsing is done, so a program can set options
  // before it calls SetParsingDone.
  if (!cluster || !key || !value) {
    Refuse(env, __func__, "NULL cluster name argument");
    return -1;
  }
  return MySecurity().vorlClusterOptions().SetClusterOption(JavaString(env, cluster).c_str(),
                                                            JavaString(env, key).c_str(),
                                                            JavaString(env, value).c_str());
}

// While this is false, the getters above throw an IllegalArgumentException. Java can ask here
// first to avoid that.
NATIVE(jboolean, IsParsingDone)(JNIEnv*, jclass) {
  return MySecurity().vorlClusterOptions().IsParsingDone();
}

NATIVE(void, SetParsingDone)(JNIEnv*, jclass) {
  MySecurity().vorlClusterOptions().SetParsingDone();
}

// Random numbers, encryption, hashes.

NATIVE(jlong, GenerateRandomNumber)(JNIEnv*, jclass) {
  return Security::GenerateRandomNumber();
}

NATIVE(void, GenerateRandomBlock)(JNIEnv* env, jclass, jbyteArray buf) {
  // Here C++ fills Java's array instead of reading it, hence the Write, which the other methods
  // don't pass.
  const JavaBytes block(env, buf, JavaBytes::Write);
  GenerateRandomBlock(block.data(), block.size());
}

NATIVE(jint, GetEncryptedSize)(JNIEnv*, jclass, jint n) {
  return Security::GetEncryptedSize(n);
}

NATIVE(jint, GetDecryptedSize)(JNIEnv*, jclass, jint n) {
  return Security::GetDecryptedSize(n);
}

NATIVE(jbyteArray, Encrypt)
(JNIEnv* env, jclass, jbyteArray key, jbyteArray plain, jobject err) {
  std::string encrypted;
  // The key and the JavaBytes are temporaries that last until the call returns. bytes() only
  // refers to the elements, so keeping it in a variable without its JavaBytes would leave it
  // dangling.
  const int code = Security::Encrypt(ReadKey(env, key), JavaBytes(env, plain).bytes(), &encrypted,
                                     /*encryptAll=*/true);
  return Answer(env, err, code, encrypted);
}

NATIVE(jbyteArray, Decrypt)
(JNIEnv* env, jclass, jbyteArray key, jbyteArray encrypted, jobject err) {
  std::string plain;
  const int code = Security::Decrypt(ReadKey(env, key), JavaBytes(env, encrypted).bytes(), &plain);
  return Answer(env, err, code, plain);
}

// The hash is always SHA-256, whatever type Java asks for.
NATIVE(jbyteArray, GetHash)(JNIEnv* env, jclass, jint, jbyteArray data) {
  const JavaBytes in(env, data);
  // There is no `err` argument here, so a null is all that Java gets when the data is null or
  // can't be read.
  if (!in) return nullptr;
  // The answer has 32 bytes, however long the data is.
  uint8_t digest[CryptoPP::SHA256::DIGESTSIZE];
  CryptoPP::SHA256().CalculateDigest(digest, reinterpret_cast<uint8_t*>(in.data()), in.size());
  return NewJavaBytes(env, {reinterpret_cast<char*>(digest), sizeof digest});
}

// Key and ticket files, and the stores that are filled from them.

NATIVE(jbyteArray, EncodeDataForWritingToKeyFile)
(JNIEnv* env, jclass, jbyteArray data, jobject err) {
  std::string encoded;
  const int code = EncodeDataForWritingToKeyFile(JavaBytes(env, data).bytes(), &encoded);
  return Answer(env, err, code, encoded);
}

NATIVE(jbyteArray, DecodeDataFromKeyFile)
(JNIEnv* env, jclass, jbyteArray line, jobject err) {
  std::string data;
  const int code = DecodeDataFromKeyFile(JavaBytes(env, line).bytes(), &data);
  return Answer(env, err, code, data);
}

NATIVE(jint, SetKeyFileInternal)(JNIEnv* env, jclass, jint keyType, jstring path) {
  const JavaString file(env, path);
  // Methods that return an int give the error code directly and need no MutableErr. A path that is
  // null or can't be read counts as EINVAL.
  return file ? MySecurity().SetKeyFile(keyType, file.c_str()) : EINVAL;
}

NATIVE(jint, SetKeyInternal)(JNIEnv* env, jclass, jint keyType, jbyteArray key) {
  const Key taken = ReadKey(env, key);
  // Without this check a null array would replace the stored key with an empty one.
  if (!taken.has_key()) return EINVAL;
  MySecurity().keyStore().SetKey(keyType, taken);
  return 0;
}

NATIVE(jbyteArray, GetKeyInternal)(JNIEnv* env, jclass, jint keyType, jobject err) {
  Key key;
  const int code = MySecurity().keyStore().GetKey(keyType, &key);
  // After a failure key() is merely the empty default. Answer passes on the code and drops the
  // bytes.
  return Answer(env, err, code, key.key());
}

NATIVE(jint, SetTicketAndKeyFileInternal)(JNIEnv* env, jclass, jstring path) {
  const JavaString file(env, path);
  return file ? MySecurity().SetTicketAndKeyFile(file.c_str()) : EINVAL;
}

NATIVE(jint, UseClusterTicketAsServerTicketInternal)(JNIEnv*, jclass) {
  MySecurity().ticketAndKeyStore().UseClusterTicketAsServerTicket();
  return 0;
}

NATIVE(jstring, GetUserTicketAndKeyFileLocation)(JNIEnv* env, jclass) {
  const std::string path = MySecurity().GetUserTicketFileLocation();
  // PATH_MAX includes the closing zero. On Linux, where it is 4096, a path of 4095 bytes is
  // returned and one of 4096 gives null.
  return path.size() < PATH_MAX ? NewJavaString(env, path) : nullptr;
}

NATIVE(jint, SetTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keyType, jstring cluster, jbyteArray ticketAndKey) {
  TicketAndKey ticket;
  // The ticket is read before the name, so if both are bad Java gets EBADMSG, not EINVAL.
  if (int code = ReadMessage(env, ticketAndKey, &ticket)) return code;
  const JavaString name(env, cluster);
  return name ? MySecurity().ticketAndKeyStore().SetTicketAndKey(keyType, name.c_str(), ticket)
              : EINVAL;
}

NATIVE(jbyteArray, GetTicketAndKeyForClusterInternal)
(JNIEnv* env, jclass, jint keyType, jstring cluster, jobject err) {
  TicketAndKey ticket;
  const int code =
      MySecurity().GetTicketAndKeyForCluster(keyType, JavaString(env, cluster).c_str(), &ticket);
  return Answer(env, err, code, ticket);
}

// Making, renewing and opening tickets.

NATIVE(jbyteArray, GenerateTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keyType, jstring userName, jint uid, jintArray gids, jlong expiryTime,
 jlong maxRenewableTimeSec, jboolean isExternal, jboolean canUserImpersonate, jboolean isTenant,
 jintArray ips, jintArray impersonatedUids, jintArray impersonatedGids, jobject err) {
  Ticket wanted =
      DescribeTicket(env, userName, uid, gids, expiryTime, maxRenewableTimeSec, isExternal);
  wanted.set_canuserimpersonate(canUserImpersonate);
  wanted.set_istenant(isTenant);
  // If one of these lists were missing, the ticket would serve anybody.
  const bool isWhole = ReadNumbers(env, ips, wanted.mutable_ips()) &&
                       ReadNumbers(env, impersonatedUids, wanted.mutable_impersonateduids()) &&
                       ReadNumbers(env, impersonatedGids, wanted.mutable_impersonatedgids());
  const auto type = static_cast<ServerKeyType>(keyType);
  TicketAndKey made;
  // A null list counts as whole and leaves the field empty, whereas a list that is there but can't
  // be read ends in ENOMEM. Then no ticket is made, and Answer returns null.
  const int code = isWhole ? MySecurity().GenerateTicketAndKey(type, wanted, &made) : ENOMEM;
  return Answer(env, err, code, made);
}

NATIVE(jbyteArray, GenerateTicketAndKeyUsingServerKeyInternal)
(JNIEnv* env, jclass, jint keyType, jbyteArray serverKey, jstring userName, jint uid,
 jintArray gids, jlong expiryTime, jlong maxRenewableTimeSec, jboolean isExternal, jobject err) {
  TicketAndKey made;
  // This is a static call: the key comes from the argument, not from the stores of this process.
  // Java can't pass IP addresses or impersonation rights this way, so those fields of the
  // description stay unset.
  const int code = Security::GenerateTicketAndKeyUsingServerKey(
      static_cast<ServerKeyType>(keyType), ReadKey(env, serverKey),
      DescribeTicket(env, userName, uid, gids, expiryTime, maxRenewableTimeSec, isExternal), &made);
  return Answer(env, err, code, made);
}

NATIVE(jbyteArray, RenewTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keyType, jbyteArray ticketAndKey, jlong expiryTime, jobject err) {
  TicketAndKey former, renewed;
  int code = ReadMessage(env, ticketAndKey, &former);
  // `former` is complete only if it was parsed. Otherwise EBADMSG goes to `err` and `renewed` is
  // ignored.
  if (code == 0) {
    code = MySecurity().RenewTicketAndKey(static_cast<ServerKeyType>(keyType), former, expiryTime,
                                          &renewed);
  }
  return Answer(env, err, code, renewed);
}

NATIVE(jbyteArray, DecryptTicketInternal2)
(JNIEnv* env, jclass, jbyteArray encryptedTicket, jobject err, jint clientIp) {
  Ticket ticket;
  const int code =
      MySecurity().DecryptTicket(JavaBytes(env, encryptedTicket).bytes(), &ticket, clientIp);
  return Answer(env, err, code, ticket);
}

NATIVE(jbyteArray, DecryptTicketInternal)
(JNIEnv* env, jclass self, jbyteArray encryptedTicket, jobject err) {
  // NATIVE defines the function under its long name only, so a call from C++ has to spell that
  // out.
  return Java_com_vorl_security_JNISecurity_DecryptTicketInternal2(env, self, encryptedTicket, err,
                                                                   0);
}

// Methods for servers.

NATIVE(jint, PopulateServerKeyAndTicket)
(JNIEnv* env, jclass, jlongArray radaBindings, jstring cluster) {
  std::vector<RpcBinding*> radas;
  for (jlong handle : JavaLongs(env, radaBindings)) {
    // Zero handles are skipped, so {0, h} leaves one binding and {0} counts as none. The vector
    // only borrows the bindings: Java has to keep them open until this method returns.
    if (handle) radas.push_back(reinterpret_cast<RpcBinding*>(handle));
  }
  if (!cluster) {
    Refuse(env, __func__, "NULL cluster name argument");
  } else if (radas.empty()) {
    Refuse(env, __func__, "No Bindings passed in argument");
  } else if (const JavaString name(env, cluster); name) {
    return SecurityHelper::PopulateVorlServerKeyAwait(radas.data(), radas.size(), name.c_str());
  }
  // Reached after a refusal, when Java sees the exception and not this value, and also when the
  // cluster's name couldn't be read.
  return EINVAL;
}

NATIVE(void, BlacklistAndCloseConnections)
(JNIEnv* env, jclass, jintArray uids, jlongArray blacklistTimes, jboolean reinitBlacklist) {
  // The arrays run in parallel: times[i] belongs to users[i]. Only one count is passed on, so with
  // 3 users and 2 times the callee would read past the end of the times. That is why the sizes
  // have to match.
  const JavaInts users(env, uids);
  const JavaLongs times(env, blacklistTimes);
  if (users.size() == 0) {
    Refuse(env, __func__, "No user ids to be blacklisted.");
  } else if (times.size() == 0) {
    Refuse(env, __func__, "No blacklisting times specified.");
  } else if (users.size() != times.size()) {
    Refuse(env, __func__, "Number of user ids does not equal number of blacklist times passed");
  } else {
    // Java has no unsigned int, so a large user id arrives as a negative number with the same 32
    // bits: -2 is read as 4294967294.
    RpcBinding::BlacklistUsersAndCloseConnections(reinterpret_cast<const uint32_t*>(users.data()),
                                                  reinterpret_cast<const uint64_t*>(times.data()),
                                                  users.size(), reinitBlacklist);
  }
}

NATIVE(void, RemoveFromBlacklist)(JNIEnv* env, jclass, jintArray uids) {
  const JavaInts users(env, uids);
  // An empty list is an error that throws, not a request to do nothing.
  if (users.size() == 0) return Refuse(env, __func__, "No user ids to be removed.");
  RpcBinding::RemoveFromBlacklist(reinterpret_cast<const uint32_t*>(users.data()), users.size());
}

}  // namespace vorl::fs
