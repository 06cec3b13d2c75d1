#include "fs/client/fileclient/cc/tableops/c_put.h"

#include <cerrno>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "fs/client/fileclient/cc/bulkload/bulk_load_row.h"
#include "fs/client/fileclient/cc/tables/page_sink.h"
#include "fs/common/host/call_host.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TableopsCPut;

void Describe(FamilyValueIndex* index, const VorlCColumnFamily& family, size_t length) {
  index->set_id(family.getFamilyId());
  index->set_length(length);
}

}  // namespace

VorlCResult& VorlCMutation::StartResult(std::string_view rowKey) {
  if (!result) result = std::make_unique<VorlCResult>();
  result->nsName = nsName;
  result->tableName = tableName;
  result->rowKey = rowKey;
  result->populateFamilyQualifierNames(rc);
  return *result;
}

int VorlCPut::setRow(const char* rk, size_t rkLen) {
  key = {rk, rkLen};
  return 0;
}

int64_t VorlCPut::getRowSize() {
  if (arow) return arow->crow->payloadlength();
  if (rowSize_) return rowSize_;
  rowSize_ = key.size_;
  for (const auto& family : rc.columnFamilies) {
    rowSize_ += family->jsonData.size();
    for (const VorlCKeyValue& cell : family->kvs) {
      rowSize_ += cell.qualifier().size() + cell.value().size() + sizeof cell.ts;
    }
  }
  return rowSize_;
}

int VorlCPut::encodeRow(CompressedRow* crow, BulkLoadRow* brow, RowColEncoder* encoder,
                        size_t start, size_t* counter, bool) {
  for (const auto& family : rc.columnFamilies) {
    BulkLoadRow::FamilyInfo* slot = nullptr;
    if (brow) {
      if (brow->nFam == BulkLoadRow::MaxFamilies) return EINVAL;
      slot = &brow->famInfos[brow->nFam++];
      slot->id = family->getFamilyId();
      slot->timeRange = {};
    }
    const std::string_view piece = family->jsonData;
    const int err = !isJson
                        ? family->EncodeCells(encoder, slot ? &slot->timeRange : nullptr, getType())
                    : piece.empty() ? 0
                                    : encoder->CopyEncodedBuffer(piece.data(), piece.size());
    if (err) return err;
    const size_t length = *counter - start;
    start = *counter;
    if (slot) slot->len = length;
    if (crow) Describe(crow->add_families(), *family, length);
  }
  return 0;
}

int VorlCPut::encodeRow(RowColEncoder* encoder, PageSink* sink, CheckAndPutRequest* request, bool) {
  for (const auto& family : rc.columnFamilies) {
    const size_t start = sink->size();
    if (const int err = family->EncodeCells(encoder, nullptr, getType())) return err;
    Describe(request->add_putfamilies(), *family, sink->size() - start);
  }
  return 0;
}

int VorlCPut::readKeyValues(RowConstraint* columns, AppendRequest* request, bool) {
  rc.EncodeColumns(columns);
  for (const auto& family : rc.columnFamilies) {
    for (const VorlCKeyValue& cell : family->kvs) request->add_values()->assign(cell.value());
  }
  return 0;
}

void VorlCPut::processResponse(AppendResponse* reply) {
  if (needResult) StartResult(key.view()).extractResult(*reply);
}

ApiCommonKeyValue* VorlCPut::getKeyValue(int index) {
  if (index < 0) {
    GTRACE(ApiCommon, ERROR, "Incorrect index %d", index);
    return nullptr;
  }
  for (const auto& family : rc.columnFamilies) {
    if (index < std::ssize(family->kvs)) return &family->kvs[index];
    index -= family->kvs.size();
  }
  return nullptr;
}

void VorlCPut::callBack(int status) {
  for (VorlCPut* put = this; put;) {
    // The callback may delete its put, or send it again.
    VorlCPut* const next = std::exchange(put->next_, nullptr);
    if (put->vdbCb_) put->vdbCb_(status, put->cbParam_);
    put = next;
  }
}

void VorlCPut::gatewayCallback(int status) {
  VORL_ASSERT(arow);
  if (arow->cb) CallHost(arow->cb, arow->cbarg, std::abs(status));
}

int VorlCUpdateAndGet::processResponse(UpdateAndGetResponse* reply, int) {
  wasBusy = false;
  for (const UpdateAndGetResponse::Row& row : reply->rows()) {
    setConditionStatus(row.conditionstatus());
    setUpdateStatus(row.updatestatus());
    wasBusy |= row.updatestatus() == EAGAIN;
  }
  return 0;
}

}  // namespace vorl::fs
