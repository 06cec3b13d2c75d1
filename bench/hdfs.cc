// The C functions for files, beside the methods of ClusterClient that they call.

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/proto/fileserver.pb.h"

using namespace vorl::fs;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;
using Cluster = StandinProcess::Cluster;

namespace {

constexpr uint64_t KiB = 1 << 10, MiB = 1 << 20;

class File {
 public:
  // The three zeros ask for the default buffer size, replication and block size.
  File(hdfsFS fs, const std::string& path, int flags)
      : fs_(fs), file_(hdfsOpenFile(fs, path.c_str(), flags, 0, 0, 0)) {
    Must(file_, "can't open");
  }
  ~File() { Must(hdfsCloseFile(fs_, file_) == 0, "can't close"); }

  // Lets a File stand wherever the C functions want a handle. A temporary one closes at the end of
  // the statement that uses it.
  operator hdfsFile() const { return file_; }
  InodePlus& stream() const { return *StreamOf(file_); }

 private:
  const hdfsFS fs_;
  const hdfsFile file_;
};

double ResidentMiB() {
  uint64_t size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return 1.0 * resident * getpagesize() / MiB;
}

struct Bench {
  Bench(Table* out, StandinProcess* cluster) : table(*out), standin(*cluster) {
    Must(fs, "no client");
    std::mt19937 random;
    for (char& byte : bytes) byte = random();
  }

  // Sums the counters of procedures 0 to 255. They keep running, so callers subtract an earlier
  // sum.
  int AllCalls() {
    return standin.Run([](Cluster& cluster) {
      int calls = 0;
      for (int proc = 0; proc < 256; ++proc)
        calls += cluster.server().Calls(FileServerProgramId, proc);
      return calls;
    });
  }

  // Call this first, while the process has no freed memory that it could use again.
  void ManyStreams() {
    const int count = table.instant() ? 10 : 1000;
    standin.Run([count](Cluster& cluster) {
      for (int i = 0; i < count; ++i) {
        cluster.files().MakeFile("/small/" + std::to_string(i), std::string(KiB, 'x'));
      }
      return 0;
    });
    // Taken after the files are made and before the first stream opens, so the growth is that of
    // the streams.
    const double before = ResidentMiB();
    std::vector<std::unique_ptr<File>> files;
    for (int i = 0; i < count; ++i) {
      files.push_back(std::make_unique<File>(fs, "/small/" + std::to_string(i), O_RDONLY));
      // Asks for 1 MiB, all that `back` can hold, and gets 1 KiB because the file ends there.
      Must(hdfsRead(fs, *files.back(), back.data(), MiB) == KiB, "short read");
    }
    // The streams are still open here, held by the vector. 32 MiB for 1000 of them allows about 33
    // KiB each.
    table.Limit("memory of 1000 streams on 1 KiB each", "MiB", ResidentMiB() - before, 32);
  }

  void SmallFile() {
    // Relies on the directory that ManyStreams() has filled. The check comes before the first
    // count, so its own calls stay out of the figures.
    Must(hdfsExists(fs, "/small") == 0, "no directory");
    const int before = AllCalls();
    // The temporary closes the file before the next line counts, so closing is included.
    hdfsWrite(fs, File(fs, "/small/new", O_WRONLY), bytes.data(), KiB);
    const int written = AllCalls();
    table.Limit("calls to create, write 1 KiB, close", "", written - before, 3);
    Must(hdfsRead(fs, File(fs, "/small/new", O_RDONLY), back.data(), MiB) == KiB, "short read");
    table.Limit("calls to open, read, close", "", AllCalls() - written, 3);
  }

  // Both sides open and close the file within each pass, so the time covers what closing still has
  // to write. `call` must divide 1 MiB, or a call would run past the end of `bytes`. The passes
  // leave /big for the reads that follow.
  void Write(const char* what, uint64_t call) {
    const auto ours = [&] {
      const File file(fs, "/big", O_WRONLY);
      for (uint64_t at = 0; at < size; at += call) {
        Must(hdfsWrite(fs, file, &bytes[at % MiB], call) > 0, "can't write");
      }
    };
    const auto below = [&] {
      const File file(fs, "/big", O_WRONLY);
      Inode* const inode = file.stream().inode();
      for (uint64_t at = 0; at < size; at += call) {
        // The C function keeps its own position in the stream; here each call has to name its
        // offset.
        const iovec iov = {&bytes[at % MiB], call};
        Must(client->WriteBuffered(inode, at, call, 1, &iov) > 0, "can't write");
      }
    };
    table.Row(what, "MB/s", size / 1e6, ours, below);
  }

  // Needs /big at its full size, and a `call` of at most 1 MiB that divides that size. Anything
  // but a full read fails.
  void ReadAll(uint64_t call) {
    const File file(fs, "/big", O_RDONLY);
    for (uint64_t at = 0; at < size; at += call) {
      Must(hdfsRead(fs, file, back.data(), call) == static_cast<tSize>(call), "short read");
    }
    // Checked while the stream is open, to show that reading a large file doesn't keep all its
    // pages.
    Must(file.stream().cachePages() <= 160, "too many pages");
  }

  void Read(const char* what, uint64_t call) {
    // The lower side reads in pieces of this size whatever `call` is, so both rows are held
    // against the same figure. 256 MiB take 1024 pieces. Each one lands in the first 256 KiB of
    // `back`.
    constexpr uint64_t Piece = 256 * KiB;
    std::vector<iovec> pages;
    for (uint64_t at = 0; at < Piece; at += BlockSize) pages.push_back({&back[at], BlockSize});
    const auto below = [&] {
      const File file(fs, "/big", O_RDONLY);
      for (uint64_t at = 0, local; at < size; at += Piece) {
        bool eof;
        Must(client->ReadRPC(file.stream().inode(), at, Piece, size - 1, pages.size(), pages.data(),
                             &eof, nullptr, &local) == Piece,
             "short read");
      }
    };
    table.Row(what, "MB/s", size / 1e6, [&] { ReadAll(call); }, below);
  }

  void BytesFetched() {
    const int before = AllCalls();
    ReadAll(4 * KiB);
    // The capture is evaluated before Run starts, so `calls` covers just the requests of
    // ReadAll().
    const uint64_t fetched = standin.Run([calls = AllCalls() - before](Cluster& cluster) {
      const std::vector<standin::Request> log = cluster.server().Log();
      uint64_t sum = 0;
      // The newest requests are at the end of the log, so its last `calls` entries are the ones to
      // look at. Of those only reads add to the sum, by the length they asked for.
      for (auto call = log.end() - calls; call != log.end(); ++call) {
        ReadFileRequest request;
        if (call->procedure == FileReadMCProc && request.ParseFromString(call->message)) {
          sum += request.count();
        }
      }
      return sum;
    });
    // The limit is the size of the file itself, so reading ahead past the end or fetching a piece
    // twice would exceed it.
    table.Limit("fetched for that file", "MiB", 1.0 * fetched / MiB, 1.0 * size / MiB);
  }

  void CachedReads() {
    constexpr int Reads = 4000, Length = 100;
    // 4000 pieces of 100 bytes are 400,000 bytes, which fit into the 1 MiB of `bytes`.
    hdfsWrite(fs, File(fs, "/cached", O_WRONLY), bytes.data(), Reads * Length);
    const File file(fs, "/cached", O_RDONLY);
    const int local = memfd_create("bench", 0);
    Must(write(local, bytes.data(), Reads * Length) > 0, "no tmpfs");
    const auto ours = [&] {
      // The stream stays open across passes and is only rewound, so a later pass can find the data
      // in its cache.
      hdfsSeek(fs, file, 0);
      for (int i = 0; i < Reads; ++i)
        Must(hdfsRead(fs, file, back.data(), Length) == Length, "read");
    };
    const auto tmpfs = [&] {
      lseek(local, 0, SEEK_SET);
      for (int i = 0; i < Reads; ++i) Must(read(local, back.data(), Length) == Length, "read");
    };
    table.Row("hdfsRead of 100 cached bytes, beside tmpfs", "M/s", Reads / 1e6, ours, tmpfs);
    close(local);
  }

  void Listing() {
    const int entries = table.instant() ? 100 : 100'000;
    const FidMsg dir = standin
                           .Run([entries](Cluster& cluster) {
                             for (int i = 0; i < entries; ++i) {
                               cluster.files().MakeFile("/many/file" + std::to_string(i));
                             }
                             return Fid(cluster.files().FidOf("/many"));
                           })
                           .ToMsg();
    const auto ours = [&] {
      int count = 0;
      // The records belong to the caller, so freeing them is part of the work, just as the vector
      // below is freed in each pass.
      hdfsFileInfo* const records = hdfsListDirectory(fs, "/many", &count);
      Must(count == entries, "entries are missing");
      hdfsFreeFileInfo(records, count);
    };
    const auto below = [&] {
      std::vector<ClientFileAttr> fattrs;
      Must(client->Readdir(&dir, "/many", &fattrs) == 0, "can't list");
    };
    table.Row("hdfsListDirectory of 100,000, beside Readdir", "M/s", entries / 1e6, ours, below);
  }

  Table& table;
  StandinProcess& standin;
  // Members are set up in this order: `client` is taken from `fs`, and `size` needs `table`.
  const hdfsFS fs = hdfsConnect("default", 0);
  ClusterClient* const client = GetClientFromFS(fs);
  const uint64_t size = table.instant() ? 9 * MiB : 256 * MiB;
  // `back` is copied before the constructor fills `bytes`, so it starts as zeros; it only provides
  // room for reads.
  std::string bytes = std::string(MiB, 0), back = bytes;
};

}  // namespace

int main(int argc, char** argv) {
  // Must exist before Bench, which connects while its members are set up.
  StandinProcess standin({.servers = 1});
  Table table(argc, argv, "hdfs");
  Bench bench(&table, &standin);
  // The order matters: ManyStreams() makes the directory that SmallFile() uses, and Write() makes
  // the file for Read() and BytesFetched().
  bench.ManyStreams();
  bench.SmallFile();
  bench.Write("hdfsWrite of 4 KiB, beside WriteBuffered", 4 * KiB);
  bench.Write("hdfsWrite of 1 MiB", MiB);
  bench.Read("hdfsRead of 4 KiB, beside ReadRPC of 256 KiB", 4 * KiB);
  bench.Read("hdfsRead of 1 MiB", MiB);
  bench.BytesFetched();
  bench.CachedReads();
  bench.Listing();
}
