#pragma once

#include <cstddef>
#include <string>

// The texts by which C callers name files, clusters and tables.
namespace vorl::fs {

constexpr char HomeDirectory[] = "/user/$USERNAME";

// The path within a path or a vorlfs URI. Null for another scheme, and for a URI
// without a path.
const char* parsePath(const char* path);
// Leaves one slash of each run, and none at the end. 0, or -1 with errno.
int normalize(char* path);
// What a caller means by `path`, which is no URI: 0, or ENAMETOOLONG if that is too long.
int AbsolutePath(const char* path, std::string* absolute);

// One for the process; it need not exist. "$USERNAME" stands for the process's user.
// 0, or -1 with errno.
int setWorkingDirectory(const char* path);
// Empty until the library has started.
std::string WorkingDirectory();

// NAME of "/vorl/NAME/...", else the default cluster's. Null if there is none; the
// caller frees it with free.
char* parseClusterName(const char* path);
// The path that a table's name stands for, to be freed with delete[]; or null.
char* getTablePath(const char* tableName, size_t tLen);

}  // namespace vorl::fs
