// Makes the records that libhdfs gives its callers for files.

#include <cerrno>
#include <climits>
#include <new>
#include <unordered_map>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/client/fileclient/cc/tableops/id_names.h"
#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::PathsListing;

constexpr uint64_t BlockSizeOfUnchunked = 1 << 30;

// IdNames keeps no empty names. So a number without a name is looked up each time: the host may
// only have failed to find the name, and hdfsChown() takes no digits.
std::string NameOrDigits(IdNames* names, uint32_t id) {
  const IdName name = names->Get(id);
  return name->empty() ? std::to_string(id) : *name;
}

std::string OwnerOf(uint32_t uid) {
  static IdNames& names = *new IdNames(IdNames::Users, [](uint32_t id) {
    HostUser user;
    FindUser(id, &user);
    return user.name;
  });
  return NameOrDigits(&names, uid);
}

std::string GroupOf(uint32_t gid) {
  static IdNames& names = *new IdNames(IdNames::Groups, [](uint32_t id) {
    HostGroup group;
    FindGroup(id, &group);
    return group.name;
  });
  return NameOrDigits(&names, gid);
}

// An array of records while it is being filled.
class Records {
 public:
  // Throws std::bad_alloc, as Add does.
  Records(const ClusterClient& client, bool needSlashVorl, size_t room)
      : prefix_(needSlashVorl ? "/vorl/" + client.clusterName_ + "/" : ""),
        records_(new hdfsFileInfo[room]) {}
  ~Records() { freeFileInfo(records_, count_); }
  Records(const Records&) = delete;
  Records& operator=(const Records&) = delete;

  void Add(std::string_view path, const ClientFileAttr& fattr) {
    hdfsFileInfo& record = records_[count_++] = {};
    record.mKind = fattr.fileType == FTDirectory ? kObjectKindDirectory : kObjectKindFile;
    record.mLastMod = fattr.mtime / 1000;
    record.mSize = fattr.fileSize;
    record.mReplication = fattr.replication;
    record.mBlockSize = fattr.chunkSize ? fattr.chunkSize : BlockSizeOfUnchunked;
    record.mPermissions = fattr.mode;
    record.mLastAccess = fattr.atime / 1000;
    record.mOwner = NewText(NameOf(fattr.uid, &users_, OwnerOf));
    record.mGroup = NewText(NameOf(fattr.gid, &groups_, GroupOf));
    record.mName = static_cast<char*>(malloc(prefix_.size() + path.size() + 1));
    if (!record.mName) throw std::bad_alloc();
    char* const behindPrefix = stpcpy(record.mName, prefix_.c_str());
    behindPrefix[path.copy(behindPrefix, path.size())] = '\0';
  }

  hdfsFileInfo* Release() {
    count_ = 0;
    return std::exchange(records_, nullptr);
  }

 private:
  using Names = std::unordered_map<uint32_t, std::string>;

  static const std::string& NameOf(uint32_t id, Names* known, std::string (*lookUp)(uint32_t)) {
    const auto [place, isNew] = known->try_emplace(id);
    if (isNew) place->second = lookUp(id);
    return place->second;
  }

  const std::string prefix_;
  hdfsFileInfo* records_;
  int count_ = 0;
  Names users_, groups_;
};

// Each name begins with the path `name` as the caller gave it, even if that has led to another
// cluster: the caller will use the names on the same handle.
int MakeRecords(const ClusterClient& client, const char* name, bool needSlashVorl,
                const std::vector<ClientFileAttr>& fattrs, hdfsFileInfo** result) try {
  if (fattrs.size() > INT_MAX) return EOVERFLOW;
  Records records(client, needSlashVorl, fattrs.size());
  std::string path = name;
  if (!path.ends_with('/')) path += '/';
  const size_t dirLength = path.size();
  for (const ClientFileAttr& fattr : fattrs) {
    path.resize(dirLength);
    path += fattr.name;
    if (path.size() > MaxPathLen) return ENAMETOOLONG;
    GTRACE(LibHdfsApiSupport, DEBUG, "readdirplus: name = %s, type = %lld", path, fattr.fileType);
    records.Add(path, fattr);
  }
  *result = records.Release();
  return 0;
} catch (const std::bad_alloc&) {
  GTRACE(LibHdfsApiSupport, ERROR,
         "readdirplus failed, could not create new object array for dir %s", name);
  return ENOMEM;
}

}  // namespace

hdfsFileInfo* createHdfsFileInfo(ClusterClient* clnt, const char* name, const ClientFileAttr* fattr,
                                 bool needSlashVorl) try {
  Records records(*clnt, needSlashVorl, 1);
  records.Add(name, *fattr);
  return records.Release();
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return nullptr;
}

hdfsFileInfo* getattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs getattr -- %s", name);
  ClientFileAttr fattr;
  FidMsg fid;
  const int err = lookupattr(clusterClient, name, needSlashVorl, &fattr, &fid);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs getattr -- %s", name);
  if (err == 0) return createHdfsFileInfo(clusterClient, name, &fattr, needSlashVorl);
  errno = err;
  return nullptr;
}

hdfsFileInfo* readdirplus(ClusterClient* clusterClient, const char* name, bool showVols,
                          bool needSlashVorl, bool showHidden, int* numEntries, int* perr,
                          bool honorInCookie, uint64_t* inCookie, uint32_t bufsize) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libhdfs readdirplus -- %s", name);
  PathCall call(clusterClient, name);
  FidMsg dir;
  std::vector<ClientFileAttr> fattrs;
  int err = call.Run({
      .lookUp = [&] { return call.LookUp(/*resolveLast=*/true, &dir); },
      .act =
          [&] {
            fattrs.clear();
            return call.client()->Readdir(&dir, call.path(), &fattrs,
                                          {.showVols = showVols,
                                           .showHidden = showHidden,
                                           .dontCacheFids = !call.direct(),
                                           .isFuseCall = honorInCookie,
                                           .cookie = honorInCookie && inCookie ? *inCookie : 0,
                                           .bufsize = bufsize,
                                           .purges = call.purges()});
          },
      .lookUpFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, DEBUG,
                   "readdirplus: LookupFid rpc failed for dir %s, error = %lld", name, code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(LibHdfsApiSupport, ERROR, "readdirplus failed for dir %s, error = %s(%lld)",
                   name, STRERROR(code), code);
          },
  });
  hdfsFileInfo* records = nullptr;
  if (err == 0) err = MakeRecords(*clusterClient, name, needSlashVorl, fattrs, &records);
  if (numEntries) *numEntries = err ? 0 : fattrs.size();
  if (perr) *perr = err;
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs readdirplus -- %s", name);
  if (err) errno = err;
  return records;
}

void freeFileInfo(hdfsFileInfo* records, int numEntries) {
  for (int i = 0; i < numEntries; ++i) {
    free(records[i].mName);
    delete[] records[i].mOwner;
    delete[] records[i].mGroup;
  }
  delete[] records;
}

}  // namespace vorl::fs
