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

QueuedRow* QueuedRows::FindFrom(QueuedRow* mutation, uint64_t row) {
  while (mutation && mutation->row_ != row) mutation = mutation->next_;
  return mutation;
}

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
  if (mutation->gets_.empty()) return;  // saves most mutations the search
  QueuedRow* const older = FindFrom(mutation->next_, mutation->row_);
  (older ? &older->gets_ : gets)->TakeFront(&mutation->gets_);
}

bool QueuedRows::IsEmpty() {
  return numQueued == 0;
}

bool QueuedRows::Follow(VoduZOGetHandle* get, uint64_t row) {
  Place& place = PlaceOf(row);
  const std::lock_guard lock(place.mtx);
  QueuedRow* const latest = FindFrom(place.latest, row);
  if (latest) latest->gets_.PushBack(get);
  return latest != nullptr;
}

}  // namespace vorl::fs
