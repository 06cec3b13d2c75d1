#pragma once

#include <string_view>

#include "fs/client/quibra/cc/quibraclient.h"

namespace vorl::fs {

class TopicFeedStatResponse;

// Creates, grows, deletes and inspects topics. Any thread may use it. A topic that is
// missing, or deleted, gives ENOENT.
class QuibraAdmin final : public QuibraClient {
 public:
  QuibraAdmin(const QuibraConfig* config, JNIEnv* env, _jobject* userInfo)
      : QuibraClient(config, NoHandle, env, userInfo, nullptr) {}

  // EEXIST if the topic exists. Without `numFeeds` the topic gets as many partitions as the
  // stream's default says.
  int CreateTopic(std::string_view topicFullName, int numFeeds);
  int CreateTopic(std::string_view topicFullName);
  // Adds partitions until the topic has `numFeeds`. Their number can't be lowered.
  int EditTopic(std::string_view topicFullName, int numFeeds);
  // Marks the topic's record as deleted. Messages, cursors and assignments are left to the servers.
  int DeleteTopic(std::string_view topicFullName);

  // Gives a topic's record, also that of a deleted topic.
  int GetTopicMetaEntry(std::string_view topicFullName, QuibraTopicMetaEntry* tentry);
  // Gives a partition's statistics. With `headOnly` they cover only the tablet that holds its
  // newest messages.
  int StatTopicFeed(std::string_view topicFullName, int feedId, bool headOnly,
                    TopicFeedStatInfo* fstat);
  // Gives the statistics of all partitions on one tablet. Unless it is null, `user` takes the place
  // of the client's own user.
  int StatFeedsOnTablet(std::string_view streamName, const Fid& fid, TopicFeedStatResponse* tresp,
                        const StreamUser* user = nullptr);

 private:
  int CreateWith(std::string_view topicFullName, int numFeeds);
  template <class Work>
  int OnTopic(std::string_view topicFullName, Work work);
};

}  // namespace vorl::fs
