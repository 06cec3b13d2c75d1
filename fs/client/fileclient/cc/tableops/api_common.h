#pragma once

#include <cstdint>
#include <vector>

// The functions through which the faces (C and Java) use tables. Unless a function says otherwise,
// it calls the objects that it is given on the calling thread.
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
// Call this before you make or remove a table at `path`. Forgets where the table's directory was:
// another client may have renamed that, and the change would still go to it.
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
// Answers the family's name, or null if the table has no such family. The caller frees it with
// delete[].
char* apiCommonGetFamilyName(ClusterClient* client, Inode* inode, int id);
// Answers the time of the latest put of this client that a server has taken, by the server's clock.
uint64_t apiCommonGetLastUpdateTime(Inode* inode);
// Frees an arena and all arenas behind it in its chain.
void apiCommonFreeArenas(Arena* head);

// Puts and deletes (put.cc).

// Moves the rows into the table's put buffers, up to the first that is refused. Rows that were
// taken are null in `rows` afterwards; the others stay the caller's, and get no callback. With
// `shouldFlush`, the rows' buffers are sent at once; with `shouldBlock` too, the call waits for the
// servers' answers. With `isRowMut`, all rows must have the same key, and are written together.
int apiCommonPutOrDelete(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient* client,
                         bool shouldFlush, bool shouldBlock, bool isRowMut);
// Sends the table's buffered puts and waits for the answers. If earlier rows have failed and no
// call has waited for them, answers EIO and sends nothing.
int apiCommonFlushPuts(ClusterClient* clusterClient, Inode* inode);

}  // namespace vorl::fs
