// A cancelled thread ends in its next call of the library. But functions that end something, such
// as a close, run to their end first.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <regex>
#include <set>
#include <string>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

using Function = long(long, long, long, long, long, long, long, long);

// Calls the function with zeros as its arguments, which it refuses.
__attribute__((no_sanitize("undefined"))) void* CallCancelled(void* function) {
  pthread_cancel(pthread_self());
  reinterpret_cast<Function*>(function)(0, 0, 0, 0, 0, 0, 0, 0);
  return nullptr;
}

bool GetsThrough(void* function) {
  pthread_t thread;
  pthread_create(&thread, nullptr, CallCancelled, function);
  void* result;
  pthread_join(thread, &result);
  return result != PTHREAD_CANCELED;
}

// A header of the library. The texts are regular expressions for the names of its functions.
struct Header {
  const char* name;
  const char* functions;
  const char* thatEndSomething;
  // Functions that never wait, or that refuse the zeros before they would wait.
  const char* thatWaitForNothing;
  // The number of all other functions. If you add a function, check that it belongs to the right
  // group, and change this.
  int numOthers;
};
const Header kHeaders[] = {
    {"hdfs.h", R"(\bh(dfs|adoop)\w+(?=\())", "Close|Disconnect|Flush|Free",
     "BuilderConnect|BuilderSet(User|Kerb)|BytesRead|Copy|DirectRead|IsOpen|Move|NewBuilder|"
     "RzBufferGet|SetReplication|Truncate",
     49},
    {"tables.h", R"(\b(hb|vdb)_\w+(?=\(|, \d\)))", "_flush|_destroy|_destory",
     "b_(get|put|delete|increment|append|mutation)_(?!send)|log_[gs]et_level|format_log", 169},
    {"streams.h", R"(\bstreams_\w+(?=\())", "_flush|_destroy",
     "^streams_(?!producer_|consumer_)|_record_", 28},
};

TEST(CancelledCalls, EndTheThreadUnlessTheyEndSomething) {
  void* const library = dlopen("libvorlclient.so", RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  for (const Header& header : kHeaders) {
    std::string text;
    ASSERT_EQ(ReadTextFile(std::string(HEADERS) + header.name, &text), 0);
    const std::regex functions(header.functions), ending(header.thatEndSomething),
        waitless(header.thatWaitForNothing);
    std::set<std::string> names;
    for (std::sregex_iterator name(text.begin(), text.end(), functions), end; name != end; ++name) {
      names.insert(name->str());
    }
    int numOthers = 0;
    for (const std::string& name : names) {
      void* const function = dlsym(library, name.c_str());
      if (!function) continue;  // the function is only for C++
      const bool getsThrough = regex_search(name, ending) || regex_search(name, waitless);
      EXPECT_EQ(GetsThrough(function), getsThrough) << name;
      numOthers += !getsThrough;
    }
    EXPECT_EQ(numOthers, header.numOthers) << header.name;
  }
}

}  // namespace
}  // namespace vorl::fs
