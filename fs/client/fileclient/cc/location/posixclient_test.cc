#include "fs/client/fileclient/cc/location/posixclient.h"

#include <errno.h>
#include <gmock/gmock.h>

#include "fs/client/fileclient/cc/location/nfsmonitor.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/host/build_version.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {
namespace {

using rada::FileServerCommand;
using rada::FileServerHeartbeatProc;
using rada::FileServerHeartbeatRequest;
using rada::FileServerRegisterProc;
using rada::FileServerRegisterRequest;
using rada::FileServerRegisterResponse;
using testing::ElementsAre;
using testing::IsEmpty;

NetworkLink Link(const char* name, uint32_t ip) {
  NetworkLink link;
  link.name = name;
  link.macAddress = "02:42:ac:11:00:02";
  link.ip = ip;
  link.netmask = 0xffffff00;
  link.hasCarrier = true;
  return link;
}

class PosixClientTest : public StandinTest {
 protected:
  PosixClientTest() {
    Connect(&client_);
    PosixClient& posix = client_.cidCache_.posixClient();
    posix.nfsMonitor().port_ = cluster_.nfsMonitor().port();
    posix.readNetworkLinks_ = [this] { return links_; };
  }

  // Answers the error, and minus one if all went well but the client has to stop.
  int Register(const char* mntPath = "/mnt", int type = 0, bool asNfs = false) {
    bool shutdown = false;
    const int err =
        client_.cidCache_.RegisterPosixClient(mntPath, type, &fsId_, &shutdown, asNfs, 30);
    EXPECT_TRUE(shutdown || err == 0);
    return err == 0 && shutdown ? -1 : err;
  }
  FileServerRegisterRequest Registration() {
    return LastRequest<FileServerRegisterRequest>(FileServerRegisterProc);
  }

  // Whether the client is to register again.
  bool Beat(bool asNfs = false) {
    bool reregister = false;
    EXPECT_EQ(0, client_.cidCache_.PosixClientHeartbeat(fsId_, &reregister, asNfs));
    return reregister;
  }

  // All commands that the NFS monitor got.
  std::vector<int> Forwarded() {
    std::vector<int> works;
    for (const standin::Request& call : cluster_.nfsMonitor().Log()) {
      NFSMonRequest request;
      request.ParseFromString(call.message);
      for (const auto& command : request.fileservercmds()) works.push_back(command.work());
    }
    return works;
  }

  LocatingClient client_{"standin"};
  std::vector<NetworkLink> links_ = {Link("eth0", 0x0a000001), Link("eth1", 0)};
  uint64_t fsId_ = 0;
};

TEST_F(PosixClientTest, TellsWhoItIs) {
  fsId_ = 77;
  ASSERT_EQ(0, Register());
  const FileServerRegisterRequest sent = Registration();
  FileServerRegisterRequest expected;
  expected.set_fileserverid(77);
  *expected.mutable_serveraddresses() = sent.serveraddresses();
  for (const IPAddress& address : sent.serveraddresses()) {
    EXPECT_NE(0, address.host());
    EXPECT_EQ("localhost", address.hostname());
  }
  EXPECT_TRUE(sent.has_hbstats());
  *expected.mutable_hbstats() = sent.hbstats();
  client_.AddCredentials(expected.mutable_creds());
  expected.set_buildversion(getVorlBuildVersion());
  expected.set_nfsserver(true);
  for (const char* name : {"eth0", "eth1"}) {
    InterfaceInfo* const device = expected.add_devices();
    device->set_serverid(77);
    device->set_hostname("localhost");
    device->set_devicename(name);
    device->set_macaddress("02:42:ac:11:00:02");
  }
  expected.mutable_devices(0)->set_ip(0x0a000001);
  expected.mutable_devices(0)->set_netmask(0xffffff00);
  expected.set_hostname("localhost");
  expected.set_registerasclient(true);
  expected.set_heartbeatintervalmillisec(30000);
  expected.mutable_posixclientinfo()->set_clienttype(rada::TANVEL);
  expected.mutable_posixclientinfo()->set_mountpath("/mnt");
  expected.mutable_posixclientinfo()->set_owner(client_.userName());
  EXPECT_EQ(expected.SerializeAsString(), sent.SerializeAsString());

  ASSERT_EQ(0, Register("/mnt", 0, true));
  expected.clear_posixclientinfo();
  expected.clear_registerasclient();
  *expected.mutable_hbstats() = Registration().hbstats();
  EXPECT_EQ(expected.SerializeAsString(), Registration().SerializeAsString());

  for (const auto& [type, sentType] : {std::pair(1, rada::MORIX), std::pair(2, rada::QUELDAN),
                                       std::pair(5, rada::QUELDAN), std::pair(-1, rada::QUELDAN)}) {
    ASSERT_EQ(0, Register("/mnt", type));
    EXPECT_EQ(sentType, Registration().posixclientinfo().clienttype()) << type;
  }
}

TEST_F(PosixClientTest, HasTheSameIdEachTime) {
  std::vector<uint64_t> ids;
  for (const char* path : {"/data", "/data", "/mnt"}) {
    fsId_ = 0;
    ASSERT_EQ(0, Register(path));
    EXPECT_EQ(fsId_, static_cast<uint64_t>(Registration().fileserverid()));
    ids.push_back(fsId_);
  }
  const FileServerRegisterRequest last = Registration();
  const uint32_t ip = last.serveraddresses_size() > 0 ? last.serveraddresses(0).host() : 0;
  EXPECT_EQ(0x17a9557c9cac75fau, ids[0] ^ ip);
  EXPECT_EQ(ids[0], ids[1]);
  EXPECT_NE(ids[0], ids[2]);
}

TEST_F(PosixClientTest, StopsIfItCantRegister) {
  for (const std::string& name : {std::string(), std::string("\n"), std::string(256, 'h')}) {
    cluster_.installRoot().Write("hostname", name);
    EXPECT_EQ(ENOENT, Register()) << name;
  }
  EXPECT_EQ(0, Calls(FileServerRegisterProc));
  cluster_.installRoot().Write("hostname", std::string(255, 'h') + "\nmore");
  EXPECT_EQ(0, Register());
  EXPECT_EQ(std::string(255, 'h'), Registration().hostname());

  Inject(FileServerRegisterProc, {.status = EINVAL});
  EXPECT_EQ(EINVAL, Register());
  Inject(FileServerRegisterProc, {.refuse = 2});
  EXPECT_EQ(ENOSYS, Register());
  for (const bool asNfs : {false, true}) {
    Forge<FileServerRegisterResponse>(
        FileServerRegisterProc, [](auto* reply) { reply->set_isposixclientsupported(false); });
    EXPECT_EQ(asNfs ? 0 : -1, Register("/mnt", 0, asNfs));
  }
}

TEST_F(PosixClientTest, CarriesOutCommands) {
  ASSERT_EQ(0, Register());
  const struct {
    std::vector<int> works;
    bool reregister;
    std::vector<int> forwarded;
  } kCases[] = {
      {{}, false, {}},    {{1, 18, 9}, false, {}},
      {{7}, true, {}},    {{16, 9, 15, 17}, false, {16, 15, 17}},
      {{21}, true, {21}},
  };
  std::vector<int> forwarded;
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::PrintToString(c.works));
    for (int work : c.works) {
      FileServerCommand command;
      command.set_work(static_cast<FileServerCommand::FileServerWork>(work));
      cluster_.location().QueueCommand(command);
    }
    EXPECT_EQ(c.reregister, Beat());
    forwarded.insert(forwarded.end(), c.forwarded.begin(), c.forwarded.end());
    EXPECT_EQ(forwarded, Forwarded());
  }
  EXPECT_EQ(2, cluster_.nfsMonitor().Calls(NFSServerMonitorProgramId, NFSMonProc));
}

TEST_F(PosixClientTest, ReportsAddressesThatTheMonitorCouldntTake) {
  ASSERT_EQ(0, Register());
  const struct {
    const char* what;
    standin::Fault fault;
    int64_t reported;  // the failed address in the next heartbeat; 0: none
  } kCases[] = {
      {"fails on one",
       {.forge = standin::Change<NFSMonResponse>(
            [](auto* reply) { reply->add_failedvips()->set_vipstart(5); })},
       5},
      {"fails",
       {.forge = standin::Change<NFSMonResponse>([](auto* reply) {
          reply->set_status(EIO);
          reply->add_failedvips()->set_vipstart(6);
        })},
       5},
      {"dies", {.drop = true}, 5},
      {"takes all", {}, 0},
  };
  for (const auto& c : kCases) {
    cluster_.nfsMonitor().Inject(NFSServerMonitorProgramId, NFSMonProc, c.fault);
    FileServerCommand command;
    command.set_work(FileServerCommand::TAKEOVER_VIRTUAL_IP);
    cluster_.location().QueueCommand(command);
    Beat();
    Beat(true);
    FileServerHeartbeatRequest expected;
    expected.set_fileserverid(fsId_);
    client_.AddCredentials(expected.mutable_creds());
    expected.set_nfsserver(true);
    if (c.reported) expected.add_failedvips()->set_vipstart(c.reported);
    auto sent = LastRequest<FileServerHeartbeatRequest>(FileServerHeartbeatProc);
    EXPECT_TRUE(sent.has_hbstats());
    sent.clear_hbstats();
    EXPECT_EQ(expected.SerializeAsString(), sent.SerializeAsString()) << c.what;
  }
}

TEST_F(PosixClientTest, NoticesNewDevices) {
  ASSERT_EQ(0, Register());
  std::swap(links_[0], links_[1]);
  for (int i = 1; i <= 8; ++i) EXPECT_FALSE(Beat()) << i;
  links_[0].ip = 0x0a000002;
  for (int i = 1; i <= 7; ++i) EXPECT_FALSE(Beat()) << i;
  EXPECT_THAT(Forwarded(), IsEmpty());
  EXPECT_TRUE(Beat());
  EXPECT_THAT(Forwarded(), ElementsAre(FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS));
  EXPECT_EQ(15, Calls(FileServerHeartbeatProc));
  for (int i = 1; i <= 8; ++i) EXPECT_FALSE(Beat()) << i;
}

}  // namespace
}  // namespace vorl::fs
