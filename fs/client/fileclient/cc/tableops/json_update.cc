// The conditional update of one document. Its payload is
//
//   key
//   records      one for each entry of Families; none for a delete
//   condition    FilterMsgLength bytes
//
// and, unlike in all other requests, the row's length and checksum cover the condition.
#include "fs/client/fileclient/cc/core/busy_mark.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableops/row_sender.h"
#include "fs/client/fileclient/cc/tableops/row_update.h"
#include "fs/client/fileclient/cc/tables/data_requests.h"
#include "fs/client/fileclient/cc/tables/put_encoding.h"
#include "fs/client/fileclient/cc/tables/table_request.h"
#include "fs/common/errors.h"
#include "fs/common/host/user_database.h"
#include "fs/server/common/xor_crc.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsJsonUpdate;

constexpr RowOperation JsonUpdate = {"UpdateAndGet"};
constexpr int MaxAttempts = 16;

// One such update, on the stack of its operation. The payload isn't copied: it points to the
// caller's bytes.
class DocumentUpdate {
 public:
  DocumentUpdate(ApiCommonUpdateAndGet* holder, Inode* inode, const StringRef& key)
      : holder_(holder), inode_(inode), sender_(JsonUpdate, inode, key) {
    row_->set_compressedkeylength(key.size_);
    Add(key.view());
  }

  void AddRecord(int familyId, std::string_view record);
  // Completes the request. Answers 0, or E2BIG if the payload is too large.
  int Finish(std::string_view condition, bool isDelete, bool isMutation, bool isChangelog);
  int SetReadConstraint(const uint8_t* bytes, int size);
  void Flush() const { sender_.Flush(); }
  int Run();

 private:
  void Add(std::string_view bytes);
  int Attempt();
  int RowError(int status);
  std::string ErrorText(int err) const;

  ApiCommonUpdateAndGet* const holder_;
  Inode* const inode_;
  RowSender sender_;
  UpdateAndGetRequest request_;
  UpdateAndGetResponse reply_;
  UpdateAndGetRequest::RowWithCondition* const update_ = request_.add_rows();
  CompressedRow* const row_ = update_->add_mutations();
  std::vector<iovec> payload_;
  uint64_t length_ = 0;
};

void DocumentUpdate::Add(std::string_view bytes) {
  if (!bytes.empty()) payload_.push_back({const_cast<char*>(bytes.data()), bytes.size()});
  length_ += bytes.size();
}

void DocumentUpdate::AddRecord(int familyId, std::string_view record) {
  if (record.empty()) record = jsondeleteCFBuf;
  FamilyValueIndex* const family = row_->add_families();
  family->set_id(familyId);
  family->set_length(record.size());
  Add(record);
}

int DocumentUpdate::Finish(std::string_view condition, bool isDelete, bool isMutation,
                           bool isChangelog) {
  Add(condition);
  if (length_ > MaxRowSize) return E2BIG;
  uint32_t crc = 0;
  uint64_t position = 0;
  for (const iovec& part : payload_) {
    crc ^= XorCrc32::ComputeAt(part.iov_base, position, part.iov_len);
    position += part.iov_len;
  }
  row_->set_crc(crc);
  row_->set_payloadlength(length_);
  row_->set_isdelete(isDelete);
  update_->set_filtermsglength(condition.size());
  update_->set_ismutation(isMutation);
  if (isChangelog) request_.set_isreplop(true);
  return 0;
}

int DocumentUpdate::SetReadConstraint(const uint8_t* bytes, int size) {
  if (size == 0) return 0;
  if (size > 0 && update_->mutable_readconstraint()->ParseFromArray(bytes, size)) return 0;
  GTRACE(ApiCommon, ERROR, "Failed to parse the rowconstraint");
  return EINVAL;
}

std::string DocumentUpdate::ErrorText(int err) const {
  return ErrorString(inode_, GetUserName(request_.creds().uid()), err,
                     reply_.has_accessresp() ? &reply_.accessresp() : nullptr);
}

// Sends the request. Answers 0 if the reply has an answer for the row.
int DocumentUpdate::Attempt() {
  const int err = sender_.Send(&request_, &reply_, [&](const Fid& tablet) {
    bool replyLost = false;
    const int sent =
        DBJsonUpdateAndGetRPC(inode_, tablet, &request_, &reply_, payload_, &replyLost);
    if (replyLost) holder_->setReplyLost();
    const int judged = holder_->processResponse(&reply_, sent);
    return judged ? judged : sent;
  });
  if (!sender_.wasSent()) return err;
  if (err == EOPNOTSUPP) {
    GTRACE(ApiCommon, ERROR,
           "Cannot perform UpdateAndGet since the bulkload attributeis set on the table");
  }
  if (err == ESTALE) {
    GTRACE(ApiCommon, ERROR, "Error in UpdateAndGet operation for table %s, error %s(%lld)",
           inode_->name(), STRERROR(err), err);
  } else if (err) {
    GTRACE(ApiCommon, ERROR, "Error in UpdateAndGet operation for table %s accessErr=%s (%lld).",
           inode_->name(), ErrorText(err), err);
  } else if (reply_.rows_size() != 1) {
    GTRACE(ApiCommon, ERROR,
           "Invalid response for table %s, tablet %llu.%llu.%llu, requested  = %lld, response = "
           "%lld",
           inode_->name(), FID_ARGS(sender_.tablet()), 1, reply_.rows_size());
    return EINVAL;
  }
  return err;
}

int DocumentUpdate::RowError(int status) {
  const Fid& tablet = sender_.tablet();
  if (status == EACCES) {
    GTRACE(ApiCommon, ERROR,
           "Put Request failed for table %s, error = %s, tablet %llu.%llu.%llu, Row # ",
           inode_->name(), ErrorText(status), FID_ARGS(tablet));
  } else if (status == EINVAL) {
    GTRACE(ApiCommon, ERROR,
           "Invalid UpdateAndGet request for table %s,  tablet %llu.%llu.%llu, Row = %lld.",
           inode_->name(), FID_ARGS(tablet), 0);
  } else {
    GTRACE(ApiCommon, ERROR,
           "Table %s, tablet %llu.%llu.%llu, unknown status %lld received for row #%lld",
           inode_->name(), FID_ARGS(tablet), status, 0);
  }
  const int err = status == EACCES ? EACCES : EINVAL;
  GTRACE(ApiCommon, ERROR,
         "UpdateAndGet: FATAL error for table %s, tablet %llu.%llu.%llu, error = %lld",
         inode_->name(), FID_ARGS(tablet), err);
  return err;
}

int DocumentUpdate::Run() {
  RetryPace backoff;
  BusyMark busyTablet(inode_->table().client()->cidCache_.busyPlaces());
  for (int attempt = 0; attempt < MaxAttempts; ++attempt) {
    if (const int err = Attempt()) return err;
    const bool held = reply_.rows(0).conditionstatus() == 0;
    // Without an update, its status means nothing.
    const int status = held ? reply_.rows(0).updatestatus() : 0;
    if (!held) holder_->setConditionSuccess(false);
    if (status == ERANGE) {
      GTRACE(ApiCommon, DEBUG,
             "UpdateAndGet: Table %s, tablet %llu.%llu.%llu, Retrying op again with updated tablet",
             inode_->name(), FID_ARGS(sender_.tablet()));
      sender_.ForgetTablet();
    } else if (status == EAGAIN) {
      GTRACE(ApiCommon, DEBUG,
             "UpdateAndGet: Table %s, tablet %llu.%llu.%llu, Retrying op again backing off %lld",
             inode_->name(), FID_ARGS(sender_.tablet()), backoff.nextMillis() * 1000);
      busyTablet.Set(sender_.tablet().cid(), sender_.tablet().cinum());
      backoff.Pause();
    } else {
      return status ? RowError(status) : 0;
    }
  }
  GTRACE(ApiCommon, ERROR, "FATAL : Too many retries");
  return EINVAL;
}

}  // namespace

int apiCommonUpdateAndGetRPC(ApiCommonUpdateAndGet* holder, Inode* inode, ClusterClient*,
                             bool shouldFlush, StringRef* key, StringRef* recordRefs,
                             int* mutationsFamilyIds, int numMutationsFam,
                             uint8_t* serRowConstraint, int serRowConstraintSz,
                             const StringRef& condRef, bool isDelete, bool isMutationRecord,
                             bool isChangelog) {
  GTRACE(ApiCommon, DEBUG,
         "-- Enter API UpdateAndGetRPC -- table %s, fid=%llu.%llu.%llu numfam=%lld", inode->name(),
         FID_ARGS(inode->primaryFid()), numMutationsFam);
  const int err = [&] {
    DocumentUpdate update(holder, inode, *key);
    if (shouldFlush) update.Flush();
    bool isEmpty = condRef.empty();
    for (int i = 0; i < numMutationsFam; ++i) {
      isEmpty &= isDelete && recordRefs[i].empty();
      if (!isDelete) update.AddRecord(mutationsFamilyIds[i], recordRefs[i].view());
    }
    if (isEmpty) {
      GTRACE(ApiCommon, ERROR, "Invalid condition and records fields.");
      return EINVAL;
    }
    int failed = update.SetReadConstraint(serRowConstraint, serRowConstraintSz);
    if (!failed) failed = update.Finish(condRef.view(), isDelete, isMutationRecord, isChangelog);
    return failed ? failed : update.Run();
  }();
  GTRACE(ApiCommon, DEBUG,
         "-- Exit API UpdateAndGetRPC table %s, fid = %llu.%llu.%llu err=%lld rows=%lld",
         inode->name(), FID_ARGS(inode->primaryFid()), err, 1);
  holder->setStatus(err);
  return err;
}

}  // namespace vorl::fs
