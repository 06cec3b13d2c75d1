#pragma once

#include "fs/common/cluster_options.h"

namespace vorl::fs {

// What this process knows of security. Made when first asked for, never
// destroyed; any thread may use it.
class Security {
 public:
  // That of the instance which the calling thread serves.
  static Security* GetSecurityInstance();

  VorlClusterOptions& vorlClusterOptions() { return vorlClusterOptions_; }

 private:
  VorlClusterOptions vorlClusterOptions_;
};

}  // namespace vorl::fs
