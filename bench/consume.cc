// Consuming, beside librdkafka. Each side has three servers in this process, whose partitions were
// filled before. A poll brings one message; the time runs from the first message to the last.
#include <librdkafka/rdkafka.h>
#include <librdkafka/rdkafka_mock.h>
#include <malloc.h>

#include <atomic>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "bench/java_process.h"
#include "bench/table.h"
#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/clusters.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/proto/quibraserver.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/stream_fetch.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;
using namespace std::chrono_literals;
using vorl::bench::Must;
using vorl::bench::Table;

namespace {

constexpr int Servers = 3, Partitions = 64;
constexpr int Small = 100, Large = 10'000;
constexpr int NullProc = 99;

double Now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Calls `next` `count` times. Returns the seconds from the first call to the last.
template <class Next>
double FirstToLast(int count, const Next& next) {
  next();
  const double start = Now();
  while (--count > 0) next();
  return Now() - start;
}

class Sender {
 public:
  Sender(const std::string& topic, int partitions) : handles_(partitions) {
    Must(streams_producer_create(nullptr, &producer_) == 0, "no producer");
    for (int i = 0; i < partitions; ++i) {
      streams_topic_partition_create(topic.c_str(), i, &handles_[i]);
    }
  }
  ~Sender() {
    streams_producer_destroy(producer_);
    for (const streams_topic_partition_t handle : handles_) streams_topic_partition_destroy(handle);
  }

  void Fill(int records, int size) {
    const std::string value(size, 'v');
    const auto done = [](int32_t err, streams_producer_record_t record, int, int64_t, void*) {
      Must(err == 0 && streams_producer_record_destroy(record) == 0, "a record has failed");
    };
    for (int i = 0; i < records; ++i) {
      streams_producer_record_t record;
      streams_producer_record_create(handles_[i % handles_.size()], nullptr, 0, value.data(), size,
                                     &record);
      streams_producer_send(producer_, record, done, nullptr);
    }
    streams_producer_flush(producer_);
  }

 private:
  streams_producer_t producer_;
  std::vector<streams_topic_partition_t> handles_;
};

class Ours {
 public:
  explicit Ours(const char* topic, std::map<std::string, std::string> settings = {}) {
    settings.insert({{"auto.offset.reset", "earliest"}, {"enable.auto.commit", "false"}});
    streams_config_t config;
    streams_config_create(&config);
    for (const auto& [key, value] : settings)
      streams_config_set(config, key.c_str(), value.c_str());
    Must(streams_consumer_create(config, &consumer_) == 0, "no consumer");
    streams_config_destroy(config);
    streams_consumer_subscribe_topics(consumer_, &topic, 1, nullptr, nullptr, nullptr);
  }
  ~Ours() { streams_consumer_destroy(consumer_); }

  void Next() {
    streams_consumer_record_t* records;
    uint32_t count, size;
    void* value;
    Must(streams_consumer_poll(consumer_, 60'000, &records, &count) == 0 && count == 1 &&
             streams_msg_get_value(records[0], 0, &value, &size) == 0,
         "a message is missing");
    streams_consumer_record_destroy(records[0]);
  }
  double Read(int count) {
    return FirstToLast(count, [this] { Next(); });
  }
  void Commit() { Must(streams_consumer_commit_all_sync(consumer_) == 0, "a commit has failed"); }

 private:
  streams_consumer_t consumer_;
};

class Peer {
 public:
  Peer(int records, int size) : records_(records) {
    owner_ = New(RD_KAFKA_PRODUCER, {{"test.mock.num.brokers", "3"}});
    rd_kafka_mock_topic_create(rd_kafka_handle_mock_cluster(owner_), "t", Partitions, 1);
    rd_kafka_topic_t* const topic = rd_kafka_topic_new(owner_, "t", nullptr);
    // Makes the peer ask for the topic now. It might learn of it only a second later otherwise.
    const rd_kafka_metadata_t* known;
    Must(!rd_kafka_metadata(owner_, 0, topic, &known, 60'000), "the peer has no topic");
    rd_kafka_metadata_destroy(known);
    std::string value(size, 'v');
    for (int i = 0; i < records; ++i) {
      while (rd_kafka_produce(topic, i % Partitions, 0, value.data(), size, nullptr, 0, nullptr)) {
        rd_kafka_poll(owner_, 1);
      }
    }
    Must(!rd_kafka_flush(owner_, 60'000), "the peer can't be filled");
    rd_kafka_topic_destroy(topic);
  }
  ~Peer() { rd_kafka_destroy(owner_); }

  double Read() {
    const char* const servers =
        rd_kafka_mock_cluster_bootstraps(rd_kafka_handle_mock_cluster(owner_));
    rd_kafka_t* const consumer =
        New(RD_KAFKA_CONSUMER, {{"bootstrap.servers", servers},
                                {"group.id", "g"},
                                {"enable.auto.commit", "false"},
                                {"fetch.wait.max.ms", "1"},
                                {"queued.min.messages", "10000000"},
                                {"queued.max.messages.kbytes", "2097151"}});
    rd_kafka_topic_partition_list_t* const all = rd_kafka_topic_partition_list_new(Partitions);
    for (int i = 0; i < Partitions; ++i) rd_kafka_topic_partition_list_add(all, "t", i)->offset = 0;
    rd_kafka_poll_set_consumer(consumer);
    rd_kafka_assign(consumer, all);
    rd_kafka_topic_partition_list_destroy(all);
    const double seconds = FirstToLast(records_, [consumer] {
      rd_kafka_message_t* const message = rd_kafka_consumer_poll(consumer, 60'000);
      Must(message && !message->err, "a message of the peer is missing");
      rd_kafka_message_destroy(message);
    });
    rd_kafka_consumer_close(consumer);
    rd_kafka_destroy(consumer);
    return seconds;
  }

 private:
  static rd_kafka_t* New(rd_kafka_type_t type, std::map<std::string, const char*> settings) {
    rd_kafka_conf_t* const conf = rd_kafka_conf_new();
    settings["log_level"] = "3";
    char why[256];
    for (const auto& [name, value] : settings) {
      Must(!rd_kafka_conf_set(conf, name.c_str(), value, why, sizeof why), why);
    }
    rd_kafka_t* const client = rd_kafka_new(type, conf, why, sizeof why);
    Must(client != nullptr, why);
    return client;
  }

  const int records_;
  rd_kafka_t* owner_;
};

class Bench {
 public:
  explicit Bench(Table* table) : table_(*table) {
    stream_ =
        cluster_.AddStream("/s", {.partitions = Partitions, .splitKeys = {"\3p016", "\3p02b"}});
    for (int i = 0; i < Servers; ++i) {
      cluster_.server(i).HandleBytes(QuibraServerProgramId, NullProc, [](standin::Call&) {});
    }
    Sender("/s:small", Partitions).Fill(smalls_, Small);
    Sender("/s:large", Partitions).Fill(larges_, Large);
    tablet_ = cluster_.tables().Tablets(stream_).front().fid();
    Must(GetDefaultClusterClient()->GetMasterServerId(tablet_, &server_) == 0, "no server");
  }
  ~Bench() { AwaitDeletions(); }

  void BesideThePeer() {
    Peer small(smalls_, Small), large(larges_, Large);
    Row(
        "64 partitions, 100 B : librdkafka", "M/s", smalls_ / 1e6,
        [&] { return Ours("/s:small").Read(smalls_); }, [&] { return small.Read(); });
    Row(
        "64 partitions, 10 KB : librdkafka", "k/s", larges_ / 1e3,
        [&] { return Ours("/s:large").Read(larges_); }, [&] { return large.Read(); });
  }

  void FromJava() {
    vorl::bench::JavaProcess java("JavaConsume.java");
    Row(
        "Java, 64 partitions, 100 B : C", "M/s", smalls_ / 1e6,
        [&] { return std::stod(java.Ask(std::to_string(smalls_))); },
        [&] { return Ours("/s:small").Read(smalls_); });
  }

  void BesideBareFetches() {
    const int count = larges_ / 4;
    cluster_.streams().AddTopic(stream_, "one", 1);
    Sender("/s:one", 1).Fill(count, Large);
    const std::vector<MessageFetchRequest> fetches = FetchesOf("one");
    Row(
        "1 partition, 10 KB : ready-made fetches", "k/s", count / 1e3,
        [&] { return Ours("/s:one").Read(count); },
        [&] {
          return FirstToLast(fetches.size(),
                             [&, i = std::make_shared<int>()] { Fetch(fetches[(*i)++]); });
        });
  }

  // Compares medians. If a poll returns before the flush does, its delay counts as a microsecond.
  void Latency() {
    const int count = table_.instant() ? 3 : 1000;
    cluster_.streams().AddTopic(stream_, "ping", 1);
    Sender sender("/s:ping", 1);
    Ours consumer("/s:ping");
    std::vector<double> delays, nullCalls;
    std::atomic<double> polledAt = 0;
    const std::jthread poller([&] {
      for (int i = 0; i < count; ++i) consumer.Next(), polledAt = Now();
    });
    for (int i = 0; i < count; ++i) {
      std::this_thread::sleep_for(1ms);
      FidMsg reply;
      const double start = Now();
      RpcThr::SendRequest(server_, QuibraServerProgramId, NullProc, &tablet_, &reply);
      nullCalls.push_back(Now() - start);
      sender.Fill(1, Small);
      const double flushedAt = Now();
      while (polledAt < start) std::this_thread::sleep_for(100us);
      delays.push_back(std::max(polledAt - flushedAt, 1e-6));
    }
    for (std::vector<double>* all : {&delays, &nullCalls}) std::sort(all->begin(), all->end());
    table_.Print("from flush to poll : 5 null calls", "k/s", 1e-3 / delays[count / 2],
                 1e-3 / (5 * nullCalls[count / 2]));
  }

  void ManyPartitions() {
    const int partitions = table_.instant() ? 10 : 1000;
    cluster_.AddStream("/many", {.partitions = partitions, .splitKeys = {"\3p14d", "\3p29a"}});
    Sender("/many:t", partitions).Fill(partitions, Small);
    OnServers([](standin::Node& node) {
      for (const int program : {FileServerProgramId, DBServerProgramId, QuibraServerProgramId}) {
        for (int procedure = 0; procedure < 128; ++procedure) {
          node.Inject(program, procedure, {.times = INT32_MAX, .delayMillis = 1});
        }
      }
    });
    double start = 1e9, commit = 1e9;
    for (int round = 0; round < rounds_; ++round) {
      const double began = Now();
      Ours consumer("/many:t", {{"group.id", "g" + std::to_string(round)}});
      consumer.Read(partitions);
      const double read = Now();
      consumer.Commit();
      start = std::min(start, read - began);
      commit = std::min(commit, Now() - read);
    }
    OnServers([](standin::Node& node) { node.Heal(); });
    table_.Print("1000 partitions at 1 ms, all read : 0.5 s", "/s", 1 / start, 1 / 0.5);
    table_.Print("the same, all committed : 0.15 s", "/s", 1 / commit, 1 / 0.15);

    AwaitDeletions();
    Ours idle("/many:t");
    idle.Read(partitions);
    const auto fetches = [this](int afterSeconds) {
      if (!table_.instant()) std::this_thread::sleep_for(std::chrono::seconds(afterSeconds));
      int most = 0;
      OnServers([&, i = 0](standin::Node& node) mutable {
        const int calls = node.Calls(QuibraServerProgramId, MessageFetchProc);
        most = std::max(most, calls - std::exchange(fetchesSeen_[i++], calls));
      });
      return most;
    };
    fetches(1);
    table_.Print("idle, from fetch to fetch of a server : 0.5 s", "s", 5.0 / fetches(5), 0.5);
  }

  // The limit is the configured memory, and 256 KiB for each of the 16 requests to each server,
  // which may have been under way when the memory was full.
  void MemoryWhileNobodyPolls() {
    constexpr double Budget = 4 << 20, Overdraft = Servers * 16 * (256 << 10);
    AwaitDeletions();
    const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const double before = used();
    const Ours consumer("/s:large", {{"buffer.memory", std::to_string(int{4 << 20})}});
    std::this_thread::sleep_for(table_.instant() ? 0ms : 500ms);
    table_.Print("consumers that nobody polls, each GB : limit", "", 1e9 / (used() - before),
                 1e9 / (Budget + Overdraft));
  }

 private:
  // `ours` and `theirs` return the seconds that they took.
  void Row(const char* what, const char* unit, double amount, const std::function<double()>& ours,
           const std::function<double()>& theirs) {
    double best[2] = {1e9, 1e9};
    for (int round = 0; round < rounds_; ++round) {
      best[0] = std::min(best[0], ours());
      best[1] = std::min(best[1], theirs());
    }
    table_.Print(what, unit, amount / best[0], amount / best[1]);
  }

  template <class Work>
  void OnServers(Work work) {
    for (int i = 0; i < Servers; ++i) work(cluster_.server(i));
  }

  void AwaitDeletions() {
    while (ListenerImpl::NumListeners() > 0) {
      for (int i = 0; i < Servers; ++i) cluster_.streams().fetches().ForgetListeners(i);
      std::this_thread::sleep_for(1ms);
    }
  }

  MessageFetchResponse Fetch(const MessageFetchRequest& request) {
    static char rows[256 << 10];
    const iovec room = {rows, sizeof rows};
    MessageFetchResponse reply;
    Must(!RpcThr::SendRequest(server_, QuibraServerProgramId, MessageFetchProc, &request, &reply,
                              {.replyData = {&room, 1}}) &&
             reply.responses_size() == 1 && reply.responses(0).rows_size() > 0,
         "a bare fetch has failed");
    return reply;
  }

  // Returns all requests that it takes to read partition 0.
  std::vector<MessageFetchRequest> FetchesOf(const char* topic) {
    MessageFetchRequest request;
    request.set_listenerid("bare");
    request.set_bufsz(256 << 10);
    GetDefaultClusterClient()->AddCredentials(request.mutable_creds());
    ScanRequest* const scan = request.add_requests();
    const std::string prefix = standin::PartitionPrefix(topic, 0, 1);
    *scan->mutable_tablet() = tablet_;
    scan->set_startkey(prefix);
    scan->set_endkey(standin::AppendKey(prefix));
    scan->set_bufsz(64 << 10);
    scan->set_clientid(1);
    for (std::vector<MessageFetchRequest> all;;) {
      const ScanResponse rows = Fetch(all.emplace_back(request)).responses(0);
      if (!rows.has_nextkey()) return all;
      scan->set_startkey(rows.nextkey());
    }
  }

  Table& table_;
  standin::Cluster cluster_{{.servers = Servers}};
  FidMsg stream_, tablet_;
  RpcBinding* server_;
  int fetchesSeen_[Servers] = {};
  const int rounds_ = table_.instant() ? 1 : 5;
  // The peer's cluster keeps only 5 MB of a partition.
  const int smalls_ = table_.instant() ? 2000 : 1'600'000;
  const int larges_ = table_.instant() ? 128 : 25'600;
};

}  // namespace

int main(int argc, char** argv) {
  Table table(argc, argv, "consume");
  Bench bench(&table);
  bench.BesideThePeer();
  bench.FromJava();
  bench.BesideBareFetches();
  bench.Latency();
  bench.ManyPartitions();
  bench.MemoryWhileNobodyPolls();
}
