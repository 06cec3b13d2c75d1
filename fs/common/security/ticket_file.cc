#include "fs/common/security/ticket_file.h"

#include <crypto++/base64.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string_view>

#include "fs/common/errors.h"
#include "fs/common/host/log_line.h"
#include "fs/common/host/shortage.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"
#include "fs/common/security/cipher.h"
#include "fs/common/security/security.h"
#include "fs/common/security/ticket.h"
#include "fs/common/take_token.h"

namespace vorl::fs {
namespace {

constexpr size_t MaxFileLen = 16 << 20;
constexpr size_t MaxTicketEntryLen = 65535;
constexpr size_t MaxKeyEntryLen = 255;

// Crypto++ makes this object when it is first needed, and registers a destructor for the exit. That
// has to happen when the library is loaded: in a forked child, the registration may wait for ever.
[[maybe_unused]] const CryptoPP::BufferedTransformation& bitBucket = CryptoPP::TheBitBucket();

struct File {
  std::string text;
  FileVersion version;
};

FileVersion VersionOf(const struct stat& st, off_t size) {
  return {st.st_mtim.tv_sec, st.st_mtim.tv_nsec, size};
}

int ReadOpenFile(int fd, bool mayBePlanted, File* file) {
  struct stat st;
  if (fstat(fd, &st) != 0) return errno;
  if (mayBePlanted && (!S_ISREG(st.st_mode) || (st.st_uid != geteuid() && st.st_uid != 0) ||
                       (st.st_mode & (S_IWGRP | S_IWOTH)))) {
    return EACCES;
  }
  char piece[4096];
  while (file->text.size() <= MaxFileLen) {
    const ssize_t got = read(fd, piece, sizeof piece);
    if (got == 0) {
      // The time is from before the file was read, the length from what has
      // been read. If somebody is writing to the file, its next version differs
      // in one of the two.
      file->version = VersionOf(st, file->text.size());
      return 0;
    }
    if (got > 0) {
      file->text.append(piece, got);
    } else if (errno != EINTR) {
      return errno;
    }
  }
  return E2BIG;
}

// With `mayBePlanted`, reads only a regular file that belongs to the user or
// root and that nobody else may write.
int ReadFile(const std::string& path, bool mayBePlanted, File* file) {
  const int guard = mayBePlanted ? O_NOFOLLOW | O_NONBLOCK : 0;
  const int fd = KeepOffStandard(open(path.c_str(), O_RDONLY | O_CLOEXEC | guard));
  if (fd < 0) return errno;
  const int err = ReadOpenFile(fd, mayBePlanted, file);
  close(fd);
  return err;
}

std::string FileKeyPath() {
  return InstallRoot() + "/conf/vorlfilekey";
}

// 0, ENOKEY if there is none that can be used, or the shortage that has kept it from being read.
int ReadFileKey(Key* key) {
  File file;
  const int err = ReadFile(FileKeyPath(), false, &file);
  if (IsShortage(err)) return err;
  key->set_key(std::move(file.text));
  return Cipher::IsUsable(*key) ? 0 : ENOKEY;
}

int GetFileKey(Key* key) {
  const int err = ReadFileKey(key);
  if (err == ENOKEY) {
    LogLine("Ticket and key files can't be used without %s, which holds a key of %zu bytes\n",
            FileKeyPath().c_str(), Cipher::KeyLen);
  }
  return err;
}

std::string_view TakeWord(std::string_view* line) {
  line->remove_prefix(std::min(line->size(), line->find_first_not_of(" \t")));
  const std::string_view word = line->substr(0, line->find_first_of(" \t"));
  line->remove_prefix(word.size());
  return word;
}

// Answers the first word of the next line that isn't empty or a comment, or an
// empty text at the end. `rest` becomes what stands behind that word.
std::string_view NextEntry(std::string_view* text, std::string_view* rest) {
  while (!text->empty()) {
    *rest = TakeToken(text, '\n');
    const std::string_view word = TakeWord(rest);
    if (!word.empty() && word[0] != '#') return word;
  }
  return {};
}

int ReadEntry(std::string_view entry, size_t maxLen, const char* kind, const char* path,
              google::protobuf::MessageLite* message) {
  if (entry.size() > maxLen) {
    LogLine("TicketAndKey file %s line too big\n", path);
    return E2BIG;
  }
  std::string data;
  if (int err = DecodeDataFromKeyFile(StringRef(entry), &data)) {
    LogLine("Failed to parse (decode phase) the %s entry for file %s err %u\n", kind, path, err);
    return IsShortage(err) ? err : EBADF;
  }
  if (!message->ParseFromString(data)) {
    LogLine("Failed to parse (parse protobuf phase) the %s entry for file %s err %u\n", kind, path,
            0u);
    return EBADF;
  }
  return 0;
}

int AddTicket(const std::string& clusterName, std::string_view entry, const char* path,
              bool newClusterAdded, TicketAndKeyStore* store) {
  if (entry.empty()) {
    // A long word must be a ticket without its cluster's name. It is secret, so
    // it isn't logged.
    constexpr size_t MaxNameLen = 64;
    LogLine("TicketAndKey file %s parsing failed clusterName %s\n", path,
            clusterName.size() > MaxNameLen ? "null" : clusterName.c_str());
    return EINVAL;
  }
  TicketAndKey ticketAndKey;
  if (int err = ReadEntry(entry, MaxTicketEntryLen, "TicketAndKeyFile", path, &ticketAndKey)) {
    return err;
  }
  ServerKeyType keyType;
  if (GetTicketKeyType(StringRef(ticketAndKey.encryptedticket()), &keyType) != 0 ||
      !IsServerKeyType(keyType)) {
    LogLine("Failed to parse ticket in the TicketAndKeyFile entry for file %s\n", path);
    return EBADF;
  }
  // Servers accept the tickets of tools, too, so these are stored as tickets
  // for servers.
  if (keyType == KefsUtilKey) keyType = ServerKey;
  TicketAndKey known;
  if (newClusterAdded && store->GetTicketAndKeyForCluster(keyType, clusterName, &known) == 0) {
    return 0;
  }
  return store->SetTicketAndKey(keyType, clusterName, ticketAndKey);
}

int AddTickets(std::string_view text, const std::string& path, bool newClusterAdded,
               TicketAndKeyStore* store) {
  std::string_view rest;
  int firstErr = 0;
  for (;;) {
    const std::string clusterName(NextEntry(&text, &rest));
    if (clusterName.empty()) return firstErr;
    const std::string_view entry = TakeWord(&rest);
    const int err = AddTicket(clusterName, entry, path.c_str(), newClusterAdded, store);
    if (!firstErr || IsShortage(err)) firstErr = err;
    // Without the file key all other entries fail, too.
    if (Key fileKey; err && ReadFileKey(&fileKey)) return firstErr;
  }
}

}  // namespace

int EncodeDataForWritingToKeyFile(StringRef data, std::string* encoded) {
  Key key;
  if (int err = GetFileKey(&key)) return err;
  std::string encrypted;
  if (int err = Security::Encrypt(key, data, &encrypted)) return err;
  encoded->clear();
  constexpr bool lineBreaks = false;
  CryptoPP::StringSource(
      encrypted, true, new CryptoPP::Base64Encoder(new CryptoPP::StringSink(*encoded), lineBreaks));
  return 0;
}

int DecodeDataFromKeyFile(StringRef encoded, std::string* data) {
  Key key;
  if (int err = GetFileKey(&key)) return err;
  std::string encrypted;
  CryptoPP::StringSource(reinterpret_cast<const uint8_t*>(encoded.data_), encoded.size_, true,
                         new CryptoPP::Base64Decoder(new CryptoPP::StringSink(encrypted)));
  // The decoder skips characters that aren't Base64, so a wrong entry may leave
  // nothing.
  if (encrypted.empty() && encoded.size_ > 0) return EINVAL;
  return Security::Decrypt(key, StringRef(encrypted), data);
}

int ReadKeyFile(const std::string& path, int keyType, KeyStore* store) {
  File file;
  if (int err = ReadFile(path, false, &file)) return err;
  std::string_view text = file.text, rest;
  const std::string_view entry = NextEntry(&text, &rest);
  if (entry.empty()) return 0;
  Key key;
  if (int err = ReadEntry(entry, MaxKeyEntryLen, "KeyFile", path.c_str(), &key)) return err;
  if (!Cipher::IsUsable(key)) {
    LogLine("The key in file %s doesn't have %zu bytes\n", path.c_str(), Cipher::KeyLen);
    return EBADF;
  }
  store->SetKey(keyType, key);
  return 0;
}

int AddNewTickets(const std::string& path, TicketAndKeyStore* store) {
  File file;
  const int err = ReadFile(path, false, &file);
  return err ? err : AddTickets(file.text, path, true, store);
}

std::string UserTicketFile::DefaultLocation() const {
  if (const char* named = getenv("VORL_TICKETFILE_LOCATION")) return named;
  return sharedFolder_ + std::string("/vorlticket_") + std::to_string(geteuid());
}

int UserTicketFile::Choose(const std::string& path) {
  const LogAfterwards afterwards;
  std::lock_guard<std::mutex> hold(mtx_);
  File file;
  if (int err = ReadFile(path, false, &file)) return err;
  if (int err = AddTickets(file.text, path, false, store_)) return err;
  if (path != location_) lastRead_ = complainedOf_ = std::nullopt;
  location_ = path;
  mayBePlanted_ = false;
  CountAsReadLocked(file.version);
  return 0;
}

void UserTicketFile::Refresh() {
  const LogAfterwards afterwards;
  std::lock_guard<std::mutex> hold(mtx_);
  if (location_.empty()) {
    location_ = DefaultLocation();
    mayBePlanted_ = !getenv("VORL_TICKETFILE_LOCATION");
  }
  struct stat st = {};
  if (stat(location_.c_str(), &st) != 0 && errno == ENOENT) return;
  const FileVersion seen = VersionOf(st, st.st_size);
  if (seen == lastRead_) return;
  Key key;
  const bool hasKey = ReadFileKey(&key) == 0;
  if (!hasKey && seen == complainedOf_) return;

  File file = {{}, seen};
  int err = ReadFile(location_, mayBePlanted_, &file);
  // Somebody may still correct the file's mode or owner, or add the key for its
  // entries. The file's version stays the same then, so the next call has to
  // try again.
  const bool mayHeal = !hasKey || (err != 0 && err != E2BIG);
  if (err == 0) err = AddTickets(file.text, location_, false, store_);
  if (err == 0 || (!mayHeal && !IsShortage(err))) CountAsReadLocked(file.version);
  if (err == 0 || err == ENOENT || seen == complainedOf_) return;
  complainedOf_ = seen;
  LogLine("Failed to set ticket and key file %s, err %s (%u)\n", location_.c_str(), STRERROR(err),
          err);
}

void UserTicketFile::CountAsReadLocked(const FileVersion& version) {
  if (version != lastRead_) ++loads_;
  lastRead_ = version;
}

bool UserTicketFile::IsInUse() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return !location_.empty();
}

}  // namespace vorl::fs
