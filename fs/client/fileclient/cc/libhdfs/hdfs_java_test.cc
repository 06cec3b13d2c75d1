#include <dlfcn.h>
#include <gtest/gtest.h>
#include <jni.h>

#include <string>
#include <thread>

#include "fs/client/fileclient/cc/libhdfs/java_calls.h"

// The Java machine handles these signals itself, and never frees all of its memory.
extern "C" VORL_EXPORT const char* __asan_default_options() {
  return "detect_leaks=0:handle_segv=0:handle_sigbus=0:handle_sigfpe=0:handle_sigill=0";
}

namespace vorl::fs {
namespace {

// This test runs first, for a Java machine can't be unloaded.
TEST(WithoutJavaDeathTest, AllIsRefused) {
  const auto ask = [] {
    JavaVM* vm;
    void* env;
    int32_t number = 0;
    exit(JNI_CreateJavaVM(&vm, &env, nullptr) == JNI_ERR ? hdfsConfGetInt("key", &number) : 0);
  };
  EXPECT_EXIT(ask(), testing::ExitedWithCode(EINTERNAL),
              "CreateJavaVM is called for C library: link -ljvm before -lvorlclient\n"
              "GetCreatedJavaVMs is called for C library: link -ljvm before -lvorlclient");
}

class WithJavaVm : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    ASSERT_TRUE(dlopen(LIBJVM, RTLD_NOW)) << dlerror();
    EXPECT_EQ(hdfsDisableDomainSocketSecurity(), -1) << "loaded is not running";
    const char* const texts[] = {("-Djava.class.path=" CLASSES), "-Xcheck:jni", "-Dword=text",
                                 "-Dnumber=7"};
    JavaVMOption options[std::size(texts)];
    for (size_t i = 0; i < std::size(texts); ++i)
      options[i] = {const_cast<char*>(texts[i]), nullptr};
    JavaVMInitArgs args = {JNI_VERSION_1_8, std::size(texts), options, false};
    ASSERT_EQ(JNI_CreateJavaVM(&vm_, reinterpret_cast<void**>(&env_), &args), JNI_OK);
  }
  static void TearDownTestSuite() {
    vm_->DestroyJavaVM();
    int32_t number;
    std::thread([&] { EXPECT_EQ(hdfsConfGetInt("number", &number), EINTERNAL); }).join();
  }

  static hdfsFile_internal StreamOfText(const char* text) {
    const jclass type = env_->FindClass("org/apache/hadoop/fs/FSDataInputStream");
    const jobject stream =
        env_->NewObject(type, env_->GetMethodID(type, "<init>", "(Ljava/lang/String;)V"),
                        text ? env_->NewStringUTF(text) : nullptr);
    return {env_->NewGlobalRef(stream), INPUT_STREAM, hdfsFile_internal::DirectRead};
  }

  static int Lent(const hdfsFile_internal& file) {
    const jobject stream = static_cast<jobject>(file.file);
    return env_->GetIntField(stream, env_->GetFieldID(env_->GetObjectClass(stream), "lent", "I"));
  }

  std::string ReadZero(hdfsFile_internal& file, int32_t length) {
    hadoopRzBuffer* const buffer = hadoopReadZero(&file, opts_, length);
    if (!buffer) return "errno " + std::to_string(errno);
    const char* const bytes = static_cast<const char*>(hadoopRzBufferGet(buffer));
    const std::string text = bytes ? std::string(bytes, hadoopRzBufferLength(buffer)) : "end";
    hadoopRzBufferFree(&file, buffer);
    return text;
  }

  ~WithJavaVm() override { hadoopRzOptionsFree(opts_); }

  static inline JavaVM* vm_ = nullptr;
  static inline JNIEnv* env_ = nullptr;
  hadoopRzOptions* const opts_ = hadoopRzOptionsAlloc();
};

TEST_F(WithJavaVm, ReadsTheConfiguration) {
  EXPECT_EQ(hdfsDisableDomainSocketSecurity(), 0);
  char* text = nullptr;
  EXPECT_EQ(hdfsConfGetStr("validate.paths", &text), 0);
  EXPECT_STREQ(text, "no");
  hdfsConfStrFree(text);
  EXPECT_EQ(hdfsConfGetStr("unset", &text), 0);
  EXPECT_EQ(text, nullptr);

  int32_t number = 3;
  EXPECT_EQ(hdfsConfGetInt("unset", &number), 0);
  EXPECT_EQ(hdfsConfGetInt("word", &number), EINVAL) << "a kind of illegal argument";
  EXPECT_EQ(hdfsConfGetInt("", &number), EINVAL);
  EXPECT_EQ(hdfsConfGetInt(nullptr, &number), EINVAL);
  EXPECT_EQ(number, 3);
  EXPECT_EQ(hdfsConfGetInt("number", &number), 0);
  EXPECT_EQ(number, 7);
}

TEST_F(WithJavaVm, ReadsAJavaStream) {
  hdfsFile_internal file = StreamOfText("one two three");
  char text[5] = {};
  EXPECT_EQ(readDirect(nullptr, &file, text, 4), 4);
  EXPECT_STREQ(text, "one ");
  EXPECT_EQ(ReadZero(file, 4), "errno 93");
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(opts_, "no/such/Pool"), -1);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(opts_, "java/lang/Object"), -1);
  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(opts_, ELASTIC_BYTE_BUFFER_POOL_CLASS), 0);
  std::thread([&] { EXPECT_EQ(ReadZero(file, 4), "two "); }).join();

  EXPECT_EQ(hadoopRzOptionsSetByteBufferPool(opts_, nullptr), 0);
  EXPECT_EQ(hadoopRzOptionsSetSkipChecksum(opts_, 1), 0);
  EXPECT_EQ(ReadZero(file, 99), "three");
  EXPECT_EQ(ReadZero(file, 99), "end");
  EXPECT_EQ(readDirect(nullptr, &file, text, 4), 0);
  EXPECT_EQ(Lent(file), 0);
  EXPECT_TRUE(hdfsFileUsesDirectRead(&file));
  hdfsFileDisableDirectRead(&file);
  EXPECT_FALSE(hdfsFileUsesDirectRead(&file));
}

TEST_F(WithJavaVm, RefusesWhatItCannotRead) {
  hdfsFile_internal gone = StreamOfText(nullptr), output = StreamOfText("");
  output.type = OUTPUT_STREAM;
  hdfsFile_internal ours = {&ours, INPUT_STREAM, hdfsFile_internal::Native};
  hadoopRzOptionsSetSkipChecksum(opts_, 1);
  const struct {
    hdfsFile_internal* file;
    int direct, zero;
  } kCases[] = {{&gone, ENOENT, ENOENT}, {&output, EINVAL, EINVAL}, {&ours, EBADF, 93}};
  for (const auto& c : kCases) {
    char byte;
    EXPECT_EQ(readDirect(nullptr, c.file, &byte, 1) < 0 ? errno : 0, c.direct);
    EXPECT_EQ(ReadZero(*c.file, 1), "errno " + std::to_string(c.zero));
    EXPECT_FALSE(env_->ExceptionCheck());
  }
}

}  // namespace
}  // namespace vorl::fs
