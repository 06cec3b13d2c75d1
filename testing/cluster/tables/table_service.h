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
  // Their ids are 1, 2 and so on. In a JSON table "default" has 1, and these follow.
  std::vector<FamilyOptions> families = {};
  std::vector<std::string> splitKeys = {};  // rising
  bool json = false;
  bool wireSecurity = false;
  TableAttr attr = {};
};

// A fault for the next rows that match: they get this status, and are not applied.
struct RowFault {
  int status;
  int times = 1;
  std::function<bool(std::string_view key)> matches = nullptr;  // null: all
  int procedure = 0;  // 0: put and the updates; else only this procedure, which may be a get
};

// The answer for one spill file that is offered to a tablet.
struct ImportAnswer {
  int status;
  std::optional<std::string> splitKey = {};
};

// What table servers answer (program 35); docs/standin.md has their rules. With this class a test
// makes and inspects tables without a client:
//
//   TableService& tables = cluster.tables();
//   const FidMsg table = tables.Create("/t", {.families = {{"f"}}, .splitKeys = {"m"}});
//   tables.PutCell(table, "row", "f", "q", "value");
//   tables.Move(table, "row");
//   tables.Inject(table, {.status = EAGAIN, .times = 2});
//   ... a client does its work ...
//   EXPECT_EQ(tables.GetCell(table, "row", "f", "q"), "other");
//
// cluster.files().FidOf(path) finds a table that a client has made, and files().Remove(path)
// removes any table. A method that can't do its work throws std::system_error. Any thread may use
// this class.
class TableService {
 public:
  // Maps a family's name to its cells as a stream, or to its serialized document.
  using Row = std::map<std::string, std::string>;

  TableService(Catalog* catalog, FileTree* files);
  ~TableService();

  // Makes the node a table server. `number` is the node's number in the catalog.
  void Serve(Node* node, int number);

  // Makes a table that belongs to this process's user. Also makes missing directories on the way.
  FidMsg Create(const std::string& path, const TableOptions& options = {});
  int FamilyId(const FidMsg& table, const std::string& name) const;

  // The next three methods reshape the tablet that holds `key`.
  void Split(const FidMsg& table, const std::string& key);  // `key` becomes a start key
  void Merge(const FidMsg& table, const std::string& key);  // with the next tablet
  void Move(const FidMsg& table, const std::string& key);
  std::vector<TabletDesc> Tablets(const FidMsg& table) const;

  // These work even while the table is being loaded, and whatever was injected or denied.
  void Put(const FidMsg& table, const std::string& key, const Row& row);
  void Delete(const FidMsg& table, const std::string& key);
  // Returns all versions. The result is empty if there is no such row.
  Row Get(const FidMsg& table, const std::string& key) const;
  std::vector<std::string> Keys(const FidMsg& table) const;
  // The timestamp INT64_MAX stands for the servers' time.
  void PutCell(const FidMsg& table, const std::string& key, const std::string& family,
               const std::string& qualifier, const std::string& value,
               int64_t timestamp = INT64_MAX);
  // Returns the newest version.
  std::optional<std::string> GetCell(const FidMsg& table, const std::string& key,
                                     const std::string& family, const std::string& qualifier) const;

  // The next three order faults for single rows, users or files. Node::Inject can't do that: its
  // faults strike before the server reads the request.
  void Inject(const FidMsg& table, RowFault fault);
  void Deny(const FidMsg& table, uint32_t uid, const std::string& family,
            AccessResponse::Action action);
  // Sets the answers for the next spill files, in turn. A file with status 0 is read as usual.
  void ScriptImports(const FidMsg& table, const std::vector<ImportAnswer>& answers);
  void Heal(const FidMsg& table);  // forgets what the three methods above have ordered
  // If `drop` is true, a spill file that a tablet would adopt is thrown away unread, so that a
  // benchmark measures only the sender.
  void DropImports(bool drop);

  // Between these two calls, replicas and indexes fall behind.
  void HoldReplication(const FidMsg& table);
  void ReleaseReplication(const FidMsg& table);

  // The servers' clock, in ms.
  int64_t Now() const;
  void AdvanceClock(int64_t millis);

  // Once a get's reply holds this number of bytes, the rest of its rows get EFBIG. The limit is
  // 4 MiB at first.
  void SetGetReplyLimit(uint64_t bytes);
  void SetExtendedStreamSupport(bool enabled);
  void SetGateways(const std::vector<IPPort>& gateways);

  // For other services, which use table.h and gate.h.
  Tables& inside() { return *tables_; }

 private:
  const std::unique_ptr<Tables> tables_;
};

}  // namespace vorl::fs::standin
