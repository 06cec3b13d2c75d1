#include "fs/common/host/protobuf_origin.h"

#include <dlfcn.h>
#include <google/protobuf/message_lite.h>
#include <google/protobuf/stubs/common.h>
#include <google/protobuf/stubs/logging.h>

#include <cerrno>
#include <cstring>
#include <exception>

#include "fs/common/host/log_line.h"

namespace vorl::fs {
namespace {

// Answers which program or library contains the function, as this library calls it. A pointer to a
// member function that isn't virtual begins with the function's address.
template <class Function>
Dl_info HomeOf(Function function) {
  void* address;
  memcpy(&address, &function, sizeof address);
  Dl_info home = {};
  dladdr(address, &home);
  return home;
}

int Check() {
  using namespace google::protobuf;
  constexpr int Release = GOOGLE_PROTOBUF_VERSION;
  // Each release has this function, so it tells where most functions come from.
  const Dl_info first = HomeOf(&MessageLite::ParsePartialFromArray);
  // VerifyVersion of release 22 or later would end the process, so it must not be called. Release
  // 22 has removed SetLogHandler, and release 26 has changed the parameters of VerifyVersion. If
  // the host brings such a release, a function that it lacks comes from this library's own
  // protobuf.
  if (first.dli_fbase == HomeOf(&internal::VerifyVersion).dli_fbase &&
      first.dli_fbase == HomeOf(&SetLogHandler).dli_fbase) {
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
