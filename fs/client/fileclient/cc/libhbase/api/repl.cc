// Replication requests.

#include <new>

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/repl_handle.h"
#include "fs/common/host/call_frame.h"

using namespace vorl::fs;

namespace {

// Starts the replication requests of an admin handle. Each public function packs its arguments
// into an Answer, and Send() checks the callback, resolves the admin handle and picks one of two
// ways to enqueue. Requests with a descriptor use the program's own VoduZOReplHandle and mark it
// pending, while requests with paths create a handle just for themselves. Once there is a
// callback, errors go to it through Report() and the function itself returns 0.
constexpr auto ThisFile = TraceFile::ApiRepl;

using Type = VDB_REPL_OP_TYPE;
using Answer = VoduZOReplHandle::Answer;

int CheckDescriptor(const VoduZOReplParam& param, Type type) {
  if (IsNull(param.table, "src table") || IsNull(param.replica, "replica table")) return EINVAL;
  // Only the automatic setup refuses multi-master together with an existing replica. Adding or
  // editing a replica passes with both options set.
  if (type != Type::SETUP_AUTO || !param.multimaster || !param.ereplica) return 0;
  GTRACE(LibHdfsApi, ERROR, "cannot use multi-master option with pre-existing replica table");
  return HB_ERROR_MULTIMASTER_WITH_EXISTING_REPLICA;
}

int EnqueueDescriptor(VoduZOAdminHandle* admin, Type type, const char* what, const Answer& answer) {
  auto* const request = As<VoduZOReplHandle>(answer.descriptor, "replication handle");
  if (!request) return EINVAL;
  // The mark comes before the parameters are read. A descriptor that is already pending is refused
  // without MarkIdle(), because the mark belongs to the earlier request.
  if (!request->MarkPending()) {
    GTRACE(LibHdfsApi, ERROR, "%s not finished", what);
    return HB_ERROR_DESCRIPTOR_BUSY;
  }
  int err = CheckDescriptor(request->param, type);
  // Catches a descriptor on which a setter refused a part and no later call accepted it, such as a
  // column that was too long. Without this, the request would go out lacking what the program
  // asked for.
  if (!err && request->HasRefusedPart()) err = EINVAL;
  if (!err) err = request->Enqueue(admin, type, answer);
  // Only a failure clears the mark here. After a successful Enqueue() the descriptor stays pending
  // when this function returns.
  if (err) request->MarkIdle();
  return err;
}

int EnqueuePaths(VoduZOAdminHandle* admin, Type type, const char* what, const Answer& answer) {
  // A list of upstreams has no source table and a list of replicas has no replica table, so those
  // may be null. The other path requests need both.
  if ((type != Type::UPSTREAM_LIST && IsNull(answer.table, "source table")) ||
      (type != Type::REPLICA_LIST && IsNull(answer.replica, "replica table"))) {
    return EINVAL;
  }
  // The nothrow form gives null instead of an exception, which lets the failure be logged with the
  // name of the request.
  auto* const request = new (std::nothrow) VoduZOReplHandle;
  if (!request) {
    GTRACE(LibHdfsApi, ERROR, "memory allocation failed for %s", what);
    return ENOMEM;
  }
  request->param.table = answer.table;
  request->param.replica = answer.replica;
  request->param.refreshnow = answer.refreshnow;
  const int err = request->Enqueue(admin, type, answer);
  // The new handle is deleted here only if Enqueue() fails. After a success it must outlive this
  // function, as the request still needs it.
  if (err) delete request;
  return err;
}

int32_t Send(Type type, const char* what, const Answer& answer) {
  // Without a callback there is nowhere to report to, so this is the one error that the return
  // value carries.
  if (std::visit([](auto* cb) { return IsNoCallback(cb); }, answer.cb)) return EINVAL;
  auto* const admin = As<VoduZOAdminHandle>(answer.admin, "admin handle");
  // The type of the callback makes the choice, not the request type. A callback of the add-replica
  // type means a descriptor, and any other means paths. A new request must have a callback type
  // that fits what it puts into its Answer.
  const auto enqueue =
      std::holds_alternative<hb_repl_add_replica_cb>(answer.cb) ? EnqueueDescriptor : EnqueuePaths;
  const auto send = [&] { return enqueue(admin, type, what, answer); };
  // With a null admin handle nothing is enqueued, and EINVAL still reaches the callback.
  if (const int err = admin ? CodeOf(send) : EINVAL) answer.Report(err);
  return 0;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_admin_repl_add_replica(vdb_admin_t admin, vdb_repl_desc_t rp, hb_repl_add_replica_cb cb,
                                   void* extra) {
  return Send(Type::REPLICA_ADD, "add replica", {cb, extra, admin, rp});
}

int32_t vdb_admin_repl_auto_setup(vdb_admin_t admin, vdb_repl_desc_t rp, hb_repl_auto_setup_cb cb,
                                  void* extra) {
  return Send(Type::SETUP_AUTO, "replication autosetup", {cb, extra, admin, rp});
}

int32_t vdb_admin_repl_edit_replica(vdb_admin_t admin, vdb_repl_desc_t rp,
                                    hb_repl_edit_replica_cb cb, void* extra) {
  return Send(Type::REPLICA_EDIT, "edit replica", {cb, extra, admin, rp});
}

int32_t vdb_admin_repl_add_upstream(vdb_admin_t admin, const char* src, const char* dst,
                                    hb_repl_add_upstream_cb cb, void* extra) {
  // The fields are filled by position. The null stands in the place of the descriptor, and the two
  // paths after it become the source and the replica.
  return Send(Type::UPSTREAM_ADD, "add upstream", {cb, extra, admin, nullptr, src, dst});
}

int32_t vdb_admin_repl_remove_replica(vdb_admin_t admin, const char* src, const char* dst,
                                      hb_repl_remove_replica_cb cb, void* extra) {
  return Send(Type::REPLICA_REMOVE, "remove replica", {cb, extra, admin, nullptr, src, dst});
}

int32_t vdb_admin_repl_remove_upstream(vdb_admin_t admin, const char* src, const char* dst,
                                       hb_repl_remove_upstream_cb cb, void* extra) {
  return Send(Type::UPSTREAM_REMOVE, "remove upstream", {cb, extra, admin, nullptr, src, dst});
}

int32_t vdb_admin_repl_pause_replica(vdb_admin_t admin, const char* src, const char* dst,
                                     hb_repl_pause_replica_cb cb, void* extra) {
  return Send(Type::REPLICA_PAUSE, "pause replica", {cb, extra, admin, nullptr, src, dst});
}

int32_t vdb_admin_repl_resume_replica(vdb_admin_t admin, const char* src, const char* dst,
                                      hb_repl_resume_replica_cb cb, void* extra) {
  return Send(Type::REPLICA_RESUME, "resume replica", {cb, extra, admin, nullptr, src, dst});
}

int32_t vdb_admin_repl_list_replica(vdb_admin_t admin, const char* src, bool refresh,
                                    hb_repl_list_replica_cb cb, void* extra) {
  // The null replica is allowed for this type by EnqueuePaths(), which also copies the refresh
  // flag into the parameters of the request.
  return Send(Type::REPLICA_LIST, "list replica",
              {cb, extra, admin, nullptr, src, nullptr, refresh});
}

int32_t vdb_admin_repl_list_upstream(vdb_admin_t admin, const char* replica,
                                     hb_repl_list_upstream_cb cb, void* extra) {
  // The only path given is that of the replica, so the source stays null.
  return Send(Type::UPSTREAM_LIST, "list upstream", {cb, extra, admin, nullptr, nullptr, replica});
}

}  // namespace vorl::bodies
