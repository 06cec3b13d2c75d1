// The C functions: the frame of each body.

#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/common/host/c_function.h"

namespace {

// Only producers and consumers do, not what they are handed or hand out.
constexpr bool MayWait(std::string_view name) {
  return (name.starts_with("streams_producer_") || name.starts_with("streams_consumer_")) &&
         name.find("_record_") == name.npos;
}

}  // namespace

#define SAME_NAME(function, count) VORL_C_FUNCTION(function, function, count)
STREAMS_FUNCTIONS(SAME_NAME)
