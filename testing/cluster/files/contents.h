#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vorl::fs::standin {

constexpr size_t PageLen = 8192;
// The number of bytes at a file's start that lie under its own fid. Chunks hold the rest. In a file
// without chunks, its own fid holds all bytes.
constexpr uint64_t PrimaryLen = 65536;
constexpr uint64_t MaxFileSize = INT64_MAX;

// The bytes of one file, by their place in the file, whichever fid holds them.
//
// Any thread may use it, without the tree's lock. A page never changes once it is in here. So
// snapshots can share pages, and threads copy many bytes without holding the lock.
class Contents {
 public:
  using Page = std::shared_ptr<const char[]>;  // PageLen bytes; null is all zeros

  // The pages that a range touches, as they were at one moment.
  struct View {
    std::vector<Page> pages;
    uint64_t count = 0;  // bytes of the range that lie within the file
    bool eof = false;
  };

  // New bytes for a file, already in pages like the file's. Apply() puts them into the file.
  class Patch {
   public:
    Patch(uint64_t offset, size_t count);
    void Append(std::string_view bytes);  // `count` bytes in all

   private:
    friend class Contents;
    const uint64_t begin_, end_;
    uint64_t filled_;  // has bytes up to this place in the file
    std::vector<std::shared_ptr<char[]>> pages_;
  };

  struct Usage {
    uint64_t size;
    uint64_t pages;
  };

  Contents() = default;
  Contents(const Contents& other);

  // Returns the page's bytes, or zeros if `page` is null.
  static const char* BytesOf(const Page& page);

  Usage usage() const;
  // Returns how often the file was resized.
  uint64_t resizes() const;

  // If you have found a chunk under the tree's lock, pass these two the number that resizes()
  // returned then. If the file was resized since, the chunk may be gone: then they do nothing, and
  // return nothing or false.
  std::optional<View> Look(uint64_t offset, uint64_t count, std::optional<uint64_t> resizes) const;
  bool Apply(Patch* patch, std::optional<uint64_t> resizes);

  // Returns fewer bytes if the file ends earlier.
  std::string Read(uint64_t offset, uint64_t count) const;
  void Write(uint64_t offset, std::string_view bytes);
  void Resize(uint64_t size);

 private:
  const char* BytesAtLocked(uint64_t page) const;

  mutable std::mutex mtx_;          // guards all below
  std::map<uint64_t, Page> pages_;  // by number; behind size_ they hold zeros
  uint64_t size_ = 0;
  uint64_t resizes_ = 0;
};

}  // namespace vorl::fs::standin
