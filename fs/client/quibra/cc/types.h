#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "fs/client/fileclient/cc/core/fid.h"

// The names of streams and topics, and tables that are keyed by them.
//
//   /vorl/CLUSTER/dir/stream:topic    the full name of a topic
//   /dir/stream:topic                 the same on the default cluster
//
// The separator is the first ":" behind the last "/".
namespace vorl::fs {

// Answers 0 or EINVAL. With `isRegex`, a name that holds other characters than letters, digits,
// "_", "-" and "." is taken for a pattern, and passes too.
int CheckTopicNameIsValid(std::string_view topicName, bool* isRegex = nullptr);

// The same for a topic's full name. Also gives its two parts, as views into `fullPath`. Either may
// be null.
int CheckFullPathIsValid(std::string_view fullPath, std::string_view* streamPath,
                         std::string_view* topic, bool* isRegex = nullptr);

std::string FullTopicName(std::string_view streamPath, std::string_view topic);

// A name as a line of the log may show it: only printable characters, and not too many.
std::string PrintableName(std::string_view name);

struct QuibraStrRefHashFunction {
  using is_transparent = void;
  size_t operator()(std::string_view key) const;
};

struct QuibraHashFid {
  size_t operator()(const Fid& fid) const { return uint32_t{fid.cinum() + fid.cid()}; }
};

// A hash table with names as keys. Its find() takes a string_view.
template <class T>
using NameMap = std::unordered_map<std::string, T, QuibraStrRefHashFunction, std::equal_to<>>;

}  // namespace vorl::fs
