#pragma once

#include <string_view>

#include "fs/client/fileclient/cc/core/java_vm.h"

// What all stream clients of a process share: the default cluster, and one client for each cluster
// that they have used. These are never released. Any thread may call these functions.
namespace vorl::fs {

class ClusterClient;
class QuibraConfig;

inline constexpr std::string_view clusterfullpathprefix = "/vorl/";

// Starts the library with the options that are set in `config`, and connects the default cluster.
// Does nothing if that was done before; after a failure the next call tries again. `env` may be
// null.
void SetClientOptions(JNIEnv* env, const QuibraConfig& config);

// The default cluster's client, and its prefix. They are null and empty until that cluster has been
// connected, and never change afterwards.
ClusterClient* GetDefaultClusterClient();
std::string_view GetDefaultClusterPrefixInfo();  // "/vorl/NAME", with a NUL behind it

// The client of the cluster that a stream's path leads to. The cluster is connected if it wasn't
// yet. Null after a failure, with the error in `err`.
ClusterClient* LookupOrAddCluster(std::string_view path, int* err);

// The name of a stream or topic without the default cluster's prefix, so that each has only one
// name. The answer points into `name`.
std::string_view GetNormalizedStreamName(std::string_view name);
// The index at which the path within the cluster begins.
size_t GetIndexOfStreamPath(std::string_view streamName);

}  // namespace vorl::fs
