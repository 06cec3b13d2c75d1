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

// What stream servers do for groups of consumers; docs/standin.md has the rules. The master of a
// stream's meta tablet keeps the stream's groups in memory. They are lost when another server
// becomes that master.
//
// Part of the StreamService. Any thread may use it.
class StreamGroups {
 public:
  StreamGroups(TableService* tables, const StreamService* streams);
  ~StreamGroups();

  void Serve(const TableServer& server);

  // The methods below are for tests, which name a member by its client id.

  // Returns the owner of each partition as last decided, even if the owner doesn't know it yet.
  std::map<int, std::string> Owners(const FidMsg& stream, const std::string& group,
                                    const std::string& topic);
  // Removes a member at once, as after a long silence. A member that has joined but not subscribed
  // goes by its member id.
  void Expire(const std::string& clientId);
  // While a client is cut off, all its calls for its groups fail with ETIMEDOUT and change nothing.
  void CutOff(const std::string& clientId, bool isCutOff);
  // How long a member may be silent, by the servers' clock. 10 seconds at first.
  void SetSilenceLimit(int64_t millis);
  // Forgets the groups that a server keeps, as a restart would.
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
  // Finds or makes the group that a request is for, or returns why the request is refused. First
  // removes the group's members that have been silent for too long.
  int EnterLocked(const TableServer& server, const FidMsg& metaTablet, const std::string& name,
                  Group** group);
  bool IsCutOffLocked(const std::string& listener) const;

  TableService* const tables_;
  const StreamService* const streams_;

  std::mutex mtx_;  // locked before any table's lock; guards all below
  // By stream and group name.
  std::map<std::pair<Tables::FidKey, std::string>, std::unique_ptr<Group>> groups_;
  std::map<std::string, std::string> clientOf_;  // by listener id
  std::set<std::string> cutOff_;
  int64_t silenceLimit_ = 10'000;
  int lastMember_ = 0;
};

}  // namespace vorl::fs::standin
