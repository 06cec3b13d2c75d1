#pragma once

#include <jni.h>

#include <cstdint>
#include <span>
#include <string>

#include "fs/client/fileclient/cc/jni/table_fields.h"
#include "fs/client/fileclient/cc/tables/api_objects.h"

// Adapters that show Java's read requests and results to the operation layer (tableops/). Each
// belongs to one native call and its thread. Call a request's Read() first: it reads and checks the
// Java object, and answers false, with a log line, if that isn't sound.
namespace vorl::fs {

class TableState;

class VorlJniRowConstraint final : public ApiCommonRowConstraint {
 public:
  using ApiCommonRowConstraint::ApiCommonRowConstraint;

  bool Read(JNIEnv* env, jobject constraint, const TableState& table);
  // Reads the row constraint that a field of `object` holds.
  bool Read(JNIEnv* env, jobject object, jfieldID field, const TableState& table);
  int64_t numColumns() const;

  void encodeRowConstraintMsg(RowConstraint* msg, bool, bool) override { *msg = msg_; }

 private:
  bool ReadDocumentFlags(JNIEnv* env, jobject constraint, const RCFieldsInfo& ids, bool isQuibra);
  bool ReadColumns(JNIEnv* env, jobject constraint, const RCFieldsInfo& ids, bool isJson);

  RowConstraint msg_;
};

// Fills the elements of a VorlResult[], one after the other.
class VorlJniResult final : public ApiCommonResult {
 public:
  VorlJniResult(JNIEnv* env, const ResultFieldsInfo& ids, jobjectArray results)
      : jniEnv_(env), ids_(ids), results_(results) {}

  int parseScannedRow(ScannedRow& row, ParsedRow&, bool) override;
  int extractResult(const char* startRow, const CompressedRow* row) override;

 private:
  JNIEnv* const jniEnv_;
  const ResultFieldsInfo& ids_;
  const jobjectArray results_;
  jsize next_ = 0;
};

// What gets and scans have in common.
template <class Request>
class VorlJniRead : public Request {
 public:
  ApiCommonRowConstraint* getRowConstraint() override { return &constraint_; }
  void releaseRowConstraint(ApiCommonRowConstraint*) override {}
  FilterMsg* getFilterMsg() override { return &filter_; }
  void releaseFilterMsg(FilterMsg*) override {}

 protected:
  VorlJniRowConstraint constraint_{/*setMaxVersions=*/true};
  FilterMsg filter_;
};

// A copy of a row key that Java holds. It can't be moved, since ref() points into it.
class OwnKey {
 public:
  OwnKey() = default;
  OwnKey(const OwnKey&) = delete;
  OwnKey& operator=(const OwnKey&) = delete;

  void Read(JNIEnv* env, jobject object, jfieldID field) {
    bytes_ = jniGetKey(env, object, field);
    ref_ = StringRef(bytes_);
  }
  StringRef* ref() { return &ref_; }

 private:
  std::string bytes_;
  StringRef ref_;
};

class VorlJniGet final : public VorlJniRead<ApiCommonGet> {
 public:
  // `get` is element `index` of `gets`. No reference to it is kept: when its row comes, it is
  // fetched from `gets` again, since a call may have more gets than Java allows local references.
  bool Read(JNIEnv* env, jobjectArray gets, jsize index, jobject get, const TableState& table);

  Arena* getAllocator() override { return arenas_; }
  void setAllocator(uint64_t arenas) override { arenas_ = reinterpret_cast<Arena*>(arenas); }
  StringRef* getKey() override { return key_.ref(); }
  void releaseKey(StringRef*) override {}
  int setResult(const iovec* payload, const GetResponse::Row& row, bool isJson, Arena*) override;
  void setEnv(void* env) override { jniEnv_ = static_cast<JNIEnv*>(env); }
  void* getEnv() override { return jniEnv_; }

  void SetArenaHandle(jlong handle) const;

 private:
  JNIEnv* jniEnv_ = nullptr;
  jobjectArray gets_ = nullptr;
  jsize index_ = 0;
  const ResultFieldsInfo* resultIds_ = nullptr;
  bool isEncodedResult_ = false;
  OwnKey key_;
  Arena* arenas_ = nullptr;
};

class VorlJniScan final : public VorlJniRead<ApiCommonScan> {
 public:
  bool Read(JNIEnv* env, jobject scan, const TableState& table);

  StringRef* getStartKey() override { return startRow_.ref(); }
  StringRef* getStopKey() override { return stopRow_.ref(); }
  void releaseStartKey(StringRef*) override {}
  void releaseStopKey(StringRef*) override {}
  bool getShouldFlush() override { return shouldFlush_; }
  bool getShouldDecompress() override { return shouldDecompress_; }

 private:
  OwnKey startRow_;
  OwnKey stopRow_;
  bool shouldFlush_ = false;
  bool shouldDecompress_ = false;
};

}  // namespace vorl::fs
