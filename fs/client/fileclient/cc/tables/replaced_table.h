#pragma once

#include <string_view>

namespace vorl::fs {

class ClusterClient;
struct ClientFileAttr;
class FidMsg;
class Inode;

// Finds out where a path leads now. Asks the servers for each part from the root on, because the
// path cache may still have an old answer. The path must lead into the client's cluster. `attr` may
// be null.
int LookUpAnew(ClusterClient* client, std::string_view path, FidMsg* now,
               ClientFileAttr* attr = nullptr);

// Call this with the code that a request to an open table has ended with. Answers ESTALE if the
// table is gone for good, and otherwise the same code.
//
// Only -ENOENT needs a closer look. It says that the table's container has no server: either for
// the time being, or for good, because its volume was removed. So this looks `path` up anew, as the
// user that the thread is bound to. If it leads into another container by now, the table is gone. A
// table that was only renamed isn't gone: the one that has its path now lies in the same container.
//
// `path` must lead into the table's cluster.
int JudgeTableError(Inode* table, std::string_view path, int err);
int JudgeTableError(Inode* table, int err);  // uses the path by which the table was opened

}  // namespace vorl::fs
