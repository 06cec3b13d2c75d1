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
// A file's own fid holds so many of its bytes, unless it has no chunks at all.
constexpr uint64_t PrimaryLen = 65536;
constexpr uint64_t MaxFileSize = INT64_MAX;

// The bytes of one file, by their place in the file, whichever fid holds them.
//
// Any thread may use it, without the tree's lock. Pages never change once they are
// in it: snapshots share them, and nobody holds its lock while he copies many bytes.
class Contents {
 public:
  using Page = std::shared_ptr<const char[]>;  // PageLen bytes; null is all zeros

  // The pages that a range touches, as they were at one moment.
  struct View {
    std::vector<Page> pages;
    uint64_t count = 0;  // bytes of the range that lie within the file
    bool eof = false;
  };

  // Bytes on their way in, in pages like the file's.
  class Patch {
   public:
    Patch(uint64_t offset, size_t count);
    void Append(std::string_view bytes);  // `count` in all

   private:
    friend class Contents;
    const uint64_t begin_, end_;
    uint64_t filled_;  // up to this place in the file
    std::vector<std::shared_ptr<char[]>> pages_;
  };

  struct Usage {
    uint64_t size;
    uint64_t pages;
  };

  Contents() = default;
  Contents(const Contents& other);

  // The bytes of a page, or zeros.
  static const char* BytesOf(const Page& page);

  Usage usage() const;
  // How often it was resized.
  uint64_t resizes() const;

  // Who has looked a chunk up under the tree's lock passes `resizes` as it was then.
  // If it is another number by now, the chunk may be gone: these do nothing then, and
  // answer nothing and false.
  std::optional<View> Look(uint64_t offset, uint64_t count, std::optional<uint64_t> resizes) const;
  bool Apply(Patch* patch, std::optional<uint64_t> resizes);

  // Fewer where the file ends.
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
