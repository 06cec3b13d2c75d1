#include "fs/client/fileclient/cc/location/snapmap.h"

#include <gtest/gtest.h>

namespace vorl::fs {
namespace {

constexpr uint32_t SnapMin = 256000048;  // the ids of snapshots' containers lie between these
constexpr uint32_t SnapMax = 2147483600;

TEST(SnapMap, KnowsSnapshotsOnly) {
  SnapMap map;
  for (uint32_t cid : {1u, SnapMin, SnapMin + 1, SnapMax - 1, SnapMax, UINT32_MAX}) {
    const bool isSnap = cid > SnapMin && cid < SnapMax;
    map.AddSnapMapEntry(cid, 7);
    EXPECT_EQ(map.GetRWCid(cid), isSnap ? 7 : 0) << cid;
    map.AddSnapMapEntry(cid, 8);
    EXPECT_EQ(map.GetRWCid(cid), isSnap ? 7 : 0) << cid << " is known already";
    map.RemoveSnapMapEntry(cid);
    EXPECT_EQ(map.GetRWCid(cid), 0) << cid;
  }
}

TEST(SnapMap, LearnsNothingMoreOnceFull) {
  SnapMap map;
  const uint32_t last = SnapMin + SnapMap::snapMapSize;
  for (uint32_t cid = SnapMin + 1; cid <= last + 1; ++cid) map.AddSnapMapEntry(cid, cid - SnapMin);
  EXPECT_EQ(map.GetRWCid(last), SnapMap::snapMapSize);
  EXPECT_EQ(map.GetRWCid(last + 1), 0);
  map.RemoveSnapMapEntry(last);
  map.AddSnapMapEntry(last + 1, 7);
  EXPECT_EQ(map.GetRWCid(last + 1), 7);
}

}  // namespace
}  // namespace vorl::fs
