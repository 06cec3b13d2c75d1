// Lists directories as arrays of status objects.

#include <algorithm>
#include <cstring>
#include <vector>

#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/jni/file_status.h"
#include "fs/client/fileclient/cc/names/fidcache.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileListing;

// One call of one of the natives that list a directory.
struct Listing {
  // If `knowsFid` is set, `dir` is already the directory's fid. Else the path is looked up.
  template <class List>
  int Fetch(bool knowsFid, bool retries, List list) {
    PathCall path(call.client(), name.c_str());
    return call.Run(
        &path,
        {.lookUp = [&] { return knowsFid ? 0 : path.LookUp(/*resolveLast=*/true, &dir); },
         .act =
             [&] {
               entries.clear();
               return list();
             },
         .lookUpFailed = ON_FAILURE(DEBUG, "%s: LookupFid rpc failed for dir %s, error = %lld",
                                    native, name.c_str(), err),
         .actFailed = ON_FAILURE(ERROR, "%s failed for dir %s, error = %s(%s)", native,
                                 name.c_str(), STRERROR(err), std::to_string(err)),
         .retriesAct = retries});
  }

  template <class Describe>
  jobjectArray ToJava(Describe describe) {
    JNIEnv* const env = call.env();
    const jclass type = CachedClass(env, JNIFileStatusClass);
    const jobjectArray array = type ? env->NewObjectArray(entries.size(), type, nullptr) : nullptr;
    if (!array) {
      GTRACE(JniCommon, ERROR, "%s failed, could not create new object array for dir %s", native,
             name.c_str());
      return nullptr;
    }
    // Each file may have an owner and a group of its own. Only -Xcheck:jni wants to know that, and
    // 65,536 is the most that it accepts.
    env->EnsureLocalCapacity(std::min<size_t>(2 * entries.size() + 32, 65'536));
    std::string path = name.c_str();
    if (!path.ends_with('/')) path += '/';
    const size_t nameBegins = path.size();
    jsize index = 0;
    for (const ClientFileAttr& entry : entries) {
      path.replace(nameBegins, path.npos, entry.name);
      if (path.size() > MaxPathLen) return TooLong(entry);
      GTRACE(JniCommon, DEBUG, "%s: name = %s, type = %lld, Creating JNIFileStatus obj", native,
             path, entry.fileType);
      const JavaLocal<> status(env, describe(path, entry));
      if (!status) {
        GTRACE(JniCommon, ERROR, "%s failed, could not create JNIFileStatus object for %s", native,
               path);
      }
      if (env->ExceptionCheck()) return nullptr;
      env->SetObjectArrayElement(array, index++, status);
    }
    return array;
  }

  jobjectArray TooLong(const ClientFileAttr& entry) {
    GTRACE(JniCommon, ERROR, "%s failed, File Path too long,Parent Fid %s, FileName: %s", native,
           FidText(dir), entry.name);
    call.Outcome(ENAMETOOLONG);
    return nullptr;
  }

  const char* const native;
  FileCall& call;
  const JavaString& name;
  FidMsg dir = {};
  std::vector<ClientFileAttr> entries = {};
};

}  // namespace

VORL_CLIENT(jobjectArray, readdirlite)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jint cid, jint cinum, jint uniq, jint count,
 jlong cookie, jboolean showhidden, jstring authority, jobject errorValue, jobject userInfo) {
  const JavaString name(env, path);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(name, "readdirlite failed: Could not get name",
                   "readdirlite failed, invalid path, path name length of 0")) {
    return nullptr;
  }
  GTRACE(JniCommon, DEBUG, "readdirlite: fid %u.%u.%u count %d cookie %lu name %s ", cid, cinum,
         uniq, count, cookie, name.c_str());
  TRACE_AT_EXIT("readdirlite: name %s fid %u.%u.%u count %d cookie %lu", name.c_str(), cid, cinum,
                uniq, count, cookie);
  if (call.Bind(userInfo)) return nullptr;

  Listing listing = {"readdirlite", call, name, Fid(cid, cinum, uniq).ToMsg()};
  // ReaddirLite() would take a negative count for a huge one.
  const int most = std::max(count, 0);
  if (listing.Fetch(cid != 0, cid == 0, [&] {
        return call.client()->ReaddirLite(&listing.dir, name.c_str(), &listing.entries, showhidden,
                                          most, cookie);
      })) {
    return nullptr;
  }
  FileStatusMaker maker(env, call.client(), authority);
  return listing.ToJava([&](const std::string& whole, const ClientFileAttr& entry) {
    return maker.createJNIFileStatusLite(whole, entry);
  });
}

VORL_CLIENT(jobjectArray, readdirplus)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jboolean showVols, jboolean needSlashVorl,
 jboolean showHidden, jstring authority, jobject errorValue, jobject userInfo) {
  const JavaString name(env, path);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI readdirplus -- %s", " -- Exit JNI readdirplus -- %s",
                name.c_str());
  if (call.Require(name, "readdirplus failed: Could not get name",
                   "readdirplus failed, invalid path, path name length of 0") ||
      call.Bind(userInfo)) {
    return nullptr;
  }

  Listing listing = {"readdirplus", call, name};
  const bool isFid = getFidFromName(name.c_str(), strlen(name.c_str()), &listing.dir);
  if (listing.Fetch(isFid, /*retries=*/true, [&] {
        return call.client()->Readdir(
            &listing.dir, name.c_str(), &listing.entries,
            {.showVols = showVols != 0, .showHidden = showHidden != 0, .dontCacheFids = true});
      })) {
    return nullptr;
  }
  FileStatusMaker maker(env, call.client(), authority);
  return listing.ToJava([&](const std::string& whole, const ClientFileAttr& entry) {
    return maker.createJNIFileStatus(whole, entry, needSlashVorl);
  });
}

}  // namespace vorl::fs
