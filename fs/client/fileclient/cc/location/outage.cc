#include "fs/client/fileclient/cc/location/outage.h"

#include <map>
#include <memory>
#include <utility>

#include "fs/common/clock.h"

namespace vorl::fs {

Outage* Outage::OfCluster(const std::string& name) {
  static std::mutex mtx;
  static auto& outages = *new std::map<std::string, std::unique_ptr<Outage>>;
  std::lock_guard<std::mutex> hold(mtx);
  std::unique_ptr<Outage>& outage = outages[name];
  if (!outage) outage.reset(new Outage);
  return outage.get();
}

bool Outage::EndsWithAnswer() {
  std::lock_guard<std::mutex> hold(mtx_);
  silent_.clear();
  lastAnswerMillis_ = Clock::Get().SteadyMillis();
  return std::exchange(isTold_, false);
}

bool Outage::BeginsWithSilence(const RpcBinding* server, size_t numServers, uint64_t askedMillis) {
  constexpr uint64_t PatienceMillis = 2000;
  std::lock_guard<std::mutex> hold(mtx_);
  if (askedMillis < lastAnswerMillis_) return false;
  if (silent_.empty()) sinceMillis_ = askedMillis;
  silent_.insert(server);
  if (silent_.size() < numServers) return false;
  if (Clock::Get().SteadyMillis() < sinceMillis_ + PatienceMillis) return false;
  return !std::exchange(isTold_, true);
}

}  // namespace vorl::fs
