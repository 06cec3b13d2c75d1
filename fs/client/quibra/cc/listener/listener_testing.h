#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/quibra/cc/api/streams.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"
#include "fs/client/quibra/cc/stream_testing.h"
#include "fs/common/clock.h"
#include "testing/cluster/stream_fetch.h"

// Helpers for tests that use consumers through their C functions.
namespace vorl::fs {

// A clock that runs 20 times as fast, so that a test hardly feels a wait of a second. The servers
// and the time-outs of calls go by the real time. After the first Use() the clock stays in place
// for good.
class QuickClock : public Clock {
 public:
  static constexpr int Factor = 20;

  static QuickClock& Use() {
    static QuickClock& clock = *new QuickClock;
    Set(&clock);
    return clock;
  }

  timeval WallTime() override {
    timeval now;
    gettimeofday(&now, nullptr);
    return now;
  }
  uint64_t SteadyMillis() override {
    return std::chrono::steady_clock::now().time_since_epoch() / Real(1) + skipped_;
  }
  // Puts the steady time forward. Threads that wait already don't notice it.
  void Skip(uint64_t millis) { skipped_ += millis; }
  bool WaitFor(std::unique_lock<std::mutex>& lock, std::condition_variable& wake, uint64_t millis,
               const std::function<bool()>& done) override {
    return wake.wait_for(lock, Real(std::min<uint64_t>(millis, UINT32_MAX)), done);
  }
  void SleepFor(uint64_t millis) override { std::this_thread::sleep_for(Real(millis)); }

 private:
  static std::chrono::microseconds Real(uint64_t millis) {
    return std::chrono::microseconds(millis * 1000 / Factor);
  }

  std::atomic<uint64_t> skipped_ = 0;
};

class TestPartition {
 public:
  TestPartition(const std::string& topic, int id) {
    EXPECT_EQ(0, streams_topic_partition_create(topic.c_str(), id, &handle_));
  }
  TestPartition(TestPartition&& other) : handle_(std::exchange(other.handle_, nullptr)) {}
  ~TestPartition() {
    if (handle_) streams_topic_partition_destroy(handle_);
  }

  operator streams_topic_partition_t() const { return handle_; }
  const streams_topic_partition_t* list() const { return &handle_; }

 private:
  streams_topic_partition_t handle_ = nullptr;
};

inline int PartitionIdOf(streams_topic_partition_t tp) {
  int id = -1;
  EXPECT_EQ(0, streams_topic_partition_get_partition_id(tp, &id));
  return id;
}

// What a record holds.
struct Polled {
  explicit Polled(streams_consumer_record_t record) {
    streams_topic_partition_t tp;
    const char* name;
    uint32_t count = 0, size;
    void* bytes;
    EXPECT_EQ(0, streams_consumer_record_get_topic_partition(record, &tp));
    EXPECT_EQ(0, streams_topic_partition_get_topic_name(tp, &name));
    topic = name;
    partition = PartitionIdOf(tp);
    EXPECT_EQ(0, streams_consumer_record_get_error(record, &error));
    EXPECT_EQ(0, streams_consumer_record_get_message_count(record, &count));
    EXPECT_EQ(error ? 0u : 1u, count);
    if (count == 0) return;
    EXPECT_EQ(0, streams_msg_get_offset(record, 0, &offset));
    EXPECT_EQ(0, streams_msg_get_timestamp(record, 0, &timestamp));
    EXPECT_EQ(0, streams_msg_get_key(record, 0, &bytes, &size));
    key = std::string_view(static_cast<char*>(bytes), size);
    EXPECT_EQ(0, streams_msg_get_value(record, 0, &bytes, &size));
    value = std::string_view(static_cast<char*>(bytes), size);
  }

  // A message as its offset, like "7"; an error as "E13"; an end marker as "end".
  std::string Short() const {
    return error ? "E" + std::to_string(error) : offset == -1001 ? "end" : std::to_string(offset);
  }

  std::string topic, key, value;
  int partition = -1;
  int32_t error = 0;
  int64_t offset = -1, timestamp = -1;
};

// A consumer for tests. Unless the settings say otherwise, it starts at "earliest", and commits
// nothing by itself.
class TestConsumer {
 public:
  using Settings = std::map<std::string, std::string>;
  using Rebalance = std::function<void(std::span<streams_topic_partition_t>)>;

  explicit TestConsumer(std::initializer_list<Settings::value_type> settings)
      : TestConsumer(Settings(settings)) {}
  explicit TestConsumer(Settings settings = {}) {
    settings.insert({{"auto.offset.reset", "earliest"}, {"enable.auto.commit", "false"}});
    streams_config_t config;
    EXPECT_EQ(0, streams_config_create(&config));
    for (const auto& [key, value] : settings) {
      if (value.empty()) continue;
      EXPECT_EQ(0, streams_config_set(config, key.c_str(), value.c_str())) << key;
    }
    EXPECT_EQ(0, streams_consumer_create(config, &handle_));
    streams_config_destroy(config);
  }
  ~TestConsumer() { Destroy(); }

  operator streams_consumer_t() const { return handle_; }
  // Destroys the consumer. Further calls do nothing.
  void Destroy() {
    if (destroyed_.exchange(true)) return;
    EXPECT_EQ(0, streams_consumer_destroy(handle_));
  }

  int Assign(const std::string& topic, const std::vector<int>& ids) {
    std::vector<TestPartition> partitions;
    std::vector<streams_topic_partition_t> handles;
    for (const int id : ids) handles.push_back(partitions.emplace_back(topic, id));
    return streams_consumer_assign_partitions(handle_, handles.data(), handles.size());
  }

  // The rebalance callbacks. Set them before the subscription.
  Rebalance onAssign = [](auto) {}, onRevoke = [](auto) {};
  static void Assigned(streams_topic_partition_t* tps, uint32_t count, void* self) {
    static_cast<TestConsumer*>(self)->onAssign({tps, count});
  }
  static void Revoked(streams_topic_partition_t* tps, uint32_t count, void* self) {
    static_cast<TestConsumer*>(self)->onRevoke({tps, count});
  }
  int Subscribe(const std::vector<std::string>& topics) {
    std::vector<const char*> names;
    for (const std::string& topic : topics) names.push_back(topic.c_str());
    return streams_consumer_subscribe_topics(handle_, names.data(), names.size(), Assigned, Revoked,
                                             this);
  }

  // The ids of the partitions that the consumer reads, in ascending order, whatever their topics
  // are.
  std::vector<int> Assignment() const {
    streams_topic_partition_t* tps = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(0, streams_consumer_get_assignment(handle_, &tps, &count));
    std::vector<int> ids;
    for (uint32_t i = 0; i < count; ++i) {
      ids.push_back(PartitionIdOf(tps[i]));
      streams_topic_partition_destroy(tps[i]);
    }
    free(tps);
    std::sort(ids.begin(), ids.end());
    return ids;
  }

  // Polls once. The time-out `millis` goes by the library's clock.
  std::optional<Polled> Poll(uint64_t millis) const {
    streams_consumer_record_t* records = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(0, streams_consumer_poll(handle_, millis, &records, &count));
    if (count == 0) return std::nullopt;
    Polled polled(records[0]);
    EXPECT_EQ(0, streams_consumer_record_destroy(records[0]));
    return polled;
  }
  // The next `count` records, or fewer if one doesn't come.
  std::vector<Polled> Take(size_t count) const {
    std::vector<Polled> taken;
    while (taken.size() < count) {
      std::optional<Polled> next;
      if (!Eventually([&] { return (next = Poll(1000)).has_value(); })) break;
      taken.push_back(*next);
    }
    return taken;
  }
  // The next `count` records in their short forms, with blanks between them.
  std::string Next(size_t count = 1) const {
    std::string text;
    for (const Polled& polled : Take(count)) text += (text.empty() ? "" : " ") + polled.Short();
    return text;
  }

  // These two answer an offset, or the negated error.
  int64_t Position(streams_topic_partition_t tp) const {
    return Ask(streams_consumer_position, tp);
  }
  int64_t Committed(streams_topic_partition_t tp) const {
    return Ask(streams_consumer_committed, tp);
  }
  int Commit(streams_topic_partition_t tp, int64_t cursor) const {
    return streams_consumer_commit_sync(handle_, &tp, &cursor, 1);
  }

 private:
  int64_t Ask(decltype(streams_consumer_position) query, streams_topic_partition_t tp) const {
    int64_t offset = 0;
    const int err = query(handle_, tp, &offset);
    return err ? -err : offset;
  }

  streams_consumer_t handle_ = nullptr;
  std::atomic<bool> destroyed_{false};
};

// A test on the quick clock. The test has to destroy all its consumers. At the end this waits until
// they have been deleted.
class ListenerTest : public StreamTest {
 protected:
  ListenerTest() {
    QuickClock::Use();
    streams_.SetExactStatistics(true);  // so that asking for the wrong range shows
  }
  ~ListenerTest() override {
    Heal();
    streams_.fetches().SetNotices(true);
    EXPECT_TRUE(AllAreGone());
  }
  // Waits until all consumers that were destroyed have been deleted.
  bool AllAreGone() {
    return Eventually([this] {
      for (int i = 0; i < StreamWorld::Servers; ++i) {
        cluster_.server(i).EndDelays();
        streams_.fetches().ForgetListeners(i);  // which ends the fetches that wait
      }
      return ListenerImpl::NumListeners() == 0;
    });
  }

  // Makes the stream, with one topic, "t".
  void AddTopic(int partitions, const standin::StreamOptions& options = {}) {
    AddStream(options);
    streams_.AddTopic(fid_, "t", partitions);
  }
  // Appends messages to "t", in rows of up to 64. Answers the offset of the first.
  int64_t Append(int partition, int count, size_t valueSize = 10) {
    return streams_.Append(
        fid_, "t", partition,
        std::vector<standin::StreamMessage>(count, {.value = std::string(valueSize, 'v')}));
  }

  const std::string topic_ = Topic("t");
};

}  // namespace vorl::fs
