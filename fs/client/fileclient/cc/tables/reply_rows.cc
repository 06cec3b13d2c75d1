#include "fs/client/fileclient/cc/tables/reply_rows.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/security/security.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesReplyRows;

std::optional<uint64_t> LengthOfValues(
    const google::protobuf::RepeatedPtrField<FamilyValueIndex>& values) {
  uint64_t length = 0;
  for (const FamilyValueIndex& value : values) {
    if (value.id() <= 0) return std::nullopt;
    length += value.length();
  }
  return length;
}

}  // namespace

std::optional<uint64_t> ReplyRows::LengthOf(const GetResponse& reply) {
  uint64_t total = 0, furthest = 0;
  for (const GetResponse::Row& row : reply.rows()) {
    if (row.rowstatus() != 0) continue;
    const std::optional<uint64_t> length = LengthOfValues(row.values());
    if (!length) return std::nullopt;
    total += *length;
    furthest = std::max(furthest, row.offset() + *length);
  }
  return furthest <= total ? std::optional(total) : std::nullopt;
}

std::optional<uint64_t> ReplyRows::LengthOf(const ScanResponse& reply) {
  uint64_t total = 0;
  for (const ScanRow& row : reply.rows()) {
    const std::optional<uint64_t> length = LengthOfValues(row.values());
    if (!length) return std::nullopt;
    total += row.keylength() + *length;
  }
  return total;
}

void ReplyPayload::Expect(Attempt* attempt) {
  bytes_ = {};
  outOfMemory_ = false;
  attempt->setupArg = this;
  attempt->setup = [](void* arg, int moreToRead, int* iovlen, iovec** iov) {
    auto* const self = static_cast<ReplyPayload*>(arg);
    char* const room = moreToRead > 0 ? self->allocate_(moreToRead) : nullptr;
    self->outOfMemory_ = moreToRead > 0 && !room;
    self->bytes_ = {room, room ? static_cast<size_t>(moreToRead) : 0};
    *iovlen = room ? 1 : 0;
    *iov = &self->bytes_;
  };
}

int ReplyPayload::Open(const Key* key, std::optional<uint64_t> claimed, const Allocate& forPlain,
                       const char* sender) {
  const bool sealed = key && bytes_.iov_len > 0;
  const int64_t length = sealed ? Security::GetDecryptedSize(bytes_.iov_len) : bytes_.iov_len;
  if (!claimed || static_cast<int64_t>(*claimed) != length || (sealed && length == 0)) {
    GTRACE(Client, ERROR, "%s: the rows of a reply don't fit its %lld bytes", sender, length);
    return EIO;
  }
  if (!sealed) return 0;

  const iovec plain = {forPlain(length), static_cast<size_t>(length)};
  if (!plain.iov_base) return ENOMEM;
  int decrypted = 0;
  if (const int err = Security::Decrypt(key, &bytes_, 1, &plain, 1, &decrypted)) {
    GTRACE(Client, ERROR,
           "%s: Decryption failed with error %lld; iovec length %lld, buffer length %lld, returned "
           "length %d",
           sender, err, bytes_.iov_len, length, decrypted);
    return EIO;
  }
  bytes_ = plain;
  return 0;
}

}  // namespace vorl::fs
