#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

// Operations that change one row and wait for the answer. With `shouldFlush` the table's
// buffered puts of that row are sent first. Rows stay the caller's.
//
// Requests have no id. After a lost reply an increment or append may count twice, and a
// conditional change may deny its own success.
namespace vorl::fs {

class ClusterClient;
class Inode;

int apiCommonIncrement(ApiCommonIncrement* increment, Inode* inode, ClusterClient* client,
                       bool shouldFlush);
// The row is a SyncPut.
int apiCommonAppend(ApiCommonPut* row, Inode* inode, ClusterClient* client, bool shouldFlush,
                    bool needResult);

// Writes the row, which isn't a buffered one, if this column has this value, or for null none;
// then its status is set to 1.
int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* row, Inode* inode, ClusterClient* client,
                                    bool shouldFlush, StringRef* key, int familyId,
                                    StringRef* qualifier, StringRef* value, bool useCf);
// Writes all, if the cells of `checkConstraint` pass a serialized filter or don't exist. The
// first row's status tells whether they did.
int apiCommonUpdateAndGetRPC(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient* client,
                             bool shouldFlush, StringRef* key, bool checkForNonExist,
                             ApiCommonRowConstraint* checkConstraint, StringRef* filter, bool useCf,
                             bool isChangelog);

// Replaces, changes or deletes a document if it passes a serialized filter, which may be
// empty. There is a record for each family; an empty one deletes what the family holds. A
// condition that doesn't hold is no error.
int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* holder, Inode* inode, ClusterClient* client,
                             bool shouldFlush, StringRef* key, StringRef* recordRefs,
                             int* mutationsFamilyIds, int numMutationsFam,
                             uint8_t* serRowConstraint, int serRowConstraintSz,
                             const StringRef& condRef, bool isDelete, bool isMutationRecord,
                             bool isChangelog);

}  // namespace vorl::fs
