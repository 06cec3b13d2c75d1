#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/trace/trace_format.h"

namespace vorl::fs {

// The arguments that stand behind a filter's name, without their quotes.
using FilterArguments = std::vector<std::string>;

// A kind of filter that has a name.
struct FilterKind {
  static constexpr int kAnyNumber = -1;
  using WrongNumber = TraceFormat<std::string_view, int, int>;

  std::string_view name;
  uint32_t hashCode = 0;

  // Makes the filter's message of its arguments. If they are wrong, answers false and says in the
  // log why. Null for a name that a filter text can't use.
  bool (*build)(const FilterArguments& args, std::string* state) = nullptr;
  int numArguments = kAnyNumber;
  WrongNumber wrongNumber = "Filter '%s' num args %d invalid, expected %d";

  bool Serialize(const FilterArguments& args, std::string* state) const;
};

// Answers null for an unknown name.
const FilterKind* FindFilterKind(std::string_view name);

}  // namespace vorl::fs
