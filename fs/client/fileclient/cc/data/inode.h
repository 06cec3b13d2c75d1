#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class ClusterClient;
class FileWrites;
class InodeTab;
class TableState;
struct currentUserInfo;

// How far a client had got with writing its buffers (InodeTab::Stamp). Noted before
// a request, it tells later whether the size in the reply may be behind the client's.
using WriteStamp = uint64_t;
// For attributes of unknown age: they lower the size of no file that has been written.
constexpr WriteStamp NoStamp = 0;

// A client's one object for a file: its cached attributes, and the handle while it
// is open.
//
// Owned by its InodeTab, which makes it anew, in place, for another file as soon as
// nobody has a reference to it or a pin on it. Any thread may use it.
class Inode : public ListLink<Inode> {
 public:
  static constexpr uint32_t MaxInodeRefCount = 0xfffffff;

  Inode(InodeTab* iTab, const Fid& fid) : iTab_(iTab), primaryFid_(fid) {}

  InodeTab* iTab() const { return iTab_; }
  const Fid& primaryFid() const { return primaryFid_; }
  // False once the table has been made to forget it.
  bool valid() const { return valid_; }
  // Whether it is this client that removes the file if it is marked for that.
  void set_primary(bool primary) { primary_ = primary; }

  // Attributes.

  ClientFileAttr Attrs() const;
  PlainFileAttr PlainAttrs() const;
  uint64_t fileSize() const;
  uint64_t chunkSize() const;
  bool canCompress() const;
  bool IsTable() const;
  // What its last opener called it. For the log; nothing is removed by this name.
  std::string name() const;
  void SetName(std::string_view name);

  // `touch` makes them fresh. A record without a name leaves the name alone.
  void SetAttrs(const ClientFileAttr& fattr, bool touch, WriteStamp asked = NoStamp);
  void SetAttrsFromMsg(const AttrMsg& attr, bool touch, WriteStamp asked = NoStamp);
  // These two only ever raise.
  void UpdateFattrMTime(const AttrMsg& attr);
  void set_filesize(uint64_t size);
  // For the table client. It outlasts the inode: a later one starts no lower.
  uint64_t lastUpdateTime() const;
  void RaiseLastUpdateTime(uint64_t time);

  // How many fids hold bytes of the range; 0 if it starts behind the file's end.
  uint64_t NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid) const;

  // For who caches pages: one that ends below `minSeen`, or was filled under this
  // `version`, is current.

  struct Changes {
    uint64_t version;
    uint64_t minSeen;
  };
  Changes changes() const;
  void NoteChangeFrom(uint64_t offset);

  // For who writes: each buffer is announced before its bytes count for the size, and
  // ended once the server has them or they are given up. In between, no reply lowers
  // the size; nor does one later that was asked for before the end.

  void BufferBegun();
  void BufferEnded();
  bool HasUnwrittenBuffers() const;
  // Nobody has heard what size a truncation has left: who opens the file is to ask for it
  // (RefreshAttrs).
  bool IsSizeUnsure() const;
  bool HasHadBuffersSince(WriteStamp asked) const;

  // Buffered writes (write.cc). The caller has a reference or a pin.

  // Sends the buffers that start at or below `flushToPos`; 0 means all. With `wait` it
  // returns once they and the file's time are on the server, and answers the file's
  // write error. Without, it does so only if there was nothing to send.
  int FlushBuffers(ClusterClient* client, uint64_t flushToPos, bool wait);
  // Before a read: returns once all that was written from `startPos` to `endPos`, both
  // included, is on the server or has failed. `version` is the one from before.
  void CheckIfReadOverlapsWrite(ClusterClient* client, uint64_t startPos, uint64_t endPos,
                                uint64_t* version);
  // Behind the last byte that the server may still lack; 0 if there is none.
  uint64_t MaxBufPosition(bool* present);
  // False for a file that isn't open.
  bool HasPendingBuffers() const;

  // For the buffers themselves.
  static bool IsPrebufEnabled();
  FileWrites* writes();
  void NoteWrite(uint64_t from, uint64_t end);
  // Neither size nor type, and no older time.
  void SetAttrsAfterWrite(AttrMsg* attr);
  // To the server's present time, as the calling thread's user.
  void UpdateMtime();

  // For the table client (tables/table_state.cc): all that it keeps of a table. Made
  // at first use, by one who has a reference or a pin.
  TableState& table();
  // Send a table's buffered rows and wait for them (tables/put_buffers.cc). The second
  // then takes the sticky error, and is for who hands that to his caller.
  void DrainPutBuffers();
  int FlushPutBuffers();

 private:
  friend class InodeTab;

  // The name that is removed at the last close of a marked file.
  struct Place {
    Fid dir;
    std::string name;  // empty: not known
    bool hidden = false;
  };

  uint64_t SizeAfterReplyLocked(uint64_t told, WriteStamp asked) const;
  void UpdateFattrMTimeLocked(const AttrMsg& attr);
  void NoteChangeFromLocked(uint64_t offset);

  // Goes when the inode is free. The table's mutex is held then.
  struct TableHolder {
    ~TableHolder() { Reset(); }
    void Reset();
    std::atomic<TableState*> state{nullptr};
  } table_;

  InodeTab* const iTab_;
  const Fid primaryFid_;
  std::atomic<bool> valid_{true};  // it is in the table's hash
  std::atomic<bool> primary_{true};

  std::atomic<FileWrites*> writesIfAny_{nullptr};  // writes_, without the lock

  // Guarded by the table's mutex.
  Inode* hashNext_ = nullptr;
  uint32_t ref_ = 0;
  uint32_t pins_ = 0;
  bool inlru_ = false;
  bool inLruAsTable_ = false;
  bool markDeleted_ = false;
  std::shared_ptr<const currentUserInfo> markedBy_;
  Place place_;

  // Taken after the table's locks; guards all below.
  mutable std::mutex sizeLock_;
  PlainFileAttr fattr_;
  std::string name_;
  uint32_t lastTouched_ = 0;  // seconds since the epoch
  uint64_t version_ = 0;
  uint64_t minSeen_ = UINT64_MAX;
  uint64_t lastUpdateTime_ = 0;
  std::shared_ptr<FileWrites> writes_;  // from the first write on
  uint32_t unwritten_ = 0;
  WriteStamp lastWritten_ = NoStamp;
  WriteStamp lastTruncated_ = NoStamp;
  bool sizeIsUnsure_ = false;
};

}  // namespace vorl::fs
