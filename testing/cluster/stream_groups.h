#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {

class StreamService;

// What stream servers do for groups of consumers; docs/standin.md has the rules. A group is
// kept in the memory of its meta tablet's master, and is lost when that is another.
//
// Part of the StreamService. Any thread may use it.
class StreamGroups {
 public:
  StreamGroups(TableService* tables, const StreamService* streams);
  ~StreamGroups();

  void Serve(const TableServer& server);

  // For tests, which tell members by their client ids.

  // By partition, as last decided: whether its owner knows yet or not.
  std::map<int, std::string> Owners(const FidMsg& stream, const std::string& group,
                                    const std::string& topic);
  // Now, as after a long silence. One that has only joined goes by its member id.
  void Expire(const std::string& clientId);
  // While it is cut off, all its calls for its groups fail with ETIMEDOUT and count for nothing.
  void CutOff(const std::string& clientId, bool isCutOff);
  // How long a member may be silent, by the servers' clock. 10 seconds at first.
  void SetSilenceLimit(int64_t millis);
  // As a restart does.
  void ForgetGroups(int server);

 private:
  class Assignments;
  class Joiners;
  struct Group;

  int Subscribe(const TableServer& server, const SubscriptionRequest& request,
                SubscriptionResponse* reply, Call&);
  int Acknowledge(const TableServer& server, const SubscriptionUpdateAck& request,
                  SubscriptionUpdateAckResponse* reply, Call&);
  int Heartbeat(const TableServer& server, const HeartbeatRequest& request,
                HeartbeatResponse* reply, Call&);
  int Join(const TableServer& server, const JoinGroupRequest& request, JoinGroupResponse* reply,
           Call&);
  int JoinHeartbeatLocked(const TableServer& server, const HeartbeatRequest& request,
                          HeartbeatResponse* reply);
  // The gate. The group that it finds has no member that has been silent for too long.
  int EnterLocked(const TableServer& server, const FidMsg& metaTablet, const std::string& name,
                  Group** group);
  bool IsCutOffLocked(const std::string& listener) const;

  TableService* const tables_;
  const StreamService* const streams_;

  std::mutex mtx_;  // before any table's; guards all below
  std::map<std::pair<Tables::FidKey, std::string>, std::unique_ptr<Group>> groups_;  // by stream
  std::map<std::string, std::string> clientOf_;  // by listener id
  std::set<std::string> cutOff_;
  int64_t silenceLimit_ = 10'000;
  int lastMember_ = 0;
};

}  // namespace vorl::fs::standin
