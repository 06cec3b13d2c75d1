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

// For the length of a call, of a handle that has passed the checks: a callback or another thread
// may destroy it meanwhile.
inline std::shared_ptr<ListenerImpl> Pinned(streams_consumer_t consumer) {
  return As<ListenerImpl>(consumer)->shared_from_this();
}

// Either function may be null.
RebalanceCallbackRef NewRebalanceCallbackC(streams_rebalance_cb assignCb,
                                           streams_rebalance_cb revokeCb, void* ctx);

// For the caller's free. Not null for a count of 0, unless memory is short.
template <class T>
T* MallocArray(size_t count) {
  return static_cast<T*>(calloc(count ? count : 1, sizeof(T)));
}
// The array and each text. Null if memory is short.
char** MallocNames(std::span<const std::string> names);

}  // namespace vorl::fs
