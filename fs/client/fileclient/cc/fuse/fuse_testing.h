#pragma once

#include <list>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fuse/face.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

using Names = std::vector<std::string>;

// Answers errno if the call has failed with -1 or null, else 0.
inline int Failure(int64_t result) {
  return result == -1 ? errno : 0;
}
inline int Failure(const void* result) {
  return result ? 0 : errno;
}

// A stream of a mount, closed at the end.
class Opened {
 public:
  Opened(hdfsFS fs, hdfsFile file) : fs_(fs), file_(file) { EXPECT_TRUE(file) << errno; }
  Opened(hdfsFS fs, FuseFid fid, int flags = O_RDWR)
      : Opened(fs, open_ll(fs, &fid, flags, 0, nullptr, nullptr, 0)) {}
  ~Opened() { EXPECT_EQ(Close(), 0); }
  Opened(const Opened&) = delete;

  operator hdfsFile() const { return file_; }
  int Close() { return file_ ? Failure(fuseCloseFile(fs_, std::exchange(file_, nullptr))) : 0; }

  void Write(uint64_t offset, std::string bytes) const {
    const iovec iov = {bytes.data(), bytes.size()};
    EXPECT_EQ(writev_ll(fs_, file_, &iov, 1, offset, bytes.size()), std::ssize(bytes)) << errno;
  }
  // Reads through the cache. Answers "errno N" if that fails.
  std::string Read(uint64_t offset = 0, uint32_t length = 100) {
    std::vector<iovec> iov(length / 8192 + 2);
    std::vector<void*> pages(iov.size());
    int count;
    if (read_ll(fs_, file_, iov.data(), &count, offset, length, &eof, pages.data(), &mode, 0, 0) <
        0) {
      return "errno " + std::to_string(errno);
    }
    std::string bytes;
    for (int i = 0; i < count; ++i)
      bytes.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
    release_pages(file_, pages.data(), count, mode);
    return bytes;
  }

  // What the last read has told.
  bool eof = false;
  int mode = -1;

 private:
  const hdfsFS fs_;
  hdfsFile file_;
};

// `fs_` and `other_` are handles of two mounts. Each has a client of its own.
class FuseTest : public HdfsTest {
 protected:
  static constexpr uid_t Ann = 54321;

  FuseTest() {
    init_params_t params = {};
    params.ra_sessions = 100;
    EXPECT_EQ(fuseInit(nullptr, &params), 0);
    for (const hdfsFS fs : {fs_, other_}) {
      SetFSHandleType(fs, FUSE);
      GetClientFromFS(fs)->isFuseClient_ = true;
    }
  }
  ~FuseTest() override { hdfsDisconnect(other_); }

  FuseFid File(const std::string& name, std::string_view bytes = {},
               const standin::FileOptions& options = {}) {
    return FuseFidOf(files_.MakeFile(Path(name), bytes, options));
  }
  FuseFid FidAt(const std::string& name) { return FuseFidOf(files_.FidOf(Path(name))); }
  Names Listed() { return files_.List(dir_); }
  // Answers a path whose text lives as long as the test.
  const char* P(const std::string& name) { return paths_.emplace_back(Path(name)).c_str(); }

  // Answers -1 if there is no size.
  int64_t SizeOf(hdfsFS fs, FuseFid fid, fetch_loc_t from = DEFAULT) {
    return getattr_ll(fs, &fid, &attr_, from) ? -1 : stat_.st_size;
  }

  const ThreadIdentity untilTheEnd_{nullptr};
  const hdfsFS other_ = hdfsConnectNewInstance("default", 0);
  const FuseFid here_ = FuseFidOf(files_.FidOf(dir_));
  // Tests pass these as outputs.
  FuseFid fid_ = {};
  FuseFileAttr attr_ = {};
  struct stat& stat_ = attr_.stbuf;

 private:
  std::list<std::string> paths_;
};

}  // namespace vorl::fs
