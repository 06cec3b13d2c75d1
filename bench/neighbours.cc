// One kind of work beside another, in one process and on a healthy cluster: who holds up whom?
//
// Measures how often a thread does an operation in a second, first alone, then while a crowd does
// another operation, both on the same object (a file, a directory, a table, a topic) and on another
// one. Then prints the pairs in which the operation is slowed down most, and all pairs in which it
// once took more than 0.2 seconds. Ends with 1 if an operation never returns.
//
// Shared processors, queues at the stand-in and the one connection to a server explain most factors
// up to 30.

#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "bench/standin_process.h"
#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

using namespace std::chrono_literals;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int KiB = 1 << 10, MiB = 1 << 20;
constexpr int Rows = 1000, Names = 1000;
constexpr auto Patience = 20s;  // an operation that takes longer never returns

// Does an operation once, and returns when it is done.
using Call = std::function<void()>;

enum Kind { Files, Tables, Streams };

struct Operation {
  Kind kind;
  const char* name;
  int crowd;  // how many are under way at once when it is the neighbour
  // Makes the Call of one thread. Threads have different numbers.
  std::function<Call(const std::string& object, int number)> prepare;
};

// In a crowd of more, each thread has a dozen under way. A hundred threads would measure how long a
// thread waits for a processor.
constexpr int Dozen = 12;
int ThreadsOf(const Operation& operation) {
  return operation.crowd > Dozen ? operation.crowd / Dozen : operation.crowd;
}

double Seconds(Clock::duration time) {
  return std::chrono::duration<double>(time).count();
}

const byte_t* Bytes(const std::string& text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

// Lets a thread wait for the callback of an operation. There is one for each thread, which lives
// until the process ends, so a late callback can't miss it.
class Answer {
 public:
  static Answer& OfThisThread() {
    thread_local Answer* const answer = new Answer;
    return *answer;
  }
  void Give(int err) {
    Must(err == 0, "an operation has failed");
    std::lock_guard lock(mtx_);
    given_++;
    changed_.notify_one();
  }
  void Await() {
    std::unique_lock lock(mtx_);
    changed_.wait(lock, [this] { return given_ > 0; });
    given_--;
  }

 private:
  std::mutex mtx_;
  std::condition_variable changed_;
  int given_ = 0;
};

// The handles that all operations share, as in most programs.
struct Handles {
  Handles() {
    hb_connection_t connection;
    Must(fs && hb_connection_create(nullptr, nullptr, &connection) == 0 &&
             hb_client_create(connection, &tables) == 0 &&
             streams_producer_create(nullptr, &producer) == 0,
         "can't connect");
  }
  const hdfsFS fs = hdfsConnect("default", 0);
  hb_client_t tables;
  streams_producer_t producer;
};

Handles& My() {
  static Handles& handles = *new Handles;
  return handles;
}

hdfsFile Open(const std::string& path, int flags) {
  const hdfsFile file = hdfsOpenFile(My().fs, path.c_str(), flags, 0, 0, 0);
  Must(file, path.c_str());
  return file;
}

void WriteFile(const std::string& path, int bytes) {
  static const std::string zeros(MiB, '0');
  const hdfsFile file = Open(path, O_WRONLY);
  for (int left = bytes; left > 0; left -= MiB) {
    const int length = std::min(left, MiB);
    Must(hdfsWrite(My().fs, file, zeros.data(), length) == length, "can't write");
  }
  Must(hdfsCloseFile(My().fs, file) == 0, "can't close");
}

Call Read(const std::string& object, int length) {
  const auto buffer = std::make_shared<std::string>(length, 0);
  return [=, file = Open(object + "/big", O_RDONLY), at = 0]() mutable {
    Must(hdfsPread(My().fs, file, at, buffer->data(), length) == length, "can't read");
    at = (at + 5 * length) % (32 * MiB);
  };
}

Call Write(const std::string& object, int number, int length, bool flushes) {
  const auto buffer = std::make_shared<std::string>(length, 'w');
  const hdfsFile file = Open(object + "/written", O_WRONLY);
  return [=, at = 0]() mutable {
    const int begin = number * 16 * MiB;
    Must(hdfsPwrite(My().fs, file, begin + at, buffer->data(), length) == length, "can't write");
    Must(!flushes || hdfsFlush(My().fs, file) == 0, "can't flush");
    at = (at + length) % (16 * MiB);
  };
}

std::string Key(int number) {
  char key[20];
  snprintf(key, sizeof key, "%06d", number);
  return key;
}

// A mutation borrows the bytes that it gets, so each has its own until its callback.
struct Mutation {
  static void Done(int32_t err, hb_client_t, hb_mutation_t mutation, hb_result_t row, void* self) {
    const std::unique_ptr<Mutation> own(static_cast<Mutation*>(self));
    if (row) hb_result_destroy(row);
    hb_mutation_destroy(mutation);
    own->answer.Give(err);
  }
  void Send(const std::string& table, hb_mutation_t mutation) {
    hb_mutation_set_table(mutation, table.data(), table.size());
    hb_mutation_send(My().tables, mutation, Done, this);
  }

  const std::string key;
  Answer& answer = Answer::OfThisThread();
  hb_cell_t cell = {};
};

void Put(const std::string& table, int row, bool buffered) {
  static const std::string value(100, 'v');
  auto* const own = new Mutation{Key(row)};
  hb_put_t put;
  hb_put_create(Bytes(own->key), own->key.size(), &put);
  hb_put_add_column(put, Bytes("f"), 1, Bytes("q"), 1, Bytes(value), value.size());
  hb_mutation_set_bufferable(put, buffered);
  own->Send(table, put);
}

void Increment(const std::string& table, int row) {
  auto* const own = new Mutation{Key(row)};
  hb_increment_t increment;
  hb_increment_create(Bytes(own->key), own->key.size(), &increment);
  static byte_t family[] = {'f'}, qualifier[] = {'n'};
  own->cell.row = const_cast<byte_t*>(Bytes(own->key));
  own->cell.row_len = own->key.size();
  own->cell.family = family;
  own->cell.qualifier = qualifier;
  own->cell.family_len = own->cell.qualifier_len = 1;
  own->cell.ts = INT64_MAX;
  hb_increment_add_column(increment, &own->cell, 1);
  own->Send(table, increment);
}

void FlushPuts() {
  hb_client_flush(
      My().tables,
      [](int32_t err, hb_client_t, void* answer) { static_cast<Answer*>(answer)->Give(err); },
      &Answer::OfThisThread());
  Answer::OfThisThread().Await();
}

void Import(const std::string& table, int firstRow, int count) {
  for (int i = 0; i < count; i++) Put(table, firstRow + i, true);
  FlushPuts();
  for (int i = 0; i < count; i++) Answer::OfThisThread().Await();
}

void Get(const std::string& table, int row) {
  struct Read {
    static void Done(int32_t err, hb_client_t, hb_get_t get, hb_result_t row, void* self) {
      const std::unique_ptr<Read> own(static_cast<Read*>(self));
      if (row) hb_result_destroy(row);
      hb_get_destroy(get);
      own->answer.Give(err);
    }
    const std::string key;
    Answer& answer = Answer::OfThisThread();
  };
  auto* const own = new Read{Key(row)};
  hb_get_t get;
  hb_get_create(Bytes(own->key), own->key.size(), &get);
  hb_get_set_table(get, table.data(), table.size());
  hb_get_send(My().tables, get, Read::Done, own);
}

void Scan(const std::string& table, int firstRow, int count) {
  struct Rows {
    static void Take(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* self) {
      auto* const answer = static_cast<Answer*>(self);
      for (size_t i = 0; i < n; i++) hb_result_destroy(rows[i]);
      if (err == 0 && n > 0) return void(hb_scanner_next(scanner, Take, self));
      Must(err == 0, "a scan has failed");
      hb_scanner_destroy(
          scanner, [](int32_t err, hb_scanner_t, void* of) { static_cast<Answer*>(of)->Give(err); },
          answer);
    }
  };
  const std::string begin = Key(firstRow), end = Key(firstRow + count);
  hb_scanner_t scanner;
  hb_scanner_create(My().tables, &scanner);
  hb_scanner_set_table(scanner, table.data(), table.size());
  hb_scanner_set_start_row(scanner, Bytes(begin), begin.size());
  hb_scanner_set_end_row(scanner, Bytes(end), end.size());
  hb_scanner_next(scanner, Rows::Take, &Answer::OfThisThread());
  Answer::OfThisThread().Await();
}

streams_topic_partition_t Partition(const std::string& topic, int number) {
  streams_topic_partition_t partition;
  streams_topic_partition_create(topic.c_str(), number, &partition);
  return partition;
}

void Send(streams_producer_t producer, streams_topic_partition_t partition, int count) {
  static const std::string value(100, 'v');
  for (int i = 0; i < count; i++) {
    streams_producer_record_t record;
    streams_producer_record_create(partition, nullptr, 0, value.data(), value.size(), &record);
    const auto stored = [](int32_t err, streams_producer_record_t record, int, int64_t, void* of) {
      streams_producer_record_destroy(record);
      static_cast<Answer*>(of)->Give(err);
    };
    streams_producer_send(producer, record, stored, &Answer::OfThisThread());
  }
  Must(streams_producer_flush(producer) == 0, "can't flush");
  for (int i = 0; i < count; i++) Answer::OfThisThread().Await();
}

class Consumer {
 public:
  explicit Consumer(streams_topic_partition_t partition, const std::string& group = "")
      : partition_(partition) {
    streams_config_t config;
    streams_config_create(&config);
    streams_config_set(config, "auto.offset.reset", "earliest");
    streams_config_set(config, "enable.auto.commit", "false");
    if (!group.empty()) streams_config_set(config, "group.id", group.c_str());
    Must(streams_consumer_create(config, &consumer_) == 0 &&
             streams_consumer_assign_partitions(consumer_, &partition_, 1) == 0,
         "no consumer");
    streams_config_destroy(config);
  }
  ~Consumer() { streams_consumer_destroy(consumer_); }
  Consumer(const Consumer&) = delete;
  Consumer& operator=(const Consumer&) = delete;

  void Poll() {
    streams_consumer_record_t* records;
    uint32_t count = 0;
    Must(streams_consumer_poll(consumer_, 20'000, &records, &count) == 0 && count == 1,
         "no message came");
    streams_consumer_record_destroy(records[0]);
  }
  void SeekToBeginning() { streams_consumer_seek_to_beginning(consumer_, &partition_, 1); }
  void Commit(int64_t offset) {
    Must(streams_consumer_commit_sync(consumer_, &partition_, &offset, 1) == 0, "can't commit");
  }

 private:
  const streams_topic_partition_t partition_;
  streams_consumer_t consumer_;
};

// `begin` sends a request that gives an Answer. Thread 0 sends one at a time, and the threads of a
// crowd send a dozen.
template <class Begin>
Call Awaited(int thread, Begin begin) {
  return [begin, count = thread == 0 ? 1 : Dozen]() mutable {
    for (int i = 0; i < count; i++) begin();
    for (int i = 0; i < count; i++) Answer::OfThisThread().Await();
  };
}

// An object is "/0" or "/1". It stands for a directory, a table and a stream.
std::string TableOf(const std::string& object) {
  return object + "/table";
}
std::string TopicOf(const std::string& object) {
  return object + "/stream:topic";
}
constexpr int OldPartition = 8;  // has messages from the start; others get new ones

const std::vector<Operation>& AllOperations() {
  static const std::vector<Operation> all = {
      {Files, "read 4 KiB", 8, [](auto& o, int) { return Read(o, 4 * KiB); }},
      {Files, "read 1 MiB", 8, [](auto& o, int) { return Read(o, MiB); }},
      {Files, "write 1 MiB", 8, [](auto& o, int i) { return Write(o, i, MiB, false); }},
      {Files, "write 100 B and flush", 8, [](auto& o, int i) { return Write(o, i, 100, true); }},
      {Files, "write a small file", 8,
       [](auto& o, int i) {
         return [=, n = 0]() mutable {
           WriteFile(o + "/new/" + std::to_string(i) + "." + std::to_string(n++ % 100), 10);
         };
       }},
      {Files, "open and close", 8,
       [](auto& o, int) {
         return [=] { hdfsCloseFile(My().fs, Open(o + "/written", O_RDONLY)); };
       }},
      {Files, "rename", 8,
       [](auto& o, int i) {
         std::string from = o + "/new/a" + std::to_string(i), to = o + "/new/b" + std::to_string(i);
         WriteFile(from, 10);
         return [=]() mutable {
           Must(hdfsRename(My().fs, from.c_str(), to.c_str()) == 0, "can't rename");
           from.swap(to);
         };
       }},
      {Files, "list 1,000 names", 8,
       [](auto& o, int) {
         return [=] {
           int count = 0;
           hdfsFileInfo* const names = hdfsListDirectory(My().fs, (o + "/many").c_str(), &count);
           Must(names && count == Names, "names are missing");
           hdfsFreeFileInfo(names, count);
         };
       }},
      {Tables, "get", 96,
       [](auto& o, int i) {
         return Awaited(i, [=, row = i]() mutable { Get(TableOf(o), row = (row + 7) % Rows); });
       }},
      {Tables, "put", 96,
       [](auto& o, int i) {
         return Awaited(
             i, [=, n = 0]() mutable { Put(TableOf(o), Rows + i * 100 + n++ % 100, false); });
       }},
      {Tables, "import 1,000 rows", 4,
       [](auto& o, int i) { return [=] { Import(TableOf(o), (i + 1) * 100'000, 1000); }; }},
      {Tables, "increment", 96,
       [](auto& o, int i) {
         return Awaited(
             i, [=, n = 0]() mutable { Increment(TableOf(o), 50'000 + i * 100 + n++ % 100); });
       }},
      {Tables, "scan 100 rows", 8,
       [](auto& o, int i) { return [=] { Scan(TableOf(o), i % 9 * 100, 100); }; }},
      {Streams, "send and flush", 8,
       [](auto& o, int i) {
         return [=, to = Partition(TopicOf(o), i % 8)] { Send(My().producer, to, 1); };
       }},
      {Streams, "send 1,000 messages", 8,
       [](auto& o, int i) {
         return [=, to = Partition(TopicOf(o), i % 8)] { Send(My().producer, to, 1000); };
       }},
      {Streams, "send with a new producer", 8,
       [](auto& o, int i) {
         return [=, to = Partition(TopicOf(o), i % 8)] {
           streams_producer_t producer;
           Must(streams_producer_create(nullptr, &producer) == 0, "no producer");
           Send(producer, to, 1);
           streams_producer_destroy(producer);
         };
       }},
      {Streams, "poll an old message", 8,
       [](auto& o, int) {
         const auto consumer = std::make_shared<Consumer>(Partition(TopicOf(o), OldPartition));
         return [=, n = 0]() mutable {
           if (++n % Rows == 0) consumer->SeekToBeginning();
           consumer->Poll();
         };
       }},
      {Streams, "send a message and poll it", 8,
       [](auto& o, int i) {
         const auto partition = Partition(o + "/stream:own" + std::to_string(i), 0);
         Send(My().producer, partition, 1);  // makes the topic
         const auto consumer = std::make_shared<Consumer>(partition);
         consumer->Poll();
         return [=] {
           Send(My().producer, partition, 1);
           consumer->Poll();
         };
       }},
      {Streams, "commit", 8,
       [](auto& o, int i) {
         const auto consumer = std::make_shared<Consumer>(Partition(TopicOf(o), OldPartition),
                                                          "group" + std::to_string(i));
         consumer->Poll();
         return [=, n = 0]() mutable { consumer->Commit(1 + n++ % Rows); };
       }},
      {Streams, "poll with a new consumer", 4,
       [](auto& o, int) {
         return [=, from = Partition(TopicOf(o), OldPartition)] { Consumer(from).Poll(); };
       }},
  };
  return all;
}

// Threads that do an operation again and again.
class Crowd {
 public:
  // All threads have begun when this returns.
  Crowd(const Operation& operation, const std::string& object, int first, int count)
      : name_(operation.name), together_(count + 1), running_(count) {
    for (int i = 0; i < count; i++) {
      threads_.emplace_back([&, object, number = first + i] {
        const Call& call = Prepared(operation, object, number);
        together_.arrive_and_wait();
        Repeat(call);
      });
    }
    together_.arrive_and_wait();
  }
  ~Crowd() { End(); }

  // Waits until the last operations have returned. Ends the program if one never does.
  void End() {
    ended_ = true;
    std::unique_lock lock(mtx_);
    if (!changed_.wait_for(lock, Patience, [this] { return running_ == 0; })) {
      printf("never returns: %s\n", name_);
      fflush(stdout);
      _exit(1);
    }
  }

  // Both are valid after End().
  double perSecond() const { return done_ / std::max(took_, 1e-6); }
  double longest() const { return longest_; }

 private:
  // Prepares each thread's work only once, for to open files and consumers takes long.
  static Call& Prepared(const Operation& operation, const std::string& object, int number) {
    static std::mutex mtx;
    static std::map<std::tuple<const Operation*, std::string, int>, std::unique_ptr<Call>> all;
    std::unique_lock lock(mtx);
    std::unique_ptr<Call>& call = all[{&operation, object, number}];
    lock.unlock();
    if (!call) call = std::make_unique<Call>(operation.prepare(object, number));
    return *call;
  }

  void Repeat(const Call& call) {
    const auto begin = Clock::now();
    auto last = begin;
    int done = 0;
    double longest = 0;
    while (!ended_) {
      call();
      const auto now = Clock::now();
      longest = std::max(longest, Seconds(now - std::exchange(last, now)));
      done++;
    }
    std::lock_guard lock(mtx_);
    done_ += done;
    took_ = std::max(took_, Seconds(last - begin));
    longest_ = std::max(longest_, longest);
    running_--;
    changed_.notify_all();
  }

  const char* const name_;
  std::barrier<> together_;
  std::atomic<bool> ended_ = false;
  std::mutex mtx_;  // guards all below but the threads
  std::condition_variable changed_;
  int running_;
  int done_ = 0;
  double took_ = 0, longest_ = 0;  // seconds
  std::vector<std::jthread> threads_;
};

struct Pair {
  double factor() const { return alone / beside; }

  const Operation* operation;
  const Operation* neighbour;
  bool onSameObject;
  double alone = 0, beside = 0;  // a second
  double longest = 0;            // seconds
};

void Prepare(StandinProcess* standin) {
  for (const std::string object : {"/0", "/1"}) {
    standin->Run([second = object == "/1"](StandinProcess::Cluster& cluster) {
      const std::string path = second ? "/1" : "/0";
      for (int i = 0; i < Names; i++) cluster.files().MakeFile(path + "/many/" + std::to_string(i));
      cluster.files().MakeDir(path + "/new");
      cluster.tables().Create(path + "/table", {.families = {{"f"}}});
      const auto stream = cluster.AddStream(path + "/stream");
      cluster.streams().AddTopic(stream, "topic", OldPartition + 1);
      return 0;
    });
    WriteFile(object + "/big", 48 * MiB);
    WriteFile(object + "/written", 0);
    Import(TableOf(object), 0, Rows);
    Send(My().producer, Partition(TopicOf(object), OldPartition), 2 * Rows);
  }
}

// Measures a pair, or an operation alone.
void Measure(Pair* pair, Clock::duration time) {
  std::optional<Crowd> neighbours;
  if (pair->neighbour) {
    neighbours.emplace(*pair->neighbour, pair->onSameObject ? "/0" : "/1", 1,
                       ThreadsOf(*pair->neighbour));
    std::this_thread::sleep_for(time / 4);
  }
  Crowd one(*pair->operation, "/0", 0, 1);
  std::this_thread::sleep_for(time);
  one.End();
  pair->beside = one.perSecond();
  pair->longest = one.longest();
}

std::vector<Pair> AllPairs() {
  std::vector<Pair> pairs;
  for (const Operation& operation : AllOperations()) {
    for (const Operation& neighbour : AllOperations()) {
      pairs.push_back({&operation, &neighbour, false});
      if (operation.kind == neighbour.kind) pairs.push_back({&operation, &neighbour, true});
    }
  }
  return pairs;
}

void Print(std::vector<Pair>* pairs) {
  constexpr size_t Worst = 30;
  constexpr double LongSeconds = 0.2;
  std::ranges::sort(*pairs, std::greater(), &Pair::factor);
  printf("%-27s %-38s %9s %9s %8s %9s\n", "operation", "beside", "alone/s", "beside/s", "slower",
         "longest");
  for (size_t i = 0; i < pairs->size(); i++) {
    const Pair& pair = (*pairs)[i];
    if (i >= Worst && pair.longest < LongSeconds) continue;
    const std::string beside = std::to_string(pair.neighbour->crowd) + " x " +
                               pair.neighbour->name + (pair.onSameObject ? ", same" : "");
    printf("%-27s %-38s %9.0f %9.1f %7.0fx %7.3f s\n", pair.operation->name, beside.c_str(),
           pair.alone, pair.beside, pair.factor(), pair.longest);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const bool instant = argc > 1 && std::string(argv[1]) == "--instant";
  const Clock::duration time = instant ? 5ms : 100ms;
  StandinProcess standin({.servers = 1});
  Prepare(&standin);

  std::vector<Pair> pairs = AllPairs();
  std::shuffle(pairs.begin(), pairs.end(), std::mt19937());
  if (instant) pairs.resize(10);
  std::map<const Operation*, double> alone;
  for (Pair& pair : pairs) {
    Pair single = {pair.operation, nullptr, false};
    double& best = alone[pair.operation];
    for (int rounds = best > 0 ? 0 : 3; rounds > 0; rounds--) {
      Measure(&single, time);
      best = std::max(best, single.beside);
    }
    Measure(&pair, time);
    pair.alone = best;
  }
  if (instant) {
    printf("neighbours, for an instant\n  runs: %zu pairs\n", pairs.size());
  } else {
    Print(&pairs);
  }
  fflush(stdout);
  _exit(0);  // files and consumers are still open
}
