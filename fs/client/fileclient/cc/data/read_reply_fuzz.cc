#include <fuzzer/FuzzedDataProvider.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/read_reply.h"
#include "fs/common/assert.h"
#include "fs/common/compress/compressor.h"
#include "fs/server/common/xor_crc.h"

using namespace vorl::fs;

// The LZF codec reports bad blocks on standard output, which would slow this down.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) ? 0 : 1;
}

// A server answers a read. Its reply is right, except for what the input changes. A right reply
// brings the file's bytes, and no reply may write outside the memory of the caller, who has just as
// many bytes as he asks for.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FuzzedDataProvider in(data, size);
  bool isRight = true;
  const auto mostly = [&](uint64_t right) {
    if (in.ConsumeIntegral<uint8_t>() < 250) return right;
    const uint64_t value = in.ConsumeIntegralInRange<uint64_t>(0, 5 * BlockSize);
    isRight &= value == right;
    return value;
  };

  ReadFileRequest request;
  const uint64_t offset = in.ConsumeIntegralInRange<uint64_t>(0, 2 * BlockSize);
  const uint64_t asked = in.ConsumeIntegralInRange<uint64_t>(1, 4 * BlockSize);
  request.set_offset(offset);
  request.set_count(asked);
  request.set_isremote(in.ConsumeBool());

  // The file's pages from the one at `offset` on.
  std::string file(7 * BlockSize, in.ConsumeIntegral<char>());
  const std::string text = in.ConsumeRandomLengthString(100);
  for (size_t at = 0; !text.empty() && at + 100 < file.size(); at += 3000) {
    file.replace(at, text.size(), text);
  }
  const uint64_t head = offset % BlockSize;

  ReadFileResponse reply;
  const uint64_t count = mostly(in.ConsumeIntegralInRange<uint64_t>(0, asked));
  const bool inPayload = request.isremote() || in.ConsumeBool();
  reply.set_count(count);
  if (!request.isremote() || in.ConsumeBool()) reply.set_isremote(inPayload);
  std::string payload;
  for (uint64_t k = 0; k < PagesTouched(offset, count); k++) {
    const uint64_t start = std::max(head, k * BlockSize);
    std::string bytes = file.substr(start, ShareOfPage(offset, count, k));
    ReadResponseBlockInfo* const block = reply.add_blockinfo();
    const uint32_t type = in.ConsumeIntegralInRange(0, 3);
    if (inPayload && type > 0 && (k > 0 || head == 0 || mostly(0))) {
      std::string packed(BlockSize, 0);
      iovec room = {packed.data(), packed.size()};
      uint16_t length;
      // If the file ends in the page, the rest may be left out, but LZ4 needs a full page.
      const int whole = type == FCT_LZ4 || in.ConsumeBool() ? BlockSize : bytes.size();
      if (Compressor::Compress(type, &file[k * BlockSize], whole, &room, 1, &length, nullptr) ==
          0) {
        bytes = packed.substr(0, length);
        block->set_iscompressed(true);
        block->set_compressortype(mostly(type));
      }
    }
    for (uint64_t at = mostly(BlockSize); at < bytes.size() && !isRight; at += 500) bytes[at] ^= 1;
    block->set_length(mostly(bytes.size()));
    block->set_crc(mostly(XorCrc32::ComputeAt(bytes.data(), start, bytes.size())));
    if (inPayload) payload += bytes;
  }
  payload.resize(mostly(payload.size()));

  std::vector<std::vector<char>> memory, pool;
  std::vector<iovec> iov, named;
  for (uint64_t k = 0; k < PagesTouched(offset, asked); k++) {
    std::vector<char>& own = memory.emplace_back(ShareOfPage(offset, asked, k));
    iov.push_back({own.data(), own.size()});
    const uint64_t start = k == 0 ? head : 0;
    const char* const page = &file[k * BlockSize];
    std::vector<char>& shared = pool.emplace_back(page + start, page + BlockSize);
    named.push_back({shared.data(), shared.size()});
  }

  ReadReceiver receiver(&request, &reply);
  if (request.isremote()) named.clear();
  receiver.Expect(iov, named);
  if (!payload.empty()) {
    int pieces = 0;
    iovec* room = nullptr;
    ReadReceiver::SetupReadIovCB(&receiver, payload.size(), &pieces, &room);
    size_t done = 0;
    for (int i = 0; i < pieces && done < payload.size(); i++) {
      const size_t length = std::min(room[i].iov_len, payload.size() - done);
      memcpy(room[i].iov_base, &payload[done], length);
      done += length;
    }
  }
  const ReadReceiver::Outcome outcome = receiver.Finish(payload.size());
  if (!isRight) return 0;
  VORL_ASSERT(outcome == ReadReceiver::Placed);
  std::string got;
  for (const std::vector<char>& page : memory) got.append(page.begin(), page.end());
  VORL_ASSERT(got.substr(0, count) == file.substr(head, count));
  return 0;
}
