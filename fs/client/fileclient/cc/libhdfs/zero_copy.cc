// Reads from Java streams, into the caller's buffer or in place.

#include <algorithm>
#include <memory>

#include "fs/client/fileclient/cc/libhdfs/java_calls.h"
#include "fs/common/host/standard_streams.h"

using namespace vorl::fs;

// All references to Java objects in the next two records are global ones.

struct hadoopRzOptions {
  bool skipChecksums = false;
  jobject byteBufferPool = nullptr;  // for reads that can't be served in place
  jobject cachedEnumSet = nullptr;
};

struct hadoopRzBuffer {
  jobject byteBuffer = nullptr;  // null at the end of the file
  const void* ptr = nullptr;
  int32_t length = 0;
  std::unique_ptr<jbyte[]> copy = nullptr;  // holds the bytes, if Java has them in an array
};

namespace {

constexpr char ReadOption[] = "org/apache/hadoop/fs/ReadOption";

int Complain(const char* text, int err) {
  TellHost("%s", text);
  return -err;
}

int CheckInput(hdfsFile file) {
  if (file->type == INPUT_STREAM) return 0;
  return Complain("Cannot read from a non-InputStream object!\n", EINVAL);
}

// Null unless `file` holds a Java stream.
jobject JavaStreamOf(hdfsFile file) {
  return file && !(file->flags & hdfsFile_internal::Native) ? static_cast<jobject>(file->file)
                                                            : nullptr;
}

// Replaces the reference `*global` by a global one to the object of `local`, which may be null.
// Answers 0 or -ENOMEM.
int Replace(const JavaCalls& java, jobject* global, jobject local) {
  const jobject kept = local ? java.env()->NewGlobalRef(local) : nullptr;
  if (local && !kept) return -ENOMEM;
  if (*global) java.env()->DeleteGlobalRef(*global);
  *global = kept;
  return 0;
}

int hadoopRzOptionsGetEnumSet(const JavaCalls& java, hadoopRzOptions* opts) {
  if (opts->cachedEnumSet) return 0;
  const jclass option = java.Class(ReadOption), sets = java.Class("java/util/EnumSet");
  const jobject set = opts->skipChecksums
                          ? java.CallStatic(&JNIEnv::CallStaticObjectMethod, sets, "of",
                                            "(Ljava/lang/Enum;)Ljava/util/EnumSet;",
                                            java.StaticField(option, "SKIP_CHECKSUMS",
                                                             "Lorg/apache/hadoop/fs/ReadOption;"))
                          : java.CallStatic(&JNIEnv::CallStaticObjectMethod, sets, "noneOf",
                                            "(Ljava/lang/Class;)Ljava/util/EnumSet;", option);
  if (!option) TellHost("failed to find class for %s\n", ReadOption);
  const int code = java.Check("hadoopReadZero: hadoopRzOptionsGetEnumSet failed: ");
  return code ? code : Replace(java, &opts->cachedEnumSet, set);
}

int ReadFailed(const JavaCalls& java) {
  const std::string name = java.PendingClassName();
  if (!name.empty() && name != "java.lang.UnsupportedOperationException") {
    return java.Check("hadoopZeroCopyRead: ZeroCopyCursor#read failed");
  }
  java.env()->ExceptionClear();
  if (!name.empty()) return -EPROTONOSUPPORT;
  return Complain("hadoopReadZero: failed to get class name of exception from read().\n", EIO);
}

int CopyOutOfArray(const JavaCalls& java, jobject bytes, jint position, hadoopRzBuffer* buffer) {
  const jobject array = java.Call(&JNIEnv::CallObjectMethod, bytes, "array", "()[B");
  // The bytes of a ByteBuffer may begin in the middle of its array.
  const jint offset = java.Call(&JNIEnv::CallIntMethod, bytes, "arrayOffset", "()I");
  if (const int code = java.Check("hadoopReadZeroExtractBuffer: ByteBuffer#array failed: ")) {
    return code;
  }
  if (!array) return Complain("hadoopReadZeroExtractBuffer: ByteBuffer#array returned NULL.", EIO);
  buffer->copy.reset(new (std::nothrow) jbyte[buffer->length]);
  if (!(buffer->ptr = buffer->copy.get())) {
    TellHost("hadoopReadZeroExtractBuffer: failed to allocate %d bytes of memory\n",
             buffer->length);
    return -ENOMEM;
  }
  java.env()->GetByteArrayRegion(static_cast<jbyteArray>(array), offset + position, buffer->length,
                                 buffer->copy.get());
  return java.Check("hadoopReadZeroExtractBuffer: GetByteArrayRegion failed: ");
}

int hadoopReadZeroExtractBuffer(const JavaCalls& java, const hadoopRzOptions& opts, jobject bytes,
                                hadoopRzBuffer* buffer) {
  buffer->length = java.Call(&JNIEnv::CallIntMethod, bytes, "remaining", "()I");
  if (const int code = java.Check("hadoopReadZeroExtractBuffer: ByteBuffer#remaining failed: ")) {
    return code;
  }
  const jint position = java.Call(&JNIEnv::CallIntMethod, bytes, "position", "()I");
  if (const int code = java.Check("hadoopReadZeroExtractBuffer: ByteBuffer#position failed: ")) {
    return code;
  }
  if (const void* const address = java.env()->GetDirectBufferAddress(bytes)) {
    buffer->ptr = static_cast<const char*>(address) + position;
    return 0;
  }
  if (opts.byteBufferPool) return CopyOutOfArray(java, bytes, position, buffer);
  return Complain(
      "hadoopReadZeroExtractBuffer: we read through the zero-copy path, but failed to get the "
      "address of the buffer via GetDirectBufferAddress.  Please make sure your JVM supports "
      "GetDirectBufferAddress.\n",
      EOPNOTSUPP);
}

int ReadZero(const JavaCalls& java, hdfsFile file, hadoopRzOptions* opts, int32_t maxLength,
             hadoopRzBuffer** result) {
  if (!file || !opts || maxLength < 0) return -EINVAL;
  if (file->flags & hdfsFile_internal::Native) return -EPROTONOSUPPORT;
  if (const int code = file->file ? CheckInput(file) : -EINVAL) return code;
  auto buffer = std::make_unique<hadoopRzBuffer>();
  if (const int code = hadoopRzOptionsGetEnumSet(java, opts)) return code;

  const jobject bytes =
      java.Call(&JNIEnv::CallObjectMethod, JavaStreamOf(file), "read",
                "(Lorg/apache/hadoop/io/ByteBufferPool;ILjava/util/EnumSet;)Ljava/nio/ByteBuffer;",
                opts->byteBufferPool, maxLength, opts->cachedEnumSet);
  if (java.failed()) return ReadFailed(java);
  if (bytes) {
    if (const int code = hadoopReadZeroExtractBuffer(java, *opts, bytes, buffer.get())) return code;
    if (Replace(java, &buffer->byteBuffer, bytes) != 0) {
      return Complain("hadoopReadZero: failed to create global ref to ByteBuffer\n", ENOMEM);
    }
  }
  *result = buffer.release();
  return 0;
}

}  // namespace

tSize readDirect(hdfsFS, hdfsFile file, void* buffer, tSize length) {
  return WithJava([&](const JavaCalls& java) {
    const jobject stream = JavaStreamOf(file);
    if (!stream || file->type == UNINITIALIZED) return -EBADF;
    if (const int code = CheckInput(file)) return code;
    if (!buffer || length < 0) return -EINVAL;
    const jobject bytes = java.env()->NewDirectByteBuffer(buffer, length);
    if (const int code = java.Check("readDirect: NewDirectByteBuffer")) return code;
    const jint count =
        java.Call(&JNIEnv::CallIntMethod, stream, "read", "(Ljava/nio/ByteBuffer;)I", bytes);
    const int code = java.Check("readDirect: FSDataInputStream#read");
    return code ? code : std::max(count, 0);
  });
}

hadoopRzOptions* hadoopRzOptionsAlloc() {
  hadoopRzOptions* opts = nullptr;
  WithJava([&](const JavaCalls&) {
    opts = new hadoopRzOptions;
    return 0;
  });
  return opts;
}

int hadoopRzOptionsSetSkipChecksum(hadoopRzOptions* opts, int skip) {
  return WithJava([&](const JavaCalls& java) {
    if (!opts) return -EINVAL;
    opts->skipChecksums = skip != 0;
    return Replace(java, &opts->cachedEnumSet, nullptr);
  });
}

int hadoopRzOptionsSetByteBufferPool(hadoopRzOptions* opts, const char* className) {
  return WithJava([&](const JavaCalls& java) {
    if (!opts) return -EINVAL;
    if (!className) return Replace(java, &opts->byteBufferPool, nullptr);
    const jobject pool = java.New(className);
    // JNI doesn't check whether an argument has the right class, so it is checked here.
    const jclass pools = java.Class("org/apache/hadoop/io/ByteBufferPool");
    if (java.Check(std::string("hadoopRzOptionsSetByteBufferPool(className=") + className +
                   "): ") ||
        !java.env()->IsInstanceOf(pool, pools)) {
      return -EINVAL;
    }
    return Replace(java, &opts->byteBufferPool, pool);
  });
}

void hadoopRzOptionsFree(hadoopRzOptions* opts) {
  const NoCancellation untilTheyAreGone;
  WithJava([&](const JavaCalls& java) {
    if (!opts) return -EINVAL;
    Replace(java, &opts->cachedEnumSet, nullptr);
    Replace(java, &opts->byteBufferPool, nullptr);
    delete opts;
    return 0;
  });
}

hadoopRzBuffer* hadoopReadZero(hdfsFile file, hadoopRzOptions* opts, int32_t maxLength) {
  hadoopRzBuffer* buffer = nullptr;
  WithJava([&](const JavaCalls& java) { return ReadZero(java, file, opts, maxLength, &buffer); });
  if (buffer) errno = 0;
  return buffer;
}

int32_t hadoopRzBufferLength(const hadoopRzBuffer* buffer) {
  return Answer([&] { return buffer ? buffer->length : -EINVAL; });
}

const void* hadoopRzBufferGet(const hadoopRzBuffer* buffer) {
  if (buffer) return buffer->ptr;
  errno = EINVAL;
  return nullptr;
}

void hadoopRzBufferFree(hdfsFile file, hadoopRzBuffer* buffer) {
  const NoCancellation untilItIsGone;
  WithJava([&](const JavaCalls& java) {
    if (!buffer) return -EINVAL;
    if (const jobject stream = JavaStreamOf(file); stream && buffer->byteBuffer) {
      java.Call(&JNIEnv::CallVoidMethod, stream, "releaseBuffer", "(Ljava/nio/ByteBuffer;)V",
                buffer->byteBuffer);
      java.Check("hadoopRzBufferFree: releaseBuffer failed: ");
    }
    Replace(java, &buffer->byteBuffer, nullptr);
    delete buffer;
    return 0;
  });
}
