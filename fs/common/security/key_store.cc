#include "fs/common/security/key_store.h"

#include <cerrno>

namespace vorl::fs {

int KeyStore::GetKey(int keyType, Key* key) const {
  if (!IsServerKeyType(keyType)) return EINVAL;
  std::lock_guard<std::mutex> hold(mtx_);
  if (!keyInfo_[keyType]) return ENOENT;
  *key = *keyInfo_[keyType];
  return 0;
}

void KeyStore::SetKey(int keyType, const Key& key) {
  if (!IsServerKeyType(keyType)) return;
  std::lock_guard<std::mutex> hold(mtx_);
  keyInfo_[keyType] = Key(key);
}

}  // namespace vorl::fs
