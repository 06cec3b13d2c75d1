/*
 * Checks blocking calls against a node that can be told to misbehave: the code that each fault
 * yields, whether the binding works afterwards, and what the server sees in the header. The
 * fixture starts the layer, gives the node a handler whose reply depends on the request, and gets
 * a binding; its Call then compares status and data with what it asked for. The time-outs are
 * static members of RpcBinding and outlive a test, so they are put back by the test that changed
 * them or by the fixture's destructor.
 */
#include "fs/rpc/rpc_thr.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/call.h"
#include "fs/rpc/host_addresses.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

using standin::Fault;
using standin::Frame;

constexpr uint32_t Localhost = 0x7f000001;

// A server whose replies carry the request's inode number as their status, and
// as much bulk data as its generation says.
class RpcThrTest : public testing::Test {
 protected:
  RpcThrTest() {
    // Each test comes through here, but only the first success starts the layer. Later ones answer
    // the port in the options, which is 0, so 0 has to pass too.
    EXPECT_GE(RpcThr::Initialize(), 0);
    node_.Handle<GetattrRequest, GetattrResponse>(
        FileServerProgramId, GetattrProc,
        [](const GetattrRequest& request, GetattrResponse* reply, standin::Call& call) {
          reply->set_status(request.node().cinum());
          call.bulkOut.assign(request.node().uniq(), 'b');
        });
    binding_ = RpcBinding::GetBindingTo(1, &Localhost, node_.port());
  }
  // Runs even if an assertion ended the test early, so a short limit can't leak into the next
  // test.
  ~RpcThrTest() override { RpcBinding::connectTimeoutMillis_ = 0; }

  // Answers the call's code, or -1 for a reply that isn't the right one.
  int Call(size_t replyData = 0, size_t room = 0, size_t requestData = 0) {
    GetattrRequest request;
    request.mutable_node()->set_cid(1);
    // A new number for each call, so that the reply to an earlier one gives -1.
    request.mutable_node()->set_cinum(++calls_);
    request.mutable_node()->set_uniq(replyData);
    GetattrResponse reply;
    // `in` is compared at its full length, so a successful call needs `room` equal to `replyData`.
    // With 20 for both, the vectors below take 6 and 14 bytes.
    std::string in(room, ' '), out(requestData, 'o');
    const iovec from = {out.data(), out.size()};
    // Two vectors, so that the boundary between them lies in the data.
    const iovec to[] = {{in.data(), room / 3}, {in.data() + room / 3, room - room / 3}};
    const int err =
        RpcThr::SendRequest(binding_, FileServerProgramId, GetattrProc | patience_, &request,
                            &reply, {.data = {&from, 1}, .replyData = {to, 2}});
    if (err) return err;
    return reply.status() == calls_ && in == std::string(replyData, 'b') ? 0 : -1;
  }

  standin::Node node_;
  RpcBinding* binding_;
  int calls_ = 0;
  uint16_t patience_ = 0;  // bit 15, for calls that never time out
};

TEST_F(RpcThrTest, FaultsOnTheWire) {
  const auto lackStatus = [](Frame& reply) { reply.message.clear(); };
  // The expected ETIMEDOUT means that such a reply is ignored and the call goes on waiting,
  // whereas a wrong sequence number fails the call at once with EPROTO.
  const auto otherEpoch = [](Frame& reply) { reply.header.set_epoch(reply.header.epoch() + 1); };
  const auto otherSequence = [](Frame& reply) { reply.header.set_sequence(999); };
  const auto longHeader = [](Frame& reply) { reply.header.set_auth_data(std::string(140, 'a')); };
  const auto onlyPrefix = [](std::string& bytes) { bytes[3] = 11; };
  const auto shorter = [](std::string& bytes) { bytes[3] -= 5; };
  // The check bytes differ from run to run, as the header holds a random epoch.
  const auto otherHdrXor = [](std::string& bytes) { bytes[9] ^= 1; };
  const auto otherMsgXor = [](std::string& bytes) { bytes[10] ^= 1; };
  // Together with hangUp the connection ends one byte before the reply is complete.
  const auto cut = [](std::string& bytes) { bytes.resize(bytes.size() - 1); };
  constexpr size_t Large = 100'000;
  const struct {
    const char* what;
    Fault fault;
    // The sizes after it are the data asked for, the room for it and the data sent. So 21, 20 asks
    // for one byte more than fits.
    int code;
    size_t replyData = 0;
    size_t room = 0;
    size_t requestData = 0;
    bool timesOut = false;
  } kCases[] = {
      {"no fault", {.times = 0}, 0},
      {"reply byte by byte", {.oneByOne = true}, 0, 20, 20},
      {"wrong check byte of the header", {.garble = otherHdrXor}, EFAULT},
      {"wrong check byte of the message", {.garble = otherMsgXor}, EFAULT},
      {"header of more than 150 bytes", {.forge = longHeader}, E2BIG},
      {"totalLen 11", {.garble = onlyPrefix}, E2BIG},
      {"totalLen 5 bytes short", {.garble = shorter}, E2BIG},
      {"another epoch", {.forge = otherEpoch}, ETIMEDOUT, 0, 0, 0, true},
      {"another epoch, with bulk data", {.forge = otherEpoch}, ETIMEDOUT, Large, Large, 0, true},
      {"another sequence", {.forge = otherSequence}, EPROTO},
      {"unknown procedure", {.refuse = 2}, ENOSYS},
      {"bad ticket", {.refuse = 3}, 20021},
      {"closed in place of a reply", {.drop = true}, ECONNRESET},
      {"closed in mid-reply", {.garble = cut, .hangUp = true}, ECONNRESET},
      {"closed in mid-data", {.garble = cut, .hangUp = true}, ECONNRESET, Large, Large},
      {"reply and close together", {.hangUp = true}, 0},
      {"reply with bulk data and close together", {.hangUp = true}, 0, Large, Large},
      {"more bulk data than room, small", {.times = 0}, EPROTO, 21, 20},
      {"more bulk data than room, large", {.times = 0}, EPROTO, Large, Large - 1},
      {"a required field missing", {.forge = lackStatus}, EPROTO},
      {"a required field missing before bulk data", {.forge = lackStatus}, EPROTO, Large, Large},
      {"reply before the request has left", {.early = true}, 0, 20, 20, 50'000'000},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // StartRpc uses connectTimeoutMillis_ only for a binding that isn't connected. Without the
    // close, the case would wait for the much longer usual time-out.
    if (c.timesOut) {
      RpcThr::CloseBinding(binding_);
      RpcBinding::connectTimeoutMillis_ = 200;
    }
    // With times 0 the node behaves normally, and the expected code follows from the sizes alone.
    if (c.fault.times) node_.Inject(FileServerProgramId, GetattrProc, c.fault);
    EXPECT_EQ(Call(c.replyData, c.room, c.requestData), c.code);
    // 0 brings back the usual time-out. The next call may have to connect again and shouldn't be
    // held to 200 ms.
    RpcBinding::connectTimeoutMillis_ = 0;
    node_.Heal();  // on a busy machine a call may time out before it has left
    int after = Call(10, 10);
    // The peer may close the connection only now, and then this call fails too.
    if (c.fault.hangUp && after == ECONNRESET) after = Call(10, 10);
    EXPECT_EQ(after, 0) << "the call after it";
  }
  EXPECT_TRUE(node_.Complaints().empty());
}

// The node answers in turn, so the next reply comes behind the late one.
TEST_F(RpcThrTest, LateReplyIsDropped) {
  // Opens the connection that the last check expects to find still in use.
  EXPECT_EQ(Call(), 0);
  std::binary_semaphore timedOut{0};
  node_.HandleBytes(TestProgramId, 1, [&](standin::Call& call) {
    // Holds the reply back until the caller has given up, so that it is late however fast the
    // machine is.
    timedOut.acquire();
    call.bulkOut.assign(100'000, 'l');
  });
  RpcBinding::timeoutSeconds_ = 1;
  EXPECT_EQ(RpcThr::SendRequest(binding_, TestProgramId, 1, nullptr, nullptr), ETIMEDOUT);
  RpcBinding::timeoutSeconds_ = RpcBinding::MaxTimeout;
  timedOut.release();
  // Its reply comes behind 100,000 bytes that nobody wants. Unless exactly those are skipped, the
  // ten bytes of 'b' don't match.
  EXPECT_EQ(Call(10, 10), 0);
  EXPECT_EQ(node_.Log().back().connection, 1) << "which stays in use";
}

TEST_F(RpcThrTest, ServerComesBack) {
  EXPECT_EQ(Call(), 0);
  node_.Stop();
  // The binding isn't replaced: the same one fails while the node is stopped and connects again
  // once it is back.
  EXPECT_EQ(Call(), ECONNRESET);
  node_.Start();
  EXPECT_EQ(Call(), 0);
}

TEST_F(RpcThrTest, HeaderTellsWhoCalls) {
  std::vector<RpcHeader> headers;
  node_.Handle<GetattrRequest, GetattrResponse>(
      FileServerProgramId, SetattrProc,
      [&](const GetattrRequest&, GetattrResponse* reply, standin::Call& call) {
        headers.push_back(call.header);
        reply->set_status(0);
      });
  // Of 0x2b only 0x0b reaches the server; the bit 0x20 stays behind.
  binding_->flags_ = 0x2b;
  GetattrRequest request;
  GetattrResponse reply;
  constexpr uint16_t NoTimeout = 0x8000;
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(RpcThr::SendRequest(binding_, FileServerProgramId, SetattrProc | NoTimeout, &request,
                                  &reply),
              0);
  }
  const RpcHeader& first = headers[0];
  // Bit 15 isn't sent as part of the procedure number but as the header's donottimeout field.
  EXPECT_EQ(first.program_proc(), FileServerProgramId << 16 | SetattrProc);
  EXPECT_TRUE(first.donottimeout());
  EXPECT_EQ(first.flags(), 0x0b);
  EXPECT_EQ(first.sequence(), 1);
  EXPECT_EQ(headers[19].sequence(), 20);
  uint32_t ips[HostAddresses::MaxIps];
  const int count = RpcThr::GetLocalIpAddresses(ips, std::size(ips));
  EXPECT_EQ(std::vector<uint32_t>(first.ipaddr().begin(), first.ipaddr().end()),
            std::vector<uint32_t>(ips, ips + count));

  // The peer learns the host id from the first calls.
  EXPECT_TRUE(headers[16].has_myid());
  // Indexes start at 0, so the 17th call still carries the id and the 18th no longer does.
  EXPECT_FALSE(headers[17].has_myid());
}

TEST_F(RpcThrTest, SomeCallsNeverTimeOut) {
  // One delayed reply for each of the three calls. 400 ms is well over the limit of 100 ms, so a
  // call that succeeds has ignored the limit.
  node_.Inject(FileServerProgramId, GetattrProc, {.times = 3, .delayMillis = 400});
  RpcBinding::connectTimeoutMillis_ = 100;
  EXPECT_EQ(Call(), ETIMEDOUT);
  // The limit holds only for a binding that must connect, so the connection is closed before each
  // further call. Otherwise success would prove nothing.
  RpcThr::CloseBinding(binding_);
  patience_ = 0x8000;
  EXPECT_EQ(Call(), 0);
  RpcThr::CloseBinding(binding_);
  patience_ = 0;
  // The second way to lift the limit: for the whole binding, without bit 15 in the procedure.
  binding_->doNotTimeout_ = true;
  EXPECT_EQ(Call(), 0);
}

TEST(RpcThr, AllConnectionsCarryTheirShare) {
  ASSERT_GE(RpcThr::Initialize(), 0);
  standin::Node node({.addresses = {"127.0.0.1", "127.0.0.2", "127.0.0.3"}});
  node.HandleBytes(TestProgramId, 1, [](standin::Call&) {});
  const uint32_t ips[] = {Localhost, Localhost + 1, Localhost + 2};
  RpcBinding* binding = RpcBinding::GetBindingTo(3, ips, node.port());
  std::map<int, int> calls;
  // The size is tested first because calls[3] would itself add an entry to the map.
  while (calls.size() < 3 || calls[3] < 10) {
    ASSERT_EQ(RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, nullptr), 0);
    // Calls are made one at a time, so the last entry of the log belongs to the call that has just
    // ended.
    ++calls[node.Log().back().connection];
    // Ends the loop if the third connection never gets its share.
    ASSERT_LT(calls[1], 10'000);
  }
  for (int connection : {1, 2}) EXPECT_GE(calls[connection], 9);
}

TEST_F(RpcThrTest, CallbackRunsOnTheQueueOfItsCaller) {
  // A thread of its own, so that the queue id set here doesn't stick to the thread that runs the
  // other tests.
  std::thread([this] {
    GlobalDispatch::SetMyCpuQid(CpuQ_Compress1, 0);
    GetattrRequest request;
    GetattrResponse reply;
    RpcWorkArea wa;
    ASSERT_EQ(wa.frame.SetMessage(&request), 0);
    wa.reply.Expect(&reply);
    wa.programId = FileServerProgramId;
    wa.procedureId = GetattrProc;
    wa.timeoutMillis_ = 10'000;
    // Marks that the callback hasn't run. It runs on this thread, inside Dispatch, so a plain int
    // is enough. The loop also keeps `wa` and `reply` alive on this stack until then.
    int result = -1;
    wa.cbarg_ = &result;
    wa.doneCB_ = [](void* arg, int err) {
      EXPECT_EQ(MyCpuQid(), CpuQ_Compress1);
      *static_cast<int*>(arg) = err;
    };
    binding_->SendRequest(&wa);
    while (result == -1) GlobalDispatch::Dispatch(false);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(wa.reply.Parse(), 0);
    // The request names no node, so its inode number reads as 0 and comes back as the status.
    EXPECT_EQ(reply.status(), 0);
  }).join();
}

TEST_F(RpcThrTest, RawReply) {
  std::string request = "\x0a\x02\x10\x07", reply;  // inode number 7
  const auto take = [](uint32_t length, const uint8_t* bytes, void* arg) {
    static_cast<std::string*>(arg)->assign(reinterpret_cast<const char*>(bytes), length);
  };
  EXPECT_EQ(RpcThr::SendRawRequest(binding_, FileServerProgramId, GetattrProc, request.data(),
                                   request.size(), take, &reply),
            0);
  EXPECT_EQ(reply, std::string("\x08\x07"));

  request = "\x0a\x02\x18\x07";  // generation 7, for which 7 bytes of data come
  reply = "none";
  // SendRawRequest offers no room for bulk data, so the 7 bytes make the call fail. `take` runs
  // only after success, hence `reply` keeps "none".
  EXPECT_EQ(RpcThr::SendRawRequest(binding_, FileServerProgramId, GetattrProc, request.data(),
                                   request.size(), take, &reply),
            EPROTO);
  EXPECT_EQ(reply, "none");
}

TEST_F(RpcThrTest, CallerPlacesTheDataOnceHeKnowsTheReply) {
  struct Placed {
    GetattrResponse reply;
    std::string data;
    iovec iov;
    int status = -1;
  } placed;
  const auto setup = [](void* arg, int moreToRead, int* iovlen, iovec** iov) {
    auto* placed = static_cast<Placed*>(arg);
    // Copies the status while the callback runs, to show that the reply is already parsed before
    // its data is placed.
    placed->status = placed->reply.status();
    placed->data.resize(moreToRead);
    // The vector lives in Placed because the caller reads it through the pointer after this
    // callback has returned.
    placed->iov = {placed->data.data(), placed->data.size()};
    *iov = &placed->iov;
    *iovlen = 1;
  };
  // `placed` serves both rounds. The second must replace status 6 by 1048577, so a leftover from
  // the first is noticed.
  for (int size : {5, 1 << 20}) {
    GetattrRequest request;
    request.mutable_node()->set_cinum(size + 1);
    request.mutable_node()->set_uniq(size);
    uint32_t got = 0;
    EXPECT_EQ(RpcThr::SendRequestWithIovSetupCB(binding_, FileServerProgramId, GetattrProc,
                                                &request, &placed.reply, setup, &placed, &got),
              0);
    EXPECT_EQ(got, size);
    EXPECT_EQ(placed.status, size + 1);
    EXPECT_TRUE(placed.data == std::string(size, 'b'));
  }
}

// A forked child has the sockets, but no thread that could read from them.
TEST_F(RpcThrTest, ForkedChildHearsThatItCannotCall) {
  // Connects first, so that the child inherits a binding with an open connection.
  EXPECT_EQ(Call(), 0);
  const pid_t child = fork();
  if (child == 0) {
    // Kills the child if its call hangs; waitpid then returns with a status other than 0.
    alarm(60);
    // _exit skips the exit handlers and static destructors that the child has inherited from the
    // test process.
    _exit(RpcThr::Initialize() < 0 && Call() == ENOTCONN ? 0 : 1);
  }
  int status = -1;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  // The child's exit has closed its copies of the sockets, which must not disturb the parent's
  // connection.
  EXPECT_EQ(Call(), 0);
}

}  // namespace
}  // namespace vorl::fs
