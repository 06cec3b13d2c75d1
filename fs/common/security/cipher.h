#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "fs/common/string_ref.h"
#include "fs/proto/security.pb.h"

// Encryption that detects every change of the data: AES-256 in GCM mode,
// without additional authenticated data. Empty data stays empty; n bytes become
// n + 32:
//
//   iv          16 bytes
//   ciphertext  n bytes
//   tag         16 bytes
namespace vorl::fs {

// Encrypts and decrypts with a key that it prepares only once. Make a Cipher
// for code that handles much data with one key: preparing a key takes longer
// than encrypting 500 bytes. Use the functions of Security for everything else.
//
// Only one thread may use a Cipher at a time.
class Cipher {
 public:
  static constexpr size_t KeyLen = 32;
  static constexpr size_t IvLen = 16;
  static constexpr size_t TagLen = 16;
  static constexpr size_t Overhead = IvLen + TagLen;

  // Whether a key has the right length. Check this first if the key comes from
  // a peer.
  static bool IsUsable(const Key& key) { return key.key().size() == KeyLen; }

  Cipher();
  ~Cipher();

  // Answers 0, or EINVAL if the key has a wrong length. Fast if the cipher
  // already has this key.
  int SetKey(const Key& key);

  // These read the data from the vectors `in` and write the result, of `length`
  // bytes, into the vectors `out`. The vectors may have any sizes, but the
  // whole IV has to lie in the first one: Encrypt writes it there, and Decrypt
  // wants at least one byte more in that vector. Both answer 0, or leave
  // `length` alone and answer
  //
  //   E2BIG   more than 256 MiB, or 2 GiB with `encryptAll`
  //   EINVAL  no key, an empty pointer, an IV that is cut, or data that wasn't
  //           encrypted with this key; the output may have been written then
  //   ENOSPC  the output is too short
  int Encrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length,
              bool encryptAll = false);
  int Decrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length);

  // Encrypts a section in place. Its plain text has to lie where the ciphertext
  // will be: from `section` + 16 to 16 bytes before its end.
  int EncryptSection(uint8_t* section, size_t size);
  // Decrypts a section in place. Answers 0, or EINVAL if the key doesn't fit or
  // the section is too short. Then the section is as it was, so that the caller
  // may try another key.
  int DecryptSection(uint8_t* section, size_t size, StringRef* plain);

 private:
  struct Context;
  std::unique_ptr<Context> context_;
};

}  // namespace vorl::fs
