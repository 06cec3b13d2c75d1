// For C++ programs that write rows which are encoded already, such as those that another
// cluster has sent. The servers take them as a replication's.
//
// The messages are the program's own classes. It generates them from the schemas beside this
// header, with the version of protobuf that the library was built with, and links
// protobuf-lite:
//
//   cd PREFIX/include/vorl && protoc --cpp_out=DIR fs/proto/*.proto
//
// Any thread may call. Requests are made for the user that the thread acts for, which is the
// process's own unless something has bound another. Codes are 0 or positive.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#define VORL_TABLE_WRITER __attribute__((visibility("default")))

namespace vorl::fs {

class ClusterClient;
class InodePlus;  // an open table
struct Stats;

// Of fs/proto/dbserver.pb.h.
class ColumnFamilyScanResponse;
class CompressedRow;
class FidMsg;
class GetTableSchemaResponse;

// A client, which stays until the process ends; or null with errno.

// By "host:port,..." of the location service, or "default". It needs conf/dbclient.conf.
VORL_TABLE_WRITER ClusterClient* connectVoduZOCluster(const char* hosts);
// By a vorlfs URI or an absolute path.
VORL_TABLE_WRITER ClusterClient* connectPath(const char* uri);

// The counters of this process. They are opaque: no installed header defines a Stats.
VORL_TABLE_WRITER Stats* GetClientStats();

// Null after a failure; `perr` may be null. Links into other clusters are followed. A table
// keeps the client of its cluster, whichever one the later calls pass.
VORL_TABLE_WRITER InodePlus* OpenTable(ClusterClient* clusterClient, const char* name, int* perr);
VORL_TABLE_WRITER InodePlus* OpenTableWithFid(ClusterClient* clusterClient, FidMsg* fid, int* perr);
// Sends the rows that are left, and waits for their callbacks.
VORL_TABLE_WRITER void CloseInode(ClusterClient* clusterClient, InodePlus* inode);

// Good until the table is closed.
VORL_TABLE_WRITER FidMsg* GetPrimaryFid(InodePlus* inodep);
// 0 for a family that it doesn't have.
VORL_TABLE_WRITER int GetFamilyId(ClusterClient* clusterClient, InodePlus* inodep,
                                  const char* cfName);
VORL_TABLE_WRITER int ListColumnFamily(ClusterClient* clusterClient, InodePlus* inodep,
                                       ColumnFamilyScanResponse* scanResp);
VORL_TABLE_WRITER int GetTableAttr(ClusterClient* clusterClient, InodePlus* inodep,
                                   GetTableSchemaResponse* schemaResp);

// A row. Its vectors hold the key, which lies in the first, and then its families: together
// PayloadLength bytes. Message, vectors and bytes are borrowed until its callback, which comes
// once, on a thread of the library, and alone tells whether the row is stored.
struct MultiPutOne {
  CompressedRow* crow;
  iovec* iov;
  int niov;
  void (*cb)(void* arg, int status);
  void* cbarg;
};

// Takes the row into the table's buffers. One that is refused gets no callback: EINVAL (22) if it
// isn't as described, E2BIG (7) if it is too large, EIO (5) if somebody's rows have failed unheard.
// `fakePut` isn't read.
VORL_TABLE_WRITER int PutRow(ClusterClient* clusterClient, InodePlus* inodep, uint64_t streamId,
                             CompressedRow* crow, iovec* iov, int niov, bool fakePut,
                             void (*cb)(void* arg, int status), void* cbarg);
// Stops at a row that is refused. That and all behind it are called back with the code, on
// this thread, before it is returned.
VORL_TABLE_WRITER int PutMultiRows(ClusterClient* clusterClient, InodePlus* inodep,
                                   uint64_t streamId, MultiPutOne* putList, int listSz,
                                   bool fakePut);
// Sends the rows that were put with this number, and waits for their callbacks.
VORL_TABLE_WRITER int Flush(ClusterClient* clusterClient, InodePlus* inodep, uint64_t streamId);

}  // namespace vorl::fs

#undef VORL_TABLE_WRITER
