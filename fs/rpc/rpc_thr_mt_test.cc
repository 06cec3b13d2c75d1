/*
 * Stresses blocking calls from 16 threads on bindings to one node while faults, late replies and
 * closed connections hit them, then checks that a thread cancelled during a call still gets its
 * result. The call's number travels as the inode number, comes back as the status and also picks
 * the fill letter of the bulk data, which the node echoes. Call compares both, so a reply that
 * reached the wrong caller shows as -1. RpcBinding::timeoutSeconds_ is shared by the whole process
 * and is changed only while the threads aren't running.
 */
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpc_thr.h"
#include "testing/cluster/node.h"

namespace vorl::fs {
namespace {

// Room of the send buffer in Call, 204800 bytes. No dataLen may exceed it: the test's largest are
// 204799 and 49 * 4096 = 200704.
constexpr size_t MaxData = 50 * 4096;
constexpr uint32_t kIps[] = {0x7f000001, 0x7f000002, 0x7f000003};

// Answers each call with its number and its bulk data.
void Serve(standin::Node* node) {
  node->Handle<GetattrRequest, GetattrResponse>(
      FileServerProgramId, GetattrProc,
      [](const GetattrRequest& request, GetattrResponse* reply, standin::Call& call) {
        reply->set_status(request.node().cinum());
        call.bulkOut = call.bulkIn;
      });
}

// Answers 0 for the right reply, the call's code if it failed, and -1 for the reply to another
// call.
int Call(RpcBinding* binding, int number, size_t dataLen) {
  GetattrRequest request;
  request.mutable_node()->set_cid(1);
  request.mutable_node()->set_cinum(number);
  request.mutable_node()->set_uniq(1);
  GetattrResponse reply;
  // Whole pages are sent without copying them, unlike the rest.
  alignas(4096) thread_local char out[MaxData];
  // Neighbouring numbers get different letters, 26 gives 'a' and 27 gives 'b', so data mixed up
  // between calls is noticed.
  memset(out, 'a' + number % 26, dataLen);
  std::string in(dataLen, ' ');
  const iovec from = {out, dataLen}, to = {in.data(), dataLen};
  const int err = RpcThr::SendRequest(binding, FileServerProgramId, GetattrProc, &request, &reply,
                                      {.data = {&from, 1}, .replyData = {&to, 1}});
  if (err) return err;
  return reply.status() == number && in == std::string(out, dataLen) ? 0 : -1;
}

TEST(RpcThrMt, EveryCallEndsOnceWithItsOwnReply) {
  constexpr int Threads = 16, Calls = 300;
  ASSERT_GE(RpcThr::Initialize(), 0);
  RpcBinding::timeoutSeconds_ = 2;
  standin::Node node({.addresses = {"127.0.0.1", "127.0.0.2", "127.0.0.3"}});
  Serve(&node);

  std::atomic<int> good{0}, failed{0};
  const auto run = [&](int thread) {
    std::minstd_rand random(thread);
    const standin::Fault kFaults[] = {
        {.delayMillis = 10}, {.drop = true}, {.hangUp = true}, {.loseReply = true, .hangUp = true}};
    for (int i = 0; i < Calls; ++i) {
      // The binding learns its addresses while it is in use.
      RpcBinding* binding = RpcBinding::GetBindingTo(1 + random() % 3, kIps, node.port());
      if (random() % 50 == 0) {
        node.Inject(FileServerProgramId, GetattrProc, kFaults[random() % std::size(kFaults)]);
      }
      // Longer than the time-out of 2 seconds, so a call that meets it gives up before its reply
      // comes.
      if (random() % 1000 == 0) {
        node.Inject(FileServerProgramId, GetattrProc, {.delayMillis = 2100});
      }
      if (random() % 200 == 0) RpcThr::CloseBinding(binding);
      // Half of the entries are below 100 bytes; the last one is a whole number of pages, 0 among
      // them.
      const size_t kSizes[] = {random() % 100, random() % 100, random() % MaxData,
                               random() % 50 * 4096};
      const size_t dataLen = kSizes[random() % std::size(kSizes)];
      // No two calls share a number: thread 2 with i = 5 gives 605, and thread 3 starts at 900.
      const int err = Call(binding, thread * Calls + i, dataLen);
      ++(err ? failed : good);
      // A -1 from Call, the mark of a wrong reply, fails here as well.
      EXPECT_TRUE(err == 0 || err == ECONNRESET || err == ETIMEDOUT) << err;
    }
  };
  std::vector<std::thread> threads;
  for (int t = 0; t < Threads; ++t) threads.emplace_back(run, t);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(good + failed, Threads * Calls);
  EXPECT_GT(good, failed);

  node.Heal();
  RpcBinding::timeoutSeconds_ = 20;
  EXPECT_EQ(Call(RpcBinding::GetBindingTo(3, kIps, node.port()), 1, 1000), 0);
}

TEST(RpcThrMt, ACancelledThreadEndsOnlyAfterItsCall) {
  ASSERT_GE(RpcThr::Initialize(), 0);
  standin::Node node;
  Serve(&node);
  // Static because pthread_create takes a plain function pointer, to which a lambda with captures
  // doesn't convert.
  static int result;
  result = -1;
  const auto call = [](void* binding) -> void* {
    // The request stays pending until the thread reaches a cancellation point with cancellation
    // enabled. If that happened inside the call, `result` would keep its -1.
    pthread_cancel(pthread_self());
    result = Call(static_cast<RpcBinding*>(binding), 1, 1000);
    return nullptr;
  };
  pthread_t thread;
  RpcBinding* const binding = RpcBinding::GetBindingTo(1, kIps, node.port());
  ASSERT_EQ(pthread_create(&thread, nullptr, call, binding), 0);
  pthread_join(thread, nullptr);
  EXPECT_EQ(result, 0);
}

}  // namespace
}  // namespace vorl::fs
