#pragma once

#include <jni.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace vorl::fs {

// Answers a new handle. No two handles of a process are alike, whatever their kind, and none is
// equal to an error code.
inline jlong NewJavaHandle() {
  static std::atomic<jlong> last{jlong{1} << 32};
  return last += 8;
}

// The objects of one type that Java holds by a number, the handle. Whatever number Java passes,
// Find() answers a living object, pinned, or null. Any thread may call.
template <class T>
class LiveHandles {
 public:
  static jlong Add(std::shared_ptr<T> object) {
    const jlong handle = NewJavaHandle();
    std::lock_guard<std::mutex> hold(table().mtx);
    table().objects.emplace(handle, std::move(object));
    return handle;
  }

  static std::shared_ptr<T> Find(jlong handle) {
    std::lock_guard<std::mutex> hold(table().mtx);
    const auto found = table().objects.find(handle);
    return found == table().objects.end() ? nullptr : found->second;
  }

  // If several threads close a handle at once, only one of them gets the object.
  static std::shared_ptr<T> Remove(jlong handle) {
    std::lock_guard<std::mutex> hold(table().mtx);
    auto node = table().objects.extract(handle);
    return node ? std::move(node.mapped()) : nullptr;
  }

 private:
  struct Table {
    std::mutex mtx;
    std::unordered_map<jlong, std::shared_ptr<T>> objects;  // guarded by mtx
  };

  // The table is never destroyed, for Java's threads go on while the process ends.
  static Table& table() {
    static Table& table = *new Table;
    return table;
  }
};

}  // namespace vorl::fs
