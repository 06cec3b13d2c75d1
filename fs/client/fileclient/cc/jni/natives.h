#pragma once

#include <jni.h>

// The head of a native method's definition; its parameters follow.
#define VORL_CLIENT(Result, Name) \
  extern "C" JNIEXPORT Result JNICALL Java_com_vorl_fs_jni_VorlClient_##Name
