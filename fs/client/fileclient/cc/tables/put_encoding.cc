#include "fs/client/fileclient/cc/tables/put_encoding.h"

#include <algorithm>
#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/tables/table_request.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::TablesPutEncoding;

}  // namespace

size_t DescriptorSize(ApiCommonPut* row) {
  constexpr size_t Itself = 40, EachFamily = 14;
  if (const ARow* encoded = row->getARow()) return Itself + encoded->crow->ByteSizeLong();
  const StringRef* const uuid = row->getTableUuid();
  return Itself + EachFamily * row->getNumFamilies() + (uuid ? uuid->size_ : 0);
}

int ParseRowNoReleaseRef(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* blRow,
                         RowColEncoder* encoder, size_t start, size_t* count, bool isJson) {
  const bool deletesAll = row->deletesWholeRow();
  if (crow) crow->set_isdelete(deletesAll);
  if (!deletesAll) return row->encodeRow(crow, blRow, encoder, start, count, isJson);
  if (crow && !isJson) crow->set_timestamp(row->getTimeStamp());
  return 0;
}

RowWriter::RowWriter(PageSink* payload, bool isJson) : payload_(payload), isJson_(isJson) {
  encoder_.Init(PageSink::Print, payload, isJson);
}

int RowWriter::Add(ApiCommonPut* row, CompressedRow* crow) {
  const size_t start = payload_->size();
  if (const ARow* encoded = row->getARow()) {
    *crow = *encoded->crow;
    for (const iovec& part : std::span(encoded->putVec, encoded->numPutVec)) {
      payload_->AddBytes(part.iov_base, part.iov_len);
    }
    if (crow->crc() == 0) crow->set_crc(payload_->ComputeCRC(start));
    return 0;
  }

  if (const StringRef* uuid = row->getTableUuid(); uuid && !uuid->empty()) {
    crow->add_uuids(uuid->data_, uuid->size_);
  }
  const StringRef* const key = row->getKey();
  payload_->AddBytes(key->data_, key->size_);
  crow->set_compressedkeylength(key->size_);
  encoder_.Reset();
  if (const int err = ParseRowNoReleaseRef(row, crow, nullptr, &encoder_, payload_->size(),
                                           payload_->count(), isJson_)) {
    return err;
  }
  // The row was let in by its estimate, which may have been too small.
  if (payload_->size() - start > MaxRowSize) return E2BIG;
  crow->set_payloadlength(payload_->size() - start);
  crow->set_crc(payload_->ComputeCRC(start));
  return 0;
}

int PrepareCompressedRowWithCond(std::string_view key, std::string_view condition,
                                 std::span<ApiCommonPut* const> puts,
                                 UpdateAndGetRequest::RowWithCondition* row, bool isJson,
                                 PageSink* payload) {
  if (puts.empty()) return EINVAL;
  std::vector<ApiCommonPut*> rows;
  int64_t total = condition.size();
  for (size_t i = 0; i < puts.size(); ++i) {
    if (puts[i]->isEmpty()) {
      GTRACE(Client, DEBUG,
             "PrepareCompressedRowWithCond: Ignoring put request with no data, row# %lld", i);
      continue;
    }
    if ((total += puts[i]->sizeEstimate()) > MaxRowSize) {
      GTRACE(Client, ERROR,
             "Skipping a large row for key = %s, size = %lu, limit = %lld, iter=%lld",
             Printable(key), total, MaxRowSize + 1, i);
      return E2BIG;
    }
    rows.push_back(puts[i]);
  }
  std::stable_sort(rows.begin(), rows.end(),
                   [](ApiCommonPut* a, ApiCommonPut* b) { return *a->getKey() < *b->getKey(); });
  RowWriter writer(payload, isJson);
  for (ApiCommonPut* put : rows) {
    if (const int err = writer.Add(put, row->add_mutations())) return err;
  }
  payload->AddBytes(condition.data(), condition.size());
  row->set_filtermsglength(condition.size());
  return 0;
}

}  // namespace vorl::fs
