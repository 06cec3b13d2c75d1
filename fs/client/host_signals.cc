#include <csignal>

// libvorlclient.so calls this function in place of signal(), for the signal handlers belong to the
// program that has loaded it. Crypto++ would set one for a moment when it is loaded, to learn
// whether the processor knows an instruction that all of today's know. Then it would put the old
// handler back, but without its flags, and a Java virtual machine notices that.
extern "C" sighandler_t __wrap_signal(int, sighandler_t) {
  return SIG_DFL;
}
