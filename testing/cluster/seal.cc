#include "testing/cluster/seal.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <new>
#include <stdexcept>

namespace vorl::fs::standin {
namespace {

constexpr size_t TagLen = 16;

uint8_t* Bytes(std::string* text, size_t at) {
  return reinterpret_cast<uint8_t*>(text->data() + at);
}
const uint8_t* Bytes(std::string_view text) {
  return reinterpret_cast<const uint8_t*>(text.data());
}

// A cipher context that keeps its latest key: setting a key costs more than encrypting a small
// message.
class Context {
 public:
  enum Direction { Unsealing, Sealing };

  explicit Context(Direction direction) {
    if (!context_) throw std::bad_alloc();
    EVP_CipherInit_ex(context_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr, direction);
    EVP_CIPHER_CTX_ctrl(context_, EVP_CTRL_AEAD_SET_IVLEN, IvLen, nullptr);
  }
  ~Context() { EVP_CIPHER_CTX_free(context_); }
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  EVP_CIPHER_CTX* Start(const std::string& key, std::string_view iv) {
    const bool known = key == key_;
    EVP_CipherInit_ex(context_, nullptr, nullptr, known ? nullptr : Bytes(key), Bytes(iv), -1);
    key_ = key;
    return context_;
  }

 private:
  EVP_CIPHER_CTX* const context_ = EVP_CIPHER_CTX_new();
  std::string key_;
};

}  // namespace

std::string RandomBytes(size_t size) {
  std::string bytes(size, '\0');
  if (RAND_bytes(Bytes(&bytes, 0), size) != 1) throw std::runtime_error("no random numbers");
  return bytes;
}

std::string NextIv() {
  // Counts up from a random start. Random bytes for each IV would take longer than all the rest.
  thread_local std::string iv = RandomBytes(IvLen);
  for (size_t i = 0; i < IvLen && ++iv[i] == 0; ++i) {
  }
  return iv;
}

std::string Seal(const std::string& key, std::string_view text, const std::string& iv) {
  if (key.size() != KeyLen || iv.size() != IvLen) throw std::invalid_argument("key or IV");
  if (text.empty()) return {};
  thread_local Context sealing(Context::Sealing);
  EVP_CIPHER_CTX* context = sealing.Start(key, iv);
  std::string sealed = iv;
  sealed.resize(IvLen + text.size() + TagLen);
  int length = 0;
  EVP_CipherUpdate(context, Bytes(&sealed, IvLen), &length, Bytes(text), text.size());
  EVP_CipherFinal_ex(context, Bytes(&sealed, IvLen + length), &length);
  EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, TagLen, Bytes(&sealed, IvLen + text.size()));
  return sealed;
}

std::optional<std::string> Unseal(const std::string& key, std::string_view sealed) {
  if (sealed.empty()) return std::string();
  if (key.size() != KeyLen || sealed.size() < IvLen + TagLen) return std::nullopt;
  thread_local Context unsealing(Context::Unsealing);
  EVP_CIPHER_CTX* context = unsealing.Start(key, sealed.substr(0, IvLen));
  const std::string_view body = sealed.substr(IvLen, sealed.size() - IvLen - TagLen);
  std::string tag(sealed.substr(IvLen + body.size()));
  std::string text(body.size(), '\0');
  int length = 0;
  EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, TagLen, tag.data());
  EVP_CipherUpdate(context, Bytes(&text, 0), &length, Bytes(body), body.size());
  const bool genuine = EVP_CipherFinal_ex(context, Bytes(&text, length), &length) == 1;
  return genuine ? std::optional(std::move(text)) : std::nullopt;
}

}  // namespace vorl::fs::standin
