#pragma once

#include <atomic>
#include <cerrno>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"  // for tests that put rows by it
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"

namespace vorl::fs {

// What a TestRow is made of: one cell "q" of family 1, unless it deletes its row.
struct RowOptions {
  char type = ApiCommonPut::SyncPut;
  std::string value = "v";
  int cells = 1;            // what getNumCells() answers
  int64_t claimedSize = 0;  // unless 0, the size estimate in place of the true one
  int encodeError = 0;      // what encodeRow() answers; for ENOMEM it throws bad_alloc
  bool freedByFlush = true;
  bool hasBriefCallBack = false;
  std::string uuid = {};
  std::function<void(int err)> done = nullptr;  // for either kind of callback
  std::function<void()> measured = nullptr;     // called once, before a put takes the row
};

class TestRow final : public ApiCommonPut {
 public:
  static constexpr int64_t Timestamp = 7;
  static inline std::atomic<int> alive{0};
  static inline std::atomic<int> calls{0};       // of callBack()
  static inline std::atomic<int> references{0};  // rows that were acquired and not released

  explicit TestRow(std::string key, RowOptions options = {})
      : key_(std::move(key)), options_(std::move(options)) {
    ++alive;
  }
  ~TestRow() override { --alive; }

  // Makes this a row that comes already encoded, and deletes its whole row.
  TestRow* PreEncoded(uint64_t streamId) {
    crow_.set_isdelete(true);
    crow_.set_timestamp(Timestamp);
    crow_.set_compressedkeylength(key_.size());
    crow_.set_payloadlength(key_.size());
    encoded_ = {&crow_, &bytes_, 1, streamId};
    return this;
  }

  StringRef* getTableUuid() override { return &uuidRef_; }
  void getTableUuid(StringRef* copy) override { *copy = StringRef::CopyMem(uuidRef_, nullptr); }
  ARow* getARow() override { return encoded_.crow ? &encoded_ : nullptr; }
  int64_t getTimeStamp() override { return Timestamp; }
  char getType() override { return options_.type; }
  int getNumCells() override { return deletesWholeRow() ? 0 : options_.cells; }
  int getNumFamilies() override { return getNumCells() > 0; }
  int64_t getRowSize() override {
    if (options_.measured && !std::exchange(wasMeasured_, true)) options_.measured();
    if (options_.claimedSize) return options_.claimedSize - getNumFamilies() - 7 * getNumCells();
    return key_.size() + getNumCells() * (1 + options_.value.size());
  }
  void getKey(StringRef* copy) override { *copy = StringRef::CopyMem(keyRef_, nullptr); }
  const StringRef* getKey() override { return &keyRef_; }
  void releaseKey() override {}

  int encodeRow(CompressedRow* crow, BulkLoadRow*, RowColEncoder* encoder, size_t start,
                size_t* count, bool) override {
    if (options_.encodeError == ENOMEM) throw std::bad_alloc();
    if (options_.encodeError) return options_.encodeError;
    encoder->Reset();
    encoder->PutColumn("q", 1);
    encoder->PutValue(INT64_MAX, true);
    encoder->PutBinary(options_.value.data(), options_.value.size());
    FamilyValueIndex* const family = crow->add_families();
    family->set_id(1);
    family->set_length(*count - start);
    return 0;
  }

  void acquireGlobalReference() override {
    if (!std::exchange(referenced_, true)) ++references;
  }
  void releaseInternalReference() override {
    if (std::exchange(referenced_, false)) --references;
  }
  bool shouldBeFreedDuringFlush() override { return options_.freedByFlush; }
  void setNext(ApiCommonPut* next) override { next_ = static_cast<TestRow*>(next); }
  bool hasBriefCallBack() override {
    return options_.hasBriefCallBack || ApiCommonPut::hasBriefCallBack();
  }
  void callBack(int err) override {
    ++calls;
    EXPECT_EQ(std::this_thread::get_id(), envThread_) << key_;
    for (TestRow* row = this; row;) std::exchange(row, row->next_)->Done(err);
  }
  void gatewayCallback(int err) override {
    EXPECT_TRUE(getARow()) << key_;
    Done(err);
  }

  int readKeyValues(RowConstraint*, AppendRequest*, bool) override { return ENOSYS; }
  int encodeRow(RowColEncoder*, PageSink*, CheckAndPutRequest*, bool) override { return ENOSYS; }
  void setTimeStamp(int64_t) override {}
  void setStatus(int) override {}
  ApiCommonKeyValue* getKeyValue(int) override { return nullptr; }
  void releaseKeyValue(ApiCommonKeyValue*) override {}
  void releaseAllKeyValues() override {}
  void setEnv(void*) override { envThread_ = std::this_thread::get_id(); }
  void processResponse(AppendResponse*) override {}

  CompressedRow crow_;

 private:
  // The callback may delete the row.
  void Done(int err) const {
    if (const auto done = options_.done) done(err);
  }

  std::string key_;
  const RowOptions options_;
  bool wasMeasured_ = false;
  const StringRef keyRef_{key_};
  StringRef uuidRef_{options_.uuid};
  iovec bytes_ = {key_.data(), key_.size()};
  ARow encoded_;
  TestRow* next_ = nullptr;
  std::thread::id envThread_;  // Java can only be called through the calling thread's environment
  bool referenced_ = false;
};

// Answers all puts of a cluster in place of its table servers, and keeps them.
class PutRecorder {
 public:
  struct Put {
    std::vector<std::string> Keys() const {
      std::vector<std::string> keys;
      size_t offset = 0;
      for (const CompressedRow& row : request.compressedrows()) {
        keys.push_back(payload.substr(offset, row.compressedkeylength()));
        offset += row.payloadlength();
      }
      EXPECT_EQ(payload.size(), offset);
      return keys;
    }

    PutRequest request;
    std::string payload;
  };
  // Called for each put, with its number from 0 on. The reply accepts all rows, and may be changed.
  using Answer = std::function<void(size_t number, PutResponse* reply)>;

  explicit PutRecorder(ClientRig* rig, Answer answer = nullptr) {
    const auto handler = [state = state_, answer](const PutRequest& request, PutResponse* reply,
                                                  standin::Call& call) {
      std::unique_lock lock(state->mtx);
      const size_t number = state->puts.size();
      state->puts.push_back({request, call.bulkIn});
      lock.unlock();
      reply->set_status(0);
      reply->mutable_rowstatus()->Resize(request.compressedrows_size(), 0);
      if (answer) answer(number, reply);
    };
    for (int i = 0; i < rig->options_.servers; ++i) {
      rig->cluster_.server(i).Handle<PutRequest, PutResponse>(DBServerProgramId, PutProc, handler,
                                                              standin::Run::OnOwnThread);
    }
  }

  std::vector<Put> puts() const {
    std::lock_guard lock(state_->mtx);
    return state_->puts;
  }
  // The keys of all puts, such as "a,b c": a and b came in one put, c in the next.
  std::string Keys() const {
    std::string text;
    for (const Put& put : puts()) {
      const char* separator = text.empty() ? "" : " ";
      for (const std::string& key : put.Keys()) text += std::exchange(separator, ",") + key;
    }
    return text;
  }

 private:
  struct State {
    std::mutex mtx;
    std::vector<Put> puts;
  };
  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace vorl::fs
