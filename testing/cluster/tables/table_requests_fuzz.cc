#include <fuzzer/FuzzedDataProvider.h>

#include <cstdio>
#include <cstdlib>

#include "testing/cluster/cluster.h"
#include "testing/cluster/plain_client.h"
#include "testing/cluster/seal.h"
#include "testing/cluster/tables/rows.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/tables/tables_testing.h"

// Sends whole requests with their payloads to a server that has a few rows. Each must be answered,
// a refused request must change nothing, and all that is stored must stay readable.
namespace {

using namespace vorl::fs;
using namespace vorl::fs::standin;

std::string GoodFamily(bool isJson, uint8_t value) {
  if (isJson) return {0, 0x15, 4, 1, 5, 0, 'q', static_cast<char>(value), 0};
  const std::string bytes(8, static_cast<char>(value));
  const Cell cell = {nullptr, "q", value, bytes};
  std::string stream;
  EncodeCells({&cell, 1}, &stream);
  return stream;
}

class Round {
 public:
  Round(Cluster* cluster, PlainClient* client, FuzzedDataProvider* in)
      : cluster_(*cluster), client_(*client), in_(*in), isJson_(in->ConsumeBool()) {
    const FamilyOptions family = {.name = "f", .maxVersions = 2, .jsonPath = "f"};
    table_ = cluster_.tables().Create("/t", {.families = {family}, .json = isJson_});
    tablet_ = cluster_.tables().Tablets(table_)[0].fid();
    cluster_.tables().Put(table_, "", {{isJson_ ? "default" : "f", GoodFamily(isJson_, 1)}});
  }
  ~Round() { cluster_.files().Remove("/t"); }

  void Step() {
    switch (const int procedure = in_.PickValueInArray({1, 2, 3, 4, 5, 6, 8, 9, 10})) {
      case PutProc: {
        auto request = Any<PutRequest>();
        const RowBatch batch = Rows({});
        request.mutable_compressedrows()->MergeFrom(batch.rows);
        std::string payload = batch.payload;
        if (in_.ConsumeBool()) {
          request.mutable_putkey()->set_key(std::string(KeyLen, 'k'));
          payload = Seal(request.putkey().key(), payload);
          request.set_encryptedlength(payload.size());
        }
        return Call<PutResponse>(procedure, request, payload);
      }
      case UpdateAndGetProc:
      case JsonUpdateAndGetProc: {
        auto request = Any<UpdateAndGetRequest>();
        const std::string condition = Some();
        const RowBatch batch = Rows(isJson_ ? condition : "");
        auto* row = request.rows().empty() ? request.add_rows() : request.mutable_rows(0);
        row->mutable_mutations()->MergeFrom(batch.rows);
        if (!row->has_filtermsglength()) row->set_filtermsglength(condition.size());
        return Call<UpdateAndGetResponse>(procedure, request,
                                          batch.payload + (isJson_ ? "" : condition));
      }
      case CheckAndPutProc: {
        auto request = Any<CheckAndPutRequest>();
        const RowBatch batch = Rows({});
        if (!batch.rows.empty()) request.mutable_putfamilies()->MergeFrom(batch.rows[0].families());
        request.mutable_putdata()->append(batch.payload);
        request.set_putcrc(RowChecksum(request.key() + request.putdata()));
        return Call<CheckAndPutResponse>(procedure, request);
      }
      case IncrementProc: {
        auto request = WithColumn(Any<IncrementRequest>());
        request.add_amount(in_.ConsumeIntegral<int64_t>());
        return Call<IncrementResponse>(procedure, request);
      }
      case AppendProc: {
        auto request = WithColumn(Any<AppendRequest>());
        request.add_values(Some());
        return Call<AppendResponse>(procedure, request);
      }
      case ScanProc:
        return Call<ScanResponse>(procedure, Any<ScanRequest>());
      case GetProc:
        return Call<GetResponse>(procedure, Any<GetRequest>());
      default: {
        auto request = Any<MultiTabletGetRequest>();
        *request.add_requests() = Any<GetRequest>();
        return Call<MultiTabletGetResponse>(procedure, request);
      }
    }
  }

 private:
  std::string Some() { return in_.ConsumeRandomLengthString(); }

  template <class Request>
  Request Any() {
    Request request;
    request.ParsePartialFromString(Some());
    request.mutable_creds();
    if constexpr (requires { request.tablet(); }) *request.mutable_tablet() = tablet_;
    return request;
  }
  template <class Request>
  static Request WithColumn(Request request) {
    Qualifier* column = request.mutable_constraint()->add_qualifiers();
    column->set_family(1);
    column->add_qualifiers("q");
    return request;
  }

  // Random lengths and checksums would never be right. So this makes right ones, and wrong ones
  // only on purpose.
  RowBatch Rows(const std::string& tail) {
    RowBatch batch;
    for (int left = in_.ConsumeIntegralInRange(0, 3); left > 0; --left) {
      const std::string key = in_.ConsumeRandomLengthString(2);
      const auto how = in_.ConsumeIntegral<uint8_t>();
      const std::string bytes = how & 1 ? Some() : GoodFamily(isJson_, how);
      if (how & 2) batch.Delete(key, in_.ConsumeIntegral<int64_t>(), tail);
      if (!(how & 2)) batch.Put(key, {{1 + (how >> 2 & 1), bytes}}, tail);
      CompressedRow lie;
      if (how & 8 && lie.ParseFromString(Some())) batch.rows.rbegin()->MergeFrom(lie);
    }
    return batch;
  }

  std::map<std::string, TableService::Row> Stored() const {
    std::map<std::string, TableService::Row> rows;
    for (const std::string& key : cluster_.tables().Keys(table_)) {
      rows[key] = cluster_.tables().Get(table_, key);
    }
    return rows;
  }

  // Sends a request and checks its effects. If the server hangs up, the client throws.
  template <class Reply, class Request>
  void Call(int procedure, const Request& request, const std::string& payload = {}) {
    if (!Request().ParseFromString(request.SerializePartialAsString())) return;
    const auto before = Stored();
    const Reply reply = client_.Call<Reply>(DBServerProgramId, procedure, request, payload);
    bool isRefused = reply.status() != 0;
    if constexpr (requires { reply.rowstatus(); }) {
      if (!isRefused && reply.rowstatus_size() != request.compressedrows_size()) abort();
      isRefused = std::count(reply.rowstatus().begin(), reply.rowstatus().end(), 0) == 0;
    }
    if (Stored() != before && isRefused) abort();
  }

  Cluster& cluster_;
  PlainClient& client_;
  FuzzedDataProvider& in_;
  const bool isJson_;
  FidMsg table_, tablet_;
};

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  // No search for leaks: the node's log grows, which would start one after each input. No control
  // of lengths: no request fits into the few bytes that inputs have at first.
  static char leaks[] = "-detect_leaks=0", lengths[] = "-len_control=0";
  static std::vector<char*> arguments(*argv, *argv + *argc);
  arguments.insert(arguments.begin() + 1, {leaks, lengths});
  *argc = arguments.size();
  arguments.push_back(nullptr);
  *argv = arguments.data();
  google::protobuf::SetLogHandler(nullptr);
  return freopen("/dev/null", "w", stdout) ? 0 : 1;  // every refusal prints its reason
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Cluster cluster({.servers = 1});
  static PlainClient client(cluster.server(0).port());
  FuzzedDataProvider in(data, size);
  Round round(&cluster, &client, &in);
  for (int steps = 0; steps < 4 && in.remaining_bytes() > 0; ++steps) round.Step();
  return 0;
}
