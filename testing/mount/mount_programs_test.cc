// Real programs on a mount.

#include <dirent.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/xattr.h>

#include <atomic>
#include <future>
#include <set>
#include <sstream>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/mounts.h"
#include "testing/mount/mount_testing.h"

namespace vorl::mount {
namespace {

using namespace fs;

constexpr int Servers = 3;
constexpr uint32_t Nobody = 65534;

// Stands in front of each script that Run() gets. Scripts start in the mount; $L is an empty local
// folder.
constexpr char Helpers[] = R"sh(
  trap 'echo "failed: $BASH_COMMAND" >&2' ERR
  is() { [ "$1" = "$2" ] || { echo "'$1' should be '$2'" >&2; false; }; }
  refused() { local why=$1 said; shift; ! said=$("$@" 2>&1) && is "${said##*: }" "$why"; }
  nobody() { setpriv --reuid 65534 --regid 65534 --clear-groups "$@"; }
  survey() {
    (cd "$1"; find . ! -type d -printf '%p %y %m %n %s %U %T@ %l\0' -o -printf '%p %m %n %T@\0' | sort -z)
  }
  export LC_ALL=C HOME=$L GIT_CONFIG_NOSYSTEM=1
  umask 022
)sh";

class Programs : public testing::Test {
 protected:
  explicit Programs(const standin::ClusterOptions& options = {}) : cluster_(options) {}
  ~Programs() override {
    EXPECT_EQ(mount_.Stop(), 0);
    for (int i = 0; i < Servers; ++i) EXPECT_EQ(cluster_.server(i).Complaints().size(), 0u);
  }

  int Run(const std::string& script) {
    return Shell("L=$(mktemp -dp " + scratch + "); cd " + mount_.path() + Helpers + script);
  }
  int Open(const std::string& name, int flags) {
    return open((mount_.path() + name).c_str(), flags | O_CLOEXEC, 0644);
  }
  standin::Node& master() { return cluster_.server(0); }
  // Returns how many calls of this procedure, or of any, the servers have got.
  int Calls(int procedure = -1) {
    int sum = 0;
    for (int i = 0; i < Servers; ++i) {
      for (const standin::Request& call : cluster_.server(i).Log()) {
        sum += procedure < 0 || call.procedure == procedure;
      }
    }
    return sum;
  }
  // The next read that reaches a server gets this fault. AwaitTheRead() waits for this read.
  void DelayARead(const standin::Fault& fault) {
    readsBefore_ = Calls(FileReadMCProc);
    for (int i = 0; i < Servers; ++i) {
      cluster_.server(i).Inject(FileServerProgramId, FileReadMCProc, fault);
    }
  }
  void AwaitTheRead() {
    while (Calls(FileReadMCProc) == readsBefore_) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    for (int i = 0; i < Servers; ++i) cluster_.server(i).Heal();
  }
  void EndDelays() {
    for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
  }

  int readsBefore_ = 0;
  standin::Cluster cluster_;
  standin::FileTree& files_ = cluster_.files();
  Mount mount_;
};

TEST_F(Programs, CopyAndUnpackATree) {
  files_.MakeDir("/", {.chunkSize = 1 << 20});
  EXPECT_EQ(Run(R"sh(
    mkdir -p $L/tree/{a/b,empty,closed}; pushd $L/tree >/dev/null
    head -c 3000000 /dev/urandom > a/big
    echo text > a/b/small; ln a/b/small hard; : > nothing
    ln -s a/b/small relative; ln -s /no/such dangling; mkfifo -m 640 pipe
    echo end | dd of=sparse bs=1 seek=9000000 status=none; truncate -s 12000000 sparse
    for name in 'with blank' $'line\nbreak' $'\xff\xfe' -dash "$(printf %0255d 7)"; do echo "$name" > "./$name"; done
    echo x > closed/readonly; chmod 444 closed/readonly; chmod 555 closed
    chmod 4751 a/big; chmod 1777 empty
    find . -exec touch -hd @1500000000.123 {} +
    popd >/dev/null

    cp -a $L/tree copied
    mkdir unpacked; tar -C $L/tree -cS --format=posix . | tar -C unpacked -xp
    mkdir $L/back; tar -C copied -c --format=posix . | tar -C $L/back -xp
    for copy in copied unpacked $L/back; do
      diff -r --no-dereference -x pipe $L/tree $copy
      diff -a <(survey $L/tree | tr '\0' '\n') <(survey $copy | tr '\0' '\n')
    done
    rm -r copied unpacked
  )sh"),
            0);
  EXPECT_EQ(files_.ListAll("/"), std::vector<std::string>{"/vorl"});
}

TEST_F(Programs, Git) {
  EXPECT_EQ(Run(R"sh(
    git config --global user.name Ann; git config --global user.email ann@example.org
    git config --global init.defaultBranch main
    git init -q work; cd work
    for round in 1 2 3; do
      mkdir -p d$round; for i in $(seq 8); do seq $((round * i * 400)) > d$round/f$i; done
      echo $round >> log; git add .; git commit -qm "Round $round"
    done
    git gc -q; git fsck --strict; is "$(git status --porcelain)" ""
    git clone -q . ../clone; git -C ../clone fsck; diff -r -x .git . ../clone
    cd ..; rm -rf work clone
  )sh"),
            0);
  EXPECT_EQ(files_.ListAll("/"), std::vector<std::string>{"/vorl"});
}

TEST_F(Programs, FioVerifies) {
  files_.MakeDir("/", {.chunkSize = 1 << 20});
  for (const char* way : {"--rw=write --bs=1m --size=12m", "--rw=randwrite --bsrange=1k-70k",
                          "--rw=randwrite --bs=16k --direct=1", "--rw=randwrite --ioengine=mmap"}) {
    EXPECT_EQ(Run(std::string("fio --name=f --size=3m --verify=crc32c --verify_state_save=0 ") +
                  way + " >$L/said || { cat $L/said; false; }; rm f.0.0"),
              0)
        << way;
  }
}

TEST_F(Programs, ASecondUserActsAsHimself) {
  if (Shell("setpriv --reuid 65534 true") != 0) GTEST_SKIP() << "There is only one user here";
  files_.MakeFile("/private", "secret", {.mode = 0600});
  files_.MakeFile("/tmp/shared", "old", {.mode = 0666});
  files_.MakeDir("/tmp", {.mode = 01777});
  EXPECT_EQ(Run(R"sh(
    refused 'Permission denied' nobody cat private
    refused 'Permission denied' nobody touch new
    cd tmp
    refused 'Operation not permitted' nobody rm shared
    nobody touch shared; nobody truncate -s 1 shared
    nobody bash -c 'mkdir dir; ln -s dir link; mkfifo pipe; umask 222; seq 50000 > readonly'
    is "$(stat -c %u:%g dir link pipe readonly | sort -u)" 65534:65534
    cmp readonly <(seq 50000)
    nobody bash -c 'umask 222; dd if=/dev/null of=cut bs=1 seek=5 status=none'
    is "$(stat -c %a:%s cut)" 444:5; nobody rm -f cut
    nobody fio --name=mapped --ioengine=mmap --rw=randwrite --size=1m --verify=crc32c \
      --verify_state_save=0 >/dev/null
    nobody bash -c 'exec 3>gone; rm gone'; nobody rm mapped.0.0
  )sh"),
            0);
  ASSERT_EQ(mount_.Stop(), 0);
  EXPECT_EQ(files_.List("/tmp"),
            (std::vector<std::string>{"dir", "link", "pipe", "readonly", "shared"}));

  int writes = 0;
  for (const standin::Request& call : master().Log()) {
    if (WriteFileRequest write; call.procedure == FileWriteMCProc) {
      ASSERT_TRUE(write.ParseFromString(call.message));
      EXPECT_EQ(write.creds().uid(), Nobody) << "write " << writes;
      ++writes;
    } else if (UnlinkRequest unlink; call.procedure == UnlinkProc) {
      ASSERT_TRUE(unlink.ParseFromString(call.message));
      EXPECT_EQ(unlink.creds().uid(), Nobody) << unlink.name();
    }
  }
  EXPECT_GT(writes, 8);

  Mount own("own", VORL_MOUNT);
  EXPECT_EQ(Run("refused 'Permission denied' nobody ls " + own.path() + R"sh(
    grep "/own fuse.vorl " /proc/self/mounts | grep nosuid | grep nodev | grep -q default_permissions
  )sh"),
            0);
}

TEST_F(Programs, WhomAnExpressionRefusesHasNoPartInWhatTheKernelKeeps) {
  if (Shell("setpriv --reuid 65534 true") != 0) GTEST_SKIP() << "There is only one user here";
  for (const char* path : {"/f", "/d/f"}) files_.MakeFile(path, "secret", {.mode = 0666});
  const int open = Open("/f", O_RDONLY);
  ASSERT_EQ(Run("is \"$(cat f)\" secret"), 0);
  for (const char* path : {"/f", "/d"}) files_.SetXAttr(path, "ace", "");

  const auto answer = [&](int procedure, const standin::Fault& fault) {
    for (int i = 0; i < Servers; ++i) {
      cluster_.server(i).Heal();
      cluster_.server(i).Inject(FileServerProgramId, procedure, fault);
    }
  };
  const auto grant = [&](int access) {
    answer(PermissionProc,
           {.times = 99, .forge = standin::Change<PermissionResponse>([access](auto* reply) {
                           reply->set_access(access);
                         })});
  };
  grant(AccessRead);
  EXPECT_EQ(Run(R"sh(
    is "$(nobody cat f)" secret
    refused 'Permission denied' nobody bash -c ': > f'
    refused 'Permission denied' nobody bash -c ': <> f'
  )sh"),
            0);
  EXPECT_EQ(files_.Read("/f"), "secret");
  grant(AccessModify);
  EXPECT_EQ(Run("refused 'Permission denied' nobody cat f; nobody bash -c 'echo >> f'"), 0);
  close(open);

  ASSERT_EQ(Run("cat d/f >/dev/null"), 0);
  answer(PathWalkPlusProc, {.times = 99, .status = EACCES});
  EXPECT_EQ(Run("refused 'Permission denied' nobody cat d/f"), 0);
}

TEST_F(Programs, AnOpenSeesAllThatAnotherHostHasAppended) {
  const std::string log = mount_.path() + "/logs/log", listed = mount_.path() + "/listed";
  std::string text = "line\n";
  for (const char* path : {"/logs/log", "/listed"}) files_.MakeFile(path, text);
  const auto append = [&](const std::string& line) {
    for (const char* path : {"/logs/log", "/listed"}) files_.Write(path, text.size(), line);
    text += line;
  };
  const auto read = [](const std::string& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path).rdbuf();
    return bytes.str();
  };
  const int follower = Open("/logs/log", O_RDONLY);
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(read(log), text) << "somebody has it open";
    ASSERT_EQ(Run("ls -l >/dev/null"), 0);
    append("more\n");
    EXPECT_EQ(read(listed), text) << "the kernel knows its size from the listing";
  }

  // A size that a look-up has told holds for the open file, too. `tail -f` would take a smaller one
  // for a new beginning.
  EXPECT_EQ(read(log), text);
  append("last\n");
  struct stat seen, followed;
  ASSERT_EQ(stat(log.c_str(), &seen), 0);
  EXPECT_EQ(seen.st_size, std::ssize(text));
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  ASSERT_EQ(fstat(follower, &followed), 0);
  EXPECT_EQ(followed.st_size, std::ssize(text));
  close(follower);
}

TEST_F(Programs, AnOpenBringsTheKernelTheSizeBeforeItSucceeds) {
  files_.MakeFile("/log");
  const int follower = Open("/log", O_RDONLY);
  char* const mapped = static_cast<char*>(mmap(0, 20000, PROT_READ, MAP_SHARED, follower, 0));
  const int copy = memfd_create("copy", 0);
  char last = 'a', seen;
  const std::pair<int, int> kOpens[] = {{1, O_RDONLY},    {4096, O_WRONLY}, {4097, O_WRONLY},
                                        {8192, O_RDONLY}, {8193, O_RDONLY}, {20000, O_WRONLY}};
  for (const auto& [size, flags] : kOpens) {
    ASSERT_EQ(Run("ls -l >/dev/null"), 0);
    files_.Write("/log", size - 1, std::string(1, ++last));  // another host does this
    close(Open("/log", flags));
    // The kernel asks for no size when a program touches a mapped page. Behind the file's end the
    // program would die, but pwrite() only fails.
    EXPECT_EQ(pwrite(copy, mapped + size - 1, 1, 0), 1) << size;
    EXPECT_TRUE(pread(copy, &seen, 1, 0) == 1 && seen == last) << size;
  }
  munmap(mapped, 20000);
  close(copy);
  close(follower);
}

TEST_F(Programs, AnOpenUndoesNothingThatAProgramIsWriting) {
  files_.MakeFile("/f", "12345");
  const int file = Open("/f", O_RDWR);
  char* const mapped =
      static_cast<char*>(mmap(0, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
  ASSERT_EQ(Run("ls -l >/dev/null"), 0);
  files_.Truncate("/f", 4);  // another host does this
  mapped[3] = 'x';
  close(Open("/f", O_RDONLY));
  EXPECT_EQ(msync(mapped, 4096, MS_SYNC), 0);
  munmap(mapped, 4096);
  close(file);
  EXPECT_EQ(files_.Read("/f").substr(0, 4), "123x");
}

TEST_F(Programs, AnOpenWaitsForNoRead) {
  files_.MakeFile("/f", "text");
  // A server that hangs would let the open wait, too, if it read.
  for (const char* change : {"ls -l", "cat f", "touch f", "echo line >>f", "truncate -s 3 f",
                             "echo line >f", "dd if=/dev/zero of=f bs=8k count=9 oflag=direct"}) {
    for (const bool otherHostAppends : {false, true}) {
      ASSERT_EQ(Run(change + std::string(" >/dev/null 2>&1")), 0);
      if (otherHostAppends) files_.Write("/f", files_.Read("/f").size(), "more");
      const int before = Calls(FileReadMCProc);
      close(Open("/f", O_RDWR));
      EXPECT_EQ(Calls(FileReadMCProc), before) << change;
    }
  }
}

TEST_F(Programs, WhoFollowsALogReadsNoZeros) {
  files_.MakeFile("/log");
  std::atomic<bool> ends = false, zeros = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      std::vector<char> bytes(1 << 16);
      const int log = Open("/log", O_RDONLY);
      while (!ends) {
        const ssize_t length = read(log, bytes.data(), bytes.size());
        if (length > 0 && memchr(bytes.data(), 0, length)) ends = zeros = true;
      }
      close(log);
    });
    threads.emplace_back([&] {
      for (struct stat seen; !ends;) stat((mount_.path() + "/log").c_str(), &seen);
    });
  }
  std::thread otherHost([&] {
    const std::string line(200, 'x');
    for (size_t size = 0; !ends; size += line.size()) {
      files_.Write("/log", size, line);
      std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
  });
  for (int i = 0; i < 200 && !ends; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(mount_.Stop(), 0) << "it has to end though programs go on reading";
  ends = true;
  otherHost.join();
  for (std::thread& thread : threads) thread.join();
  EXPECT_FALSE(zeros);
}

// An append has to change the page that the followers read. If the kernel dropped this page
// instead, they could get zeros.
TEST_F(Programs, AnAppendedLineIsInThePageThatFollowersRead) {
  files_.MakeFile("/log", "one ");
  const int follower = Open("/log", O_RDONLY), log = Open("/log", O_WRONLY | O_APPEND);
  const char* const mapped = static_cast<char*>(mmap(0, 4096, PROT_READ, MAP_SHARED, follower, 0));
  ASSERT_EQ(std::string(mapped, 4), "one ");
  const int before = Calls(FileReadMCProc);
  ASSERT_EQ(write(log, "two", 3), 3);
  EXPECT_EQ(std::string(mapped, 7), "one two");
  EXPECT_EQ(Calls(FileReadMCProc), before);
  munmap(const_cast<char*>(mapped), 4096);
  close(log);
  close(follower);
}

TEST_F(Programs, ReadsOfOtherPagesHideNoNewBytes) {
  const size_t size = 4 << 20;
  files_.MakeFile("/log", std::string(size - 4, 'x'));
  const int log = Open("/log", O_RDONLY), copy = memfd_create("copy", 0);
  char* const mapped = static_cast<char*>(mmap(0, size, PROT_READ, MAP_SHARED, log, 0));
  ASSERT_EQ(pwrite(copy, mapped + size - 8, 4, 0), 4);
  DelayARead({.delayMillis = 5000});
  std::thread reader([&] {
    char first;
    EXPECT_EQ(pread(log, &first, 1, 0), 1);
  });
  AwaitTheRead();
  files_.Write("/log", size - 4, "more");  // another host does this
  const auto start = std::chrono::steady_clock::now();
  struct stat seen;
  EXPECT_EQ(stat((mount_.path() + "/log").c_str(), &seen), 0);
  char end[9] = "";
  EXPECT_EQ(pwrite(copy, mapped + size - 8, 8, 0), 8);
  EXPECT_EQ(pread(copy, end, 8, 0), 8);
  EXPECT_STREQ(end, "xxxxmore");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
  EndDelays();
  reader.join();
  munmap(mapped, size);
  close(copy);
  close(log);
}

TEST_F(Programs, AnOpenFileShowsWhatAnotherHostHasChangedInItsMiddle) {
  files_.MakeFile("/f", std::string(20000, 'x'));
  const int file = Open("/f", O_RDONLY);
  for (int i = 0; i < 3; ++i) {
    char seen;
    ASSERT_EQ(pread(file, &seen, 1, 0), 1);
    const char count = '0' + i;
    files_.Write("/f", 0, std::string(1, count));  // another host does both
    files_.Write("/f", 20000 + i, "x");
    ASSERT_EQ(Run("ls >/dev/null"), 0);  // brings the mount the new size
    EXPECT_TRUE(pread(file, &seen, 1, 0) == 1 && seen == count) << seen;
  }
  close(file);
}

TEST_F(Programs, AFollowedLogDelaysNoListing) {
  using Millis = std::chrono::duration<double, std::milli>;
  Millis other(1000), log(1000);  // the shortest times
  const std::pair<std::string, Millis*> files[] = {{"/other", &other}, {"/log", &log}};
  for (const auto& [name, shortest] : files) files_.MakeFile(name);
  const int follower = Open("/log", O_RDONLY);
  // For an open file, the mount asks the cluster twice. On a busy machine it may take many rounds
  // until neither file is held up by something else.
  const auto isDelayed = [&] { return log > 2 * other + Millis(0.7); };
  for (int i = 0; i < 100 || (i < 1000 && isDelayed()); ++i) {
    for (const auto& [name, shortest] : files) {
      files_.Write(name, i, "x");  // another host does this
      const auto start = std::chrono::steady_clock::now();
      struct stat seen;
      ASSERT_EQ(stat((mount_.path() + name).c_str(), &seen), 0);
      *shortest = std::min<Millis>(*shortest, std::chrono::steady_clock::now() - start);
      ASSERT_EQ(seen.st_size, i + 1);
    }
  }
  EXPECT_FALSE(isDelayed()) << "each file of a listing would take a millisecond more: "
                            << log.count() << " against " << other.count();
  close(follower);
}

TEST_F(Programs, AChangeOfModeOrALinkBringsNoZeros) {
  for (const bool links : {false, true}) {
    SCOPED_TRACE(links ? "ln" : "chmod");
    const std::string name = links ? "/linked" : "/log", log = mount_.path() + name;
    files_.MakeFile(name, "text");
    const int follower = Open(name, O_RDONLY);
    std::atomic<bool> goesOn = false;
    DelayARead({.delayMillis = 1, .forge = [&](standin::Frame&) { goesOn.wait(false); }});
    std::string seen(8, '-');
    std::thread slow([&] { seen.resize(pread(follower, seen.data(), 8, 0)); });
    AwaitTheRead();
    files_.Write(name, 4, "more");  // another host does this
    auto change = std::async(std::launch::async, [&] {
      return links ? link(log.c_str(), (log + "2").c_str()) : chmod(log.c_str(), 0600);
    });
    // If the kernel took over the new size, it would wait for the read. After a link it always
    // does, for the file's time has changed.
    const auto status = change.wait_for(std::chrono::seconds(links ? 1 : 5));
    EXPECT_TRUE(links || status == std::future_status::ready);
    goesOn = true;
    goesOn.notify_all();
    slow.join();
    EXPECT_EQ(change.get(), 0);
    EXPECT_EQ(seen, std::string("textmore").substr(0, seen.size()));
    close(follower);
  }
}

TEST_F(Programs, AReadThatHangsHoldsUpNobodyElseInItsDirectory) {
  files_.MakeFile("/dir/f", "text");
  ASSERT_EQ(Run("ls -l dir >/dev/null"), 0);
  DelayARead({.delayMillis = standin::Fault::Long});
  const std::string dir = mount_.path() + "/dir";
  const pid_t reader = StartShell("cat " + dir + "/f >/dev/null");
  AwaitTheRead();
  files_.Write("/dir/f", 4, "more");  // another host does this
  const pid_t other = StartShell("ls -l " + dir + " >/dev/null; touch " + dir + "/new");
  pid_t ended = 0;
  for (int i = 0; i < 1000 && !ended; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ended = waitpid(other, nullptr, WNOHANG);
  }
  EXPECT_EQ(ended, other);
  EndDelays();
  EXPECT_EQ(WaitFor(reader), 0);
  if (!ended) WaitFor(other);
}

TEST_F(Programs, ALookUpThatHangsHoldsUpNoOtherInItsDirectory) {
  if (!VORL_LIBFUSE_LOOKS_UP_SIDE_BY_SIDE) GTEST_SKIP() << "This libfuse is too old";
  for (const char* name : {"/dir/a", "/dir/b"}) files_.MakeFile(name);
  ASSERT_EQ(Run("stat dir >/dev/null"), 0);
  master().Inject(FileServerProgramId, PathWalkPlusProc, {.delayMillis = standin::Fault::Long});
  const auto lookUp = [&](const char* name) {
    return std::async(std::launch::async,
                      [path = mount_.path() + name] { return access(path.c_str(), F_OK); });
  };
  auto hanging = lookUp("/dir/a");
  EXPECT_TRUE(master().WaitForDelayed(1));
  auto other = lookUp("/dir/b");
  EXPECT_EQ(other.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  master().EndDelays();
  EXPECT_EQ(hanging.get(), 0);
  EXPECT_EQ(other.get(), 0);
}

// `ls -l` of coreutils 9.7 also asks for the names of each file's extended attributes.
TEST_F(Programs, AListingOfWhatAnotherHostHasChangedAsksForNoFileAlone) {
  constexpr int Files = 200;
  const auto change = [&] {
    for (int i = 0; i < Files; ++i) files_.Write("/dir/" + std::to_string(i), i, "more");
  };
  for (int i = 0; i < Files; ++i) files_.MakeFile("/dir/" + std::to_string(i));
  ASSERT_EQ(Run("find dir -ls >/dev/null"), 0);
  change();
  const int before = Calls();
  ASSERT_EQ(Run("find dir -ls >/dev/null"), 0);
  EXPECT_LT(Calls() - before, 20);
}

TEST_F(Programs, ALargeDirectoryIsListedToItsEnd) {
  for (int i = 0; i < 2500; ++i) files_.MakeFile("/dir/" + std::to_string(i));
  EXPECT_EQ(Run("is $(ls dir | sort -u | wc -l) 2500"), 0);
}

TEST_F(Programs, ALateListingIsAskedForOnce) {
  for (int i = 0; i < 98; ++i) files_.MakeFile("/dir/" + std::to_string(i));
  const int dir = Open("/dir", O_RDONLY);
  for (int i = 0; i < Servers; ++i) {
    cluster_.server(i).Inject(FileServerProgramId, ReaddirProc, {.times = 9, .delayMillis = 1100});
  }
  const int before = Calls(ReaddirProc);
  char part[4096];
  while (getdents64(dir, part, sizeof part) > 0) continue;
  EXPECT_EQ(Calls(ReaddirProc) - before, 1);
  close(dir);
}

// The server lists the new files behind all others.
TEST_F(Programs, FilesThatAreReplacedWhileTheyAreListedComeOnce) {
  ASSERT_EQ(Run("mkdir dir; touch dir/{1..98}"), 0);
  const int dir = Open("/dir", O_RDONLY);
  // Some kernels ask the mount for 4 KiB at a time, and others for as much as the program does.
  alignas(dirent64) char part[4096];
  int entries = 0;
  std::set<std::string> names;
  while (const ssize_t size = getdents64(dir, part, sizeof part)) {
    ASSERT_TRUE(size > 0 && entries <= 100);
    for (ssize_t at = 0; at < size; ++entries) {
      const auto* const entry = reinterpret_cast<const dirent64*>(part + at);
      names.insert(entry->d_name);
      at += entry->d_reclen;
    }
    ASSERT_EQ(Run("mkdir -p new; touch new/{1..98}; mv new/* dir"), 0);
  }
  EXPECT_EQ(getdents64(dir, part, sizeof part), 0) << "after the end";
  close(dir);
  EXPECT_EQ(entries, 100);
  EXPECT_EQ(names.size(), 100u);
}

TEST_F(Programs, AFileThatGrowsWhileItIsListedKeepsItsSize) {
  for (int i = 0; i < 400; ++i) files_.MakeFile("/dir/" + std::to_string(i));
  const int file = Open("/dir/last", O_CREAT | O_WRONLY | O_APPEND);
  ASSERT_EQ(write(file, "one ", 4), 4);
  DIR* const dir = opendir((mount_.path() + "/dir").c_str());
  ASSERT_TRUE(readdir(dir));  // the daemon knows all entries now
  ASSERT_EQ(write(file, "two ", 4), 4);
  int entries = 1;
  while (readdir(dir)) ++entries;
  closedir(dir);
  ASSERT_EQ(write(file, "three", 5), 5);
  ASSERT_EQ(close(file), 0);
  EXPECT_EQ(entries, 403);
  EXPECT_EQ(files_.Read("/dir/last"), "one two three");
}

TEST_F(Programs, AListingThatIsUnderWayBringsNoOldSize) {
  for (int i = 0; i < 400; ++i) files_.MakeFile("/dir/" + std::to_string(i));
  files_.MakeFile("/dir/last");
  const std::string last = mount_.path() + "/dir/last";
  const auto sizeAfter = [&](const std::function<void()>& change) {
    DIR* const dir = opendir((mount_.path() + "/dir").c_str());
    readdir(dir);
    change();
    while (readdir(dir)) continue;
    closedir(dir);
    struct stat attr;
    return stat(last.c_str(), &attr) ? -1 : attr.st_size;
  };
  const auto anotherHostWrites = [&] {
    files_.Write("/dir/last", 0, "one");
    std::this_thread::sleep_for(std::chrono::seconds(1));
  };
  EXPECT_EQ(sizeAfter(anotherHostWrites), 3);
  EXPECT_EQ(sizeAfter([&] { EXPECT_EQ(truncate(last.c_str(), 7), 0); }), 7);
  const auto programOpensWhatHasGrown = [&] {
    files_.Write("/dir/last", 7, "two");
    close(Open("/dir/last", O_RDONLY));
  };
  EXPECT_EQ(sizeAfter(programOpensWhatHasGrown), 10);
}

TEST_F(Programs, AListingThatFailsDoesNotPassForAWholeOne) {
  files_.MakeFile("/dir/f");
  DIR* const dir = opendir((mount_.path() + "/dir").c_str());
  for (int i = 0; i < Servers; ++i) {
    cluster_.server(i).Inject(FileServerProgramId, ReaddirProc, {.status = ENOENT});
  }
  errno = 0;
  EXPECT_FALSE(readdir(dir));
  EXPECT_EQ(errno, ESTALE);
  closedir(dir);
}

TEST_F(Programs, AListedVolumeCanBeEntered) {
  files_.MakeVolume("/vol", "projects");
  files_.MakeFile("/vol/f", "inside");
  EXPECT_EQ(Run(R"sh(is "$(find . -name f -exec cat {} +)" inside)sh"), 0);
}

TEST_F(Programs, FsyncSendsAndTellsOfAFailure) {
  const int file = Open("/f", O_CREAT | O_WRONLY);
  ASSERT_EQ(write(file, "safe", 4), 4);
  EXPECT_EQ(fsync(file), 0);
  EXPECT_EQ(files_.Read("/f"), "safe");
  master().Inject(FileServerProgramId, FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(write(file, "lost", 4), 4);
  EXPECT_EQ(fdatasync(file) ? errno : 0, ENOSPC);
  close(file);
  mount_.Stop();  // returns 1 if it comes before the file's release
}

TEST_F(Programs, AFailedWriteShowsAtClose) {
  const std::pair<int, int> kCodes[] = {
      {ENOSPC, ENOSPC}, {136, EXDEV}, {137, EIO}, {20020, 0},  // no ticket: bytes are sent again
  };
  for (const auto& [status, told] : kCodes) {
    const int file = Open("/" + std::to_string(status), O_CREAT | O_WRONLY);
    master().Inject(FileServerProgramId, FileWriteMCProc, {.status = status});
    ASSERT_EQ(write(file, "lost", 4), 4);
    EXPECT_EQ(close(file) ? errno : 0, told) << status;
  }
  // If the file is never closed, the daemon's exit status tells of the failure.
  const int file = Open("/open", O_CREAT | O_WRONLY);
  master().Inject(FileServerProgramId, FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(write(file, "lost", 4), 4);
  EXPECT_EQ(mount_.Stop(), 1);
  close(file);
}

TEST_F(Programs, AnEarlierErrorCostsNoMappedPage) {
  files_.MakeFile("/f", std::string(8192, '.'));
  const int file = Open("/f", O_RDWR);
  const int other = Open("/f", O_WRONLY), third = Open("/f", O_WRONLY);
  master().Inject(FileServerProgramId, FileWriteMCProc, {.status = ENOSPC});
  ASSERT_EQ(write(other, "lost", 4), 4);
  EXPECT_EQ(close(other) ? errno : 0, ENOSPC);
  EXPECT_EQ(write(third, "?", 1) < 0 ? errno : 0, ENOSPC) << "only a mapped page is sent again";
  close(third);
  char* const mapped =
      static_cast<char*>(mmap(0, 8192, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
  mapped[5000] = 'x';
  EXPECT_EQ(msync(mapped, 8192, MS_SYNC) ? errno : 0, ENOSPC) << "this stream hears of it, too";
  munmap(mapped, 8192);
  EXPECT_EQ(files_.Read("/f")[5000], 'x');
  close(file);
  mount_.Stop();  // returns 1 if it comes before the file's release
}

TEST_F(Programs, ANameThatAnotherHostHasTakenIsOpened) {
  for (const int exclusive : {0, O_EXCL}) {
    const std::string name = "/" + std::to_string(exclusive);
    master().Inject(FileServerProgramId, CreateProc, {.delayMillis = standin::Fault::Long});
    std::thread otherHost([&] {
      EXPECT_TRUE(master().WaitForDelayed(1));
      files_.MakeFile(name, "first");
      master().EndDelays();
    });
    const int file = Open(name, O_CREAT | O_RDWR | exclusive), code = errno;
    otherHost.join();
    char text[8] = "";
    if (exclusive) {
      EXPECT_TRUE(file < 0 && code == EEXIST) << code;
    } else {
      EXPECT_TRUE(read(file, text, 7) == 5 && close(file) == 0) << code;
    }
  }
}

TEST_F(Programs, AFileThatAnotherHostHasMovedIsNoLongerWrittenByItsOldName) {
  files_.MakeFile("/seen", "old");
  ASSERT_EQ(Run("cat seen >/dev/null; printf old >made"), 0);
  for (const std::string name : {"/seen", "/made"}) files_.Rename(name, name + ".saved");
  ASSERT_EQ(Run("for name in seen made; do printf new >$name; done"), 0);
  for (const std::string name : {"/seen", "/made"}) {
    EXPECT_EQ(files_.Read(name + ".saved"), "old");
    EXPECT_EQ(files_.Read(name), "new");
  }
}

TEST_F(Programs, RmdirTakesNothingThatAnotherHostHasMade) {
  const std::string path = mount_.path() + "/lock";
  files_.MakeDir("/lock");
  const auto lockAgain = [&](standin::Frame&) { files_.MakeDir("/lock"); };
  master().Inject(FileServerProgramId, RmdirProc,
                  {.forge = lockAgain, .loseReply = true, .hangUp = true});
  EXPECT_EQ(rmdir(path.c_str()) ? errno : 0, 0);
  EXPECT_TRUE(files_.Exists("/lock"));

  struct stat seen;
  ASSERT_EQ(stat(path.c_str(), &seen), 0);
  files_.Remove("/lock");
  files_.MakeFile("/lock");
  EXPECT_EQ(rmdir(path.c_str()) ? errno : 0, ENOTDIR);
  EXPECT_TRUE(files_.Exists("/lock"));
}

TEST_F(Programs, ALinkCountTellsWhoHasTheLock) {
  const std::string own = mount_.path() + "/own";
  ASSERT_EQ(close(Open("/own", O_CREAT | O_WRONLY)), 0);
  master().Inject(FileServerProgramId, HardLinkProc, {.loseReply = true, .hangUp = true});
  EXPECT_EQ(link(own.c_str(), (mount_.path() + "/lock").c_str()) ? errno : 0, EEXIST);
  struct stat seen;
  ASSERT_EQ(stat(own.c_str(), &seen), 0);
  EXPECT_EQ(seen.st_nlink, 2);
}

TEST_F(Programs, AnAppendGoesBehindThatOfAnotherHost) {
  const std::string parts(3 << 20, 'x');  // the kernel sends it in parts of 1 MiB
  files_.MakeFile("/log", "one ");
  const int log = Open("/log", O_RDWR | O_APPEND);
  ASSERT_EQ(write(log, "two ", 4), 4);
  ASSERT_EQ(fsync(log), 0);
  files_.Write("/log", 8, "other ");
  std::this_thread::sleep_for(std::chrono::seconds(3));
  ASSERT_EQ(write(log, parts.data(), parts.size()), static_cast<ssize_t>(parts.size()));
  void* const page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, log, 0);
  memcpy(page, "ONE", 3);
  munmap(page, 4096);
  ASSERT_EQ(close(log), 0);
  EXPECT_TRUE(files_.Read("/log") == "ONE two other " + parts) << files_.Read("/log", 0, 20);

  // The parts of a direct write come side by side.
  EXPECT_EQ(Run(R"sh(
    head -c 8M /dev/urandom >$L/bytes
    for i in 1 2 3 4; do dd if=$L/bytes of=direct bs=8M oflag=append,direct conv=notrunc status=none; done
    cmp direct <(cat $L/bytes{,,,})
  )sh"),
            0);
}

TEST_F(Programs, AnEmptiedLogBeginsWithTheNextLine) {
  files_.MakeDir("/logs", {.chunkSize = 1 << 16});
  files_.MakeFile("/logs/log", std::string(1 << 16, 'x'));
  const int log = Open("/logs/log", O_WRONLY | O_APPEND);
  // The mount has asked for the file's end, and now has to ask for a chunk before it writes there.
  master().Inject(FileServerProgramId, AllocateFidProc, {.delayMillis = standin::Fault::Long});
  std::thread appending([&] { EXPECT_EQ(write(log, "old", 3), 3); });
  EXPECT_TRUE(master().WaitForDelayed(1));
  auto emptied =
      std::async(std::launch::async, [&] { return Open("/logs/log", O_WRONLY | O_TRUNC); });
  emptied.wait_for(std::chrono::milliseconds(500));  // it must not overtake the append
  master().EndDelays();
  appending.join();
  EXPECT_EQ(close(emptied.get()), 0);
  ASSERT_EQ(write(log, "new", 3), 3);
  EXPECT_EQ(close(log), 0);
  EXPECT_TRUE(files_.Read("/logs/log") == "new") << files_.Read("/logs/log").size();
}

TEST_F(Programs, ARemovedFileLastsUntilItsRelease) {
  files_.MakeFile("/dir/f", "kept");
  const int file = Open("/dir/f", O_RDWR);
  EXPECT_EQ(Run(R"sh(
    rm dir/f; is "$(ls -A dir)" .fusef
    refused 'Directory not empty' rmdir dir
  )sh"),
            0);
  char text[8] = "";
  EXPECT_EQ(read(file, text, 7), 4);
  // The server delays the release, and rmdir has to wait for it.
  master().Inject(FileServerProgramId, UnlinkProc, {.delayMillis = standin::Fault::Long});
  const int before = master().Calls(FileServerProgramId, RmdirProc);
  ASSERT_EQ(close(file), 0);
  ASSERT_TRUE(master().WaitForDelayed(1));
  std::thread server([&] {
    EXPECT_TRUE(master().WaitForCalls(FileServerProgramId, RmdirProc, before + 1));
    // Gives the mount time for a second rmdir, which would come too early.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    master().EndDelays();
  });
  const auto start = std::chrono::steady_clock::now();
  const int code = rmdir((mount_.path() + "/dir").c_str()) ? errno : 0;
  // On a busy machine the release may take longer than the daemon waits.
  const bool waited = std::chrono::steady_clock::now() - start >= std::chrono::seconds(1);
  EXPECT_TRUE(code == 0 || (code == ENOTEMPTY && waited)) << code;
  server.join();
  EXPECT_LE(master().Calls(FileServerProgramId, RmdirProc), before + 2);
}

TEST_F(Programs, AttributesAndOddFiles) {
  files_.MakeDir("/packed", {.chunkSize = 65536, .compressor = FCT_LZ4});
  files_.MakeVolume("/vol", "projects");
  files_.MakeKvFile("/vol/pairs", VarKey);
  EXPECT_EQ(Run(R"sh(
    cmp .dfs_attributes <(printf 'Compression=false\nChunkSize=268435456\n')
    cmp packed/.dfs_attributes <(printf 'Compression=true\nChunkSize=65536\n')
    touch f
    exec 3<f; chmod 600 f
    is "$(stat -c %o - <&3; stat -c %o . f)" $'8192\n8192\n8192'
    refused 'Permission denied' tee .dfs_attributes </dev/null
    refused 'Operation not permitted' rm .dfs_attributes
    refused 'Operation not permitted' mv f .dfs_attributes

    setfattr -n user.colour -v blue f
    is "$(getfattr -d f)" $'# file: f\nuser.colour="blue"'
    setfattr -x user.colour f
    refused 'No such attribute' getfattr -n user.colour f
    refused 'Operation not supported' setfattr -n security.label -v x f
    refused 'Operation not supported' getfattr -n security.label f

    refused 'Invalid argument' touch -d @-5 f
    refused 'File name too long' touch "$(printf %0256d 0)"
    refused 'Invalid cross-device link' ln f vol/f
    is "$(stat -fc '%S %b' .)" "4096 268435456"
    is "$(ls vol)" pairs
    flock f true
  )sh"),
            0);
  const std::string f = mount_.path() + "/f", g = mount_.path() + "/g";
  EXPECT_EQ(setxattr(f.c_str(), "user.a", "12", 2, XATTR_REPLACE) ? errno : 0, ENODATA);
  EXPECT_EQ(setxattr(f.c_str(), "user.a", "12", 2, XATTR_CREATE) ? errno : 0, 0);
  EXPECT_EQ(setxattr(f.c_str(), "user.a", "12", 2, XATTR_CREATE) ? errno : 0, EEXIST);
  char value;
  EXPECT_EQ(getxattr(f.c_str(), "user.a", &value, 1) ? errno : 0, ERANGE);
  EXPECT_EQ(renameat2(AT_FDCWD, f.c_str(), AT_FDCWD, g.c_str(), RENAME_NOREPLACE) ? errno : 0,
            EINVAL);
}

TEST_F(Programs, ASignalFlushesAndClosesWhatIsOpen) {
  const int kept = Open("/kept", O_CREAT | O_WRONLY), gone = Open("/gone", O_CREAT | O_WRONLY);
  ASSERT_EQ(unlink((mount_.path() + "/gone").c_str()), 0);
  ASSERT_EQ(write(kept, "buffered", 8), 8);
  EXPECT_EQ(mount_.Stop(), 0);
  EXPECT_FALSE(mount_.IsThere());
  EXPECT_EQ(files_.Read("/kept"), "buffered");
  EXPECT_EQ(files_.List("/"), (std::vector<std::string>{"kept", "vorl"}));
  close(kept);
  close(gone);
}

TEST_F(Programs, AnOpenThatFailsForWantOfMemoryLeavesNothing) {
  Mount poor("poor", VORL_MOUNT_SHORT_OF_MEMORY);
  int failed = 0;
  for (int i = 0; i < 60; ++i) {
    const std::string name = "/" + std::to_string(i);
    files_.MakeFile(name);
    kill(poor.pid(), SIGUSR2);
    for (const int flags : {O_RDONLY, O_CREAT | O_WRONLY}) {
      const int file = open((poor.path() + name + (flags ? "new" : "")).c_str(), flags, 0644);
      file < 0 ? ++failed : close(file);
    }
  }
  EXPECT_GT(failed, 0);
  EXPECT_EQ(poor.Stop(), 0);
}

TEST_F(Programs, ASignalThatTheMountWasStartedToIgnoreDoesNotEndIt) {
  Mount background("background", "env --ignore-signal=HUP --ignore-signal=INT " VORL_MOUNT);
  for (const int one : {SIGHUP, SIGINT}) kill(background.pid(), one);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_EQ(waitpid(background.pid(), nullptr, WNOHANG), 0);
  EXPECT_EQ(Shell("touch " + background.path() + "/f"), 0);
  EXPECT_EQ(background.Stop(), 0);
}

TEST_F(Programs, ASecondSignalEndsAMountThatWaitsForItsCluster) {
  master().Inject(FileServerProgramId, PathWalkPlusProc, {.delayMillis = standin::Fault::Long});
  master().Inject(FileServerProgramId, LookupProc, {.delayMillis = standin::Fault::Long});
  const pid_t waiting = StartShell("! ls " + mount_.path() + "/new");
  ASSERT_TRUE(master().WaitForDelayed(1));
  for (int i = 0; i < 2; ++i) kill(mount_.pid(), SIGTERM);  // together they count as one signal
  std::this_thread::sleep_for(std::chrono::seconds(1));
  EXPECT_EQ(waitpid(mount_.pid(), nullptr, WNOHANG), 0);
  EXPECT_EQ(mount_.Stop(), 1);
  EXPECT_EQ(WaitFor(waiting), 0) << "ls waits for a mount that has ended";
  master().EndDelays();
}

TEST_F(Programs, AnUnmountEndsTheDaemon) {
  ASSERT_EQ(umount(mount_.path().c_str()), 0);
  EXPECT_EQ(mount_.WaitForEnd(), 0);
  EXPECT_EQ(Shell(VORL_MOUNT " --cluster unknown " + mount_.path() + " 2>/dev/null"), 1);
}

TEST_F(Programs, TheDaemonDoesWhatTheLocationServiceSays) {
  standin::AskToRegisterAgain(&cluster_);
  ASSERT_TRUE(cluster_.rada().WaitForCalls(RadaProgramId, rada::FileServerRegisterProc, 2));
  EXPECT_EQ(Run("touch f"), 0);
  standin::AskToShutDown(&cluster_);
  EXPECT_EQ(mount_.WaitForEnd(), 1);
  EXPECT_FALSE(mount_.IsThere());
}

TEST_F(Programs, AMountThatCannotRegisterAgainFlushesFirst) {
  const int file = Open("/f", O_CREAT | O_WRONLY);
  ASSERT_EQ(write(file, "buffered", 8), 8);
  const std::string name = cluster_.installRoot().path() + "/hostname";
  ASSERT_EQ(rename(name.c_str(), (name + ".away").c_str()), 0);
  standin::AskToRegisterAgain(&cluster_);
  EXPECT_EQ(mount_.WaitForEnd(), 1);
  EXPECT_EQ(files_.Read("/f"), "buffered");
  close(file);
  EXPECT_EQ(Shell(VORL_MOUNT " " + mount_.path() + " 2>/dev/null"), 1) << "it can't start, either";
}

class SecurePrograms : public Programs {
 protected:
  SecurePrograms() : Programs({.secure = true}) {}
};

TEST_F(SecurePrograms, WriteAndReadBack) {
  EXPECT_EQ(Run(R"sh(
    mkdir dir; seq 300000 > dir/f; mv dir/f dir/g
    cmp dir/g <(seq 300000); is "$(ls dir)" g
  )sh"),
            0);
}

}  // namespace
}  // namespace vorl::mount

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  return vorl::mount::RunApart(280, [] { return RUN_ALL_TESTS(); });
}
