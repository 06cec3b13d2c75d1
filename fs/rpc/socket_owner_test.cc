/*
 * Asks OwnerOfSocket about real TCP connections within this host and checks which user it names.
 * Pair makes such a connection, and its Owner asks from the accepting end who holds the connecting
 * one. Other cases leave a connection unaccepted or have only a listener, and there no user may be
 * named.
 */
#include "fs/rpc/socket_owner.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vorl::fs {
namespace {

sockaddr_in AddressOf(int sock, decltype(getsockname)* get = getsockname) {
  sockaddr_in address = {};
  socklen_t size = sizeof address;
  EXPECT_EQ(get(sock, reinterpret_cast<sockaddr*>(&address), &size), 0);
  return address;
}

// A connection within this host.
struct Pair {
  explicit Pair(int family = AF_INET) : peer(socket(family, SOCK_STREAM, 0)) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(listen(listener, 1), 0);
    const sockaddr_in to = AddressOf(listener);
    sockaddr_in6 mapped = {};
    mapped.sin6_family = AF_INET6;
    mapped.sin6_port = to.sin_port;
    EXPECT_EQ(inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped.sin6_addr), 1);
    const auto* address = family == AF_INET ? reinterpret_cast<const sockaddr*>(&to)
                                            : reinterpret_cast<const sockaddr*>(&mapped);
    EXPECT_EQ(connect(peer, address, family == AF_INET ? sizeof to : sizeof mapped), 0);
    mine = accept(listener, nullptr, nullptr);
    close(listener);
  }
  ~Pair() {
    close(peer);
    close(mine);
  }

  std::optional<uint32_t> Owner() const {
    // The peer's address goes first, so the question is about `peer`. Both addresses are IPv4 even
    // if `peer` is an IPv6 socket, since `mine` comes from an IPv4 listener.
    return OwnerOfSocket(AddressOf(mine, getpeername), AddressOf(mine));
  }

  int peer;
  int mine;
};

TEST(SocketOwner, IsWhoOpenedIt) {
  EXPECT_EQ(Pair().Owner(), getuid());
  EXPECT_EQ(Pair(AF_INET6).Owner(), getuid()) << "IPv4 through a socket of IPv6";
  if (getuid() != 0) GTEST_SKIP() << "only root can open sockets for others";
  // Linux gives a new socket the file system uid of the thread that creates it, so this need only
  // hold while the Pair is built.
  setfsuid(1234);
  const Pair other;
  setfsuid(65534);
  const Pair outsider;
  setfsuid(0);
  EXPECT_EQ(other.Owner(), 1234u);
  EXPECT_EQ(outsider.Owner(), std::nullopt) << "anybody, if this is a user namespace";
}

TEST(SocketOwner, IsNobodyOnceItIsClosed) {
  const Pair pair;
  EXPECT_EQ(send(pair.peer, "bytes", 5, 0), 5);
  const int peer = dup(pair.peer);
  close(pair.peer);
  EXPECT_EQ(pair.Owner(), getuid()) << "somebody still has it";
  close(peer);
  // With its last descriptor gone the socket no longer counts as open, though its five bytes are
  // still unread at `mine`.
  EXPECT_EQ(pair.Owner(), std::nullopt);
}

TEST(SocketOwner, IsNobodyUntilItIsAccepted) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0), mine = socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_EQ(listen(listener, 1), 0);
  const sockaddr_in to = AddressOf(listener);
  ASSERT_EQ(connect(mine, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
  // This asks about the listener's end. The kernel has already established it, but it has no inode
  // before accept.
  EXPECT_EQ(OwnerOfSocket(AddressOf(mine, getpeername), AddressOf(mine)), std::nullopt);
  close(mine);
  close(listener);
}

TEST(SocketOwner, IsNobodyWhoOnlyListensThere) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_EQ(listen(listener, 1), 0);
  sockaddr_in there = AddressOf(listener), elsewhere = there;
  there.sin_addr.s_addr = elsewhere.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  elsewhere.sin_port = htons(1);
  // The kernel finds no connection from port 1 and falls back to the listener, whose state isn't
  // TCP_ESTABLISHED.
  EXPECT_EQ(OwnerOfSocket(there, elsewhere), std::nullopt);
  EXPECT_EQ(OwnerOfSocket(elsewhere, there), std::nullopt) << "and where there is no socket";
  close(listener);
}

}  // namespace
}  // namespace vorl::fs
