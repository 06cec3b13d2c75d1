#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/common/host/vorl_export.h"

// Operations by path, for the C faces. Paths are absolute.
//
// Unless one says otherwise it answers 0 or a positive code, follows links into other
// clusters, and looks its path up anew if what was cached is gone (path_call.h).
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

// For a caller who frees it with delete[].
inline char* NewText(const std::string& text) {
  return strcpy(new char[text.size() + 1], text.c_str());
}

// Making and opening (create.cc). A stream is to be prepared (inode_plus.h).

// `perr` may be null. With `options` the stream comes prepared, or not at all.
std::unique_ptr<InodePlus> open(ClusterClient* clusterClient, const char* name, int* perr,
                                const StreamOptions* options = nullptr);
// Makes missing parents, too. What exists gives EEXIST and no stream, but a regular file is
// emptied if `overwrite` is set. With `dev_attr` it makes a device, and no stream.
std::unique_ptr<InodePlus> create(ClusterClient* clusterClient, const char* name, int mask,
                                  int mode, bool overwrite, short replication, uint64_t blockSize,
                                  int* perr, uint64_t* nameSizeInBytes = nullptr,
                                  const ClientFileAttr* dev_attr = nullptr);
int mkdirs(ClusterClient* clusterClient, const char* name, int mask, int mode, bool compress,
           uint64_t chunkSize, uint64_t* nameSizeInBytes);
// These two follow no link into another cluster. A missing argument is -1 for the first
// and sets errno; the second sets errno to every code.
int createSymlink(ClusterClient* clusterClient, const char* target, const char* linkname,
                  bool createParent, int mask, int mode);
int createHardlink(ClusterClient* clusterClient, const char* srcp, const char* dstp);
// Without the bits of the library's umask.
int getModeBits(int mode);

// Removing and renaming (remove.cc, rename.cc). Slashes at the end don't count; a last
// name that is then empty, "." or ".." is EINVAL.

int remove(ClusterClient* clusterClient, const char* name, bool recursive);
// Empties a directory as far as it can, within this cluster. Sets errno to its code.
VORL_EXPORT int removeRecursive(ClusterClient* clusterClient, const char* path);
// A file at `dstp` is replaced; into a directory, whatever it is called, the source moves.
int rename(ClusterClient* clusterClient, const char* srcp, const char* dstp);

// Attributes (operations.cc). `needSlashVorl` plays no part in a look-up.

// Of a symbolic link at the end, not of its target.
int lookupattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl,
               ClientFileAttr* fattr, FidMsg* fid);
int lookupattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl);
// The same, by asking the servers whatever is cached.
int lookupOnServers(ClusterClient* clusterClient, const char* name);
// Only shortens (else EPERM), and only what isn't open (else EBUSY).
int truncate(ClusterClient* clusterClient, const char* name, uint64_t newsize);
// The same for a file that has been looked up.
int Shorten(ClusterClient* client, const FidMsg& fid, const ClientFileAttr& fattr,
            uint64_t newsize);
// With a `mode` other than -1 it changes the target of a symbolic link, else the link.
int setattr(ClusterClient* clusterClient, const char* name, int mask, int uid, int gid,
            uint64_t mtime, uint64_t atime, int mode, short replication, bool canCompress,
            uint64_t chunkSize, uint64_t fileSize);
int setXAttr(ClusterClient* clusterClient, const char* path, const char* name, int nameLen,
             const char* value, int valueLen);
int getXAttr(ClusterClient* clusterClient, const char* path, const char* name, std::string* value);
// The caller's to free; or null with errno.
char* readlink(ClusterClient* clusterClient, const char* path);
// 0 if it can't be had.
uint64_t getNameContainerSize(ClusterClient* clusterClient, const char* path);
int hasAccess(ClusterClient* clusterClient, const FidMsg* fid, int accessBits);

// Records for libhdfs (listing.cc). Null comes with errno. With `needSlashVorl` names
// get "/vorl/NAME/" in front.

hdfsFileInfo* createHdfsFileInfo(ClusterClient* clnt, const char* name, const ClientFileAttr* fattr,
                                 bool needSlashVorl);
hdfsFileInfo* getattr(ClusterClient* clusterClient, const char* name, bool needSlashVorl);
// Not null for an empty directory. With `honorInCookie` it is one reply of at most
// `bufsize` bytes. `numEntries` and `perr` may be null.
hdfsFileInfo* readdirplus(ClusterClient* clusterClient, const char* name, bool showVols,
                          bool needSlashVorl, bool showHidden, int* numEntries, int* perr,
                          bool honorInCookie = false, uint64_t* inCookie = nullptr,
                          uint32_t bufsize = 0);
void freeFileInfo(hdfsFileInfo* records, int numEntries);

// Where a range lies (block_info.cc).

struct BlockPiece {
  uint64_t offset;
  uint64_t span;
  uint64_t reqOff;  // the byte whose place is told for the piece
};
// One for each chunk that the range touches within the file. With `usePrimaryFid` the
// first 64 KiB are a piece of their own.
std::vector<BlockPiece> BlockPieces(uint64_t start, uint64_t len, uint64_t fileSize,
                                    uint64_t chunkSize, bool usePrimaryFid);
// The hosts of each piece; both lists end with null. Null with errno: EINVAL (22) beyond the
// end, and for more than a million pieces.
char*** getBlockInfo(ClusterClient* clusterClient, const char* name, int64_t start, int64_t len,
                     bool usePrimaryFid);
void freeHosts(char*** blockHosts);

}  // namespace vorl::fs
