#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class Incoming;

// What peers make this process hold, socket by socket: requests from their first
// claim until their answers have left, and the messages of those answers. Bulk
// data is its owner's and doesn't count.
//
// When the open sockets together would pass a limit, the one that holds the most
// is evicted. What programs still hold of closed sockets leaves that sum, or a
// hoarder would lock others out after he has gone. It counts only towards a last
// bound of twice each limit, at which whoever asks for more is evicted.
//
// Belongs to the RPC server, which closes the evicted sockets. Any thread.
class PeerAccounts {
 public:
  struct Amount {
    uint64_t bytes = 0;
    uint64_t requests = 0;
  };

  // Of one socket, and of the charges that outlive it.
  class Account : public ListLink<PeerAccounts> {
   public:
    Account(PeerAccounts* all, Incoming* socket) : all_(all), socket_(socket) {}

   private:
    friend class PeerAccounts;
    PeerAccounts* const all_;
    Incoming* const socket_;
    Amount held_;         // guarded by mtx_, as are the link and the flag
    bool isOpen_ = true;  // neither closed nor evicted
  };

  // What one request holds of an account, until it is destroyed. One thread at a time.
  class Charge {
   public:
    Charge() = default;
    explicit Charge(std::shared_ptr<Account> account) : account_(std::move(account)) {}
    Charge(Charge&& other) noexcept { *this = std::move(other); }
    Charge& operator=(Charge&& other) noexcept;
    ~Charge() { Release(); }

    // False, and nothing is added, if the socket is closed or has to be.
    [[nodiscard]] bool Add(Amount more);

   private:
    void Release();

    std::shared_ptr<Account> account_;
    Amount amount_;
  };

  std::shared_ptr<Account> Open(Incoming* socket);
  void Close(Account* account);

  // An open socket whose account has been evicted: the caller has to close it. Null if there is
  // none. Each is answered once.
  Incoming* TakeEvicted();

  // Tests lower them.
  std::atomic<uint64_t> maxBytes_{256 << 20};
  std::atomic<uint64_t> maxRequests_{50'000};

 private:
  bool Add(Account* account, Amount more);
  void Subtract(Account* account, Amount less);
  void MakeRoomLocked(Account* account, Amount more, uint64_t Amount::*kind, uint64_t limit);
  void EvictLocked(Account* account);
  void ReleaseLocked(Account* account);

  std::mutex mtx_;                       // nothing is called under it
  List<Account, PeerAccounts> open_;     // guarded by mtx_, as are the sums; oldest first
  List<Account, PeerAccounts> evicted_;  // whose sockets are yet to be closed; likewise
  Amount ofOpen_;
  Amount ofAll_;
  std::atomic<bool> hasEvicted_{false};  // so that most who ask need no lock
};

}  // namespace vorl::fs
