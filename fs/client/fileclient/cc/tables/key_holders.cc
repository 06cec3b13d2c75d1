#include "fs/client/fileclient/cc/tables/key_holders.h"

#include <algorithm>

#include "fs/client/fileclient/cc/data/spare_pages.h"

namespace vorl::fs {

KeyHolders::Slots::Slots(size_t size) : Slots() {
  static_assert(InPage * sizeof(Slot) == BlockSize);
  pages_.reserve((size + InPage - 1) / InPage);
  while (this->size() < size) {
    pages_.push_back(reinterpret_cast<Slot*>(AllocOnePage()));
    std::fill_n(pages_.back(), InPage, Slot());
  }
}

KeyHolders::Slots::~Slots() {
  for (Slot* page : pages_) FreeOnePage(page);
}

}  // namespace vorl::fs
