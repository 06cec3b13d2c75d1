// The C functions for tables in a process that is short of memory.

#include <semaphore>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"
#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/common/scarce_memory_testing.h"

namespace vorl::fs {
namespace {

// Like BYTES and CHARS, without a copy.
#define TEXT(text) reinterpret_cast<const byte_t*>(text), strlen(text)

// The errors of callbacks that come before this thread's send has returned.
thread_local std::vector<int>* refusals = nullptr;

template <auto Callback, class... Arguments>
void Sorted(int32_t err, Arguments... arguments) {
  allocationsLeft = INT64_MAX;  // the callback itself has enough memory
  if (err != 0 && refusals) {
    refusals->push_back(err);
  } else {
    Callback(err, arguments...);
  }
}

class TableMemoryTest : public TableCallsTest {
 protected:
  // Repeats `send` with ever more memory until it succeeds. A send that fails must answer 0, and
  // give the error to one callback.
  template <class Send>
  void SendInScarcity(const char* what, Send send) {
    InScarcity(what, [&] {
      std::vector<int> codes;
      refusals = &codes;
      const int refusal = send();
      allocationsLeft = INT64_MAX;
      refusals = nullptr;
      EXPECT_EQ(refusal, 0);
      EXPECT_LE(codes.size(), 1u);
      return codes.empty() ? 0 : codes[0];
    });
  }
};

TEST_F(TableMemoryTest, ACellIsAddedWholeOrNotAtAll) {
  hb_put_t put = nullptr;
  IN_SCARCITY(hb_put_create(TEXT("r"), &put));
  hb_mutation_set_table(put, CHARS(table_));
  IN_SCARCITY(hb_put_add_column(put, TEXT("f"), TEXT("a"), TEXT("1")));
  IN_SCARCITY(hb_put_add_column(put, TEXT("f"), TEXT("b"), TEXT("2")));
  const hb_cell_t cell = Cell("g", "c", "3");
  IN_SCARCITY(hb_put_add_cell(put, &cell));
  EXPECT_EQ(Apply(put), "");
  EXPECT_EQ(Get("r"), "r f:a=1,f:b=2,g:c=3");
}

TEST_F(TableMemoryTest, ADeleteDoesntGrowToAFamily) {
  hb_put_t put = NewPut("r", "v");
  hb_put_add_column(put, BYTES("g"), BYTES("q"), BYTES("v"));
  EXPECT_EQ(Apply(put), "");
  hb_delete_t del = NewMutation(hb_delete_create, "r");
  allocationsLeft = 1;
  const int err = hb_delete_add_column(del, TEXT("g"), TEXT("none"), INT64_MAX);
  allocationsLeft = INT64_MAX;
  EXPECT_EQ(err, ENOMEM);
  Send(del);
  EXPECT_EQ(inbox_.TakeAtOnce(), EINVAL) << "it isn't sent without the column";
  EXPECT_EQ(hb_delete_add_column(del, BYTES("f"), BYTES("q"), INT64_MAX), 0);
  EXPECT_EQ(Apply(del), "");
  EXPECT_EQ(Get("r"), "r g:q=v");
}

TEST_F(TableMemoryTest, ManyColumnsAreNamedOnceEach) {
  EXPECT_EQ(Apply(NewPut("r", "v")), "");
  const hb_get_t get = NewGet("r");
  const hb_scanner_t scanner = NewScanner();
  std::string names[40];
  for (std::string& name : names) {
    name = "q" + std::string(&name - names, 'x');
    IN_SCARCITY(hb_get_add_column(get, "f", 1, TEXT(name.c_str())));
    IN_SCARCITY(hb_get_add_column(get, "f", 1, TEXT(name.c_str())));
    IN_SCARCITY(hb_scanner_add_column(scanner, TEXT("f"), TEXT(name.c_str())));
  }
  auto* const inside = static_cast<VoduZOGetHandle*>(static_cast<VoduZOHandle*>(get));
  EXPECT_EQ(inside->rc().CountCells(), 40u);
  EXPECT_EQ(Read(get), "r f:q=v");
  EXPECT_EQ(Scan(scanner), "r f:q=v");
}

TEST_F(TableMemoryTest, EverySendIsCalledBackOnce) {
  const hb_put_t put = NewPut("r", "v");
  SendInScarcity("a put",
                 [&] { return hb_mutation_send(client_, put, Sorted<Inbox::OnRow>, &inbox_); });
  constexpr int Flushes = 20;
  for (int i = 0; i < Flushes; ++i) {
    SendInScarcity("a flush",
                   [&] { return hb_client_flush(client_, Sorted<Inbox::OnEnd>, &inbox_); });
  }
  // Without memory a flush leaves the row to the periodic flusher, which doesn't run here.
  inside().flushInodes();
  EXPECT_EQ(inbox_.Take().handle, put);
  for (int i = 0; i < Flushes; ++i) EXPECT_EQ(inbox_.Take().handle, client_);
  EXPECT_EQ(hb_mutation_destroy(put), 0);

  const hb_get_t get = NewGet("r");
  SendInScarcity("a get", [&] { return hb_get_send(client_, get, Sorted<Inbox::OnRow>, &inbox_); });
  EXPECT_EQ(Consume(inbox_.Take()), "r f:q=v");
  EXPECT_EQ(hb_get_destroy(get), 0);

  const hb_scanner_t scanner = NewScanner();
  SendInScarcity("a scan",
                 [&] { return hb_scanner_next(scanner, Sorted<Inbox::OnBatch>, &inbox_); });
  EXPECT_EQ(Consume(inbox_.Take()), "r f:q=v");
  EXPECT_EQ(EndScanner(scanner), 0);
}

// Limits how many allocations the pool's only worker can make for the items after this one.
class Ration final : ClientAsyncHandle {
 public:
  explicit Ration(int64_t allocations) : allocations_(allocations) {
    VorlThreadPool::EnqueueHandle(this, false);
  }
  ~Ration() { done_.acquire(); }

 private:
  void doWork() override {
    allocationsLeft = allocations_;
    done_.release();
  }

  const int64_t allocations_;
  std::binary_semaphore done_{0};
};

// The parameter is the level of the log. An operation goes on if there is no memory for a log line.
class TableWorkerMemoryTest : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Trace, TableWorkerMemoryTest, testing::Values("ERROR", "DEBUG"));

// Each operation is repeated with a larger ration, until the worker has enough memory for it.
TEST_P(TableWorkerMemoryTest, WhatAWorkerCantAffordIsCalledBackOnce) {
  InNewProcess([] {
    TableServers servers;
    World::Get().safe.installRoot().Write(
        "conf/dbclient.conf",
        "fs.vorl.pool.threads=1\nfs.vorl.trace=" + std::string(GetParam()) + "\n");
    const std::string path = "/a_table_whose_name_takes_memory";
    servers.MakeTable(path);
    Caller caller(path);
    EXPECT_EQ(caller.Apply(caller.NewPut("r", "v")), "");

    const auto inRations = [&](auto send) {
      for (int affordable = 0; affordable < 1000; ++affordable) {
        Ration{affordable};
        send();
        const Inbox::Answer answer = caller.inbox_.Take();
        Ration{INT64_MAX};
        if (answer.err == 0) return Consume(answer);
        EXPECT_EQ(answer.err, ENOMEM) << affordable;
        EXPECT_TRUE(answer.results.empty());
      }
      return std::string("never");
    };
    const hb_get_t get = caller.NewGet("r");
    EXPECT_EQ(
        inRations([&] { hb_get_send(caller.client_, get, Sorted<Inbox::OnRow>, &caller.inbox_); }),
        "r f:q=v");
    const hb_increment_t increment = caller.NewIncrement("n");
    EXPECT_EQ(inRations([&] {
                hb_mutation_send(caller.client_, increment, Sorted<Inbox::OnRow>, &caller.inbox_);
              }).substr(0, 6),
              "n f:n=");
    // At whichever allocation this put fails, the table's buffers must stay usable.
    const hb_put_t put = caller.NewPut("p", "v");
    hb_mutation_set_bufferable(put, false);
    inRations([&] { hb_mutation_send(caller.client_, put, Sorted<Inbox::OnRow>, &caller.inbox_); });
    EXPECT_EQ(caller.Get("p"), "p f:q=v");
    std::string rows;
    for (int affordable = 0; rows.empty(); ++affordable) {
      const hb_scanner_t scanner = caller.NewScanner();
      Ration{affordable};
      hb_scanner_next(scanner, Sorted<Inbox::OnBatch>, &caller.inbox_);
      const Inbox::Answer answer = caller.inbox_.Take();
      Ration{INT64_MAX};
      if (answer.err == 0) rows = Consume(answer);
      EXPECT_TRUE(answer.err == 0 || answer.err == ENOMEM) << answer.err;
      EXPECT_EQ(caller.EndScanner(scanner), 0);
    }
    EXPECT_EQ(rows.substr(rows.find("; ")), "; p f:q=v; r f:q=v");
    // These gets fail at first, and run again after the table or its schema has been looked up.
    for (const auto& [status, outcome] : {std::pair(ESTALE, 0), std::pair(EINVAL, EINVAL)}) {
      for (int affordable = 0, err = ENOMEM; err != outcome; ++affordable) {
        const hb_get_t again = caller.NewGet("r");
        servers.Inject(GetProc, {.times = 10, .status = status});
        Ration{affordable};
        hb_get_send(caller.client_, again, Sorted<Inbox::OnRow>, &caller.inbox_);
        const Inbox::Answer answer = caller.inbox_.Take();
        Ration{INT64_MAX};
        Consume(answer);
        err = answer.err;
        ASSERT_TRUE(err == outcome || err == ENOMEM) << err;
        EXPECT_EQ(hb_get_destroy(again), 0);
        servers.Heal();
      }
    }
    EXPECT_EQ(hb_get_destroy(get), 0);
    EXPECT_EQ(hb_mutation_destroy(increment), 0);
    EXPECT_EQ(hb_mutation_destroy(put), 0);
  });
}

TEST_F(TableMemoryTest, WhatCantBeMadeIsUndone) {
  hb_connection_t connection = nullptr;
  hb_client_t client = nullptr;
  hb_admin_t admin = nullptr;
  IN_SCARCITY(hb_connection_create(nullptr, nullptr, &connection));
  IN_SCARCITY(hb_client_create(connection, &client));
  IN_SCARCITY(hb_admin_create(connection, &admin));
  hb_columndesc family = nullptr;
  IN_SCARCITY(hb_coldesc_create(TEXT("a family with a long name"), &family));
  IN_SCARCITY(hb_coldesc_set_maxversions(family, 3));
  IN_SCARCITY(hb_coldesc_destroy(family));
  IN_SCARCITY(hb_admin_destroy(admin, nullptr, nullptr));
  hb_client_destroy(client, Inbox::OnEnd, &inbox_);
  EXPECT_EQ(inbox_.Take().err, 0);
  EXPECT_EQ(hb_connection_destroy(connection), 0);
}

}  // namespace
}  // namespace vorl::fs
