#pragma once

#include <mutex>
#include <optional>

#include "fs/proto/security.pb.h"

namespace vorl::fs {

// Whether keys and tickets of this type exist. ServerKeyType_IsValid isn't
// enough: it also accepts ServerKeyTypeMax, which is the number of types.
constexpr bool IsServerKeyType(int keyType) {
  return keyType >= 0 && keyType < ServerKeyTypeMax;
}

// The server keys that this process holds, one of each type. Any thread may use
// it.
class KeyStore {
 public:
  // Answers 0, ENOENT if there is no key of this type, or EINVAL if the type
  // doesn't exist.
  int GetKey(int keyType, Key* key) const;
  // Does nothing if the type doesn't exist.
  void SetKey(int keyType, const Key& key);

 private:
  mutable std::mutex mtx_;
  std::optional<Key> keyInfo_[ServerKeyTypeMax];  // guarded by mtx_
};

}  // namespace vorl::fs
