/*
 * Moves objects between threads that end and processes that fork, and checks that no memory is
 * shared, kept or waited for in vain. Tests that use Object share one static depot, so a test may
 * find bundles that an earlier one left.
 */
#include "fs/common/recycled.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/fork_testing.h"

namespace vorl::fs {
namespace {

struct Object : Recycled<Object> {
  int numbers[25];
};

TEST(Recycled, ObjectsShareNoMemoryWhicheverThreadHasFreedIt) {
  // With 100 bytes in an Object, the depot takes 10485760 / 256 / 100 = 409 bundles, or 104704
  // pieces.
  constexpr size_t Count = 150'000;  // more than Recycled keeps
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
  // A key's function runs after the destructors of the thread's C++ objects.
  pthread_key_create(&key, [](void* object) { delete static_cast<Object*>(object); });
  size_t before = 0;
  for (int i = 0; i < 200; ++i) {
    // One lost Bundle of 2 KB for each of the next 100 threads would exceed the limit of 50000
    // bytes four times over.
    if (i == 100) before = mallinfo2().uordblks;
    std::thread([key, object = new Object] { pthread_setspecific(key, object); }).join();
  }
  EXPECT_LT(mallinfo2().uordblks, before + 50'000);
  pthread_key_delete(key);
}

// In the loop, every second `new` or `delete` needs a bundle from the depot
// that the threads share, or room for one.
void ExchangeBundles(int times) {
  // If the thread has no bundle and the depot is empty, 256 deletes fill a bundle. The next delete
  // puts it in the depot, one `new` empties the fresh bundle, and another fetches the full one
  // back.
  std::vector<Object*> objects(257);
  for (Object*& object : objects) object = new Object;
  for (size_t i = 1; i < objects.size(); ++i) delete objects[i];
  for (int i = 0; i < times; ++i) {
    delete objects[0];
    objects[0] = new Object;
    delete new Object;
  }
  delete objects[0];
}

TEST(Recycled, AForkedChildWaitsForNoThreadOfItsParent) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's own allocator lets it wait";
#endif
  std::atomic<bool> done{false};
  std::thread others[2];
  for (std::thread& other : others) {
    other = std::thread([&] {
      while (!done) ExchangeBundles(10'000);
    });
  }
  int status = 0;
  for (int i = 0; i < 100 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // Kills a child that hangs on a lock, so that waitpid reports a status other than 0.
      alarm(60);
      ExchangeBundles(1);
      _exit(0);
    }
    EXPECT_EQ(waitpid(child, &status, 0), child);
  }
  EXPECT_EQ(status, 0);
  done = true;
  for (std::thread& other : others) other.join();
}

// Each Number makes a class with a depot of its own, so an earlier case can't have used it
// already.
template <int Number>
struct Late : Recycled<Late<Number>> {
  int number = Number;
};

TEST(Recycled, AForkedChildFindsNothingHalfMade) {
  [&]<int... Numbers>(std::integer_sequence<int, Numbers...>) {
    EXPECT_EQ((ForkDuring([] { delete new Late<Numbers>; }) | ...), 0);
  }(std::make_integer_sequence<int, 5>());
}

}  // namespace
}  // namespace vorl::fs
