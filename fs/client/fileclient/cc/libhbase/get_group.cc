#include "fs/client/fileclient/cc/libhbase/get_group.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <mutex>

#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/replaced_table.h"
#include "fs/common/host/call_frame.h"

namespace vorl::fs {

// The groups that wait for slow servers and take in further gets. Any thread of the pool uses them.
struct VoduZOGetHandle::Group::Growing {
  static Growing& Get() {
    static auto& growing = *new Growing;
    return growing;
  }

  std::mutex mtx;  // also guards the `gets_` of these groups
  std::map<Terms, Group*> groups;
};

ServerName VoduZOGetHandle::Group::Server() {
  if (!isSplit_) return NoServer;
  const std::string_view key = first_.key();
  if (waitsForPuts_) {
    const ServerName rows = ServerOfRowsBefore(first_.vdbInode->inode, key, key);
    if (rows != NoServer) return rows;
  }
  if (!tablet_) return tablets().ServerOf(key);
  return ServerOfCid{first_.vdbInode->inode->iTab()->client(), tablet_->fid.cid()}();
}

// If there is no memory for the groups, all gets fail.
void VoduZOGetHandle::Group::Split(const std::vector<VoduZOGetHandle*>& gets) {
  std::vector<Part> parts;
  const int err = CodeOf([&] {
    parts = FindParts(gets);
    for (Part& part : parts) {
      part.group = new Group(std::move(part.gets), part.tablet, part.waitsForPuts);
    }
    return 0;
  });
  if (err) {
    for (Part& part : parts) delete part.group;
    for (VoduZOGetHandle* get : gets) get->GiveUp(err);
    return;
  }
  for (size_t i = 1; i < parts.size(); ++i) {
    if (!parts[i].group->JoinAnother()) WorkerPool::EnqPart(parts[i].group);
  }
  Group* const first = parts[0].group;
  parts.clear();
  if (!first->JoinAnother() && WorkerPool::BeginPart(first)) first->doWork();
}

// Call this before you queue the group. If another group with the same terms waits for a slow
// server, hands the gets over to that group, deletes this one and answers true. Otherwise, if this
// group's server is slow, later gets may join this group.
//
// Gets reach a slow server's queue in groups of one or two, for they don't wait in the common
// queue, from which a worker takes many at once. If each group sent a request of its own, a busy
// program's gets would stay slow after a single slow moment.
//
// Without a tablet the gets may be for several servers, so such a group stays alone.
bool VoduZOGetHandle::Group::JoinAnother() {
  if (!tablet_ || VorlThreadPool::Normal().numSlowServers() == 0) return false;
  bool hasJoined = false;
  CodeOf([&] {
    if (!VorlThreadPool::Normal().IsSlow(Server())) return 0;
    const std::lock_guard lock(Growing::Get().mtx);
    Group*& other = Growing::Get().groups[terms()];
    const int most = maxThreadPoolBatchSize;
    if (other && static_cast<int>(other->gets_.size() + gets_.size()) <= most) {
      other->gets_.insert(other->gets_.end(), gets_.begin(), gets_.end());
      hasJoined = true;
    } else {
      other = this;
      grows_ = true;
    }
    return 0;
  });
  if (hasJoined) delete this;
  return hasJoined;
}

// From here on, only the calling thread uses this group.
void VoduZOGetHandle::Group::StopGrowing() {
  if (!grows_) return;
  const std::lock_guard lock(Growing::Get().mtx);
  auto& groups = Growing::Get().groups;
  const auto place = groups.find(terms());
  if (place != groups.end() && place->second == this) groups.erase(place);
}

std::vector<VoduZOGetHandle::Group::Part> VoduZOGetHandle::Group::FindParts(
    const std::vector<VoduZOGetHandle*>& gets) {
  TableState& table = gets.front()->vdbInode->inode->table();
  std::vector<Part> parts;
  for (VoduZOGetHandle* get : gets) {
    const bool waitsForPut = table.puts().BeginFlushOf(get->key());
    const auto find = [&](auto isItsTablet) {
      return std::find_if(parts.begin(), parts.end(), [&](const Part& part) {
        return part.waitsForPuts == waitsForPut && isItsTablet(part.tablet);
      });
    };
    auto part = find([get](const TabletRef& t) { return t && t->Holds(get->key()); });
    if (part == parts.end()) {
      TabletRef tablet = table.tablets().FindCached(get->key());
      if (!tablet) part = find([](const TabletRef& t) { return !t; });
      if (part == parts.end()) part = parts.insert(part, {std::move(tablet), waitsForPut});
    }
    part->gets.push_back(get);
  }
  return parts;
}

void VoduZOGetHandle::Group::doWork() {
  if (!isSplit_) {
    Split(gets_);
    return delete this;
  }
  StopGrowing();
  int err = !tablet_ && gets_.size() > 1 ? CodeOf([this] { return KeepOneTablet(); }) : 0;
  for (VoduZOGetHandle* get : gets_) get->EndWaiting();
  if (!err) err = Read();
  if (err && gets_.size() > 1) {
    EnqAllButFirst();
    err = Read();
  }
  if (err) gets_.front()->Fail(err);
  // From here on the program's callbacks run. Their time must not make the server look slow.
  WorkerPool::GoOn(NoServer);
  for (VoduZOGetHandle* get : gets_) get->RetryOrComplete();
  delete this;
}

// Looks up the tablet of the first get, and keeps only the gets of that tablet. The others are
// queued as a new group.
int VoduZOGetHandle::Group::KeepOneTablet() {
  const ConnectionUser user(*gets_.front()->vdbInode->connection);
  if (user.error()) return user.error();
  TabletRef tablet;
  if (const int err = tablets().GetTabletEntry(gets_.front()->key(), &tablet)) return std::abs(err);
  const auto others =
      std::stable_partition(gets_.begin() + 1, gets_.end(),
                            [&](VoduZOGetHandle* get) { return tablet->Holds(get->key()); });
  if (others == gets_.end()) return 0;
  WorkerPool::EnqPart(new Group({others, gets_.end()}, nullptr, waitsForPuts_, /*isSplit=*/false));
  gets_.erase(others, gets_.end());
  return 0;
}

// After a failure each get runs alone, so that a bad row fails only its own get.
void VoduZOGetHandle::Group::EnqAllButFirst() {
  for (size_t i = 1; i < gets_.size(); ++i) {
    Group* alone = nullptr;
    const int err =
        CodeOf([&] { return alone = new Group({gets_[i]}, nullptr, waitsForPuts_), 0; });
    err ? gets_[i]->GiveUp(err) : WorkerPool::EnqPart(alone);
  }
  gets_.resize(1);
}

// After a failure no get of the group has a result.
int VoduZOGetHandle::Group::Read() {
  const int err = CodeOf([this] { return ReadRows(); });
  if (!err) return 0;
  for (VoduZOGetHandle* get : gets_) {
    get->vorlGet.result.reset();
    get->result_.reset();
  }
  return err;
}

// All gets of a group refer to the same VoduZOTableInode, and so have the same connection. If this
// answers 0, each get has its own status and result.
int VoduZOGetHandle::Group::ReadRows() {
  const CachedTable& table = gets_.front()->vdbInode;
  const ConnectionUser user(*table->connection);
  if (user.error()) return user.error();

  // apiCommonGet() puts gets that follow each other into one request if their tablet is the same.
  // So they are sorted by key.
  std::vector<ApiCommonGet*> byKey;
  byKey.reserve(gets_.size());
  for (VoduZOGetHandle* get : gets_) byKey.push_back(&get->vorlGet);
  std::sort(byKey.begin(), byKey.end(), [](ApiCommonGet* a, ApiCommonGet* b) {
    return static_cast<VorlCGet*>(a)->rowKey < static_cast<VorlCGet*>(b)->rowKey;
  });
  if (const int err = apiCommonGet(byKey, /*shouldFlush=*/waitsForPuts_, table->inode,
                                   table->connection->clusterClient, nullptr, false)) {
    return std::abs(JudgeTableError(table->inode, err));
  }

  Arena* const arenas = byKey.front()->getAllocator();
  byKey.front()->setAllocator(0);
  const std::shared_ptr<Arena> reply(arenas, apiCommonFreeArenas);
  VorlCResult::FamilyNames names;
  for (VoduZOGetHandle* get : gets_) get->TakeRow(reply, &names);
  return 0;
}

}  // namespace vorl::fs
