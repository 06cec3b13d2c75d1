// rows [COUNT]
//
// Makes a table of three tablets and fills it, while a tablet splits and a server dies. Then it
// reads all rows back, and one row by its key. At last it stores a document.

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <string>
#include <vector>

#include "examples/connect.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;

namespace {

// KillMasterOfLastTablet() goes through the servers by this same number, from 0 to 2.
constexpr int Servers = 3;

// Adding 1,000,000,000 and cutting off the leading 1 leaves nine digits: 7 gives user000000007.
// With a fixed width the keys sort as their numbers do, and ReadAll() and the split keys rely on
// that.
std::string KeyOf(int number) {
  return "user" + std::to_string(1'000'000'000 + number).substr(1);
}

std::string ValueOf(const std::string& key) {
  return key + "@example.org";
}

// A put copies no key or value: this row owns them until the put's callback.
struct Row {
  std::string key;
  std::string value;
  VorlCPut put;
};

// Puts rows from one thread and learns of failures through callbacks. Call Flush() after the last
// Put(): the rows live in this object, and a put that is still buffered points into them.
class Writer {
 public:
  Writer(ClusterClient* client, Inode* table) : client_(client), table_(table) {
    Must(apiCommonGetFamilyId(client, table, "contact", &family_), "find the family");
  }

  // Returns before the rows are sent.
  void Put(int from, int to) {
    for (int i = from; i < to; i++) {
      Row& row = rows_.emplace_back();
      row.key = KeyOf(i);
      row.value = ValueOf(row.key);
      row.put.setRow(row.key.data(), row.key.size());
      row.put.setType(ApiCommonPut::BufferedPut);
      row.put.rc.addFamilyById(family_).addColVal("mail", row.value);
      row.put.setCallBackMethod([](int err, void* self) {
        // A success stores nothing, so it can't wipe out the error of an earlier row. If several
        // rows fail, the last error stays.
        if (err) static_cast<Writer*>(self)->error_ = err;
      });
      row.put.setCallBackParam(this);
      std::vector<ApiCommonPut*> puts = {&row.put};
      Must(apiCommonPutOrDelete(puts, table_, client_, false, false, false), "put a row");
    }
  }

  // Sends all buffered rows and waits for them. Which error a row has met, only its callback tells.
  void Flush() {
    Must(apiCommonFlushPuts(client_, table_), "flush");
    Must(error_, "store a row");
    // The rows may go only now, as the puts in them have ended.
    rows_.clear();
  }

 private:
  ClusterClient* const client_;
  Inode* const table_;
  int family_ = 0;
  // A deque leaves its elements in place when it grows at the end. A vector would move the rows
  // while buffered puts still point to their keys and values.
  std::deque<Row> rows_;
  std::atomic<int> error_{0};
};

Inode* Open(ClusterClient* client, const char* path) {
  int err = 0;
  Inode* const table = apiCommonOpenTable(client, path, nullptr, &err);
  Must(err, "open a table");
  return table;
}

// The tablet's container leads to the server to kill. main() writes its keys in rising order, so
// near the end the rows go to the tablet with the highest keys.
void KillMasterOfLastTablet(standin::Cluster* cluster, const FidMsg& table) {
  const int cid = cluster->tables().Tablets(table).back().fid().cid();
  for (int server = 0; server < Servers; server++) {
    if (!cluster->IsMaster(cid, server)) continue;
    printf("  Server %d dies, the master of the tablet that is being written.\n", server);
    return cluster->KillServer(server);
  }
}

void PrintRow(ClusterClient* client, Inode* table, const std::string& key) {
  VorlCGet get;
  get.rowKey = StringRef(key);
  std::vector<ApiCommonGet*> gets = {&get};
  Must(apiCommonGet(gets, /*shouldFlush=*/true, table, client, nullptr, false), "get a row");
  // The row was put by the number of its family, but the next call asks for the cell by the
  // family's name, so the names are filled in first.
  Must(get.result->populateFamilyNames(table, nullptr), "name its families");
  VorlCCell cell;
  Must(get.result->getCell("contact", "mail", &cell), "find its cell");
  printf("  %s has contact:mail = %s\n", key.c_str(), std::string(cell.value).c_str());
  apiCommonFreeArenas(get.arena);
}

// True if the table holds exactly the `count` rows that were put.
bool ReadAll(ClusterClient* client, Inode* table, int count) {
  Scanner scanner;
  const StringRef unbounded;
  Must(scanner.Init(client, table, &unbounded, &unbounded, {}, true, false), "begin a scan");
  VorlCResult result;
  std::vector<ApiCommonResult*> results = {&result};
  // Row i of the scan must be exactly the row that was put as number i. Were row 5 missing, the
  // scan would find user000000006 at i = 5 and return false. Missing rows at the end, or extra
  // ones, show in the comparison of i with count.
  for (int i = 0;; i++) {
    int found = 0;
    Must(apiCommonScanNext(results, table, &scanner, &found), "scan");
    if (found == 0) return i == count;
    VorlCCell cell;
    Must(result.getCellAt(0, &cell), "find a cell");
    if (cell.row != KeyOf(i) || cell.value != ValueOf(KeyOf(i))) return false;
  }
}

void StoreDocument(ClusterClient* client) {
  TableAttr attr;
  attr.set_json(true);
  FidMsg fid;
  Must(apiCommonCreateTable(client, "/cities", &fid, nullptr, 0644, &attr, nullptr, nullptr, 0, -1),
       "create /cities");
  Inode* const table = Open(client, "/cities");

  Arena arena;
  const StringRef id("oslo"), field("port.berths");
  JsonRecord city(id.data_, id.size_, &arena, true, false, /*createDocument=*/true);
  city.set(StringRef("country"), StringRef("Norway"));
  city.set(field, int64_t{50});
  JsonRecord* records[] = {&city};
  // Any value but 0 will do at the start: if the callback hasn't run by the end of the flush, the
  // check of `stored` fails instead of taking silence for success.
  int stored = EINPROGRESS;
  // The lambda captures nothing, so it can serve as a plain function pointer, and the address of
  // `stored` comes in through `to`. One record is put, so errors[0] is the one to keep.
  const auto note = [](void* to, int* errors, int*, int) { *static_cast<int*>(to) = errors[0]; };
  Must(jsonPut(&arena, table, records, 1, note, &stored), "put a document");
  Must(apiCommonFlushPuts(client, table), "flush");
  Must(stored, "store it");

  JsonRecord* found = nullptr;
  int* errors = nullptr;
  int64_t berths = 0;
  Must(jsonGet(&arena, table, &id, 1, &errors, &found, &field, 1), "get it");
  // A document that isn't there becomes ENOENT here, before anything is read through the null
  // pointer.
  Must(found ? found->getLong(field, &berths) : ENOENT, "find its field");
  printf("  The document oslo has port.berths = %lld\n", static_cast<long long>(berths));
  // The first arena is a local variable and ends with this function, so the call gets just those
  // chained behind it.
  apiCommonFreeArenas(arena.getNext());
  client->Close(table, false);
}

// Runs `work` once and prints how long it took. `rows` is only printed: the work must see to that
// number itself.
template <class Work>
void Timed(const char* what, int rows, Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  printf("  %-28s %d rows in %.2f s\n", what, rows, took.count());
}

}  // namespace

int main(int argc, char** argv) {
  const int count = argc > 1 ? atoi(argv[1]) : 100'000;
  // atoi() gives 0 for a word, which fails here too. From 10 rows on, count / 10 is at least 1, so
  // none of the three parts below is empty, and row 7, printed at the end, exists.
  Must(count >= 10 && count <= 10'000'000 ? 0 : EINVAL, "write that many rows");
  standin::Cluster cluster({.servers = Servers});
  const auto client = Connect();

  // Two keys make three tablets: with 100,000 rows they begin at the start, at row 33,333 and at
  // row 66,666. The strings have names because the StringRefs below point into them.
  const std::string second = KeyOf(count / 3), third = KeyOf(count / 3 * 2);
  const StringRef splitKeys[] = {StringRef(second), StringRef(third)};
  FidMsg fid;
  Must(apiCommonCreateTable(client.get(), "/users", &fid, nullptr, 0644, nullptr, nullptr,
                            splitKeys, 2, -1),
       "create /users");
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_name("contact");
  Must(apiCommonCreateColumnFamily(client.get(), &fid, "contact", &family), "add a family");
  Inode* const table = Open(client.get(), "/users");

  // With 100,000 rows, the split at row 50,000 comes after row 39,999 and cuts the middle tablet,
  // where the next rows go. The server dies after row 79,999, when the last tablet is being
  // filled. The flush is part of the measured time, since Put() returns before its rows are sent.
  Timed("into the table", count, [&] {
    Writer writer(client.get(), table);
    writer.Put(0, count / 10 * 4);
    printf("  The tablet that is being written splits.\n");
    cluster.tables().Split(fid, KeyOf(count / 2));
    writer.Put(count / 10 * 4, count / 10 * 8);
    KillMasterOfLastTablet(&cluster, fid);
    writer.Put(count / 10 * 8, count);
    writer.Flush();
  });
  bool same = false;
  Timed("and back", count, [&] { same = ReadAll(client.get(), table, count); });
  printf("  %s\n", same ? "identical" : "DIFFERENT");
  PrintRow(client.get(), table, KeyOf(7));
  client->Close(table, false);

  StoreDocument(client.get());
  return same ? 0 : 1;
}
