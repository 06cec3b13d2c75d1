#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class GetGroup;
class QueuedRows;
class VoduZOGetHandle;

// A mutation's part in its client's QueuedRows.
class QueuedRow : public ListLink<QueuedRows> {
  friend class QueuedRows;

  uint64_t row_ = 0;
  List<VoduZOGetHandle, GetGroup> gets_;  // they wait for this mutation
};

// The mutations of a client that no worker has run yet. A program that gets a row right behind its
// put expects to read what it has put, but one worker may have the put, and a faster one the get.
// So such a get is queued only once the latest mutation of its row has run.
//
// Needs no memory. Part of its client, whose lock guards it. Rows are told apart by a hash of their
// table and key.
class QueuedRows {
 public:
  using Gets = List<VoduZOGetHandle, GetGroup>;

  void Enter(QueuedRow* mutation, uint64_t row);
  // Adds the gets that have waited for the mutation to `gets`.
  void Leave(QueuedRow* mutation, Gets* gets);
  // False if the get needn't wait.
  bool Follow(VoduZOGetHandle* get, uint64_t row);

 private:
  using Place = List<QueuedRow, QueuedRows>;
  static constexpr size_t NumPlaces = 1024;

  Place places_[NumPlaces];  // by the rows' hashes; the latest mutations come first
};

}  // namespace vorl::fs
