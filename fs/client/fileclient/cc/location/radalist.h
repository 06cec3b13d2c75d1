#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <optional>
#include <vector>

namespace vorl::fs {

class RpcBinding;

// The servers of a location service in the order in which they are tried, each
// of them once.
//
// Any thread may use it. Servers are replaced, but never all taken away.
class RadaList {
 public:
  using Radas = std::vector<RpcBinding*>;
  static bool Has(const Radas& radas, const RpcBinding* rada);

  static constexpr size_t RadaTabSz = 50;

  int size() const { return numRadaBindings_; }
  Radas radas() const;

  // Answers the server to ask, or null if the list is empty. With `needsMaster` that is the master;
  // as long as none is known, the current server is taken for it.
  RpcBinding* GetCurrentRadaBinding(bool needsMaster);
  // Call this if the server `failed` didn't answer. The next request then goes to the server behind
  // it, unless another thread has moved on from it already.
  void MoveOn(RpcBinding* failed, bool needsMaster);

  // Adds a server at the end, in place of the last one if the list is full. The next request starts
  // again from the top. Answers false if the server is in the list already.
  bool Add(RpcBinding* rada);

  // Replaces the list by the servers that the location service names. Answers the servers of the
  // former list that failed, can't be reached or aren't named any more: they are tried late.
  Radas Replace(Radas active, Radas unreachable);

 private:
  std::atomic<int> numRadaBindings_{0};

  mutable std::mutex radaMtx_;
  Radas radaBinding_;  // guarded by radaMtx_, as all below
  size_t curRada_ = 0;
  std::optional<size_t> masterRadaIdx_;
};

}  // namespace vorl::fs
