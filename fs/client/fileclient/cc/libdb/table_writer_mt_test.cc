/*
 * Runs the table writer against the servers of a test world and checks what they have stored. Each
 * test gets a table at a path made from its own name, with the families f and g, split at the key
 * "m". An encoded row notes the status of its callback, so a test can tell a row that still waits
 * in the buffers from one that was stored or refused.
 */
#include "fs/client/fileclient/cc/libdb/table_writer.h"

#include <sys/wait.h>

#include <atomic>
#include <deque>
#include <stdexcept>

#include "fs/client/fileclient/cc/libhdfs/hdfs_testing.h"
#include "fs/client/fileclient/cc/tableops/operations_testing.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/common/errors.h"

namespace vorl::fs {
namespace {

// A row with the cell f:q, encoded and in two vectors.
struct EncodedRow {
  // Callbacks bring 0 or a positive code, so this value can't be mistaken for one.
  static constexpr int NotCalledBack = -1000;

  // The first vector gets the key and one byte more, the second one the rest: for the key "a" that
  // is 2 bytes, then all others. The vectors point into `bytes`, and one() hands out `this`, so a
  // row must stay where it was built.
  explicit EncodedRow(const std::string& key) {
    TestPut put(key, "q", "of " + key);
    PageSink payload;
    RowWriter(&payload, false).Add(&put.put, &crow);
    bytes = payload.Copy(0, payload.size());
    iov[0] = {bytes.data(), key.size() + 1};
    iov[1] = {bytes.data() + key.size() + 1, bytes.size() - key.size() - 1};
  }

  static void Note(void* row, int err) {
    // Stores the status and checks the old one in a single step, so a second callback for the same
    // row fails the test. The field is atomic because a thread of the library may run this.
    EXPECT_EQ(static_cast<EncodedRow*>(row)->status.exchange(err), NotCalledBack);
  }
  MultiPutOne one() { return {&crow, iov, 2, Note, this}; }

  CompressedRow crow;
  std::string bytes;
  iovec iov[2];
  std::atomic<int> status{NotCalledBack};
};

class TableWriter : public testing::Test {
 protected:
  // A test that closes the table itself must put null or a new table into `table_`, or it would be
  // closed twice.
  ~TableWriter() override { CloseInode(client_, table_); }

  int Put(EncodedRow* row, uint64_t stream = 1) {
    return PutRow(client_, table_, stream, &row->crow, row->iov, 2, false, EncodedRow::Note, row);
  }

  World& world_ = World::Get();
  standin::TableService& tables_ = world_.one.tables();
  // The members from here on are initialized in this order, and each needs earlier ones: the table
  // must exist at its path before `table_` can open it.
  const std::string path_ =
      std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
  const FidMsg fid_ = tables_.Create(path_, {.families = {{"f"}, {"g"}}, .splitKeys = {"m"}});
  ClusterClient* const client_ = connectVoduZOCluster("default");
  InodePlus* table_ = OpenTable(client_, path_.c_str(), nullptr);
};

TEST_F(TableWriter, AFlushIsOfOneStreamAndACloseOfAll) {
  EncodedRow first("a"), other("z");
  // Codes are never negative, so a sum of 0 means that both puts succeeded.
  EXPECT_EQ(Put(&first, 1) + Put(&other, 2), 0);
  EXPECT_EQ(Flush(client_, table_, 1), 0);
  EXPECT_EQ(first.status, 0);
  EXPECT_EQ(other.status, EncodedRow::NotCalledBack);
  EXPECT_EQ(tables_.GetCell(fid_, "a", "f", "q"), "of a");

  int err;
  Inode* const others = client_->OpenTable(path_.c_str(), nullptr, &err);
  // Plants an error on the table through a second open of it. CloseInode must send the row of
  // stream 2 and yet leave this error for the flush below.
  others->table().set_periodic_flush_failed(EACCES);
  CloseInode(client_, std::exchange(table_, nullptr));
  EXPECT_EQ(other.status, 0);
  EXPECT_EQ(client_->Close(others, /*flush=*/true), EACCES) << "somebody else's error stays";
  EXPECT_EQ(client_->itab_->OpenCount(fid_), 0u);
}

TEST_F(TableWriter, AFailureOfTheServersIsPositive) {
  EncodedRow row("a");
  // The reply is forged on all three servers, so it doesn't matter which of them gets the row.
  for (int i = 0; i < 3; ++i) {
    const auto forge = standin::Change<PutResponse>([](auto* reply) { reply->clear_rowstatus(); });
    world_.one.server(i).Inject(DBServerProgramId, PutProc, {.forge = forge});
  }
  // The put succeeds, since it only fills the buffer. The failure shows in the flush and in the
  // callback.
  EXPECT_EQ(Put(&row), 0);
  EXPECT_EQ(Flush(client_, table_, 1), EINVAL);
  EXPECT_EQ(row.status, EINVAL);
  for (int i = 0; i < 3; ++i) world_.one.server(i).Heal();
}

TEST_F(TableWriter, ARefusedRowEndsItsList) {
  const struct {
    const char* what;
    void (*spoil)(EncodedRow*);
    int code;
  } kCases[] = {
      {"too large", [](EncodedRow* row) { row->crow.set_payloadlength(0x7fffffff); }, E2BIG},
      {"empty",
       [](EncodedRow* row) { row->crow.Clear(), row->iov[0].iov_len = row->iov[1].iov_len = 0; },
       EINVAL},
      {"key beyond the first vector", [](EncodedRow* row) { row->crow.set_compressedkeylength(3); },
       EINVAL},
      {"vectors too short", [](EncodedRow* row) { --row->iov[1].iov_len; }, EINVAL},
  };
  EXPECT_EQ(PutMultiRows(client_, table_, 1, nullptr, 0, false), 0);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    // A deque, because growing it doesn't move its elements, and the list holds pointers to them.
    std::deque<EncodedRow> rows;
    std::vector<MultiPutOne> list;
    for (const char* key : {"a", "b", "c", "d", "e"}) list.push_back(rows.emplace_back(key).one());
    c.spoil(&rows[2]);
    // PutRow must refuse the row without a callback. If it made one, the callback from
    // PutMultiRows below would find the status changed, and Note would fail.
    EXPECT_EQ(Put(&rows[2]), c.code);
    EXPECT_EQ(PutMultiRows(client_, table_, 1, list.data(), 5, false), c.code);
    // Rows 0 and 1 were taken but not sent yet. The spoiled row 2 and the good rows 3 and 4 behind
    // it share one code.
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(rows[i].status, i < 2 ? EncodedRow::NotCalledBack : c.code);
    EXPECT_EQ(Flush(client_, table_, 1), 0);
    EXPECT_EQ(rows[0].status + rows[1].status, 0);
    // Each case writes the same two keys again, so the table looks alike after every pass.
    EXPECT_EQ(tables_.Keys(fid_), (std::vector<std::string>{"a", "b"}));
  }
}

TEST_F(TableWriter, ACallbackThatThrowsHoldsUpNoOther) {
  EncodedRow rows[] = {EncodedRow("a"), EncodedRow("b"), EncodedRow("c")};
  std::vector<MultiPutOne> list;
  for (EncodedRow& row : rows) {
    list.push_back(row.one());
    // Notes the status before it throws, so the checks below can see that the callbacks of all
    // three rows ran.
    list.back().cb = [](void* noted, int err) {
      EncodedRow::Note(noted, err);
      throw std::runtime_error("the disk is full");
    };
  }
  EXPECT_EQ(PutMultiRows(client_, table_, 1, list.data(), 3, false), 0);
  EXPECT_EQ(Flush(client_, table_, 1), 0);
  // Sets each status back, because Note expects NotCalledBack in the second round.
  for (EncodedRow& row : rows) EXPECT_EQ(row.status.exchange(EncodedRow::NotCalledBack), 0);
  // Without a table the callbacks run inside this very call, and their exceptions must not come
  // out of it.
  EXPECT_EQ(PutMultiRows(nullptr, nullptr, 1, list.data(), 3, false), EINVAL);
  for (EncodedRow& row : rows) EXPECT_EQ(row.status, EINVAL);
}

TEST_F(TableWriter, AForkedChildIsToldThatNobodyWouldSendItsRows) {
  EncodedRow parents("a"), childs("b");
  // Still unsent at the fork, so the child inherits a buffer with a row in it.
  EXPECT_EQ(Put(&parents), 0);
  const pid_t child = fork();
  if (child == 0) {
    // Ends the child if one of its calls hangs; otherwise waitpid would hang too.
    alarm(60);
    const bool told = Put(&childs) == ENOTCONN && Flush(client_, table_, 1) == ENOTCONN;
    CloseInode(client_, table_);
    // Leaves without running destructors or exit handlers, which belong to the parent's test run.
    // Status 0 means that both calls answered ENOTCONN.
    _exit(!told);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(Flush(client_, table_, 1), 0);
  EXPECT_EQ(tables_.Keys(fid_), std::vector<std::string>{"a"});
}

TEST_F(TableWriter, ATableTellsOfItself) {
  // A copy, because the answer of GetPrimaryFid is gone once the table is closed.
  FidMsg fid = *GetPrimaryFid(table_);
  EXPECT_EQ(Fid(fid), Fid(fid_));
  CloseInode(client_, table_);
  int err = -1;
  table_ = OpenTableWithFid(client_, &fid, &err);
  ASSERT_EQ(err, 0);
  EXPECT_EQ(GetFamilyId(client_, table_, "g"), 2);
  EXPECT_EQ(GetFamilyId(client_, table_, "h"), 0);
  ColumnFamilyScanResponse families;
  EXPECT_EQ(ListColumnFamily(client_, table_, &families), 0);
  EXPECT_EQ(families.cfattrlist_size(), 2);
  GetTableSchemaResponse schema;
  EXPECT_EQ(GetTableAttr(client_, table_, &schema), 0);
  EXPECT_EQ(schema.uuid().size(), 16u);
  EXPECT_EQ(OpenTable(client_, "/missing", &err), nullptr);
  EXPECT_EQ(err, ENOENT);
}

TEST_F(TableWriter, RowsFollowALinkIntoItsCluster) {
  // The same path exists in both clusters, but with other families, which shows where the link has
  // led.
  const FidMsg far = world_.two.tables().Create(path_, {.families = {{"other"}}});
  const std::string link = path_ + "Link", ring = path_ + "Ring";
  world_.one.files().MakeSymlink(link, "/vorl/two" + path_);
  CloseInode(client_, table_);
  int err = -1;
  table_ = OpenTable(client_, link.c_str(), &err);
  ASSERT_EQ(err, 0);
  EncodedRow row("a");
  EXPECT_EQ(Put(&row) + Flush(client_, table_, 1), 0);
  EXPECT_EQ(world_.two.tables().GetCell(far, "a", "other", "q"), "of a");
  EXPECT_TRUE(tables_.Keys(fid_).empty());
  ColumnFamilyScanResponse families;
  ASSERT_EQ(ListColumnFamily(client_, table_, &families), 0);
  EXPECT_EQ(families.cfattrlist(0).schfamily().name(), "other");

  // The two links point at each other across the clusters, so following them never ends at a
  // table.
  world_.one.files().MakeSymlink(ring, "/vorl/two" + ring);
  world_.two.files().MakeSymlink(ring, "/vorl/one" + ring);
  EXPECT_EQ(OpenTable(client_, ring.c_str(), &err), nullptr);
  EXPECT_EQ(err, ELOOP);

  // The table does exist in the unlisted cluster, so the error below can't come from a missing
  // one.
  world_.unlisted.tables().Create(path_, {.families = {{"f"}}});
  world_.safe.files().MakeSymlink(link, UriOf(world_.unlisted) + path_);
  EXPECT_EQ(OpenTable(connectPath("/vorl/safe"), link.c_str(), &err), nullptr);
  EXPECT_EQ(err, PathLeavesCluster);
}

}  // namespace
}  // namespace vorl::fs
