#pragma once

#include <functional>

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"

namespace vorl::fs {

// Runs `test` in a process of its own, so that the library starts there with these settings and has
// thread pools of its own.
inline void WithSettings(const char* settings, const std::function<void(TableServers&)>& test) {
  InNewProcess([&] {
    TableServers servers;
    const TestInstallRoot& root = World::Get().safe.installRoot();
    root.Write("conf/dbclient.conf", settings);
    test(servers);
  });
}

// The callback for operations on replicas. The test passes its Inbox as their `extra`.
inline void OnPaths(int32_t err, hb_admin_t, const char*, const char*, void* inbox) {
  static_cast<Inbox*>(inbox)->Add({err});
}

}  // namespace vorl::fs
