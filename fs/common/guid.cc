#include "fs/common/guid.h"

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/host/standard_streams.h"
#include "fs/common/random.h"
#include "fs/server/common/murmur_hash.h"

namespace vorl::fs {
namespace {

bool HasHardwareAddress(int fd, ifreq* interface) {
  return ioctl(fd, SIOCGIFFLAGS, interface) == 0 &&
         !(interface->ifr_flags & (IFF_LOOPBACK | IFF_SLAVE)) &&
         ioctl(fd, SIOCGIFHWADDR, interface) == 0;
}

}  // namespace

int GetMACAddress(void* address, size_t size) {
  const int fd = KeepOffStandard(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (fd < 0) return -1;

  ifreq interfaces[4096 / sizeof(ifreq)];
  ifconf list = {};
  list.ifc_len = sizeof(interfaces);
  list.ifc_req = interfaces;
  if (ioctl(fd, SIOCGIFCONF, &list) < 0) list.ifc_len = 0;

  ifreq* const end = interfaces + list.ifc_len / sizeof(ifreq);
  ifreq* const found =
      std::find_if(interfaces, end, [fd](ifreq& each) { return HasHardwareAddress(fd, &each); });
  close(fd);
  if (found == end) return 1;
  const auto& hardware = found->ifr_hwaddr.sa_data;
  memcpy(address, hardware, std::min(size, sizeof(hardware)));
  return 0;
}

void GenerateGuid(GUID* guid) {
  struct [[gnu::packed]] {
    uint8_t address[6];
    int64_t seconds, micros, chance;
  } source;
  static_assert(sizeof(source) == 30);

  // Fills the address, too: on a host without a network it stays random.
  GenerateRandomBlock(&source, sizeof(source));
  GetMACAddress(source.address, sizeof(source.address));
  timeval now = Clock::Get().WallTime();
  source.seconds = now.tv_sec;
  source.micros = now.tv_usec;
  guid->id64[0] = MurmurHash64A(&source, sizeof(source), 0x7FFFFFFF);

  now = Clock::Get().WallTime();
  guid->id64[1] = static_cast<uint64_t>(now.tv_sec) << 24 | (now.tv_usec & 0xFFFFFF);
}

void GenerateGuidAsString(char* text) {
  GUID guid;
  GenerateGuid(&guid);
  for (int i = 0; i < 16; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) *text++ = '-';
    text += sprintf(text, "%02X", guid.id8[i]);
  }
}

uint64_t GenerateUid_64() {
  GUID guid;
  GenerateGuid(&guid);
  return guid.id64[0];
}

}  // namespace vorl::fs
