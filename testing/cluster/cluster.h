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
  // Of every node; what tells them apart is the port.
  std::vector<std::string> addresses = {"127.0.0.1"};
  int64_t capacityMB = 1 << 20;
  // Servers talk only to who has a ticket, and encrypt what they say.
  bool secure = false;
  // 32 bytes, for clients that ask. If it is empty there is none, and a secure
  // cluster makes one.
  std::string serverKey = {};
  // Each gets a link in /vorl, at which a walk leaves for that cluster.
  std::vector<std::string> otherClusters = {};
};

struct StreamOptions {
  int partitions = 1;                         // of a topic that is made without a number
  bool autoCreate = true;                     // a producer may make the topics that it needs
  FileCompressionType compression = FCT_OFF;  // by the clients
  bool wireSecurity = false;
  std::vector<std::string> splitKeys = {};  // rising; stream_keys.h spells them
  // Of each partition. The oldest rows beyond go when the next put comes.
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
// While it lives, VORL_HOME names its install root, and VORL_TICKETFILE_LOCATION a
// file with a ticket for this process if the cluster is secure. A test with several
// clusters writes their lines into one clusters file, and into one ticket file.
class Cluster : public Catalog {
 public:
  static constexpr char TicketFile[] = "ticket";  // below the install root

  explicit Cluster(const ClusterOptions& options = {});
  ~Cluster();

  // Nodes are told by their number, from 0.
  Node& rada(int number = 0) { return *radas_.at(number); }
  Node& server(int number = 0) { return *servers_.at(number); }
  // For clients that serve NFS; it does what it is told.
  Node& nfsMonitor() { return *nfsMonitor_; }

  LocationService& location() { return location_; }
  // Builds and inspects what the file servers serve.
  FileTree& files() { return files_; }
  FileService& fileService() { return fileService_; }
  // The same for the table servers, which are the same nodes.
  TableService& tables() { return *tables_; }
  // And for the stream servers.
  StreamService& streams() { return *streams_; }
  // No client can make one. It is a table, and goes with files().Remove(path).
  FidMsg AddStream(const std::string& path, const StreamOptions& options = {});

  const TestInstallRoot& installRoot() const { return installRoot_; }
  std::string ClustersFileLine() const;

  // Tickets of a secure cluster, for this process's user unless `ticket` names
  // another. To renew one under a running client:
  //
  //   cluster.installRoot().Write(Cluster::TicketFile,
  //                               cluster.TicketFileLine(cluster.MakeTicket()));
  TicketAndKey MakeTicket(Ticket ticket = {}, ServerKeyType keyType = ServerKey) const;
  std::string TicketFileLine(const TicketAndKey& ticket) const;

  // Stops a node. The location service notices at once, unless told otherwise:
  // Seen::Alive is a death that nobody has noticed yet.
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
  // Behind the services, so that these outlive them.
  std::vector<std::unique_ptr<Node>> radas_, servers_;
  std::unique_ptr<Node> nfsMonitor_;
};

}  // namespace vorl::fs::standin
