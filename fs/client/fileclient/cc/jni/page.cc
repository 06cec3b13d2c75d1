#include "fs/client/fileclient/cc/jni/page.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "fs/client/fileclient/cc/data/shmem.h"
#include "fs/client/fileclient/cc/data/spare_pages.h"
#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/common/trace/trace.h"

#define PAGE(Result, Name) extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_Page_##Name

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniPage;

constexpr jlong PageIdEnd = jlong{1} << 50;
// The most pages in one call. A read answers the number of its bytes as an int, and the largest int
// means a failure.
constexpr size_t MostPages = INT32_MAX / BlockSize;

struct PageFields : JavaIds {
  using JavaIds::JavaIds;
  const jfieldID FID_isCompressed = Field("isCompressed", "Z");
  const jfieldID FID_bbuf = Field("bbuf", "Ljava/nio/ByteBuffer;");
  const jfieldID FID_validStart = Field("validStart", "I");
  const jfieldID FID_validLen = Field("validLen", "I");
  const jfieldID FID_pageId = Field("pageId", "J");
};

struct BufferMethods : JavaIds {
  using JavaIds::JavaIds;
  const jmethodID isReadOnly = Method("isReadOnly", "()Z");
};

// A buffer that isn't writable may be a mapped file: to write there would end the process.
bool IsWritable(JNIEnv* env, jobject buffer) {
  const auto* ids = IdsOfName<BufferMethods>(env, "java/nio/Buffer");
  const bool readOnly = !ids || env->CallBooleanMethod(buffer, ids->isReadOnly);
  return !env->ExceptionCheck() && !readOnly;
}

// The pages outside shared memory that Java has. Java may pass any direct buffer to be released,
// and to free one that isn't such a page would corrupt the heap. Any thread may call.
class LentPages {
 public:
  // Answers a new page for Java. `retired` is null, or the page of the shared pool that it
  // replaces.
  char* Lend(char* retired = nullptr) {
    char* const page = AllocOnePage();
    std::lock_guard<std::mutex> hold(mtx_);
    retiredFor_.emplace(page, retired);
    return page;
  }

  // Frees a page that Lend() has answered. Answers the page of the shared pool that it replaced, if
  // any; the caller has to free that one.
  char* TakeBack(char* page) {
    std::unique_lock<std::mutex> lock(mtx_);
    const auto lent = retiredFor_.extract(page);
    lock.unlock();
    if (!lent) return nullptr;
    FreeOnePage(page);
    return lent.mapped();
  }

 private:
  std::mutex mtx_;
  std::unordered_map<char*, char*> retiredFor_;  // guarded by mtx_
};

// Never destroyed, for Java's threads go on while the process ends.
LentPages& lentPages = *new LentPages;

void Release(char* page, bool allocatedForRA) {
  if (!shmem.Contains(page) && !(page = lentPages.TakeBack(page))) return;
  if (allocatedForRA) {
    shmem.FreeRAPage(page);
  } else {
    shmem.FreePage(page);
  }
}

bool SetBuffer(JNIEnv* env, jobject page, const PageFields& ids, char* memory, jlong size) {
  const JavaLocal<> buffer(env, env->NewDirectByteBuffer(memory, size));
  if (buffer) env->SetObjectField(page, ids.FID_bbuf, buffer);
  return buffer != nullptr;
}

void ReplaceIfRetired(JNIEnv* env, jobject page) {
  const auto* ids = IdsOf<PageFields>(env, page);
  const JavaLocal<> buffer(env, ids ? env->GetObjectField(page, ids->FID_bbuf) : nullptr);
  char* const old = buffer ? static_cast<char*>(env->GetDirectBufferAddress(buffer)) : nullptr;
  if (!shmem.IsRetired(old)) return;
  const jlong size = std::min<jlong>(env->GetDirectBufferCapacity(buffer), BlockSize);
  char* const fresh = lentPages.Lend(old);
  memcpy(fresh, old, size);
  if (!SetBuffer(env, page, *ids, fresh, size)) lentPages.TakeBack(fresh);
}

}  // namespace

JavaPages::JavaPages(JNIEnv* env, jobjectArray pageArray, Use use)
    : env_(env), pageArray_(pageArray) {
  if (!pageArray) return;
  const size_t count = env->GetArrayLength(pageArray);
  if (count > MostPages) return;
  iov_.reserve(count);
  places_.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const JavaLocal<> page(env, env->GetObjectArrayElement(pageArray, i));
    if (!page && use == ToReadInto) break;
    if (!Add(page, i, use)) {
      GTRACE(JniCommon, ERROR, "Page %d of %d has no fit buffer, or lies out of bounds", i, count);
      return;
    }
  }
  fit_ = true;
}

bool JavaPages::Add(jobject page, jsize index, Use use) {
  const auto* ids = IdsOf<PageFields>(env_, page);
  if (!ids) return false;
  const JavaLocal<> buffer(env_, env_->GetObjectField(page, ids->FID_bbuf));
  char* const memory = buffer ? static_cast<char*>(env_->GetDirectBufferAddress(buffer)) : nullptr;
  if (!memory) return false;
  if (use == ToReadInto && !shmem.Contains(memory) && !IsWritable(env_, buffer)) return false;
  const jlong room = std::min<jlong>(env_->GetDirectBufferCapacity(buffer), BlockSize);
  const jlong validStart = env_->GetIntField(page, ids->FID_validStart);
  const jlong validLen = env_->GetIntField(page, ids->FID_validLen);
  const jlong pageId = env_->GetLongField(page, ids->FID_pageId);
  if (pageId < 0 || pageId >= PageIdEnd) return false;
  if (validStart < 0 || validLen < 0 || validStart + validLen > room) return false;
  if (validLen == 0) return true;
  iov_.push_back({memory + validStart, static_cast<size_t>(validLen)});
  places_.push_back({static_cast<uint64_t>(pageId * BlockSize + validStart), index});
  return true;
}

JavaPages::~JavaPages() {
  for (size_t i = 0; i < next_; ++i) {
    if (!shmem.IsRetired(iov_[i].iov_base) || env_->ExceptionCheck()) continue;
    ReplaceIfRetired(env_,
                     JavaLocal<>(env_, env_->GetObjectArrayElement(pageArray_, places_[i].index)));
  }
}

JavaPages::Batch JavaPages::TakeBatch(size_t mostVectors) {
  const size_t first = next_;
  const uint64_t offset = places_[first].offset;
  uint64_t end = offset;
  do {
    end += iov_[next_++].iov_len;
  } while (!AtEnd() && next_ - first < mostVectors && end % BlockSize == 0 &&
           places_[next_].offset == end);
  return {offset, static_cast<uint32_t>(end - offset), {&iov_[first], next_ - first}};
}

PAGE(jboolean, allocateByteBuf)
(JNIEnv* env, jobject page, jint size, jboolean inShm, jboolean allocateForRA) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI allocateByteBuf -- %lld", size);
  if (size < 0 || size > jint{BlockSize}) {
    GTRACE(JniCommon, ERROR, "allocateByteBuf failed, a page has no %lld bytes", size);
    return false;
  }
  const auto* ids = IdsOf<PageFields>(env, page);
  if (!ids || env->GetObjectField(page, ids->FID_bbuf)) return false;

  char* const shared = !inShm ? nullptr : allocateForRA ? shmem.AllocRAPage() : shmem.AllocPage();
  char* const memory = shared ? shared : lentPages.Lend();
  if (!SetBuffer(env, page, *ids, memory, size)) {
    Release(memory, allocateForRA);
    return false;
  }
  GTRACE(JniCommon, DEBUG, " -- Exit JNI allocateByteBuf -- %lld", size);
  return shared != nullptr;
}

PAGE(jint, releaseMemory)(JNIEnv* env, jobject, jobject bbuf, jboolean, jboolean allocatedForRA) {
  GTRACE(JniCommon, DEBUG, " -- Enter JNI releaseMemory -- ");
  if (void* const memory = bbuf ? env->GetDirectBufferAddress(bbuf) : nullptr) {
    Release(static_cast<char*>(memory), allocatedForRA);
  }
  GTRACE(JniCommon, DEBUG, " -- Exit JNI releaseMemory -- ");
  return 0;
}

// There is nothing to do: a read fills pages with bytes that are already decompressed.
PAGE(jint, decompress)(JNIEnv*, jobject) {
  return 0;
}

}  // namespace vorl::fs
