#pragma once

#include <cstdint>

#include "fs/proto/common.pb.h"

namespace vorl::fs {

// A file's identifier, as records, caches and keys hold it: 12 plain bytes. It has the same getters
// as the message FidMsg, and a FidMsg turns into a Fid wherever one is needed.
class Fid {
 public:
  constexpr Fid() = default;
  constexpr Fid(uint32_t cid, uint32_t cinum, uint32_t uniq)
      : cid_(cid), cinum_(cinum), uniq_(uniq) {}
  Fid(const FidMsg& msg) : Fid(msg.cid(), msg.cinum(), msg.uniq()) {}

  // The root directory of the volume that begins with this container.
  static constexpr Fid RootOf(uint32_t cid) { return {cid, 16, 2}; }
  bool IsRoot() const { return *this == RootOf(cid_); }

  uint32_t cid() const { return cid_; }
  uint32_t cinum() const { return cinum_; }
  uint32_t uniq() const { return uniq_; }

  void CopyTo(FidMsg* msg) const {
    msg->set_cid(cid_);
    msg->set_cinum(cinum_);
    msg->set_uniq(uniq_);
  }
  FidMsg ToMsg() const {
    FidMsg msg;
    CopyTo(&msg);
    return msg;
  }

  bool operator==(const Fid&) const = default;

 private:
  uint32_t cid_ = 0;
  uint32_t cinum_ = 0;
  uint32_t uniq_ = 0;
};

inline bool FidEquals(const Fid& a, const Fid& b) {
  return a == b;
}

// The arguments for "%llu.%llu.%llu" in a trace line. `fid` is a Fid or a FidMsg.
#define FID_ARGS(fid) (fid).cid(), (fid).cinum(), (fid).uniq()

}  // namespace vorl::fs
