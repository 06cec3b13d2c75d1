#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

#include "fs/common/cluster_options.h"
#include "fs/proto/security.pb.h"

namespace vorl::fs {

// What this process knows of security. Made when first asked for, never
// destroyed; any thread may use it.
class Security {
 public:
  // That of the instance which the calling thread serves.
  static Security* GetSecurityInstance();

  VorlClusterOptions& vorlClusterOptions() { return vorlClusterOptions_; }

  // Encryption as in cipher.h, with the same codes. `encryptAll` takes more than
  // 256 MiB.
  static constexpr int GetEncryptedSize(int n) { return n == 0 ? 0 : n + 32; }
  static constexpr int GetDecryptedSize(int n) { return n == 0 ? 0 : n - 32; }
  static int Encrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                     int outIovLen, int* encryptedLength, bool encryptAll = false);
  static int Encrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                     size_t outBufLen, int* encryptedLength, bool encryptAll = false);
  static int Decrypt(const Key* key, const iovec* inIov, int inIovLen, const iovec* outIov,
                     int outIovLen, int* decryptedLength);
  static int Decrypt(const Key* key, const uint8_t* inBuf, size_t inBufLen, uint8_t* outBuf,
                     size_t outBufLen, int* decryptedLength);

  static uint64_t GenerateRandomNumber();
  static void GenerateRandomKey(Key* key);  // 32 bytes

 private:
  VorlClusterOptions vorlClusterOptions_;
};

}  // namespace vorl::fs
