#include "fs/common/security.h"

#include <atomic>
#include <memory>

#include "fs/common/assert.h"
#include "fs/common/thread_id.h"

namespace vorl::fs {

Security* Security::GetSecurityInstance() {
  static std::atomic<Security*> instances[MaxInstances];
  VORL_ASSERT(MyInstanceId() < MaxInstances);
  std::atomic<Security*>& place = instances[MyInstanceId()];
  Security* security = place.load(std::memory_order_acquire);
  if (security) return security;
  auto made = std::make_unique<Security>();
  return place.compare_exchange_strong(security, made.get()) ? made.release() : security;
}

}  // namespace vorl::fs
