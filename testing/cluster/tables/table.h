#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>
#include <string>
#include <tuple>
#include <vector>

#include "testing/cluster/catalog.h"
#include "testing/cluster/files/file_tree.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/tables/tablet.h"

// What lies behind TableService. What can fail answers 0 or an errno, and has changed
// nothing then.
//
// Lock order: a Table's mtx, that of the index tables that go with it, Tablets' mtx in
// the order of their keys, then any other.
namespace vorl::fs::standin {

inline void RaiseTo(std::atomic<int64_t>* value, int64_t least) {
  for (int64_t seen = *value; seen < least && !value->compare_exchange_weak(seen, least);) {
  }
}

// Lives as long as its file, and as calls that are at it.
struct Table : std::enable_shared_from_this<Table> {
  FidMsg fid;  // never changes, like the next
  bool isIndex = false;

  std::mutex mtx;  // guards these four
  bool isGone = false;
  std::shared_ptr<const Schema> schema;
  std::map<std::string, std::shared_ptr<Tablet>, std::less<>> tablets;  // by start key
  uint64_t mapVersion = 1;

  std::atomic<int64_t> lastPutTs = 0;
  std::atomic<int64_t> heldAt = -1;  // how far replication has come, while it is held

  std::mutex faultsMtx;
  std::deque<RowFault> faults;  // guarded by faultsMtx, like the next
  std::deque<ImportAnswer> importAnswers;
  std::atomic<bool> hasFaults = false;

  // Null behind the last tablet of a table that isn't complete yet.
  std::shared_ptr<Tablet> TabletAtLocked(std::string_view key) const;
  // Hands it to all tablets, which drop the families that it lacks.
  void PublishLocked(Schema next, int64_t now);
  // The same as the next version, which it answers.
  uint64_t ChangeLocked(Schema next, int64_t now) {
    ++next.version;
    PublishLocked(std::move(next), now);
    return schema->version;
  }
  // The status that a test has ordered for this row, or 0.
  int TakeFault(int procedure, std::string_view key);
};

// Sees each row that is put into a stream. `number` is the row's in its request, and the
// reply has a `QuibraSeqNum` for it already, which becomes -1 if anybody refuses the row.
// Both answer 0, or the row's status.
class StreamHook {
 public:
  virtual ~StreamHook() = default;
  // Without any lock, so it may read other rows. `write` has only its key yet, and the answer
  // holds for the rows of that key that follow at once.
  virtual int Admit(const FidMsg& table, const PutRequest& request, int number,
                    const RowWrite& write, PutResponse* reply) = 0;
  // With the tablet's lock, just before the row is applied under `*key`.
  virtual int Place(Tablet* tablet, int number, const RowWrite& write, std::string* key,
                    PutResponse* reply) = 0;
  // With the tablet's lock, before another one starts at `key`.
  virtual bool AllowsSplit(const Tablet&, std::string_view /*key*/) { return true; }
};

// All tables of a cluster, and where their tablets are. Any thread may use it.
class Tables {
 public:
  using FidKey = std::tuple<uint32_t, uint32_t, uint32_t>;
  static FidKey KeyOf(const FidMsg& fid) { return {fid.cid(), fid.cinum(), fid.uniq()}; }

  Tables(Catalog* catalog, FileTree* files);
  ~Tables();

  Catalog& catalog() const { return *catalog_; }
  FileTree& files() const { return *files_; }
  void AddServer() { ++servers_; }

  // Null if there is none.
  std::shared_ptr<Table> FindTable(const FidMsg& fid) const;
  std::shared_ptr<Tablet> FindTablet(const FidMsg& fid) const;

  int Create(const TableCreateRequest& request, TableCreateResponse* reply);

  // With the table's lock, and no tablet's.
  int CraftLocked(const std::shared_ptr<Table>& table, const std::string& startKey,
                  const std::string& endKey, FidMsg* fid);
  // Without a key, at the middle row.
  int SplitLocked(Tablet* tablet, std::optional<std::string> key, bool* tooSmall);
  int MergeLocked(Tablet* tablet);
  int MoveLocked(Tablet* tablet);

  // In ms. It follows the wall clock and never goes back.
  int64_t Now();
  void AdvanceClock(int64_t millis);

  void Notify(const FidMsg& tablet) const {
    if (onTabletChanged) onTabletChanged(tablet);
  }

  // For other services, which set them before there are calls.
  StreamHook* streamHook = nullptr;
  // After a write to a tablet, and its split, merge, move or removal. The tablet's lock
  // isn't held, but the table's may be: it should only wake who waits.
  std::function<void(const FidMsg& tablet)> onTabletChanged;

  std::atomic<uint64_t> getReplyLimit = 4 << 20;
  std::atomic<bool> extendedStreamSupport = true;
  std::mutex gatewaysMtx;
  std::vector<IPPort> gateways;  // guarded by gatewaysMtx
  std::atomic<bool> dropsImports = false;
  std::mutex importedMtx;
  std::set<FidKey> imported;  // spill files; guarded by importedMtx

 private:
  void Remove(const FidMsg& fid);
  std::shared_ptr<Tablet> NewTabletLocked(const std::shared_ptr<Table>& table,
                                          const std::string& startKey, const std::string& endKey);
  void EnterLocked(const std::shared_ptr<Tablet>& tablet);
  void RetireLocked(Tablet* tablet);
  int ChooseContainerLocked(const Table& table, const std::string& startKey,
                            const std::string& endKey);
  int ContainerAt(int volume, int slot);

  Catalog* const catalog_;
  FileTree* const files_;
  std::atomic<int> servers_ = 0;
  std::atomic<int64_t> clockAhead_ = 0, lastTime_ = 0;

  mutable std::shared_mutex mtx_;  // guards the next two
  std::map<FidKey, std::shared_ptr<Table>> tables_;
  std::map<FidKey, std::shared_ptr<Tablet>> tablets_;

  std::mutex containersMtx_;
  std::map<std::pair<int, int>, int> containers_;  // for tablets, by volume and slot
};

// schema.cc. With the table's lock.
int CreateFamily(Tables* tables, Table* table, const ColumnFamilyCreateRequest& request,
                 ColumnFamilyCreateResponse* reply);
// Null if there is none.
const ColumnFamilyAttr* FindFamily(const Schema& schema, const std::string& name);
// 0, or RegionTooSmall for tablets that would be too small.
int CheckAttr(const TableAttr& attr);

}  // namespace vorl::fs::standin
