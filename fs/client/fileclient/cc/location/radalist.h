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

  // Whom to ask, null if there is nobody. As long as no master is known, the
  // current server is taken for it.
  RpcBinding* GetCurrentRadaBinding(bool needsMaster);
  // Whoever asks next asks the next one, unless another thread has moved on from
  // `failed` already.
  void MoveOn(RpcBinding* failed, bool needsMaster);

  // At the end; the next request starts again from the top. False if it is there
  // already, or if the list is full.
  bool Add(RpcBinding* rada);

  // What the location service says of itself. Answers those of the former list
  // that can't be reached or failed: they are tried late.
  Radas Replace(Radas active, Radas unreachable);

 private:
  std::atomic<int> numRadaBindings_{0};

  mutable std::mutex radaMtx_;
  Radas radaBinding_;  // guarded by radaMtx_, as all below
  size_t curRada_ = 0;
  std::optional<size_t> masterRadaIdx_;
};

}  // namespace vorl::fs
