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
// Upper and lower case don't matter in the names of clusters and options. Once an option of a
// cluster has been set, it can't be changed.
//
// Until the file has been read, no cluster counts as secure. A binding that is made before that
// never encrypts: see WasClusterConfSought. Any thread may use this class.
class VorlClusterOptions {
 public:
  // Answers 0, or EINVAL if the option doesn't exist, if it can't have this value, or if the
  // cluster already has another one.
  int SetClusterOption(const char* clusterName, const char* key, const char* value);
  // Copies an option's value to `value`. Answers 0, ENOMEM if that needs more than `n` bytes with
  // the terminator, or EINVAL.
  int GetClusterOption(const char* clusterName, const char* key, char* value, int n) const;
  int GetRadaPrincipal(const char* clusterName, char* value, int n) const {
    return GetClusterOption(clusterName, "radaPrincipal", value, n);
  }

  bool IsSecurityEnabled(const char* clusterName) const;
  bool IsUseKerberoseEnabled(const char* clusterName) const;
  bool IsReplayDetectionDisabled(const char* clusterName) const;
  int GetRadaHttpsPort(const char* clusterName) const;  // -1 until the file has been read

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

// Code that reads the clusters file calls these functions. They hand on what the file says to the
// Security object of the calling thread's instance.

// Applies a token "key=value" of a cluster's line. Answers 0 or EINVAL.
int ParseClusterOptions(const char* clusterName, const char* option);
// Call this after each line that names a host. From then on the options can be asked for.
void SetClusterConfParsingDone();
// Call this before the file is opened, whether it exists or not.
void SetClusterConfSought();
// Whether some code has looked for the clusters file yet. For an assertion: a binding that is made
// before that can't know whether its cluster is secure.
bool WasClusterConfSought();

}  // namespace vorl::fs
