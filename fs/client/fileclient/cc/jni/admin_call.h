#pragma once

#include <jni.h>

#include <cerrno>

#include "fs/client/fileclient/cc/jni/jni_common.h"
#include "fs/client/fileclient/cc/jni/natives.h"
#include "fs/client/fileclient/cc/tables/borrowed_table.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {

// The scope of a native that administers a table: arguments, user, open, work, close, reply.
// Once a step has failed, the later steps do nothing.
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

  // Need() fails the call with EINVAL if `argument` is null, and Parse() if `bytes` can't be
  // parsed. Both then log the text that they are given, at ERROR.
  template <class Argument>
  void Need(const Argument& argument, Complaint missing) {
    if (!err() && !argument) Refuse(missing);
  }
  void Parse(jbyteArray bytes, Message* message, Complaint unparsed) {
    if (!err() && !ParseJavaBytes(env(), bytes, message)) Refuse(unparsed);
  }

  // Binds the calling user to the thread. Answers the outcome so far, 0 or a code, as OnTable() and
  // OnTableWithFid() do.
  int BindUser(jobject userInfo) { return err() ? err() : Bind(userInfo); }

  // Opens the table, calls `work` and closes the table. What `work` answers is the outcome. The
  // table is closed without a flush: a flush would report the error of an earlier put here, and the
  // program that has put the row would never learn of it.
  template <class Work>
  int OnTable(const JavaString& path, jobject userInfo, Work work) {
    return BindUser(userInfo) ? err() : WorkOn(Open(path), work);
  }
  template <class Work>
  int OnTableWithFid(const JavaString& fidText, jobject userInfo, Work work) {
    return BindUser(userInfo) ? err() : WorkOn(OpenWithFid(fidText), work);
  }

  // Call BindUser() first. Both answer null, and set the outcome, if the table can't be opened.
  Inode* Open(const JavaString& path);
  Inode* OpenWithFid(const JavaString& fidText);

  // Makes a Java array of `reply`. Answers null if a step has failed, or if Java has no memory for
  // it.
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
