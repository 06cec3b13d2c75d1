#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "testing/cluster/files/inodes.h"

namespace vorl::fs::standin {

// The writes that have reached a server and have no answer yet. A client must not have
// two under way that touch the same bytes: nothing says which of them would stay.
//
// It may send the same one again, though, while a server still sits on the first copy.
// All copies are then one write that happens once, so that the late one can't undo
// what the client has written since.
//
// Any thread may use it.
class OpenWrites {
 public:
  // Under way until it has happened, or nobody holds it any more.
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
    const std::string sample_;      // of the payload; empty on the same-host way
    bool resent_ = false;           // guarded by OpenWrites::mtx_
    std::mutex mtx_;                // held while it happens; before OpenWrites::mtx_
    bool happened_ = false;         // guarded by mtx_
  };

  // Sets `collides` if another write to some of its bytes is under way.
  std::shared_ptr<Write> Begin(const WriteFileRequest& request, const std::string& payload,
                               bool* collides);
  // Runs `apply`, which tells whether it has done its work, unless a copy has done it.
  // Answers whether the write has happened by now.
  bool ApplyOnce(Write* write, const std::function<bool()>& apply);

 private:
  std::mutex mtx_;
  std::vector<std::weak_ptr<Write>> writes_;  // guarded by mtx_; as few as there are threads
};

}  // namespace vorl::fs::standin
