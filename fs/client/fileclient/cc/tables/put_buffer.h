#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_identity.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"

namespace vorl::fs {

class PutBuffers;
class RowReader;

// The rows of one user for one range of keys. They are sent in one request, unless the server takes
// only some of them.
//
// Shared by its table's PutBuffers, whose lock guards it, and by the threads that wait for it. From
// Leaving until Done, its rows belong to the thread that sends them, and then to the one that runs
// their callbacks. `rider` belongs to the first of these once it has called NoteStart(). The buffer
// pins its table until it is Done.
struct DbClntPutBuffer final : WriteBuffer {
  enum State {
    Live,      // takes rows
    Behind,    // was handed over, and waits for older buffers
    Leaving,   // the writer pool has it, it has joined another buffer, or its caller will send it
    Answered,  // `flushError` is set; callbacks run, or wait for a worker
    Done,
  };

  struct Row {
    ApiCommonPut* put;  // null once the row has gone back to its caller
    uint64_t key;       // the hash of the row's key
  };

  // The hashes of the rows' keys, in the form that KeyHolders wants.
  struct Keys {
    size_t size() const { return rows.size(); }
    uint64_t operator[](size_t i) const { return rows[i].key; }

    std::span<const Row> rows;
  };

  // Makes a buffer for rows of the user that the calling thread is bound to.
  explicit DbClntPutBuffer(PutBuffers* owner);

  // Whether a row must go into another buffer: because of its size, because another caller puts it,
  // or because only one of them came already encoded.
  bool shouldFlush(uint64_t needed, size_t descriptor, bool encodedElsewhere) const;
  // After this, memory can't run short when these rows are added, or when `followers` grows.
  void MakeRoom(std::span<ApiCommonPut* const> more);
  void AddRow(const Row& row, uint64_t size, size_t descriptor, bool callerWaits);
  // Narrows startKey and endKey to the keys that this buffer has. Without memory they stay wider.
  void FitRangeToRows();
  // Whether the only row of a call that flushes goes into this live buffer, and not into one of its
  // own.
  bool ShouldTakeOnlyRow(const Row& row, bool callerWaits) const;
  // Lets the rows leave in the calling thread's turn, and not in their table's. If a worker only
  // starts them, they leave in the turn of FlowOfWorkers(). Does nothing if they are Leaving
  // already, or if another thread waits for them and this one doesn't. `awaited` becomes
  // numAwaited.
  void MoveToThisThread(size_t awaited);

  // On the writer pool: sends the rows. On the callback pool: runs their callbacks.
  void Run(JNIEnv** env) override;
  int FlushWrite(JNIEnv** env) override;
  // Sends the rows of this buffer and its riders in one request, once. Those that the server hasn't
  // stored are queued again, and each buffer leaves by itself. So this buffer may be gone
  // afterwards.
  void SendWithRiders(JNIEnv* env);
  // Runs the callbacks here if they are brief, and otherwise on the callback pool.
  void Free(JNIEnv* env) override;
  ServerName Server() override;
  // Gives rows without a callback back to their callers. These may free them as soon as this buffer
  // is Answered. Sets uncalledBytes.
  void ReleaseRows();
  void CallBack(JNIEnv* env);
  // Runs the callbacks. Afterwards this buffer is Done, and may be gone.
  void End(JNIEnv* env);

  // Empty for a buffer of a feed: such buffers leave one at a time anyway, whatever their keys.
  Keys keys() const { return {feed.empty() ? std::span(rows) : std::span<const Row>()}; }

  PutBuffers* const owner;
  const BufferOwner writer;
  CredentialsMsg creds;
  TabletRef tablet;
  // All its keys are in this range. While this is Live, it is the range of the tablet or feed.
  std::string startKey;
  std::string endKey;
  std::string feed;  // in a stream: the text with which all keys begin, if they are of one feed
  // For how many keys this buffer has room in keysUnderWay_ and liveKeys_ of its PutBuffers.
  size_t roomUnderWay = 0;
  size_t roomInLive = 0;
  uint64_t number = 0;  // a younger buffer of the same table has a higher one
  uint64_t ctime = 0;   // steady ms

  // Every put changes the next three members. They lie in one cache line, because that has to
  // travel from the processor of one writer to that of the next.
  alignas(64) std::vector<Row> rows;
  uint64_t bytesUsed = 0;
  size_t descriptorBytes = 0;  // the most that the rows take of the request's message

  State state = Live;
  // 0: nobody waits for this buffer. Otherwise a thread or a RowReader does, and waits for so many
  // buffers at once.
  size_t numAwaited = 0;
  // The thread that waits for this buffer's only row sends it, and not the writer pool. The row
  // doesn't call Java, so that thread needs no Java environment.
  bool isSentByCaller = false;
  // The first buffer that has joined this one, or the next one that has joined the same buffer.
  DbClntPutBuffer* rider = nullptr;
  uint64_t sharedBytes = 0;   // of this buffer and those that have joined it
  std::vector<Row> unstored;  // what a shared request has left to send; empty: all rows
  bool isIndexed = false;     // liveKeys_ of its PutBuffers has its keys while this is Live
  // The younger buffers that wait until this one is answered, because they have a key in common
  // with it. Each has taken over one of its keys in keysUnderWay_, so this never outgrows `rows`.
  std::vector<DbClntPutBuffer*> followers;
  int numBefore = 0;                   // for how many older buffers with its keys this one waits
  DbClntPutBuffer* older = nullptr;    // one of these: for a single row there is only one
  List<RowReader, RowReader> readers;  // they wait until this buffer is answered
  // How many buffers numBehind_ of its PutBuffers counts because of this one, and for which server:
  // this buffer while it waits for older ones, and later those that have joined it.
  int numCounted = 0;
  ServerName countedAt = NoServer;
  // While this is Live: its list in liveBySize_ of its PutBuffers, and its place there.
  int sizeClass = 0;
  std::list<DbClntPutBuffer*>::iterator inSizeClass;
  bool hasLargeRow = false;
  bool isGateway = false;      // the rows came already encoded
  bool hasUnheardRow = false;  // has a row whose failure no caller would learn of
  std::vector<uint64_t> streams;
  int flushError = 0;
  bool schemaIsOld = false;
  // About how many bytes the buffer takes until its callbacks have returned. 0 if none of them runs
  // code of the program: then they need no thread of the callback pool.
  uint64_t uncalledBytes = 0;
  uint64_t heapBytes = 0;  // the same, with what Java needs for each cell
  std::condition_variable answered;
  std::condition_variable done;
};

}  // namespace vorl::fs
