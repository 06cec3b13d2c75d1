// Lists directories, by path and by fid: one pass over the records, and two ways to write them.

#include <cstring>
#include <functional>
#include <vector>

#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/names/progress.h"
#include "fs/client/fileclient/cc/paths/path_call.h"

using namespace vorl::fs;

namespace {

constexpr auto ThisFile = TraceFile::FuseListing;

// On x86 this is 416, and on ARM 400.
static_assert(sizeof(ReadDirEntry) == 272 + sizeof(struct stat));

// The part of a directory that one call lists.
struct Listing {
  // `write` answers false if it has no room for the record.
  int Run(ClusterClient* client, const std::function<bool(const ClientFileAttr&)>& write);

  FidMsg dir = {};
  const char* cacheUnder = nullptr;  // the directory's path if its entries are to be cached
  ListingOptions options = {};       // the cookie moves behind each entry that is written
  int written = 0;
};

int Listing::Run(ClusterClient* client, const std::function<bool(const ClientFileAttr&)>& write) {
  PageProgress progress;
  for (ListingOptions next = options;;) {
    std::vector<ClientFileAttr> records;
    ClusterClient::ListingEnd end;
    if (const int err = client->Readdir(&dir, cacheUnder, &records, next, &end)) return err;
    for (ClientFileAttr& record : records) {
      if (!HasInodeNumber(record.fid)) {
        GTRACE(LibHdfsApiSupport, ERROR,
               "readdirplus failed, could not fill the stat object for %s", record.name);
        continue;
      }
      TakeOpenSize(client, &record);
      if (!write(record)) return written > 0 ? 0 : EINVAL;
      options.cookie = record.offset;
      ++written;
    }
    // A daemon takes an answer without entries for the end of the directory, and by fid also one
    // with fewer than it has asked for.
    const uint32_t soFar = written;
    if (end.eod || (soFar > 0 && soFar >= options.numEntries)) return 0;
    if (!progress.GoesOn(std::exchange(next.cookie, end.cookie) != end.cookie)) return EIO;
  }
}

template <class T>
void Put(char** cursor, const T& value) {
  memcpy(*cursor, &value, sizeof value);
  *cursor += sizeof value;
}

// The three regions of fuseListDirectory's buffer.
class Regions {
 public:
  Regions(char* buffer, size_t size)
      : stats_(buffer), names_(buffer + size), cookies_(names_ + size), ends_{names_, cookies_} {}

  bool Add(ClusterClient* client, const ClientFileAttr& record) {
    // A cookie is smaller than a stat record, so its region is never the first to be full.
    if (static_cast<size_t>(ends_[0] - stats_) < sizeof(struct stat) ||
        static_cast<size_t>(ends_[1] - names_) < record.name.size() + 2) {
      return false;
    }
    fillFileInfo(client, record.name.c_str(), &record, &stats_, &names_, &cookies_);
    return true;
  }

 private:
  char *stats_, *names_, *cookies_;
  const char* const ends_[2];
};

int ListByPath(ClusterClient* client, const char* path, Listing* listing, Regions regions) {
  GTRACE(FuseAPI, DEBUG, " -- Enter fuse readdirplus -- %s", path);
  PathCall call(client, path);
  const auto write = [&](const ClientFileAttr& record) {
    GTRACE(FuseAPI, DEBUG, "fuse_readdirplus: name = %s, type = %lld",
           path + std::string(std::string_view(path).ends_with('/') ? "" : "/") + record.name,
           record.fileType);
    return regions.Add(call.client(), record);
  };
  const int err = call.Run({
      .lookUp = [&] { return call.LookUp(/*resolveLast=*/true, &listing->dir); },
      .act =
          [&] {
            listing->cacheUnder = call.direct() ? call.path() : nullptr;
            listing->options.purges = call.purges();
            return listing->Run(call.client(), write);
          },
      .lookUpFailed =
          [&](int code) {
            GTRACE(FuseAPI, DEBUG,
                   "fuse_readdirplus: LookupFid rpc failed for dir %s, error = %lld", path, code);
          },
      .actFailed =
          [&](int code) {
            GTRACE(FuseAPI, ERROR, "fuse_readdirplus failed for dir %s, error = %s(%lld)", path,
                   STRERROR(code), code);
          },
  });
  GTRACE(FuseAPI, DEBUG, " -- Exit fuse readdirplus -- %s", path);
  return err;
}

int ListByFid(ClusterClient* client, Listing* listing, ReadDirEntry* entries) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter FUSE support readdirplus -- %llu.%llu.%llu",
         FID_ARGS(listing->dir));
  const int err = listing->Run(client, [&](const ClientFileAttr& record) {
    if (static_cast<uint32_t>(listing->written) == listing->options.numEntries) return false;
    GTRACE(LibHdfsApiSupport, DEBUG, "readdirplus: name = %s, type = %lld", record.name,
           record.fileType);
    ReadDirEntry& entry = entries[listing->written] = {};
    entry.namelen = record.name.copy(entry.filename, NAME_MAX);
    entry.uniq = record.fid.uniq();
    entry.offset = record.offset;
    fuseCreateStatFileInfo(&record, &entry.stbuf);
    return true;
  });
  if (err) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "readdirplus failed with error = %s(%lld) for dir %llu.%llu.%llu", STRERROR(err), err,
           FID_ARGS(listing->dir));
  }
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libhdfs readdirplus -- %llu.%llu.%llu",
         FID_ARGS(listing->dir));
  return err;
}

}  // namespace

int fillFileInfo(ClusterClient*, const char* fullPath, const ClientFileAttr* fattr, char** stats,
                 char** names, char** cookies) {
  if (!fullPath || !fattr || !stats || !names || !cookies) return EINVAL;
  struct stat stbuf = {};
  fuseCreateStatFileInfo(fattr, &stbuf);
  Put(stats, stbuf);
  const std::string_view path = fullPath, name = path.substr(path.rfind('/') + 1, NAME_MAX);
  Put<uint8_t>(names, name.size());
  *names += name.copy(*names, NAME_MAX);
  Put(names, '\0');
  Put(cookies, fattr->offset);
  return 0;
}

void fuse_readdirplus(ClusterClient* client, const char* path, bool showVols,
                      bool /*needSlashVorl*/, bool showHidden, int* numEntries, int* err,
                      bool honorCookie, uint64_t* cookie, char* buffer, uint32_t bufsize) {
  if (numEntries) *numEntries = 0;
  if (!err) return;
  *err = EINVAL;
  if (!client || !path || !numEntries || !buffer || bufsize == 0 || (honorCookie && !cookie))
    return;
  Listing listing = {.options = {.showVols = showVols,
                                 .showHidden = showHidden,
                                 .isFuseCall = honorCookie,
                                 .cookie = honorCookie ? *cookie : 0,
                                 .bufsize = bufsize}};
  *err = Guarded([&] { return ListByPath(client, path, &listing, {buffer, bufsize}); });
  if (*err) return;
  *numEntries = listing.written;
  if (cookie) *cookie = listing.options.cookie;
}

int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buffer,
                      uint32_t bufsize) {
  if (numEntries) *numEntries = 0;
  return MinusOne(ByPath(fs, path, {{buffer && bufsize > 0, "NULL buffer"}},
                         [&](ClusterClient* client, const char* absolute) {
                           int err;
                           fuse_readdirplus(client, absolute, false, false, false, numEntries, &err,
                                            /*honorCookie=*/true, cookie, buffer, bufsize);
                           return err;
                         }));
}

void* readdir_ll(hdfsFS fs, const FuseFid* dir, bool showVols, bool /*needSlashVorl*/,
                 bool showHidden, int* numEntries, int* status, uint64_t cookie,
                 bool needsChildAttrs, ReadDirEntry* entries, uint32_t bufsize) {
  const int asked = numEntries ? std::exchange(*numEntries, 0) : -1;
  const int room = asked ? asked : bufsize / sizeof(ReadDirEntry);
  const int code = ByFid(fs, {dir && status && entries && room > 0}, [&](ClusterClient* client) {
    Listing listing = {.dir = FidOf(dir).ToMsg(),
                       .options = {.showVols = showVols,
                                   .showHidden = showHidden,
                                   .needsChildAttrs = needsChildAttrs,
                                   .isFuseCall = true,
                                   .cookie = cookie,
                                   .bufsize = bufsize,
                                   .numEntries = static_cast<uint32_t>(room)}};
    const int err = ListByFid(client, &listing, entries);
    if (err == 0) *numEntries = listing.written;
    return err;
  });
  if (status) *status = std::abs(code);
  return nullptr;
}
