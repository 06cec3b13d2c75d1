// Operations that change one row of cells, and wait for the answer.
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tableops/row_sender.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsRowUpdate;

constexpr RowOperation Increment = {"increment"};
constexpr RowOperation Append = {.name = "append", .namesTable = false};
constexpr RowOperation CheckAndPut = {"checkAndPutOrDelete"};
constexpr RowOperation UpdateAndGet = {"UpdateAndGet", "apiCommonUpdateAndGetRPC: "};

int SendIncrement(ApiCommonIncrement* increment, const StringRef& key, Inode* inode,
                  bool shouldFlush) {
  IncrementRequest request;
  increment->encodeRowConstraintMsg(request.mutable_constraint(), inode->table().json(),
                                    inode->table().quibra());
  increment->encodeIncDeltas(&request);
  request.set_key(key.ToString());

  RowSender sender(Increment, inode, key);
  if (shouldFlush) sender.Flush();
  GTRACE(ApiCommon, DEBUG, "IncrementRPC: table %s, keySize = %lld, numColumns = %lld",
         inode->name(), key.size_, increment->getNumColumns());
  IncrementResponse reply;
  int err = sender.Send(&request, &reply, [&](const Fid& tablet) {
    return DBIncrementRPC(inode, tablet, &request, &reply);
  });
  if (!err) {
    err = reply.cells_size() == request.amount_size() ? increment->processResponse(&reply) : EINVAL;
  }
  if (!err || !sender.wasSent()) return err;
  if (err == EOPNOTSUPP) {
    GTRACE(ApiCommon, ERROR,
           "Cannot perform IncrementRPC since the bulkload attribute is set on the table");
  }
  GTRACE(ApiCommon, ERROR, "Error in increment operation for table %s, error: %s(%lld)",
         inode->name(), STRERROR(err), err);
  return err;
}

void TellOfFailedAppend(Inode* inode, int err) {
  if (err == ESTALE) {
    GTRACE(ApiCommon, ERROR,
           "Error in append operation table %s, fid = %llu.%llu.%llu, error  = %lld", inode->name(),
           FID_ARGS(inode->primaryFid()), err);
    return;
  }
  if (err == EOPNOTSUPP) {
    GTRACE(ApiCommon, ERROR,
           "Cannot perform append since the bulkload attribute is set on the table");
  }
  GTRACE(ApiCommon, ERROR,
         "Error in append operation on table %s, fid = %llu.%llu.%llu, error  = %lld",
         inode->name(), FID_ARGS(inode->primaryFid()), err);
}

int SendAppend(ApiCommonPut* row, const StringRef& key, Inode* inode, bool shouldFlush,
               bool needResult) {
  if (row->getType() != ApiCommonPut::SyncPut) {
    TellOfFailedAppend(inode, EINVAL);
    return EINVAL;
  }
  AppendRequest request;
  if (const int err =
          row->readKeyValues(request.mutable_constraint(), &request, inode->table().json())) {
    GTRACE(ApiCommon, ERROR, "Error in reading KeyValues from VorlPut");
    return err;
  }
  request.set_needresults(needResult);
  request.set_key(key.ToString());

  RowSender sender(Append, inode, key);
  if (shouldFlush) sender.Flush();
  AppendResponse reply;
  const int err = sender.Send(&request, &reply, [&](const Fid& tablet) {
    return DBAppendRPC(inode, tablet, &request, &reply);
  });
  if (err && sender.wasSent()) TellOfFailedAppend(inode, err);
  if (err || !needResult) return err;
  if (reply.newvalues_size() != request.values_size()) {
    GTRACE(ApiCommon, ERROR, "Invalid response for append requested (%lld),returned (%lld)",
           request.values_size(), reply.newvalues_size());
    return -EINVAL;
  }
  row->processResponse(&reply);
  return 0;
}

// Encodes the row into the request message itself, for this request has no payload.
int AddRowToPut(ApiCommonPut* row, Inode* inode, CheckAndPutRequest* request) {
  if (row->isBufferedRequest()) {
    GTRACE(ApiCommon, ERROR,
           "CheckAndPutOrDelete does not support buffered put, the put type is %c", row->getType());
    return -EINVAL;
  }
  const bool isDelete = row->deletesWholeRow();
  request->set_putisdelete(isDelete);
  if (isDelete) {
    const int64_t upTo = row->getTimeStamp();
    if (upTo != kRowColDefaultVersion) request->set_puttimestamp(upTo);
  } else {
    if (row->sizeEstimate() > MaxRowSize) return E2BIG;
    PageSink data;
    RowColEncoder encoder;
    encoder.Init(PageSink::Print, &data);
    if (row->encodeRow(&encoder, &data, request, inode->table().json()) != 0) {
      GTRACE(ApiCommon, ERROR, "Invalid CheckAndPutOrDelete request for table %s", inode->name());
      return -EINVAL;
    }
    request->set_putdata(data.Copy(0, data.size()));
  }
  const std::string& key = request->key();
  const std::string& data = request->putdata();
  request->set_putcrc(XorCrc32::ComputeAt(key.data(), 0, key.size()) ^
                      XorCrc32::ComputeAt(data.data(), key.size(), data.size()));
  return 0;
}

void TellOfFailedCheckAndPut(Inode* inode, int err, bool executed) {
  if (err == ESTALE) {
    GTRACE(ApiCommon, ERROR, "Error in checkAndPutOrDelete operation for table %s, error %s(%lld)",
           inode->name(), STRERROR(err), err);
    return;
  }
  if (err == EOPNOTSUPP) {
    GTRACE(ApiCommon, ERROR,
           "Cannot perform checkAndPutOrDelete since the bulkload attributeis set on the table");
  }
  GTRACE(ApiCommon, ERROR,
         "Error in checkAndPutOrDelete operation for table %s, error %s(%lld) putExecuted=%lld",
         inode->name(), STRERROR(err), err, executed);
}

void TellOfFailedUpdate(Inode* inode, int err) {
  if (err == EOPNOTSUPP) {
    GTRACE(ApiCommon, ERROR,
           "apiCommonUpdateAndGetRPC: Cannot perform UpdateAndGet since the bulkload attributeis "
           "set on the table");
  } else if (err == ENOSYS) {
    GTRACE(ApiCommon, ERROR,
           "apiCommonUpdateAndGetRPC: Cannot perform UpdateAndGet since the server does not "
           "support UpdateAndGetRPC");
  } else {
    GTRACE(ApiCommon, ERROR,
           "apiCommonUpdateAndGetRPC: Error in UpdateAndGet operation for table %s, error %s(%lld)",
           inode->name(), STRERROR(err), err);
  }
}

}  // namespace

int apiCommonIncrement(ApiCommonIncrement* increment, Inode* inode, ClusterClient*,
                       bool shouldFlush) {
  StringRef* const key = increment->getKey();
  const int err = SendIncrement(increment, *key, inode, shouldFlush);
  increment->releaseKey(key);
  return err;
}

int apiCommonAppend(ApiCommonPut* row, Inode* inode, ClusterClient*, bool shouldFlush,
                    bool needResult) {
  const int err = SendAppend(row, *row->getKey(), inode, shouldFlush, needResult);
  row->releaseKey();
  row->releaseAllKeyValues();
  return err;
}

int apiCommonCheckAndPutOrDeleteRPC(ApiCommonPut* row, Inode* inode, ClusterClient*,
                                    bool shouldFlush, StringRef* key, int familyId,
                                    StringRef* qualifier, StringRef* value, bool useCf) {
  GTRACE(ApiCommon, DEBUG, "-- Enter API CheckAndPutOrDeleteRPC -- table %s, fid = %llu.%llu.%llu",
         inode->name(), FID_ARGS(inode->primaryFid()));
  CheckAndPutRequest request;
  request.set_key(key->ToString());
  if (useCf) request.set_family(familyId);
  if (qualifier) request.set_qualifier(qualifier->ToString());
  if (value) request.set_value(value->ToString());
  if (const int err = AddRowToPut(row, inode, &request)) return err;

  RowSender sender(CheckAndPut, inode, *key);
  if (shouldFlush) sender.Flush();
  CheckAndPutResponse reply;
  const int err = sender.Send(&request, &reply, [&](const Fid& tablet) {
    return DBCheckAndPutRPC(inode, tablet, &request, &reply);
  });
  if (err && sender.wasSent()) TellOfFailedCheckAndPut(inode, err, reply.executedput());
  if (reply.executedput()) row->setStatus(1);
  GTRACE(ApiCommon, DEBUG,
         "-- Exit API CheckAndPutOrDeleteRPC table %s, fid = %llu.%llu.%llu err=%lld",
         inode->name(), FID_ARGS(inode->primaryFid()), err);
  return err;
}

int apiCommonUpdateAndGetRPC(std::vector<ApiCommonPut*>& rows, Inode* inode, ClusterClient*,
                             bool shouldFlush, StringRef* key, bool checkForNonExist,
                             ApiCommonRowConstraint* checkConstraint, StringRef* filter, bool,
                             bool isChangelog) {
  GTRACE(ApiCommon, DEBUG,
         " -- enter apiCommonUpdateAndGetRPC table %s, fid = %llu.%llu.%llu, vorlPuts.size=%lld",
         inode->name(), FID_ARGS(inode->primaryFid()), rows.size());
  if (rows.empty()) return EINVAL;
  UpdateAndGetRequest request;
  if (isChangelog) request.set_isreplop(true);
  UpdateAndGetRequest::RowWithCondition* const update = request.add_rows();
  update->set_checkfornonexist(checkForNonExist);
  checkConstraint->encodeRowConstraintMsg(update->mutable_checkconstraint(), inode->table().json(),
                                          inode->table().quibra());
  update->mutable_checkconstraint()->set_readallcfs(false);

  RowSender sender(UpdateAndGet, inode, *key);
  UpdateAndGetResponse reply;
  PageSink payload;
  int err = PrepareCompressedRowWithCond(key->view(), filter ? filter->view() : "", rows, update,
                                         /*isJson=*/false, &payload);
  if (!err) {
    if (shouldFlush) sender.Flush();
    err = sender.Send(&request, &reply, [&](const Fid& tablet) {
      return DBUpdateAndGetRPC(inode, tablet, &request, &reply, payload.iov());
    });
  }
  if (err && sender.wasSent()) TellOfFailedUpdate(inode, err);
  rows.front()->setStatus(!reply.rows().empty() && reply.rows(0).conditionstatus() == 1);
  return err;
}

}  // namespace vorl::fs
