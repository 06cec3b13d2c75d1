#include "fs/common/recycled.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

namespace vorl::fs {
namespace {

struct Object : Recycled<Object> {
  int numbers[25];
};

TEST(Recycled, ObjectsShareNoMemoryWhicheverThreadHasFreedIt) {
  constexpr size_t Count = 150'000;  // more than is kept
  for (int round = 0; round < 2; ++round) {
    std::vector<Object*> objects(Count);
    for (size_t i = 0; i < Count; ++i) {
      objects[i] = new Object;
      std::fill(std::begin(objects[i]->numbers), std::end(objects[i]->numbers), i);
    }
    for (size_t i = 0; i < Count; ++i) {
      ASSERT_EQ(std::count(std::begin(objects[i]->numbers), std::end(objects[i]->numbers), i), 25);
    }
    std::thread([&] {
      for (Object* object : objects) delete object;
    }).join();
  }
}

}  // namespace
}  // namespace vorl::fs
