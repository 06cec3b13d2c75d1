#include "fs/client/fileclient/cc/libhbase/queued_rows.h"

#include "fs/client/fileclient/cc/libhbase/get_handle.h"

namespace vorl::fs {

void QueuedRows::Enter(QueuedRow* mutation, uint64_t row) {
  mutation->row_ = row;
  places_[row % NumPlaces].PushFront(mutation);
}

void QueuedRows::Leave(QueuedRow* mutation, Gets* gets) {
  mutation->Unlink();
  gets->TakeFront(&mutation->gets_);
}

bool QueuedRows::Follow(VoduZOGetHandle* get, uint64_t row) {
  Place& place = places_[row % NumPlaces];
  QueuedRow* latest = place.Front();
  while (latest && latest->row_ != row) latest = place.Next(latest);
  if (latest) latest->gets_.PushBack(get);
  return latest != nullptr;
}

}  // namespace vorl::fs
