#pragma once

#include <string_view>

namespace vorl::fs {

class ClusterClient;
struct ClientFileAttr;
class FidMsg;
class Inode;

// Where a path leads now: a walk from the root, for the path cache may still know an old answer.
// It must be within the client's cluster. `attr` may be null.
int LookUpAnew(ClusterClient* client, std::string_view path, FidMsg* now,
               ClientFileAttr* attr = nullptr);

// Judges the code that a request of an open table has ended with, and answers it, or ESTALE. For
// -ENOENT says only that a container has no server: for the time being; or for good, since its
// volume was removed. Only if the table's path leads into another container by now is it gone. One
// that was renamed, and followed by another, is still beside that.
//
// That takes a walk, as the thread's user. `path` is one within the table's cluster.
int JudgeTableError(Inode* table, std::string_view path, int err);
int JudgeTableError(Inode* table, int err);  // by the name that it was opened by

}  // namespace vorl::fs
