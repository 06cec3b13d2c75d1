#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/common/assert.h"

// Whatever text a caller passes: it must give no filter, or one whose message can be built again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  vorl::fs::FilterSerializer serializer(reinterpret_cast<const char*>(data), size);
  const vorl::fs::FilterMsg* message = serializer.parseFilter();
  if (!message) return 0;
  const std::string bytes = message->SerializeAsString();
  serializer.releaseFilterMsg();
  VORL_ASSERT(serializer.getFilterMsg()->SerializeAsString() == bytes);
  return 0;
}
