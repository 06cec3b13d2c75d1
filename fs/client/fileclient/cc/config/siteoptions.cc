#include "fs/client/fileclient/cc/config/siteoptions.h"

#include <cstdlib>
#include <cstring>

namespace vorl::fs {
namespace {

constexpr int64_t BlockSizeUnit = 65536;

// A file with chunks of another size would refuse all bytes, and directories hand theirs on.
void SetBlockSize(SiteOptions& site, const char* value) {
  char* end;
  const int64_t size = strtoll(value, &end, 10);
  const bool isNumber = end[strspn(end, " \t\r\n")] == '\0';
  if (!isNumber || size <= 0 || size % BlockSizeUnit != 0) {
    site.unusableBlockSizes.push_back(value);
    return;
  }
  site.chunkSize = size;
  site.chunkSizePresentInConf = true;
}

void SetUmask(SiteOptions& site, const char* value) {
  const int mask = atoi(value);
  if (mask <= 0) return;
  site.globalUmask = mask;
  site.umaskPresentInConf = true;
}

void SetFuseChunkSize(SiteOptions& site, const char* value) {
  const int64_t size = strtoll(value, nullptr, 10);
  if (size > 0 && size <= 256 << 20) site.fuseChunkSize = size;
}

void SetTableMappings(SiteOptions& site, const char* value) {
  site.tableMappingRules.reset();
  if (!site.useVorlTableMappingRules || !*value) return;
  site.tableMappingRules = std::make_unique<VorlTableMappingRules>(value);
  site.tableMappingRules->dumpAllRules();
}

constexpr ConfKey<SiteOptions> Keys[] = {
    {"fs.vorl.disable.namecache", SetIfTrue<&SiteOptions::disableNameCache>},
    {"fs.vorl.block.size", SetBlockSize},
    {"dfs.block.size",
     [](SiteOptions& site, const char* value) {
       if (!site.chunkSizePresentInConf) SetBlockSize(site, value);
     }},
    {"fs.vorl.fuseshard.chunksize", SetFuseChunkSize},
    {"dfs.umaskmode", SetUmask},
    {"dfs.umask",
     [](SiteOptions& site, const char* value) {
       if (!site.umaskPresentInConf) SetUmask(site, value);
     }},
    {"fs.vorl.working.dir", SetText<&SiteOptions::workingDir>},
    {"hbase.mappingrule.impl",
     [](SiteOptions& site, const char* value) {
       site.useVorlTableMappingRules = strcmp(value, "com.vorl.fs.VorlTableMappingRules") == 0;
     },
     true},
    {"hbase.available", SetToTruth<&SiteOptions::hbaseAvailable>, true},
    {"hbase.table.namespace.mappings", SetTableMappings, true},
};

}  // namespace

void ApplySiteProperties(const std::vector<ConfProperty>& properties, SiteOptions* site) {
  ApplyProperties(properties, Keys, site);
}

}  // namespace vorl::fs
