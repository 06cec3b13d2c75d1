// Producing, beside librdkafka. Each side has three servers in this process, which keep 5 MB of
// each partition. No value is copied by its sender, and every record's report is counted.
#include <librdkafka/rdkafka.h>
#include <librdkafka/rdkafka_mock.h>
#include <malloc.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "bench/java_process.h"
#include "bench/table.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/common/quibra/message_row_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/tables/tables_testing.h"

using namespace vorl::fs;
using vorl::bench::Must;
using vorl::bench::Table;

namespace {

// Partitions also sizes the counters in Ours, so a topic sent to here may have at most 64
// partitions.
constexpr int Servers = 3, Partitions = 64;
constexpr int Small = 100, Large = 10'000;
constexpr int NullProc = 99;
constexpr double PutSize = 128 << 10;

template <class Work>
void OnThreads(int count, const Work& work) {
  // A jthread joins when it is destroyed, so leaving this function waits for the work on all
  // threads.
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work);
}

// Sends through the C API and checks that nothing was lost: Send passes this object along with
// each record, Done counts the successes by partition, and Finish compares their sum with the
// number sent. The object must therefore stay in place while records are under way.
class Ours {
 public:
  Ours(const std::string& topic, int partitions) : handles_(partitions) {
    Must(streams_producer_create(nullptr, &producer_) == 0, "no producer");
    for (int i = 0; i < partitions; ++i) {
      streams_topic_partition_create(topic.c_str(), i, &handles_[i]);
    }
  }
  ~Ours() {
    streams_producer_destroy(producer_);
    for (const streams_topic_partition_t handle : handles_) streams_topic_partition_destroy(handle);
  }

  // The value isn't copied, so the caller must keep it alive and unchanged until Finish returns.
  // Numbers wrap round the partitions: with 64 of them, number 65 goes to partition 1.
  void Send(int number, const std::string& value) {
    streams_producer_record_t record;
    streams_producer_record_create(handles_[number % handles_.size()], nullptr, 0, value.data(),
                                   value.size(), &record);
    streams_producer_send(producer_, record, Done, this);
  }
  // The argument has to be the number of records since the last Finish. The flush comes first, for
  // the counts are complete only once the reports are in; exchange(0) then readies the counters
  // for the next round.
  void Finish(int64_t sent) {
    streams_producer_flush(producer_);
    int64_t written = 0;
    for (Count& count : written_) written += count.records.exchange(0);
    Must(written == sent, "records have failed");
  }
  // The division drops a remainder, while Finish expects the full number, so records must be a
  // multiple of threads: 800,000 among four gives 200,000 each. The threads share one producer,
  // and each begins at partition 0.
  void Run(int records, const std::string& value, int threads = 1) {
    const auto send = [&] {
      for (int i = 0; i < records / threads; ++i) Send(i, value);
    };
    threads == 1 ? send() : OnThreads(threads, send);
    Finish(records);
  }

 private:
  // The alignment gives each counter a cache line of its own, so that callbacks for different
  // partitions don't slow each other down.
  struct alignas(64) Count {
    std::atomic<int64_t> records = 0;
  };

  static void Done(int32_t err, streams_producer_record_t record, int partition, int64_t,
                   void* self) {
    // A failed record is left out of the count, which makes Finish fail. The record is destroyed
    // either way.
    if (err == 0) ++static_cast<Ours*>(self)->written_[partition].records;
    streams_producer_record_destroy(record);
  }

  streams_producer_t producer_;
  std::vector<streams_topic_partition_t> handles_;
  Count written_[Partitions];
};

// Runs librdkafka against its own mock cluster, which belongs to the producer's handle. Delivery
// reports are served by rd_kafka_poll and rd_kafka_flush on the thread that calls Run, so written_
// can be a plain int.
class Peer {
 public:
  explicit Peer(int partitions) : partitions_(partitions) {
    rd_kafka_conf_t* conf = rd_kafka_conf_new();
    for (const auto& [name, value] :
         {std::pair{"test.mock.num.brokers", "3"}, {"log_level", "3"}}) {
      Must(rd_kafka_conf_set(conf, name, value, nullptr, 0) == RD_KAFKA_CONF_OK, name);
    }
    rd_kafka_conf_set_opaque(conf, this);
    rd_kafka_conf_set_dr_msg_cb(conf,
                                [](rd_kafka_t*, const rd_kafka_message_t* message, void* self) {
                                  static_cast<Peer*>(self)->written_ += !message->err;
                                });
    char why[256];
    Must((producer_ = rd_kafka_new(RD_KAFKA_PRODUCER, conf, why, sizeof why)), why);
    rd_kafka_mock_topic_create(rd_kafka_handle_mock_cluster(producer_), "t", partitions, 1);
    topic_ = rd_kafka_topic_new(producer_, "t", nullptr);
    // Makes the peer ask for the topic now. It might learn of it only a second later otherwise.
    const rd_kafka_metadata_t* known;
    Must(!rd_kafka_metadata(producer_, 0, topic_, &known, 60'000), "the peer has no topic");
    rd_kafka_metadata_destroy(known);
  }
  ~Peer() {
    // librdkafka wants topic handles released before the instance they belong to.
    rd_kafka_topic_destroy(topic_);
    rd_kafka_destroy(producer_);
  }

  void Run(int records, const std::string& value) {
    written_ = 0;
    for (int i = 0; i < records; ++i) {
      // With no flags librdkafka neither copies nor frees the value, so the string must outlive
      // the flush. A full queue is the one error that is put up with: polling serves reports,
      // which makes room, and the same record is tried again.
      while (rd_kafka_produce(topic_, i % partitions_, 0, const_cast<char*>(value.data()),
                              value.size(), nullptr, 0, nullptr) != 0) {
        Must(rd_kafka_last_error() == RD_KAFKA_RESP_ERR__QUEUE_FULL, "the peer refuses");
        rd_kafka_poll(producer_, 1);
      }
      if (i % 1024 == 0) rd_kafka_poll(producer_, 0);
    }
    rd_kafka_flush(producer_, 60'000);
    Must(written_ == records, "the peer's records have failed");
  }

 private:
  const int partitions_;
  rd_kafka_t* producer_;
  rd_kafka_topic_t* topic_;
  int written_ = 0;
};

class Bench {
 public:
  explicit Bench(Table* table) : table_(*table) {
    // Each put makes its server read the topic's record. The splits put these records into a tablet
    // of their own, where they needn't wait for puts.
    stream_ = cluster_.AddStream("/s", {.partitions = Partitions,
                                        .splitKeys = {"\3p", "\3p016", "\3p02b"},
                                        .keptBytes = 5'000'000});
    for (int i = 0; i < Servers; ++i) {
      cluster_.server(i).HandleBytes(QuibraServerProgramId, NullProc, [](standin::Call&) {});
    }
    cluster_.streams().AddTopic(stream_, "one", 1);
  }

  void BesideThePeer() {
    Ours many("/s:many", Partitions), one("/s:one", 1);
    Peer theirMany(Partitions), theirOne(1);
    // The amount beside the unit is the work of one round in that unit: 800,000 records are 0.8
    // for M/s, and 22,400 are 22.4 for k/s.
    table_.Row(
        "64 partitions, 100 B : librdkafka", "M/s", smalls_ / 1e6,
        [&] { many.Run(smalls_, small_); }, [&] { theirMany.Run(smalls_, small_); });
    table_.Row(
        "64 partitions, 10 KB : librdkafka", "k/s", larges_ / 1e3,
        [&] { many.Run(larges_, large_); }, [&] { theirMany.Run(larges_, large_); });
    table_.Row(
        "1 partition, 100 B : librdkafka", "M/s", smalls_ / 1e6, [&] { one.Run(smalls_, small_); },
        [&] { theirOne.Run(smalls_, small_); });
    table_.Row(
        "64 partitions, four threads : one", "M/s", smalls_ / 1e6,
        [&] { many.Run(smalls_, small_, 4); }, [&] { many.Run(smalls_, small_); });
  }

  void BesideBareCalls() {
    // A put carries 7 rows of 2 records: 14 values of 10,000 bytes, or 140,000 bytes, a little
    // over 128 KiB.
    constexpr int RowsInPut = 7, RecordsInRow = 2, InFlight = 8;
    Ours one("/s:one", 1);
    const FidMsg tablet = cluster_.tables().Tablets(stream_)[1].fid();
    RpcBinding* server;
    Must(GetDefaultClusterClient()->GetMasterServerId(tablet, &server) == 0, "no server");
    standin::RowBatch rows;
    for (int i = 0; i < RowsInPut; ++i) {
      rows.Put(standin::AppendKey(standin::PartitionPrefix("one", 0, 1)),
               {{1, MessageRowBytes(std::vector<RowMessage>(RecordsInRow, {"", large_}), "me")}});
    }
    auto put = standin::To<PutRequest>(tablet);
    *put.mutable_compressedrows() = rows.rows;
    const iovec payload = {rows.payload.data(), rows.payload.size()};
    const auto sendPuts = [&] {
      const PutRequest request = put;
      // 22,400 / (7 * 2 * 8) is 200 puts for each of the eight threads, and 112 gives one. larges_
      // must stay a multiple of 112, or this side would write fewer records than the row claims.
      for (int i = 0; i < larges_ / (RowsInPut * RecordsInRow * InFlight); ++i) {
        PutResponse reply;
        Must(!RpcThr::SendRequest(server, DBServerProgramId, PutProc, &request, &reply,
                                  {.data = {&payload, 1}}) &&
                 reply.rowstatus_size() == RowsInPut && reply.rowstatus(0) == 0,
             "a bare put failed");
      }
    };
    table_.Row(
        "1 partition, 10 KB : ready-made puts", "k/s", larges_ / 1e3,
        [&] { one.Run(larges_, large_); }, [&] { OnThreads(InFlight, sendPuts); });
    table_.Row(
        "send, flush, callback : a null call", "k/s", 1e-3, [&] { one.Run(1, small_); },
        [&] {
          FidMsg reply;
          Must(!RpcThr::SendRequest(server, QuibraServerProgramId, NullProc, &tablet, &reply),
               "a null call failed");
        });
  }

  void FromJava() {
    Ours many("/s:many", Partitions);
    vorl::bench::JavaProcess java("JavaProduce.java");
    table_.Row(
        "Java, 400 records a call : C", "M/s", smalls_ / 1e6,
        [&] { Must(java.Ask(std::to_string(smalls_)) == std::to_string(smalls_), "Java failed"); },
        [&] { many.Run(smalls_, small_); });
  }

  void RemoteCalls() {
    Ours one("/s:one", 1);
    // One record goes first, so that the calls for setting up don't fall into the count.
    one.Run(1, small_);
    int before = TableCalls();
    one.Run(smalls_, small_);
    // 800,000 records of 100 bytes are 78,125 KiB of values, so 625 calls to table servers would
    // give 125 KiB for each.
    table_.Print("bytes for each remote call : 128 KiB", "KiB",
                 double{Small} * smalls_ / 1024 / (TableCalls() - before), PutSize / 1024);

    const int topics = table_.instant() ? 10 : 1000;
    cluster_.AddStream("/topics");
    std::atomic<int> refreshed = 0, callsAtFirst = 0, calls = 0;
    QuibraConfig config;
    config.metadataMaxAgeMillis_ = 0;
    std::atomic<bool> allAreKnown = false;
    // The producer reads the records of all topics again and again. This counts the calls to table
    // servers during one such pass.
    std::string last;
    // The last topic of the first batch marks the start. Later batches are added up until one ends
    // with that topic again, so the marker's batch is counted at the end and not at the start.
    // With 1,000 topics in batches of 100, ten batches and ten calls would give 100.
    const auto observer = [&](std::span<const TopicNews> news) {
      if (!allAreKnown || calls > 0) return;
      if (last.empty()) {
        last = news.back().topicFullName;
        callsAtFirst = TableCalls();
      } else if (refreshed += news.size(); news.back().topicFullName == last) {
        calls = TableCalls() - callsAtFirst;
      }
    };
    const auto producer = QuibraProducer::Create({.config = &config, .observer = observer});
    for (int i = 0, count; i < topics; ++i) {
      Must(producer->GetNumPartitions("/topics:" + std::to_string(i), &count) == 0, "no topic");
    }
    allAreKnown = true;
    while (!table_.instant() && calls == 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // The observer refers to locals of this method, so the producer is closed before they go.
    producer->Close();
    table_.Print("topics refreshed by each read : 100", "", 1.0 * refreshed / calls, 100);
  }

  // The memory includes the values, and the requests that the stand-in holds back.
  void MemoryInAStall() {
    constexpr double BufferMemory = 32 << 20, BesideEachRecord = 200;
    // 32 MiB / 100 is 335,544.32, cut to 335,544 records: as many values as fit into the buffer
    // memory.
    const int fitting = table_.instant() ? 1000 : BufferMemory / Small;
    Ours many("/s:many", Partitions);
    // A record for each partition goes through beforehand, so that what is allocated on first use
    // isn't taken for memory of the stall.
    many.Run(Partitions, small_);
    for (int i = 0; i < Servers; ++i) {
      cluster_.server(i).Inject(DBServerProgramId, PutProc,
                                {.times = INT32_MAX, .delayMillis = standin::Fault::Long});
    }
    const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const double before = used();
    for (int i = 0; i < fitting; ++i) many.Send(i, small_);
    std::this_thread::sleep_for(std::chrono::milliseconds(table_.instant() ? 0 : 500));
    // The records all point at the one string small_, so the sender allocates nothing for values.
    // The last term adds 100 bytes for each record, as if each had a value of its own.
    const double held = used() - before + double{Small} * fitting;
    // Finish can return only once the held puts are answered, so the stall has to end before it.
    for (int i = 0; i < Servers; ++i) cluster_.server(i).Heal();
    for (int i = 0; i < Servers; ++i) cluster_.server(i).EndDelays();
    many.Finish(fitting);
    // Records per byte times 1e3 are thousands per MB. The limit allows twice 32 MiB and 200 bytes
    // a record, about 400 bytes for each of 335,544 records, which comes to 2.5.
    table_.Print("records in each MB of a stall : the limit", "k", fitting / held * 1e3,
                 fitting / (2 * BufferMemory + BesideEachRecord * fitting) * 1e3);
  }

 private:
  int TableCalls() {
    int calls = 0;
    for (int i = 0; i < Servers; ++i) {
      for (int procedure = 0; procedure < 128; ++procedure) {
        calls += cluster_.server(i).Calls(DBServerProgramId, procedure);
      }
    }
    return calls;
  }

  // The numbers of records below are initialised from table_, so it has to be declared before
  // them.
  Table& table_;
  standin::Cluster cluster_{{.servers = Servers}};
  FidMsg stream_;
  const std::string small_ = std::string(Small, 's'), large_ = std::string(Large, 'l');
  const int smalls_ = table_.instant() ? 2000 : 800'000;
  const int larges_ = table_.instant() ? 112 : 22'400;
};

}  // namespace

int main(int argc, char** argv) {
  Table table(argc, argv, "produce");
  Bench bench(&table);
  bench.BesideThePeer();
  bench.BesideBareCalls();
  bench.FromJava();
  bench.RemoteCalls();
  bench.MemoryInAStall();
}
