#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/trace/trace_format.h"

namespace vorl::fs {

// Without their quotes.
using FilterArguments = std::vector<std::string>;

// What a filter text can name.
struct FilterKind {
  static constexpr int kAnyNumber = -1;
  using WrongNumber = TraceFormat<std::string_view, int, int>;

  std::string_view name;
  uint32_t hashCode = 0;

  // Makes the filter's own message of its arguments, or says in the log what is
  // wrong with them. Null for what has a name, but can't be written.
  bool (*build)(const FilterArguments& args, std::string* state) = nullptr;
  int numArguments = kAnyNumber;
  WrongNumber wrongNumber = "Filter '%s' num args %d invalid, expected %d";

  bool Serialize(const FilterArguments& args, std::string* state) const;
};

// Null for an unknown name.
const FilterKind* FindFilterKind(std::string_view name);

}  // namespace vorl::fs
