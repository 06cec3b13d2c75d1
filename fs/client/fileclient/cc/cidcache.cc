#include "fs/client/fileclient/cc/cidcache.h"

#include "fs/client/fileclient/cc/locationsettings.h"
#include "fs/common/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::Cidcache;

}  // namespace

std::string CidCache::myTopology() const {
  std::lock_guard<std::mutex> hold(topologyMtx_);
  return myTopology_;
}

void CidCache::setMyTopology(const std::string& topology) {
  GTRACE(Cidcache, DEBUG, "Setting myTopology to %s ", topology);
  std::lock_guard<std::mutex> hold(topologyMtx_);
  myTopology_ = topology;
  myTopologyLastRefreshed_ = Clock::Get().WallSeconds();
}

bool CidCache::myTopologyNeedsRefresh() const {
  std::lock_guard<std::mutex> hold(topologyMtx_);
  return myTopology_.empty() || HasExpired(myTopologyLastRefreshed_);
}

}  // namespace vorl::fs
