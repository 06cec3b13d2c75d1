#pragma once

#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

// Reading rows. Some error codes are negative and some positive, and callers rely on that.
namespace vorl::fs {

class ClusterClient;
class Inode;
class Scanner;

// Gives each get its row; a missing row has no families. With `shouldFlush`, the table's buffered
// puts of these keys are sent first. After a success, the first get holds the arenas that all
// results point into. After a failure, no result may be read. `userArena` is only handed on to the
// gets.
//
// Neighbours in the vector share a request while their keys lie in one tablet.
int apiCommonGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                 ClusterClient* client, Arena* userArena, bool isChangelog);
// The same for keys in any order. Sends one request for up to 100 keys that lie on the same server.
// Answers -EOPNOTSUPP for a stream.
int apiCommonMultiTabletGet(std::vector<ApiCommonGet*>& gets, bool shouldFlush, Inode* inode,
                            ClusterClient* client, Arena* userArena);

// Answers null if the scan can't begin, for example because the calling user's credentials aren't
// known. The caller closes and deletes the scanner.
Scanner* apiCommonGetScanner(ApiCommonScan* scan, Inode* inode, ClusterClient* client);
// Reads the next rows into `results` and stores their number in `*retRows`. These may be fewer than
// there are results; 0 means the end. After EAGAIN from a JSON table, the caller needs a new scan.
int apiCommonScanNext(std::vector<ApiCommonResult*>& results, Inode* inode, Scanner* scanner,
                      int* retRows);

}  // namespace vorl::fs
