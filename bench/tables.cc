// Rows through the table client, beside the same requests sent bare, and beside gRPC.

#include <grpcpp/grpcpp.h>
#include <grpcpp/impl/codegen/method_handler.h>
#include <grpcpp/impl/codegen/proto_utils.h>
#include <grpcpp/impl/codegen/rpc_service_method.h>
#include <grpcpp/impl/codegen/service_type.h>
#include <grpcpp/impl/codegen/sync_stream.h>
#include <malloc.h>

#include <atomic>
#include <deque>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "bench/crew.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/tables/acknowledge.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;
using vorl::bench::Crew;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;

namespace {

constexpr int Servers = 3;
constexpr int Threads = 4;
constexpr size_t KeyLength = 16;

// Buffered puts with random keys, which can be sent again and again.
class Rows {
 public:
  // Key, column name and value together make up `rowBytes`: 100 leaves 100 - 16 - 1 = 83 bytes of
  // value. Less than 17 would wrap around, as the type is unsigned.
  Rows(int count, size_t rowBytes) : value_(rowBytes - KeyLength - 1, 'v') {
    // The count is the seed, so each run of the benchmark gets the same keys for the same count.
    std::mt19937_64 random(count);
    for (int i = 0; i < count; ++i) {
      char key[KeyLength + 1];
      // Sixteen hex digits with leading zeros sort as text just as they do as numbers, and so
      // spread evenly over the tablets that NewTable() splits by hex prefixes.
      snprintf(key, sizeof key, "%016lx", random());
      VorlCPut& put = puts_.emplace_back();
      put.key = StringRef(keys_.emplace_back(key));
      put.type = ApiCommonPut::BufferedPut;
      put.rc.addFamilyById(1).addColVal("q", value_, kRowColDefaultVersion);
      // A buffered put can fail after the call that handed it over has returned; such a failure
      // arrives here and ends the program.
      put.setCallBackMethod([](int status, void*) { Must(status == 0, "a row has failed"); });
    }
  }

  size_t size() const { return puts_.size(); }
  VorlCPut& operator[](size_t i) { return puts_[i]; }
  const std::string& value() const { return value_; }

  // Puts every `step`th row from `first` on, with a call for each, and flushes.
  void Put(Inode* table, size_t first = 0, size_t step = 1, std::atomic<size_t>* taken = nullptr) {
    std::vector<ApiCommonPut*> one(1);
    // With `step` 4, the caller with `first` 1 puts rows 1, 5, 9 and so on. Threads that differ in
    // `first`, each below `step`, never hand over the same put object.
    for (size_t i = first; i < puts_.size(); i += step) {
      one[0] = &puts_[i];
      Must(apiCommonPutOrDelete(one, table, nullptr, false, false, false) == 0, "a put has failed");
      // Counts a row only once the call has returned, so the count stands still while the client
      // blocks the writer. StalledServers() relies on this.
      if (taken) ++*taken;
    }
    // Without the flush, a timed run could end with rows still buffered, and the next run would
    // hand over the same put objects again.
    Must(apiCommonFlushPuts(nullptr, table) == 0, "a flush has failed");
  }

 private:
  const std::string value_;
  // Deques, because they leave their elements in place as they grow: each put's key refers to a
  // string in keys_, and the client gets pointers to the puts.
  std::deque<std::string> keys_;
  std::deque<VorlCPut> puts_;
};

// A gRPC client stream with a message for each row, whose server keeps nothing.
class GrpcStream : grpc::Service {
 public:
  // Registers the method by hand from gRPC's internal parts, as there is no generated service
  // class for it. The method has to be added before RegisterService(); the base class takes
  // ownership of it, and with it of the handler.
  GrpcStream() {
    const auto take = [](GrpcStream*, grpc::ServerContext*, grpc::ServerReader<KvMsg>* rows,
                         KvMsg*) {
      for (KvMsg row; rows->Read(&row);) {
      }
      return grpc::Status::OK;
    };
    AddMethod(new grpc::internal::RpcServiceMethod(
        Method, Kind,
        new grpc::internal::ClientStreamingHandler<GrpcStream, KvMsg, KvMsg>(take, this)));
    grpc::ServerBuilder builder;
    int port = 0;
    // Port 0 lets the system choose. `port` is filled in by BuildAndStart(), so the channel can be
    // made only after that.
    builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
    builder.RegisterService(this);
    server_ = builder.BuildAndStart();
    channel_ = grpc::CreateChannel("127.0.0.1:" + std::to_string(port),
                                   grpc::InsecureChannelCredentials());
  }

  void Put(Rows& rows) {
    grpc::ClientContext context;
    KvMsg row, reply;
    const std::unique_ptr<grpc::ClientWriter<KvMsg>> writer(
        grpc::internal::ClientWriterFactory<KvMsg>::Create(channel_.get(), {Method, Kind}, &context,
                                                           &reply));
    // One message serves the whole stream; only its key changes from row to row.
    row.mutable_key()->set_type(FSKeyType_MAX);
    row.set_value(rows.value());
    for (size_t i = 0; i < rows.size(); ++i) {
      row.mutable_key()->set_varkey(rows[i].key.data_, KeyLength);
      Must(writer->Write(row), "gRPC has failed");
    }
    // Closes our half of the stream. The server's read loop ends only then, and Finish() waits for
    // the status that it returns afterwards.
    writer->WritesDone();
    Must(writer->Finish().ok(), "gRPC has failed");
  }

 private:
  static constexpr char Method[] = "/bench.Rows/Put";
  static constexpr auto Kind = grpc::internal::RpcMethod::CLIENT_STREAMING;

  std::unique_ptr<grpc::Server> server_;
  std::shared_ptr<grpc::Channel> channel_;
};

// A scan without constraint or filter, whose empty start and stop keys leave both ends open. The
// release methods have nothing to do because the keys belong to this object, which should
// therefore outlive the scanner that uses it.
class WholeScan final : public ApiCommonScan {
 public:
  ApiCommonRowConstraint* getRowConstraint() override { return nullptr; }
  void releaseRowConstraint(ApiCommonRowConstraint*) override {}
  FilterMsg* getFilterMsg() override { return nullptr; }
  void releaseFilterMsg(FilterMsg*) override {}
  StringRef* getStartKey() override { return &none_; }
  StringRef* getStopKey() override { return &none_; }
  void releaseStartKey(StringRef*) override {}
  void releaseStopKey(StringRef*) override {}
  bool getShouldFlush() override { return false; }
  bool getShouldDecompress() override { return false; }

 private:
  StringRef none_;
};

class Bench {
 public:
  Bench(Table* table, StandinProcess* standin)
      : table_(*table), standin_(*standin), client_(standin->Connect()) {}

  void StoredPuts();
  void ScatteredPuts();
  void Scans();
  void Gets();
  void StalledServers();
  // Call these two last: the servers keep no rows afterwards.
  void AcknowledgedPuts();
  void AwaitedPuts();

 private:
  // A hundredth is enough for --instant, yet every count still has to feed its users: 6400 becomes
  // 64, one row for each writer in AwaitedPuts().
  int Many(int count) const { return table_.instant() ? count / 100 : count; }
  // The count runs on through the whole benchmark, so callers that want the calls of one step take
  // the difference of two readings.
  int Calls(int procedure) { return standin_.Calls(procedure, DBServerProgramId); }
  Inode* NewTable(int tablets);
  Inode* Open(int number);
  // Returns the master of the table's first tablet, and the tablet's fid.
  RpcBinding* MasterOf(Inode* table, FidMsg* tablet);

  Table& table_;
  StandinProcess& standin_;
  const std::unique_ptr<ClusterClient> client_;
  int tables_ = 0;
};

Inode* Bench::NewTable(int tablets) {
  // The capture raises tables_ before the lambda runs, so Open() below finds the new table under
  // that number.
  standin_.Run([number = ++tables_, tablets](standin::Cluster& cluster) {
    standin::TableOptions options = {.families = {{"f"}}};
    for (int i = 1; i < tablets; ++i) {
      char key[9];
      // Splits the range of four hex digits evenly: three tablets get the split keys 5555 and
      // aaaa. The product fits an int for up to 32,768 tablets.
      snprintf(key, sizeof key, "%04x", i * 0x10000 / tablets);
      options.splitKeys.push_back(key);
    }
    return Fid(cluster.tables().Create("/t" + std::to_string(number), options));
  });
  return Open(tables_);
}

Inode* Bench::Open(int number) {
  int err;
  Inode* const table = client_->OpenTable(("/t" + std::to_string(number)).c_str(), nullptr, &err);
  Must(table, "no table");
  return table;
}

RpcBinding* Bench::MasterOf(Inode* table, FidMsg* fid) {
  TabletRef tablet;
  // The empty key sorts before all others and so finds the first tablet. In a table of one tablet
  // that is the whole table, so bare requests need no other target.
  Must(table->table().tablets().GetTabletEntry("", &tablet) == 0, "no tablet");
  tablet->fid.CopyTo(fid);
  int id, err;
  return client_->cidCache_.GetBinding(fid->cid(), true, &id, &err);
}

void Bench::StoredPuts() {
  Inode* const table = NewTable(3);
  Rows rows(Many(50'000), 100);
  GrpcStream& grpc = *new GrpcStream;  // never freed, for its threads don't end in time
  table_.Row(
      "puts of 100 B, stored | gRPC stream", "k/s", rows.size() / 1e3, [&] { rows.Put(table); },
      [&] { grpc.Put(rows); });
  // Row() repeats the puts as often as its timing needs, so the request size is taken from one
  // more run between two readings of the counter. 50,000 rows of 100 B are 4,883 KiB; in 40
  // requests that makes 122 KiB each.
  const int before = Calls(PutProc);
  rows.Put(table);
  table_.Print("  a request carries | at least", "KiB",
               rows.size() * 100.0 / 1024 / (Calls(PutProc) - before), 100);
}

// These rows take more memory than a table's live buffers may hold.
void Bench::ScatteredPuts() {
  // Both sides are the same client with the same rows; only the scatter differs. 40,000 rows leave
  // about 4 for each of 10,000 tablets, but 400 for each of 100.
  Inode* const many = NewTable(10'000);
  Inode* const few = NewTable(100);
  Rows rows(Many(40'000), 1000);
  table_.Row(
      "puts to 10,000 tablets | to 100", "k/s", rows.size() / 1e3, [&] { rows.Put(many); },
      [&] { rows.Put(few); });
}

void Bench::Scans() {
  Inode* const table = NewTable(1);
  Rows rows(Many(50'000), 1000);
  rows.Put(table);
  const auto scan = [&] {
    WholeScan whole;
    const std::unique_ptr<Scanner> scanner(apiCommonGetScanner(&whole, table, client_.get()));
    VorlCResult results[100];
    std::vector<ApiCommonResult*> all;
    for (VorlCResult& result : results) all.push_back(&result);
    size_t seen = 0;
    // The initial 1 only lets the loop start and is never added: `seen` grows after each call by
    // what that call returned, and a count of 0 ends the scan.
    for (int count = 1; count > 0; seen += count) {
      Must(apiCommonScanNext(all, table, scanner.get(), &count) == 0, "a scan has failed");
    }
    Must(seen == rows.size(), "a scan has missed rows");
  };
  // This scan has to run before the servers' logs are read below: it leaves there the request
  // whose buffer size the bare scan copies, so that both sides ask for equal portions.
  scan();

  ScanRequest request;
  request.set_bufsz(standin_.Run([](standin::Cluster& cluster) {
    ScanRequest last;
    for (int i = 0; i < Servers; ++i) {
      for (const standin::Request& call : cluster.server(i).Log()) {
        if (call.program == DBServerProgramId && call.procedure == ScanProc) {
          last.ParseFromString(call.message);
        }
      }
    }
    return last.bufsz();
  }));
  RpcBinding* const server = MasterOf(table, request.mutable_tablet());
  client_->AddCredentials(request.mutable_creds());
  // Twice the size asked for, so that a reply that runs over it still fits.
  std::string room(2 * request.bufsz(), 0);
  const iovec into = {room.data(), room.size()};
  ScanResponse reply;
  table_.Row("scan of 1 KB rows, decoded | bare", "MB/s", rows.size() / 1e3, scan, [&] {
    // The request is used again in each repeat and still has the start key of the last portion.
    // Each reply names the key where the next one starts, until one comes without it.
    request.clear_startkey();
    do {
      Must(RpcThr::SendRequest(server, DBServerProgramId, ScanProc, &request, &reply,
                               {.replyData = {&into, 1}}) == 0 &&
               reply.status() == 0,
           "a bare scan has failed");
      request.set_startkey(reply.nextkey());
    } while (reply.has_nextkey());
  });
}

void Bench::Gets() {
  Inode* const table = NewTable(3);
  Rows rows(1000, 100);
  rows.Put(table);
  const auto get = [&](size_t count) {
    std::vector<VorlCGet> gets(count);
    std::vector<ApiCommonGet*> all;
    for (VorlCGet& one : gets) {
      // The size of `all` is the index of the current get, as its pointer is added only
      // afterwards.
      one.rowKey = rows[all.size()].key;
      all.push_back(&one);
    }
    Must((count == 1 ? apiCommonGet(all, false, table, client_.get(), nullptr, false)
                     : apiCommonMultiTabletGet(all, false, table, client_.get(), nullptr)) == 0,
         "a get has failed");
    // Gives back the memory of the results, also for many keys through the first get, so that
    // repeats don't pile it up.
    apiCommonFreeArenas(gets[0].arena);
  };
  FidMsg tablet;
  // The null call goes to the server of the first tablet and shows what a round trip costs without
  // any work on rows.
  RpcBinding* const server = MasterOf(table, &tablet);
  GetRootRequest null;
  null.set_cid(tablet.cid());
  client_->AddCredentials(null.mutable_creds());
  GetRootResponse reply;
  table_.Row(
      "get of one row | null call", "k/s", 1e-3, [&] { get(1); },
      [&] { RpcThr::SendRequest(server, FileServerProgramId, GetRootProc, &null, &reply); });

  const int gets = Calls(GetProc), schemas = Calls(ColumnFamilyScanProc);
  get(1);
  Must(Calls(GetProc) == gets + 1, "a get has taken more than one call");
  get(rows.size());
  // Uses the total, not a difference, because nothing before this has sent a multi-tablet get. The
  // limit stands first, so a ratio of 1 or more means that it is kept: 6 calls give 2.00x.
  table_.Print("1,000 keys on three servers: at most | calls", "", 12, Calls(MultiTabletGetProc));
  // Opens the same table again, which should not make the client ask for its column families once
  // more.
  Open(tables_);
  Must(table_.instant() || Calls(ColumnFamilyScanProc) == schemas, "a second open has asked");
}

void Bench::StalledServers() {
  Inode* const table = NewTable(3);
  Rows rows(Many(120'000), 1000);
  standin_.Run([](standin::Cluster& cluster) {
    for (int i = 0; i < Servers; ++i) {
      // Holds back the replies to puts, so that the client has to keep the rows it has accepted
      // until it stops taking more.
      cluster.server(i).Inject(DBServerProgramId, PutProc,
                               {.times = 1000, .delayMillis = standin::Fault::Long});
    }
    return 0;
  });
  const size_t before = mallinfo2().uordblks;
  std::atomic<size_t> taken{0};
  std::thread writer([&] { rows.Put(table, 0, 1, &taken); });
  // Looks every 200 ms until the count is the same twice in a row: the writer is then blocked, or
  // has handed over all its rows. The start value, the largest size_t, makes sure that the first
  // look is not the last.
  for (size_t seen = -1; std::exchange(seen, taken) != taken;) usleep(200'000);
  // The rows were allocated before the first reading, so the growth of the heap misses them; those
  // that the client has taken are added by their estimated size.
  const double held = taken * rows[0].sizeEstimate() + mallinfo2().uordblks - before;
  // The servers have to answer again before join(), for the writer still waits in a put or in its
  // final flush.
  standin_.Run([](standin::Cluster& cluster) {
    for (int i = 0; i < Servers; ++i) {
      cluster.server(i).Heal();
      cluster.server(i).EndDelays();
    }
    return 0;
  });
  writer.join();
  table_.Print("writer and stalled servers: at most | held", "MiB", 80, held / (1 << 20));
}

void Bench::AcknowledgedPuts() {
  Inode* const table = NewTable(1);
  standin_.Run([](standin::Cluster& cluster) {
    // From here on the servers only acknowledge puts, so the rows below show the cost of the
    // client and the RPC layer, not of storing.
    for (int i = 0; i < Servers; ++i) standin::AcknowledgePutsOnly(&cluster.server(i));
    return 0;
  });
  Crew crew(Threads);
  for (const size_t rowBytes : {1000, 100}) {
    Rows rows(Many(200'000), rowBytes);
    PutRequest request;
    RpcBinding* const server = MasterOf(table, request.mutable_tablet());
    client_->AddCredentials(request.mutable_creds());
    PageSink payload;
    RowWriter writer(&payload, false);
    // As many rows as fill one put buffer of the client, so that the ready-made request is about
    // as large as the client's own.
    const size_t perRequest = TARGET_PUTBUFFER_SIZE / rows[0].sizeEstimate();
    for (size_t i = 0; i < perRequest; ++i) writer.Add(&rows[i], request.add_compressedrows());

    const auto bare = [&](int thread) {
      const PutRequest own = request;
      PutResponse reply;
      // Each request stands for `perRequest` rows, with the same payload every time. If that is
      // 500, thread 1 sends for the rows from 500, 2500, 4500 and so on, and four threads send 400
      // requests for 200,000 rows.
      for (size_t row = thread * perRequest; row < rows.size(); row += Threads * perRequest) {
        Must(RpcThr::SendRequest(server, DBServerProgramId, PutProc, &own, &reply,
                                 {.data = payload.iov()}) == 0,
             "a bare put has failed");
      }
    };
    table_.Row(
        rowBytes == 100 ? "puts of 100 B, 4 threads | ready-made"
                        : "puts of 1 KB, 4 threads | ready-made",
        "k/s", rows.size() / 1e3,
        [&] { crew.Do([&](int thread) { rows.Put(table, thread, Threads); }); },
        [&] { crew.Do(bare); });
  }
}

// Each thread puts a row, waits until it is stored, and puts the next.
void Bench::AwaitedPuts() {
  constexpr int Writers = 64;
  Inode* const table = NewTable(1);
  Rows rows(Many(6400), 100);
  // The constructor made these buffered puts; here each call has to wait for its row.
  for (size_t i = 0; i < rows.size(); ++i) rows[i].type = ApiCommonPut::SyncPut;
  PutRequest request;
  RpcBinding* const server = MasterOf(table, request.mutable_tablet());
  client_->AddCredentials(request.mutable_creds());
  PageSink payload;
  // A request with a single row. The bare side sends it for every row, whichever one forEachRow()
  // passes, and all threads share it unchanged.
  RowWriter(&payload, false).Add(&rows[0], request.add_compressedrows());

  Crew crew(Writers);
  const auto forEachRow = [&](const std::function<void(VorlCPut*)>& put) {
    crew.Do([&](int thread) {
      // Thread 3 takes rows 3, 67, 131 and so on, so no row is in use by two threads at once.
      for (size_t i = thread; i < rows.size(); i += Writers) put(&rows[i]);
    });
  };
  table_.Row(
      "64 threads that await each put | bare", "k/s", rows.size() / 1e3,
      [&] {
        forEachRow([&](VorlCPut* row) {
          std::vector<ApiCommonPut*> one = {row};
          Must(apiCommonPutOrDelete(one, table, nullptr, true, true, false) == 0,
               "a put has failed");
        });
      },
      [&] {
        forEachRow([&](VorlCPut*) {
          PutResponse reply;
          Must(RpcThr::SendRequest(server, DBServerProgramId, PutProc, &request, &reply,
                                   {.data = payload.iov()}) == 0,
               "a bare put has failed");
        });
      });
}

}  // namespace

int main(int argc, char** argv) {
  {
    // The inner block destroys the client and then the cluster before _exit(), which runs no
    // destructors. It doesn't flush stdout either, but Table does so after each row.
    StandinProcess standin({.servers = Servers});
    Table table(argc, argv, "tables");
    Bench bench(&table, &standin);
    bench.StoredPuts();
    bench.ScatteredPuts();
    bench.Scans();
    // Has to come before the methods that change the servers, as it reads back the rows it has
    // put.
    bench.Gets();
    bench.StalledServers();
    bench.AcknowledgedPuts();
    bench.AwaitedPuts();
  }
  _exit(0);  // gRPC's threads may still be at work
}
