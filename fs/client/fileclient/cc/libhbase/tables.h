/* Tables on a cluster, for C programs. A program builds an operation and sends it, and the
 * library answers by calling a function of the program: the callback. docs/tables-c.md has an
 * example, and tells what may surprise.
 *
 * Codes.  A function answers 0, an errno value, or one of the HB_ERROR codes. EINVAL (22) is
 * for a null or empty argument, a length above INT32_MAX and a handle of another kind. A function
 * that takes a callback answers EINVAL (22) if the callback is null, else 0: all other failures go
 * to the callback, which comes exactly once. ENOBUFS (105) means that too much is queued: send
 * again later, or right in the callback. After ENOMEM (12) nothing has changed. A forked child gets
 * ENOTCONN (107).
 *
 * Refusals.  If a setter has refused a table, row, column or time, the operation isn't sent: its
 * callback gets EINVAL (22). It can be sent as soon as a setter has accepted another value of the
 * same kind. In a mutation, an accepted column also makes up for a refused time.
 *
 * Threads.  A callback runs on a thread of the library, or on the calling thread, before the
 * function returns: for example, if there is nothing to flush, or after ENOBUFS. So while you call
 * a function that takes a callback, hold no lock that the callback takes, unless it is reentrant.
 * Only the send of a put or delete may wait for callbacks of others: if slow ones have piled up. It
 * goes on if none returns. A callback may call any function, and destroy what it is handed. It must
 * wait neither for another callback nor for a lock whose holder waits for one: gets that share a
 * reply are called back one after the other. It must not end its thread, and a C++ callback must
 * not throw an exception. A thread that has been cancelled ends when it next calls a function that
 * may wait, unless that function flushes or destroys something. Connections, clients and admins may
 * be shared by threads; all other objects are used by one thread at a time.
 *
 * Bytes.  Nothing is copied unless a function says so. Bytes that come with a length need no
 * terminator. Table and family names end at their first NUL, if they have one.
 *
 * Each hb_ function has a twin whose name begins with vdb_; they are listed at the end.
 */
#ifndef VORL_TABLES_H
#define VORL_TABLES_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* docs/errors.md tells what to do about each of these codes. */
enum {
  HB_ERROR_NO_SCANNER = -10000,
  HB_ERROR_TABLE_DISABLED = -10001,
  HB_ERROR_BAD_SOURCE = -10020, /* the source table's path isn't valid, or can't be opened */
  HB_ERROR_BAD_REPLICA = -10021,
  HB_ERROR_NO_SUCH_UPSTREAM = -10022,
  HB_ERROR_NO_SUCH_REPLICA = -10023,
  HB_ERROR_BAD_NEW_REPLICA = -10024,
  HB_ERROR_NO_SUCH_COLUMN = -10025,
  HB_ERROR_REPLICA_EXISTS = -10026,
  HB_ERROR_UPSTREAM_EXISTS = -10027,
  HB_ERROR_NOT_SUPPORTED = -10028, /* the servers don't know the request */
  HB_ERROR_SAME_TABLE = -10029,
  HB_ERROR_BULK_LOAD = -10030,
  HB_ERROR_DESCRIPTOR_BUSY = -10031,
  HB_ERROR_MULTIMASTER_WITH_EXISTING_REPLICA = -10034,
  HB_ERROR_NO_DIRECT_COPY = -10035
};

typedef uint8_t byte_t;

typedef void *hb_connection_t, *vdb_connection_t;
typedef void *hb_client_t, *vdb_client_t;
typedef void *hb_admin_t, *vdb_admin_t;
typedef void *hb_columndesc, *vdb_columndesc;
typedef void *hb_get_t, *vdb_get_t;
typedef void *hb_mutation_t, *vdb_mutation_t; /* a put, delete, increment or append */
typedef void *hb_put_t, *vdb_put_t;
typedef void *hb_delete_t, *vdb_delete_t;
typedef void *hb_increment_t, *vdb_increment_t;
typedef void *hb_append_t, *vdb_append_t;
typedef void *hb_scanner_t, *vdb_scanner_t;
typedef void *hb_result_t, *vdb_result_t;
typedef void *hb_repl_desc_t, *vdb_repl_desc_t;
typedef void *hb_repl_desc_iter_t, *vdb_repl_desc_iter_t;
typedef void *hb_repl_stats_t, *vdb_repl_stats_t;
typedef void *hb_repl_column_t, *vdb_repl_column_t;

typedef struct hb_cell_type {
  byte_t* row;
  size_t row_len;
  byte_t* family;
  size_t family_len;
  byte_t* qualifier;
  size_t qualifier_len;
  byte_t* value;
  size_t value_len;
  int64_t ts;     /* milliseconds; in a mutation, INT64_MAX stands for the server's time */
  int64_t flags_; /* flags_ and private_ are reserved */
  void* private_;
} hb_cell_t;

/* Connections and clients.
 *
 * Connections, clients, admins, scanners and results may be destroyed in any order. */

/* `zk_quorum` is "host:port,..." of the cluster's location service; NULL and "default" are
 * the default cluster. `zk_root` isn't read. Both texts may go when the function returns. Answers
 * EPERM (1) if the cluster can't be reached, or there is no conf/dbclient.conf. After a failure,
 * destroy `*connection` unless it is NULL: a connection is made even if the library's threads can't
 * be started. */
int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection);
/* Makes a connection that works as `user`. If impersonation is off, the connection works as the
 * process's own user instead, and only a line in the log tells so. But if the process had the right
 * to act for other users and has lost it, this connection's operations fail with EACCES (13). */
int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection);
/* The program must not use the connection after this, but its clients and admins go on working. */
int32_t hb_connection_destroy(hb_connection_t connection);

typedef void (*hb_client_flush_cb)(int32_t err, hb_client_t client, void* extra);
typedef void (*hb_client_disconnection_cb)(int32_t err, hb_client_t client, void* extra);

int32_t hb_client_create(hb_connection_t connection, hb_client_t* client);
/* Sends the rows that wait in buffers. Calls back once the callbacks of all earlier mutations and
 * flushes of this client have returned. The code is 0 even if some of these have failed. */
int32_t hb_client_flush(hb_client_t client, hb_client_flush_cb cb, void* extra);
/* Sends the rows that wait in buffers. Calls back once all other callbacks of this client have
 * returned. When this last callback returns, the client is gone. */
int32_t hb_client_destroy(hb_client_t client, hb_client_disconnection_cb cb, void* extra);

/* Gets.
 *
 * A get borrows its key, names, columns and filter until it is destroyed, and reads them between
 * each send and its callback. In that time the get must not be changed, and it can be neither sent
 * again nor destroyed: both fail with EINVAL (22). */

/* `result` is NULL after an error, and if there is no such row. Otherwise you must destroy it. */
typedef void (*hb_get_cb)(int32_t err, hb_client_t client, hb_get_t get, hb_result_t result,
                          void* extra);

int32_t hb_get_create(const byte_t* row, size_t row_len, hb_get_t* get);
int32_t hb_get_set_row(hb_get_t get, const byte_t* row, size_t row_len);
/* `table` is a path, or a name that the rules in core-site.xml turn into a path. */
int32_t hb_get_set_table(hb_get_t get, const char* table, size_t table_len);
/* The namespace doesn't change what is read. hb_result_get_namespace() gives it back. */
int32_t hb_get_set_namespace(hb_get_t get, const char* name_space, size_t name_space_len);
/* Adds a column to read; without a qualifier, the whole family. If single columns of that family
 * are added as well, only these are read. A get without columns reads the whole row. */
int32_t hb_get_add_column(hb_get_t get, const char* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len);
/* A filter is a text such as "PrefixFilter('a') AND ValueFilter(=, 'binary:1')". After EINVAL (22)
 * the get has no filter, not even an earlier one. */
int32_t hb_get_set_filter(hb_get_t get, const byte_t* filter, int32_t filter_len);
/* How many versions of each cell are read: 1 unless this is called. With 0 no row is found. */
int32_t hb_get_set_num_versions(hb_get_t get, int32_t num_versions);
/* Reads only the versions with exactly this time. */
int32_t hb_get_set_timestamp(hb_get_t get, int64_t ts);
/* Reads only the versions from `min_ts` up to `max_ts`, which itself is left out. */
int32_t hb_get_set_timerange(hb_get_t get, int64_t min_ts, int64_t max_ts);
int32_t hb_get_send(hb_client_t client, hb_get_t get, hb_get_cb cb, void* extra);
int32_t hb_get_destroy(hb_get_t get);

/* Puts, deletes, increments and appends.
 *
 * A mutation borrows its key, names, qualifiers and values until it is destroyed. An hb_cell_t
 * itself may go at once, but not the bytes that it points to. Between a send and its callback the
 * mutation must not be changed, and it can be neither sent again nor destroyed: both fail with
 * EINVAL (22). */

/* `result` is NULL, unless the server has answered an increment or append: then it holds the new
 * values, and you must destroy it. It may come with an error, if one of the counters has failed. */
typedef void (*hb_mutation_cb)(int32_t err, hb_client_t client, hb_mutation_t mutation,
                               hb_result_t result, void* extra);

typedef enum {
  DURABILITY_USE_DEFAULT = 0,
  DURABILITY_SKIP_WAL = 1,
  DURABILITY_ASYNC_WAL = 2,
  DURABILITY_SYNC_WAL = 3,
  DURABILITY_FSYNC_WAL = 4
} hb_durability_t;

int32_t hb_put_create(const byte_t* row, size_t row_len, hb_put_t* put);
/* Deletes the whole row, unless a column is added. */
int32_t hb_delete_create(const byte_t* row, size_t row_len, hb_delete_t* del);
int32_t hb_increment_create(const byte_t* row, size_t row_len, hb_increment_t* increment);
int32_t hb_append_create(const byte_t* row, size_t row_len, hb_append_t* append);

int32_t hb_mutation_set_row(hb_mutation_t mutation, const byte_t* row, size_t row_len);
/* `table` is a path, or a name that the rules in core-site.xml turn into a path. */
int32_t hb_mutation_set_table(hb_mutation_t mutation, const char* table, size_t table_len);
/* The namespace doesn't change what is written. */
int32_t hb_mutation_set_namespace(hb_mutation_t mutation, const char* name_space,
                                  size_t name_space_len);
/* Only for puts and deletes. If `bufferable` is true, as it is at first, the library may keep the
 * row for some seconds, to send it together with other rows; hb_client_flush() sends it earlier. If
 * it is false, the row is sent at once. */
int32_t hb_mutation_set_bufferable(hb_mutation_t mutation, bool bufferable);
/* Always answers EOPNOTSUPP (95). */
int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability);

/* Adds a cell, which gets the server's time. Neither qualifier nor value may be empty. */
int32_t hb_put_add_column(hb_put_t put, const byte_t* family, size_t family_len,
                          const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                          size_t value_len);
/* Adds a cell with the time `ts`, in milliseconds. Neither qualifier nor value may be empty. */
int32_t hb_put_add_ts_column(hb_put_t put, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, const byte_t* value,
                             size_t value_len, int64_t ts);
/* Adds a cell, whose qualifier and value may be empty. `cell->row` isn't read. If a put or delete
 * has a qualifier of more than 65,535 bytes, it isn't sent: its callback gets EINVAL (22). */
int32_t hb_put_add_cell(hb_put_t put, const hb_cell_t* cell);
/* Appends `cell->value` to the value that the column has. `cell->row` isn't read. */
int32_t hb_append_add_column(hb_append_t append, const hb_cell_t* cell);
/* Adds `amount` to a counter, which is a cell of 8 bytes in the machine's byte order.
 * `cell->value` isn't read. */
int32_t hb_increment_add_column(hb_increment_t increment, const hb_cell_t* cell, int64_t amount);

/* Has the delete of a whole row delete only the versions up to `ts`. */
int32_t hb_delete_set_timestamp(hb_delete_t del, int64_t ts);
/* Deletes the column's versions up to `ts`; without a qualifier, those of the whole family. */
int32_t hb_delete_add_column(hb_delete_t del, const byte_t* family, size_t family_len,
                             const byte_t* qualifier, size_t qualifier_len, int64_t ts);
/* Deletes only the column's version `ts`. One delete can't have columns from this function and from
 * hb_delete_add_column(): once one of the two has added a column, the other answers EINVAL (22). */
int32_t hb_delete_add_column_exact(hb_delete_t del, const byte_t* family, size_t family_len,
                                   const byte_t* qualifier, size_t qualifier_len, int64_t ts);

int32_t hb_mutation_send(hb_client_t client, hb_mutation_t mutation, hb_mutation_cb cb,
                         void* extra);
int32_t hb_mutation_destroy(hb_mutation_t mutation);

/* Scanners.
 *
 * A scanner borrows its keys, names, columns and filter until it is destroyed. Once the first
 * hb_scanner_next() has begun the scan, all setters answer EINVAL (22). Until hb_scanner_next() has
 * called back, a second hb_scanner_next() and an hb_scanner_destroy() fail with EINVAL (22). */

/* If `err` is 0 and there are no results, the scan is at its end. You must destroy each result; the
 * array itself is gone when the callback returns. */
typedef void (*hb_scanner_cb)(int32_t err, hb_scanner_t scanner, hb_result_t* results,
                              size_t num_results, void* extra);
/* If `err` is EINVAL (22), the scanner hasn't been destroyed. */
typedef void (*hb_scanner_destroy_cb)(int32_t err, hb_scanner_t scanner, void* extra);

int32_t hb_scanner_create(hb_client_t client, hb_scanner_t* scanner);
/* `table` is a path, or a name that the rules in core-site.xml turn into a path. */
int32_t hb_scanner_set_table(hb_scanner_t scanner, const char* table, size_t table_len);
/* The namespace doesn't change what is read. hb_result_get_namespace() gives it back. */
int32_t hb_scanner_set_namespace(hb_scanner_t scanner, const char* name_space,
                                 size_t name_space_len);
/* The scan begins with this row, or with the first row behind it. */
int32_t hb_scanner_set_start_row(hb_scanner_t scanner, const byte_t* row, size_t row_len);
/* The scan ends before this row. But if the start row is the same, the scan reads this one row. */
int32_t hb_scanner_set_end_row(hb_scanner_t scanner, const byte_t* row, size_t row_len);
/* How many versions of each cell are read: 1 unless this is called. With 0 no row is found. */
int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions);
/* How many rows one callback gets at most: 100 unless this sets fewer. With 0 the scan finds no
 * rows. */
int32_t hb_scanner_set_num_max_rows(hb_scanner_t scanner, uint32_t max_rows);
/* Adds a column to read; without a qualifier, the whole family. If single columns of that family
 * are added as well, only these are read. A scan without columns reads whole rows. */
int32_t hb_scanner_add_column(hb_scanner_t scanner, const byte_t* family, size_t family_len,
                              const byte_t* qualifier, size_t qualifier_len);
/* A filter is a text such as "PrefixFilter('a') AND ValueFilter(=, 'binary:1')". After EINVAL (22)
 * the scan has no filter, not even an earlier one. */
int32_t hb_scanner_set_filter(hb_scanner_t scanner, const byte_t* filter, int32_t filter_len);
/* Reads only the versions with exactly this time. */
int32_t hb_scanner_set_timestamp(hb_scanner_t scanner, int64_t ts);
/* Reads only the versions from `min_ts` up to `max_ts`, which itself is left out. */
int32_t hb_scanner_set_timerange(hb_scanner_t scanner, int64_t min_ts, int64_t max_ts);
/* Asks for the next rows. The callback gets EINVAL (22) if the scanner's client is gone. */
int32_t hb_scanner_next(hb_scanner_t scanner, hb_scanner_cb cb, void* extra);
/* Ends the scan and frees the scanner. `cb` may be NULL: then the function itself answers the code
 * of a failure. */
int32_t hb_scanner_destroy(hb_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra);

/* Results.
 *
 * The result owns its cells, all that they point to, and the array of hb_result_get_cells(): they
 * last until the result is destroyed. Cells are ordered by family, then by qualifier, then by time,
 * the newest first. */

/* The next three functions don't copy: they give back the pointers that the program set in the get,
 * mutation or scanner. So the program must still have those bytes. Only the key of a scanned row
 * belongs to the result. */
int32_t hb_result_get_key(hb_result_t result, const byte_t** key, size_t* key_len);
int32_t hb_result_get_table(hb_result_t result, const char** table, size_t* table_len);
int32_t hb_result_get_namespace(hb_result_t result, const char** name_space,
                                size_t* name_space_len);
int32_t hb_result_get_cell_count(hb_result_t result, size_t* count);
/* Finds the newest version of a column, or answers ENOENT (2). The names may go when the function
 * returns. An empty qualifier is refused: look for such a cell among all cells of the result. */
int32_t hb_result_get_cell(hb_result_t result, const byte_t* family, size_t family_len,
                           const byte_t* qualifier, size_t qualifier_len, const hb_cell_t** cell);
/* The first cell has the index 0. Answers ERANGE (34) if the result has fewer cells. */
int32_t hb_result_get_cell_at(hb_result_t result, size_t index, const hb_cell_t** cell);
/* Gives an array with a pointer to each cell. */
int32_t hb_result_get_cells(hb_result_t result, const hb_cell_t*** cells, size_t* count);
int32_t hb_result_destroy(hb_result_t result);

/* Tables and their families.
 *
 * The functions hb_admin_table_... have no callback: they wait for the servers, and return 0 or the
 * error. `table` is a path, or a name that the rules in core-site.xml turn into a path.
 * `name_space` isn't read. No argument needs to outlive its call. */

typedef void (*hb_admin_disconnection_cb)(int32_t err, hb_admin_t admin, void* extra);

int32_t hb_admin_create(hb_connection_t connection, hb_admin_t* admin);
/* Calls back after the callbacks of all the admin's replication requests. `cb` may be NULL: then
 * the function itself answers the code of a failure. */
int32_t hb_admin_destroy(hb_admin_t admin, hb_admin_disconnection_cb cb, void* extra);

/* Describes a column family. Its name is copied. */
int32_t hb_coldesc_create(const byte_t* family, size_t family_len, hb_columndesc* desc);
int32_t hb_coldesc_set_maxversions(hb_columndesc desc, int32_t max_versions);
int32_t hb_coldesc_set_minversions(hb_columndesc desc, int32_t min_versions);
int32_t hb_coldesc_set_ttl(hb_columndesc desc, int32_t seconds);
int32_t hb_coldesc_set_inmemory(hb_columndesc desc, int32_t in_memory);
int32_t hb_coldesc_destroy(hb_columndesc desc);

/* Creates a table with these families. Its folder must exist; otherwise this answers 2. If the
 * servers refuse a family, the new table stays, with the families before that one. */
int32_t hb_admin_table_create(hb_admin_t admin, const char* name_space, const char* table,
                              const hb_columndesc* families, size_t num_families);
/* Answers 0 if there is a table at the path, but also if there is a file or directory. */
int32_t hb_admin_table_exists(hb_admin_t admin, const char* name_space, const char* table);
/* Deletes the table. If the path leads to a file, deletes that. */
int32_t hb_admin_table_delete(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_add_column_family(hb_admin_t admin, const char* name_space,
                                         const char* table, hb_columndesc family);
int32_t hb_admin_table_modify_column_family(hb_admin_t admin, const char* name_space,
                                            const char* table, hb_columndesc family);
/* Disabling a table only sets a mark, which this connection keeps for as long as it has the table
 * open. All operations on the table go on working. hb_admin_table_enabled() answers 0 or
 * HB_ERROR_TABLE_DISABLED. */
int32_t hb_admin_table_enabled(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_enable(hb_admin_t admin, const char* name_space, const char* table);
int32_t hb_admin_table_disable(hb_admin_t admin, const char* name_space, const char* table);

/* Replication.
 *
 * A path is "/vorl/CLUSTER/PATH", or a path of the default cluster. A request borrows its paths
 * until its callback, and a descriptor borrows them until it is destroyed. While a request with a
 * descriptor is under way, the descriptor must not be changed, and destroying it fails with
 * EINVAL (22). */

typedef enum { off = 0, lzf = 2, lz4 = 3, zlib = 4 } hb_compression_type_t;
typedef enum { COPY_IN_PROGRESS = 0, REPLICATING = 1 } hb_replication_state_t;

int32_t hb_create_repl_desc(hb_repl_desc_t* desc);
int32_t hb_repl_desc_set_src(hb_repl_desc_t desc, const char* source);
int32_t hb_repl_desc_set_replica(hb_repl_desc_t desc, const char* replica);
/* Names the table that hb_admin_repl_edit_replica() makes the replica in place of the old one. */
int32_t hb_repl_desc_set_newreplica(hb_repl_desc_t desc, const char* replica);
/* `column` is "family" or "family:qualifier", and is copied. "" stands for all families. */
int32_t hb_repl_desc_add_column(hb_repl_desc_t desc, const char* column, size_t column_len);
int32_t hb_repl_desc_remove_column(hb_repl_desc_t desc, const char* column, size_t column_len);
int32_t hb_repl_desc_clear_columns(hb_repl_desc_t desc);
/* The next five functions set options of the replica. A request sends only options that the program
 * has set. */
int32_t hb_repl_desc_set_synchronous(hb_repl_desc_t desc, bool synchronous);
int32_t hb_repl_desc_set_pause(hb_repl_desc_t desc, bool pause);
int32_t hb_repl_desc_set_throttle(hb_repl_desc_t desc, bool throttle);
int32_t hb_repl_desc_set_encryption(hb_repl_desc_t desc, bool encrypt);
int32_t hb_repl_desc_set_compression(hb_repl_desc_t desc, hb_compression_type_t compression);
/* These two options are for hb_admin_repl_auto_setup(), which refuses both together. */
int32_t hb_repl_desc_set_multimaster(hb_repl_desc_t desc, bool multimaster);
int32_t hb_repl_desc_set_use_existing_replica(hb_repl_desc_t desc, bool use_existing);
int32_t hb_repl_desc_destroy(hb_repl_desc_t desc);

typedef void (*hb_repl_add_replica_cb)(int32_t err, hb_admin_t admin, hb_repl_desc_t desc,
                                       void* extra);
typedef hb_repl_add_replica_cb hb_repl_auto_setup_cb, hb_repl_edit_replica_cb;

/* Adds the replica to the source table's list. Its counterpart is hb_admin_repl_add_upstream(),
 * which adds the source to the replica's list. */
int32_t hb_admin_repl_add_replica(hb_admin_t admin, hb_repl_desc_t desc, hb_repl_add_replica_cb cb,
                                  void* extra);
/* Has the servers set up the replica and copy the table by themselves. If the server doesn't say
 * that it copies tables, the callback gets HB_ERROR_NO_DIRECT_COPY in place of the server's own
 * code, which may be 0 or an error. */
int32_t hb_admin_repl_auto_setup(hb_admin_t admin, hb_repl_desc_t desc, hb_repl_auto_setup_cb cb,
                                 void* extra);
/* Gives an existing replica the columns and options of the descriptor. */
int32_t hb_admin_repl_edit_replica(hb_admin_t admin, hb_repl_desc_t desc,
                                   hb_repl_edit_replica_cb cb, void* extra);

typedef void (*hb_repl_add_upstream_cb)(int32_t err, hb_admin_t admin, const char* source,
                                        const char* replica, void* extra);
typedef hb_repl_add_upstream_cb hb_repl_remove_replica_cb, hb_repl_remove_upstream_cb,
    hb_repl_pause_replica_cb, hb_repl_resume_replica_cb;

int32_t hb_admin_repl_add_upstream(hb_admin_t admin, const char* source, const char* replica,
                                   hb_repl_add_upstream_cb cb, void* extra);
int32_t hb_admin_repl_remove_replica(hb_admin_t admin, const char* source, const char* replica,
                                     hb_repl_remove_replica_cb cb, void* extra);
int32_t hb_admin_repl_remove_upstream(hb_admin_t admin, const char* source, const char* replica,
                                      hb_repl_remove_upstream_cb cb, void* extra);
int32_t hb_admin_repl_pause_replica(hb_admin_t admin, const char* source, const char* replica,
                                    hb_repl_pause_replica_cb cb, void* extra);
int32_t hb_admin_repl_resume_replica(hb_admin_t admin, const char* source, const char* replica,
                                     hb_repl_resume_replica_cb cb, void* extra);

/* `iterator` is gone when the callback returns. It is NULL if the request failed before a server
 * was asked for the list. */
typedef void (*hb_repl_list_replica_cb)(int32_t err, hb_admin_t admin, const char* source,
                                        hb_repl_desc_iter_t iterator, bool refresh, void* extra);
typedef void (*hb_repl_list_upstream_cb)(int32_t err, hb_admin_t admin, const char* replica,
                                         hb_repl_desc_iter_t iterator, void* extra);

/* With `refresh` the servers gather the replicas' statistics anew. */
int32_t hb_admin_repl_list_replica(hb_admin_t admin, const char* source, bool refresh,
                                   hb_repl_list_replica_cb cb, void* extra);
int32_t hb_admin_repl_list_upstream(hb_admin_t admin, const char* replica,
                                    hb_repl_list_upstream_cb cb, void* extra);
/* Gives a descriptor of the next replica or upstream in the list, which you must destroy, or NULL
 * at the end of the list. */
int32_t hb_repl_next_desc(hb_repl_desc_iter_t iterator, hb_repl_desc_t* desc);

/* The texts, columns and statistics that the next functions give last until the descriptor is
 * destroyed. */

/* Gives the path of the listed replica or upstream. For a descriptor that the program has made
 * itself, it gives the path of the source, as it was set. */
int32_t hb_repl_desc_get_table(hb_repl_desc_t desc, char** table);
/* Answers EINVAL (22) for a descriptor that doesn't come from a list. */
int32_t hb_repl_desc_get_uuid(hb_repl_desc_t desc, char** uuid);
int32_t hb_repl_desc_get_replication_state(hb_repl_desc_t desc, hb_replication_state_t* state);
int32_t hb_repl_desc_get_ispaused(hb_repl_desc_t desc, bool* paused);
/* `*compression` stays as it is for an upstream, and if the servers name a compression that the
 * library doesn't know. */
int32_t hb_repl_desc_get_compression(hb_repl_desc_t desc, hb_compression_type_t* compression);
/* The next four functions answer EINVAL (22) if the descriptor is that of an upstream. */
int32_t hb_repl_desc_get_isthrottled(hb_repl_desc_t desc, bool* throttled);
int32_t hb_repl_desc_get_isencrpted(hb_repl_desc_t desc, bool* encrypted);
int32_t hb_repl_desc_get_issynchronous(hb_repl_desc_t desc, bool* synchronous);
int32_t hb_repl_get_stats(hb_repl_desc_t desc, hb_repl_stats_t* stats);
/* An empty list stands for all columns. For a listed replica, this function opens the source table
 * and waits for the servers. */
int32_t hb_repl_get_column_list(hb_repl_desc_t desc, hb_repl_column_t** columns, size_t* count);
int32_t hb_repl_desc_get_family(hb_repl_column_t column, char** family, size_t* family_len);
/* `*qualifier` is NULL if the column stands for its whole family. */
int32_t hb_repl_desc_get_qualifier(hb_repl_column_t column, char** qualifier,
                                   size_t* qualifier_len);

int32_t hb_repl_stats_get_isuptodate(hb_repl_stats_t stats, bool* up_to_date);
int32_t hb_repl_stats_get_minpendingts(hb_repl_stats_t stats, uint64_t* ts);
int32_t hb_repl_stats_get_maxpendingts(hb_repl_stats_t stats, uint64_t* ts);
int32_t hb_repl_stats_get_bucketspending(hb_repl_stats_t stats, uint64_t* buckets);
int32_t hb_repl_stats_get_bytespending(hb_repl_stats_t stats, uint64_t* bytes);
int32_t hb_repl_stats_get_putspending(hb_repl_stats_t stats, uint64_t* puts);
int32_t hb_repl_stats_get_copy_table_percentage(hb_repl_stats_t stats, uint8_t* percentage);
/* Gives the first error that the servers report, or 0 if they report none. */
int32_t hb_repl_stats_get_error_code(hb_repl_stats_t stats, int32_t* code);

/* The log. A program can write lines of its own among those of the library. */

typedef enum {
  HBASE_LOG_LEVEL_INVALID = 0,
  HBASE_LOG_LEVEL_FATAL = 1,
  HBASE_LOG_LEVEL_ERROR = 2,
  HBASE_LOG_LEVEL_WARN = 3,
  HBASE_LOG_LEVEL_INFO = 4,
  HBASE_LOG_LEVEL_DEBUG = 5,
  HBASE_LOG_LEVEL_TRACE = 6
} HBaseLogLevel;

/* The library only stores this level, so that the program can filter its own lines by it. It is
 * INFO at first. */
void hb_log_set_level(HBaseLogLevel level);
HBaseLogLevel hb_log_get_level(void);
/* From now on the library writes each line of its log to `stream` at once. NULL keeps the present
 * stream. The stream is borrowed until another one is set. It becomes fully buffered unless it is
 * stdout or stderr, so the last lines may reach its file only after an fflush(). */
void hb_log_set_stream(FILE* stream);
/* The line is cut at 255 characters. */
void hb_log_message(HBaseLogLevel level, int line, const char* file, const char* function,
                    const char* message);
/* The text has at most 4095 characters, and is good until this thread calls the function again. */
const char* hb_format_log_message(const char* format, ...) __attribute__((format(printf, 1, 2)));

/* The functions whose names begin with vdb_. The next five are declared one by one, because most of
 * them have other arguments than their hb_ twins. */

int32_t vdb_connection_create(const char* hosts, const char* dummy, vdb_connection_t* connection,
                              const char* user);
int32_t vdb_mutation_set_durability(vdb_mutation_t mutation, bool durability);
int32_t vdb_scanner_set_num_versions(vdb_scanner_t scanner, uint32_t num_versions);
void vdb_log_set_stream(FILE* stream);
/* Writes the line as it is, without time, level or place. */
int vdb_log_message(const char* line);

/* All other vdb_ functions: the hb_ twin, the vdb_ name and the number of arguments. */
#define VORL_TABLES_TWINS(TWIN)                                                          \
  TWIN(hb_connection_destroy, vdb_connection_destroy, 1)                                 \
  TWIN(hb_client_create, vdb_client_create, 2)                                           \
  TWIN(hb_client_flush, vdb_client_flush, 3)                                             \
  TWIN(hb_client_destroy, vdb_client_destroy, 3)                                         \
  TWIN(hb_get_create, vdb_get_create, 3)                                                 \
  TWIN(hb_get_set_row, vdb_get_set_row, 3)                                               \
  TWIN(hb_get_set_table, vdb_get_set_table, 3)                                           \
  TWIN(hb_get_set_namespace, vdb_get_set_namespace, 3)                                   \
  TWIN(hb_get_add_column, vdb_get_add_column, 5)                                         \
  TWIN(hb_get_set_filter, vdb_get_set_filter, 3)                                         \
  TWIN(hb_get_set_num_versions, vdb_get_set_num_versions, 2)                             \
  TWIN(hb_get_set_timestamp, vdb_get_set_timestamp, 2)                                   \
  TWIN(hb_get_set_timerange, vdb_get_set_timerange, 3)                                   \
  TWIN(hb_get_send, vdb_get_send, 4)                                                     \
  TWIN(hb_get_destroy, vdb_get_destroy, 1)                                               \
  TWIN(hb_put_create, vdb_put_create, 3)                                                 \
  TWIN(hb_delete_create, vdb_delete_create, 3)                                           \
  TWIN(hb_increment_create, vdb_increment_create, 3)                                     \
  TWIN(hb_append_create, vdb_append_create, 3)                                           \
  TWIN(hb_mutation_set_row, vdb_mutation_set_row, 3)                                     \
  TWIN(hb_mutation_set_table, vdb_mutation_set_table, 3)                                 \
  TWIN(hb_mutation_set_namespace, vdb_mutation_set_namespace, 3)                         \
  TWIN(hb_mutation_set_bufferable, vdb_mutation_set_bufferable, 2)                       \
  TWIN(hb_put_add_column, vdb_put_add_column, 7)                                         \
  TWIN(hb_put_add_ts_column, vdb_put_add_ts_column, 8)                                   \
  TWIN(hb_put_add_cell, vdb_put_add_cell, 2)                                             \
  TWIN(hb_append_add_column, vdb_append_add_column, 2)                                   \
  TWIN(hb_increment_add_column, vdb_increment_add_column, 3)                             \
  TWIN(hb_delete_set_timestamp, vdb_delete_set_timestamp, 2)                             \
  TWIN(hb_delete_add_column, vdb_delete_add_column, 6)                                   \
  TWIN(hb_delete_add_column_exact, vdb_delete_add_column_exact, 6)                       \
  TWIN(hb_mutation_send, vdb_mutation_send, 4)                                           \
  TWIN(hb_mutation_destroy, vdb_mutation_destroy, 1)                                     \
  TWIN(hb_scanner_create, vdb_scanner_create, 2)                                         \
  TWIN(hb_scanner_set_table, vdb_scanner_set_table, 3)                                   \
  TWIN(hb_scanner_set_namespace, vdb_scanner_set_namespace, 3)                           \
  TWIN(hb_scanner_set_start_row, vdb_scanner_set_start_row, 3)                           \
  TWIN(hb_scanner_set_end_row, vdb_scanner_set_end_row, 3)                               \
  TWIN(hb_scanner_set_num_max_rows, vdb_scanner_set_num_max_rows, 2)                     \
  TWIN(hb_scanner_add_column, vdb_scanner_add_column, 5)                                 \
  TWIN(hb_scanner_set_filter, vdb_scanner_set_filter, 3)                                 \
  TWIN(hb_scanner_set_timestamp, vdb_scanner_set_timestamp, 2)                           \
  TWIN(hb_scanner_set_timerange, vdb_scanner_set_timerange, 3)                           \
  TWIN(hb_scanner_next, vdb_scanner_next, 3)                                             \
  TWIN(hb_scanner_destroy, vdb_scanner_destroy, 3)                                       \
  TWIN(hb_result_get_key, vdb_result_get_key, 3)                                         \
  TWIN(hb_result_get_table, vdb_result_get_table, 3)                                     \
  TWIN(hb_result_get_namespace, vdb_result_get_namespace, 3)                             \
  TWIN(hb_result_get_cell_count, vdb_result_get_cell_count, 2)                           \
  TWIN(hb_result_get_cell, vdb_result_get_cell, 6)                                       \
  TWIN(hb_result_get_cell_at, vdb_result_get_cell_at, 3)                                 \
  TWIN(hb_result_get_cells, vdb_result_get_cells, 3)                                     \
  TWIN(hb_result_destroy, vdb_result_destroy, 1)                                         \
  TWIN(hb_admin_create, vdb_admin_create, 2)                                             \
  TWIN(hb_admin_destroy, vdb_admin_destroy, 3)                                           \
  TWIN(hb_coldesc_create, vdb_coldesc_create, 3)                                         \
  TWIN(hb_coldesc_set_maxversions, vdb_coldesc_set_maxversions, 2)                       \
  TWIN(hb_coldesc_set_minversions, vdb_coldesc_set_minversions, 2)                       \
  TWIN(hb_coldesc_set_ttl, vdb_coldesc_set_ttl, 2)                                       \
  TWIN(hb_coldesc_set_inmemory, vdb_coldesc_set_inmemory, 2)                             \
  TWIN(hb_coldesc_destroy, vdb_coldesc_destroy, 1)                                       \
  TWIN(hb_admin_table_create, vdb_admin_table_create, 5)                                 \
  TWIN(hb_admin_table_exists, vdb_admin_table_exists, 3)                                 \
  TWIN(hb_admin_table_delete, vdb_admin_table_delete, 3)                                 \
  TWIN(hb_admin_table_add_column_family, vdb_admin_table_add_column_family, 4)           \
  TWIN(hb_admin_table_modify_column_family, vdb_admin_table_modify_column_family, 4)     \
  TWIN(hb_admin_table_enabled, vdb_admin_table_enabled, 3)                               \
  TWIN(hb_admin_table_enable, vdb_admin_table_enable, 3)                                 \
  TWIN(hb_admin_table_disable, vdb_admin_table_disable, 3)                               \
  TWIN(hb_create_repl_desc, vdb_create_repl, 1)                                          \
  TWIN(hb_repl_desc_set_src, vdb_repl_set_src, 2)                                        \
  TWIN(hb_repl_desc_set_replica, vdb_repl_set_dst, 2)                                    \
  TWIN(hb_repl_desc_set_newreplica, vdb_repl_set_new_replica, 2)                         \
  TWIN(hb_repl_desc_add_column, vdb_repl_add_col, 3)                                     \
  TWIN(hb_repl_desc_remove_column, vdb_repl_remove_col, 3)                               \
  TWIN(hb_repl_desc_clear_columns, vdb_repl_clear_col, 1)                                \
  TWIN(hb_repl_desc_set_synchronous, vdb_repl_set_sync, 2)                               \
  TWIN(hb_repl_desc_set_pause, vdb_repl_set_pause, 2)                                    \
  TWIN(hb_repl_desc_set_throttle, vdb_repl_set_throttle, 2)                              \
  TWIN(hb_repl_desc_set_encryption, vdb_repl_set_encrypt, 2)                             \
  TWIN(hb_repl_desc_set_compression, vdb_repl_set_cmprs, 2)                              \
  TWIN(hb_repl_desc_set_multimaster, vdb_repl_set_mmaster, 2)                            \
  TWIN(hb_repl_desc_set_use_existing_replica, vdb_repl_desc_set_use_existing_replica, 2) \
  TWIN(hb_repl_desc_destroy, vdb_repl_destory_config, 1)                                 \
  TWIN(hb_admin_repl_add_replica, vdb_admin_repl_add_replica, 4)                         \
  TWIN(hb_admin_repl_auto_setup, vdb_admin_repl_auto_setup, 4)                           \
  TWIN(hb_admin_repl_edit_replica, vdb_admin_repl_edit_replica, 4)                       \
  TWIN(hb_admin_repl_add_upstream, vdb_admin_repl_add_upstream, 5)                       \
  TWIN(hb_admin_repl_remove_replica, vdb_admin_repl_remove_replica, 5)                   \
  TWIN(hb_admin_repl_remove_upstream, vdb_admin_repl_remove_upstream, 5)                 \
  TWIN(hb_admin_repl_pause_replica, vdb_admin_repl_pause_replica, 5)                     \
  TWIN(hb_admin_repl_resume_replica, vdb_admin_repl_resume_replica, 5)                   \
  TWIN(hb_admin_repl_list_replica, vdb_admin_repl_list_replica, 5)                       \
  TWIN(hb_admin_repl_list_upstream, vdb_admin_repl_list_upstream, 4)                     \
  TWIN(hb_repl_next_desc, vdb_repl_list_next_desc, 2)                                    \
  TWIN(hb_repl_desc_get_table, vdb_repl_get_table, 2)                                    \
  TWIN(hb_repl_desc_get_uuid, vdb_repl_stats_get_uuid, 2)                                \
  TWIN(hb_repl_desc_get_replication_state, vdb_repl_desc_get_replication_state, 2)       \
  TWIN(hb_repl_desc_get_ispaused, vdb_repl_get_pause, 2)                                 \
  TWIN(hb_repl_desc_get_compression, vdb_repl_get_compress, 2)                           \
  TWIN(hb_repl_desc_get_isthrottled, vdb_repl_get_throttle, 2)                           \
  TWIN(hb_repl_desc_get_isencrpted, vdb_repl_desc_get_isencrpted, 2)                     \
  TWIN(hb_repl_desc_get_issynchronous, vdb_repl_desc_get_issynchronous, 2)               \
  TWIN(hb_repl_get_stats, vdb_repl_get_stats, 2)                                         \
  TWIN(hb_repl_get_column_list, vdb_repl_get_columns, 3)                                 \
  TWIN(hb_repl_desc_get_family, vdb_repl_desc_get_family, 3)                             \
  TWIN(hb_repl_desc_get_qualifier, vdb_repl_desc_get_qualifier, 3)                       \
  TWIN(hb_repl_stats_get_isuptodate, vdb_repl_stats_get_isuptodate, 2)                   \
  TWIN(hb_repl_stats_get_minpendingts, vdb_repl_stats_get_minpendingts, 2)               \
  TWIN(hb_repl_stats_get_maxpendingts, vdb_repl_stats_get_maxpendingts, 2)               \
  TWIN(hb_repl_stats_get_bucketspending, vdb_repl_stats_get_bucketspending, 2)           \
  TWIN(hb_repl_stats_get_bytespending, vdb_repl_stats_get_bytespending, 2)               \
  TWIN(hb_repl_stats_get_putspending, vdb_repl_stats_get_putspending, 2)                 \
  TWIN(hb_repl_stats_get_copy_table_percentage, vdb_repl_stats_get_copy_percentage, 2)   \
  TWIN(hb_repl_stats_get_error_code, vdb_repl_stats_get_error_code, 2)

#define VORL_TABLES_DECLARE(hb, vdb, arguments) __typeof__(hb) vdb;
VORL_TABLES_TWINS(VORL_TABLES_DECLARE)
#undef VORL_TABLES_DECLARE

#ifdef __cplusplus
} /* extern "C" */

extern "C++" {
namespace vorl {
namespace db {
/* Has no effect: no request with a descriptor reads this mark. To have statistics gathered anew,
 * pass `refresh` to hb_admin_repl_list_replica(). */
int32_t vdb_repl_set_refreshnow(vdb_repl_desc_t desc, bool refresh);
}  // namespace db
}  // namespace vorl
}
#endif
#pragma GCC visibility pop

#endif
