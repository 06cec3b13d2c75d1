#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_thread.h"

namespace vorl::fs {

class Inode;

// Knows which tables of a client have put buffers, and hands over the buffers that are old.
//
// Owned by its client. Any thread may call. Its lock is taken before the open-file
// table's.
class PutFlusher {
 public:
  // Starts the flusher's thread, unless it runs already.
  void StartPeriodicFlusher();
  // What chores have to do, by the path for which they do it.
  using Steps = std::map<std::string, std::vector<std::function<void()>>>;
  // The thread also calls each chore every 10 seconds, until the chore answers false. A chore must
  // not wait for a server, but the steps that it adds may. Only a few steps of one path run at
  // once. If they aren't done by the next round, that round does nothing for this path.
  using Chore = std::function<bool(Steps* steps)>;
  void AddChore(Chore chore);
  // Sends all rows and waits for them, also for those that are put meanwhile.
  void SendAll();
  // Ends the thread, and then does the same.
  void Finish();

  // Call these two when a put buffer of the table begins, and when it ends. In between, the table
  // is pinned. After BufferEnded() the client may be gone.
  void BufferBegun(Inode* table);
  void BufferEnded(Inode* table);
  // Pins a table that can't be found by its fid any more. If it has no put buffer, does nothing and
  // answers false.
  bool PinIfBuffered(Inode* table);

 private:
  template <class Work>
  void ForEachTable(Work work);
  void Run();
  void DoChores();
  void Start(Steps steps);

  // Only the thread uses this: the steps that aren't done yet, by path.
  std::map<std::string, std::weak_ptr<const void>> underWay_;

  std::mutex mtx_;  // guards the next four
  std::list<Chore> chores_;
  std::map<Inode*, int> buffersOf_;
  int pins_ = 0;
  uint64_t begun_ = 0;
  std::condition_variable changed_;
  ClientThread thread_;
};

}  // namespace vorl::fs
