#include <csignal>

// What libvorlclient.so calls in place of signal(): the handlers are its host's.
// Crypto++ would set one for a moment while it is loaded, to learn whether the
// processor knows an instruction that all of ours know, and put the old one back
// without its flags. A Java virtual machine notices that.
extern "C" sighandler_t __wrap_signal(int, sighandler_t) {
  return SIG_DFL;
}
