#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/intrusive_list.h"
#include "fs/rpc/iov_cursor.h"

// A write request, built as its bytes arrive. They are cut into blocks at the file's
// pages, and lie in the buffer's pages as they will travel:
//
//   | raw      | compressed, back to back  |      | raw .... | prebuffer ..|
//   0          8 KiB      16 KiB       ctotal
//
// A raw block starts a page of its own. The prebuffer is the raw block that is still
// growing: small writes to one page gather in it.
namespace vorl::fs {

class ClusterClient;
class FileWrites;
class Inode;

// A write is cut into clusters, at the multiples of this offset in the fid. The clusters are added
// to a buffer one by one.
constexpr uint32_t ClusterSize = 65536;

// How a buffer takes the bytes of one write.
struct WriteMode {
  uint64_t chunkSize = 0;
  bool canCompress = false;
  uint8_t compressorType = 0;  // counts for a new buffer only
  bool markCompressFailed = false;
  bool doInline = false;  // the bytes are sent before the call returns
  bool usePrebuf = false;
  bool direct = false;       // the bytes are sent from the caller's memory, without a copy
  uint64_t knownErrors = 0;  // the writer's (FileWrites::ErrorSince)
};

// Adjoining bytes of one fid, written by one user.
//
// A new buffer belongs to the thread that writes, which may still delete it. Then it belongs to its
// FileWrites, and at last to the thread that sends it. From Pin() until it is written, neither its
// file's inode nor its client goes away.
class ClientWriteBuffer final : public WriteBuffer, public ListLink<ClientWriteBuffer> {
 public:
  ~ClientWriteBuffer() { FreePages(); }
  void Free(JNIEnv*) override { delete this; }

  // Prepares the buffer for bytes from the start of `piece` on, which the calling thread's user
  // writes. Answers 0 or an error code. After an error the buffer can only be deleted.
  int Start(std::shared_ptr<FileWrites> file, const Piece& piece, const WriteMode& mode);
  void Pin();
  // Whether this buffer has to be sent because it can't take the first cluster of `piece` from the
  // calling thread.
  bool FlushRequired(const Piece& piece, const WriteMode& mode) const;
  // Takes one cluster, and more as long as it can. `piece` and `source` move behind what it has
  // taken. Answers true if the buffer is to be sent now. If there is no memory for a cluster,
  // throws std::bad_alloc; the clusters before that one have been taken.
  bool AddClusters(Piece* piece, IovCursor* source, const WriteMode& mode);

  // Sends the buffer, unless its file has had a write error since the buffer's writer was opened.
  // If this fails, the file gets the error.
  int FlushWrite(JNIEnv** env) override;
  ServerName Server() override;

  uint64_t startPos() const { return offsetInPrimary_; }
  uint64_t endPos() const { return endPos_; }  // the position of the last byte
  bool Overlaps(uint64_t first, uint64_t last) const {
    return startPos() <= last && first <= endPos();
  }

 private:
  friend class FileWrites;

  static constexpr int MaxPages = 16;
  static constexpr int MaxSendIov = 64;
  static constexpr int MaxBlocks = 128;

  // A block as the request describes it.
  struct Block {
    uint32_t at;  // where it begins in the buffer's pages, if it lies there
    uint32_t crc;
    uint16_t length;  // as it travels, so perhaps compressed
    bool isCompressed = false;
    bool compressFailed = false;
  };
  // All that changes when a cluster is added. If that fails, a copy from before restores the
  // buffer.
  struct Contents {
    uint32_t count = 0;      // bytes of the file, without the prebuffer
    uint32_t prebuflen = 0;  // bytes in the prebuffer, which aren't in a block yet
    bool prebufMarkCompressFailed = false;
    uint32_t ctotal = 0;
    uint32_t wirelen = 0;
    int numBlocks = 0;
    int nsendiov = 0;
  };

  void AddThroughPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode);
  void CopyIntoPrebuf(IovCursor* source, uint32_t len, const WriteMode& mode);
  void AddPrebufToCluster();
  void AddCluster(IovCursor* source, uint32_t len, const WriteMode& mode);
  bool AddBlocks(IovCursor* source, uint32_t len, bool compress, bool markFailed, bool direct);
  bool AddCompressedBlock(IovCursor* source, int firstOwnRange);
  void AddRawBlock(char* bytes, uint32_t len, bool markFailed);
  void AddBlock(const Block& block);
  void AddRange(char* bytes, uint32_t len, bool mayExtend);
  char* NextRawPage();
  void EnsurePages(int count);
  void FreePages();
  void CompleteRequest();
  int FlushWriteBuffer();

  int PagesUsed() const { return (contents_.ctotal + BlockSize - 1) / BlockSize; }
  char* PlaceOf(uint32_t at) const {
    return static_cast<char*>(compressIOV_[at / BlockSize].iov_base) + at % BlockSize;
  }
  uint64_t NextInFid() const { return writeReq_.offset() + contents_.count; }

  // The buffer's place in the order of its file's buffers; guarded by the FileWrites. These members
  // stand next to the list's links and the positions, for a walk along the list reads them
  // together.
  uint64_t number_ = 0;
  int blockers_ = 0;       // earlier buffers with some of its bytes, not yet written
  bool blocking_ = false;  // a later buffer counts this one among its blockers_
  bool inline_ = false;
  uint64_t knownErrors_ = 0;

  uint64_t offsetInPrimary_ = 0;
  uint64_t endPos_ = 0;
  uint64_t fidEnd_ = 0;  // where in the file the next fid begins

  std::shared_ptr<FileWrites> file_;
  BufferOwner writer_;

  WriteFileRequest writeReq_;  // gets its blocks when it is sent
  Contents contents_;
  Block blocks_[MaxBlocks];

  iovec compressIOV_[MaxPages];  // the buffer's pages; those from the page pool come first
  int ncompressiov_ = 0;
  int npoolPages_ = 0;
  bool compressedPagesFromShm_ = true;  // all bytes of the buffer lie in the page pool

  iovec sendIOV_[MaxSendIov];  // a range in the buffer's own pages never crosses from page to page
};

}  // namespace vorl::fs
