/*
 * Keeps the servers in one vector and walks through it with two positions, one for ordinary
 * requests and one for those that need the master. A caller takes the current server and hands it
 * to MoveOn if it fails, which steps on and wraps round at the end. Add and Replace change the
 * vector and set both positions back. One mutex guards this state; the size is also kept in an
 * atomic, so that it can be read without the lock.
 */
#include "fs/client/fileclient/cc/location/radalist.h"

#include <algorithm>
#include <random>

namespace vorl::fs {

bool RadaList::Has(const Radas& radas, const RpcBinding* rada) {
  return std::find(radas.begin(), radas.end(), rada) != radas.end();
}

RadaList::Radas RadaList::radas() const {
  std::lock_guard<std::mutex> hold(radaMtx_);
  return radaBinding_;
}

RpcBinding* RadaList::GetCurrentRadaBinding(bool needsMaster) {
  std::lock_guard<std::mutex> hold(radaMtx_);
  if (radaBinding_.empty()) return nullptr;
  if (!needsMaster) return radaBinding_[curRada_];
  if (!masterRadaIdx_) masterRadaIdx_ = curRada_;
  return radaBinding_[*masterRadaIdx_];
}

// The list must not be empty. The two positions move apart: if both stand at server 2 of 1, 2, 3
// and the master fails, the master becomes 3 while ordinary requests stay with 2.
void RadaList::MoveOn(RpcBinding* failed, bool needsMaster) {
  std::lock_guard<std::mutex> hold(radaMtx_);
  // An unknown master has no position to step from, so it first takes the current one.
  if (needsMaster && !masterRadaIdx_) masterRadaIdx_ = curRada_;
  size_t& index = needsMaster ? *masterRadaIdx_ : curRada_;
  if (radaBinding_[index] == failed) index = (index + 1) % radaBinding_.size();
}

bool RadaList::Add(RpcBinding* rada) {
  std::lock_guard<std::mutex> hold(radaMtx_);
  if (Has(radaBinding_, rada)) return false;
  if (radaBinding_.size() == RadaTabSz) radaBinding_.pop_back();
  radaBinding_.push_back(rada);
  numRadaBindings_ = radaBinding_.size();
  curRada_ = 0;
  masterRadaIdx_.reset();
  return true;
}

RadaList::Radas RadaList::Replace(Radas active, Radas unreachable) {
  std::minstd_rand random(std::random_device{}());
  std::lock_guard<std::mutex> hold(radaMtx_);
  RpcBinding* const current = radaBinding_.empty() ? nullptr : radaBinding_[curRada_];

  // The servers before the current one have failed.
  const Radas failed(radaBinding_.begin(), radaBinding_.begin() + curRada_);
  // Failed servers that are still named go behind the others. The shuffle below stops at `late`,
  // so they stay there.
  const auto late = std::stable_partition(active.begin(), active.end(),
                                          [&](RpcBinding* rada) { return !Has(failed, rada); });
  Radas suspects(late, active.end());
  Radas stale;
  for (RpcBinding* old : radaBinding_) {
    if (Has(unreachable, old)) {
      suspects.push_back(old);
    } else if (!Has(active, old) && active.size() + unreachable.size() + stale.size() < RadaTabSz) {
      // Servers no longer named are kept only while there is room: with 48 named, two of three
      // former ones stay and the third is dropped.
      stale.push_back(old);
    }
  }
  suspects.insert(suspects.end(), stale.begin(), stale.end());

  // In a random order, so that clients spread over the servers.
  std::shuffle(active.begin(), late, random);
  std::shuffle(unreachable.begin(), unreachable.end(), random);
  std::shuffle(stale.begin(), stale.end(), random);
  const auto first = std::find(active.begin(), active.end(), current);
  // The current server isn't among the failed ones, so this swap stays within the shuffled front
  // part and keeps a working server first.
  if (first != active.end()) std::iter_swap(active.begin(), first);

  radaBinding_ = std::move(active);
  radaBinding_.insert(radaBinding_.end(), unreachable.begin(), unreachable.end());
  radaBinding_.insert(radaBinding_.end(), stale.begin(), stale.end());
  numRadaBindings_ = radaBinding_.size();
  curRada_ = 0;
  masterRadaIdx_.reset();
  return suspects;
}

}  // namespace vorl::fs
