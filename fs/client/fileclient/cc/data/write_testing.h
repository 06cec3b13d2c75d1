#pragma once

#include <chrono>
#include <future>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/same_host.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/common/eventually_testing.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

constexpr uint64_t K = 1024;

// Noise answers bytes that no compressor shrinks, and Prose bytes that every compressor does.
inline std::string Noise(size_t size, uint32_t seed = 1) {
  std::minstd_rand random(seed);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = random() >> 8;
  return bytes;
}
inline std::string Prose(size_t size, uint32_t seed = 1) {
  std::string bytes;
  for (size_t line = 0; bytes.size() < size; line++) {
    bytes += "line " + std::to_string(line) + " of the text number " + std::to_string(seed) + "\n";
  }
  return bytes.substr(0, size);
}

// A client that writes files. At the end it checks that the servers have found no fault in its
// requests.
struct WriteRig : ClientRig {
  explicit WriteRig(const standin::ClusterOptions& options) : ClientRig(options) {
    configuredLocalIO = poolHasServed = aggregateWrites = idleFlusherEnabled = true;
    flushUnaligned = confFastLocalDirectIO = false;
  }
  ~WriteRig() {
    for (int i = 0; i < options_.servers; i++) cluster_.server(i).EndDelays();
    client_.reset();
    for (int i = 0; i < options_.servers; i++) {
      EXPECT_EQ(cluster_.server(i).Complaints(), std::vector<std::string>());
    }
  }

  Inode* Open(const std::string& path) {
    int err = 0;
    Inode* const inode = client_->Open(path.c_str(), &err, true, nullptr);
    EXPECT_EQ(err, 0) << path;
    return inode;
  }
  Inode* Make(const std::string& path, standin::FileOptions options = {}) {
    options.mode = options.mode.value_or(0666);
    files_.MakeFile(path, "", options);
    return Open(path);
  }

  // The next three functions answer 0 or a positive error code.

  // Passes the bytes in vectors of `cut` bytes.
  int Write(Inode* inode, uint64_t offset, std::string_view bytes, bool flushInline = false,
            size_t cut = SIZE_MAX / 2) {
    std::vector<iovec> iov;
    for (size_t at = 0; at < bytes.size(); at += cut) {
      iov.push_back({const_cast<char*>(&bytes[at]), std::min(cut, bytes.size() - at)});
    }
    const int taken = client_->WriteBuffered(inode, offset, bytes.size(), iov.size(), iov.data(),
                                             {.flushInline = flushInline});
    if (taken < 0) return -taken;
    EXPECT_EQ(static_cast<size_t>(taken), bytes.size());
    return 0;
  }
  int Flush(Inode* inode, uint64_t upTo = 0) {
    return inode->FlushBuffers(client_.get(), upTo, true);
  }
  int Truncate(Inode* inode, uint64_t size) {
    const FidMsg fid = inode->primaryFid().ToMsg();
    ClientFileAttr change;
    change.mask = TruncateBit;
    change.fileSize = size;
    return client_->SetAttr(&fid, &change, true);
  }

  std::string Read(Inode* inode, uint64_t offset, uint32_t length) {
    uint64_t local;
    std::string bytes(length, '?');
    std::vector<iovec> iov;
    for (size_t at = 0; at < length; at += iov.back().iov_len) {
      iov.push_back({&bytes[at], ShareOfPage(offset, length, iov.size())});
    }
    bool eof;
    const int64_t count =
        client_->ReadRPC(inode, offset, length, 0, iov.size(), iov.data(), &eof, nullptr, &local);
    EXPECT_GE(count, 0);
    return bytes.substr(0, std::max<int64_t>(count, 0));
  }

  standin::FileTree& files_ = cluster_.files();
};

template <class Work>
auto Aside(Work work) {
  return std::async(std::launch::async, work);
}

// Whether `work` is still waiting. On a slow machine this may be true though the work isn't stuck.
// So a test that expects true never fails by mistake.
template <class T>
bool IsStuck(const std::future<T>& work) {
  return work.wait_for(std::chrono::milliseconds(50)) == std::future_status::timeout;
}

class Writes : public testing::Test, protected WriteRig {
 protected:
  static constexpr int Program = FileServerProgramId;

  Writes() : WriteRig({.servers = 1}) { client_->cidCache_.setHardMount(false); }

  standin::Node& server() { return cluster_.server(); }
  int Sent() { return Calls(FileWriteMCProc); }
  // Answers the write requests that have come since the last call of this function.
  std::vector<WriteFileRequest> TakeRequests() {
    std::vector<WriteFileRequest> all = Requests<WriteFileRequest>(FileWriteMCProc);
    all.erase(all.begin(), all.begin() + std::exchange(seen_, all.size()));
    return all;
  }

  // Writes, and waits until the server has the request. The server carries it out only at
  // EndDelays.
  void WriteHeld(Inode* inode, uint64_t offset, std::string_view bytes) {
    Inject(FileWriteMCProc, {.delayMillis = standin::Fault::Long});
    ASSERT_EQ(Write(inode, offset, bytes), 0);
    ASSERT_EQ(client_->FlushBuffersNoWait(inode), 0);
    ASSERT_TRUE(server().WaitForDelayed(1));
  }
  // Writes, and waits until the server has the request. The server carries it out at once, but only
  // replies when the promise is fulfilled or destroyed.
  std::promise<void> WriteUnanswered(Inode* inode, uint64_t offset, std::string_view bytes) {
    std::promise<void> answer;
    const auto wait = [go = answer.get_future().share()](standin::Frame&) { go.wait(); };
    Inject(FileWriteMCProc, {.delayMillis = 1, .forge = wait});
    const int before = Sent();
    EXPECT_EQ(Write(inode, offset, bytes) | client_->FlushBuffersNoWait(inode), 0);
    EXPECT_TRUE(server().WaitForCalls(Program, FileWriteMCProc, before + 1));
    return answer;
  }
  // Makes a file with several chunks. A write at 64 KiB doesn't go to the last one, so the server
  // leaves the file's modification time to the client.
  Inode* MakeLong(const std::string& path) {
    files_.MakeFile(path, "", {.mode = 0666, .chunkSize = 128 * K});
    files_.Write(path, 256 * K, "end");
    return Open(path);
  }
  std::vector<SetattrRequest> TimesSet() { return Requests<SetattrRequest>(SetattrSUProc); }
  template <class Holds>
  bool TicksUntil(Holds holds) {
    return Eventually([&] { return holds() || (clock().Advance(1000), false); });
  }

  size_t seen_ = 0;
};

}  // namespace vorl::fs
