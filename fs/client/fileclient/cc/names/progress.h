#pragma once

namespace vorl::fs {

// Ends a loop over a server's pages if they bring nothing new.
class PageProgress {
 public:
  // Call this for each reply. Answers false once too many replies in a row have left the cookie
  // where it was.
  bool GoesOn(bool cookieMoved) {
    stalls_ = cookieMoved ? 0 : stalls_ + 1;
    return stalls_ < MaxStalls;
  }

 private:
  static constexpr int MaxStalls = 16;
  int stalls_ = 0;
};

}  // namespace vorl::fs
