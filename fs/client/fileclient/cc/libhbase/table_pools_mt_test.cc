// Tests that need thread pools of their own. So each runs in a process of its own.

#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/paths/clients.h"
#include "fs/client/fileclient/cc/paths/init.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/common/host/unsent_data.h"
#include "fs/common/host/user_database.h"
#include "fs/common/trace/trace.h"

using vorl::fs::ApiCommonUserInfo;
using vorl::fs::ClusterClient;

#define BIND_USER \
  "_ZN4vorl2fs22apiCommonSetThreadUserEPNS0_13ClusterClientEPNS0_17ApiCommonUserInfoE"
int BindUser(ClusterClient*, ApiCommonUserInfo*) asm("__real_" BIND_USER);
int BindUserUnlessRefused(ClusterClient*, ApiCommonUserInfo*) asm("__wrap_" BIND_USER);

static std::atomic<bool> refusesUsers;
static std::atomic<ClusterClient*> refusingCluster;  // refuses users even if refusesUsers is false
static std::atomic<bool> bindsUnknownUser;           // binds a user who has no credentials
int BindUserUnlessRefused(ClusterClient* client, ApiCommonUserInfo* user) {
  if (bindsUnknownUser) {
    constexpr uid_t Unknown = 4'000'000'000;
    ClusterClient::SetThreadLocalUserInfo(Unknown, nullptr, 0, -1, nullptr, 0, 0);
    return 0;
  }
  return refusesUsers || client == refusingCluster ? -EACCES : BindUser(client, user);
}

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

void WithSettings(const char* settings, const std::function<void(TableServers&)>& test) {
  InNewProcess([&] {
    TableServers servers;
    const TestInstallRoot& root = World::Get().safe.installRoot();
    root.Write("conf/dbclient.conf", settings);
    test(servers);
  });
}

void OnPaths(int32_t err, hb_admin_t, const char*, const char*, void* inbox) {
  static_cast<Inbox*>(inbox)->Add({err});
}

void OnDescriptor(int32_t err, hb_admin_t, hb_repl_desc_t, void* inbox) {
  static_cast<Inbox*>(inbox)->Add({err});
}

void OnReplicas(int32_t err, hb_admin_t, const char*, void* iterator, bool, void* inbox) {
  Inbox::Answer answer = {err};
  if (!err) hb_repl_next_desc(iterator, &answer.handle);
  static_cast<Inbox*>(inbox)->Add(answer);
}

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

TEST(TablePools, SaysOnceAMinuteWhichBoundRefuses) {
  WithSettings(Small, [](TableServers& servers) {
    servers.MakeTable("/t");
    Caller caller("/t");
    const hb_get_t refused = caller.NewGet("r");
    std::string log;
    {
      const HeldWorkers held;
      for (int i = 0; i < 4; ++i) caller.SendGet(caller.NewGet("r"));
      testing::internal::CaptureStderr();
      for (const int millis : {0, 59'000, 1'000}) {
        World::Get().clock.Advance(millis);
        caller.SendGet(refused);
        hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", OnPaths, &caller.inbox_);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(caller.inbox_.TakeAtOnce(), ENOBUFS);
      }
      GT.load()->Flush();
      log = testing::internal::GetCapturedStderr();
    }
    for (int i = 0; i < 4; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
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
    EXPECT_EQ(caller.Get("r"), "");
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

// A table with two tablets, the second of which begins at "m". The server of one tablet hangs, that
// of the other tablet works.
struct HalfHung {
  explicit HalfHung(TableServers* servers, int hungTablet = 0) : servers_(*servers) {
    fid_ = servers->MakeTable("/half", {"m"});
    while (ServerOf(fid_, 0) == ServerOf(fid_, 1)) servers->tables_.Move(fid_, "z");
    hung_ = &servers->cluster_.server(ServerOf(fid_, hungTablet));
    for (const int procedure : {GetProc, PutProc, ScanProc}) {
      hung_->Inject(DBServerProgramId, procedure,
                    {.times = 100'000, .delayMillis = standin::Fault::Long});
    }
  }
  ~HalfHung() { Heal(); }
  void Heal() {
    servers_.Heal();
    servers_.EndDelays();
  }
  void MakeHealthy(const char* path) {
    const FidMsg fid = servers_.MakeTable(path);
    while (ServerOf(fid, 0) == ServerOf(fid_, 0)) servers_.tables_.Move(fid, "r");
  }
  void HangPutsOnly() {
    hung_->Heal();
    hung_->EndDelays();
    hung_->Inject(DBServerProgramId, PutProc,
                  {.times = 100'000, .delayMillis = standin::Fault::Long});
  }
  // Makes a table on the server that has the first tablet.
  const char* MakeNeighbour(const char* path) {
    const FidMsg fid = servers_.MakeTable(path);
    while (ServerOf(fid, 0) != ServerOf(fid_, 0)) servers_.tables_.Move(fid, "r");
    return path;
  }
  int ServerOf(const FidMsg& table, int tablet) {
    const uint32_t cid = servers_.tables_.Tablets(table)[tablet].fid().cid();
    int server = 0;
    while (!servers_.cluster_.IsMaster(cid, server)) ++server;
    return server;
  }

  TableServers& servers_;
  FidMsg fid_;
  standin::Node* hung_;
};

TEST(TablePools, GetsOfAHungServerHoldNoOthersUp) {
  for (const bool tabletsAreKnown : {false, true}) {
    WithSettings("", [&](TableServers& servers) {
      HalfHung half(&servers);
      Caller caller("/half");
      Inbox hung;
      if (tabletsAreKnown) caller.Get("z");
      {
        const HeldWorkers held;
        for (int i = 0; i < 100; ++i) {
          hb_get_send(caller.client_, caller.NewGet("a" + std::to_string(i)), Inbox::OnRow, &hung);
          caller.SendGet(caller.NewGet("z" + std::to_string(i)));
        }
      }
      for (int i = 0; i < 100; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
      EXPECT_EQ(hung.size(), 0u);
      half.Heal();
      for (int i = 0; i < 100; ++i) EXPECT_EQ(hung.Take().err, 0);
    });
  }
}

TEST(TablePools, WhatWaitsForAHungServerFillsItsTablesQueueOnly) {
  WithSettings("fs.vorl.pool.queue.max_size=50\n", [](TableServers& servers) {
    HalfHung half(&servers);
    half.MakeHealthy("/t");
    Caller caller("/half"), other("/t");
    EXPECT_EQ(other.Get("r"), "");
    Inbox hung;
    int sent = 0;
    // Sends one get after the other, so that each keeps a worker busy.
    for (; sent < 10; ++sent) {
      hb_get_send(caller.client_, caller.NewGet("a"), Inbox::OnRow, &hung);
      ASSERT_TRUE(half.hung_->WaitForDelayed(sent + 1));
    }
    other.SendGet(other.NewGet("r"));
    usleep(10'000);
    EXPECT_EQ(other.inbox_.size(), 0u);
    World::Get().clock.Advance(WorkerPool::OverdueMillis);
    EXPECT_EQ(other.inbox_.Take().err, 0);

    for (; hung.size() == 0 && sent < 1000; ++sent) {
      hb_get_send(caller.client_, caller.NewGet("a"), Inbox::OnRow, &hung);
      EXPECT_TRUE(Eventually([] { return !VorlThreadPool::Normal().HasQueued(); }));
    }
    EXPECT_EQ(sent, 10 + 50 + 1);
    EXPECT_EQ(hung.Take().err, ENOBUFS);
    EXPECT_EQ(other.Get("r"), "");
    EXPECT_EQ(other.Apply(other.NewPut("r", "v")), "");
    half.Heal();
    for (int i = 0; i < 60; ++i) EXPECT_EQ(hung.Take().err, 0);
    EXPECT_EQ(caller.Get("a"), "");
  });
}

// The buffered rows of a tablet can't be sent, because its server hangs. So puts wait for room in
// the buffers, and scans wait for the rows in the rest of their range. All else must go on.
TEST(TablePools, WhoWaitsForATablesRowsHoldsNoOthersUp) {
  for (const bool byScans : {false, true}) {
    WithSettings("", [&](TableServers& servers) {
      constexpr int Waiting = 30;
      HalfHung half(&servers, /*hungTablet=*/1);
      Caller caller("/half");
      EXPECT_EQ(caller.Get("a"), "");
      Inbox waiting;
      hb_mutation_send(caller.client_, caller.NewPut("z", "v"), Inbox::OnRow, &waiting);
      HeldWorkers();
      caller.inside().flushInodes();
      ASSERT_TRUE(half.hung_->WaitForDelayed(1));
      if (!byScans) PUT_BUFFER_MEMORY_THRESHOLD = 1;
      std::vector<hb_scanner_t> scanners;
      for (int i = 0; i < Waiting; ++i) {
        if (byScans) {
          scanners.push_back(caller.NewScanner());
          hb_scanner_next(scanners.back(), Inbox::OnBatch, &waiting);
        } else {
          hb_mutation_send(caller.client_, caller.NewPut("a", "v"), Inbox::OnRow, &waiting);
        }
        usleep(100);  // so that many workers begin
      }
      caller.SendGet(caller.NewGet("b"));
      usleep(10'000);
      World::Get().clock.Advance(WorkerPool::OverdueMillis);
      EXPECT_EQ(caller.inbox_.Take().err, 0);
      EXPECT_EQ(caller.Get("b"), "");
      if (byScans) {
        const hb_scanner_t healthy = caller.NewScanner();
        hb_scanner_set_end_row(healthy, caller.Keep("m"), 1);
        EXPECT_EQ(caller.Scan(healthy), "");
      }
      EXPECT_EQ(waiting.size(), 0u);

      half.Heal();
      caller.SendFlush();
      EXPECT_EQ(caller.inbox_.Take().err, 0);
      for (int i = 0; i <= Waiting; ++i) EXPECT_EQ(waiting.Take().err, 0);
      for (const hb_scanner_t scanner : scanners) EXPECT_EQ(caller.EndScanner(scanner), 0);
    });
  }
}

// The server hangs for puts only. They wait in the writer pool's queue or, if they have the same
// key, behind each other. Puts to other servers must go on, and reads from the same server, too.
TEST(TablePools, PutsWithoutRoomAtTheirServerHoldOnlyPutsThereUp) {
  for (const bool haveOneKey : {false, true}) {
    WithSettings("", [&](TableServers& servers) {
      constexpr int Waiting = 4 * WriteQueue::SoftLimit;  // more than all workers take at once
      HalfHung half(&servers);
      half.HangPutsOnly();
      Caller caller("/half"), reader(half.MakeNeighbour("/readable"));
      for (const char* key : {"a", "z"}) EXPECT_EQ(caller.Get(key), "");
      EXPECT_EQ(reader.Get("r"), "");
      Inbox waiting;
      for (int i = 0; i < Waiting; ++i) {
        const std::string key = haveOneKey ? "a" : "a" + std::to_string(i);
        hb_mutation_send(caller.client_, caller.NewPut(key, "v", /*bufferable=*/false),
                         Inbox::OnRow, &waiting);
      }
      caller.Send(caller.NewPut("z", "v", /*bufferable=*/false));
      reader.SendGet(reader.NewGet("r"));
      // Lets so much time pass that all items which still wait are overdue.
      for (int i = 0; i < 100 && caller.inbox_.size() + reader.inbox_.size() < 2; ++i) {
        World::Get().clock.Advance(WorkerPool::OverdueMillis / 10);
        usleep(10'000);
      }
      EXPECT_EQ(caller.inbox_.Take().err, 0);
      EXPECT_EQ(reader.inbox_.Take().err, 0);
      EXPECT_EQ(waiting.size(), 0u);
      half.Heal();
      for (int i = 0; i < Waiting; ++i) EXPECT_EQ(waiting.Take().err, 0);
    });
  }
}

// A get or scan waits until the rows that were put before it are sent. Here their server hangs, but
// for puts only: other reads from it must go on.
TEST(TablePools, WhoWaitsForRowsBeforeItsOwnHoldsNoOthersUp) {
  for (const std::string what : {"gets", "scans"}) {
    WithSettings("", [&](TableServers& servers) {
      SCOPED_TRACE(what);
      constexpr int Waiting = 30;
      HalfHung half(&servers);
      half.HangPutsOnly();
      Caller caller("/half"), reader(half.MakeNeighbour("/readable"));
      for (const char* key : {"a", "z"}) EXPECT_EQ(caller.Get(key), "");
      EXPECT_EQ(reader.Get("r"), "");
      Inbox waiting;
      hb_mutation_send(caller.client_, caller.NewPut("a", "v", /*bufferable=*/false), Inbox::OnRow,
                       &waiting);
      ASSERT_TRUE(half.hung_->WaitForDelayed(1));
      std::vector<hb_scanner_t> scanners;
      for (int i = 0; i < Waiting; ++i) {
        if (what == "gets") {
          hb_get_send(caller.client_, caller.NewGet("a"), Inbox::OnRow, &waiting);
        } else {
          scanners.push_back(caller.NewScanner());
          hb_scanner_next(scanners.back(), Inbox::OnBatch, &waiting);
        }
        usleep(100);  // so that many workers begin
      }
      for (const char* key : {"r", "s"}) {
        reader.SendGet(reader.NewGet(key));
        // Lets so much time pass that all items which still wait are overdue.
        for (int i = 0; i < 100 && reader.inbox_.size() == 0; ++i) {
          World::Get().clock.Advance(WorkerPool::OverdueMillis / 10);
          usleep(10'000);
        }
        EXPECT_EQ(reader.inbox_.size(), 1u);
        if (reader.inbox_.size()) reader.inbox_.Take();
      }
      EXPECT_EQ(waiting.size(), 0u);
      half.Heal();
      for (int i = 0; i <= Waiting; ++i) EXPECT_EQ(waiting.Take().err, 0);
      for (const hb_scanner_t scanner : scanners) EXPECT_EQ(caller.EndScanner(scanner), 0);
    });
  }
}

TEST(TablePools, AFlushWaitsForNobody) {
  WithSettings("", [](TableServers& servers) {
    HalfHung half(&servers);
    half.MakeHealthy("/t");
    Caller caller("/half");
    hb_client_t other;
    hb_client_create(caller.connection_, &other);
    hb_mutation_send(other, caller.NewPut("a", "v"), Inbox::OnRow, &caller.inbox_);
    HeldWorkers();
    caller.table_ = "/t";
    for (const bool isQueued : {false, true}) {
      Inbox mine;
      hb_mutation_send(caller.client_, caller.NewPut("r", "v"), Inbox::OnRow, &mine);
      if (!isQueued) HeldWorkers();
      hb_client_flush(caller.client_, Inbox::OnEnd, &mine);
      for (int i = 0; i < 2; ++i) EXPECT_EQ(mine.Take().err, 0);
    }
    EXPECT_EQ(caller.inbox_.size(), 0u);
    half.Heal();
    EXPECT_EQ(caller.inbox_.Take().err, 0);
    hb_client_destroy(other, Inbox::OnEnd, &caller.inbox_);
    EXPECT_EQ(caller.inbox_.Take().err, 0);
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
    for (const int some : {0, 4, 7}) {                    // the two pools need 10 and 2 threads
      hb_connection_t connection;
      hb_client_t client;
      numThreadsLeft = some;
      EXPECT_EQ(hb_connection_create("DEFAULT", nullptr, &connection), EAGAIN);
      EXPECT_EQ(hb_client_create(connection, &client), EAGAIN);
      EXPECT_EQ(hb_connection_destroy(connection), 0);
    }
    numThreadsLeft = 1;  // enough, for 11 of the 12 run by now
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

// Makes every kind of call that sends a request.
void DoAllThatAsks(Caller& caller, const std::string& dir) {
  const std::string source = "/vorl/safe" + dir + "/t", replica = "/vorl/safe" + dir + "/u",
                    next = "/vorl/safe" + dir + "/v", own = dir + "/own";
  const hb_admin_t admin = caller.admin_;
  hb_columndesc family;
  hb_coldesc_create(caller.Keep("f"), 1, &family);
  EXPECT_EQ(hb_admin_table_create(admin, nullptr, own.c_str(), nullptr, 0), 0);
  EXPECT_EQ(hb_admin_table_add_column_family(admin, nullptr, own.c_str(), family), 0);
  EXPECT_EQ(hb_admin_table_delete(admin, nullptr, own.c_str()), 0);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, own.c_str()), ENOENT);
  EXPECT_EQ(hb_admin_table_disable(admin, nullptr, (dir + "/w").c_str()), 0);
  hb_coldesc_destroy(family);

  hb_repl_desc_t desc;
  hb_create_repl_desc(&desc);
  hb_repl_desc_set_src(desc, source.c_str());
  hb_repl_desc_set_replica(desc, replica.c_str());
  hb_repl_desc_set_newreplica(desc, next.c_str());
  hb_repl_desc_add_column(desc, "f", 1);
  for (const auto send : {hb_admin_repl_add_replica, hb_admin_repl_edit_replica}) {
    send(admin, desc, OnDescriptor, &caller.inbox_);
    EXPECT_EQ(caller.inbox_.Take().err, 0);
  }
  hb_repl_desc_destroy(desc);
  hb_admin_repl_list_replica(admin, source.c_str(), true, OnReplicas, &caller.inbox_);
  desc = caller.inbox_.Take().handle;
  World::Get().clock.Advance(11'000);  // so that the source's schema must be fetched again
  hb_repl_column_t* columns;
  size_t count;
  EXPECT_EQ(hb_repl_get_column_list(desc, &columns, &count), 0);
  hb_repl_desc_destroy(desc);

  caller.table_ = dir + "/rows";
  EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");
  EXPECT_EQ(caller.Scan(caller.NewScanner()), "r f:q=v");
  caller.Apply(caller.NewIncrement("n"));
  caller.SendGet(caller.NewGet("r"));
  const hb_result_t result = caller.inbox_.Take().results.at(0);
  const hb_cell_t* cell;
  EXPECT_EQ(hb_result_get_cell(result, caller.Keep("h"), 1, caller.Keep("q"), 1, &cell), ENOENT);
  hb_result_destroy(result);
}

TEST(TablePools, EachRequestIsMadeForItsConnectionsUser) {
  WithSettings("fs.vorl.pool.threads=1\n", [](TableServers&) {
    TableServers servers(World::Get().safe);
    const std::string hosts = "127.0.0.1:" + std::to_string(servers.cluster_.rada().port());
    Caller first("", hosts.c_str(), "daemon"), second("", hosts.c_str(), "nobody"),
        process("", hosts.c_str());
    const auto threads = std::make_shared<currentUserInfo>(currentUserInfo{4711, {4711}, 0, 0, ""});
    const std::pair<Caller*, const char*> turns[] = {
        {&first, "daemon"}, {&second, "nobody"}, {&process, nullptr}, {&first, "daemon"}};
    for (const auto& turn : turns) {
      const std::string dir = "/d" + std::to_string(&turn - turns);
      servers.cluster_.files().MakeDir(dir, {.mode = 0777});
      for (const char* name : {"/t", "/u", "/v", "/w", "/rows"}) {
        servers.MakeTable(dir + name);
        servers.cluster_.files().Change(dir + name, {.mode = 0777});
      }
      CredentialsMsg creds;
      ASSERT_EQ(first.clusterClient_->AddCredentials(&creds, turn.second), 0);
      size_t before[TableServers::Count], seen = 0;
      for (int i = 0; i < TableServers::Count; ++i) {
        before[i] = servers.cluster_.server(i).Log().size();
      }
      {
        const ThreadIdentity somebodyElse(threads);
        DoAllThatAsks(*turn.first, dir);
        EXPECT_EQ(ThreadIdentity::Peek(), threads.get());
      }
      for (int i = 0; i < TableServers::Count; ++i) {
        const std::vector<standin::Request> log = servers.cluster_.server(i).Log();
        for (const standin::Request& request : std::span(log).subspan(before[i])) {
          if (request.program != DBServerProgramId && request.program != FileServerProgramId) {
            continue;
          }
          // Skips requests by which other connections check where their tables' paths lead.
          if (request.procedure == PathWalkPlusProc &&
              request.message.find(dir.substr(1)) == std::string::npos) {
            continue;
          }
          ++seen;
          EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
              << dir << ": " << request.program << "." << request.procedure;
        }
      }
      EXPECT_GT(seen, 20u);
    }

    const auto asWhom = [](int32_t, hb_client_t, hb_get_t, hb_result_t, void* inbox) {
      static_cast<Inbox*>(inbox)->Add({ThreadIdentity::Peek() != nullptr});
    };
    hb_get_send(first.client_, first.NewGet("none"), asWhom, &first.inbox_);
    EXPECT_EQ(first.inbox_.Take().err, 0);
  });
}

TEST(TablePools, AConnectionsUserIsWhoeverHasTheNameByNow) {
  WithSettings("", [](TableServers&) {
    TableServers servers(World::Get().safe);
    standin::Cluster& cluster = servers.cluster_;
    Ticket service;
    service.mutable_usercreds()->set_uid(getuid() + 1);
    cluster.installRoot().Write(standin::Cluster::TicketFile,
                                cluster.TicketFileLine(cluster.MakeTicket(service)));
    servers.MakeTable("/t");
    servers.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(cluster.rada().port());
    // Sends a get, and answers the "uid gid" in its request.
    const auto askedAs = [&](Caller& caller) {
      static int asked = 0;
      const std::string key = "r" + std::to_string(++asked);
      EXPECT_EQ(caller.Get(key), "");
      for (int i = 0; i < TableServers::Count; ++i) {
        for (const standin::Request& call : cluster.server(i).Log()) {
          GetRequest request;
          if (call.program != DBServerProgramId || call.procedure != GetProc) continue;
          request.ParseFromString(call.message);
          if (request.SerializeAsString().find(key) == std::string::npos) continue;
          return std::to_string(request.creds().uid()) + " " +
                 std::to_string(request.creds().gids(0));
        }
      }
      return std::string("nobody");
    };
    Caller own("/t", hosts.c_str(), GetUserName(getuid()).c_str());
    EXPECT_EQ(askedAs(own), std::to_string(getuid()) + " " + std::to_string(getgid()))
        << "not the ticket's user";

    resolveUserAtServer = true;
    cluster.location().AddUser({"alice", 4001, {1}, "grant"});
    Caller alice("/t", hosts.c_str(), "alice");
    EXPECT_EQ(askedAs(alice), "4001 1") << "this host doesn't know her";
    cluster.location().AddUser({"alice", 4001, {2}, "grant"});
    World::Get().clock.Advance(uidCacheTimeoutMillis);
    EXPECT_TRUE(Eventually([&] { return askedAs(alice) == "4001 2"; }));
  });
}

TEST(TablePools, AFamilysNameIsAskedForAsTheUser) {
  WithSettings("", [](TableServers&) {
    TableServers servers(World::Get().safe);
    servers.tables_.PutCell(servers.MakeTable("/t"), "r", "f", "q", "v");
    servers.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(servers.cluster_.rada().port());
    Caller caller("/t", hosts.c_str(), "nobody");
    EXPECT_EQ(caller.Get("r"), "r f:q=v");
    const int calls = servers.Calls(ColumnFamilyScanProc);
    servers.Forge<ScanResponse>(ScanProc,
                                [](auto* r) { r->mutable_rows(0)->mutable_values(0)->set_id(9); });
    EXPECT_EQ(caller.Scan(caller.NewScanner()), "error 12");
    EXPECT_GT(servers.Calls(ColumnFamilyScanProc), calls);

    servers.Forge<TableReplicaListResponse>(
        TableReplicaListProc, [](auto* r) { r->add_replicas()->add_qualifiers()->set_family(9); });
    hb_admin_repl_list_replica(caller.admin_, "/vorl/safe/t", false, OnReplicas, &caller.inbox_);
    hb_repl_column_t* columns;
    size_t count;
    EXPECT_EQ(hb_repl_get_column_list(caller.inbox_.Take().handle, &columns, &count),
              HB_ERROR_NO_SUCH_COLUMN);

    CredentialsMsg creds;
    ASSERT_EQ(caller.clusterClient_->AddCredentials(&creds, "nobody"), 0);
    for (int i = 0; i < TableServers::Count; ++i) {
      for (const standin::Request& request : servers.cluster_.server(i).Log()) {
        if (request.program != DBServerProgramId) continue;
        EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
            << request.procedure;
      }
    }
  });
}

TEST(TablePools, EachClusterHasItsOwnSayOnTheUser) {
  WithSettings("", [](TableServers& servers) {
    TableServers two(World::Get().two);
    servers.MakeTable("/t");
    two.MakeTable("/t");
    Caller caller("/t");
    refusingCluster = connectCluster("two");
    hb_admin_repl_add_upstream(caller.admin_, "/t", "/vorl/two/t", OnPaths, &caller.inbox_);
    EXPECT_EQ(caller.inbox_.Take().err, EACCES);
    EXPECT_EQ(two.Calls(ColumnFamilyScanProc) + two.Calls(TableUpstreamAddProc), 0);
  });
}

// The process may act for other users on the secure cluster, but not on the plain one.
TEST(TablePools, AUserIsNotTheProcessInAnotherCluster) {
  WithSettings("", [](TableServers&) {
    TableServers two(World::Get().two);
    two.MakeTable("/t");
    two.cluster_.files().Change("/t", {.mode = 0777});
    const std::string hosts = "127.0.0.1:" + std::to_string(World::Get().safe.rada().port());
    Caller caller("", hosts.c_str(), "daemon");
    hb_admin_repl_list_replica(caller.admin_, "/vorl/two/t", false, OnReplicas, &caller.inbox_);
    caller.inbox_.Take();
    CredentialsMsg creds;
    ASSERT_EQ(caller.clusterClient_->AddCredentials(&creds, "daemon"), 0);
    int seen = 0;
    for (int i = 0; i < TableServers::Count; ++i) {
      for (const standin::Request& request : two.cluster_.server(i).Log()) {
        if (request.program != DBServerProgramId) continue;
        ++seen;
        EXPECT_NE(request.message.find(creds.SerializeAsString()), std::string::npos)
            << request.procedure;
      }
    }
    EXPECT_GT(seen, 0);
  });
}

TEST(TablePools, NothingIsSentForAUserWhoIsRefused) {
  WithSettings("", [](TableServers& servers) {
    const FidMsg fid = servers.MakeTable("/t");
    // So many rows that the scanner fetches ahead.
    for (int i = 0; i < 100; ++i) {
      servers.tables_.PutCell(fid, std::to_string(100 + i), "f", "q", std::string(20'000, 'v'));
    }
    Caller caller("/t");
    const hb_scanner_t scanner = caller.NewScanner();
    for (int i = 0; i < 5; ++i) Consume(caller.Next(scanner));
    {
      const HeldWorkers held;
      caller.SendGet(caller.NewGet("r"));
      caller.Send(caller.NewPut("r", "v"));
      hb_admin_repl_pause_replica(caller.admin_, "/t", "/u", OnPaths, &caller.inbox_);
      refusesUsers = true;
    }
    for (int i = 0; i < 3; ++i) EXPECT_EQ(caller.inbox_.Take().err, EACCES);
    EXPECT_EQ(caller.Get("r"), "error 13");
    EXPECT_EQ(caller.Next(caller.NewScanner()).err, EACCES);
    EXPECT_EQ(hb_admin_table_delete(caller.admin_, nullptr, "/t"), EACCES);
    EXPECT_EQ(caller.Next(scanner).err, EACCES);
    EXPECT_EQ(servers.Calls(GetProc) + servers.Calls(PutProc) + servers.Calls(TableReplicaEditProc),
              0);

    caller.EndConnection();
    EXPECT_EQ(caller.OpenCount(fid), 1) << "for the scanner";
    refusesUsers = false;
    EXPECT_NE(Consume(caller.Next(scanner)).find("f:q=v"), std::string::npos);
    refusesUsers = true;
    EXPECT_EQ(caller.EndScanner(scanner), EACCES);
    EXPECT_EQ(caller.OpenCount(fid), 0);
  });
}

TEST(TablePools, AScannerNeedsCredentials) {
  WithSettings("", [](TableServers& servers) {
    servers.tables_.PutCell(servers.MakeTable("/t"), "r", "f", "q", "v");
    Caller caller("/t");
    EXPECT_EQ(caller.Get("r"), "r f:q=v");
    const hb_scanner_t scanner = caller.NewScanner();
    bindsUnknownUser = true;
    EXPECT_EQ(caller.Next(scanner).err, HB_ERROR_NO_SCANNER);
    bindsUnknownUser = false;
    EXPECT_EQ(caller.Scan(scanner), "r f:q=v");
  });
}

}  // namespace
}  // namespace vorl::fs
