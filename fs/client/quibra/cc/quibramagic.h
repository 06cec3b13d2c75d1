#pragma once

#include <atomic>
#include <cstdint>

namespace vorl::fs {

// What every handle of the C functions for streams points to. Its number tells the kind,
// and is 0 once the handle has been given up.
class QuibraMagic {
 public:
  enum Kind : int32_t {
    NoHandle = 0,
    ConfigMagic = 0x11111111,
    TopicFeedMagic = 0x22222222,
    ListenerMagic = 0x33333333,
    ListenerRecordMagic = 0x44444444,
    ProducerMagic = 0x55555555,
    ProducerRecordMagic = 0x66666666,
  };

  explicit QuibraMagic(int32_t magic) : magic_(magic) {}
  QuibraMagic(const QuibraMagic& other) : magic_(other.magic()) {}
  QuibraMagic& operator=(const QuibraMagic&) = delete;
  virtual ~QuibraMagic() { SetMagic(NoHandle); }

  int32_t magic() const { return magic_.load(std::memory_order_relaxed); }
  void SetMagic(int32_t magic) { magic_.store(magic, std::memory_order_relaxed); }

 private:
  std::atomic<int32_t> magic_;
};

}  // namespace vorl::fs
