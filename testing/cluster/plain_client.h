#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <stdexcept>
#include <string>
#include <system_error>
#include <utility>

#include "testing/cluster/wire.h"

namespace vorl::fs::standin {

// A client that uses no code of the library, so that tests can check the nodes themselves.
class PlainClient {
 public:
  explicit PlainClient(int port, const char* ip = "127.0.0.1") : PlainClient(port, ip, nullptr) {}
  virtual ~PlainClient() = default;

  // `bulk` follows the request, and the reply's bulk data goes to `replyBulk`.
  // Throws std::runtime_error if the node doesn't answer, or refuses.
  template <class Reply, class Request>
  Reply Call(int program, int procedure, const Request& request, std::string bulk = {},
             std::string* replyBulk = nullptr) {
    Frame frame;
    frame.header.set_version(1);
    frame.header.set_epoch(1);
    frame.header.set_program_proc(program << 16 | procedure);
    frame.header.set_sequence(++calls_);
    frame.header.set_callid(calls_);
    frame.header.set_request(true);
    frame.header.set_connid(1);
    frame.message = request.SerializeAsString();
    frame.bulk = std::move(bulk);
    Exchange(&frame);
    if (replyBulk) *replyBulk = std::move(frame.bulk);
    Reply reply;
    if (!reply.ParseFromString(frame.message)) {
      throw std::runtime_error("not a " + reply.GetTypeName());
    }
    return reply;
  }

 protected:
  PlainClient(int port, const char* ip, KeyFinder findKeys)
      : wire_(Connect(port, ip), std::move(findKeys)) {}

  // Sends the request in `frame` and replaces it with the reply.
  virtual void Exchange(Frame* frame) {
    wire_.Write(*frame);
    if (!wire_.ReadReply(frame)) throw std::runtime_error("no answer " + wire_.complaint());
    if (frame->header.program_proc() >> 16 == 1) throw std::runtime_error("refused");
  }

 private:
  static int Connect(int port, const char* ip) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, ip, &address.sin_addr);
    const int sock = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const timeval patience = {10, 0};
    setsockopt(sock, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (connect(sock, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
      return sock;
    }
    const int error = errno;
    close(sock);
    throw std::system_error(error, std::generic_category(), ip);
  }

  Wire wire_;
  int calls_ = 0;
};

}  // namespace vorl::fs::standin
