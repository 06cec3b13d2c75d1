#pragma once

#include <sys/uio.h>

#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/proto/dbserver.pb.h"

// The requests that carry rows. Each goes to the master of a tablet of `table`, and
// blocks until it has succeeded or finally failed. 0, a code, or a negated code if no
// server was found. After ESTALE and ERANGE the caller looks the tablet up again; he also reads
// the statuses of the rows, and SchemaVersionOld.
//
// Payloads are encrypted if the table asks for it. What comes back has been checked
// (reply_rows.h); a reply that doesn't pass is EIO.
namespace vorl::fs {

class Arena;
class Inode;
class RpcBinding;

// These bring their credentials, or are refused with EINVAL.

int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* reply,
             std::span<const iovec> payload);
// The rows' values lie in the arena.
int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* reply,
             iovec* values, Arena* arena);
// One attempt, at this server. `values` gets a vector for each of the reply's Responses.
int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* reply, std::vector<iovec>* values, Arena* arena,
                        RpcBinding* binding);
// `*buffer` is null or from new[], has room for `*bufferSize` bytes, and is replaced if
// need be. `bindings` gets those of the tablet's master, or null after an error.
int DBScanRPC(Inode* table, const Fid& tablet, ScanRequest* request, ScanResponse* reply,
              RpcBinding* const** bindings, int* numBindings, char** buffer, size_t* bufferSize,
              size_t* bytesCopied);

// These are made for the thread's user.

int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* reply);
int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* reply);
int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* reply);
int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* reply, std::span<const iovec> payload);
// `replyLost`: a server may have made it before the answer that came.
int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* reply, std::span<const iovec> payload,
                          bool* replyLost);
// The server's time up to which the indexes have a tablet's rows.
int DBCheckTabletSyncStateRPC(Inode* table, TabletBucketReplTimeRequest* request,
                              TabletBucketReplTimeResponse* reply);

// For the log. With `access`, what was refused to whom.
std::string ErrorString(Inode* table, const std::string& userName, int err,
                        const AccessResponse* access);

}  // namespace vorl::fs
