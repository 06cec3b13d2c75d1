#pragma once

#include <cstdlib>
#include <string>

namespace vorl::fs {

// The folder that the platform is installed in on this host.
inline std::string InstallRoot() {
  const char* home = getenv("VORL_HOME");
  return home ? home : "/opt/vorl";
}

}  // namespace vorl::fs
