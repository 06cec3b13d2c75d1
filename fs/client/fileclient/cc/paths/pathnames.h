#pragma once

#include <cstddef>
#include <string>

// The texts by which C callers name files, clusters and tables.
namespace vorl::fs {

constexpr char HomeDirectory[] = "/user/$USERNAME";

// Answers the path of a vorlfs URI, or `path` itself if it isn't a URI. Null for a URI without a
// path, or with another scheme.
const char* parsePath(const char* path);
// Replaces several slashes in a row by one, and removes a slash at the end. Answers 0, or -1 with
// errno.
int normalize(char* path);
// Puts the working directory before `path` if that is relative. `path` mustn't be a URI. Answers 0,
// or ENAMETOOLONG if the result is too long.
int AbsolutePath(const char* path, std::string* absolute);

// Sets the working directory of the whole process. It need not exist. "$USERNAME" in `path` stands
// for the name of the process's user. Answers 0, or -1 with errno.
int setWorkingDirectory(const char* path);
// Empty until the library has started.
std::string WorkingDirectory();

// Answers the cluster's name in a path such as "/vorl/NAME/...", or the name of the default cluster
// for any other path. The caller frees it with free. Null if there is no name.
char* parseClusterName(const char* path);
// The path that a table's name stands for, to be freed with delete[]; or null.
char* getTablePath(const char* tableName, size_t tLen);

}  // namespace vorl::fs
