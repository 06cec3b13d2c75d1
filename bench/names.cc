// Looking up, creating, listing and removing. "Bare" is SendRequest with the same
// messages, to the same server.

#include <malloc.h>
#include <sys/stat.h>

#include <filesystem>
#include <string>
#include <vector>

#include "bench/crew.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_thr.h"

using namespace vorl::fs;
using namespace vorl::bench;
using standin::Cluster;

namespace {

constexpr int Threads = 8;

// With a file's name behind it, this path has five components.
constexpr char Big[] = "/data/project/month/day";
std::string FileName(int number) {
  return "part-" + std::to_string(number);
}
std::string BigPath(int number) {
  return Big + ("/" + FileName(number));
}

// The constructor fills Big with files_ files, connects one client and finds the server for bare
// requests. The measurements share that client and so its cache. Walks, Listings and Unlinks purge
// it before they count, because earlier measurements have left paths in it.
class Names {
 public:
  Names(Table* table, StandinProcess* standin)
      : table_(*table),
        standin_(*standin),
        files_(table->instant() ? 500 : 100'000),
        big_(standin
                 ->Run([files = files_](Cluster& cluster) {
                   for (int i = 0; i < files; ++i) cluster.files().MakeFile(BigPath(i));
                   return Fid(cluster.files().FidOf(Big));
                 })
                 .ToMsg()),
        client_(standin->Connect()) {
    int serverId, err;
    server_ = client_->cidCache_.GetBinding(big_.cid(), true, &serverId, &err);
    Must(server_ && client_->AddCredentials(&creds_) == 0, "no server");
    for (int i = 0; i < files_; ++i) paths_.push_back(BigPath(i));
  }

  void CachedLookups();
  void Walks();
  void Creates();
  void Listings();
  void Unlinks();
  void Mkdirs();
  void Memory();

 private:
  void Lookup(const std::string& path) {
    FidMsg fid;
    ClientFileAttr attr;
    Must(client_->LookupFid(path.c_str(), &fid, true, {.fattr = &attr}) == 0, "a lookup failed");
  }
  void Purge(const char* path) { client_->fidCache_->PurgeFidCacheEntries(1, &path); }
  FidMsg MakeDirs(const std::string& path) {
    FidMsg dir;
    Must(client_->TraverseAndCreateDirs(path.c_str(), nullptr, {.mode = 0755}, &dir) == 0,
         "no directory");
    return dir;
  }
  // Closes the new inode at once, so no open file stays behind and a timed create includes the
  // close.
  void Create(const FidMsg& dir, const std::string& name, const char* path) {
    ClientFileAttr wanted, got;
    wanted.mode = 0644;
    int err;
    Inode* const inode = client_->Create(&dir, name.c_str(), &wanted, path, &err, &got);
    Must(err == 0 && client_->Close(inode, true) == 0, "a create failed");
  }
  void List() {
    std::vector<ClientFileAttr> records;
    Must(client_->Readdir(&big_, Big, &records) == 0 && std::ssize(records) == files_,
         "a listing failed");
  }
  template <class Reply>
  void Bare(int procedure, const google::protobuf::MessageLite& request, Reply* reply) {
    // A request can fail in two ways: the call returns non-zero, or it succeeds and the reply
    // carries a bad status. Both are checked, so a refused request can't count as a fast one.
    Must(RpcThr::SendRequest(server_, FileServerProgramId, procedure, &request, reply) == 0 &&
             reply->status() == 0,
         "a bare request failed");
  }

  Table& table_;
  StandinProcess& standin_;
  // Must stay declared before big_: members are initialised in this order, and the initialiser of
  // big_ captures files_.
  const int files_;
  const FidMsg big_;
  const std::unique_ptr<ClusterClient> client_;
  RpcBinding* server_;
  CredentialsMsg creds_;
  std::vector<std::string> paths_;
};

void Names::CachedLookups() {
  // Paths for each thread. The threads use 8 * 16 = 128 paths in all, which fits even in the 500
  // files of an instant run.
  constexpr int Each = 16;
  const int rounds = table_.instant() ? 1 : 2000;
  char root[] = "/dev/shm/vorl-bench-XXXXXX";
  Must(mkdtemp(root), "no tmpfs");
  // These paths have five components, too.
  std::vector<std::string> local;
  std::filesystem::create_directory(root + std::string("/day"));
  for (int i = 0; i < Threads * Each; ++i) {
    local.push_back(root + ("/day/" + FileName(i)));
    Must(mknod(local.back().c_str(), S_IFREG | 0644, 0) == 0, "no file on tmpfs");
  }
  const auto ours = [&](int thread) {
    // Thread 2, for example, goes round paths 32 to 47, so no two threads ask for the same path.
    // All but its first 16 lookups repeat one.
    for (int i = 0; i < rounds * Each; ++i) Lookup(paths_[thread * Each + i % Each]);
  };
  const auto theirs = [&](int thread) {
    struct stat found;
    for (int i = 0; i < rounds * Each; ++i)
      Keep(stat(local[thread * Each + i % Each].c_str(), &found));
  };
  table_.Row(
      "cached lookup : stat on tmpfs", "M/s", rounds * Each / 1e6, [&] { ours(0); },
      [&] { theirs(0); });
  Crew crew(Threads);
  table_.Row(
      "the same, 8 threads", "M/s", Threads * rounds * Each / 1e6, [&] { crew.Do(ours); },
      [&] { crew.Do(theirs); });
  std::filesystem::remove_all(root);
}

void Names::Walks() {
  PathWalkPlusRequest request;
  client_->GetRootFid(request.mutable_parent());
  *request.mutable_creds() = creds_;
  // The empty fifth name only holds a place: set_pathcomponents(4, ...) replaces it before each
  // bare request.
  for (const char* name : {"data", "project", "month", "day", ""}) request.add_pathcomponents(name);
  // There are more files than the cache has room for.
  Purge("");
  // Both sides advance this counter, so neither walks to the file the other has just visited.
  int walks = 0;
  const int before = standin_.Calls(PathWalkPlusProc) + standin_.Calls(GetattrProc);
  table_.Row(
      "walk of five names : bare", "k/s", 1e-3, [&] { Lookup(paths_[walks++ % files_]); },
      [&] {
        request.set_pathcomponents(4, FileName(walks++ % files_));
        PathWalkPlusResponse reply;
        Bare(PathWalkPlusProc, request, &reply);
      });
  const int calls = standin_.Calls(PathWalkPlusProc) + standin_.Calls(GetattrProc) - before;
  // Covers both sides, and Getattr calls too. If 100 lookups took two calls each and 100 bare
  // walks one each, this would print 200 / 300 = 0.67.
  table_.Print("walks for each call", "", 1.0 * walks / calls, 1);
}

void Names::Creates() {
  const FidMsg dir = MakeDirs("/new");
  CreateRequest request;
  *request.mutable_parent() = dir;
  request.set_needrespattrs(true);
  SetattrMsg* const sattr = request.mutable_sattr();
  client_->AddCredentials(request.mutable_creds(), nullptr, sattr);
  sattr->set_mode(0644);
  SetMillis(1'700'000'000'123, sattr->mutable_mtime());
  *sattr->mutable_atime() = sattr->mtime();
  // Shared by both sides, which create in the same directory, so no name comes twice.
  int made = 0;
  table_.Row(
      "create with close : bare", "k/s", 1e-3,
      [&] {
        const std::string name = FileName(made++);
        Create(dir, name, ("/new/" + name).c_str());
      },
      [&] {
        request.set_name(FileName(made++));
        CreateResponse reply;
        Bare(CreateProc, request, &reply);
      });
}

void Names::Listings() {
  table_.Row(
      "listing with attributes : bare", "M/s", files_ / 1e6, [&] { List(); },
      [&] {
        ReaddirRequest request;
        *request.mutable_parent() = big_;
        *request.mutable_creds() = creds_;
        request.set_needrespattrschild(true);
        request.set_needrespattrsparent(true);
        request.set_dircount(16384);
        ReaddirResponse reply;
        // The byte budget grows from 64 KiB to 256 KiB and then stays at 1 MiB. Each further
        // request carries the cookie of the last entry received, so that the listing goes on from
        // there until a reply says eod.
        for (uint32_t budget = 65536; !reply.eod(); budget = std::min(4 * budget, 1u << 20)) {
          request.set_bytecount(budget);
          Bare(ReaddirProc, request, &reply);
          if (!reply.eod()) request.set_cookie(reply.ent().rbegin()->cookie());
        }
      });
  Purge("");
  List();
  const int before = standin_.Calls(PathWalkPlusProc);
  // No more than the 500 files of an instant run, so paths_[i] stays in range.
  constexpr int Lookups = 500;
  for (int i = 0; i < Lookups; ++i) Lookup(paths_[i]);
  // Each walk counted since the listing is a lookup that the cache couldn't answer: three walks
  // would print 497.
  table_.Print("listed paths found without a walk", "",
               Lookups - (standin_.Calls(PathWalkPlusProc) - before), Lookups);
}

void Names::Unlinks() {
  const int count = table_.instant() ? 5 : 1000;
  const FidMsg dir = MakeDirs("/doomed");
  double best[2] = {};
  // Even rounds run after a listing, odd ones after a purge, so each state gets 7 of the 14
  // rounds. Creating the files and preparing the cache come before the clock starts.
  for (int round = 0; round < (table_.instant() ? 2 : 14); ++round) {
    const bool full = round % 2 == 0;
    for (int i = 0; i < count; ++i) Create(dir, FileName(i), nullptr);
    full ? List() : Purge("");
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < count; ++i) {
      const std::string name = FileName(i);
      Must(client_->Unlink(&dir, name.c_str()) == 0, "an unlink failed");
      Purge(("/doomed/" + name).c_str());
    }
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    // Keeps the best round of each state, with index 1 for the full cache. 1000 unlinks in 0.5 s
    // give 2 k/s.
    best[full] = std::max(best[full], count / took.count() / 1e3);
  }
  table_.Print("unlink with purge, cache full : empty", "k/s", best[true], best[false]);
}

void Names::Mkdirs() {
  const auto calls = [&] {
    int sum = 0;
    for (const int procedure : {PathWalkPlusProc, GetattrProc, MkdirSUProc, MkdirProc}) {
      sum += standin_.Calls(procedure);
    }
    return sum;
  };
  const int before = calls();
  MakeDirs("/data/1/2/3/4/5/6/7");
  // Big lies in /data, so /data exists and exactly 7 directories are missing. The figure 7 / 8
  // stands for one call for each of them and one more.
  table_.Print("7 missing directories, made for each call", "", 7.0 / (calls() - before), 7.0 / 8);
}

void Names::Memory() {
  // Bytes in use on the heap plus those in blocks that malloc has mapped separately; without the
  // second part, large blocks would be missed.
  const auto held = [] { return double(mallinfo2().uordblks + mallinfo2().hblkhd); };
  const int count = table_.instant() ? 1000 : 1'000'000;
  const double before = held();
  // Connected after the first reading and still alive at the second, so the difference includes
  // its cache.
  const auto client = standin_.Connect();
  Crew(Threads).Do([&](int thread) {
    // With 100,000 files, index 250,003 becomes part-50003 with two extra slashes in front. So a
    // million indices give a million different keys.
    for (int i = thread; i < count; i += Threads) {
      // With more slashes in front, a path is another key of the cache.
      const std::string path = std::string(i / files_, '/') + paths_[i % files_];
      FidMsg fid;
      Must(client->LookupFid(path.c_str(), &fid, true) == 0, "a lookup failed");
    }
  });
  table_.Print("clients of a million paths in 32 MiB", "", (32 << 20) / (held() - before), 1);
}

}  // namespace

int main(int argc, char** argv) {
  // Declared before `names` and so destroyed after it: the client goes away while this object
  // still exists.
  StandinProcess standin({.servers = 1});
  Table table(argc, argv, "names");
  Names names(&table, &standin);
  names.CachedLookups();
  names.Walks();
  names.Creates();
  names.Listings();
  names.Unlinks();
  names.Mkdirs();
  names.Memory();
}
