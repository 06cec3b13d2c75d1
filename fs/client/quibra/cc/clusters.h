#pragma once

#include <string_view>

#include "fs/client/fileclient/cc/core/java_vm.h"

// What all stream clients of a process share: the default cluster, and a client of each
// cluster that they have used. Nothing of it is ever released. Any thread may call.
namespace vorl::fs {

class ClusterClient;
class QuibraConfig;

inline constexpr std::string_view clusterfullpathprefix = "/vorl/";

// Starts the library with the options that are set there, and connects the default cluster, unless
// that is done. After a failure the next call tries again. `env` may be null.
void SetClientOptions(JNIEnv* env, const QuibraConfig& config);

// Null and empty until the default cluster has been connected; then they stay.
ClusterClient* GetDefaultClusterClient();
std::string_view GetDefaultClusterPrefixInfo();  // "/vorl/NAME", with a NUL behind it

// The client of the cluster that a stream's path leads to. Null with `err` set.
ClusterClient* LookupOrAddCluster(std::string_view path, int* err);

// The one name of a stream or topic: without the default cluster's prefix. It is the end
// of `name`.
std::string_view GetNormalizedStreamName(std::string_view name);
// Where the path within the cluster begins.
size_t GetIndexOfStreamPath(std::string_view streamName);

}  // namespace vorl::fs
