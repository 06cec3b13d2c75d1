#include "fs/client/fileclient/cc/config/siteoptions.h"

#include <climits>
#include <cstdlib>
#include <cstring>

namespace vorl::fs {
namespace {

constexpr int64_t BlockSizeUnit = 65536;
constexpr char Blanks[] = " \t\r\n";

bool IsBlank(const char* text) {
  return text[strspn(text, Blanks)] == '\0';
}

// Takes only multiples of 64 KiB. With any other chunk size a file would refuse all writes, and a
// directory would hand it on to its new files.
bool SetBlockSize(SiteOptions& site, const char* value) {
  char* end;
  const int64_t size = strtoll(value, &end, 10);
  if (!IsBlank(end) || size <= 0 || size % BlockSizeUnit != 0) return false;
  site.chunkSize = size;
  site.chunkSizePresentInConf = true;
  return true;
}

// The umask is a decimal number, so 18 stands for the usual 022. But a number that begins with 0 is
// octal: users who write 077 mean that, and the decimal 77 would let everybody write to new files.
// Values such as 0x3f and 0o77 are refused: only their first digit could be read, and a umask of 0
// changes nothing.
bool SetUmask(SiteOptions& site, const char* value) {
  value += strspn(value, Blanks);
  const bool isOctal = *value == '0';
  char* end;
  const long mask = strtol(value, &end, isOctal ? 8 : 10);
  if (end == value || mask < 0 || mask > INT_MAX) return false;
  if (isOctal && !IsBlank(end)) return false;
  if (mask == 0) return true;
  site.globalUmask = mask;
  site.umaskPresentInConf = true;
  return true;
}

bool SetTableMappings(SiteOptions& site, const char* value) {
  site.tableMappingRules.reset();
  if (!site.useVorlTableMappingRules || !*value) return true;
  site.tableMappingRules = std::make_unique<VorlTableMappingRules>(value);
  site.tableMappingRules->dumpAllRules();
  return true;
}

constexpr ConfKey<SiteOptions> Keys[] = {
    {"fs.vorl.disable.namecache", SetIfTrue<&SiteOptions::disableNameCache>},
    {"fs.vorl.block.size", SetBlockSize},
    {"dfs.block.size",
     [](SiteOptions& site, const char* value) {
       return site.chunkSizePresentInConf || SetBlockSize(site, value);
     }},
    {"fs.vorl.fuseshard.chunksize", SetNumber<&SiteOptions::fuseChunkSize, 1, 256 << 20>},
    {"dfs.umaskmode", SetUmask},
    {"dfs.umask",
     [](SiteOptions& site, const char* value) {
       return site.umaskPresentInConf || SetUmask(site, value);
     }},
    {"fs.vorl.working.dir", SetText<&SiteOptions::workingDir>},
    {"hbase.mappingrule.impl",
     [](SiteOptions& site, const char* value) {
       site.useVorlTableMappingRules = strcmp(value, "com.vorl.fs.VorlTableMappingRules") == 0;
       return true;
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
