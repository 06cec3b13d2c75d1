// Key-value files: their scans, and the small client that talks to one file server. None
// of these natives binds a user.

#include <arpa/inet.h>
#include <netinet/in.h>

#include <cstring>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/jni/client_open.h"
#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/jni/file_remove.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/host/standard_streams.h"
#include "fs/proto/fileserver.pb.h"

// Java finds a native by its exported symbol, here Java_com_vorl_kvstore_KvStoreClient_OpenClient
// for OpenClient, so `Name` has to match the Java method's name letter for letter.
#define KV_STORE_CLIENT(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_kvstore_KvStoreClient_##Name

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniKvstore;

constexpr uint32_t LocalRootCid = 1;
constexpr int LocalServerPort = 5660;

// The start or the end of a scan. If Java passes null or no bytes, the scan is open at that side.
class Bound {
 public:
  // Answers false only for bytes that can't be parsed. Null and an empty array succeed and leave
  // get() null, which is how ScanKV() receives an open side.
  bool Parse(JNIEnv* env, jbyteArray bytes) {
    given_ = bytes && env->GetArrayLength(bytes) > 0;
    return !given_ || ParseJavaBytes(env, bytes, &key_);
  }
  const KvStoreKey* get() const { return given_ ? &key_ : nullptr; }

 private:
  bool given_ = false;
  KvStoreKey key_;
};

jlong OpenDirect(JNIEnv* env, jstring cluster, uint32_t rootCid, uint32_t address, int port,
                 const char* host) {
  const JavaString name(env, cluster);
  // The cast keeps the low 16 bits, so 70000 would become 4464 and -1 would become 65535; both
  // differ from `port` and are refused. A null cluster is let through, but not a name that can't
  // be read.
  if ((cluster && !name) || port != static_cast<uint16_t>(port)) return 0;
  const CallersUser user(env);
  const uint64_t noRada = 0;
  const ClientOptions options = {.ips = {&noRada, 1},
                                 .rootCid = rootCid,
                                 .fsIpAddr = address,
                                 .fsPort = port,
                                 .fsHostname = host,
                                 .env = env};
  return HandClientToJava(ClusterClient::GetClient(name.c_str(), options));
}

}  // namespace

VORL_CLIENT(jbyteArray, scanKV)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jbyteArray jstart, jbyteArray jend,
 jint maxkeys, jboolean fromFsck, jobject errorValue) {
  const JavaString name(env, jpath);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI scankv -- %s", " -- Exit JNI kvscan -- %s", name.c_str());
  Bound start, end;
  // The checks stop at the first that fails, and the client is checked last, so everything below
  // may rely on a name, parsed bounds and a client that isn't null.
  if (call.Require(name, "scankv failed: Could not get name", "scankv failed, invalid path") ||
      (!(start.Parse(env, jstart) && end.Parse(env, jend)) &&
       call.Refuse("scankv failed, a key could not be parsed.")) ||
      call.CheckClient()) {
    return nullptr;
  }
  PathCall path(call.client(), name.c_str());
  FidMsg fid;
  // A path such as "/.vorl::fid::2049.16.131" names the file directly. `fid` is then filled
  // already, and the look-up step below answers 0 without a walk.
  const bool isFid = getFidFromName(name.c_str(), strlen(name.c_str()), &fid);
  KvList list;
  const auto scan = [&] {
    return call.client()->ScanKV(&fid, name.c_str(), start.get(), end.get(), maxkeys, fromFsck,
                                 &list);
  };
  call.Run(&path,
           {.lookUp = [&] { return isFid ? 0 : path.LookUp(/*resolveLast=*/true, &fid); },
            .act = scan,
            .lookUpFailed = ON_FAILURE(
                DEBUG, "scankv: LookupFid rpc failed for dir %s, error = %lld", name.c_str(), err),
            .actFailed = ON_FAILURE(ERROR, "scanKv failed for kvstore %s, error = %s(%lld)",
                                    name.c_str(), STRERROR(err), err)});
  // Null tells Java of a failure; the code itself reaches errorValue when `call` ends.
  return call.err() ? nullptr : NewJavaBytes(env, list);
}

// Scans one batch of a file whose ID Java already has, so no path is walked. The start key is
// required, while a null end key is passed on as null. An end key of no bytes isn't treated like
// null, as it would be in scanKV().
VORL_CLIENT(jbyteArray, scankvgivenfid)
(JNIEnv* env, jobject, jlong clntPtr, jbyteArray jfid, jbyteArray jstkey, jbyteArray jenkey,
 jobject errorValue) {
  FileCall call(env, clntPtr, errorValue);
  FidMsg fid;
  KvStoreKey start, end;
  if ((!jfid && call.Refuse("ScanKV failed, could not get Fid.")) ||
      (!jstkey && call.Refuse("ScanKV failed, could not get start key ")) ||
      (!ParseJavaBytes(env, jfid, &fid) &&
       call.Refuse("ScanKV failed, fid could not be parsed.")) ||
      (!ParseJavaBytes(env, jstkey, &start) &&
       call.Refuse("ScanKV failed, start key could not be parsed.")) ||
      (jenkey && !ParseJavaBytes(env, jenkey, &end) &&
       call.Refuse("ScanKV failed, end key could not be parsed.")) ||
      call.CheckClient()) {
    return nullptr;
  }
  GTRACE(JniCommon, DEBUG, " --- Enter JNI ScanKV --%llu.%llu.%llu", FID_ARGS(fid));
  KvstoreScanResponse response;
  call.Outcome(call.client()->ScanKVBatch(&fid, &start, jenkey ? &end : nullptr, &response));
  return call.err() ? nullptr : NewJavaBytes(env, response);
}

KV_STORE_CLIENT(jlong, OpenClient)(JNIEnv* env, jobject, jstring cluster) {
  return OpenAnswer(
      OpenDirect(env, cluster, LocalRootCid, INADDR_LOOPBACK, LocalServerPort, "localhost"));
}

KV_STORE_CLIENT(jlong, OpenClientWithCid)
(JNIEnv* env, jobject, jstring cluster, jint rootCid, jstring fsH, jint fsPort) {
  const JavaString host(env, fsH);
  if (!host) {
    TellHost(fsH ? "Failed to extract hostname\n" : "Invalid hostname\n");
    return 0;
  }
  in_addr address;
  // inet_pton() reads only dotted IPv4 text here and resolves no names, so "localhost" is refused.
  // It answers 0 for malformed text, hence the test for exactly 1.
  if (inet_pton(AF_INET, host.c_str(), &address) != 1) {
    InitGT(nullptr, nullptr, 64);  // this may be the process's first call
    GTRACE(JniCommon, ERROR, "Could not get IP address for host %s", host.c_str());
    return OpenAnswer(0);
  }
  // inet_pton() stores the address in network byte order. It is turned into host order to match
  // INADDR_LOOPBACK, which OpenClient() passes to the same parameter.
  return OpenAnswer(OpenDirect(env, cluster, rootCid, ntohl(address.s_addr), fsPort, host.c_str()));
}

KV_STORE_CLIENT(void, CloseClient)(JNIEnv*, jobject, jlong clntPtr) {
  CloseJavaClient(clntPtr);
}

KV_STORE_CLIENT(void, setNoDelete)(JNIEnv* env, jobject, jlong clntPtr, jint cid, jboolean val) {
  JniCall call(env, clntPtr);
  // Java gets no sign of a handle without an open client, since the method is void and no error
  // value was passed; only the log tells.
  if (!call.CheckClient()) call.client()->cidCache_.setNoDelete(cid, val);
}

// Opens the file just to learn its primary ID. Java gets null for a failure and no code, for it
// passes no error-value object.
KV_STORE_CLIENT(jbyteArray, lookup)(JNIEnv* env, jobject, jlong clntPtr, jstring path) {
  const JavaString name(env, path);
  FileCall call(env, clntPtr);
  if (IsMissing(name, "Open failed, could not get path name") || call.CheckClient()) return nullptr;
  Inode* const inode = call.Open(name, /*failIfNotRegular=*/false);
  if (!inode) return nullptr;
  // Copied first, since the inode is given up by the close that follows.
  const FidMsg fid = inode->primaryFid().ToMsg();
  // If the file is a table, a flush would clear the error of an earlier put, and the program that
  // has put the row would never learn of it.
  call.client()->Close(inode, /*flush=*/false);
  return NewJavaBytes(env, fid);
}

KV_STORE_CLIENT(jint, create)
(JNIEnv* env, jobject, jlong cptr, jstring jpath, jint mode, jint keytype) {
  const JavaString name(env, jpath);
  FileCall call(env, cptr);
  if (call.RequireNotEmpty(name, "Create failed, could not get path name") ||
      call.RequireName(name) ||
      (!FSKeyType_IsValid(keytype) && call.Refuse("Create failed, invalid key type")) ||
      call.CheckClient()) {
    return call.err();
  }
  ClientFileAttr fattr;
  fattr.mode = mode;
  // FSKeyType_IsValid() has accepted the number above, so an unknown key type doesn't get as far
  // as CreateKvStore().
  fattr.keytype = keytype;
  PathCall path(call.client(), name.c_str());
  GTRACE(JniCommon, DEBUG, "parent = %s child string = %s", path.parent(), path.leaf() - 1);
  FidMsg parent;
  // The look-up step makes the parent with the mode of the new file and fills `parent`, which the
  // second step reads. Without the first, the file would be created under an unset ID.
  return call.Run(
      &path, {.lookUp = [&] { return path.MakeParent({.mode = mode}, &parent); },
              .act = [&] { return call.client()->CreateKvStore(&parent, path.leaf(), &fattr); },
              .lookUpFailed = ON_FAILURE(
                  ERROR, "create failed for file %s, parent mkdir error %lld", name.c_str(), err)});
}

// Every failure gives InvalidKey, so Java can't tell a bad ID from a failed request; the cause is
// only in the log.
KV_STORE_CLIENT(jint, gettype)(JNIEnv* env, jobject, jlong clntPtr, jbyteArray jfid) {
  FileCall call(env, clntPtr);
  FidMsg fid;
  if ((!ParseJavaBytes(env, jfid, &fid) &&
       call.Refuse("Gettype failed, fid could not be parsed.")) ||
      call.CheckClient()) {
    return InvalidKey;
  }
  ClientFileAttr fattr;
  if (const int err = call.client()->GetAttr(&fid, &fattr)) {
    GTRACE(JniCommon, ERROR, "Gettype failed, Getattr error %s(%lld)", STRERROR(err), err);
    return InvalidKey;
  }
  return fattr.keytype;
}

KV_STORE_CLIENT(jint, remove)(JNIEnv* env, jobject, jlong clntPtr, jstring path) {
  const JavaString name(env, path);
  if (IsMissing(name, "remove failed, could not get path name ")) return -1;
  FileCall call(env, clntPtr);
  TRACE_AT_EXIT(" -- Exit JNI remove -- %s", name.c_str());
  if (call.RequireSlash(name) || call.CheckClient()) return call.err();
  Removal removal(&call, name.c_str());
  if (removal.Find()) return call.err();
  // The type, which is asked for only after Find() has succeeded, is compared before anything is
  // removed. A path to a directory or a regular file thus gives EINVAL and is left as it is.
  if (removal.fileType() == FTKvstore) return removal.Remove();
  GTRACE(JniCommon, ERROR, "remove failed for file %s, it is not a kvstore.", name.c_str());
  return EINVAL;
}

}  // namespace vorl::fs
