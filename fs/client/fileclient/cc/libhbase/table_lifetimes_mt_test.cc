// Flushes and destroys through the C functions for tables: what each waits for, and in which order
// a program may end its handles.

#include <algorithm>
#include <future>
#include <stdexcept>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {
namespace {

using standin::Fault;

using TableCalls = TableCallsTest;

// Flushes.

TEST_F(TableCalls, AFlushWaitsForEarlierMutationsOnly) {
  SendFlush();
  EXPECT_EQ(inbox_.TakeAtOnce(), 0);

  // The row of `later` goes to a table of its own: it must still be buffered when the two flushes
  // before it call back.
  const FidMsg elsewhere = World::Get().one.tables().Create(table_ + "2", {.families = {{"f"}}});
  const hb_put_t later = NewPut("d", "4");
  hb_mutation_set_table(later, CHARS(table_ + "2"));
  HeldWorkers held;
  for (const char* key : {"a", "b", "c"}) Send(NewPut(key, "1"));
  SendFlush();
  SendFlush();
  Send(later);
  held.Release(1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(hb_mutation_destroy(inbox_.Take().handle), 0);
  EXPECT_EQ(inbox_.Take().handle, client_);
  EXPECT_EQ(inbox_.Take().handle, client_);
  EXPECT_EQ(tables_.Keys(fid_).size(), 3u);
  EXPECT_EQ(tables_.Keys(elsewhere).size(), 0u);

  // By now a worker has put `later` into the buffers. The next flush must send it, though the
  // connection's entry for its table has expired.
  const HeldWorkers last(1);
  inside().expireTable((table_ + "2").c_str());
  tables_.Inject(elsewhere, {.status = EACCES});
  SendFlush();
  EXPECT_EQ(inbox_.Take().err, EACCES);
  EXPECT_EQ(inbox_.Take().err, 0);
  hb_mutation_destroy(later);
}

TEST_F(TableCalls, APutThatTheBuffersDontTakeCompletesAtOnce) {
  EXPECT_EQ(Apply(NewMutation(hb_put_create, "no cells")), "");
  CachedTable table;
  inside().getVorlTableInode(table_.c_str(), &table);
  table->inode->table().set_periodic_flush_failed(EACCES);
  EXPECT_EQ(Apply(NewPut("r", "v")), "error 5");
  EXPECT_TRUE(tables_.Keys(fid_).empty());
}

TEST_F(TableCalls, FlushesFireOneAtATimeAndBeforeTheClientsEnd) {
  struct Slow {
    Inbox entered;
    std::promise<void> leave;
  } slow;
  const auto waits = [](int32_t, hb_client_t, void* extra) {
    const std::future<void> leave = static_cast<Slow*>(extra)->leave.get_future();
    static_cast<Slow*>(extra)->entered.Add({});
    leave.wait();
  };
  std::thread flusher([&] { hb_client_flush(client_, waits, &slow); });
  slow.entered.Take();
  const hb_put_t put = NewPut("r", "v");
  Send(put);
  Inbox flushed, ended;
  hb_client_flush(client_, Inbox::OnEnd, &flushed);
  hb_client_destroy(client_, Inbox::OnEnd, &ended);
  hb_client_destroy(client_, Inbox::OnEnd, &ended);
  EXPECT_EQ(ended.TakeAtOnce(), EINVAL);
  hb_mutation_destroy(inbox_.Take().handle);
  usleep(20'000);  // a callback that comes too early would come now
  EXPECT_EQ(flushed.size() + ended.size(), 0u);

  slow.leave.set_value();
  EXPECT_EQ(ended.Take().handle, std::exchange(client_, nullptr));
  EXPECT_EQ(flushed.size(), 1u);
  flushed.Take();
  flusher.join();
}

TEST_F(TableCalls, AClientsEndWaitsForWhatItsCallbacksSend) {
  const auto thenPut = [](int32_t, hb_client_t client, hb_get_t get, hb_result_t, void* caller) {
    hb_get_destroy(get);
    auto* const self = static_cast<Caller*>(caller);
    hb_mutation_send(client, self->NewPut("r", "v"), Inbox::OnRow, &self->inbox_);
  };
  {
    const HeldWorkers held;
    hb_get_send(client_, NewGet("r"), thenPut, static_cast<Caller*>(this));
    hb_client_destroy(client_, Inbox::OnEnd, &inbox_);
  }
  EXPECT_EQ(hb_mutation_destroy(inbox_.Take().handle), 0);
  EXPECT_EQ(inbox_.Take().handle, std::exchange(client_, nullptr));
  EXPECT_EQ(tables_.GetCell(fid_, "r", "f", "q"), "v");
}

// Lifetimes.

TEST_F(TableCalls, WhatIsPendingIsNeitherSentNorDestroyed) {
  const hb_get_t get = NewGet("r");
  const hb_put_t put = NewPut("s", "v", false);
  const hb_scanner_t scanner = NewScanner();
  hb_scanner_set_end_row(scanner, BYTES("a"));
  {
    const HeldWorkers held;
    Inbox second;
    SendGet(get);
    Send(put);
    hb_scanner_next(scanner, Inbox::OnBatch, &inbox_);
    hb_admin_destroy(admin_, Inbox::OnEnd, &inbox_);

    hb_get_send(client_, get, Inbox::OnRow, &second);
    hb_mutation_send(client_, put, Inbox::OnRow, &second);
    hb_scanner_next(scanner, Inbox::OnBatch, &second);
    hb_scanner_destroy(scanner, Inbox::OnEnd, &second);
    EXPECT_EQ(hb_scanner_destroy(scanner, nullptr, nullptr), EINVAL);
    hb_admin_destroy(std::exchange(admin_, nullptr), Inbox::OnEnd, &second);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(second.TakeAtOnce(), EINVAL);
    EXPECT_EQ(hb_get_destroy(get), EINVAL);
    EXPECT_EQ(hb_mutation_destroy(put), EINVAL);
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Consume(inbox_.Take()), "");
  EXPECT_EQ(Read(get), "");
  EXPECT_EQ(Apply(put), "");
  EXPECT_EQ(Scan(scanner), "");
}

TEST_F(TableCalls, AllMayBeDestroyedInAnyOrder) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  tables_.PutCell(fid_, "s", "f", "q", "v");
  std::string order = "acgnrs";
  do {
    SCOPED_TRACE(order);
    Caller caller(table_);
    const hb_get_t get = caller.NewGet("r");
    caller.SendGet(get);
    const Inbox::Answer got = caller.inbox_.Take();
    const hb_scanner_t scanner = caller.NewScanner();
    hb_scanner_set_num_max_rows(scanner, 1);
    const Inbox::Answer scanned = caller.Next(scanner);
    for (const char step : order) {
      if (step == 'a') caller.EndAdmin();
      if (step == 'c') caller.EndClient();
      if (step == 'g') hb_get_destroy(get);
      if (step == 'n') caller.EndConnection();
      if (step == 'r') {
        const hb_cell_t* cell;
        EXPECT_EQ(hb_result_get_cell(got.results.at(0), BYTES("f"), BYTES("q"), &cell), 0);
        EXPECT_EQ(Consume(got) + Consume(scanned), "r f:q=vr f:q=v");
      }
      if (step == 's') {
        EXPECT_EQ(Consume(caller.Next(scanner)), caller.client_ ? "s f:q=v" : "error 22");
        EXPECT_EQ(caller.EndScanner(scanner), 0);
      }
    }
    ASSERT_EQ(OpenCount(fid_), 0);
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(TableCalls, CallbacksMayDestroyEverything) {
  tables_.PutCell(fid_, "r", "f", "q", "v");
  const auto afterScan = [](int32_t, hb_scanner_t scanner, hb_result_t* rows, size_t, void*) {
    hb_result_destroy(rows[0]);
    hb_scanner_destroy(scanner, nullptr, nullptr);
  };
  static const auto afterClient = [](int32_t, hb_client_t, void* extra) {
    auto* const caller = static_cast<Caller*>(extra);
    hb_admin_destroy(std::exchange(caller->admin_, nullptr), nullptr, nullptr);
    caller->EndConnection();
    caller->inbox_.Add({});
  };
  const auto afterGet = [](int32_t, hb_client_t client, hb_get_t get, hb_result_t row,
                           void* extra) {
    hb_get_destroy(get);
    hb_result_destroy(row);
    hb_client_destroy(client, afterClient, extra);
  };
  const hb_scanner_t scanner = NewScanner();
  {
    const HeldWorkers held;
    hb_scanner_next(scanner, afterScan, nullptr);
    hb_get_send(std::exchange(client_, nullptr), NewGet("r"), afterGet, static_cast<Caller*>(this));
  }
  inbox_.Take();
  EXPECT_EQ(OpenCount(fid_), 0);
}

// Passes the answer on to an Inbox, and then throws an exception.
template <auto Callback, class... Arguments>
void ThenThrow(Arguments... arguments) {
  Callback(arguments...);
  throw std::runtime_error("the disk is full");
}

TEST_F(TableCalls, WhatFollowsACallbackThatThrowsStillHappens) {
  constexpr auto onRow = [](auto... rest) { ThenThrow<Inbox::OnRow>(rest...); };
  constexpr auto onBatch = [](auto... rest) { ThenThrow<Inbox::OnBatch>(rest...); };
  constexpr auto onEnd = [](auto... rest) { ThenThrow<Inbox::OnEnd>(rest...); };
  constexpr auto onPaths = [](int32_t err, hb_admin_t admin, auto, auto, void* inbox) {
    ThenThrow<Inbox::OnEnd>(err, admin, inbox);
  };
  const hb_get_t gets[] = {NewGet("r"), NewGet("r"), NewGet("r")};
  const hb_put_t put = NewPut("r", "v");
  const hb_scanner_t scanner = NewScanner(), unused = NewScanner();
  int thrown = 0;
  const auto take = [&](int count, const std::string& text) {
    for (thrown += count; count > 0; --count) EXPECT_EQ(Consume(inbox_.Take()), text);
  };
  testing::internal::CaptureStderr();
  EXPECT_EQ(hb_get_send(client_, nullptr, onRow, &inbox_), 0);
  take(1, "error 22");
  {
    const HeldWorkers held;  // so that one worker answers all these gets
    for (const hb_get_t get : gets) hb_get_send(client_, get, onRow, &inbox_);
  }
  take(3, "");
  hb_mutation_send(client_, put, onRow, &inbox_);
  for (int i = 0; i < 2; ++i) hb_client_flush(client_, onEnd, &inbox_);
  take(3, "");
  hb_scanner_next(scanner, onBatch, &inbox_);
  take(1, "r f:q=v");
  for (const hb_scanner_t each : {scanner, unused}) hb_scanner_destroy(each, onEnd, &inbox_);
  take(2, "");
  hb_admin_repl_pause_replica(admin_, "", "", onPaths, &inbox_);
  take(1, "error " + std::to_string(HB_ERROR_BAD_SOURCE));
  hb_admin_destroy(std::exchange(admin_, nullptr), onEnd, &inbox_);
  hb_client_destroy(std::exchange(client_, nullptr), onEnd, &inbox_);
  take(2, "");
  HeldWorkers();  // until the workers have left these callbacks
  for (const hb_get_t get : gets) hb_get_destroy(get);
  hb_mutation_destroy(put);
  EndConnection();
  EXPECT_EQ(OpenCount(fid_), 0);
  // Some lines come only now: a callback may have run on a thread that isn't among those workers.
  // Standard error is a file here.
  constexpr std::string_view Line =
      "A callback has thrown an exception, but callbacks must not: the disk is full\n";
  EXPECT_TRUE(
      Eventually([&] { return lseek(STDERR_FILENO, 0, SEEK_END) >= off_t(thrown * Line.size()); }));
  std::string lines = testing::internal::GetCapturedStderr();
  for (size_t at; (at = lines.find(Line)) != std::string::npos; --thrown)
    lines.erase(at, Line.size());
  EXPECT_EQ(thrown, 0) << "each has its line; besides these came:\n" << lines;
}

TEST_F(TableCalls, AConnectionEndsBeforeItsQueuedFlusher) {
  const auto ends = [](int32_t, hb_client_t, hb_get_t get, hb_result_t, void* caller) {
    hb_get_destroy(get);
    static_cast<Caller*>(caller)->EndConnection();
    static_cast<Caller*>(caller)->inbox_.Add({});
  };
  {
    const HeldWorkers held;
    hb_get_send(client_, NewGet("r"), ends, static_cast<Caller*>(this));
    const std::string other = table_ + "2";
    MakeTable(other);
    for (int i = 0; i < 2; ++i) {
      inside().expireTable(other.c_str());
      hb_admin_table_enabled(admin_, nullptr, other.c_str());
    }
    EXPECT_EQ(clientStats().client.thrpoolsize, 2u);
  }
  inbox_.Take();
  EXPECT_EQ(Apply(NewPut("r", "v")), "") << "a client works on without its connection";
  EXPECT_TRUE(Eventually([&] { return OpenCount(fid_) == 0; }));
}

TEST_F(TableCalls, AConnectionEndsAfterItsRunningFlusher) {
  // The flusher waits for this row before it closes the table.
  Caller other(table_);
  const hb_put_t put = other.NewPut("r", "v");
  EXPECT_EQ(Get("r"), "");
  other.Send(put);
  HeldWorkers();
  const int calls = Calls(PutProc);
  Inject(PutProc, {.delayMillis = Fault::Long});
  inside().expireTable(table_.c_str());
  hb_admin_table_enabled(admin_, nullptr, "/none");  // any look-up of a table queues the flusher
  EXPECT_TRUE(Eventually([&] { return Calls(PutProc) > calls; }));

  Inbox ended;
  std::thread ending([&] {
    EndConnection();
    ended.Add({OpenCount(fid_)});
  });
  usleep(20'000);  // a connection that ended too early would end now
  EXPECT_EQ(ended.size(), 0u);
  EXPECT_TRUE(Eventually([&] { return EndDelays(), ended.size() == 1; }));
  ending.join();
  EXPECT_EQ(ended.Take().err, 1) << "the other connection's open";
  EXPECT_EQ(other.inbox_.Take().err, 0);
  hb_mutation_destroy(put);
}

TEST_F(TableCalls, WhatHasEndedTakesNoMoreWork) {
  const auto clientEnded = [](int32_t, hb_client_t client, void* caller) {
    auto* const self = static_cast<Caller*>(caller);
    Inbox refused;
    const hb_put_t put = self->NewPut("r", "v");
    hb_mutation_send(client, put, Inbox::OnRow, &refused);
    hb_client_flush(client, Inbox::OnEnd, &refused);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(refused.TakeAtOnce(), EINVAL);
    hb_mutation_destroy(put);
    self->inbox_.Add({});
  };
  hb_client_destroy(std::exchange(client_, nullptr), clientEnded, static_cast<Caller*>(this));
  inbox_.Take();

  const auto adminEnded = [](int32_t, hb_admin_t admin, void* inbox) {
    const auto listed = [](int32_t err, hb_admin_t, const char*, void*, void* extra) {
      static_cast<Inbox*>(extra)->Add({err});
    };
    Inbox refused;
    hb_admin_repl_list_upstream(admin, "/t", listed, &refused);
    static_cast<Inbox*>(inbox)->Add({refused.TakeAtOnce()});
  };
  hb_admin_destroy(std::exchange(admin_, nullptr), adminEnded, &inbox_);
  EXPECT_EQ(inbox_.Take().err, EINVAL);
}

TEST_F(TableCalls, AResultNeedsNothingOfItsOperation) {
  const std::string key(40, 'k');
  for (const bool increments : {true, false}) {
    auto callers = std::make_unique<Caller>(table_);
    void* const op = increments ? callers->NewIncrement(key) : callers->NewGet(key);
    Inbox::Answer answers[2];
    for (Inbox::Answer& answer : answers) {
      increments ? callers->Send(op) : callers->SendGet(op);
      answer = callers->inbox_.Take();
    }
    increments ? hb_mutation_destroy(op) : hb_get_destroy(op);
    callers.reset();  // this frees the key and the names, too
    EXPECT_EQ(Consume(answers[0]), key + " f:n=" + (increments ? "1" : "b") + std::string(7, 0));
    EXPECT_EQ(Consume(answers[1]), key + " f:n=b" + std::string(7, 0));
  }
}

}  // namespace
}  // namespace vorl::fs
