#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/common/install_root_testing.h"
#include "testing/cluster/catalog.h"
#include "testing/cluster/files/file_service.h"
#include "testing/cluster/files/file_tree.h"
#include "testing/cluster/location_service.h"
#include "testing/cluster/node.h"
#include "testing/cluster/ticket.h"

namespace vorl::fs::standin {

class StreamService;  // stream_service.h
class TableService;   // tables/table_service.h

struct ClusterOptions {
  std::string name = "standin";
  int radas = 1;    // nodes of the location service
  int servers = 3;  // file servers
  // All nodes listen at these addresses, each at a port of its own.
  std::vector<std::string> addresses = {"127.0.0.1"};
  int64_t capacityMB = 1 << 20;
  // Servers answer only clients that have a ticket, and messages are encrypted.
  bool secure = false;
  // 32 bytes that seal the tickets. Clients can ask the location service for this key. If it is
  // empty, a secure cluster makes one, and any other cluster has none.
  std::string serverKey = {};
  // Names of other clusters. Each gets a link in /vorl, and a path through that link goes on in the
  // other cluster.
  std::vector<std::string> otherClusters = {};
  // An existing folder for the install root, which keeps the files; empty: a temporary one.
  std::string installRoot = {};
};

struct StreamOptions {
  int partitions = 1;                         // of a topic that is made without a number
  bool autoCreate = true;                     // a producer may make the topics that it needs
  FileCompressionType compression = FCT_OFF;  // how clients compress rows
  bool wireSecurity = false;
  std::vector<std::string> splitKeys = {};  // row keys (stream_keys.h) in rising order
  // The size limit of each partition. A put to a partition that is above it first removes the
  // partition's oldest rows, but never the last one.
  uint64_t keptBytes = UINT64_MAX;
};

// A small cluster within this process. It starts with the root volume, whose
// first container has the id 1, on three servers.
//
//   standin::Cluster cluster({.servers = 4});
//   const int cid = cluster.AddContainer({3, 0});  // server 3 is its master
//   ... a client that starts now finds the cluster in its clusters file ...
//
//   cluster.KillServer(3);           // server 0 takes over
//   cluster.PlaceContainer(cid, {1});
//   cluster.rada().Inject(RadaProgramId, rada::ContainerLookupProc, {.status = 3});
//   EXPECT_EQ(cluster.rada().Calls(RadaProgramId, rada::ContainerLookupProc), 2);
//
// While a Cluster lives, the environment variable VORL_HOME names its install root. If the cluster
// is secure, VORL_TICKETFILE_LOCATION names a file with a ticket for this process. A test with
// several clusters writes their lines into one clusters file, and into one ticket file.
class Cluster : public Catalog {
 public:
  static constexpr char TicketFile[] = "ticket";  // below the install root

  explicit Cluster(const ClusterOptions& options = {});
  ~Cluster();

  // Nodes are numbered from 0.
  Node& rada(int number = 0) { return *radas_.at(number); }
  Node& server(int number = 0) { return *servers_.at(number); }
  // The monitor to which clients that serve NFS pass commands on. It answers 0 to all of them.
  Node& nfsMonitor() { return *nfsMonitor_; }

  LocationService& location() { return location_; }
  // The tree that all file servers share. Tests build and inspect it through this object.
  FileTree& files() { return files_; }
  FileService& fileService() { return fileService_; }
  // The same for tables. The file servers serve them, too.
  TableService& tables() { return *tables_; }
  // The same for streams, which lie on the same servers.
  StreamService& streams() { return *streams_; }
  // Makes a stream, which no client can do. A stream is a table: files().Remove(path) removes it.
  FidMsg AddStream(const std::string& path, const StreamOptions& options = {});

  const TestInstallRoot& installRoot() const { return installRoot_; }
  std::string ClustersFileLine() const;

  // Makes a ticket of a secure cluster, for this process's user unless `ticket` names another. This
  // gives a running client a new ticket:
  //
  //   cluster.installRoot().Write(Cluster::TicketFile,
  //                               cluster.TicketFileLine(cluster.MakeTicket()));
  TicketAndKey MakeTicket(Ticket ticket = {}, ServerKeyType keyType = ServerKey) const;
  std::string TicketFileLine(const TicketAndKey& ticket) const;

  // Stops a node. The location service notices at once, unless `as` says otherwise: with
  // Seen::Alive it believes that the node still runs.
  void KillServer(int number, Seen as = Seen::Dead);
  void KillRada(int number, Seen as = Seen::Dead);
  void ReviveServer(int number);
  void ReviveRada(int number);

 private:
  std::string WriteTickets() const;

  const ClusterOptions options_;
  const std::string fileKey_ = RandomBytes(KeyLen);
  const TestInstallRoot installRoot_;
  LocationService location_;
  FileTree files_;
  FileService fileService_;
  const std::unique_ptr<TableService> tables_;
  const std::unique_ptr<StreamService> streams_;
  // Declared after the services, so that these outlive the nodes.
  std::vector<std::unique_ptr<Node>> radas_, servers_;
  std::unique_ptr<Node> nfsMonitor_;
};

}  // namespace vorl::fs::standin
