#pragma once

#include <cerrno>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/tableops/c_get.h"

namespace vorl::fs {

// What puts, deletes, appends and increments of C callers have in common.
class VorlCMutation {
 public:
  virtual ~VorlCMutation() = default;
  virtual void setNeedResult(bool) {}
  // The key is borrowed.
  virtual int setRow(const char* rk, size_t rkLen) = 0;

  std::string_view tableName;  // these two are borrowed
  std::string_view nsName;
  char type = 0;
  VorlCRowConstraint rc;
  std::unique_ptr<VorlCResult> result;  // null unless the caller has asked for it

 protected:
  // Answers `result`, with the columns of this mutation. Their new values are to come from a reply.
  VorlCResult& StartResult(std::string_view rowKey);
};

// A put, delete or append of one row. The row has cells, or the pieces of a document, or bytes that
// are encoded already.
//
// Its creator owns it, but must leave it alone from when the put buffers take it until its
// callback. If it has an `arow`, or if `freedByBuffer` is set, the put buffers delete it then.
class VorlCPut final : public VorlCMutation, public ApiCommonPut {
 public:
  using Callback = void (*)(int status, void* arg);

  void setNeedResult(bool nr) override { ApiCommonPut::setNeedResult(nr); }
  int setRow(const char* rk, size_t rkLen) override;
  void setType(char putType) { type = putType; }
  // The callback may delete this put. `isBrief` promises that it returns at once.
  void setCallBackMethod(Callback callback, bool isBrief = false) {
    vdbCb_ = callback;
    vdbCbIsBrief_ = isBrief;
  }
  void setCallBackParam(void* arg) { cbParam_ = arg; }
  // For a conditional put: whether its condition held.
  bool getStatus() const { return putExecuted_; }
  // Call this after you have changed a put that was sent before.
  void ForgetRowSize() { rowSize_ = 0; }

  StringRef* getTableUuid() override { return nullptr; }
  void getTableUuid(StringRef*) override {}
  ARow* getARow() override { return arow.get(); }
  void setTimeStamp(int64_t t) override { timestamp = t; }
  int64_t getTimeStamp() override { return timestamp; }
  char getType() override { return arow ? 0 : type; }
  int getNumCells() override { return isJson ? getNumFamilies() : rc.CountCells(); }
  int getNumFamilies() override { return rc.columnFamilies.size(); }
  int64_t getRowSize() override;
  void getKey(StringRef* copy) override { *copy = StringRef::CopyMem(key, nullptr); }
  const StringRef* getKey() override { return &key; }
  void releaseKey() override {}

  int encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* encoder, size_t start,
                size_t* counter, bool) override;
  int encodeRow(RowColEncoder* encoder, PageSink* sink, CheckAndPutRequest* request, bool) override;
  int readKeyValues(RowConstraint* columns, AppendRequest* request, bool) override;
  void processResponse(AppendResponse* reply) override;

  ApiCommonKeyValue* getKeyValue(int index) override;
  void releaseKeyValue(ApiCommonKeyValue*) override {}
  void releaseAllKeyValues() override {}
  void acquireGlobalReference() override {}
  void releaseInternalReference() override {}
  void setEnv(void*) override {}

  void setNext(ApiCommonPut* next) override { next_ = static_cast<VorlCPut*>(next); }
  void callBack(int status) override;
  bool hasBriefCallBack() override { return !vdbCb_ || vdbCbIsBrief_ || !isCalledBack(); }
  void gatewayCallback(int status) override;
  void setStatus(int status) override { putExecuted_ = status != 0; }
  bool shouldBeFreedDuringFlush() override { return arow || freedByBuffer; }

  StringRef key;               // borrowed
  std::unique_ptr<ARow> arow;  // owned, but not what it points to
  int64_t timestamp = kRowColDefaultVersion;
  bool isJson = false;  // if set, the families have `jsonData` in place of cells
  bool freedByBuffer = false;

 private:
  int64_t rowSize_ = 0;  // 0: not computed
  VorlCPut* next_ = nullptr;
  Callback vdbCb_ = nullptr;
  bool vdbCbIsBrief_ = false;
  void* cbParam_ = nullptr;
  bool putExecuted_ = false;
};

// How the conditional update of a document has ended.
class VorlCUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  void setStatus(int status) override { setUpdateStatus(status); }
  void setConditionSuccess(bool held) override { condStatus = held ? 0 : EINVAL; }
  void setUpdateStatus(int status) override { updateStatus = status; }
  void setConditionStatus(int status) override { condStatus = status; }
  int processResponse(UpdateAndGetResponse* reply, int) override;
  void setReplyLost() override { replyLost = true; }

  int updateStatus = 0;
  int condStatus = 0;  // 0 if the condition held
  bool replyLost = false;
  bool wasBusy = false;  // whether the last reply said that the tablet was busy
};

}  // namespace vorl::fs
