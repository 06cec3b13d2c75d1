#pragma once

#include "fs/client/fileclient/cc/config/clientinitparams.h"
#include "fs/client/fileclient/cc/config/siteoptions.h"
#include "fs/client/fileclient/cc/core/java_vm.h"

// Starts the library for callers in C. Java passes the options when it starts the library; here
// they are read from files. What the start has made is never destroyed, for a program may end with
// streams open.
namespace vorl::fs {

class GTrace;
class RARunner;

// Starts the library, unless that is done. If Java has started it, does the steps that are only
// needed in C. Answers 0 or an error code; after an error the next call goes on with the step that
// failed. `user` isn't used. `logFile`, which may be null, and `maxstrlen` are for the trace.
int init(const char* user, const char* logFile, int maxstrlen);

// Options for the start. After the start, only setJNIEnv still has an effect.

// Reads conf/dbclient.conf. -1 if it can't be opened.
int getDbClientConf();
// Sets options of the clients. An argument of null or 0 leaves its option alone.
// `dbPutBufferMaxMemMb` has no effect.
void SetDBClientOptions(JNIEnv* env, GTrace* gt, int numThreads, int dbPutBufferMaxMemMb,
                        int rpcTimeout, const bool* doHardMount, const bool* skipCoreSiteXml);
// Sets the number of threads that write in the background. Answers the number that was set before,
// 0 if none was, or -1 with errno.
int setWriterThreads(int threads);
void setJNIEnv(JNIEnv* env);

// Does the same as SetRpcTimeout. If core-site.xml has another time, the start ignores that one.
// Answers 0, or -1 with errno.
int SetRpcTimeoutForGood(int seconds);

// What the start has read and made. Use this only after init() has succeeded.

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
