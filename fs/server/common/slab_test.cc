/*
 * Checks the slab's limit on free objects, its reuse of the last one freed, and the separate slabs
 * of instances. Element counts its living objects, which shows what a slab really deletes.
 */
#include "fs/server/common/slab.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace vorl::fs {
namespace {

struct Element {
  Element() { ++alive; }
  ~Element() { --alive; }

  Element* next = nullptr;
  std::string text;
  char rest[3300];
  static inline int alive = 0;
};

TEST(Slab, KeepsAMebibyteOfFreeObjects) {
  Slab<Element> slab;
  const int most = 0x100000 / sizeof(Element);
  std::vector<Element*> taken;
  for (int i = 0; i < most + 5; ++i) taken.push_back(slab.Allocate());
  // The list is full after `most` objects, so Free deletes the last 5.
  for (Element* element : taken) slab.Free(element);
  EXPECT_EQ(Element::alive, most);
  EXPECT_EQ(slab.availCount(), most);

  taken[0] = slab.Allocate();
  slab.Shrink();
  slab.Shrink();
  EXPECT_EQ(Element::alive, 1);
  EXPECT_EQ(slab.availCount(), 0);
  EXPECT_EQ(slab.activeCount(), 1);
  slab.Free(taken[0]);
  slab.Shrink();
}

TEST(Slab, HandsOutTheLastFreedAsItWas) {
  Slab<Element> slab;
  Element *first = slab.Allocate(), *second = slab.Allocate();
  first->text = "first";
  slab.Free(second);
  slab.Free(first);
  EXPECT_EQ(slab.Allocate(), first);
  EXPECT_EQ(first->text, "first");
  EXPECT_EQ(slab.Allocate(), second);
  slab.Free(first);
  slab.Free(second);
  // Both objects are free, so the count is 0 and the assertion fires. That happens in a child
  // process, so the slab here stays as it was.
  EXPECT_DEATH(slab.Free(first), "activeCount_ > 0");
  slab.Shrink();
}

TEST(ISlab, GivesEachInstanceItsOwn) {
  ISlab<Element> slabs;
  Slab<Element>& zero = slabs.Mine();
  CpuQKey = uint64_t{1} << 32;
  EXPECT_NE(&slabs.Mine(), &zero);
  CpuQKey = 0;
  EXPECT_EQ(&slabs.Mine(), &zero);
}

}  // namespace
}  // namespace vorl::fs
