#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "testing/cluster/cluster.h"

namespace vorl::fs::standin {

class StreamFetches;  // stream_fetch.h
class StreamGroups;   // stream_groups.h

struct StreamMessage {
  std::string key = {}, value = {};
  // Set only in messages that were read:
  int64_t offset = -1;
  int64_t timestamp = 0;
  std::string producer = {};
};

// A topic's record.
struct StreamTopic {
  int uniq = 1;
  int64_t updateSeq = 1;
  bool isDeleted = false;
  std::vector<int> partitions = {};  // their ids
};

// What stream servers do with puts, and their statistics; docs/standin.md has the rules. A stream
// is a table, so all of cluster.tables() works on it; stream_keys.h spells its keys. With this
// class a test fills and reads streams without a client:
//   const FidMsg stream = cluster.AddStream("/s");
//   cluster.streams().AddTopic(stream, "t", 4);
//   cluster.streams().Append(stream, "t", 0, {{"key", "value"}, {"", "another"}});
//   ... a client does its work ...
//   EXPECT_EQ(cluster.streams().Read(stream, "t", 0).size(), 3);
//
// A method that can't do its work throws std::system_error. Any thread may use this class.
class StreamService {
 public:
  explicit StreamService(TableService* tables);
  ~StreamService();

  // Makes the node a stream server. `number` is the node's number in the catalog.
  void Serve(Node* node, int number);

  // What the servers do for consumers and for groups of them.
  StreamFetches& fetches() { return *fetches_; }
  StreamGroups& groups() { return *groups_; }
  // Call this when a server has died: it forgets what it knew of consumers and groups.
  void Forget(int server);

  // With `exact`, statistics count only the rows in the range that a client has asked for.
  // Otherwise, and at first, they count all rows that the tablet has of the partitions there.
  void SetExactStatistics(bool exact);

  FidMsg Create(const std::string& path, const StreamOptions& options);

  // Returns nothing if there is no such topic or stream. The caller must hold no table's lock.
  std::optional<StreamTopic> FindTopic(const FidMsg& stream, const std::string& name) const;
  // Writes the topic's record, and replaces an older one.
  void PutTopic(const FidMsg& stream, const std::string& name, const StreamTopic& topic);
  // Makes a topic with this number of partitions. A deleted topic is made anew; one that exists
  // gets this number, too.
  void AddTopic(const FidMsg& stream, const std::string& name, int partitions);
  void DeleteTopic(const FidMsg& stream, const std::string& name);

  // Appends messages, in rows of up to 64. Returns the offset of the first message.
  int64_t Append(const FidMsg& stream, const std::string& topic, int partition,
                 const std::vector<StreamMessage>& messages, const std::string& producer = "door");
  // Returns all messages that the partition has kept since its topic was made, or made anew.
  std::vector<StreamMessage> Read(const FidMsg& stream, const std::string& topic,
                                  int partition) const;

 private:
  class Hook;

  std::string PrefixOf(const FidMsg& stream, const std::string& topic, int partition) const;

  TableService* const tables_;
  const std::unique_ptr<Hook> hook_;
  const std::unique_ptr<StreamFetches> fetches_;
  const std::unique_ptr<StreamGroups> groups_;
};

}  // namespace vorl::fs::standin
