#pragma once

#include <string>

namespace vorl::fs {

// Takes a URI vorlfs://host:port/path apart. The host is empty if it names
// none, the port 7222. 0, EINVAL for anything else, or ENOMEM.
int ParseVorlUri(const char* text, std::string* host, int* port);

}  // namespace vorl::fs
