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

/* Producing. */

/* Consuming. */

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
