#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbserver.pb.h"

namespace vorl::fs::standin {

class Catalog;
class FileTree;
class Node;
class Tables;

struct FamilyOptions {
  std::string name;
  int maxVersions = 1;
  int minVersions = 0;
  int64_t ttlMillis = 0;  // 0: for ever
  std::string jsonPath = {};
};

struct TableOptions {
  // They get the ids 1, 2...; in a JSON table "default" has 1, and these follow.
  std::vector<FamilyOptions> families = {};
  std::vector<std::string> splitKeys = {};  // rising
  bool json = false;
  bool wireSecurity = false;
  TableAttr attr = {};
};

// The next rows that match get a status, and are not applied.
struct RowFault {
  int status;
  int times = 1;
  std::function<bool(std::string_view key)> matches = nullptr;  // null: all
  int procedure = 0;  // 0: put and the updates; else just this one, which may be a get
};

// For one spill file that is offered to a tablet.
struct ImportAnswer {
  int status;
  std::optional<std::string> splitKey = {};
};

// What table servers answer (program 35); docs/standin.md has their rules. Through this
// door a test makes and inspects tables without a client:
//
//   TableService& tables = cluster.tables();
//   const FidMsg table = tables.Create("/t", {.families = {{"f"}}, .splitKeys = {"m"}});
//   tables.PutCell(table, "row", "f", "q", "value");
//   tables.Move(table, "row");
//   tables.Inject(table, {.status = EAGAIN, .times = 2});
//   ... a client does its work ...
//   EXPECT_EQ(tables.GetCell(table, "row", "f", "q"), "other");
//
// A table that a client made is found by cluster.files().FidOf(path), and any goes with
// files().Remove(path). What can't be done throws std::system_error. Any thread may use it.
class TableService {
 public:
  // By family name: a cell stream, or a serialized document.
  using Row = std::map<std::string, std::string>;

  TableService(Catalog* catalog, FileTree* files);
  ~TableService();

  // `number` is the node's in the catalog.
  void Serve(Node* node, int number);

  // Missing directories on the way are made. It belongs to this process's user.
  FidMsg Create(const std::string& path, const TableOptions& options = {});
  int FamilyId(const FidMsg& table, const std::string& name) const;

  // Each is about the tablet that holds `key`.
  void Split(const FidMsg& table, const std::string& key);  // which becomes a start key
  void Merge(const FidMsg& table, const std::string& key);  // with the next one
  void Move(const FidMsg& table, const std::string& key);
  std::vector<TabletDesc> Tablets(const FidMsg& table) const;

  // Rows, also of a table that is being loaded, and whatever was injected or denied.
  void Put(const FidMsg& table, const std::string& key, const Row& row);
  void Delete(const FidMsg& table, const std::string& key);
  // All versions. Empty if there is no such row.
  Row Get(const FidMsg& table, const std::string& key) const;
  std::vector<std::string> Keys(const FidMsg& table) const;
  // INT64_MAX is the servers' time.
  void PutCell(const FidMsg& table, const std::string& key, const std::string& family,
               const std::string& qualifier, const std::string& value,
               int64_t timestamp = INT64_MAX);
  // The newest version.
  std::optional<std::string> GetCell(const FidMsg& table, const std::string& key,
                                     const std::string& family, const std::string& qualifier) const;

  // Faults that Node::Inject can't give, for they come before the work is done.
  void Inject(const FidMsg& table, RowFault fault);
  void Deny(const FidMsg& table, uint32_t uid, const std::string& family,
            AccessResponse::Action action);
  // For the next spill files, in turn. With status 0, one is looked at as usual.
  void ScriptImports(const FidMsg& table, const std::vector<ImportAnswer>& answers);
  void Heal(const FidMsg& table);  // of all three
  // Spill files that a tablet would adopt are thrown away unread: for measuring who sends them.
  void DropImports(bool drop);

  // In between, replicas and indexes fall behind.
  void HoldReplication(const FidMsg& table);
  void ReleaseReplication(const FidMsg& table);

  // The servers' clock, in ms.
  int64_t Now() const;
  void AdvanceClock(int64_t millis);

  // Once a get's reply holds so many bytes, its other rows get EFBIG. 4 MiB at first.
  void SetGetReplyLimit(uint64_t bytes);
  void SetExtendedStreamSupport(bool enabled);
  void SetGateways(const std::vector<IPPort>& gateways);

  // For other services: table.h, gate.h.
  Tables& inside() { return *tables_; }

 private:
  const std::unique_ptr<Tables> tables_;
};

}  // namespace vorl::fs::standin
