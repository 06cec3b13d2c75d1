// Several threads and producers send while the cluster misbehaves.
#include <algorithm>
#include <random>

#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

constexpr int Topics = 2, MostPartitions = 8, ThreadsOfProducer = 2;

struct Record {
  int topic;
  const Sent* sent;
};

std::string Name(int topic) {
  return "t" + std::to_string(topic);
}

class ProducerModel : public ProducerTest<4> {
 protected:
  // Each record's value begins with a name of its own.
  void SendUntilStopped(TestProducer* producer, int thread, std::vector<Record>* records) {
    std::mt19937 random(standin::SoakSeed() * 100 + thread);
    for (size_t checked = 0; !stop_; ++sends_) {
      std::string value = std::to_string(thread) + '.' + std::to_string(records->size()) + ' ';
      value.append(random() % 50 ? random() % 200 : random() % 40'000, 'v');
      const int topic = random() % Topics, how = random() % 3;
      const std::string key = how == 0 ? std::to_string(random() % 20) : "";
      const int partition = how == 1 ? random() % 2 : -1;
      records->push_back({topic, &producer->Send(Topic(Name(topic)), partition, value, key)});
      if (random() % 200) continue;
      EXPECT_EQ(producer->Flush(), 0);
      for (; checked < records->size(); ++checked) ASSERT_EQ((*records)[checked].sent->calls, 1);
    }
  }

  void Misbehave(bool losesReplies) {
    const int topic = random_() % Topics, server = random_() % StreamWorld::Servers;
    const std::string prefix = standin::PartitionPrefix(Name(topic), random_() % MostPartitions, 1);
    const std::string key = standin::MessageKey(prefix, random_() % 2 ? 0 : random_() % 500);
    switch (random_() % (losesReplies ? 8 : 6)) {
      case 0:
        return UnlessRefused([&] { tables_.Split(fid_, key); });
      case 1:
        return UnlessRefused([&] { tables_.Merge(fid_, key); });
      case 2:
        return tables_.Move(fid_, key);
      case 3:
        return tables_.Inject(fid_,
                              {.status = EAGAIN, .times = 1 + static_cast<int>(random_() % 3)});
      case 4:
        return tables_.Inject(
            fid_, {.status = EIO, .procedure = random_() % 2 ? GetProc : MultiTabletGetProc});
      case 5:
        partitions_[topic] = std::min(partitions_[topic] + 1, MostPartitions);
        return streams_.AddTopic(fid_, Name(topic), partitions_[topic]);
      case 6:
        return cluster_.server(server).Inject(Tables, PutProc, {.loseReply = true, .hangUp = true});
      default:
        cluster_.KillServer(server);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return cluster_.ReviveServer(server);
    }
  }

  void Run(bool losesReplies) {
    AddStream();
    for (int topic = 0; topic < Topics; ++topic) streams_.AddTopic(fid_, Name(topic), 2);
    const auto settings = [](const char* parallel, const char* memory) {
      return TestProducer::Settings{{"streams.parallel.flushers.per.partition", parallel},
                                    {"buffer.memory", memory},
                                    {"streams.buffer.max.time.ms", "400"},
                                    {"metadata.max.age.ms", "1000"}};
    };
    TestProducer ordered(settings("false", "100000")), parallel(settings("true", "1000000"));
    std::vector<Record> records[2 * ThreadsOfProducer];
    std::vector<std::thread> threads;
    for (int i = 0; i < 2 * ThreadsOfProducer; ++i) {
      TestProducer* const producer = i < ThreadsOfProducer ? &ordered : &parallel;
      threads.emplace_back([=, this, &records] { SendUntilStopped(producer, i, &records[i]); });
    }
    standin::Soak soak(100, standin::Soak::Grows);
    while (!HasFailure() && soak.Next()) {
      const int64_t enough = sends_ + 100;
      EXPECT_TRUE(Eventually([&] { return sends_ >= enough; }));
      Misbehave(losesReplies);
      clock().Advance(200);
    }
    stop_ = true;
    for (std::thread& thread : threads) thread.join();
    ordered->Close();
    parallel->Close();
    Check(records, losesReplies);
  }

  void Check(std::span<const std::vector<Record>> records, bool losesReplies) {
    std::vector<standin::StreamMessage> stored[Topics][MostPartitions];
    std::map<std::string, int> copies;
    for (int topic = 0; topic < Topics; ++topic) {
      for (int partition = 0; partition < MostPartitions; ++partition) {
        stored[topic][partition] = streams_.Read(fid_, Name(topic), partition);
        for (const auto& message : stored[topic][partition]) ++copies[message.value];
      }
    }
    int64_t acknowledged = 0;
    for (size_t thread = 0; thread < records.size(); ++thread) {
      std::map<std::pair<int, int>, int64_t> next;  // by topic and partition
      for (const auto& [topic, sent] : records[thread]) {
        ASSERT_EQ(sent->calls, 1);
        if (!losesReplies) {
          ASSERT_EQ(copies[sent->value], sent->err == 0) << sent->Result();
        }
        if (sent->err != 0) {
          // Only a send that had to read its topic may fail.
          ASSERT_NE(sent->refusal, 0) << sent->Result();
          continue;
        }
        ++acknowledged;
        standin::Soak::Checked();
        const standin::StreamMessage& message = stored[topic][sent->partition].at(sent->offset);
        ASSERT_EQ(message.offset, sent->offset);
        ASSERT_TRUE(message.key == sent->key && message.value == sent->value) << sent->Result();
        if (thread >= ThreadsOfProducer) continue;
        int64_t& least = next[{topic, sent->partition}];
        ASSERT_GE(sent->offset, least);
        least = sent->offset + 1;
      }
    }
    EXPECT_GT(acknowledged, sends_ * 9 / 10);
  }

  std::mt19937 random_{standin::SoakSeed()};
  int partitions_[Topics] = {2, 2};
  std::atomic<bool> stop_ = false;
  std::atomic<int64_t> sends_ = 0;
};

TEST_F(ProducerModel, StoresEachRecordOnceWhileRepliesArrive) {
  Run(false);
}

TEST_F(ProducerModel, KnowsEachOffsetWhileServersDie) {
  Run(true);
}

}  // namespace
}  // namespace vorl::fs
