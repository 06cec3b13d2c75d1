#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// What a consumer reads straight from a stream's table. It needs no subscription and takes
// none of its locks. Codes are positive unless said otherwise.
namespace vorl::fs {

class QuibraClient;

struct ListedTopic {
  std::string fullName;
  int numPartitions;
};

// Who has which partitions of a topic, in one group.
struct AssignInfo {
  struct Member {
    std::string clientId;
    std::vector<int32_t> partitions;  // ascending
  };

  std::string stream_;
  std::string topic_;
  std::string groupId_;
  int err_ = 0;                         // EIO for a row that can't be read; then it has no members
  std::vector<Member> listeners_ = {};  // in the order of their first partitions
};

// Deleted topics too, in the order of their names. The input is a stream; a stream, ":" and a
// pattern; a pattern in the default stream; or null for all of that. After a failure there
// are none.
int GetTopicsFromStream(QuibraClient* client, const char* streamNameInput,
                        std::vector<ListedTopic>* topics);

// The number of a topic's partitions; -1 for an invalid name, or a negative code.
int FeedCount(QuibraClient* client, std::string_view streamTopicName);

// One for each group and each life of a topic. Null stands for the default stream, and for
// all groups. A scan that fails half-way leaves what it has found.
int GetConsumerGroupListFromStream(QuibraClient* client, const char* streamNameInput,
                                   const char* groupName, uint32_t* numGroups,
                                   std::vector<AssignInfo>* assignments);

// What follows the last ":" of a member's id; all of it if there is none but at its start.
std::string_view ExtractClientIdFromListener(std::string_view listener);

}  // namespace vorl::fs
