#pragma once

#include <string>

namespace vorl::fs {

// The name of this host, as the platform's tools wrote it into the install root.
// 0 or an error code.
int ReadHostname(std::string* hostname);

}  // namespace vorl::fs
