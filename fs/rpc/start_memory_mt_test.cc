// The start of the RPC layer in a process that is short of memory.

#include <netinet/in.h>
#include <unistd.h>

#include "fs/common/scarce_memory_testing.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/own_process_testing.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

TEST(StartMemory, WhatFailsLeavesNothingAndCanBeTriedAgain) {
  InOwnProcess([] {
    // dup takes the lowest free number, so the same answer before and after means that no
    // descriptor below it was left open or closed.
    const auto nextDescriptor = [] {
      const int fd = dup(STDOUT_FILENO);
      close(fd);
      return fd;
    };
    const int next = nextDescriptor();
    IN_SCARCITY([&] {
      const int port = RpcThr::Initialize();
      // A failed start must have closed all it opened, while one that succeeds keeps descriptors.
      EXPECT_EQ(nextDescriptor() == next, port < 0);
      return port < 0 ? -port : 0;
    }());

    standin::Node node;
    node.HandleBytes(TestProgramId, 1, [](standin::Call&) {});
    const uint32_t ip = INADDR_LOOPBACK;
    // A real request shows that the start which succeeded after the failed ones left a working
    // layer.
    RpcBinding* const binding = RpcBinding::GetBindingTo(1, &ip, node.port());
    EXPECT_EQ(RpcThr::SendRequest(binding, TestProgramId, 1, nullptr, nullptr), 0);
  });
}

}  // namespace
}  // namespace vorl::fs
