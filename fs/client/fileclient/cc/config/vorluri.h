#pragma once

#include <string>

namespace vorl::fs {

// Finds the host and the port in a URI such as vorlfs://host:port/path. If it has no host, `host`
// becomes empty; if it has no port, `port` becomes 7222. Answers 0, EINVAL for any other text, or
// ENOMEM.
int ParseVorlUri(const char* text, std::string* host, int* port);

}  // namespace vorl::fs
