#pragma once

#include <mutex>

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/core/java_vm.h"

// What happens once in a process, before its first client.
namespace vorl::fs {

// Guards the start, and nothing else.
extern std::mutex clientInitMutex;

// Starts the trace, the RPC layer, the statistics, the cluster table and the options, unless that
// is done already. A null `params` stands for the defaults. Answers 0 or an error code; after an
// error you may try again. `env` may be null.
int StartClientProcess(JNIEnv* env, ClusterClientInitParams* params, bool initRpcServer);

// The steps of StartClientProcess. The caller must hold clientInitMutex. A step that has succeeded
// once does nothing when it is called again.

// Answers 0 or the RPC layer's negative code.
int common_init(bool initRpcServer, bool retryOnBindError);
// Answers 0, or the error code for what the process lacks, such as memory.
int StartClusterTable();
// Applies the options of its first call. Answers 0, or an error code if the page pool couldn't be
// made. Everything else works without that pool.
int hadoop_common_init(JNIEnv* env, ClusterClientInitParams* params);
// Sizes in pages.
void getEnvShMemVariables(int defSize, int* finalSize, int* raSize);
void checkAndSetPrivilegedProcess();

// These are defined in data/.
int StartPagePool(int numPages, int numRAPages);
void StartWriterPool(int numWriters);
// Holds clientInitMutex for a step of the start. A child that is forked meanwhile finds that step
// half done, so IsForkedChild() answers true there. To set an option, lock just the mutex.
class StartLock {
 public:
  StartLock();
  ~StartLock();
  StartLock(const StartLock&) = delete;
  StartLock& operator=(const StartLock&) = delete;
};
// Answers whether the parent of this process had its pools, or was just starting them, when it
// forked. The child has none of the pools' threads, and the shared pages still belong to the
// parent. So the child must not wait for these threads, or write to these pages.
bool IsForkedChild();
// The same, for a function that refuses to work in such a child. The first time, this also prints
// the reason to standard error.
bool RefusesForkedChild();

// Sets the time that three attempts of a request may take together, from 30 to 904 seconds. Answers
// 0 or -1.
int SetRpcTimeout(int seconds);

}  // namespace vorl::fs
