#pragma once

#include <string_view>
#include <tuple>

#include "fs/common/host/call_frame.h"

// VORL_C_FUNCTION(name, body, count) defines the C function `name`, which hands its `count`
// parameters on to vorl::bodies::body:
//
//   VORL_C_FUNCTION(streams_config_set, streams_config_set, 3)
//
// The file that uses it also defines `constexpr bool MayWait(std::string_view body)`, which tells
// whether a body may wait or call back. If so, its thread can't be cancelled until the function
// returns. The other functions do without this protection, which takes time: programs call them for
// each cell or record.

// The frame of a function that flushes, closes or frees something. Even if its thread has been
// cancelled, the body runs to its end.
template <class Body>
int InLastCall(Body body) {
  const vorl::fs::NoCancellation evenBefore;
  return vorl::fs::InCall(body);
}

constexpr bool EndsSomething(std::string_view name) {
  for (const std::string_view word : {"_flush", "_destroy", "_destory"}) {  // one is misspelt
    if (name.find(word) != name.npos) return true;
  }
  return false;
}

template <class Result, class... Arguments>
std::tuple<Arguments...> ArgumentsOf(Result (*)(Arguments...));

#define VORL_PARAMETER(f, i) std::tuple_element_t<i, decltype(ArgumentsOf(f))> a##i
#define VORL_PARAMETERS_1(f) VORL_PARAMETER(f, 0)
#define VORL_PARAMETERS_2(f) VORL_PARAMETERS_1(f), VORL_PARAMETER(f, 1)
#define VORL_PARAMETERS_3(f) VORL_PARAMETERS_2(f), VORL_PARAMETER(f, 2)
#define VORL_PARAMETERS_4(f) VORL_PARAMETERS_3(f), VORL_PARAMETER(f, 3)
#define VORL_PARAMETERS_5(f) VORL_PARAMETERS_4(f), VORL_PARAMETER(f, 4)
#define VORL_PARAMETERS_6(f) VORL_PARAMETERS_5(f), VORL_PARAMETER(f, 5)
#define VORL_PARAMETERS_7(f) VORL_PARAMETERS_6(f), VORL_PARAMETER(f, 6)
#define VORL_PARAMETERS_8(f) VORL_PARAMETERS_7(f), VORL_PARAMETER(f, 7)

#define VORL_ARGUMENTS_1 a0
#define VORL_ARGUMENTS_2 VORL_ARGUMENTS_1, a1
#define VORL_ARGUMENTS_3 VORL_ARGUMENTS_2, a2
#define VORL_ARGUMENTS_4 VORL_ARGUMENTS_3, a3
#define VORL_ARGUMENTS_5 VORL_ARGUMENTS_4, a4
#define VORL_ARGUMENTS_6 VORL_ARGUMENTS_5, a5
#define VORL_ARGUMENTS_7 VORL_ARGUMENTS_6, a6
#define VORL_ARGUMENTS_8 VORL_ARGUMENTS_7, a7

#define VORL_C_FUNCTION(name, body, count)                                        \
  int name(VORL_PARAMETERS_##count(body)) {                                       \
    const auto call = [&] { return vorl::bodies::body(VORL_ARGUMENTS_##count); }; \
    if constexpr (!MayWait(#body)) {                                              \
      return vorl::fs::CodeOf(call);                                              \
    } else if constexpr (EndsSomething(#body)) {                                  \
      return InLastCall(call);                                                    \
    } else {                                                                      \
      return vorl::fs::InCall(call);                                              \
    }                                                                             \
  }
