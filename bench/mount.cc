// A mount, beside sshfs talking to a local sftp-server on a tmpfs, without ssh.

#include <climits>
#include <vector>

#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/mount/mount_testing.h"

using namespace vorl::fs;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;
using vorl::mount::Mount;
using vorl::mount::scratch;
using Cluster = StandinProcess::Cluster;

namespace {

constexpr uint64_t KiB = 1 << 10, MiB = 1 << 20;

// A script that fails ends the benchmark, with its own text as the message.
void Run(const std::string& script) {
  Must(vorl::mount::Shell(script) == 0, script.c_str());
}

double Seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Returns the command that mounts the folder `served`. sshfs runs the little script in place of
// ssh; the script ignores its arguments and becomes the sftp-server, so the name "host" is never
// looked up. The folder and the script must exist before sshfs starts. With -f it stays in the
// foreground and doesn't detach from the process that was started.
std::string Sshfs() {
  Run("cd " + scratch + R"sh(; mkdir served
      printf '#!/bin/sh\nexec /usr/lib/openssh/sftp-server\n' > no-ssh; chmod +x no-ssh)sh");
  return "sshfs -f -o ssh_command=" + scratch + "/no-ssh host:" + scratch + "/served";
}

// A failed open() needs no check of its own: it gives -1, and the write to that fails.
void MakeSmallFile(const std::string& path) {
  static const std::string bytes(KiB, 'x');
  const int file = open(path.c_str(), O_CREAT | O_WRONLY | O_TRUNC, 0644);
  Must(write(file, bytes.data(), KiB) == KiB && close(file) == 0, "can't write");
}

struct Bench {
  // Fields of fio's terse line.
  enum Field { ReadKiB = 6, ReadKiBPerSecond = 7, ReadsPerSecond = 8, WrittenKiBPerSecond = 48 };

  // Runs fio and returns the fields of its line. fio empties the kernel's cache of the file first.
  std::vector<double> Fio(const Mount& mount, const std::string& options) {
    const std::string said = scratch + "/fio";
    Run("fio --name=job --filename=" + mount.path() + "/big --size=" + std::to_string(size) +
        " --fallocate=none --group_reporting --output-format=terse --output=" + said + " " +
        options);
    // The zero fills index 0, so that fio's field numbers, which start at 1, can be used as
    // indexes directly. Fields that hold text become 0 through atof.
    std::vector<double> fields = {0};
    std::ifstream line(said);
    for (std::string field; getline(line, field, ';');) fields.push_back(atof(field.c_str()));
    // WrittenKiBPerSecond is the highest index in use, so this covers the others too.
    Must(fields.size() > WrittenKiBPerSecond, "fio says too little");
    return fields;
  }

  // Runs both in turns, several times, and returns the best figure of each.
  std::pair<double, double> Best(const std::function<double()>& one,
                                 const std::function<double()>& other) {
    // Both start at 0 and keep the maximum, so the functions must return rates, where more is
    // better, and not durations.
    std::pair<double, double> best;
    for (int round = table.instant() ? 1 : 5; round > 0; --round) {
      best.first = std::max(best.first, one());
      best.second = std::max(best.second, other());
    }
    return best;
  }
  // Prints the rate on our mount beside that on sshfs, and returns only ours, for a later
  // comparison with the same work done without the kernel.
  double Beside(const char* what, const char* unit, const std::function<double(Mount&)>& rate) {
    const auto [ours, theirs] = Best([&] { return rate(vorl); }, [&] { return rate(sshfs); });
    table.Print(what, unit, ours, theirs);
    return ours;
  }

  int AllCalls() {
    return standin.Run([](Cluster& cluster) {
      int calls = 0;
      for (int proc = 0; proc < 256; ++proc)
        calls += cluster.server().Calls(FileServerProgramId, proc);
      return calls;
    });
  }

  // Moves the same number of bytes through the hdfs calls, in pieces of 1 MiB, and returns decimal
  // megabytes per second. `flags` also picks the direction: O_RDONLY reads, anything else writes.
  // A read needs the /plain that an earlier write left. Opening and closing are part of the time.
  double WithoutKernel(int flags) {
    std::string bytes(MiB, 'x');
    const double seconds = Seconds([&] {
      const hdfsFile file = hdfsOpenFile(fs, "/plain", flags, 0, 0, 0);
      for (uint64_t at = 0; at < size; at += MiB) {
        Must((flags == O_RDONLY ? hdfsRead(fs, file, bytes.data(), MiB)
                                : hdfsWrite(fs, file, bytes.data(), MiB)) == MiB,
             "short transfer");
      }
      Must(hdfsCloseFile(fs, file) == 0, "can't close");
    });
    return size / 1e6 / seconds;
  }

  void Sequential() {
    const double written = Beside("fio writes 256 MiB, beside sshfs", "MB/s", [&](Mount& mount) {
      // Each round has to create the file anew. The result is ignored because there is nothing to
      // remove in the first round.
      unlink((mount.path() + "/big").c_str());
      return Fio(mount,
                 "--rw=write --bs=1m --end_fsync=1 --create_on_open=1")[WrittenKiBPerSecond] *
             KiB / 1e6;
    });
    const double read = Beside("fio reads them", "MB/s", [&](Mount& mount) {
      return Fio(mount, "--rw=read --bs=1m")[ReadKiBPerSecond] * KiB / 1e6;
    });
    // Best() calls its first function first in each round, so /plain has been written before it is
    // read.
    const auto [plainWrite, plainRead] =
        Best([&] { return WithoutKernel(O_WRONLY); }, [&] { return WithoutKernel(O_RDONLY); });
    table.Print("that write, beside hdfsWrite", "MB/s", written, plainWrite);
    table.Print("that read, beside hdfsRead", "MB/s", read, plainRead);
  }

  // Reads the /big that Sequential() left on the mount. Both sides of the first figure are our own
  // mount, with 8 jobs and with 1.
  void RandomReads() {
    const std::string options = std::string("--rw=randread --bs=4k --direct=1 --number_ios=") +
                                (table.instant() ? "20" : "2000");
    const auto rate = [&](const char* jobs) {
      return Fio(vorl, options + jobs)[ReadsPerSecond] / 1e3;
    };
    const auto [eight, one] = Best([&] { return rate(" --numjobs=8"); }, [&] { return rate(""); });
    table.Print("direct reads of 4 KiB: 8 jobs, beside 1", "k/s", eight, one);
    const int before = standin.Calls(FileReadMCProc);
    // fio reports KiB, so dividing by 4 gives the number of reads: 8000 KiB are 2000 reads. More
    // than one call for each would mean that the mount fetches data nobody asked for.
    const double reads = Fio(vorl, options)[ReadKiB] / 4;
    table.Limit("calls for each", "", (standin.Calls(FileReadMCProc) - before) / reads, 1);
  }

  void CallsForNames() {
    // The smallest count is the right one: now and then the kernel asks for the directory's
    // attributes, too.
    int fewest = INT_MAX;
    for (int i = 0; i < 5; ++i) {
      const int before = AllCalls();
      MakeSmallFile(vorl.path() + "/small" + std::to_string(i));
      fewest = std::min(fewest, AllCalls() - before);
    }
    table.Limit("calls to create, write 1 KiB, close", "", fewest, 4);

    // The files are made in the cluster and not through the mount, so the mount hasn't seen their
    // names when ls asks for them.
    standin.Run([entries = table.instant() ? 100 : 10'000](Cluster& cluster) {
      for (int i = 0; i < entries; ++i) cluster.files().MakeFile("/many/file" + std::to_string(i));
      return 0;
    });
    const int before = AllCalls();
    Run("ls -l " + vorl.path() + "/many >/dev/null");
    // At 50 calls for 10,000 files, a call has to bring 200 entries on average, attributes
    // included. Asking for each file's attributes separately would take thousands.
    table.Limit("calls for ls -l of 10,000", "", AllCalls() - before, 50);
  }

  // Builds a tree on local disk with 100 files to a folder, so 2000 files fill tree0 to tree19,
  // and packs it once for all rounds. mkdir runs for every file and is expected to fail for all
  // but the first in a folder, so its result is ignored.
  void Unpack() {
    const int files = table.instant() ? 20 : 2000;
    for (int i = 0; i < files; ++i) {
      const std::string dir = scratch + "/tree" + std::to_string(i / 100);
      mkdir(dir.c_str(), 0755);
      MakeSmallFile(dir + "/" + std::to_string(i));
    }
    Run("cd " + scratch + "; tar -cf archive tree*");
    int round = 0;
    // `round` is shared by the two mounts and rises with each call, so every unpacking gets a
    // folder of its own: ours the first, sshfs the second, ours the third. Only tar is timed, not
    // the mkdir.
    Beside("tar unpacks 2,000 small files", "k/s", [&](Mount& mount) {
      // Nothing is removed: sshfs refuses that while a release is still on its way.
      const std::string into = mount.path() + "/unpacked" + std::to_string(++round);
      Must(mkdir(into.c_str(), 0755) == 0, "can't make a folder");
      return files / 1e3 / Seconds([&] { Run("tar -xf " + scratch + "/archive -C " + into); });
    });
  }

  // Checks that files which are gone don't go on taking up memory in the mount's process. Each
  // file is removed right after it is made.
  void Memory() {
    const auto residentAfter = [&](int files) {
      for (int i = 0; i < files; ++i) {
        const std::string path = vorl.path() + "/brief" + std::to_string(i);
        MakeSmallFile(path);
        Must(unlink(path.c_str()) == 0, "can't remove");
      }
      uint64_t all = 0, resident = 0;
      // The second number in statm is the resident size in pages, hence the multiplication by the
      // page size.
      std::ifstream("/proc/" + std::to_string(vorl.pid()) + "/statm") >> all >> resident;
      return 1.0 * resident * getpagesize() / MiB;
    };
    const int fifth = table.instant() ? 4 : 20'000;
    const double early = residentAfter(fifth);
    // The second call makes four times as many files on top of the first, 20,000 + 80,000 =
    // 100,000 in all. The early figure is taken after the first 20,000, so what the process needs
    // to get going doesn't count as growth.
    table.Limit("growth from 20,000 to 100,000 files", "MiB", residentAfter(4 * fifth) - early, 10);
  }

  Table& table;
  StandinProcess standin{{.servers = 1}};
  Mount vorl{"vorl"};
  Mount sshfs{"sshfs", Sshfs()};
  const hdfsFS fs = hdfsConnect("default", 0);
  const uint64_t size = table.instant() ? 2 * MiB : 256 * MiB;
};

}  // namespace

int main(int argc, char** argv) {
  const int status = vorl::mount::RunApart(1200, [&] {
    Table table(argc, argv, "mount");
    Bench bench = {table};
    bench.Sequential();
    bench.RandomReads();
    bench.CallsForNames();
    bench.Unpack();
    bench.Memory();
    return 0;
  });
  // A benchmark that was skipped counts as a success; other results are passed on.
  return status == vorl::mount::Skipped ? 0 : status;
}
