/*
 * Keeps a file's bytes in a map of shared pages, where a missing page reads as zeros. Writers fill
 * a Patch without the lock; Apply() then completes its edge pages and swaps its pages in under the
 * lock. Readers take page pointers with Look() and copy the bytes after the lock is released. This
 * works because stored pages are replaced, not changed. Resize() raises a counter, by which Look()
 * and Apply() refuse callers whose knowledge of the file is outdated.
 */
#include "testing/cluster/files/contents.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vorl::fs::standin {
namespace {

// Offset 8190 with count 4 ends at byte 8193, so it touches 8193 / 8192 - 0 + 1 = 2 pages. An
// empty range has no last byte and needs its own case.
size_t PagesTouched(uint64_t offset, uint64_t count) {
  return count == 0 ? 0 : (offset + count - 1) / PageLen - offset / PageLen + 1;
}

// The bytes are uninitialized: whoever takes the page must fill all of it before it goes into the
// map.
std::shared_ptr<char[]> NewPage() {
  return std::shared_ptr<char[]>(new char[PageLen]);
}

}  // namespace

Contents::Patch::Patch(uint64_t offset, size_t count)
    : begin_(offset), end_(offset + count), filled_(offset), pages_(PagesTouched(offset, count)) {
  std::generate(pages_.begin(), pages_.end(), NewPage);
}

void Contents::Patch::Append(std::string_view bytes) {
  while (!bytes.empty()) {
    const size_t at = filled_ % PageLen;
    // Pages count from the patch's first one. at() throws if more bytes come than the pages can
    // hold.
    char* page = pages_.at(filled_ / PageLen - begin_ / PageLen).get();
    const size_t copied = bytes.copy(page + at, PageLen - at);
    bytes.remove_prefix(copied);
    filled_ += copied;
  }
}

// Shares the pages instead of copying their bytes. The copy counts its resizes from 0.
Contents::Contents(const Contents& other) {
  std::lock_guard<std::mutex> hold(other.mtx_);
  pages_ = other.pages_;
  size_ = other.size_;
}

const char* Contents::BytesOf(const Page& page) {
  static const char zeros[PageLen] = {};
  return page ? page.get() : zeros;
}

const char* Contents::BytesAtLocked(uint64_t page) const {
  const auto found = pages_.find(page);
  return found == pages_.end() ? BytesOf(nullptr) : found->second.get();
}

Contents::Usage Contents::usage() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return {size_, pages_.size()};
}

uint64_t Contents::resizes() const {
  std::lock_guard<std::mutex> hold(mtx_);
  return resizes_;
}

std::optional<Contents::View> Contents::Look(uint64_t offset, uint64_t count,
                                             std::optional<uint64_t> resizes) const {
  std::lock_guard<std::mutex> hold(mtx_);
  if (resizes && *resizes != resizes_) return {};
  View view;
  // Behind the file's end this is 0, so the view is empty and `eof` is true. `eof` is also true if
  // the range stops exactly at the end.
  const uint64_t left = size_ - std::min(offset, size_);
  view.count = std::min(count, left);
  view.eof = view.count == left;
  view.pages.resize(PagesTouched(offset, view.count));
  const uint64_t first = offset / PageLen;
  for (auto page = pages_.lower_bound(first);
       page != pages_.end() && page->first < first + view.pages.size(); ++page) {
    view.pages[page->first - first] = page->second;
  }
  return view;
}

bool Contents::Apply(Patch* patch, std::optional<uint64_t> resizes) {
  std::vector<Page> replaced;  // freed after the lock is released
  std::lock_guard<std::mutex> hold(mtx_);
  if (resizes && *resizes != resizes_) return false;
  if (patch->pages_.empty()) return true;

  // The patch's first and last page keep those bytes of the file that the patch doesn't replace.
  uint64_t number = patch->begin_ / PageLen;
  // Must happen before the loop below replaces the old pages. If the patch lies within one page,
  // front and back are the same page, and the two copies fill its two ends.
  memcpy(patch->pages_.front().get(), BytesAtLocked(number), patch->begin_ % PageLen);
  if (const size_t used = patch->end_ % PageLen) {
    memcpy(patch->pages_.back().get() + used, BytesAtLocked(patch->end_ / PageLen) + used,
           PageLen - used);
  }
  auto slot = pages_.lower_bound(number);
  for (std::shared_ptr<char[]>& page : patch->pages_) {
    slot = pages_.try_emplace(slot, number++);
    if (slot->second) replaced.push_back(std::move(slot->second));
    slot++->second = std::move(page);
  }
  // The pages have moved into the file, so applying the same patch again does nothing.
  patch->pages_.clear();
  size_ = std::max(size_, patch->end_);
  return true;
}

std::string Contents::Read(uint64_t offset, uint64_t count) const {
  // Without a resize number Look() can't refuse, so the result may be dereferenced.
  const View view = *Look(offset, count, {});
  std::string bytes;
  bytes.reserve(view.count);
  size_t at = offset % PageLen;
  for (const Page& page : view.pages) {
    bytes.append(BytesOf(page) + at, std::min(PageLen - at, view.count - bytes.size()));
    at = 0;
  }
  return bytes;
}

void Contents::Write(uint64_t offset, std::string_view bytes) {
  Patch patch(offset, bytes.size());
  patch.Append(bytes);
  Apply(&patch, {});
}

void Contents::Resize(uint64_t size) {
  std::lock_guard<std::mutex> hold(mtx_);
  // Drops the pages wholly behind the new end. For size 8193 pages 0 and 1 stay, and page 1 keeps
  // one byte. For 8192 only page 0 stays, and there is nothing to cut.
  pages_.erase(pages_.lower_bound(PagesTouched(0, size)), pages_.end());
  if (const auto last = pages_.find(size / PageLen); last != pages_.end()) {
    // The old page may be shared with a view or a copy, so the cut is made in a new one. The zeros
    // matter if the file grows again.
    std::shared_ptr<char[]> cut = NewPage();
    const size_t kept = size % PageLen;
    memcpy(cut.get(), last->second.get(), kept);
    memset(cut.get() + kept, 0, PageLen - kept);
    last->second = std::move(cut);
  }
  size_ = size;
  ++resizes_;
}

}  // namespace vorl::fs::standin
