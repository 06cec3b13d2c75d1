// Takes the same steps on a mount whose cluster fails and on a local folder, and compares the
// results.

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <array>
#include <filesystem>
#include <mutex>
#include <optional>
#include <random>
#include <vector>

#include "bench/standin_process.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"
#include "testing/mount/mount_testing.h"

namespace vorl::mount {
namespace {

using namespace fs;
using Random = std::mt19937;
using standin::Cluster;

constexpr int Servers = 3, Threads = 4, StepsInARound = 12;
constexpr size_t K = 1024, ChunkSize = 128 * K, MaxSize = 700 * K;

// Two values: the mount's, then the local folder's.
template <class T>
using Both = std::array<T, 2>;

// A name, and the file that was opened by that name.
struct Slot {
  std::mutex mtx;  // held through a step
  Both<std::string> path;
  Both<int> file = {-1, -1};
};

class Model : public testing::Test {
 protected:
  Model() {
    containers_ = standin_.Run([](Cluster& cluster) {
      cluster.files().MakeDir("/model/0", {.chunkSize = ChunkSize});
      cluster.files().MakeDir("/model/1", {.chunkSize = ChunkSize, .compressor = FCT_LZ4});
      return std::array{Cluster::RootContainer, cluster.AddContainer({1, 2, 0}),
                        cluster.AddContainer({2, 0, 1})};
    });
    mount_.emplace();
    roots_ = {mount_->path() + "/model", scratch + "/local"};
    for (size_t i = 0; i < slots_.size(); ++i) {
      const std::string dir = "/" + std::to_string(i % 2), name = dir + "/" + std::to_string(i);
      std::filesystem::create_directories(roots_[1] + dir);
      slots_[i].path = {roots_[0] + name, roots_[1] + name};
    }
  }

  // Runs `act` on both sides and compares the results: a count, or -1 with errno.
  static void Alike(const Slot& slot, const char* what, const std::function<int64_t(int)>& act) {
    Both<int64_t> result;
    for (const int side : {0, 1}) {
      if ((result[side] = act(side)) < 0) result[side] = -errno;
    }
    EXPECT_EQ(result[0], result[1]) << what << " " << slot.path[0];
    standin::Soak::Checked();
  }

  static void Close(Slot* slot) {
    if (slot->file[1] < 0) return;
    Alike(*slot, "close", [&](int side) { return close(std::exchange(slot->file[side], -1)); });
  }

  static size_t NearABorder(Random& random) {
    const size_t units[] = {1, 4 * K, 64 * K, ChunkSize};
    const size_t unit = units[random() % 4], border = random() % MaxSize / unit * unit;
    return random() % 2 ? border : border - std::min<size_t>(border, random() % 50);
  }

  static std::string Bytes(Random& random) {
    const size_t longest[] = {100, 10 * K, 70 * K, 200 * K};
    std::string bytes(1 + random() % longest[random() % 4], 0);
    const unsigned variety = random() % 2 ? 256 : 2;
    for (char& byte : bytes) byte = 1 + random() % variety;
    return bytes;
  }

  static int64_t SizeOf(int file) {
    struct stat attr;
    return fstat(file, &attr) ? -1 : attr.st_size;
  }

  static void Compare(const Slot& slot, size_t offset, size_t length) {
    // Makes the kernel ask the mount again, and not answer from its own pages.
    posix_fadvise(slot.file[0], 0, 0, POSIX_FADV_DONTNEED);
    Both<std::string> bytes = {std::string(length, 0), std::string(length, 0)};
    Alike(slot, "read", [&](int s) { return pread(slot.file[s], &bytes[s][0], length, offset); });
    EXPECT_TRUE(bytes[0] == bytes[1]) << slot.path[0] << ": " << length << " at " << offset;
  }

  static int WriteMapped(int file, size_t offset, std::string_view bytes) {
    const size_t size = SizeOf(file);
    if (offset >= size) return 0;
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) return -1;
    bytes.copy(static_cast<char*>(memory) + offset, size - offset);
    return munmap(memory, size);
  }

  static int64_t Append(const std::string& path, std::string_view bytes) {
    const int file = open(path.c_str(), O_WRONLY | O_APPEND);
    if (file < 0) return -1;
    const int64_t written = write(file, bytes.data(), bytes.size());
    return close(file) ? -1 : written;
  }

  void Step(Random& random, bool changesNames) {
    Slot& slot = slots_[random() % slots_.size()];
    const std::lock_guard hold(slot.mtx);
    const Both<int>& file = slot.file;
    if (file[1] < 0) {
      const int create = changesNames ? O_CREAT : 0;
      const int flags =
          O_RDWR | create | (random() % 8 ? 0 : O_TRUNC) | (random() % 8 ? 0 : O_SYNC);
      Alike(slot, "open", [&](int s) {
        return std::min(slot.file[s] = open(slot.path[s].c_str(), flags, 0644), 0);
      });
    }
    if (file[1] < 0) return;
    const size_t at = NearABorder(random);
    const std::string bytes = Bytes(random);
    const int what = random() % (changesNames ? 100 : 85);
    if (what < 25) {
      Alike(slot, "write", [&](int s) { return pwrite(file[s], bytes.data(), bytes.size(), at); });
    } else if (what < 35) {
      Alike(slot, "append", [&](int s) { return Append(slot.path[s], bytes); });
    } else if (what < 45) {
      Alike(slot, "map", [&](int s) { return WriteMapped(file[s], at, bytes); });
    } else if (what < 70) {
      Compare(slot, at, bytes.size());
    } else if (what < 75) {
      Alike(slot, "ftruncate", [&](int s) { return ftruncate(file[s], at); });
    } else if (what < 80) {
      Alike(slot, "truncate", [&](int s) { return truncate(slot.path[s].c_str(), at); });
    } else if (what < 85) {
      Names(roots_[0]);  // a listing tells the kernel of every size
    } else if (what < 89) {
      Alike(slot, "unlink", [&](int s) { return unlink(slot.path[s].c_str()); });
    } else if (what < 94) {
      return Move(&slot, &slots_[random() % slots_.size()]);
    } else {
      return Close(&slot);
    }
    Alike(slot, "size", [&](int s) { return SizeOf(file[s]); });
  }

  static void Move(Slot* from, Slot* to) {
    if (from == to || !to->mtx.try_lock()) return;
    const std::lock_guard hold(to->mtx, std::adopt_lock);
    Close(to);
    Alike(*from, "rename",
          [&](int s) { return rename(from->path[s].c_str(), to->path[s].c_str()); });
    Alike(*from, "size", [&](int s) { return SizeOf(from->file[s]); });
    // `from` has the file open that has the name of `to` now. Threads that lock only `to` may
    // change this file from here on.
    Close(from);
  }

  static std::vector<std::string> Names(const std::string& root) {
    std::vector<std::string> names;
    for (const char* dir : {"/0", "/1"}) {
      for (const auto& entry : std::filesystem::directory_iterator(root + dir)) {
        names.push_back(entry.path().string().substr(root.size()));
      }
    }
    std::sort(names.begin(), names.end());
    return names;
  }

  void Disturb(unsigned seed, bool losesAReply) {
    standin_.Run([seed, losesAReply, moved = containers_[seed % 3]](Cluster& cluster) {
      Random random(seed);
      const int any[] = {FileWriteMCProc, FileReadMCProc, GetattrProc,     SetattrSUProc,
                         ReaddirProc,     GetFidMapProc,  AllocateFidProc, PathWalkPlusProc};
      for (int i = 0; i < Servers; ++i) {
        standin::Node& server = cluster.server(i);
        server.Inject(FileServerProgramId, any[random() % std::size(any)],
                      {.times = 3, .delayMillis = static_cast<int>(1 + random() % 20)});
      }
      if (losesAReply) {
        cluster.server(random() % Servers)
            .Inject(FileServerProgramId, any[random() % 2], {.loseReply = true, .hangUp = true});
      }
      const int first = random() % Servers;
      cluster.PlaceContainer(moved, {first, (first + 1) % Servers, (first + 2) % Servers});
      return 0;
    });
  }

  // With `losesAReply`, a server closes a connection in place of a reply, and all other replies
  // that are under way on this connection are lost, too. The mount sends their requests again. A
  // second rename or unlink rightly fails, so such a round has none.
  void Round(Random& random, bool losesAReply) {
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads; ++i) {
      threads.emplace_back([this, losesAReply, own = Random(random())]() mutable {
        for (int step = 0; step < StepsInARound; ++step) Step(own, !losesAReply);
      });
    }
    Disturb(random(), losesAReply);
    for (std::thread& thread : threads) thread.join();
    standin_.Run([](Cluster& cluster) {
      for (int i = 0; i < Servers; ++i) cluster.server(i).Heal();
      return 0;
    });
  }

  void CompareAll() {
    for (Slot& slot : slots_) {
      Close(&slot);
      Alike(slot, "open", [&](int s) {
        return std::min(slot.file[s] = open(slot.path[s].c_str(), O_RDONLY), 0);
      });
      if (slot.file[1] < 0) continue;
      Alike(slot, "size", [&](int s) { return SizeOf(slot.file[s]); });
      Compare(slot, 0, SizeOf(slot.file[1]) + 1);
      Close(&slot);
    }
  }

  // The cluster has a process of its own: a thread that unmaps a file waits for the mount's daemon,
  // and meanwhile no thread of the same process can get memory.
  bench::StandinProcess standin_{{.servers = Servers}};
  std::array<int, 3> containers_;
  std::optional<Mount> mount_;
  Both<std::string> roots_;
  std::array<Slot, 6> slots_;
};

TEST_F(Model, ContentsAndSizesAgree) {
  Random random(standin::SoakSeed());
  bool losesAReply = true;
  for (standin::Soak soak(12); !HasFailure() && soak.Next();) Round(random, losesAReply ^= true);
  CompareAll();
  ASSERT_EQ(mount_->Stop(), 0);

  mount_.emplace();
  EXPECT_EQ(Names(roots_[0]), Names(roots_[1]));
  CompareAll();
  EXPECT_EQ(mount_->Stop(), 0);
}

}  // namespace
}  // namespace vorl::mount

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  return vorl::mount::RunApart(270 + vorl::fs::standin::SoakFaults(0),
                               [] { return RUN_ALL_TESTS(); });
}
