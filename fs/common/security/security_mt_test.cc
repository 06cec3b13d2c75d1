/*
 * Lets four threads look up a cluster's ticket, encrypt and update the blacklist on one shared
 * Security instance, while the main thread rewrites the ticket file 49 times. The expiry time
 * serves as the ticket's version number: it rises from 1 to 50, and each thread runs until it has
 * seen 50. A static object encrypts once more when the process ends.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "fs/common/install_root_testing.h"
#include "fs/common/security/security.h"
#include "fs/common/security/security_testing.h"

namespace vorl::fs {
namespace {

bool EncryptAndBack(const Key& key) {
  std::string encrypted, plain;
  return Security::Encrypt(key, StringRef("abc"), &encrypted) == 0 &&
         Security::Decrypt(key, StringRef(encrypted), &plain) == 0 && plain == "abc";
}

// Acts as a host that closes its last file when its static objects are
// destroyed. Encryption has to work even then.
struct LastClose {
  ~LastClose() {
    if (!EncryptAndBack(MakeKey('k'))) abort();
  }
} lastClose;

TEST(Security, ServesThreadsWhileTicketsAreRenewed) {
  TestInstallRoot root;
  const std::string path = root.path() + "/ticket";
  setenv("VORL_TICKETFILE_LOCATION", path.c_str(), 1);
  root.Write("conf/vorlfilekey", std::string(32, 'k'));
  const auto write = [&](uint64_t end) {
    Ticket wanted;
    wanted.set_expirytime(end);
    TicketAndKey ticket;
    std::string entry;
    Security::GenerateTicketAndKeyUsingServerKey(ServerKey, MakeKey('s'), wanted, &ticket);
    EncodeDataForWritingToKeyFile(StringRef(ticket.SerializeAsString()), &entry);
    // The file counts as changed only if its time or length differs, and these writes may come
    // faster than the time moves. So each version ends in one # more than the last, in a line that
    // readers skip.
    root.Write("ticket", "c " + entry + "\n" + std::string(end, '#'));
  };
  constexpr uint64_t Last = 50;
  write(1);
  TicketAndKey first;
  ASSERT_EQ(0, Security::GetSecurityInstance()->GetTicketAndKeyForCluster(ServerKey, "c", &first));

  std::atomic<int> faults{0};
  std::vector<std::thread> threads;
  for (char i = 0; i < 4; ++i) {
    threads.emplace_back([&faults, i] {
      Security* security = Security::GetSecurityInstance();
      const uint32_t user = i;
      const uint64_t now = 1;
      for (uint64_t end = 0; end < Last;) {
        TicketAndKey ticket;
        faults += security->GetTicketAndKeyForCluster(ServerKey, "c", &ticket) != 0;
        // A thread may miss versions, but it must not get an older ticket after a newer one.
        faults += ticket.expirytime() < end;
        end = ticket.expirytime();
        faults += !EncryptAndBack(MakeKey(i)) || !EncryptAndBack(MakeKey('x'));
        security->blacklist().Update(&user, &now, 1, false);
      }
    });
  }
  for (uint64_t end = 2; end <= Last; ++end) write(end);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, faults);
  unsetenv("VORL_TICKETFILE_LOCATION");
}

}  // namespace
}  // namespace vorl::fs
