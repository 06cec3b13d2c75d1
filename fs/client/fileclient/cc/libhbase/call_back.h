#pragma once

#include <cerrno>
#include <cstdint>
#include <utility>

#include "fs/common/host/call_host.h"

namespace vorl::fs {

// True in a callback that got ENOBUFS.
inline constinit thread_local bool t_maySendAgain = false;

// Calls the program back.
//
// ENOBUFS tells the program to send its operation again, and the callback itself may do that. If
// the queues refused this send, too, callbacks would nest until the stack is full. So in a callback
// that gets ENOBUFS, sends enter the queues even if these are full.
template <class Callback, class... Arguments>
void CallBack(Callback* callback, int32_t err, Arguments... arguments) {
  // In such a callback only a server answers ENOBUFS. It may answer the next send in the same way.
  if (t_maySendAgain && err == ENOBUFS) err = EAGAIN;
  const bool before = std::exchange(t_maySendAgain, t_maySendAgain || err == ENOBUFS);
  CallHost(callback, err, arguments...);
  t_maySendAgain = before;
}

// Every send calls this, without a lock, before it queues its operation. Answers whether full
// queues refuse the operation. If they don't, a thread of the program pauses here first.
bool FullQueuesRefuseSend();

}  // namespace vorl::fs
