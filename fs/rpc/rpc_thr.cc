#include "fs/rpc/rpc_thr.h"

#include <semaphore.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "fs/common/assert.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/host/protobuf_origin.h"
#include "fs/rpc/call.h"
#include "fs/rpc/call_context.h"
#include "fs/rpc/host_addresses.h"
#include "fs/rpc/server.h"
#include "fs/server/common/slab.h"

namespace vorl::fs {
namespace {

// A blocking operation and the thread that waits for it.
//
// The RPC thread touches it no more once Wakeup has let the caller return.
class RpcThrWorkArea {
 public:
  static RpcThrWorkArea* AllocateWorkArea() {
    std::lock_guard<std::mutex> hold(availM_);
    return availWA_.Allocate();
  }

  static void FreeWorkArea(RpcThrWorkArea* wa) {
    wa->rpcWA.frame.FreeMem();
    wa->rpcWA.reply.FreeMem();
    std::lock_guard<std::mutex> hold(availM_);
    availWA_.Free(wa);
  }

  // Runs `start` on the RPC thread and waits until that thread calls Wakeup.
  int ScheduleOnServerThreadAndWait(CallbackFunc start) {
    // The RPC thread gets pointers into this stack, so this thread mustn't be cancelled before the
    // RPC thread is done. It could be: waking the RPC thread is a write, where a thread can be
    // cancelled.
    const NoCancellation untilItIsDone;
    GlobalDispatch::ExecuteAt(CpuQ_Rpc, start, this, 0, 0, &globalWA_);
    return Wait();
  }

  // Only waits until the RPC thread calls Wakeup. Use this if you have handed this record to the
  // RPC thread yourself; your thread must not be cancelled from then on.
  int Wait() {
    VORL_ASSERT(MyCpuQid() != CpuQ_Rpc);  // it would wait for itself
    while (sem_wait(&done_) != 0) {
    }
    return err_;
  }

  void Wakeup(int err) {
    err_ = err;
    sem_post(&done_);
  }

  RpcBinding* binding = nullptr;
  uint64_t maxMillis = 0;  // a shorter time-out for this call; 0: the usual one
  RpcWorkArea rpcWA;

 private:
  friend class Slab<RpcThrWorkArea>;
  static std::mutex availM_;
  static Slab<RpcThrWorkArea> availWA_;  // guarded by availM_

  RpcThrWorkArea* next = nullptr;
  GlobalDispatchWA globalWA_;
  sem_t done_ = {};
  int err_ = 0;
};

std::mutex RpcThrWorkArea::availM_;
Slab<RpcThrWorkArea> RpcThrWorkArea::availWA_;

struct FreeWorkArea {
  void operator()(RpcThrWorkArea* wa) const { RpcThrWorkArea::FreeWorkArea(wa); }
};
using WorkArea = std::unique_ptr<RpcThrWorkArea, FreeWorkArea>;

void ReplyReady(void* arg, int err) {
  static_cast<RpcThrWorkArea*>(arg)->Wakeup(err);
}

void StartRpc(void* arg, int) {
  auto* wa = static_cast<RpcThrWorkArea*>(arg);
  const int connectMillis = RpcBinding::connectTimeoutMillis_;
  const bool mustConnect = wa->binding->connectState() != RpcBinding::Connected;
  uint64_t millis = mustConnect && connectMillis > 0 ? connectMillis : RpcBinding::TimeoutMillis();
  if (wa->maxMillis > 0) millis = std::min(millis, wa->maxMillis);
  wa->rpcWA.timeoutMillis_ = millis;
  wa->binding->NewCall(&wa->rpcWA);
}

void StartCloseBinding(void* arg, int) {
  auto* wa = static_cast<RpcThrWorkArea*>(arg);
  wa->binding->CloseAllConnections(ECONNRESET);
  wa->Wakeup(0);
}

WorkArea NewOperation(RpcBinding* binding, uint64_t maxMillis = 0) {
  WorkArea wa(RpcThrWorkArea::AllocateWorkArea());
  wa->binding = binding;
  wa->maxMillis = maxMillis;
  return wa;
}

int Call(RpcThrWorkArea* wa, uint16_t program, uint16_t procedure, bool asksForPatience = false) {
  if (!RpcServer::Get()) return ENOTCONN;
  wa->rpcWA.programId = program;
  wa->rpcWA.procedureId = procedure;
  wa->rpcWA.asksForPatience_ = asksForPatience;
  wa->rpcWA.doneCB_ = ReplyReady;
  wa->rpcWA.cbarg_ = wa;
  wa->binding->LookForNewTicket();
  return wa->ScheduleOnServerThreadAndWait(StartRpc);
}

// Requests that wait for a thread to fetch them.
struct NewCalls {
  std::mutex mtx;
  std::condition_variable arrived;
  std::deque<RpcCallContext*> calls;  // guarded by mtx

  // Never destroyed: threads may wait in it when the process ends.
  static NewCalls& Get() {
    static auto* newCalls = new NewCalls;
    return *newCalls;
  }
};

class FetchedProgram : public RpcProgram {
 public:
  using RpcProgram::RpcProgram;

  void RequestArrived(RpcCallContext* ctx) override {
    NewCalls& newCalls = NewCalls::Get();
    std::lock_guard<std::mutex> hold(newCalls.mtx);
    newCalls.calls.push_back(ctx);
    newCalls.arrived.notify_one();
  }
};

}  // namespace

int RpcThr::Initialize(const Options& options) {
  int port = options.port;
  const int err = CodeOf([&] {
    if (const int err = CheckProtobufOrigin()) return err;
    static std::mutex mtx;
    std::lock_guard<std::mutex> hold(mtx);
    if (RpcServer::Get()) return 0;
    for (uint16_t programId : options.programIds) ExportProgram(programId);
    port = RpcServer::Start(port, options.clusterName, options.disableVmSplice);
    return 0;
  });
  return err ? -err : port;
}

int RpcThr::SendRequest(RpcBinding* binding, uint16_t program, uint16_t procedure,
                        const google::protobuf::MessageLite* request,
                        google::protobuf::MessageLite* reply, const RpcCallOptions& options) {
  if (options.replyDataLen) *options.replyDataLen = 0;
  if (options.hasLeft) *options.hasLeft = false;
  const WorkArea wa = NewOperation(binding, options.maxMillis);
  if (const int err =
          wa->rpcWA.frame.SetMessage(request, options.data.size(), options.data.data())) {
    return err;
  }
  wa->rpcWA.reply.Expect(reply, options.replyData.size(), options.replyData.data(), options.setup,
                         options.setupArg);
  const int err = Call(wa.get(), program, procedure, options.asksForPatience);
  if (options.hasLeft) *options.hasLeft = wa->rpcWA.callEpoch != 0;
  if (err) return err;
  if (const int err = wa->rpcWA.reply.Parse()) return err;
  if (options.replyDataLen) *options.replyDataLen = wa->rpcWA.reply.dataLen();
  return 0;
}

int RpcThr::SendRawRequest(RpcBinding* binding, uint16_t program, uint16_t procedure,
                           const void* request, uint32_t requestLen, JavaEnvAllocCallback take,
                           void* takeArg) {
  const WorkArea wa = NewOperation(binding);
  const iovec message = {const_cast<void*>(request), requestLen};
  if (const int err = wa->rpcWA.frame.SetMessage(nullptr, 1, &message)) return err;
  wa->rpcWA.reply.Expect(nullptr);
  const int err = Call(wa.get(), program, procedure);
  if (err == 0) take(wa->rpcWA.reply.msgLen(), wa->rpcWA.reply.msg(), takeArg);
  return err;
}

void RpcThr::ExportProgram(uint16_t programId) {
  RpcProgram::Export(new FetchedProgram(programId), CpuQ_Rpc);
}

RpcCallContext* RpcThr::FetchNewCall() {
  NewCalls& newCalls = NewCalls::Get();
  std::unique_lock<std::mutex> hold(newCalls.mtx);
  newCalls.arrived.wait(hold, [&] { return !newCalls.calls.empty(); });
  RpcCallContext* ctx = newCalls.calls.front();
  newCalls.calls.pop_front();
  return ctx;
}

int RpcThr::GetData(RpcCallContext* ctx, int iovlen, const iovec* iov) {
  const WorkArea wa = NewOperation(ctx->binding);
  const NoCancellation untilItIsDone;
  ctx->GetData(iovlen, iov, ReplyReady, wa.get(), 0);
  return wa->Wait();
}

int RpcThr::SendReply(RpcCallContext* ctx, const google::protobuf::MessageLite* reply, int iovlen,
                      const iovec* iov) {
  const WorkArea wa = NewOperation(ctx->binding);
  const NoCancellation untilItIsDone;
  ctx->SendReply(reply, iovlen, iov, ReplyReady, wa.get(), 0);
  return wa->Wait();
}

void RpcThr::RejectCall(RpcCallContext* ctx) {
  ctx->RejectCall(UnknownProcedure, 0);
}

void RpcThr::CloseBinding(RpcBinding* binding) {
  if (RpcServer::Get()) NewOperation(binding)->ScheduleOnServerThreadAndWait(StartCloseBinding);
}

int RpcThr::GetLocalIpAddresses(uint32_t* ips, int max) {
  const std::vector<uint32_t>& local = HostAddresses::Get().local;
  const int count = std::min<int>(max, local.size());
  std::copy_n(local.begin(), count, ips);
  return count;
}

}  // namespace vorl::fs
