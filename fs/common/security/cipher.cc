/*
 * Implements AES-GCM over scattered vectors and over sections in place. SetKey only stores the
 * key; each direction prepares it at its first Start and from then on changes just the IV. Encrypt
 * and Decrypt check all sizes before they write, then send the text through Process and handle the
 * tag last. The IV for encryption comes from the thread's counter, which moves on with each use.
 */
#include "fs/common/security/cipher.h"

#include <crypto++/aes.h>
#include <crypto++/gcm.h>
#include <crypto++/secblock.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/random.h"
#include "fs/server/common/iov_handler.h"

namespace vorl::fs {
namespace {

constexpr uint64_t MaxInput = 256 << 20;
// Leaves room for the 32 bytes that Encrypt adds, so that the sum still fits into the int
// `length`.
constexpr uint64_t MaxInputOfAll = 0x7fffffff - Cipher::Overhead;  // lengths are ints

// Adds up the lengths of the vectors. Answers false if one of them has no
// memory.
bool Sum(const iovec* iov, int count, uint64_t* total) {
  *total = 0;
  for (int i = 0; i < count; ++i) {
    // Even an empty vector is refused if its pointer is null.
    if (!iov[i].iov_base) return false;
    *total += iov[i].iov_len;
  }
  return true;
}

// Either encryption or decryption. Gets its key when it is first used.
template <class Mode>
class Direction {
 public:
  void ForgetKey() { keyed_ = false; }

  Mode* Start(const uint8_t* key, const uint8_t* iv) {
    if (keyed_) {
      // Changes only the IV and keeps the prepared key, which is the costly part.
      mode_.Resynchronize(iv, Cipher::IvLen);
    } else {
      mode_.SetKeyWithIV(key, Cipher::KeyLen, iv, Cipher::IvLen);
      keyed_ = true;
    }
    return &mode_;
  }

 private:
  Mode mode_;
  bool keyed_ = false;
};

// Sends `count` bytes of `in` through the cipher, without the first `skip`
// bytes, and writes them into `out` from offset `at` on.
template <class Mode>
void Process(Mode* mode, const iovec* in, size_t skip, uint64_t count, IOVHandler* out, size_t at) {
  // `skip` counts for the first vector only, which must have at least that many bytes.
  for (; count > 0; ++in, skip = 0) {
    const uint8_t* from = static_cast<const uint8_t*>(in->iov_base) + skip;
    size_t left = std::min<uint64_t>(in->iov_len - skip, count);
    count -= left;
    while (left > 0) {
      iovec piece;
      int pieces;
      // Asks for one contiguous piece of the output, which may be shorter than `left`; the loop
      // then maps the next one.
      out->Map(at, left, &piece, 1, &pieces);
      mode->ProcessData(static_cast<uint8_t*>(piece.iov_base), from, piece.iov_len);
      from += piece.iov_len;
      at += piece.iov_len;
      left -= piece.iov_len;
    }
  }
}

}  // namespace

struct Cipher::Context {
  using Gcm = CryptoPP::GCM<CryptoPP::AES>;

  bool hasKey = false;
  CryptoPP::FixedSizeSecBlock<uint8_t, KeyLen> key;  // its destructor wipes the bytes
  Direction<Gcm::Encryption> encryption;
  Direction<Gcm::Decryption> decryption;
};

Cipher::Cipher() : context_(std::make_unique<Context>()) {}
Cipher::~Cipher() = default;

int Cipher::SetKey(const Key& key) {
  if (!IsUsable(key)) return EINVAL;
  Context& c = *context_;
  if (c.hasKey && memcmp(c.key, key.key().data(), KeyLen) == 0) return 0;
  memcpy(c.key, key.key().data(), KeyLen);
  c.hasKey = true;
  // Both directions must forget, or the one not used next would later run with the old key.
  c.encryption.ForgetKey();
  c.decryption.ForgetKey();
  return 0;
}

int Cipher::Encrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length,
                    bool encryptAll) {
  uint64_t size, room;
  if (!context_->hasKey || !in || !out || !Sum(in, inLen, &size)) return EINVAL;
  if (size == 0) {
    *length = 0;
    return 0;
  }
  if (size > (encryptAll ? MaxInputOfAll : MaxInput)) return E2BIG;
  if (!Sum(out, outLen, &room)) return EINVAL;
  if (room < size + Overhead) return ENOSPC;
  // The IV is written through one pointer, so it can't be split. `room` is at least 33 here, so a
  // first vector exists.
  if (out->iov_len < IvLen) return EINVAL;

  auto* iv = static_cast<uint8_t*>(out->iov_base);
  GetAndUpdateIV(iv, size);
  auto* mode = context_->encryption.Start(context_->key, iv);
  IOVHandler output(out, outLen, room);
  Process(mode, in, 0, size, &output, IvLen);
  uint8_t tag[TagLen];
  mode->TruncatedFinal(tag, TagLen);
  // The tag may straddle output vectors. For 50 bytes of text it fills offsets 66 to 81, and
  // `length` becomes 82.
  output.CopyIn(tag, TagLen, IvLen + size);
  *length = size + Overhead;
  return 0;
}

int Cipher::Decrypt(const iovec* in, int inLen, const iovec* out, int outLen, int* length) {
  uint64_t size, room;
  if (!context_->hasKey || !in || !out || !Sum(in, inLen, &size) || !Sum(out, outLen, &room)) {
    return EINVAL;
  }
  if (size == 0) {
    *length = 0;
    return 0;
  }
  // The first comparison has to come first, for the unsigned subtraction would wrap below 32.
  if (size < Overhead || size - Overhead > MaxInputOfAll || in->iov_len <= IvLen) return EINVAL;
  size -= Overhead;
  if (room < size) return ENOSPC;

  auto* mode = context_->decryption.Start(context_->key, static_cast<uint8_t*>(in->iov_base));
  IOVHandler output(out, outLen, room);
  // The plain text is written before the tag is checked, so after EINVAL the output holds
  // unverified bytes that nobody may use.
  Process(mode, in, IvLen, size, &output, 0);
  uint8_t tag[TagLen];
  IOVHandler(in, inLen, size + Overhead).CopyOut(tag, TagLen, IvLen + size);
  if (!mode->TruncatedVerify(tag, TagLen)) return EINVAL;
  *length = size;
  return 0;
}

int Cipher::EncryptSection(uint8_t* section, size_t size) {
  if (size == 0) return 0;
  // Wants at least one byte of text, so 33 bytes is the smallest section.
  if (!context_->hasKey || size <= Overhead) return EINVAL;
  const size_t plainLen = size - Overhead;
  GetAndUpdateIV(section, plainLen);
  auto* mode = context_->encryption.Start(context_->key, section);
  uint8_t* text = section + IvLen;
  mode->ProcessData(text, text, plainLen);
  mode->TruncatedFinal(text + plainLen, TagLen);
  return 0;
}

int Cipher::DecryptSection(uint8_t* section, size_t size, StringRef* plain) {
  *plain = {};
  if (size == 0) return 0;
  if (!context_->hasKey || size < Overhead) return EINVAL;
  const size_t plainLen = size - Overhead;
  uint8_t* text = section + IvLen;
  auto* mode = context_->decryption.Start(context_->key, section);
  mode->ProcessData(text, text, plainLen);
  if (!mode->TruncatedVerify(text + plainLen, TagLen)) {
    // Sending the text through the cipher once more restores the ciphertext.
    mode->Resynchronize(section, IvLen);
    // GCM XORs the text with a stream that depends on key and IV alone. The IV in the section is
    // untouched, so a second pass cancels the first.
    mode->ProcessData(text, text, plainLen);
    return EINVAL;
  }
  *plain = {reinterpret_cast<char*>(text), plainLen};
  return 0;
}

}  // namespace vorl::fs
