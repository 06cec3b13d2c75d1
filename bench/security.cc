/*
 * Times encryption and RPC calls against a baseline and prints a table row for each pair.
 * SectionRows() and DataRows() run Cipher and Security beside Peer, which does bare AES-256-GCM
 * through EVP with the same key and buffers; Calls compares a secure binding with a plain one. The
 * encrypting row of a pair has to come first, for its output is what the decrypting row reads. The
 * one random key from main() has to outlive each Peer, which keeps only a pointer to its bytes.
 */
#include <openssl/evp.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "bench/table.h"
#include "fs/common/security/cipher.h"
#include "fs/common/security/cluster_options.h"
#include "fs/common/security/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"
#include "testing/cluster/ticket.h"

using vorl::bench::Keep;
using vorl::fs::Cipher;
using vorl::fs::Key;
using vorl::fs::Security;
namespace standin = vorl::fs::standin;

namespace {

using Bytes = std::vector<uint8_t>;

// The same work by OpenSSL. It gets the key with each call, as in a program that serves many
// connections with one context.
class Peer {
 public:
  // The IV length is set once, before any key or IV, and stays with the context: the later inits
  // pass a null cipher and so keep it.
  explicit Peer(const Key& key) : key_(reinterpret_cast<const uint8_t*>(key.key().data())) {
    EVP_CipherInit_ex(context_, EVP_aes_256_gcm(), nullptr, nullptr, nullptr, 1);
    EVP_CIPHER_CTX_ctrl(context_, EVP_CTRL_AEAD_SET_IVLEN, Cipher::IvLen, nullptr);
  }
  ~Peer() { EVP_CIPHER_CTX_free(context_); }

  void Encrypt(const uint8_t* in, int size, uint8_t* out) {
    int length;
    // The IV lies in the first IvLen bytes of the output and is used from there. Stepping its
    // first byte gives a call another IV than the call before.
    ++out[0];
    EVP_CipherInit_ex(context_, nullptr, nullptr, key_, out, 1);
    EVP_CipherUpdate(context_, out + Cipher::IvLen, &length, in, size);
    // GCM has written all `size` bytes by now, so this adds none, but the tag can be read only
    // after it.
    EVP_CipherFinal_ex(context_, out + Cipher::IvLen + size, &length);
    EVP_CIPHER_CTX_ctrl(context_, EVP_CTRL_AEAD_GET_TAG, Cipher::TagLen,
                        out + Cipher::IvLen + size);
  }

  bool Decrypt(uint8_t* in, int size, uint8_t* out) {
    int length;
    EVP_CipherInit_ex(context_, nullptr, nullptr, key_, in, 0);
    EVP_CipherUpdate(context_, out, &length, in + Cipher::IvLen, size);
    // The tag behind the text has to be set before the final step, which compares it. `out` is
    // already filled by then, so its contents count only if the result is true.
    EVP_CIPHER_CTX_ctrl(context_, EVP_CTRL_AEAD_SET_TAG, Cipher::TagLen, in + Cipher::IvLen + size);
    return EVP_CipherFinal_ex(context_, out + size, &length) == 1;
  }

 private:
  EVP_CIPHER_CTX* const context_ = EVP_CIPHER_CTX_new();
  const uint8_t* const key_;
};

// Measures how the RPC thread encrypts and decrypts the sections of a frame.
void SectionRows(vorl::bench::Table* table, const Key& key, int size) {
  Cipher cipher;
  cipher.SetKey(key);
  Peer peer(key);
  const std::string what = "section of " + std::to_string(size) + " bytes: ";
  Bytes section(size + Cipher::Overhead), text(size);
  table->Row((what + "encrypt").c_str(), "M/s", 1e-6,
             [&] { Keep(cipher.EncryptSection(section.data(), section.size())); },
             [&] { peer.Encrypt(text.data(), size, section.data()); });
  // Row() ends with the peer's turn, so this is the IV, text and tag that Peer wrote last.
  Bytes sealed = section;
  table->Row((what + "decrypt").c_str(), "M/s", 1e-6,
             [&] {
               // Restores the sealed bytes, since DecryptSection() gets writable memory. The copy
               // counts in our time; the peer needs none, as it decrypts into `text`.
               section = sealed;
               vorl::fs::StringRef plain;
               Keep(cipher.DecryptSection(section.data(), section.size(), &plain));
             },
             [&] { Keep(peer.Decrypt(sealed.data(), size, text.data())); });
}

// Measures how the file client encrypts and decrypts data, in its pages of 8 KiB.
void DataRows(vorl::bench::Table* table, const Key& key, int size, const char* name) {
  constexpr size_t PageSize = 8192;
  Peer peer(key);
  Bytes text(size), sealed(size + Cipher::Overhead);
  std::vector<iovec> pages;
  // The pages are adjacent slices of one buffer, so the peer can use the same bytes as a whole.
  // The overhead spills into a page of its own: 1 MiB gives 128 full pages and a short one.
  for (size_t at = 0; at < sealed.size(); at += PageSize) {
    pages.push_back({sealed.data() + at, std::min(PageSize, sealed.size() - at)});
  }
  const iovec whole = {text.data(), text.size()};
  int length;
  table->Row((name + std::string(" to pages: encrypt")).c_str(), "GB/s", size / 1e9,
             [&] { Security::Encrypt(&key, &whole, 1, pages.data(), pages.size(), &length); },
             [&] { peer.Encrypt(text.data(), size, sealed.data()); });
  table->Row((name + std::string(" in pages: decrypt")).c_str(), "GB/s", size / 1e9,
             [&] { Security::Decrypt(&key, pages.data(), pages.size(), &whole, 1, &length); },
             [&] { Keep(peer.Decrypt(sealed.data(), size, text.data())); });
}

// Calls to servers of the stand-in cluster. Here the peer is a plain binding.
class Calls {
 public:
  explicit Calls(const Key& serverKey) : secure_({.serverKey = serverKey.key()}) {
    // The name "secure" ties three places together: these options, the ticket stored below and the
    // binding made in Rows(). The ticket is made with the same server key that secure_ has been
    // given.
    vorl::fs::ParseClusterOptions("secure", "secure=true");
    vorl::fs::SetClusterConfParsingDone();
    vorl::fs::Ticket ticket;
    ticket.mutable_usercreds()->set_uid(1000);
    Security::GetSecurityInstance()->ticketAndKeyStore().SetTicketAndKey(
        vorl::fs::ServerKey, "secure", standin::MakeTicket(ticket, serverKey.key()));
    if (RpcThr::Initialize() < 0) exit(1);
    for (Node* node : {&plain_, &secure_}) {
      node->Handle<GetattrRequest, GetattrResponse>(
          vorl::fs::FileServerProgramId, vorl::fs::GetattrProc,
          [](const GetattrRequest&, GetattrResponse* reply) { reply->set_status(0); });
    }
  }

  void Rows(vorl::bench::Table* table) {
    RpcBinding* secure = Bind(secure_, "secure");
    RpcBinding* plain = Bind(plain_, nullptr);
    // One call is 1e-3 thousand calls, so a call of 20 us shows as 50 K/s.
    table->Row(
        "secure null call, beside a plain one", "K/s", 1e-3, [&] { Call(secure); },
        [&] { Call(plain); });
    table->Row(
        "the same with a new connection each time", "K/s", 1e-3, [&] { CallAnew(secure); },
        [&] { CallAnew(plain); });
  }

 private:
  using Node = vorl::fs::standin::Node;
  using RpcBinding = vorl::fs::RpcBinding;
  using RpcThr = vorl::fs::RpcThr;
  using GetattrRequest = vorl::fs::GetattrRequest;
  using GetattrResponse = vorl::fs::GetattrResponse;

  static RpcBinding* Bind(const Node& node, const char* cluster) {
    const uint32_t localhost = 0x7f000001;
    return RpcBinding::GetBindingTo(1, &localhost, node.port(), cluster);
  }

  static void Call(RpcBinding* server) {
    GetattrRequest request;
    // Makes the field present, though with default contents; the handler doesn't look at it.
    request.mutable_node();
    GetattrResponse reply;
    const int err = RpcThr::SendRequest(server, vorl::fs::FileServerProgramId,
                                        vorl::fs::GetattrProc, &request, &reply);
    if (err == 0) return;
    fprintf(stderr, "bench security: call failed with %d\n", err);
    exit(1);
  }

  static void CallAnew(RpcBinding* server) {
    // The binding itself stays usable: the call that follows has to connect again, which is the
    // cost this row shows.
    RpcThr::CloseBinding(server);
    Call(server);
  }

  Node plain_, secure_;
};

}  // namespace

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "security, beside OpenSSL");
  Key key;
  Security::GenerateRandomKey(&key);
  for (int size : {64, 500}) SectionRows(&table, key, size);
  DataRows(&table, key, 8 << 10, "8 KiB");
  DataRows(&table, key, 1 << 20, "1 MiB");
  // The temporary, with its two nodes, lives until Rows() has returned.
  Calls(key).Rows(&table);
}
