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

  // EEXIST if it exists. Without a number it gets the stream's default.
  int CreateTopic(std::string_view topicFullName, int numFeeds);
  int CreateTopic(std::string_view topicFullName);
  // Partitions are only ever added.
  int EditTopic(std::string_view topicFullName, int numFeeds);
  // Marks its record. Messages, cursors and assignments are left to the servers.
  int DeleteTopic(std::string_view topicFullName);

  // Of a deleted topic, too.
  int GetTopicMetaEntry(std::string_view topicFullName, QuibraTopicMetaEntry* tentry);
  // With `headOnly`, of the tablet that holds the newest messages alone.
  int StatTopicFeed(std::string_view topicFullName, int feedId, bool headOnly,
                    TopicFeedStatInfo* fstat);
  // `user` takes the place of the client's own.
  int StatFeedsOnTablet(std::string_view streamName, const Fid& fid, TopicFeedStatResponse* tresp,
                        const StreamUser* user = nullptr);

 private:
  int CreateWith(std::string_view topicFullName, int numFeeds);
  template <class Work>
  int OnTopic(std::string_view topicFullName, Work work);
};

}  // namespace vorl::fs
