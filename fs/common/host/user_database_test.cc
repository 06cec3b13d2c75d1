#include "fs/common/host/user_database.h"

#include <gmock/gmock.h>
#include <grp.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

// The two functions below replace those of the C library.

// Finds a group whose entry needs `groupEntrySize` bytes of room.
static size_t groupEntrySize;
extern "C" int getgrgid_r(gid_t gid, group* entry, char* texts, size_t size, group** found) {
  *found = nullptr;
  if (size < groupEntrySize) return ERANGE;
  strcpy(texts, "many");
  *entry = {texts, nullptr, gid, nullptr};
  *found = entry;
  return 0;
}

// Lists the primary group in the middle, as some name services do.
extern "C" int getgrouplist(const char*, gid_t primary, gid_t* groups, int* count) {
  const bool fits = *count >= 3;
  if (fits) std::ranges::copy(std::array<gid_t, 3>{7, primary, 8}, groups);
  *count = 3;
  return fits ? 3 : -1;
}

namespace vorl::fs {
namespace {

TEST(UserDatabase, FindsUsersAndGroups) {
  HostUser user;
  ASSERT_EQ(FindUser("root", &user), 0);
  EXPECT_EQ(user.uid, 0u);
  ASSERT_EQ(FindUser(0u, &user), 0);
  EXPECT_EQ(user.name, "root");
  HostGroup group;
  ASSERT_EQ(FindGroup("daemon", &group), 0);
  EXPECT_EQ(group.gid, getgrnam("daemon")->gr_gid);

  EXPECT_EQ(FindUser("no such user", &user), ENOENT);
  EXPECT_EQ(FindUser(4004004u, &user), ENOENT);
  EXPECT_EQ(FindGroup("no such group", &group), ENOENT);

  EXPECT_EQ(GetUserName(0), "root");
  EXPECT_EQ(GetUserName(4004004), "4004004");
}

TEST(UserDatabase, ListsThePrimaryGroupFirst) {
  std::vector<gid_t> gids;
  ASSERT_EQ(FindGroupsOf({"somebody", 1, 5}, &gids), 0);
  EXPECT_THAT(gids, testing::ElementsAre(5, 7, 8));
}

TEST(UserDatabase, MakesRoomForLargeGroups) {
  HostGroup group;
  groupEntrySize = 3 << 20;
  ASSERT_EQ(FindGroup(5u, &group), 0);
  EXPECT_EQ(group.name, "many");
  EXPECT_EQ(group.gid, 5u);
  groupEntrySize = 1 << 30;  // more than FindGroup makes room for
  EXPECT_EQ(FindGroup(5u, &group), ERANGE);
}

}  // namespace
}  // namespace vorl::fs
