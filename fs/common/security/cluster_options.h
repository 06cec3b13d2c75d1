#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>

namespace vorl::fs {

enum ClusterConfKeyType : int {
  SecurityKey,
  RadaHttpsPortKey,
  UseKerberoseKey,
  DisableReplayDetectionKey,
  RadaPrincipalKey,
  OpMaxKeyType
};

// What the clusters file says of each cluster's security:
//
//   secure                  true or false (the default)
//   radaHttpsPort           0 to 65535, 7443 by default
//   kerberosEnable          true or false (the default)
//   disableReplayDetection  true or false (the default)
//   radaPrincipal           any text, empty by default
//
// Names of clusters and options count in any case. An option that a cluster
// has been given stays as it is.
//
// Until the file has been read no cluster is secure, and a binding that is made
// then stays plain for good: see WasClusterConfSought. Any thread may ask.
class VorlClusterOptions {
 public:
  // 0, or EINVAL for an option that doesn't exist, a value that it can't have, or
  // one that differs from what the cluster has.
  int SetClusterOption(const char* clusterName, const char* key, const char* value);
  // 0, ENOMEM if the value with its terminator needs more than `n` bytes, or EINVAL.
  int GetClusterOption(const char* clusterName, const char* key, char* value, int n) const;
  int GetRadaPrincipal(const char* clusterName, char* value, int n) const {
    return GetClusterOption(clusterName, "radaPrincipal", value, n);
  }

  bool IsSecurityEnabled(const char* clusterName) const;
  bool IsUseKerberoseEnabled(const char* clusterName) const;
  bool IsReplayDetectionDisabled(const char* clusterName) const;
  int GetRadaHttpsPort(const char* clusterName) const;  // -1 if it can't be told

  bool IsParsingDone() const { return isParsingDone_; }
  void SetParsingDone() { isParsingDone_ = true; }

 private:
  struct IgnoreCase {
    bool operator()(const std::string& a, const std::string& b) const;
  };

  int GetIntValue(const char* clusterName, ClusterConfKeyType key, const char* caller) const;
  std::string GetValue(const char* clusterName, int key) const;

  std::atomic<bool> isParsingDone_{false};
  mutable std::mutex mtx_;
  std::map<std::string, std::string, IgnoreCase> values_[OpMaxKeyType];  // guarded by mtx_
};

// For readers of the clusters file, of which they tell the security of the
// calling thread's instance.

// Takes a token "key=value" of a cluster's line. 0 or EINVAL.
int ParseClusterOptions(const char* clusterName, const char* option);
// After each line that names a host.
void SetClusterConfParsingDone();
// Before the file is opened, whether it exists or not.
void SetClusterConfSought();
// For assertions: whoever makes a binding to a cluster first has missed nothing.
bool WasClusterConfSought();

}  // namespace vorl::fs
