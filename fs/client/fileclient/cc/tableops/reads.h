#pragma once

#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

// Reading rows. Codes are negative or positive, and callers rely on which.
namespace vorl::fs {

class ClusterClient;
class Inode;
class Scanner;

// Gives each get its row; a missing one has no families. With `shouldFlush` the table's
// buffered puts of these keys are sent first. After a success the first get holds the arenas
// that all results point into; after a failure no result may be read. `userArena` is only
// handed on to the gets.
//
// Neighbours in the vector share a request while their keys lie in one tablet.
int apiCommonGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                 ClusterClient* client, Arena* userArena, bool isChangelog);
// The same for keys in any order, with about a request for each 100 of a server. -EOPNOTSUPP for a
// stream.
int apiCommonMultiTabletGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                            ClusterClient* client, Arena* userArena);

// Null if it can't be told who is asking. The caller closes and deletes it.
Scanner* apiCommonGetScanner(ApiCommonScan* scan, Inode* inode, ClusterClient* client);
// Fills the first `*retRows` results: maybe not all, and none at the end. EAGAIN from a JSON table
// asks for a new scan.
int apiCommonScanNext(std::vector<ApiCommonResult*>& results, Inode* inode, Scanner* scanner,
                      int* retRows);

}  // namespace vorl::fs
