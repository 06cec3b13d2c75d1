// Calls of the C functions for tables while a server hangs. Calls that don't need it must go on.

#include <unistd.h>

#include <climits>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/libhbase/table_pools_testing.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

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

// A server may need long for the next rows of a scan, and still answer all else at once.
TEST(TablePools, LongScansHoldNoGetsAndPutsUp) {
  WithSettings("", [](TableServers& servers) {
    const FidMsg fid = servers.MakeTable("/t");
    for (int i = 100; i < 200; ++i) {
      servers.tables_.PutCell(fid, std::to_string(i), "f", "q", std::string(10'000, 'v'));
    }
    Caller caller("/t");
    std::vector<hb_scanner_t> scanners;
    for (int i = 0; i < 20; ++i) {
      scanners.push_back(caller.NewScanner());
      for (int reply = 0; reply < 4; ++reply) Consume(caller.Next(scanners.back()));
    }
    // Scans fetch their fifth reply ahead, and later ones, too.
    ASSERT_TRUE(Eventually([&] { return servers.Calls(ScanProc) == 5 * 20; }));
    servers.Inject(ScanProc, {.times = INT_MAX, .delayMillis = standin::Fault::Long});
    for (const hb_scanner_t scanner : scanners) Consume(caller.Next(scanner));
    Inbox scanned;
    for (const hb_scanner_t scanner : scanners) hb_scanner_next(scanner, Inbox::OnBatch, &scanned);
    EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");
    EXPECT_EQ(caller.Get("r"), "r f:q=v");
    EXPECT_EQ(scanned.size(), 0u);
    servers.Heal();
    servers.EndDelays();
    for (size_t i = 0; i < scanners.size(); ++i) Consume(scanned.Take());
    for (const hb_scanner_t scanner : scanners) caller.EndScanner(scanner);
  });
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

// Sends ten gets that wait for the hung server, each to a worker of its own, and lets so much time
// pass that they are overdue. Their answers will come to `waiting`.
void MakeOverdue(const HalfHung& half, Caller* caller, const std::vector<std::string>& keys,
                 Inbox* waiting) {
  CachedTable table;
  ASSERT_EQ(caller->inside().getVorlTableInode("/half", &table), 0);
  for (int i = 0; i < 10; ++i) {
    hb_get_send(caller->client_, caller->NewGet(keys[i % keys.size()]), Inbox::OnRow, waiting);
    EXPECT_TRUE(Eventually([&] { return table->numWaiting == 0; }));
  }
  ASSERT_TRUE(half.hung_->WaitForDelayed(10));
  caller->SendGet(caller->NewGet("z"));
  usleep(10'000);
  World::Get().clock.Advance(WorkerPool::OverdueMillis);
  EXPECT_EQ(caller->inbox_.Take().err, 0);
}

// Otherwise a busy program's gets would stay slow after a single slow moment.
TEST(TablePools, GetsThatWaitForASlowServerShareRequests) {
  WithSettings("fs.vorl.pool.batch.size=50\n", [](TableServers& servers) {
    constexpr int Waiting = 190;  // the last request has room for more
    HalfHung half(&servers);
    Caller caller("/half");
    EXPECT_EQ(caller.Get("z"), "");
    Inbox hung;
    for (int round = 0; round < 2; ++round) {
      half.hung_->Inject(DBServerProgramId, GetProc,
                         {.times = 100'000, .delayMillis = standin::Fault::Long});
      MakeOverdue(half, &caller, {"a"}, &hung);
      for (int i = 0; i < Waiting; ++i) {
        caller.SendGet(caller.NewGet("a" + std::to_string(i)));
        EXPECT_TRUE(Eventually([] { return !VorlThreadPool::Normal().HasQueued(); }));
      }
      HeldWorkers();
      const int before = half.hung_->Calls(DBServerProgramId, GetProc);
      half.Heal();
      for (int i = 0; i < 10; ++i) EXPECT_EQ(hung.Take().err, 0);
      for (int i = 0; i < Waiting; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
      const int requests = half.hung_->Calls(DBServerProgramId, GetProc) - before;
      EXPECT_GE(requests, Waiting / 50);
      EXPECT_LE(requests, Waiting / 50 * 2);
    }
  });
}

// Two gets wait for a slow server. Then one request to it hangs, no matter which.
TEST(TablePools, OnlyGetsOfOneTabletAndUserShareARequestToASlowServer) {
  const struct {
    const char* what;
    const char* key;
    bool isOtherUser;
    bool share;
  } cases[] = {
      {"the same tablet", "b", false, true},
      {"another tablet", "d", false, false},
      {"another user", "b", true, false},
  };
  for (const auto& c : cases) {
    WithSettings("", [&](TableServers& servers) {
      SCOPED_TRACE(c.what);
      HalfHung half(&servers);
      servers.tables_.Split(half.fid_, "c");
      while (half.ServerOf(half.fid_, 1) != half.ServerOf(half.fid_, 0)) {
        servers.tables_.Move(half.fid_, "d");
      }
      servers.cluster_.files().Change("/half", {.mode = 0777});
      Caller caller("/half"), another("/half", nullptr, "daemon");
      EXPECT_EQ(caller.Get("z"), "");
      Inbox hung, answers;
      MakeOverdue(half, &caller, {"a", "d"}, &hung);
      Caller& second = c.isOtherUser ? another : caller;
      for (const auto& [sender, key] : {std::pair(&caller, "a"), {&second, c.key}}) {
        hb_get_send(sender->client_, sender->NewGet(key), Inbox::OnRow, &answers);
        HeldWorkers();
      }

      half.hung_->Heal();
      half.hung_->Inject(DBServerProgramId, GetProc, {.delayMillis = standin::Fault::Long});
      half.hung_->EndDelays();
      for (int i = 0; i < 10; ++i) EXPECT_EQ(hung.Take().err, 0);
      ASSERT_TRUE(half.hung_->WaitForDelayed(1));
      if (c.share) {
        usleep(10'000);
        EXPECT_EQ(answers.size(), 0u);
      } else {
        EXPECT_TRUE(Eventually([&] { return answers.size() == 1; }));
      }
      half.Heal();
      for (int i = 0; i < 2; ++i) EXPECT_EQ(answers.Take().err, 0);
    });
  }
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

// The server is well, but takes no rows of one tablet for the time being.
TEST(TablePools, PutsToABusyTabletHoldNoOthersUp) {
  WithSettings("", [](TableServers& servers) {
    constexpr int Waiting = 30;  // more than the writer pool has threads
    Clock::Set(nullptr);         // so that the threads really sleep between two tries
    const FidMsg busy = servers.MakeTable("/busy");
    servers.MakeTable("/other");
    Caller caller("/busy"), other("/other");
    servers.tables_.Inject(busy, {.status = EAGAIN, .times = INT_MAX});
    Inbox waiting;
    for (int i = 0; i < Waiting; ++i) {
      hb_mutation_send(caller.client_,
                       caller.NewPut("a" + std::to_string(i), "v", /*bufferable=*/false),
                       Inbox::OnRow, &waiting);
      usleep(1000);  // so that many buffers are sent
    }
    // Each of them has been refused a few times.
    EXPECT_TRUE(Eventually([&] {
      int calls = 0;
      for (int i = 0; i < 3; ++i)
        calls += servers.cluster_.server(i).Calls(DBServerProgramId, PutProc);
      return calls >= 4 * Waiting;
    }));
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(other.Apply(other.NewPut("r", "v", /*bufferable=*/false)), "");
    }
    EXPECT_EQ(waiting.size(), 0u);
    servers.tables_.Heal(busy);
    for (int i = 0; i < Waiting; ++i) EXPECT_EQ(waiting.Take().err, 0);
  });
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

// The server stores no rows, but answers gets. Here three gets come together.
TEST(TablePools, AGetWaitsForPutsOfItsOwnRowOnly) {
  for (const bool isBuffered : {false, true}) {
    WithSettings("", [&](TableServers& servers) {
      HalfHung half(&servers);
      half.HangPutsOnly();
      Caller caller("/half");
      EXPECT_EQ(caller.Get("a"), "");
      Inbox waiting;
      hb_mutation_send(caller.client_, caller.NewPut("a", "v", isBuffered), Inbox::OnRow, &waiting);
      HeldWorkers();
      {
        const HeldWorkers held;
        hb_get_send(caller.client_, caller.NewGet("a"), Inbox::OnRow, &waiting);
        for (const char* key : {"b", "c"}) caller.SendGet(caller.NewGet(key));
      }
      for (int i = 0; i < 2; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
      EXPECT_EQ(waiting.size(), 0u);
      half.Heal();
      // The answer to the put is an empty text. It may come before or after that to the get.
      EXPECT_EQ(Consume(waiting.Take()) + Consume(waiting.Take()), "a f:q=v");
    });
  }
}

// The gets share a request, which fails. Meanwhile the client learns that their tablet was split.
// The server of its second half hangs.
TEST(TablePools, GetsThatTryAgainWaitForTheirOwnTabletOnly) {
  WithSettings("", [](TableServers& servers) {
    constexpr int Pairs = 8;
    HalfHung half(&servers, /*hungTablet=*/1);
    Caller caller("/half");
    CachedTable table;
    ASSERT_EQ(caller.inside().getVorlTableInode("/half", &table), 0);
    TabletCache& tablets = table->inode->table().tablets();
    standin::Node& healthy = servers.cluster_.server(half.ServerOf(half.fid_, 0));
    healthy.Inject(DBServerProgramId, GetProc,
                   {.delayMillis = standin::Fault::Long, .status = EACCES});
    tablets.AddTabletEntry(std::make_shared<TabletEntry>(
        TabletEntry{servers.tables_.Tablets(half.fid_)[0].fid(), "", ""}));
    Inbox waiting;
    {
      const HeldWorkers held;
      for (int i = 0; i < Pairs; ++i) {
        caller.SendGet(caller.NewGet("a"));
        hb_get_send(caller.client_, caller.NewGet("z"), Inbox::OnRow, &waiting);
      }
    }
    ASSERT_TRUE(healthy.WaitForDelayed(1));
    for (const char* key : {"a", "z"}) {
      TabletEntry tablet;
      ASSERT_EQ(LookupTabletRPC(table->inode, key, &tablet, false), 0);
      tablets.AddTabletEntry(std::make_shared<TabletEntry>(tablet));
    }
    healthy.EndDelays();
    for (int i = 0; i < Pairs; ++i) EXPECT_EQ(caller.inbox_.Take().err, 0);
    EXPECT_EQ(waiting.size(), 0u);
    half.Heal();
    for (int i = 0; i < Pairs; ++i) EXPECT_EQ(waiting.Take().err, 0);
  });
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

}  // namespace
}  // namespace vorl::fs
