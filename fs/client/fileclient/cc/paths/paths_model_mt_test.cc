// Threads of one program that rename, make, list and look up the same directories. When they rest,
// every path in the cache has to lead where it leads on the servers.

#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/paths/api_support.h"
#include "fs/client/fileclient/cc/paths/inode_plus.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

class PathsModel : public ClientTest {
 protected:
  static constexpr int Threads = 6, Steps = 4, MostNames = 4;

  static void AddPaths(std::string dir, int names, std::vector<std::string>* paths) {
    if (names == 0) return;
    for (const char* name : {"/a", "/b", "/c"}) {
      AddPaths(paths->emplace_back(dir + name), names - 1, paths);
    }
  }

  // An operation may fail with any code, for other threads change the same names.
  void Step(std::minstd_rand* random) {
    const auto anyPath = [&] {
      std::string path;
      do path += std::string("/") + char('a' + (*random)() % 3);
      while ((*random)() % 3 != 0 && path.size() < 2 * (MostNames - 1));
      return path;
    };
    ClusterClient* const client = client_.get();
    const std::string path = anyPath();
    const char* const name = path.c_str();
    int count = 0, err = 0;
    switch ((*random)() % 12) {
      case 0:
        remove(client, name, /*recursive=*/true);
        break;
      case 1:
      case 2:
        rename(client, name, anyPath().c_str());
        break;
      case 3:
        mkdirs(client, name, 0, 0755, true, 0, nullptr);
        break;
      case 4:
      case 5:
        create(client, name, 0, 0644, false, 0, 0, &err);
        break;
      case 6:
      case 7:
        open(client, name, &err);
        break;
      case 8:
      case 9:
        lookupattr(client, name, false);
        break;
      default:
        freeFileInfo(readdirplus(client, name, false, false, false, &count, &err), count);
    }
  }

  void Compare() {
    const standin::FileTree& files = cluster_.files();
    for (const std::string& path : paths_) {
      Fid cached;
      if (!client_->fidCache_->GetFidFromCache(path, &cached)) continue;
      standin::Soak::Checked();
      EXPECT_TRUE(files.Exists(path) && Fid(files.FidOf(path)) == cached) << path;
    }
  }

  std::vector<std::string> paths_;
};

TEST_F(PathsModel, NoCachedPathLeadsElsewhere) {
  AddPaths("", MostNames, &paths_);
  std::minstd_rand random(standin::SoakSeed());
  for (standin::Soak soak(400); !HasFailure() && soak.Next();) {
    for (const char* top : {"/a", "/b", "/c"}) {
      if (cluster_.files().Exists(top)) cluster_.files().Remove(top);
    }
    for (int i = 0; i < 5; ++i) cluster_.files().MakeDir(paths_[random() % paths_.size()]);
    const char* const all = "";
    client_->fidCache_->PurgeFidCacheEntries(1, &all);
    // Delay some replies, so that later ones overtake them.
    for (const int procedure : {PathWalkPlusProc, ReaddirProc, CreateProc, MkdirSUProc}) {
      Inject(procedure, {.times = 3, .delayMillis = static_cast<int>(random() % 3)});
    }
    std::vector<std::jthread> threads;
    for (int i = 0; i < Threads; ++i) {
      threads.emplace_back([this, own = std::minstd_rand(random())]() mutable {
        for (int step = 0; step < Steps; ++step) Step(&own);
      });
    }
    threads.clear();
    Compare();
  }
}

}  // namespace
}  // namespace vorl::fs
