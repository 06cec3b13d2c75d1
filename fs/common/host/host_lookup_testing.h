#pragma once

#include <dlfcn.h>
#include <netdb.h>

#include <functional>
#include <map>
#include <mutex>
#include <sstream>
#include <string>

// Replaces the function that looks up hosts' addresses, so that a test can set them. Only one
// source file of a test program may include this.
namespace vorl::fs {

// The addresses of all hosts whose names end with ".test". Only those that a test has set exist.
class TestNames {
 public:
  // `address` may hold several addresses, separated by spaces. If it is empty, the name no longer
  // exists.
  static void Set(const std::string& name, const std::string& address) {
    std::lock_guard<std::mutex> hold(mtx_);
    addresses_[name] = address;
  }
  static inline std::function<void()> whileAsked;  // called whenever such a name is looked up
  static std::string Get(const std::string& name) {
    std::lock_guard<std::mutex> hold(mtx_);
    return addresses_[name];
  }

 private:
  static inline std::mutex mtx_;
  static inline std::map<std::string, std::string> addresses_;  // guarded by mtx_
};

}  // namespace vorl::fs

extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
  static const auto real =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  std::string host = name ? name : "";
  if (!host.ends_with(".test")) return real(name, service, hints, found);
  if (vorl::fs::TestNames::whileAsked) vorl::fs::TestNames::whileAsked();
  host = vorl::fs::TestNames::Get(host);
  *found = nullptr;
  std::istringstream addresses(host);
  for (std::string address; addresses >> address; found = &(*found)->ai_next) {
    if (const int err = real(address.c_str(), service, hints, found)) return err;
  }
  return host.empty() ? EAI_AGAIN : 0;
}
