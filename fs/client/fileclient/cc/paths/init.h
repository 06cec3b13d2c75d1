#pragma once

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/config/siteoptions.h"
#include "fs/client/fileclient/cc/core/java_vm.h"

// The start of the library for C callers, who bring no option record. Nothing of it is
// ever undone or destroyed: a program may end with streams open.
namespace vorl::fs {

class GTrace;
class RARunner;

// Starts it unless that is done, also in a process that Java has started. 0 or an
// error code; the next call then goes on with the step that failed. `user` isn't
// used; `logFile`, which may be null, and `maxstrlen` are for the trace.
int init(const char* user, const char* logFile, int maxstrlen);

// Options for the start. Afterwards these change nothing.

// Reads conf/dbclient.conf. -1 if it can't be opened.
int getDbClientConf();
// Null and 0 leave an option alone. `dbPutBufferMaxMemMb` has no effect.
void SetDBClientOptions(JNIEnv* env, GTrace* gt, int numThreads, int dbPutBufferMaxMemMb,
                        int rpcTimeout, const bool* doHardMount, const bool* skipCoreSiteXml);
// Answers the number that was chosen before, 0 for none; or -1 with errno.
int setWriterThreads(int threads);
void setJNIEnv(JNIEnv* env);

// SetRpcTimeout, such that the start doesn't undo it. 0, or -1 with errno.
int SetRpcTimeoutForGood(int seconds);

// What the start has read and made. For who has seen init succeed.

struct StartupOptions {
  ClusterClientInitParams clientInitParams;
  SiteOptions site;
  int staleClientCleanInt = 0;  // seconds; 0: no cleaner
};
StartupOptions& Startup();
RARunner& ReadAheadRunner();
int getTableOpenThresholdSec();
// Null if there is no cluster.
const char* getDefaultClusterName();

}  // namespace vorl::fs
