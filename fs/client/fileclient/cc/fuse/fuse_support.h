/* For a daemon that mounts the cluster: files by fid. fuse_api.h has the start, and tells
 * what [-1], [code], [quiet], [mixed] and [null] mean.
 *
 * A fid whose file is gone is ESTALE (116). Sizes count what is written here and not yet sent.
 */
#ifndef VORL_FUSE_SUPPORT_H
#define VORL_FUSE_SUPPORT_H

#include <sys/uio.h>

#include "fuse_api.h"

typedef struct ReadDirEntry {
  int32_t namelen;
  char filename[256];
  uint32_t uniq;   /* of the entry's fid; st_ino tells the rest */
  uint64_t offset; /* the cookie at which the listing goes on behind it */
  struct stat stbuf;
} ReadDirEntry;

typedef enum fetch_loc_t { DEFAULT = 0, CACHE = 1, SERVER = 2 } fetch_loc_t;

typedef struct pathwalk_resp_t {
  uint64_t clusterid;
  uint64_t fuse_ino; /* left to the caller */
  FuseFid fid;
  FuseFileAttr attr;
} pathwalk_resp_t;

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* Looking up. */

/* [code] Follows no symbolic link. `attr` may be NULL. Every directory has a
 * ".dfs_attributes", with a new fid each time, which no server knows: its attributes come
 * from dfs_getattr_ll, and its text from the daemon. */
int lookup_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFid* fid, FuseFileAttr* attr);
/* [-1] For the path "/" only. */
int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr);
/* [-1] From the root, within this cluster. */
int pathwalk(hdfsFS fs, const char* path, int resolveLast, pathwalk_resp_t* resp);
/* [null] The caller's to free. A table reads as "vorl::table::" and its fid. */
char* readlink_ll(hdfsFS fs, const FuseFid* fid);

/* The next entries behind `cookie`, which is 0 at first: at most `*numEntries`, or if that
 * is 0, `bufsize` / 416. None at the end. `bufsize` bounds the server's reply. The code
 * comes in `*status`; the answer is always NULL. */
void* readdir_ll(hdfsFS fs, const FuseFid* dir, bool showVols, bool needSlashVorl, bool showHidden,
                 int* numEntries, int* status, uint64_t cookie, bool needsChildAttrs,
                 ReadDirEntry* entries, uint32_t bufsize);

/* Attributes. */

/* [-1] DEFAULT and CACHE may be 3 seconds old. SERVER asks, and doesn't count writes that
 * are still to be sent. */
int getattr_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr, fetch_loc_t from);
/* [-1] errno is EPERM (1) if they aren't cached. */
int getattrcache_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr);
/* [-1] */
int getattr_by_name_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFileAttr* attr);
/* [quiet] Of the ".dfs_attributes" in `parent`; chunk size and compression are its. */
int dfs_getattr_ll(hdfsFS fs, const FuseFid* parent, FuseFid child, FuseFileAttr* attr);
/* [-1] The mode as the server keeps it. */
int inode_filetype_ll(hdfsFS fs, const FuseFid* fid, int* mode);
/* [-1] Flushes, then sets what `mask` names. Times lie between 1970 and 2106. Without
 * `checkPermissions` the owner may truncate whatever the mode. `result` may be NULL. */
int setattr_ll(hdfsFS fs, const FuseFid* fid, int mask, const FuseFileAttr* attr, short replication,
               FuseFileAttr* result, bool checkPermissions);
/* [-1] Which of R_OK, W_OK and X_OK in `mask` the server grants. */
int access_ll(hdfsFS fs, const FuseFid* fid, int mask, bool isDir, int* allowed);

/* [quiet] The value, or with `list` all names, each with a zero behind it. `*length` is
 * what all of it takes. With a `size` above 0, `*value` receives what fits, the caller's
 * to free; a value fits whole or is NULL. An attribute that isn't there is ENODATA (61). */
int getxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, char** value, int* length,
                size_t size, bool list);
int setxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, const char* value, size_t size);
int removexattr_ll(hdfsFS fs, const FuseFid* fid, const char* name);

/* [-1] In bytes, of the file's volume and of the cluster. */
int statfs_ll(hdfsFS fs, const FuseFid* fid, uint64_t* capacity, uint64_t* used);
int get_diskstatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
/* A failure is all ones, with errno. */
uint64_t getNameContainerSize_ll(hdfsFS fs, const FuseFid* fid);
/* Always NULL. */
char*** getBlockInfo_ll(hdfsFS fs, const FuseFid* fid, long start, long length, bool usePrimaryFid);

/* Making and moving. */

/* [code] A file, or with `device` what the type in `mode` says. It opens nothing. A name
 * that is taken is EEXIST (17), but without O_EXCL in `flags` a regular file that exists is
 * told of like a new one: with 0 if there is an `attr`. The last four may be NULL. */
int create_ll(hdfsFS fs, const FuseFid* parent, const char* name, int flags, mode_t umask,
              mode_t mode, uint64_t* nameSizeInBytes, const dev_t* device, FuseFid* fid,
              FuseFileAttr* attr);
/* [-1] `compress` counts with VORL_ATTR_COMPRESS in `mask`. */
int mkdir_ll(hdfsFS fs, const FuseFid* parent, const char* name, int mask, int mode, bool compress,
             FuseFid* fid, FuseFileAttr* attr);
/* [mixed] -1 also if the link has no inode number. `fid` and `attr` may be NULL. */
int symlink_ll(hdfsFS fs, const char* target, const FuseFid* parent, const char* name, int unused,
               FuseFid* fid, FuseFileAttr* attr);
/* [-1] EXDEV (18) unless file and directory lie in one container. */
int link_ll(hdfsFS fs, const FuseFid* file, const FuseFid* dir, const char* name,
            FuseFileAttr* attr);
/* [code] Without `dstName` it keeps its name. */
int rename_ll(hdfsFS fs, const FuseFid* srcParent, const char* srcName, const FuseFid* dstParent,
              const char* dstName);

/* Removing. A file that is open here is hidden and marked instead, and goes at its last
 * close. Its hidden name is ".fuse" and its name, or if that is taken or too long, ".fuse"
 * and its fid. */

/* [mixed] `child` is what has the name. Without it, that is a file, and isn't hidden. */
int remove_ll(hdfsFS fs, const FuseFid* parent, const char* name, const FuseFid* child,
              bool recursive);
/* [-1] The single steps. Hiding and marking work in either order; `*canDelete` is true,
 * and nothing is marked, if the file isn't open. */
int unlink_ll(hdfsFS fs, const FuseFid* parent, const char* name);
int rmdir_ll(hdfsFS fs, const FuseFid* parent, const char* name);
int make_hidden(hdfsFS fs, const FuseFid* parent, const char* name);
int mark_delete(hdfsFS fs, const FuseFid* child, const FuseFid* parent, bool* canDelete);

/* Streams. */

/* [null] Checks no access: that is the daemon's duty. The callbacks, which may be NULL,
 * are called with `argument` before and after each read-ahead, on its thread. */
hdfsFile open_ll(hdfsFS fs, const FuseFid* fid, int flags, int unused, void (*lock)(uint64_t),
                 void (*unlock)(uint64_t), uint64_t argument);
/* [-1] Lends pages instead of copying: `iov` and `pages` need room for length / 8192 + 2
 * each. Fewer bytes than `length` mean the end of the file; none also sets `*eof`. */
ssize_t read_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* count, uint64_t offset,
                uint32_t length, bool* eof, void** pages, int* readMode, int doReadAhead,
                int skipCache);
/* With what read_ll has told, and before the stream is closed. */
void release_pages(hdfsFile file, void** pages, int count, int readMode);
/* [-1] The bytes are sent later, so their error may first show at a flush. */
ssize_t writev_ll(hdfsFS fs, hdfsFile file, const struct iovec* iov, int count, uint64_t offset,
                  uint32_t length);
/* [-1] Both return once the servers have all that was written to the file here. */
int flush_ll(hdfsFS fs, hdfsFile file);
int flush_ino_ll(hdfsFS fs, const FuseFid* fid);
/* 1 or 0. */
int inode_has_pending_bufs(hdfsFS fs, const FuseFid* fid);
/* [-1] The stream is gone even if it fails. Unlike fuseCloseFile, it gives no read-ahead
 * session back. */
int closefile_ll(hdfsFS fs, hdfsFile file, bool flush);
/* [-1] As fuseSetPrimary. */
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t primary);

/* Secondary calls tell this instance's caches what another has done on the cluster. */

/* [-1] */
int rename_ll_secondary(hdfsFS fs, const FuseFid* srcParent, const FuseFid* dstParent);
int unlink_ll_secondary(hdfsFS fs, const FuseFid* parent, const FuseFid* child);
/* [-1] `stbuf` is needed with VORL_ATTR_SIZE. */
int setattr_ll_secondary(hdfsFS fs, const FuseFid* fid, int mask, const struct stat* stbuf);
/* [mixed] Flushes, and forgets what was read from `size` on. */
int flush_ll_secondary(hdfsFS fs, const FuseFid* fid, uint64_t size);
/* [-1] Forgets what was read from `offset` on. */
int fuseIncrVersion(hdfsFS fs, const FuseFid* fid, uint64_t offset);
/* [quiet] Forgets a file that isn't open. With `force` an open one too, whose streams
 * then answer EBADF (9). */
int invalidate_inode(hdfsFS fs, const FuseFid* fid, bool force);

/* Small things. */

/* The next cinum for a ".dfs_attributes". */
uint32_t dfs_get_inum(void);
int dfs_get_nr_char_in_number(int64_t number);
/* [-1] The size of the ".dfs_attributes" in a directory with these attributes. */
int dfs_attr_get_size(const FuseFileAttr* attr);
/* Between the masks of access(2), and 1 read, 2 look up, 4 modify, 32 execute. */
int posix2vorl_access(int mask, bool isDir);
int vorl2posix_access(int allowed, bool isDir);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
