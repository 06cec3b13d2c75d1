#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "fs/client/fileclient/cc/tables/api_objects.h"
#include "fs/client/fileclient/cc/tables/page_sink.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/rpc/frame.h"

// Rows on their way to a server. The message has a CompressedRow for each; their bytes
// follow each other in the payload:
//
//   key       CompressedKeyLength bytes
//   families  in the order, and with the lengths, of Families; none if it deletes the row
//
// PayloadLength and Crc cover both.
namespace vorl::fs {

// The limit for the size estimate of a row, and for the sum of those in a row mutation or buffer.
constexpr int64_t MaxRowSize = 0x7ffffffe;
// The limit for the bytes of keys or CompressedRows in a message. It leaves room for other fields.
constexpr size_t MaxRowsInMessage = MaxMsgLen - (64 << 10);

// The most bytes that the row's CompressedRow can take in a message.
size_t DescriptorSize(ApiCommonPut* row);

// Encodes a row's families, or notes that it deletes the whole row. The arguments are those of
// ApiCommonPut::encodeRow(). Doesn't release the row.
int ParseRowNoReleaseRef(ApiCommonPut* row, CompressedRow* crow, BulkLoadRow* blRow,
                         RowColEncoder* encoder, size_t start, size_t* count, bool isJson);

// Appends whole rows to a payload.
class RowWriter {
 public:
  RowWriter(PageSink* payload, bool isJson);

  int Add(ApiCommonPut* row, CompressedRow* crow);

 private:
  PageSink* const payload_;
  const bool isJson_;
  RowColEncoder encoder_;
};

// Encodes the mutations of a conditional update, and appends its serialized condition. Answers
// EINVAL if there are no mutations, and E2BIG if they are too large. Doesn't release the rows.
int PrepareCompressedRowWithCond(std::string_view key, std::string_view condition,
                                 std::span<ApiCommonPut* const> puts,
                                 UpdateAndGetRequest::RowWithCondition* row, bool isJson,
                                 PageSink* payload);

}  // namespace vorl::fs
