#pragma once

#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/common/host/vorl_export.h"

// Operations by path, for the C interfaces. Paths are absolute.
//
// Unless its comment says otherwise, a function answers 0 or a positive error code, and follows
// links into other clusters. If the path cache leads it to a file that is gone, it looks the path
// up again (path_call.h).
namespace vorl::fs {

class ClusterClient;
class FidMsg;
class InodePlus;
struct ClientFileAttr;
struct StreamOptions;

struct FreeText {
  void operator()(char* text) const { free(text); }
};
using MallocedText = std::unique_ptr<char, FreeText>;

// Answers a copy of `text`, which the caller frees with delete[].
inline char* NewText(const std::string& text) {
  return strcpy(new char[text.size() + 1], text.c_str());
}

// Making and opening files (create.cc). Call InodePlus::prepare before you use a new stream.

// If `options` is given, the stream has been prepared already. `perr` receives 0 or the error code,
// and may be null.
std::unique_ptr<InodePlus> open(ClusterClient* clusterClient, const char* name, int* perr,
                                const StreamOptions* options = nullptr);
// Makes a file and its missing parent directories. If the path exists, the error is EEXIST and
// there is no stream, except for a regular file with `overwrite`: that is emptied and opened. With
// `dev_attr` it makes a device, and answers null also if it succeeds.
std::unique_ptr<InodePlus> create(ClusterClient* clusterClient, const char* name, int mask,
                                  int mode, bool overwrite, short replication, uint64_t blockSize,
                                  int* perr, uint64_t* nameSizeInBytes = nullptr,
                                  const ClientFileAttr* dev_attr = nullptr);
// Opens a file, or makes it if there is none: calls `make`, and `open` if that answers EEXIST. Both
// answer 0 or an error code. Another thread or program may remove or rename the file meanwhile, and
// then this begins again. It gives up after three attempts, for the path may be a link to nothing.
template <class Make, class Open>
int MakeOrOpen(Make make, Open open) {
  int err = 0;
  for (int attempts = 0; attempts < 3; ++attempts) {
    err = make();
    if (err == EEXIST) err = open();
    if (err != ENOENT && err != ESTALE) break;
  }
  return err;
}
int mkdirs(ClusterClient* clusterClient, const char* name, int mask, int mode, bool compress,
           uint64_t chunkSize, uint64_t* nameSizeInBytes);
// createSymlink and createHardlink follow no link into another cluster. If an argument is missing,
// createSymlink answers -1 and sets errno. createHardlink sets errno to each error code that it
// answers.
int createSymlink(ClusterClient* clusterClient, const char* target, const char* linkname,
                  bool createParent, int mask, int mode);
int createHardlink(ClusterClient* clusterClient, const char* srcp, const char* dstp);
// Answers `mode` without the bits of the library's umask.
int getModeBits(int mode);

// Removing and renaming (remove.cc, rename.cc). Slashes at the end of a path don't count. The path
// that is to be removed or renamed must end in a name: "/", "." and ".." give EINVAL.

int remove(ClusterClient* clusterClient, const char* name, bool recursive);
// Empties a directory, which may be "/", but doesn't remove the directory itself. Leaves entries
// that it can't remove, and answers 0 even so. Follows no link into another cluster. Sets errno to
// each error code that it answers.
VORL_EXPORT int removeRecursive(ClusterClient* clusterClient, const char* path);
// If `dstp` is a file, it is replaced. If it is a directory, the source moves into it; then `dstp`
// may also end in "." or "..".
int rename(ClusterClient* clusterClient, const char* srcp, const char* dstp);

// Attributes (operations.cc).

// Finds the attributes of `name`. If that is a symbolic link, they are the link's own, not its
// target's. `needSlashVorl` has no effect.
int lookupattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl,
               ClientFileAttr* fattr, FidMsg* fid);
int lookupattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl);
// Checks whether `name` exists. Asks the servers even if the answer is cached.
int lookupOnServers(ClusterClient* clusterClient, const char* name);
// Makes a file shorter. Answers EPERM if `newsize` is more than the file's size, and EBUSY if this
// client has the file open.
int truncate(ClusterClient* clusterClient, const char* name, uint64_t newsize);
// Does the same as truncate, for a file whose fid and attributes are known already.
int Shorten(ClusterClient* client, const FidMsg& fid, const ClientFileAttr& fattr,
            uint64_t newsize);
// The attributes that setattr changes.
struct AttrChange {
  int mask = 0;  // which of them, as bits of BitMask
  int uid = -1;
  int gid = -1;
  int64_t mtime = 0;  // ms since the epoch, like atime
  int64_t atime = 0;
  int mode = -1;  // if this is -1, a symbolic link itself is changed, and else its target
  uint64_t fileSize = 0;
};
int setattr(ClusterClient* clusterClient, const char* name, const AttrChange& change);
int setXAttr(ClusterClient* clusterClient, const char* path, const char* name, int nameLen,
             const char* value, int valueLen);
int getXAttr(ClusterClient* clusterClient, const char* path, const char* name, std::string* value);
// Answers the target of a symbolic link, which the caller frees with free. If it fails, answers
// null and sets errno.
char* readlink(ClusterClient* clusterClient, const char* path);
// Answers the size of the container that holds the name, or 0 if the size can't be found out.
uint64_t getNameContainerSize(ClusterClient* clusterClient, const char* path);
int hasAccess(ClusterClient* clusterClient, const FidMsg* fid, int accessBits);

// Records for libhdfs (listing.cc). A function that answers null sets errno. With `needSlashVorl`,
// "/vorl/NAME/" is put in front of each name, with the name of the cluster.

hdfsFileInfo* createHdfsFileInfo(ClusterClient* clnt, const char* name, const ClientFileAttr* fattr,
                                 bool needSlashVorl);
hdfsFileInfo* getattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl);
// Lists a directory. If the directory is empty, the answer is an array without records, not null.
// With `honorInCookie` the list is a single reply of the server, of at most `bufsize` bytes, which
// begins at the entry that `inCookie` says. `numEntries` and `perr` may be null.
hdfsFileInfo* readdirplus(ClusterClient* clusterClient, const char* name, bool showVols,
                          bool needSlashVorl, bool showHidden, int* numEntries, int* perr,
                          bool honorInCookie = false, uint64_t* inCookie = nullptr,
                          uint32_t bufsize = 0);
void freeFileInfo(hdfsFileInfo* records, int numEntries);

// Which hosts have the bytes of a range (block_info.cc).

struct BlockPiece {
  uint64_t offset;
  uint64_t span;
  uint64_t reqOff;  // the hosts of this byte stand for the whole piece
};
// Cuts the range, as far as it lies in the file, into one piece for each chunk. With
// `usePrimaryFid` the first 64 KiB of the file are a piece of their own.
std::vector<BlockPiece> BlockPieces(uint64_t start, uint64_t len, uint64_t fileSize,
                                    uint64_t chunkSize, bool usePrimaryFid);
// Answers a list with one entry for each piece: the list of the piece's hosts. All these lists end
// with null. If it fails, answers null and sets errno. That is EINVAL (22) if the range begins
// behind the file's end, or has more than a million pieces.
char*** getBlockInfo(ClusterClient* clusterClient, const char* name, int64_t start, int64_t len,
                     bool usePrimaryFid);
void freeHosts(char*** blockHosts);

}  // namespace vorl::fs
