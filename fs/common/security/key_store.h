#pragma once

#include <mutex>
#include <optional>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Whether keys and tickets of this type exist. The schema's own check also takes
// the number of types for one.
constexpr bool IsServerKeyType(int keyType) {
  return keyType >= 0 && keyType < ServerKeyTypeMax;
}

// The server keys that this process holds, one of each type. Any thread may use
// it.
class KeyStore {
 public:
  // 0, ENOENT if there is none, or EINVAL for a type that doesn't exist.
  int GetKey(int keyType, Key* key) const;
  // Nothing for a type that doesn't exist.
  void SetKey(int keyType, const Key& key);

 private:
  mutable std::mutex mtx_;
  std::optional<Key> keyInfo_[ServerKeyTypeMax];  // guarded by mtx_
};

}  // namespace vorl::fs
