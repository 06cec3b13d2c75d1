/*
 * Carries text, bytes and numbers between C++ and Java. Text is turned into UTF-16 first, so bytes
 * that aren't valid UTF-8 reach Java as U+FFFD. The functions that make Java objects return null
 * if an exception is pending or Java can't make the object.
 */
#include "baseutils/src/cc/jni_support.h"

#include <google/protobuf/message_lite.h>

#include <algorithm>

namespace vorl::fs {
namespace {

constexpr char32_t Replacement = 0xFFFD;

// Takes one character off the text. Surrogates pass as they come: the JVM writes a
// character beyond U+FFFF as two of them, and U+0000 as C0 80.
char32_t TakeCharacter(std::string_view* text) {
  const uint8_t lead = text->front();
  text->remove_prefix(1);
  if (lead < 0x80) return lead;
  const size_t more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
  // Only the lead byte is gone so far, so the bytes after it are tried afresh: E2 82 41 gives two
  // replacements and then "A".
  if (lead < 0xC0 || lead > 0xF4 || text->size() < more) return Replacement;

  // The shift binds first: for E2 82 AC the mask is 0x3F >> 2 = 0x0F, which leaves 2, and the loop
  // makes 0x82 and then 0x20AC.
  char32_t c = lead & 0x3F >> more;
  for (const uint8_t byte : text->substr(0, more)) {
    if ((byte & 0xC0) != 0x80) return Replacement;
    c = c << 6 | (byte & 0x3F);
  }
  // Refuses characters written longer than needed: C1 81 would be 0x41, which is below 0x80.
  constexpr char32_t Least[] = {0, 0x80, 0x800, 0x10000};
  if ((c < Least[more] && !(c == 0 && more == 1)) || c > 0x10FFFF) return Replacement;
  text->remove_prefix(more);
  return c;
}

}  // namespace

std::u16string DecodeForJava(std::string_view text) {
  if (std::all_of(text.begin(), text.end(), [](uint8_t byte) { return byte < 0x80; })) {
    return {text.begin(), text.end()};
  }
  std::u16string units;
  units.reserve(text.size());
  while (!text.empty()) {
    const char32_t c = TakeCharacter(&text);
    if (c < 0x10000) {
      units.push_back(static_cast<char16_t>(c));
    } else {
      // For U+1F600, 0xF600 >> 10 is 0x3D, so the pair is D83D DE00.
      units.push_back(0xD800 | (c - 0x10000) >> 10);
      units.push_back(0xDC00 | (c & 0x3FF));
    }
  }
  return units;
}

jstring NewJavaString(JNIEnv* env, std::string_view text) {
  if (env->ExceptionCheck()) return nullptr;
  const std::u16string units = DecodeForJava(text);
  return env->NewString(reinterpret_cast<const jchar*>(units.data()), units.size());
}

jbyteArray NewJavaBytes(JNIEnv* env, const google::protobuf::MessageLite& message) {
  return NewJavaBytes(env, StringRef(message.SerializePartialAsString()));
}

bool ParseJavaBytes(JNIEnv* env, jbyteArray bytes, google::protobuf::MessageLite* message) {
  const JavaBytes elements(env, bytes);
  // Parsing partially and checking afterwards keeps protobuf from logging an error when a required
  // field is missing.
  return elements && message->ParsePartialFromArray(elements.data(), elements.size()) &&
         message->IsInitialized();
}

jbyteArray NewJavaBytes(JNIEnv* env, StringRef bytes) {
  jbyteArray array = env->ExceptionCheck() ? nullptr : env->NewByteArray(bytes.size_);
  if (array) {
    env->SetByteArrayRegion(array, 0, bytes.size_, reinterpret_cast<const jbyte*>(bytes.data_));
  }
  return array;
}

jintArray NewJavaInts(JNIEnv* env, std::span<const jint> ints) {
  jintArray array = env->ExceptionCheck() ? nullptr : env->NewIntArray(ints.size());
  if (array) env->SetIntArrayRegion(array, 0, ints.size(), ints.data());
  return array;
}

bool ClearJavaException(JNIEnv* env) {
  if (!env->ExceptionCheck()) return false;
  env->ExceptionClear();
  return true;
}

void ThrowJava(JNIEnv* env, const char* className, const char* text) {
  // The first exception wins, and FindClass mustn't be called while one is pending.
  if (env->ExceptionCheck()) return;
  if (jclass type = env->FindClass(className)) env->ThrowNew(type, text);
}

}  // namespace vorl::fs
