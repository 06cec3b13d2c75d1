#pragma once

#include <string>
#include <utility>

#include "fs/common/security/clusterconf.h"

// Cases for the tests of all code that reads the clusters file.
namespace vorl::fs {

struct ClusterLineCase {
  const char* what;
  const char* text;
  const char* entries;  // as Show writes them
};

inline const ClusterLineCase ClusterLineCases[] = {
    {"a host", "c1 10.10.1.5\n", "c1 10.10.1.5:7222\n"},
    {"a port", "c1 10.10.1.5:5181\n", "c1 10.10.1.5:5181\n"},
    {"hosts in order", "c1  10.0.0.2 10.0.0.1:80 \n", "c1 10.0.0.2:7222 10.0.0.1:80\n"},
    {"name, two addresses and a port", "c1 a,10.0.0.1:5181;10.0.0.2\n",
     "c1 a=10.0.0.1,10.0.0.2:5181\n"},
    {"the last port holds", "c1 10.0.0.1:1;10.0.0.2:2;10.0.0.3:0\n",
     "c1 10.0.0.1,10.0.0.2,10.0.0.3:2\n"},
    {"no such port", "c1 10.0.0.1:65536 10.0.0.1:-1\n", "c1 10.0.0.1:7222 10.0.0.1:7222\n"},
    {"a name to resolve", "c1 localhost:5\n", "c1 localhost=127.0.0.1:5\n"},
    {"a name without address", "c1 no.such.host.invalid 10.0.0.1\n",
     "c1 no.such.host.invalid=:7222 10.0.0.1:7222\n"},
    {"16 addresses of a host",
     "c1 0.0.0.0;0.0.0.1;0.0.0.2;0.0.0.3;0.0.0.4;0.0.0.5;0.0.0.6;0.0.0.7;0.0.0.8;0.0.0.9;"
     "0.0.0.10;0.0.0.11;0.0.0.12;0.0.0.13;0.0.0.14;0.0.0.15;0.0.0.16;0.0.0.17\n",
     "c1 0.0.0.1,0.0.0.2,0.0.0.3,0.0.0.4,0.0.0.5,0.0.0.6,0.0.0.7,0.0.0.8,0.0.0.9,0.0.0.10,"
     "0.0.0.11,0.0.0.12,0.0.0.13,0.0.0.14,0.0.0.15,0.0.0.16:7222\n"},
    {"blanks ahead, of comments too", "  # c0 10.0.0.1\n \tmy.cluster 10.0.0.1:7222\n",
     "my.cluster 10.0.0.1:7222\n"},
    {"a tab belongs to its token", "c1\tx 10.0.0.1\n", "c1\tx 10.0.0.1:7222\n"},
    {"no host", "#c0 10.0.0.1\n\n   \nc1\nc2 0.0.0.0 :7222 ;\nc3 10.0.0.1\n", "c3 10.0.0.1:7222\n"},
    {"nothing but a name", "c1 no.such.host.invalid\nc2 10.0.0.1\n",
     "c1 no.such.host.invalid=:7222\nc2 10.0.0.1:7222\n"},
    {"comments behind blanks", "\t# c0 or c1\nc1 10.0.0.1 # not 10.0.0.2\nc2 a#b,10.0.0.2\t#x\r\n",
     "c1 10.0.0.1:7222\nc2 a#b=10.0.0.2:7222\n"},
    {"no newline at the end", "c1 10.0.0.1\nc2 10.0.0.2", "c1 10.0.0.1:7222\nc2 10.0.0.2:7222\n"},
};

inline std::string Show(const ClusterConfEntry& entry) {
  std::string text = entry.name_;
  for (RADAHost host : entry.vec_) {
    host.Update(host.Resolve());
    text += ' ' + host.host_ + (host.host_.empty() ? "" : "=");
    const char* separator = "";
    for (const uint32_t ip : host.GetIPs()) {
      text += std::exchange(separator, ",");
      for (int shift = 24; shift >= 0; shift -= 8) {
        text += std::to_string(ip >> shift & 255) + (shift ? "." : "");
      }
    }
    text += ':' + std::to_string(host.GetPort());
  }
  return text + '\n';
}

}  // namespace vorl::fs
