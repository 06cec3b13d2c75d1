#include "fs/common/host/host_lookup.h"

#include <netdb.h>
#include <netinet/in.h>

#include <memory>

namespace vorl::fs {

int GetIpv4AddrByName(const char* host, uint32_t* addresses, size_t bytes, int* count) {
  if (!host || !addresses || bytes == 0) return 0;
  *count = 0;

  addrinfo hints = {};
  hints.ai_family = AF_INET;
  hints.ai_protocol = IPPROTO_TCP;
  addrinfo* found = nullptr;
  if (getaddrinfo(host, nullptr, &hints, &found) != 0) return -1;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> release(found, freeaddrinfo);

  const size_t room = bytes / sizeof(*addresses);
  for (size_t i = 0; found && i < room; ++i, found = found->ai_next) {
    addresses[i] = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr;
    ++*count;
  }
  return 0;
}

}  // namespace vorl::fs
