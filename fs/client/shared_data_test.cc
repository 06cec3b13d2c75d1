// Several programs share files, a table and a group's messages, while replies are lost and one of
// them stands still.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/soak.h"
#include "testing/cluster/standin_process.h"
#include "testing/cluster/stream_groups.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using standin::Cluster;
using standin::Soak;

constexpr int Servers = 3, Members = 2, Partitions = 4, Rows = 20;

// What the programs tell each other. They share this memory.
struct Board {
  std::atomic<bool> isNearlyOver = false;  // if set, no new table is begun
  std::atomic<bool> isLastTable = false;
  std::atomic<bool> isOver = false;
  std::atomic<int> checked = 0;
  std::atomic<int> turns = 0;       // how many files TakeFiles() has taken
  std::atomic<int64_t> logged = 0;  // how many bytes the log has at least
  std::atomic<int> readings = 0;    // how often ReadLog() has checked the log
  std::atomic<int> replaced = 0;    // the generation of the table /live
  std::atomic<int> seen = 0;        // the generation that UseTable() has read last
  // The offset behind the last message that any member has read.
  std::atomic<int64_t> delivered[Partitions] = {};
  std::atomic<int64_t> cursors[Partitions] = {};
  std::atomic<int64_t> allCommitted = -1;  // no cursor may be before this offset; -1: not known
  std::atomic<int> loner = -1;             // the only member that may be in the group; -1: all may
  std::atomic<int> members = 0;
  std::atomic<int> commits[Members] = {};
  std::atomic<int> looks = 0;  // how often LookAtCursors() has read all cursors
};

void Pause() {
  std::this_thread::sleep_for(2ms);
}

template <class Done>
void Await(const char* what, const Done& done) {
  const auto giveUp = std::chrono::steady_clock::now() + 60s;
  while (!testing::Test::HasFailure() && !done()) {
    ASSERT_TRUE(std::chrono::steady_clock::now() < giveUp) << "in vain: " << what;
    Pause();
  }
}

// A process that starts the library for itself. The parent process must not have started it.
class Program {
 public:
  explicit Program(const std::function<void()>& run) {
    fflush(stdout);
    if ((pid_ = fork()) != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    run();
    fflush(stdout);
    _exit(testing::Test::HasFailure());
  }
  ~Program() {
    Signal(SIGCONT);
    int status = -1;
    EXPECT_EQ(pid_, waitpid(pid_, &status, 0));
    EXPECT_EQ(0, status);
  }
  Program(const Program&) = delete;

  void Signal(int signal) const { kill(pid_, signal); }
  bool HasEnded() const {
    siginfo_t ended = {};
    return waitid(P_PID, pid_, &ended, WEXITED | WNOHANG | WNOWAIT) == 0 && ended.si_pid != 0;
  }

 private:
  pid_t pid_;
};

// Files.

std::string ReadAll(hdfsFS fs, const std::string& path) {
  const hdfsFile file = hdfsOpenFile(fs, path.c_str(), O_RDONLY, 0, 0, 0);
  EXPECT_TRUE(file) << path << ": " << strerror(errno);
  if (!file) return {};
  std::string bytes, part(64 << 10, 0);
  int got;
  while ((got = hdfsRead(fs, file, part.data(), part.size())) > 0) bytes.append(part, 0, got);
  EXPECT_EQ(0, got) << path << ": " << strerror(errno);
  EXPECT_EQ(0, hdfsCloseFile(fs, file));
  return bytes;
}

bool Exists(hdfsFS fs, const std::string& path) {
  return hdfsExists2(fs, path.c_str()) == 0;
}

void Write(hdfsFS fs, const std::string& path, int flags, const std::string& text) {
  const hdfsFile file = hdfsOpenFile(fs, path.c_str(), flags, 0, 0, 0);
  ASSERT_TRUE(file) << path << ": " << strerror(errno);
  EXPECT_EQ(text.size(), hdfsWrite(fs, file, text.data(), text.size()));
  EXPECT_EQ(0, hdfsCloseFile(fs, file));
}

// Makes the file /turn again whenever it is gone.
void MakeFiles(Board* board) {
  const hdfsFS fs = hdfsConnect("default", 0);
  for (int turn = 0; !board->isOver; Pause()) {
    if (!Exists(fs, "/turn")) Write(fs, "/turn", O_WRONLY, std::to_string(turn++));
  }
}

// Renames or deletes /turn whenever it is there. Each file must come once, and in its order.
void TakeFiles(Board* board) {
  const hdfsFS fs = hdfsConnect("default", 0);
  while (!board->isOver && !testing::Test::HasFailure()) {
    Pause();
    if (!Exists(fs, "/turn")) continue;
    const std::string text = ReadAll(fs, "/turn"), expected = std::to_string(board->turns);
    if (text.empty()) continue;  // not written yet
    ASSERT_EQ(expected, text);
    if (board->turns % 2) {
      EXPECT_EQ(0, hdfsDelete(fs, "/turn", 0)) << strerror(errno);
    } else {
      EXPECT_EQ(0, hdfsRename(fs, "/turn", "/taken")) << strerror(errno);
      ASSERT_EQ(expected, ReadAll(fs, "/taken"));
    }
    ++board->turns;
    ++board->checked;
  }
}

void WriteLog(Board* board) {
  const hdfsFS fs = hdfsConnect("default", 0);
  const std::string line(500, 'l');  // long enough to fill a page while the log is read
  for (; !board->isOver; std::this_thread::sleep_for(50ms)) {
    Write(fs, "/log", O_WRONLY | O_APPEND, line);
    board->logged += line.size();
  }
}

// Reads the log again and again, and also keeps it open. Bytes that another program has appended
// must be seen after three seconds.
void ReadLog(Board* board) {
  const hdfsFS fs = hdfsConnect("default", 0);
  Await("the log", [&] { return board->logged > 0; });
  const hdfsFile open = hdfsOpenFile(fs, "/log", O_RDONLY, 0, 0, 0);
  while (!board->isOver) {
    const size_t logged = board->logged;
    size_t length = 0;
    for (int i = 0; i < 10; ++i) {
      std::this_thread::sleep_for(350ms);
      length = ReadAll(fs, "/log").size();
    }
    EXPECT_GE(length, logged);
    ++board->readings;
    ++board->checked;
  }
  EXPECT_EQ(0, hdfsCloseFile(fs, open));
}

// A table.

const byte_t* AsBytes(std::string_view text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

class Table {
 public:
  explicit Table(std::string path) : path_(std::move(path)) {
    EXPECT_EQ(0, hb_connection_create(nullptr, nullptr, &connection_));
    EXPECT_EQ(0, hb_client_create(connection_, &client_));
  }

  void Make() {
    hb_admin_t admin;
    hb_columndesc family;
    hb_admin_create(connection_, &admin);
    hb_coldesc_create(AsBytes("f"), 1, &family);
    EXPECT_EQ(0, hb_admin_table_create(admin, nullptr, path_.c_str(), &family, 1));
    hb_coldesc_destroy(family);
    hb_admin_destroy(admin, nullptr, nullptr);
  }

  void Put(const std::string& key, int value) {
    hb_put_t put;
    const std::string text = std::to_string(value);
    hb_put_create(AsBytes(key), key.size(), &put);
    hb_put_add_column(put, AsBytes("f"), 1, AsBytes("q"), 1, AsBytes(text), text.size());
    hb_mutation_set_table(put, path_.data(), path_.size());
    hb_mutation_set_bufferable(put, false);
    EXPECT_EQ(0, hb_mutation_send(client_, put, OnPut, this));
    Answer();
    hb_mutation_destroy(put);
  }

  // Answers the row's value, or -1 if there is no such row.
  int Get(const std::string& key) {
    hb_get_t get;
    hb_get_create(AsBytes(key), key.size(), &get);
    hb_get_set_table(get, path_.data(), path_.size());
    value_ = -1;
    EXPECT_EQ(0, hb_get_send(client_, get, OnGet, this));
    Answer();
    hb_get_destroy(get);
    return value_;
  }

 private:
  static void OnPut(int32_t err, hb_client_t, hb_mutation_t, hb_result_t, void* self) {
    static_cast<Table*>(self)->Answered(err);
  }
  static void OnGet(int32_t err, hb_client_t, hb_get_t, hb_result_t row, void* self) {
    const hb_cell_t* cell;
    if (row && hb_result_get_cell_at(row, 0, &cell) == 0) {
      static_cast<Table*>(self)->value_ =
          std::stoi(std::string(reinterpret_cast<char*>(cell->value), cell->value_len));
    }
    if (row) hb_result_destroy(row);
    static_cast<Table*>(self)->Answered(err);
  }
  void Answered(int32_t err) {
    EXPECT_EQ(0, err) << path_;
    isAnswered_ = true;
  }
  void Answer() {
    while (!isAnswered_.exchange(false)) Pause();
  }

  const std::string path_;
  hb_connection_t connection_ = nullptr;
  hb_client_t client_ = nullptr;
  std::atomic<bool> isAnswered_ = false;
  int value_;
};

std::string RowKey(int row) {
  return "row" + std::to_string(row);
}

// Fills the table /next and renames it to /live, over and over.
void ReplaceTable(Board* board) {
  const hdfsFS fs = hdfsConnect("default", 0);
  Table next("/next");
  for (int generation = 1; !board->isNearlyOver; ++generation) {
    next.Make();
    for (int row = 0; row < Rows; ++row) next.Put(RowKey(row), generation);
    // Between the two renames there is no table /live. So wait until the other program has opened
    // it.
    if (generation == 2) Await("the table's user", [&] { return board->seen > 0; });
    const std::string old = "/old" + std::to_string(generation);
    const int err = generation > 1 ? hdfsRename(fs, "/live", old.c_str()) : 0;
    EXPECT_EQ(0, err | hdfsRename(fs, "/next", "/live")) << strerror(errno);
    board->replaced = generation;
    std::this_thread::sleep_for(500ms);
  }
  board->isLastTable = true;
  while (!board->isOver) Pause();
}

void UseTable(Board* board) {
  Await("the table", [&] { return board->replaced > 0; });
  Table live("/live");
  for (; !board->isOver; Pause()) {
    const int generation = live.Get(RowKey(0));
    EXPECT_GE(generation, board->seen);
    board->seen = generation;
    ++board->checked;
    live.Put("user", generation);
  }
}

// A group.

class Consumer {
 public:
  explicit Consumer(const std::string& name) {
    streams_config_t config;
    streams_config_create(&config);
    for (const auto& [key, value] : {std::pair("group.id", "g"),
                                     {"client.id", name.c_str()},
                                     {"auto.offset.reset", "earliest"},
                                     {"enable.auto.commit", "false"}}) {
      streams_config_set(config, key, value);
    }
    EXPECT_EQ(0, streams_consumer_create(config, &handle_));
    streams_config_destroy(config);
  }
  ~Consumer() { EXPECT_EQ(0, streams_consumer_destroy(handle_)); }
  operator streams_consumer_t() const { return handle_; }

 private:
  streams_consumer_t handle_ = nullptr;
};

// Reads messages as a member of the group, until the test ends or this member has to leave the
// group.
void ReadAsMember(Board* board, int number) {
  const Consumer member("member" + std::to_string(number));
  const auto isIn = [=] { return board->loner == -1 || board->loner == number; };
  const char* topic = "/stream:t";
  EXPECT_EQ(0, streams_consumer_subscribe_topics(member, &topic, 1, nullptr, nullptr, nullptr));
  for (int polls = 1; !board->isOver && isIn(); ++polls) {
    if (polls % 10 == 0 && streams_consumer_commit_all_sync(member) == 0) ++board->commits[number];
    streams_consumer_record_t* records;
    uint32_t count = 0;
    EXPECT_EQ(0, streams_consumer_poll(member, 5, &records, &count));
    if (count == 0) continue;
    streams_topic_partition_t from;
    int partition = 0;
    int64_t offset = -1;
    streams_consumer_record_get_topic_partition(records[0], &from);
    streams_topic_partition_get_partition_id(from, &partition);
    EXPECT_EQ(0, streams_msg_get_offset(records[0], 0, &offset));
    streams_consumer_record_destroy(records[0]);
    Pause();  // so that some messages are unread when this program is stopped
    ++board->checked;
    std::atomic<int64_t>& delivered = board->delivered[partition];
    EXPECT_LE(offset, delivered) << "messages of " << partition << " were skipped";
    for (int64_t last = delivered; last <= offset;) {
      if (delivered.compare_exchange_weak(last, offset + 1)) break;
    }
  }
}

void BeMember(Board* board, int number) {
  for (; !board->isOver; Pause()) {
    if (board->loner != -1) continue;
    ++board->members;
    ReadAsMember(board, number);
    --board->members;
  }
}

void LookAtCursors(Board* board) {
  const Consumer onlooker("onlooker");
  for (; !board->isOver; Pause()) {
    for (int i = 0; i < Partitions; ++i) {
      streams_topic_partition_t partition;
      streams_topic_partition_create("/stream:t", i, &partition);
      int64_t cursor = 0;
      const int64_t due = board->allCommitted;
      const int err = streams_consumer_committed(onlooker, partition, &cursor);
      EXPECT_TRUE(err == 0 || err == ENOMSG) << err;
      // `due` was read first, so the cursor can't be before it.
      EXPECT_LE(due, cursor) << "the cursor of " << i << " has moved back";
      board->cursors[i] = cursor;
      streams_topic_partition_destroy(partition);
    }
    ++board->looks;
  }
}

// The functions from here on run in the stand-in cluster's process.

int SetUpCluster(Cluster& cluster) {
  cluster.installRoot().Write("conf/dbclient.conf", "");
  cluster.streams().AddTopic(cluster.AddStream("/stream"), "t", Partitions);
  cluster.streams().groups().SetSilenceLimit(1000);
  return 0;
}

int Append(Cluster& cluster, int messages) {
  for (int i = 0; i < Partitions; ++i) {
    cluster.streams().Append(cluster.files().FidOf("/stream"), "t", i,
                             std::vector<standin::StreamMessage>(messages, {"", "value"}));
  }
  return 0;
}

// Makes the servers lose the next reply. The repeated request then comes late, when other programs
// have gone on.
int LoseReply(Cluster& cluster, int procedure) {
  for (int i = 0; i < Servers; ++i) {
    cluster.server(i).Inject(FileServerProgramId, procedure, {.loseReply = true, .hangUp = true});
    cluster.server(i).Inject(FileServerProgramId, procedure, {.delayMillis = 100});
  }
  return 0;
}

// Answers how many rows of this generation the table has.
int CountRows(Cluster& cluster, int generation) {
  const FidMsg table = cluster.files().FidOf("/live");
  int rows = 0;
  for (int i = 0; i < Rows; ++i) {
    rows += cluster.tables().GetCell(table, RowKey(i), "f", "q") == std::to_string(generation);
  }
  return rows;
}

TEST(SharedData, IsWhatAllProgramsHaveMadeOfIt) {
  standin::StandinProcess standin({.servers = Servers});
  standin.Run(+SetUpCluster);
  auto* const board =
      new (mmap(nullptr, sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
          Board;
  std::list<Program> programs;
  const auto start = [&](auto role, auto... more) {
    return &programs.emplace_back([=] { role(board, more...); });
  };
  for (const auto role :
       {MakeFiles, TakeFiles, WriteLog, ReadLog, ReplaceTable, UseTable, LookAtCursors}) {
    start(role);
  }
  const Program* members[Members];
  for (int i = 0; i < Members; ++i) members[i] = start(BeMember, i);

  std::mt19937 random(standin::SoakSeed());
  int64_t appended = 0;
  const auto append = [&] {
    const int messages = 50 + random() % 50;
    standin.Run([=](Cluster& cluster) { return Append(cluster, messages); });
    appended += messages;
  };
  const auto isCommitted = [&] {
    return std::ranges::all_of(board->cursors, [&](int64_t cursor) { return cursor == appended; });
  };
  const auto await = [&](const char* what, const std::function<bool()>& done) {
    Await(what, [&] {
      EXPECT_FALSE(std::ranges::any_of(programs, &Program::HasEnded)) << "too early";
      return done();
    });
  };
  const auto awaitMore = [&](const char* what, const std::atomic<int>& count, int more) {
    await(what, [&, enough = count + more] { return count >= enough; });
  };
  for (Soak soak(3); !HasFailure() && soak.Next();) {
    const int late = random() % Members;
    await("all members", [&] { return board->members == Members; });
    append();
    std::this_thread::sleep_for((20 + random() % 50) * 1ms);
    members[late]->Signal(SIGSTOP);
    append();
    const int procedure = random() % 2 ? RenameProc : UnlinkProc;
    standin.Run([=](Cluster& cluster) { return LoseReply(cluster, procedure); });
    awaitMore("more files", board->turns, 4);
    awaitMore("a new table", board->replaced, 1);
    await("the others' commits", isCommitted);
    board->allCommitted = appended;
    board->loner = late;
    await("the others' farewell", [&] { return board->members == 1; });
    members[late]->Signal(SIGCONT);
    awaitMore("commits of the one who stood still", board->commits[late], 3);
    awaitMore("a look at the cursors", board->looks, 2);
    board->allCommitted = board->loner = -1;
    Soak::Checked(board->checked.exchange(0));
  }
  awaitMore("a reading of the log", board->readings, 1);
  board->isNearlyOver = true;
  await("the last table's rows",
        [&] { return board->isLastTable && board->seen == board->replaced; });
  board->isOver = true;
  programs.clear();
  EXPECT_EQ(Rows, standin.Run([generation = board->replaced.load()](Cluster& cluster) {
    return CountRows(cluster, generation);
  }));
}

}  // namespace
}  // namespace vorl::fs
