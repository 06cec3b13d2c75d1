// copy [FILE]
//
// Copies FILE into a cluster and back, and compares the two. Half-way the master of the chunk that
// is being written dies. Without FILE the program makes up some bytes.

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "examples/connect.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/common/errors.h"
#include "testing/cluster/cluster.h"

using namespace vorl::fs;

namespace {

constexpr size_t AtATime = 1 << 20;
constexpr int Servers = 3;

std::string Load(const char* path) {
  std::ifstream file(path, std::ios::binary);
  // errno has to be read right after the failed open, before another call can change it.
  Must(file ? 0 : errno, "open that file");
  return {std::istreambuf_iterator<char>(file), {}};
}

// `size` must be a multiple of 8, as the vector holds whole words and the string takes `size`
// bytes from it. The generator has its default seed, so each run gets the same bytes.
std::string MakeUp(size_t size) {
  std::vector<uint64_t> words(size / sizeof(uint64_t));
  std::generate(words.begin(), words.end(), std::mt19937_64());
  return {reinterpret_cast<const char*>(words.data()), size};
}

template <class Work>
void Timed(const char* what, size_t bytes, Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  printf("  %-28s %6.1f MB at %5.0f MB/s\n", what, bytes / 1e6, bytes / 1e6 / took.count());
}

// Returns before the servers have all the bytes. Close() waits for them.
void Write(ClusterClient* client, Inode* file, std::string& bytes, size_t from, size_t to) {
  for (size_t at = from; at < to; at += AtATime) {
    const iovec iov = {&bytes[at], std::min(AtATime, to - at)};
    // A negative result is an error code with its sign changed: -5 ends the program with error 5,
    // while 0 or more becomes 0 and passes.
    Must(std::max(0, -client->WriteBuffered(file, at, iov.iov_len, 1, &iov)), "write");
  }
}

// ReadRPC() needs one iovec for each page of the file that it reads.
void ReadAll(ClusterClient* client, Inode* file, std::string* bytes) {
  size_t at = 0;
  for (bool eof = false; !eof && at < bytes->size();) {
    const size_t length = std::min(AtATime, bytes->size() - at);
    std::vector<iovec> pages;
    for (size_t k = 0; k < PagesTouched(at, length); k++) {
      // Page k of this piece goes k * BlockSize behind the piece's start, which needs `at` to lie
      // on a page boundary. ShareOfPage() gives the length, as the last page may be needed in
      // part.
      pages.push_back({&(*bytes)[at + k * BlockSize], ShareOfPage(at, length, k)});
    }
    uint64_t localBytes;
    const int64_t count = client->ReadRPC(file, at, length, 0, pages.size(), pages.data(), &eof,
                                          nullptr, &localBytes);
    Must(std::max<int64_t>(0, -count), "read");
    at += count;
  }
  // Cuts the string to what was read, so that comparing it with the original also compares the
  // lengths.
  bytes->resize(at);
}

void KillMasterAt(standin::Cluster* cluster, const char* path, uint64_t offset) {
  const int cid = cluster->files().FidAt(path, offset).cid();
  for (int server = 0; server < Servers; server++) {
    if (!cluster->IsMaster(cid, server)) continue;
    printf("  Server %d dies, the master of the chunk that is being written.\n", server);
    return cluster->KillServer(server);
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::string original = argc > 1 ? Load(argv[1]) : MakeUp(120 << 20);
  const size_t size = original.size();
  standin::Cluster cluster({.servers = Servers});
  cluster.AddContainer({1, 2, 0});
  cluster.AddContainer({2, 0, 1});
  // The cluster has to run before this. As the client is declared later, it is also destroyed
  // before the cluster.
  const auto client = Connect();

  FidMsg root;
  client->GetRootFid(&root);
  ClientFileAttr wanted, attr;
  wanted.mode = 0644;
  wanted.mask = ChunkSizeBit;
  wanted.chunkSize = 16 << 20;
  int err = 0;
  Inode* file = client->Create(&root, "copy", &wanted, "/copy", &err, &attr);
  Must(err, "create /copy");
  Timed("into the cluster", size, [&] {
    Write(client.get(), file, original, 0, size / 2);
    // With the made-up 120 MiB this is at 60 MiB, inside the fourth chunk, which spans 48 to 64
    // MiB: 12 MiB of it are handed over before the server dies and 4 after.
    KillMasterAt(&cluster, "/copy", size / 2);
    Write(client.get(), file, original, size / 2, size);
    // Belongs to the timed work: without it the rate would leave out bytes that are still on their
    // way.
    Must(client->Close(file, /*flush=*/true), "close");
  });

  file = client->Open("/copy", &err, true, nullptr);
  Must(err, "open /copy");
  // One byte more than the file should have, so that a longer file shows up as different instead
  // of being cut to fit.
  std::string copy(size + 1, 0);
  Timed("and back", size, [&] { ReadAll(client.get(), file, &copy); });
  client->Close(file, false);

  printf("  %s\n", copy == original ? "identical" : "DIFFERENT");
  return copy == original ? 0 : 1;
}
