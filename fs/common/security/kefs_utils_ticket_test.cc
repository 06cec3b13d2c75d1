#include "fs/common/security/kefs_utils_ticket.h"

#include <gtest/gtest.h>

#include "fs/common/install_root_testing.h"
#include "fs/common/security/clusterconf.h"
#include "fs/common/security/security.h"
#include "fs/common/security/security_testing.h"

namespace vorl::fs {
namespace {

// Writes a server ticket file as the platform's tools do. Answers the user key of its ticket.
Key WriteServerTicket(const TestInstallRoot& root, const CredentialsMsg& user) {
  Ticket wanted;
  *wanted.mutable_usercreds() = user;
  wanted.set_expirytime(UINT32_MAX);
  TicketAndKey ticket;
  std::string entry;
  EXPECT_EQ(0, Security::GenerateTicketAndKeyUsingServerKey(RadaKey, MakeKey(1), wanted, &ticket));
  EXPECT_EQ(0, EncodeDataForWritingToKeyFile(StringRef(ticket.SerializeAsString()), &entry));
  root.Write("conf/vorlserverticket", "first " + entry + '\n');
  return ticket.userkey();
}

TEST(KefsUtilsTicket, IsMadeFromTheServersTicket) {
  const TestInstallRoot root;
  root.Write("conf/vorlfilekey", std::string(32, 'k'));
  root.Write("conf/vorl-clusters.conf", "first secure=true 10.0.0.1:7222\nsecond 10.0.0.2:7222\n");
  ClusterConfParser(nullptr).GetDefaultClusterName();
  EXPECT_EQ(-1, PopulateKefsUtilsTicket()) << "no ticket file";
  WriteServerTicket(root, {});
  EXPECT_EQ(-1, PopulateKefsUtilsTicket()) << "a ticket of nobody";

  CredentialsMsg user;
  user.set_uid(5000);
  user.add_gids(5001);
  const Key key = WriteServerTicket(root, user);
  // The first value of an option stays, so this file's `secure=false` can't be applied. Its line
  // still names the default cluster.
  root.Write("conf/vorl-clusters.conf", "first secure=false 10.0.0.1:7222\nsecond 10.0.0.2:7222\n");
  ASSERT_EQ(0, PopulateKefsUtilsTicket());

  Security& security = *Security::GetSecurityInstance();
  Key shared;
  ASSERT_EQ(0, security.keyStore().GetKey(KefsUtilKey, &shared));
  EXPECT_EQ(key.key(), shared.key());
  TicketAndKey made;
  ASSERT_EQ(0, security.ticketAndKeyStore().GetTicketAndKeyForCluster(KefsUtilKey, "first", &made));
  Ticket opened;
  ASSERT_EQ(0, security.DecryptTicket(StringRef(made.encryptedticket()), &opened));
  EXPECT_EQ(user.SerializeAsString(), opened.usercreds().SerializeAsString());
}

}  // namespace
}  // namespace vorl::fs
