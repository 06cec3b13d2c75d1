#pragma once

#include <jni.h>

#include <cerrno>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/jni/row_blocks.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/common/rowfmt/cells/row_records.h"

namespace vorl::fs {

class JavaPuts;
class JavaRow;
struct PutFieldsInfo;

// One row of a Java put or delete. Read() checks and encodes it. The row is one block of memory:
//
//   this object, a Family for each, the key, the uuid, the families' bytes
//
// So it doesn't need the Java put any more, unless ReportTo() or AwaitDone() was called. The native
// owns the row until the put buffers take it; they delete it after its callback.
class VorlJniPut : public ApiCommonPut {
 public:
  struct Family {
    int32_t id;
    uint32_t len;
    const char* data;
    // The range of the cells' versions. A cell whose version the server is to set doesn't count.
    DBTimeRange timeRange;
  };

  // Reads a Java put. Answers 0, EINVAL if it is null or not sound, E2BIG if the row is too large,
  // or ENOMEM.
  static int Read(JNIEnv* env, jobject put, bool isJson, std::unique_ptr<VorlJniPut>* row);
  // The same for one of many puts. Call `puts.BeginPut()` before.
  static int Read(const JavaPuts& puts, jobject put, bool isJson, std::unique_ptr<VorlJniPut>* row);
  ~VorlJniPut() override { VorlJniPut::releaseInternalReference(); }
  static void* operator new(size_t) = delete;
  static void operator delete(void* block) { FreeRowBlock(block); }

  // Makes the row store its status and timestamp in this Java put. The reference must outlive the
  // row.
  void ReportTo(jobject put) { putObj_ = put; }
  // Call this for a row with a callback: it keeps the Java put until its done() has been called.
  // Answers 0 or ENOMEM.
  int AwaitDone(jobject put);

  // Empty if the row is to be deleted as a whole.
  std::span<const Family> families() const { return families_; }

  StringRef* getTableUuid() override { return &tableUuid_; }
  void getTableUuid(StringRef* copy) override { *copy = StringRef::CopyMem(tableUuid_, nullptr); }
  ARow* getARow() override { return nullptr; }
  void setTimeStamp(int64_t millis) override;
  int64_t getTimeStamp() override { return rowTimeStamp_; }
  char getType() override { return type_; }
  int getNumCells() override { return numCells_; }
  int getNumFamilies() override { return families_.size(); }
  int64_t getRowSize() override { return rowSize_; }
  void getKey(StringRef* copy) override { *copy = StringRef::CopyMem(key_, nullptr); }
  const StringRef* getKey() override { return &key_; }
  void releaseKey() override {}

  // Answers EINVAL if a document, or too many families, are to go into a bulk load.
  int encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* encoder, size_t start,
                size_t* counter, bool isJson) override;
  int encodeRow(RowColEncoder* encoder, PageSink* sink, CheckAndPutRequest* request,
                bool isJson) override;

  void acquireGlobalReference() override {}
  void releaseInternalReference() override;
  void setEnv(void* env) override { jniEnv_ = static_cast<JNIEnv*>(env); }
  void setNext(ApiCommonPut* next) override;
  void setStatus(int status) override;
  void callBack(int status) override;
  void gatewayCallback(int status) override;
  bool shouldBeFreedDuringFlush() override { return true; }

  // Only for appends: see VorlJniAppend.
  int readKeyValues(RowConstraint*, AppendRequest*, bool) override { return EINVAL; }
  void processResponse(AppendResponse*) override {}
  ApiCommonKeyValue* getKeyValue(int) override { return nullptr; }
  void releaseKeyValue(ApiCommonKeyValue*) override {}
  void releaseAllKeyValues() override {}

 protected:
  VorlJniPut(JNIEnv* env, const JavaRow& row);

  JNIEnv* jniEnv_;  // null once the virtual machine has ended
  const PutFieldsInfo* const putFieldsInfo_;
  jobject putObj_ = nullptr;
  StringRef key_;

 private:
  StringRef tableUuid_;
  std::span<const Family> families_;
  int64_t rowTimeStamp_;
  const int32_t rowSize_;
  const int32_t numCells_;
  const char type_;
  bool globalRef_ = false;
};

// The row of an append. Its cells keep the order that they have in Java, for the reply's new values
// come in the same order. The native owns the row.
class VorlJniAppend final : public VorlJniPut {
 public:
  // Like VorlJniPut::Read.
  static int Read(JNIEnv* env, jobject put, bool isJson, std::unique_ptr<VorlJniAppend>* row);

  // ENOMEM if Java had no memory for the new values, else 0.
  int responseError() const { return responseError_; }

  // Moves the row's cells into the request, so it works only once.
  int readKeyValues(RowConstraint* columns, AppendRequest* request, bool isJson) override;
  void processResponse(AppendResponse* reply) override;

 private:
  using VorlJniPut::VorlJniPut;

  std::string keyBytes_;
  AppendRequest cells_;
  int responseError_ = 0;
};

}  // namespace vorl::fs
