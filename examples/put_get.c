/* Puts local files into a directory of the cluster, lists it, and fetches them back.
 *
 *   put_get CLUSTER_DIR LOCAL_DIR FILE...
 *
 * The copies that come back go to LOCAL_DIR.
 */
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vorl/hdfs.h>

static char buffer[1 << 20];

static void must(int done, const char* what) {
  if (done) return;
  perror(what);
  exit(1);
}

/* Returns the path of a file in `dir` that has the same name as `file`. */
static const char* in_dir(const char* dir, const char* file) {
  static char path[2 * PATH_MAX];
  const char* slash = strrchr(file, '/');
  snprintf(path, sizeof path, "%s/%s", dir, slash ? slash + 1 : file);
  return path;
}

static void put(hdfsFS fs, const char* local, const char* remote) {
  FILE* from = fopen(local, "rb");
  must(from != NULL, local);
  hdfsFile to = hdfsOpenFile(fs, remote, O_WRONLY, 0, 0, 0);
  must(to != NULL, remote);
  for (size_t n; (n = fread(buffer, 1, sizeof buffer, from)) > 0;) {
    must(hdfsWrite(fs, to, buffer, n) >= 0, remote);
  }
  must(!ferror(from), local);
  fclose(from);
  /* Only a successful close says that the servers have all bytes. */
  must(hdfsCloseFile(fs, to) == 0, remote);
}

static void get(hdfsFS fs, const char* remote, const char* local) {
  hdfsFile from = hdfsOpenFile(fs, remote, O_RDONLY, 0, 0, 0);
  must(from != NULL, remote);
  FILE* to = fopen(local, "wb");
  must(to != NULL, local);
  for (tSize n; (n = hdfsRead(fs, from, buffer, sizeof buffer)) != 0;) {
    must(n > 0, remote);
    must(fwrite(buffer, 1, n, to) == (size_t)n, local);
  }
  must(fclose(to) == 0, local);
  hdfsCloseFile(fs, from);
}

int main(int argc, char** argv) {
  if (argc < 4) {
    fputs("usage: put_get CLUSTER_DIR LOCAL_DIR FILE...\n", stderr);
    return 2;
  }
  hdfsFS fs = hdfsConnect("default", 0);
  must(fs != NULL, "connect");
  for (int i = 3; i < argc; i++) put(fs, argv[i], in_dir(argv[1], argv[i]));

  int count;
  hdfsFileInfo* files = hdfsListDirectory(fs, argv[1], &count);
  must(files != NULL, argv[1]);
  for (const hdfsFileInfo* file = files; file < files + count; file++) {
    printf("%c %03o %-8s %10lld  %s\n", (char)file->mKind, file->mPermissions & 0777, file->mOwner,
           (long long)file->mSize, file->mName);
    if (file->mKind == kObjectKindFile) get(fs, file->mName, in_dir(argv[2], file->mName));
  }
  hdfsFreeFileInfo(files, count);
  return hdfsDisconnect(fs) != 0;
}
