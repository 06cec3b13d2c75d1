// A client goes on asking for a container while its servers die.

#include <chrono>
#include <cstdio>
#include <string>
#include <thread>

#include "examples/connect.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/common/errors.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/rada.pb.h"
#include "fs/rpc/rpc_binding.h"
#include "testing/cluster/cluster.h"

using namespace vorl::fs;

namespace {

constexpr double LifeOfAServer = 0.9;  // seconds

double Now() {
  static const auto start = std::chrono::steady_clock::now();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Tell(const std::string& what) {
  printf("  %4.2f s   %s\n", Now(), what.c_str());
  fflush(stdout);
}

// Sends a request to the container's current master. Returns 0 and the port of the server that has
// answered, or an error code.
int Ask(ClusterClient* client, uint32_t cid, int* port) {
  struct WhoAnswers final : RequestSteps {
    int BeforeAttempt(Attempt* attempt) override {
      port = attempt->binding->port_;
      return 0;
    }
    int port = 0;
  } who;
  GetRootRequest request;
  request.set_cid(cid);
  if (const int err = client->AddCredentials(request.mutable_creds())) return err;
  GetRootResponse reply;
  const int err = Send(client, {.procedure = GetRootProc, .name = "GetRootProc", .isUpdate = true},
                       Fid::RootOf(cid), request, &reply, {.steps = &who});
  *port = who.port;
  return err;
}

// Sends requests until `end`, and prints a line whenever another server than before has answered.
// Returns the number of requests, or 0 if one has failed.
int AskAllTheTime(ClusterClient* client, standin::Cluster* cluster, uint32_t cid, double end) {
  int requests = 0;
  for (int master = -1; Now() < end; ++requests) {
    const double before = Now();
    int port = 0;
    if (const int err = Ask(client, cid, &port)) {
      printf("No answer: %s\n", STRERROR(err));
      return 0;
    }
    if (master >= 0 && port == cluster->server(master).port()) continue;
    for (master = 0; port != cluster->server(master).port();) ++master;
    char text[80];
    snprintf(text, sizeof text, "server %d answers, within %.1f ms", master,
             (Now() - before) * 1000);
    Tell(text);
  }
  return requests;
}

}  // namespace

int main() {
  standin::Cluster cluster({.servers = 3});
  const int cid = cluster.AddContainer({0, 1, 2});
  const auto client = Connect();

  printf("Three servers hold container %d. A client asks for it all the time.\n\n", cid);
  Now();  // the clock starts
  std::thread fate([&cluster] {
    for (const int server : {0, 1}) {
      std::this_thread::sleep_for(std::chrono::duration<double>(LifeOfAServer));
      Tell("server " + std::to_string(server) + " dies");
      cluster.KillServer(server);
    }
  });
  const int requests = AskAllTheTime(client.get(), &cluster, cid, 3 * LifeOfAServer);
  fate.join();
  if (requests == 0) return 1;

  const standin::Node& rada = cluster.rada();
  printf("\n%d requests, and each one was answered.\n", requests);
  printf("Questions to the location service: %d where it is, %d who takes over.\n",
         rada.Calls(RadaProgramId, rada::ContainerLookupProc),
         rada.Calls(RadaProgramId, rada::ContainerOnFileServerFailProc));
  return 0;
}
