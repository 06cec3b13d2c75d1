#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

// Operations that change one row and wait for the answer. With `shouldFlush`, the table's buffered
// puts of that row are sent first. The row objects stay the caller's.
//
// Requests have no ID, so a server can't know a repeated one. If a reply is lost, an increment or
// append may be made twice, and a conditional change may answer that its condition didn't hold
// though the change was made.
namespace vorl::fs {

class ClusterClient;
class Inode;

int apiCommonIncrement(ApiCommonIncrement* increment, Inode* inode, ClusterClient* client,
                       bool shouldFlush);
// `row` must be of the type SyncPut.
int apiCommonAppend(ApiCommonPut* row, Inode* inode, ClusterClient* client, bool shouldFlush,
                    bool needResult);

// Writes `row` if the column has this value; a null `value` means that the column must not exist.
// If the row was written, its status is set to 1. `row` must not be of a buffered type.
int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* row, Inode* inode, ClusterClient* client,
                                    bool shouldFlush, StringRef* key, int familyId,
                                    StringRef* qualifier, StringRef* value, bool useCf);
// Writes all rows if the condition holds: the cells of `checkConstraint` pass the serialized
// `filter`, or with `checkForNonExist`, they don't exist. The first row's status is set to 1 if the
// condition held, else to 0.
int apiCommonUpdateAndGetRPC(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient* client,
                             bool shouldFlush, StringRef* key, bool checkForNonExist,
                             ApiCommonRowConstraint* checkConstraint, StringRef* filter, bool useCf,
                             bool isChangelog);

// Replaces, changes or deletes a document if it passes the serialized filter `condRef`, which may
// be empty. `recordRefs` has a record for each family; an empty record deletes what the family
// holds. If the condition doesn't hold, that is no error: `holder` is told.
int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* holder, Inode* inode, ClusterClient* client,
                             bool shouldFlush, StringRef* key, StringRef* recordRefs,
                             int* mutationsFamilyIds, int numMutationsFam,
                             uint8_t* serRowConstraint, int serRowConstraintSz,
                             const StringRef& condRef, bool isDelete, bool isMutationRecord,
                             bool isChangelog);

}  // namespace vorl::fs
