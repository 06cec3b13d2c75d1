#pragma once

#include <cstdint>
#include <vector>

// What the faces ask of the table core. Unless a function says otherwise, it calls their
// objects on the thread that made the call.
namespace vorl::fs {

class ApiCommonPut;
class Arena;
class ClusterClient;
class ColumnFamilyAttr;
class FidMsg;
class Inode;
class TableAces;
class TableAttr;
struct StringRef;

// Tables and their families (table_admin.cc).

Inode* apiCommonOpenTable(ClusterClient* client, const char* path, char** trailpath, int* err);
// Before a table is made or removed at this path: others may have renamed the directory that led
// there seconds ago.
void apiCommonForgetDirectory(ClusterClient* client, const char* path);
// `user`, `attr`, `aces` and `splitKeys` may be null.
int apiCommonCreateTable(ClusterClient* client, const char* path, FidMsg* fid, const char* user,
                         int mode, const TableAttr* attr, const TableAces* aces,
                         const StringRef* splitKeys, uint32_t numSplitKeys, int auditValue);
int apiCommonCreateColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName,
                                const ColumnFamilyAttr* schFamily);
int apiCommonModifyColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName,
                                const ColumnFamilyAttr* schFamily);
int apiCommonDeleteColumnFamily(ClusterClient* client, const FidMsg* fid, const char* cfName);
int apiCommonGetFamilyId(ClusterClient* client, Inode* inode, const char* cfName, int* id);
// For delete[]; null if the table has no such family.
char* apiCommonGetFamilyName(ClusterClient* client, Inode* inode, int id);
// The servers' time of the latest put that they have taken.
uint64_t apiCommonGetLastUpdateTime(Inode* inode);
// An arena doesn't free those behind it.
void apiCommonFreeArenas(Arena* head);

// Puts and deletes (put.cc).

// Takes the rows into the table's buffers, up to the first that is refused. Each that
// it has taken is null afterwards; the others stay the caller's, and get no callback.
// With `shouldFlush` their buffers leave at once, and with `shouldBlock` too it waits
// for them. With `isRowMut` the rows have one key, and stay together.
int apiCommonPutOrDelete(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient* client,
                         bool shouldFlush, bool shouldBlock, bool isRowMut);
// EIO, without a flush, if rows have failed that nobody waited for.
int apiCommonFlushPuts(ClusterClient* clusterClient, Inode* inode);

}  // namespace vorl::fs
