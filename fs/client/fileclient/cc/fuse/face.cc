#include "fs/client/fileclient/cc/fuse/face.h"

#include <cstring>

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::FuseFace;

}  // namespace

Need Name(const char* name, const char* otherwise) {
  if (!name || !*name) return {false, otherwise};
  return {strlen(name) <= NAME_MAX, "name is too long", ENAMETOOLONG};
}

int Check(Half half, Needs needs) {
  for (const Need& need : needs) {
    if (need.holds) continue;
    if (half == Half::ByPath) {
      GTRACE(FuseAPI, ERROR, "%s", need.otherwise);
    } else {
      GTRACE(LibHdfsApiSupport, ERROR, "%s", need.otherwise);
    }
    return need.code;
  }
  return 0;
}

}  // namespace vorl::fs
