// Reading and writing files. "Bare" is SendRequest with ready-made messages of the same
// size, to the same server.

#include <lz4.h>
#include <sys/mman.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "bench/crew.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "fs/server/common/xor_crc.h"
#include "testing/cluster/cluster.h"

using namespace vorl::fs;
using vorl::bench::Crew;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;

namespace {

constexpr uint64_t KiB = 1 << 10, MiB = 1 << 20;
constexpr uint64_t Start = MiB;  // where the measured bytes begin; they all lie in chunk 0
constexpr int Threads = 8;

std::string NewFile(StandinProcess* server, FileCompressionType compressor) {
  static int files = 0;
  const auto path = [](int number) { return "/f" + std::to_string(number); };
  // The number is raised and copied in the capture, before Run starts, so path(files) below gives
  // the same name. The first call makes /f1, the second /f2.
  server->Run([path, compressor, number = ++files](standin::Cluster& cluster) {
    return cluster.files().MakeFile(path(number), {}, {.compressor = compressor}).cid();
  });
  return path(files);
}

// Delays each write by `millis` milliseconds. 0 ends the delays.
void DelayWrites(StandinProcess* server, int millis) {
  server->Run([millis](standin::Cluster& cluster) {
    // Healing first means that 0 can return without injecting anything.
    cluster.server().Heal();
    if (millis == 0) return false;
    cluster.server().Inject(FileServerProgramId, FileWriteMCProc,
                            {.times = INT32_MAX, .delayMillis = millis});
    return true;
  });
}

std::string RandomBytes(size_t size) {
  // The generator has its default seed, so every run writes the same bytes.
  std::mt19937 random;
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = random();
  return bytes;
}

std::string Text(size_t size) {
  std::mt19937 random;
  std::vector<std::string> words(500);
  for (std::string& word : words) {
    // A word gets 2 to 9 letters, since random() % 8 gives 0 to 7.
    for (int letters = 2 + random() % 8; letters > 0; letters--) word += 'a' + random() % 26;
  }
  // The index is drawn below a bound that is itself random, which favours the first words: word 0
  // fits under every bound, word 499 only under the bound 500. The repeats give a compressor
  // something to find.
  std::string text;
  while (text.size() < size) text += words[random() % (1 + random() % words.size())] + ' ';
  return text.substr(0, size);
}

// Cuts the first `length` bytes into blocks, the last of which may be shorter. The result points
// into `bytes`, so the string must outlive it, stay unresized and hold at least `length` bytes.
std::vector<iovec> PagesOf(const std::string& bytes, size_t length) {
  std::vector<iovec> pages;
  for (size_t at = 0; at < length; at += BlockSize) {
    pages.push_back({const_cast<char*>(&bytes[at]), std::min<size_t>(BlockSize, length - at)});
  }
  return pages;
}

double ResidentMiB() {
  uint64_t size = 0, resident = 0;
  // The second field of statm is the resident size in pages, hence the factor of getpagesize().
  std::ifstream("/proc/self/statm") >> size >> resident;
  return 1.0 * resident * getpagesize() / MiB;
}

// Makes a file and keeps it open.
class File {
 public:
  File(StandinProcess* server, ClusterClient* client, FileCompressionType compressor = FCT_OFF)
      : client_(client) {
    int err = 0;
    inode_ = client->Open(NewFile(server, compressor).c_str(), &err, true, nullptr);
    Must(inode_, "can't open a file");
  }
  ~File() { Must(client_->Close(inode_, true) == 0, "can't close a file"); }

  // Writes `data` over and over, in calls of `each` bytes.
  void Write(uint64_t offset, uint64_t total, const std::string& data, uint64_t each) {
    // `each` must not exceed data.size(), and a total that it doesn't divide is rounded up to
    // whole calls. The source starts over when the next call would run past its end: with 1 MiB of
    // data and 100-byte calls, 10485 calls fit and the next one takes byte 0 again.
    for (uint64_t done = 0, from = 0; done < total; done += each, from += each) {
      if (from + each > data.size()) from = 0;
      iovec bytes = {const_cast<char*>(&data[from]), each};
      Must(client_->WriteBuffered(inode_, offset + done, each, 1, &bytes) > 0,
           "a write has failed");
    }
  }
  // Starts at the same offset each time, so repeated passes overwrite one range. The flush belongs
  // to the work, since otherwise the time could leave out data that is still buffered.
  void WriteAndFlush(uint64_t total, const std::string& data, uint64_t each) {
    Write(Start, total, data, each);
    Must(inode_->FlushBuffers(client_, 0, true) == 0, "a flush has failed");
  }

  // Accepts only a full read, so the range must have been written before. The pages must have room
  // for `length` bytes, and memo_ is passed along from one read to the next.
  void Read(uint64_t offset, uint32_t length, const std::vector<iovec>& pages) {
    bool eof;
    uint64_t local;
    Must(client_->ReadRPC(inode_, offset, length, 0, pages.size(), pages.data(), &eof, &memo_,
                          &local) == length,
         "a read has failed");
  }

  // Fills in the user and the fid of a bare request. Returns the binding to the file's server.
  template <class Request>
  RpcBinding* Address(Request* request) {
    // The fid is looked up for Start alone. It serves for the other measured offsets because they
    // share that chunk.
    Must(client_->fidmap_->GetFidForOffset(client_, inode_, Start, Fidmap::IsUpdate,
                                           request->mutable_fid(), nullptr, nullptr) == 0,
         "no chunk");
    client_->AddCredentials(request->mutable_creds());
    request->set_isremote(true);
    request->set_checkpermsforowner(true);
    int serverId, err;
    return client_->cidCache_.GetBinding(request->fid().cid(), true, &serverId, &err);
  }

 private:
  ClusterClient* const client_;
  Inode* inode_;
  SecondaryFid memo_;
};

// Writes `total` bytes in bare requests of `each` bytes, from several threads.
class BareWrites {
 public:
  // Builds all requests ahead, so that Send() is left with nothing but the sending. They share one
  // set of pages that point into `data`, which must outlive this object and hold at least `each`
  // bytes.
  BareWrites(File* file, uint64_t total, const std::string& data, uint64_t each)
      : pages_(PagesOf(data, each)) {
    WriteFileRequest request;
    server_ = file->Address(&request);
    request.set_needrespattrs(true);
    request.set_compressortype(FCT_LZF);
    // Each page is described by its own length and checksum, in the order in which the pages are
    // sent. The data is the same in every request, so this is done once and copied.
    for (const iovec& page : pages_) {
      WriteRequestBlockInfo* block = request.add_blockinfo();
      block->set_length(page.iov_len);
      block->set_iscompressed(false);
      block->set_crc(XorCrc32::ComputeAt(page.iov_base, 0, page.iov_len));
    }
    request.set_count(each);
    // Only the offset differs between requests. 36 MiB in requests of 72 KiB makes 512 of them, in
    // requests of 128 KiB 288.
    for (uint64_t done = 0; done < total; done += each) {
      request.set_offset(Start + done);
      requests_.push_back(request);
    }
  }

  // Can be called again and again, as the requests are kept. Thread 1 takes requests 1, 9, 17 and
  // so on; no index falls to two threads, so the list needs no lock.
  void Send() {
    crew_.Do([this](int thread) {
      WriteFileResponse reply;
      for (size_t i = thread; i < requests_.size(); i += Threads) {
        const int err = RpcThr::SendRequest(server_, FileServerProgramId, FileWriteMCProc,
                                            &requests_[i], &reply, {.data = pages_});
        Must(!err && reply.status() == 0, "a bare write has failed");
      }
    });
  }

 private:
  const std::vector<iovec> pages_;
  RpcBinding* server_;
  std::vector<WriteFileRequest> requests_;
  // The crew must have as many threads as the stride in Send(), or some requests would be left
  // out.
  Crew crew_{Threads};
};

struct Bench {
  void CountRequests();
  void MeasureGrowth();
  void MeasureWrites();
  void MeasureAppends();
  void MeasureCompression();
  void MeasureReads();
  void MeasureSameHost();

  // main() fills these three by position, so their order matters. The members below take their
  // defaults from `table` and have to come after it.
  Table& table;
  StandinProcess* const server;
  ClusterClient* const client;

  // How many bytes one piece of work has. Requests of 128 KiB and of 72 KiB both divide it.
  const uint64_t total = (table.instant() ? 9 : 36) * MiB;
  // Rates are in decimal megabytes although sizes are binary: 36 MiB count as about 37.7.
  const double megabytes = total / 1e6;
  const std::string data = RandomBytes(MiB);
};

// For CountRequests() and MeasureGrowth(), smaller figures are better.
void Bench::CountRequests() {
  const uint64_t size = (table.instant() ? 1 : 64) * MiB;
  const auto setAttrs = [&] { return server->Calls(SetattrSUProc); };
  // The server's counters keep running, so each figure is the difference from a value taken before
  // the work.
  const int writes = server->Calls(FileWriteMCProc), allocations = server->Calls(AllocateFidProc),
            times = setAttrs();
  const auto start = std::chrono::steady_clock::now();
  // The temporary File is closed at the end of this statement, so the requests and the time of
  // closing are counted too.
  File(server, client).Write(0, size, data, 64 * KiB);
  // The division drops the fraction. Work of 7 seconds gives 2 periods, and so allows 3 changes of
  // attributes.
  const auto periods = (std::chrono::steady_clock::now() - start) / std::chrono::seconds(3);
  // The limit is one write per 128 KiB and one to spare: 513 for 64 MiB, 9 for the 1 MiB of an
  // instant run.
  table.Print("64 MiB in 64 KiB calls: writes, at most", "",
              server->Calls(FileWriteMCProc) - writes, size / (128 * KiB) + 1);
  table.Print("  allocations, at most", "", server->Calls(AllocateFidProc) - allocations, 1);
  table.Print("  changes of attributes, at most", "", setAttrs() - times, periods + 1);
}

void Bench::MeasureGrowth() {
  // With slow writes the client can take data faster than the server accepts it, which shows
  // whether its buffers stay bounded.
  DelayWrites(server, 2);
  const double before = ResidentMiB();
  double most = before;
  {
    File file(server, client);
    for (uint64_t i = 0; i < (table.instant() ? 4 : 1024); i++) {
      // The offset goes around 200 places of 1 MiB, so 1024 writes pass 1 GiB through the client
      // while the file stays at about 200 MiB.
      file.Write(Start + i % 200 * MiB, MiB, data, MiB);
      most = std::max(most, ResidentMiB());
    }
  }
  // The file is closed by now, so whatever it still had to write went out under the delay, and
  // later measurements start without one.
  DelayWrites(server, 0);
  table.Print("1 GiB to a slow server: growth, at most", "MiB", most - before, 64);
}

void Bench::MeasureWrites() {
  File file(server, client);
  const struct {
    const char* what;
    uint64_t call, request;
  } rows[] = {{"write in 1 MiB calls, bare", MiB, 128 * KiB},
              {"write in 4 KiB calls, bare", 4 * KiB, 72 * KiB}};
  for (const auto& row : rows) {
    // Built outside the timed functions, so that preparing requests and checksums doesn't count
    // against the bare side. Both sides write the same range of the same file.
    BareWrites bare(&file, total, data, row.request);
    table.Row(
        row.what, "MB/s", megabytes, [&] { file.WriteAndFlush(total, data, row.call); },
        [&] { bare.Send(); });
  }

  std::vector<std::unique_ptr<File>> files;
  // Pointers let the vector grow without copying a File, whose destructor closes its inode.
  for (int i = 0; i < Threads; i++) files.push_back(std::make_unique<File>(server, client));
  Crew crew(Threads);
  // Rounds each share down to whole MiB: 36 MiB / 8 is 4.5, so a file gets 4 and the row moves 32
  // MiB. The single file writes the same sum.
  const uint64_t share = total / Threads / MiB * MiB;
  table.Row(
      "write 8 files at once, one file", "MB/s", Threads * share / 1e6,
      [&] { crew.Do([&](int i) { files[i]->WriteAndFlush(share, data, MiB); }); },
      [&] { file.WriteAndFlush(Threads * share, data, MiB); });
}

void Bench::MeasureAppends() {
  const uint64_t count = table.instant() ? 1000 : 200'000;
  File file(server, client);
  const int tmpfs = memfd_create("appends", 0);
  Must(tmpfs >= 0, "no file in memory");
  table.Row(
      "100-byte appends, write on tmpfs", "M/s", count / 1e6,
      [&] { file.WriteAndFlush(count * 100, data, 100); },
      [&] {
        // Rewinding makes each pass overwrite the same bytes, so the file in memory doesn't grow
        // with the number of passes.
        lseek(tmpfs, 0, SEEK_SET);
        for (uint64_t i = 0; i < count; i++) Must(write(tmpfs, data.data(), 100) == 100, "full");
      });
  close(tmpfs);
}

void Bench::MeasureCompression() {
  const std::string text = Text(MiB);
  File file(server, client, FCT_LZ4);
  table.Row(
      "write text with LZ4, LZ4 alone", "MB/s", megabytes,
      [&] { file.WriteAndFlush(total, text, MiB); },
      [&] {
        // Twice the block leaves room for data that LZ4 can't shrink.
        char out[2 * BlockSize];
        for (uint64_t at = 0; at < total; at += BlockSize) {
          // Goes around the text as the writes do. BlockSize has to divide 1 MiB, or a block would
          // reach past the end of the text.
          vorl::bench::Keep(LZ4_compress_default(&text[at % MiB], out, BlockSize, sizeof out));
        }
      });
}

void Bench::MeasureReads() {
  File file(server, client);
  // Fills the whole range first, so that each read below finds all its bytes.
  file.WriteAndFlush(total, data, MiB);
  ReadFileRequest request;
  ReadFileResponse reply;
  RpcBinding* binding = file.Address(&request);
  request.set_maxcompressortype(FCT_ZLIB);
  request.set_clientid(ReadaheadClientId);

  const std::string room(512 * KiB, 0);
  for (const uint64_t length : {512 * KiB, 4 * KiB}) {
    const std::vector<iovec> pages = PagesOf(room, length);
    std::minstd_rand random;
    // Counts the reads of both sides, for the check at the end of the loop.
    uint64_t reads = 0;
    // Picks one of total / length aligned places. Large reads go through them in order, 72 places
    // for 36 MiB in steps of 512 KiB, and small ones jump at random. Both sides draw from the same
    // sequence.
    const auto next = [&] {
      return Start + (length > BlockSize ? reads : random()) % (total / length) * length;
    };
    const int before = server->Calls(FileReadMCProc);
    table.Row(
        length > BlockSize ? "read 512 KiB at a time, bare" : "read 4 KiB at random, bare", "MB/s",
        length / 1e6, [&] { reads++, file.Read(next(), length, pages); },
        [&] {
          reads++;
          request.set_offset(next());
          request.set_count(length);
          const int err = RpcThr::SendRequest(binding, FileServerProgramId, FileReadMCProc,
                                              &request, &reply, {.replyData = pages});
          Must(!err && reply.count() == length, "a bare read has failed");
        });
    // Each read of either side must have cost exactly one call. A retry, a split or a read
    // answered from memory would make the comparison unequal.
    Must(server->Calls(FileReadMCProc) == static_cast<int64_t>(before + reads),
         "a read has taken more than one call");
  }
}

void Bench::MeasureSameHost() {
  // Runs the same work on both sides and sets the switch before each pass, since the other side
  // may have changed it.
  const auto bothWays = [&](const char* what, const std::function<void()>& work) {
    table.Row(
        what, "MB/s", megabytes, [&] { configuredLocalIO = true, work(); },
        [&] { configuredLocalIO = false, work(); });
  };
  File file(server, client);
  bothWays("write on the same host, remote way", [&] { file.WriteAndFlush(total, data, MiB); });

  const std::string room(512 * KiB, 0);
  // `pages` must hold 512 KiB in all, the size of `room`, because each read asks for that much.
  const auto readInto = [&](const std::vector<iovec>& pages) {
    for (uint64_t at = 0; at < total; at += room.size()) file.Read(Start + at, room.size(), pages);
  };
  const std::vector<iovec> own = PagesOf(room, room.size());
  bothWays("read on the same host, remote way", [&] { readInto(own); });
  // Has as many entries as `own`, so both rows read with equally many pages. They go back to the
  // pool after the last pass.
  std::vector<iovec> pooled(own.size());
  Must(shmem.AllocIov(pooled.data(), pooled.size()), "no pool pages");
  bothWays("  into pool pages", [&] { readInto(pooled); });
  shmem.FreeIov(pooled.data(), pooled.size());
}

}  // namespace

int main(int argc, char** argv) {
  // Declared first and so destroyed last, after the client that is connected to it.
  StandinProcess server({.servers = 1});
  Table table(argc, argv, "data");
  const auto client = server.Connect();
  // Every measurement before MeasureSameHost() takes the remote way.
  configuredLocalIO = false;

  Bench bench = {table, &server, client.get()};
  bench.MeasureGrowth();  // while the pools are untouched
  bench.CountRequests();
  bench.MeasureWrites();
  bench.MeasureAppends();
  bench.MeasureCompression();
  bench.MeasureReads();
  bench.MeasureSameHost();
}
