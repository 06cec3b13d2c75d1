#pragma once

#include <string>

#include "fs/common/host/vorl_export.h"

// Which client serves a C caller, and how long it lives.
//
// Each client that is handed out here counts one connection, and stays while it has
// any. Who answers null sets errno.
namespace vorl::fs {

class ClusterClient;
struct FCClusterConfEntry;

// The entry's client, made if need be; with `newInstance` one that nobody shares.
// For who has seen init succeed. `retErr` may be null.
ClusterClient* GetClient(FCClusterConfEntry* cce, bool newInstance, int* retErr);

// These start the library.

// By a host of its location service, or "default".
ClusterClient* connectCluster(const char* host, int port, bool newInstance);
// On standard error, as these do when they fail for it. Null is the default cluster.
void TellUnknownCluster(const char* cluster);
// By its name.
ClusterClient* GetClusterClient(const char* cluster, int* retErr);
ClusterClient* connectCluster(const char* cluster);
// The same; a failure is made visible at once.
ClusterClient* connectCluster(const char* cluster, int* retErr);
// By "host1,host2:5181", or "default". It needs conf/dbclient.conf.
VORL_EXPORT ClusterClient* connectVoduZOCluster(const char* hosts);
// Null stands for the default cluster, and needs no such file.
ClusterClient* connectVoduZOClusterDefault(const char* hosts);
// By a vorlfs URI or an absolute path.
VORL_EXPORT ClusterClient* connectPath(const char* uri);

// A walk on `*client` has left its cluster with `trail`: replaces client and path with
// those where it goes on. 0, or PathLeavesCluster if there is no such client or it may not be used.
int FollowTrail(const char* trail, ClusterClient** client, std::string* path);
// Of one operation; the next is ELOOP.
constexpr int MaxFollows = 31;

// The list of clients. What isn't in it isn't counted, and never destroyed here.

// With one connection more. 0, or -1 for null, as the next.
int AddClient(ClusterClient* client);
// Destroys it, whatever its count.
int RemoveAndPurgeClient(ClusterClient* client);
// For who has a connection already, and hands on a further one.
void HoldConnection(ClusterClient* client);
void ReleaseConnection(ClusterClient* client);
bool IsListed(ClusterClient* client);

// From now on a client that somebody has disconnected from is not handed out again.
// Without connections it gives up its hard mount after 30 minutes, and ends after 60.
// 0 or an error code.
int StartStaleClientCleaner(int intervalSeconds);

}  // namespace vorl::fs
