/*
 * Copies the rows of Java puts and appends into native memory, and carries results back to the
 * Java objects. A put is read into one block that holds the object, its families, its key, its
 * table's UUID and the encoded cells, and both encodeRow() copy from there without asking Java
 * again. An append keeps its qualifiers and values in messages, which readKeyValues() swaps into
 * the request and whose new values processResponse() stores in Java. The way back goes through
 * putObj_: while it is null, setStatus(), setNext() and callBack() do nothing.
 */
#include "fs/client/fileclient/cc/jni/put_adapter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "baseutils/src/cc/await_java_memory.h"
#include "fs/client/fileclient/cc/bulkload/bulk_load_row.h"
#include "fs/client/fileclient/cc/jni/client_hold.h"
#include "fs/client/fileclient/cc/jni/put_cells.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniPutAdapter;

// Copies the bytes to *place, answers a view of the copy and moves *place behind it. With *place
// at 1000 and 16 bytes, the view starts at 1000 and *place becomes 1016. The caller has to provide
// the room.
StringRef Take(JNIEnv* env, const JavaSlice& bytes, char** place) {
  bytes.CopyTo(env, *place);
  return {std::exchange(*place, *place + bytes.length), static_cast<uint64_t>(bytes.length)};
}

// No offset is stored; both encodeRow() add the entries in the order in which they copy the data.
void Describe(FamilyValueIndex* index, const VorlJniPut::Family& family) {
  index->set_id(family.id);
  index->set_length(family.len);
}

struct ObjectMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID toString = Method("toString", "()Ljava/lang/String;");
};

// Clears the pending Java exception, and answers its text.
std::string TakeException(JNIEnv* env) {
  // The exception has to be cleared before toString() is looked up and called, as JNI forbids such
  // calls while one is pending. toString() may throw too; that exception is dropped, and a fixed
  // text is answered.
  const JavaLocal<> thrown(env, env->ExceptionOccurred());
  env->ExceptionClear();
  const auto* ids = IdsOfName<ObjectMethods>(env, "java/lang/Object");
  const JavaLocal<jstring> text(env, ids ? env->CallObjectMethod(thrown, ids->toString) : nullptr);
  const JavaString chars(env, text);
  ClearJavaException(env);
  return chars ? chars.c_str() : "an exception";
}

}  // namespace

VorlJniPut::VorlJniPut(JNIEnv* env, const JavaRow& row)
    : jniEnv_(env),
      putFieldsInfo_(row.ids),
      rowTimeStamp_(row.rowTimeStamp),
      rowSize_(std::max<int64_t>(row.size, 1)),
      numCells_(row.numCells),
      type_(row.type) {}

int VorlJniPut::Read(JNIEnv* env, jobject put, bool isJson, std::unique_ptr<VorlJniPut>* row) {
  JavaPuts one(env);
  return one.BeginPut() ? Read(one, put, isJson, row) : ENOMEM;
}

// Answers 0 or an error code, and sets *row only on success. The head and the families are read
// first, because their sizes decide the size of the block.
int VorlJniPut::Read(const JavaPuts& puts, jobject put, bool isJson,
                     std::unique_ptr<VorlJniPut>* row) {
  JNIEnv* const env = puts.env;
  JavaRow java(puts, put, isJson ? JavaRow::Document : JavaRow::Cells);
  if (const int err = java.ReadHead()) return err;
  if (const int err = java.ReadFamilies()) return err;

  const size_t count = java.families.size();
  // EncodedBound() is an upper limit; the real lengths are measured while encoding. With 2
  // families, a key of 10 bytes, a UUID of 16 and a bound of 500, 526 bytes follow the two Family
  // entries. The views point into this block, so they last as long as the row.
  void* const block = AllocRowBlock(sizeof(VorlJniPut) + count * sizeof(Family) + java.key.length +
                                    java.tableUuid.length + java.EncodedBound());
  if (!block) return ENOMEM;
  std::unique_ptr<VorlJniPut> made(::new (block) VorlJniPut(env, java));
  // The families start right behind the object, so Family mustn't need a stricter alignment than
  // VorlJniPut. The bytes come last, since they need none.
  Family* const families = reinterpret_cast<Family*>(made.get() + 1);
  char* place = reinterpret_cast<char*>(families + count);
  made->key_ = Take(env, java.key, &place);
  made->tableUuid_ = Take(env, java.tableUuid, &place);
  for (size_t i = 0; i < count; ++i) {
    // `data` keeps the place before Encode() moves it on, so the difference is the family's
    // length. More than 2147483647 bytes answer E2BIG.
    Family* const family = new (&families[i]) Family{java.families[i].id, 0, place, {}};
    if (const int err = java.Encode(java.families[i], &place, &family->timeRange)) return err;
    if (place - family->data > INT32_MAX) return E2BIG;
    family->len = place - family->data;
  }
  made->families_ = {families, count};
  *row = std::move(made);
  return 0;
}

// A local reference ends with its native call and is bound to its thread, so a put that is
// reported later needs a global one. If Java has no memory for it, the exception becomes ENOMEM
// and putObj_ stays null.
int VorlJniPut::AwaitDone(jobject put) {
  putObj_ = jniEnv_->NewGlobalRef(put);
  globalRef_ = true;
  if (putObj_) return 0;
  ClearJavaException(jniEnv_);
  return ENOMEM;
}

// The exchange makes a second call harmless. A reference that isn't global is just forgotten.
void VorlJniPut::releaseInternalReference() {
  const jobject put = std::exchange(putObj_, nullptr);
  if (put && globalRef_ && jniEnv_) jniEnv_->DeleteGlobalRef(put);
}

int VorlJniPut::encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* encoder, size_t,
                          size_t*, bool isJson) {
  // Checked before the first copy, so a refused row leaves the encoder and `brow` as they were.
  // `crow` and `brow` may each be null.
  if (brow && (isJson || brow->nFam + families_.size() > BulkLoadRow::MaxFamilies)) {
    GTRACE(ApiCommon, ERROR, "A bulk load takes no document, and at most %d families of a row",
           BulkLoadRow::MaxFamilies);
    return EINVAL;
  }
  for (const Family& family : families_) {
    if (const int err = encoder->CopyEncodedBuffer(family.data, family.len)) return err;
    if (crow) Describe(crow->add_families(), family);
    if (!brow) continue;
    BulkLoadRow::FamilyInfo& info = brow->famInfos[brow->nFam++];
    info.id = family.id;
    info.len = family.len;
    info.timeRange = family.timeRange;
  }
  return 0;
}

int VorlJniPut::encodeRow(RowColEncoder* encoder, PageSink*, CheckAndPutRequest* request, bool) {
  for (const Family& family : families_) {
    if (const int err = encoder->CopyEncodedBuffer(family.data, family.len)) return err;
    Describe(request->add_putfamilies(), family);
  }
  return 0;
}

void VorlJniPut::setTimeStamp(int64_t millis) {
  rowTimeStamp_ = millis;
  // After AwaitDone(), only the native timestamp changes; the Java field is left alone.
  if (putObj_ && !globalRef_) {
    jniEnv_->SetLongField(putObj_, putFieldsInfo_->FID_PUTrowTimeStamp, millis);
  }
}

void VorlJniPut::setNext(ApiCommonPut* next) {
  if (!putObj_ || !jniEnv_) return;
  // The cast isn't checked, so `next` has to be a VorlJniPut. A null `next` clears the Java field.
  jniEnv_->SetObjectField(putObj_, putFieldsInfo_->FID_PUTnext,
                          next ? static_cast<VorlJniPut*>(next)->putObj_ : nullptr);
}

void VorlJniPut::setStatus(int status) {
  if (putObj_ && jniEnv_) jniEnv_->SetIntField(putObj_, putFieldsInfo_->FID_PUTstatus, status);
}

void VorlJniPut::callBack(int status) {
  if (!putObj_) return;
  if (!jniEnv_) {
    GTRACE(ApiCommon, ERROR, "JniCallBack: Java can't be told the status %lld", status);
    return;
  }
  // The status has to be in the Java object before done() runs, as done() may read it.
  setStatus(status);
  GTRACE(ApiCommon, DEBUG, "JniCallBack start %lld", status);
  const InDone inDone;
  jniEnv_->CallVoidMethod(putObj_, putFieldsInfo_->JMID_done);
  // An exception from done() ends here: it is cleared and traced, and doesn't stay pending for
  // later JNI calls.
  if (jniEnv_->ExceptionCheck()) {
    CodeOf([&] {
      const std::string thrown = TakeException(jniEnv_);
      GTRACE(ApiCommon, ERROR, "JniCallBack: done() has thrown %s", thrown);
      return 0;
    });
  }
  GTRACE(ApiCommon, DEBUG, "JniCallBack end %lld done", status);
}

void VorlJniPut::gatewayCallback(int) {
  VORL_ASSERT(!"a Java row is never encoded elsewhere");
}

int VorlJniAppend::Read(JNIEnv* env, jobject put, bool isJson,
                        std::unique_ptr<VorlJniAppend>* row) {
  JavaPuts one(env);
  if (!one.BeginPut()) return ENOMEM;
  JavaRow java(one, put, JavaRow::Append);
  if (const int err = java.ReadHead()) return err;
  // A document's families aren't read here; readKeyValues() later refuses it with EOPNOTSUPP.
  if (const int err = isJson ? 0 : java.ReadFamilies()) return err;
  void* const block = AllocRowBlock(sizeof(VorlJniAppend));
  if (!block) return ENOMEM;
  row->reset(::new (block) VorlJniAppend(env, java));
  VorlJniAppend& made = **row;
  made.ReportTo(put);
  made.key_ = StringRef(java.key.View(env, &made.keyBytes_));
  for (const JavaRow::Family& family : java.families) {
    Qualifier* const columns = made.cells_.mutable_constraint()->add_qualifiers();
    columns->set_family(family.id);
    for (const JavaRow::Cell& cell : java.CellsOf(family)) {
      columns->add_qualifiers()->assign(cell.qualifier);
      // The values of all families form one flat list in the order of the qualifiers: with two
      // cells in the first family and one in the second, value 2 belongs to the second.
      std::string* const value = made.cells_.add_values();
      value->resize(cell.value.length);
      cell.value.CopyTo(env, value->data());
    }
  }
  return 0;
}

int VorlJniAppend::readKeyValues(RowConstraint* columns, AppendRequest* request, bool isJson) {
  if (isJson) return EOPNOTSUPP;
  // Swapping avoids a copy but empties the row into the request, so this works once per row.
  columns->Swap(cells_.mutable_constraint());
  request->mutable_values()->Swap(cells_.mutable_values());
  return 0;
}

void VorlJniAppend::processResponse(AppendResponse* reply) {
  setTimeStamp(reply->timestamp());
  const JavaLocal<jobjectArray> keyvals(
      jniEnv_, jniEnv_->GetObjectField(putObj_, putFieldsInfo_->FID_PUTkeyvals));
  const auto* ids = KVFieldsInfo::GetInfo(jniEnv_);
  // Another thread may have changed the put meanwhile.
  const int count = std::min(reply->newvalues_size(), LengthOf(jniEnv_, keyvals));
  for (int i = 0; i < count; ++i) {
    const JavaLocal<> cell(jniEnv_, jniEnv_->GetObjectArrayElement(keyvals, i));
    // The append has taken place, and its new values can't be asked for again. So wait until Java
    // has memory. But don't wait forever: a value may be larger than Java's whole heap.
    jbyteArray bytes = nullptr;
    // The count falls only when an exception was cleared. The hundredth failure ends the wait with
    // `bytes` null.
    int triesLeft = 100;
    AwaitJavaMemory([&] {
      bytes = NewJavaBytes(jniEnv_, StringRef(reply->newvalues(i)));
      return !ClearJavaException(jniEnv_) || --triesLeft == 0;
    });
    const JavaLocal<> value(jniEnv_, bytes);
    // The cells before this one keep their new values; this one and those after it aren't updated,
    // and responseError_ records that.
    if (!value) {
      responseError_ = ENOMEM;
      return;
    }
    if (cell) jniEnv_->SetObjectField(cell, ids->FID_KVvalue, value);
  }
}

}  // namespace vorl::fs
