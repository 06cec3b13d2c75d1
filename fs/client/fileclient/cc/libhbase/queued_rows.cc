#include "fs/client/fileclient/cc/libhbase/queued_rows.h"

#include <atomic>
#include <iterator>
#include <mutex>
#include <utility>

#include "fs/client/fileclient/cc/libhbase/get_handle.h"

namespace vorl::fs {
namespace {

struct Place {
  std::mutex mtx;  // guards these mutations' parts, and their lists of gets
  QueuedRow* latest = nullptr;
};

// By the rows' hashes. All zeros at first, unlike an array of Lists, so this takes no memory in a
// process that changes no rows.
constinit Place places[1024];
constinit std::atomic<int> numQueued = 0;  // mutations in all places

Place& PlaceOf(uint64_t row) {
  return places[row % std::size(places)];
}

}  // namespace

void QueuedRows::Enter(QueuedRow* mutation, uint64_t row) {
  ++numQueued;
  Place& place = PlaceOf(row);
  const std::lock_guard lock(place.mtx);
  mutation->row_ = row;
  mutation->link_ = &place.latest;
  mutation->next_ = std::exchange(place.latest, mutation);
  if (mutation->next_) mutation->next_->link_ = &mutation->next_;
}

void QueuedRows::Leave(QueuedRow* mutation, Gets* gets) {
  --numQueued;
  const std::lock_guard lock(PlaceOf(mutation->row_).mtx);
  *mutation->link_ = mutation->next_;
  if (mutation->next_) mutation->next_->link_ = mutation->link_;
  gets->TakeFront(&mutation->gets_);
}

bool QueuedRows::IsEmpty() {
  return numQueued == 0;
}

bool QueuedRows::Follow(VoduZOGetHandle* get, uint64_t row) {
  Place& place = PlaceOf(row);
  const std::lock_guard lock(place.mtx);
  QueuedRow* latest = place.latest;
  while (latest && latest->row_ != row) latest = latest->next_;
  if (latest) latest->gets_.PushBack(get);
  return latest != nullptr;
}

}  // namespace vorl::fs
