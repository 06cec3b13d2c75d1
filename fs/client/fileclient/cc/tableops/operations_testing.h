/*
 * Drives the apiCommon calls for gets, scans and puts from simple strings, and collects what comes
 * back as strings that a test can compare. TestGets and TestScan keep their keys themselves, run
 * the call and turn each row into text with TextOf while its memory is still there. After a run,
 * use their `rows` and not the results. TestPut::Buffer only leaves a row in the table's buffers,
 * so sending it is a separate step.
 */
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tableops/c_put.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_testing.h"

// Helpers for tests: each does a table operation in one call, and shows rows as texts.
namespace vorl::fs {

// A row's cells as text, such as "f:a=1,f:b=2".
inline std::string TextOf(VorlCResult* result, Inode* table) {
  // The names must be filled in before the cells are read. "?" stands for a missing result or a
  // failure, while a row without cells gives an empty text.
  if (!result || result->populateFamilyNames(table, nullptr) != 0) return "?";
  std::string text;
  VorlCCell cell;
  for (uint32_t i = 0; result->getCellAt(i, &cell) == 0; ++i) {
    text.append(i ? "," : "").append(cell.family).append(":").append(cell.qualifier);
    text.append("=").append(cell.value);
  }
  return text;
}

struct TestGets {
  explicit TestGets(std::vector<std::string> wanted) : keys(std::move(wanted)), gets(keys.size()) {
    for (size_t i = 0; i < keys.size(); ++i) gets[i].rowKey = StringRef(keys[i]);
  }

  int Run(Inode* table, bool multi = false, bool flush = false) {
    std::vector<ApiCommonGet*> all;
    for (VorlCGet& get : gets) all.push_back(&get);
    ClusterClient* const client = table->table().client();
    const int err = multi ? apiCommonMultiTabletGet(all, flush, table, client, nullptr)
                          : apiCommonGet(all, flush, table, client, nullptr, false);
    rows.clear();
    for (VorlCGet& get : gets) {
      if (!err) rows.push_back(TextOf(get.result.get(), table));
      // Only the first get may hold the memory for all, and only after a success. This is checked
      // for both kinds of get.
      EXPECT_EQ(!err && &get == &gets.front(), get.arena != nullptr);
    }
    // The texts are copies made above, so the memory can go now. The null lets the same object run
    // again.
    if (!gets.empty()) apiCommonFreeArenas(std::exchange(gets.front().arena, nullptr));
    return err;
  }

  // This must be declared before `gets`, which takes its size from it. It is const because the row
  // keys refer to its strings.
  const std::vector<std::string> keys;
  std::vector<VorlCGet> gets;
  std::vector<std::string> rows;
};

class TestScan final : public ApiCommonScan {
 public:
  explicit TestScan(const char* start = "", const char* stop = "") : start_(start), stop_(stop) {}

  // Scans to the end, or until a call fails.
  int Run(Inode* table) {
    const std::unique_ptr<Scanner> scanner(
        apiCommonGetScanner(this, table, table->table().client()));
    // No scanner gives -1, which differs from the error codes of apiCommonScanNext.
    if (!scanner) return -1;
    for (;;) {
      // Each round gets new results, up to seven. With 15 rows the counts could be 7, 7, 1 and
      // then 0, which ends the scan. Keys and texts are copied out, as the results die with the
      // round.
      VorlCResult results[7];
      std::vector<ApiCommonResult*> all;
      for (VorlCResult& result : results) all.push_back(&result);
      int count = -1;
      const int err = apiCommonScanNext(all, table, scanner.get(), &count);
      if (err || count == 0) return err;
      for (int i = 0; i < count; ++i) {
        keys.emplace_back(results[i].rowKey);
        rows.push_back(TextOf(&results[i], table));
      }
    }
  }

  ApiCommonRowConstraint* getRowConstraint() override { return constraint; }
  // The getters lend pointers to what this object or the test owns, so there is nothing to
  // release.
  void releaseRowConstraint(ApiCommonRowConstraint*) override {}
  FilterMsg* getFilterMsg() override { return filter; }
  void releaseFilterMsg(FilterMsg*) override {}
  StringRef* getStartKey() override { return &start_; }
  StringRef* getStopKey() override { return &stop_; }
  void releaseStartKey(StringRef*) override {}
  void releaseStopKey(StringRef*) override {}
  bool getShouldFlush() override { return flush; }
  bool getShouldDecompress() override { return false; }

  ApiCommonRowConstraint* constraint = nullptr;
  FilterMsg* filter = nullptr;
  bool flush = false;
  std::vector<std::string> keys;
  std::vector<std::string> rows;

 private:
  StringRef start_;
  StringRef stop_;
};

// A row with one cell of family 1.
struct TestPut {
  TestPut(std::string row, std::string_view qualifier, std::string_view value,
          char type = ApiCommonPut::SyncPut, int64_t ts = kRowColDefaultVersion)
      : key(std::move(row)) {
    put.key = StringRef(key);
    put.type = type;
    VorlCColumnFamily& family = put.rc.addFamilyById(1);
    // The views may refer to temporaries of the caller, which are gone before the row is sent. So
    // this is set before the value is added.
    family.copyValues = true;
    family.addColVal(qualifier, value, ts);
  }

  // Leaves the row in the table's put buffers.
  int Buffer(Inode* table) {
    std::vector<ApiCommonPut*> rows = {&put};
    // Without shouldFlush, the row isn't sent by this call, and a result of 0 says only that the
    // buffers took it.
    return apiCommonPutOrDelete(rows, table, table->table().client(), false, false, false);
  }

  const std::string key;
  VorlCPut put;
};

// Such as "k0007" for 7.
inline std::string NumberedKey(int number) {
  // Adding 10000 pads with zeros, and substr drops the leading 1: 7 gives "10007", then "0007".
  // This works for 0 to 9999, where the order of the texts is that of the numbers. 10000 would
  // give "k0000" again.
  return "k" + std::to_string(10000 + number).substr(1);
}

// A user for whom no request can be made, for lack of groups.
inline std::shared_ptr<const currentUserInfo> UserWithoutGroups() {
  auto user = std::make_shared<currentUserInfo>();
  user->userID = 1'999'999'123;
  return user;
}

}  // namespace vorl::fs
