// Opening, reading, writing and closing files.

#include <climits>

#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/write_behind.h"
#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/jni/file_status.h"
#include "fs/client/fileclient/cc/jni/page.h"
#include "fs/client/fileclient/cc/jni/pinned_inode.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileData;

constexpr size_t WriteBatchPages = 16;
constexpr size_t ReadBatchPages = 64;
constexpr jint ReadFailed = INT_MAX;

// Answers the file of the handle `filePtr`. Null if it is 0, if the call's client isn't open, or if
// the file belongs to another client.
Inode* FileOf(const JniCall& call, jlong filePtr) {
  Inode* const inode = reinterpret_cast<Inode*>(filePtr);
  if (inode && call.client() && inode->iTab()->client() == call.client()) return inode;
  GTRACE(JniCommon, ERROR, "A native method was called without an open file of its client");
  return nullptr;
}

bool HasBytes(const Inode& inode) {
  return inode.valid() && inode.PlainAttrs().fileType == FTRegular;
}

// Makes the Java object for an open file. If that fails, closes the file.
jobject HandOut(const JniCall& call, Inode* inode) {
  const jobject attributes = createInodeAttr(call.env(), inode);
  if (inode && !attributes) call.client()->Close(inode, /*flush=*/false);
  return attributes;
}

struct SecondaryFidFields : JavaIds {
  using JavaIds::JavaIds;

  SecondaryFid Read(JNIEnv* env, jobject sFid) const {
    return {static_cast<uint64_t>(env->GetLongField(sFid, FID_offset)),
            static_cast<uint32_t>(env->GetIntField(sFid, FID_cid)),
            static_cast<uint32_t>(env->GetIntField(sFid, FID_cinum)),
            static_cast<uint32_t>(env->GetIntField(sFid, FID_uniq))};
  }

  void Write(JNIEnv* env, jobject sFid, const SecondaryFid& sfid) const {
    env->SetLongField(sFid, FID_offset, sfid.chunkIdx);
    env->SetIntField(sFid, FID_cid, sfid.cid);
    env->SetIntField(sFid, FID_cinum, sfid.cinum);
    env->SetIntField(sFid, FID_uniq, sfid.uniq);
  }

  const jfieldID FID_cid = Field("cid", "I");
  const jfieldID FID_cinum = Field("cinum", "I");
  const jfieldID FID_uniq = Field("uniq", "I");
  const jfieldID FID_offset = Field("offset", "J");
};

// One call of readRPC.
struct Reading {
  // Answers the number of bytes read, or its complement if the file ends there, or ReadFailed.
  jint Into(JavaPages* pages) {
    jint total = 0;
    while (!pages->AtEnd()) {
      const JavaPages::Batch batch = pages->TakeBatch(ReadBatchPages);
      const uint64_t end = batch.offset + batch.length;
      if (inode) inode->FlushBuffers(client, end - 1, /*wait=*/true);
      bool eof = false;
      uint64_t localBytes;
      const int64_t got =
          client->ReadRPC(inode, batch.offset, batch.length, intendReadTillOffset, batch.iov.size(),
                          batch.iov.data(), &eof, &sfid, &localBytes, inode ? nullptr : dirFid,
                          inode ? nullptr : file, /*dirChunkSize=*/0, inode ? nullptr : &inode);
      GTRACE(JniCommon, DEBUG, "1:RPC: off %lld, pages %lld, err %lld, eof %lld", batch.offset,
             batch.iov.size(), got, eof);
      if (got < 0) {
        GTRACE(JniCommon, DEBUG, " -- Exit JNI readRPC -- %s err = %lld", name(), got);
        return ReadFailed;
      }
      total += got;
      if (eof || got < batch.length) return ~total;
      if (pages->AtEnd() && inode && end >= inode->fileSize()) return ~total;
    }
    return total;
  }

  std::string name() const { return inode ? inode->name() : "for openFid2"; }

  ClusterClient* const client;
  Inode* inode;  // if null, the first batch opens `file` in `dirFid`
  const uint64_t intendReadTillOffset;
  const FidMsg* dirFid = nullptr;
  const char* file = nullptr;
  SecondaryFid sfid = {};
};

}  // namespace

VORL_CLIENT(jobject, open)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jint, jobject errorValue, jobject userInfo) {
  const JavaString name(env, jpath);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(name, "Open failed, could not get path name ",
                   "Open failed, invalid path, path name length of 0")) {
    return nullptr;
  }
  Inode* inode = nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI Open -- %s", name.c_str());
  TRACE_AT_EXIT("-- Exit JNI Open -- %s, inode %p, err %lld", name.c_str(), inode, call.err());
  if (call.Bind(userInfo)) return nullptr;
  inode = call.Open(name, /*failIfNotRegular=*/true);
  return HandOut(call, inode);
}

VORL_CLIENT(jobject, openFid)
(JNIEnv* env, jobject, jlong clntPtr, jstring pfidname, jstring filename, jlongArray ipsArr,
 jobject errorValue, jobject userInfo) {
  const JavaString parent(env, pfidname), file(env, filename);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(parent, "openFid failed, could not extract parent fid",
                   "openFid failed, invalid fid, FID name length of 0") ||
      call.Require(file, "openFid failed, could not extract filename",
                   "openFid failed, invalid file, file name length of 0")) {
    return nullptr;
  }
  const JavaLongs ips(env, ipsArr);
  Inode* inode = nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI openFid -- parent fid = %s, file = %s, numIPs = %lld",
         parent.c_str(), file.c_str(), ips.size());
  TRACE_AT_EXIT("-- Exit JNI openFid -- parent fid %s, file %s, numIPs %lld, inode %p, err %lld",
                parent.c_str(), file.c_str(), ips.size(), inode, call.err());
  FidMsg pfid;
  if (call.Bind(userInfo) || call.Outcome(createFidFromStr(parent.c_str(), &pfid))) return nullptr;
  int err = 0;
  inode = call.client()->OpenFid(&pfid, file.c_str(), AddressesOf(ips), ips.size(), &err);
  call.Outcome(err);
  return HandOut(call, inode);
}

VORL_CLIENT(jobject, openFidWithParams)
(JNIEnv* env, jobject, jlong clntPtr, jstring fidname, jlongArray ipsArr, jlong chunkSize,
 jlong fileSize, jobject errorValue, jobject userInfo) {
  const JavaString name(env, fidname);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(name, "openFidWithParams failed, could not extract fid",
                   "openFidWithParams failed, invalid fid, FID name length of 0")) {
    return nullptr;
  }
  Inode* inode = nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI openFidWithParams -- fid = %s", name.c_str());
  TRACE_AT_EXIT("-- Exit JNI openFidWithParams -- %s, inode %p, err %lld", name.c_str(), inode,
                call.err());
  FidMsg fid;
  if (call.Bind(userInfo) || call.Outcome(createFidFromStr(name.c_str(), &fid))) return nullptr;
  const JavaLongs ips(env, ipsArr);
  int err = 0;
  inode = call.client()->OpenFidWithParams(&fid, AddressesOf(ips), ips.size(), chunkSize, fileSize,
                                           &err);
  call.Outcome(err);
  return HandOut(call, inode);
}

VORL_CLIENT(jint, writeRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobjectArray pageArray, jlong flushToPos,
 jboolean flushToServer, jobject userInfo) {
  JniCall call(env, clntPtr);
  Inode* const inode = FileOf(call, filePtr);
  const PinnedInode pinned(inode);
  if (!inode) return -EINVAL;
  if (!pinned || !HasBytes(*inode)) {
    GTRACE(JniCommon, DEBUG, "JNI writeRPC, Invalid inode: %llu.%llu.%llu",
           FID_ARGS(inode->primaryFid()));
    return -EINVAL;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI writeRPC -- %s", inode->name());
  if (call.Bind(userInfo)) return call.err();

  JavaPages pages(env, pageArray, JavaPages::ToWrite);
  if (!pages) return -EINVAL;
  while (!pages.AtEnd()) {
    const JavaPages::Batch batch = pages.TakeBatch(WriteBatchPages);
    const int taken = call.client()->WriteBuffered(inode, batch.offset, batch.length,
                                                   batch.iov.size(), batch.iov.data());
    if (taken < 0) return taken;
  }
  if (flushToServer) inode->FlushBuffers(call.client(), flushToPos, /*wait=*/true);
  GTRACE(JniCommon, DEBUG, " -- Exit JNI writeRPC -- %s", inode->name());
  return inode->writes()->ErrorSince(0);
}

VORL_CLIENT(jint, readRPC)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobjectArray pageArray,
 jlong intendReadTillOffset, jobject sFid, jstring pFidStr, jlongArray ipsArr, jstring jfile,
 jobject errorValue, jobject iattr, jobject userInfo) {
  JniCall call(env, clntPtr);
  if (call.CheckClient()) return ReadFailed;
  const PinnedInode pinned(filePtr ? FileOf(call, filePtr) : nullptr);
  Reading reading = {call.client(), pinned.inode(), static_cast<uint64_t>(intendReadTillOffset)};
  GTRACE(JniCommon, DEBUG, " -- Enter JNI readRPC -- %s ", reading.name());
  if (filePtr && !(reading.inode && HasBytes(*reading.inode))) {
    GTRACE(JniCommon, DEBUG, " -- Exit JNI readRPC -- %s, Invalid inode", reading.name());
    return ReadFailed;
  }
  JavaPages pages(env, pageArray, JavaPages::ToReadInto);
  if (!pages) return ReadFailed;
  if (pages.AtEnd()) {
    GTRACE(JniCommon, DEBUG, " -- Exit JNI readRPC -- %s %s", reading.name(),
           env->GetArrayLength(pageArray) == 0 ? "numPages <= 0" : "NULL page");
    return 0;
  }
  if (call.Bind(userInfo)) return ReadFailed;

  const JavaString parent(env, pFidStr), file(env, jfile);
  const JavaLongs ips(env, ipsArr);
  // Java had no memory for the name. Without it, the parent's fid would be taken for the file's.
  if (jfile && !file) return ReadFailed;
  FidMsg dirFid;
  if (parent) {
    if (createFidFromStr(parent.c_str(), &dirFid) != 0) {
      GTRACE(JniCommon, DEBUG, " -- Exit JNI readRPC -- Invalid pfid %s", parent.c_str());
      return 0;
    }
    if (dirFid.cid() != 0) call.client()->AddIpsToCache(dirFid.cid(), AddressesOf(ips), ips.size());
    reading.dirFid = &dirFid;
    reading.file = file.c_str();
  }
  const auto* sFidIds = IdsOf<SecondaryFidFields>(env, sFid);
  if (sFidIds) reading.sfid = sFidIds->Read(env, sFid);

  const jint result = reading.Into(&pages);
  bool toldOfFile = false;
  if (result != ReadFailed) {
    if (sFidIds) sFidIds->Write(env, sFid, reading.sfid);
    toldOfFile = FillFilePtr(env, errorValue, reading.inode);
    if (reading.inode) toldOfFile |= GetInodeAttrFieldIDs(env, iattr, reading.inode) >= 0;
    GTRACE(JniCommon, DEBUG, " -- Exit JNI readRPC -- %s ", reading.name());
  }
  if (!filePtr && reading.inode && !toldOfFile) call.client()->Close(reading.inode, false);
  return result;
}

VORL_CLIENT(jint, flushJniBuffers)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jlong flushToPos) {
  const JniCall call(env, clntPtr);
  Inode* const inode = FileOf(call, filePtr);
  const PinnedInode pinned(inode);
  if (!inode) return EINVAL;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI flushJniBuffers -- %s",
         inode->name().empty() ? "(nil)" : inode->name());
  TRACE_AT_EXIT(" -- Exit JNI flushJniBuffers -- ");
  return inode->FlushBuffers(call.client(), flushToPos, /*wait=*/true);
}

VORL_CLIENT(jint, adviseFile)
(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jint type, jlong offset, jlong count,
 jobject userInfo) {
  constexpr jint DontNeed = 0;
  if (type != DontNeed) return 0;
  JniCall call(env, clntPtr);
  Inode* const inode = FileOf(call, filePtr);
  const PinnedInode pinned(inode);
  if (!inode) return EINVAL;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI advise DONTNEED-- %s", inode->name());
  if (call.Bind(userInfo)) return call.err();
  TRACE_AT_EXIT(" -- Exit JNI advise DONTNEED-- ");
  return call.client()->AdviseFile(inode, ADVISE_FILE_DONTNEED, offset, count);
}

VORL_CLIENT(jint, closeFile)(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr) {
  int err;
  {
    JniCall call(env, clntPtr);
    Inode* const inode = FileOf(call, filePtr);
    if (!inode) return EINVAL;
    call.Announce(ThisFile, " -- Enter JNI closeFile -- %s", " -- Exit JNI closeFile -- %s",
                  inode->name().c_str());
    err = call.client()->Close(inode, /*flush=*/true);
  }
  if (GTrace* const trace = GT) {
    for (GTraceSingleThread& buffer : trace->Buffers()) buffer.DumpIfUsed();
  }
  return err;
}

VORL_CLIENT(jint, truncate)
(JNIEnv* env, jobject, jlong cptr, jstring jpath, jlong newsize, jobject errorValue,
 jobject userInfo) {
  const JavaString name(env, jpath);
  FileCall call(env, cptr, errorValue);
  if (call.RequireNotEmpty(name, "Truncate failed, could not get path name")) return call.err();
  call.Announce(ThisFile, " -- Enter JNI Truncate -- %s", " -- Exit JNI Truncate -- %s",
                name.c_str());
  if (call.Bind(userInfo)) return call.err();

  PathCall path(call.client(), name.c_str());
  FidMsg fid;
  ClientFileAttr fattr;
  return call.Run(
      &path, {.lookUp = [&] { return path.LookUpAnew(/*resolveLast=*/true, &fid, &fattr); },
              .act = [&] { return Shorten(call.client(), fid, fattr, newsize); },
              .lookUpFailed = ON_FAILURE(ERROR, "truncate: File %s, LookupFid rpc error = %lld",
                                         name.c_str(), err),
              .retriesAct = false});
}

}  // namespace vorl::fs
