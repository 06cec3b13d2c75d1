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

// What lies behind TableService. A function that can fail returns 0 or an errno. If it fails, it
// has changed nothing.
//
// Lock order: a Table's mtx, the mtx of its index tables, Tablets' mtx in the order of their keys,
// then any other lock.
namespace vorl::fs::standin {

inline void RaiseTo(std::atomic<int64_t>* value, int64_t least) {
  for (int64_t seen = *value; seen < least && !value->compare_exchange_weak(seen, least);) {
  }
}

// A table lives as long as its file, or as long as a call still uses it.
struct Table : std::enable_shared_from_this<Table> {
  FidMsg fid;  // this and isIndex never change
  bool isIndex = false;

  std::mutex mtx;  // guards the next five members
  bool isGone = false;
  std::shared_ptr<const Schema> schema;
  std::map<std::string, std::shared_ptr<Tablet>, std::less<>> tablets;  // by start key
  uint64_t mapVersion = 1;
  // Has moved or was merged last, but one more look-up may find it. `Tables` keeps it.
  Tablet* former = nullptr;

  std::atomic<int64_t> lastPutTs = 0;
  std::atomic<int64_t> heldAt = -1;  // the time that replication has reached, while a test holds it

  std::mutex faultsMtx;
  std::deque<RowFault> faults;  // guarded by faultsMtx, as importAnswers are
  std::deque<ImportAnswer> importAnswers;
  std::atomic<bool> hasFaults = false;

  // Returns the tablet that holds `key`. Null only if the table isn't complete yet and lacks that
  // one.
  std::shared_ptr<Tablet> TabletAtLocked(std::string_view key) const;
  // Gives the schema to all tablets, which drop the families that it lacks.
  void PublishLocked(Schema next, int64_t now);
  // Publishes `next` as the next version, and returns the version's number.
  uint64_t ChangeLocked(Schema next, int64_t now) {
    ++next.version;
    PublishLocked(std::move(next), now);
    return schema->version;
  }
  // Returns the status that a test has ordered for this row, or 0.
  int TakeFault(int procedure, std::string_view key);
};

// Is asked about each row that is put into a stream. `number` is the row's place in its request.
// The reply has a `QuibraSeqNum` for the row already, which becomes -1 if the row is refused.
// Admit() and Place() return 0, or the row's status.
class StreamHook {
 public:
  virtual ~StreamHook() = default;
  // Called without any lock, so it may read other rows. `write` has only its key yet. The answer
  // also holds for the rows right behind this one that have the same key.
  virtual int Admit(const FidMsg& table, const PutRequest& request, int number,
                    const RowWrite& write, PutResponse* reply) = 0;
  // Called with the tablet's lock, just before the row is stored. May change `key`, under which the
  // row is stored.
  virtual int Place(Tablet* tablet, int number, const RowWrite& write, std::string* key,
                    PutResponse* reply) = 0;
  // Called with the tablet's lock, before a split makes another tablet start at `key`.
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

  // These return null if there is none.
  std::shared_ptr<Table> FindTable(const FidMsg& fid) const;
  std::shared_ptr<Tablet> FindTablet(const FidMsg& fid) const;

  int Create(const TableCreateRequest& request, TableCreateResponse* reply);

  // The caller holds the table's lock, and no tablet's.
  int CraftLocked(const std::shared_ptr<Table>& table, const std::string& startKey,
                  const std::string& endKey, FidMsg* fid);
  // Splits the tablet at `key`, or without a key at its middle row.
  int SplitLocked(Tablet* tablet, std::optional<std::string> key, bool* tooSmall);
  int MergeLocked(Tablet* tablet);
  int MoveLocked(Tablet* tablet);

  // The servers' clock in ms. It follows the wall clock and never goes back.
  int64_t Now();
  void AdvanceClock(int64_t millis);

  void Notify(const FidMsg& tablet) const {
    if (onTabletChanged) onTabletChanged(tablet);
  }

  // The next two are for other services, which set them before the first call comes.
  StreamHook* streamHook = nullptr;
  // Called after each write to a tablet, and after its split, merge, move or removal. The tablet's
  // lock isn't held then, but the table's may be: so this should only wake waiting threads.
  std::function<void(const FidMsg& tablet)> onTabletChanged;

  std::atomic<uint64_t> getReplyLimit = 4 << 20;
  std::atomic<bool> extendedStreamSupport = true;
  std::atomic<bool> exactStatistics = false;  // of partitions; see StreamService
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

  mutable std::shared_mutex mtx_;  // guards tables_ and tablets_
  std::map<FidKey, std::shared_ptr<Table>> tables_;
  std::map<FidKey, std::shared_ptr<Tablet>> tablets_;

  std::mutex containersMtx_;
  std::map<std::pair<int, int>, int> containers_;  // for tablets, by volume and slot
};

// In schema.cc. The caller holds the table's lock.
int CreateFamily(Tables* tables, Table* table, const ColumnFamilyCreateRequest& request,
                 ColumnFamilyCreateResponse* reply);
// Returns null if there is no such family.
const ColumnFamilyAttr* FindFamily(const Schema& schema, const std::string& name);
// Returns 0, or RegionTooSmall if the table's tablets would be too small.
int CheckAttr(const TableAttr& attr);

}  // namespace vorl::fs::standin
