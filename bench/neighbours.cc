// One kind of work beside another, in one process and on a healthy cluster: who holds up whom?
//
// Measures how often a thread does an operation in a second, first alone, then while a crowd does
// another operation, both on the same object (a file, a directory, a table, a topic) and on another
// one. Then prints the pairs in which the operation is slowed down most, and marks those in which
// it is slowed down more than 10 times. Ends with 1 if an operation never returns.
//
// The servers take 5 ms for each request. So an operation mostly waits for them, and a large factor
// means that the library lets it wait for the crowd, not that the processors are busy.

#include <algorithm>
#include <atomic>
#include <barrier>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "bench/standin_process.h"
#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

using namespace std::chrono_literals;
using namespace vorl::fs;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int KiB = 1 << 10, MiB = 1 << 20;
// Prepare loads rows 0 to 999. The operations that write rows use higher numbers, so gets and
// scans of these rows find the same data throughout.
constexpr int Rows = 1000, Names = 1000, Partitions = 1000;
constexpr auto Patience = 20s;  // an operation that takes longer never returns
constexpr double Limit = 10;    // a pair with a larger factor is marked

// Does an operation once, and returns when it is done.
using Call = std::function<void()>;

enum Kind { Files, Tables, Streams };

// `prepare` does the slow work once, such as opening a file or making a consumer, and returns the
// Call that is then repeated and timed. State that must last from one repetition to the next lives
// in that Call.
struct Operation {
  Kind kind;
  const char* name;
  int crowd;  // how many threads do it when it is the neighbour; 0 if it never is
  // Makes the Call of one thread. Threads have different numbers.
  std::function<Call(const std::string& object, int number)> prepare;
  bool isMeasured = true;  // if not, it is only a neighbour
};

double Seconds(Clock::duration time) {
  return std::chrono::duration<double>(time).count();
}

// Copies nothing, so the pointer is valid only as long as `text` is alive and unchanged.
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
    // A count and not a flag, for Send starts up to 2,000 messages before it awaits the first
    // answer, and their callbacks may all have come by then.
    given_++;
    changed_.notify_one();
  }
  void Await() {
    std::unique_lock lock(mtx_);
    // The condition is checked before sleeping, so a callback that came earlier isn't lost.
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
  // The initialisers of fs and cluster have run before this body, so it makes the two other
  // handles and checks all four at once.
  Handles() {
    hb_connection_t connection;
    Must(fs && hb_connection_create(nullptr, nullptr, &connection) == 0 &&
             hb_client_create(connection, &tables) == 0 &&
             streams_producer_create(nullptr, &producer) == 0 && cluster,
         "can't connect");
  }
  const hdfsFS fs = hdfsConnect("default", 0);
  ClusterClient* const cluster = connectVoduZOCluster("default");
  hb_client_t tables;
  streams_producer_t producer;
};

Handles& My() {
  // Made at the first call, which comes from Prepare once main has started the server process. It
  // is never destroyed, so threads can use the handles until the process ends.
  static Handles& handles = *new Handles;
  return handles;
}

hdfsFile Open(const std::string& path, int flags) {
  const hdfsFile file = hdfsOpenFile(My().fs, path.c_str(), flags, 0, 0, 0);
  Must(file, path.c_str());
  return file;
}

// Writes pieces of at most 1 MiB: 16 MiB take 16 writes, 10 bytes take one. With 0 bytes the loop
// is skipped and the file is only opened and closed, which is how Prepare makes an empty one.
void WriteFile(const std::string& path, int bytes) {
  static const std::string zeros(MiB, '0');
  const hdfsFile file = Open(path, O_WRONLY);
  for (int left = bytes; left > 0; left -= MiB) {
    const int length = std::min(left, MiB);
    Must(hdfsWrite(My().fs, file, zeros.data(), length) == length, "can't write");
  }
  Must(hdfsCloseFile(My().fs, file) == 0, "can't close");
}

// Opens the file once and then moves through it in steps of five lengths. Reads of 1 MiB start at
// 0, 5, 10 and so on to 30, then at 35 % 32 = 3 MiB. Every read ends within the first 32 MiB, well
// inside the 48 MiB that Prepare writes.
Call Read(const std::string& object, int length) {
  const auto buffer = std::make_shared<std::string>(length, 0);
  return [=, file = Open(object + "/big", O_RDONLY), at = 0]() mutable {
    Must(hdfsPread(My().fs, file, at, buffer->data(), length) == length, "can't read");
    at = (at + 5 * length) % (32 * MiB);
  };
}

Call WriteAndFlush(const std::string& object, int length) {
  return [=, file = Open(object + "/written", O_WRONLY), at = 0]() mutable {
    const std::string bytes(length, 'w');
    Must(hdfsPwrite(My().fs, file, at, bytes.data(), length) == length, "can't write");
    Must(hdfsFlush(My().fs, file) == 0, "can't flush");
    // Starts again from the front after 1 MiB, so the file stays small however long the operation
    // is repeated.
    at = (at + length) % MiB;
  };
}

// Leading zeros make the order of the keys, which is by bytes, the order of the numbers: without
// them "10" would come before "9". This holds up to 999999, and the largest row used is 509,999.
std::string Key(int number) {
  char key[20];
  snprintf(key, sizeof key, "%06d", number);
  return key;
}

const std::string& Value() {
  static const std::string value(1000, 'v');
  return value;
}

// Sends a mutation and waits for its callback.
void Await(const std::string& table, hb_mutation_t mutation) {
  // The callback owns the mutation and destroys it, so a caller must not touch it after Await. It
  // has no captures, because the library takes a plain function pointer; the answer comes in as
  // the last argument.
  const auto done = [](int32_t err, hb_client_t, hb_mutation_t own, hb_result_t row, void* answer) {
    if (row) hb_result_destroy(row);
    hb_mutation_destroy(own);
    static_cast<Answer*>(answer)->Give(err);
  };
  hb_mutation_set_table(mutation, table.data(), table.size());
  hb_mutation_send(My().tables, mutation, done, &Answer::OfThisThread());
  Answer::OfThisThread().Await();
}

// The key lives on this stack. That is enough, for Await returns only after the callback, and the
// same goes for Increment and Get.
void Put(const std::string& table, int row) {
  const std::string key = Key(row);
  hb_put_t put;
  hb_put_create(Bytes(key), key.size(), &put);
  hb_put_add_column(put, Bytes("f"), 1, Bytes("q"), 1, Bytes(Value()), Value().size());
  // Otherwise the client may hold the put back to send it along with others, and the time would be
  // that of its buffer.
  hb_mutation_set_bufferable(put, false);
  Await(table, put);
}

void Increment(const std::string& table, int row) {
  std::string key = Key(row);
  hb_increment_t increment;
  hb_increment_create(Bytes(key), key.size(), &increment);
  // Counts in column "n", apart from the 1000-byte values that puts store in "q".
  byte_t family[] = {'f'}, qualifier[] = {'n'};
  hb_cell_t cell = {};
  cell.row = reinterpret_cast<byte_t*>(key.data());
  cell.row_len = key.size();
  cell.family = family;
  cell.qualifier = qualifier;
  cell.family_len = cell.qualifier_len = 1;
  cell.ts = INT64_MAX;
  hb_increment_add_column(increment, &cell, 1);
  Await(table, increment);
}

void Get(const std::string& table, int row) {
  const std::string key = Key(row);
  hb_get_t get;
  hb_get_create(Bytes(key), key.size(), &get);
  hb_get_set_table(get, table.data(), table.size());
  // Only the error is checked, not what the row holds. The result may be null, so it is destroyed
  // only if there is one.
  const auto done = [](int32_t err, hb_client_t, hb_get_t own, hb_result_t row, void* answer) {
    if (row) hb_result_destroy(row);
    hb_get_destroy(own);
    static_cast<Answer*>(answer)->Give(err);
  };
  hb_get_send(My().tables, get, done, &Answer::OfThisThread());
  Answer::OfThisThread().Await();
}

// The scan runs as a chain of callbacks: each batch asks for the next one with the same function,
// until an empty batch comes. Then the scanner is destroyed, and only the callback of that gives
// the answer. So the thread waits once, however many batches there are.
void ScanRows(const std::string& table) {
  struct Batch {
    // A static member and not a lambda, because it must pass itself on as the next callback.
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
  // The end row isn't part of the scan, so it returns keys 000000 to 000999.
  const std::string begin = Key(0), end = Key(Rows);
  hb_scanner_t scanner;
  hb_scanner_create(My().tables, &scanner);
  hb_scanner_set_table(scanner, table.data(), table.size());
  hb_scanner_set_start_row(scanner, Bytes(begin), begin.size());
  hb_scanner_set_end_row(scanner, Bytes(end), end.size());
  hb_scanner_next(scanner, Batch::Take, &Answer::OfThisThread());
  Answer::OfThisThread().Await();
}

// A table as Java's natives use it: the calling thread waits within the library.
class SyncTable {
 public:
  explicit SyncTable(const std::string& path) {
    int err = 0;
    Must(inode_ = My().cluster->OpenTable(path.c_str(), nullptr, &err), "can't open a table");
  }

  // Returns when a server has the row.
  void Put(int row) const { Send(row, true); }
  // Queues all rows without waiting and flushes once at the end, unlike Put, which waits for each
  // row.
  void Import(int firstRow, int count) const {
    for (int i = 0; i < count; i++) Send(firstRow + i, false);
    Must(apiCommonFlushPuts(My().cluster, inode_) == 0, "can't flush");
  }
  // Reads every third row, for these lie in all tablets.
  void Get(int count) const {
    // Both vectors get their full size first, because `gets` refers to the strings and `all` to
    // the gets; growing them later would leave those pointers dangling. The count must be from 1,
    // as gets[0] is used below, to 334, as row 3 * 333 = 999 is the last one loaded.
    std::vector<std::string> keys(count);
    std::vector<VorlCGet> gets(count);
    std::vector<ApiCommonGet*> all;
    for (int i = 0; i < count; i++) {
      keys[i] = Key(3 * i);
      gets[i].rowKey = StringRef(keys[i]);
      all.push_back(&gets[i]);
    }
    Must(apiCommonGet(all, true, inode_, My().cluster, nullptr, false) == 0, "can't get");
    apiCommonFreeArenas(gets[0].arena);
  }

 private:
  void Send(int number, bool waits) const {
    struct Row {
      std::string key;
      VorlCPut put = {};
    };
    // On the heap, because without waiting the put can outlive this call. The row holds the key's
    // bytes as well, and the callback deletes both together.
    auto* const row = new Row{Key(number)};
    row->put.key = StringRef(row->key);
    row->put.type = ApiCommonPut::AsyncPut;
    row->put.rc.addFamilyById(1).addColVal("q", Value());
    row->put.setCallBackParam(row);
    row->put.setCallBackMethod([](int err, void* self) {
      Must(err == 0, "a put has failed");
      delete static_cast<Row*>(self);
    });
    std::vector<ApiCommonPut*> rows = {&row->put};
    // The callback may have deleted the row by the time this returns, so it must not be used
    // afterwards.
    Must(apiCommonPutOrDelete(rows, inode_, My().cluster, waits, waits, false) == 0, "can't put");
  }

  Inode* inode_;
};

streams_topic_partition_t Partition(const std::string& topic, int number) {
  streams_topic_partition_t partition;
  streams_topic_partition_create(topic.c_str(), number, &partition);
  return partition;
}

// Sends `count` messages, to one partition after the other.
void Send(streams_producer_t producer, const std::vector<streams_topic_partition_t>& partitions,
          int count) {
  static const std::string value(100, 'v');
  for (int i = 0; i < count; i++) {
    streams_producer_record_t record;
    // With one partition in the list, all messages go there; with 1,000 partitions and 1,000
    // messages, each gets one.
    streams_producer_record_create(partitions[i % partitions.size()], nullptr, 0, value.data(),
                                   value.size(), &record);
    const auto stored = [](int32_t err, streams_producer_record_t record, int, int64_t, void* of) {
      streams_producer_record_destroy(record);
      static_cast<Answer*>(of)->Give(err);
    };
    // The answer is looked up here, in the sending thread. Within the callback, OfThisThread()
    // would name whichever thread runs the callback, and the sender would wait forever.
    streams_producer_send(producer, record, stored, &Answer::OfThisThread());
  }
  Must(streams_producer_flush(producer) == 0, "can't flush");
  // Takes exactly one answer for each message. One left over would let this thread's next
  // operation return before it is done.
  for (int i = 0; i < count; i++) Answer::OfThisThread().Await();
}

// Reads a single partition that is assigned to it directly. It owns the library's handle, so it
// can't be copied; operations that keep one hold it in a shared_ptr, because a std::function must
// be copyable.
class Consumer {
 public:
  explicit Consumer(streams_topic_partition_t partition, const std::string& group = "")
      : partition_(partition) {
    streams_config_t config;
    streams_config_create(&config);
    // Without a committed offset it starts at the first message, so one sent before the consumer
    // existed is still found. Offsets are committed only through Commit.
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
    // Waits up to 20 s, the same as Patience. An empty poll ends in a failure, so callers must see
    // to it that a message is there.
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

// An object is "/0" or "/1". It stands for a directory, a table and a stream.
std::string TableOf(const std::string& object) {
  return object + "/table";
}
std::string TopicOf(const std::string& object) {
  return object + "/stream:topic";
}
constexpr int OldPartition = 8;  // has messages from the start; others get new ones

// The elements' addresses serve as keys in Prepared and MeasureAll, so the list must not change
// once built. The measured thread has number 0 and a crowd's threads count from 1; operations use
// the number to keep their files, rows and topics apart.
const std::vector<Operation>& AllOperations() {
  static const std::vector<Operation> all = {
      {Files, "read 4 KiB", 0, [](auto& o, int) { return Read(o, 4 * KiB); }},
      {Files, "read 1 MiB", 8, [](auto& o, int) { return Read(o, MiB); }},
      {Files, "write 100 B and flush", 0, [](auto& o, int) { return WriteAndFlush(o, 100); }},
      {Files, "write a file of 16 MiB", 4,
       [](auto& o, int i) {
         return [=] { WriteFile(o + "/new/large" + std::to_string(i), 16 * MiB); };
       }},
      {Files, "write a small file", 20,
       [](auto& o, int i) {
         return [=, n = 0]() mutable {
           // Each thread goes round 100 names of its own, thread 3 from "3.0" to "3.99", so the
           // directory stops growing.
           WriteFile(o + "/new/" + std::to_string(i) + "." + std::to_string(n++ % 100), 10);
         };
       }},
      {Files, "open and close", 0,
       [](auto& o, int) {
         return [=] { hdfsCloseFile(My().fs, Open(o + "/written", O_RDONLY)); };
       }},
      {Files, "rename", 0,
       [](auto& o, int i) {
         std::string from = o + "/new/a" + std::to_string(i), to = o + "/new/b" + std::to_string(i);
         WriteFile(from, 10);
         return [=]() mutable {
           Must(hdfsRename(My().fs, from.c_str(), to.c_str()) == 0, "can't rename");
           // The next call renames the file back, so one file made in advance serves any number of
           // renames.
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
      {Tables, "get", 20,
       [](auto& o, int i) {
         // As 7 and 1000 have no common factor, the steps reach every one of the 1,000 rows before
         // one comes again.
         return [=, row = i]() mutable { Get(TableOf(o), row = (row + 7) % Rows); };
       }},
      {Tables, "get 300 rows of 3 tablets", 0,
       [](auto& o, int) { return [table = SyncTable(TableOf(o))] { table.Get(300); }; }},
      {Tables, "asynchronous put", 0,
       [](auto& o, int i) {
         // Gives each thread 100 rows of its own: thread 0 writes 1000 to 1099, thread 1 writes
         // 1100 to 1199.
         return [=, n = 0]() mutable { Put(TableOf(o), Rows + i * 100 + n++ % 100); };
       }},
      {Tables, "synchronous put", 20,
       [](auto& o, int i) {
         return [table = SyncTable(TableOf(o)), i, n = 0]() mutable {
           table.Put(5000 + i * 100 + n++ % 100);
         };
       }},
      {Tables, "put 100 rows and flush", 0,
       [](auto& o, int) { return [table = SyncTable(TableOf(o))] { table.Import(10'000, 100); }; }},
      {Tables, "import 10,000 rows", 4,
       [](auto& o, int i) {
         // The ranges lie far apart: thread 1 writes rows 200,000 to 209,999 and thread 4 ends at
         // 509,999, which still has six digits.
         return [table = SyncTable(TableOf(o)), i] { table.Import((i + 1) * 100'000, 10'000); };
       },
       /*isMeasured=*/false},
      {Tables, "increment", 0,
       [](auto& o, int i) {
         return [=, n = 0]() mutable { Increment(TableOf(o), 50'000 + i * 100 + n++ % 100); };
       }},
      {Tables, "scan 1,000 rows", 8, [](auto& o, int) { return [=] { ScanRows(TableOf(o)); }; }},
      {Streams, "send and flush", 0,
       [](auto& o, int i) {
         return [=, to = Partition(TopicOf(o), i % 8)] { Send(My().producer, {to}, 1); };
       }},
      {Streams, "send 1,000 messages", 8,
       [](auto& o, int i) {
         // Threads 1 to 7 of the crowd have partitions to themselves; thread 8 shares partition 0
         // with the measured thread.
         return [=, to = Partition(TopicOf(o), i % 8)] { Send(My().producer, {to}, 1000); };
       }},
      {Streams, "fill 1,000 partitions", 1,
       [](auto& o, int) {
         streams_producer_t producer;
         Must(streams_producer_create(nullptr, &producer) == 0, "no producer");
         std::vector<streams_topic_partition_t> all;
         for (int i = 0; i < Partitions; i++) all.push_back(Partition(o + "/stream:wide", i));
         return [=] { Send(producer, all, Partitions); };
       },
       /*isMeasured=*/false},
      {Streams, "send with a new producer", 0,
       [](auto& o, int i) {
         // Making and destroying the producer is part of the timed operation. Send has flushed and
         // taken its answer before the producer goes.
         return [=, to = Partition(TopicOf(o), i % 8)] {
           streams_producer_t producer;
           Must(streams_producer_create(nullptr, &producer) == 0, "no producer");
           Send(producer, {to}, 1);
           streams_producer_destroy(producer);
         };
       }},
      {Streams, "poll an old message", 8,
       [](auto& o, int) {
         const auto consumer = std::make_shared<Consumer>(Partition(TopicOf(o), OldPartition));
         return [=] {
           // Going back each time means that the consumer never runs out of old messages.
           consumer->SeekToBeginning();
           consumer->Poll();
         };
       }},
      {Streams, "send a message and poll it", 8,
       [](auto& o, int i) {
         const auto partition = Partition(o + "/stream:own" + std::to_string(i), 0);
         Send(My().producer, {partition}, 1);  // makes the topic
         const auto consumer = std::make_shared<Consumer>(partition);
         // Takes the message that made the topic. From then on each poll finds just the one sent
         // right before it, as no other thread uses this topic.
         consumer->Poll();
         return [=] {
           Send(My().producer, {partition}, 1);
           consumer->Poll();
         };
       }},
      {Streams, "commit", 0,
       [](auto& o, int i) {
         const auto consumer = std::make_shared<Consumer>(Partition(TopicOf(o), OldPartition),
                                                          "group" + std::to_string(i));
         consumer->Poll();
         // Commits offsets 1 to 1000 in turn, all within the 2,000 messages that Prepare sends to
         // this partition.
         return [=, n = 0]() mutable { consumer->Commit(1 + n++ % Rows); };
       }},
      {Streams, "poll with a new consumer", 0,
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
        // The barrier counts the threads and the constructor. Nobody passes until every thread is
        // prepared, so preparation isn't timed.
        together_.arrive_and_wait();
        Repeat(call);
      });
    }
    together_.arrive_and_wait();
  }
  // Measure has called End() already; a second call finds running_ at 0 and returns at once.
  ~Crowd() { End(); }

  // Waits until the last operations have returned. Ends the program if one never does.
  void End() {
    // Threads look at this only between operations, so each finishes the one it is in. The 20 s
    // begin here, not when that operation began.
    ended_ = true;
    std::unique_lock lock(mtx_);
    if (!changed_.wait_for(lock, Patience, [this] { return running_ == 0; })) {
      printf("never returns: %s\n", name_);
      fflush(stdout);
      // Leaves without destructors, for joining the stuck thread would hang as well.
      _exit(1);
    }
  }

  // Both are valid after End().
  double perSecond() const { return done_ / took_; }
  double longest() const { return longest_; }

 private:
  // Prepares each thread's work only once, for to open files and consumers takes long.
  static Call& Prepared(const Operation& operation, const std::string& object, int number) {
    static std::mutex mtx;
    static std::map<std::tuple<const Operation*, std::string, int>, std::unique_ptr<Call>> all;
    std::unique_lock lock(mtx);
    std::unique_ptr<Call>& call = all[{&operation, object, number}];
    // Others can now prepare at the same time. The reference stays valid while they insert, as a
    // std::map doesn't move its elements, and no two running threads have the same key, so the
    // entry itself needs no lock.
    lock.unlock();
    if (!call) call = std::make_unique<Call>(operation.prepare(object, number));
    return *call;
  }

  void Repeat(const Call& call) {
    const auto begin = Clock::now();
    auto last = begin;
    int done = 0;
    double longest = 0;
    do {
      call();
      const auto now = Clock::now();
      // Puts `now` into `last` and yields the old value, so the difference is the time of this one
      // operation.
      longest = std::max(longest, Seconds(now - std::exchange(last, now)));
      done++;
    } while (!ended_);
    std::lock_guard lock(mtx_);
    done_ += done;
    // Measured up to the end of the last operation, not to when End() was called. One operation of
    // 300 ms in a 100 ms measurement gives 1 / 0.3 = 3.3 per second, not 10.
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
  // Must stay the last member: it is destroyed first and joins the threads while everything they
  // use is still there.
  std::vector<std::jthread> threads_;
};

struct Speed {
  // Compares perSecond first, so std::max picks the faster run; `longest` only decides between
  // equals.
  auto operator<=>(const Speed&) const = default;

  double perSecond = 0;
  double longest = 0;  // seconds
};

// Lets one thread do an operation for `time`, but at least once.
Speed Measure(const Operation& operation, Clock::duration time) {
  // Number 0 on object "/0". A crowd on "/0" shares the object, one on "/1" does not.
  Crowd one(operation, "/0", 0, 1);
  std::this_thread::sleep_for(time);
  one.End();
  return {one.perSecond(), one.longest()};
}

struct Pair {
  // 200 per second alone and 20 beside the crowd give 10, which isn't yet above Limit.
  double factor() const { return alone.perSecond / beside.perSecond; }

  const char* operation;
  std::string neighbours;
  Speed alone, beside;
};

void Prepare(StandinProcess* standin) {
  for (const std::string object : {"/0", "/1"}) {
    standin->Run([second = object == "/1"](StandinProcess::Cluster& cluster) {
      const std::string path = second ? "/1" : "/0";
      for (int i = 0; i < Names; i++) cluster.files().MakeFile(path + "/many/" + std::to_string(i));
      cluster.files().MakeDir(path + "/new");
      // The two split keys make three tablets: rows 0 to 332, 333 to 665, and 666 on. Reading
      // every third row up to 897 touches all three.
      cluster.tables().Create(path + "/table",
                              {.families = {{"f"}}, .splitKeys = {"000333", "000666"}});
      const auto stream = cluster.AddStream(path + "/stream");
      cluster.streams().AddTopic(stream, "topic", OldPartition + 1);
      cluster.streams().AddTopic(stream, "wide", Partitions);
      return 0;
    });
    WriteFile(object + "/big", 48 * MiB);
    WriteFile(object + "/written", 0);
    SyncTable(TableOf(object)).Import(0, Rows);
    Send(My().producer, {Partition(TopicOf(object), OldPartition)}, 2 * Rows);
  }
}

// From now on, the server takes 5 ms for each request.
void DelayReplies(StandinProcess* standin) {
  // Called after Prepare, so filling the cluster isn't slowed down. An instant run leaves this
  // out.
  standin->Run([](StandinProcess::Cluster& cluster) {
    for (const int program : {FileServerProgramId, DBServerProgramId, QuibraServerProgramId}) {
      for (int procedure = 0; procedure < 256; procedure++) {
        cluster.server().Inject(program, procedure, {.times = INT32_MAX, .delayMillis = 5});
      }
    }
    return 0;
  });
}

std::vector<Pair> MeasureAll(bool instant) {
  // Even with 0 ms each operation runs once, since Repeat checks for the end only after a call.
  const Clock::duration time = instant ? 0ms : 100ms;
  std::vector<const Operation*> measured;
  std::map<const Operation*, Speed> alone;
  for (const Operation& operation : AllOperations()) {
    if (!operation.isMeasured) continue;
    measured.push_back(&operation);
    Speed& best = alone[&operation];
    // The best of three rounds, so one disturbed round doesn't make the operation look slow when
    // alone.
    for (int round = 0; round < 3; round++) best = std::max(best, Measure(operation, time));
  }

  std::vector<Pair> pairs;
  for (const Operation& neighbour : AllOperations()) {
    if (neighbour.crowd == 0) continue;
    for (const bool onSameObject : {true, false}) {
      if (instant && !onSameObject) break;
      const std::string name =
          std::to_string(neighbour.crowd) + " x " + neighbour.name + (onSameObject ? ", same" : "");
      // Lives until the end of this pass of the loop, so the same crowd keeps working beside all
      // the measured operations. Its destructor then waits for the last calls before the next
      // crowd starts.
      const Crowd neighbours(neighbour, onSameObject ? "/0" : "/1", 1, neighbour.crowd);
      std::this_thread::sleep_for(time);  // until their work queues
      for (const Operation* operation : measured) {
        // Operations of different kinds share no file, table or topic even on one object. They are
        // paired in the other pass, where every measured operation runs.
        if (onSameObject && operation->kind != neighbour.kind) continue;
        Pair pair = {operation->name, name, alone[operation], Measure(*operation, time)};
        // Perhaps the machine was busy just then.
        if (pair.factor() > Limit) pair.beside = std::max(pair.beside, Measure(*operation, time));
        pairs.push_back(pair);
      }
    }
  }
  return pairs;
}

void Print(std::vector<Pair>* pairs) {
  constexpr size_t Worst = 30;
  std::ranges::sort(*pairs, std::greater(), &Pair::factor);
  printf("%-27s %-38s %9s %9s %8s %9s\n", "operation", "beside", "alone/s", "beside/s", "slower",
         "longest");
  for (size_t i = 0; i < pairs->size(); i++) {
    const Pair& pair = (*pairs)[i];
    const bool isSlow = pair.factor() > Limit;
    // The pairs are sorted by factor, so the first one past 30 that isn't slow ends the list. With
    // 3 slow pairs it prints 30 lines, with 35 it prints 35.
    if (i >= Worst && !isSlow) break;
    printf("%-27s %-38s %9.1f %9.1f %7.1fx %7.3f s%s\n", pair.operation, pair.neighbours.c_str(),
           pair.alone.perSecond, pair.beside.perSecond, pair.factor(), pair.beside.longest,
           isSlow ? "  SLOW" : "");
  }
}

}  // namespace

int main(int argc, char** argv) {
  const bool instant = argc > 1 && std::string(argv[1]) == "--instant";
  StandinProcess standin({.servers = 1});
  Prepare(&standin);
  if (!instant) DelayReplies(&standin);
  std::vector<Pair> pairs = MeasureAll(instant);
  if (instant) {
    printf("neighbours, for an instant\n  runs: %zu pairs\n", pairs.size());
  } else {
    Print(&pairs);
  }
  // _exit doesn't flush stdio, so without this, output sent to a file or pipe could be lost.
  fflush(stdout);
  _exit(0);  // files and consumers are still open
}
