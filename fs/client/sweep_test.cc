// Tests everyday operations. Each place in the code that asks for memory, a descriptor or a thread
// fails once.

#include <grp.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <pwd.h>

#include <ostream>

#include "fs/client/fileclient/cc/libhbase/tables.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/sweep_testing.h"
#include "testing/cluster/standin_process.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {
namespace {

using standin::Cluster;
using sweep::Must;
using sweep::Sweep;

// Shared by all operations of the suite, so files, rows and messages of one sweep are still there
// in the next.
standin::StandinProcess* standin;

// Returns a failed call's code from the surrounding function, where the destructors of Owned then
// end what was made so far. The macro ends in an open `if`, so an `else` behind it would belong to
// it: hence the braces in ChangeNames().
#define TRY(call) \
  if (const int failure = (call)) return failure

// Holds a handle of the C interface, and ends it with the function `End`. That needs no memory, so
// it must not fail.
template <auto End>
struct Owned {
  // A null handle is skipped, so TRY may leave between the declaration and the create call that
  // fills it. Several of them in one scope end in reverse order, which decides the order of
  // declarations below.
  ~Owned() { Must(!handle || End(handle) == 0, "a handle can't be destroyed"); }
  operator void*() const { return handle; }

  void* handle = nullptr;
};

// The result that a callback has got.
struct Answer {
  // The waiting thread reads `err`, `rows` and `offset` once it sees `calls` change, so a callback
  // has to set them before `calls` is raised.
  void Come(int code) {
    err = code;
    Must(++calls == 1, "a second callback has come");
    calls.notify_one();
  }
  // Blocks only while `calls` is 0, so a callback that came before this call isn't missed. As
  // `calls` never goes back, each operation needs an Answer of its own.
  int Await() {
    calls.wait(0);
    return err;
  }

  int err = 0;
  int rows = 0;
  int64_t offset = -1;
  std::atomic<int> calls = 0;
};

// Files.

constexpr int Length = 200'000, ChunkSize = 65536;

// The letter changes every 100 bytes and shifts by one with each turn: turn 0 begins with 100
// times "a", then "b", and turn 1 begins with "b". So neither a chunk in the wrong place nor the
// last turn's bytes compare equal.
std::string Bytes(int turn) {
  std::string bytes(Length, 0);
  for (int i = 0; i < Length; ++i) bytes[i] = 'a' + (i / 100 + turn) % 26;
  return bytes;
}

int CodeOf(bool isDone) {
  return isDone ? 0 : errno;
}

int Connect() {
  const hdfsFS fs = hdfsConnectNewInstance("default", 0);
  if (!fs) return errno;
  // The code is kept before the disconnect, which might change errno.
  const int err = CodeOf(hdfsExists2(fs, "/read") == 0);
  Must(hdfsDisconnect(fs) == 0, "can't disconnect");
  return err;
}

// Writes to a new or an old file, and sets `isStored`. An old file's flush tells whether the bytes
// are stored, and so does each file's close.
int Write(hdfsFS fs, const std::string& bytes, bool isNew, bool* isStored) {
  // A new file gets chunks of 65536 bytes, so the 200,000 bytes fill three and put 3392 into a
  // fourth.
  const hdfsFile file = hdfsOpenFile(fs, "/write", O_WRONLY, 0, 0, isNew ? ChunkSize : 0);
  if (!file) return errno;
  const int err = CodeOf(hdfsWrite(fs, file, bytes.data(), Length) == Length);
  // A new file isn't flushed, and neither is one whose write has failed; `flushErr` then just
  // repeats the write's error. The close below comes in every case, since it also ends the handle.
  const int flushErr = err || isNew ? err : CodeOf(hdfsFlush(fs, file) == 0);
  const int last = CodeOf(hdfsCloseFile(fs, file) == 0);
  *isStored = !err && (!last || (!isNew && !flushErr));
  // The first error wins. It can come along with `isStored`: if an old file's flush succeeds and
  // its close fails, the close's error is returned though the bytes must be there.
  return flushErr ? flushErr : last;
}

int Read(hdfsFS fs, std::string* bytes) {
  const hdfsFile file = hdfsOpenFile(fs, "/read", O_RDONLY, 0, 0, 0);
  if (!file) return errno;
  int length = 0, got;
  while ((got = hdfsRead(fs, file, &(*bytes)[length], bytes->size() - length)) > 0) length += got;
  // The read's errno is taken before the close can replace it, as the two are initialized from
  // left to right.
  const int err = CodeOf(got == 0), last = CodeOf(hdfsCloseFile(fs, file) == 0);
  bytes->resize(length);
  return err ? err : last;
}

void SweepConnect() {
  for (Sweep sweep; sweep.Next();) sweep.Run(Connect);
}

void SweepLogin() {
  standin::StandinProcess secure({.servers = 1, .secure = true});
  secure.Run([](Cluster& cluster) { return cluster.files().MakeFile("/read").cid(); });
  SweepConnect();
}

template <bool IsNew>
void SweepWrite() {
  const hdfsFS fs = hdfsConnect("default", 0);
  int turn = 0;
  for (Sweep sweep; sweep.Next();) {
    if (IsNew) hdfsDelete(fs, "/write", 0);
    const std::string bytes = Bytes(++turn);
    bool isStored = false;
    sweep.Run([&] { return Write(fs, bytes, IsNew, &isStored); });
    const auto isThere = [turn](Cluster& cluster) {
      return cluster.files().Read("/write") == Bytes(turn);
    };
    Must(!isStored || standin->Run(isThere), "the file lacks what was written");
  }
}

void SweepRead() {
  const hdfsFS fs = hdfsConnect("default", 0);
  for (Sweep sweep; sweep.Next();) {
    // One byte more than the file has: once all 200,000 are read, the next hdfsRead() still asks
    // for one byte, and its 0 means the end of the file. A surplus byte would show up in the
    // comparison.
    std::string bytes(Length + 1, 0);
    const int err = sweep.Run([&] { return Read(fs, &bytes); });
    Must(err || bytes == Bytes(0), "the file has other bytes");
  }
}

int ChangeNames(hdfsFS fs) {
  TRY(CodeOf(hdfsCreateDirectory(fs, "/dir/sub") == 0));
  if (const hdfsFile file = hdfsOpenFile(fs, "/dir/sub/file", O_WRONLY, 0, 0, 0)) {
    TRY(CodeOf(hdfsCloseFile(fs, file) == 0));
  } else {
    return errno;
  }
  TRY(CodeOf(hdfsRename(fs, "/dir/sub/file", "/dir/other") == 0));
  int count = 0;
  hdfsFileInfo* const infos = hdfsListDirectory(fs, "/dir", &count);
  // The directory has entries here ("sub" and, since the rename, "other"), so null can only mean a
  // failure.
  if (!infos) return errno;
  hdfsFreeFileInfo(infos, count);
  Must(count == 2, "a name is missing");
  TRY(CodeOf(hdfsTruncateFile(fs, "/dir/other", 0) == 0));
  char*** const hosts = hdfsGetHosts(fs, "/read", 0, Length);
  if (!hosts) return errno;
  hdfsFreeHosts(hosts);
  return CodeOf(hdfsDelete(fs, "/dir", 1) == 0);
}

void SweepNames() {
  const hdfsFS fs = hdfsConnect("default", 0);
  for (Sweep sweep; sweep.Next();) {
    // A run that failed halfway leaves its names behind, and they would disturb this one.
    hdfsDelete(fs, "/dir", 1);
    sweep.Run([&] { return ChangeNames(fs); });
  }
}

// Tables.

#define TEXT(text) reinterpret_cast<const byte_t*>(text), strlen(text)

void OnEnd(int32_t err, void*, void* answer) {
  static_cast<Answer*>(answer)->Come(err);
}
void OnRows(int32_t err, void*, hb_result_t* rows, size_t count, void* answer) {
  for (size_t i = 0; i < count; ++i) {
    // Each row is owned before `err` is looked at, so rows that come with or after an error are
    // destroyed too.
    const Owned<hb_result_destroy> row = {rows[i]};
    const hb_cell_t* cell;
    if (!err) err = hb_result_get_cell_at(row, 0, &cell);
    Must(err || (cell->value_len == 5 && memcmp(cell->value, "value", 5) == 0), "another value");
  }
  static_cast<Answer*>(answer)->rows = count;
  OnEnd(err, nullptr, answer);
}
// Serves single gets and puts. A null row becomes an empty array, so `rows` is 0 and no cell is
// looked at.
void OnRow(int32_t err, hb_client_t, void*, hb_result_t row, void* answer) {
  OnRows(err, nullptr, &row, row != nullptr, answer);
}

// The callback writes to `gone` on this stack, so the function may not return before it has come.
// The wait also makes the client's end complete before Tables goes on to destroy the connection,
// which is declared first for that reason.
int DestroyClient(hb_client_t client) {
  Answer gone;
  TRY(hb_client_destroy(client, OnEnd, &gone));
  return gone.Await();
}
int DestroyScanner(hb_scanner_t scanner) {
  return hb_scanner_destroy(scanner, nullptr, nullptr);
}

struct Tables {
  int Open() {
    TRY(hb_connection_create(nullptr, nullptr, &connection.handle));
    return hb_client_create(connection, &client.handle);
  }

  Owned<hb_connection_destroy> connection;
  Owned<DestroyClient> client;
};

int Flush(hb_client_t client) {
  Answer flushed;
  TRY(hb_client_flush(client, OnEnd, &flushed));
  return flushed.Await();
}

int Put(hb_client_t client, const std::string& value, bool isBuffered) {
  Owned<hb_mutation_destroy> put;
  TRY(hb_put_create(TEXT("put"), &put.handle));
  TRY(hb_put_add_column(put, TEXT("f"), TEXT("q"), TEXT(value.c_str())));
  TRY(hb_mutation_set_table(put, "/table", 6));
  TRY(hb_mutation_set_bufferable(put, isBuffered));
  // From a successful send on, the callback holds the address of `stored`. So no path below may
  // return before it has come.
  Answer stored;
  TRY(hb_mutation_send(client, put, OnRow, &stored));
  // If a flush fails, the next flush must store the row.
  if (isBuffered && Flush(client) != 0) Must(Flush(client) == 0, "can't flush");
  // Only a buffered put is bound to be finished here; an unbuffered one may still be on its way,
  // and Await() waits for it.
  Must(!isBuffered || stored.calls == 1, "a flush has ended before its put");
  return stored.Await();
}

int Get(hb_client_t client, int* rows) {
  Owned<hb_get_destroy> get;
  TRY(hb_get_create(TEXT("get"), &get.handle));
  TRY(hb_get_set_table(get, "/table", 6));
  Answer answer;
  TRY(hb_get_send(client, get, OnRow, &answer));
  TRY(answer.Await());
  *rows = answer.rows;
  return 0;
}

int Scan(hb_client_t client, int* rows) {
  Owned<DestroyScanner> scanner;
  TRY(hb_scanner_create(client, &scanner.handle));
  TRY(hb_scanner_set_table(scanner, "/table", 6));
  // The end row is exclusive. "get" sorts before "h" and is found, while the row "put" of the put
  // sweeps stays out, so the sum is 1 whatever ran before.
  TRY(hb_scanner_set_end_row(scanner, TEXT("h")));
  // Starts at 1 just to enter the loop, which ends with the first call that brings no rows. Each
  // call takes a new Answer, because a used one would report a second callback.
  for (int last = 1; last > 0; *rows += last) {
    Answer answer;
    TRY(hb_scanner_next(scanner, OnRows, &answer));
    TRY(answer.Await());
    last = answer.rows;
  }
  return 0;
}

void SweepTables() {
  for (Sweep sweep(EPERM); sweep.Next();) {
    sweep.Run([] { return Tables().Open(); });
  }
}

template <bool IsBuffered>
void SweepPut() {
  // One client serves all runs, so a failure that spoils it shows in the runs after it. It is
  // opened before the first run, so opening it isn't part of the sweep.
  Tables tables;
  tables.Open();
  int turn = 0;
  for (Sweep sweep; sweep.Next();) {
    // Each run puts another value, or else the last run's row would pass for this one's.
    const std::string value = std::to_string(++turn);
    const int err = sweep.Run([&] { return Put(tables.client, value, IsBuffered); });
    const auto isThere = [turn](Cluster& cluster) {
      const FidMsg table = cluster.files().FidOf("/table");
      return cluster.tables().GetCell(table, "put", "f", "q") == std::to_string(turn);
    };
    Must(err || standin->Run(isThere), "the table lacks what was put");
  }
}

template <int (*Read)(hb_client_t, int* rows)>
void SweepRows() {
  Tables tables;
  tables.Open();
  for (Sweep sweep; sweep.Next();) {
    int rows = 0;
    const int err = sweep.Run([&] { return Read(tables.client, &rows); });
    Must(err || rows == 1, "a row is missing");
  }
}

// Streams.

void OnRecord(int32_t err, streams_producer_record_t, int, int64_t offset, void* stored) {
  static_cast<Answer*>(stored)->offset = offset;
  static_cast<Answer*>(stored)->Come(err);
}

// The caller owns `stored`, since it needs the offset after the run. If the send itself fails, no
// callback is awaited and the flush is left out.
int Send(streams_producer_t producer, const std::string& value, Answer* stored) {
  Owned<streams_topic_partition_destroy> partition;
  Owned<streams_producer_record_destroy> record;
  TRY(streams_topic_partition_create("/stream:send", 0, &partition.handle));
  TRY(streams_producer_record_create(partition, "key", 3, value.data(), value.size(),
                                     &record.handle));
  TRY(streams_producer_send(producer, record, OnRecord, stored));
  // If a flush fails, the next flush must store the record.
  if (streams_producer_flush(producer) != 0) {
    Must(streams_producer_flush(producer) == 0, "can't flush");
  }
  Must(stored->calls == 1, "a flush has ended before its record");
  return stored->err;
}

int Produce(const std::string& value, Answer* stored) {
  Owned<streams_producer_destroy> producer;
  TRY(streams_producer_create(nullptr, &producer.handle));
  return Send(producer, value, stored);
}

bool IsStored(int64_t offset, int turn) {
  return standin->Run([=](Cluster& cluster) {
    for (const auto& message :
         cluster.streams().Read(cluster.files().FidOf("/stream"), "send", 0)) {
      if (message.offset == offset) return message.value == std::to_string(turn);
    }
    return false;
  });
}

void SweepProducer() {
  int turn = 0;
  for (Sweep sweep; sweep.Next();) {
    const std::string value = std::to_string(++turn);
    Answer stored;
    const int err = sweep.Run([&] { return Produce(value, &stored); });
    Must(err || IsStored(stored.offset, turn), "the topic lacks what was sent");
  }
}

// Unlike SweepProducer(), keeps one producer for all runs, so a failed send must leave it fit for
// the next.
void SweepSend() {
  Owned<streams_producer_destroy> producer;
  streams_producer_create(nullptr, &producer.handle);
  int turn = 0;
  for (Sweep sweep; sweep.Next();) {
    const std::string value = std::to_string(++turn);
    Answer stored;
    const int err = sweep.Run([&] { return Send(producer, value, &stored); });
    Must(err || IsStored(stored.offset, turn), "the topic lacks what was sent");
  }
}

int NewConsumer(const char* group, streams_consumer_t* consumer) {
  Owned<streams_config_destroy> config;
  TRY(streams_config_create(&config.handle));
  TRY(streams_config_set(config, "auto.offset.reset", "earliest"));
  TRY(streams_config_set(config, "enable.auto.commit", "false"));
  if (group) TRY(streams_config_set(config, "group.id", group));
  return streams_consumer_create(config, consumer);
}

// If something has failed, the message comes a second later. So this waits for the message only
// while nothing has failed.
int Poll(streams_consumer_t consumer, int64_t* offset) {
  // If the loop ends because this is no longer set, `offset` keeps the caller's -1 and the result
  // is still 0.
  while (sweep::isArmed) {
    streams_consumer_record_t* records;
    uint32_t count = 0;
    TRY(streams_consumer_poll(consumer, 1, &records, &count));
    if (count == 0) continue;
    const Owned<streams_consumer_record_destroy> record = {records[0]};
    int32_t err = 0;
    TRY(streams_consumer_record_get_error(record, &err));
    return err ? err : streams_msg_get_offset(record, 0, offset);
  }
  return 0;
}

int Assign(int64_t* offset) {
  Owned<streams_topic_partition_destroy> partition;
  Owned<streams_consumer_destroy> consumer;
  TRY(streams_topic_partition_create("/stream:poll", 0, &partition.handle));
  TRY(NewConsumer(nullptr, &consumer.handle));
  TRY(streams_consumer_assign_partitions(consumer, &partition.handle, 1));
  return Poll(consumer, offset);
}

// Counts the partitions that a consumer has. Its callbacks report each partition that it gets or
// loses. When the consumer ends, they must have reported the loss of all.
struct Held {
  ~Held() { Must(count == 0, "a consumer's end takes nothing back"); }
  // One function for both callbacks: `Change` is 1 or -1. The number is cast first, since an
  // unsigned product couldn't be negative.
  template <int Change>
  static void Add(streams_topic_partition_t*, uint32_t count, void* held) {
    static_cast<Held*>(held)->count += Change * static_cast<int>(count);
  }

  std::atomic<int> count = 0;
};

int Subscribe(int64_t* offset) {
  // Must outlive the consumer, whose end makes the last callbacks, and so is declared first. With
  // the two partitions of "poll" the count goes from 0 to 2 and back.
  Held held;
  Owned<streams_consumer_destroy> consumer;
  TRY(NewConsumer(nullptr, &consumer.handle));
  const char* topic = "/stream:poll";
  TRY(streams_consumer_subscribe_topics(consumer, &topic, 1, Held::Add<1>, Held::Add<-1>, &held));
  return Poll(consumer, offset);
}

void OnCommit(streams_topic_partition_t*, int64_t*, uint32_t, int32_t err, void* committed) {
  static_cast<Answer*>(committed)->Come(err);
}

// The callback of the first commit may come after the second commit, but not after the consumer's
// end.
int Commit(const std::string& group, int64_t* cursor, Answer* first, bool* hasBegun) {
  Owned<streams_topic_partition_destroy> partition;
  Owned<streams_consumer_destroy> consumer;
  TRY(streams_topic_partition_create("/stream:poll", 0, &partition.handle));
  TRY(NewConsumer(group.c_str(), &consumer.handle));
  const char* topic = "/stream:poll";
  TRY(streams_consumer_subscribe_topics(consumer, &topic, 1, nullptr, nullptr, nullptr));
  int64_t offset = -1;
  TRY(Poll(consumer, &offset));
  TRY(streams_consumer_commit_all_async(consumer, OnCommit, first));
  *hasBegun = true;
  // A cursor names the next message to read, here 1 after the message at 0. If Poll() gave up
  // without a message, `offset` is still -1 and the cursor becomes 0, which SweepCommit() takes as
  // nothing to compare.
  const int64_t next = offset + 1;
  TRY(streams_consumer_commit_sync(consumer, &partition.handle, &next, 1));
  *cursor = next;
  return 0;
}

int64_t CommittedCursor(const std::string& group) {
  Owned<streams_topic_partition_destroy> partition;
  Owned<streams_consumer_destroy> consumer;
  int64_t cursor = -1;
  streams_topic_partition_create("/stream:poll", 0, &partition.handle);
  NewConsumer(group.c_str(), &consumer.handle);
  streams_consumer_committed(consumer, partition, &cursor);
  return cursor;
}

template <int (*Read)(int64_t* offset)>
void SweepPoll() {
  int64_t offset;
  for (Sweep sweep; sweep.Next();) {
    // -1 stands for no message, which a run with a failure may end with. The last run's value is
    // still needed after the loop, where only 0 will do.
    offset = -1;
    sweep.Run([&] { return Read(&offset); });
    Must(offset <= 0, "the first message is passed over");
  }
  Must(offset == 0, "no message has come");
}

void SweepCommit() {
  int turn = 0;
  for (Sweep sweep; sweep.Next();) {
    // Each run has a new group: if a member couldn't tell that it leaves, it keeps its partitions
    // for a while.
    const std::string group = std::to_string(getpid()) + "." + std::to_string(++turn);
    int64_t cursor = 0;
    // Lives outside Commit(), because its callback may come as late as the consumer's end, when
    // Commit() returns.
    Answer first;
    bool hasBegun = false;
    sweep.Run([&] { return Commit(group, &cursor, &first, &hasBegun); });
    Must(first.calls == hasBegun, "a consumer's end forgets a commit");
    Must(cursor == 0 || CommittedCursor(group) == cursor, "another cursor is stored");
  }
}

constexpr int Partitions = 2;  // of the topic "poll"; the first one has a message

int MakeMessage(Cluster& cluster, const char* path) {
  const FidMsg stream = cluster.AddStream(path);
  cluster.streams().AddTopic(stream, "poll", Partitions);
  cluster.streams().Append(stream, "poll", 0, {{"", "value"}});
  return 0;
}

// A consumer that reads on after each failure.
struct Reader {
  Held held;
  Owned<streams_consumer_destroy> consumer;
};

int ReadPartition(Reader* reader, const char* topic) {
  Owned<streams_topic_partition_destroy> partition;
  TRY(streams_topic_partition_create(topic, 0, &partition.handle));
  // Set, not added, so a step that is repeated after a failure doesn't count twice.
  // AwaitCallback() then finds its number at once.
  reader->held.count = Partitions;  // that isn't called back
  return streams_consumer_assign_partitions(reader->consumer, &partition.handle, 1);
}

int ReadTopic(Reader* reader, const char* topic) {
  return streams_consumer_subscribe_topics(reader->consumer, &topic, 1, Held::Add<1>, Held::Add<-1>,
                                           &reader->held);
}

int SeekToBeginning(Reader* reader, const char* topic) {
  Owned<streams_topic_partition_destroy> partition;
  TRY(streams_topic_partition_create(topic, 0, &partition.handle));
  return streams_consumer_seek(reader->consumer, partition, 0);
}

// Answers 0 when the topic's only message has come.
int TakeMessage(Reader* reader, const char*) {
  streams_consumer_record_t* records;
  uint32_t count = 0;
  TRY(streams_consumer_poll(reader->consumer, 1, &records, &count));
  // Any code but 0 makes run() call the step again; this one just says that nothing has come yet.
  if (count == 0) return EAGAIN;
  const Owned<streams_consumer_record_destroy> record = {records[0]};
  int32_t err = 0;
  TRY(streams_consumer_record_get_error(record, &err));
  return err;
}

int AwaitCallback(Reader* reader, const char*) {
  if (reader->held.count == Partitions) return 0;
  usleep(1000);
  return EAGAIN;
}

// After a failure, a consumer tries again a second later. So many consumers do that at once.
template <int (*Begin)(Reader*, const char* topic), bool IsMember>
void SweepReaders() {
  constexpr int Readers = 30;
  for (int before = -1, round = 0; before < sweep::board->numFailed; ++round) {
    before = sweep::board->numFailed;
    struct Name {
      char stream[30];
    } name;
    snprintf(name.stream, sizeof name.stream, "/stream.%d.%d", getpid(), round);
    standin->Run([name](Cluster& cluster) { return MakeMessage(cluster, name.stream); });
    const std::string topic = std::string(name.stream) + ":poll";

    Reader readers[Readers];
    for (Reader& reader : readers) {
      // A group for each reader: within one group they would share the two partitions, and just
      // one reader would get the message.
      const std::string group = std::to_string(getpid()) + "." + std::to_string(round) + "." +
                                std::to_string(&reader - readers);
      NewConsumer(IsMember ? group.c_str() : nullptr, &reader.consumer.handle);
    }
    // They take turns, for some wait a second once poll has told of an error.
    const auto run = [&](int (*step)(Reader*, const char* topic)) {
      bool isDone[Readers] = {};
      for (int numLeft = Readers, numFailed = -1; numLeft > 0;) {
        // `numFailed` takes the present count, and the old one is compared with it. So each new
        // failure grants another 20 seconds, as does the start, where -1 is below any count. If
        // the time runs out before that, SIGALRM comes.
        if (std::exchange(numFailed, sweep::board->numFailed) < sweep::board->numFailed) alarm(20);
        for (int i = 0; i < Readers; ++i) {
          // A finished reader must be left alone: its message has been taken, and another
          // TakeMessage() would wait for one that doesn't come. The assignment yields 1 for a step
          // that has succeeded, which lowers `numLeft`.
          if (!isDone[i]) numLeft -= isDone[i] = step(&readers[i], topic.c_str()) == 0;
        }
      }
    };
    // No Sweep here: the steps go on through one failure after another, and a step that fails is
    // simply taken again.
    sweep::isArmed = sweep::staysArmed = true;
    run(Begin);
    run(TakeMessage);
    // Now the library has to find the messages anew.
    standin->Run([name](Cluster& cluster) {
      cluster.tables().Split(cluster.files().FidOf(name.stream), "\3p");
      return 0;
    });
    run(SeekToBeginning);
    run(TakeMessage);
    run(AwaitCallback);
    sweep::isArmed = sweep::staysArmed = false;
    // The end of an assignment isn't called back, nor is the end of a member.
    if (IsMember || Begin == ReadPartition) {
      // Otherwise ~Held() would find the two partitions still counted. A subscriber without a
      // group isn't reset, so there the check stays in force.
      for (Reader& reader : readers) reader.held.count = 0;
    }
  }
}

// The list of all operations.

struct Operation {
  const char* name;
  void (*sweep)();
};
void PrintTo(const Operation& operation, std::ostream* out) {
  *out << operation.name;
}
const Operation kOperations[] = {
    {"connect", SweepConnect},
    {"login", SweepLogin},
    {"create", SweepWrite<true>},
    {"write", SweepWrite<false>},
    {"read", SweepRead},
    {"names", SweepNames},
    {"tables", SweepTables},
    {"put", SweepPut<false>},
    {"buffered_put", SweepPut<true>},
    {"get", SweepRows<Get>},
    {"scan", SweepRows<Scan>},
    {"producer", SweepProducer},
    {"send", SweepSend},
    {"poll", SweepPoll<Assign>},
    {"subscribe", SweepPoll<Subscribe>},
    {"commit", SweepCommit},
    {"assign_again", SweepReaders<ReadPartition, false>},
    {"subscribe_again", SweepReaders<ReadTopic, false>},
    {"join_again", SweepReaders<ReadTopic, true>},
};

int SetUpCluster(Cluster& cluster) {
  cluster.installRoot().Write("conf/dbclient.conf", "");
  // Else a put that the library has forgotten would still be sent after some seconds.
  cluster.installRoot().Write(
      "hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml",
      "<configuration><property><name>db.vorl.putbuffer.threshold.sec</name><value>1000</value>"
      "</property></configuration>");
  cluster.files().MakeFile("/read", Bytes(0), {.chunkSize = ChunkSize});
  const FidMsg table = cluster.tables().Create("/table", {.families = {{"f"}}});
  cluster.tables().PutCell(table, "get", "f", "q", "value");
  MakeMessage(cluster, "/stream");
  // A topic apart from "poll", so that what is sent never adds to the one message that the readers
  // expect.
  cluster.streams().AddTopic(cluster.files().FidOf("/stream"), "send", 1);
  return 0;
}

class SweepTest : public testing::TestWithParam<Operation> {
 protected:
  static void SetUpTestSuite() {
    // These calls make the C library allocate memory that it keeps. If that failed later, the
    // process would crash.
    int count = 0;
    getpwuid(getuid());
    getgrouplist("root", 0, nullptr, &count);
    sweep::TakeStack();
    // What is used after it has been freed, or before it is set, shall have an effect.
    mallopt(M_PERTURB, 0x5a);
    standin = new standin::StandinProcess({.servers = 1});
    standin->Run(+SetUpCluster);
  }
  static void TearDownTestSuite() { delete standin; }
};

TEST_P(SweepTest, EachPlaceFailsOnce) {
  // If an operation succeeds though a place has failed, later places may not be reached in the same
  // process. So start new processes until no new place fails.
  for (int before = -1; before < sweep::board->numFailed;) {
    // Say the first process finds 12 new places: 0 < 12 starts a second, and if that finds none,
    // 12 < 12 ends the loop.
    before = sweep::board->numFailed;
    const std::string fault = sweep::RunInProcess([] {
      // Makes the process's first connection before the sweep, so its places aren't swept again
      // with each operation. The two that sweep it themselves must find it not yet made.
      if (GetParam().sweep != SweepConnect && GetParam().sweep != SweepLogin) Connect();
      GetParam().sweep();
    });
    // The loop goes on after a fault, so one bad place doesn't hide those behind it.
    if (!fault.empty()) ADD_FAILURE() << fault;
  }
  // A sweep in which nothing failed has tested nothing, so at least 11 places must have failed, or
  // one if `chosen` is set.
  EXPECT_GT(sweep::board->numFailed, sweep::chosen ? 0 : 10);
}
INSTANTIATE_TEST_SUITE_P(Of, SweepTest, testing::ValuesIn(kOperations),
                         [](const auto& operation) { return operation.param.name; });

}  // namespace
}  // namespace vorl::fs
