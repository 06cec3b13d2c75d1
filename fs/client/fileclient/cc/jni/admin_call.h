#pragma once

#include <jni.h>

#include <cerrno>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/natives.h"
#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {

// The scope of a native that administers a table: arguments, user, open, work, close, reply.
// Once a step has failed, those behind it do nothing.
//
//   AdminCall call(env, clntPtr, errorValue);
//   call.Need(path, "the ERROR line if it is missing");
//   call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) { return ...; });
//   return call.Reply(reply);
class AdminCall : public JniCall {
 public:
  using Message = google::protobuf::MessageLite;
  using Complaint = TraceFormat<>;

  using JniCall::JniCall;

  // These make it EINVAL for what is null, or doesn't parse.
  template <class Argument>
  void Need(const Argument& argument, Complaint missing) {
    if (!err() && !argument) Refuse(missing);
  }
  void Parse(jbyteArray bytes, Message* message, Complaint unparsed) {
    if (!err() && !ParseJavaBytes(env(), bytes, message)) Refuse(unparsed);
  }

  // With the outcome so far, like all below.
  int BindUser(jobject userInfo) { return err() ? err() : Bind(userInfo); }

  // `work` answers the outcome. The table is closed without a flush, which would take a
  // sticky error from the writer whom it concerns.
  template <class Work>
  int OnTable(const JavaString& path, jobject userInfo, Work work) {
    return BindUser(userInfo) ? err() : WorkOn(Open(path), work);
  }
  template <class Work>
  int OnTableWithFid(const JavaString& fidText, jobject userInfo, Work work) {
    return BindUser(userInfo) ? err() : WorkOn(OpenWithFid(fidText), work);
  }

  // For a caller who is bound. Null with the outcome set.
  Inode* Open(const JavaString& path);
  Inode* OpenWithFid(const JavaString& fidText);

  // Null after a failure, and if Java has no room for it.
  template <class Bytes>
  jbyteArray Reply(const Bytes& reply) {
    const jbyteArray bytes = err() ? nullptr : NewJavaBytes(env(), reply);
    ClearJavaException(env());
    return bytes;
  }

 private:
  void Refuse(Complaint why);

  template <class Work>
  int WorkOn(Inode* opened, Work work) {
    const BorrowedTable table(opened);
    if (!table) return err();
    const FidMsg fid = opened->primaryFid().ToMsg();
    return Outcome(work(opened, &fid));
  }
};

}  // namespace vorl::fs
