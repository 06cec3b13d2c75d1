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

// One row of a Java put or delete, checked and encoded when it is made. It is one block:
//
//   this object, a Family for each, the key, the uuid, the families' bytes
//
// So it needs its Java object no longer, unless it is told to report there. Its native's
// until the put buffers take it; they delete it after its callback.
class VorlJniPut : public ApiCommonPut {
 public:
  struct Family {
    int32_t id;
    uint32_t len;
    const char* data;
    DBTimeRange timeRange;  // without cells that leave their version to the server
  };

  // 0; EINVAL for a row that isn't sound, null included; E2BIG for one that is too large; ENOMEM.
  static int Read(JNIEnv* env, jobject put, bool isJson, std::unique_ptr<VorlJniPut>* row);
  // The same for one of many, which has been begun.
  static int Read(const JavaPuts& puts, jobject put, bool isJson, std::unique_ptr<VorlJniPut>* row);
  ~VorlJniPut() override { VorlJniPut::releaseInternalReference(); }
  static void* operator new(size_t) = delete;
  static void operator delete(void* block) { FreeRowBlock(block); }

  // Status and time go to this Java put, whose reference outlives the row.
  void ReportTo(jobject put) { putObj_ = put; }
  // For a row that is called back: keeps the Java put until then. 0 or ENOMEM.
  int AwaitDone(jobject put);

  // None if it deletes the whole row.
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

  // EINVAL for a bulk load of a document, or of too many families.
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

  // Only an append has cells of its own.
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

// The row of an append. Its cells keep the caller's order, in which their new values come
// back. It stays with its native.
class VorlJniAppend final : public VorlJniPut {
 public:
  // As VorlJniPut::Read.
  static int Read(JNIEnv* env, jobject put, bool isJson, std::unique_ptr<VorlJniAppend>* row);

  // ENOMEM if Java had no room for the new values.
  int responseError() const { return responseError_; }

  // Gives its cells away.
  int readKeyValues(RowConstraint* columns, AppendRequest* request, bool isJson) override;
  void processResponse(AppendResponse* reply) override;

 private:
  using VorlJniPut::VorlJniPut;

  std::string keyBytes_;
  AppendRequest cells_;
  int responseError_ = 0;
};

}  // namespace vorl::fs
