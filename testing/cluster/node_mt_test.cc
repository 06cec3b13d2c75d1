#include "testing/cluster/node.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/plain_client.h"
#include "testing/cluster/seal.h"

// How many more calls of listen() fail, as if another process had taken the port since bind().
static std::atomic<int> portsToLose{0};

extern "C" int listen(int sock, int backlog) noexcept {
  if (portsToLose == 0) return syscall(SYS_listen, sock, backlog);
  --portsToLose;
  errno = EADDRINUSE;
  return -1;
}

namespace vorl::fs::standin {
namespace {

std::string FromHex(const std::string& hex) {
  std::string bytes;
  for (size_t i = 0; i < hex.size(); i += 2) bytes += std::stoi(hex.substr(i, 2), nullptr, 16);
  return bytes;
}

// A request to program 2345, procedure 3, and replies to it. Epoch, sequence, call and connection
// are 1.
constexpr int Program = 2345;
constexpr int Procedure = 3;
const std::string kRequest = FromHex(
    "000000200017020000e10d080115010000001d03002909200128013001600190010b"
    "0805");
const std::string kReply = FromHex(
    "0000002100140200007a08080115010000001d030029092001280130006001"
    "080044415441");
const std::string kStatus5 = FromHex(
    "0000001d00140200007a0d080115010000001d030029092001280130006001"
    "0805");
const std::string kUnknownProcedure =
    FromHex("0000001b00140000005a00080115010000001d020001002001280130006001");
const std::string kBadTicket =
    FromHex("0000001b00140000005b00080115010000001d030001002001280130006001");

// Turns a frame with sequence 1 into the n-th frame of its connection.
std::string Nth(int n, std::string frame) {
  constexpr int HdrXor = 9, Sequence = 24;
  frame[HdrXor] ^= frame[Sequence] ^ n;
  frame.at(Sequence) = n;
  return frame;
}

std::string WithBulk(std::string frame, const std::string& bulk) {
  frame[3] += bulk.size();
  return frame + bulk;
}

// A plain socket to a node.
class Client {
 public:
  explicit Client(int port, const char* ip = "127.0.0.1") {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, ip, &address.sin_addr);
    connected_ = connect(sock_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    const timeval patience = {10, 0};
    setsockopt(sock_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  }
  ~Client() { close(sock_); }

  bool connected() const { return connected_; }

  void Send(const std::string& bytes) { send(sock_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

  // Returns fewer than `size` bytes only at the end of the stream.
  std::string Receive(size_t size) {
    std::string bytes(size, '\0');
    // recv() would wait even when it is asked for 0 bytes.
    const ssize_t got = size > 0 ? recv(sock_, bytes.data(), size, MSG_WAITALL) : 0;
    bytes.resize(std::max<ssize_t>(got, 0));
    return bytes;
  }
  std::string Ask(const std::string& request, size_t replySize) {
    Send(request);
    return Receive(replySize);
  }
  bool AtEnd() {
    char byte;
    return recv(sock_, &byte, 1, 0) == 0;
  }

 private:
  const int sock_ = socket(AF_INET, SOCK_STREAM, 0);
  bool connected_;
};

void AnswerData(Call& call) {
  call.reply = std::string("\x08\x00", 2);
  call.bulkOut = "DATA";
}

TEST(Node, SpeaksTheWireProtocol) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  Client client(node.port());
  EXPECT_EQ(client.Ask(kRequest, kReply.size()), kReply);
  const std::string wakeUp(11, '\0');
  for (char byte : wakeUp + Nth(2, kRequest)) client.Send({byte});
  EXPECT_EQ(client.Receive(kReply.size()), Nth(2, kReply));
  client.Send(Nth(3, kRequest) + Nth(4, kRequest));
  EXPECT_EQ(client.Receive(2 * kReply.size()), Nth(3, kReply) + Nth(4, kReply));
  EXPECT_EQ(node.Log().back().message, "\x08\x05");
}

// Receives a reply and unseals it. Returns its header, which has 20 bytes, and its message.
std::string ReceiveSealed(Client* client, const std::string& prefix, size_t msgLen,
                          const std::string& key) {
  constexpr size_t SealedHdrLen = 52, SealLen = 32;
  EXPECT_EQ(client->Receive(15), FromHex(prefix));
  const auto header = Unseal(key, client->Receive(SealedHdrLen));
  const auto message = Unseal(key, client->Receive(msgLen + SealLen));
  return header && message ? *header + *message : "sealed with another key";
}

TEST(Node, SpeaksTheSecureFormOfIt) {
  const std::string ticket = FromHex(
      "020801f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff574f2c0ca52b98e0b322b70b6ede1cff778586c48e8c9c6dc6a681"
      "f34df15fb5178c4179d1304d5c550bc6dee0316431f31c029d051406ab7e5b82d2c45510e59c0ef6a04deefb3d37"
      "7c");
  const std::string serverKey(32, 0x11), userKey(32, 0x22);
  Node node({.serverKey = serverKey});
  node.HandleBytes(Program, Procedure, AnswerData);
  Client client(node.port());

  const std::string challenge = FromHex("080115010000001d0100a10f2001280130016001");
  client.Send(std::string(15, '\0') + FromHex("000000be015d000000342200000000") + ticket +
              Seal(userKey, challenge) + Seal(userKey, FromHex("0805")));
  const std::string answer = ReceiveSealed(&client, "000000890100000000344a00000000", 42, userKey);
  ASSERT_EQ(answer.size(), 62u);
  EXPECT_EQ(answer.substr(0, 28),
            FromHex("080115010000001d0100a10f2001280130006001080010061a220a20"));
  EXPECT_EQ(answer.substr(60), FromHex("2800"));
  const std::string sessionKey = answer.substr(28, 32);

  const std::string second = Nth(2, kRequest);
  client.Send(FromHex("000000660100000000372200000000") + Seal(sessionKey, second.substr(11, 23)) +
              Seal(sessionKey, FromHex("0805")) + "in");
  EXPECT_EQ(ReceiveSealed(&client, "000000650100000000342200000000", 2, sessionKey),
            Nth(2, kReply).substr(11, 22));
  EXPECT_EQ(client.Receive(4), "DATA");
}

TEST(Node, DoesWhatAFaultSays) {
  struct Case {
    const char* what;
    std::string reply;
    Fault fault;
    bool acts;
    bool closes;
  };
  const Case kCases[] = {
      {"status", kStatus5, {.status = 5}, false, false},
      {"unknown procedure", kUnknownProcedure, {.refuse = 2}, false, false},
      {"bad ticket", kBadTicket, {.refuse = 3}, false, false},
      {"dropped connection", "", {.drop = true}, false, true},
      {"lost reply", "", {.loseReply = true}, true, false},
      {"lost reply and connection", "", {.loseReply = true, .hangUp = true}, true, true},
      {"reply and close together", kReply, {.hangUp = true}, true, true},
      {"another sequence",
       Nth(9, kReply),
       {.forge = [](Frame& reply) { reply.header.set_sequence(9); }},
       true,
       false},
      {"another status",
       WithBulk(kStatus5, "DATA"),
       {.forge = Change<GetRootResponse>([](GetRootResponse* reply) { reply->set_status(5); })},
       true,
       false},
      {"closed in mid-reply",
       kReply.substr(0, 20),
       {.garble = [](std::string& bytes) { bytes.resize(20); }, .hangUp = true},
       true,
       true},
      {"replayed",
       kReply + kReply,
       {.garble = [](std::string& bytes) { bytes += bytes; }},
       true,
       false},
      {"byte by byte", kReply, {.oneByOne = true}, true, false},
      {"late", kReply, {.delayMillis = 10}, true, false},
  };
  Node node;
  std::atomic<int> acted{0};
  node.HandleBytes(Program, Procedure, [&](Call& call) {
    AnswerData(call);
    ++acted;
  });
  for (const Case& c : kCases) {
    acted = 0;
    node.Inject(Program, Procedure, c.fault);
    Client client(node.port());
    EXPECT_EQ(client.Ask(kRequest, c.reply.size()), c.reply) << c.what;
    if (c.closes) {
      EXPECT_TRUE(client.AtEnd()) << c.what;
    } else {
      EXPECT_EQ(client.Ask(Nth(2, kRequest), kReply.size()), Nth(2, kReply)) << c.what;
    }
    EXPECT_EQ(acted, c.acts + !c.closes) << c.what;
  }
}

TEST(Node, LeavesUnreadWhatFollowsOnAClosedConnection) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  node.Inject(Program, Procedure, {.drop = true});
  Client client(node.port());
  EXPECT_EQ(client.Ask(kRequest + Nth(2, kRequest), 0), "");
  EXPECT_TRUE(client.AtEnd());
  node.Stop();  // waits for the connection's thread
  EXPECT_EQ(node.Calls(Program, Procedure), 1);
}

TEST(Node, CountsFaultsDown) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  node.Inject(Program, Procedure, {.times = 2, .status = 5});
  node.Inject(Program, Procedure, {.refuse = 2});
  node.Inject(Program, Procedure, {.drop = true});
  Client client(node.port());
  EXPECT_EQ(client.Ask(kRequest, kStatus5.size()), kStatus5);
  EXPECT_EQ(client.Ask(Nth(2, kRequest), kStatus5.size()), Nth(2, kStatus5));
  EXPECT_EQ(client.Ask(Nth(3, kRequest), kUnknownProcedure.size()), Nth(3, kUnknownProcedure));
  node.Heal();
  EXPECT_EQ(client.Ask(Nth(4, kRequest), kReply.size()), Nth(4, kReply));
  EXPECT_EQ(node.Calls(Program, Procedure), 4);
}

TEST(Node, OneWaitingCallDoesNotHoldUpTheOthers) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  node.HandleBytes(
      Program, 2, [&](Call&) { node.WaitForCalls(Program, Procedure, 1); }, Run::OnOwnThread);
  // A request for procedure 2: its number and the header's check byte differ.
  std::string waiting = kRequest;
  waiting[9] ^= 2 ^ Procedure;
  waiting[19] = 2;
  Client client(node.port());
  client.Send(waiting);
  ASSERT_TRUE(node.WaitForCalls(Program, 2, 1));
  const std::string both = client.Ask(Nth(2, kRequest), kReply.size() + kUnknownProcedure.size());
  EXPECT_EQ(both.size(), kReply.size() + kUnknownProcedure.size());
}

TEST(Node, AnswersBeforeAllOfTheRequestHasCome) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  node.Inject(Program, Procedure, {.early = true});
  const std::string request = WithBulk(kRequest, "abc");
  Client client(node.port());
  EXPECT_EQ(client.Ask(request.substr(0, kRequest.size()), kReply.size()), kReply);
  EXPECT_EQ(client.Ask("abc" + Nth(2, kRequest), kReply.size()), Nth(2, kReply));
}

TEST(Node, TypedHandlersGetMessagesAndBulkData) {
  Node node;
  node.Handle<GetRootRequest, GetRootResponse>(
      Program, Procedure, [](const GetRootRequest& request, GetRootResponse* reply, Call& call) {
        reply->set_status(request.cid());
        call.bulkOut = call.bulkIn + "!";
      });
  const std::string bulk(100, 'x');
  const std::string expected = WithBulk(kStatus5, bulk + "!");
  Client client(node.port());
  EXPECT_EQ(client.Ask(WithBulk(kRequest, bulk), expected.size()), expected);
}

TEST(Node, ClosesOnBrokenRequests) {
  struct Case {
    const char* complaint;
    std::string request;
  };
  const auto with = [](size_t at, char byte) {
    std::string request = kRequest;
    request[at] = byte;
    return request;
  };
  std::string notAMessage = with(kRequest.size() - 2, 0x0a);
  notAMessage[10] ^= 0x08 ^ 0x0a;
  const Case kCases[] = {
      {"wrong check byte of the header", with(9, 0)},
      {"wrong check byte of the message", with(10, 0)},
      {"lengths that can't be: total 24, ticket 0, header 23, message 2", with(3, 24)},
      {"lengths that can't be: total 32, ticket 0, header 151, message 2", with(5, '\x97')},
      {"a header of no request", kReply},
      {"a sequence that doesn't rise", kRequest + kRequest},
      {"not a vorl.fs.GetRootRequest", notAMessage},
  };
  Node node;
  node.Handle<GetRootRequest, GetRootResponse>(Program, Procedure,
                                               [](const GetRootRequest&, GetRootResponse*) {});
  for (const Case& c : kCases) {
    node.Heal();
    node.Inject(Program, Procedure, {.loseReply = true});
    Client client(node.port());
    client.Send(c.request);
    EXPECT_TRUE(client.AtEnd()) << c.complaint;
    EXPECT_EQ(node.Complaints().back(), c.complaint);
  }
}

TEST(Node, KeepsItsPortsWhileStopped) {
  Node node({.addresses = {"127.0.0.1", "127.0.0.2"}});
  node.HandleBytes(Program, Procedure, AnswerData);
  for (int round = 0; round < 3; ++round) {
    Client first(node.port()), second(node.port(), "127.0.0.2");
    EXPECT_EQ(first.Ask(kRequest, kReply.size()), kReply);
    EXPECT_EQ(second.Ask(kRequest, kReply.size()), kReply);
    EXPECT_THROW(Node({.port = node.port()}), std::system_error);
    node.Stop();
    EXPECT_TRUE(first.AtEnd());
    EXPECT_FALSE(Client(node.port()).connected());
    EXPECT_FALSE(Client(node.port(), "127.0.0.2").connected());
    node.Start();
  }
  EXPECT_EQ(node.Calls(Program, Procedure), 6);
}

TEST(Node, ListensToThisHostOnly) {
  EXPECT_THROW(Node({.addresses = {"0.0.0.0"}}), std::system_error);
}

TEST(Node, KeepsFewerOfLargeRequests) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  PlainClient client(node.port());
  Key request;
  request.set_key(std::string(3 << 20, 'x'));
  for (int i = 0; i < 4; ++i) client.Call<Key>(Program, Procedure, request);
  EXPECT_EQ(node.Log().size(), 2u);
}

TEST(Node, StopsUnderLoad) {
  Node node;
  node.HandleBytes(Program, Procedure, AnswerData);
  node.Inject(Program, Procedure, {.times = 10, .delayMillis = 100'000});
  std::atomic<bool> done{false};
  std::vector<std::thread> clients;
  for (int i = 0; i < 8; ++i) {
    clients.emplace_back([&] {
      while (!done) {
        Client client(node.port());
        for (int n = 1; n < 100; ++n) {
          client.Send(Nth(n, kRequest));
          if (n > 10 && client.Receive(kReply.size()).size() < kReply.size()) break;
        }
      }
    });
  }
  for (int round = 1; round < 6; ++round) {
    node.WaitForCalls(Program, Procedure, 500 * round);
    node.Stop();
    node.Start();
  }
  done = true;
  node.Stop();
  for (std::thread& client : clients) client.join();
  EXPECT_THAT(node.Complaints(), testing::IsEmpty());
}

TEST(NodePort, IsAnotherIfTheFirstIsLost) {
  portsToLose = 1;
  EXPECT_NE(Node().port(), 0);
  EXPECT_EQ(portsToLose, 0);
}

}  // namespace
}  // namespace vorl::fs::standin
