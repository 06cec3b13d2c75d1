#pragma once

#include "fs/common/stats.h"

namespace vorl::fs {

namespace rada {
class FileServerHeartbeatStats;
}

// Collects what a registered client tells the location service about its host. It takes the figures
// from the statistics block of the process. Of a counter it tells the increase since the last Fill,
// and at first the whole.
//
// Only one thread may use it.
class HeartbeatStats {
 public:
  void Fill(rada::FileServerHeartbeatStats* stats);

 private:
  Stats former_ = {};
};

}  // namespace vorl::fs
