#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

#include "fs/common/host/credentials.h"
#include "fs/common/security/blacklistedae.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/key_store.h"
#include "fs/common/security/ticket_file.h"
#include "fs/common/security/ticket_store.h"
#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {

// What this process knows of security: its keys and tickets, whose tickets no
// longer count, and which clusters are secure.
//
// Made when first asked for, never destroyed; any thread may use it. Functions
// answer 0 or an error code.
class Security {
 public:
  // That of the instance which the calling thread serves.
  static Security* GetSecurityInstance();

  VorlClusterOptions& vorlClusterOptions() { return vorlClusterOptions_; }
  KeyStore& keyStore() { return keyStore_; }
  TicketAndKeyStore& ticketAndKeyStore() { return ticketAndKeyStore_; }

  CredentialsMsg GetCredentials() const { return ProcessCredentials(adminGid_); }
  void SetAdminGid(int gid) { adminGid_ = gid; }

  // Encryption as in cipher.h, with the same codes. `encryptAll` takes more than
  // 256 MiB.

  static constexpr int64_t GetEncryptedSize(int64_t n) { return n == 0 ? 0 : n + 32; }
  static constexpr int64_t GetDecryptedSize(int64_t n) { return n == 0 ? 0 : n - 32; }
  static int Encrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                     int outIovLen, int* encryptedLength, bool encryptAll = false);
  static int Encrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                     size_t outBufLen, int* encryptedLength, bool encryptAll = false);
  static int Decrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                     int outIovLen, int* decryptedLength);
  static int Decrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                     size_t outBufLen, int* decryptedLength);
  // These make the room for what comes out.
  static int Encrypt(const Key& key, StringRef plain, std::string* encrypted,
                     bool encryptAll = false);
  static int Decrypt(const Key& key, StringRef encrypted, std::string* plain);

  static uint64_t GenerateRandomNumber();
  static void GenerateRandomKey(Key* key);  // 32 bytes

  // Tickets. Times are in seconds since the epoch.

  // `wanted` says all that the ticket shall say but its key, which is new each
  // time. Created now, unless it says otherwise. Its end may not be 0, and comes
  // early if it lies behind the last renewal.
  //
  //   ENOENT  there is no server key of this type
  //   EINVAL  the type doesn't exist, or the ticket has no end
  int GenerateTicketAndKey(ServerKeyType keyType, const Ticket& wanted, TicketAndKey* ticketAndKey);
  static int GenerateTicketAndKeyUsingServerKey(ServerKeyType keyType, const Key& serverKey,
                                                const Ticket& wanted, TicketAndKey* ticketAndKey);
  // The same ticket with another end and another key. Also ESTALE if it is too late
  // for that, or what DecryptTicket answers.
  int RenewTicketAndKey(ServerKeyType keyType, const TicketAndKey& inTicketAndKey,
                        uint64_t expiryTime, TicketAndKey* ticketAndKey);

  // Opens a ticket that somebody presents, and checks it. `clientIp` is where
  // from, in host byte order; 0 if that doesn't matter.
  //
  //   ENOENT       this process lacks the server key for it
  //   EINVAL       no ticket, or it was made for another address
  //   ETIME        expired
  //   EKEYREVOKED  blacklisted
  int DecryptTicket(StringRef encryptedTicket, Ticket* ticket, uint32_t clientIp = 0) const;
  // 0, ENOENT, EINVAL or ETIME.
  int DecryptImpersonationMsg(StringRef encryptedImpersonationMsg, ImpersonationMsg* impMsg) const;

  // In the very second of its end, a ticket is neither.
  static bool IsTicketExpired(const Ticket& ticket);
  static bool IsTicketAndKeyUsable(const TicketAndKey& ticketAndKey);

  // Only tickets that were issued from outside can be blacklisted: those of a
  // user that are as old as the entry.
  bool IsTicketBlacklisted(const Ticket& ticket) const;
  AeHashTable& blacklist() { return blacklist_; }

  // Tickets and keys from files. The RPC thread, and who holds a lock, ask the
  // stores instead.

  // Looks into the user's ticket file if it has changed or the store has no such
  // ticket. 0, ENOENT or EINVAL.
  int GetTicketAndKeyForCluster(int keyType, const char* clusterName, TicketAndKey* ticketAndKey);
  int GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                           TicketAndKey* ticketAndKey);
  // Reads the ticket file again if it has changed, and answers how often a new
  // version of it has been read, by whomever. Who watches for a renewed ticket
  // compares with the number that he saw last. 0 until a look-up has needed the file.
  uint64_t TicketFileLoads();
  std::string GetUserTicketFileLocation() const { return ticketFile_.DefaultLocation(); }

  // Codes as in ticket_file.h. The process stays with this ticket file.
  int SetTicketAndKeyFile(const std::string& path) { return ticketFile_.Choose(path); }
  int SetKeyFile(int keyType, const std::string& path) {
    return ReadKeyFile(path, keyType, &keyStore_);
  }

  // The ticket file of this host's servers: in place of the user's, or only what
  // it says of new clusters.
  int LoadVorlServerTicketEntries() { return SetTicketAndKeyFile(GetServerTicketFileLocation()); }
  int AddNewVorlServerTicketEntries() {
    return AddNewTickets(GetServerTicketFileLocation(), &ticketAndKeyStore_);
  }
  static std::string GetServerTicketFileLocation();

 private:
  int CheckTicket(const Ticket& ticket, uint32_t clientIp) const;

  VorlClusterOptions vorlClusterOptions_;
  KeyStore keyStore_;
  TicketAndKeyStore ticketAndKeyStore_;
  UserTicketFile ticketFile_{&ticketAndKeyStore_};
  AeHashTable blacklist_;
  std::atomic<uint32_t> adminGid_{0};
};

}  // namespace vorl::fs
