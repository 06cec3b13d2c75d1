#pragma once

#include <string>

namespace vorl::fs {

// Reads the name of this host, as the platform's tools wrote it into the install root. Answers 0 or
// an error code.
int ReadHostname(std::string* hostname);

}  // namespace vorl::fs
