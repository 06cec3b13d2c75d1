#include "fs/common/security/kefs_utils_ticket.h"

#include <cerrno>
#include <string>

#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/security/clusterconf.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

constexpr uint64_t NeverExpires = 922337203685477;  // in seconds

std::string DefaultCluster() {
  ClusterConfParser parser(nullptr, OptionTokens::Skip);
  const char* const name = parser.GetDefaultClusterName();
  return name ? name : "";
}

}  // namespace

int PopulateKefsUtilsTicket() {
  Security& security = *Security::GetSecurityInstance();
  if (const int err = security.LoadVorlServerTicketEntries()) {
    LogLine("Failed to set the server ticket file %s, err (%d) %s\n",
            Security::GetServerTicketFileLocation().c_str(), err, STRERROR(err));
    return -1;
  }
  const std::string cluster = DefaultCluster();
  TicketAndKeyStore& tickets = security.ticketAndKeyStore();
  TicketAndKey radaTicket;
  int err = tickets.GetTicketAndKeyForCluster(RadaKey, cluster, &radaTicket);
  // A ticket without a user would be root's.
  if (err == 0 && !radaTicket.usercreds().has_uid()) err = EINVAL;
  if (err) {
    LogLine("Could not find ticketandkey entry err (%d) %s\n", err, STRERROR(err));
    return -1;
  }

  Ticket wanted;
  wanted.mutable_usercreds()->set_uid(radaTicket.usercreds().uid());
  *wanted.mutable_usercreds()->mutable_gids() = radaTicket.usercreds().gids();
  wanted.set_expirytime(NeverExpires);
  TicketAndKey ticket;
  if (Security::GenerateTicketAndKeyUsingServerKey(KefsUtilKey, radaTicket.userkey(), wanted,
                                                   &ticket)) {
    return -1;
  }
  security.keyStore().SetKey(KefsUtilKey, radaTicket.userkey());
  tickets.SetTicketAndKey(KefsUtilKey, cluster, ticket);
  return 0;
}

}  // namespace vorl::fs
