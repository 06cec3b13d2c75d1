// The native methods for files, called from Java, beside the calls of ClusterClient that they make,
// made from C++ on the same stand-in. JavaFiles.java is Java's side.

#include <random>
#include <string>
#include <vector>

#include "bench/crew.h"
#include "bench/java_process.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/proto/fileserver.pb.h"

using namespace vorl::fs;
using namespace vorl::bench;
using standin::Cluster;

namespace {

// A multiple of WritePages equals ReadPages, so the groups of 16 pages that Write() takes from
// iov_ start at 0, 16, 32 or 48 and never run past its end.
constexpr int WritePages = 16, ReadPages = 64;  // in one call
constexpr char Big[] = "/data/project/month/day";

std::string BigPath(int number) {
  return Big + ("/part-" + std::to_string(number));
}

class JavaFiles {
 public:
  // The files for the lookups and the listing are made straight in the cluster, before any row is
  // measured. Their paths are also built here once, so the timed loop in Lookups() only indexes
  // paths_ and doesn't pay for making strings.
  JavaFiles(Table* table, StandinProcess* standin)
      : table_(*table),
        standin_(*standin),
        pages_(table->instant() ? ReadPages : (256 << 20) / BlockSize),
        files_(table->instant() ? 500 : 100'000),
        client_(standin->Connect()) {
    standin->Run([files = files_](Cluster& cluster) {
      for (int i = 0; i < files; ++i) cluster.files().MakeFile(BigPath(i));
      return true;
    });
    for (int i = 0; i < files_; ++i) paths_.push_back(BigPath(i));
    // These pages serve as the buffers of every write and read made from C++. A read always fills
    // them from the first one, so no call may ask for more than ReadPages.
    Must(shmem.AllocIov(iov_, ReadPages), "no shared pages");
  }

  void Bytes();
  void Lookups(int threads);
  void Listing();

 private:
  // Sends one line of four words, such as "write /bytes 64 0"; `second` goes along as 0 for work
  // that needs one number. Ask() returns only when Java has answered, so timing this call times
  // the whole piece of work.
  void Java(const char* work, const char* path, int first, int second = 0) {
    java_.Ask(std::string(work) + ' ' + path + ' ' + std::to_string(first) + ' ' +
              std::to_string(second));
  }
  void Write(const char* path);
  // Makes `reads` calls of `count` pages each, at the pages that `where` returns.
  template <class Where>
  void Read(const char* path, int reads, int count, Where where);

  Table& table_;
  StandinProcess& standin_;
  const int pages_;  // of the file that is written and read
  const int files_;
  JavaProcess java_{"JavaFiles.java"};
  const std::unique_ptr<ClusterClient> client_;
  iovec iov_[ReadPages];
  std::vector<std::string> paths_;
  int nextPath_ = 0;
};

// Creates the file directly under the root, which is why `path + 1` drops the leading slash:
// "/bytes" becomes the name "bytes". A path with a folder in it wouldn't fit here.
void JavaFiles::Write(const char* path) {
  FidMsg root;
  client_->GetRootFid(&root);
  ClientFileAttr wanted, got;
  wanted.mode = 0644;
  int err;
  Inode* const inode = client_->Create(&root, path + 1, &wanted, path, &err, &got);
  Must(inode, "a create failed");
  wanted.mask = TruncateBit;
  const FidMsg fid = got.fid.ToMsg();
  // The rows write the same path again and again. When Create() gives an inode but also sets err,
  // the file is truncated through the fid in `got`, so that a round doesn't start on the bytes of
  // the last one.
  Must(err == 0 || client_->SetAttr(&fid, &wanted, true) == 0, "a truncation failed");
  // `at` counts pages, not bytes, and each pass writes 16 of them. pages_ must therefore be a
  // multiple of WritePages, or the last call would go beyond the intended size.
  for (uint64_t at = 0; at < uint64_t(pages_); at += WritePages) {
    Must(client_->WriteBuffered(inode, at * BlockSize, WritePages * BlockSize, WritePages,
                                iov_ + at % ReadPages) > 0,
         "a write failed");
  }
  Must(client_->Close(inode, true) == 0, "a close failed");
}

// `where` gets the number of the read and returns a page, not a byte offset. The page is widened
// to 64 bits before the multiplication, so the offset can't overflow an int. Each read must come
// back full, so the page plus `count` has to stay within the file.
template <class Where>
void JavaFiles::Read(const char* path, int reads, int count, Where where) {
  int err;
  Inode* const inode = client_->Open(path, &err, true, nullptr);
  Must(inode, "an open failed");
  SecondaryFid chunk;
  for (int i = 0; i < reads; ++i) {
    bool eof;
    uint64_t local;
    Must(client_->ReadRPC(inode, uint64_t(where(i)) * BlockSize, count * BlockSize, 0, count, iov_,
                          &eof, &chunk, &local) == count * BlockSize,
         "a read failed");
  }
  client_->Close(inode, true);
}

// The write row has to come first: both read rows open the /bytes that it leaves behind and count
// on its pages_ pages. The rate is in decimal megabytes, so 256 MiB counts as about 268.4 MB.
void JavaFiles::Bytes() {
  constexpr char Path[] = "/bytes";
  const double megabytes = pages_ * (BlockSize / 1e6);
  table_.Row(
      "write 256 MiB", "MB/s", megabytes, [&] { Java("write", Path, pages_); },
      [&] { Write(Path); });
  table_.Row(
      "read 256 MiB", "MB/s", megabytes, [&] { Java("read", Path, pages_); },
      [&] { Read(Path, pages_ / ReadPages, ReadPages, [](int i) { return i * ReadPages; }); });

  // The remainder by pages_ gives a page from 0 to pages_ - 1, so a read of one page always ends
  // inside the file. The generator has its default seed, which makes the order repeatable from run
  // to run.
  const int reads = table_.instant() ? 10 : 4000;
  std::minstd_rand random;
  table_.Row(
      "random reads of 8 KiB", "k/s", reads / 1e3, [&] { Java("random", Path, pages_, reads); },
      [&] { Read(Path, reads, 1, [&](int) { return random() % pages_; }); });
}

// There are more paths than the cache holds, so each path has left the cache when its turn comes
// again.
void JavaFiles::Lookups(int threads) {
  const int each = table_.instant() ? 10 : 2000;
  Java("names", Big, files_);
  Crew crew(threads);
  const auto fromJava = [&] { Java("getattr", Big, threads, each); };
  // Each thread takes its own stretch of paths_. With 8 threads and 2000 lookups each, thread 3
  // starts at nextPath_ + 6000, and the next round starts 16,000 further on, wrapping at files_.
  // The threads read nextPath_ without a lock, so it may change only after Do() has finished with
  // them all.
  const auto fromHere = [&] {
    crew.Do([&](int thread) {
      for (int i = 0; i < each; ++i) {
        FidMsg fid;
        ClientFileAttr attr;
        const std::string& path = paths_[(nextPath_ + thread * each + i) % files_];
        Must(client_->LookupFid(path.c_str(), &fid, false, {.fattr = &attr}) == 0,
             "a lookup failed");
      }
    });
    nextPath_ = (nextPath_ + threads * each) % files_;
  };
  // Counts the remote calls that `work` causes. Both procedures are summed, so a lookup counts
  // whichever of the two it uses.
  const auto callsOf = [&](const auto& work) {
    const auto calls = [&] {
      return standin_.Calls(PathWalkPlusProc) + standin_.Calls(GetattrProc);
    };
    const int before = calls();
    work();
    return calls() - before;
  };
  // Proves, outside the timed row, that each side pays one call for each path. With 8 threads that
  // is 16,000 calls; fewer would mean that the cache had answered, and the row would measure
  // something else.
  Must(callsOf(fromJava) == threads * each && callsOf(fromHere) == threads * each,
       "not one call for each path");
  const std::string what = "getattr, not cached, threads: " + std::to_string(threads);
  table_.Row(what.c_str(), "k/s", threads * each / 1e3, fromJava, fromHere);
}

void JavaFiles::Listing() {
  table_.Row(
      "readdirplus of 100,000", "M/s", files_ / 1e6, [&] { Java("list", Big, files_); },
      [&] {
        FidMsg dir;
        std::vector<ClientFileAttr> records;
        Must(client_->LookupFid(Big, &dir, true) == 0 &&
                 client_->Readdir(&dir, Big, &records, {.dontCacheFids = true}) == 0 &&
                 std::ssize(records) == files_,
             "a listing failed");
      });
}

}  // namespace

int main(int argc, char** argv) {
  StandinProcess standin({.servers = 1});
  Table table(argc, argv, "files from Java, beside C++");
  JavaFiles files(&table, &standin);
  files.Bytes();
  files.Lookups(1);
  files.Lookups(8);
  files.Listing();
}
