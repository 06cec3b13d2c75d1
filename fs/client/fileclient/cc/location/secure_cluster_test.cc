#include "fs/client/fileclient/cc/location/nfsmonitor.h"
#include "fs/client/fileclient/cc/location/standin_testing.h"
#include "fs/common/security/clusterconf.h"
#include "fs/proto/fileserver.pb.h"

// The client's roads to the servers of a cluster that asks for tickets.
namespace vorl::fs {
namespace {

TEST(SecureCluster, ShowsTheRightTicketToEachServer) {
  StandinRig rig({.secure = true});
  ClusterConfParser clusters(nullptr);
  ASSERT_STREQ("standin", clusters.GetDefaultClusterName());
  LocatingClient client("standin");
  rig.Connect(&client);

  int serverId = 0, err = 0;
  RpcBinding* const server = client.cidCache_.GetBinding(1, true, &serverId, &err);
  ASSERT_NE(nullptr, server) << err;
  GetRootRequest request;
  request.set_cid(1);
  ASSERT_EQ(0, client.AddCredentials(request.mutable_creds()));
  GetRootResponse reply;
  EXPECT_EQ(0, RpcThr::SendRequest(server, FileServerProgramId, GetRootProc, &request, &reply));
  EXPECT_EQ(0, reply.status());
  EXPECT_NE(nullptr, server->sessionKey());

  NfsMonitor& monitor = client.cidCache_.posixClient().nfsMonitor();
  monitor.port_ = rig.cluster_.nfsMonitor().port();
  EXPECT_EQ(0, monitor.GenerateNfsMonTicket());
  EXPECT_EQ(0, monitor.SendReqToNfsMon({}));
  EXPECT_EQ(1, rig.cluster_.nfsMonitor().Calls(NFSServerMonitorProgramId, NFSMonProc));
}

}  // namespace
}  // namespace vorl::fs
