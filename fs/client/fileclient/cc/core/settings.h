#pragma once

#include <atomic>
#include <cstdint>

// The settings of all clients in this process. The start sets them from its options.
namespace vorl::fs {

template <class T>
using Setting = std::atomic<T>;

// Requests, and the users for whom they are made.
inline constinit Setting<int> slowOpsTraceThreshold{0};  // ms; 0: slow requests aren't logged
inline constinit Setting<bool> resolveUserAtServer{false};
constexpr uint64_t DefaultUidCacheMillis = 1'800'000;
inline constinit Setting<uint64_t> uidCacheTimeoutMillis{DefaultUidCacheMillis};  // 0: no cache
inline constinit Setting<bool> isPrivilegedProcess{false};
inline constinit Setting<bool> g_honorDisconnect{false};

// By these IDs, servers know which reads and which scans come from the same process.
inline constinit Setting<uint64_t> ReadaheadClientId{0};
inline constinit Setting<uint64_t> ScanaheadClientId{0};

// The bytes of files. With `configuredLocalIO`, they go through shared memory where that is
// possible.
inline constinit Setting<bool> configuredLocalIO{true};
inline constinit Setting<bool> aggregateWrites{true};
inline constinit Setting<bool> idleFlusherEnabled{true};
inline constinit Setting<int> idleFlusherTimeout{3};  // seconds
inline constinit Setting<bool> flushUnaligned{false};
inline constinit Setting<bool> confFlushInline{false};
// If set, inline writes are copied, too, so that they can go through shared memory.
inline constinit Setting<bool> confFastLocalDirectIO{false};
inline constinit Setting<bool> restrictFlushThreadStackSize{true};

// Tables. Sizes are in bytes.
inline constinit Setting<int> TARGET_PUTBUFFER_SIZE{128 << 10};
inline constinit Setting<uint64_t> PUT_BUFFER_MEMORY_THRESHOLD{32 << 20};
// Rows from Java stay in its heap until their callbacks have returned. So if that heap is large, a
// table may have more of them than PUT_BUFFER_MEMORY_THRESHOLD, as long as all tables together have
// at most this.
inline constinit Setting<uint64_t> UNCALLED_PUTS_THRESHOLD{0};
inline constinit Setting<int> PUT_BUFFER_PERIODIC_FLUSH_INTERVAL{3};  // seconds
inline constinit Setting<uint64_t> TABLE_SCHEMA_TTL_MILLIS{10'000};
inline constinit Setting<uint64_t> TABLET_MAP_TTL_MILLIS{3'600'000};
inline constinit Setting<uint64_t> TABLE_CACHE_MAX_LRU_SIZE{128 << 20};
inline constinit Setting<uint64_t> TABLE_CACHE_MAX_SIZE{150 << 20};
inline constinit Setting<int64_t> TabletLRUlimit{4099};  // tablets
inline constinit Setting<uint64_t> BLQueueSize{128 << 20};
inline constinit Setting<int> BLflags{0};
inline constinit Setting<int> numThreadPoolThreads{10};
inline constinit Setting<int> maxThreadPoolQueueSize{10'000};
inline constinit Setting<int> maxThreadPoolBatchSize{128};
inline constinit Setting<uint32_t> numHighPriThreadPoolThreads{2};

}  // namespace vorl::fs
