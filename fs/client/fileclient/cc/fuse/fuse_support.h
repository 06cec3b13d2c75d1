/* For a daemon that mounts the cluster: files by fid. fuse_api.h has the start, and tells what
 * [-1], [code], [quiet], [mixed] and [null] mean.
 *
 * If the file of a fid is gone, the code is ESTALE (116). A file's size counts bytes that were
 * written here and still have to be sent. */
#ifndef VORL_FUSE_SUPPORT_H
#define VORL_FUSE_SUPPORT_H

#include <sys/uio.h>

#include "fuse_api.h"

typedef struct ReadDirEntry {
  int32_t namelen;
  char filename[256];
  uint32_t uniq;   /* of the entry's fid; st_ino tells the rest */
  uint64_t offset; /* the cookie with which the listing goes on behind this entry */
  struct stat stbuf;
} ReadDirEntry;

typedef enum fetch_loc_t { DEFAULT = 0, CACHE = 1, SERVER = 2 } fetch_loc_t;

typedef struct pathwalk_resp_t {
  uint64_t clusterid;
  uint64_t fuse_ino; /* free for the caller's use */
  FuseFid fid;
  FuseFileAttr attr;
} pathwalk_resp_t;

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* Looking up. */

/* [code] Looks up a name in a directory. Follows no symbolic link. `attr` may be NULL.
 *
 * Every directory also has a ".dfs_attributes", which no server knows. It gets a new fid at each
 * look-up. Its attributes come from dfs_getattr_ll, and its text must come from the daemon. */
int lookup_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFid* fid, FuseFileAttr* attr);
/* [-1] For the path "/" only. */
int getattrpath_ll(hdfsFS fs, const char* path, FuseFid* fid, FuseFileAttr* attr);
/* [-1] Resolves a path from the root. It must stay within this cluster. */
int pathwalk(hdfsFS fs, const char* path, int resolveLast, pathwalk_resp_t* resp);
/* [null] Answers the target of a symbolic link, which the caller frees. For a table this is
 * "vorl::table::" and its fid. */
char* readlink_ll(hdfsFS fs, const FuseFid* fid);

/* Lists the next entries of a directory. They begin behind `cookie`, which is 0 at first.
 * `*numEntries` come, and fewer only at the directory's end. If `*numEntries` is 0, as many come as
 * fit into `bufsize`. `*numEntries` receives their number. `bufsize` also bounds each reply of the
 * server. The code comes in `*status`; the answer is always NULL. */
void* readdir_ll(hdfsFS fs, const FuseFid* dir, bool showVols, bool needSlashVorl, bool showHidden,
                 int* numEntries, int* status, uint64_t cookie, bool needsChildAttrs,
                 ReadDirEntry* entries, uint32_t bufsize);

/* Attributes. */

/* [-1] With DEFAULT or CACHE the attributes may be 3 seconds old. SERVER asks the server, whose
 * size doesn't count writes that are still to be sent. */
int getattr_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr, fetch_loc_t from);
/* [-1] Answers only cached attributes. If there are none, errno is EPERM (1). */
int getattrcache_ll(hdfsFS fs, const FuseFid* fid, FuseFileAttr* attr);
/* [-1] Looks up a name like lookup_ll, and answers only its attributes. */
int getattr_by_name_ll(hdfsFS fs, const FuseFid* parent, const char* name, FuseFileAttr* attr);
/* [quiet] The attributes of the ".dfs_attributes" in `parent`, with the chunk size and compression
 * of `parent`. */
int dfs_getattr_ll(hdfsFS fs, const FuseFid* parent, FuseFid child, FuseFileAttr* attr);
/* [-1] The mode as the server keeps it. */
int inode_filetype_ll(hdfsFS fs, const FuseFid* fid, int* mode);
/* [-1] Flushes the file, then sets the attributes that `mask` names. Times lie between 1970 and
 * 2106. Unless `checkPermissions` is set, the owner may truncate the file whatever its mode.
 * `result` may be NULL. */
int setattr_ll(hdfsFS fs, const FuseFid* fid, int mask, const FuseFileAttr* attr, short replication,
               FuseFileAttr* result, bool checkPermissions);
/* [-1] `*allowed` receives the rights that the server grants, of those in `mask`: R_OK, W_OK and
 * X_OK. */
int access_ll(hdfsFS fs, const FuseFid* fid, int mask, bool isDir, int* allowed);

/* [quiet] getxattr_ll answers the value of an attribute, or with `list` the names of all
 * attributes, each with a zero behind it. `*length` receives the length of the whole. If `size` is
 * above 0, `*value` receives the text, which the caller frees: of the names as much as fits into
 * `size` bytes, but a value only if it fits whole, else NULL. If the attribute is missing, the code
 * is ENODATA (61). While a volume's servers are late, down or busy, the names of its root's
 * attributes can't be read: EBUSY (16). */
int getxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, char** value, int* length,
                size_t size, bool list);
int setxattr_ll(hdfsFS fs, const FuseFid* fid, const char* name, const char* value, size_t size);
int removexattr_ll(hdfsFS fs, const FuseFid* fid, const char* name);

/* [-1] The size and the used space in bytes: statfs_ll tells those of the file's volume,
 * get_diskstatus those of the cluster. */
int statfs_ll(hdfsFS fs, const FuseFid* fid, uint64_t* capacity, uint64_t* used);
int get_diskstatus(hdfsFS fs, uint64_t* capacity, uint64_t* used);
/* The size in bytes of the container that holds the file's inode. After a failure all bits are 1,
 * and errno is set. */
uint64_t getNameContainerSize_ll(hdfsFS fs, const FuseFid* fid);
/* Always answers NULL. */
char*** getBlockInfo_ll(hdfsFS fs, const FuseFid* fid, long start, long length, bool usePrimaryFid);

/* Making and moving. */

/* [code] Makes a regular file, or if `device` is given, a file of the type in `mode`. Opens
 * nothing. If the name is taken, the code is EEXIST (17). But if a regular file has it, and `flags`
 * lacks O_EXCL, `fid` and `attr` are filled as for a new file; the code is then 0 if `attr` is
 * given. The last four arguments may be NULL. */
int create_ll(hdfsFS fs, const FuseFid* parent, const char* name, int flags, mode_t umask,
              mode_t mode, uint64_t* nameSizeInBytes, const dev_t* device, FuseFid* fid,
              FuseFileAttr* attr);
/* [-1] `compress` counts only if `mask` has VORL_ATTR_COMPRESS. */
int mkdir_ll(hdfsFS fs, const FuseFid* parent, const char* name, int mask, int mode, bool compress,
             FuseFid* fid, FuseFileAttr* attr);
/* [mixed] Also answers -1 if the new link has no inode number. `fid` and `attr` may be NULL. */
int symlink_ll(hdfsFS fs, const char* target, const FuseFid* parent, const char* name, int unused,
               FuseFid* fid, FuseFileAttr* attr);
/* [-1] The code is EXDEV (18) unless file and directory lie in one container. */
int link_ll(hdfsFS fs, const FuseFid* file, const FuseFid* dir, const char* name,
            FuseFileAttr* attr);
/* [code] If `dstName` is NULL, the file keeps its name. */
int rename_ll(hdfsFS fs, const FuseFid* srcParent, const char* srcName, const FuseFid* dstParent,
              const char* dstName);

/* Removing. A file that is open here isn't removed at once: it is hidden and marked, and goes at
 * its last close. Its hidden name is ".fuse" and its name, or if that is taken or too long, ".fuse"
 * and its fid. */

/* [mixed] `child` is the fid of what has the name. If `child` is NULL, the name must belong to a
 * file, which isn't hidden even if it is open. */
int remove_ll(hdfsFS fs, const FuseFid* parent, const char* name, const FuseFid* child,
              bool recursive);
/* [-1] The single steps of a removal. Hide and mark a file in either order. If the file isn't open,
 * mark_delete marks nothing and sets `*canDelete` to true. */
int unlink_ll(hdfsFS fs, const FuseFid* parent, const char* name);
int rmdir_ll(hdfsFS fs, const FuseFid* parent, const char* name);
int make_hidden(hdfsFS fs, const FuseFid* parent, const char* name);
int mark_delete(hdfsFS fs, const FuseFid* child, const FuseFid* parent, bool* canDelete);

/* Streams. */

/* [null] Doesn't check whether the user may access the file: that is the daemon's duty. `lock` and
 * `unlock`, which may be NULL, are called with `argument` before and after each read-ahead, on its
 * thread. */
hdfsFile open_ll(hdfsFS fs, const FuseFid* fid, int flags, int unused, void (*lock)(uint64_t),
                 void (*unlock)(uint64_t), uint64_t argument);
/* [-1] Lends pages instead of copying bytes: `iov` and `pages` need room for length / 8192 + 2
 * each. If fewer bytes than `length` come, the file ends there. If none come, `*eof` is set. */
ssize_t read_ll(hdfsFS fs, hdfsFile file, struct iovec* iov, int* count, uint64_t offset,
                uint32_t length, bool* eof, void** pages, int* readMode, int doReadAhead,
                int skipCache);
/* Gives the pages of a read_ll back. Pass what read_ll has answered, and do it before you close the
 * stream. */
void release_pages(hdfsFile file, void** pages, int count, int readMode);
/* [-1] The bytes are sent later, so an error may first show at a flush. */
ssize_t writev_ll(hdfsFS fs, hdfsFile file, const struct iovec* iov, int count, uint64_t offset,
                  uint32_t length);
/* [-1] flush_ll and flush_ino_ll return once the servers have all that was written to the file
 * here. */
int flush_ll(hdfsFS fs, hdfsFile file);
int flush_ino_ll(hdfsFS fs, const FuseFid* fid);
/* 1 if bytes of the file are still to be sent, else 0. */
int inode_has_pending_bufs(hdfsFS fs, const FuseFid* fid);
/* [-1] Closes a stream. The stream is gone even if this fails. Its read-ahead session stays taken:
 * the daemon gives it back with closeRASession. */
int closefile_ll(hdfsFS fs, hdfsFile file, bool flush);
/* [-1] Does the same as fuseSetPrimary. */
int set_primary_ll(hdfsFS fs, hdfsFile file, uint8_t primary);

/* Secondary calls tell this instance of the library what another one has done on the cluster. */

/* [-1] Call one of these after another instance has renamed or removed a file. */
int rename_ll_secondary(hdfsFS fs, const FuseFid* srcParent, const FuseFid* dstParent);
int unlink_ll_secondary(hdfsFS fs, const FuseFid* parent, const FuseFid* child);
/* [-1] `stbuf` is needed if `mask` has VORL_ATTR_SIZE. */
int setattr_ll_secondary(hdfsFS fs, const FuseFid* fid, int mask, const struct stat* stbuf);
/* [mixed] Sends what was written, and forgets what was read from the offset `size` on. */
int flush_ll_secondary(hdfsFS fs, const FuseFid* fid, uint64_t size);
/* [-1] Forgets what was read from `offset` on. */
int fuseIncrVersion(hdfsFS fs, const FuseFid* fid, uint64_t offset);
/* [quiet] Forgets what is cached of a file that isn't open. With `force`, also of an open one,
 * whose streams then answer EBADF (9). */
int invalidate_inode(hdfsFS fs, const FuseFid* fid, bool force);

/* Small things. */

/* Answers the next cinum for a ".dfs_attributes". */
uint32_t dfs_get_inum(void);
int dfs_get_nr_char_in_number(int64_t number);
/* [-1] The size of the ".dfs_attributes" in a directory with these attributes. */
int dfs_attr_get_size(const FuseFileAttr* attr);
/* These convert between the mask of access(2) and the cluster's rights: 1 read, 2 look up, 4
 * modify, 32 execute. */
int posix2vorl_access(int mask, bool isDir);
int vorl2posix_access(int allowed, bool isDir);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
