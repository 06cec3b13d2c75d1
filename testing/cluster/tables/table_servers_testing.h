#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"
#include "fs/common/rowfmt/cells/cell_stream_testing.h"
#include "fs/common/rowfmt/documents/document_merge_testing.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/plain_client.h"
#include "testing/cluster/tables/comparators.h"
#include "testing/cluster/tables/table_service.h"
#include "testing/cluster/tables/tables_testing.h"

namespace vorl::fs::standin {

// For the tests of the table servers themselves. Has one table at a time, and calls the servers
// without the library's client.
class TableServers : public testing::Test {
 protected:
  void Make(const TableOptions& options) {
    isJson_ = options.json;
    table_ = tables_.Create(path_ = "/d/t" + std::to_string(++made_), options);
  }
  FidMsg TabletOf(const std::string& key) {
    FidMsg fid;
    for (const TabletDesc& desc : tables_.Tablets(table_)) {
      if (desc.startkey() <= key) fid = desc.fid();
    }
    return fid;
  }
  int MasterOf(const FidMsg& fid) {
    int server = 0;
    while (!cluster_.IsMaster(fid.cid(), server)) ++server;
    return server;
  }

  template <class Reply, class Request>
  Reply Ask(int procedure, const Request& request, const std::string& bulk = {},
            std::string* replyBulk = nullptr, int server = -1) {
    if constexpr (requires { request.tablet(); }) {
      if (server < 0) server = MasterOf(request.tablet());
    }
    thread_local std::map<std::pair<int, int>, PlainClient> clients;
    const int port = cluster_.server(std::max(server, 0)).port();
    return clients.try_emplace({number_, port}, port)
        .first->second.template Call<Reply>(DBServerProgramId, procedure, request, bulk, replyBulk);
  }
  // Sends a request about the whole table, as root.
  template <class Reply, class Request>
  Reply Administer(int procedure, Request request, int server = -1) {
    request.mutable_creds()->set_uid(0);
    if constexpr (requires { request.table(); }) *request.mutable_table() = table_;
    if constexpr (requires { request.tablefid(); }) *request.mutable_tablefid() = table_;
    return Ask<Reply>(procedure, request, {}, nullptr, server);
  }

  // Moves, merges or splits the tablet of a key. `step` decides which.
  void Reshape(const std::string& key, int step) {
    if (step % 3 == 0) return tables_.Move(table_, key);
    if (tables_.Tablets(table_).size() > 3) return tables_.Merge(table_, "");
    tables_.Split(table_, key + std::to_string(step));
  }

  static std::string FirstKey(const RowBatch& batch) {
    return batch.payload.substr(0, batch.rows[0].compressedkeylength());
  }
  PutResponse Put(const RowBatch& batch) {
    auto request = To<PutRequest>(TabletOf(FirstKey(batch)));
    *request.mutable_compressedrows() = batch.rows;
    return Ask<PutResponse>(PutProc, request, batch.payload);
  }

  // Takes a row's families off a payload, and returns them as text. Documents lack their stamps
  // there.
  std::string Text(const google::protobuf::RepeatedPtrField<FamilyValueIndex>& index,
                   PayloadReader* in) const {
    std::string text;
    for (const FamilyValueIndex& family : index) {
      if (family.length() == 0) continue;
      const std::string_view bytes = in->Take(family.length());
      Arena arena;
      text += std::to_string(family.id()) + '(' +
              (isJson_ ? Fields(*ParseDocument(bytes, true, &arena)) : CellText(bytes)) + ')';
    }
    return text;
  }
  static std::string Fields(const Document& doc) {
    std::string text;
    for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
      const DocKeyValue& field = *doc.GetKeyValueAtIndex(i);
      const DocValue& value = *field.GetValue();
      if (i > 0) text += ' ';
      if (!doc.IsArray()) text += std::string(field.GetKey(), field.GetKeyLen()) + '=';
      text += value.IsArray()      ? '[' + Fields(*value.GetDocument()) + ']'
              : value.IsDocument() ? '{' + Fields(*value.GetDocument()) + '}'
              : value.IsNumber()   ? std::to_string(value.INT64Value())
                                   : "?";
    }
    return text;
  }
  // Returns a document as a client sends it. The numbers of the stamps in `text` don't matter, only
  // where there is a stamp: the server puts its own stamp there.
  static std::string Doc(const std::string& text) {
    Arena arena;
    Document* doc = VersionText::Read(text, &arena);
    doc->SetRowTs({});
    return Serialize(doc, false);
  }

  static RowConstraint Versions(int count) {
    RowConstraint constraint;
    constraint.set_maxversions(count);
    return constraint;
  }
  static RowConstraint Columns(int family, const std::vector<std::string>& names) {
    RowConstraint constraint;
    constraint.add_qualifiers()->set_family(family);
    for (const std::string& name : names) constraint.mutable_qualifiers(0)->add_qualifiers(name);
    return constraint;
  }
  static FilterMsg Parsed(const std::string& text) {
    FilterSerializer serializer(text.data(), text.size());
    const FilterMsg* filter = serializer.parseFilter();
    if (!filter) throw std::invalid_argument(text);
    return *filter;
  }

  GetResponse Fetch(const std::string& key, const RowConstraint& constraint, std::string* payload,
                    const FilterMsg& filter = {}) {
    auto request = To<GetRequest>(TabletOf(key));
    request.add_keys()->set_key(key);
    *request.mutable_keys(0)->mutable_constraint() = constraint;
    *request.mutable_keys(0)->mutable_filter() = filter;
    return Ask<GetResponse>(GetProc, request, {}, payload);
  }
  std::string Get(const std::string& key, const RowConstraint& constraint = Versions(99),
                  const FilterMsg& filter = {}) {
    std::string payload;
    const GetResponse reply = Fetch(key, constraint, &payload, filter);
    if (const int status = reply.status() ? reply.status() : reply.rows(0).rowstatus()) {
      return std::to_string(status);
    }
    PayloadReader in(payload);
    return Text(reply.rows(0).values(), &in);
  }

  std::string Scan(uint32_t budget, const FilterMsg& filter = {}, int versions = 1) {
    auto request = To<ScanRequest>({});
    request.set_bufsz(budget);
    *request.mutable_constraint() = Versions(versions);
    *request.mutable_filter() = filter;
    for (std::string text, payload;;) {
      *request.mutable_tablet() = TabletOf(request.startkey());
      const auto reply = Ask<ScanResponse>(ScanProc, request, {}, &payload);
      if (reply.status() != 0) return std::to_string(reply.status());
      EXPECT_TRUE(payload.size() <= budget || reply.rows_size() == 1);
      PayloadReader in(payload);
      for (const ScanRow& row : reply.rows()) {
        text += std::string(in.Take(row.keylength())) + ':';
        text += Text(row.values(), &in) + ' ';
      }
      EXPECT_TRUE(in.IsUsedUp());
      if (!reply.has_nextkey()) return text;
      if (reply.nextkey() <= request.startkey()) return "no progress";
      request.set_startkey(reply.nextkey());
      request.mutable_filter()->MergeFrom(reply.filter());
    }
  }

  IncrementResponse Increment(const std::string& key, const std::vector<std::string>& names) {
    auto request = To<IncrementRequest>(TabletOf(key));
    request.set_key(key);
    *request.mutable_constraint() = Columns(1, names);
    for (size_t i = 0; i < names.size(); ++i) request.add_amount(i + 1);
    return Ask<IncrementResponse>(IncrementProc, request);
  }

  // Makes a request that puts `cells` if column 1:q has the value `expected`. If that is null, the
  // column has to be missing.
  static CheckAndPutRequest CheckAndPutOf(const FidMsg& tablet, const std::string& key,
                                          const char* expected, const std::string& cells) {
    auto request = To<CheckAndPutRequest>(tablet);
    request.set_key(key);
    request.set_family(1);
    request.set_qualifier("q");
    if (expected) request.set_value(expected);
    const RowBatch batch = RowBatch().Put(key, {{1, CellStream(cells)}});
    *request.mutable_putfamilies() = batch.rows[0].families();
    request.set_putdata(CellStream(cells));
    request.set_putcrc(batch.rows[0].crc());
    return request;
  }
  CheckAndPutResponse CheckAndPut(const std::string& key, const char* expected,
                                  const std::string& cells) {
    return Ask<CheckAndPutResponse>(CheckAndPutProc,
                                    CheckAndPutOf(TabletOf(key), key, expected, cells));
  }

  // Sends a conditional update. Returns three statuses: of the request, the condition and the
  // update. In a JSON table the batch must bring the condition as its tail, too.
  std::string Update(const RowBatch& batch, const std::string& condition,
                     UpdateAndGetRequest::RowWithCondition row = {}) {
    auto request = To<UpdateAndGetRequest>(TabletOf(FirstKey(batch)));
    *row.mutable_mutations() = batch.rows;
    row.set_filtermsglength(condition.size());
    *request.add_rows() = row;
    const auto reply =
        Ask<UpdateAndGetResponse>(isJson_ ? JsonUpdateAndGetProc : UpdateAndGetProc, request,
                                  batch.payload + (isJson_ ? "" : condition));
    std::string text = std::to_string(reply.status());
    for (const auto& one : reply.rows()) {
      text +=
          ' ' + std::to_string(one.conditionstatus()) + ' ' + std::to_string(one.updatestatus());
    }
    return text;
  }

  static inline int fixtures_ = 0;
  const int number_ = ++fixtures_;
  Cluster cluster_{{.servers = 4}};
  TableService& tables_ = cluster_.tables();
  FidMsg table_;
  std::string path_;
  bool isJson_ = false;
  int made_ = 0;
};

}  // namespace vorl::fs::standin
