/* Tests how the installed functions for tables answer bad arguments, and what they log. */
#define _POSIX_C_SOURCE 200809L
#include <vorl/tables.h>

#include <errno.h>
#include <semaphore.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* The library writes its log here, and new_lines reads it back through the same descriptor. */
static FILE* log_stream;
static int failures;

static int called_back; /* the code that a callback has got, or Nobody if none was called */
/* Has to differ from 0 and from the error codes, as those are what a callback may get. */
enum { Nobody = 9999 };

/* Answers what was logged since the last call. */
static const char* new_lines(void) {
  /* The answer points into this one buffer, so the next call overwrites it. As expect calls
     new_lines too, a text from here is good for only one check. */
  static char lines[8192];
  static off_t seen;
  ssize_t got;
  /* The log may still be in the buffer of the stream, where pread would not see it. */
  fflush(log_stream);
  /* Reading at an offset leaves the write position of the stream alone, so the log goes on at its
     end. One call takes at most 8191 bytes, and the rest is left for the next. */
  got = pread(fileno(log_stream), lines, sizeof lines - 1, seen);
  if (got < 0) exit(1);
  seen += got;
  lines[got] = '\0';
  return lines;
}

/* The tested call is an argument, so it has run, and has logged and called back, before this
   begins. A mismatch is counted and printed but does not end the test. An empty `text` is found in
   any log. */
static void expect(int line, int answer, int code, int callback_code, const char* text) {
  const char* lines = new_lines();
  if (answer != code || called_back != callback_code || !strstr(lines, text)) {
    fprintf(stderr, "line %d: answer %d, callback %d, log: %s\n", line, answer, called_back, lines);
    failures++;
  }
  /* Forgets the callback, so that the next check sees only its own. */
  called_back = Nobody;
}
/* For calls that must answer by their return value alone. A callback would change called_back and
   fail the check. */
#define ANSWERS(code, call, text) expect(__LINE__, call, code, Nobody, text)
#define WORKS(call) ANSWERS(0, call, "")
#define REFUSED(call, text) ANSWERS(EINVAL, call, text)
/* For calls that report through their callback: they return 0 even for a bad argument, and the
   callback gets the code. It has to come before the call returns, since nothing here waits for it. */
#define CALLS_BACK(code, call, text) expect(__LINE__, call, 0, code, text)
/* A true condition becomes 0, which is what WORKS expects. The condition is evaluated before
   expect reads the log. */
#define HOLDS(condition) WORKS(!(condition))

#pragma GCC diagnostic ignored "-Wunused-parameter"
/* These callbacks only note the code. Their other parameters are plain pointers, as handles are
   too. */
static void on_row(int32_t err, void* client, void* op, void* result, void* extra) {
  called_back = err;
}
static void on_batch(int32_t err, void* scanner, void** results, size_t count, void* extra) {
  called_back = err;
}
static void on_end(int32_t err, void* handle, void* extra) {
  called_back = err;
}
static void on_desc(int32_t err, void* admin, void* desc, void* extra) {
  called_back = err;
}
static void on_paths(int32_t err, void* admin, const char* src, const char* dst, void* extra) {
  called_back = err;
}
static void on_replicas(int32_t err, void* admin, const char* src, void* it, bool r, void* extra) {
  called_back = err;
}
static void on_upstreams(int32_t err, void* admin, const char* replica, void* it, void* extra) {
  called_back = err;
}

/* Serves as row key, family, qualifier and value, mostly with length 1. results() also compares a
   pointer with it. */
static byte_t x[] = "f";
/* Takes the place of a handle of any kind where a call is expected to fail. What it holds is not
   used. */
static void* out;
/* connections() fills these three handles, and the functions after it use them, so it has to run
   before them. */
static hb_connection_t connection;
static hb_client_t client;
static hb_admin_t admin;

static void connections(void) {
  REFUSED(hb_connection_create(NULL, NULL, NULL), "connection handle pointer is NULL");
  REFUSED(hb_connection_create_as_user(NULL, NULL, "no one", &out),
          "Unable to get user id for the user no one");
  /* Unlike "no one", this user is expected to exist. The call works, but the log has to say that
     the user of the process is used instead. The connection then serves the whole test. */
  ANSWERS(0, hb_connection_create_as_user(NULL, NULL, "nobody", &connection),
          "Impersonation is disabled; all attempts at impersonation will use the process user");
  REFUSED(hb_connection_destroy(NULL), "connection handle is NULL");
  REFUSED(hb_client_create(NULL, &out), "connection handle is NULL");
  REFUSED(hb_client_create(connection, NULL), "client handle pointer is NULL");
  REFUSED(hb_admin_create(connection, NULL), "admin pointer is NULL");
  /* Both calls answer 0 when they work, so the joined expression is 0 only if neither fails. The
     same form is used for longer chains below. */
  WORKS(hb_client_create(connection, &client) || hb_admin_create(connection, &admin));
  /* A handle knows its kind, so passing the client here is refused and leaves it usable. */
  REFUSED(hb_connection_destroy(client), "connection handle is of another kind");
  REFUSED(hb_client_flush(client, NULL, NULL), "callback is NULL");
  /* Without a callback the error can only be returned. The client has to survive this refusal, as
     the later tests still use it. */
  REFUSED(hb_client_destroy(client, NULL, NULL), "callback is NULL");
  CALLS_BACK(EINVAL, hb_client_flush(NULL, on_end, NULL), "client handle is NULL");
  /* Here there is a callback, so the error goes to it. The admin handle is refused as a client and
     stays alive. */
  CALLS_BACK(EINVAL, hb_client_destroy(admin, on_end, NULL), "client handle is of another kind");
  /* Nothing is waiting to be sent, so the flush calls back with 0 before it returns. */
  CALLS_BACK(0, hb_client_flush(client, on_end, NULL), "");
}

static void row_reads(void) {
  hb_get_t get;
  /* Several arguments are bad at once, so the message also shows which check comes first. */
  REFUSED(hb_get_create(NULL, 0, NULL), "get pointer is NULL");
  REFUSED(hb_get_create(NULL, 1, &get), "row key is NULL");
  REFUSED(hb_get_create(x, 0, &get), "row key len is 0");
  WORKS(hb_get_create(x, 1, &get));
  REFUSED(hb_get_set_row(NULL, x, 1), "get handle is NULL");
  REFUSED(hb_get_set_table(get, "/t", 0), "table name len is 0");
  REFUSED(hb_get_set_namespace(get, NULL, 1), "namespace is NULL");
  REFUSED(hb_get_add_column(get, "f", 0, x, 1), "family len is 0");
  REFUSED(hb_get_set_filter(get, NULL, 1), "Could not serialize filter string: (nil)");
  /* Only three bytes belong to the filter. The newline right after "Non" in the expected text
     shows that the length was kept and nothing behind it was read. */
  REFUSED(hb_get_set_filter(get, (const byte_t*)"Nonsense", 3), "filter string: Non\n");
  /* The text itself is a proper filter, so it is the length that is refused. */
  REFUSED(hb_get_set_filter(get, (const byte_t*)"KeyOnlyFilter()", -1), "Could not serialize");
  REFUSED(hb_get_set_timestamp(get, -1), "timestamp cannot be negative");
  REFUSED(hb_get_set_timestamp(get, INT64_MAX), "timestamp is too large");
  REFUSED(hb_get_set_timerange(get, 0, -1), "timestamp cannot be negative");
  REFUSED(hb_get_send(client, get, NULL, NULL), "callback is NULL");
  CALLS_BACK(EINVAL, hb_get_send(NULL, get, on_row, NULL), "client handle is NULL");
  CALLS_BACK(EINVAL, hb_get_send(client, NULL, on_row, NULL), "get handle is NULL");
  /* The only attempt to set a table so far was refused, so the get still has none. */
  CALLS_BACK(EINVAL, hb_get_send(client, get, on_row, NULL),
             "Table (nil) could not be interpretted as Vorl Table");
  /* The length takes just "/none" out of the longer text. The next check finds that name in the
     log, followed directly by a full stop. */
  WORKS(hb_get_set_table(get, "/none and more", 5));
  CALLS_BACK(ENOENT, hb_get_send(client, get, on_row, NULL),
             "Could not prepare get request for table /none. err");
  CALLS_BACK(EINVAL, hb_mutation_send(client, get, on_row, NULL), "is of another kind");
  REFUSED(hb_mutation_destroy(get), "mutation handle is of another kind");
  /* The failed sends have not taken the get away from the caller, who still has to destroy it. */
  WORKS(hb_get_destroy(get));
}

static void mutations(void) {
  hb_mutation_t put, del, exact, increment, append;
  /* Only the family is set. Null with length 0 stands for no qualifier and no value, which
     hb_put_add_cell accepts below. */
  hb_cell_t cell = {NULL, 0, x, 1, NULL, 0, NULL, 0, 0, 0, NULL};
  REFUSED(hb_put_create(NULL, 1, NULL), "row key is NULL");
  REFUSED(hb_delete_create(x, 1, NULL), "delete pointer is NULL");
  REFUSED(hb_increment_create(x, 0, &out), "row key len is 0");
  REFUSED(hb_append_create(x, 1, NULL), "append pointer is NULL");
  /* There are two deletes because the two ways of adding a column cannot be mixed in one handle,
     as is checked further down. */
  WORKS(hb_put_create(x, 1, &put) || hb_delete_create(x, 1, &del) ||
        hb_delete_create(x, 1, &exact) || hb_increment_create(x, 1, &increment) ||
        hb_append_create(x, 1, &append));
  REFUSED(hb_mutation_set_row(put, x, 0), "row key len is 0");
  REFUSED(hb_mutation_set_namespace(put, "n", 0), "namespace name len is 0");
  REFUSED(hb_mutation_set_bufferable(append, false), "Cannot set bufferable property");
  /* The answer is the same for any handle, even NULL, so the call does not get as far as checking
     it. */
  ANSWERS(EOPNOTSUPP, hb_mutation_set_durability(NULL, DURABILITY_SYNC_WAL), "");
  REFUSED(hb_put_add_column(NULL, x, 1, x, 1, x, 1), "put handle is NULL");
  REFUSED(hb_put_add_column(del, x, 1, x, 1, x, 1), "put handle is of another kind");
  REFUSED(hb_put_add_column(put, NULL, 1, x, 1, x, 1), "family name is NULL");
  /* A pointer and its length have to agree. A pointer with length 0 is refused, and so is NULL
     with length 1, but NULL with 0 is accepted where the part may be left out. */
  REFUSED(hb_put_add_column(put, x, 1, x, 0, x, 1), "qualifier name len is 0");
  REFUSED(hb_put_add_column(put, x, 1, x, 1, x, 0), "value len is 0");
  REFUSED(hb_put_add_ts_column(put, x, 1, x, 1, x, 1, -1), "timestamp cannot be negative");
  REFUSED(hb_put_add_cell(put, NULL), "cell handle is NULL");
  WORKS(hb_put_add_cell(put, &cell));
  REFUSED(hb_increment_add_column(append, &cell, 1), "increment handle is of another kind");
  /* From here on the cell gets one more bad field at a time, and the earlier ones stay bad. Each
     message therefore names the newest, which tells that it is checked before the others. */
  cell.value_len = 1;
  REFUSED(hb_append_add_column(append, &cell), "value is NULL");
  cell.qualifier_len = 1;
  REFUSED(hb_increment_add_column(increment, &cell, 1), "qualifier name is NULL");
  cell.family = NULL;
  REFUSED(hb_put_add_cell(put, &cell), "family name is NULL");
  cell.ts = -1;
  REFUSED(hb_put_add_cell(put, &cell), "cell timestamp cannot be negative");
  REFUSED(hb_delete_set_timestamp(del, -1), "timestamp cannot be negative");
  REFUSED(hb_delete_add_column(exact, x, 1, NULL, 1, 0), "qualifier name is NULL");
  /* This marks `del` as one that deletes up to a timestamp, and the next call marks `exact` as one
     that deletes single versions. After that, each refuses the other way. */
  WORKS(hb_delete_add_column(del, x, 1, NULL, 0, 0));
  /* Here -1 is accepted as a timestamp, while hb_delete_set_timestamp has just refused it. */
  WORKS(hb_delete_add_column_exact(exact, x, 1, x, 1, -1));
  REFUSED(hb_delete_add_column_exact(del, x, 1, x, 1, 0),
          "delete handle has cells <= specific timestamp marked for deletion");
  REFUSED(hb_delete_add_column(exact, x, 1, x, 1, 0),
          "delete handle has cells with specific timestamp marked for deletion");
  REFUSED(hb_mutation_send(client, put, NULL, NULL), "callback is NULL");
  CALLS_BACK(EINVAL, hb_mutation_send(client, NULL, on_row, NULL), "mutation handle is NULL");
  /* The put has a cell by now but no table, so this gets past the checks of the handles. */
  CALLS_BACK(EINVAL, hb_mutation_send(client, put, on_row, NULL),
             "table name not set for the mutation handle");
}

static void scanners(void) {
  hb_scanner_t scanner;
  REFUSED(hb_scanner_create(NULL, NULL), "client handle is NULL");
  REFUSED(hb_scanner_create(client, NULL), "scanner pointer is NULL");
  WORKS(hb_scanner_create(client, &scanner));
  REFUSED(hb_scanner_set_num_versions(NULL, 1), "scanner handle is NULL");
  REFUSED(hb_scanner_set_namespace(scanner, "n", 0), "namespace name len is 0");
  REFUSED(hb_scanner_set_start_row(scanner, NULL, 1), "start row is NULL");
  REFUSED(hb_scanner_set_end_row(scanner, x, 0), "stop row len is 0");
  REFUSED(hb_scanner_set_timestamp(scanner, INT64_MAX), "timestamp is too large");
  REFUSED(hb_scanner_set_timerange(scanner, -1, 5), "min timestamp cannot be negative");
  /* The upper end has to be greater than the lower one; equal ends are refused as well. */
  REFUSED(hb_scanner_set_timerange(scanner, 5, 5), "max timestamp cannot be <= min timestamp");
  REFUSED(hb_scanner_add_column(scanner, NULL, 1, x, 1), "family is NULL");
  REFUSED(hb_scanner_set_filter(scanner, NULL, 0), "Could not serialize filter string");
  REFUSED(hb_scanner_next(scanner, NULL, NULL), "callback is NULL");
  CALLS_BACK(EINVAL, hb_scanner_next(NULL, on_batch, NULL), "scanner handle is NULL");
  /* No table was set, which comes out only when rows are asked for. */
  CALLS_BACK(EINVAL, hb_scanner_next(scanner, on_batch, NULL), "could not be interpretted");
  CALLS_BACK(EINVAL, hb_scanner_destroy(NULL, on_end, NULL), "scanner handle is NULL");
  /* The handle is checked before the callback. With both missing, the error is returned, while the
     call above passes the same error to on_end. */
  REFUSED(hb_scanner_destroy(NULL, NULL, NULL), "scanner handle is NULL");
}

/* A caller may pass strlen(line) - 1 as a length. For an empty line, that is -1. */
static void negative_lengths(void) {
  /* Becomes the largest size_t. The arrays passed with it have only a few bytes, so the length has
     to be refused before anything is read. */
  const size_t less = -1;
  const char* const text = "len is too large";
  hb_cell_t cell = {NULL, 0, x, 1, x, 1, x, 1, 0, 0, NULL};
  hb_get_t get;
  hb_mutation_t put, del, increment;
  hb_scanner_t scanner;
  hb_repl_desc_t desc;
  WORKS(hb_get_create(x, 1, &get) || hb_put_create(x, 1, &put) || hb_delete_create(x, 1, &del) ||
        hb_increment_create(x, 1, &increment) || hb_scanner_create(client, &scanner) ||
        hb_create_repl_desc(&desc));
  REFUSED(hb_get_create(x, less, &out), text);
  /* This is 2147483648, the first length that does not fit into a signed 32-bit integer. It shows
     that the limit is not just a check for -1. */
  REFUSED(hb_put_create(x, (size_t)INT32_MAX + 1, &out), text);
  REFUSED(hb_get_set_row(get, x, less), text);
  REFUSED(hb_get_set_table(get, "/t", less), text);
  REFUSED(hb_get_set_namespace(get, "n", less), text);
  REFUSED(hb_get_add_column(get, "f", less, x, 1), text);
  REFUSED(hb_get_add_column(get, "f", 1, x, less), text);
  REFUSED(hb_mutation_set_row(put, x, less), text);
  REFUSED(hb_mutation_set_table(put, "/t", less), text);
  REFUSED(hb_put_add_column(put, x, less, x, 1, x, 1), text);
  REFUSED(hb_put_add_column(put, x, 1, x, less, x, 1), text);
  REFUSED(hb_put_add_column(put, x, 1, x, 1, x, less), text);
  REFUSED(hb_delete_add_column(del, x, 1, x, less, 0), text);
  REFUSED(hb_delete_add_column_exact(del, x, 1, x, less, 0), text);
  /* The cell was good until now, so the value length alone is the reason for the refusal. */
  cell.value_len = less;
  REFUSED(hb_put_add_cell(put, &cell), text);
  cell.qualifier_len = less;
  REFUSED(hb_increment_add_column(increment, &cell, 1), text);
  REFUSED(hb_scanner_set_table(scanner, "/t", less), text);
  REFUSED(hb_scanner_set_start_row(scanner, x, less), text);
  REFUSED(hb_scanner_set_end_row(scanner, x, less), text);
  REFUSED(hb_scanner_add_column(scanner, x, less, x, 1), text);
  REFUSED(hb_scanner_add_column(scanner, x, 1, x, less), text);
  REFUSED(hb_repl_desc_add_column(desc, "f", less), text);
  REFUSED(hb_coldesc_create(x, less, &out), text);
  /* Here the number counts column families and is not the length of a text, but the limit is the
     same. */
  REFUSED(hb_admin_table_create(admin, NULL, "/u", &out, less), text);
}

static sem_t has_result;
/* May run on another thread. The result is stored before the semaphore is raised, so results()
   sees it once its wait is over. The increment is not destroyed here, because results() still
   passes it to a call. */
static void keep_result(int32_t err, void* sender, void* op, void* result, void* to) {
  *(hb_result_t*)to = result;
  sem_post(&has_result);
}

static void results(void) {
  hb_cell_t column = {NULL, 0, x, 1, x, 1, NULL, 0, 0, 0, NULL};
  hb_increment_t increment;
  hb_result_t result;
  const hb_cell_t* cell;
  const byte_t* key;
  size_t length;
  sem_init(&has_result, 0, 0);
  /* An increment gives back a result with one cell, which the checks below need. The wait is last
     in the chain, so if an earlier step fails, the test does not wait for a callback that will not
     come. */
  WORKS(hb_increment_create(x, 1, &increment) || hb_mutation_set_table(increment, "/t", 2) ||
        hb_increment_add_column(increment, &column, 1) ||
        hb_mutation_send(client, increment, keep_result, &result) || sem_wait(&has_result));
  /* The key is the very pointer that was passed in, not a copy, so the memory of a row key has to
     outlive the result. */
  HOLDS(hb_result_get_key(result, &key, &length) == 0 && key == x && length == 1);
  REFUSED(hb_result_get_key(NULL, &key, &length), "result handle is NULL");
  REFUSED(hb_result_get_key(result, &key, NULL), "row key len pointer is NULL");
  REFUSED(hb_result_get_table(result, NULL, &length), "table name pointer is NULL");
  REFUSED(hb_result_get_cell_count(result, NULL), "cell count pointer is NULL");
  REFUSED(hb_result_get_cell(result, x, 1, NULL, 1, &cell), "qualifier is NULL");
  REFUSED(hb_result_get_cell(result, x, 1, x, 0, &cell), "qualifier name len is 0");
  REFUSED(hb_result_get_cell(result, x, -1, x, 1, &cell), "family name len is too large");
  /* Only the "g" counts, and the result has no such family. Not finding a cell is answered with
     ENOENT, not as a bad argument. */
  ANSWERS(ENOENT, hb_result_get_cell(result, (const byte_t*)"gh", 1, x, 1, &cell), "");
  REFUSED(hb_result_get_cell_at(result, 0, NULL), "cell handle pointer is NULL");
  /* The one incremented column is at index 0, so index 1 is just past the end. */
  ANSWERS(ERANGE, hb_result_get_cell_at(result, 1, &cell), "");
  REFUSED(hb_result_get_cells(result, NULL, &length), "cells pointer is NULL");
  REFUSED(hb_result_destroy(increment), "result handle is of another kind");
}

static void administration(void) {
  hb_repl_desc_t desc;
  char* text;
  size_t length;
  bool flag;
  REFUSED(hb_admin_table_exists(NULL, NULL, "/t"), "admin handle is NULL");
  REFUSED(hb_admin_table_enable(admin, NULL, NULL), "tableName is NULL");
  /* The name has no leading slash, so it is not the path of a table. */
  REFUSED(hb_admin_table_delete(admin, NULL, "t"), "Table t could not be interpretted");
  REFUSED(hb_admin_table_create(admin, NULL, "/u", NULL, 1), "is NULL");
  REFUSED(hb_admin_table_add_column_family(admin, NULL, "/t", NULL), "descriptor handle is NULL");
  REFUSED(hb_coldesc_create(x, 0, NULL), "family name len is 0");
  REFUSED(hb_coldesc_create(x, 1, NULL), "column descriptor handle pointer is NULL");
  REFUSED(hb_coldesc_set_ttl(NULL, 1), "column descriptor handle is NULL");
  CALLS_BACK(EINVAL, hb_admin_destroy(NULL, on_end, NULL), "admin handle is NULL");

  REFUSED(hb_create_repl_desc(NULL), "hb_repl_t pointer is NULL");
  WORKS(hb_create_repl_desc(&desc));
  REFUSED(hb_repl_desc_set_src(desc, NULL), "src pointer is NULL");
  REFUSED(hb_repl_desc_set_newreplica(desc, NULL), "new replica pointer is NULL");
  REFUSED(hb_repl_desc_set_pause(NULL, true), "hb_repl_t pointer is NULL");
  REFUSED(hb_repl_desc_add_column(desc, NULL, 1), "column pointer is NULL");
  REFUSED(hb_repl_desc_destroy(NULL), "repl handle is NULL");
  REFUSED(hb_repl_desc_get_table(NULL, &text), "table descriptor is NULL");
  REFUSED(hb_repl_desc_get_family(NULL, &text, &length), "is NULL");
  REFUSED(hb_repl_stats_get_isuptodate(NULL, &flag), "stats handle is NULL");
  /* The descriptor is a proper handle but not one for statistics, so its kind gives it away. */
  REFUSED(hb_repl_stats_get_isuptodate(desc, &flag), "stats handle is of another kind");
  REFUSED(hb_repl_next_desc(NULL, &out), "is NULL");
  REFUSED(hb_admin_repl_add_replica(admin, desc, NULL, NULL), "callback is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_add_replica(NULL, desc, on_desc, NULL), "admin handle is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_auto_setup(admin, NULL, on_desc, NULL),
             "replication handle is NULL");
  /* The descriptor is still empty, and the source is the first thing missed. Once it is set below,
     the next call complains about the replica instead. */
  CALLS_BACK(EINVAL, hb_admin_repl_edit_replica(admin, desc, on_desc, NULL), "src table is NULL");
  WORKS(hb_repl_desc_set_src(desc, "/t"));
  CALLS_BACK(EINVAL, hb_admin_repl_add_replica(admin, desc, on_desc, NULL),
             "replica table is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_add_upstream(admin, NULL, "/u", on_paths, NULL),
             "source table is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_pause_replica(admin, "/t", NULL, on_paths, NULL),
             "replica table is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_list_replica(admin, NULL, false, on_replicas, NULL),
             "source table is NULL");
  CALLS_BACK(EINVAL, hb_admin_repl_list_upstream(admin, NULL, on_upstreams, NULL),
             "replica table is NULL");
}

static void own_lines(void) {
  /* The result is cut to 4095 characters, and a mark at 4085 tells the loss: 5000 - 4086 = 914,
     with five digits. For 200000 it is 195914, and the sixth digit pushes out the closing bracket. */
  const char* text = hb_format_log_message("%5000d", 7);
  HOLDS(strlen(text) == 4095 && !strcmp(text + 4084, " ...(00914)"));
  text = hb_format_log_message("%200000d", 7);
  HOLDS(strlen(text) == 4095 && !strcmp(text + 4085, "...(195914"));
  /* Exactly 4095 characters still fit, so the text ends in its own last digit and has no mark. */
  HOLDS(!strcmp(hb_format_log_message("%4095d", 7) + 4093, " 7"));

  hb_log_message(HBASE_LOG_LEVEL_WARN, 12, "file.c", "work", "text");
  text = new_lines();
  /* Date and time take 19 characters, and a comma and milliseconds follow up to 23. The level is
     padded to five characters. Comparing from '@' to the end also shows that nothing else was
     logged. */
  HOLDS(text[19] == ',' && !strncmp(text + 23, " WARN  ", 7) &&
        !strcmp(strchr(text, '@'), "@file.c(work#12): text\n"));
  /* NULL has to leave the stream as it was, since the next message is still looked for in
     log_stream. */
  hb_log_set_stream(NULL);
  hb_log_message((HBaseLogLevel)9, 1, "f", "g", hb_format_log_message("%300d", 7));
  text = new_lines();
  /* The message alone has 300 characters, so the whole log line was cut to 256. A level without a
     name shows as question marks. */
  HOLDS(strlen(text) == 256 && strstr(text, " ????? "));

  hb_log_set_level((HBaseLogLevel)7);
  /* The bad level was refused and the old one kept. The message was logged by the call before, but
     nobody has read the log since, so it is found here. */
  ANSWERS(HBASE_LOG_LEVEL_INFO, hb_log_get_level(),
          "@log(hb_log_set_level#229): Invalid log level: 7");
  /* This value is accepted and read back as 0. The tests after this one still look for messages,
     so it must not silence the log. */
  hb_log_set_level(HBASE_LOG_LEVEL_INVALID);
  WORKS(hb_log_get_level());
}

int main(void) {
  /* A static variable starts as 0, which would look like a callback that reported success. */
  called_back = Nobody;
  hb_log_set_stream(log_stream = tmpfile());
  /* Skips what may have been logged so far. */
  new_lines();
  /* Comes first because it expects the level the library starts with. */
  own_lines();
  connections();
  row_reads();
  mutations();
  scanners();
  negative_lengths();
  results();
  administration();
  return failures != 0;
}
