#include "fs/client/fileclient/cc/location/busy_places.h"

#include <gtest/gtest.h>

#include <set>

namespace vorl::fs {
namespace {

TEST(BusyPlaces, HaveNamesWhileRequestsWaitForThem) {
  BusyPlaces places;
  EXPECT_EQ(places.NameOf(0, 0), NoServer);
  const ServerName tablet = places.Add(1, 5);
  EXPECT_EQ(places.NameOf(1, 5), tablet);
  EXPECT_EQ(places.NameOf(1, 6), NoServer) << "another tablet";
  EXPECT_EQ(places.NameOf(1, 0), NoServer) << "its container";
  EXPECT_EQ(places.NameOf(0, 0), NoServer);

  const ServerName container = places.Add(2, 0);
  EXPECT_NE(container, tablet);
  EXPECT_EQ(places.NameOf(2, 0), container);
  EXPECT_EQ(places.NameOf(2, 5), container) << "a tablet of it";

  EXPECT_EQ(places.Add(1, 5), tablet);
  places.Remove(tablet);
  EXPECT_EQ(places.NameOf(1, 5), tablet) << "one request still waits";
  places.Remove(tablet);
  EXPECT_EQ(places.NameOf(1, 5), NoServer);
  EXPECT_EQ(places.NameOf(2, 0), container);
}

TEST(BusyPlaces, AreLimited) {
  BusyPlaces places;
  std::set<ServerName> names;
  uint32_t cid = 1;
  while (const ServerName name = places.Add(cid, 0)) {
    EXPECT_TRUE(names.insert(name).second);
    ++cid;
  }
  EXPECT_EQ(names.size(), 64u);
  EXPECT_EQ(places.NameOf(cid, 0), NoServer);
  EXPECT_EQ(places.Add(1, 0), places.NameOf(1, 0)) << "more requests for a known one";
  places.Remove(places.NameOf(2, 0));
  EXPECT_TRUE(names.contains(places.Add(cid, 0)));
}

TEST(BusyPlaces, RememberThatRequestsHaveGivenUp) {
  BusyPlaces places;
  for (int i = 0; i < 2; ++i) {
    const ServerName tablet = places.Add(1, 5);
    EXPECT_TRUE(places.GoesOn(tablet, true));
    EXPECT_FALSE(places.GoesOn(tablet, false));
    places.Remove(tablet);
  }
  EXPECT_TRUE(places.GoesOn(places.Add(1, 6), true)) << "another tablet";
  EXPECT_FALSE(places.GoesOn(places.Add(1, 5), true));
}

}  // namespace
}  // namespace vorl::fs
