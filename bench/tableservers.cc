// The stand-in's table servers beside the least that their work could cost. They have to be fast,
// or a benchmark of the client would measure them.
#include <malloc.h>

#include <random>
#include <thread>

#include "bench/table.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/plain_client.h"
#include "testing/cluster/tables/rows.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/tables/tables_testing.h"

namespace {

using namespace vorl::fs;
using namespace vorl::fs::standin;
using vorl::bench::Table;

constexpr int RowsInPut = 1000, RowKeyLen = 16, RowLen = 100;
constexpr int CannedProc = 999;

double Seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double Allocated() {
  return mallinfo2().uordblks;
}

// Asks one server after the other. The tablet's container must have a master, as its answer is
// what ends the search.
int PortOf(Cluster* cluster, const FidMsg& tablet) {
  int server = 0;
  while (!cluster->IsMaster(tablet.cid(), server)) ++server;
  return cluster->server(server).port();
}

struct ReadyPut {
  PutRequest request;
  std::string payload;
};

// Makes puts of new rows, whose random keys lie in the tablet.
std::vector<ReadyPut> MakePuts(const TabletDesc& tablet, int count) {
  constexpr int StreamOverhead = 14;
  // 100 bytes less 16 for the key and 14 for the encoding leave 70 for the value. Puts() walks the
  // payload in steps of RowLen, so each row must come to exactly that.
  const std::string value(RowLen - RowKeyLen - StreamOverhead, 'v');
  const Cell cell = {nullptr, "q", INT64_MAX, value};
  std::string stream;
  EncodeCells({&cell, 1}, &stream);
  std::mt19937 random;
  std::vector<ReadyPut> puts;
  while (std::ssize(puts) < count) {
    RowBatch batch;
    for (int i = 0; i < RowsInPut; ++i) {
      // The start key as a prefix keeps the row in its tablet: with splits at b and c, the rows
      // begin with a, b or c. A first tablet has an empty start key, so it gets "a", which must
      // sort before the first split.
      std::string key = tablet.startkey().empty() ? "a" : tablet.startkey();
      while (key.size() < RowKeyLen) key += static_cast<char>(random());
      batch.Put(key, {{1, stream}});
    }
    puts.push_back({To<PutRequest>(tablet.fid()), batch.payload});
    puts.back().request.mutable_compressedrows()->Swap(&batch.rows);
  }
  return puts;
}

// All puts must be for the tablet of the first one, since the single connection goes to that
// tablet's master. There has to be at least one put.
void Send(Cluster* cluster, const std::vector<ReadyPut>& puts) {
  PlainClient client(PortOf(cluster, puts[0].request.tablet()));
  for (const ReadyPut& put : puts) {
    const auto reply =
        client.Call<PutResponse>(DBServerProgramId, PutProc, put.request, put.payload);
    if (reply.status() != 0 || reply.rowstatus(0) != 0) abort();
  }
}

void Puts(Table* table) {
  // Both counts divide by 3, so that the three tablets later get as many rows together as the one:
  // 3 times 333 puts are 999.
  const int count = table->instant() ? 3 : 999;
  const double rows = count * RowsInPut;
  Cluster cluster;
  TableService& tables = cluster.tables();
  const auto puts =
      MakePuts(tables.Tablets(tables.Create("/one", {.families = {{"f"}}}))[0], count);
  // The same rows, cut from the payloads, go into this map. It is filled before `before` is read
  // and lives on to the end, so its memory doesn't show in the differences.
  std::map<std::string, std::string> bare;
  const double bareTime = Seconds([&] {
    for (const ReadyPut& put : puts) {
      for (size_t at = 0; at < put.payload.size(); at += RowLen) {
        bare.emplace(put.payload.substr(at, RowKeyLen),
                     put.payload.substr(at + RowKeyLen, RowLen - RowKeyLen));
      }
    }
  });
  const double before = Allocated();
  const double oneTime = Seconds([&] { Send(&cluster, puts); });
  const double full = Allocated();
  cluster.files().Remove("/one");
  const double freed = full - Allocated();
  table->Print("puts; a bare map", "M/s", rows / oneTime / 1e6, rows / bareTime / 1e6);
  // The yardstick is a row of 100 bytes with 200 more: 1e6 / 300, or about 3,333 rows in a MB.
  table->Print("rows in memory; 200 bytes more each", "/MB", rows / (full - before) * 1e6,
               1e6 / (RowLen + 200));
  table->Print("given back; taken, with the node's log", "MB", freed / 1e6, (full - before) / 1e6);

  std::vector<std::vector<ReadyPut>> shares;
  const FidMsg three = tables.Create("/three", {.families = {{"f"}}, .splitKeys = {"b", "c"}});
  for (const TabletDesc& tablet : tables.Tablets(three))
    shares.push_back(MakePuts(tablet, count / 3));
  const double threeTime = Seconds([&] {
    std::vector<std::jthread> senders;
    // Each thread sends one tablet's share over its own connection. Without cref it would copy the
    // share first. The jthreads join as the lambda ends, so the time is that of the slowest.
    for (const auto& share : shares) senders.emplace_back(Send, &cluster, std::cref(share));
  });
  table->Print("puts to three tablets; to one", "M/s", rows / threeTime / 1e6,
               rows / oneTime / 1e6);
}

void ReadsAndIncrements(Table* table) {
  Cluster cluster;
  const FidMsg fid = cluster.tables().Create("/t", {.families = {{"f"}}});
  for (int i = 0; i < 1000; ++i) {
    cluster.tables().PutCell(fid, std::to_string(i), "f", "q", std::string(1000, 'v'));
  }
  const FidMsg tablet = cluster.tables().Tablets(fid)[0].fid();
  PlainClient client(PortOf(&cluster, tablet));
  // Any of the three servers may be the tablet's master, so each gets the handler. It captures
  // copies, as it outlives the arguments.
  const auto can = [&](const std::string& reply, const std::string& payload) {
    for (int server = 0; server < 3; ++server) {
      cluster.server(server).HandleBytes(DBServerProgramId, CannedProc, [=](Call& call) {
        call.reply = reply;
        call.bulkOut = payload;
      });
    }
  };

  auto scan = To<ScanRequest>(tablet);
  scan.set_bufsz(128 << 10);
  std::string payload;
  // A real reply is taken once and then played back, so both sides of the row carry the same bytes
  // and differ in the server's work.
  const auto scanned = client.Call<ScanResponse>(DBServerProgramId, ScanProc, scan, {}, &payload);
  can(scanned.SerializeAsString(), payload);
  table->Row(
      "scan of 1 KB rows; a ready reply", "GB/s", payload.size() / 1e9,
      [&] { client.Call<ScanResponse>(DBServerProgramId, ScanProc, scan); },
      [&] { client.Call<ScanResponse>(DBServerProgramId, CannedProc, scan); });

  auto get = To<GetRequest>(tablet);
  get.add_keys()->set_key("500");
  // Now the canned call answers with nothing, which leaves the bare cost of a round trip.
  can("", "");
  table->Row(
      "get of one row; a null call", "k/s", 1e-3,
      [&] { client.Call<GetResponse>(DBServerProgramId, GetProc, get); },
      [&] { client.Call<ScanResponse>(DBServerProgramId, CannedProc, get); });

  auto increment = To<IncrementRequest>(tablet);
  increment.set_key("counter");
  increment.add_amount(1);
  increment.mutable_constraint()->add_qualifiers()->set_family(1);
  increment.mutable_constraint()->mutable_qualifiers(0)->add_qualifiers("n");
  const int run = table->instant() ? 10 : 20'000;
  const auto count = [&] {
    for (int i = 0; i < run; ++i) {
      client.Call<IncrementResponse>(DBServerProgramId, IncrementProc, increment);
    }
  };
  // `before` is read after the first round, so memory taken to get going isn't part of the growth.
  const double first = Seconds(count), before = Allocated();
  // One round before, these 48 and one after are 50 rounds of 20,000, a million increments, all of
  // the same cell.
  for (int i = 0; i < 48; ++i) count();
  const double last = Seconds(count);
  table->Print("millionth increment; first", "k/s", run / last / 1e3, run / first / 1e3);
  table->Print("memory before these; after", "MB", before / 1e6, Allocated() / 1e6);
}

}  // namespace

int main(int argc, char** argv) {
  Table table(argc, argv, "table servers");
  Puts(&table);
  ReadsAndIncrements(&table);
}
