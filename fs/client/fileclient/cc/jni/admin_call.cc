#include "fs/client/fileclient/cc/jni/admin_call.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniAdminCall;

}  // namespace

void AdminCall::Refuse(Complaint why) {
  ClearJavaException(env());
  GTRACE(JniCommon, ERROR, why);
  Outcome(EINVAL);
}

Inode* AdminCall::Open(const JavaString& path) {
  int failure = 0;
  Inode* const table = client()->OpenTable(path.c_str(), trailpath(), &failure);
  Outcome(failure);
  return table;
}

Inode* AdminCall::OpenWithFid(const JavaString& fidText) {
  FidMsg fid;
  int failure = createFidFromStr(fidText.c_str(), &fid);
  Inode* const table = failure ? nullptr : client()->OpenTableWithFid(&fid, nullptr, &failure);
  Outcome(failure);
  return table;
}

}  // namespace vorl::fs
