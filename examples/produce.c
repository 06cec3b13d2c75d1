/* produce TOPIC COUNT [COMMAND]
 *
 * Sends COUNT records with keys to a topic such as /logs:clicks, and prints how many went to each
 * partition. Half-way it runs the shell command COMMAND, if given: one that kills a server, say.
 */
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <vorl/streams.h>

enum { MOST_PARTITIONS = 4096 };

/* The library copies no key or value, so each record's bytes live until its callback. */
struct click {
  char user[16];
  char text[48];
};

static atomic_long written[MOST_PARTITIONS], failed;

static void must(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "produce: can't %s: %s\n", what, strerror(abs(err)));
  exit(1);
}

/* The callback of each record. Several threads of the library may call it at once. */
static void done(int32_t err, streams_producer_record_t record, int partition, int64_t offset,
                 void* click) {
  (void)offset;
  if (err == 0) {
    ++written[partition];
  } else if (failed++ == 0) {
    fprintf(stderr, "produce: a record has failed: %s\n", strerror(abs(err)));
  }
  streams_producer_record_destroy(record);
  free(click);
}

static void send_click(streams_producer_t producer, streams_topic_partition_t topic, long number) {
  struct click* click = malloc(sizeof *click);
  if (!click) abort();
  const int key_size = snprintf(click->user, sizeof click->user, "user%ld", number % 1000);
  const int value_size = snprintf(click->text, sizeof click->text, "click number %ld", number);
  streams_producer_record_t record;
  must(streams_producer_record_create(topic, click->user, key_size, click->text, value_size,
                                      &record),
       "make a record");
  /* If the library refuses the record, it calls done() with the error, too. */
  streams_producer_send(producer, record, done, click);
}

int main(int argc, char** argv) {
  if (argc < 3 || argc > 4) {
    fputs("usage: produce TOPIC COUNT [COMMAND]\n", stderr);
    return 2;
  }
  const long count = atol(argv[2]);
  streams_producer_t producer;
  streams_topic_partition_t topic;
  int partitions;
  must(streams_producer_create(NULL, &producer), "make a producer");
  /* Partition -1: the library chooses one by each record's key. */
  must(streams_topic_partition_create(argv[1], -1, &topic), "use that name");
  must(streams_producer_get_num_partitions(producer, argv[1], &partitions), "find the topic");

  for (long number = 0; number < count; ++number) {
    if (argc == 4 && number == count / 2 && system(argv[3]) != 0) return 1;
    send_click(producer, topic, number);
  }
  streams_producer_destroy(producer); /* returns after the last callback */
  streams_topic_partition_destroy(topic);

  for (int i = 0; i < partitions; ++i) printf("  partition %d: %ld records\n", i, (long)written[i]);
  printf("  %ld of %ld acknowledged\n", count - failed, count);
  return failed != 0;
}
