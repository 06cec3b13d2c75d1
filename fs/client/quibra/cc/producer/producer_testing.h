#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/producer/quibraproducer.h"
#include "fs/client/quibra/cc/stream_testing.h"
#include "fs/common/manual_clock.h"

namespace vorl::fs {

// Waits a little, so that something which must not happen would have had the time to happen.
inline void GiveItAChance() {
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
}

// A record, and what its callback has been told.
struct Sent {
  // "partition@offset", with the error in front of it if there is one. If the callback hasn't run
  // exactly once, the text says how often it has.
  std::string Result() const {
    if (calls != 1) return std::to_string(calls) + " calls";
    return (err ? std::to_string(err) + " " : "") + std::to_string(partition) + "@" +
           std::to_string(offset);
  }

  std::string key, value;
  std::function<void()> inCallback;  // called in the callback, once the record is destroyed
  streams_topic_partition_t ownHandle = nullptr;

  int refusal = 0;  // what the send answered
  int err = 0, partition = 0;
  int64_t offset = 0;
  std::atomic<int> calls = 0;  // set at the end of the callback
};

// Uses a producer as a C program does. Records go only when they are flushed or fill a put,
// unless the settings say otherwise.
class TestProducer {
 public:
  struct Settings : std::map<std::string, std::string> {
    Settings(std::initializer_list<value_type> all) : map(all) {}
  };

  explicit TestProducer(Settings settings = {}, QuibraProducer::Options options = {}) {
    settings.insert({{"streams.buffer.max.time.ms", "9223372036854775807"},
                     {"metadata.max.age.ms", "9223372036854775807"}});
    QuibraConfig config;
    for (const auto& [name, value] : settings) {
      EXPECT_EQ(config.SetConfigParam(name.c_str(), value.c_str()), 0) << name;
    }
    options.config = &config;
    producer_ = QuibraProducer::Create(std::move(options));
  }
  ~TestProducer() { producer_->Close(); }

  QuibraProducer* operator->() const { return producer_.get(); }
  streams_producer_t handle() const { return HandleOf<streams_producer_t>(producer_.get()); }

  // Sends a record with a topic partition of its own, which the callback destroys.
  const Sent& Send(const std::string& topic, int partition, std::string value = "v",
                   std::string key = "", std::function<void()> inCallback = nullptr) {
    Sent& sent = New(std::move(key), std::move(value), std::move(inCallback));
    EXPECT_EQ(streams_topic_partition_create(topic.c_str(), partition, &sent.ownHandle), 0);
    return Send(sent.ownHandle, &sent);
  }
  const Sent& Send(streams_topic_partition_t tp, std::string value = "v") {
    return Send(tp, &New("", std::move(value), nullptr));
  }
  int Flush() { return streams_producer_flush(handle()); }
  // The result of one record, sent and flushed.
  std::string Deliver(const std::string& topic, int partition = 0, std::string value = "v",
                      std::string key = "") {
    const Sent& sent = Send(topic, partition, std::move(value), std::move(key));
    EXPECT_EQ(Flush(), 0);
    return sent.Result();
  }
  // The number of the topic's partitions, or the negated error.
  int Partitions(const std::string& topic) {
    int count = -1;
    const int err = streams_producer_get_num_partitions(handle(), topic.c_str(), &count);
    return err ? -err : count;
  }
  int Buffered() {
    int count = 0;
    EXPECT_EQ(streams_producer_send_buffer_get_size(handle(), &count), 0);
    return count;
  }

 private:
  Sent& New(std::string key, std::string value, std::function<void()> inCallback) {
    std::lock_guard<std::mutex> hold(mtx_);
    Sent& sent = sent_.emplace_back();
    sent.key = std::move(key);
    sent.value = std::move(value);
    sent.inCallback = std::move(inCallback);
    return sent;
  }
  const Sent& Send(streams_topic_partition_t tp, Sent* sent) {
    const auto bytes = [](const std::string& text) { return text.empty() ? nullptr : text.data(); };
    streams_producer_record_t record;
    EXPECT_EQ(streams_producer_record_create(tp, bytes(sent->key), sent->key.size(),
                                             bytes(sent->value), sent->value.size(), &record),
              0);
    sent->refusal = streams_producer_send(handle(), record, Done, sent);
    return *sent;
  }
  static void Done(int32_t err, streams_producer_record_t record, int partition, int64_t offset,
                   void* ctx) {
    Sent& sent = *static_cast<Sent*>(ctx);
    EXPECT_EQ(streams_producer_record_destroy(record), 0);
    if (sent.ownHandle) streams_topic_partition_destroy(sent.ownHandle);
    sent.err = err;
    sent.partition = partition;
    sent.offset = offset;
    if (sent.inCallback) sent.inCallback();
    ++sent.calls;
  }

  std::mutex mtx_;
  std::deque<Sent> sent_;  // guarded by mtx_
  std::shared_ptr<QuibraProducer> producer_;
};

// A test that owns the clock: time passes only when the library sleeps, or when the test says so.
template <int WriterThreads>
class ProducerTest : public StreamTest {
 protected:
  static constexpr int Tables = DBServerProgramId;

  static ManualClock& clock() { return ManualClock::ForGood(); }
  static void SetUpTestSuite() {
    clock();
    StreamWorld::Get();
    setWriterThreads(WriterThreads);
    ASSERT_EQ(init(nullptr, nullptr, 64), 0);
  }

  int Puts() { return Calls(Tables, PutProc); }
  std::vector<std::string> Values(const std::string& topic, int partition = 0) {
    std::vector<std::string> values;
    for (const auto& message : streams_.Read(fid_, topic, partition))
      values.push_back(message.value);
    return values;
  }

  const std::string t_ = Topic("t");
};

}  // namespace vorl::fs
