#pragma once

#include <cstdlib>
#include <memory>
#include <span>
#include <string>

#include "fs/client/quibra/cc/api/handles.h"
#include "fs/client/quibra/cc/listener/listenerimpl.h"

// What the C functions of a consumer share.
namespace vorl::fs {

inline constexpr char NoConsumer[] = "consumer handle is NULL\n";

// Keeps a consumer alive for the length of a call, because a callback or another thread may destroy
// it meanwhile. The handle must have passed the checks.
inline std::shared_ptr<ListenerImpl> Pinned(streams_consumer_t consumer) {
  return As<ListenerImpl>(consumer)->shared_from_this();
}

// Either function may be null.
RebalanceCallbackRef NewRebalanceCallbackC(streams_rebalance_cb assignCb,
                                           streams_rebalance_cb revokeCb, void* ctx);

// An array that the application frees with free(). It is null only if memory is short, not for a
// count of 0.
template <class T>
T* MallocArray(size_t count) {
  return static_cast<T*>(calloc(count ? count : 1, sizeof(T)));
}
// Copies the names into an array. The application frees each text, and the array. Null if memory is
// short.
char** MallocNames(std::span<const std::string> names);

}  // namespace vorl::fs
