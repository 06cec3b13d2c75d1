/* Message streams on a cluster: producers and consumers.
 *
 * A topic's full name is its stream's path, a colon and its own name: "/logs/web:clicks" on
 * the default cluster, "/vorl/CLUSTER/logs/web:clicks" on any.
 *
 * Unless it says otherwise a function answers 0 or a positive errno value. A null argument or
 * a handle of another kind gives EINVAL and a line on standard error, and changes nothing. A
 * handle must not be used after it has been destroyed.
 */
#ifndef VORL_STREAMS_H
#define VORL_STREAMS_H

#include <stdbool.h>
#include <stdint.h>

typedef struct streams_config* streams_config_t;
typedef struct streams_topic_partition* streams_topic_partition_t;
typedef struct streams_producer* streams_producer_t;
typedef struct streams_producer_record* streams_producer_record_t;
typedef struct streams_consumer* streams_consumer_t;
typedef struct streams_consumer_record* streams_consumer_record_t;

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/* Settings. A producer or consumer copies them when it is created, so they may be changed or
 * destroyed right after. One thread at a time may change them. */

int streams_config_create(streams_config_t* config);
/* Both texts are copied. Numbers are digits alone; truth values are "true" and "false". */
int streams_config_set(streams_config_t config, const char* param_name, const char* value);
/* To standard output. */
int streams_config_print(streams_config_t config);
int streams_config_destroy(streams_config_t config);

/* The library's version. The text is the caller's, for the second function. */

int streams_vorl_build_version_get(char** version);
void streams_vorl_build_version_destroy(char* version);

/* Names. A topic's own has 1 to 255 letters, digits, "_", "-" and ".", and is neither "." nor
 * "..". */

/* 1 for a full name, else 0. With `isRegex`, which may be NULL, other characters pass too,
 * and make it a pattern. */
int streams_is_full_path_valid(const char* fullPath, bool* isRegex);

/* A partition of a topic. Any thread may use the handle, with any producer or consumer. */

/* The full name is copied. With a `partition_id` of -1 a producer chooses the partition. */
int streams_topic_partition_create(const char* topic_name, int partition_id,
                                   streams_topic_partition_t* tp);
/* The text is the handle's, and lives as long. It lacks the default cluster's "/vorl/CLUSTER"
 * once a producer or consumer has been created. */
int streams_topic_partition_get_topic_name(streams_topic_partition_t tp, const char** topic_name);
int streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id);
int streams_topic_partition_destroy(streams_topic_partition_t tp);

/* Producing. Any thread may use a producer, and several at once. It works as the process's user.
 *
 * A callback tells how a record has ended: with 0, the index of its partition and its offset
 * there, or with an error, which may be negated, and the offset -1. Callbacks run on threads of
 * the library, several at once. One may send, without ever waiting for room, and may destroy the
 * record, its topic partition and the producer. */
typedef void (*streams_producer_cb)(int32_t err, streams_producer_record_t record, int partition_id,
                                    int64_t offset, void* ctx);

/* `config` may be NULL. */
int streams_producer_create(streams_config_t config, streams_producer_t* producer);
/* Sends what waits, and returns after the last callback. In one of the producer's own callbacks
 * it returns at once, and the other records are called back later. */
int streams_producer_destroy(streams_producer_t producer);

/* Nothing is copied: key, value and `tp` must live, unchanged, until the record's callback has
 * begun. A key or value that is absent is NULL with the size 0. */
int streams_producer_record_create(streams_topic_partition_t tp, const void* key, uint32_t key_size,
                                   const void* value, uint32_t value_size,
                                   streams_producer_record_t* record);
/* These answer what the record was created with. It all stays the caller's. */
int streams_producer_record_get_key(streams_producer_record_t record, const void** key,
                                    uint32_t* key_size);
int streams_producer_record_get_value(streams_producer_record_t record, const void** value,
                                      uint32_t* value_size);
int streams_producer_record_get_topic_partition(streams_producer_record_t record,
                                                streams_topic_partition_t* tp);
/* EINVAL between a send and its callback. It frees neither key nor value. */
int streams_producer_record_destroy(streams_producer_record_t record);

/* Hands a record over, and may wait for room. The partition is that of the record's handle, else
 * the one of its key, else the one whose turn it is. A missing topic is created, if its stream
 * allows that (else EPERM). E2BIG for a value above "message.max.bytes".
 *
 * After 0 the callback runs later, once. For a record that the producer refuses it runs before
 * the send returns, with the same error and the partition -1. Only a bad argument, a record whose
 * last send is still under way included, gets no callback. From its callback on, a record may be
 * sent again. */
int streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                          streams_producer_cb callback, void* ctx);
/* Waits for the callbacks of all records sent before. It answers 0 even if they have failed;
 * EDEADLK in one of the producer's own callbacks. */
int streams_producer_flush(streams_producer_t producer);

/* Creates a missing topic, as a send does. The count is as old as "metadata.max.age.ms" at most. */
int streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                        int* num_partitions);
/* Set `*count` to 0 first: it stays so exactly if no record is waiting for its callback. */
int streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* Consuming. */

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
