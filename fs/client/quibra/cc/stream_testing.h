#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <map>
#include <string>
#include <system_error>
#include <vector>

#include "fs/common/eventually_testing.h"
#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/stream_service.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {

// Runs a split or merge at a random place, which the cluster may refuse.
inline void UnlessRefused(const std::function<void()>& change) {
  try {
    change();
  } catch (const std::system_error&) {
  }
}

// The clusters of a test program. They live as long as the process, for stream clients never
// release a cluster. "one" is the default cluster. A program that wants a clock of its own sets
// that up before it calls Get().
struct StreamWorld {
  static constexpr int Servers = 3;

  static StreamWorld& Get() {
    static StreamWorld world;
    return world;
  }

  StreamWorld() {
    one.installRoot().Write("conf/vorl-clusters.conf",
                            one.ClustersFileLine() + two.ClustersFileLine());
  }

  standin::Cluster two{{.name = "two", .servers = Servers}};
  // Made last, so that its install root becomes the process's.
  standin::Cluster one{{.name = "one", .servers = Servers}};
};

// A test with streams of its own in cluster "one". Calls() counts from the beginning of the test,
// or from the last ForgetCalls().
class StreamTest : public testing::Test {
 protected:
  StreamTest() { ForgetCalls(); }
  ~StreamTest() override { Heal(); }

  // A path that no other test has, and no other run of the same test in this process.
  static std::string NewPath() {
    static int count = 0;
    return "/s" + std::to_string(++count);
  }
  // Makes `path_` a stream.
  void AddStream(const standin::StreamOptions& options = {}) {
    fid_ = cluster_.AddStream(path_, options);
  }
  std::string Topic(const std::string& name) const { return path_ + ":" + name; }

  // These functions cover all servers of the cluster. Each server gets the fault for itself: with 2
  // `times`, it strikes twice on each.

  void Inject(int program, int procedure, const standin::Fault& fault) {
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      cluster_.server(i).Inject(program, procedure, fault);
    }
  }
  template <class Reply>
  void Forge(int program, int procedure, std::function<void(Reply*)> change, int times = 1) {
    Inject(program, procedure,
           {.times = times, .forge = standin::Change<Reply>(std::move(change))});
  }
  bool AnyDelayed() const {
    using std::chrono::milliseconds;
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      if (cluster_.server(i).WaitForDelayed(1, milliseconds(0))) return true;
    }
    return false;
  }
  void Heal() {
    for (int i = 0; i < StreamWorld::Servers; ++i) cluster_.server(i).Heal();
  }
  void ForgetCalls() {
    before_.clear();
    for (int program : {FileServerProgramId, DBServerProgramId, QuibraServerProgramId}) {
      for (int procedure = 0; procedure < 128; ++procedure) {
        const int calls = Calls(program, procedure);
        before_[{program, procedure}] = calls;
      }
    }
  }
  int Calls(int program, int procedure) {
    const auto before = before_.find({program, procedure});
    int calls = before == before_.end() ? 0 : -before->second;
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      calls += cluster_.server(i).Calls(program, procedure);
    }
    return calls;
  }
  // The requests in the servers' logs, those of earlier tests included.
  template <class Request>
  std::vector<Request> Requests(int program, int procedure) {
    std::vector<Request> requests;
    for (int i = 0; i < StreamWorld::Servers; ++i) {
      for (const standin::Request& call : cluster_.server(i).Log()) {
        if (call.program != program || call.procedure != procedure) continue;
        requests.emplace_back().ParseFromString(call.message);
      }
    }
    return requests;
  }

  standin::Cluster& cluster_ = StreamWorld::Get().one;
  standin::StreamService& streams_ = cluster_.streams();
  standin::TableService& tables_ = cluster_.tables();
  const std::string path_ = NewPath();
  FidMsg fid_;

 private:
  std::map<std::pair<int, int>, int> before_;
};

}  // namespace vorl::fs
