// Natives for JavaTables.java: what JNI alone costs, and what the process has allocated.

#include <jni.h>
#include <malloc.h>

#include <vector>

// Gives each VorlResult its three arrays, as a scan does.
extern "C" JNIEXPORT void JNICALL Java_JavaTables_fill(JNIEnv* env, jclass, jobjectArray results,
                                                       jint rowBytes) {
  // The class and field ids are looked up once, before the loop, because each lookup is a search
  // by name and would otherwise be paid for every result.
  const jclass type = env->FindClass("com/vorl/fs/jni/VorlResult");
  const jfieldID bytesId = env->GetFieldID(type, "bufBytes", "[B");
  const jfieldID arrayIds[] = {env->GetFieldID(type, "cfIds", "[I"),
                               env->GetFieldID(type, "familyOffsets", "[I")};
  const std::vector<jbyte> row(rowBytes);
  for (jint i = 0, count = env->GetArrayLength(results); i < count; ++i) {
    // Each pass makes four local references: the result, its bytes and two int arrays. Without the
    // frame they would pile up until the method returns, 4000 of them for 1000 results.
    env->PushLocalFrame(4);
    const jobject result = env->GetObjectArrayElement(results, i);
    const jbyteArray bytes = env->NewByteArray(rowBytes);
    env->SetByteArrayRegion(bytes, 0, rowBytes, row.data());
    env->SetObjectField(result, bytesId, bytes);
    for (const jfieldID id : arrayIds) {
      const jintArray ints = env->NewIntArray(1);
      env->SetIntArrayRegion(ints, 0, 1, &i);
      env->SetObjectField(result, id, ints);
    }
    env->PopLocalFrame(nullptr);
  }
}

extern "C" JNIEXPORT jlong JNICALL Java_JavaTables_allocated(JNIEnv*, jclass) {
  // malloc serves large blocks with mmap and counts them only in hblkhd, so both figures are
  // needed.
  return mallinfo2().uordblks + mallinfo2().hblkhd;
}
