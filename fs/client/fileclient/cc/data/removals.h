#pragma once

#include <array>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

// The removals for good that this client has under way. An open by fid asks the server for the
// file's attributes before the file counts as open. If the file was removed in between, the open
// must fail, and not the program's first read.
//
// Owned by the InodeTab. Any thread may call.
class Removals {
 public:
  // The removal of one of a file's names, from before its request until after the reply. Begin it
  // under the InodeTab's mutex, under which you have found the file closed. It lies on the stack of
  // the thread that removes, for closing a file mustn't need memory.
  class Removal : public ListLink<Removal> {
   public:
    Removal(Removals* all, const Fid& fid) : all_(all), fid_(fid) {
      std::lock_guard hold(all_->mtx_);
      all_->underWay_.PushBack(this);
    }
    ~Removal() {
      std::lock_guard hold(all_->mtx_);
      Unlink();
      ++all_->EndedLocked(fid_);
      all_->hasEnded_.notify_all();
    }

   private:
    friend class Removals;

    Removals* const all_;
    const Fid fid_;
  };

  // Note this before you ask the server for the file's attributes.
  uint64_t Ended(const Fid& fid) {
    std::lock_guard hold(mtx_);
    return EndedLocked(fid);
  }
  // Call this once you have a reference, with which no new removal of the file can begin. Waits for
  // those that are under way. Returns true if the file may have been removed since `ended` was
  // noted.
  bool AwaitEnd(const Fid& fid, uint64_t ended) {
    std::unique_lock lock(mtx_);
    hasEnded_.wait(lock, [&] { return !IsUnderWayLocked(fid); });
    return EndedLocked(fid) != ended;
  }

 private:
  bool IsUnderWayLocked(const Fid& fid) {
    Removal* removal = underWay_.Front();
    while (removal && removal->fid_ != fid) removal = underWay_.Next(removal);
    return removal;
  }
  // Counts the removals that have ended. Few files share a count, so that an open rarely asks twice
  // while many other files are removed.
  uint64_t& EndedLocked(const Fid& fid) { return ended_[fid.cinum() % ended_.size()]; }

  std::mutex mtx_;  // taken after the InodeTab's mutex; guards all below
  std::condition_variable hasEnded_;
  List<Removal, Removal> underWay_;
  std::array<uint64_t, 256> ended_ = {};
};

}  // namespace vorl::fs
