// Where things are in the cluster: the pieces of a file, containers, the coordination service.

#include <algorithm>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniLocations;

// The most pieces that are described in one call. A sparse file may have so many chunks that their
// description doesn't fit into memory.
constexpr uint64_t MostPieces = 1 << 24;

struct BlockLocationConstructor : JavaIds {
  using JavaIds::JavaIds;
  // createJNIBlockLocation() passes its arguments in this order: the two String arrays, the
  // master, the piece's offset and span (JJ), the fid (III) and the disk blocks (J). JNI doesn't
  // check variadic arguments against the signature, so the two have to change together.
  const jmethodID ctor =
      Method("<init>", "([Ljava/lang/String;[Ljava/lang/String;Ljava/lang/String;JJIIIJ)V",
             "Could not find JNIBlockLocation constructor");
};

std::string HostAndPort(const std::string& host, uint16_t port) {
  return host + ':' + std::to_string(port);
}

// The servers of one container.
struct Servers {
  // Fills in the servers and the fid for the inode's data at `offset`. `hosts` and `ports` run in
  // parallel: createJNIBlockLocation() reads ports[j] for hosts[j]. The answer is 0 or a positive
  // error code, whatever sign the client uses. `master` is built even after an error; a host that
  // stays null with port 0 makes it ":0".
  int Find(ClusterClient* client, Inode* inode, uint64_t offset, FidMsg* fid) {
    const char* host = nullptr;
    uint16_t port = 0;
    const int err = client->GetFidMap(inode, offset, &hosts, &ports, &host, &port, fid);
    master = HostAndPort(host ? host : "", port);
    return std::abs(err);
  }

  std::vector<std::string> hosts;
  std::vector<uint16_t> ports;
  std::string master;
};

// Answers a local reference that the caller has to release, or null. `names` gets the host with
// its port and `hosts` the bare host at the same index: "node1" with port 7000 becomes
// "node1:7000" and "node1".
jobject createJNIBlockLocation(JNIEnv* env, const Servers& servers, const BlockPiece& piece,
                               const FidMsg& fid, uint64_t diskBlocks) {
  const auto* ids = IdsOfClass<BlockLocationConstructor>(env, vorlblockLocationClass);
  if (!ids || !CachedClass(env, stringClass)) return nullptr;
  const jsize numHosts = servers.hosts.size();
  GTRACE(JniCommon, DEBUG, "createJNIBlockLocation: numHosts = %llu offset = %llu len = %llu",
         numHosts, piece.offset, piece.span);
  const JavaLocal<jobjectArray> names(env, env->NewObjectArray(numHosts, stringClass, nullptr));
  // The second array is tried only if the first exists, for NewObjectArray() mustn't be called
  // while the exception of a failed one is pending. The check of `hosts` thus covers both.
  const JavaLocal<jobjectArray> hosts(
      env, names ? env->NewObjectArray(numHosts, stringClass, nullptr) : nullptr);
  if (!hosts) {
    GTRACE(JniCommon, ERROR, "createJNIBlockLocation failed, could not create %s array",
           names ? "hosts" : "hostname");
    return nullptr;
  }
  const JavaLocal<jstring> master(env, NewJavaString(env, servers.master));
  if (!master) {
    GTRACE(JniCommon, ERROR, "createJNIBlockLocation failed, could not create master string %s",
           servers.master);
    return nullptr;
  }
  for (jsize j = 0; j < numHosts; ++j) {
    const std::string withPort = HostAndPort(servers.hosts[j], servers.ports[j]);
    const JavaLocal<jstring> name(env, NewJavaString(env, withPort));
    const JavaLocal<jstring> host(env, NewJavaString(env, servers.hosts[j]));
    if (!host) {
      GTRACE(JniCommon, ERROR, "createJNIBlockLocation failed, could not create host string %s",
             withPort);
      return nullptr;
    }
    GTRACE(
        JniCommon, DEBUG,
        "createJNIBlockLocation: Name/Host = %s, Host = %s, offset = %llu, len = %llu, Host# %lld",
        withPort, servers.hosts[j], piece.offset, piece.span, j);
    // The arrays now refer to the strings, so the local references can go at the end of each round
    // and don't pile up with the number of servers.
    env->SetObjectArrayElement(names, j, name);
    env->SetObjectArrayElement(hosts, j, host);
  }
  // A variadic call converts nothing, so the JavaLocal objects have to be unwrapped with get().
  const jobject location =
      env->NewObject(ids->type, ids->ctor, names.get(), hosts.get(), master.get(), piece.offset,
                     piece.span, FID_ARGS(fid), diskBlocks);
  if (location) {
    GTRACE(JniCommon, DEBUG,
           "createJNIBlockLocation: new objected created, numHosts = %llu offset = %llu len = %llu",
           numHosts, piece.offset, piece.span);
  }
  return location;
}

// Like BlockPieces(), but the last piece isn't cut at the file's end.
std::vector<BlockPiece> PiecesForJava(const PlainFileAttr& file, uint64_t start, uint64_t len,
                                      bool usePrimaryFid) {
  // A chunk size of 0 meets this condition too.
  usePrimaryFid |= file.chunkSize <= PrimaryPartSize;
  // These cases get one piece with the asked start and length, without a split by chunks. An empty
  // file that is asked about from a start above 0 isn't among them and goes through BlockPieces().
  if (file.fileType != FTRegular || (file.fileSize == 0 && start == 0 && usePrimaryFid)) {
    return {{start, len, 0}};
  }
  std::vector<BlockPiece> pieces =
      BlockPieces(start, len, file.fileSize, file.chunkSize, usePrimaryFid);
  if (pieces.empty()) return pieces;
  // Stretches the last piece to start + len. With start 100, len 1000 and a last piece at 600, the
  // span is 1000 - (600 - 100) = 500, so it ends at 1100 even if the file ends at 700.
  BlockPiece& last = pieces.back();
  last.span = len - (last.offset - start);
  // The stretched span may run over several chunks, so in a larger file with chunks it is split
  // once more. UINT64_MAX as the file's size keeps the file's end from cutting it. `atMost` bounds
  // this second split, of which just the first piece is used; without it, a huge `len` would be
  // split in full.
  if (file.chunkSize != 0 && file.fileSize > PrimaryPartSize) {
    const uint64_t atMost =
        std::min(last.span, std::max<uint64_t>(file.chunkSize, PrimaryPartSize));
    last.span = BlockPieces(last.offset, atMost, UINT64_MAX, file.chunkSize, usePrimaryFid)[0].span;
  }
  return pieces;
}

// One call of getBlockInfo. The native has opened the file, and closes it.
struct BlockInfo {
  // Asks for the primary's servers first, because Locate() falls back on them. If the lookup for a
  // piece fails without a Java exception, call.err() ends the loop, and the array comes back with
  // null for that piece and those after it.
  jobjectArray Describe(const std::vector<BlockPiece>& pieces) {
    JNIEnv* const env = call.env();
    FidMsg fid;
    if (call.Outcome(primary.Find(call.client(), inode, 0, &fid))) {
      GTRACE(JniCommon, ERROR, "getBlockInfo failed for file %s, could not get primary's fidmap",
             name);
      return nullptr;
    }
    GTRACE(JniCommon, DEBUG, "getBlockInfo: %s, numChunks %llu, fsize %llu", name, pieces.size(),
           file.fileSize);
    const jclass type = CachedClass(env, vorlblockLocationClass);
    const jobjectArray array = type ? env->NewObjectArray(pieces.size(), type, nullptr) : nullptr;
    if (!array) {
      GTRACE(JniCommon, ERROR,
             "getBlockInfo failed for file %s, numBlocks %llu, filesize %llucould not create "
             "JNIBlockLocation object array",
             name, pieces.size(), file.fileSize);
      return nullptr;
    }
    for (size_t i = 0; i < pieces.size() && !call.err(); ++i) {
      const JavaLocal<> location(env, Locate(pieces[i], i));
      // SetObjectArrayElement() mustn't run with an exception pending. `location` is released in
      // each round, for up to 16,777,216 pieces would otherwise leave as many local references.
      if (env->ExceptionCheck()) return nullptr;
      env->SetObjectArrayElement(array, i, location);
    }
    return array;
  }

  // Looks the servers up by piece.reqOff, while Java is told piece.offset. If the lookup works but
  // names no server, the piece gets the servers of `primary`, its own fid and 0 disk blocks. So
  // Describe() has to fill `primary` before.
  jobject Locate(const BlockPiece& piece, size_t chunk) {
    // The test of chunkSize keeps the modulo from dividing by zero. With chunks of 256 and offset
    // 600, 600 % 256 = 88, so 168 remain.
    GTRACE(JniCommon, DEBUG,
           "getBlockInfo: File %s, chunk %lld offset %llu, reqOff %llu, fidlen %llu, toWrite %llu, "
           "chunkSize %llu, chunkRemaining %llu",
           name, chunk, piece.offset, piece.reqOff, piece.span, end - piece.offset, file.chunkSize,
           file.chunkSize ? file.chunkSize - piece.offset % file.chunkSize : 0);
    Servers servers;
    FidMsg fid;
    if (call.Outcome(servers.Find(call.client(), inode, piece.reqOff, &fid))) {
      GTRACE(JniCommon, ERROR, "getBlockInfo failed for file %s, could not get fidmap", name);
      return nullptr;
    }
    if (servers.hosts.empty()) {
      GTRACE(JniCommon, DEBUG,
             "getBlockInfo: File %s, NO LOCATION for chunk %lld, offset %llu, setting to pfid's",
             name, chunk, piece.reqOff);
      return createJNIBlockLocation(call.env(), primary, piece, fid, 0);
    }
    GTRACE(JniCommon, DEBUG, "getBlockInfo: File %s, Location %s:%lld for chunk %lld, offset %llu",
           name, servers.hosts[0], servers.ports[0], chunk, piece.reqOff);
    return createJNIBlockLocation(call.env(), servers, piece, fid, DiskBlocks(piece, fid));
  }

  // Asks a server only for a piece beyond the primary part; for one within it, the count is
  // already in the file's attributes. So a long range costs one more GetAttr() per piece if Java
  // wants the blocks. A failure is traced and answered with 0, but isn't given to call.Outcome(),
  // so it doesn't end the loop in Describe(). `fid` is a copy because GetAttr() takes a pointer
  // that isn't const.
  uint64_t DiskBlocks(const BlockPiece& piece, FidMsg fid) const {
    if (!needDiskBlocks) return 0;
    if (piece.reqOff < PrimaryPartSize) return file.nblocks;
    ClientFileAttr chunk;
    const int err = call.client()->GetAttr(&fid, &chunk);
    if (err == 0) return chunk.nblocks;
    GTRACE(JniCommon, ERROR,
           "getBlockInfo: failed for file %s, Error %s( %lld), Could not get attributes for fid at "
           "offset%llu",
           name, STRERROR(err), err, piece.reqOff);
    return 0;
  }

  // getBlockInfo() sets the first five fields by position, so their order matters. `file` is
  // initialized from `inode` and has to stay below it. It is a copy, so the split into pieces and
  // their description see the same size. `name` and `inode` are borrowed from getBlockInfo().
  FileCall& call;
  const char* const name;
  Inode* const inode;
  const uint64_t end;  // the end of the range that Java asks for
  const bool needDiskBlocks;
  const PlainFileAttr file = inode->PlainAttrs();
  Servers primary = {};
};

}  // namespace

VORL_CLIENT(jobjectArray, getBlockInfo)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jlong start, jlong len, jboolean usePrimaryFid,
 jboolean needDiskBlocks, jobject errorValue) {
  const JavaString name(env, path);
  if (IsMissing(name, "getBlockInfo failed, could not get name for path")) return nullptr;
  GTRACE(JniCommon, DEBUG, "-- Enter JNI getBlockInfo --  %s, start %lld, len %lld, usePri %lld",
         name.c_str(), start, len, usePrimaryFid);
  TRACE_AT_EXIT("-- Exit getBlockInfo --  %s, start %lld, len %lld, usePri %lld", name.c_str(),
                start, len, usePrimaryFid);
  FileCall call(env, clntPtr, errorValue);
  // The sign is checked before start and len are used as unsigned numbers: -1 would become
  // 18446744073709551615. The client is used only after CheckClient() has passed.
  if (call.RequireNotEmpty(name, "getBlockInfo failed, invalid path, path name length of 0") ||
      ((start < 0 || len < 0) && call.Refuse("getBlockInfo failed, negative start or length")) ||
      call.CheckClient()) {
    return nullptr;
  }
  // What isn't a regular file is welcome here, and PiecesForJava() describes it as one piece.
  Inode* const inode = call.Open(name, /*failIfNotRegular=*/false);
  if (!inode) {
    TRACE_UNLESS_ELSEWHERE(call.err(), "getBlockInfo failed, Could not open file %s", name.c_str());
    return nullptr;
  }
  // If the file is a table, a flush would clear the error of an earlier put, and the program that
  // has put the row would never learn of it.
  const AtExit close([&] { call.client()->Close(inode, /*flush=*/false); });

  // This has to come before PiecesForJava(), which builds the whole list in memory. Exactly
  // MostPieces chunks are still accepted.
  if (inode->NumChunks(start, len, usePrimaryFid) > MostPieces) {
    call.Refuse("getBlockInfo failed, the range has too many chunks", ENOMEM);
    return nullptr;
  }
  // The sum is unsigned because two jlongs can overflow one: each is at most 2^63 - 1, so the end
  // is at most 2^64 - 2 and fits.
  BlockInfo info = {call, name.c_str(), inode, uint64_t(start) + len, needDiskBlocks != 0};
  const std::vector<BlockPiece> pieces = PiecesForJava(info.file, start, len, usePrimaryFid);
  return pieces.empty() ? nullptr : info.Describe(pieces);
}

// Takes no error object: Java gets null both if the client check fails and if the string is empty.
VORL_CLIENT(jstring, getZkConnectString)(JNIEnv* env, jclass, jlong clntPtr, jboolean cached) {
  JniCall call(env, clntPtr);
  if (call.CheckClient()) return nullptr;
  const std::string text = call.client()->FetchZkConnectString(cached);
  return text.empty() ? nullptr : NewJavaString(env, text);
}

VORL_CLIENT(jlongArray, getFidServers)(JNIEnv* env, jclass, jlong clntPtr, jint cid) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI getFidServers -- cid = %lld", cid);
  JniCall call(env, clntPtr);
  std::vector<uint64_t> servers;
  // A failed client check leaves the list empty, so it ends in the same null as a container
  // without known servers.
  if (!call.CheckClient()) call.client()->cidCache_.GetIpPortsForCid(cid, &servers);
  if (servers.empty()) return nullptr;
  const jlongArray array = env->NewLongArray(servers.size());
  if (!array) {
    GTRACE(JniCommon, ERROR, "getFidServers failed for cid %lld, could not create Long array", cid);
    return nullptr;
  }
  // Both types have 64 bits, and the bits are kept: an entry with its top bit set is negative in
  // Java. The call copies, so the vector may go afterwards.
  env->SetLongArrayRegion(array, 0, servers.size(), reinterpret_cast<const jlong*>(servers.data()));
  GTRACE(JniCommon, DEBUG, " -- Exit JNI getFidServers -- cid = %lld, numHosts  = %lld", cid,
         servers.size());
  return array;
}

VORL_CLIENT(jstring, getServerForCid)
(JNIEnv* env, jobject, jlong clntPtr, jint cid, jobject errorValue) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI getServerForCid -- %lld", cid);
  TRACE_AT_EXIT(" -- Exit JNI getServerForCid -- %lld", cid);
  JniCall call(env, clntPtr, errorValue);
  if (call.CheckClient()) return nullptr;
  const char* master = nullptr;
  uint16_t port;
  // The two nulls stand where getFidServers-like lists would go; just the master and its port are
  // asked for.
  call.Outcome(call.client()->cidCache_.GetHostsPortsForCid(cid, nullptr, nullptr, &master, &port));
  // An empty master counts as unknown, or Java would get a string such as ":7000". The port is
  // read only after these checks.
  if (!call.err() && master && *master) return NewJavaString(env, HostAndPort(master, port));
  GTRACE(JniCommon, ERROR, "getServerForCid Could not get server info for cid %u", cid);
  return nullptr;
}

VORL_CLIENT(jbyteArray, getContainerInfo)
(JNIEnv* env, jobject, jlong clntPtr, jintArray cidArray, jobject errValue, jobject userInfo) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI getContainerInfo -- ");
  TRACE_AT_EXIT(" -- Exit JNI getContainerInfo -- ");
  FileCall call(env, clntPtr, errValue);
  const JavaInts cids(env, cidArray);
  // Refuse() runs only if there is no array, and either failure ends the call before the client is
  // used.
  if (call.Bind(userInfo) || (!cids && call.Refuse("getContainerInfo failed, no containers"))) {
    return nullptr;
  }
  rada::ContainerLookupResponse response;
  // A jint has the same size as uint32_t, so the array is passed without a copy; -1 would arrive
  // as 4294967295.
  if (call.Outcome(call.client()->getContainerInfo(reinterpret_cast<const uint32_t*>(cids.data()),
                                                   cids.size(), &response))) {
    GTRACE(JniCommon, ERROR, "Failed to get the container info err %u", call.err());
    return nullptr;
  }
  // Java gets the response message as bytes, not as an object with fields.
  return NewJavaBytes(env, response);
}

}  // namespace vorl::fs
