#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Lists of topics and groups, which a consumer reads straight from a stream's table. That needs no
// subscription, and takes none of the consumer's locks. Codes are positive unless a comment says
// otherwise.
namespace vorl::fs {

class QuibraClient;

struct ListedTopic {
  std::string fullName;
  int numPartitions;
};

// Which members of one group have which partitions of a topic.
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

// Lists a stream's topics in the order of their names, deleted ones included. `streamNameInput` is
// a stream's path, to which ":" and a pattern may be added. A pattern alone is for the default
// stream, and null stands for all topics of that. After a failure `topics` is empty.
int GetTopicsFromStream(QuibraClient* client, const char* streamNameInput,
                        std::vector<ListedTopic>* topics);

// The number of a topic's partitions; -1 for an invalid name, or a negative code.
int FeedCount(QuibraClient* client, std::string_view streamTopicName);

// Lists the groups of a stream, with one AssignInfo for each topic of a group. A topic that was
// deleted and made again has one for each of its lives. `streamNameInput` may be null for the
// default stream, and `groupName` for all groups. If the scan fails half-way, `assignments` has
// what was found so far.
int GetConsumerGroupListFromStream(QuibraClient* client, const char* streamNameInput,
                                   const char* groupName, uint32_t* numGroups,
                                   std::vector<AssignInfo>* assignments);

// The client id in a member's id. It follows the last ":". Without a ":", or with one only at the
// start, it is the whole id.
std::string_view ExtractClientIdFromListener(std::string_view listener);

}  // namespace vorl::fs
