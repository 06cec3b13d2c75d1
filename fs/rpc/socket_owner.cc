#include "fs/rpc/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstddef>

#include "fs/common/host/standard_streams.h"

namespace vorl::fs {
namespace {

// The uid that a user namespace shows for all users who aren't in it.
constexpr uint32_t Outsider = 65534;

struct Question {
  nlmsghdr head;
  inet_diag_req_v2 socket;
};

struct Answer {
  nlmsghdr head;
  inet_diag_msg socket;
  char attributes[512];  // the kernel may send these unasked
};

// False unless the kernel answers with a socket.
bool Ask(const Question& question, Answer* answer) {
  const int kernel =
      KeepOffStandard(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
  if (kernel < 0) return false;
  sockaddr_nl address = {};
  address.nl_family = AF_NETLINK;
  // A connected socket receives from the kernel only. The answer is there once the question has
  // been sent.
  const bool isAnswered =
      connect(kernel, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
      send(kernel, &question, sizeof question, 0) == sizeof question &&
      recv(kernel, answer, sizeof *answer, MSG_DONTWAIT) >=
          static_cast<ssize_t>(offsetof(Answer, attributes)) &&
      answer->head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
  close(kernel);
  return isAnswered;
}

}  // namespace

std::optional<uint32_t> OwnerOfSocket(const sockaddr_in& socket, const sockaddr_in& other) {
  Question question = {};
  question.head.nlmsg_len = sizeof question;
  question.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
  question.head.nlmsg_flags = NLM_F_REQUEST;
  question.socket.sdiag_family = AF_INET;  // also finds an IPv6 socket that speaks IPv4
  question.socket.sdiag_protocol = IPPROTO_TCP;
  question.socket.idiag_states = 1 << TCP_ESTABLISHED;
  inet_diag_sockid& id = question.socket.id;
  id.idiag_sport = socket.sin_port;
  id.idiag_dport = other.sin_port;
  id.idiag_src[0] = socket.sin_addr.s_addr;
  id.idiag_dst[0] = other.sin_addr.s_addr;
  id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
  Answer answer = {};
  if (!Ask(question, &answer)) return {};
  // If there is no such connection, the kernel answers with the socket that listens at the port. A
  // socket that has been closed is shown as root's, though its bytes may still arrive.
  const inet_diag_msg& found = answer.socket;
  if (found.idiag_state != TCP_ESTABLISHED || found.idiag_inode == 0) return {};
  if (found.idiag_uid == Outsider) return {};
  return found.idiag_uid;
}

}  // namespace vorl::fs
