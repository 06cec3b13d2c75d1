#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "testing/cluster/files/inodes.h"

namespace vorl::fs::standin {

// The writes that have reached a server and have no answer yet. A client must not have two writes
// under way that touch the same bytes: nothing says whose bytes would stay.
//
// But a client may send the same write again while a server still delays the first copy. All copies
// then count as one write that happens once, so that a late copy can't undo what the client has
// written since.
//
// Any thread may use it.
class OpenWrites {
 public:
  // A write is under way until it has happened, or until nobody holds a pointer to it any more.
  class Write {
   public:
    Write(const WriteFileRequest& request, const std::string& payload);

   private:
    friend class OpenWrites;
    bool Overlaps(const Write& other) const;
    bool IsCopyOf(const Write& other) const;

    const Fid fid_;
    const uint64_t offset_, count_;
    std::vector<uint32_t> blocks_;  // their lengths, checksums and places in the segment
    const std::string sample_;      // start of the payload; empty if the bytes are in shared memory
    bool resent_ = false;           // guarded by OpenWrites::mtx_
    std::mutex mtx_;         // held while the write is applied; locked before OpenWrites::mtx_
    bool happened_ = false;  // guarded by mtx_
  };

  // Notes that a write is under way. Sets `collides` if another one to some of its bytes is, too.
  std::shared_ptr<Write> Begin(const WriteFileRequest& request, const std::string& payload,
                               bool* collides);
  // Runs `apply`, unless the write has happened already, by another copy of its request. `apply`
  // returns whether it has written the bytes. Returns true if the write has happened by now.
  bool ApplyOnce(Write* write, const std::function<bool()>& apply);

 private:
  std::mutex mtx_;
  std::vector<std::weak_ptr<Write>> writes_;  // guarded by mtx_; at most one for each thread
};

}  // namespace vorl::fs::standin
