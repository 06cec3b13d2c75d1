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

// What this process knows of security: its keys and tickets, the users whose tickets no longer
// count, and the clusters that are secure.
//
// Any thread may use it. Functions answer 0 or an error code.
class Security {
 public:
  // The object of the instance that the calling thread serves (fs/common/host/thread_id.h). It is
  // made at the first call and never destroyed.
  static Security* GetSecurityInstance();

  VorlClusterOptions& vorlClusterOptions() { return vorlClusterOptions_; }
  KeyStore& keyStore() { return keyStore_; }
  TicketAndKeyStore& ticketAndKeyStore() { return ticketAndKeyStore_; }

  CredentialsMsg GetCredentials() const { return ProcessCredentials(adminGid_); }
  void SetAdminGid(int gid) { adminGid_ = gid; }

  // Encryption as in cipher.h, with the same codes. `encryptAll` allows more than 256 MiB.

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
  // These two give the output string the size that it needs.
  static int Encrypt(const Key& key, StringRef plain, std::string* encrypted,
                     bool encryptAll = false);
  static int Decrypt(const Key& key, StringRef encrypted, std::string* plain);

  static uint64_t GenerateRandomNumber();
  static void GenerateRandomKey(Key* key);  // 32 bytes

  // Tickets. Times are in seconds since the epoch.

  // Makes a ticket from `wanted`, with a new random key. If `wanted` has no creation time, the
  // ticket gets the present one. If `wanted` has a MaxRenewalDurationSec, the ticket expires at the
  // end of that time at the latest.
  //
  //   ENOENT  there is no server key of this type
  //   EINVAL  the type doesn't exist, or `wanted` has no expiry time
  int GenerateTicketAndKey(ServerKeyType keyType, const Ticket& wanted, TicketAndKey* ticketAndKey);
  static int GenerateTicketAndKeyUsingServerKey(ServerKeyType keyType, const Key& serverKey,
                                                const Ticket& wanted, TicketAndKey* ticketAndKey);
  // Makes the same ticket with another expiry time and another key. Besides the codes above it
  // answers ESTALE if the ticket may no longer be renewed, or an error of DecryptTicket.
  int RenewTicketAndKey(ServerKeyType keyType, const TicketAndKey& inTicketAndKey,
                        uint64_t expiryTime, TicketAndKey* ticketAndKey);

  // Decrypts and checks a ticket that a client has sent. `clientIp` is the client's address in host
  // byte order, or 0 if it doesn't matter.
  //
  //   ENOENT       this process lacks the server key for it
  //   EINVAL       it is no ticket, or it was made for another address
  //   ETIME        it has expired
  //   EKEYREVOKED  it is blacklisted
  int DecryptTicket(StringRef encryptedTicket, Ticket* ticket, uint32_t clientIp = 0) const;
  // Decrypts and checks a message that lets its sender act as another user. Answers 0, ENOENT,
  // EINVAL or ETIME.
  int DecryptImpersonationMsg(StringRef encryptedImpersonationMsg, ImpersonationMsg* impMsg) const;

  // In the second of its expiry time, a ticket is neither expired nor usable.
  static bool IsTicketExpired(const Ticket& ticket);
  static bool IsTicketAndKeyUsable(const TicketAndKey& ticketAndKey);

  // Whether the blacklist has the ticket's user with a time at which the ticket already existed.
  // Only tickets that are marked IsExternal can be blacklisted.
  bool IsTicketBlacklisted(const Ticket& ticket) const;
  AeHashTable& blacklist() { return blacklist_; }

  // Tickets and keys from files. The RPC thread must not call these functions, nor a thread that
  // holds a lock, for they may read a file. Such threads ask the stores instead.

  // Finds the ticket for a cluster. First reads the user's ticket file, if that has changed or the
  // store has no such ticket. Answers 0, ENOENT or EINVAL.
  int GetTicketAndKeyForCluster(int keyType, const char* clusterName, TicketAndKey* ticketAndKey);
  int GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                           TicketAndKey* ticketAndKey);
  // Reads the ticket file again if it has changed. Answers how many versions of it this process has
  // read so far, or 0 until a look-up has needed the file. If the number is higher than at an
  // earlier call, there may be a renewed ticket.
  uint64_t TicketFileLoads();
  // The same number as of now: this never reads the file. Any thread may call it.
  uint64_t TicketFileLoadsSoFar() const { return ticketFile_.Loads(); }
  std::string GetUserTicketFileLocation() const { return ticketFile_.DefaultLocation(); }

  // These read a ticket file or a key file, and answer codes as in ticket_file.h. Once
  // SetTicketAndKeyFile has succeeded, the process uses that ticket file in place of the user's.
  int SetTicketAndKeyFile(const std::string& path) { return ticketFile_.Choose(path); }
  int SetKeyFile(int keyType, const std::string& path) {
    return ReadKeyFile(path, keyType, &keyStore_);
  }

  // These read the ticket file of this host's servers. LoadVorlServerTicketEntries uses it in place
  // of the user's; AddNewVorlServerTicketEntries only adds the tickets of clusters that have none
  // yet.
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
