#include "fs/common/security/security.h"

#include <atomic>
#include <cerrno>
#include <memory>
#include <new>
#include <utility>

#include "fs/common/assert.h"
#include "fs/common/host/at_thread_end.h"
#include "fs/common/host/thread_id.h"
#include "fs/common/install_root.h"
#include "fs/common/random.h"
#include "fs/common/security/cipher.h"

namespace vorl::fs {
namespace {

// Callers come again and again with the key of one file or connection, so each
// thread keeps a cipher that is ready for the last key.
constinit thread_local Cipher* threadCipher = nullptr;
constinit thread_local AtThreadEnd freeCipher([] { delete std::exchange(threadCipher, nullptr); });

Cipher* CipherFor(const Key* key) {
  if (!threadCipher) {
    if (!freeCipher.Arm()) throw std::bad_alloc();
    threadCipher = new Cipher;
  }
  return key && threadCipher->SetKey(*key) == 0 ? threadCipher : nullptr;
}

}  // namespace

Security* Security::GetSecurityInstance() {
  static std::atomic<Security*> instances[MaxInstances];
  VORL_ASSERT(MyInstanceId() < MaxInstances);
  std::atomic<Security*>& place = instances[MyInstanceId()];
  Security* security = place.load(std::memory_order_acquire);
  if (security) return security;
  auto made = std::make_unique<Security>();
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

int Security::Encrypt(const Key& key, StringRef plain, std::string* encrypted, bool encryptAll) {
  encrypted->resize(GetEncryptedSize(plain.size_));
  int length;
  return Encrypt(&key, reinterpret_cast<const uint8_t*>(plain.data_), plain.size_,
                 reinterpret_cast<uint8_t*>(encrypted->data()), encrypted->size(), &length,
                 encryptAll);
}

int Security::Decrypt(const Key& key, StringRef encrypted, std::string* plain) {
  if (encrypted.size_ > 0 && encrypted.size_ < Cipher::Overhead) return EINVAL;
  plain->resize(GetDecryptedSize(encrypted.size_));
  int length;
  return Decrypt(&key, reinterpret_cast<const uint8_t*>(encrypted.data_), encrypted.size_,
                 reinterpret_cast<uint8_t*>(plain->data()), plain->size(), &length);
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

int Security::GetTicketAndKeyForCluster(int keyType, const char* clusterName,
                                        TicketAndKey* ticketAndKey) {
  if (!clusterName) return EINVAL;
  if (!ticketFile_.IsInUse() &&
      ticketAndKeyStore_.GetTicketAndKeyForCluster(keyType, clusterName, ticketAndKey) == 0) {
    return 0;
  }
  ticketFile_.Refresh();
  return ticketAndKeyStore_.GetTicketAndKeyForCluster(keyType, clusterName, ticketAndKey);
}

int Security::GetTicketAndKeyEntry(int keyType, int entryIndex, std::string* clusterName,
                                   TicketAndKey* ticketAndKey) {
  if (ticketAndKeyStore_.GetTicketAndKeyEntry(keyType, entryIndex, clusterName, ticketAndKey) ==
      0) {
    return 0;
  }
  ticketFile_.Refresh();
  return ticketAndKeyStore_.GetTicketAndKeyEntry(keyType, entryIndex, clusterName, ticketAndKey);
}

uint64_t Security::TicketFileLoads() {
  if (ticketFile_.IsInUse()) ticketFile_.Refresh();
  return ticketFile_.Loads();
}

std::string Security::GetServerTicketFileLocation() {
  return InstallRoot() + "/conf/vorlserverticket";
}

}  // namespace vorl::fs
