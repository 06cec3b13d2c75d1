// Producers send, members of a group come and go, and a consumer without a group reads along,
// while the cluster misbehaves.
#include <list>
#include <random>
#include <set>

#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "testing/cluster/soak.h"
#include "testing/cluster/stream_groups.h"

namespace vorl::fs {
namespace {

constexpr int Partitions = 6, MostMembers = 3, Batch = 20;
constexpr int Tables = DBServerProgramId, Streams = QuibraServerProgramId;

// What a group, or a consumer without one, has read of a partition.
struct Progress {
  std::vector<std::string> delivered;  // by offset: there is no gap
  std::set<int64_t> committed;         // any of these may be the partition's cursor
  bool hasCursor = false;
};

// Polls and commits hold the mutex. So the model knows of a message before another consumer can
// have read on behind it.
struct Reading {
  std::mutex mtx;
  Progress partitions[Partitions];
};

// A consumer with a thread that polls it.
class Reader {
 public:
  Reader(Reading* reading, const std::string& topic, const std::string& group,
         const std::string& name, const char* memory)
      : name_(name),
        reading_(reading),
        hasGroup_(!group.empty()),
        consumer_({{"group.id", group},
                   {"client.id", name},
                   {"buffer.memory", memory},
                   {"metadata.max.age.ms", "2000"}}) {
    std::fill_n(next_, Partitions, -1);
    for (int p = 0; p < Partitions; ++p) Disown(p);
    consumer_.onRevoke = [this](std::span<streams_topic_partition_t> tps) {
      if (stop_) return;
      EXPECT_TRUE(hasGroup_) << "nothing proves that its partitions have gone";
      for (streams_topic_partition_t tp : tps) {
        if (const int64_t cursor = Disown(PartitionIdOf(tp)); cursor != -1)
          consumer_.Commit(tp, cursor);
      }
    };
    thread_ = std::thread([this, topic] {
      EXPECT_EQ(0, consumer_.Subscribe({topic}));
      for (int polls = 1; !stop_; ++polls) {
        if (!Poll()) std::this_thread::sleep_for(std::chrono::microseconds(500));
        if (polls % 20 == 0 && hasGroup_) Commit();
      }
    });
  }
  // Ends the reader as in a crash: it commits nothing more.
  ~Reader() {
    stop_ = true;
    thread_.join();
    consumer_.Destroy();
  }

  void Resubscribe(const std::string& topic) { EXPECT_EQ(0, consumer_.Subscribe({topic})); }

  const std::string name_;

 private:
  // Notes that the reader no longer has this partition. Answers its last position there, which may
  // be committed.
  int64_t Disown(int partition) {
    std::lock_guard<std::mutex> hold(reading_->mtx);
    Progress& progress = reading_->partitions[partition];
    mustHaveCursor_[partition] = progress.hasCursor;
    progress.committed.insert(next_[partition]);
    return std::exchange(next_[partition], -1);
  }

  bool Poll() {
    std::lock_guard<std::mutex> hold(reading_->mtx);
    const std::optional<Polled> polled = consumer_.Poll(1);
    if (polled && !polled->error) Check(*polled);
    return polled.has_value();
  }

  void Check(const Polled& polled) {
    standin::Soak::Checked();
    Progress& progress = reading_->partitions[polled.partition];
    const int64_t expected = std::exchange(next_[polled.partition], polled.offset + 1);
    SCOPED_TRACE(name_ + " at " + polled.Short() + " of " + std::to_string(polled.partition));
    if (expected != -1) {
      ASSERT_EQ(expected, polled.offset);
    } else if (polled.offset > 0 || mustHaveCursor_[polled.partition]) {
      ASSERT_TRUE(progress.committed.count(polled.offset));
    }
    const int64_t firstUndelivered = progress.delivered.size();
    ASSERT_LE(polled.offset, firstUndelivered);
    if (polled.offset == firstUndelivered) progress.delivered.push_back(polled.value);
    ASSERT_EQ(progress.delivered[polled.offset], polled.value);
  }

  // Commits all positions, unless a commit is under way.
  void Commit() {
    std::lock_guard<std::mutex> hold(reading_->mtx);
    if (std::exchange(isCommitting_, true)) return;
    for (int p = 0; p < Partitions; ++p) reading_->partitions[p].committed.insert(next_[p]);
    EXPECT_EQ(0, streams_consumer_commit_all_async(consumer_, Committed, this));
  }
  static void Committed(streams_topic_partition_t* tps, int64_t*, uint32_t count, int32_t error,
                        void* arg) {
    auto* const self = static_cast<Reader*>(arg);
    std::lock_guard<std::mutex> hold(self->reading_->mtx);
    self->isCommitting_ = false;
    for (uint32_t i = 0; i < count && error == 0; ++i) {
      self->reading_->partitions[PartitionIdOf(tps[i])].hasCursor = true;
    }
  }

  Reading* const reading_;
  const bool hasGroup_;
  int64_t next_[Partitions];  // -1: the next message begins an ownership
  bool mustHaveCursor_[Partitions];
  bool isCommitting_ = false;
  std::atomic<bool> stop_ = false;
  TestConsumer consumer_;
  std::thread thread_;
};

class ListenerModel : public ListenerTest {
 protected:
  void Misbehave() {
    const std::string prefix = standin::PartitionPrefix("t", random_() % Partitions, 1);
    const std::string key = standin::MessageKey(prefix, random_() % 2 ? 0 : random_() % 200);
    const int server = random_() % StreamWorld::Servers;
    const auto oneOf = [this](std::initializer_list<int> all) {
      return all.begin()[random_() % all.size()];
    };
    switch (random_() % 10) {
      case 0:
        return UnlessRefused([&] { tables_.Split(fid_, key); });
      case 1:
        return UnlessRefused([&] { tables_.Merge(fid_, key); });
      case 2:
        return tables_.Move(fid_, random_() % 4 ? key : "");
      case 3:
        cluster_.KillServer(server);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return cluster_.ReviveServer(server);
      case 4:
        return cluster_.server(server).Inject(
            Streams, oneOf({MessageFetchProc, ListenerHeartbeatProc, ListenerSubscriptionProc}),
            {.loseReply = true, .hangUp = true});
      case 5:
        return cluster_.server(server).Inject(Tables, oneOf({ScanProc, JsonUpdateAndGetProc}),
                                              {.loseReply = true, .hangUp = true});
      case 6:
        return Inject(Tables, oneOf({GetProc, ScanProc, JsonUpdateAndGetProc}), {.status = ENOSYS});
      case 7:  // a fetch arrives when its connection is gone
        cluster_.server(server).Inject(Streams, MessageFetchProc, {.delayMillis = 30});
        return cluster_.server(server).Inject(Streams, MessageFetchProc, {.drop = true});
      case 8:
        return HangForAWhile(server);
      default:
        return Inject(Streams, oneOf({ListenerSubscrUpdateAckProc, MessageFetchProc}),
                      {.status = ENOSYS});
    }
  }

  // The server answers late, whatever it is asked for: by up to 2.4 seconds on the library's clock.
  void HangForAWhile(int server) {
    const int millis = 20 + random_() % 100;
    for (const int program : {int{FileServerProgramId}, Tables, Streams}) {
      for (int procedure = 1; procedure < 200; ++procedure) {
        cluster_.server(server).Inject(program, procedure, {.times = 3, .delayMillis = millis});
      }
    }
  }

  void ChangeTheGroup() {
    standin::StreamGroups& groups = streams_.groups();
    if (!cutOff_.empty()) return groups.CutOff(std::exchange(cutOff_, {}), false);
    const auto member = std::next(members_.begin(), random_() % members_.size());
    switch (random_() % 4) {
      case 0:
        if (members_.size() < MostMembers) AddMember();
        return;
      case 1:
        if (members_.size() == 1) AddMember();
        members_.erase(member);
        return;
      case 2:
        return member->Resubscribe(topic_);
      default:
        groups.CutOff(cutOff_ = member->name_, true);
        return groups.Expire(cutOff_);
    }
  }
  void AddMember() {
    ++joined_;
    members_.emplace_back(&group_, topic_, "g", "member" + std::to_string(joined_),
                          joined_ % 2 ? "0" : "");
  }

  void Produce(TestProducer* producer) {
    for (int i = 0; i < Batch; ++i) {
      std::string value = std::to_string(sent_.size());
      value.append(random_() % 100 ? random_() % 50 : random_() % 70'000, 'v');
      sent_.push_back(&producer->Send(topic_, random_() % Partitions, value));
      refused_ += sent_.back()->refusal != 0;
    }
  }

  // Waits until the records of at most `rounds` rounds are still to come.
  void KeepUp(Reading* reading, size_t rounds) {
    EXPECT_TRUE(Eventually([&] {
      std::lock_guard<std::mutex> hold(reading->mtx);
      size_t delivered = 0;
      for (const Progress& partition : reading->partitions) delivered += partition.delivered.size();
      return HasFailure() || delivered + rounds * 2 * Batch + refused_ >= sent_.size();
    })) << "a reader has fallen silent";
  }

  void ExpectAllToCome(Reading* reading, const char* who) {
    for (int p = 0; p < Partitions; ++p) {
      const std::vector<standin::StreamMessage> stored = streams_.Read(fid_, "t", p);
      ASSERT_TRUE(Eventually([&] {
        std::lock_guard<std::mutex> hold(reading->mtx);
        return HasFailure() || reading->partitions[p].delivered.size() >= stored.size();
      })) << who
          << " has fallen silent on partition " << p;
    }
    std::lock_guard<std::mutex> hold(reading->mtx);
    for (const Sent* sent : sent_) {
      if (sent->err) continue;
      ASSERT_EQ(sent->value, reading->partitions[sent->partition].delivered.at(sent->offset))
          << who;
    }
  }

  std::mt19937 random_{standin::SoakSeed()};
  Reading group_, alone_;
  std::list<Reader> members_;
  int joined_ = 0;
  std::string cutOff_;
  std::vector<const Sent*> sent_;
  size_t refused_ = 0;
};

TEST_F(ListenerModel, SkipsNothingAndNeverFallsSilent) {
  AddTopic(Partitions, {.splitKeys = {standin::PartitionPrefix("t", 2, 1),
                                      standin::PartitionPrefix("t", 4, 1)}});
  // A member that ends, and whose last request is lost, counts as gone after this time.
  streams_.groups().SetSilenceLimit(1000);
  TestProducer quick({{"streams.buffer.max.time.ms", "1"}});
  TestProducer slow({{"streams.buffer.max.time.ms", "200"}});
  const Reader alone(&alone_, topic_, "", "alone", "");
  AddMember();
  AddMember();
  for (standin::Soak soak(60, standin::Soak::Grows); !HasFailure() && soak.Next();) {
    Produce(&quick);
    Misbehave();
    Produce(&slow);
    if (random_() % 4 == 0) ChangeTheGroup();
    // Faults are to meet readers at work, not readers that are still waiting for the end of the
    // last ones.
    KeepUp(&alone_, 2);
    if (cutOff_.empty()) KeepUp(&group_, 6);
  }
  streams_.groups().CutOff(cutOff_, false);
  EXPECT_EQ(0, quick.Flush() + slow.Flush());
  ExpectAllToCome(&alone_, "the consumer without a group");
  ExpectAllToCome(&group_, "the group");
  members_.clear();
}

}  // namespace
}  // namespace vorl::fs
