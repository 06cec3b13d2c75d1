#pragma once

#include <strings.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

// core-site.xml holds the settings of this host's clients as properties, each
// with a name and a value. Who wants some of them brings a table of keys:
//
//   constexpr ConfKey<Options> Keys[] = {
//       {"fs.vorl.bind.retries", SetIfTrue<&Options::bindRetries>},
//       {"fs.vorl.threads", [](Options& options, const char* value) { ... }},
//   };
//   ApplyProperties(ReadCoreSite(&err), Keys, &options);
namespace vorl::fs {

struct ConfProperty {
  std::string name;
  std::string value;  // empty if it has none
};

// In the file's order. None if it can't be read, for which `err` gives the reason, or isn't XML:
// EBADMSG.
std::vector<ConfProperty> ReadCoreSite(int* err);

template <class Options>
struct ConfKey {
  const char* name;  // in any case
  void (*apply)(Options& options, const char* value);
  bool emptyToo = false;  // else a property without a value changes nothing
};

template <class Options, size_t N>
void ApplyProperties(const std::vector<ConfProperty>& properties, const ConfKey<Options> (&keys)[N],
                     Options* options) {
  for (const ConfProperty& property : properties) {
    for (const ConfKey<Options>& key : keys) {
      if (property.value.empty() && !key.emptyToo) continue;
      if (strcasecmp(property.name.c_str(), key.name) != 0) continue;
      key.apply(*options, property.value.c_str());
    }
  }
}

// What most keys do with their value.

template <auto Member, class Options>
void SetIfTrue(Options& options, const char* value) {
  if (strcasecmp(value, "true") == 0) options.*Member = true;
}

template <auto Member, class Options>
void ClearIfFalse(Options& options, const char* value) {
  if (strcasecmp(value, "false") == 0) options.*Member = false;
}

template <auto Member, class Options>
void SetToTruth(Options& options, const char* value) {
  options.*Member = strcasecmp(value, "true") == 0;
}

template <auto Member, class Options>
void SetText(Options& options, const char* value) {
  options.*Member = value;
}

// Takes decimal numbers that are large enough and fit; text counts as 0.
template <auto Member, int64_t Least, class Options>
void SetNumber(Options& options, const char* value) {
  using Number = std::remove_reference_t<decltype(options.*Member)>;
  const int64_t number = strtoll(value, nullptr, 10);
  if (number >= Least && std::in_range<Number>(number)) options.*Member = number;
}

}  // namespace vorl::fs
