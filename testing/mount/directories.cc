// Listings.

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "requests.h"

namespace vorl::mount {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int EntriesOfReply = 1024;
constexpr uint32_t BytesOfReply = 512 << 10;  // for as many, even with long names

// An open directory. It keeps the server's last reply, for the kernel asks for only 4 to 32 KiB at
// a time.
struct Directory : Handle {
  using Handle::Handle;

  // Finds the entries behind `cookie`. There are none at the end of the directory.
  int Behind(const FuseFid* fid, uint64_t cookie, std::span<const ReadDirEntry>* next) {
    const auto last = std::find_if(reply.begin(), reply.end(),
                                   [&](const ReadDirEntry& e) { return e.offset == cookie; });
    const std::span<const ReadDirEntry> rest(last == reply.end() ? last : last + 1, reply.end());
    // A reply with fewer entries than there was room for has told the directory's end. Asked once
    // more, a server may list a file again that was replaced meanwhile. git fails if a branch comes
    // twice.
    const bool hasEnded = last != reply.end() && rest.empty() && reply.size() < EntriesOfReply;
    // A reply from before a change isn't used: an old size would make the kernel cut a file that
    // has grown.
    const bool isFresh = changes == Changes() && Clock::now() - fetched < std::chrono::seconds(1);
    if (hasEnded || (isFresh && !rest.empty())) {
      *next = rest;
      return 0;
    }
    changes = Changes();
    fetched = Clock::now();
    const auto room = std::make_unique_for_overwrite<ReadDirEntry[]>(EntriesOfReply);
    int count = EntriesOfReply, code;
    readdir_ll(fs, fid, false, false, false, &count, &code, cookie, true, room.get(), BytesOfReply);
    reply.assign(room.get(), room.get() + count);
    *next = reply;
    return code;
  }

  std::mutex mtx;  // guards all below, and is held while a server is asked
  std::vector<ReadDirEntry> reply;
  Clock::time_point fetched;
  uint64_t changes = 0;  // Changes() before the server was asked
};

std::mutex openMtx;
std::set<Directory*> openDirectories;  // guarded by openMtx

void Close(Directory* directory) {
  std::lock_guard hold(openMtx);
  openDirectories.erase(directory);
  delete directory;
}

FuseFid FidOfEntry(const ReadDirEntry& entry) {
  constexpr uint64_t Packed = uint64_t{1} << 63;
  const uint64_t number = entry.stbuf.st_ino;
  const uint64_t plain = number & Packed ? (number - Packed) >> 15 : number;
  return {static_cast<uint32_t>(plain >> 28), static_cast<uint32_t>(plain & 0x0FFF'FFFF),
          entry.uniq};
}

// Returns what the kernel is told of an entry. The entries "." and ".." get no id, because the
// kernel counts no look-up for them. ".dfs_attributes" and entries without a file type get none,
// either.
fuse_entry_param Introduce(const ReadDirEntry& entry, double nameIsValid) {
  const std::string_view name = entry.filename;
  if (name != "." && name != ".." && name != ".dfs_attributes" && (entry.stbuf.st_mode & S_IFMT)) {
    return Remember({FidOfEntry(entry), false, {}}, entry.stbuf, nameIsValid);
  }
  fuse_entry_param nameAlone = {};
  nameAlone.attr = entry.stbuf;
  return nameAlone;
}

int Open(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  Directory* const directory = new Directory(req);
  info->fh = NumberOf(directory);
  {
    std::lock_guard hold(openMtx);
    openDirectories.insert(directory);
  }
  if (fuse_reply_open(req, info) != 0) Close(directory);
  return 0;
}

int Read(fuse_req_t req, fuse_ino_t id, size_t size, off_t cookie, fuse_file_info* info) {
  Directory* const directory = HandleOf<Directory>(info);
  std::unique_lock lock(directory->mtx);
  std::span<const ReadDirEntry> next;
  if (const int code = directory->Behind(FidOf(id), cookie, &next)) {
    // The C library takes ENOENT for the end of a removed directory, and the program would notice
    // no failure.
    return code == ENOENT ? ESTALE : code;
  }

  std::vector<char> bytes(size);
  std::vector<fuse_ino_t> told;
  const double validity = ValidityOfNames(*FidOf(id));
  size_t used = 0;
  for (const ReadDirEntry& entry : next) {
    const size_t length = fuse_add_direntry_plus(req, nullptr, 0, entry.filename, nullptr, 0);
    if (length > size - used) break;
    const fuse_entry_param file = Introduce(entry, validity);
    if (file.ino) told.push_back(file.ino);
    used += fuse_add_direntry_plus(req, &bytes[used], length, entry.filename, &file, entry.offset);
  }
  lock.unlock();  // the directory's release may follow the reply at once
  if (fuse_reply_buf(req, bytes.data(), used) == 0) return 0;
  for (const fuse_ino_t unheard : told) Forget(unheard, 1);
  return 0;
}

int Release(fuse_req_t req, fuse_ino_t, fuse_file_info* info) {
  Close(HandleOf<Directory>(info));
  return Reply(req, 0);
}

}  // namespace

void CloseAllDirectories() {
  while (!openDirectories.empty()) Close(*openDirectories.begin());
}

void ServeDirectories(fuse_lowlevel_ops* operations) {
  operations->opendir = Serve<Open>;
  operations->readdirplus = Serve<Read, As::Opener>;
  operations->releasedir = Serve<Release, As::Opener>;
}

}  // namespace vorl::mount
