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
//   # comment              also behind a blank or a tab of such a line
//
// A token is an option of the cluster's security (key=value) or a RADA host:
//
//   address[;address]...   addresses of one host, the first 16 count
//
// with each address as ip[:port], name,ip[:port] or name[:port]. A line without
// a host, or with a wrong option, doesn't count. The first that counts is the
// default cluster, whether or not its names can be resolved: data for it must not
// go to the next one.
namespace vorl::fs {

// Reads a dotted quad, whatever stands behind it. 0 and false for other text.
bool ConvertIP(const char* text, uint32_t* address);

// The host's address in host byte order, as the resolver tells it now; 0 if it can't.
uint32_t ResolveName(const std::string& hostname);

struct RADAHost {
  static constexpr size_t MaxIps = 16;
  static constexpr int DefaultPort = 7222;

  // Names in `token` have no address until somebody resolves them.
  explicit RADAHost(std::string_view token);

  // In host byte order.
  std::vector<uint32_t> GetIPs() const;
  int GetPort() const { return port_; }

  // Asks the resolver for the names, with `missingOnly` for those without an address.
  // The answers are for Update, where a name that can't be resolved keeps its address.
  std::vector<uint32_t> Resolve(bool missingOnly = false) const;
  void Update(const std::vector<uint32_t>& resolved);

  struct Address {
    std::string name;  // to be resolved; empty for an address that was given
    uint32_t ip;       // 0: not known
  };
  std::string host_;  // empty if only addresses are known
  std::vector<Address> addresses_;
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

// The lines that may name a cluster, without comments and blanks around them. 0 or
// an error code.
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
