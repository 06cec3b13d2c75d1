/*
 * Tests the functions that send row requests, from the encoding of rows into a payload up to the
 * code that a caller sees. The first tests need no server: they write rows into a PageSink and
 * check checksums, lengths and the order of the bytes. The later ones go through a rig with two
 * stored rows, whose member functions each build a request, send it and return the code. Faults
 * and forged replies are injected for one procedure at a time, and the calls that reached the
 * servers are counted by difference, because the cases of a loop share one rig.
 */
#include "fs/client/fileclient/cc/tables/data_requests.h"

#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/put_testing.h"
#include "fs/common/errors.h"
#include "fs/common/security/security.h"
#include "fs/rpc/little_memory_testing.h"

namespace vorl::fs {
namespace {

using standin::Frame;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(PageSink, ChecksumsAreAlignedOnTheRow) {
  // A page holds 8192 bytes. After 8187 bytes the five new ones just fill the first page, and from
  // 8189 on they need a second one. The checksum must not depend on where that break falls.
  for (const size_t before : {0, 1, 8187, 8189, 8190, 8191, 8192}) {
    PageSink sink;
    sink.AddBytes(std::string(before, 'x').data(), before);
    sink.AddBytes("abcde", 5);
    // The sum is the XOR of little-endian words that are counted from the row's start: 0x64636261
    // for "abcd" and 0x65 for "e" give 0x64636204. Words counted from the page's start would give
    // another result for an odd `before`.
    EXPECT_EQ(0x64636204u, sink.ComputeCRC(before)) << before;
    EXPECT_EQ("abcde", sink.Copy(before, before + 5)) << before;
    EXPECT_EQ(before <= 8187 ? 1u : 2u, sink.iov().size()) << before;
  }
}

TEST(RowWriter, WritesKeyThenFamilies) {
  PageSink payload;
  RowWriter writer(&payload, /*isJson=*/false);
  TestRow erase("k", {.type = ApiCommonPut::SyncDeleteRow}), put("key", {.uuid = "id"});
  CompressedRow first, second;
  ASSERT_EQ(0, writer.Add(&erase, &first));
  ASSERT_EQ(0, writer.Add(&put, &second));

  CompressedRow expected;
  // A single byte is its own checksum, and "k" is 0x6b. The payload length is 1 because a deleted
  // row consists of its key alone.
  expected.set_crc(0x6b);
  expected.set_payloadlength(1);
  expected.set_compressedkeylength(1);
  expected.set_timestamp(TestRow::Timestamp);
  expected.set_isdelete(true);
  EXPECT_EQ(expected.SerializeAsString(), first.SerializeAsString());

  // The rows follow each other without a gap: one byte of the first, then the key of the second.
  EXPECT_EQ("kkey", payload.Copy(0, 4));
  // A put says explicitly that it is no delete, and leaves the time out.
  EXPECT_TRUE(second.has_isdelete() && !second.isdelete() && !second.has_timestamp());
  EXPECT_THAT(second.uuids(), ElementsAre("id"));
  // The second row's length counts everything after the first row's single byte. Its family begins
  // another three bytes later, after "key", hence the 4 below.
  EXPECT_EQ(payload.size() - 1, second.payloadlength());
  EXPECT_EQ(payload.size() - 4, second.families(0).length());
}

// Unlike the erased row in the test above, this one goes through a JSON writer and has the
// asynchronous delete type. It is still marked as a delete, but gets no timestamp.
TEST(RowWriter, ADocumentsDeleteHasNoTime) {
  PageSink payload;
  TestRow erase("k", {.type = ApiCommonPut::AsyncDeleteRow});
  CompressedRow crow;
  ASSERT_EQ(0, RowWriter(&payload, /*isJson=*/true).Add(&erase, &crow));
  EXPECT_TRUE(crow.isdelete());
  EXPECT_FALSE(crow.has_timestamp());
}

TEST(RowWriter, ARowFromElsewhereKeepsItsChecksum) {
  for (const uint32_t given : {0, 99}) {
    PageSink payload;
    TestRow row("abcde");
    // A checksum that came with the row is passed on even if it does not fit the bytes, as 99
    // shows. Only 0 counts as missing and is replaced by the computed one.
    row.PreEncoded(1)->crow_.set_crc(given);
    CompressedRow crow;
    ASSERT_EQ(0, RowWriter(&payload, false).Add(&row, &crow));
    EXPECT_EQ(given ? given : 0x64636204, crow.crc());
    EXPECT_EQ("abcde", payload.Copy(0, payload.size()));
  }
}

// Three rows go in and two mutations come out, since the put without cells is dropped. The
// condition's bytes follow the last mutation and are counted in filtermsglength alone, not in a
// mutation's payloadlength.
TEST(ConditionalRows, TheConditionBelongsToNoRow) {
  TestRow erase("k", {.type = ApiCommonPut::SyncDeleteRow}), empty("k", {.cells = 0}), put("k");
  put.acquireGlobalReference();
  ApiCommonPut* const rows[] = {&erase, &empty, &put};
  PageSink payload;
  UpdateAndGetRequest::RowWithCondition row;
  ASSERT_EQ(0, PrepareCompressedRowWithCond("k", "condition", rows, &row, false, &payload));
  ASSERT_EQ(2, row.mutations_size());
  EXPECT_TRUE(row.mutations(0).isdelete());
  EXPECT_EQ(9u, row.filtermsglength());
  // The condition starts after the erased row's one byte and the put's whole payload. Copying up
  // to the end also shows that nothing comes behind it.
  EXPECT_EQ("condition", payload.Copy(1 + row.mutations(1).payloadlength(), payload.size()));
  // The one reference left is the test's own, taken above, so the preparation keeps none on the
  // row.
  EXPECT_EQ(1, TestRow::references);
  put.releaseInternalReference();
}

TEST(ConditionalRows, Refusals) {
  TestRow half("k", {.claimedSize = MaxRowSize / 2}), broken("k", {.encodeError = EDOM});
  const auto prepare = [](std::vector<ApiCommonPut*> rows, std::string_view condition) {
    PageSink payload;
    UpdateAndGetRequest::RowWithCondition row;
    return PrepareCompressedRowWithCond("k", condition, rows, &row, false, &payload);
  };
  // A row needs at least one mutation, even without a condition.
  EXPECT_EQ(EINVAL, prepare({}, ""));
  // Two halves just fit into MaxRowSize. In the next line the condition's single byte makes the
  // row too big, so the condition counts towards the limit.
  EXPECT_EQ(0, prepare({&half, &half}, ""));
  EXPECT_EQ(E2BIG, prepare({&half, &half}, "c"));
  // An error from encoding a row reaches the caller unchanged.
  EXPECT_EQ(EDOM, prepare({&broken}, ""));
}

// A table with the rows "a" and "b", and a call of each function that sends requests. Those that
// read keep the bytes that have come.
struct Senders : TableRig {
  // `secure` switches wire security on for the table as well as for the rig. The two rows are
  // stored before any test body runs, and the tests rely on their order, "a" before "b".
  explicit Senders(bool secure = false)
      : TableRig({.name = secure ? "secure" : "standin",
                  .secure = secure,
                  .serverKey = std::string(32, 0x6b)}),
        table_(MakeTable("/t", {.families = {{"f"}}, .wireSecurity = secure})) {
    servers_.PutCell(FidOf(table_), "a", "f", "q", "first");
    servers_.PutCell(FidOf(table_), "b", "f", "q", "second");
    tablet_ = servers_.Tablets(FidOf(table_)).at(0).fid();
  }

  // Makes a request with the table's schema version, and with the client's credentials unless a
  // test has cleared signs_. It is for the functions that expect the caller to fill in the
  // credentials.
  template <class Request>
  Request Signed() {
    Request request;
    if (signs_) client_->AddCredentials(request.mutable_creds());
    request.set_schemaversion(table_->table().schemaVersion());
    return request;
  }
  static void AddKeys(GetRequest* request) {
    for (const char* key : {"a", "b"}) request->add_keys()->set_key(key);
  }
  // Copies the bytes, because the arena or buffer in which they lie ends with the calling
  // function.
  void Keep(const iovec& part) { bytes_.append(static_cast<char*>(part.iov_base), part.iov_len); }
  std::string Stored(const char* key) { return servers_.Get(FidOf(table_), key).at("f"); }

  int Get() {
    auto request = Signed<GetRequest>();
    AddKeys(&request);
    GetResponse reply;
    Arena arena;
    iovec values;
    const int err = DBGetRPC(table_, tablet_, &request, &reply, &values, &arena);
    if (err == 0) Keep(values);
    return err;
  }
  // Asks the same tablet twice for the same two keys, so a good reply has two equal parts.
  int MultiGet() {
    auto request = Signed<MultiTabletGetRequest>();
    for (int i = 0; i < 2; ++i) {
      AddKeys(request.add_requests());
      tablet_.CopyTo(request.mutable_requests(i)->mutable_tablet());
    }
    int serverId, err;
    // The binding is looked up here, because DBMultiTabletGetRPC takes the server from its caller
    // and does not search for one.
    RpcBinding* const master = client_->cidCache_.GetBinding(tablet_.cid(), true, &serverId, &err);
    MultiTabletGetResponse reply;
    Arena arena;
    std::vector<iovec> parts;
    err = DBMultiTabletGetRPC(table_, request, &reply, &parts, &arena, master);
    // After an error there must be no parts at all, not even those of the responses that were
    // good.
    EXPECT_EQ(err ? 0u : 2u, parts.size());
    // Only the last part is kept, so that the result can be compared with that of Get.
    if (!parts.empty()) Keep(parts.back());
    return err;
  }
  int Scan() {
    auto request = Signed<ScanRequest>();
    request.set_bufsz(65536);
    ScanResponse reply;
    std::unique_ptr<char[]> rows;
    size_t length;
    const int err = DBScanRPC(table_, tablet_, &request, &reply, &rows, &length);
    if (err == 0) Keep({rows.get(), length});
    return err;
  }
  int Put() { return PutValue("v"); }
  int PutValue(const std::string& value) {
    auto request = Signed<PutRequest>();
    PageSink payload;
    TestRow row("c", {.value = value});
    RowWriter(&payload, false).Add(&row, request.add_compressedrows());
    PutResponse reply;
    const int err = DBPutRPC(table_, tablet_, &request, &reply, payload.iov());
    // The call can succeed while the row was refused. The row's status is read only after success,
    // since a failed reply need not have one.
    return err ? err : reply.rowstatus(0);
  }
  // The request goes out without credentials or schema version, because DBIncrementRPC is expected
  // to add the credentials. Append and CheckAndPut do the same.
  int Increment() {
    IncrementRequest request;
    IncrementResponse reply;
    return DBIncrementRPC(table_, tablet_, &request, &reply);
  }
  int Append() {
    AppendRequest request;
    AppendResponse reply;
    return DBAppendRPC(table_, tablet_, &request, &reply);
  }
  int CheckAndPut() {
    CheckAndPutRequest request;
    CheckAndPutResponse reply;
    return DBCheckAndPutRPC(table_, tablet_, &request, &reply);
  }
  // Serves both update functions. `More` names the types of the further parameters, which are
  // passed value-initialized: for DBJsonUpdateAndGetRPC that is a null `replyLost`.
  template <auto Send, class... More>
  int Update() {
    UpdateAndGetRequest request;
    PageSink payload;
    TestRow row("c");
    ApiCommonPut* const rows[] = {&row};
    PrepareCompressedRowWithCond("c", "", rows, request.add_rows(), false, &payload);
    UpdateAndGetResponse reply;
    return Send(table_, tablet_, &request, &reply, payload.iov(), More{}...);
  }

  Inode* const table_;
  Fid tablet_;
  // A test clears this to send requests that name no user.
  bool signs_ = true;
  std::string bytes_;
};

struct Sender {
  int procedure;
  int (Senders::*send)();
  // How many requests go out if every answer is ESTALE: 2 if the function tries once more by
  // itself, 1 if it leaves that to its caller.
  int sendsWhenStale;
};
// MultiGet is not in the list, since it sends once to a given server and so has neither retries
// nor a failed search to test.
const Sender AllSenders[] = {
    {PutProc, &Senders::Put, 2},
    {GetProc, &Senders::Get, 2},
    {ScanProc, &Senders::Scan, 2},
    {IncrementProc, &Senders::Increment, 1},
    {AppendProc, &Senders::Append, 1},
    {CheckAndPutProc, &Senders::CheckAndPut, 1},
    {UpdateAndGetProc, &Senders::Update<DBUpdateAndGetRPC>, 2},
    {JsonUpdateAndGetProc, &Senders::Update<DBJsonUpdateAndGetRPC, bool*>, 2},
};

TEST(Senders, HowOftenTheyTry) {
  Senders rig;
  rig.client_->cidCache_.setHardMount(false);
  for (const Sender& sender : AllSenders) {
    const auto check = [&](standin::Fault fault, int code, int sends) {
      SCOPED_TRACE(testing::Message() << "procedure " << sender.procedure << ", code " << code);
      const int before = rig.TableCalls(sender.procedure);
      // The fault has to outlast all tries, or a late success would hide the code with which the
      // function gives up.
      fault.times = 100;
      rig.InjectIntoTables(sender.procedure, fault);
      EXPECT_EQ(code, (rig.*sender.send)());
      EXPECT_EQ(sends, rig.TableCalls(sender.procedure) - before);
      // Most of the 100 faults are still waiting at this point and would hit the next check.
      rig.Heal();
    };
    // A stale tablet is the one case in which the functions differ. The other codes end the call
    // at once, except for a server's wish to retry, which becomes EAGAIN after three sends.
    check({.status = ESTALE}, ESTALE, sender.sendsWhenStale);
    check({.status = ERANGE}, ERANGE, 1);
    check({.status = EOPNOTSUPP}, EOPNOTSUPP, 1);
    check({.refuse = 2}, ENOSYS, 1);
    check({.status = ServerAsksToRetry}, EAGAIN, 3);
  }
}

TEST(Senders, EndWithoutMemoryForTheirReply) {
  Senders rig;
  // The stored value alone is larger than the 100,000 bytes allowed below, so the cases without a
  // forgery fail on the rows themselves.
  rig.servers_.PutCell(rig.FidOf(rig.table_), "a", "f", "q", std::string(200'000, 'v'));
  const auto fill = [](auto* reply) {
    reply->mutable_accessresp()->set_qualifier(std::string(200'000, 'f'));
  };
  const struct {
    const char* what;
    int procedure;
    int (Senders::*send)();
    std::function<void(standin::Frame&)> forge = nullptr;
  } cases[] = {
      {"values", GetProc, &Senders::Get},
      {"values of several tablets", MultiTabletGetProc, &Senders::MultiGet},
      {"a scan's rows", ScanProc, &Senders::Scan},
      {"a message", IncrementProc, &Senders::Increment, standin::Change<IncrementResponse>(fill)},
      {"a message with values", GetProc, &Senders::Get, standin::Change<GetResponse>(fill)},
      {"what a small message tells", GetProc, &Senders::Get,
       standin::Change<GetResponse>([](auto* reply) {
         // An empty row takes a few bytes in the message but a whole object once it is parsed, so
         // a message below the limit can still need more memory than there is.
         for (int i = 0; i < 20'000; ++i) reply->add_rows();
       })},
  };
  for (const auto& c : cases) {
    rig.InjectIntoTables(c.procedure, {.forge = c.forge});
    const int before = rig.TableCalls(c.procedure);
    const std::string log = LogOf([&] {
      // The shortage ends with this block, which lets the last call of the loop succeed.
      const LittleMemory little(100'000);
      EXPECT_EQ(ENOMEM, (rig.*c.send)()) << c.what;
    });
    // Lack of memory in the client must neither cause another send nor be logged as a failed RPC.
    EXPECT_EQ(1, rig.TableCalls(c.procedure) - before) << c.what;
    EXPECT_THAT(log, testing::Not(HasSubstr("rpc err"))) << c.what;
    EXPECT_EQ(0, (rig.*c.send)()) << c.what;
  }
}

TEST(Senders, WithoutAServerTheCodeIsNegated) {
  Senders rig;
  // An empty Fid has cid 0, for which no server can be found. The negative sign tells this EINVAL
  // from the one for missing credentials.
  rig.tablet_ = Fid();
  const std::string log = LogOf([&] {
    for (const Sender& sender : AllSenders) {
      EXPECT_EQ(-EINVAL, (rig.*sender.send)()) << sender.procedure;
    }
  });
  for (const char* line : {"DBPutRPC failed on table /t, no server found for cid 0\n",
                           "Get failed on table /t, no server found for cid 0 fid 0.0.0\n",
                           "Scan failed on table /t, no server found for cid 0 fid 0.0.0\n"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
}

TEST(Senders, NothingLeavesInNobodysName) {
  Senders rig;
  rig.signs_ = false;
  for (const auto send : {&Senders::Put, &Senders::Get, &Senders::MultiGet, &Senders::Scan}) {
    EXPECT_EQ(EINVAL, (rig.*send)());
  }
  // The refusal has to come before the send, so the servers must not have seen a single call.
  for (const int procedure : {PutProc, GetProc, MultiTabletGetProc, ScanProc}) {
    EXPECT_EQ(0, rig.TableCalls(procedure));
  }

  // The functions that add credentials take the user of the thread. Their results are ignored,
  // because only the uid that arrived matters here.
  const ThreadIdentity user(TestUser(1234));
  rig.Increment();
  rig.Update<DBUpdateAndGetRPC>();
  EXPECT_EQ(1234u, rig.TableRequests<IncrementRequest>(IncrementProc).at(0).creds().uid());
  EXPECT_EQ(1234u, rig.TableRequests<UpdateAndGetRequest>(UpdateAndGetProc).at(0).creds().uid());
}

TEST(Senders, RowsArriveBothWays) {
  for (const bool secure : {false, true}) {
    SCOPED_TRACE(secure);
    Senders rig(secure);
    const std::string a = rig.Stored("a"), b = rig.Stored("b");
    EXPECT_EQ(0, rig.Get());
    // Emptying bytes_ lets the next read start afresh, since Keep appends.
    EXPECT_EQ(a + b, std::exchange(rig.bytes_, ""));
    EXPECT_EQ(0, rig.MultiGet());
    EXPECT_EQ(a + b, std::exchange(rig.bytes_, ""));
    EXPECT_EQ(0, rig.Scan());
    // A scan delivers each row's key in front of its values, while a get delivers values only.
    EXPECT_EQ("a" + a + "b" + b, rig.bytes_);

    // More than two pages of 8192 bytes, so the payload does not lie in one piece.
    const std::string value(20'000, 'v');
    EXPECT_EQ(0, rig.PutValue(value));
    EXPECT_EQ(value, rig.servers_.GetCell(rig.FidOf(rig.table_), "c", "f", "q"));
    EXPECT_EQ(secure, rig.TableRequests<PutRequest>(PutProc).at(0).has_putkey());
    EXPECT_EQ(0, rig.Update<DBUpdateAndGetRPC>());
    EXPECT_EQ(secure,
              rig.TableRequests<UpdateAndGetRequest>(UpdateAndGetProc).at(0).has_putencryptkey());
  }
}

TEST(Senders, EachPayloadHasAKeyOfItsOwnWhichItsResendsKeep) {
  Senders rig(/*secure=*/true);
  // The first of the recorded puts is answered with a wish to retry. Puts 0 and 1 therefore belong
  // to the first call, and put 2 to the second.
  const PutRecorder recorder(&rig, [](size_t number, PutResponse* reply) {
    if (number == 0) reply->set_status(ServerAsksToRetry);
  });
  std::string plain(24'576, 'p');
  // The pieces are split after five bytes, so encryption has to run on across the break.
  const iovec payload[] = {{plain.data(), 5}, {plain.data() + 5, plain.size() - 5}};
  auto request = rig.Signed<PutRequest>();
  PutResponse reply;
  ASSERT_EQ(0, DBPutRPC(rig.table_, rig.tablet_, &request, &reply, payload));
  // The request is the same object and still carries the first call's key, which has to be
  // replaced.
  ASSERT_EQ(0, DBPutRPC(rig.table_, rig.tablet_, &request, &reply, payload));

  const std::vector<PutRecorder::Put> puts = recorder.puts();
  ASSERT_EQ(3u, puts.size());
  for (const PutRecorder::Put& put : puts) {
    // Encryption adds 32 bytes to the 24,576 of the plain text.
    EXPECT_EQ(24'608u, put.payload.size());
    EXPECT_EQ(24'608u, put.request.encryptedlength());
    std::string opened;
    EXPECT_EQ(0, Security::Decrypt(put.request.putkey(), StringRef(put.payload), &opened));
    EXPECT_TRUE(opened == plain);
  }
  EXPECT_TRUE(puts[0].payload == puts[1].payload);
  EXPECT_EQ(puts[0].request.putkey().key(), puts[1].request.putkey().key());
  EXPECT_NE(puts[1].request.putkey().key(), puts[2].request.putkey().key());
}

using Forgery = std::function<void(Frame&)>;
using Values = google::protobuf::RepeatedPtrField<FamilyValueIndex>;

// `change` is captured by copy, because the forgery runs only when a reply arrives, long after
// this function has returned.
Forgery InRows(int procedure, std::function<void(GetResponse*)> change) {
  if (procedure == GetProc) return standin::Change<GetResponse>(change);
  return standin::Change<MultiTabletGetResponse>(
      [change](MultiTabletGetResponse* reply) { change(reply->mutable_responses(0)); });
}

// Changes the values of the first row in a reply.
Forgery InValues(int procedure, std::function<void(Values*)> change) {
  if (procedure == ScanProc) {
    return standin::Change<ScanResponse>(
        [change](ScanResponse* reply) { change(reply->mutable_rows(0)->mutable_values()); });
  }
  return InRows(procedure,
                [change](GetResponse* reply) { change(reply->mutable_rows(0)->mutable_values()); });
}

// Adds a value of 2^31 bytes. Two of them have 2^32 bytes, which is 0 in a sum of 32 bits.
void AddHalfOfAll(Values* values) {
  FamilyValueIndex* const value = values->Add();
  value->set_id(2);
  value->set_length(1u << 31);
}

std::vector<std::pair<const char*, Forgery>> Forgeries(int procedure, bool secure) {
  // Binds the procedure, so that the cases below need to name only their change.
  const auto inValues = std::bind_front(InValues, procedure);
  std::vector<std::pair<const char*, Forgery>> all = {
      {"a short payload", [](Frame& frame) { frame.bulk.pop_back(); }},
      {"a payload shorter than a seal", [](Frame& frame) { frame.bulk.resize(5); }},
      {"no payload", [](Frame& frame) { frame.bulk.clear(); }},
      {"a long payload", [](Frame& frame) { frame.bulk += 'x'; }},
      {"a length beyond the payload",
       inValues([](Values* values) { values->at(0).set_length(values->at(0).length() + 1); })},
      {"a length of 2^31", inValues(AddHalfOfAll)},
      {"lengths that wrap", inValues([](Values* values) {
         AddHalfOfAll(values);
         AddHalfOfAll(values);
       })},
      {"family 0", inValues([](Values* values) { values->at(0).set_id(0); })},
  };
  // Flipping one bit leaves all lengths right, so only the check of the tag can notice it. A plain
  // payload has no tag.
  if (secure) all.emplace_back("a bad tag", [](Frame& frame) { frame.bulk.back() ^= 1; });
  if (procedure == ScanProc) {
    all.emplace_back("a key beyond the payload", standin::Change<ScanResponse>([](auto* reply) {
                       reply->mutable_rows(1)->set_keylength(1000);
                     }));
    // The cases that follow change a row's offset or the list of responses, and are made for the
    // two gets.
    return all;
  }
  all.emplace_back("a row that ends outside its part", InRows(procedure, [](GetResponse* reply) {
                     reply->mutable_rows(1)->set_offset(reply->rows(1).offset() + 1);
                   }));
  all.emplace_back("an offset that wraps", InRows(procedure, [](GetResponse* reply) {
                     // With any length above 0 added, the end wraps around in 32 bits and would
                     // seem to lie within the payload.
                     reply->mutable_rows(1)->set_offset(UINT32_MAX);
                   }));
  if (procedure == MultiTabletGetProc) {
    all.emplace_back("too many responses", standin::Change<MultiTabletGetResponse>([](auto* reply) {
                       // MultiGet sends two requests, so a third response answers nothing that was
                       // asked.
                       reply->add_responses()->set_status(0);
                     }));
  }
  return all;
}

TEST(Senders, AForgedReplyFailsWithoutAnotherTry) {
  const std::pair<int, int (Senders::*)()> reads[] = {{GetProc, &Senders::Get},
                                                      {MultiTabletGetProc, &Senders::MultiGet},
                                                      {ScanProc, &Senders::Scan}};
  for (const bool secure : {false, true}) {
    Senders rig(secure);
    for (const auto& [procedure, read] : reads) {
      for (const auto& [what, forge] : Forgeries(procedure, secure)) {
        SCOPED_TRACE(testing::Message() << what << ", procedure " << procedure << ", " << secure);
        const int before = rig.TableCalls(procedure);
        rig.InjectIntoTables(procedure, {.forge = forge});
        EXPECT_EQ(EIO, (rig.*read)());
        // Another try would raise the count by more than one. Bad data must end the call at the
        // first reply.
        EXPECT_EQ(before + 1, rig.TableCalls(procedure));
        rig.Heal();
      }
      // The same rig has to read well again, so a refused reply leaves nothing behind.
      EXPECT_EQ(0, (rig.*read)());
    }
  }
}

TEST(Senders, ErrorTexts) {
  Senders rig;
  EXPECT_EQ("Success(0)", ErrorString(rig.table_, "ann", 0, nullptr));
  // The text is found by the absolute value, while the number keeps its sign.
  EXPECT_EQ("Stale File handle(-116)", ErrorString(rig.table_, "ann", -ESTALE, nullptr));
  AccessResponse access;
  access.set_action(AccessResponse::WRITE);
  // The family's number is translated into its name in the table, which is "f".
  access.set_family(1);
  EXPECT_EQ("Permission denied(13), action=WRITE, user=ann, family=f:",
            ErrorString(rig.table_, "ann", EACCES, &access));
}

}  // namespace
}  // namespace vorl::fs
