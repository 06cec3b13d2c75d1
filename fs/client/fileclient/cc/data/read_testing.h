#pragma once

#include <gtest/gtest.h>
#include <sys/uio.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/same_host.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

constexpr uint64_t K = 1024, Chunk = 128 * K;

// Answers bytes of which every third page can't be compressed.
inline std::string Bytes(size_t size) {
  std::string bytes(size, 0);
  std::minstd_rand random(size);
  for (size_t i = 0; i < size; i++) {
    bytes[i] = i / BlockSize % 3 == 2 ? random() >> 8 : 'a' + (i / 97 + i / BlockSize) % 26;
  }
  return bytes;
}

// Memory for a read, with a heap block for each page. So the sanitizer notices if a read writes
// behind the end of a page.
struct Vectors {
  Vectors(uint64_t offset, uint64_t length) {
    for (uint64_t k = 0; k < PagesTouched(offset, length); k++) {
      blocks.emplace_back(ShareOfPage(offset, length, k), '?');
      iov.push_back({blocks.back().data(), blocks.back().size()});
    }
  }
  std::string First(size_t count) const {
    std::string bytes;
    for (const iovec& v : iov) bytes.append(static_cast<char*>(v.iov_base), v.iov_len);
    return bytes.substr(0, count);
  }
  std::vector<std::vector<char>> blocks;
  std::vector<iovec> iov;
};

struct Result {
  int64_t count = 0;
  std::string bytes = {};
  bool eof = false;
  uint64_t local = 0;
};

using Range = std::pair<uint64_t, uint64_t>;  // offset and length
using Ranges = std::vector<Range>;

class Reads : public testing::Test, protected ClientRig {
 protected:
  static constexpr int Program = FileServerProgramId;

  Reads() : ClientRig({.servers = 1}) {
    client_->cidCache_.setHardMount(false);
    configuredLocalIO = poolHasServed = true;
  }
  ~Reads() override {
    for (Inode* inode : open_) client_->itab_->Release(inode);
    EXPECT_TRUE(server().Complaints().empty());
  }

  standin::Node& server() { return cluster_.server(); }
  standin::FileTree& files() { return cluster_.files(); }

  Inode* Open(const std::string& path) {
    const AttrMsg attr = files().Stat(path);
    return open_.emplace_back(client_->itab_->CreateOrUpdate(
        files().FidOf(path),
        {.attrMsg = &attr, .getRef = true, .touch = true, .updateIfCreated = true}));
  }
  Inode* Make(const std::string& path, const std::string& bytes,
              standin::FileOptions options = {}) {
    options.chunkSize = options.chunkSize.value_or(Chunk);
    files().MakeFile(path, bytes, options);
    return Open(path);
  }

  Result ReadInto(const Vectors& to, Inode* inode, uint64_t offset, uint32_t length,
                  const FidMsg* dir = nullptr, const char* name = nullptr, Inode** made = nullptr) {
    Result result;
    result.count = client_->ReadRPC(inode, offset, length, 0, to.iov.size(), to.iov.data(),
                                    &result.eof, memo_, &result.local, dir, name, 0, made);
    result.bytes = to.First(std::max<int64_t>(result.count, 0));
    return result;
  }
  Result Read(Inode* inode, uint64_t offset, uint32_t length) {
    return ReadInto({offset, length}, inode, offset, length);
  }

  // Answers the requests that the server has got since the last call of this function.
  template <class Request = ReadFileRequest>
  std::vector<Request> TakeRequests(int procedure = FileReadMCProc) {
    const std::vector<standin::Request> log = server().Log();
    std::vector<Request> requests;
    for (size_t& i = seen_[procedure]; i < log.size(); i++) {
      if (log[i].procedure == procedure) requests.emplace_back().ParseFromString(log[i].message);
    }
    return requests;
  }
  template <class Request = ReadFileRequest>
  Ranges TakeRanges(int procedure = FileReadMCProc) {
    Ranges ranges;
    for (const Request& r : TakeRequests<Request>(procedure))
      ranges.push_back({r.offset(), r.count()});
    return ranges;
  }

  Fid FidAt(Inode* inode, uint64_t offset, bool isUpdate = false, int code = 0) {
    FidMsg fid;
    EXPECT_EQ(client_->fidmap_->GetFidForOffset(client_.get(), inode, offset, isUpdate, &fid, memo_,
                                                nullptr),
              code);
    return fid;
  }
  int Fetches() { return server().Calls(Program, GetFidMapProc); }

  SecondaryFid* memo_ = nullptr;
  std::vector<Inode*> open_;
  std::map<int, size_t> seen_;
};

}  // namespace vorl::fs
