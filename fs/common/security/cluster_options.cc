/*
 * Stores the security options of each cluster and answers questions about them.
 * ParseClusterOptions splits a token and hands it to the Security object of the calling thread's
 * instance, where SetClusterOption checks it against the option table. Values stay text and are
 * converted when asked for. The getters refuse to answer until parsing counts as done, which the
 * first attempt to set an option or SetClusterConfParsingDone brings about.
 */
#include "fs/common/security/cluster_options.h"

#include <strings.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/common/host/log_line.h"
#include "fs/common/security/security.h"

namespace vorl::fs {
namespace {

constexpr int MAX_PORT_NO = 65535;

// One flag for the whole process, whereas the mark that parsing is done belongs to each Security
// object.
constinit std::atomic<bool> confSought{false};

enum ClusterConfValueType { boolType, intType, strType };

struct ClusterConfEntryType {
  const char* name;
  ClusterConfValueType type;
  const char* defaultValue;
};
// The rows must stand in the order of ClusterConfKeyType, whose values index both this table and
// `values_`.
constexpr ClusterConfEntryType ClusterOptionTable[OpMaxKeyType] = {
    {"secure", boolType, "false"},         {"radaHttpsPort", intType, "7443"},
    {"kerberosEnable", boolType, "false"}, {"disableReplayDetection", boolType, "false"},
    {"radaPrincipal", strType, ""},
};

// Answers OpMaxKeyType for an unknown name, so check that before using the result as an index.
int FindOption(const char* name) {
  int key = 0;
  while (key < OpMaxKeyType && strcasecmp(ClusterOptionTable[key].name, name) != 0) ++key;
  return key;
}

// -1 if the option can't have this value.
int ConvertValueToInt(ClusterConfValueType type, const char* value) {
  if (type == boolType) {
    return strcasecmp(value, "true") == 0 ? 1 : strcasecmp(value, "false") == 0 ? 0 : -1;
  }
  const long number = strtol(value, nullptr, 10);
  // Valid results are never negative, which leaves -1 free for errors: 65535 passes, 65536 gives
  // -1.
  return number >= 0 && number <= MAX_PORT_NO ? number : -1;
}

bool IsValidValue(int key, const char* value) {
  const ClusterConfValueType type = ClusterOptionTable[key].type;
  return type == strType || ConvertValueToInt(type, value) >= 0;
}

}  // namespace

bool VorlClusterOptions::IgnoreCase::operator()(const std::string& a, const std::string& b) const {
  // Names that differ only in case count as equal here, so the map keeps one entry for them.
  return strcasecmp(a.c_str(), b.c_str()) < 0;
}

int VorlClusterOptions::SetClusterOption(const char* clusterName, const char* key,
                                         const char* value) {
  if (!clusterName || !key || !value) {
    LogLine("Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  // Comes before the checks, so even an option that is refused below makes the getters answer.
  SetParsingDone();
  const int option = FindOption(key);
  if (option == OpMaxKeyType || !IsValidValue(option, value)) {
    LogLine("Invalid Option %s=%s for cluster: %s\n", key, value, clusterName);
    return EINVAL;
  }
  std::unique_lock<std::mutex> lock(mtx_);
  // emplace inserts only if the cluster has no value yet, and either way leads to the stored one.
  // After "true", a second "TRUE" answers 0, while "false" answers EINVAL and "true" stays.
  const std::string& stored = values_[option].emplace(clusterName, value).first->second;
  if (strcasecmp(stored.c_str(), value) == 0) return 0;
  // Logging needs no lock; `stored` mustn't be used from here on.
  lock.unlock();
  LogLine("Invalid Option, record already found, cannot override %s=%s for cluster: %s\n", key,
          value, clusterName);
  return EINVAL;
}

// Returns a copy made under the lock, so that callers can use it after the lock is gone. A cluster
// without an entry gets the default from the table.
std::string VorlClusterOptions::GetValue(const char* clusterName, int key) const {
  std::lock_guard<std::mutex> hold(mtx_);
  const auto found = values_[key].find(clusterName);
  return found == values_[key].end() ? ClusterOptionTable[key].defaultValue : found->second;
}

int VorlClusterOptions::GetClusterOption(const char* clusterName, const char* key, char* value,
                                         int n) const {
  if (!clusterName || !key || !value) {
    LogLine("Invalid Option. Either clusterName or key or value is NULL\n");
    return EINVAL;
  }
  if (!IsParsingDone()) {
    LogLine("Error: GetClusterOption called without parsing Conf file\n");
    return EINVAL;
  }
  const int option = FindOption(key);
  if (option == OpMaxKeyType) {
    LogLine("Invalid Key, cluster:%s, key:%s\n", clusterName, key);
    return EINVAL;
  }
  const std::string found = GetValue(clusterName, option);
  // Counts the terminator: "7443" needs 5 bytes, and a buffer of 4 gets ENOMEM and stays
  // untouched.
  const int needed = found.size() + 1;
  if (n < needed) {
    LogLine("The size of buffer provided = %d is less than required = %d\n", n, needed);
    return ENOMEM;
  }
  memcpy(value, found.c_str(), needed);
  return 0;
}

int VorlClusterOptions::GetIntValue(const char* clusterName, ClusterConfKeyType key,
                                    const char* caller) const {
  if (!clusterName) {
    LogLine("%s Error: clusterName is NULL\n", caller);
    return -1;
  }
  if (!IsParsingDone()) {
    LogLine("Error: GetIntValue called without parsing Conf file\n");
    return -1;
  }
  // SetClusterOption stored only values that convert, so -1 can't come from a stored boolean or
  // port.
  return ConvertValueToInt(ClusterOptionTable[key].type, GetValue(clusterName, key).c_str());
}

bool VorlClusterOptions::IsSecurityEnabled(const char* clusterName) const {
  // Comparing with 1 turns the error -1 into false: a null name or an unread file counts as not
  // enabled.
  return GetIntValue(clusterName, SecurityKey, "IsSecurityEnabled") == 1;
}

bool VorlClusterOptions::IsUseKerberoseEnabled(const char* clusterName) const {
  return GetIntValue(clusterName, UseKerberoseKey, "IsUseKerberoseEnabled") == 1;
}

bool VorlClusterOptions::IsReplayDetectionDisabled(const char* clusterName) const {
  return GetIntValue(clusterName, DisableReplayDetectionKey, "IsReplayDetectionDisabled") == 1;
}

int VorlClusterOptions::GetRadaHttpsPort(const char* clusterName) const {
  return GetIntValue(clusterName, RadaHttpsPortKey, "GetRadaHttpsPort");
}

int ParseClusterOptions(const char* clusterName, const char* option) {
  if (!clusterName || !option) {
    LogLine("Invalid Option. Either clusterName or Option is NULL\n");
    return EINVAL;
  }
  const char* equals = strchr(option, '=');
  if (!equals) {
    LogLine("Invalid Option: %s for cluster: %s\n", option, clusterName);
    return EINVAL;
  }
  // Splits at the first equals sign, so the value may contain more of them: "radaPrincipal=a=b"
  // sets "a=b".
  return Security::GetSecurityInstance()->vorlClusterOptions().SetClusterOption(
      clusterName, std::string(option, equals).c_str(), equals + 1);
}

void SetClusterConfParsingDone() {
  // Done implies sought, so a caller needn't have called SetClusterConfSought itself.
  SetClusterConfSought();
  Security::GetSecurityInstance()->vorlClusterOptions().SetParsingDone();
}

void SetClusterConfSought() {
  confSought = true;
}

bool WasClusterConfSought() {
  return confSought;
}

}  // namespace vorl::fs
