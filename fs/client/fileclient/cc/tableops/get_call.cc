/*
 * Clears, flushes and delivers the gets of one call and hands on the memory behind their rows. The
 * `batchOp` of a get links these steps: the constructor clears it, a request points it to a
 * FetchedRows, and Deliver follows it to the row.
 */
#include "fs/client/fileclient/cc/tableops/get_call.h"

#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsGetCall;

}  // namespace

ArenaChain getNewArena(StatsCounter* made) {
  ArenaChain arena(new Arena);
  GTRACE(ApiCommon, DEBUG, "getNewArena addr: %p", arena.get());
  ++*made;
  return arena;
}

void Prepend(ArenaChain front, ArenaChain* chain) {
  if (!front) return;
  Arena* last = front.get();
  while (last->getNext()) last = last->getNext();
  // Releasing leaves `*chain` null, so the assignment below frees nothing. Otherwise it would free
  // the arenas that were just linked behind `last`.
  last->setNext(chain->release());
  *chain = std::move(front);
}

GetCall::GetCall(std::vector<ApiCommonGet*>& vorlGets, bool flush, Inode* table,
                 ClusterClient* cluster)
    : gets(vorlGets), shouldFlush(flush), inode(table), client(cluster) {
  for (ApiCommonGet* get : gets) get->setBatchOp(nullptr, -1);
}

void GetCall::FlushFor(const StringRef& key) const {
  if (shouldFlush) inode->table().puts().FlushRange(key.view());
}

int GetCall::Deliver(ApiCommonGet* get, Arena* userArena) const {
  const auto* const rows = static_cast<const FetchedRows*>(get->getBatchOp());
  if (!rows) return 0;
  return get->setResult(&rows->iov, rows->reply->rows(get->getBatchIdx()), inode->table().json(),
                        userArena);
}

void GetCall::UpdateSchemaIfOld() const {
  if (updateSchema) inode->table().UpdateSchema();
}

void GetCall::HandOver(ArenaChain arenas) const {
  // The first get now carries the chain, and its caller must free it. Without gets, `arenas` frees
  // it on return.
  if (!gets.empty()) gets.front()->setAllocator(reinterpret_cast<uint64_t>(arenas.release()));
}

}  // namespace vorl::fs
