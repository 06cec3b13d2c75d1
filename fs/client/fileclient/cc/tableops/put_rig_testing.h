#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/put_testing.h"

// For tests of the put path from its entry to the servers, with two threads in the writer pool.
namespace vorl::fs {

// Stops the threads that call Pass() until Open() is called.
class Gate {
 public:
  void Pass() {
    std::unique_lock lock(mtx_);
    ++arrived_;
    changed_.notify_all();
    changed_.wait(lock, [this] { return open_; });
  }
  void WaitForArrivals(int count) {
    std::unique_lock lock(mtx_);
    changed_.wait(lock, [&] { return arrived_ >= count; });
  }
  void Open() {
    std::lock_guard lock(mtx_);
    open_ = true;
    changed_.notify_all();
  }

 private:
  std::mutex mtx_;
  std::condition_variable changed_;
  int arrived_ = 0;
  bool open_ = false;
};

// Collects what rows' callbacks report: each row's key and error code.
class Told {
 public:
  using List = std::vector<std::pair<std::string, int>>;

  std::function<void(int)> Of(std::string key) {
    return [this, key](int err) {
      std::lock_guard lock(mtx_);
      list_.emplace_back(key, err);
      changed_.notify_all();
    };
  }
  List Once(size_t count) {
    std::unique_lock lock(mtx_);
    changed_.wait(lock, [&] { return list_.size() >= count; });
    return list_;
  }
  List Now() { return Once(0); }
  List First(size_t count) {
    List list = Once(count);
    list.resize(count);
    return list;
  }

 private:
  std::mutex mtx_;
  std::condition_variable changed_;
  List list_;
};

struct TwoWriters {
  TwoWriters() {
    const TestInstallRoot root;
    ClusterClientInitParams params;
    params.numWriters = 2;
    EXPECT_EQ(0, StartClientProcess(nullptr, &params, true));
  }
};

// A table and its client, for tests of puts. No put buffer is sent because of its age, however long
// the client sleeps.
struct PutRig : TwoWriters, TableRig {
  using Rows = std::vector<ApiCommonPut*>;
  enum How { Keep, Send, SendAndWait };

  explicit PutRig(const standin::TableOptions& options = {.families = {{"f"}}})
      : table_(MakeTable("/t", options)), fid_(FidOf(table_)) {}
  ~PutRig() {
    table_->DrainPutBuffers();
    EXPECT_EQ(0, TestRow::alive);
    EXPECT_EQ(0, waitingReads_);
  }

  // Deletes the rows that weren't taken.
  int Put(Rows rows, How how = Keep, bool isRowMut = false) {
    const int err = apiCommonPutOrDelete(rows, table_, client_.get(), how != Keep,
                                         how == SendAndWait, isRowMut);
    for (ApiCommonPut* row : rows) delete row;
    return err;
  }
  int Put(const std::string& key, How how = Keep, RowOptions options = {}) {
    return Put(Rows{new TestRow(key, std::move(options))}, how);
  }
  TestRow* Telling(const std::string& key, char type = ApiCommonPut::AsyncPut) {
    return new TestRow(key, {.type = type, .done = told_.Of(key)});
  }
  // Asks for a row as a get does that waits without a thread. Answers whether its puts are under
  // way. If so, `then` is called once they are answered.
  bool BeginRead(const std::string& key, std::function<void()> then = nullptr) {
    struct Reader final : RowReader {
      Reader(PutRig* rig, std::function<void()> then) : rig(rig), then(std::move(then)) {
        ++rig->waitingReads_;
      }
      ~Reader() { --rig->waitingReads_; }
      void EndWaitForRow(WorkerPool::Waker*) override {
        if (then) then();
        delete this;
      }

      PutRig* const rig;
      const std::function<void()> then;
    };
    auto reader = std::make_unique<Reader>(this, std::move(then));
    const auto lock = puts().LockForPuts();
    return puts().BeginWaitForRow(key, reader.get(), lock) && reader.release();
  }
  int Flush() { return apiCommonFlushPuts(client_.get(), table_); }
  PutBuffers& puts() { return table_->table().puts(); }
  std::vector<std::string> Stored() { return servers_.Keys(fid_); }
  void Refuse(const std::string& key, int status = EACCES) {
    servers_.Inject(fid_, {.status = status, .matches = [key](auto k) { return k == key; }});
  }

  const Changed<int> never_{PUT_BUFFER_PERIODIC_FLUSH_INTERVAL, 1'000'000};
  Told told_;
  std::atomic<int> waitingReads_ = 0;
  Inode* const table_;
  const FidMsg fid_;
};

inline standin::TableOptions Stream() {
  standin::TableOptions options = {.families = {{"f"}}};
  options.attr.set_isquibratable(true);
  return options;
}

}  // namespace vorl::fs
