/*
 * Caps the bytes and requests held for peers' sockets, evicting the largest holders when a new
 * charge would not fit. A Charge adds to its account and subtracts the same amount on release,
 * while TakeEvicted hands out evicted sockets one by one. One mutex guards the sums: ofOpen_
 * covers open accounts, ofAll_ also evicted or closed ones with charges left.
 */
#include "fs/rpc/peer_accounts.h"

#include <utility>

namespace vorl::fs {
namespace {

using Amount = PeerAccounts::Amount;

void operator+=(Amount& sum, Amount more) {
  sum.bytes += more.bytes;
  sum.requests += more.requests;
}

void operator-=(Amount& sum, Amount less) {
  sum.bytes -= less.bytes;
  sum.requests -= less.requests;
}

}  // namespace

PeerAccounts::Charge& PeerAccounts::Charge::operator=(Charge&& other) noexcept {
  // Must come first, as it needs the old account and amount.
  Release();
  account_ = std::move(other.account_);
  amount_ = std::exchange(other.amount_, {});
  return *this;
}

bool PeerAccounts::Charge::Add(Amount more) {
  if (!account_->all_->Add(account_.get(), more)) return false;
  amount_ += more;
  return true;
}

void PeerAccounts::Charge::Release() {
  if (account_) account_->all_->Subtract(account_.get(), amount_);
}

std::shared_ptr<PeerAccounts::Account> PeerAccounts::Open(Incoming* socket) {
  auto account = std::make_shared<Account>(this, socket);
  std::lock_guard<std::mutex> hold(mtx_);
  open_.PushBack(account.get());
  return account;
}

void PeerAccounts::Close(Account* account) {
  std::lock_guard<std::mutex> hold(mtx_);
  ReleaseLocked(account);
  account->Unlink();
}

Incoming* PeerAccounts::TakeEvicted() {
  if (!hasEvicted_) return nullptr;
  std::lock_guard<std::mutex> hold(mtx_);
  Account* account = evicted_.PopFront();
  // Stays true after the last account is popped; the next call finds the list empty and clears it.
  hasEvicted_ = account;
  return account ? account->socket_ : nullptr;
}

bool PeerAccounts::Add(Account* account, Amount more) {
  std::lock_guard<std::mutex> hold(mtx_);
  MakeRoomLocked(account, more, &Amount::bytes, maxBytes_);
  MakeRoomLocked(account, more, &Amount::requests, maxRequests_);
  if (!account->isOpen_) return false;
  account->held_ += more;
  ofOpen_ += more;
  ofAll_ += more;
  return true;
}

void PeerAccounts::Subtract(Account* account, Amount less) {
  std::lock_guard<std::mutex> hold(mtx_);
  account->held_ -= less;
  if (account->isOpen_) ofOpen_ -= less;
  ofAll_ -= less;
}

// Evicts sockets until there is room for `more` of one kind, bytes or requests, or until `account`
// itself has been evicted.
void PeerAccounts::MakeRoomLocked(Account* account, Amount more, uint64_t Amount::* kind,
                                  uint64_t limit) {
  if (more.*kind == 0) return;
  // The asker's share includes what it asks for. With a limit of 100, A holding 60 and B holding
  // 30 and asking for 40, B counts as 70 and is itself evicted.
  const auto share = [&](const Account* one) {
    return one->held_.*kind + (one == account ? more.*kind : 0);
  };
  while (account->isOpen_ && ofOpen_.*kind + more.*kind > limit) {
    Account* most = open_.Front();
    for (Account* one = most; one; one = open_.Next(one)) {
      if (share(one) > share(most)) most = one;
    }
    EvictLocked(most);
  }
  // Evicted accounts still hold their charges until released, so their total with the open ones is
  // capped too, at twice the limit.
  if (account->isOpen_ && ofAll_.*kind + more.*kind > 2 * limit) EvictLocked(account);
}

void PeerAccounts::EvictLocked(Account* account) {
  ReleaseLocked(account);
  evicted_.PushBack(account);
  hasEvicted_ = true;
}

void PeerAccounts::ReleaseLocked(Account* account) {
  // The exchange keeps an account that is evicted and later closed from being subtracted twice.
  if (std::exchange(account->isOpen_, false)) ofOpen_ -= account->held_;
}

}  // namespace vorl::fs
