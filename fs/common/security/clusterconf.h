#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The clusters file tells which clusters this host can reach, and where the
// location service (RADA) of each one runs. A line for each cluster:
//
//   name token...          separated by spaces; a tab is part of a token
//   # comment
//
// A token is an option of the cluster's security (key=value) or a RADA host:
//
//   address[;address]...   addresses of one host, the first 16 count
//
// with each address as ip[:port], name,ip[:port] or name[:port]. A line without
// a usable host, or with a wrong option, doesn't count. The first that counts is
// the default cluster.
namespace vorl::fs {

// Reads a dotted quad, whatever stands behind it. 0 and false for other text.
bool ConvertIP(const char* text, uint32_t* address);

struct RADAHost {
  static constexpr size_t MaxIps = 16;
  static constexpr int DefaultPort = 7222;

  // Asks the resolver if `token` names a host without its address.
  explicit RADAHost(std::string_view token);

  const std::vector<uint32_t>& GetIPs() const { return ips_; }
  int GetPort() const { return port_; }

  std::string host_;           // empty if only addresses are known
  std::vector<uint32_t> ips_;  // in host byte order
  int port_ = DefaultPort;

 private:
  void ParseRadaInfo(std::string_view address);
};

struct ClusterConfEntry {
  std::string name_;
  std::vector<RADAHost> vec_;  // never empty, in the line's order
};

std::string ClusterConfPath();

enum class OptionTokens {
  Apply,
  // For who wants the hosts only: an option that has changed since it was first
  // read can't be applied, and would hide them.
  Skip,
};

// The lines that may name a cluster, without blanks ahead of them. 0 or an
// error code.
int ReadClusterLines(const std::string& path, std::vector<std::string>* lines);

// Takes one line apart. Hosts beyond `maxHosts` are left out. Options ahead of a
// wrong one stay applied.
std::optional<ClusterConfEntry> ParseClusterLine(std::string_view line, size_t maxHosts,
                                                 OptionTokens options);

// Walks over the clusters of a file. For one thread, and for a short time: it
// doesn't see later changes of the file.
class ClusterConfParser {
 public:
  static constexpr size_t MaxRADAHosts = 128;

  // The clusters file if `confFile` is null. One that can't be read counts as
  // empty, and says so on standard output.
  explicit ClusterConfParser(const char* confFile, OptionTokens options = OptionTokens::Apply);
  ClusterConfParser(const char* confStr, size_t confStrSize);

  // Null at the end. An entry lives until the next call of any of these.
  const ClusterConfEntry* GetNextEntry();
  // These two start again from the top.
  const char* GetDefaultClusterName();
  const ClusterConfEntry* FindEntry(const char* clustername);

 private:
  const OptionTokens options_;
  std::vector<std::string> lines_;
  size_t next_ = 0;
  std::optional<ClusterConfEntry> entry_;
};

}  // namespace vorl::fs
