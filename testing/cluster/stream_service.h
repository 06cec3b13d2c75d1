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
  // Of those that are read:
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

// What stream servers do with puts, and their statistics; docs/standin.md has the rules. A
// stream is a table, so all of cluster.tables() works on it; stream_keys.h spells its keys.
// Through this door a test fills and reads streams without a client:
//
//   const FidMsg stream = cluster.AddStream("/s");
//   cluster.streams().AddTopic(stream, "t", 4);
//   cluster.streams().Append(stream, "t", 0, {{"key", "value"}, {"", "another"}});
//   ... a client does its work ...
//   EXPECT_EQ(cluster.streams().Read(stream, "t", 0).size(), 3);
//
// What can't be done throws std::system_error. Any thread may use it.
class StreamService {
 public:
  explicit StreamService(TableService* tables);
  ~StreamService();

  // `number` is the node's in the catalog.
  void Serve(Node* node, int number);

  // What they do for consumers.
  StreamFetches& fetches() { return *fetches_; }
  StreamGroups& groups() { return *groups_; }
  // That server has died, and with it all that it knew of them.
  void Forget(int server);

  FidMsg Create(const std::string& path, const StreamOptions& options);

  // Nothing if there is no record, or no such stream. The caller holds no lock of a table.
  std::optional<StreamTopic> FindTopic(const FidMsg& stream, const std::string& name) const;
  // Replaces the record, whatever it was.
  void PutTopic(const FidMsg& stream, const std::string& name, const StreamTopic& topic);
  // Makes a topic, makes a deleted one anew, or gives a living one so many partitions.
  void AddTopic(const FidMsg& stream, const std::string& name, int partitions);
  void DeleteTopic(const FidMsg& stream, const std::string& name);

  // In rows of up to 64. Answers the offset of the first message.
  int64_t Append(const FidMsg& stream, const std::string& topic, int partition,
                 const std::vector<StreamMessage>& messages, const std::string& producer = "door");
  // All that is kept of the partition, in the topic as it is now.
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
