#include "fs/common/host/protobuf_origin.h"

#include <dlfcn.h>
#include <google/protobuf/stubs/common.h>
#include <google/protobuf/stubs/logging.h>

#include <cerrno>
#include <exception>

#include "fs/common/host/log_line.h"

namespace vorl::fs {
namespace {

// Answers which program or library contains the function, as this library calls it.
template <class Function>
Dl_info HomeOf(Function* function) {
  Dl_info home = {};
  dladdr(reinterpret_cast<void*>(function), &home);
  return home;
}

int Check() {
  using namespace google::protobuf;
  constexpr int Release = GOOGLE_PROTOBUF_VERSION;
  const Dl_info first = HomeOf(internal::VerifyVersion);
  // VerifyVersion of release 22 or later would end the process, so it must not be called. Those
  // releases have no SetLogHandler, so the two functions then come from different libraries.
  if (first.dli_fbase == HomeOf(SetLogHandler).dli_fbase) {
    try {
      internal::VerifyVersion(Release, GOOGLE_PROTOBUF_MIN_LIBRARY_VERSION, "libvorlclient.so");
      return 0;
    } catch (const std::exception&) {
    }
  }
  LogLine(
      "libvorlclient.so needs the functions of protobuf %d.%d.%d, but those of another release "
      "come first, in %s. Use a libvorlclient.so that was built with VORL_PROTOBUF_SOURCE.\n",
      Release / 1'000'000, Release / 1000 % 1000, Release % 1000, first.dli_fname);
  return ELIBACC;
}

}  // namespace

int CheckProtobufOrigin() {
  static const int result = Check();
  return result;
}

}  // namespace vorl::fs
