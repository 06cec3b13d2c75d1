// The thread pools behind the C functions for tables: their start, settings and queue, and what a
// forked child is told.

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <filesystem>
#include <latch>
#include <thread>

#include "fs/client/fileclient/cc/libhbase/open_puts.h"
#include "fs/client/fileclient/cc/libhbase/table_pools_testing.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/common/host/background_thread.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/stats.h"
#include "fs/common/trace/trace.h"

using ThreadStarter = int(pthread_t*, const pthread_attr_t*, void* (*)(void*), void*);
ThreadStarter StartThread asm("__real_pthread_create");
ThreadStarter StartThreadIfAnyIsLeft asm("__wrap_pthread_create");

static std::atomic<int> numThreadsLeft = INT_MAX;  // how many more threads can be started
int StartThreadIfAnyIsLeft(pthread_t* thread, const pthread_attr_t* attributes,
                           void* (*start)(void*), void* argument) {
  if (numThreadsLeft-- > 0) return StartThread(thread, attributes, start, argument);
  numThreadsLeft = 0;
  return EAGAIN;
}

namespace vorl::fs {
namespace {

constexpr char Small[] = "fs.vorl.pool.threads=2\nfs.vorl.pool.queue.max_size=4\n";

TEST(TablePools, AFullQueueRefusesSendsButNoEnd) {
  WithSettings(Small, [](TableServers& servers) {
    const FidMsg fid = servers.MakeTable("/t");
    Caller caller("/t");
    const hb_get_t get = caller.NewGet("r");
    const hb_put_t put = caller.NewPut("r", "v");
    const hb_scanner_t scanner = caller.NewScanner(), unwanted = caller.NewScanner();
    Inbox queued;
    {
      const HeldWorkers held;
      for (int i = 0; i < 4; ++i)
        hb_get_send(caller.client_, caller.NewGet("r"), Inbox::OnRow, &queued);
      for (int i = 0; i < 5; ++i) {
        caller.SendGet(get);
        EXPECT_EQ(caller.inbox_.TakeAtOnce(), ENOBUFS);
      }
      caller.Send(put);
      hb_scanner_next(scanner, Inbox::OnBatch, &caller.inbox_);
      hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", OnPaths, &caller.inbox_);
      for (int i = 0; i < 3; ++i) EXPECT_EQ(caller.inbox_.TakeAtOnce(), ENOBUFS);
      caller.SendFlush();
      EXPECT_EQ(caller.inbox_.TakeAtOnce(), 0) << "what was refused isn't counted";
      hb_scanner_destroy(unwanted, Inbox::OnEnd, &caller.inbox_);
      EXPECT_EQ(caller.inbox_.TakeAtOnce(), 0);
      hb_admin_destroy(std::exchange(caller.admin_, nullptr), Inbox::OnEnd, &queued);
      EXPECT_EQ(clientStats().client.thrpoolsize, 5u);
    }
    for (int i = 0; i < 5; ++i) EXPECT_EQ(queued.Take().err, 0);
    EXPECT_EQ(caller.Apply(put), "");
    EXPECT_EQ(caller.Read(get), "r f:q=v");
    EXPECT_EQ(hb_scanner_set_start_row(scanner, caller.Keep("s"), 1), 0);
    EXPECT_EQ(caller.Scan(scanner), "");
    for (int i = 0; i < 5; ++i) EXPECT_EQ(caller.Scan(caller.NewScanner()), "r f:q=v");
    caller.EndConnection();
    EXPECT_EQ(caller.OpenCount(fid), 0);
  });
}

// Sends an operation again as often as it is refused.
struct SentAgain {
  template <class... Arguments>
  static void Answer(int32_t err, Arguments... arguments) {
    void* const extra = std::get<sizeof...(arguments) - 1>(std::tuple(arguments...));
    auto* const self = static_cast<SentAgain*>(extra);
    if (err != ENOBUFS) {
      ++self->answers;
    } else if (++self->refusals < 3) {
      self->send(self);
    }
  }

  std::function<void(void* self)> send;
  int refusals = 0;
  std::atomic<int> answers{0};
};

// The program's own threads pause before that, but no worker does: it has to make the room.
TEST(TablePools, WhatWasRefusedMayBeSentAgainAtOnce) {
  WithSettings(Small, [](TableServers& servers) {
    servers.MakeTable("/t");
    for (const bool onWorker : {false, true}) {
      Caller caller("/t");
      const hb_get_t get = caller.NewGet("r");
      const hb_put_t put = caller.NewPut("r", "v");
      const hb_scanner_t scanner = caller.NewScanner();
      constexpr auto answer = [](auto... arguments) { SentAgain::Answer(arguments...); };
      SentAgain sends[] = {
          {[&](void* self) { hb_get_send(caller.client_, get, answer, self); }},
          {[&](void* self) { hb_mutation_send(caller.client_, put, answer, self); }},
          {[&](void* self) { hb_scanner_next(scanner, answer, self); }},
          {[&](void* self) {
            hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", answer, self);
          }},
      };
      std::latch allAreSent(1);
      std::function<void()> sendAll = [&] {
        for (int i = 0; i < 4; ++i) caller.SendGet(caller.NewGet("r"));
        World::Get().clock.TakeSleeps();
        for (SentAgain& each : sends) {
          each.send(&each);
          EXPECT_EQ(each.refusals, 1);
        }
        const std::vector<uint64_t> sleeps = World::Get().clock.TakeSleeps();
        EXPECT_EQ(std::count(sleeps.begin(), sleeps.end(), 1u), onWorker ? 0 : 4);
        EXPECT_EQ(clientStats().client.thrpoolsize, 8u);
        allAreSent.count_down();
      };
      {
        const HeldWorkers held(onWorker ? 1 : 2);
        const auto run = [](int32_t, hb_client_t, void*, hb_result_t, void* work) {
          (*static_cast<std::function<void()>*>(work))();
        };
        onWorker ? (void)hb_get_send(caller.client_, caller.NewGet("r"), run, &sendAll) : sendAll();
        allAreSent.wait();
        caller.SendFlush();
      }
      for (int i = 0; i < 5; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
      EXPECT_EQ(sends[1].answers, 1) << "the flush has waited for the put";
      for (SentAgain& each : sends) EXPECT_TRUE(Eventually([&] { return each.answers == 1; }));
      EXPECT_EQ(caller.EndScanner(scanner), 0);
    }
  });
}

// If a scan's end entered the full queue, a program that begins scans and gives them up could fill
// its memory.
TEST(TablePools, AScanThatIsRefusedEndsAtOnce) {
  WithSettings(Small, [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    {
      const HeldWorkers held;
      for (int i = 0; i < 4; ++i) caller.SendGet(caller.NewGet("r"));
      const auto giveUp = [](int32_t err, hb_scanner_t scanner, hb_result_t*, size_t, void* inbox) {
        EXPECT_EQ(err, ENOBUFS);
        hb_scanner_destroy(scanner, Inbox::OnEnd, inbox);
      };
      hb_scanner_next(caller.NewScanner(), giveUp, &caller.inbox_);
      EXPECT_EQ(caller.inbox_.TakeAtOnce(), 0);
    }
    for (int i = 0; i < 4; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
  });
}

TEST(TablePools, SaysOnceAMinuteWhichBoundRefuses) {
  WithSettings(Small, [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    const hb_get_t refused = caller.NewGet("r");
    testing::internal::CaptureStderr();
    for (const int millis : {0, 59'000, 1'000}) {
      World::Get().clock.Advance(millis);
      {
        const HeldWorkers held;
        for (int i = 0; i < 4; ++i) caller.SendGet(caller.NewGet("r"));
        caller.SendGet(refused);
        hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", OnPaths, &caller.inbox_);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(caller.inbox_.TakeAtOnce(), ENOBUFS);
      }
      for (int i = 0; i < 4; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
    }
    GT.load()->Flush();
    const std::string log = testing::internal::GetCapturedStderr();
    for (const char* bound : {"table /t are refused with 105: 4 ", "105: 4 wait for a thread"}) {
      int lines = 0;
      for (size_t at = 0; (at = log.find(bound, at)) != std::string::npos; ++at) ++lines;
      EXPECT_EQ(lines, 2) << bound << " in:\n" << log;
    }
  });
}

TEST(TablePools, AMutationIsUnsentFromItsSendOn) {
  WithSettings("", [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    {
      const HeldWorkers held;
      caller.Send(caller.NewIncrement("n"));
      EXPECT_EQ(UnsentData::NumHolders(UnsentData::Tables), 1);
    }
    EXPECT_EQ(caller.inbox_.Take().err, 0);
    EXPECT_EQ(UnsentData::NumHolders(UnsentData::Tables), 0);
  });
}

TEST(TablePools, WhatWasRefusedHoldsNoTable) {
  WithSettings(Small, [](TableServers& servers) {
    servers.MakeTable("/t");
    const FidMsg fid = servers.MakeTable("/u");
    Caller filler("/t"), caller("/u");
    {
      const HeldWorkers held;
      for (int i = 0; i < 4; ++i) filler.SendGet(filler.NewGet("r"));
      for (int i = 0; i < 5; ++i) {
        caller.Send(caller.NewPut("r", "v"));
        EXPECT_EQ(caller.inbox_.TakeAtOnce(), ENOBUFS);
      }
      EXPECT_EQ(caller.Next(caller.NewScanner()).err, ENOBUFS);
    }
    for (int i = 0; i < 4; ++i) filler.inbox_.Take();
    {
      const HeldWorkers held;
      caller.Send(caller.NewPut("s", "v", /*bufferable=*/false));
      caller.SendGet(caller.NewGet("r"));  // doesn't wait for the refused puts of its row
    }
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Consume(caller.inbox_.Take()), "");
    caller.EndConnection();
    EXPECT_EQ(caller.OpenCount(fid), 0);
  });
}

TEST(TablePools, RetriesNeverWaitForRoom) {
  WithSettings(Small, [](TableServers& servers) {
    constexpr int Puts = 20;
    servers.MakeTable("/t");
    Caller caller("/t");
    for (int i = 0; i < Puts; ++i) {
      caller.Send(caller.NewPut("k" + std::to_string(i), "v"));
      HeldWorkers();
    }
    servers.cluster_.files().Remove("/t");
    const FidMsg fid = servers.MakeTable("/t");
    {
      const HeldWorkers held;
      for (int i = 0; i < 2; ++i) {
        caller.SendGet(caller.NewGet("r"));
        caller.Send(caller.NewIncrement("n"));
      }
      caller.SendFlush();
      caller.inside().flushInodes();
      EXPECT_TRUE(Eventually([] { return clientStats().client.thrpoolsize == Puts + 4; }));
    }
    for (int i = 0; i < Puts + 5; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
    EXPECT_EQ(servers.tables_.Keys(fid).size(), Puts + 1u);
  });
}

// A worker that leaves items in the queue must wake another worker: the item that it has taken may
// wait for one of those that are left.
TEST(TablePools, AWorkerThatLeavesSomethingWakesAnother) {
  WithSettings("fs.vorl.pool.threads=2\nfs.vorl.pool.batch.size=1\n", [](TableServers&) {
    struct Meeting {
      std::atomic<int> came{0}, left{0};
      std::atomic<bool> givenUp{false};
    };
    struct Guest final : ClientAsyncHandle {
      explicit Guest(Meeting* meeting) : at(*meeting) {}
      void doWork() override {
        for (++at.came; at.came < 2 && !at.givenUp;) usleep(10);
        ++at.left;
      }
      Meeting& at;
    };
    const Caller caller("");
    for (int i = 0; i < 100; ++i) {
      Meeting meeting;
      Guest one(&meeting), other(&meeting);
      for (Guest* guest : {&one, &other}) VorlThreadPool::EnqueueHandle(guest, false);
      const bool met = Eventually([&] { return meeting.left == 2; });
      meeting.givenUp = true;
      while (meeting.left < 2) usleep(100);
      ASSERT_TRUE(met) << "round " << i;
    }
  });
}

// Scans have workers of their own, which may be faster than the one that has the put.
TEST(TablePools, AScanFindsWhatWasPutRightBeforeIt) {
  WithSettings("", [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    const hb_scanner_t scanner = caller.NewScanner();
    Inbox scanned;
    {
      const HeldWorkers held;
      caller.Send(caller.NewPut("r", "v"));
      hb_scanner_next(scanner, Inbox::OnBatch, &scanned);
    }
    EXPECT_EQ(Consume(scanned.Take()), "r f:q=v");
    EXPECT_EQ(Consume(caller.inbox_.Take()), "");
    EXPECT_EQ(caller.EndScanner(scanner), 0);
  });
}

// The only worker has taken the put, but is still busy with what it has taken before.
TEST(TablePools, AScanFindsAPutOfAWorkersBatch) {
  WithSettings("fs.vorl.pool.threads=1\n", [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    EXPECT_EQ(caller.Get("r"), "");
    const hb_scanner_t scanner = caller.NewScanner();
    servers.Inject(IncrementProc, {.delayMillis = standin::Fault::Long});
    {
      const HeldWorkers held;
      caller.Send(caller.NewIncrement("n"));
      caller.Send(caller.NewPut("r", "v", /*bufferable=*/false));
    }
    ASSERT_TRUE(Eventually([&] { return servers.Calls(IncrementProc) == 1; }));
    Inbox scanned;
    hb_scanner_next(scanner, Inbox::OnBatch, &scanned);
    usleep(20'000);
    EXPECT_EQ(scanned.size(), 0u);
    servers.EndDelays();
    EXPECT_NE(Consume(scanned.Take()).find("r f:q=v"), std::string::npos);
    for (int i = 0; i < 2; ++i) Consume(caller.inbox_.Take());
    EXPECT_EQ(caller.EndScanner(scanner), 0);
  });
}

// The only worker must not read before it has run the rest of its batch. Meanwhile the gets wait
// for a worker, so they share a request.
TEST(TablePools, GetsWithOtherOperationsBetweenThemShareACall) {
  WithSettings("fs.vorl.pool.threads=1\n", [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    EXPECT_EQ(caller.Get("r"), "");  // looks up the tablet
    const hb_scanner_t scanner = caller.NewScanner();
    const int calls = servers.Calls(GetProc);
    {
      const HeldWorkers held;
      for (int i = 0; i < 3; ++i) {
        caller.SendGet(caller.NewGet("r"));
        if (i == 0) caller.Send(caller.NewIncrement("n"));
        if (i == 1) hb_scanner_next(scanner, Inbox::OnBatch, &caller.inbox_);
      }
    }
    EXPECT_EQ(Consume(caller.inbox_.Take()).substr(0, 5), "n f:n") << "the increment comes first";
    for (int i = 0; i < 4; ++i) {
      const Inbox::Answer answer = caller.inbox_.Take();
      EXPECT_EQ(answer.err, 0);
      Consume(answer);
    }
    EXPECT_EQ(servers.Calls(GetProc) - calls, 1);
    EXPECT_EQ(caller.EndScanner(scanner), 0);
  });
}

// Counts the pauses of the program's threads, which end only when the test says so.
class EndlessPauses : public ManualClock {
 public:
  void SleepFor(uint64_t millis) override {
    if (IsThreadOfLibrary()) return ManualClock::SleepFor(millis);
    ++pauses_;
    end_.wait();
  }

  std::atomic<int> pauses_ = 0;
  std::latch end_{1};
};

TEST(TablePools, APutWaitsWhileTooManyCallbacksAreDue) {
  WithSettings("", [](TableServers& servers) {
    struct Callback final : ClientAsyncHandle {
      void doWork() override { end->wait(); }
      std::latch* end;
    };
    EndlessPauses& clock = *new EndlessPauses;
    clock.Advance(World::Get().clock.SteadyMillis());
    servers.MakeTable("/t");
    Caller caller("/t");
    const hb_put_t put = caller.NewPut("r", "v"), other = caller.NewPut("s", "v");
    EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");

    // The pool's threads may still use these when the test ends, which also ends the process.
    static std::latch end(1);
    static std::vector<Callback> due(OpenPuts::MostDue + 1000);
    for (Callback& callback : due) {
      callback.end = &end;
      VorlThreadPool::EnqueueHighPriHandle(&callback);
    }
    caller.Send(put);
    EXPECT_EQ(clock.pauses_, 0) << "the first put has called back";
    std::thread sender([&] { caller.Send(other); });
    EXPECT_TRUE(Eventually([&] { return clock.pauses_ == 1; }));
    caller.Send(caller.NewIncrement("n"));
    EXPECT_EQ(Consume(caller.inbox_.Take()).substr(0, 5), "n f:n") << "an increment doesn't wait";

    VorlThreadPool::Puts().NoteCalledBack();
    clock.end_.count_down();
    sender.join();
    end.count_down();
    caller.SendFlush();
    for (int i = 0; i < 3; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
  });
}

TEST(TablePools, NoClientWaitsForAllCallbacksOfAnother) {
  WithSettings("fs.vorl.highpri.pool.threads=1\n", [](TableServers& servers) {
    struct Gate final : ClientAsyncHandle {
      void doWork() override { open.wait(); }
      std::latch open{1};
    };
    servers.MakeTable("/t");
    Caller loader("/t"), caller("/t");
    static Gate gate;
    VorlThreadPool::EnqueueHighPriHandle(&gate);
    static std::atomic<uint64_t> called = 0, calledBefore = UINT64_MAX;
    // The caller's worker may need a moment until the caller can be called back.
    const auto count = [](int32_t, hb_client_t, hb_mutation_t, hb_result_t, void*) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      ++called;
    };
    const auto look = [](int32_t, hb_client_t, hb_mutation_t, hb_result_t, void*) {
      calledBefore = called++;
    };
    for (int i = 0; i < 100; ++i) {
      hb_mutation_send(loader.client_, loader.NewPut(std::to_string(i), "v", false), count,
                       nullptr);
    }
    const auto areDue = [](uint64_t count) {
      return Eventually([&] { return called + clientStats().client.highprithrpoolsize == count; });
    };
    EXPECT_TRUE(areDue(100));
    hb_mutation_send(caller.client_, caller.NewPut("r", "v", false), look, nullptr);
    EXPECT_TRUE(areDue(101));
    gate.open.count_down();
    EXPECT_TRUE(Eventually([] { return called == 101; }));
    EXPECT_LT(calledBefore, 50u);
  });
}

TEST(TablePools, TheTableReleasedLongestAgoIsClosed) {
  WithSettings("fs.vorl.pool.queue.max_size=2\n", [](TableServers& servers) {
    const FidMsg a = servers.MakeTable("/a"), b = servers.MakeTable("/b"),
                 c = servers.MakeTable("/c");
    Caller caller("");
    for (const char* table : {"/a", "/b", "/a", "/c"}) {
      caller.table_ = table;
      EXPECT_EQ(caller.Get("r"), "");
    }
    HeldWorkers();
    EXPECT_EQ(caller.OpenCount(a), 1);
    EXPECT_EQ(caller.OpenCount(b), 0);
    EXPECT_EQ(caller.OpenCount(c), 1);
  });
}

TEST(TablePools, SettingsBelowOneStillWork) {
  WithSettings(
      "fs.vorl.pool.threads=0\nfs.vorl.highpri.pool.threads=-1\nfs.vorl.pool.batch.size=0\n"
      "fs.vorl.pool.queue.max_size=0\n",
      [](TableServers& servers) {
        const FidMsg fid = servers.MakeTable("/t");
        Caller caller("/t");
        EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");
        {
          const HeldWorkers held(10);
          for (int i = 0; i < 3; ++i) caller.SendGet(caller.NewGet("r"));
        }
        for (int i = 0; i < 3; ++i) EXPECT_EQ(Consume(caller.inbox_.Take()), "r f:q=v");
        EXPECT_EQ(servers.Calls(GetProc), 3);
        EXPECT_EQ(caller.OpenCount(fid), 1);
      });
}

TEST(TablePools, AConnectionFailsForItsReason) {
  WithSettings("", [](TableServers&) {
    const TestInstallRoot& root = World::Get().safe.installRoot();
    hb_connection_t connection = &connection;
    std::filesystem::remove(root.path() + "/conf/dbclient.conf");
    EXPECT_EQ(hb_connection_create(nullptr, nullptr, &connection), 1);
    EXPECT_EQ(std::exchange(connection, &connection), nullptr);
    root.Write("conf/dbclient.conf", "");
    EXPECT_EQ(hb_connection_create_as_user(nullptr, nullptr, "no such one", &connection), EINVAL);
    EXPECT_EQ(connection, nullptr);
  });
}

TEST(TablePools, AStartThatLacksThreadsIsTriedAgain) {
  WithSettings("", [](TableServers& servers) {
    servers.MakeTable("/t");
    ASSERT_NE(connectVoduZOCluster("default"), nullptr);  // starts the cluster client's own threads
    for (const int some : {0, 4, 7}) {                    // the pools need 10, 1 and 2 threads
      hb_connection_t connection;
      hb_client_t client;
      numThreadsLeft = some;
      EXPECT_EQ(hb_connection_create("DEFAULT", nullptr, &connection), EAGAIN);
      EXPECT_EQ(hb_client_create(connection, &client), EAGAIN);
      EXPECT_EQ(hb_connection_destroy(connection), 0);
    }
    numThreadsLeft = 2;  // enough, for 11 of the 13 run by now
    Caller caller("/t");
    EXPECT_EQ(caller.Get("r"), "");
  });
}

TEST(TablePools, AForkedChildIsToldThatItHasNoWorkers) {
  WithSettings("", [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    const hb_get_t get = caller.NewGet("r");
    const hb_put_t buffered = caller.NewPut("r", "v"), put = caller.NewPut("s", "v");
    const hb_scanner_t scanner = caller.NewScanner();
    caller.Send(buffered);
    HeldWorkers();
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);
      int told = 0;
      const auto count = [](int32_t err, auto... rest) {
        *static_cast<int*>(std::get<sizeof...(rest) - 1>(std::tuple(rest...))) += err == ENOTCONN;
      };
      hb_get_send(caller.client_, get, count, &told);
      hb_mutation_send(caller.client_, put, count, &told);
      hb_scanner_next(scanner, count, &told);
      hb_scanner_destroy(scanner, count, &told);
      hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", count, &told);
      hb_client_flush(caller.client_, count, &told);
      hb_client_destroy(caller.client_, count, &told);
      hb_admin_destroy(caller.admin_, count, &told);
      _exit(told + hb_connection_destroy(caller.connection_));
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 8);
    caller.SendFlush();
    EXPECT_EQ(caller.inbox_.Take().handle, buffered);
    EXPECT_EQ(caller.inbox_.Take().err, 0);
  });
}

}  // namespace
}  // namespace vorl::fs
