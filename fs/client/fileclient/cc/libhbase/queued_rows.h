#pragma once

#include <cstdint>

#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class GetGroup;
class VoduZOGetHandle;

// A mutation's part in QueuedRows.
class QueuedRow {
  friend class QueuedRows;

  uint64_t row_ = 0;
  QueuedRow* next_ = nullptr;             // an older mutation with the same place
  QueuedRow** link_ = nullptr;            // the pointer that leads to this mutation
  List<VoduZOGetHandle, GetGroup> gets_;  // they wait for this mutation
};

// The mutations that no worker has run yet, of all clients in this process. A program that gets a
// row right behind its put expects to read what it has put, but one worker may have the put, and a
// faster one the get. So such a get goes on only once all earlier mutations of its row have run. It
// waits for the latest one first. Since they run in any order, it then waits for the next older one
// that is still queued.
//
// Needs no memory. Any thread may use it, also under a client's lock. Rows are told apart by a hash
// of their table and key.
class QueuedRows {
 public:
  using Gets = List<VoduZOGetHandle, GetGroup>;

  static void Enter(QueuedRow* mutation, uint64_t row);
  // The mutation has run. Adds the gets that waited for nothing else to `gets`. Call this under the
  // lock under which Enter() is called: a worker may have the mutation before that call.
  static void Leave(QueuedRow* mutation, Gets* gets);
  // False if the get needn't wait. After true, another thread may have run it already.
  static bool Follow(VoduZOGetHandle* get, uint64_t row);
  // Whether no mutation is queued. Takes no lock, so ask this before Follow().
  static bool IsEmpty();

 private:
  // The latest mutation of the row among this one and the older ones. Null if there is none.
  static QueuedRow* FindFrom(QueuedRow* mutation, uint64_t row);
};

}  // namespace vorl::fs
