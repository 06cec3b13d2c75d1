#pragma once

#include <string>

#include "fs/common/host/vorl_export.h"

// Which client serves a C caller, and how long it lives.
//
// Each time a function here hands out a client, that client has one connection more. It isn't
// destroyed as long as it has any. A function that answers null sets errno.
namespace vorl::fs {

class ClusterClient;
struct FCClusterConfEntry;

// Answers the client of the cluster `cce`, and makes one if there is none. With `newInstance` the
// client isn't shared with other callers. Call this only after init() has succeeded. `retErr` may
// be null.
ClusterClient* GetClient(FCClusterConfEntry* cce, bool newInstance, int* retErr);

// Starts the library, if that isn't done. Reads the clusters file if that wasn't there before.
// Answers 0 or an error code; after an error you may try again. The functions below that connect
// begin with this.
int StartToConnect();

// Connects to the cluster with this host of its location service, or to the default cluster if
// `host` is "default".
ClusterClient* connectCluster(const char* host, int port, bool newInstance);
// Tells on standard error that the cluster isn't known, like the functions here that fail for this
// reason. Null stands for the default cluster.
void TellUnknownCluster(const char* cluster);
// Connects to the cluster with this name in the clusters file.
ClusterClient* GetClusterClient(const char* cluster, int* retErr);
ClusterClient* connectCluster(const char* cluster);
// Connects to the cluster with this name in the clusters file. If that fails, writes out the log at
// once.
ClusterClient* connectCluster(const char* cluster, int* retErr);
// Connects to the cluster with these hosts, as in "host1,host2:5181", or to the default cluster if
// `hosts` is "default". Fails if there is no conf/dbclient.conf.
VORL_EXPORT ClusterClient* connectVoduZOCluster(const char* hosts);
// Does the same as connectVoduZOCluster, but null stands for the default cluster. For that one,
// conf/dbclient.conf isn't needed.
ClusterClient* connectVoduZOClusterDefault(const char* hosts);
// Connects to the cluster to which a vorlfs URI or an absolute path leads.
VORL_EXPORT ClusterClient* connectPath(const char* uri);

// Call this when a path has led out of the cluster of `*client`. `trail` is the URI or path where
// it goes on. Replaces `*client` with the client of that cluster, and `*path` with the path there.
// Answers 0, or PathLeavesCluster if that cluster can't be reached or may not be used. After a 0
// the caller has to release the new client's connection.
int FollowTrail(const char* trail, ClusterClient** client, std::string* path);
// How often one operation may go on in another cluster. If it had to once more, it ends with ELOOP.
constexpr int MaxFollows = 31;

// The list of clients. If a client isn't in the list, its connections aren't counted, and nothing
// here destroys it.

// Puts the client into the list, if it isn't there, and counts one more connection for it. Answers
// 0, or -1 for null.
int AddClient(ClusterClient* client);
// Destroys a client of the list, even if it has connections. Answers 0, or -1 for null.
int RemoveAndPurgeClient(ClusterClient* client);
// HoldConnection counts one connection more, for a caller that has one already. ReleaseConnection
// counts one less.
void HoldConnection(ClusterClient* client);
void ReleaseConnection(ClusterClient* client);
bool IsListed(ClusterClient* client);

// Starts a thread that destroys clients 60 minutes after their last connection has ended. After 30
// minutes such a client gives up its hard mount: its requests may then fail, instead of waiting for
// a server. From this call on, a client from which any caller has disconnected isn't shared with
// new callers. It may serve them once its last connection has ended, and its caches are emptied
// then. Answers 0 or an error code.
int StartStaleClientCleaner(int intervalSeconds);

}  // namespace vorl::fs
