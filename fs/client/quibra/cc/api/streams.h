/* Message streams on a cluster: producers and consumers.
 *
 * A topic's full name is its stream's path, a colon and its own name: "/logs/web:clicks" on
 * the default cluster, "/vorl/CLUSTER/logs/web:clicks" on any.
 *
 * Unless it says otherwise a function answers 0 or a positive errno value. A null argument or
 * a handle of another kind gives EINVAL (22) and a line on standard error, and changes nothing. A
 * handle must not be used after it has been destroyed. A forked child gets EINVAL (22) for its
 * parent's producers and consumers, and ENOTCONN (107) for new ones.
 *
 * A thread that has been cancelled ends as it calls the next function of a producer or consumer,
 * unless that flushes or destroys something. A callback must not end its thread.
 */
#ifndef VORL_STREAMS_H
#define VORL_STREAMS_H

#include <stdbool.h>
#include <stdint.h>

/* With VORL_TYPED_HANDLES each kind of handle has a type of its own, for the compiler to check. The
 * library is built so. If you build both it and your program with clang's -fsanitize=undefined,
 * define it too, or the sanitizer reports each callback for its type. */
#ifdef VORL_TYPED_HANDLES
#define VORL_STREAMS_HANDLE(kind) struct kind*
#else
#define VORL_STREAMS_HANDLE(kind) void*
#endif

typedef VORL_STREAMS_HANDLE(streams_config) streams_config_t;
typedef VORL_STREAMS_HANDLE(streams_topic_partition) streams_topic_partition_t;
typedef VORL_STREAMS_HANDLE(streams_producer) streams_producer_t;
typedef VORL_STREAMS_HANDLE(streams_producer_record) streams_producer_record_t;
typedef VORL_STREAMS_HANDLE(streams_consumer) streams_consumer_t;
typedef VORL_STREAMS_HANDLE(streams_consumer_record) streams_consumer_record_t;
typedef void* streams_assign_list_t;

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
 * it returns at once, and the other records are called back later. Once it has begun, a send
 * answers EINVAL (22), in a callback too, and its record isn't called back. */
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
/* EINVAL (22) between a send and its callback. It frees neither key nor value. */
int streams_producer_record_destroy(streams_producer_record_t record);

/* Hands a record over, and may wait for room. The partition is that of the record's handle, else
 * the one of its key, else the one whose turn it is. A missing topic is created, if its stream
 * allows that, else EPERM (1). E2BIG (7) for a value above "message.max.bytes".
 *
 * After 0 the callback runs later, once. For a record that the producer refuses it runs before
 * the send returns, with the same error and the partition -1. Only a bad argument, a record whose
 * last send is still under way included, gets no callback. From its callback on, a record may be
 * sent again. */
int streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                          streams_producer_cb callback, void* ctx);
/* Waits for the callbacks of all records sent before. It answers 0 even if they have failed;
 * EDEADLK in one of the producer's own callbacks, or in one that these are waiting for. */
int streams_producer_flush(streams_producer_t producer);

/* Creates a missing topic, as a send does. The count is as old as "metadata.max.age.ms" at most. */
int streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                        int* num_partitions);
/* Set `*count` to 0 first: it stays so exactly if no record is waiting for its callback. */
int streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* Consuming. Any thread may use a consumer, and several at once. It works as the process's user.
 *
 * Handles and arrays that a callback gets are good until it returns. In a rebalance callback all
 * works but subscribing, assigning and unsubscribing, which answer EDEADLK. Any callback may
 * destroy its consumer. */
typedef void (*streams_rebalance_cb)(streams_topic_partition_t* partitions, uint32_t count,
                                     void* ctx);
typedef void (*streams_commit_cb)(streams_topic_partition_t* partitions, int64_t* offsets,
                                  uint32_t count, int32_t error, void* ctx);

/* `config` may be NULL. EAGAIN (11) while the system has no thread left for it. */
int streams_consumer_create(streams_config_t config, streams_consumer_t* consumer);
/* Commits nothing. Polls that wait end with EINVAL (22), and so do asynchronous commits that
 * haven't begun. Once it has returned, no callback of the consumer runs on another
 * thread, or starts; but in a callback that those wait for it returns at once, and the rest
 * happens later. */
int streams_consumer_destroy(streams_consumer_t consumer);
int streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer, bool* is_part_of_group);

/* What it reads. Each call replaces all that was before; to change between partitions, topics and
 * a pattern, unsubscribe first. Names and handles are copied. A topic may be created later. */

/* A partition starts at its group's cursor. Wait for its last commit before you assign it anew, or
 * it may start at the older cursor. */
int streams_consumer_assign_partitions(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tps, uint32_t tps_size);
/* With a "group.id" the group's members share the partitions. Invalid names are skipped. Either
 * callback may be NULL; `revoke_cb` runs before the partitions go, so it can commit them. With
 * "auto.offset.reset" at "latest", a member that starts while a topic is being made may begin at
 * that topic's end. */
int streams_consumer_subscribe_topics(streams_consumer_t consumer, const char** topics,
                                      uint32_t topics_size, streams_rebalance_cb assign_cb,
                                      streams_rebalance_cb revoke_cb, void* cb_ctx);
/* All topics of a stream whose whole names match, as in "/logs/web:click.*", also those that come
 * later. `topic_blacklist` has the same form and may be NULL; it names those to leave out. Deleted
 * topics take some memory until the subscription ends. */
int streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                     const char* topic_blacklist, streams_rebalance_cb assign_cb,
                                     streams_rebalance_cb revoke_cb, void* cb_ctx);
int streams_consumer_unsubscribe(streams_consumer_t consumer);
/* The partitions that it reads now. The caller destroys each handle, and frees the array. */
int streams_consumer_get_assignment(streams_consumer_t consumer, streams_topic_partition_t** tps,
                                    uint32_t* tps_size);
/* Its topics; none if it has assigned partitions. The caller frees each name, and the array. */
int streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                      uint32_t* topic_size);

/* Waits up to `timeout` ms, and brings one record or none. The caller destroys the record, and
 * the array goes with it. With a `timeout` of 0, the first poll after a subscription waits until
 * that has been made, and brings nothing. EINTR (4) if it was woken. */
int streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                          streams_consumer_record_t** rec_array, uint32_t* records_size);
/* Ends the polls that are waiting now, and no later one. */
int streams_consumer_wakeup(streams_consumer_t consumer);
/* Partitions that it doesn't read are skipped. A paused one stays so through a seek. */
int streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                           uint32_t tps_size);
int streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                            uint32_t tps_size);

/* A record has one message of a partition, or that partition's error. All that it hands out is
 * its own, and good until it is destroyed, which may be after its consumer. */

int streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                streams_topic_partition_t* tp);
int streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs);
/* 0 for a record with a message. */
int streams_consumer_record_get_error(streams_consumer_record_t cr, int32_t* error);
int streams_consumer_record_destroy(streams_consumer_record_t cr);

/* An empty key or value is NULL. */
int streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, void** key,
                        uint32_t* key_size);
int streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, void** value,
                          uint32_t* value_size);
/* -1001 for the end marker of "streams.negativeoffset.record.on.eof". */
int streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset);
/* When its server stored it, in ms since the epoch. */
int streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index, int64_t* timestamp);
/* Always NULL: only Java is told the producer's name. */
int streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                             const char** producer);

/* Commits. A cursor is the offset to go on from. They take effect in the order of the calls, and
 * answer the first error. Partitions that the consumer doesn't read, or has lost to another member
 * of its group, are passed over. Without a "group.id" nothing is stored, and a callback runs
 * before its call returns. To commit before the first poll, ask for the partition's position first,
 * or it may start at the new cursor. */

int streams_consumer_commit_sync(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                 const int64_t* cursors, uint32_t tps_size);
/* The callback gets these very arrays: they and their handles must live until then. */
int streams_consumer_commit_async(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                  const int64_t* cursors, uint32_t tp_size,
                                  streams_commit_cb commit_cb, void* cb_ctx);
/* The positions of all partitions that have advanced. `commit_cb` may be NULL. */
int streams_consumer_commit_all_sync(streams_consumer_t consumer);
int streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                      void* cb_ctx);
/* ENOMSG (42) if nothing has been committed. */
int streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                               int64_t* offset);

/* Positions: the offset that poll goes on from. ENOENT (2), with nothing changed, for a partition
 * that the consumer doesn't read. */

int streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                              int64_t* offset);
int streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                          int64_t offset);
int streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tp, uint32_t tp_size);
/* Behind the last message. A partition whose end can't be found stays where it is. */
int streams_consumer_seek_to_end(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                 uint32_t tp_size);

/* What a stream holds. These need no subscription, and count deleted topics too. A NULL
 * `stream_name` stands for "streams.consumer.default.stream". */

/* ENOENT (2) if there is no such topic, EPERM (1) for an invalid name. */
int streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                        int* num_partitions);
/* Full names, in their order. `stream_name` may end with ":" and a pattern, or be a pattern alone
 * for the default stream. The caller frees each name, and both arrays. */
int streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                 char*** topic_names, int** num_partitions, uint32_t* num_topics);
/* A list of `assignmentSize` entries, one for each topic of each group, or of `group_name` unless
 * that is NULL. After an error it is NULL, or holds what had been read. The caller destroys it.
 * `timeout_ms` isn't used. */
int streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                 const char* group_name, int timeout_ms, uint32_t* num_groups,
                                 uint32_t* assignmentSize, streams_assign_list_t* assignVector);

/* An entry of that list. Its texts, and the array of its members, are its own. */

int streams_assign_info_get_stream(streams_assign_list_t assignInfoVec, int32_t index,
                                   char** stream, uint32_t* stream_size);
int streams_assign_info_get_topic(streams_assign_list_t assignInfoVec, int32_t index, char** topic,
                                  uint32_t* topic_size);
int streams_assign_info_get_groupid(streams_assign_list_t assignInfoVec, int32_t index,
                                    char** group, uint32_t* group_size);
/* EIO (5) if its members couldn't be read. */
int streams_assign_info_get_error(streams_assign_list_t assignInfoVec, int32_t index,
                                  int32_t* error);
/* Members go by their "client.id"; those who share one count as one. */
int streams_assign_info_get_num_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                          uint32_t* num_consumers);
int streams_assign_info_list_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                       char*** consumers, uint32_t* num_consumers);
/* A member's partitions, rising. The caller frees the array. */
int streams_assign_info_get_assignment(streams_assign_list_t assignInfoVec, int32_t index,
                                       int32_t consumerIndex, int32_t** assignments,
                                       uint32_t* size);
/* One entry, while the others keep their places; or all that is left, and the list. */
int streams_assign_info_destroy(streams_assign_list_t assignInfoVec, int32_t index);
int streams_assign_info_destroy_all(streams_assign_list_t assignInfoVec);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
