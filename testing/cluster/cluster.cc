#include "testing/cluster/cluster.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <utility>

#include "fs/proto/nfsmon.pb.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs::standin {

namespace {

constexpr char TicketVariable[] = "VORL_TICKETFILE_LOCATION";

ClusterOptions WithServerKey(ClusterOptions options) {
  if (options.secure && options.serverKey.empty()) options.serverKey = RandomBytes(KeyLen);
  return options;
}

}  // namespace

Cluster::Cluster(const ClusterOptions& options)
    : options_(WithServerKey(options)),
      installRoot_(options.installRoot),
      location_(this, {options_.capacityMB, options_.serverKey}),
      files_(this),
      fileService_(&files_),
      tables_(std::make_unique<TableService>(this, &files_)),
      streams_(std::make_unique<StreamService>(tables_.get())) {
  const NodeOptions node = {.addresses = options.addresses,
                            .serverKey = options.secure ? options_.serverKey : ""};
  for (int i = 0; i < options.radas; ++i) {
    radas_.push_back(std::make_unique<Node>(node));
    location_.Serve(radas_.back().get(), options.addresses);
  }
  for (int i = 0; i < options.servers; ++i) {
    servers_.push_back(std::make_unique<Node>(node));
    fileService_.Serve(servers_.back().get(),
                       AddServer(options.addresses, servers_.back()->port()));
    tables_->Serve(servers_.back().get(), i);
    streams_->Serve(servers_.back().get(), i);
  }
  AddVolume({.name = VorlClusterDefaults().clusterrootname(), .mountDir = "/"});
  for (const std::string& other : options.otherClusters) files_.AddOtherCluster(other);
  installRoot_.Write("conf/vorl-clusters.conf", ClustersFileLine());
  // This file only has to exist. If it does, keep it, for it may hold somebody's settings.
  if (!std::filesystem::exists(installRoot_.path() + "/conf/dbclient.conf")) {
    installRoot_.Write("conf/dbclient.conf", "");
  }
  installRoot_.Write("hostname", "localhost\n");

  NodeOptions monitor;
  if (options.secure) monitor.serverKey = WriteTickets();
  nfsMonitor_ = std::make_unique<Node>(monitor);
  nfsMonitor_->Handle<NFSMonRequest, NFSMonResponse>(
      NFSServerMonitorProgramId, NFSMonProc,
      [](const NFSMonRequest&, NFSMonResponse* reply) { reply->set_status(0); });
}

Cluster::~Cluster() {
  if (options_.secure) unsetenv(TicketVariable);
}

FidMsg Cluster::AddStream(const std::string& path, const StreamOptions& options) {
  return streams_->Create(path, options);
}

// Returns the server key of the NFS monitor.
std::string Cluster::WriteTickets() const {
  installRoot_.Write("conf/vorlfilekey", fileKey_);
  installRoot_.Write(TicketFile, TicketFileLine(MakeTicket()));
  setenv(TicketVariable, (installRoot_.path() + '/' + TicketFile).c_str(), 1);
  // A process that serves others has a ticket of its own. The other servers of its host know that
  // ticket's user key, and the NFS monitor uses it as its server key.
  const TicketAndKey server = MakeTicket({}, RadaKey);
  installRoot_.Write("conf/vorlserverticket", TicketFileLine(server));
  return server.userkey().key();
}

TicketAndKey Cluster::MakeTicket(Ticket ticket, ServerKeyType keyType) const {
  CredentialsMsg* user = ticket.mutable_usercreds();
  if (!user->has_uid()) {
    user->set_uid(getuid());
    user->add_gids(getgid());
  }
  return standin::MakeTicket(std::move(ticket), options_.serverKey, keyType);
}

std::string Cluster::TicketFileLine(const TicketAndKey& ticket) const {
  return standin::TicketFileLine(options_.name, ticket, fileKey_);
}

std::string Cluster::ClustersFileLine() const {
  std::string line = options_.name;
  if (options_.secure) line += " secure=true";
  for (const auto& rada : radas_) {
    char separator = ' ';
    for (const std::string& address : options_.addresses) {
      line += separator + address + ':' + std::to_string(rada->port());
      separator = ';';
    }
  }
  return line + '\n';
}

// A client notices the death at once and asks the location service, which has to know of it by
// then.
void Cluster::KillServer(int number, Seen as) {
  SetSeen(number, as);
  server(number).Stop();
  streams_->Forget(number);
}

void Cluster::KillRada(int number, Seen as) {
  location_.SetSeen(number, as);
  rada(number).Stop();
}

void Cluster::ReviveServer(int number) {
  server(number).Start();
  SetSeen(number, Seen::Alive);
}

void Cluster::ReviveRada(int number) {
  rada(number).Start();
  location_.SetSeen(number, Seen::Alive);
}

}  // namespace vorl::fs::standin
