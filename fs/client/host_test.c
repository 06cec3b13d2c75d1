/* host_test FACE SCENE: tests the library in a foreign program. host_test.sh runs each scene
 * with each face, on a cluster that has the table /table and the stream /stream. */
#define _GNU_SOURCE
#include <errno.h>
#include <link.h>
#include <netinet/in.h>
#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vorl/hdfs.h>
#include <vorl/streams.h>
#include <vorl/tables.h>

enum { ITEMS = 4000, ITEM_SIZE = 1000 };

static const char* scene;
static char items[ITEMS][ITEM_SIZE]; /* each begins with its name */
static atomic_int failures;          /* the last error that a callback has got */

/* Callbacks call this with their result. In the scene "heard", the program ends in the callback. */
static void note(int32_t err) {
  if (err) failures = err;
  if (strcmp(scene, "heard") == 0) exit(err);
}

/* The library's functions for files, tables or streams. Each function here answers 0 or an
 * error. */
struct face {
  const char* name;
  int (*open)(void);
  int (*send)(int item);
  int (*flush)(void);
  int (*read)(int count); /* 0 if the first `count` items are there, and no others */
  int (*close)(void);
};

static hdfsFS fs;
static hdfsFile file;

static int file_open(void) {
  if (!(fs = hdfsConnect("default", 0))) return errno;
  return (file = hdfsOpenFile(fs, scene, O_WRONLY, 0, 0, 0)) ? 0 : errno;
}
static int file_send(int item) {
  return hdfsWrite(fs, file, items[item], ITEM_SIZE) == ITEM_SIZE ? 0 : errno;
}
static int file_flush(void) {
  return hdfsFlush(fs, file) == 0 ? 0 : errno;
}
static int file_read(int count) {
  static char back[sizeof items + 1];
  hdfsFile in = hdfsOpenFile(fs, scene, O_RDONLY, 0, 0, 0);
  if (!in) return errno;
  const tSize length = hdfsRead(fs, in, back, sizeof back);
  hdfsCloseFile(fs, in);
  return length == count * ITEM_SIZE && memcmp(back, items, length) == 0 ? 0 : EBADMSG;
}
static int file_close(void) {
  const int err = hdfsCloseFile(fs, file) == 0 ? 0 : errno;
  return hdfsDisconnect(fs) == 0 ? err : errno;
}

static hb_connection_t connection;
static hb_client_t client;
static sem_t answered;
static int answer, rows_read;

static int await(int refusal) {
  int before;
  if (refusal) return refusal;
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before);
  while (sem_wait(&answered) != 0) continue;
  pthread_setcancelstate(before, NULL);
  return answer;
}
static void on_end(int32_t err, void* handle, void* extra) {
  (void)handle, (void)extra;
  answer = err;
  sem_post(&answered);
}
static void on_put(int32_t err, hb_client_t sender, hb_put_t put, hb_result_t none, void* extra) {
  (void)sender, (void)none, (void)extra;
  note(err);
  hb_mutation_destroy(put);
}
static void on_rows(int32_t err, hb_scanner_t scanner, hb_result_t* rows, size_t n, void* extra) {
  for (size_t i = 0; i < n; i++) {
    const hb_cell_t* cell;
    if (hb_result_get_cell_at(rows[i], 0, &cell) != 0 || cell->value_len != ITEM_SIZE ||
        rows_read == ITEMS || memcmp(cell->value, items[rows_read++], ITEM_SIZE) != 0) {
      err = EBADMSG;
    }
    hb_result_destroy(rows[i]);
  }
  if (err || n == 0) {
    on_end(err, scanner, extra);
  } else {
    hb_scanner_next(scanner, on_rows, extra);
  }
}

static int table_open(void) {
  const int err = hb_connection_create(NULL, NULL, &connection);
  return err ? err : hb_client_create(connection, &client);
}
static int table_send(int item) {
  hb_put_t put;
  hb_put_create((byte_t*)items[item], strlen(items[item]), &put);
  hb_mutation_set_table(put, "/table", 6);
  hb_put_add_column(put, (byte_t*)"f", 1, (byte_t*)"q", 1, (byte_t*)items[item], ITEM_SIZE);
  return hb_mutation_send(client, put, on_put, NULL);
}
static int table_flush(void) {
  const int err = await(hb_client_flush(client, on_end, NULL));
  return err ? err : failures;
}
static int table_read(int count) {
  hb_scanner_t scanner;
  char end[32];
  snprintf(end, sizeof end, "%s~", scene);
  int err = hb_scanner_create(client, &scanner);
  if (err) return err;
  hb_scanner_set_table(scanner, "/table", 6);
  hb_scanner_set_start_row(scanner, (const byte_t*)scene, strlen(scene));
  hb_scanner_set_end_row(scanner, (byte_t*)end, strlen(end));
  err = await(hb_scanner_next(scanner, on_rows, NULL));
  await(hb_scanner_destroy(scanner, on_end, NULL));
  return err ? err : rows_read == count ? 0 : EBADMSG;
}
static int table_close(void) {
  const int err = await(hb_client_destroy(client, on_end, NULL));
  hb_connection_destroy(connection);
  return err;
}

static streams_producer_t producer;
static streams_consumer_t consumer;
static streams_topic_partition_t partition;

static void on_record(int32_t err, streams_producer_record_t record, int id, int64_t at, void* x) {
  (void)id, (void)at, (void)x;
  note(err);
  streams_producer_record_destroy(record);
}

static int stream_open(void) {
  streams_config_t config;
  char topic[32];
  int partitions;
  snprintf(topic, sizeof topic, "/stream:%s", scene);
  streams_config_create(&config);
  streams_config_set(config, "auto.offset.reset", "earliest");
  streams_config_set(config, "streams.parallel.flushers.per.partition", "false");
  if (strcmp(scene, "lost") == 0) streams_config_set(config, "fs.vorl.hardmount", "false");
  if (strcmp(scene, "unsent") == 0) {
    streams_config_set(config, "streams.buffer.max.time.ms", "90000");
  }
  int err = streams_producer_create(config, &producer);
  if (!err) err = streams_producer_get_num_partitions(producer, topic, &partitions);
  if (!err) err = streams_topic_partition_create(topic, 0, &partition);
  if (!err) err = streams_consumer_create(config, &consumer);
  if (!err) err = streams_consumer_assign_partitions(consumer, &partition, 1);
  streams_config_destroy(config);
  return err;
}
static int stream_send(int item) {
  streams_producer_record_t record;
  const int err =
      streams_producer_record_create(partition, NULL, 0, items[item], ITEM_SIZE, &record);
  return err ? err : streams_producer_send(producer, record, on_record, NULL);
}
static int stream_flush(void) {
  const int err = streams_producer_flush(producer);
  return err ? err : failures;
}
static int stream_read(int count) {
  for (int seen = 0; seen < count;) {
    streams_consumer_record_t* records;
    uint32_t n, size = 0;
    void* value;
    int err = streams_consumer_poll(consumer, 1000, &records, &n);
    if (err) return err;
    if (n == 0) continue;
    err = streams_msg_get_value(records[0], 0, &value, &size);
    if (size != ITEM_SIZE || memcmp(value, items[seen++], size) != 0) err = EBADMSG;
    streams_consumer_record_destroy(records[0]);
    if (err) return err;
  }
  int64_t end;
  int err = streams_consumer_seek_to_end(consumer, &partition, 1);
  if (!err) err = streams_consumer_position(consumer, partition, &end);
  return err ? err : end == count ? 0 : EBADMSG;
}
static int stream_close(void) {
  const int err = streams_consumer_destroy(consumer);
  return err | streams_producer_destroy(producer);
}

static const struct face faces[] = {
    {"files", file_open, file_send, file_flush, file_read, file_close},
    {"tables", table_open, table_send, table_flush, table_read, table_close},
    {"streams", stream_open, stream_send, stream_flush, stream_read, stream_close},
};
static const struct face* face;

static void must(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "host_test %s %s: %s: %d\n", face->name, scene, what, err);
  exit(1);
}

static void send_items(int from, int to) {
  for (int item = from; item < to; item++) must(face->send(item), "send");
}

static void finish(int count) {
  must(face->flush(), "flush");
  must(face->read(count), "read");
  must(face->close(), "close");
}

/* Runs in a forked child. Locks that other threads of the parent held stay locked there. */
static void be_child(void) {
  char told[1000] = "";
  const int usual = dup(2), file = memfd_create("told", 0);
  alarm(60);
  dup2(file, 2);
  int err = 0;
  for (int item = ITEMS / 2; item < ITEMS; item++) err |= face->send(item);
  must(!(err | face->flush()), "the child was told that it has written");
  must(!face->read(ITEMS / 2), "the child has read");
  face->close();
  must(!(face->open() || face->send(0) || face->flush()), "the child has begun anew");
  dup2(usual, 2);
  must(pread(file, told, sizeof told - 1, 0) < 0, "read");
  const char* const end = strchr(told, '\n');
  must(!strstr(told, "connect after the fork") || end[1], "the child isn't told why, in one line");
  exit(0);
}

static void have_child(void) {
  int status;
  const pid_t child = fork();
  if (child == 0) be_child();
  must(waitpid(child, &status, 0) == child ? status : errno, "the child");
}

static void fork_in_between(void) {
  enum { CHILDREN = 20, EACH = ITEMS / 2 / CHILDREN };
  for (int i = 0; i < CHILDREN; i++) {
    send_items(i * EACH, (i + 1) * EACH);
    have_child();
  }
  finish(ITEMS / 2);
}

static void send_and_read_all(void) {
  must(face->open(), "open");
  send_items(0, ITEMS);
  finish(ITEMS);
}

static void* open_once(void* unused) {
  face->open();
  return unused;
}

/* Forks while another thread starts the library. The library may refuse to work in a child, but no
 * call there may wait for ever. */
static void fork_while_it_starts(void) {
  enum { CHILDREN = 20 };
  pthread_t opener;
  int status;
  must(pthread_create(&opener, NULL, open_once, NULL), "thread");
  for (int i = 0; i < CHILDREN; i++) {
    if (fork() == 0) {
      alarm(60);
      hdfsSetRpcTimeout(60);
      hdfsSetThreads(4);
      face->open();
      _exit(0);
    }
    usleep(200);
  }
  for (int i = 0; i < CHILDREN; i++) must(wait(&status) < 0 || status != 0, "a child");
  pthread_join(opener, NULL);
}

static atomic_int stuck; /* threads that hold a lock of the C library for good */

static void stay(void) {
  stuck++;
  while (1) pause();
}
static int stay_here(struct dl_phdr_info* library, size_t size, void* unused) {
  (void)library, (void)size, (void)unused;
  stay();
  return 0;
}
static void* list_libraries(void* unused) {
  dl_iterate_phdr(stay_here, unused);
  return NULL;
}

static __thread volatile int registers;
static void nothing(void) {}
static void* register_for_the_exit(void* unused) {
  registers = 1;
  while (1) atexit(nothing);
  return unused;
}
/* atexit() calls this one now and then, and holds its lock meanwhile. */
void* calloc(size_t count, size_t size) {
  extern void* __libc_calloc(size_t, size_t);
  if (registers) stay();
  return __libc_calloc(count, size);
}

static void* set_options(void* unused) {
  while (1) (void)(hdfsSetRpcTimeout(60) + hdfsSetThreads(4));
  return unused;
}

/* Forks before the library is in use, but while other threads hold locks or set options. The
 * children can use the library. */
static void fork_before_it_starts(void) {
  enum { CHILDREN = 5 };
  pthread_t thread;
  int status;
  must(pthread_create(&thread, NULL, list_libraries, NULL), "thread");
  must(pthread_create(&thread, NULL, register_for_the_exit, NULL), "thread");
  must(pthread_create(&thread, NULL, set_options, NULL), "thread");
  while (stuck < 2) usleep(1000);
  for (int i = 0; i < CHILDREN; i++) {
    if (fork() == 0) {
      alarm(60);
      must(face->open(), "open in a child");
      must(face->send(0) | face->flush(), "send in a child");
      _exit(0);
    }
    must(wait(&status) < 0 || status != 0, "a child");
  }
  _exit(0); /* exit() would wait for the lock */
}

static volatile sig_atomic_t signals;

static void on_signal(int number) {
  (void)number;
  signals++;
}

static void interrupt_all_the_time(void) {
  const struct sigaction without_restart = {.sa_handler = on_signal};
  const struct itimerval often = {{0, 200}, {0, 200}};
  sigaction(SIGALRM, &without_restart, NULL);
  setitimer(ITIMER_REAL, &often, NULL);
}

static void* send_on(void* unused) {
  for (int item = 0;; item = (item + 1) % ITEMS) face->send(item);
  return unused;
}
static void* flush_and_read_on(void* unused) {
  while (1) (void)(face->flush() + face->read(ITEMS));
  return unused;
}

/* Starts threads that use the library while main() forks or returns. */
static void go_on_in_threads(void) {
  pthread_t threads[2];
  must(pthread_create(&threads[0], NULL, send_on, NULL), "thread");
  must(pthread_create(&threads[1], NULL, flush_and_read_on, NULL), "thread");
  usleep(20 * 1000);
}

/* The program has no standard streams. The library's listening socket, and the connections that it
 * accepts, must not get their numbers. */
static void connect_without_streams(void) {
  struct sockaddr_in me = {.sin_family = AF_INET};
  socklen_t size = sizeof me;
  int listens = 0, peer = 2;
  must(face->open(), "open");
  while (!listens && ++peer < 100) {
    getsockopt(peer, SOL_SOCKET, SO_ACCEPTCONN, &listens, &(socklen_t){sizeof listens});
  }
  must(!listens || getsockname(peer, (struct sockaddr*)&me, &size), "nobody listens");
  peer = fcntl(socket(AF_INET, SOCK_STREAM, 0), F_DUPFD, 100);
  close(0);
  must(connect(peer, (struct sockaddr*)&me, size), "connect");
  usleep(100 * 1000);
  for (int i = 0; i < 3; i++) must(fcntl(i, F_GETFD) >= 0, "the library has a standard stream");
  exit(0);
}

/* The program was started without standard streams, and its own files have the streams' numbers. */
static void be_without_streams(void) {
  int own[3];
  struct stat status;
  stderr = fdopen(9, "w");
  if (fork() == 0) connect_without_streams();
  must(wait(&own[0]) < 0 || own[0] != 0, "its child");
  for (int i = 0; i < 3; i++) must((own[i] = memfd_create("own", 0)) != i, "its file's number");
  must(hdfsConnect("nowhere.invalid", 0) != NULL, "a cluster that can't be found");
  for (int i = 0; i < 3; i++) {
    fstat(own[i], &status);
    must(status.st_size != 0, "the library writes into its file");
    close(own[i]);
  }
  send_and_read_all();
  for (int i = 0; i < 3; i++) must(fcntl(i, F_GETFD) >= 0, "the library has a standard stream");
}

static int sent;

static void* send_until_cancelled(void* unused) {
  for (; sent < ITEMS; sent++) {
    must(face->send(sent) | (sent % 8 ? 0 : face->flush()), "send");
  }
  return unused;
}

/* Cancels threads while they call the library. Each ends when it makes its next call. */
static void cancel_senders(void) {
  while (sent < ITEMS) {
    pthread_t sender;
    must(pthread_create(&sender, NULL, send_until_cancelled, NULL), "thread");
    usleep(sent % 1000);
    pthread_cancel(sender);
    pthread_join(sender, NULL);
  }
  finish(ITEMS);
}

static void close_late(void) {
  must(face->flush() | face->close(), "close");
}

/* Ends with unsent data. A forked child ends with the same data, too, but doesn't have to send
 * it. */
static void leave_unsent(void) {
  send_items(0, 1);
  if (fork() == 0) exit(0);
  wait(NULL);
}

/* Standard error is a full pipe that nobody reads. Neither a forked child's call nor the end of a
 * program with unsent data may wait for a reader. */
static void be_unheard(void) {
  int ends[2], status;
  must(pipe(ends), "pipe");
  fcntl(ends[1], F_SETFL, O_NONBLOCK);
  while (write(ends[1], "x", 1) == 1) continue;
  fcntl(ends[1], F_SETFL, 0);
  dup2(ends[1], 2);
  if (fork() == 0) {
    alarm(60);
    _exit(!(face->send(0) | face->flush()));
  }
  alarm(60);
  if (wait(&status) < 0 || status != 0) _exit(1);
  send_items(0, 1);
}

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  for (face = faces; strcmp(face->name, argv[1]) != 0;) face++;
  scene = argv[2];
  sem_init(&answered, 0, 0);
  for (int i = 0; i < ITEMS; i++) {
    memset(items[i], 'a' + i % 26, ITEM_SIZE);
    sprintf(items[i], "%.8s%05d", scene, i);
  }

  if (strcmp(scene, "lost") == 0) return face->open() == 0; /* there is no cluster to find */
  if (strcmp(scene, "closed") == 0) return be_without_streams(), 0;
  if (strcmp(scene, "start") == 0) return fork_while_it_starts(), 0;
  if (strcmp(scene, "early") == 0) return fork_before_it_starts(), 0;
  if (strcmp(scene, "signal") == 0) interrupt_all_the_time();
  if (strcmp(scene, "late") == 0) atexit(close_late);
  must(face->open(), "open");
  if (strcmp(scene, "late") == 0 || strcmp(scene, "unsent") == 0) return leave_unsent(), 0;
  if (strcmp(scene, "heard") == 0) return send_items(0, 1), face->flush();
  if (strcmp(scene, "unheard") == 0) return be_unheard(), 0;
  if (strcmp(scene, "fork") == 0) return fork_in_between(), 0;
  if (strcmp(scene, "cancel") == 0) return cancel_senders(), 0;
  send_items(0, ITEMS);
  if (strcmp(scene, "exit") == 0) return go_on_in_threads(), 0;
  if (strcmp(scene, "crowd") == 0) {
    go_on_in_threads();
    for (int i = 0; i < 5; i++) have_child();
    return 0;
  }
  finish(ITEMS);
  must(strcmp(scene, "signal") == 0 && signals == 0, "no signal has come");
  return 0;
}
