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

// Of a row's size estimate, and of those of a row mutation or a buffer together.
constexpr int64_t MaxRowSize = 0x7ffffffe;
// What a message may hold of keys or CompressedRows, with room for its other fields.
constexpr size_t MaxRowsInMessage = MaxMsgLen - (64 << 10);

// The most that its CompressedRow takes of a message.
size_t DescriptorSize(ApiCommonPut* row);

// A row's families, with arguments as for its encodeRow. The row isn't released.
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

// The mutations of one conditional update, and its serialized condition behind them. EINVAL
// without any, E2BIG if they are too large. The rows aren't released.
int PrepareCompressedRowWithCond(std::string_view key, std::string_view condition,
                                 std::span<ApiCommonPut* const> puts,
                                 UpdateAndGetRequest::RowWithCondition* row, bool isJson,
                                 PageSink* payload);

}  // namespace vorl::fs
