#include "fs/client/fileclient/cc/libhbase/repl_handle.h"

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/startup.h"
#include "fs/client/fileclient/cc/libhbase/call_back.h"
#include "fs/client/fileclient/cc/libhbase/repl_table.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/host/call_frame.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::LibhbaseReplHandle;

constexpr char ReplicaClassName[] = "VoduZO";

int Fail(const char* why, int code) {
  GTRACE(LibHdfsApi, ERROR, "%s", why);
  return code;
}

int NoSuchFamily() {
  return Fail("Error specified column family not in the source table", HB_ERROR_NO_SUCH_COLUMN);
}

template <class Desc>
void Locate(const ReplTable& table, Desc* desc) {
  desc->set_clustername(table.cluster);
  desc->set_tablepath(table.path);
}

void SetOptions(const VoduZOReplParam& param, TableReplicaDesc* desc) {
  for (const auto& [callers, servers] : ReplCompressions) {
    if (param.compress == callers) desc->set_compressonwire(servers);
  }
  if (param.encrpt) desc->set_encryptonwire(*param.encrpt);
  if (param.pause) desc->set_ispaused(*param.pause);
  if (param.throttle) desc->set_throttle(*param.throttle);
  if (param.sync) desc->set_synchronous(*param.sync);
}

enum Use { Unused, Parsed, Opened };

// Runs one request: opens its tables, asks the servers, and finds the code for the callback. The
// tables are closed when this object goes.
class ReplRun {
 public:
  struct Operation {
    Use source;
    Use replica;
    // Fills in desc_ or upstream_ for the request; null if it needs neither. Answers 0, or the code
    // for the callback.
    int (ReplRun::*describe)();
    int (ReplRun::*request)();
    bool toReplica = false;  // the request goes to the replica, not to the source
    bool changesSchema = false;
    int status = 0;  // if the server answers this, the callback gets `code`
    int code = 0;
  };
  static const Operation Operations[];

  ReplRun(const VoduZOReplParam& param, std::shared_ptr<VoduZOConnectionHandle> connection)
      : param_(param), connection_(std::move(connection)) {}

  int Run(const Operation& operation, std::unique_ptr<TableListResponse>* listing);

 private:
  int Reach(ReplTable* table, const char* rawPath, Use use, const char* role, int code);
  int ReadSchema(const ReplTable& table, GetTableSchemaResponse* schema);
  template <class Desc>
  int AddUuidIfKnown(const ReplTable& table, Desc* desc);
  int AddColumnsAndOptions();
  int DescribeNewReplica(bool checksBulkLoad);

  int DescribeAdd();
  int DescribeAutoSetup();
  int DescribeEdit();
  int DescribeReplica() { return Locate(replica_, &desc_), 0; }
  int DescribePause() { return desc_.set_ispaused(true), 0; }
  int DescribeResume() { return desc_.set_ispaused(false), 0; }
  int DescribeUpstream();

  int AddReplica() { return client().AddTableReplica(&fid_, desc_, nullptr, &version_); }
  int SetUpReplica();
  int EditReplica() { return Edit(param_.allowAllCf); }
  int PauseOrResume() { return Edit(false); }
  int Edit(bool allowAllCfs);
  int RemoveReplica() { return client().RemoveTableReplica(&fid_, desc_); }
  int AddUpstream() { return client().AddTableUpstream(&fid_, upstream_, &version_); }
  int RemoveUpstream() { return client().RemoveTableUpstream(&fid_, upstream_); }
  int ListReplicas();
  int ListUpstreams();
  TableListResponse& NewListing(bool ofUpstreams);
  ClusterClient& client() const { return *asked_->client; }

  const VoduZOReplParam& param_;
  const std::shared_ptr<VoduZOConnectionHandle> connection_;
  ReplTable source_, replica_;
  TableReplicaDesc desc_;
  TableUpstreamDesc upstream_;

  const ReplTable* asked_ = nullptr;  // the table that the request goes to
  FidMsg fid_;
  uint64_t version_ = 0;
  bool lacksDirectCopy_ = false;
  std::unique_ptr<TableListResponse> listing_;
};

// In the order of VDB_REPL_OP_TYPE.
const ReplRun::Operation ReplRun::Operations[] = {
    {Opened, Opened, &ReplRun::DescribeAdd, &ReplRun::AddReplica, false, true, EEXIST,
     HB_ERROR_REPLICA_EXISTS},
    {Opened, Opened, &ReplRun::DescribeUpstream, &ReplRun::AddUpstream, true, true, EEXIST,
     HB_ERROR_UPSTREAM_EXISTS},
    {Opened, Parsed, &ReplRun::DescribeReplica, &ReplRun::RemoveReplica, false, false, ENOENT,
     HB_ERROR_NO_SUCH_REPLICA},
    {Parsed, Opened, &ReplRun::DescribeUpstream, &ReplRun::RemoveUpstream, true, false, ENOENT,
     HB_ERROR_NO_SUCH_UPSTREAM},
    {Opened, Parsed, &ReplRun::DescribePause, &ReplRun::PauseOrResume, false, true},
    {Opened, Parsed, &ReplRun::DescribeResume, &ReplRun::PauseOrResume, false, true},
    {Opened, Parsed, &ReplRun::DescribeEdit, &ReplRun::EditReplica, false, true},
    {Opened, Unused, nullptr, &ReplRun::ListReplicas},
    {Unused, Opened, nullptr, &ReplRun::ListUpstreams, true},
    {Opened, Parsed, &ReplRun::DescribeAutoSetup, &ReplRun::SetUpReplica, false, true},
};

int ReplRun::Run(const Operation& operation, std::unique_ptr<TableListResponse>* listing) {
  int err = Reach(&source_, param_.table, operation.source, "source table", HB_ERROR_BAD_SOURCE);
  if (!err) {
    err =
        Reach(&replica_, param_.replica, operation.replica, "replica table", HB_ERROR_BAD_REPLICA);
  }
  if (!err && source_.cluster == replica_.cluster && source_.path == replica_.path) {
    err = Fail("Error source and replica are the same table", HB_ERROR_SAME_TABLE);
  }
  if (err) return err;

  asked_ = operation.toReplica ? &replica_ : &source_;
  fid_ = asked_->inode->primaryFid().ToMsg();
  const ConnectionUser user(*connection_, asked_->client);
  if (user.error()) return user.error();
  if (operation.describe && (err = (this->*operation.describe)())) return err;
  err = std::abs((this->*operation.request)());
  if (!err && operation.changesSchema) client().RefreshSchemaOnAllTablets(asked_->inode, version_);

  *listing = std::move(listing_);
  if (lacksDirectCopy_) return HB_ERROR_NO_DIRECT_COPY;
  if (err == ENOSYS) return HB_ERROR_NOT_SUPPORTED;
  return err == operation.status ? operation.code : err;
}

int ReplRun::Reach(ReplTable* table, const char* rawPath, Use use, const char* role, int code) {
  if (use == Unused) return 0;
  if (!table->Parse(rawPath)) {
    GTRACE(LibHdfsApi, ERROR, "%s not valid", role);
    return code;
  }
  const int err = use == Opened ? table->Open(*connection_, code) : 0;
  if (err == code) GTRACE(LibHdfsApi, ERROR, "%s cannot open", role);
  return err;
}

// Binds the user once more, for this table's cluster: each cluster decides for itself whether the
// process may act for the user.
int ReplRun::ReadSchema(const ReplTable& table, GetTableSchemaResponse* schema) {
  const ConnectionUser user(*connection_, table.client);
  if (user.error()) return user.error();
  const FidMsg fid = table.inode->primaryFid().ToMsg();
  const int err = table.client->GetTableAttr(&fid, /*wantUpstreams=*/false, schema);
  if (err) *schema = {};
  return err;
}

template <class Desc>
int ReplRun::AddUuidIfKnown(const ReplTable& table, Desc* desc) {
  GetTableSchemaResponse schema;
  const int err = ReadSchema(table, &schema);
  if (!err) desc->set_tableuuid(schema.uuid());
  return err;
}

int ReplRun::AddColumnsAndOptions() {
  SetOptions(param_, &desc_);
  if (param_.allowAllCf) return 0;
  for (const auto& [family, qualifiers] : param_.cfmap) {
    int id = 0;
    if (apiCommonGetFamilyId(source_.client, source_.inode, family.c_str(), &id) != 0) {
      return NoSuchFamily();
    }
    Qualifier* const columns = desc_.add_qualifiers();
    columns->set_family(id);
    for (const std::string& qualifier : qualifiers) columns->add_qualifiers(qualifier);
  }
  return 0;
}

int ReplRun::DescribeNewReplica(bool checksBulkLoad) {
  GetTableSchemaResponse schema;
  int err = ReadSchema(source_, &schema);
  if (checksBulkLoad && schema.attr().bulkload()) {
    return Fail("Error source table bulkload flag is true", HB_ERROR_BULK_LOAD);
  }
  // If the program has the table open, another client may have removed families since.
  if (!err && !param_.cfmap.empty()) err = source_.inode->table().UpdateSchema();
  for (const auto& [family, qualifiers] : param_.cfmap) {
    int id = 0;
    if (err || apiCommonGetFamilyId(source_.client, source_.inode, family.c_str(), &id) != 0) {
      return NoSuchFamily();
    }
  }
  desc_.set_replicaclassname(ReplicaClassName);
  Locate(replica_, &desc_);
  return AddColumnsAndOptions();
}

int ReplRun::DescribeAdd() {
  AddUuidIfKnown(replica_, &desc_);
  return DescribeNewReplica(/*checksBulkLoad=*/true);
}

int ReplRun::DescribeAutoSetup() {
  desc_.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  return DescribeNewReplica(/*checksBulkLoad=*/false);
}

int ReplRun::DescribeEdit() {
  if (const int err = AddColumnsAndOptions()) return err;
  if (!param_.newreplica) return 0;
  ReplTable next;
  if (const int err =
          Reach(&next, param_.newreplica, Opened, "new replica", HB_ERROR_BAD_NEW_REPLICA)) {
    return err;
  }
  Locate(next, &desc_);
  if (AddUuidIfKnown(next, &desc_) == 0) return 0;
  return Fail("new replica cannot open", HB_ERROR_BAD_NEW_REPLICA);
}

int ReplRun::DescribeUpstream() {
  Locate(source_, &upstream_);
  if (source_.inode) AddUuidIfKnown(source_, &upstream_);
  return 0;
}

int ReplRun::SetUpReplica() {
  TableReplAutoSetupInfo setup;
  setup.set_multimaster(param_.multimaster);
  setup.set_useexistingreplica(param_.ereplica);
  int directCopy = DC_NOT_DETERMINED;
  const int err = client().AddTableReplica(&fid_, desc_, &setup, &version_, &directCopy);
  lacksDirectCopy_ = directCopy != DC_ENABLED;
  return err;
}

int ReplRun::Edit(bool allowAllCfs) {
  return client().EditTableReplica(&fid_, replica_.cluster.c_str(), replica_.path.c_str(), nullptr,
                                   allowAllCfs, desc_, &version_);
}

TableListResponse& ReplRun::NewListing(bool ofUpstreams) {
  listing_ = std::make_unique<TableListResponse>();
  listing_->of = {connection_, asked_->cluster, asked_->path, ofUpstreams};
  return *listing_;
}

int ReplRun::ListReplicas() {
  return client().ListTableReplicas(
      &fid_, /*wantStats=*/true, /*skipFieldsReadPermCheck=*/false, param_.refreshnow,
      /*getSindexes=*/false, source_.inode->table().schemaVersion(), &NewListing(false).rlistResp);
}

int ReplRun::ListUpstreams() {
  return client().ListTableUpstreams(&fid_, &NewListing(true).ulistResp);
}

}  // namespace

void VoduZOReplHandle::Answer::Report(int err, hb_repl_desc_iter_t iterator) const {
  if (const auto* const withDescriptor = std::get_if<hb_repl_add_replica_cb>(&cb)) {
    CallBack(*withDescriptor, err, admin, descriptor, userContext);
  } else if (const auto* const withPaths = std::get_if<hb_repl_add_upstream_cb>(&cb)) {
    CallBack(*withPaths, err, admin, table, replica, userContext);
  } else if (const auto* const withReplicas = std::get_if<hb_repl_list_replica_cb>(&cb)) {
    CallBack(*withReplicas, err, admin, table, iterator, refreshnow, userContext);
  } else {
    CallBack(std::get<hb_repl_list_upstream_cb>(cb), err, admin, replica, iterator, userContext);
  }
}

int VoduZOReplHandle::Enqueue(VoduZOAdminHandle* admin, VDB_REPL_OP_TYPE type,
                              const Answer& answer) {
  if (RefusesForkedChild()) return ENOTCONN;
  vdbAdmin = admin;
  replType = type;
  answer_ = answer;
  return admin->enqueueRepl(this);
}

void VoduZOReplHandle::doWork() {
  VoduZOAdminHandle* const admin = vdbAdmin;
  const Answer answer = answer_;
  std::unique_ptr<TableListResponse> listing;
  const int err = CodeOf([&] {
    const ReplRun::Operation& operation = ReplRun::Operations[static_cast<int>(replType)];
    return ReplRun(param, admin->vdbConn).Run(operation, &listing);
  });
  if (answer.descriptor) {
    MarkIdle();
  } else {
    delete this;
  }
  answer.Report(err, listing ? listing->opaque() : nullptr);
  admin->ReplEnded();
}

}  // namespace vorl::fs
