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

// The rows of one user for one range of keys, which leave as one request unless the
// server takes only some.
//
// Shared by its table's PutBuffers, whose lock guards it, and by those who wait for it.
// From its handing over until it is done, its rows are the flushing thread's. As long as
// it isn't done it pins its table.
struct DbClntPutBuffer final : WriteBuffer {
  enum State {
    Live,        // takes rows
    HandedOver,  // in the writer pool, or behind older ones
    Answered,    // `flushError` stands; callbacks run
    Done,
  };

  struct Row {
    ApiCommonPut* put;
    uint64_t key;  // its hash
  };

  // As KeyHolders takes them.
  struct Keys {
    size_t size() const { return rows.size(); }
    uint64_t operator[](size_t i) const { return rows[i].key; }

    std::span<const Row> rows;
  };

  // For rows of the calling thread's user.
  explicit DbClntPutBuffer(PutBuffers* owner);

  // Whether a row of this size, kind and caller has to go into another.
  bool shouldFlush(uint64_t needed, size_t descriptor, bool encodedElsewhere) const;
  // After this, adding these can't fail for lack of memory, nor noting followers.
  void MakeRoom(std::span<ApiCommonPut* const> more);
  void AddRow(const Row& row, uint64_t size, size_t descriptor, bool callerWaits);

  int FlushWrite(JNIEnv** env) override;
  void Free(JNIEnv* env) override;
  ServerName Server() override;

  // None of a feed's, whose buffers leave one at a time anyway.
  Keys keys() const { return {feed.empty() ? std::span(rows) : std::span<const Row>()}; }

  PutBuffers* const owner;
  const BufferOwner writer;
  CredentialsMsg creds;
  TabletRef tablet;
  std::string startKey;
  std::string endKey;
  std::string feed;  // in a stream: what its keys begin with, if they are a feed's
  // For how many keys it has room in the maps of its PutBuffers.
  size_t roomUnderWay = 0;
  size_t roomInShared = 0;
  uint64_t number = 0;  // rises with the buffers of a table
  uint64_t ctime = 0;   // steady ms

  // What each put changes travels from one writer's processor to the next, and so lies in one
  // line of their caches.
  alignas(64) std::vector<Row> rows;
  uint64_t bytesUsed = 0;
  size_t descriptorBytes = 0;  // what its rows may take of the request's message

  State state = Live;
  bool started = false;      // the pool has it
  bool sharesRange = false;  // with those of other users
  // Younger ones with a key of its own, until it is answered; and how many it is behind. Each
  // follower has taken the place of a key, so there are never more than rows.
  std::vector<DbClntPutBuffer*> followers;
  int numBefore = 0;
  ServerName behindAt = NoServer;  // where PutBuffers counts it while it waits for them
  int sizeClass = 0;               // while it is live; and its place there
  std::list<DbClntPutBuffer*>::iterator inSizeClass;
  bool hasLargeRow = false;
  bool isGateway = false;      // its rows were encoded elsewhere
  bool hasUnheardRow = false;  // of whose failure nobody would learn
  std::vector<uint64_t> streams;
  int flushError = 0;
  std::condition_variable progress;  // it was answered, or is done
};

}  // namespace vorl::fs
