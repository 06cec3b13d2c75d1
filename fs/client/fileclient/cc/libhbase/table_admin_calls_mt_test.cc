// Tables and column families that the C functions make, change and delete.

#include "fs/client/fileclient/cc/libhbase/calls_testing.h"

namespace vorl::fs {
namespace {

using TableCalls = TableCallsTest;

TEST_F(TableCalls, ADirectoryIsntDeletedWithWhatItHolds) {
  const std::string dir = table_ + "2";
  cluster_.files().MakeDir(dir);
  MakeTable(dir + "/t");
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, dir.c_str()), ENOTEMPTY);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, (dir + "/t").c_str()), 0);
}

TEST_F(TableCalls, NoTableIsDeletedInADirectoryThatWasRenamed) {
  const std::string dir = table_ + "-dir", path = dir + "/t";
  MakeTable(path);
  EXPECT_EQ(Caller(path).Get("r"), "");
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, (dir + "/u").c_str(), nullptr, 0), 0);
  cluster_.files().Rename(dir, dir + "-old");
  MakeTable(path);
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, path.c_str()), 0);
  EXPECT_FALSE(cluster_.files().Exists(path));
  EXPECT_TRUE(cluster_.files().Exists(dir + "-old/t"));
}

TEST_F(TableCalls, AChangedTableIsOpenedAnew) {
  hb_columndesc family;
  hb_coldesc_create(BYTES("h"), &family);
  for (const auto change :
       {hb_admin_table_add_column_family, hb_admin_table_modify_column_family}) {
    EXPECT_EQ(hb_admin_table_disable(admin_, nullptr, table_.c_str()), 0);
    EXPECT_EQ(change(admin_, nullptr, table_.c_str(), family), 0);
    EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table_.c_str()), 0);
  }
  hb_coldesc_destroy(family);
}

TEST_F(TableCalls, TablesAndFamiliesAreMadeAsDescribed) {
  table_ += "/t";
  cluster_.files().Remove(PathOfTest());
  cluster_.files().MakeDir(PathOfTest());
  const char* const table = table_.c_str();
  hb_columndesc f, g;
  hb_coldesc_create(BYTES("f"), &f);
  hb_coldesc_create(BYTES("g"), &g);
  hb_coldesc_set_maxversions(f, 4);
  hb_coldesc_set_minversions(f, 2);
  hb_coldesc_set_ttl(f, 30 * 86400);
  hb_coldesc_set_inmemory(f, 5);
  const auto families = [&] {
    const FidMsg fid = cluster_.files().FidOf(table_);
    ColumnFamilyScanResponse listed;
    clusterClient_->ListColumnFamily(&fid, false, false, &listed);
    std::string text;
    for (const ColumnFamilyAttr& attr : listed.cfattrlist()) {
      const SchemaFamily& family = attr.schfamily();
      text += family.name() + std::to_string(family.maxversions());
      if (family.inmemory()) {
        text += "/" + std::to_string(family.minversions()) + "/" + std::to_string(family.ttl());
      }
    }
    return text;
  };

  const hb_columndesc withNull[] = {f, nullptr}, twice[] = {f, f, g};
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table, withNull, 2), EINVAL);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, table), ENOENT);
  EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table, twice, 3), EEXIST);
  EXPECT_EQ(hb_admin_table_exists(admin_, nullptr, table), 0);
  EXPECT_EQ(cluster_.files().Stat(table_).mode() & 0777, 0644u);
  EXPECT_EQ(families(), "f4/2/2592000000");
  EXPECT_EQ(Apply(NewPut("r", "v")), "");

  hb_coldesc_set_maxversions(g, 7);
  EXPECT_EQ(hb_admin_table_modify_column_family(admin_, nullptr, table, g), ENOENT);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table, g), 0);
  hb_coldesc_set_maxversions(g, 8);
  EXPECT_EQ(hb_admin_table_modify_column_family(admin_, nullptr, table, g), 0);
  EXPECT_EQ(families(), "f4/2/2592000000g8");

  EXPECT_EQ(Get("r"), "r f:q=v");
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, table), 0);
  EXPECT_EQ(hb_admin_table_enabled(admin_, nullptr, table), ENOENT);
  EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table, g), ENOENT);
  hb_coldesc_destroy(f);
  hb_coldesc_destroy(g);
}

}  // namespace
}  // namespace vorl::fs
