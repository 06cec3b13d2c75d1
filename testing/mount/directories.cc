// Listings.

#include <algorithm>
#include <chrono>
#include <iterator>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "requests.h"

namespace vorl::mount {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int EntriesOfReply = 1024;
constexpr uint32_t BytesOfReply = 512 << 10;  // for as many, even with long names

// Takes names faster than a plain set does, and gives all its memory back in the end.
struct Names {
  std::pmr::monotonic_buffer_resource room;
  std::pmr::unordered_set<std::pmr::string> names{&room};
};

// An open directory. It keeps the server's last reply, for the kernel asks for only 4 to 32 KiB at
// a time.
struct Directory : Handle {
  using Handle::Handle;

  // Finds the entries behind `cookie`, of which the kernel takes `size` bytes now. There are none
  // at the end of the directory.
  int Behind(const FuseFid* fid, uint64_t cookie, size_t size,
             std::span<const ReadDirEntry>* next) {
    const auto last = std::find_if(reply.begin(), reply.end(),
                                   [&](const ReadDirEntry& e) { return e.offset == cookie; });
    // A reply from before a change isn't used: an old size would make the kernel cut a file that
    // has grown.
    const bool isFresh = changes == Changes() && Clock::now() - fetched < std::chrono::seconds(1);
    if (last == reply.end()) {  // the program begins, or has gone back
      reply.clear();
      told.emplace();
      most = EntriesOfReply;
    } else {
      *next = {last + 1, reply.end()};
      if (next->empty() ? hasEnded : isFresh) return 0;
      for (auto e = reply.begin(); e <= last; ++e) told->names.emplace(e->filename);
      reply = {*last};
      // While programs here change files, most of a long reply goes unused. So ask for a quarter
      // less after each change, down to what the kernel takes now. Each entry takes 160 bytes or
      // more.
      const int least = size / 160;
      most = std::min(isFresh ? 4 * most : std::max(most - most / 4, least), EntriesOfReply);
    }
    const size_t known = reply.size();  // 1 if there is a `last`, for the program may ask once more
    hasEnded = false;
    changes = Changes();
    const auto room = std::make_unique_for_overwrite<ReadDirEntry[]>(EntriesOfReply);
    while (reply.size() == known && !hasEnded) {  // without any entry, this would be the end
      int count = most, code;
      readdir_ll(fs, fid, false, false, false, &count, &code, cookie, true, room.get(),
                 BytesOfReply);
      if (code) return code;
      std::copy_if(room.get(), room.get() + count, std::back_inserter(reply),
                   [&](const ReadDirEntry& e) { return !told->names.contains(e.filename); });
      if (count > 0) cookie = room[count - 1].offset;
      hasEnded = count < most;
      if (reply.size() == known) most = EntriesOfReply;  // others may replace files all the time
    }
    fetched = Clock::now();
    *next = std::span(reply).subspan(known);
    return 0;
  }

  std::mutex mtx;  // guards all below, and is held while a server is asked
  std::vector<ReadDirEntry> reply;
  int most = 0;           // how many entries the reply could have
  bool hasEnded = false;  // whether nothing follows it
  // The names before the reply. If such a file is replaced, a server may list it again at the end.
  // git fails if a branch comes twice.
  std::optional<Names> told;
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
  if (const int code = directory->Behind(FidOf(id), cookie, size, &next)) {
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
