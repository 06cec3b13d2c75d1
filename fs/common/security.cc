/*
 * Keeps one Security object per instance and offers encryption, decryption and random keys as
 * static functions. The buffer forms of Encrypt and Decrypt wrap their arguments in single vectors
 * and call the vector forms, which run on a Cipher owned by the calling thread. As no two threads
 * share a Cipher, these calls take no lock here.
 */
#include "fs/common/security.h"

#include <atomic>
#include <cerrno>
#include <memory>

#include "fs/common/assert.h"
#include "fs/common/cipher.h"
#include "fs/common/random.h"
#include "fs/common/thread_id.h"

namespace vorl::fs {
namespace {

// Callers come again and again with the key of one file or connection, so each
// thread keeps the last one ready.
Cipher* CipherFor(const Key* key) {
  static thread_local Cipher cipher;
  // A missing key and one that SetKey refuses both end as nullptr, which the callers turn into
  // EINVAL.
  return key && cipher.SetKey(*key) == 0 ? &cipher : nullptr;
}

}  // namespace

Security* Security::GetSecurityInstance() {
  static std::atomic<Security*> instances[MaxInstances];
  VORL_ASSERT(MyInstanceId() < MaxInstances);
  std::atomic<Security*>& place = instances[MyInstanceId()];
  Security* security = place.load(std::memory_order_acquire);
  if (security) return security;
  auto made = std::make_unique<Security>();
  // If another thread was faster, the exchange fails and loads that thread's object into
  // `security`, and `made` deletes the spare one. So all callers of an instance get the same
  // pointer.
  return place.compare_exchange_strong(security, made.get()) ? made.release() : security;
}

int Security::Encrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                      int outIovLen, int* encryptedLength, bool encryptAll) {
  Cipher* cipher = CipherFor(key);
  return cipher ? cipher->Encrypt(inIov, inIovLen, outIov, outIovLen, encryptedLength, encryptAll)
                : EINVAL;
}

int Security::Encrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                      size_t outBufLen, int* encryptedLength, bool encryptAll) {
  // iovec has no const form, hence the cast; the input is only read.
  const iovec in = {const_cast<uint8_t*>(inBuf), inBufLen}, out = {outBuf, outBufLen};
  return Encrypt(key, &in, 1, &out, 1, encryptedLength, encryptAll);
}

int Security::Decrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                      int outIovLen, int* decryptedLength) {
  Cipher* cipher = CipherFor(key);
  return cipher ? cipher->Decrypt(inIov, inIovLen, outIov, outIovLen, decryptedLength) : EINVAL;
}

int Security::Decrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                      size_t outBufLen, int* decryptedLength) {
  const iovec in = {const_cast<uint8_t*>(inBuf), inBufLen}, out = {outBuf, outBufLen};
  return Decrypt(key, &in, 1, &out, 1, decryptedLength);
}

uint64_t Security::GenerateRandomNumber() {
  uint64_t number;
  GenerateRandomBlock(&number, sizeof number);
  return number;
}

void Security::GenerateRandomKey(Key* key) {
  std::string* bytes = key->mutable_key();
  bytes->resize(Cipher::KeyLen);
  GenerateRandomBlock(bytes->data(), bytes->size());
}

}  // namespace vorl::fs
