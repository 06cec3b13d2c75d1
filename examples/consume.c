/* consume TOPIC GROUP NAME [COUNT]
 *
 * Reads a topic such as /logs:clicks as the member NAME of a group, from where the group has left
 * off, and prints partition, offset, key and value of each message. It ends after COUNT messages,
 * or with Ctrl-C. If you start several of these programs, they share the partitions.
 *
 * It commits only what it has printed: after a crash some lines may come twice, but none is lost.
 */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vorl/streams.h>

static const char* name;
static volatile sig_atomic_t stopped;

static void stop(int signal) {
  stopped = signal;
}

static void must(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "consume: can't %s: %s\n", what, strerror(err));
  exit(1);
}

/* The library calls assigned() and revoked(), and so this function, on a thread of its own. */
static void tell(const char* verb, streams_topic_partition_t* partitions, uint32_t count) {
  char ids[256] = "";
  for (uint32_t i = 0; i < count && strlen(ids) < sizeof ids - 16; ++i) {
    int id;
    streams_topic_partition_get_partition_id(partitions[i], &id);
    sprintf(ids + strlen(ids), " %d", id);
  }
  fprintf(stderr, "  %s %s partitions%s\n", name, verb, ids);
}

static void assigned(streams_topic_partition_t* partitions, uint32_t count, void* unused) {
  (void)unused;
  tell("gets", partitions, count);
}

static void revoked(streams_topic_partition_t* partitions, uint32_t count, void* unused) {
  (void)unused;
  tell("gives up", partitions, count);
}

/* Prints the record's message. Returns how many messages were printed: 0 if it holds an error. */
static int print(streams_consumer_record_t record) {
  streams_topic_partition_t partition;
  int id;
  int32_t err;
  streams_consumer_record_get_topic_partition(record, &partition);
  streams_topic_partition_get_partition_id(partition, &id);
  streams_consumer_record_get_error(record, &err);
  if (err != 0) { /* Other partitions go on, and the library tries this one again. */
    fprintf(stderr, "consume: partition %d: %s\n", id, strerror(err));
    return 0;
  }
  int64_t offset;
  void *key, *value;
  uint32_t key_size, value_size;
  streams_msg_get_offset(record, 0, &offset);
  streams_msg_get_key(record, 0, &key, &key_size);
  streams_msg_get_value(record, 0, &value, &value_size);
  printf("%d %lld %.*s: %.*s\n", id, (long long)offset, (int)key_size, key ? (char*)key : "",
         (int)value_size, value ? (char*)value : "");
  return 1;
}

static void commit(streams_consumer_t consumer) {
  if (fflush(stdout) != 0) exit(1);
  const int err = streams_consumer_commit_all_sync(consumer);
  if (err != 0) fprintf(stderr, "consume: a commit has failed: %s\n", strerror(err));
}

int main(int argc, char** argv) {
  if (argc < 4 || argc > 5) {
    fputs("usage: consume TOPIC GROUP NAME [COUNT]\n", stderr);
    return 2;
  }
  const char* topic = argv[1];
  const long count = argc == 5 ? atol(argv[4]) : -1;
  name = argv[3];
  /* streams_consumer_subscribe_topics would skip an invalid name and return 0. */
  if (!streams_is_full_path_valid(topic, NULL)) {
    fprintf(stderr, "consume: %s is no topic's name; one looks like /logs:clicks\n", topic);
    return 2;
  }
  signal(SIGINT, stop);
  signal(SIGTERM, stop);

  streams_config_t config;
  streams_consumer_t consumer;
  streams_config_create(&config);
  must(streams_config_set(config, "group.id", argv[2]), "use that group");
  must(streams_config_set(config, "client.id", name), "use that name");
  streams_config_set(config, "auto.offset.reset", "earliest");
  streams_config_set(config, "enable.auto.commit", "false");
  must(streams_consumer_create(config, &consumer), "make a consumer");
  streams_config_destroy(config);
  must(streams_consumer_subscribe_topics(consumer, &topic, 1, assigned, revoked, NULL),
       "subscribe");

  for (long printed = 0; printed != count && !stopped;) {
    streams_consumer_record_t* records;
    uint32_t found;
    must(streams_consumer_poll(consumer, 100, &records, &found), "poll");
    if (found) {
      printed += print(records[0]);
      streams_consumer_record_destroy(records[0]);
    }
    if (!found || printed % 1000 == 0) commit(consumer);
  }
  commit(consumer); /* streams_consumer_destroy commits nothing */
  streams_consumer_destroy(consumer);
  return 0;
}
