#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <mutex>

#include "fs/client/fileclient/cc/core/client_thread.h"

namespace vorl::fs {

class Inode;

// Knows which tables of a client have put buffers, and hands over those that are old.
//
// Owned by its client. Any thread may call. Its lock is taken before the open-file
// table's.
class PutFlusher {
 public:
  // Its thread, unless that runs already.
  void StartPeriodicFlusher();
  // What the thread does besides, as often as schemas grow old, until it answers false. It waits
  // for no server.
  using Chore = std::function<bool()>;
  void AddChore(Chore chore);
  // Sends all rows and waits for them, also those that their callbacks put.
  void Finish();

  // In between, the table is pinned. After the second the client may be gone.
  void BufferBegun(Inode* table);
  void BufferEnded(Inode* table);
  // For a table that can't be found by its fid any more. False if it has no buffer.
  bool PinIfBuffered(Inode* table);

 private:
  template <class Work>
  void ForEachTable(Work work);
  void Run();
  void DoChores();

  std::mutex mtx_;  // guards the next four
  std::list<Chore> chores_;
  std::map<Inode*, int> buffersOf_;
  int pins_ = 0;
  uint64_t begun_ = 0;
  std::condition_variable changed_;
  ClientThread thread_;
};

}  // namespace vorl::fs
