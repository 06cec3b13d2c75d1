#pragma once

#include "fs/common/stats.h"

namespace vorl::fs {

namespace rada {
class FileServerHeartbeatStats;
}

// What a registered client tells the location service of its host, from the
// statistics block of the process: counters as their increase since the last
// time, at first since ever.
//
// For one thread.
class HeartbeatStats {
 public:
  void Fill(rada::FileServerHeartbeatStats* stats);

 private:
  Stats former_ = {};
};

}  // namespace vorl::fs
