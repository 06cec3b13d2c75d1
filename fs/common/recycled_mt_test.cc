#include "fs/common/recycled.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <pthread.h>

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

TEST(Recycled, AnEndedThreadKeepsNothing) {
  pthread_key_t key;
  // It runs after the destructors of the thread's C++ objects.
  pthread_key_create(&key, [](void* object) { delete static_cast<Object*>(object); });
  size_t before = 0;
  for (int i = 0; i < 200; ++i) {
    if (i == 100) before = mallinfo2().uordblks;
    std::thread([key, object = new Object] { pthread_setspecific(key, object); }).join();
  }
  EXPECT_LT(mallinfo2().uordblks, before + 50'000);
  pthread_key_delete(key);
}

}  // namespace
}  // namespace vorl::fs
