#include "fs/client/fileclient/cc/libhbase/call_back.h"

#include "fs/common/clock.h"
#include "fs/common/host/background_thread.h"

namespace vorl::fs {

bool FullQueuesRefuseSend() {
  if (!t_maySendAgain) return true;
  // Without a pause, a program that sends without end would soon fill its memory while a server
  // hangs. The library's own threads don't pause, for they have to make room in the queues.
  if (!IsThreadOfLibrary()) Clock::Get().SleepFor(1);
  return false;
}

}  // namespace vorl::fs
