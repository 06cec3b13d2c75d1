// Making files, directories and links.

#include <cstring>
#include <string_view>

#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/jni/file_call.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/common/take_token.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileCreate;

// One call of a native that creates a file. The file is closed at the end if it wasn't handed to
// Java.
class Creation {
 public:
  // Only what a new file shares with new directories is taken from `like`. The replication isn't
  // part of it: create() sets it afterwards, and creation by fid leaves the default.
  Creation(ClusterClient* client, const NewDirs& like) : client_(client) {
    fattr.mask = like.mask;
    fattr.mode = like.mode;
    fattr.chunkSize = like.chunkSize;
  }
  // Nothing was written here. If the file is a table, a flush would clear the error of an earlier
  // put, and the program that has put the row would never learn of it.
  ~Creation() { client_->Close(inode, /*flush=*/false); }
  Creation(const Creation&) = delete;
  Creation& operator=(const Creation&) = delete;

  // Tells a regular file that was already there, and that is open in `inode`, from other failures.
  // For a directory of that name the answer is false, so it is neither truncated nor handed out.
  bool MetFile(int err) const { return err == EEXIST && inode && existing.fileType == FTRegular; }

  // Empties the file by the fid of the open inode, so no path is looked up again. Call it only
  // after MetFile(), which makes sure that there is an inode.
  int Overwrite() {
    const FidMsg fid = inode->primaryFid().ToMsg();
    ClientFileAttr change;
    change.mask = TruncateBit;
    return client_->SetAttr(&fid, &change, /*perm=*/true);
  }

  // Passes the ownership of the open file to Java. The exchange leaves null behind, so the
  // destructor no longer closes the file. Answers 0 if there is no file.
  jlong HandOut() { return reinterpret_cast<jlong>(std::exchange(inode, nullptr)); }

  ClientFileAttr fattr, existing;
  Inode* inode = nullptr;

 private:
  ClusterClient* const client_;
};

// Makes the directories of `path` that are missing below `dir`, and sets `dir` to the last one. If
// a name is no directory, answers ENOTDIR, or `atEnd` if it is the last name.
int MakePieces(ClusterClient* client, std::string_view path, const NewDirs& dirs, int atEnd,
               FidMsg* dir, bool* madeLast) {
  *madeLast = false;
  // Each round cuts the next name off the front of `path`. Empty names from doubled or outer
  // slashes are skipped, so "a//b/" makes the same directories as "a/b". An empty path leaves
  // `dir` as it is.
  while (!path.empty()) {
    const std::string name(TakeToken(&path, '/'));
    if (name.empty()) continue;
    ClientFileAttr entry;
    // `dir` is the parent going in and the new or existing entry coming out, so the next round
    // goes on one level deeper.
    const int err = client->Mkdir(dir, name.c_str(), dirs, dir, &entry);
    if (err != 0 && err != EEXIST) return err;
    const bool isLink = entry.fileType == FTSymlink || entry.fileType == FTVolLink;
    *madeLast = err == 0 && !isLink;
    // A link isn't judged by its own type: GetAttr() fills `entry` again, and the test below uses
    // that. If it fails, its error is the answer.
    if (const int unknown = isLink ? client->GetAttr(dir, &entry) : 0) return unknown;
    if (!*madeLast && entry.fileType != FTDirectory) {
      // If only slashes are left, this was the last name. Where "b" is a file, "b/" gives `atEnd`,
      // while "b/c" gives ENOTDIR.
      return path.find_first_not_of('/') == path.npos ? atEnd : ENOTDIR;
    }
  }
  return 0;
}

// Creates the file `path` below the directory `pfidname`. If `path` ends in a slash, only makes the
// directory, and answers 0 without a file.
int CreateBelow(ClusterClient* client, const char* pfidname, const char* path, const NewDirs& dirs,
                bool overwrite, Creation* creation) {
  FidMsg dir;
  if (const int err = createFidFromStr(pfidname, &dir)) return err;
  const char* const slash = strrchr(path, '/');
  // For "a/b/f" the name is "f" and MakePieces() gets "a/b/". Without a slash, `name` equals
  // `path`, the range is empty and the file goes directly into `pfidname`.
  const char* const name = slash ? slash + 1 : path;
  bool made;
  int err = MakePieces(client, {path, name}, dirs, *name ? ENOTDIR : EEXIST, &dir, &made);
  // With no name after the last slash, a directory was asked for. That succeeds only if this call
  // made it; one that was there gives EEXIST, as does a file in its place, through `atEnd`.
  if (err || !*name) return err ? err : made ? 0 : EEXIST;

  creation->inode =
      client->Create(&dir, name, &creation->fattr, nullptr, &err, &creation->existing);
  // Without `overwrite`, EEXIST is passed on and `creation` closes the file that was met. With it,
  // the result of the truncation replaces EEXIST, so Java sees plain success, unlike in create().
  if (!overwrite || !creation->MetFile(err)) return err;
  if ((err = creation->Overwrite())) {
    GTRACE(JniCommon, ERROR,
           "createFid: file with pfid %s and name %s already exists, truncate failed", pfidname,
           path);
  }
  return err;
}

jlong CreateByFid(JNIEnv* env, jlong clntPtr, jstring pfidname, jstring filename,
                  const NewDirs& dirs, bool overwrite, jobject errorValue, jobject userInfo) {
  const JavaString parent(env, pfidname), file(env, filename);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(parent, "createFid failed, could not extract parent fid",
                   "createFid failed, invalid fid, FID name length of 0") ||
      call.Require(file, "createFid failed, could not extract filename",
                   "createFid failed, invalid file, file name length of 0")) {
    return 0;
  }
  // Declared ahead of the exit line, which captures it by reference and so logs the value that it
  // has at the end.
  jlong handle = 0;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI createFid -- parent fid = %s, file = %s", parent.c_str(),
         file.c_str());
  TRACE_AT_EXIT("-- Exit JNI createFid -- parent fid %s, file %s, inode %p, err %lld",
                parent.c_str(), file.c_str(), handle, call.err());
  if (call.Bind(userInfo)) return 0;

  Creation creation(call.client(), dirs);
  if (call.Outcome(
          CreateBelow(call.client(), parent.c_str(), file.c_str(), dirs, overwrite, &creation))) {
    GTRACE(JniCommon, ERROR, "createFid failed for pfid %s, file %s", parent.c_str(), file.c_str());
    return 0;
  }
  // The handle is 0 without an error if the file name ended in a slash and just a directory was
  // made.
  return handle = creation.HandOut();
}

// Finds the directory and the name for a new link to `srcName`.
int FindPlaceOfLink(PathCall* dst, const char* srcName, FidMsg* dir, const char** name) {
  // If the destination is a directory, the link goes into it under the source's name, else the
  // destination is the link's own path. Linking "/a/f" to "/d" makes "/d/f" if "/d" is a
  // directory, and "/d" if nothing is there.
  ClientFileAttr attr;
  if (dst->LookUpAnew(/*resolveLast=*/true, dir, &attr) == 0) {
    *name = srcName;
    if (attr.fileType == FTDirectory) return 0;
    GTRACE(JniCommon, ERROR, "link: Destination path exists: %s, fid = %llu.%llu.%llu", dst->path(),
           FID_ARGS(*dir));
    return EEXIST;
  }
  // Each failure of the first look-up leads here, not just ENOENT. If the parent can't be found
  // either, that error is the answer.
  if (const int err = dst->client()->GetParentFid(dst->path(), dir, &attr)) {
    GTRACE(JniCommon, ERROR, "link: Path %s, LookupFid rpc error = %lld", dst->path(), err);
    return err;
  }
  *name = dst->leaf();
  if (attr.fileType == FTDirectory) return 0;
  GTRACE(JniCommon, ERROR, "link: Parent path not a directory %s, fid = %llu.%llu.%llu",
         dst->path(), FID_ARGS(*dir));
  return ENOTDIR;
}

}  // namespace

VORL_CLIENT(jlong, create)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jint mask, jint mode, jboolean,
 jboolean append, jboolean overwrite, jshort replication, jlong blockSize, jboolean createParent,
 jobject errorValue, jobject userInfo) {
  const JavaString name(env, jpath);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI Create -- %s", " -- Exit JNI Create -- %s", name.c_str());
  if (call.Require(name, "Create failed, could not get path name",
                   "Create failed, invalid path, NULL string") ||
      call.RequireName(name) || call.Bind(userInfo)) {
    return 0;
  }
  PathCall path(call.client(), name.c_str());
  GTRACE(JniCommon, DEBUG, "start = %s, end = %s", name.c_str(), path.leaf() - 1);
  const NewDirs dirs = {
      .mask = mask, .mode = mode, .chunkSize = uint64_t(blockSize), .onTheWay = createParent != 0};
  Creation creation(call.client(), dirs);
  creation.fattr.replication = replication;
  FidMsg parent;
  // The leaf is checked before MakeParent(), so that a bad name leaves no new directories behind.
  const auto makeParent = [&] {
    GTRACE(JniCommon, DEBUG, "parent = %s, end = %s", path.parent(), path.leaf() - 1);
    return path.HasPlainLeaf() ? path.MakeParent(dirs, &parent) : EINVAL;
  };
  const auto makeFile = [&] {
    int err = 0;
    creation.inode = path.MakeLeaf(parent, creation.fattr, &err, &creation.existing);
    return err;
  };
  // EACCES is swapped for PathLeavesCluster only to choose the log level: the line becomes a DEBUG
  // one, but still shows the real code.
  const auto noParent = [](int err) {
    TRACE_UNLESS_ELSEWHERE(err == EACCES ? PathLeavesCluster : err,
                           "create failed, parent mkdir error = %lld", err);
  };
  const int err = call.Run(
      &path,
      {.lookUp = makeParent, .act = makeFile, .lookUpFailed = noParent, .retriesLookUp = true});
  if (err == 0) {
    GTRACE(JniCommon, DEBUG, "<VorlClient::create %s, inode %p", name.c_str(), creation.inode);
    return creation.HandOut();
  }
  // Past this block, the file was there before, is regular and is open in `creation`. In the other
  // cases the answer is 0, and `creation` closes an inode that was opened.
  if (!creation.MetFile(err) || !(overwrite || append)) {
    if (creation.inode) {
      GTRACE(JniCommon, ERROR, "Create failed for file %s, it already exists %s", name.c_str(), "");
    }
    return 0;
  }
  // If both flags are set, `overwrite` wins and the file is emptied; with `append` alone its
  // content stays. A failed truncation replaces EEXIST in the outcome, and Java gets no handle.
  if (const int kept = overwrite ? creation.Overwrite() : 0) {
    call.Outcome(kept);
    return 0;
  }
  return creation.HandOut();  // the outcome is EEXIST: Java knows by it that the file was there
}

VORL_CLIENT(jlong, createFid)
(JNIEnv* env, jobject, jlong clntPtr, jstring pfidname, jstring filename, jint mask, jint mode,
 jlong chunkSize, jobject errorValue, jobject userInfo) {
  return CreateByFid(env, clntPtr, pfidname, filename,
                     {.mask = mask, .mode = mode, .chunkSize = uint64_t(chunkSize)},
                     /*overwrite=*/false, errorValue, userInfo);
}

VORL_CLIENT(jlong, createFid2)
(JNIEnv* env, jobject, jlong clntPtr, jstring pfidname, jstring filename, jint mask, jint mode,
 jlong chunkSize, jboolean overwrite, jobject errorValue, jobject userInfo) {
  return CreateByFid(env, clntPtr, pfidname, filename,
                     {.mask = mask, .mode = mode, .chunkSize = uint64_t(chunkSize)}, overwrite,
                     errorValue, userInfo);
}

VORL_CLIENT(jint, mkdirs)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jint mask, jint mode, jboolean compress,
 jlong chunkSize, jobject errorValue, jboolean needFid, jboolean createParent, jobject userInfo) {
  const JavaString name(env, jpath);
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI mkdirs -- %s", " -- Exit JNI mkdirs -- %s", name.c_str());
  if (call.Require(name, "mkdirs failed, could not get name",
                   "mkdirs failed, invalid path, path name length of 0") ||
      call.RequireSlash(name)) {
    return call.err();
  }
  // Run() sets `limitsLength` to false, so the length is checked here. A path of exactly
  // MaxPathLen bytes still passes.
  if (strlen(name.c_str()) > MaxPathLen) return call.Refuse("mkdirs failed, the path is too long");
  // An empty fid is reported first, so that after a failure further down Java doesn't take an old
  // one for the result.
  if (needFid) call.ReportFid({});
  if (call.Bind(userInfo)) return call.err();

  PathCall path(call.client(), name.c_str());
  const NewDirs dirs = {.mask = mask,
                        .mode = mode,
                        .compress = compress != 0,
                        .chunkSize = uint64_t(chunkSize),
                        .onTheWay = createParent != 0};
  FidMsg fid;
  if (const int err = call.Run(&path, {.lookUp = [&] { return path.MakeDirectory(dirs, &fid); },
                                       .retriesLookUp = true})) {
    TRACE_UNLESS_ELSEWHERE(err, "mkdirs failed for %s, error %lld", name.c_str(), err);
    return err;
  }
  GTRACE(JniCommon, DEBUG,
         "mkdirs created %s, compress = %s, mask = %o mode = %o, Fid = %llu.%llu.%llu, chunkSize = "
         "%llu",
         name.c_str(), compress ? "true" : "false", mask, mode, FID_ARGS(fid), chunkSize);
  if (needFid) call.ReportFid(fid);
  return 0;
}

VORL_CLIENT(jstring, mkdirsFid)
(JNIEnv* env, jobject, jlong clntPtr, jstring pfidname, jstring dirname, jint mask, jint mode,
 jboolean compress, jlong chunkSize, jobject errorValue, jobject userInfo) {
  const JavaString parent(env, pfidname), name(env, dirname);
  FileCall call(env, clntPtr, errorValue);
  if (call.Require(parent, "mkdirsFid failed, could not extract parent fid",
                   "mkdirsFid failed, invalid fid, FID name length of 0") ||
      call.Require(name, "mkdirsFid failed, could not extract dirname",
                   "mkdirsFid failed, invalid directory, directory name length of 0")) {
    return nullptr;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI mkdirsFid -- parent fid = %s, dir = %s", parent.c_str(),
         name.c_str());
  TRACE_AT_EXIT("-- Exit JNI mkdirsFid -- parent fid %s, dir %s, err %lld", parent.c_str(),
                name.c_str(), call.err());
  const NewDirs dirs = {
      .mask = mask, .mode = mode, .compress = compress != 0, .chunkSize = uint64_t(chunkSize)};
  FidMsg dir;
  bool made;
  // `dir` starts as the parent and ends as the last directory. Directories that exist are fine, so
  // `made` isn't looked at; a last name that is no directory gives EEXIST. A name of slashes only
  // answers the parent's own fid.
  if (call.Bind(userInfo) || call.Outcome(createFidFromStr(parent.c_str(), &dir)) ||
      call.Outcome(MakePieces(call.client(), name.c_str(), dirs, EEXIST, &dir, &made))) {
    TRACE_UNLESS_ELSEWHERE(call.err(), "mkdirsFid failed for fid %s, dir %s, error %lld",
                           parent.c_str(), name.c_str(), std::abs(call.err()));
    return nullptr;
  }
  return NewJavaString(env, FidText(dir));
}

VORL_CLIENT(void, createSymlink)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtarget, jstring src, jboolean createParent,
 jint mask, jint mode, jlong chunkSize, jobject errorValue, jobject userInfo) {
  const JavaString target(env, jtarget), name(env, src);
  FileCall call(env, clntPtr, errorValue);
  // Only a missing target is refused here, while the link's name must not be empty either. The
  // target is passed on as text without a look-up.
  if ((!target && call.Refuse("Open failed, Could not get target name")) ||
      call.Require(
          name,
          "Open failed, Could not get the character represention of the symlink name from Java",
          "createsymlink failed, invalid path, path name length of 0")) {
    return;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI CreateSymlink -- %s -> %s", name.c_str(), target.c_str());
  TRACE_AT_EXIT(" -- Exit JNI CreateSymlink -- %s -> %s", name.c_str(), target.c_str());
  if (call.RequireName(name) || call.Bind(userInfo)) return;

  PathCall path(call.client(), name.c_str());
  const NewDirs dirs = {
      .mask = mask, .mode = mode, .chunkSize = uint64_t(chunkSize), .onTheWay = createParent != 0};
  FidMsg parent;
  const auto noParent = [&](int err) {
    TRACE_UNLESS_ELSEWHERE(err, "createsymlink: File %s, TraverseAndCreateDirs rpc error = %lld",
                           name.c_str(), err);
  };
  call.Run(
      &path,
      {.lookUp = [&] { return path.HasPlainLeaf() ? path.MakeParent(dirs, &parent) : EINVAL; },
       .act = [&] { return call.client()->createSymlink(&parent, target.c_str(), path.leaf()); },
       .lookUpFailed = noParent,
       .actFailed = ON_FAILURE(ERROR, "createsymlink failed for file %s, rpc error %s(%lld)",
                               name.c_str(), STRERROR(err), err)});
}

VORL_CLIENT(jstring, readlink)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jobject errorValue) {
  const JavaString name(env, jpath);
  // This check runs before `call` exists, so Java gets null without an error code.
  if (IsMissing(name, "readlink failed, could not get path name")) return nullptr;
  FileCall call(env, clntPtr, errorValue);
  call.Announce(ThisFile, " -- Enter JNI readlink -- %s", " -- Exit JNI readlink -- %s",
                name.c_str());
  if (call.RequireNotEmpty(name, "readlink failed, invalid path, path name length of 0") ||
      call.CheckClient()) {
    return nullptr;
  }
  PathCall path(call.client(), name.c_str());
  FidMsg fid;
  char target[MaxPathLen + 1];
  // The last link must not be resolved, or the fid would be that of its target and there would be
  // no link to read.
  call.Run(&path,
           {.lookUp = [&] { return path.LookUp(/*resolveLast=*/false, &fid); },
            .act = [&] { return call.client()->Readlink(&fid, target, sizeof target); },
            .lookUpFailed = ON_FAILURE(
                DEBUG, "readlink: Received LookupFid rpc error for file %s, error = %s(%lld)",
                name.c_str(), STRERROR(err), err),
            .actFailed = ON_FAILURE(ERROR, "readlink failed for file %s, rpc error %s(%lld)",
                                    name.c_str(), STRERROR(err), err)});
  // After an error `target` may never have been filled, so it is read only if both steps worked.
  return call.err() ? nullptr : NewJavaString(env, target);
}

VORL_CLIENT(void, createHardlink)
(JNIEnv* env, jobject, jlong clntPtr, jstring jsrc, jstring jdst, jobject errorValue,
 jobject userInfo) {
  const JavaString srcName(env, jsrc), dstName(env, jdst);
  FileCall call(env, clntPtr, errorValue);
  if (((!srcName || !dstName) && call.Refuse("link failed, could not get name", EPERM)) ||
      call.RequireNotEmpty(srcName, "link failed, invalid source, NULL source path name") ||
      call.RequireNotEmpty(dstName,
                           "link failed, invalid destination, NULL destination path name")) {
    return;
  }
  GTRACE(JniCommon, DEBUG, " -- Enter JNI link -- %s <-> %s", srcName.c_str(), dstName.c_str());
  TRACE_AT_EXIT(" -- Exit JNI link -- ");
  if (call.RequireSlash(srcName) || call.RequireSlash(dstName) || call.Bind(userInfo)) return;

  PathCall src(call.client(), srcName.c_str()), dst(call.client(), dstName.c_str());
  FidMsg srcFid, dir;
  ClientFileAttr attr;
  // A link as the source isn't followed, so the new name is for the link itself. There is no
  // `act`: this run only fetches the fid and the type.
  if (call.Run(&src,
               {.lookUp = [&] { return src.LookUpAnew(/*resolveLast=*/false, &srcFid, &attr); },
                .lookUpFailed = ON_FAILURE(DEBUG, "link: Path %s, LookupFid rpc error = %lld",
                                           srcName.c_str(), err)})) {
    return;
  }
  if (attr.fileType == FTDirectory) {
    GTRACE(JniCommon, ERROR, "link: Source path is a directory %s, fid = %llu.%llu.%llu",
           srcName.c_str(), FID_ARGS(srcFid));
    call.Outcome(EISDIR);
    return;
  }
  // Set by FindPlaceOfLink() in the look-up step, before `link` reads it. It comes from the leaf
  // of `src` or `dst`, so both must outlive the run.
  const char* name;
  const auto link = [&] {
    GTRACE(JniCommon, DEBUG, "link: name: %s ", name);
    return call.client()->Link(&srcFid, &dir, name);
  };
  // Link() isn't repeated: if a try got through and just its answer was lost, the next one could
  // meet the new name and report EEXIST.
  call.Run(&dst, {.lookUp = [&] { return FindPlaceOfLink(&dst, src.leaf(), &dir, &name); },
                  .act = link,
                  .actFailed = ON_FAILURE(ERROR, "link: failed with error code %d from %s <-> %s",
                                          err, srcName.c_str(), dstName.c_str()),
                  .retriesAct = false});
}

}  // namespace vorl::fs
