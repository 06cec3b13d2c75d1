#pragma once

#include <map>
#include <string>

#include "fs/proto/dbserver.pb.h"
#include "testing/cluster/tables/payload.h"

namespace vorl::fs::standin {

// Rows as a put or an update sends them.
struct RowBatch {
  google::protobuf::RepeatedPtrField<CompressedRow> rows;
  std::string payload;

  // Adds a row. `families` maps ids to bytes. `tail` belongs to the row's length and checksum, but
  // to no family.
  RowBatch& Put(const std::string& key, const std::map<int, std::string>& families,
                const std::string& tail = {}) {
    CompressedRow* row = rows.Add();
    std::string bytes = key;
    for (const auto& [id, data] : families) {
      FamilyValueIndex* family = row->add_families();
      family->set_id(id);
      family->set_length(data.size());
      bytes += data;
    }
    bytes += tail;
    row->set_compressedkeylength(key.size());
    row->set_payloadlength(bytes.size());
    row->set_crc(RowChecksum(bytes));
    payload += bytes;
    return *this;
  }
  RowBatch& Delete(const std::string& key, int64_t upTo, const std::string& tail = {}) {
    Put(key, {}, tail);
    rows.rbegin()->set_isdelete(true);
    rows.rbegin()->set_timestamp(upTo);
    return *this;
  }
};

// A request of user 7 to a tablet.
template <class Request>
Request To(const FidMsg& tablet) {
  Request request;
  *request.mutable_tablet() = tablet;
  request.mutable_creds()->set_uid(7);
  return request;
}

}  // namespace vorl::fs::standin
