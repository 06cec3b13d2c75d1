/*
 * Opens tables and feeds rows that are encoded already into their put buffers. An open call wraps
 * the inode in a handle; the row calls check this handle, go through it to the buffers of the
 * inode, and leave the sending to other threads, so success of a put means only that the row was
 * taken. Flush waits for one stream, and closing drains the buffers before the handle goes. Codes
 * from the layers below may be negative and are made positive on the way out.
 */
#include "fs/client/fileclient/cc/libdb/table_writer.h"

#include <cerrno>
#include <cstdlib>
#include <memory>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/client_stats.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/client/fileclient/cc/paths/path_call.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/call_host.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibdbTableWriter;

// Runs after success too, so that `perr` gets 0 then. The handle takes its client from the inode,
// not from the caller, because a link may have led into another cluster.
InodePlus* HandleOf(Inode* inode, int err, int* perr) {
  if (perr) *perr = std::abs(err);
  if (!inode) return nullptr;
  auto handle = InodePlus::Make(inode->iTab()->client(), inode);
  handle->tableFid = std::make_shared<FidMsg>(inode->primaryFid().ToMsg());
  return handle.release();
}

// A forked child has no threads that would send its rows.
int CheckForRows(const InodePlus* table) {
  // Null is tested first, so after an answer of 0 the caller may reach through the handle.
  return !table ? EINVAL : RefusesForkedChild() ? ENOTCONN : 0;
}

PutBuffers& BuffersOf(InodePlus* table) {
  return table->inode()->table().puts();
}

// `lock` is the buffers' lock if the caller holds it already, as PutMultiRows does, and null
// otherwise.
int Put(PutBuffers& buffers, uint64_t streamId, const MultiPutOne& row, PutBuffers::Lock* lock) {
  if (!row.crow || !row.iov || row.niov < 1 || !row.iov[0].iov_base) return EINVAL;
  const size_t keyLength = row.crow->compressedkeylength();
  // The key is handed on as one piece of memory, so it can't run over into the second vector: a
  // key of 5 bytes with a first vector of 4 is refused, one of 4 bytes passes.
  if (keyLength > row.iov[0].iov_len) return EINVAL;

  auto put = std::make_unique<VorlCPut>();
  put->setRow(static_cast<const char*>(row.iov[0].iov_base), keyLength);
  put->arow =
      std::make_unique<ARow>(ARow{row.crow, row.iov, row.niov, streamId, row.cb, row.cbarg});
  const int err = buffers.PutRow(put.get(), put->getRowSize(), nullptr, lock);
  if (!err) put.release();  // the put buffer that has taken the row deletes it
  return std::abs(err);
}

}  // namespace

Stats* GetClientStats() {
  return &clientStats();
}

InodePlus* OpenTable(ClusterClient* clusterClient, const char* name, int* perr) {
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libdb OpenTable -- %s", name ? name : "(nil)");
  if (!clusterClient || !name) return HandleOf(nullptr, EINVAL, perr);
  Inode* inode = nullptr;
  PathCall call(clusterClient, name);
  // The lookup takes client and path from `call`, not from the arguments, since following a link
  // can change both.
  const int err = call.Run({.lookUp = [&] {
    int failure = 0;
    inode = call.client()->OpenTable(call.path(), call.trail(), &failure);
    return failure;
  }});
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Exit libdb OpenTable -- %s, inode %p, err %lld", name,
         inode, err);
  return HandleOf(inode, err, perr);
}

InodePlus* OpenTableWithFid(ClusterClient* clusterClient, FidMsg* fid, int* perr) {
  if (!clusterClient || !fid) return HandleOf(nullptr, EINVAL, perr);
  GTRACE(LibHdfsApiSupport, DEBUG, " -- Enter libdb OpenTableWithFid -- %llu.%llu.%llu",
         FID_ARGS(*fid));
  int err = 0;
  Inode* const inode = clusterClient->OpenTableWithFid(fid, nullptr, &err);
  GTRACE(LibHdfsApiSupport, DEBUG,
         " -- Exit libdb OpenTableWithFid -- %llu.%llu.%llu, inode %p, err %lld", FID_ARGS(*fid),
         inode, std::abs(err));
  return HandleOf(inode, err, perr);
}

// Closes the table without a flush. A flush would take the table's sticky error, which is for the
// next put or flush of whatever else in this process has the table open.
void CloseInode(ClusterClient*, InodePlus* inode) {
  // A forked child leaves here as well: draining waits for callbacks, and the threads that would
  // bring them weren't copied by the fork.
  if (CheckForRows(inode) != 0) return;
  inode->inode()->DrainPutBuffers();
  delete inode;
}

FidMsg* GetPrimaryFid(InodePlus* inodep) {
  return inodep ? inodep->tableFid.get() : nullptr;
}

int GetFamilyId(ClusterClient*, InodePlus* inodep, const char* cfName) {
  uint32_t id = 0;
  // An unknown family leaves `id` at 0, the same answer as for a null handle.
  if (inodep) inodep->inode()->table().GetFamilyId(cfName, &id);
  return id;
}

int ListColumnFamily(ClusterClient*, InodePlus* inodep, ColumnFamilyScanResponse* scanResp) {
  if (!inodep || !scanResp) return EINVAL;
  inodep->inode()->table().UpdateSchema();
  return std::abs(inodep->client()->ListColumnFamily(GetPrimaryFid(inodep), /*wantAces=*/true,
                                                     /*wantBasicStats=*/false, scanResp));
}

int GetTableAttr(ClusterClient*, InodePlus* inodep, GetTableSchemaResponse* schemaResp) {
  // CheckForRows isn't needed, since no buffered row is involved; a forked child isn't turned away
  // here.
  if (!inodep || !schemaResp) return EINVAL;
  return std::abs(
      inodep->client()->GetTableAttr(GetPrimaryFid(inodep), /*wantUpstreams=*/true, schemaResp));
}

int PutRow(ClusterClient*, InodePlus* inodep, uint64_t streamId, CompressedRow* crow, iovec* iov,
           int niov, bool, void (*cb)(void*, int), void* cbarg) {
  if (const int err = CheckForRows(inodep)) return err;
  return Put(BuffersOf(inodep), streamId, {crow, iov, niov, cb, cbarg}, nullptr);
}

int PutMultiRows(ClusterClient*, InodePlus* inodep, uint64_t streamId, MultiPutOne* putList,
                 int listSz, bool) {
  if (listSz < 0 || (listSz > 0 && !putList)) return EINVAL;
  int err = CheckForRows(inodep), taken = 0;
  if (!err) {
    PutBuffers& buffers = BuffersOf(inodep);
    // Taken once for the whole list. Its scope ends before the callbacks below run, so a callback
    // that puts rows itself doesn't meet a lock held by its own thread.
    PutBuffers::Lock lock = buffers.LockForPuts();
    while (taken < listSz && !(err = Put(buffers, streamId, putList[taken], &lock))) ++taken;
  }
  // If the third of five rows is refused, `taken` is 2 and rows 2 to 4 are called back here; rows
  // 0 and 1 get their callbacks once they are sent. If the handle was refused, `taken` is 0 and
  // the whole list is called back.
  for (int i = taken; i < listSz; ++i) {
    if (putList[i].cb) CallHost(putList[i].cb, putList[i].cbarg, err);
  }
  return err;
}

int Flush(ClusterClient*, InodePlus* inodep, uint64_t streamId) {
  if (const int err = CheckForRows(inodep)) return err;
  // Unlike CloseInode, this takes the table's sticky error, so it can report a failure of earlier
  // rows.
  return std::abs(CodeOf([&] { return BuffersOf(inodep).FlushPutBuffers(streamId); }));
}

}  // namespace vorl::fs
