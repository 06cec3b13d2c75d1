// Servers hang or slow down, one after the other, while files, tables and streams are in use. Work
// on the other servers must go on.

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/soak.h"
#include "testing/cluster/standin_process.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using standin::Cluster;
using standin::Fault;
using standin::Soak;

// The first server has the root directory, and stays well. Each other server is an island: it has a
// volume with files, a table and a stream, and nothing of them lies on another server.
constexpr int Islands = 3;
// When a server hangs, this number of operations of each kind wait for it. That is more than a pool
// has threads.
constexpr int Crowd = 12;
// In pages of 8192 bytes this is 128 pages, so ByteAt answers 0 to 127. No two pages share a byte,
// and each value fits even a signed char.
constexpr size_t FileBytes = 1 << 20;

// The island is one digit at the end. Follower::Poll reads it back from a fixed place in the topic
// name, which holds for up to ten islands.
std::string Home(int island) {
  return "/isle" + std::to_string(island);
}
// Adding 100 keeps the number at three digits, so the keys sort as text in the order of the rows:
// "row102" comes before "row110", while "row2" would come after "row10". The split keys in
// SetUpCluster rely on this order.
std::string RowKey(int row) {
  return "row" + std::to_string(100 + row);
}
char ByteAt(size_t offset) {
  return offset >> 13;  // each page has another byte
}

// HungServers runs this before it makes any client. Server 0 gets the root container, and server
// `island + 1` gets what belongs to an island, which is the number that Delay and Heal use too.
int SetUpCluster(Cluster& cluster) {
  cluster.installRoot().Write("conf/dbclient.conf", "");
  cluster.PlaceContainer(Cluster::RootContainer, {0});
  std::string bytes(FileBytes, 0), tablets, partitions;
  for (size_t i = 0; i < FileBytes; ++i) bytes[i] = ByteAt(i);
  standin::TableOptions table = {.families = {{"f"}}};
  standin::StreamOptions stream = {.partitions = Crowd, .keptBytes = 64 << 10};
  // Eleven split keys cut the table into twelve ranges, and the stream likewise. The first range
  // needs no key, so the loop starts at 1.
  for (int i = 1; i < Crowd; ++i) {
    table.splitKeys.push_back(RowKey(i));
    stream.splitKeys.push_back(standin::PartitionPrefix("t", i, 1));
  }
  for (int island = 0; island < Islands; ++island) {
    const std::string home = Home(island);
    cluster.AddVolume({.name = home.substr(1), .mountDir = home}, {island + 1});
    cluster.files().MakeFile(home + "/read", bytes);
    cluster.tables().Create(home + "/table", table);
    cluster.AddStream(home + "/stream", stream);
    // The volume is looked up only after its file, table and stream were made, so that the list
    // also has containers that came into use for them. Each one is then pinned to the server of
    // the island.
    const std::optional<standin::Volume> volume = cluster.FindVolume({.mountDir = home});
    for (const int cid : volume->containers) {
      cluster.PlaceContainer(cid, {island + 1});
    }
  }
  return 0;
}

// From now on, the server answers each request only after `millis`.
int Delay(Cluster& cluster, int island, int millis) {
  // Delays are set per program and procedure, so this goes through the numbers 1 to 199 of all
  // three programs. With INT_MAX as the count, a delay does not run out before Heal.
  for (const int program : {FileServerProgramId, DBServerProgramId, QuibraServerProgramId}) {
    for (int procedure = 1; procedure < 200; ++procedure) {
      cluster.server(island + 1)
          .Inject(program, procedure, {.times = INT_MAX, .delayMillis = millis});
    }
  }
  return 0;
}
// GoOn waits for the sick island again after this, so both new requests and those still held back
// have to be answered.
int Heal(Cluster& cluster, int island) {
  cluster.server(island + 1).Heal();
  cluster.server(island + 1).EndDelays();
  return 0;
}

// The pointer is only borrowed from `text`. Put and Get therefore keep their keys in local arrays
// until all callbacks have come.
const byte_t* AsBytes(std::string_view text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

// The caller owns the answer and has to destroy it, which the users below do once they are through
// with their producer or consumer.
streams_config_t Settings(std::initializer_list<std::pair<const char*, const char*>> all) {
  streams_config_t config;
  streams_config_create(&config);
  for (const auto& [name, value] : all) streams_config_set(config, name, value);
  return config;
}

// Counts how many operations have had their callback.
class Answers {
 public:
  // Static and with a void pointer, so that C callbacks can pass on the pointer they were given.
  // The counter is atomic because callbacks may come on threads of the client library.
  static void Count(void* self) { ++static_cast<Answers*>(self)->count_; }
  void Await(int count) {
    while (count_ < count) std::this_thread::sleep_for(1ms);
    // Starts the next round at zero. A caller has to await exactly as many callbacks as it has
    // caused, or the rounds would run into each other.
    count_ = 0;
  }

 private:
  std::atomic<int> count_ = 0;
};

class FileWork {
 public:
  explicit FileWork(int island) : home_(Home(island)), fs_(hdfsConnect("default", 0)) {
    // These files stay open until the end. They also count as entries of the directory, which
    // Rename relies on.
    for (int i = 0; i < Crowd; ++i) written_[i] = Open("/" + std::to_string(i), O_RDWR);
  }
  ~FileWork() {
    for (const hdfsFile file : written_) EXPECT_EQ(0, hdfsCloseFile(fs_, file));
    hdfsDisconnect(fs_);
  }

  // Writes to one file after the other, so that all of them have unsent bytes at once.
  void Write() {
    const int round = rounds_++;
    const hdfsFile file = written_[round % Crowd];
    // The first twelve rounds only write. After that, each round first checks what was written to
    // its file twelve rounds before: round 14 takes file 2, expects it full of 'c', and then
    // writes 'o'.
    if (round >= Crowd) {
      std::string back(ToWrite + 1, 0);
      EXPECT_EQ(0, hdfsFlush(fs_, file));
      // Asks for one byte more than was written. Getting just ToWrite bytes shows that the file is
      // not longer than it should be.
      EXPECT_EQ(ToWrite, hdfsPread(fs_, file, 0, back.data(), back.size()));
      back.resize(ToWrite);
      EXPECT_TRUE(back == Written(round - Crowd)) << home_;
    }
    EXPECT_EQ(ToWrite, hdfsPwrite(fs_, file, 0, Written(round).data(), ToWrite));
  }

  // Several threads call this at once.
  void Read() {
    // Each call opens the file anew, so the threads do not share a read position.
    const hdfsFile file = Open("/read", O_RDONLY);
    std::string part(100'000, 0);
    size_t at = 0;
    // A read may give less than asked for, and 0 means the end. `at` moves on only after the
    // checks, so there it is still the offset of part[0]. With full reads, the file takes ten
    // parts of 100,000 bytes and one of 48,576.
    for (int got; (got = hdfsRead(fs_, file, part.data(), part.size())) != 0; at += got) {
      ASSERT_GT(got, 0) << strerror(errno);
      ASSERT_EQ(ByteAt(at), part[0]);
      ASSERT_EQ(ByteAt(at + got - 1), part[got - 1]);
    }
    EXPECT_EQ(FileBytes, at);
    EXPECT_EQ(0, hdfsCloseFile(fs_, file));
  }

  // Only one thread per island may do this, because the names are fixed and the entries are
  // counted.
  void Rename() {
    const std::string from = home_ + "/from", to = home_ + "/to";
    EXPECT_EQ(0, hdfsCreateDirectory(fs_, from.c_str()));
    EXPECT_EQ(0, hdfsRename(fs_, from.c_str(), to.c_str()));
    int entries = 0;
    hdfsFreeFileInfo(hdfsListDirectory(fs_, home_.c_str(), &entries), entries);
    // These are the twelve written files and "read", "table", "stream" and "to", 16 in all.
    EXPECT_EQ(Crowd + 4, entries);
    // Puts the directory back as it was, so that the next round can create and count again.
    EXPECT_EQ(0, hdfsDelete(fs_, to.c_str(), 0));
  }

  // A new instance is not shared with fs_, so each round has to set up a client of its own while a
  // server may be hanging.
  void Connect() {
    const hdfsFS fs = hdfsConnectNewInstance("default", 0);
    EXPECT_EQ(0, hdfsExists(fs, (home_ + "/read").c_str()));
    EXPECT_EQ(0, hdfsDisconnect(fs));
  }

 private:
  static constexpr int ToWrite = 80'000;  // bytes; enough to be sent without waiting for more
  static std::string Written(int round) { return std::string(ToWrite, 'a' + round % 26); }

  // The three zeros choose the default buffer size, replication and block size.
  hdfsFile Open(const std::string& name, int flags) {
    const hdfsFile file = hdfsOpenFile(fs_, (home_ + name).c_str(), flags, 0, 0, 0);
    EXPECT_TRUE(file) << strerror(errno);
    return file;
  }

  const std::string home_;
  const hdfsFS fs_;
  hdfsFile written_[Crowd];
  int rounds_ = 0;
};

class TableWork {
 public:
  // `gets` is one client for the gets of all islands.
  TableWork(int island, hb_connection_t connection, hb_client_t gets)
      : table_(Home(island) + "/table"), gets_(gets) {
    EXPECT_EQ(0, hb_client_create(connection, &puts_));
  }
  // Destroying a client ends with a callback that counts on put_, so put_ has to live until then.
  ~TableWork() {
    hb_client_destroy(puts_, Done, &put_);
    put_.Await(1);
  }

  // The callback of a flush, and of a client's end.
  static void Done(int32_t, hb_client_t, void* answers) { Answers::Count(answers); }

  void Put() {
    const std::string value = std::to_string(stored_ + 1);
    std::string keys[Crowd];
    // Rounds take turns: with an even stored_ each put goes out by itself, with an odd one the
    // puts may gather in the client until the flush.
    const bool isBuffered = stored_ % 2;
    for (int row = 0; row < Crowd; ++row) {
      hb_put_t put;
      keys[row] = RowKey(row);
      hb_put_create(AsBytes(keys[row]), keys[row].size(), &put);
      hb_put_add_column(put, AsBytes("f"), 1, AsBytes("q"), 1, AsBytes(value), value.size());
      hb_mutation_set_table(put, table_.data(), table_.size());
      hb_mutation_set_bufferable(put, isBuffered);
      const auto done = [](int32_t err, hb_client_t, hb_mutation_t sent, hb_result_t,
                           void* answers) {
        EXPECT_EQ(0, err);
        // The mutation has to live until its callback, so it is destroyed here and not in the
        // loop.
        hb_mutation_destroy(sent);
        Answers::Count(answers);
      };
      EXPECT_EQ(0, hb_mutation_send(puts_, put, done, &put_));
    }
    if (isBuffered) {
      hb_client_flush(puts_, Done, &put_);
    }
    // A buffered round has 13 callbacks, twelve for the puts and one for the flush. `keys` and
    // `value` must not go away before the last of them.
    put_.Await(Crowd + isBuffered);
    // Raised only when all rows are stored, so that Get can take it as a lower bound.
    ++stored_;
  }

  void Get() {
    std::string keys[Crowd];
    // Taken before the first get is sent, since Put may run meanwhile. If stored_ is 7 while Put
    // writes 8, a row may show 7 or 8, but 6 would mean that a stored value was lost.
    atLeast_ = stored_;
    for (int row = 0; row < Crowd; ++row) {
      hb_get_t get;
      keys[row] = RowKey(row);
      hb_get_create(AsBytes(keys[row]), keys[row].size(), &get);
      hb_get_set_table(get, table_.data(), table_.size());
      EXPECT_EQ(0, hb_get_send(gets_, get, OnRow, this));
    }
    got_.Await(Crowd);
  }

 private:
  static void OnRow(int32_t err, hb_client_t, hb_get_t get, hb_result_t row, void* arg) {
    auto* const self = static_cast<TableWork*>(arg);
    const hb_cell_t* cell;
    int value = 0;
    EXPECT_EQ(0, err);
    // Before the first Put a row has no cell. The value then stays 0, which is enough because
    // atLeast_ is 0 too.
    if (row && hb_result_get_cell_at(row, 0, &cell) == 0) {
      // The value in a cell comes with a length, so it is not taken as a terminated string.
      value = std::stoi(std::string(reinterpret_cast<char*>(cell->value), cell->value_len));
    }
    EXPECT_GE(value, self->atLeast_) << self->table_;
    if (row) hb_result_destroy(row);
    hb_get_destroy(get);
    // This has to be the last step: as soon as the twelfth answer is counted, Get returns and may
    // set atLeast_ anew.
    Answers::Count(&self->got_);
  }

  const std::string table_;
  const hb_client_t gets_;
  hb_client_t puts_ = nullptr;
  Answers put_, got_;
  std::atomic<int> stored_ = 0;  // each row has at least this value
  int atLeast_ = 0;
};

class StreamWork {
 public:
  explicit StreamWork(int island) {
    const std::string topic = Home(island) + "/stream:t";
    for (int i = 0; i < Crowd; ++i) {
      EXPECT_EQ(0, streams_topic_partition_create(topic.c_str(), i, &partitions_[i]));
    }
    // Messages wait at most about a millisecond for others, so Send gets its callbacks soon.
    const streams_config_t config = Settings({{"streams.buffer.max.time.ms", "1"}});
    EXPECT_EQ(0, streams_producer_create(config, &producer_));
    streams_config_destroy(config);
    Send();  // makes the topic, or a consumer would wait for it
  }
  ~StreamWork() {
    streams_producer_destroy(producer_);
    for (const streams_topic_partition_t partition : partitions_) {
      streams_topic_partition_destroy(partition);
    }
  }

  // Sends one message to each partition and waits for all twelve callbacks. Each record is
  // destroyed in its own callback, as it is in use until then.
  void Send() {
    for (const streams_topic_partition_t partition : partitions_) {
      streams_producer_record_t record;
      streams_producer_record_create(partition, nullptr, 0, "value", 5, &record);
      const auto done = [](int32_t err, streams_producer_record_t own, int, int64_t,
                           void* answers) {
        EXPECT_EQ(0, err);
        streams_producer_record_destroy(own);
        Answers::Count(answers);
      };
      EXPECT_EQ(0, streams_producer_send(producer_, record, done, &sent_));
    }
    sent_.Await(Crowd);
  }

  // Reads the first messages with a new consumer.
  void ReadFirst() {
    const streams_config_t config = Settings({{"auto.offset.reset", "earliest"}});
    streams_consumer_t consumer;
    EXPECT_EQ(0, streams_consumer_create(config, &consumer));
    EXPECT_EQ(0, streams_consumer_assign_partitions(consumer, partitions_, Crowd));
    // An empty poll is no error, as the server may be slow. The loop has no limit of its own; if
    // it goes on too long, AwaitWork reports that this work stands still.
    for (uint32_t count = 0; count == 0;) {
      streams_consumer_record_t* records;
      ASSERT_EQ(0, streams_consumer_poll(consumer, 1000, &records, &count));
      if (count > 0) streams_consumer_record_destroy(records[0]);
    }
    EXPECT_EQ(0, streams_consumer_destroy(consumer));
    streams_config_destroy(config);
  }

  // Public because Follower assigns the same handles to its consumer. They stay owned by this
  // object.
  streams_topic_partition_t partitions_[Crowd];

 private:
  streams_producer_t producer_ = nullptr;
  Answers sent_;
};

// A consumer that reads the streams of all islands.
class Follower {
 public:
  explicit Follower(std::list<StreamWork>& streams) {
    std::vector<streams_topic_partition_t> all;
    for (const StreamWork& stream : streams) {
      all.insert(all.end(), stream.partitions_, stream.partitions_ + Crowd);
    }
    const streams_config_t config = Settings({{"auto.offset.reset", "earliest"}});
    EXPECT_EQ(0, streams_consumer_create(config, &consumer_));
    EXPECT_EQ(0, streams_consumer_assign_partitions(consumer_, all.data(), all.size()));
    streams_config_destroy(config);
  }
  ~Follower() { EXPECT_EQ(0, streams_consumer_destroy(consumer_)); }

  // Answers from which island a message came, or -1.
  int Poll() {
    streams_consumer_record_t* records;
    uint32_t count = 0;
    EXPECT_EQ(0, streams_consumer_poll(consumer_, 10, &records, &count));
    if (count == 0) return -1;
    streams_topic_partition_t from;
    const char* topic;
    int partition;
    int64_t offset = -1;
    streams_consumer_record_get_topic_partition(records[0], &from);
    streams_topic_partition_get_topic_name(from, &topic);
    streams_topic_partition_get_partition_id(from, &partition);
    streams_msg_get_offset(records[0], 0, &offset);
    // In "/isle1/stream:t" the digit is at index 5, one less than the length of "/isle0".
    const int island = topic[Home(0).size() - 1] - '0';
    // In each partition, offsets have to start at 0 and rise by one from poll to poll, so a
    // message that is lost, repeated or out of order shows up here.
    EXPECT_EQ(next_[island][partition]++, offset) << topic << ' ' << partition;
    streams_consumer_record_destroy(records[0]);
    return island;
  }

 private:
  streams_consumer_t consumer_ = nullptr;
  int64_t next_[Islands][Crowd] = {};
};

// One kind of work, which a thread does on one island over and over.
struct Work {
  Work(const char* what, int island) : what(what), island(island) {}

  const char* const what;
  const int island;
  std::atomic<int> done = 0;  // how often it was done

  void Count() {
    ++done;
    Soak::Checked();
  }
};

class HungServers : public testing::Test {
 protected:
  HungServers() {
    // The cluster has to be set up before the first client connects, as the constructors below
    // already open files and send messages.
    standin_.Run(+SetUpCluster);
    EXPECT_EQ(0, hb_connection_create(nullptr, nullptr, &connection_));
    EXPECT_EQ(0, hb_client_create(connection_, &gets_));
    for (int i = 0; i < Islands; ++i) {
      FileWork& files = files_.emplace_back(i);
      TableWork& table = tables_.emplace_back(i, connection_, gets_);
      StreamWork& stream = streams_.emplace_back(i);
      Start("writing files", i, [&] { files.Write(); });
      // The five readers have works_ entries of their own, so each of them has to make progress.
      for (int reader = 0; reader < 5; ++reader) Start("reading files", i, [&] { files.Read(); });
      Start("renaming", i, [&] { files.Rename(); });
      Start("connecting", i, [&] { files.Connect(); });
      Start("putting rows", i, [&] { table.Put(); });
      Start("getting rows", i, [&] { table.Get(); });
      Start("sending messages", i, [&] { stream.Send(); });
      Start("starting consumers", i, [&] { stream.ReadFirst(); });
    }
    // follows_ and all streams have to be complete before the thread starts, since Follower goes
    // through the whole list at once.
    for (int i = 0; i < Islands; ++i) follows_[i] = &works_.emplace_back("following streams", i);
    threads_.emplace_back([this](std::stop_token stop) { Follow(stop); });
  }
  ~HungServers() {
    // Destroying a jthread asks it to stop and joins it. This comes first because the threads use
    // everything else; then the clients go, and last the connection they were made from.
    threads_.clear();
    tables_.clear();
    Answers gone;
    hb_client_destroy(gets_, TableWork::Done, &gone);
    gone.Await(1);
    hb_connection_destroy(connection_);
  }

  // Waits until all work has been done a few more times, except on the island `sick`.
  void AwaitWork(int sick = -1) {
    const auto giveUp = std::chrono::steady_clock::now() + 90s;
    std::vector<int> enough;
    // All goals are set at one moment, so waiting for one kind of work after the other adds
    // nothing to what the later ones must do. A single round would not do, as it may have been
    // nearly finished already.
    for (const Work& work : works_) enough.push_back(work.done + 3);
    for (size_t i = 0; i < enough.size(); ++i) {
      while (works_[i].island != sick && works_[i].done < enough[i]) {
        ASSERT_TRUE(std::chrono::steady_clock::now() < giveUp)
            << works_[i].what << " on island " << works_[i].island << " stands still";
        std::this_thread::sleep_for(1ms);
      }
    }
  }

  void Disturb(int sick, int millis) {
    standin_.Run([=](Cluster& cluster) { return Delay(cluster, sick, millis); });
    // Gives the work on the sick island time to pile up, so that what follows is seen with many
    // operations waiting.
    std::this_thread::sleep_for(2s);
  }
  void GoOn(int sick) {
    // The order is the test: first the other islands must go on while the server is still slow,
    // and only then is it healed and its own island has to recover.
    AwaitWork(sick);
    standin_.Run([=](Cluster& cluster) { return Heal(cluster, sick); });
    AwaitWork();
  }

  // Answers how often each kind of work is done in two seconds on all islands except `sick`.
  std::map<std::string, int> Measure(int sick) const {
    std::map<std::string, int> rounds;
    const auto add = [&](int sign) {
      for (const Work& work : works_) {
        if (work.island != sick) rounds[work.what] += sign * work.done;
      }
    };
    // Subtracts the counters now and adds them again later, which leaves the difference. Counters
    // of 50 and 54 that become 80 and 84 give -104 + 164 = 60 rounds.
    add(-1);
    std::this_thread::sleep_for(2s);
    add(1);
    return rounds;
  }

  // Slows `sick` down. Answers which kinds of work become less than half as fast on the other
  // islands.
  std::set<std::string> SlowedBy(int sick, int millis) {
    constexpr int Few = 20;  // with fewer rounds, the result depends too much on chance
    std::set<std::string> slowed;
    const auto before = Measure(sick);
    Disturb(sick, millis);
    for (const auto& [what, rounds] : Measure(sick)) {
      // With 61 rounds before, 30 are wanted, so 29 count as slowed. With 19 before, 9 would be
      // wanted, which is below Few / 2, and the kind is passed over.
      const int wanted = before.at(what) / 2;
      if (wanted < Few / 2 || rounds >= wanted) continue;
      slowed.insert(what);
      printf("%s: %d rounds, and %d before\n", what.c_str(), rounds, before.at(what));
    }
    GoOn(sick);
    return slowed;
  }

 private:
  // The thread keeps its own copy of `round` but only a reference to its Work. A stop is seen
  // between rounds, so an operation under way is finished first. The pause keeps a thread below
  // about 50 rounds a second.
  void Start(const char* what, int island, std::function<void()> round) {
    Work& work = works_.emplace_back(what, island);
    threads_.emplace_back([&work, round](std::stop_token stop) {
      for (; !stop.stop_requested(); std::this_thread::sleep_for(20ms)) {
        round();
        work.Count();
      }
    });
  }
  void Follow(const std::stop_token& stop) {
    // The consumer lives on this thread and ends with it, so it is gone before the partitions it
    // uses. One consumer for all islands shows whether a hung server holds up messages from the
    // others.
    Follower follower(streams_);
    while (!stop.stop_requested()) {
      if (const int island = follower.Poll(); island >= 0) follows_[island]->Count();
    }
  }

  // Declared first and so destroyed last, after the files and streams have closed what they still
  // have open.
  standin::StandinProcess standin_{{.servers = 1 + Islands}};
  hb_connection_t connection_;
  hb_client_t gets_;
  std::list<FileWork> files_;
  std::list<TableWork> tables_;
  std::list<StreamWork> streams_;
  // Adding to the end of a deque leaves the elements where they are. The threads hold references
  // to them, and a Work with its atomic could not be moved anyway.
  std::deque<Work> works_;
  Work* follows_[Islands];
  std::list<std::jthread> threads_;
};

TEST_F(HungServers, HarmOnlyWhatLiesOnThem) {
  std::mt19937 random(standin::SoakSeed());
  int turn = 0;
  // All work has to run while every server is well, or a later standstill would prove nothing.
  AwaitWork();
  for (Soak soak(2); !HasFailure() && soak.Next(); ++turn) {
    const int sick = random() % Islands;
    const int millis = std::array{Fault::Long, 300, Fault::Long, 1500}[turn % 4];
    // Outside a soak, only progress is checked and not speed.
    if (!standin::IsSoak()) {
      Disturb(sick, millis);
      GoOn(sick);
      continue;
    }
    std::set<std::string> slowed = SlowedBy(sick, millis);
    // On a busy machine, work may slow down by chance, but not again and again.
    for (int again = 0; again < 2 && !slowed.empty(); ++again) {
      const std::set<std::string> now = SlowedBy(sick, millis);
      // Keeps only the kinds that were slow each time. If "renaming" and "connecting" were slow at
      // first and then only "renaming", just that one is left, and one more good round would clear
      // it.
      std::erase_if(slowed, [&](const std::string& what) { return !now.count(what); });
    }
    EXPECT_THAT(slowed, testing::IsEmpty()) << "beside a server that takes " << millis << " ms";
  }
}

}  // namespace
}  // namespace vorl::fs
