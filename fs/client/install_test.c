/* Calls every C function of the installed header, on the cluster "default". */
#include "hdfs.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define CHECK(condition)                                                       \
  do {                                                                         \
    if (!(condition)) {                                                        \
      fprintf(stderr, "line %d: %s, errno %d\n", __LINE__, #condition, errno); \
      exit(1);                                                                 \
    }                                                                          \
  } while (0)
#define FAILS(condition, code) \
  do {                         \
    errno = 0;                 \
    CHECK(condition);          \
    CHECK(errno == (code));    \
  } while (0)

enum { Chunk = 131072, Size = 3 * Chunk + 5 };
static char bytes[Size], back[Size + 10];

static hdfsFS connect_all_ways(void) {
  struct hdfsBuilder* builder = hdfsNewBuilder();
  hdfsFS all[5];
  CHECK(hdfsSetThreads(4) == 0 && hdfsSetThreads(3) == 4 && hdfsSetRpcTimeout(60) == 0);
  hdfsBuilderSetNameNode(builder, "default");
  hdfsBuilderSetNameNodePort(builder, 0);
  hdfsBuilderSetUserName(builder, "somebody unknown");
  hdfsBuilderSetKerbTicketCachePath(builder, "none");
  hdfsBuilderSetForceNewInstance(builder);
  CHECK(hdfsBuilderConfSetStr(builder, "key", "value") == 0);
  all[0] = hdfsBuilderConnect(builder);
  hdfsFreeBuilder(builder);
  all[1] = hdfsConnectNewInstance("DEFAULT", 0);
  all[2] = hdfsConnectAsUser("default", 0, "root");
  all[3] = hdfsConnectAsUserNewInstance("default", 0, "root");
  all[4] = hdfsConnect("127.0.0.1", 0);
  for (int i = 0; i < 5; i++) CHECK(all[i] && hdfsExists(all[i], "/") == 0);
  for (int i = 0; i < 4; i++) CHECK(hdfsDisconnect(all[i]) == 0);
  return all[4];
}

static void write_and_append(hdfsFS fs) {
  int nameSize = -1;
  hdfsFile file = hdfsOpenFile2(fs, "f", O_WRONLY, 0, 0, Chunk, &nameSize);
  CHECK(file && nameSize > 0 && hdfsFileIsOpenForWrite(file) && !hdfsFileIsOpenForRead(file));
  CHECK(hdfsWrite(fs, file, "junk", 4) == 4);
  CHECK(hdfsWrite(fs, file, bytes + 4, Size - 9) == Size - 9);
  CHECK(hdfsPwrite(fs, file, 0, bytes, 4) == 4 && hdfsTell(fs, file) == Size - 5);
  CHECK(hdfsFlush(fs, file) == 0 && hdfsCloseFile(fs, file) == 0);
  CHECK((file = hdfsOpenFile(fs, "vorlfs://elsewhere/home/f", O_WRONLY | O_APPEND, 0, 0, 0)));
  CHECK(hdfsWrite(fs, file, bytes + Size - 5, 5) == 5 && hdfsCloseFile(fs, file) == 0);
}

static void read_back(hdfsFS fs) {
  struct hdfsReadStatistics* stats;
  hdfsFile file = hdfsOpenFile(fs, "/home/f", O_RDONLY, 0, 0, 0);
  CHECK(file && hdfsFileIsOpenForRead(file) && hdfsAvailable(fs, file) == Size);
  hdfsFileDisableDirectRead(file);
  CHECK(!hdfsFileUsesDirectRead(file));
  CHECK(hdfsRead(fs, file, back, sizeof back) == Size && !memcmp(back, bytes, Size));
  CHECK(hdfsRead(fs, file, back, 1) == 0 && hdfsSeek(fs, file, 8190) == 0);
  CHECK(hdfsPread(fs, file, 65500, back, 100) == 100 && !memcmp(back, bytes + 65500, 100));
  CHECK(hdfsRead(fs, file, back, 100) == 100 && !memcmp(back, bytes + 8190, 100));
  CHECK(hdfsFileGetReadStatistics(file, &stats) == 0 && stats->totalBytesRead == Size + 200);
  CHECK(hdfsReadStatisticsGetRemoteBytesRead(stats) + stats->totalLocalBytesRead == Size + 200);
  hdfsFileFreeReadStatistics(stats);
  FAILS(hdfsTruncateFile(fs, "f", 1) == -1, EBUSY);

  FAILS(readDirect(fs, file, back, 1) == -1, EINTERNAL);
  FAILS(!hadoopReadZero(file, NULL, 1), EINTERNAL);
  FAILS((hadoopRzBufferFree(file, NULL), 1), EINTERNAL);
  CHECK(hdfsCloseFile(fs, file) == 0);
}

static void attributes(hdfsFS fs) {
  int count;
  char*** hosts = hdfsGetHosts(fs, "f", Chunk - 1, 2);
  hdfsFileInfo* info = hdfsListDirectory(fs, "/home", &count);
  CHECK(hosts && hosts[0][0] && hosts[1][0] && !hosts[2]);
  hdfsFreeHosts(hosts);
  CHECK(info && count == 1 && !strcmp(info->mName, "/home/f") && info->mPermissions == 0755);
  CHECK(hdfsChown(fs, "f", info->mOwner, info->mGroup) == 0);
  hdfsFreeFileInfo(info, count);

  CHECK(hdfsChmod(fs, "f", 0640) == 0 && hdfsUtime(fs, "f", 4, 7) == 0);
  CHECK(hdfsUtime(fs, "f", 5, -1) == 0 && (info = hdfsGetPathInfo(fs, "f")));
  CHECK(info->mKind == kObjectKindFile && info->mSize == Size && info->mBlockSize == Chunk);
  CHECK(info->mPermissions == 0640 && info->mLastMod == 5 && info->mLastAccess == 7);
  hdfsFreeFileInfo(info, 1);

  CHECK(hdfsSetXattr(fs, "f", "user.a", 6, "xyz", 3) == 0);
  CHECK(hdfsGetXattr(fs, "f", "user.a", NULL, 0) == 3);
  FAILS(hdfsGetXattr(fs, "f", "user.a", back, 2) == -1, ERANGE);
  CHECK(hdfsGetXattr(fs, "f", "user.a", back, 3) == 3 && !memcmp(back, "xyz", 3));

  CHECK(hdfsGetDefaultBlockSize(fs) == 268435456);
  CHECK(hdfsGetDefaultBlockSizeAtPath(fs, "/home/f/not/there") == Chunk);
  CHECK(hdfsGetCapacity(fs) > 0 && hdfsGetUsed(fs) < hdfsGetCapacity(fs));
  CHECK(hdfsGetNameContainerSizeBytes(fs, "f") > 0 && hdfsGetNameContainerSizeBytes(fs, "g") == 0);
}

static void names(hdfsFS fs) {
  int count = -1, nameSize = -1;
  hdfsFileInfo* info;
  CHECK(hdfsCreateDirectory(fs, "a//b/") == 0);
  CHECK(hdfsCreateDirectory2(fs, "c", &nameSize) == 0 && nameSize > 0);
  errno = EIO;
  CHECK((info = hdfsListDirectory(fs, "a/b", &count)) && count == 0 && errno == 0);
  hdfsFreeFileInfo(info, 0);
  CHECK(hdfsTruncateFile(fs, "f", 10) == 1 && hdfsRename(fs, "f", "a") == 0);
  CHECK((info = hdfsGetPathInfo(fs, "a/f")) && info->mSize == 10);
  hdfsFreeFileInfo(info, 1);
  FAILS(hdfsExists(fs, "f") == -1, ENOENT);
  FAILS(hdfsDelete(fs, "a", 0) == -1, ENOTEMPTY);
  CHECK(hdfsDelete(fs, "a/", 1) == 0 && hdfsExists2(fs, "c") == 0);
  FAILS(hdfsExists2(fs, "a") == -1, ENOENT);
}

static void what_it_cannot(hdfsFS fs) {
  char* text = NULL;
  int32_t number = 0;
  FAILS(hdfsCopy(fs, "c", fs, "d") == -1, EOPNOTSUPP);
  FAILS(hdfsMove(fs, "c", fs, "d") == -1, EOPNOTSUPP);
  FAILS(hdfsSetReplication(fs, "c", 2) == -1, EOPNOTSUPP);
  FAILS(hdfsConfGetStr("key", &text) == EINTERNAL, EINTERNAL);
  FAILS(hdfsConfGetInt("key", &number) == EINTERNAL, EINTERNAL);
  hdfsConfStrFree(text);
  FAILS(hdfsDisableDomainSocketSecurity() == -1, EINTERNAL);
  FAILS(!hadoopRzOptionsAlloc(), EINTERNAL);
  FAILS(hadoopRzOptionsSetSkipChecksum(NULL, 1) == -1, EINTERNAL);
  FAILS(hadoopRzOptionsSetByteBufferPool(NULL, ELASTIC_BYTE_BUFFER_POOL_CLASS) == -1, EINTERNAL);
  FAILS((hadoopRzOptionsFree(NULL), 1), EINTERNAL);
  FAILS(hadoopRzBufferLength(NULL) == -1 && !hadoopRzBufferGet(NULL), EINVAL);
}

int main(void) {
  char dir[6];
  hdfsFS fs = connect_all_ways();
  for (int i = 0; i < Size; i++) bytes[i] = (char)(i % 251);
  CHECK(hdfsSetWorkingDirectory(fs, "/home") == 0);
  CHECK(hdfsGetWorkingDirectory(fs, dir, 6) == dir && !strcmp(dir, "/home"));
  FAILS(!hdfsGetWorkingDirectory(fs, dir, 5), ERANGE);
  write_and_append(fs);
  read_back(fs);
  attributes(fs);
  names(fs);
  what_it_cannot(fs);

  /* A program may end with a stream open. */
  CHECK(hdfsWrite(fs, hdfsOpenFile(fs, "open", O_RDWR, 0, 0, 0), bytes, Size) == Size);
  CHECK(hdfsDisconnect(fs) == 0);
  FAILS(hdfsDisconnect(fs) == -1, ESTALE);
  return 0;
}
