#include "fs/client/fileclient/cc/jni/file_status.h"

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/compress/compression_type.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileStatus;

struct InodeAttrConstructor : JavaIds {
  using JavaIds::JavaIds;
  static constexpr char Missing[] = "Could not find InodeAttribute constructor";
  const jmethodID inodeAttrCtor = Method("<init>", "(IIIJJZJ)V", Missing);
};

struct InodeAttrFields : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID FID_InodeAttrCid = Field("cid", "I");
  const jfieldID FID_InodeAttrCinum = Field("cinum", "I");
  const jfieldID FID_InodeAttrUniq = Field("uniq", "I");
  const jfieldID FID_InodeAttrFileSize = Field("filesize", "J");
  const jfieldID FID_InodeAttrChunkSize = Field("chunksize", "J");
  const jfieldID FID_InodeAttrCompress = Field("compress", "Z");
  const jfieldID FID_InodeAttrFilePtr = Field("filePtr", "J");
};

struct FsStatusConstructor : JavaIds {
  using JavaIds::JavaIds;
  static constexpr char Missing[] = "Could not find JNIFsStatus constructor";
  const jmethodID fsStatusCtor = Method("<init>", "(JJJ)V", Missing);
};

jstring addSympath(JNIEnv* env, ClusterClient* client, const Fid& link) {
  const FidMsg fid = link.ToMsg();
  char target[MaxPathLen + 1];
  return client->Readlink(&fid, target, sizeof target) ? nullptr : NewJavaString(env, target);
}

template <class Key, class Make>
jobject Once(JNIEnv* env, std::unordered_map<Key, JavaLocal<jstring>>* made, Key key, Make make) {
  const auto found = made->find(key);
  if (found != made->end()) return found->second;
  return made->emplace(key, JavaLocal<jstring>(env, make(env, key))).first->second;
}

}  // namespace

struct FileStatusMaker::FullConstructor : JavaIds {
  using JavaIds::JavaIds;
  static constexpr char Missing[] = "Could not find JNIFileStatus constructor";
  const jmethodID JNIFileStatusCtor =
      Method("<init>",
             "(JZZZIJJJSLjava/lang/String;Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;"
             "Ljava/lang/String;ZLjava/lang/String;ZIIILjava/lang/String;IIIIZZI"
             "Ljava/lang/String;Ljava/lang/String;IIIIIJ)V",
             Missing);
};

struct FileStatusMaker::LiteConstructor : JavaIds {
  using JavaIds::JavaIds;
  static constexpr const char* Missing = FullConstructor::Missing;
  const jmethodID JNIFileStatusCtor = Method(
      "<init>", "(IIILjava/lang/String;Ljava/lang/String;ZZJJJLjava/lang/String;)V", Missing);
};

FileStatusMaker::FileStatusMaker(JNIEnv* env, ClusterClient* client, jstring authority)
    : env_(env),
      client_(client),
      authority_(authority && env->GetStringLength(authority) > 0 ? authority
                                                                  : client->authority_) {}

jobject FileStatusMaker::Owner(int uid) {
  return Once(env_, &owners_, uid, [](JNIEnv* env, int id) { return GetUserName(env, id); });
}

jobject FileStatusMaker::Group(int gid) {
  return Once(env_, &groups_, gid, [](JNIEnv* env, int id) { return GetGroupName(env, id); });
}

jobject FileStatusMaker::Word(const char* literal) {
  return Once(env_, &words_, literal,
              [](JNIEnv* env, const char* text) { return NewJavaString(env, text); });
}

jobject FileStatusMaker::createJNIFileStatus(std::string_view pathname, const ClientFileAttr& fattr,
                                             bool needSlashVorl) {
  GTRACE(JniCommon, DEBUG, " -- Enter createJNIFileStatus -- ");
  TRACE_AT_EXIT(" -- Exit createJNIFileStatus -- ");
  if (!full_ && !(full_ = ConstructorOf<FullConstructor>(env_, JNIFileStatusClass))) return nullptr;

  const jobject owner = Owner(fattr.uid), group = Group(fattr.gid);
  const jobject compressor = Word(CompressionName(fattr.compressorType));
  const jobject type = Word(TypeName(fattr.fileType));
  const jobject subType = Word(SubTypeName(fattr.fileType, fattr.filesubType));
  const JavaLocal<jstring> path(
      env_, needSlashVorl ? NewJavaString(env_, std::string(client_->clusterPathSlash_) += pathname)
                          : NewJavaString(env_, pathname));
  const JavaLocal<jstring> sympath(
      env_, fattr.fileType == FTSymlink ? addSympath(env_, client_, fattr.fid) : nullptr);
  const ClientVolAttr none;
  const ClientVolAttr& link = fattr.volAttr ? *fattr.volAttr : none;
  const JavaLocal<jstring> volume(env_,
                                  fattr.volAttr ? NewJavaString(env_, link.volName) : nullptr);
  if (env_->ExceptionCheck()) return nullptr;

  const jobject status = env_->NewObject(
      full_->type, full_->JNIFileStatusCtor, fattr.fileSize, fattr.fileType == FTDirectory,
      fattr.IsTable(), fattr.fileType == FTRegular, static_cast<jshort>(fattr.replication),
      fattr.chunkSize, fattr.mtime, fattr.atime, static_cast<jshort>(fattr.mode), owner, group,
      authority_, sympath.get(), path.get(), fattr.canCompress, compressor, fattr.hasAce,
      FID_ARGS(fattr.fid), volume.get(), FID_ARGS(link.fid), link.volLinkAttrType,
      fattr.wireSecurityEnabled, fattr.audit, fattr.nlink, type, subType, FID_ARGS(fattr.parentFid),
      fattr.major, fattr.minor, fattr.nblocks);
  if (status) GTRACE(JniCommon, DEBUG, "Created JNIFileStatus obj");
  return status;
}

jobject FileStatusMaker::createJNIFileStatusLite(std::string_view pathname,
                                                 const ClientFileAttr& fattr) {
  GTRACE(JniCommon, DEBUG, " -- Enter createJNIFileStatusLite -- ");
  TRACE_AT_EXIT(" -- Exit createJNIFileStatusLite -- ");
  if (!lite_ && !(lite_ = ConstructorOf<LiteConstructor>(env_, JNIFileStatusClass))) return nullptr;
  const jobject type = Word(TypeName(fattr.fileType));
  const JavaLocal<jstring> path(env_, NewJavaString(env_, pathname));
  if (!path) return nullptr;
  // An entry without attributes gets a fid of zeros. Java knows it by that.
  const Fid fid = fattr.valid ? fattr.fid : Fid();
  return env_->NewObject(lite_->type, lite_->JNIFileStatusCtor, FID_ARGS(fid), path.get(), type,
                         fattr.fileType == FTDirectory, fattr.fileType == FTRegular, fattr.mtime,
                         fattr.ctime, fattr.offset, authority_);
}

jobject createInodeAttr(JNIEnv* env, Inode* inode) {
  if (!inode) return nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter createInodeAttr -- file: %s", inode->name());
  const auto* ids = ConstructorOf<InodeAttrConstructor>(env, inodeAttrClass);
  if (!ids) return nullptr;
  const PlainFileAttr file = inode->PlainAttrs();
  GTRACE(JniCommon, DEBUG,
         "createInodeAttr: file: %s, fileSize: %llu, chunkSize: %llu, fid: %llu.%llu.%llu",
         inode->name(), file.fileSize, file.chunkSize, FID_ARGS(inode->primaryFid()));
  TRACE_AT_EXIT(" -- Exit createInodeAttr -- file: %s", inode->name());
  return env->NewObject(ids->type, ids->inodeAttrCtor, FID_ARGS(inode->primaryFid()), file.fileSize,
                        file.chunkSize, file.canCompress, reinterpret_cast<jlong>(inode));
}

jlong GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, Inode* inode) {
  const auto* ids = IdsOf<InodeAttrFields>(env, iattr);
  if (!ids) return -1;
  const PlainFileAttr file = inode->PlainAttrs();
  const Fid& fid = inode->primaryFid();
  GTRACE(JniCommon, DEBUG,
         "GetInodeAttrFieldIDs: File %s, Fid: %llu.%llu.%llu, fileSize: %llu, chunkSize: %llu",
         inode->name(), FID_ARGS(fid), file.fileSize, file.chunkSize);
  env->SetIntField(iattr, ids->FID_InodeAttrCid, fid.cid());
  env->SetIntField(iattr, ids->FID_InodeAttrCinum, fid.cinum());
  env->SetIntField(iattr, ids->FID_InodeAttrUniq, fid.uniq());
  env->SetLongField(iattr, ids->FID_InodeAttrFileSize, file.fileSize);
  env->SetLongField(iattr, ids->FID_InodeAttrChunkSize, file.chunkSize);
  env->SetBooleanField(iattr, ids->FID_InodeAttrCompress, file.canCompress);
  env->SetLongField(iattr, ids->FID_InodeAttrFilePtr, reinterpret_cast<jlong>(inode));
  return file.fileSize;
}

VORL_CLIENT(jobject, getattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jboolean needSlashVorl, jstring authority,
 jobject errorValue, jobject userInfo) {
  const JavaString name(env, jpath);
  if (IsMissing(name, "getattr failed, could not get name")) return nullptr;
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI getattr -- %s", " -- Exit JNI getattr -- %s",
                name.c_str());
  if (call.RequireNotEmpty(name, "getattr failed, invalid path, path name length of 0") ||
      call.Bind(userInfo)) {
    return nullptr;
  }
  // This look-up answers the attributes, too, and begins again by itself if a cached fid is out of
  // date.
  PathCall path(call.client(), name.c_str());
  FidMsg fid;
  ClientFileAttr fattr;
  if (call.Run(&path,
               {.lookUp = [&] { return path.LookUp(/*resolveLast=*/false, &fid, &fattr); },
                .lookUpFailed = ON_FAILURE(DEBUG, "getattr: File %s, LookupFid rpc error = %lld",
                                           name.c_str(), err)})) {
    return nullptr;
  }
  fattr.fid = fid;
  return FileStatusMaker(env, call.client(), authority)
      .createJNIFileStatus(name.c_str(), fattr, needSlashVorl);
}

// Works without a client's handle, too.
VORL_CLIENT(jlong, getAttrs)(JNIEnv* env, jclass, jlong clntPtr, jlong filePtr, jobject inoAttr) {
  const ClientHold client(clntPtr);
  Inode* const inode = clntPtr && !client ? nullptr : reinterpret_cast<Inode*>(filePtr);
  GTRACE(JniCommon, DEBUG, " -- Enter JNI inode getAttrs -- %s ", inode ? inode->name() : "(null)");
  if (!inode) {
    GTRACE(JniCommon, ERROR, "getAttrs: null inode");
    return -1;
  }
  if (!inoAttr) {
    GTRACE(JniCommon, ERROR, "getAttrs: null attr for file %s", inode->name());
    return -1;
  }
  const jlong size = GetInodeAttrFieldIDs(env, inoAttr, inode);
  GTRACE(JniCommon, DEBUG, " -- Exit JNI inode getAttrs -- %s fileSize = %llu", inode->name(),
         size);
  return size;
}

VORL_CLIENT(jobject, getStatus)(JNIEnv* env, jobject, jlong clntPtr) {
  JniCall call(env, clntPtr);
  uint64_t capacity, used;
  if (call.CheckClient() || call.client()->cidCache_.getDiskStatus(&capacity, &used) != 0 ||
      !fsStatusClass) {
    return nullptr;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter createJNIFsStatus -- ");
  const auto* ids = ConstructorOf<FsStatusConstructor>(env, fsStatusClass);
  if (!ids) return nullptr;
  TRACE_AT_EXIT(" -- Exit createJNIFsStatus -- ");
  return env->NewObject(ids->type, ids->fsStatusCtor, capacity, used, capacity - used);
}

}  // namespace vorl::fs
