// For C++ programs that write rows which are encoded already, such as those that another cluster
// has sent. The servers take them like rows of a replication.
//
// The functions pass protobuf messages. The program generates their classes itself: from the
// schemas beside this header, with the version of protobuf that the library was built with. It
// links protobuf-lite:
//
//   cd PREFIX/include/vorl && protoc --cpp_out=DIR fs/proto/*.proto
//
// Any thread may call these functions. Requests are made for the process's own user, unless another
// one has been bound to the thread. Error codes are positive; 0 means success.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#define VORL_TABLE_WRITER __attribute__((visibility("default")))

namespace vorl::fs {

class ClusterClient;
class InodePlus;  // an open table
struct Stats;

// Messages of fs/proto/dbserver.pb.h and of the headers that it includes.
class ColumnFamilyScanResponse;
class CompressedRow;
class FidMsg;
class GetTableSchemaResponse;

// These two connect to a cluster. They answer a client, which stays until the process ends. After a
// failure they answer null and set errno.

// `hosts` is "host:port,..." of the cluster's location service, or "default". Fails if there is no
// file conf/dbclient.conf.
VORL_TABLE_WRITER ClusterClient* connectVoduZOCluster(const char* hosts);
// `uri` is a vorlfs URI or an absolute path.
VORL_TABLE_WRITER ClusterClient* connectPath(const char* uri);

// The counters of this process. They are opaque: no installed header defines a Stats.
VORL_TABLE_WRITER Stats* GetClientStats();

// These two open a table, also through a link into another cluster. After a failure they answer
// null, and `perr` gets the code; `perr` may be null. All later calls for the table use the client
// of its own cluster, whichever client they pass.
VORL_TABLE_WRITER InodePlus* OpenTable(ClusterClient* clusterClient, const char* name, int* perr);
VORL_TABLE_WRITER InodePlus* OpenTableWithFid(ClusterClient* clusterClient, FidMsg* fid, int* perr);
// Closes the table. Before that, sends the rows that are left and waits for their callbacks.
VORL_TABLE_WRITER void CloseInode(ClusterClient* clusterClient, InodePlus* inode);

// The answer is valid until the table is closed.
VORL_TABLE_WRITER FidMsg* GetPrimaryFid(InodePlus* inodep);
// Answers the family's id, or 0 if the table has no such family.
VORL_TABLE_WRITER int GetFamilyId(ClusterClient* clusterClient, InodePlus* inodep,
                                  const char* cfName);
VORL_TABLE_WRITER int ListColumnFamily(ClusterClient* clusterClient, InodePlus* inodep,
                                       ColumnFamilyScanResponse* scanResp);
VORL_TABLE_WRITER int GetTableAttr(ClusterClient* clusterClient, InodePlus* inodep,
                                   GetTableSchemaResponse* schemaResp);

// A row for PutMultiRows. The vectors `iov` hold its key, which must lie in the first one, and then
// its families: together as many bytes as the PayloadLength of `crow`. `crow`, `iov` and the bytes
// must stay valid until the callback `cb`. The callback comes once, and only its status tells
// whether the row is stored. It runs on a thread of the library, unless PutMultiRows refuses the
// row. It must not throw an exception.
struct MultiPutOne {
  CompressedRow* crow;
  iovec* iov;
  int niov;
  void (*cb)(void* arg, int status);
  void* cbarg;
};

// Takes a row into the table's buffers. Its parameters are those of MultiPutOne. If the row is
// refused, it gets no callback, and the answer is EINVAL (22) if it isn't as described there, E2BIG
// (7) if it is too large, or EIO (5) if earlier rows of the table have failed and no call has
// reported that yet. `fakePut` isn't read.
VORL_TABLE_WRITER int PutRow(ClusterClient* clusterClient, InodePlus* inodep, uint64_t streamId,
                             CompressedRow* crow, iovec* iov, int niov, bool fakePut,
                             void (*cb)(void* arg, int status), void* cbarg);
// Takes the rows in their order, and stops at the first row that is refused. Calls back for this
// row and for all rows behind it, on the calling thread, with the same code that it then answers.
VORL_TABLE_WRITER int PutMultiRows(ClusterClient* clusterClient, InodePlus* inodep,
                                   uint64_t streamId, MultiPutOne* putList, int listSz,
                                   bool fakePut);
// Sends the rows that were put with this `streamId`, and waits for their callbacks.
VORL_TABLE_WRITER int Flush(ClusterClient* clusterClient, InodePlus* inodep, uint64_t streamId);

}  // namespace vorl::fs

#undef VORL_TABLE_WRITER
