// One process uses files, tables and streams for two users, on a secure cluster that fails.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <map>
#include <random>
#include <thread>

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/common/clock.h"
#include "fs/common/host/user_database.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/soak.h"
#include "testing/cluster/standin_process.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/terse_replies_testing.h"

namespace vorl::fs {
namespace {

using namespace std::chrono_literals;
using standin::Cluster;
using standin::Soak;
using Random = std::mt19937;

// Four servers leave one spare when MoveMasters() places a container on three.
constexpr int Servers = 4, Rows = 24, Partitions = 2;
constexpr const char* UserNames[] = {"nobody", "daemon"};

// A clock with which pauses before a retry, and the rounds of the ticket monitor, pass a hundred
// times as fast.
class HurriedClock : public Clock {
 public:
  timeval WallTime() override {
    timeval now;
    gettimeofday(&now, nullptr);
    return now;
  }
  // Counts units of 10 µs and calls them milliseconds, so one real second is 100,000 ms here.
  // WallTime() stays true.
  uint64_t SteadyMillis() override { return Steady::now().time_since_epoch() / Millisecond; }
  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake, uint64_t millis,
               const std::function<bool()>& done) override {
    // The limit keeps the product from overflowing when a caller asks for a nearly endless wait.
    // INT32_MAX units of 10 µs are still about six hours.
    return wake.wait_for(lock, std::min<uint64_t>(millis, INT32_MAX) * Millisecond, done);
  }
  void SleepFor(uint64_t millis) override { std::this_thread::sleep_for(millis * Millisecond); }

 private:
  using Steady = std::chrono::steady_clock;
  static constexpr auto Millisecond = 10us;
};

// The uid is looked up by name, since the number of a user such as nobody differs between hosts.
uid_t UidOf(int user) {
  HostUser found;
  FindUser(UserNames[user], &found);
  return found.uid;
}

std::string HomeOf(int user) {
  return std::string("/") + UserNames[user];
}
std::string TableOf(int user) {
  return HomeOf(user) + "/table";
}
// Adding 100 gives all keys three digits, from row100 to row123, so they sort as their numbers do.
// The split keys need that order.
std::string RowKey(int row) {
  return "row" + std::to_string(100 + row);
}

// The same seed gives the same bytes, so a reader can make them again instead of keeping them. The
// length is 1 to `most`, never 0, so an empty answer can't pass for a value. At most 64 bytes are
// random and the rest stay zero, which keeps long files cheap: 2,000 bytes have a step of 32 and
// get 63 random ones.
std::string Bytes(uint32_t seed, size_t most) {
  Random random(seed);
  std::string bytes(1 + random() % most, 0);
  for (size_t i = 0; i < bytes.size(); i += 1 + bytes.size() / 64) bytes[i] = random();
  return bytes;
}

// With this ticket the one process may act for both users. Disturb() renews it with the same
// right.
Ticket ProxyTicket() {
  Ticket ticket;
  ticket.set_canuserimpersonate(true);
  return ticket;
}

// Makes the cluster's files, tables and stream. A user may write only what belongs to that user;
// this holds for the process's own user, too.
int SetUpCluster(Cluster& cluster) {
  cluster.installRoot().Write("conf/dbclient.conf", "");
  cluster.installRoot().Write(Cluster::TicketFile,
                              cluster.TicketFileLine(cluster.MakeTicket(ProxyTicket())));
  cluster.AddContainer();
  const FidMsg stream = cluster.AddStream(
      "/stream", {.partitions = Partitions, .wireSecurity = true, .keptBytes = 1 << 20});
  for (const int user : {0, 1}) {
    // Mode 0700 shuts the other user out. Chunks of 128 KiB make the longest file, 300,000 bytes,
    // span three of them. One user has wire security and the other hasn't, so both ways are used.
    cluster.files().MakeDir(
        HomeOf(user),
        {.mode = 0700, .uid = UidOf(user), .chunkSize = 128 << 10, .wireSecurity = user == 1});
    const FidMsg table = cluster.tables().Create(TableOf(user), {.families = {{"f"}}});
    // A put sent under the wrong identity is thus refused, rather than stored unnoticed. The
    // process must itself run as neither of the two users, or it would deny one of them its own
    // table.
    for (const uid_t other : {UidOf(1 - user), getuid()}) {
      cluster.tables().Deny(table, other, "f", AccessResponse::WRITE);
    }
    // Both users are shut out of the stream, because MessageWriter names no user and writes as the
    // process's own.
    cluster.tables().Deny(stream, UidOf(user), "default", AccessResponse::WRITE);
  }
  return 0;
}

// The process has only one cluster, as the library starts only once. The cluster runs in another
// process, so that this one's memory grows only by what the library takes.
standin::StandinProcess& Standin() {
  [[maybe_unused]] static const bool isTerse =
      getenv("VORL_TERSE_REPLIES") && (standin::TerseReplies::Send(VORL_DESCRIPTORS), true);
  static standin::StandinProcess process({.servers = Servers, .secure = true});
  // The hurried clock is set once, on the first call. Each test calls Standin() before it makes a
  // client, so the clients start with that clock.
  [[maybe_unused]] static const int once =
      (Clock::Set(new HurriedClock), process.Run(+SetUpCluster));
  return process;
}

// In each round, writes a new file and removes the one of the round before.
class FileWriter {
 public:
  // `number` tells apart the writers of one user, who share a home directory. Two writers with the
  // same pair could remove each other's files.
  FileWriter(int user, int number)
      : user_(user), number_(number), fs_(hdfsConnectAsUser("default", 0, UserNames[user])) {}
  ~FileWriter() { EXPECT_EQ(0, hdfsDisconnect(fs_)); }

  void Write(uint32_t seed) {
    // After a lost reply, the file may be gone already.
    if (seed_ && hdfsDelete(fs_, Path(user_, number_, *seed_).c_str(), 0) != 0) {
      EXPECT_EQ(ENOENT, errno);
    }
    // Set before the file is opened, so that the next round also removes a file whose writing has
    // failed halfway.
    seed_ = seed;
    const std::string bytes = Bytes(seed, MostBytes);
    const hdfsFile file = hdfsOpenFile(fs_, Path(user_, number_, seed).c_str(), O_WRONLY, 0, 0, 0);
    ASSERT_TRUE(file) << strerror(errno);
    // Pieces of 50,000 bytes don't line up with the chunks: the first chunk ends at byte 131,072,
    // inside the third piece.
    for (size_t at = 0; at < bytes.size(); at += 50'000) {
      const tSize length = std::min<size_t>(50'000, bytes.size() - at);
      EXPECT_EQ(length, hdfsWrite(fs_, file, &bytes[at], length)) << strerror(errno);
    }
    EXPECT_EQ(0, hdfsCloseFile(fs_, file)) << strerror(errno);
  }

  // Needs a Write() before it, as seed_ is empty until then.
  void Check() {
    const std::string path = Path(user_, number_, *seed_);
    const hdfsFile file = hdfsOpenFile(fs_, path.c_str(), O_RDONLY, 0, 0, 0);
    ASSERT_TRUE(file) << path << ": " << strerror(errno);
    // The one byte more than the longest file lets a file that has grown too long show up. A
    // failed read gives -1, which becomes an empty string and so differs from what Bytes()
    // returns.
    std::string back(MostBytes + 1, 0);
    back.resize(std::max(0, hdfsPread(fs_, file, 0, back.data(), back.size())));
    EXPECT_EQ(0, hdfsCloseFile(fs_, file));
    EXPECT_TRUE(back == Bytes(*seed_, MostBytes)) << path;
    EXPECT_EQ(UidOf(user_),
              Standin().Run([user = user_, number = number_, seed = *seed_](Cluster& c) {
                return c.files().Stat(Path(user, number, seed)).uid();
              }));
    Soak::Checked();
  }

 private:
  static constexpr size_t MostBytes = 300'000;
  // The seed is part of the name, so a new round normally writes a new file, such as /nobody/1-42,
  // and old contents can't be taken for new ones.
  static std::string Path(int user, int number, uint32_t seed) {
    return HomeOf(user) + '/' + std::to_string(number) + '-' + std::to_string(seed);
  }

  const int user_, number_;
  const hdfsFS fs_;
  std::optional<uint32_t> seed_;
};

class RowWriter {
 public:
  RowWriter(int user, std::string table) : table_(std::move(table)) {
    EXPECT_EQ(0, hb_connection_create_as_user(nullptr, nullptr, UserNames[user], &connection_));
    EXPECT_EQ(0, hb_client_create(connection_, &client_));
  }
  ~RowWriter() {
    // The client's end is awaited before its connection is destroyed.
    Await(hb_client_destroy);
    hb_connection_destroy(connection_);
  }

  void Write(uint32_t seed) {
    stored_ = 0;
    for (int row = 0; row < Rows; ++row) {
      // The strings stay in rows_ because a put doesn't copy them. Overwriting those of the round
      // before is allowed, since its flush has waited for their callbacks.
      auto& [key, value] = rows_[row] = {RowKey(row), Bytes(seed + row, 2000)};
      hb_put_t put;
      hb_put_create(AsBytes(key), key.size(), &put);
      hb_mutation_set_table(put, table_.data(), table_.size());
      hb_put_add_column(put, AsBytes("f"), 1, AsBytes("q"), 1, AsBytes(value), value.size());
      const auto done = [](int32_t err, hb_client_t, hb_mutation_t sent, hb_result_t,
                           void* stored) {
        EXPECT_EQ(0, err);
        hb_mutation_destroy(sent);
        ++*static_cast<std::atomic<int>*>(stored);
      };
      hb_mutation_send(client_, put, done, &stored_);
    }
    Await(hb_client_flush);
    // stored_ counts callbacks, failed ones included, whose error the callback has reported. So
    // this finds a put that was answered twice or not at all.
    EXPECT_EQ(Rows, stored_);
  }

  void Check() {
    for (const auto& [key, value] : rows_) {
      hb_get_t get;
      hb_get_create(AsBytes(key), key.size(), &get);
      hb_get_set_table(get, table_.data(), table_.size());
      const auto found = new std::promise<std::string>;
      // Take the future before sending: OnRow() deletes the promise, perhaps before hb_get_send()
      // has returned.
      std::future<std::string> answer = found->get_future();
      hb_get_send(client_, get, OnRow, found);
      EXPECT_TRUE(answer.get() == value) << table_ << ' ' << key;
      Soak::Checked();
    }
  }

 private:
  static const byte_t* AsBytes(std::string_view text) {
    return reinterpret_cast<const byte_t*>(text.data());
  }
  template <class T>
  static std::unique_ptr<std::promise<T>> Owned(void* promise) {
    return std::unique_ptr<std::promise<T>>(static_cast<std::promise<T>*>(promise));
  }
  // Fulfils the promise in every case, or Check() would wait forever. An error or a missing row
  // gives an empty string, which equals no value that was written. The value is copied before the
  // row that holds it is destroyed.
  static void OnRow(int32_t err, hb_client_t, hb_get_t get, hb_result_t row, void* found) {
    const hb_cell_t* cell;
    std::string value;
    EXPECT_EQ(0, err);
    if (row && hb_result_get_cell_at(row, 0, &cell) == 0) {
      value.assign(cell->value, cell->value + cell->value_len);
    }
    if (row) hb_result_destroy(row);
    hb_get_destroy(get);
    Owned<std::string>(found)->set_value(value);
  }
  // Turns a call that ends with a callback into one that waits. Flushing and destroying a client
  // have the same signature, so both fit. The callback owns the promise and deletes it.
  void Await(int32_t (*call)(hb_client_t, hb_client_flush_cb, void*)) {
    const auto done = new std::promise<void>;
    const std::future<void> end = done->get_future();
    call(
        client_, [](int32_t, hb_client_t, void* promise) { Owned<void>(promise)->set_value(); },
        done);
    end.wait();
  }

  const std::string table_;
  hb_connection_t connection_ = nullptr;
  hb_client_t client_ = nullptr;
  std::pair<std::string, std::string> rows_[Rows];
  std::atomic<int> stored_;
};

// Writes messages, and has a consumer that reads them.
class MessageWriter {
 public:
  // Each writer has a partition to itself. The consumer begins at the earliest message, which must
  // have offset 0 to match next_.
  explicit MessageWriter(int partition) {
    streams_config_t config;
    streams_config_create(&config);
    streams_config_set(config, "auto.offset.reset", "earliest");
    int partitions;
    EXPECT_EQ(0, streams_producer_create(config, &producer_));
    EXPECT_EQ(0, streams_producer_get_num_partitions(producer_, "/stream:t", &partitions));
    EXPECT_EQ(0, streams_topic_partition_create("/stream:t", partition, &partition_));
    EXPECT_EQ(0, streams_consumer_create(config, &consumer_));
    EXPECT_EQ(0, streams_consumer_assign_partitions(consumer_, &partition_, 1));
    streams_config_destroy(config);
  }
  ~MessageWriter() {
    streams_consumer_destroy(consumer_);
    streams_producer_destroy(producer_);
    streams_topic_partition_destroy(partition_);
  }

  void Write(uint32_t seed) {
    for (Sent& sent : sent_) {
      // Also sets the offset back to -1, so a message without an acknowledgement can't keep the
      // offset of the round before. The callback writes the new one through the pointer given to
      // the send.
      sent = {Bytes(seed++, 2000)};
      streams_producer_record_t record;
      streams_producer_record_create(partition_, nullptr, 0, sent.value.data(), sent.value.size(),
                                     &record);
      const auto done = [](int32_t err, streams_producer_record_t own, int, int64_t at, void* to) {
        EXPECT_EQ(0, err);
        *static_cast<int64_t*>(to) = at;
        streams_producer_record_destroy(own);
      };
      EXPECT_EQ(0, streams_producer_send(producer_, record, done, &sent.offset));
    }
    EXPECT_EQ(0, streams_producer_flush(producer_));
  }

  // Messages that were sent again after a lost reply lie in between, with offsets of their own.
  void Check() {
    std::map<int64_t, std::string> due;
    for (const Sent& sent : sent_) due[sent.offset] = sent.value;
    // Ten messages must have ten different offsets; two that were given the same one would leave
    // the map short.
    ASSERT_EQ(std::size(sent_), due.size());
    // Anything below next_ has been read in an earlier round and won't come again. This also
    // catches an offset that is still -1.
    ASSERT_GE(due.begin()->first, next_);
    const auto giveUp = std::chrono::steady_clock::now() + 60s;
    while (!due.empty()) {
      ASSERT_TRUE(std::chrono::steady_clock::now() < giveUp) << "no message " << next_;
      const std::optional<Sent> got = Poll();
      if (!got) continue;
      // Every message counts here, whether expected or not, so a gap or a repeat in the offsets
      // fails at once. If the acknowledged ones are 0 to 4 and 7 to 11, then 5 and 6 are read and
      // counted, but extract() finds nothing to compare them with.
      ASSERT_EQ(next_++, got->offset);
      if (const auto expected = due.extract(got->offset)) {
        EXPECT_TRUE(expected.mapped() == got->value) << got->offset;
        Soak::Checked();
      }
    }
  }

 private:
  struct Sent {
    std::string value;
    int64_t offset = -1;
  };

  // Returns nothing if no message came in time or if the record carries an error. The value is
  // copied into the result before the record is destroyed.
  std::optional<Sent> Poll() {
    streams_consumer_record_t* records;
    uint32_t count = 0, size;
    EXPECT_EQ(0, streams_consumer_poll(consumer_, 1000, &records, &count));
    if (count == 0) return std::nullopt;
    std::optional<Sent> got;
    int32_t error;
    void* value;
    streams_consumer_record_get_error(records[0], &error);
    EXPECT_EQ(0, error);
    if (!error && streams_msg_get_value(records[0], 0, &value, &size) == 0) {
      streams_msg_get_offset(records[0], 0,
                             &got.emplace(Sent{{static_cast<char*>(value), size}}).offset);
    }
    streams_consumer_record_destroy(records[0]);
    return got;
  }

  streams_producer_t producer_ = nullptr;
  streams_consumer_t consumer_ = nullptr;
  streams_topic_partition_t partition_ = nullptr;
  Sent sent_[10];
  // Kept from round to round: copies left unread behind the last expected message are read at the
  // start of the next Check().
  int64_t next_ = 0;
};

// The functions from here on run in the stand-in cluster's process.

void Reshape(Cluster& cluster, Random& random) {
  const bool isStream = random() % 3 == 0;
  const FidMsg table = cluster.files().FidOf(isStream ? "/stream" : TableOf(random() % 2));
  const std::string key =
      isStream ? standin::PartitionPrefix("t", random() % Partitions, 1) : RowKey(random() % Rows);
  const std::vector<TabletDesc> tablets = cluster.tables().Tablets(table);
  // A tablet can't be split at the key where it begins, so such a key leads to a merge below.
  const bool startsOne = std::any_of(tablets.begin(), tablets.end(), [&](const TabletDesc& desc) {
    return desc.startkey() == key;
  });
  if (random() % 3 == 0) return cluster.tables().Move(table, key);
  // Splitting stops at five tablets: with more than four, this merges instead.
  if (startsOne || tablets.size() > 4) return cluster.tables().Merge(table, "");
  cluster.tables().Split(table, key);
}

void MoveMasters(Cluster& cluster, Random& random) {
  const standin::Volume volume = cluster.Volumes().front();
  for (const int cid : volume.containers) {
    // The three servers follow one another in a ring, so 3 gives 3, 0 and 1. About half of the
    // containers stay where they are.
    const int first = random() % Servers;
    if (random() % 2)
      cluster.PlaceContainer(cid, {first, (first + 1) % Servers, (first + 2) % Servers});
  }
}

// Answers the server that it has killed, or -1.
int Disturb(Cluster& cluster, uint32_t seed) {
  // The seed alone crosses over from the test's process, and the choices are drawn from it here.
  // Cases 0 to 3 have one chance in six each, and a change of tablets has two.
  Random random(seed);
  const int victim = random() % Servers;
  switch (random() % 6) {
    case 0:
      cluster.KillServer(victim);
      return victim;
    case 1:
      MoveMasters(cluster, random);
      break;
    case 2:
      cluster.installRoot().Write("renewed",
                                  cluster.TicketFileLine(cluster.MakeTicket(ProxyTicket())));
      // The new ticket is written under another name and then renamed over the old one, so that a
      // client reads either the old file or the new one, not half of one.
      rename((cluster.installRoot().path() + "/renewed").c_str(),
             getenv("VORL_TICKETFILE_LOCATION"));
      cluster.server(victim).RenewSessionKeys();
      break;
    case 3: {
      const std::pair<int, int> calls[] = {{FileServerProgramId, FileWriteMCProc},
                                           {DBServerProgramId, PutProc},
                                           {QuibraServerProgramId, MessageFetchProc}};
      const auto [program, procedure] = calls[random() % std::size(calls)];
      // The fault goes to all servers, since any of them may get the next call of this kind.
      for (int i = 0; i < Servers; ++i) {
        cluster.server(i).Inject(program, procedure, {.loseReply = true, .hangUp = true});
      }
      break;
    }
    default:
      Reshape(cluster, random);
  }
  return -1;
}

int Heal(Cluster& cluster, int dead) {
  // A dead server of -1 means that none was killed, and the rest is still undone.
  if (dead >= 0) cluster.ReviveServer(dead);
  for (int i = 0; i < Servers; ++i) {
    cluster.server(i).Heal();
    cluster.server(i).EndDelays();
  }
  return 0;
}

// Answers how many writes were made for a wrong user, or -1 if there were none at all. To check the
// owners of the files wouldn't be enough: that only shows who has made a file, and root could have
// written to it.
int WritesOfStrangers(Cluster& cluster) {
  const uid_t users[] = {UidOf(0), UidOf(1)};
  int writes = 0, strange = 0;
  for (int i = 0; i < Servers; ++i) {
    for (const standin::Request& call : cluster.server(i).Log()) {
      WriteFileRequest request;
      if (call.program != FileServerProgramId || call.procedure != FileWriteMCProc) continue;
      request.ParseFromString(call.message);
      ++writes;
      strange += std::ranges::count(users, request.creds().uid()) == 0;
    }
  }
  return writes > 0 ? strange : -1;
}

// Eight writers work at once in each round: four for files, two for tables and two for the stream.
// Each writes and then checks its own data while one disturbance is under way.
TEST(AllFaces, WhatWasAcknowledgedReadsBackUnderItsOwner) {
  standin::StandinProcess& standin = Standin();
  FileWriter files[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
  RowWriter tables[] = {{0, TableOf(0)}, {1, TableOf(1)}};
  MessageWriter streams[] = {MessageWriter(0), MessageWriter(1)};
  Random random(standin::SoakSeed());
  for (Soak soak(40); !HasFailure() && soak.Next();) {
    std::vector<std::jthread> threads;
    const auto start = [&](auto& writers) {
      for (auto& writer : writers) {
        // The seed is drawn as the lambda is made, in the test's own thread. So the threads don't
        // share the generator, and the same soak seed gives the same seeds again.
        threads.emplace_back([&writer, seed = random()] {
          writer.Write(seed);
          if (!HasFailure()) writer.Check();
        });
      }
    };
    start(files);
    start(tables);
    start(streams);
    // Up to 999 µs pass first, so that the disturbance strikes at various moments of the writes.
    std::this_thread::sleep_for(random() % 1000 * 1us);
    const int dead = standin.Run([seed = random()](Cluster& c) { return Disturb(c, seed); });
    // Clearing the vector joins the threads. This comes before Heal(), so the clients must finish
    // with the dead server or the fault still there.
    threads.clear();
    standin.Run([dead](Cluster& c) { return Heal(c, dead); });
  }
  EXPECT_EQ(0, standin.Run(+WritesOfStrangers));
}

TEST(AllFaces, AStalledTableStopsNoFile) {
  standin::StandinProcess& standin = Standin();
  // Number 2 keeps this file apart from those of user 0 in the other test, which have 0 and 1.
  FileWriter file(0, 2);
  const int before = standin.Run([](Cluster& cluster) {
    // Each row gets a tablet, and so a put, of its own.
    standin::TableOptions options = {.families = {{"f"}}};
    // The 23 split keys, row 1 to row 23, make 24 tablets, one for each row.
    for (int row = 1; row < Rows; ++row) options.splitKeys.push_back(RowKey(row));
    cluster.tables().Create("/stalled", options);
    int puts = 0;
    for (int i = 0; i < Servers; ++i) {
      // Puts of an earlier test count too, so the wait below needs the number from before.
      puts += cluster.server(i).Calls(DBServerProgramId, PutProc);
      cluster.server(i).Inject(DBServerProgramId, PutProc,
                               {.times = 1000, .delayMillis = standin::Fault::Long});
    }
    return puts;
  });
  RowWriter table(0, "/stalled");
  std::jthread writer([&table] { table.Write(1); });
  constexpr int ThreadsOfThePool = 8;
  // Waits until eight delayed puts have arrived, enough to hold up every thread of the pool. The
  // writer sends 24, so there are enough of them. Files written sooner would prove nothing.
  while (standin.Calls(PutProc, DBServerProgramId) < before + ThreadsOfThePool) {
    std::this_thread::sleep_for(1ms);
  }

  auto written = std::async([&] {
    for (uint32_t seed = 1; seed < 5; ++seed) file.Write(seed);
    file.Check();
  });
  // A failed expectation lets the test go on, so the delays are ended even then.
  EXPECT_EQ(std::future_status::ready, written.wait_for(60s));
  // Must come before the join: the writer waits for puts that are still being held back.
  standin.Run([](Cluster& cluster) { return Heal(cluster, -1); });
  writer.join();
  table.Check();
}

}  // namespace
}  // namespace vorl::fs
