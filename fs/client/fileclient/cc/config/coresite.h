#pragma once

#include <strings.h>

#include <cstdint>
#include <cstdlib>
#include <set>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

// core-site.xml holds the settings of this host's clients as properties, each with a name and a
// value. To read some of them, write a table of their keys:
//
//   constexpr ConfKey<Options> Keys[] = {
//       {"fs.vorl.bind.retries", SetIfTrue<&Options::bindRetries>},
//       {"fs.vorl.threads", SetNumber<&Options::threads, 1>},
//   };
//   ApplyProperties(ReadCoreSite(&err), Keys, &options);
namespace vorl::fs {

struct ConfProperty {
  std::string name;
  std::string value;  // empty if the property has none
};

// Answers the properties in the order of the file. If the file can't be read, answers none and sets
// `err` to the reason, which is EBADMSG if the file isn't XML.
std::vector<ConfProperty> ReadCoreSite(int* err);

template <class Options>
struct ConfKey {
  const char* name;  // compared without regard to upper and lower case
  // Sets the option. False if it can't have this value; then it keeps the one that it has.
  bool (*apply)(Options& options, const char* value);
  bool emptyToo = false;  // call `apply` also for a property without a value
};

// Remembers a property that changes nothing because of its value. A property may be noted several
// times, for some are applied to the options of several owners.
void NoteUnusable(const ConfProperty& property);
// The properties that have been noted since the last call, as "name = value", for the log.
std::set<std::string> TakeUnusable();

template <class Options, size_t N>
void ApplyProperties(const std::vector<ConfProperty>& properties, const ConfKey<Options> (&keys)[N],
                     Options* options) {
  for (const ConfProperty& property : properties) {
    for (const ConfKey<Options>& key : keys) {
      if (property.value.empty() && !key.emptyToo) continue;
      if (strcasecmp(property.name.c_str(), key.name) != 0) continue;
      if (!key.apply(*options, property.value.c_str())) NoteUnusable(property);
    }
  }
}

inline bool IsTrue(const char* value) {
  return strcasecmp(value, "true") == 0;
}
inline bool IsFalse(const char* value) {
  return strcasecmp(value, "false") == 0;
}

// Functions for ConfKey::apply. Each sets one member of the options, as most keys need it.

template <auto Member, class Options>
bool SetIfTrue(Options& options, const char* value) {
  if (IsTrue(value)) options.*Member = true;
  return IsTrue(value) || IsFalse(value);
}

template <auto Member, class Options>
bool ClearIfFalse(Options& options, const char* value) {
  if (IsFalse(value)) options.*Member = false;
  return IsTrue(value) || IsFalse(value);
}

// An empty value stands for false.
template <auto Member, class Options>
bool SetToTruth(Options& options, const char* value) {
  options.*Member = IsTrue(value);
  return IsTrue(value) || IsFalse(value) || !*value;
}

template <auto Member, class Options>
bool SetText(Options& options, const char* value) {
  options.*Member = value;
  return true;
}

// Reads a decimal number. What stands behind its digits doesn't matter, but a word is no number.
inline bool ReadNumber(const char* value, int64_t* number) {
  char* end;
  *number = strtoll(value, &end, 10);
  return end != value;
}

template <auto Member, int64_t Least, int64_t Most = INT64_MAX, class Options>
bool SetNumber(Options& options, const char* value) {
  using Number = std::remove_reference_t<decltype(options.*Member)>;
  int64_t number;
  if (!ReadNumber(value, &number) || number < Least || number > Most) return false;
  if (!std::in_range<Number>(number)) return false;
  options.*Member = number;
  return true;
}

}  // namespace vorl::fs
