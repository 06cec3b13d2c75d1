#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "fs/common/clock.h"
#include "fs/rpc/rpc_binding.h"

namespace vorl::fs {

class Server;

// The bindings of a file server, one for each of its ports. All containers of the server have the
// same ones, so `data()` tells the server from others. They live as long as the cache.
using ServerBindings = std::span<RpcBinding* const>;

// One file server, as a cache knows it.
//
// Lives as long as its cache, at the same place. Any thread may use it.
class FServer {
 public:
  static constexpr int MaxBindings = 4;

  // The first binding tells the server from others.
  ServerBindings bindings() const { return {rpcBinding_, static_cast<size_t>(numBindings_)}; }
  // The containers are spread over the ports.
  RpcBinding* BindingFor(uint32_t cid) const { return rpcBinding_[cid % numBindings_]; }

  // Null if not known. The text lives as long as the cache.
  const char* hostname() const { return hostname_; }
  uint16_t port() const { return rpcBinding_[0]->port_; }

  bool isDown() const { return markedDownAt_ != 0; }
  // When the server was marked as down, in seconds; 0 while it is alive.
  uint32_t markedDownAt() const { return markedDownAt_; }
  void markDown();  // if it is down already, the time stays
  // Whether a read in a hurry has waited for the server in vain within the last minute. Reads then
  // prefer others.
  bool isSlow() const { return slowUntil_ != 0 && Clock::Get().WallSeconds() < slowUntil_; }
  uint32_t slowUntil() const { return slowUntil_; }
  void markSlow() { slowUntil_ = Clock::Get().WallSeconds() + 60; }
  void markAlive() { markedDownAt_ = 0; }

 private:
  friend class ServerTable;

  // Set before other threads see the server.
  RpcBinding* rpcBinding_[MaxBindings] = {};
  int numBindings_ = 0;

  std::atomic<const char*> hostname_{nullptr};
  std::atomic<uint32_t> markedDownAt_{0};
  std::atomic<uint32_t> slowUntil_{0};
};

// The file servers that a cache has met. Each has a row number, which no other server ever gets.
// Row 0 means none.
//
// Any thread may use it. Reading takes no lock.
class ServerTable {
 public:
  explicit ServerTable(const std::string& clusterName) : clusterName_(clusterName) {}

  // Answers the row of a server that the location service names. If the server has no row yet, it
  // gets one. `addressClass` is the client's class, see RadaClient::getIPType. Answers 0 if
  // the server has no address that this client could use, or if the table is full.
  int AddServer(const Server& server, int addressClass);

  // Answers null if no server has this row.
  FServer* Get(int row) const;
  // Doesn't check the row, so it must be one that AddServer has answered.
  FServer& operator[](uint32_t row) const { return rows_[row / RowsAtOnce][row % RowsAtOnce]; }

  // Answers a copy of `text` that lives as long as the table.
  const char* Intern(std::string_view text);

 private:
  static constexpr int MaxRows = 65536;
  static constexpr int RowsAtOnce = 64;

  int Find(RpcBinding* binding) const;

  const std::string clusterName_;
  std::atomic<int> serverCount_{1};  // rows in use

  std::mutex mtx_;  // held while a server or a text is added
  std::unique_ptr<FServer[]> rows_[MaxRows / RowsAtOnce];
  std::set<std::string, std::less<>> texts_;  // guarded by mtx_
};

}  // namespace vorl::fs
