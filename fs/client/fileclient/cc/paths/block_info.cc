// On which hosts the chunks of a file lie.

#include <algorithm>
#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

// Finds the hosts for a byte range of a file and hands them out as nested C arrays. getBlockInfo
// opens the path, and FindHosts cuts the range with BlockPieces and asks the client for the hosts
// of one byte in each piece. NewHostLists then copies the names into arrays that end with null,
// which freeHosts walks to release them. Errors travel as positive codes and reach the caller in
// errno.
constexpr auto ThisFile = TraceFile::PathsBlockInfo;

// A sparse file may have more chunks than memory has room for their hosts.
constexpr uint64_t MostPieces = 1'000'000;

using Hosts = std::vector<std::string>;

int FindHosts(ClusterClient* client, Inode* inode, const char* name, uint64_t start, uint64_t len,
              bool usePrimaryFid, std::vector<Hosts>* result) {
  // This comes before BlockPieces, so that a huge range is refused before memory is taken for its
  // pieces.
  if (inode->NumChunks(start, len, usePrimaryFid) > MostPieces) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "getBlockInfo failed for file %s, the range has too many chunks", name);
    return EINVAL;
  }
  const ClientFileAttr fattr = inode->Attrs();
  // Anything but a regular file isn't cut: it gets a single piece, and the hosts of byte 0 stand
  // for it.
  const std::vector<BlockPiece> pieces =
      fattr.fileType == FTRegular
          ? BlockPieces(start, len, fattr.fileSize, fattr.chunkSize, usePrimaryFid)
          : std::vector<BlockPiece>{{start, len, 0}};
  // The list is empty if the range begins at or behind the end of the file. So an empty file gives
  // EINVAL even for start 0.
  if (pieces.empty()) return EINVAL;

  Hosts primaryHosts;
  FidMsg fid;
  // The hosts of byte 0 are fetched first, as the fallback for pieces without a location. If this
  // fails, the whole call fails, even if no piece would need them.
  if (const int err = client->GetFidMap(inode, 0, &primaryHosts, nullptr, nullptr, nullptr, &fid)) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "getBlockInfo failed for file %s, could not get primary's fidmap", name);
    return std::abs(err);
  }
  GTRACE(LibHdfsApiSupport, DEBUG, "getBlockInfo: %s, numChunks %llu, fsize %llu", name,
         pieces.size(), fattr.fileSize);

  for (const BlockPiece& piece : pieces) {
    const size_t chunk = result->size();
    GTRACE(LibHdfsApiSupport, DEBUG, "getBlockInfo: File %s, chunk %lld offset %llu, reqOff %llu",
           name, chunk, piece.offset, piece.reqOff);
    // The entry is added before its hosts are known, so that entry i belongs to piece i. After an
    // error the last entry may be unfinished, and the caller must not use the result.
    Hosts& hosts = result->emplace_back();
    std::vector<uint16_t> ports;
    if (const int err =
            client->GetFidMap(inode, piece.reqOff, &hosts, &ports, nullptr, nullptr, &fid)) {
      GTRACE(LibHdfsApiSupport, ERROR, "getBlockInfo failed for file %s, could not get fidmap",
             name);
      return std::abs(err);
    }
    if (hosts.empty()) {
      GTRACE(LibHdfsApiSupport, DEBUG,
             "getBlockInfo: File %s, NO LOCATION for chunk %lld, offset %llu, setting to pfid's",
             name, chunk, piece.reqOff);
      hosts = primaryHosts;
    } else {
      GTRACE(LibHdfsApiSupport, DEBUG,
             "getBlockInfo: File %s, Location %s:%lld for chunk %lld, offset %llu", name, hosts[0],
             ports[0], chunk, piece.reqOff);
    }
  }
  return 0;
}

// Makes the lists that getBlockInfo answers. Null if there isn't enough memory.
char*** NewHostLists(const std::vector<Hosts>& blocks) {
  // The parentheses set all entries to null. So freeHosts can release a half-filled array if a
  // later allocation fails, and the extra entry ends the list.
  std::unique_ptr<char**, void (*)(char***)> lists(new (std::nothrow) char**[blocks.size() + 1](),
                                                   freeHosts);
  for (size_t i = 0; lists && i < blocks.size(); ++i) {
    // The new list is stored in the outer array before any name is copied, so an early return
    // frees it as well.
    char** list = lists.get()[i] = new (std::nothrow) char*[blocks[i].size() + 1]();
    if (!list) return nullptr;
    for (const std::string& host : blocks[i]) {
      if (!(*list++ = strdup(host.c_str()))) return nullptr;
    }
  }
  return lists.release();
}

}  // namespace

std::vector<BlockPiece> BlockPieces(uint64_t start, uint64_t len, uint64_t fileSize,
                                    uint64_t chunkSize, bool usePrimaryFid) {
  if (start >= fileSize) return {};
  // Comparing `len` with what is left of the file avoids computing start + len, which could
  // overflow. With start 100, len 500 and fileSize 300, end is 100 + min(500, 200) = 300.
  const uint64_t end = start + std::min(len, fileSize - start);
  if (chunkSize == 0 || fileSize <= PrimaryPartSize) return {{start, end - start, start}};

  std::vector<BlockPiece> pieces;
  uint64_t at = start;
  // The test comes last, so a `len` of 0 within the file still gives one piece.
  do {
    BlockPiece piece = {at, FirstPiece(at, end - at, chunkSize).length, at};
    if (at < PrimaryPartSize && !usePrimaryFid && chunkSize > PrimaryPartSize) {
      // The file's first 64 KiB have a fid of their own, but here the hosts of the bytes behind
      // them stand for the whole first chunk.
      piece = {at, std::min(end, chunkSize) - at, PrimaryPartSize};
    }
    pieces.push_back(piece);
    at += piece.span;
  } while (at < end);
  return pieces;
}

char*** getBlockInfo(ClusterClient* clusterClient, const char* name, int64_t start, int64_t len,
                     bool usePrimaryFid) {
  GTRACE(LibHdfsApiSupport, DEBUG,
         "-- Enter libhdfs getBlockInfo --  File %s, start %llu, len %lld, usePri %lld", name,
         start, len, usePrimaryFid);
  PathCall call(clusterClient, name);
  Inode* inode = nullptr;
  int err = call.Run({.lookUp = [&] {
    int result = 0;
    // A repeated look-up replaces `inode`. The client is taken from `call`, not from the argument,
    // because a link may have led into another cluster.
    inode = call.client()->Open(call.path(), &result, /*failIfNotRegular=*/false, call.trail());
    return result;
  }});
  std::vector<Hosts> blocks;
  if (inode) {
    const auto closedAtTheEnd = InodePlus::Make(call.client(), inode);
    err = FindHosts(call.client(), inode, name, start, len, usePrimaryFid, &blocks);
  } else {
    GTRACE(LibHdfsApiSupport, ERROR, "getBlockInfo failed, Could not open file %s", name);
  }
  char*** const lists = err ? nullptr : NewHostLists(blocks);
  if (!err && !lists) {
    GTRACE(LibHdfsApiSupport, ERROR,
           "getBlockInfo failed for file %s, could not allocate result array", name);
    err = ENOMEM;
  }
  GTRACE(LibHdfsApiSupport, DEBUG,
         "-- Exit libhdfs getBlockInfo --  %s, start %llu, len %lld, usePri %lld", name, start, len,
         usePrimaryFid);
  // This comes after the last trace, so that nothing in between can change errno.
  if (err) errno = err;
  return lists;
}

void freeHosts(char*** blockHosts) {
  if (!blockHosts) {
    GTRACE(LibHdfsApiSupport, ERROR, "NULL blockHosts");
    errno = EINVAL;
    return;
  }
  // The null ends are the only record of the lengths. A caller that sets an entry to null hides
  // the entries behind it, and these are not freed.
  for (char*** list = blockHosts; *list; ++list) {
    // The names come from strdup and the arrays from new[], so each needs its own way of freeing.
    for (char** host = *list; *host; ++host) free(*host);
    delete[] *list;
  }
  delete[] blockHosts;
}

}  // namespace vorl::fs
