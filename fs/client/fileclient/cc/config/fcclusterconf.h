#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/config/siteoptions.h"
#include "fs/common/security/clusterconf.h"

namespace vorl::fs {

class ClusterClient;

struct FCClusterConfEntry : ClusterConfEntry {
  explicit FCClusterConfEntry(ClusterConfEntry entry) : ClusterConfEntry(std::move(entry)) {}

  bool inClustersFile_ = false;  // doesn't change once the entry is in the table
  // Guarded by the table's lock, like the addresses of vec_.
  std::vector<std::string> aliases_;   // other names of its hosts, as "host:port"
  std::atomic<bool> resolved_{false};  // the resolver was asked for the addresses of all its hosts

  std::atomic<ClusterClient*> client_{nullptr};  // null before the first connect
  // On which side of the cluster's network this process is, as the addresses in vec_ told the
  // latest client: an IPType, or 0 if they told none.
  std::atomic<int> clientClass_{0};
  // Held while client_ is made. That takes as long as the cluster doesn't answer.
  std::mutex clusterClientCreateMutex;
};

// Answers when the clusters file has last changed.
std::filesystem::file_time_type getRadaConfFileMtime();

// The table of the clusters that this process knows. These are the clusters of the clusters file,
// and clusters that callers have named by their hosts. Searches look at the clusters of the file
// first, even if the file was read later. If they find nothing, they read the file again, unless it
// is still the same. The default cluster is the one that fs.default.name in core-site.xml names.
// Without this setting it is the first one.
//
// The hosts in the file get their addresses when a call needs them. The resolver may take long, so
// it is asked under no lock.
//
// Any thread may use the table. Entries are only added, and live as long as the table.
class FCClusterConfParser : public SiteOptions {
 public:
  // Starts the trace, and reads core-site.xml and the clusters file. The destructor passes the
  // clusters' clients to `putClient`, if that isn't null.
  explicit FCClusterConfParser(void (*putClient)(ClusterClient*) = nullptr);
  ~FCClusterConfParser();
  // When the clusters file had last changed before the constructor read it. Hosts in this table may
  // be as old as that.
  std::filesystem::file_time_type clustersFileTime() const { return clustersFileTime_; }
  // 0, or what the process was short of when it read the files. Then this table lacks something,
  // and must not be kept.
  int shortage() const { return shortage_; }
  // True if something in the files doesn't count, and the log has got a line about it since the
  // last call. The default cluster may then be another one than the user thinks.
  bool HasComplained() { return complained_.exchange(false); }

  // AddCluster and AddVoduZOCluster add a cluster for the given hosts, unless the table has got it
  // this way before. They answer null if no host has an address.
  FCClusterConfEntry* AddCluster(const char* host, int port);
  // `hosts` is a list such as "host1,host2:5181", of less than 1024 characters.
  FCClusterConfEntry* AddVoduZOCluster(const char* hosts);
  // Adds a cluster for the host of a URI such as vorlfs://host:port. A URI without a host adds
  // nothing. Answers 0 or EINVAL.
  int ParseURI(const char* uri);

  // Finds a cluster by its name. Null if there is none.
  FCClusterConfEntry* LookupCluster(const char* cluster);
  // The same, but never reads the clusters file again.
  FCClusterConfEntry* FindByName(const char* cluster);
  // Finds a cluster by the name or address of a RADA host. `tport` isn't used if `host` is
  // "host:port"; 0 stands for any port. May ask the resolver.
  FCClusterConfEntry* LookupCluster(const char* host, int tport, bool inClustersFile = false);
  // Finds a cluster by a list of hosts, as for AddVoduZOCluster. The first host that belongs to a
  // known cluster decides.
  FCClusterConfEntry* LookupVoduZOCluster(const char* hosts);
  // Null if there is no cluster, or if the host in fs.default.name has no address yet.
  FCClusterConfEntry* GetDefaultClusterEntry();
  const char* GetDefaultClusterName();
  // The host in fs.default.name, or empty if there is none. If the setting is a vorlfs URI that
  // can't be parsed, this is the whole URI.
  const std::string& defaultHost() const { return defaultHost_; }

  // Notes the client that serves the cluster `cce`. If one of the two is null, changes nothing.
  void SetClient(FCClusterConfEntry* cce, ClusterClient* clnt);

  // Whether a RADA of this cluster has the address `ip`, in host byte order, and this port. Upper
  // and lower case count in `clustername`.
  bool ClusterContainsIP(const char* clustername, uint32_t ip, int port);
  // Asks the resolver for the addresses of the cluster's RADAs. With `missingOnly`, only for hosts
  // that have none.
  void ResolveHosts(FCClusterConfEntry* cce, bool missingOnly = false);
  // Answers the RADA hosts of the cluster with this name, or none if it isn't in the table.
  std::vector<RADAHost> GetClusterHosts(const std::string& clustername);
  // Answers all known addresses of the cluster's RADAs, each as address << 32 | port.
  std::vector<uint64_t> GetClusterHostPorts(const FCClusterConfEntry* cce);

  // RefreshClusters and GetClusters read the clusters file if it has changed since the last call of
  // the same function, and add its new clusters. Known clusters stay as they are. Both answer 0, or
  // -1 if the file can't be read.
  int RefreshClusters();
  // Calls RefreshClusters if the table has no cluster of the file yet. The file may be written only
  // after the program has started.
  void RefreshUntilKnown();
  // Looks only at the first `num` clusters of the file. Fills `list` with their names, which the
  // caller frees with free, and sets `count`. If the file hasn't changed, leaves both alone.
  int GetClusters(char** list, int num, int* count);

  // The clients' options in core-site.xml. They don't change after the constructor, and neither do
  // the SiteOptions.
  ClusterClientInitParams clientInitParams;

 private:
  FCClusterConfEntry* ParseAndAddCluster(const std::string& line);
  FCClusterConfEntry* AddByHosts(const std::string& line);
  void SetDefaultCluster(const char* uri);
  FCClusterConfEntry* FindOrAdd(const std::string& line);
  template <class Condition>
  FCClusterConfEntry* Find(Condition condition);
  void ResolveMissingNames();
  // Shows whether a file has changed. The size counts, too, for two writes in a row may get the
  // same time.
  struct Version {
    int64_t time = 0;  // of the last change, in ns
    int64_t size = 0;
    bool operator==(const Version&) const = default;
  };
  int ReadIfModified(Version* last, std::vector<std::string>* lines);

  void (*const putClient_)(ClusterClient*);
  const std::filesystem::file_time_type clustersFileTime_ = getRadaConfFileMtime();
  int shortage_ = 0;
  std::atomic<bool> complained_{false};
  std::string defaultHost_;  // empty: the first cluster is the default
  int defaultPort_ = 0;      // -1: fs.default.name couldn't be parsed

  // Held while the clusters file is read again. So a thread that finds the file unchanged also
  // finds its clusters in the table. Taken before clusterTableMutex.
  std::mutex refreshMutex_;
  Version refreshed_;  // the file that RefreshClusters has read last; guarded by refreshMutex_
  Version listed_;     // the same for GetClusters

  std::mutex clusterTableMutex;
  std::deque<FCClusterConfEntry> clusterTable;  // guarded by clusterTableMutex
};

// The table of this process. Null until the library has started.
extern constinit std::atomic<FCClusterConfParser*> ccp;

}  // namespace vorl::fs
