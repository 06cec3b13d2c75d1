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

// Orders a client's requests for attributes, the buffers that it has written, and its truncations
// (InodeTab::Stamp). If you note it before a request, it tells later whether the file size in the
// reply may be older than the size that the client knows.
using WriteStamp = uint64_t;
// Stands for attributes of unknown age. If the client has written to a file, they never lower the
// file's size.
constexpr WriteStamp NoStamp = 0;

// The one object that a client has for a file: its cached attributes, and its handle while it is
// open.
//
// Owned by its InodeTab. Once nothing has a reference to the object or a pin on it, the InodeTab
// may reuse it for another file at any time. Any thread may use it.
class Inode : public ListLink<Inode> {
 public:
  static constexpr uint32_t MaxInodeRefCount = 0xfffffff;

  Inode(InodeTab* iTab, const Fid& fid) : iTab_(iTab), primaryFid_(fid) {}

  InodeTab* iTab() const { return iTab_; }
  const Fid& primaryFid() const { return primaryFid_; }
  // False once the InodeTab no longer finds this object by its fid.
  bool valid() const { return valid_; }
  // Sets whether it is this client that removes the file at its last close, if it is marked for
  // deletion.
  void set_primary(bool primary) { primary_ = primary; }

  // Attributes.

  ClientFileAttr Attrs() const;
  PlainFileAttr PlainAttrs() const;
  uint64_t fileSize() const;
  uint64_t chunkSize() const;
  bool canCompress() const;
  bool IsTable() const;
  // The name by which the file was opened last. It is for the log only, and may be out of date.
  std::string name() const;
  void SetName(std::string_view name);

  // Both take over new attributes. With `touch` these count as fresh from now on. If `fattr` has no
  // name, the old one stays.
  void SetAttrs(const ClientFileAttr& fattr, bool touch, WriteStamp asked = NoStamp);
  void SetAttrsFromMsg(const AttrMsg& attr, bool touch, WriteStamp asked = NoStamp);
  // The next two methods never lower a value.
  void UpdateFattrMTime(const AttrMsg& attr);
  void set_filesize(uint64_t size);
  // The time of the table's last update, for the table client. If the table gets a new inode later,
  // that starts with the same time or a higher one.
  uint64_t lastUpdateTime() const;
  void RaiseLastUpdateTime(uint64_t time);

  // How many fids hold bytes of the range. 0 if the range starts behind the file's end.
  uint64_t NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid) const;

  // For caches of pages. A page is current if it was filled when the file had this `version`. It is
  // also current if it was filled at version `since` or later, and ends before `minSeen`: `since`
  // began with the last change of the whole file, and `minSeen` is the lowest offset that has been
  // changed after it.

  struct Changes {
    uint64_t version;
    uint64_t since;
    uint64_t minSeen;
  };
  Changes changes() const;
  // Takes no lock, for each read asks it.
  uint64_t version() const { return version_; }
  void NoteChangeFrom(uint64_t offset);

  // For write buffers. BufferBegun is called before a buffer's bytes count for the file's size, and
  // BufferEnded once the server has the bytes or they are given up. In between, no reply of a
  // server lowers the size. A later reply doesn't either, if its request was sent before
  // BufferEnded.

  void BufferBegun();
  void BufferEnded();
  bool HasUnwrittenBuffers() const;
  // True if this client doesn't know what size the file has after a truncation. The next open asks
  // the server for it (RefreshAttrs).
  bool IsSizeUnsure() const;
  bool HasHadBuffersSince(WriteStamp asked) const;

  // For streams that append: each goes on behind the bytes of all others. OpenToAppend answers the
  // file's end, where a new stream begins. BeginAppend answers where the next `length` bytes go.
  // That is `from`, the stream's position, or the end of the last append if it lies further on.
  // Call EndAppend once the bytes count for the file's size, or have `failed`.

  uint64_t OpenToAppend();
  uint64_t BeginAppend(uint64_t from, uint64_t length);
  void EndAppend(uint64_t from, uint64_t length, bool failed);

  // Buffered writes (write.cc). The caller has a reference or a pin.

  // Sends the buffers that start at or below `flushToPos`; 0 means all. With `wait` it returns once
  // they and the file's modification time are on the server, and answers the file's write error, if
  // it has had more than `knownErrors`. Without `wait` it answers that error only if there was
  // nothing to send, else 0.
  int FlushBuffers(ClusterClient* client, uint64_t flushToPos, bool wait, uint64_t knownErrors = 0);
  // How many write errors the file has had since it came into use (FileWrites::ErrorSince).
  uint64_t NumWriteErrors() const;
  // Returns once all that was written from `startPos` to `endPos`, both included, is on the server
  // or has failed. ReadRPC calls this for the range that it reads. `version` receives the file's
  // version from before the wait, and may be null.
  void CheckIfReadOverlapsWrite(ClusterClient* client, uint64_t startPos, uint64_t endPos,
                                uint64_t* version);
  // The offset behind the last byte that is still to be sent to the server, or 0 if there is none.
  uint64_t MaxBufPosition(bool* present);
  // Whether the file is open, and has buffers that aren't written yet.
  bool HasPendingBuffers() const;

  // The write buffers use these methods.
  static bool IsPrebufEnabled();
  FileWrites* writes();
  void NoteWrite(uint64_t from, uint64_t end);
  // Takes over the attributes that the reply to a write brings, but neither size nor type, and no
  // older modification time.
  void SetAttrsAfterWrite(AttrMsg* attr);
  // Sets the modification time to the server's present time, as the calling thread's user.
  void UpdateMtime();

  // All that the table client keeps of this table (tables/table_state.cc). The first call makes it.
  // The caller has a reference or a pin.
  TableState& table();
  // Both send the table's buffered rows, and return once these are written (tables/put_buffers.cc).
  // FlushPutBuffers also answers the error of rows that nothing has waited for, and clears it. So
  // call it only if you pass its answer on to your own caller.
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
  void NoteTimeLocked(const AttrMsg& told, WriteStamp asked);
  void NoteChangeFromLocked(uint64_t offset);

  // Owns the TableState, and destroys it when the inode becomes free. The InodeTab's mutex is held
  // then.
  struct TableHolder {
    ~TableHolder() { Reset(); }
    void Reset();
    std::atomic<TableState*> state{nullptr};
  } table_;

  InodeTab* const iTab_;
  const Fid primaryFid_;
  std::atomic<bool> valid_{true};  // the InodeTab finds it by its fid
  std::atomic<bool> primary_{true};

  std::atomic<FileWrites*> writesIfAny_{nullptr};  // the same as writes_, to be read without a lock

  // Guarded by the InodeTab's mutex.
  Inode* hashNext_ = nullptr;
  uint32_t ref_ = 0;
  uint32_t pins_ = 0;
  bool inlru_ = false;
  bool isTable_ = false;  // whether the file's first attributes were a table's; for the log
  bool markDeleted_ = false;
  std::shared_ptr<const currentUserInfo> markedBy_;
  Place place_;

  // Taken after the InodeTab's locks; guards all below.
  mutable std::mutex sizeLock_;
  PlainFileAttr fattr_;
  std::string name_;
  uint32_t lastTouched_ = 0;  // seconds since the epoch
  std::atomic<uint64_t> version_{0};
  uint64_t since_ = 0;
  uint64_t minSeen_ = UINT64_MAX;
  uint64_t lastUpdateTime_ = 0;
  std::shared_ptr<FileWrites> writes_;  // null before the first write
  uint32_t unwritten_ = 0;
  WriteStamp lastWritten_ = NoStamp;
  WriteStamp lastTruncated_ = NoStamp;
  // When the reply that has told the size was asked for. Replies to earlier requests don't change
  // the size, even if they arrive later: the server may have answered them first.
  WriteStamp lastAsked_ = NoStamp;
  bool sizeIsUnsure_ = false;
  uint32_t appending_ = 0;   // appends that are under way
  uint64_t appendedTo_ = 0;  // the end of the last append, which may be one of these
};

}  // namespace vorl::fs
