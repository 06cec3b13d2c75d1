#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

// Encryption that notices every change: AES-256 in GCM mode, with no further
// data authenticated. Nothing stays nothing; n bytes become n + 32:
//
//   iv          16 bytes
//   ciphertext  n bytes
//   tag         16 bytes
namespace vorl::fs {

// A key made ready, for whoever handles much data with it: that saves more time
// than it takes to encrypt 500 bytes. Serves one thread at a time.
//
// Everybody else takes the functions of Security.
class Cipher {
 public:
  static constexpr size_t KeyLen = 32;
  static constexpr size_t IvLen = 16;
  static constexpr size_t TagLen = 16;
  static constexpr size_t Overhead = IvLen + TagLen;

  // Whoever gets a key from a peer asks this first.
  static bool IsUsable(const Key& key) { return key.key().size() == KeyLen; }

  Cipher();
  ~Cipher();

  // 0, or EINVAL for a key of another length. Quick if it is the key already.
  int SetKey(const Key& key);

  // From one list of vectors to another, both cut in any way; the IV must lie
  // in the first one whole. Answers 0, or with `length` untouched:
  //
  //   E2BIG   more than 256 MiB, or 2 GiB with `encryptAll`
  //   EINVAL  no key, an empty pointer, an IV that is cut, or data that wasn't
  //           encrypted with this key; the output may have been written then
  //   ENOSPC  the output is too short
  int Encrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length,
              bool encryptAll = false);
  int Decrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length);

  // In place. The plain text of a section lies where its ciphertext will be:
  // from `section` + 16 to 16 bytes before its end.
  int EncryptSection(uint8_t* section, size_t size);
  // 0, or EINVAL and the section is as it was, so that one may try another key.
  // No section is too short to be safe.
  int DecryptSection(uint8_t* section, size_t size, StringRef* plain);

 private:
  struct Context;
  std::unique_ptr<Context> context_;
};

}  // namespace vorl::fs
