#pragma once

#include <sys/types.h>

#include <atomic>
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
// Blanks and tabs separate words. Further words of a line are ignored, as are empty lines and those
// that begin with #.
//
// An ENTRY is a serialised TicketAndKey or Key, encrypted as in cipher.h, then in Base64. All tools
// of an installation share the key for this encryption: 32 bytes in conf/vorlfilekey below the
// install root. Everybody may read that key; what protects a ticket is the mode of its own file.
namespace vorl::fs {

// These turn data into an entry, and an entry back into data. They answer 0, ENOKEY if there is no
// key for it, EINVAL, or the shortage (shortage.h) that has kept the key from being read.
int EncodeDataForWritingToKeyFile(StringRef data, std::string* encoded);
int DecodeDataFromKeyFile(StringRef encoded, std::string* data);

// These read a file into a store. They answer 0, the error that opening the file gave, or for the
// first bad entry
//
//   E2BIG   it is too long
//   EBADF   it can't be decrypted or parsed
//   EINVAL  it is missing
//
// or the shortage that has kept it from being read. Even then, all good tickets are in the store.
int ReadKeyFile(const std::string& path, int keyType, KeyStore* store);
// Adds only the tickets of clusters for which the store has none.
int AddNewTickets(const std::string& path, TicketAndKeyStore* store);

// Tells whether a file has changed. The time isn't enough: while a file is being written, the next
// part may come so soon that the time stays the same. The length differs then.
struct FileVersion {
  time_t seconds = 0;
  long nanoseconds = 0;
  off_t size = 0;

  bool operator==(const FileVersion&) const = default;
};

// The ticket file that this process uses. It is the one that the environment variable
// VORL_TICKETFILE_LOCATION names, or else the user's own in /tmp, unless Choose sets another.
//
// The RPC thread must not use this class, nor a thread that holds a lock, for it reads files.
class UserTicketFile {
 public:
  explicit UserTicketFile(TicketAndKeyStore* store, const char* sharedFolder = "/tmp")
      : store_(store), sharedFolder_(sharedFolder) {}

  std::string DefaultLocation() const;

  // Reads this file. If that succeeds, the process uses it from now on. Else answers an error code.
  int Choose(const std::string& path);

  // Reads the file if it has changed. If that fails, the store keeps the tickets that it has. A
  // version of the file with a bad line isn't read again. But if the file can't be opened or its
  // key is missing, the next call tries again. Each failure is logged once for a version.
  void Refresh();

  // Whether Choose has succeeded or Refresh has been called yet.
  bool IsInUse() const;
  // How many versions of the file have been read. Takes no lock, so any thread may call this.
  uint64_t Loads() const { return loads_; }

 private:
  void CountAsReadLocked(const FileVersion& version);

  TicketAndKeyStore* const store_;
  const char* const sharedFolder_;  // everybody may make files there
  // Held while the file is read, so that several threads don't do it at once.
  mutable std::mutex mtx_;
  std::string location_;       // empty until it is first needed
  bool mayBePlanted_ = false;  // it lies in the shared folder, so others may have made it
  std::optional<FileVersion> lastRead_;
  std::optional<FileVersion> complainedOf_;
  std::atomic<uint64_t> loads_{0};
};

}  // namespace vorl::fs
