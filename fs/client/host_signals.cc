#include <csignal>

// libvorlclient.so calls this function in place of signal(), for the signal handlers belong to the
// program that has loaded it. Crypto++ would set one for a moment when it is loaded, and try an
// instruction to learn whether the processor knows it. Then it would put the old handler back, but
// without its flags, and a Java virtual machine notices that.
//
// On x86 this instruction is cpuid, which all of today's processors know. It tells whether the
// processor has instructions for AES. After an error Crypto++ wouldn't try it, and encryption would
// be many times slower.
//
// On ARM, Crypto++ tries the instructions for AES and SHA if the system says that the processor has
// none. Without a handler, this trial would end the program. After an error Crypto++ tries nothing,
// and believes the system.
extern "C" sighandler_t __wrap_signal(int, sighandler_t) {
#ifdef __x86_64__
  return SIG_DFL;
#else
  return SIG_ERR;
#endif
}
