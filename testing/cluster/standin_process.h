#pragma once

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <type_traits>

#include "testing/cluster/cluster.h"

namespace vorl::fs::standin {

// A stand-in cluster in a process of its own, so that it shares no allocator and no lock with what
// is measured or watched. Make it before the program starts threads, for it forks.
//
//   StandinProcess standin({.servers = 1});
//   const Fid dir = standin.Run([n](Cluster& c) { return Fid(c.files().MakeDir(Name(n))); });
class StandinProcess {
 public:
  explicit StandinProcess(const ClusterOptions& options) : options_(options) {
    int ends[2];
    Need(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) == 0, "no sockets");
    fflush(stdout);
    Need((pid_ = fork()) >= 0, "no process");
    socket_ = ends[pid_ == 0];
    close(ends[pid_ != 0]);
    if (pid_ == 0) {
      Serve();
      _exit(0);
    }
    const auto home = Run([](Cluster& cluster) {
      std::array<char, 1024> path = {};
      cluster.installRoot().path().copy(path.data(), path.size() - 1);
      return path;
    });
    setenv("VORL_HOME", home.data(), 1);
    if (options.secure) {
      setenv("VORL_TICKETFILE_LOCATION",
             (home.data() + std::string("/") + Cluster::TicketFile).c_str(), 1);
    }
  }
  ~StandinProcess() {
    shutdown(socket_, SHUT_RDWR);
    close(socket_);
    waitpid(pid_, nullptr, 0);
  }
  StandinProcess(const StandinProcess&) = delete;
  StandinProcess& operator=(const StandinProcess&) = delete;

  // Runs `work` in the other process, which is a fork of this program, and returns its result. What
  // `work` captures and returns travels as bytes: plain values, no pointers or references.
  template <class Work, class Result = std::invoke_result_t<Work, Cluster&>>
  Result Run(const Work& work) {
    static_assert(std::is_trivially_copyable_v<Work> && std::is_trivially_copyable_v<Result>);
    static_assert(sizeof(Work) <= sizeof(Order::work));
    Order order = {[](const Order& received, Cluster& cluster, int socket) {
      const Result result = (*reinterpret_cast<const Work*>(received.work))(cluster);
      return send(socket, &result, sizeof result, MSG_NOSIGNAL) > 0;
    }};
    new (order.work) Work(work);
    Result result = {};
    std::lock_guard<std::mutex> hold(mtx_);
    Need(send(socket_, &order, sizeof order, MSG_NOSIGNAL) > 0 &&
             read(socket_, &result, sizeof result) > 0,
         "the stand-in has gone");
    return result;
  }

  // Returns how often a procedure was called, at all file servers together.
  int Calls(int procedure, int program = FileServerProgramId) {
    return Run([=, servers = options_.servers](Cluster& cluster) {
      int calls = 0;
      for (int i = 0; i < servers; ++i) calls += cluster.server(i).Calls(program, procedure);
      return calls;
    });
  }

  const ClusterOptions& options() const { return options_; }

 private:
  static void Need(bool done, const char* what) {
    if (done) return;
    fprintf(stderr, "stand-in process: %s\n", what);
    exit(1);
  }

  struct Order {
    bool (*run)(const Order&, Cluster&, int socket);
    alignas(16) char work[256] = {};
  };

  void Serve() {
    Cluster cluster(options_);
    Order order = {};
    while (read(socket_, &order, sizeof order) > 0 && order.run(order, cluster, socket_)) {
    }
  }

  const ClusterOptions options_;
  pid_t pid_;
  std::mutex mtx_;  // held from an order to its answer
  int socket_;
};

}  // namespace vorl::fs::standin
