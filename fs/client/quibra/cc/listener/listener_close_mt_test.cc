// The end of a consumer, callbacks that call back, and bad arguments; with two writer threads.
#include <gmock/gmock.h>

#include <future>
#include <latch>
#include <list>
#include <stdexcept>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/quibra/cc/api/consumer_calls.h"
#include "fs/client/quibra/cc/listener/listener_testing.h"
#include "fs/client/quibra/cc/producer/producer_testing.h"
#include "fs/client/quibra/cc/producer/quibrasendbuffer.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using testing::ElementsAre;

constexpr int Tables = DBServerProgramId, Streams = QuibraServerProgramId;
const std::string Full(QuibraSendBuffer::FlushSize, 'v');  // is flushed at once

class Closing : public ListenerTest {
 protected:
  Closing() {
    setWriterThreads(2);
    init(nullptr, nullptr, 64);
  }
  // Lets go the answers that the servers are holding back at this moment. A call delayed later
  // needs another round.
  void EndDelays() {
    for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).EndDelays();
  }
  // `done` must live until it has been called.
  using Done = std::function<void(int)>;
  // Commits cursor 1 for partition 0 without waiting. The callback is a plain function pointer and
  // can't capture, so `done` travels as the context pointer. The cursor is static so that its
  // address stays valid after this returns.
  int CommitLater(streams_consumer_t consumer, Done* done) {
    static const int64_t cursor = 1;
    return streams_consumer_commit_async(
        consumer, tp_.list(), &cursor, 1,
        [](streams_topic_partition_t*, int64_t*, uint32_t, int32_t error, void* ctx) {
          (*static_cast<Done*>(ctx))(error);
        },
        done);
  }

  const TestPartition tp_{topic_, 0};
};

// Destroys a hundred consumers at the same time, each with a poll that would wait forever and with
// fetches that get no answer. Nothing may hang, and each poll has to end with EINVAL.
TEST_F(Closing, AHundredAtOnceWhilePollsWaitAndFetchesHang) {
  constexpr int Count = 100;
  AddTopic(2);
  Inject(Streams, MessageFetchProc, {.times = INT32_MAX, .delayMillis = Fault::Long});
  // A list, because the threads below keep references to its elements while it still grows.
  std::list<TestConsumer> consumers;
  std::vector<std::future<int>> polls;
  for (int i = 0; i < Count; ++i) {
    // Mixes the kinds of consumers: odd ones are in group "g", and every third has a buffer of 0.
    // So consumer 0 has no group and no buffer, 1 has the group only, and 3 has both the group and
    // the 0.
    TestConsumer& consumer = consumers.emplace_back(TestConsumer::Settings{
        {"group.id", i % 2 ? "g" : ""}, {"buffer.memory", i % 3 ? "" : "0"}});
    ASSERT_EQ(0, consumer.Assign(topic_, {0, 1}));
    // Perhaps the poll doesn't begin before the consumer is destroyed, so this keeps the handle
    // valid.
    polls.push_back(std::async(std::launch::async, [pin = Pinned(consumer), &consumer]() mutable {
      streams_consumer_record_t* records;
      uint32_t count;
      const int err = streams_consumer_poll(consumer, UINT64_MAX, &records, &count);
      // The future may keep the lambda and its captures until it is destroyed. Without the reset,
      // the pin could hold the consumer for that long.
      pin.reset();
      return err;
    }));
  }
  ASSERT_TRUE(Eventually([&] { return Calls(Streams, MessageFetchProc) >= Count; }));
  // The pool still works.
  std::promise<int> committed;
  // Both `done` and the promise live on the stack. That is enough, as the test waits for the
  // result before it goes on.
  Done done = [&](int err) { committed.set_value(err); };
  ASSERT_EQ(0, CommitLater(consumers.back(), &done));
  EXPECT_EQ(0, committed.get_future().get());

  std::vector<std::future<void>> destroys;
  for (TestConsumer& consumer : consumers) {
    destroys.push_back(std::async(std::launch::async, [&consumer] { consumer.Destroy(); }));
  }
  // The destructor of a future from std::async waits for its thread, so this line is where all the
  // destroys are awaited.
  destroys.clear();
  for (std::future<int>& poll : polls) EXPECT_EQ(EINVAL, poll.get());

  // Consumers that still hang don't keep another one from being deleted.
  const int hanging = ListenerImpl::NumListeners();
  // One more consumer comes and goes, and the number of listeners has to fall back to what it was
  // before.
  TestConsumer().Destroy();
  EXPECT_TRUE(Eventually([&] { return ListenerImpl::NumListeners() <= hanging; }));
}

// Polls two records, destroys the consumer at the end of the inner scope, and only then reads
// them.
TEST_F(Closing, ARecordOutlivesItsConsumer) {
  AddTopic(1);
  Append(0, 2, 3);
  streams_consumer_record_t* records[2];
  {
    TestConsumer consumer;
    ASSERT_EQ(0, consumer.Assign(topic_, {0}));
    // A poll may come back without a record, so each slot is polled until the count isn't 0.
    for (auto& record : records) {
      uint32_t count = 0;
      while (count == 0) ASSERT_EQ(0, streams_consumer_poll(consumer, 1000, &record, &count));
    }
  }
  // Waits until the listener object itself is gone and not just its handle. Otherwise the records
  // could still lean on it, and the test would prove little.
  ASSERT_TRUE(Eventually([] { return ListenerImpl::NumListeners() == 0; }));
  for (int i = 0; i < 2; ++i) {
    const Polled polled(*records[i]);
    EXPECT_EQ(topic_ + " vvv " + std::to_string(i),
              polled.topic + " " + polled.value + " " + polled.Short());
    // Destroyed on a thread other than the one that polled, since a record isn't bound to its
    // thread.
    std::thread([&] { EXPECT_EQ(0, streams_consumer_record_destroy(*records[i])); }).join();
  }
}

// Within a rebalance callback, seeking, committing and asking must work. The calls that change the
// subscription would have to wait for this very callback, so they answer EDEADLK instead.
TEST_F(Closing, RebalanceCallbacksMayCallBack) {
  AddTopic(1);
  Append(0, 5);
  TestConsumer consumer;
  int calls = 0;
  consumer.onAssign = consumer.onRevoke = [&](std::span<streams_topic_partition_t> tps) {
    ++calls;
    EXPECT_EQ(0, streams_consumer_seek(consumer, tps[0], 3));
    EXPECT_EQ(3, consumer.Position(tps[0]));
    // The cursor is 1 in the first callback and 2 in the second, so the check after it can't pass
    // on what the first one left behind.
    EXPECT_EQ(0, consumer.Commit(tps[0], calls));
    EXPECT_EQ(calls, consumer.Committed(tps[0]));
    EXPECT_THAT(consumer.Assignment(), ElementsAre(0));
    // Messages are there to be read, but a poll inside the callback gives none.
    EXPECT_FALSE(consumer.Poll(0));
    EXPECT_EQ(EDEADLK, consumer.Subscribe({topic_}));
    EXPECT_EQ(EDEADLK, consumer.Assign(topic_, {0}));
    EXPECT_EQ(EDEADLK, streams_consumer_unsubscribe(consumer));
  };
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  // Offsets 0 to 4 exist, and the seek made in the callback holds, so reading begins at 3.
  EXPECT_EQ("3", consumer.Next());
  ASSERT_EQ(0, streams_consumer_unsubscribe(consumer));
  // One call for the assignment and one for the revocation.
  EXPECT_EQ(2, calls);
}

// The program has one lock, for its calls and for what its callbacks note.
TEST_F(Closing, OnlyAMembersSubscriptionsDontWaitForARebalanceCallback) {
  AddTopic(1);
  streams_.AddTopic(fid_, "u", 2);
  // Each case has a group, what a second thread does after its unsubscribe, whether that must wait
  // for the callback, and how the events begin. "+1-1+2" means one partition assigned, the same
  // one revoked, then both partitions of "u" assigned.
  const struct {
    const char *group, *then;
    bool waits;
    const char* events;
  } cases[] = {
      {"g", "unsubscribe", false, "+1"}, {"g", "subscribe", false, "+1-1+2"},
      {"g", "assign", true, "+1"},       {"", "unsubscribe", true, "+1-1"},
      {"", "subscribe", true, "+1-1+2"}, {"", "assign", true, "+1-1"},
  };
  for (const auto& [group, then, waits, expected] : cases) {
    SCOPED_TRACE(testing::Message() << "group \"" << group << "\", " << then);
    TestConsumer consumer({{"group.id", group}});
    std::mutex program;
    std::string events;
    std::atomic<int> numInCallbacks = 0;
    const auto note = [&](char sign, auto tps) {
      // Counted before the lock is taken, so the test can see that a callback has come in while it
      // holds the lock itself. A value other than 1 would mean that two callbacks of the consumer
      // overlap.
      EXPECT_EQ(1, ++numInCallbacks);
      std::lock_guard<std::mutex> hold(program);
      events += sign + std::to_string(tps.size());
      --numInCallbacks;
    };
    consumer.onAssign = std::bind_front(note, '+');
    consumer.onRevoke = std::bind_front(note, '-');

    // Held from here until the unlock below, so the first callback stays stuck in `note` while the
    // second thread tries its change.
    std::unique_lock<std::mutex> lock(program);
    auto first = std::async(std::launch::async, [&] { return consumer.Subscribe({topic_}); });
    ASSERT_TRUE(Eventually([&] { return numInCallbacks == 1; }));
    // Only the first letter is captured: 's' subscribes, 'a' assigns, and 'u' is done with the
    // unsubscribe.
    auto change = std::async(std::launch::async, [&, then = *then] {
      const int err = streams_consumer_unsubscribe(consumer);
      return err           ? err
             : then == 's' ? consumer.Subscribe({Topic("u")})
             : then == 'a' ? consumer.Assign(Topic("u"), {0, 1})
                           : 0;
    });
    // Where a wait is expected, 1200 ms without an end count as proof. Otherwise the limit is
    // generous, since wait_for returns as soon as the change is done.
    const auto patience = std::chrono::milliseconds(waits ? 1200 : 10'000);
    EXPECT_EQ(waits, change.wait_for(patience) == std::future_status::timeout);
    lock.unlock();
    EXPECT_EQ(0, change.get());
    EXPECT_EQ(0, first.get());
    // None after an unsubscribe, else the two of "u".
    const size_t partitions = *then == 'u' ? 0 : 2;
    const auto isDone = [&] { return consumer.Assignment().size() == partitions; };
    // After a wait, the new partitions are there. But a member's former partition is revoked in the
    // background, and counts until then.
    EXPECT_LE(waits ? partitions : 0, consumer.Assignment().size());
    // A consumer without a group must be finished by now, while a member gets time for the
    // revocation in the background.
    EXPECT_TRUE(*group ? Eventually(isDone) : isDone());
    consumer.Destroy();
    // Only the beginning is fixed, because the revocation in the background and the destroy may
    // add events, such as a "-1" after "+1".
    EXPECT_THAT(events, testing::StartsWith(expected));
  }
}

// Three rounds, in which the consumer is destroyed in its first assign callback, in its first
// revoke callback, or in neither.
TEST_F(Closing, AnyRebalanceCallbackMayDestroy) {
  AddTopic(1);
  streams_.AddTopic(fid_, "u", 1);
  for (const char* where : {"assign", "revoke", "no"}) {
    TestConsumer consumer;
    std::string events;
    const auto callback = [&](const char* which, auto) {
      events += std::string(which) + " ";
      if (which == std::string(where)) consumer.Destroy();
    };
    consumer.onAssign = std::bind_front(callback, "assign");
    consumer.onRevoke = std::bind_front(callback, "revoke");
    EXPECT_EQ(0, consumer.Subscribe({topic_, Topic("u")}));
    // Leaving out "u" revokes its partition, and that callback destroys the consumer. So the
    // subscribe which caused it finds its consumer gone and answers EINVAL.
    if (*where == 'r') {
      EXPECT_EQ(EINVAL, consumer.Subscribe({topic_}));
    }
    // In the first two rounds the consumer is already destroyed, and a further call must do no
    // harm.
    consumer.Destroy();
    // Each of the two topics gets its own callback. After a destroy no more of them come:
    // destroying in the first assign leaves a single "assign ". In the last round the destroy
    // outside revokes both.
    EXPECT_EQ(*where == 'a'   ? "assign "
              : *where == 'r' ? "assign assign revoke "
                              : "assign assign revoke revoke ",
              events);
  }
}

// A commit callback commits again, both with and without waiting, and then destroys its own
// consumer. The destroy must still see to it that the queued commits get their callbacks.
TEST_F(Closing, ACommitCallbackMayCommitAndDestroy) {
  AddTopic(1);
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  std::vector<int> results;
  std::promise<void> queued, finished;
  Done later = [&](int err) { results.push_back(err); };
  Done first = [&](int err) {
    results.push_back(err);
    // Holds the first callback until the second commit is queued, so that the order of the results
    // is fixed.
    queued.get_future().wait();
    EXPECT_EQ(0, consumer.Commit(tp_, 2));  // the second commit's callback waits for this one
    EXPECT_EQ(0, CommitLater(consumer, &later));
    consumer.Destroy();
    // Marks the return of the destroy. As it comes last in the list, both later callbacks were
    // called before the destroy returned.
    results.push_back(-1);
    finished.set_value();
  };
  ASSERT_EQ(0, CommitLater(consumer, &first));
  ASSERT_EQ(0, CommitLater(consumer, &later));
  queued.set_value();
  finished.get_future().wait();
  ASSERT_TRUE(Eventually([] { return ListenerImpl::NumListeners() == 0; }));
  // The last commit may have been written before the end.
  EXPECT_THAT(results, ElementsAre(0, 0, testing::AnyOf(0, EINVAL), -1));
}

// Counts the calls of callbacks that always throw. An exception must neither stop later callbacks
// nor the work that called them.
TEST_F(Closing, ACallbackThatThrowsHoldsUpNothing) {
  AddTopic(1);
  std::atomic<int> calls = 0;
  const auto fail = [&] {
    ++calls;
    throw std::runtime_error("the disk is full");
  };
  TestProducer producer;
  for (int i = 0; i < 3; ++i) producer.Send(topic_, 0, "v", "", fail);
  EXPECT_EQ(0, producer.Flush());
  // The topic has partition 0 only, so this message is refused, but its callback still comes. It
  // is the fourth after the three above.
  EXPECT_NE(0, producer.Send(topic_, 1, "v", "", fail).refusal);
  EXPECT_EQ(4, calls);

  TestConsumer consumer;
  consumer.onAssign = consumer.onRevoke = [&](auto) { fail(); };
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  // The assign callback has thrown, and yet the partition is there and can be read.
  EXPECT_EQ("0 1 2", consumer.Next(3));
  Done done = [&](int) { fail(); };
  for (int i = 0; i < 2; ++i) ASSERT_EQ(0, CommitLater(consumer, &done));
  // Four from the producer, one from the assignment and two from the commits make 7. The
  // revocation in the destroy is the eighth.
  EXPECT_TRUE(Eventually([&] { return calls == 7; }));
  consumer.Destroy();
  EXPECT_EQ(8, calls);
}

// Three commits are queued while the server holds back the first. A destroy must wait for that
// one, and refuse the other two without sending them.
TEST_F(Closing, DestroyWaitsForTheCommitUnderWayAndRefusesTheRest) {
  AddTopic(1);
  TestConsumer consumer({{"group.id", "g"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  Inject(Tables, JsonUpdateAndGetProc, {.delayMillis = Fault::Long});
  std::vector<int> results;
  Done done = [&](int err) { results.push_back(err); };
  for (int i = 0; i < 3; ++i) ASSERT_EQ(0, CommitLater(consumer, &done));
  // Makes sure that the first commit has reached the server before the destroy begins.
  ASSERT_TRUE(Eventually([&] { return Calls(Tables, JsonUpdateAndGetProc) == 1; }));

  // Keeps the listener object in memory, so that its magic can still be read once the handle is no
  // longer valid.
  const std::shared_ptr<ListenerImpl> pin = Pinned(consumer);
  auto destroy = std::async(std::launch::async, [&] { consumer.Destroy(); });
  // A magic of 0 shows that the destroy has begun. If the delays ended before that, the other two
  // commits might be written as well.
  ASSERT_TRUE(Eventually([&] { return pin->Lock(), pin->magic() == 0; }));
  while (destroy.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) EndDelays();
  EXPECT_THAT(results, ElementsAre(0, EINVAL, EINVAL));
  // Still a single call, so the refused commits never got to the server.
  EXPECT_EQ(1, Calls(Tables, JsonUpdateAndGetProc));
}

TEST_F(Closing, DestroyWaitsForACallbackButForNoServer) {
  AddTopic(1);
  // A short maximum age makes the subscription soon ask the tables again, so that there is a call
  // to delay.
  TestConsumer consumer({{"metadata.max.age.ms", "100"}});
  ASSERT_EQ(0, consumer.Subscribe({topic_}));
  Inject(Tables, GetProc, {.delayMillis = Fault::Long});
  ASSERT_TRUE(Eventually([&] { return AnyDelayed(); }));
  // Must come back although a table call is still without an answer.
  consumer.Destroy();
  Heal();

  TestConsumer slow;
  std::promise<void> entered;
  std::atomic<bool> hasLeft = false;
  slow.onAssign = [&](auto) {
    // Taken while the callback runs and before the main thread may destroy, so the handle is still
    // valid here.
    const std::shared_ptr<ListenerImpl> pin = Pinned(slow);
    entered.set_value();
    Eventually([&] { return pin->magic() == 0; });
    // The destroy has begun by now. The extra time lets one that doesn't wait return early, and
    // then `hasLeft` would still be false.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    hasLeft = true;
  };
  const auto subscribe = std::async(std::launch::async, [&] { slow.Subscribe({topic_}); });
  entered.get_future().wait();
  slow.Destroy();
  EXPECT_TRUE(hasLeft);
}

// A callback of one consumer waits for another callback, in which that consumer is destroyed.
TEST_F(Closing, NoCircleOfCallbacksWaitsForItself) {
  // The party on the far side of the circle: a second consumer, or a producer with little memory,
  // so that sends can run out of room.
  struct Others {
    TestConsumer consumer;
    TestProducer producer{
        {{"buffer.memory", "10240"}, {"streams.parallel.flushers.per.partition", "false"}}};
    std::string topic;
  };
  // Each circle names what the consumer's own callback waits for. The far callback destroys that
  // consumer, and so waits for the first callback in turn.
  const struct {
    const char* what;
    bool isOfProducer;  // the other callback is a producer's
    std::function<int(Others&)> wait;
    int ifLast;  // what `wait` answers if the destroy has begun first
  } circles[] = {
      {"a flush", true, [](Others& others) { return others.producer.Flush(); }, EDEADLK},
      {"sends without room", true,
       [](Others& others) {
         int err = 0;
         for (int i = 0; i < 20; ++i) err |= others.producer.Send(others.topic, 0, Full).refusal;
         return err;
       },
       0},
      {"a destroy", false, [](Others& others) { return others.consumer.Destroy(), 0; }, 0},
      {"an unsubscribe", false,
       [](Others& others) { return streams_consumer_unsubscribe(others.consumer); }, EDEADLK},
  };
  AddTopic(1);
  for (const char* name : {"u", "sent"}) streams_.AddTopic(fid_, name, 1);
  for (const auto& circle : circles) {
    // Either side may close the circle, so each is tried with both orders. With `isLast`, the
    // callback starts its wait after the destroy has had time to begin.
    for (const bool isLast : {false, true}) {
      SCOPED_TRACE(testing::Message() << circle.what << (isLast ? ", last" : ", first"));
      TestConsumer consumer;
      Others others;
      others.topic = Topic("sent");
      // Neither callback goes on until both have been entered, so neither can finish before the
      // circle exists.
      std::latch bothAreCalled(2);
      // -1 means that there is no result yet; the waits above answer 0 or an error code.
      std::atomic<int> revoked = 0, result = -1;
      std::atomic<bool> isDestroyed = false;
      consumer.onRevoke = [&](auto) {
        // Two topics mean two revoke callbacks. Only the first takes part, since the latch has
        // room for just one arrival from here.
        if (++revoked > 1) return;
        bothAreCalled.arrive_and_wait();
        if (isLast) GiveItAChance();
        result = circle.wait(others);
      };
      const auto destroy = [&] {
        bothAreCalled.arrive_and_wait();
        if (!isLast) GiveItAChance();
        consumer.Destroy();
        isDestroyed = true;
      };
      others.consumer.onRevoke = [&](auto) { destroy(); };
      ASSERT_EQ(0, consumer.Subscribe({topic_, Topic("u")}));

      const auto unsubscribe = [](TestConsumer& which) {
        return std::async(std::launch::async, [&which] { streams_consumer_unsubscribe(which); });
      };
      std::future<void> other;
      // A producer's callback starts with a message that is flushed at once, a consumer's with an
      // unsubscribe on a thread of its own.
      if (circle.isOfProducer) {
        others.producer.Send(others.topic, 0, Full, "", destroy);
      } else {
        ASSERT_EQ(0, others.consumer.Subscribe({topic_}));
        other = unsubscribe(others.consumer);
      }
      std::future<void> own = unsubscribe(consumer);
      // Both sides have to come through. A real deadlock would show here as a failed expectation.
      EXPECT_TRUE(Eventually([&] { return isDestroyed && result != -1; }));
      // If the callback waits first, its wait succeeds. If the destroy was first, some waits are
      // given up with EDEADLK, while the sends and the destroy still answer 0.
      EXPECT_EQ(isLast ? circle.ifLast : 0, result);
      own.get();
      others.consumer.Destroy();
      EXPECT_TRUE(AllAreGone());
      EXPECT_EQ(2, revoked) << "what is left of the destroy happens all the same";
    }
  }
}

// Binds another user to the calling thread, and checks that the requests still carry the user of
// the process.
TEST_F(Closing, WorksAsTheProcessWhoeverCalls) {
  AddTopic(1);
  Append(0, 1);
  auto stranger = std::make_shared<currentUserInfo>();
  stranger->userID = 4711;
  stranger->groupIDList = {4711};
  const ThreadIdentity bound(stranger);
  Inject(Streams, MessageFetchProc, {.status = EIO});  // so a scan follows
  TestConsumer consumer({{"group.id", "g"}, {"auto.offset.reset", "latest"}});
  ASSERT_EQ(0, consumer.Assign(topic_, {0}));
  // With "latest", the position after one message is 1. Finding it out takes a request to the
  // stream server, which is checked below.
  ASSERT_EQ(1, consumer.Position(tp_));
  ASSERT_TRUE(Eventually([&] { return Calls(Streams, MessageFetchProc) > 1; }));
  EXPECT_EQ(0, consumer.Commit(tp_, 1));
  const auto check = [](const auto& requests) {
    // Without this, a kind of request that was never sent would pass the loop unnoticed.
    ASSERT_FALSE(requests.empty());
    for (const auto& request : requests) {
      EXPECT_TRUE(request.creds().has_uid());
      EXPECT_EQ(geteuid(), request.creds().uid());
    }
  };
  check(Requests<GetRequest>(Tables, GetProc));
  check(Requests<ScanRequest>(Tables, ScanProc));
  check(Requests<UpdateAndGetRequest>(Tables, JsonUpdateAndGetProc));
  check(Requests<TopicFeedStatRequest>(Streams, TopicFeedStatProc));
  const auto fetches = Requests<MessageFetchRequest>(Streams, MessageFetchProc);
  check(fetches);
  for (const MessageFetchRequest& fetch : fetches) {
    // The requests inside a fetch carry credentials of their own, so they are checked apart from
    // the outer ones.
    if (!fetch.requests().empty()) check(fetch.requests());
  }
  // The caller's own identity must be the same afterwards.
  EXPECT_EQ(4711u, ThreadIdentity::Peek()->userID);
}

// Checks both the error code and the exact text on stderr for each bad call. The end of the test
// then shows that none of them moved the position or wrote a cursor.
TEST_F(Closing, BadArgumentsGetTheirLineAndChangeNothing) {
  AddTopic(1);
  Append(0, 3);
  TestConsumer c;
  ASSERT_EQ(0, c.Assign(topic_, {0}));
  streams_consumer_record_t* records;
  uint32_t n = 0;
  while (n == 0) ASSERT_EQ(0, streams_consumer_poll(c, 1000, &records, &n));
  const streams_consumer_record_t r = records[0];
  const TestPartition any(topic_, -1);
  // Valid pointers to objects of the wrong kind. The library has to tell them apart by what they
  // point at, and not merely refuse null.
  const auto noConsumer = reinterpret_cast<streams_consumer_t>(r);
  const auto noPartition = reinterpret_cast<streams_topic_partition_t>(r);
  const auto noRecord = reinterpret_cast<streams_consumer_record_t>(*tp_.list());
  // The bad entry is in second place, so a check of the first entry alone wouldn't find it.
  const streams_topic_partition_t withNull[] = {tp_, nullptr}, withAny[] = {tp_, any};
  const char* names[] = {"/s:t", nullptr};
  int64_t offsets[] = {2, -1};
  void* bytes;
  streams_consumer_t made;

// Takes the call without its "streams_" prefix. The text must match completely, so an extra line
// in the log fails too. It expands to several statements, so it can't be the body of an if without
// braces.
#define REFUSED(line, call)           \
  testing::internal::CaptureStderr(); \
  EXPECT_EQ(EINVAL, streams_##call);  \
  EXPECT_EQ(line "\n", testing::internal::GetCapturedStderr())

  REFUSED("consumer is NULL", consumer_create(nullptr, nullptr));
  REFUSED("Invalid streams_config_t",
          consumer_create(reinterpret_cast<streams_config_t>(r), &made));
  REFUSED("consumer is NULL", consumer_destroy(nullptr));
  REFUSED("Invalid streams_consumer_t", consumer_destroy(noConsumer));
  REFUSED("consumer handle is NULL", consumer_wakeup(nullptr));
  REFUSED("is_part_of_group is NULL", consumer_is_part_of_consumer_group(c, nullptr));
  // Both the consumer and the array are bad, and the expected line settles that the array is
  // looked at first.
  REFUSED("topic partition array is NULL", consumer_assign_partitions(noConsumer, nullptr, 1));
  REFUSED("topic partition is NULL", consumer_assign_partitions(c, withNull, 2));
  REFUSED("Invalid topic partition id", consumer_assign_partitions(c, withAny, 2));
  REFUSED("topic array is NULL",
          consumer_subscribe_topics(c, nullptr, 1, nullptr, nullptr, nullptr));
  REFUSED("topic name is NULL", consumer_subscribe_topics(c, names, 2, nullptr, nullptr, nullptr));
  REFUSED("NULL input variable", consumer_get_assignment(c, nullptr, &n));
  REFUSED("NULL input variable", consumer_get_subscription(c, nullptr, &n));
  REFUSED("cursor array is NULL", consumer_commit_sync(c, withAny, nullptr, 1));
  REFUSED("Partition id is negative", consumer_commit_sync(c, withAny, offsets, 2));
  // `offsets + 1` points to the -1. The missing callback gets a line as well, so two lines are
  // expected, in this order.
  REFUSED("cursor value is negative\nconsumer commit callback is NULL",
          consumer_commit_async(c, withAny, offsets + 1, 1, nullptr, nullptr));
  // All three arguments are bad here, and the line for the offset is the one that counts.
  REFUSED("offset is negative", consumer_seek(noConsumer, noPartition, -1));
  REFUSED("Invalid streams_topic_partition_t", consumer_seek(c, noPartition, 0));
  REFUSED("Invalid topic partition Id", consumer_seek_to_beginning(c, withAny, 2));
  REFUSED("topic partition is NULL", consumer_seek_to_end(c, withNull, 2));
  REFUSED("The size of an array is negative", consumer_seek_to_end(c, withAny, -1));
  REFUSED("The size of an array is negative", consumer_commit_sync(c, withAny, offsets, -1));
  REFUSED("The size of an array is negative",
          consumer_subscribe_topics(c, names, -1, nullptr, nullptr, nullptr));
  REFUSED("offset is NULL", consumer_committed(c, tp_, nullptr));
  REFUSED("Invalid topic partition Id", consumer_position(c, any, offsets));
  REFUSED("Record array is NULL", consumer_poll(c, 0, nullptr, &n));
  REFUSED("records_size is NULL", consumer_poll(c, 0, &records, nullptr));
  REFUSED("Partition id is negative", consumer_pause(c, withAny, 2));
  REFUSED("consumer record is NULL", consumer_record_destroy(nullptr));
  REFUSED("Invalid streams_consumer_record_t", consumer_record_destroy(noRecord));
  REFUSED("num msg is NULL", consumer_record_get_message_count(r, nullptr));
  REFUSED("error is NULL", consumer_record_get_error(r, nullptr));
  REFUSED("key size is NULL", msg_get_key(r, 0, &bytes, nullptr));
  // The record holds only the message at index 0, so 1 is the first index beyond its end.
  REFUSED("Invalid message index", msg_get_value(r, 1, &bytes, &n));
  REFUSED("Invalid streams_consumer_record_t", msg_get_offset(noRecord, 0, offsets));
  REFUSED("timestamp is NULL", msg_get_timestamp(r, 0, nullptr));
  REFUSED("value is NULL", msg_get_producer(r, 0, nullptr));

  // Starts as a text, so that the null pointer found afterwards must come from the call.
  const char* producer = "";
  EXPECT_EQ(0, streams_msg_get_producer(r, 0, &producer));
  EXPECT_EQ(nullptr, producer);
  EXPECT_EQ(0, streams_consumer_record_destroy(r));
  // With a size of 0, null arrays are no error, and nothing is committed.
  EXPECT_EQ(0, streams_consumer_commit_sync(c, nullptr, nullptr, 0));
  // No cursor exists, so none of the refused commits has written one.
  EXPECT_EQ(-ENOMSG, c.Committed(tp_));
  // Message 0 was in the first record, and reading goes on right after it in spite of the refused
  // seeks and the refused pause.
  EXPECT_EQ("1 2", c.Next(2));
}

}  // namespace
}  // namespace vorl::fs
