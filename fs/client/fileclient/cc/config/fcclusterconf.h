#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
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

  bool inClustersFile_ = false;  // fixed before others see the entry
  // Guarded by the table's lock, as are the addresses of vec_.
  std::vector<std::string> aliases_;   // other names of its hosts, as "host:port"
  std::atomic<bool> resolved_{false};  // somebody has asked for the addresses of all names

  std::atomic<ClusterClient*> client_{nullptr};  // null until somebody connects
  // Held while that client is made: as long as the cluster doesn't answer.
  std::mutex clusterClientCreateMutex;
};

// The clusters that this process knows: those of the clusters file, and those
// that its callers named by their hosts. The file's come first, even if it was read
// late. The default cluster is the one that fs.default.name names, else the first.
//
// The file's names get their addresses when somebody needs them. That may take long, so
// it happens under no lock.
//
// Any thread may use it. Entries are only added, and live as long as the table.
class FCClusterConfParser : public SiteOptions {
 public:
  // Starts the trace, and reads core-site.xml and the clusters file. The clients that
  // it has at its end go to `putClient`.
  explicit FCClusterConfParser(void (*putClient)(ClusterClient*) = nullptr);
  ~FCClusterConfParser();
  // 0, or why a file can't be read at this moment: then this table isn't to be kept.
  int shortage() const { return shortage_; }
  // Whether the log has got a line, since the last call, on what doesn't count in the files.
  // Without what it names, another cluster may be the default.
  bool HasComplained() { return complained_.exchange(false); }

  // Each adds a cluster of its own, unless it has done so before. Null for hosts
  // without an address.
  FCClusterConfEntry* AddCluster(const char* host, int port);
  // `hosts` as in "host1,host2:5181". Less than 1024 characters.
  FCClusterConfEntry* AddVoduZOCluster(const char* hosts);
  // vorlfs://host:port; a URI without a host adds nothing. 0 or EINVAL.
  int ParseURI(const char* uri);

  FCClusterConfEntry* LookupCluster(const char* cluster);
  // By the name or address of a RADA host. Port 0 stands for any, unless `host` is "host:port".
  // May ask the resolver.
  FCClusterConfEntry* LookupCluster(const char* host, int tport, bool inClustersFile = false);
  // By the first host of such a list that belongs to a cluster.
  FCClusterConfEntry* LookupVoduZOCluster(const char* hosts);
  // Null if there is none, or if the host that fs.default.name names has no address yet.
  FCClusterConfEntry* GetDefaultClusterEntry();
  const char* GetDefaultClusterName();
  // Empty if fs.default.name names none. A URI if its host can't be told.
  const std::string& defaultHost() const { return defaultHost_; }

  // Keeps the client that serves a cluster. Null changes nothing.
  void SetClient(FCClusterConfEntry* cce, ClusterClient* clnt);

  // Whether `ip`, in host byte order, is a RADA of the cluster of this very name.
  bool ClusterContainsIP(const char* clustername, uint32_t ip, int port);
  // Asks the resolver for the addresses of the cluster's RADAs.
  void ResolveHosts(FCClusterConfEntry* cce, bool missingOnly = false);
  // Each known address of them, shifted left by 32 bits, plus its port.
  std::vector<uint64_t> GetClusterHostPorts(const FCClusterConfEntry* cce);

  // Add the clusters that the file has got since the last call of the same
  // function. Others stay as they are. 0, or -1 if it can't be read.
  int RefreshClusters();
  // The same as long as the file has told no cluster: it may come after the program.
  void RefreshUntilKnown();
  // Lists the names of the file's first `num` clusters, for the caller to free.
  // If the file hasn't changed, leaves `list` and `count` alone.
  int GetClusters(char** list, int num, int* count);

  // What core-site.xml says. Like the SiteOptions, not changed after the constructor.
  ClusterClientInitParams clientInitParams;

 private:
  FCClusterConfEntry* ParseAndAddCluster(const std::string& line);
  FCClusterConfEntry* AddByHosts(const std::string& line);
  void SetDefaultCluster(const char* uri);
  FCClusterConfEntry* FindOrAdd(const std::string& line);
  template <class Condition>
  FCClusterConfEntry* Find(Condition condition);
  void ResolveMissingNames();
  // Of a file, by its time in ns. What is written soon after may get the same time.
  struct Version {
    int64_t time = 0;
    int64_t size = 0;
    bool operator==(const Version&) const = default;
  };
  int ReadIfModified(Version* last, std::vector<std::string>* lines);

  void (*const putClient_)(ClusterClient*);
  int shortage_ = 0;
  std::atomic<bool> complained_{false};
  std::string defaultHost_;  // empty: the first cluster's
  int defaultPort_ = 0;      // -1: the host is unknown

  // Held while the clusters file is read again, so that who finds it unchanged
  // finds its clusters in the table too. Taken before clusterTableMutex.
  std::mutex refreshMutex_;
  // Which file each has read last. Guarded by refreshMutex_.
  Version refreshed_;
  Version listed_;

  std::mutex clusterTableMutex;
  std::deque<FCClusterConfEntry> clusterTable;  // guarded by clusterTableMutex
};

// The table of this process. Null until the library has started.
extern constinit std::atomic<FCClusterConfParser*> ccp;

}  // namespace vorl::fs
