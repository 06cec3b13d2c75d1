#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The clusters file tells which clusters this host can reach, and where the location service (RADA)
// of each one runs. It has a line for each cluster:
//
//   name token...          separated by spaces; a tab is part of a token
//   # comment              also at the end of such a line, behind a blank or a tab
//
// A token is an option of the cluster's security (key=value) or a RADA host:
//
//   address[;address]...   addresses of one host, the first 16 count
//
// with each address as ip[:port], name,ip[:port] or name[:port]. A line without a host, or with a
// wrong option, doesn't count. The first line that counts names the default cluster, even if its
// hosts' names can't be resolved: data for this cluster must not go to the next one.
namespace vorl::fs {

// Reads an IPv4 address like 10.0.0.1, in host byte order. Ignores what stands behind it. If `text`
// doesn't begin with an address, sets `address` to 0 and answers false.
bool ConvertIP(const char* text, uint32_t* address);

// The host's address in host byte order, as the resolver tells it now; 0 if it can't.
uint32_t ResolveName(const std::string& hostname);

struct RADAHost {
  static constexpr size_t MaxIps = 16;
  static constexpr int DefaultPort = 7222;

  // Names in `token` have no address until Resolve and Update are called.
  explicit RADAHost(std::string_view token);

  // The addresses that are known, in host byte order.
  std::vector<uint32_t> GetIPs() const;
  int GetPort() const { return port_; }

  // Looks up the addresses of the names, with `missingOnly` only for names that have none. Update
  // stores what Resolve has answered; a name that can't be resolved keeps its old address.
  std::vector<uint32_t> Resolve(bool missingOnly = false) const;
  void Update(const std::vector<uint32_t>& resolved);

  struct Address {
    std::string name;  // empty if the file gives the address itself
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
  std::vector<RADAHost> vec_;  // the RADA hosts, in the line's order; never empty
};

std::string ClusterConfPath();

enum class OptionTokens {
  Apply,
  // Ignores the options, for code that needs only the hosts. An option that has changed since it
  // was first read can't be applied, and its line wouldn't count.
  Skip,
};

// Reads the lines of a clusters file, without comments, empty lines and blanks around the text.
// Answers 0 or an error code.
int ReadClusterLines(const std::string& path, std::vector<std::string>* lines);

// Reads a cluster's name, hosts and options from its line, but at most `maxHosts` hosts. Answers
// nothing if the line doesn't count. If an option is wrong, those in front of it stay applied.
std::optional<ClusterConfEntry> ParseClusterLine(std::string_view line, size_t maxHosts,
                                                 OptionTokens options);

// Goes through the clusters of a file. Only one thread may use a parser. It reads the file once, in
// the constructor, and doesn't see later changes.
class ClusterConfParser {
 public:
  static constexpr size_t MaxRADAHosts = 128;

  // Reads `confFile`, or this host's clusters file if that is null. A file that can't be read
  // counts as empty, and a line on standard error tells why.
  explicit ClusterConfParser(const char* confFile, OptionTokens options = OptionTokens::Apply);
  ClusterConfParser(const char* confStr, size_t confStrSize);

  // Answers the next cluster, or null at the end. An entry lives until one of the functions here is
  // called again.
  const ClusterConfEntry* GetNextEntry();
  // These two start again from the first line.
  const char* GetDefaultClusterName();
  const ClusterConfEntry* FindEntry(const char* clustername);

 private:
  const OptionTokens options_;
  std::vector<std::string> lines_;
  size_t next_ = 0;
  std::optional<ClusterConfEntry> entry_;
};

}  // namespace vorl::fs
