// Makes the C functions for streams: a frame around each body.

#include "fs/client/quibra/cc/api/bodies.h"
#include "fs/common/host/c_function.h"

namespace {

// Only the functions of producers and consumers may wait, not those of their records.
constexpr bool MayWait(std::string_view name) {
  return (name.starts_with("streams_producer_") || name.starts_with("streams_consumer_")) &&
         name.find("_record_") == name.npos;
}

}  // namespace

#define SAME_NAME(function, count) VORL_C_FUNCTION(function, function, count)
STREAMS_FUNCTIONS(SAME_NAME)
