/* Message streams on a cluster: producers and consumers.
 *
 * The full name of a topic is the path of its stream, a colon and the topic's own name:
 * "/logs/web:clicks" on the default cluster, "/vorl/CLUSTER/logs/web:clicks" on any cluster.
 *
 * Unless its comment says otherwise, a function answers 0 or a positive errno value. A null
 * argument or a handle of another kind gives EINVAL (22) and a line on standard error, and changes
 * nothing. A handle must not be used after it has been destroyed. A forked child gets EINVAL (22)
 * if it uses a producer, a consumer or a consumer's record of its parent, and ENOTCONN (107) if it
 * creates a producer or consumer.
 *
 * A program may hold a lock while it calls these functions, and take it in its callbacks, if the
 * lock is reentrant: some functions may run a callback on the calling thread before they return.
 * But hold no such lock in a function that waits for callbacks on other threads. These are the
 * functions that flush or destroy something, and some that change what a consumer reads. The
 * comments say which functions do either.
 *
 * A thread that has been cancelled (pthread_cancel) ends when it calls its next function of a
 * producer or consumer. But a function that flushes or destroys something does its work first. A
 * callback must not end its thread.
 */
#ifndef VORL_STREAMS_H
#define VORL_STREAMS_H

#include <stdbool.h>
#include <stdint.h>

/* With VORL_TYPED_HANDLES defined, each kind of handle has a type of its own, and the compiler
 * refuses a handle of the wrong kind. The library itself is built with it. If you build both the
 * library and your program with clang's -fsanitize=undefined, define it for your program too, or
 * the sanitizer reports each callback for its type. */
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
/* `value` is copied. A number has digits only; a truth value is "true" or "false". */
int streams_config_set(streams_config_t config, const char* param_name, const char* value);
/* Prints the settings to standard output. */
int streams_config_print(streams_config_t config);
int streams_config_destroy(streams_config_t config);

/* The library's version. The caller owns the text, and frees it with
 * streams_vorl_build_version_destroy(). */

int streams_vorl_build_version_get(char** version);
void streams_vorl_build_version_destroy(char* version);

/* Names. A topic's own name has 1 to 255 characters, which are letters, digits, "_", "-" and ".".
 * It is neither "." nor "..". */

/* Answers 1 if `fullPath` is the full name of a topic, else 0. Unless `isRegex` is NULL, the answer
 * is also 1 if the topic's own name has other characters. Such a name is a pattern, and then
 * `*isRegex` becomes true. */
int streams_is_full_path_valid(const char* fullPath, bool* isRegex);

/* A partition of a topic. Any thread may use the handle, with any producer or consumer. */

/* `topic_name` is a full name, and is copied. If `partition_id` is -1, the producer chooses the
 * partition of each record. */
int streams_topic_partition_create(const char* topic_name, int partition_id,
                                   streams_topic_partition_t* tp);
/* The text belongs to the handle, and is valid until the handle is destroyed. Once the process has
 * created a producer or consumer, the default cluster's "/vorl/CLUSTER" is left out of it. */
int streams_topic_partition_get_topic_name(streams_topic_partition_t tp, const char** topic_name);
int streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id);
int streams_topic_partition_destroy(streams_topic_partition_t tp);

/* Producing. Any thread may use a producer, also several threads at once. The producer writes as
 * the process's user.
 *
 * The callback of a record tells how its send has ended. If `err` is 0, the record is stored at
 * `offset` in the partition with the index `partition_id`. Otherwise `err` is an errno value, which
 * may be negated, and `offset` is -1. Callbacks run on threads of the library, several at once. A
 * callback may send records; there a send never waits for room. It may also destroy the record, its
 * topic partition and the producer. */
typedef void (*streams_producer_cb)(int32_t err, streams_producer_record_t record, int partition_id,
                                    int64_t offset, void* ctx);

/* `config` may be NULL. */
int streams_producer_create(streams_config_t config, streams_producer_t* producer);
/* Sends the records that still wait, and waits for all callbacks. Once this function has begun,
 * streams_producer_send answers EINVAL (22) and doesn't run the record's callback.
 *
 * In a callback of this producer the function returns at once, and the other records' callbacks run
 * later. The same happens in a callback of another producer or consumer, if a callback of this
 * producer is waiting for that callback to end. */
int streams_producer_destroy(streams_producer_t producer);

/* Nothing is copied: key, value and `tp` must live, unchanged, until the record's callback has
 * begun. For a record without a key or value, pass NULL and the size 0. */
int streams_producer_record_create(streams_topic_partition_t tp, const void* key, uint32_t key_size,
                                   const void* value, uint32_t value_size,
                                   streams_producer_record_t* record);
/* These three functions give what the record was created with. Key, value and topic partition still
 * belong to the caller. */
int streams_producer_record_get_key(streams_producer_record_t record, const void** key,
                                    uint32_t* key_size);
int streams_producer_record_get_value(streams_producer_record_t record, const void** value,
                                      uint32_t* value_size);
int streams_producer_record_get_topic_partition(streams_producer_record_t record,
                                                streams_topic_partition_t* tp);
/* Frees neither key nor value. Answers EINVAL (22) if the record has been sent and its callback
 * hasn't begun yet. */
int streams_producer_record_destroy(streams_producer_record_t record);

/* Hands a record over to the producer. While the producer has no room for it, the function waits,
 * but goes on after a while if no callback returns: these may need a lock that the caller holds.
 * The record goes to the partition that its topic partition names. If that names none (-1), the
 * record's key decides, and records without a key go to the partitions in turn. A missing topic is
 * created if its stream allows that; otherwise the answer is EPERM (1). A value larger than
 * "message.max.bytes" gives E2BIG (7).
 *
 * If the answer is 0, the callback runs once, on a thread of the library. If the producer refuses
 * the record, the callback runs before this function returns, with the same error and the partition
 * -1. There is no callback if an argument is bad, or if the record was sent before and its callback
 * hasn't begun yet. Once its callback has begun, a record may be sent again. */
int streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                          streams_producer_cb callback, void* ctx);
/* Waits until the callbacks of all records that were sent before have run. Answers 0 even if
 * records have failed. In a callback of this producer the function doesn't wait, but answers
 * EDEADLK (35). The same happens in a callback of another producer or consumer, if a callback of
 * this producer is waiting for that callback to end. */
int streams_producer_flush(streams_producer_t producer);

/* The number of a topic's partitions. Creates a missing topic, as a send does. The number may be
 * out of date by "metadata.max.age.ms" at most. */
int streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                        int* num_partitions);
/* Adds to `*count` the number of partitions that have records whose callbacks haven't run yet. So
 * set `*count` to 0 first. */
int streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* Consuming. Any thread may use a consumer, also several threads at once. The consumer reads as the
 * process's user.
 *
 * A rebalance callback gets partitions of one topic. `assign_cb` gets those that are new to the
 * consumer, or if it has no "group.id", all that it reads of the topic now. `revoke_cb` gets those
 * that the consumer is about to give up. A commit callback gets the partitions of the commit with
 * their cursors, and the first error of these partitions, or 0.
 *
 * The handles and arrays that a callback gets are valid until it returns. A rebalance callback may
 * call all functions of its consumer, but those that subscribe, assign or unsubscribe answer
 * EDEADLK (35) there. Any callback may destroy its consumer. */
typedef void (*streams_rebalance_cb)(streams_topic_partition_t* partitions, uint32_t count,
                                     void* ctx);
typedef void (*streams_commit_cb)(streams_topic_partition_t* partitions, int64_t* offsets,
                                  uint32_t count, int32_t error, void* ctx);

/* `config` may be NULL. Answers EAGAIN (11) if the system has no threads left for the consumer. */
int streams_consumer_create(streams_config_t config, streams_consumer_t* consumer);
/* Commits nothing. Polls that are waiting end with EINVAL (22), and so do asynchronous commits that
 * haven't begun. If the consumer has no "group.id" and isn't destroyed in one of its callbacks,
 * `revoke_cb` runs once more for each topic, but the consumer's functions answer EINVAL (22) there.
 * The function waits for the consumer's callbacks on other threads, and runs the last ones itself.
 * When it returns, no callback is running on another thread, and none starts any more.
 *
 * There is one exception: you call the function in a callback, and a callback of this consumer on
 * another thread is waiting for that callback to end. Then the function returns at once, and the
 * consumer's last callbacks run later. */
int streams_consumer_destroy(streams_consumer_t consumer);
int streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer, bool* is_part_of_group);

/* What a consumer reads. Each of these calls replaces all that the consumer read before. To change
 * from partitions to topics or to a pattern, or back, unsubscribe first. Names and handles are
 * copied. A topic may be created after the call.
 *
 * If the consumer has a "group.id", functions that subscribe or unsubscribe don't wait for its
 * rebalance callbacks, which run on threads of the library, one at a time. A callback of the former
 * subscription may still be running then, so `cb_ctx` must live until the consumer is destroyed.
 *
 * Without a "group.id", these functions run the callbacks for all partitions that they revoke or
 * assign before they return. If another thread is in a rebalance callback, they first wait for its
 * end, however long it takes. So does streams_consumer_assign_partitions, also with a "group.id".
 * Hold no lock in these calls that a rebalance callback takes, not even a reentrant one. */

/* Reads a partition from the cursor that the consumer's group has committed for it. If a commit for
 * the partition is under way, wait for its end before you assign the partition again, or the
 * consumer may start at the older cursor. */
int streams_consumer_assign_partitions(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tps, uint32_t tps_size);
/* With a "group.id", the members of the group share the partitions: each partition is read by one
 * of them. Invalid names are skipped. Either callback may be NULL. `revoke_cb` runs before the
 * consumer gives partitions up, so it can still commit their offsets. If "auto.offset.reset" is
 * "latest", a member that starts while a topic is being created may begin at that topic's end. */
int streams_consumer_subscribe_topics(streams_consumer_t consumer, const char** topics,
                                      uint32_t topics_size, streams_rebalance_cb assign_cb,
                                      streams_rebalance_cb revoke_cb, void* cb_ctx);
/* Reads all topics of a stream whose names match the pattern, as in "/logs/web:click.*", also
 * topics that are created later. The pattern has to match the whole name. `topic_blacklist` has the
 * same form, and topics that match it are left out; it may be NULL. Deleted topics take some memory
 * until the subscription ends. */
int streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                     const char* topic_blacklist, streams_rebalance_cb assign_cb,
                                     streams_rebalance_cb revoke_cb, void* cb_ctx);
int streams_consumer_unsubscribe(streams_consumer_t consumer);
/* The partitions that the consumer reads now. The caller destroys each handle, and frees the
 * array. */
int streams_consumer_get_assignment(streams_consumer_t consumer, streams_topic_partition_t** tps,
                                    uint32_t* tps_size);
/* The topics that the consumer has subscribed to; none if it was assigned partitions instead. The
 * caller frees each name, and the array. */
int streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                      uint32_t* topic_size);

/* Waits up to `timeout` ms, and gives one record or none. The caller destroys the record, which
 * also frees the array. With a `timeout` of 0, the first poll after a subscription waits up to a
 * second until the subscription has been made, and gives no record. Answers EINTR (4) if
 * streams_consumer_wakeup has ended the wait. */
int streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                          streams_consumer_record_t** rec_array, uint32_t* records_size);
/* Ends the polls that are waiting now. Later polls wait as usual. */
int streams_consumer_wakeup(streams_consumer_t consumer);
/* Partitions that the consumer doesn't read are skipped. A paused partition stays paused after a
 * seek. */
int streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                           uint32_t tps_size);
int streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                            uint32_t tps_size);

/* A record has one message of a partition, or that partition's error. What these functions give
 * belongs to the record, and is valid until the record is destroyed. A record may outlive its
 * consumer. */

int streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                streams_topic_partition_t* tp);
int streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs);
/* `*error` is 0 for a record with a message. */
int streams_consumer_record_get_error(streams_consumer_record_t cr, int32_t* error);
int streams_consumer_record_destroy(streams_consumer_record_t cr);

/* An empty key or value is NULL. */
int streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, void** key,
                        uint32_t* key_size);
int streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, void** value,
                          uint32_t* value_size);
/* If "streams.negativeoffset.record.on.eof" is "true", an empty message with the offset -1001 tells
 * that the consumer has come to the end of the partition. */
int streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset);
/* The time at which the server stored the message, in ms since the epoch. */
int streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index, int64_t* timestamp);
/* Always NULL: only Java is told the producer's name. */
int streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                             const char** producer);

/* Commits. They store a cursor for each partition: the offset from which the consumer's group goes
 * on reading. Commits take effect in the order of the calls, and each call answers the first error
 * of its partitions. Partitions that the consumer doesn't read, or has lost to another member of
 * its group, are skipped. Without a "group.id" nothing is stored, and the callback of an
 * asynchronous commit runs before the function returns. Before you commit a partition that hasn't
 * been polled yet, ask for its position, or the consumer itself may start at the new cursor. */

int streams_consumer_commit_sync(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                 const int64_t* cursors, uint32_t tps_size);
/* The callback gets the caller's own arrays. They and their handles must live until it has run. */
int streams_consumer_commit_async(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                  const int64_t* cursors, uint32_t tp_size,
                                  streams_commit_cb commit_cb, void* cb_ctx);
/* These two commit the position of each partition that has been read further since its last commit.
 * `commit_cb` may be NULL. */
int streams_consumer_commit_all_sync(streams_consumer_t consumer);
int streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                      void* cb_ctx);
/* The committed cursor of a partition. Answers ENOMSG (42) if there is none. */
int streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                               int64_t* offset);

/* Positions. The position of a partition is the offset from which the next poll goes on. If the
 * consumer doesn't read one of the partitions, these functions answer ENOENT (2) and change
 * nothing. */

int streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                              int64_t* offset);
int streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                          int64_t offset);
int streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                       const streams_topic_partition_t* tp, uint32_t tp_size);
/* Sets each position behind the partition's last message. If a partition's end can't be found, its
 * position stays as it was, and the error is answered. */
int streams_consumer_seek_to_end(streams_consumer_t consumer, const streams_topic_partition_t* tp,
                                 uint32_t tp_size);

/* What a stream holds. These functions need no subscription, and list deleted topics too. A NULL
 * `stream_name` stands for "streams.consumer.default.stream". */

/* Answers ENOENT (2) if there is no such topic, and EPERM (1) for an invalid name. */
int streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                        int* num_partitions);
/* The full names of a stream's topics, sorted, and how many partitions each topic has.
 * `stream_name` may end with ":" and a pattern. A pattern alone is for the default stream. The
 * caller frees each name, and both arrays. */
int streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                 char*** topic_names, int** num_partitions, uint32_t* num_topics);
/* Lists which members of a group read which partitions. The list has one entry for each topic of
 * each group, `*assignmentSize` in all. Unless `group_name` is NULL, it has only the entries of
 * that group. After an error the list is NULL, or holds the entries that had been read. The caller
 * destroys it. `timeout_ms` isn't used. */
int streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                 const char* group_name, int timeout_ms, uint32_t* num_groups,
                                 uint32_t* assignmentSize, streams_assign_list_t* assignVector);

/* These functions read one entry of a list that streams_consumer_list_groups has given. The texts,
 * and the array of the group's members, belong to the entry. */

int streams_assign_info_get_stream(streams_assign_list_t assignInfoVec, int32_t index,
                                   char** stream, uint32_t* stream_size);
int streams_assign_info_get_topic(streams_assign_list_t assignInfoVec, int32_t index, char** topic,
                                  uint32_t* topic_size);
int streams_assign_info_get_groupid(streams_assign_list_t assignInfoVec, int32_t index,
                                    char** group, uint32_t* group_size);
/* `*error` is EIO (5) if the members couldn't be read, else 0. */
int streams_assign_info_get_error(streams_assign_list_t assignInfoVec, int32_t index,
                                  int32_t* error);
/* Each member is named by its "client.id". Members with the same "client.id" count as one. */
int streams_assign_info_get_num_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                          uint32_t* num_consumers);
int streams_assign_info_list_consumers(streams_assign_list_t assignInfoVec, int32_t index,
                                       char*** consumers, uint32_t* num_consumers);
/* The partitions that one member reads, in ascending order. The caller frees the array. */
int streams_assign_info_get_assignment(streams_assign_list_t assignInfoVec, int32_t index,
                                       int32_t consumerIndex, int32_t** assignments,
                                       uint32_t* size);
/* The first function destroys one entry, and the other entries keep their indexes. The second
 * destroys the list with all entries that are left. */
int streams_assign_info_destroy(streams_assign_list_t assignInfoVec, int32_t index);
int streams_assign_info_destroy_all(streams_assign_list_t assignInfoVec);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

#endif
