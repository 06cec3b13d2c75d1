#pragma once

#include <mutex>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/core/java_vm.h"

// What happens once in a process, before its first client.
namespace vorl::fs {

// Guards the start, and nothing else.
extern std::mutex clientInitMutex;

// Trace, RPC layer, statistics, cluster table and options, unless that is done.
// `params` is null for the defaults. 0, or the RPC layer's negative code; then it may
// be tried again. `env` may be null.
int StartClientProcess(JNIEnv* env, ClusterClientInitParams* params, bool initRpcServer);

// Its steps, for who holds clientInitMutex. None repeats what has succeeded.

// 0 or the RPC layer's negative code.
int common_init(bool initRpcServer, bool retryOnBindError);
// 0, or what the process is short of.
int StartClusterTable();
// Applies the first record that it is given. 0, or why there is no page pool; all
// else works even so.
int hadoop_common_init(JNIEnv* env, ClusterClientInitParams* params);
// Sizes in pages.
void getEnvShMemVariables(int defSize, int* finalSize, int* raSize);
void checkAndSetPrivilegedProcess();

// Defined in data/.
int StartPagePool(int numPages, int numRAPages);
void StartWriterPool(int numWriters);
// Holds clientInitMutex. A child that is forked meanwhile has it held for good, and must know.
class StartLock {
 public:
  StartLock();
  ~StartLock();
  StartLock(const StartLock&) = delete;
  StartLock& operator=(const StartLock&) = delete;
};
// Of a process that had its pools, or was starting them. It has none of their threads, and the
// shared pages are still its parent's: it must neither wait for the ones nor write to the others.
bool IsForkedChild();
// The same, for who refuses a call because of it: the first one tells the reason.
bool RefusesForkedChild();

// The time that three attempts may take together: 30 to 904 seconds. 0 or -1.
int SetRpcTimeout(int seconds);

}  // namespace vorl::fs
