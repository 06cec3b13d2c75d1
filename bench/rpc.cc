/*
 * Times the library's remote calls on one host beside the same thread hand-overs over plain
 * sockets, beside gRPC, and beside bare readv and writev of 1 MiB. BareServer answers both the
 * library and the plain clients, so those rows compare the clients alone; gRPC brings its own
 * server. The plain clients send frames built by the library's own framing code. The accepting
 * thread and BareRoad's thread are detached and never told to stop, so the objects they use must
 * live until main leaves through _exit.
 */
#include <grpcpp/grpcpp.h>
#include <grpcpp/impl/codegen/client_unary_call.h>
#include <grpcpp/impl/codegen/method_handler.h>
#include <grpcpp/impl/codegen/proto_utils.h>
#include <grpcpp/impl/codegen/rpc_service_method.h>
#include <grpcpp/impl/codegen/service_type.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>
#include <vector>

#include "bench/table.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/frame.h"
#include "fs/rpc/rpc_thr.h"

using namespace vorl::fs;

namespace {

constexpr uint32_t Localhost = 0x7f000001;
constexpr size_t Bulk = 1 << 20;
constexpr int UnderWay = 4;  // calls with bulk data at a time

// The procedures that the benchmark calls.
enum Procedure { Null = 1, BulkReply = 2, BulkRequest = 3 };

// perror prints errno, so nothing that might change it may come between the failing call and this.
void Must(bool done) {
  if (done) return;
  perror("bench rpc");
  exit(1);
}

sockaddr_in Address(int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(Localhost);
  return address;
}

int Connect(int port) {
  const int sock = socket(AF_INET, SOCK_STREAM, 0);
  const sockaddr_in address = Address(port);
  Must(connect(sock, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0);
  const int on = 1;
  // Without this, Nagle's algorithm could hold back small writes until an acknowledgement comes,
  // and the times would show that wait.
  setsockopt(sock, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return sock;
}

// Reads or writes all of the vectors over a blocking socket.
void Whole(ssize_t (*move)(int, const iovec*, int), int sock, std::vector<iovec> iov) {
  // A partial move alters the vectors, so they are taken by value. With entries of 30 and 100
  // bytes and 50 bytes moved, the first is passed over and the second goes on from byte 20 with 80
  // left. The loop ends early on an error, at the end of the stream, or if there is nothing to
  // move.
  for (iovec* at = iov.data(); at != iov.data() + iov.size();) {
    ssize_t moved = move(sock, at, iov.data() + iov.size() - at);
    if (moved <= 0) return;
    for (; at != iov.data() + iov.size() && moved >= static_cast<ssize_t>(at->iov_len); ++at) {
      moved -= at->iov_len;
    }
    if (moved > 0) {
      at->iov_base = static_cast<char*>(at->iov_base) + moved;
      at->iov_len -= moved;
    }
  }
}

// As little of a server as can answer: a thread for each connection, which
// reads what has come and answers it in one write.
class BareServer {
 public:
  BareServer() : sock_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = Address(0);
    socklen_t size = sizeof address;
    Must(bind(sock_, reinterpret_cast<sockaddr*>(&address), size) == 0);
    // Port 0 let the kernel choose, so the port is asked for here. The socket listens before the
    // constructor returns, so clients may connect at once.
    getsockname(sock_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    listen(sock_, 100);
    std::thread([this] {
      for (;;) {
        const int sock = accept(sock_, nullptr, nullptr);
        const int on = 1;
        setsockopt(sock, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::thread([sock] { Serve(sock); }).detach();
      }
    }).detach();
  }
  int port() const { return port_; }

 private:
  static void Serve(int sock) {
    // A frame's prefix, header and message must fit into these 64 KiB together; bulk data needn't.
    std::vector<uint8_t> in(64 << 10);
    std::vector<char> bulk(Bulk);
    std::string out;
    size_t begin = 0, end = 0;
    for (;;) {
      FramePrefix prefix;
      const size_t here = end - begin;
      // Until a whole prefix is there, it stays as constructed, and the test of totalLen below
      // relies on that to read more.
      if (here >= PlainPrefixLen) prefix = FramePrefix::Read(false, &in[begin]);
      const size_t sections = PlainPrefixLen + prefix.hdrLen + prefix.msgLen;
      if (prefix.totalLen == 0 || here < sections) {
        // The gathered answers go out before the read can block, or a client that waits for them
        // would send nothing more. Requests that came together are thus answered in one write.
        if (!out.empty()) Whole(writev, sock, {{out.data(), out.size()}});
        out.clear();
        memmove(in.data(), &in[begin], here);
        begin = 0;
        const ssize_t got = read(sock, &in[here], in.size() - here);
        if (got <= 0) break;
        end = here + got;
        continue;
      }
      RpcHeader hdr;
      hdr.ParseFromArray(&in[begin + PlainPrefixLen], prefix.hdrLen);
      begin += sections;
      if (const size_t data = prefix.BulkLen(false)) {
        // Part of the bulk data may have come along with the frame. If 65,436 bytes of 1 MiB are
        // already in the buffer, the other 983,140 are read from the socket. The data itself isn't
        // looked at.
        const size_t ahead = std::min(data, end - begin);
        begin += ahead;
        Whole(readv, sock, {{bulk.data(), data - ahead}});
      }
      const bool withBulk = (hdr.program_proc() & 0xffff) == BulkReply;
      Answer(hdr, withBulk ? bulk.size() : 0, &out);
      if (withBulk) {
        // Earlier answers may still be waiting in the string. They go out ahead of this one, which
        // keeps the replies in the order of the requests.
        Whole(writev, sock, {{out.data(), out.size()}, {bulk.data(), bulk.size()}});
        out.clear();
      }
    }
    close(sock);
  }

  static void Answer(const RpcHeader& request, size_t bulk, std::string* out) {
    static const char kStatus0[] = {8, 0};
    RpcHeader hdr;
    hdr.set_version(1);
    // The request's numbers come back unchanged, so that the client can match the reply with its
    // call.
    hdr.set_epoch(request.epoch());
    hdr.set_program_proc(request.program_proc());
    hdr.set_sequence(request.sequence());
    hdr.set_callid(request.callid());
    hdr.set_request(false);
    hdr.set_connid(request.connid());
    const std::string section = hdr.SerializeAsString();
    FramePrefix prefix;
    prefix.hdrLen = section.size();
    prefix.msgLen = sizeof kStatus0;
    // The length leaves out four bytes of the prefix but takes in the bulk data, which Serve sends
    // right after this.
    prefix.totalLen = PlainPrefixLen - 4 + prefix.hdrLen + prefix.msgLen + bulk;
    prefix.hdrXor = ComputeXor(reinterpret_cast<const uint8_t*>(section.data()), section.size());
    prefix.msgXor = 8;
    uint8_t bytes[PlainPrefixLen];
    prefix.Write(false, bytes);
    out->append(reinterpret_cast<char*>(bytes), sizeof bytes).append(section);
    out->append(kStatus0, sizeof kStatus0);
  }

  int sock_;
  int port_;
};

// A request as the library writes it.
std::string RequestFrame(Procedure procedure) {
  RpcHeader hdr;
  hdr.set_version(1);
  hdr.set_epoch(1);
  hdr.set_program_proc(FileServerProgramId << 16 | procedure);
  hdr.set_sequence(1);
  hdr.set_callid(1);
  hdr.set_request(true);
  hdr.set_connid(1);
  OutgoingFrame frame;
  GetattrRequest request;
  request.mutable_node();
  std::string data(procedure == BulkRequest ? Bulk : 0, 'd');
  const iovec none[] = {{data.data(), data.size()}, {nullptr, 0}};
  frame.SetMessage(&request, 2, none);
  frame.SetHeader(hdr);
  iovec iov[2];
  uint64_t bytes = 0;
  const int count = frame.Rest(iov, 2, &bytes);
  std::string all;
  // The pieces may point into locals, so they are copied into one string. A bulk request thus ends
  // with its 1 MiB of data, which BarePair cuts off again to send its own buffers instead.
  for (int i = 0; i < count; ++i) all.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
  return all;
}

// Makes calls with the same hand-overs as the library, and nothing else: an eventfd wakes an epoll
// thread, which does one write and one read, and a condition variable wakes the caller.
class BareRoad {
 public:
  explicit BareRoad(int port)
      : request_(RequestFrame(Null)), sock_(Connect(port)), wake_(eventfd(0, EFD_NONBLOCK)) {
    std::thread([this] { Run(); }).detach();
  }

  // This is for one caller at a time, since there is a single flag. The reply may come before the
  // lock is taken, yet no wake-up is lost: the flag is set under the mutex and tested before
  // waiting.
  void Call() {
    eventfd_write(wake_, 1);
    std::unique_lock<std::mutex> lock(mtx_);
    replied_.wait(lock, [this] { return ready_; });
    ready_ = false;
  }

 private:
  void Run() {
    const int epoll = epoll_create1(0);
    for (int fd : {sock_, wake_}) {
      epoll_event event = {};
      event.events = EPOLLIN;
      event.data.fd = fd;
      epoll_ctl(epoll, EPOLL_CTL_ADD, fd, &event);
    }
    char in[4096];
    epoll_event event;
    while (epoll_wait(epoll, &event, 1, -1) >= 0) {
      if (event.data.fd == wake_) {
        eventfd_t count;
        // Reading resets the eventfd. Otherwise epoll would report it again at once, and each
        // report would send another request.
        eventfd_read(wake_, &count);
        Must(write(sock_, request_.data(), request_.size()) > 0);
      } else {
        Must(read(sock_, in, sizeof in) > 0);
        std::lock_guard<std::mutex> hold(mtx_);
        ready_ = true;
        replied_.notify_one();
      }
    }
  }

  const std::string request_;
  const int sock_, wake_;
  std::mutex mtx_;
  std::condition_variable replied_;
  bool ready_ = false;
};

using Buffers = std::vector<std::vector<char>>;

// One thread that only moves the bytes. It has as many calls under way as the library's callers
// together, and uses as many buffers: a single one would stay in the processor's cache.
class BarePair {
 public:
  BarePair(int port, Buffers* bulk) : sock_(Connect(port)), bulk_(*bulk) {}

  void Calls(Procedure procedure, int count) {
    std::string request = RequestFrame(procedure);
    const size_t out = procedure == BulkRequest ? Bulk : 0, in = procedure == BulkReply ? Bulk : 0;
    // The first four rounds only send, the last four only receive, and those between do both. With
    // a count of 200 there are 204 rounds: round 4 sends call 4, then receives the reply to call
    // 0, whose buffer it shares.
    for (int i = 0; i < count + UnderWay; ++i) {
      char* const bulk = bulk_[i % UnderWay].data();
      if (i < count) Whole(writev, sock_, {{request.data(), request.size() - out}, {bulk, out}});
      if (i < UnderWay) continue;
      // The server's replies have a header of 20 bytes.
      char head[PlainPrefixLen + 20 + 2];
      // Replies follow one another in the stream, so exactly one must be read here; a wrong length
      // would shift those after it.
      Whole(readv, sock_, {{head, sizeof head}, {bulk, in}});
    }
  }

 private:
  const int sock_;
  Buffers& bulk_;
};

void Call(RpcBinding* server, Procedure procedure, std::vector<char>* bulk = nullptr) {
  thread_local GetattrRequest request;
  thread_local GetattrResponse reply;
  request.mutable_node();
  const iovec iov = {bulk ? bulk->data() : nullptr, bulk ? bulk->size() : 0};
  // These are numbers of vectors, 0 or 1, so a null call passes none although both spans point at
  // iov.
  const size_t out = procedure == BulkRequest, in = procedure == BulkReply;
  const int err = RpcThr::SendRequest(server, FileServerProgramId, procedure, &request, &reply,
                                      {.data = {&iov, out}, .replyData = {&iov, in}});
  if (err == 0 && reply.status() == 0) return;
  fprintf(stderr, "bench rpc: call failed with %d\n", err);
  exit(1);
}

// gRPC, by the means that its generated code uses.
constexpr char GrpcMethod[] = "/bench.Null/Call";

class GrpcService : public grpc::Service {
 public:
  GrpcService() {
    using Handler = grpc::internal::RpcMethodHandler<GrpcService, GetattrRequest, GetattrResponse,
                                                     google::protobuf::MessageLite,
                                                     google::protobuf::MessageLite>;
    const auto answer = [](GrpcService*, grpc::ServerContext*, const GetattrRequest*,
                           GetattrResponse* reply) {
      reply->set_status(0);
      return grpc::Status::OK;
    };
    // The service takes ownership of the method and its handler, so nothing here deletes them.
    AddMethod(new grpc::internal::RpcServiceMethod(
        GrpcMethod, grpc::internal::RpcMethod::NORMAL_RPC, new Handler(answer, this)));
  }
};

class Grpc {
 public:
  Grpc() {
    grpc::ServerBuilder builder;
    int port = 0;
    builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
    builder.RegisterService(&service_);
    server_ = builder.BuildAndStart();
    // The port is known only after BuildAndStart has bound it, so the channel comes last.
    channel_ = grpc::CreateChannel("127.0.0.1:" + std::to_string(port),
                                   grpc::InsecureChannelCredentials());
  }

  void Call() {
    thread_local GetattrRequest request;
    thread_local GetattrResponse reply;
    request.mutable_node();
    // A ClientContext serves for one call only, so unlike the messages it can't be kept for the
    // next.
    grpc::ClientContext context;
    const grpc::internal::RpcMethod method(GrpcMethod, grpc::internal::RpcMethod::NORMAL_RPC);
    const grpc::Status status = grpc::internal::BlockingUnaryCall<GetattrRequest, GetattrResponse,
                                                                  google::protobuf::MessageLite,
                                                                  google::protobuf::MessageLite>(
        channel_.get(), method, &context, request, &reply);
    if (status.ok()) return;
    fprintf(stderr, "bench rpc: gRPC failed: %s\n", status.error_message().c_str());
    exit(1);
  }

 private:
  GrpcService service_;
  std::unique_ptr<grpc::Server> server_;
  std::shared_ptr<grpc::Channel> channel_;
};

// Makes `calls` calls on each of `threads` threads.
void Together(int threads, int calls, const std::function<void(int thread)>& call) {
  std::vector<std::thread> callers;
  for (int i = 0; i < threads; ++i) {
    // The threads are joined before this function returns, so they may hold a reference to the
    // functor. Each passes its own number, by which the bulk rows choose a buffer that no other
    // thread uses.
    callers.emplace_back([=, &call] {
      for (int j = 0; j < calls; ++j) call(i);
    });
  }
  for (std::thread& caller : callers) caller.join();
}

}  // namespace

int main(int argc, char** argv) {
  vorl::bench::Table table(argc, argv, "remote calls on one host");
  // Starts the RPC layer as the file client does.
  if (RpcThr::Initialize({.disableVmSplice = true}) < 0) return 1;
  BareServer server;
  RpcBinding* binding = RpcBinding::GetBindingTo(1, &Localhost, server.port());

  BareRoad road(server.port());
  table.Row(
      "null calls, 1 thread | the same hand-overs", "k/s", 1e-3, [&] { Call(binding, Null); },
      [&] { road.Call(); });

  constexpr int Threads = 64;
  const int calls = table.instant() ? 1 : 200;
  Grpc grpc;
  // 64 threads with 200 calls each make 12,800 calls, or 12.8 for k/s. Both sides start their
  // threads anew in each round, so both bear that cost.
  table.Row(
      "null calls, 64 threads | gRPC", "k/s", Threads * calls / 1e3,
      [&] { Together(Threads, calls, [&](int) { Call(binding, Null); }); },
      [&] { Together(Threads, calls, [&](int) { grpc.Call(); }); });

  Buffers bulk(UnderWay, std::vector<char>(Bulk));
  BarePair pair(server.port(), &bulk);
  for (Procedure procedure : {BulkReply, BulkRequest}) {
    const int blocks = table.instant() ? 1 : 50;
    const auto call = [&](int thread) { Call(binding, procedure, &bulk[thread]); };
    table.Row(
        procedure == BulkReply ? "replies of 1 MiB | readv" : "requests of 1 MiB | writev", "GB/s",
        UnderWay * blocks * Bulk / 1e9, [&] { Together(UnderWay, blocks, call); },
        [&] { pair.Calls(procedure, UnderWay * blocks); });
  }
  // _exit doesn't flush stdio, so lines still in the buffer would be lost without this.
  fflush(stdout);
  _exit(0);  // gRPC's threads may still be at work
}
