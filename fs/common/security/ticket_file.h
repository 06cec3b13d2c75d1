#pragma once

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <mutex>
#include <optional>
#include <string>

#include "fs/common/security/key_store.h"
#include "fs/common/security/ticket_store.h"
#include "fs/common/string_ref.h"

// The files in which the platform's tools hand over tickets and server keys:
//
//   ticket file   CLUSTER ENTRY   on each line
//   key file      ENTRY           the first one counts
//
// Blanks and tabs separate words, and more words don't count. Nor do empty lines
// and those that begin with #.
//
// An ENTRY is a serialised TicketAndKey or Key, encrypted as in cipher.h, then
// in Base64. The tools of an installation share the key for it: 32 bytes in
// conf/vorlfilekey below the install root. Everybody may read that; what guards
// a ticket is the mode of its own file.
namespace vorl::fs {

// What becomes an entry, and back. 0, ENOKEY without the key for it, or EINVAL.
int EncodeDataForWritingToKeyFile(StringRef data, std::string* encoded);
int DecodeDataFromKeyFile(StringRef encoded, std::string* data);

// These answer 0, the error that opening the file gave, or for the first bad entry
//
//   E2BIG   it is too long
//   EBADF   it isn't what it should be
//   EINVAL  it is missing
//
// The good tickets are in the store all the same.
int ReadKeyFile(const std::string& path, int keyType, KeyStore* store);
// Only tickets of clusters that the store has none for.
int AddNewTickets(const std::string& path, TicketAndKeyStore* store);

// Tells whether a file has changed. Its length counts too: the rest of a file
// that is being written may come so soon that the time doesn't move.
struct FileVersion {
  time_t seconds = 0;
  long nanoseconds = 0;
  off_t size = 0;

  bool operator==(const FileVersion&) const = default;
};

// The ticket file that this process lives by. It is the one that the environment
// names (VORL_TICKETFILE_LOCATION), or else the user's own in /tmp, unless the
// process chooses another.
//
// Reads files, so the RPC thread must not use it, nor anybody who holds a lock.
class UserTicketFile {
 public:
  explicit UserTicketFile(TicketAndKeyStore* store, const char* sharedFolder = "/tmp")
      : store_(store), sharedFolder_(sharedFolder) {}

  std::string DefaultLocation() const;

  // Stays with this file from now on if it can be read.
  int Choose(const std::string& path);

  // Reads the file if there is something new in it. What the store has already
  // stays when that fails. A version with a bad line counts as read; what may heal
  // by itself is tried again. Either is logged once.
  void Refresh();

  // Whether it has been chosen or refreshed yet.
  bool IsInUse() const;
  // How often a new version has been read.
  uint64_t Loads() const;

 private:
  void CountAsReadLocked(const FileVersion& version);

  TicketAndKeyStore* const store_;
  const char* const sharedFolder_;  // everybody may make files there
  // Held while the file is read, so that several threads don't do it at once.
  mutable std::mutex mtx_;
  std::string location_;       // empty until it is first needed
  bool mayBePlanted_ = false;  // as it lies in the shared folder
  std::optional<FileVersion> lastRead_;
  std::optional<FileVersion> complainedOf_;
  uint64_t loads_ = 0;
};

}  // namespace vorl::fs
