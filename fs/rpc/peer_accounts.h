#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "fs/rpc/intrusive_list.h"

namespace vorl::fs {

class Incoming;

// Counts, for each socket, what its peer makes this process keep in memory: requests, from the
// moment that memory is needed for them until they have been answered, and the messages of the
// answers. Bulk data doesn't count, for it lies in the memory of the program that reads or sends
// it.
//
// If all open sockets together would exceed a limit, the socket that holds the most is evicted.
// What programs still hold for closed sockets doesn't count there, or a peer that took everything
// would lock others out even after it has gone. It counts only for the last bound, which is twice
// as high: a socket that would exceed this one is evicted itself.
//
// Belongs to the RPC server, which closes the evicted sockets. Any thread.
class PeerAccounts {
 public:
  struct Amount {
    uint64_t bytes = 0;
    uint64_t requests = 0;
  };

  // The account of one socket. Charges keep it alive if they outlive the socket.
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

  // What one request holds of an account. Destroying the charge gives this back. Not thread-safe.
  class Charge {
   public:
    Charge() = default;
    explicit Charge(std::shared_ptr<Account> account) : account_(std::move(account)) {}
    Charge(Charge&& other) noexcept { *this = std::move(other); }
    Charge& operator=(Charge&& other) noexcept;
    ~Charge() { Release(); }

    // False, and nothing is added, if the socket has been closed or evicted, maybe by this very
    // call.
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

  // The limits. Tests lower them.
  std::atomic<uint64_t> maxBytes_{256 << 20};
  std::atomic<uint64_t> maxRequests_{50'000};

 private:
  bool Add(Account* account, Amount more);
  void Subtract(Account* account, Amount less);
  void MakeRoomLocked(Account* account, Amount more, uint64_t Amount::* kind, uint64_t limit);
  void EvictLocked(Account* account);
  void ReleaseLocked(Account* account);

  std::mutex mtx_;                       // nothing is called under it
  List<Account, PeerAccounts> open_;     // guarded by mtx_, as are the sums; oldest first
  List<Account, PeerAccounts> evicted_;  // guarded as well; their sockets have yet to be closed
  Amount ofOpen_;
  Amount ofAll_;
  std::atomic<bool> hasEvicted_{false};  // so that TakeEvicted() mostly needs no lock
};

}  // namespace vorl::fs
