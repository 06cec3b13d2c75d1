#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/config/coresite.h"
#include "fs/client/fileclient/cc/config/vorltablemapping.h"

namespace vorl::fs {

// The options in core-site.xml for names and new files. A new record has the defaults.
struct SiteOptions {
  std::string workingDir;  // empty if not set
  bool disableNameCache = false;
  bool chunkSizePresentInConf = false;
  uint64_t chunkSize = 0;
  uint64_t fuseChunkSize = 2 << 20;
  bool umaskPresentInConf = false;
  int globalUmask = 022;
  bool hbaseAvailable = false;
  bool useVorlTableMappingRules = true;
  std::unique_ptr<VorlTableMappingRules> tableMappingRules;
};

void ApplySiteProperties(const std::vector<ConfProperty>& properties, SiteOptions* site);

}  // namespace vorl::fs
