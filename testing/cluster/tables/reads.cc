// Get and scan.
#include <algorithm>

#include "testing/cluster/seal.h"
#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

constexpr uint64_t MaxRowsLookedAt = 10'000;

template <class Reply>
int CheckReading(const Visit& visit, const CredentialsMsg& creds, const RowReader& reader,
                 Reply* reply) {
  const auto touches = [&](int family) { return reader.Wants(family); };
  return visit.CheckAccess(creds, AccessResponse::READ, touches, reply);
}

// The gets of one call, which may be for several tablets.
struct Gets {
  const TableServer& server;
  const CredentialsMsg& creds;
  const MultiTabletGetRequest* outer;  // has what all rows share; null for a plain get
  std::string* payload;
  bool isSecure = false;

  // Reads the rows that one tablet was asked for. If it refuses the request, the reply and the
  // payload get nothing.
  int From(const GetRequest& request, GetResponse* reply) {
    isSecure |= IsWireSecure(*server.tables, request.tablet());
    const size_t start = payload->size();
    const int status = ReadRows(request, reply);
    if (status != 0) {
      reply->clear_rows();
      payload->resize(start);
    }
    reply->set_respsz(payload->size() - start);
    return status;
  }

  int ReadRows(const GetRequest& request, GetResponse* reply) {
    Visit visit(server.tables);
    if (const int refusal = visit.Enter(server, request.tablet())) return refusal;
    outer ? visit.CompareSchemas(*outer, reply) : visit.CompareSchemas(request, reply);
    const size_t start = payload->size();
    for (const GetRequest::Row& wanted : request.keys()) {
      std::unique_ptr<Filter> filter;
      if (Filter::Make(outer ? outer->filter() : wanted.filter(), visit.schema(), &filter) != 0) {
        return EINVAL;
      }
      RowReader reader(visit.schema(), visit.now());
      int status = visit.CheckKey(outer ? MultiTabletGetProc : GetProc, wanted.key());
      if (status == 0) {
        status = reader.Prepare(outer ? outer->constraint() : wanted.constraint(), filter.get());
      }
      if (status == 0 && CheckReading(visit, creds, reader, reply) != 0) return EACCES;
      if (status == 0 && !payload->empty() && payload->size() >= server.tables->getReplyLimit) {
        status = EFBIG;
      }
      GetResponse::Row* row = reply->add_rows();
      row->set_rowstatus(status);
      if (status != 0) continue;
      row->set_offset(payload->size() - start);
      reader.Read(wanted.key(), visit.tablet().Find(wanted.key()), payload, row->mutable_values());
    }
    return 0;
  }
};

int Get(const TableServer& server, const GetRequest& request, GetResponse* reply, Call& call) {
  Gets gets{server, request.creds(), nullptr, &call.bulkOut};
  if (const int status = gets.From(request, reply)) return status;
  if (gets.isSecure)
    reply->set_encryptedlength(SealPayload(reply->mutable_getkey(), &call.bulkOut));
  return 0;
}

int MultiGet(const TableServer& server, const MultiTabletGetRequest& request,
             MultiTabletGetResponse* reply, Call& call) {
  Gets gets{server, request.creds(), &request, &call.bulkOut};
  for (const GetRequest& one : request.requests()) {
    GetResponse* answer = reply->add_responses();
    answer->set_status(gets.From(one, answer));
    if (answer->schemaversionold()) reply->set_schemaversionold(true);
  }
  if (gets.isSecure) {
    reply->set_encryptedlength(SealPayload(reply->mutable_multitabletgetkey(), &call.bulkOut));
  }
  return 0;
}

int ScanAndSeal(const TableServer& server, const ScanRequest& request, ScanResponse* reply,
                Call& call) {
  const bool isSecure = IsWireSecure(*server.tables, request.tablet());
  if (const int status = Scan(server, request, request.creds(), reply, &call.bulkOut))
    return status;
  if (isSecure) reply->set_encryptedlength(SealPayload(reply->mutable_scankey(), &call.bulkOut));
  return 0;
}

// Returns the key at which the next step of the scan goes on. It may lie behind the range. An empty
// key means the table's end.
std::string_view ScanRows(const Tablet& tablet, const ScanRequest& request, const RowReader& reader,
                          Filter* filter, ScanResponse* reply, std::string* payload) {
  const size_t limit = payload->size() + request.bufsz();
  payload->reserve(payload->size() + std::min<uint64_t>(request.bufsz() + 4096ull, tablet.bytes));
  for (auto row = tablet.rows.lower_bound(request.startkey()); row != tablet.rows.end(); ++row) {
    const std::string& key = row->first;
    if (!request.endkey().empty() && key >= request.endkey()) return key;
    if (filter && filter->IsDone()) return {};
    const bool isFull = payload->size() >= limit ||
                        (request.has_maxrows() && reply->rows_size() >= request.maxrows());
    if ((isFull && reply->rows_size() > 0) || reply->numrowsprocessed() == MaxRowsLookedAt)
      return key;

    const size_t before = payload->size();
    ScanRow* sent = reply->add_rows();
    sent->set_keylength(key.size());
    payload->append(key);
    reader.Read(key, row->second, payload, sent->mutable_values());
    const bool isLeftOut = sent->values().empty();
    if (isLeftOut || (payload->size() > limit && reply->rows_size() > 1)) {
      reply->mutable_rows()->RemoveLast();
      payload->resize(before);
      if (!isLeftOut) return key;
    } else if (filter) {
      filter->Sent();
    }
    reply->set_numrowsprocessed(reply->numrowsprocessed() + 1);
  }
  return tablet.endKey;
}

}  // namespace

bool IsWireSecure(const Tables& tables, const FidMsg& tablet) {
  const std::shared_ptr<Tablet> found = tables.FindTablet(tablet);
  if (!found) return false;
  // The file may be gone, for a table's tablets outlive it for a moment. Then encrypt, to be safe.
  const std::optional<AttrMsg> attr = tables.files().Stat(found->table->fid);
  return !attr || attr->wiresecurityenabled();
}

uint32_t SealPayload(Key* key, std::string* payload) {
  key->set_key(RandomBytes(KeyLen));
  *payload = Seal(key->key(), *payload);
  return payload->size();
}

int Scan(const TableServer& server, const ScanRequest& request, const CredentialsMsg& creds,
         ScanResponse* reply, std::string* payload) {
  Visit visit(server.tables);
  if (const int refusal = visit.Enter(server, request.tablet())) return refusal;
  visit.CompareSchemas(request, reply);
  if (!visit.tablet().Holds(request.startkey())) return ERANGE;
  std::unique_ptr<Filter> filter;
  RowReader reader(visit.schema(), visit.now());
  if (const int error = Filter::Make(request.filter(), visit.schema(), &filter)) return error;
  if (const int error = reader.Prepare(request.constraint(), filter.get())) return error;
  if (const int refusal = CheckReading(visit, creds, reader, reply)) return refusal;

  const std::string_view next =
      ScanRows(visit.tablet(), request, reader, filter.get(), reply, payload);
  if (filter) *reply->mutable_filter() = filter->Save();
  const bool isDone = next.empty() || (!request.endkey().empty() && next >= request.endkey()) ||
                      (filter && filter->IsDone());
  if (!isDone) reply->set_nextkey(std::string(next));
  return 0;
}

void ServeReads(const TableServer& server) {
  server.Teach<GetRequest, GetResponse>(GetProc, Get);
  server.Teach<MultiTabletGetRequest, MultiTabletGetResponse>(MultiTabletGetProc, MultiGet);
  server.Teach<ScanRequest, ScanResponse>(ScanProc, ScanAndSeal);
}

}  // namespace vorl::fs::standin
