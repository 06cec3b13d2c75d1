#pragma once

#include <sys/uio.h>

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/fid.h"
#include "fs/proto/dbserver.pb.h"

// The requests that carry rows. Each function sends its request to the master of a tablet of
// `table`, and returns when it has succeeded or finally failed. It answers 0, a code, or a negated
// code if no server was found. The caller has to look the tablet up again after ESTALE and ERANGE,
// and to read the rows' statuses and SchemaVersionOld in the reply.
//
// Payloads are encrypted if the table asks for it. The rows in a reply have been checked
// (reply_rows.h): if they are bad, the function answers EIO.
namespace vorl::fs {

class Arena;
class Inode;
class RpcBinding;

// The next four functions need credentials in the request, and answer EINVAL without them.

int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* reply,
             std::span<const iovec> payload);
// `values` gets the rows' values, which lie in the arena.
int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* reply,
             iovec* values, Arena* arena);
// Sends the request only once, to the server of `binding`. `values` gets a vector for each of the
// reply's Responses.
int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* reply, std::vector<iovec>* values, Arena* arena,
                        RpcBinding* binding);
// `*rows` gets the bytes of the reply's rows, and `*length` their number.
int DBScanRPC(Inode* table, const Fid& tablet, ScanRequest* request, ScanResponse* reply,
              std::unique_ptr<char[]>* rows, size_t* length);

// The next functions add the credentials themselves, of the user that the thread is bound to.

int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* reply);
int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* reply);
int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* reply);
int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* reply, std::span<const iovec> payload);
// `*replyLost` is set if a reply got lost and the request was sent again. A server may have made
// the update the first time, and `reply` is the answer to the repetition.
int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* reply, std::span<const iovec> payload,
                          bool* replyLost);
// Asks up to which time, by the server's clock, the indexes have a tablet's rows.
int DBCheckTabletSyncStateRPC(Inode* table, TabletBucketReplTimeRequest* request,
                              TabletBucketReplTimeResponse* reply);

// The text of an error for the log. With `access` it also tells which user was refused what.
std::string ErrorString(Inode* table, const std::string& userName, int err,
                        const AccessResponse* access);

}  // namespace vorl::fs
