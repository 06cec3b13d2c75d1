// Put, and the five updates.
#include <algorithm>
#include <cstring>
#include <set>

#include "testing/cluster/seal.h"
#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/gate.h"
#include "testing/cluster/tables/payload.h"

namespace vorl::fs::standin {
namespace {

// Returns the decrypted payload, which may lie in `room`. If `key` is null, the payload wasn't
// sealed.
std::optional<std::string_view> Open(const std::string& payload, const Key* key,
                                     uint32_t sealedLength, std::string* room) {
  if (!key) return payload;
  std::optional<std::string> text = Unseal(key->key(), payload);
  if (!text || sealedLength != payload.size()) return std::nullopt;
  *room = std::move(*text);
  return *room;
}

int TakeFamilies(const RowReader::Index& index, PayloadReader* in, RowWrite* write) {
  write->families.clear();
  for (const FamilyValueIndex& family : index) {
    write->families.push_back({family.id(), in->Take(family.length())});
  }
  return in->IsUsedUp() ? 0 : EINVAL;
}

// Decodes a row of a request. `bytes` are all that its checksum covers. Only an update of a JSON
// table has a `conditionLength`. Only there may a delete bring bytes that belong to no family.
int Decode(const CompressedRow& row, std::string_view bytes, RowWrite* write,
           std::optional<uint32_t> conditionLength = {}) {
  if (RowChecksum(bytes) != row.crc() || conditionLength > bytes.size()) return EINVAL;
  PayloadReader in(bytes.substr(0, bytes.size() - conditionLength.value_or(0)));
  write->key = in.Take(row.compressedkeylength());
  write->deleteUpTo.reset();
  const int error = TakeFamilies(row.families(), &in, write);
  if (!row.isdelete()) return error;
  write->deleteUpTo = row.has_timestamp() ? row.timestamp() : INT64_MAX;
  if (!row.families().empty() || in.failed()) return EINVAL;
  return conditionLength ? 0 : error;
}

template <class Reply>
int CheckWriting(const Visit& visit, const CredentialsMsg& creds, const RowWrite& write,
                 Reply* reply, AccessResponse::Action action = AccessResponse::WRITE) {
  const auto touches = [&](int id) {
    return write.deleteUpTo || std::any_of(write.families.begin(), write.families.end(),
                                           [id](const FamilyBytes& family) {
                                             return family.id == id && !family.bytes.empty();
                                           });
  };
  return visit.CheckAccess(creds, action, touches, reply);
}

// Asks the stream's hook about each row of a put, before the put itself enters the tablet. Returns
// the status with which the tablet refuses the whole put, or 0. After such a refusal the put
// mustn't go on: a second Enter() might succeed, and the rows would be stored without the hook's
// consent.
int AdmitToStream(const TableServer& server, const PutRequest& request, std::string_view payload,
                  PutResponse* reply, std::vector<int>* statuses) {
  FidMsg table;
  {
    Visit visit(server.tables);
    if (const int refusal = visit.Enter(server, request.tablet())) return refusal;
    if (!visit.schema().attr.isquibratable()) return 0;
    table = visit.tablet().table->fid;
  }
  reply->mutable_quibraseqnum()->Resize(request.compressedrows_size(), 0);
  PayloadReader in(payload);
  RowWrite write;
  std::optional<std::string_view> askedFor;
  int answer = 0;
  for (const CompressedRow& row : request.compressedrows()) {
    // Put() checks the row later, and refuses one that isn't what it claims to be.
    write.key = in.Take(row.payloadlength()).substr(0, row.compressedkeylength());
    if (write.key != askedFor) {
      askedFor = write.key;
      answer = server.tables->streamHook->Admit(table, request, statuses->size(), write, reply);
    }
    statuses->push_back(answer);
  }
  return 0;
}

int Put(const TableServer& server, const PutRequest& request, PutResponse* reply, Call& call) {
  std::string room;
  const auto payload = Open(call.bulkIn, request.has_putkey() ? &request.putkey() : nullptr,
                            request.encryptedlength(), &room);
  uint64_t length = 0;
  for (const CompressedRow& row : request.compressedrows()) length += row.payloadlength();
  if (!payload || length != payload->size()) return EINVAL;
  std::vector<int> admitted;
  if (server.tables->streamHook) {
    if (const int refusal = AdmitToStream(server, request, *payload, reply, &admitted)) {
      return refusal;
    }
  }

  Visit visit(server.tables);
  if (const int refusal = visit.Enter(server, request.tablet())) return refusal;
  visit.CompareSchemas(request, reply);
  PayloadReader in(*payload);
  RowWrite write;
  std::set<std::string_view> postponed;  // keys of rows that got EAGAIN: later rows have to wait
  const auto putRow = [&](const CompressedRow& row, int number) {
    if (const int error = Decode(row, in.Take(row.payloadlength()), &write)) return error;
    if (postponed.count(write.key)) return EAGAIN;
    int status = visit.CheckKey(PutProc, write.key);
    if (status == 0) status = CheckWriting(visit, request.creds(), write, reply);
    if (status == 0 && admitted.empty()) return visit.Apply({&write, 1});
    if (status == 0) status = admitted[number];
    std::string key(write.key);
    if (status == 0) {
      status = server.tables->streamHook->Place(&visit.tablet(), number, write, &key, reply);
    }
    if (status == EAGAIN) postponed.insert(write.key);
    if (status != 0) return status;
    write.key = key;
    return visit.Apply({&write, 1});
  };
  for (const CompressedRow& row : request.compressedrows()) {
    reply->add_rowstatus(putRow(row, reply->rowstatus_size()));
  }
  // A put that has written nothing gets the time of the last put that has written a row:
  // replication would never reach a time without a row.
  reply->set_putts(std::min<int64_t>(visit.now(), visit.tablet().table->lastPutTs));
  if (!visit.schema().attr.isquibratable()) return 0;
  reply->set_dbstreamsextendedsupportenabled(server.tables->extendedStreamSupport);
  reply->mutable_quibraseqnum()->Resize(reply->rowstatus_size(), 0);
  for (int i = 0; i < reply->rowstatus_size(); ++i) {
    if (reply->rowstatus(i) != 0) reply->set_quibraseqnum(i, -1);
  }
  return 0;
}

// Enters the tablet for an update of one row of a binary table. Returns 0 or the reply's status.
template <class Request, class Reply>
int EnterRow(const TableServer& server, int procedure, const Request& request, Reply* reply,
             Visit* visit) {
  if (const int refusal = visit->Enter(server, request.tablet())) return refusal;
  visit->CompareSchemas(request, reply);
  return visit->schema().attr.json() ? EINVAL : visit->CheckKey(procedure, request.key());
}

// The columns of an increment or an append, while they are being changed.
class Columns {
 public:
  // Returns EINVAL unless the constraint names `count` columns.
  int Read(const Visit& visit, const std::string& key, RowConstraint constraint, int count) {
    for (const Qualifier& family : constraint.qualifiers()) {
      for (const std::string& name : family.qualifiers()) {
        if (name.size() > UINT16_MAX) return EINVAL;
        inOrder_.push_back(&families_[family.family()][name]);
        inOrder_.back()->timestamp = visit.now();
      }
    }
    constraint.set_maxversions(1);
    RowReader reader(visit.schema(), visit.now());
    if (std::ssize(inOrder_) != count || reader.Prepare(constraint, nullptr) != 0) return EINVAL;
    timestamp_ = visit.now();
    for (const Cell& cell : reader.Cells(key, visit.tablet().Find(key))) {
      auto& columns = families_[cell.family->id()];
      const auto column = columns.find(cell.qualifier);
      if (column == columns.end()) continue;
      column->second = {std::string(cell.value), std::max(cell.timestamp, visit.now())};
      timestamp_ = std::max(timestamp_, cell.timestamp);
    }
    return 0;
  }

  // The value of the column that the constraint names at this place. Nothing if the cell is
  // missing.
  std::optional<std::string>& operator[](int number) { return inOrder_[number]->value; }

  template <class Reply>
  int CheckAccess(const Visit& visit, const CredentialsMsg& creds, AccessResponse::Action action,
                  Reply* reply) const {
    const auto touches = [&](int family) { return families_.count(family) > 0; };
    return visit.CheckAccess(creds, action, touches, reply);
  }

  int Write(Visit* visit, const std::string& key) const {
    std::deque<std::string> streams;
    RowWrite write = {key};
    for (const auto& [id, columns] : families_) {
      std::vector<Cell> cells;
      for (const auto& [name, column] : columns) {
        cells.push_back({nullptr, name, column.timestamp, *column.value});
      }
      EncodeCells(cells, &streams.emplace_back());
      write.families.push_back({id, streams.back()});
    }
    return visit->Apply({&write, 1});
  }

  int64_t timestamp() const { return timestamp_; }

 private:
  struct Column {
    std::optional<std::string> value;
    int64_t timestamp = 0;
  };
  std::map<int, std::map<std::string, Column, std::less<>>> families_;
  std::vector<Column*> inOrder_;
  int64_t timestamp_ = 0;  // of the newest cell in any column
};

int Increment(const TableServer& server, const IncrementRequest& request, IncrementResponse* reply,
              Call&) {
  Visit visit(server.tables);
  Columns columns;
  int status = EnterRow(server, IncrementProc, request, reply, &visit);
  if (!status)
    status = columns.Read(visit, request.key(), request.constraint(), request.amount_size());
  if (!status) status = columns.CheckAccess(visit, request.creds(), AccessResponse::WRITE, reply);
  if (status != 0) return status;
  bool allAreCounters = true;
  for (int i = 0; i < request.amount_size(); ++i) {
    uint64_t counter = 0;
    if (!columns[i]) columns[i].emplace(sizeof counter, '\0');
    IncrementResponse::Cell* cell = reply->add_cells();
    cell->set_status(columns[i]->size() == sizeof counter ? 0 : EINVAL);
    allAreCounters &= cell->status() == 0;
    if (cell->status() != 0) continue;
    memcpy(&counter, columns[i]->data(), sizeof counter);
    counter += request.amount(i);
    memcpy(columns[i]->data(), &counter, sizeof counter);
    cell->set_newvalue(counter);
  }
  reply->set_timestamp(columns.timestamp());
  return allAreCounters ? columns.Write(&visit, request.key()) : 0;
}

int Append(const TableServer& server, const AppendRequest& request, AppendResponse* reply, Call&) {
  Visit visit(server.tables);
  Columns columns;
  int status = EnterRow(server, AppendProc, request, reply, &visit);
  if (!status)
    status = columns.Read(visit, request.key(), request.constraint(), request.values_size());
  if (!status) status = columns.CheckAccess(visit, request.creds(), AccessResponse::APPEND, reply);
  if (status != 0) return status;
  constexpr uint64_t MaxResults = 15 << 20;  // results travel in the message
  uint64_t results = 0;
  for (int i = 0; i < request.values_size(); ++i) {
    if (!columns[i]) columns[i].emplace();
    columns[i]->append(request.values(i));
    if (!request.needresults()) continue;
    if ((results += columns[i]->size()) > MaxResults) {
      reply->clear_newvalues();
      return EFBIG;
    }
    reply->add_newvalues(*columns[i]);
  }
  reply->set_timestamp(columns.timestamp());
  return columns.Write(&visit, request.key());
}

int CheckAndPut(const TableServer& server, const CheckAndPutRequest& request,
                CheckAndPutResponse* reply, Call&) {
  Visit visit(server.tables);
  if (const int refusal = EnterRow(server, CheckAndPutProc, request, reply, &visit)) return refusal;
  RowWrite write = {request.key()};
  PayloadReader in(request.putdata());
  if (RowChecksum(request.key() + request.putdata()) != request.putcrc() ||
      TakeFamilies(request.putfamilies(), &in, &write) != 0 ||
      (request.putisdelete() && !write.families.empty())) {
    return EINVAL;
  }
  if (request.putisdelete()) {
    write.deleteUpTo = request.has_puttimestamp() ? request.puttimestamp() : INT64_MAX;
  }

  RowConstraint checked;
  if (request.has_family()) {
    Qualifier* column = checked.add_qualifiers();
    column->set_family(request.family());
    column->add_qualifiers(request.qualifier());
  }
  RowReader reader(visit.schema(), visit.now());
  const auto isRead = [&](int family) { return reader.Wants(family); };
  int status = reader.Prepare(checked, nullptr);
  if (!status) status = visit.CheckAccess(request.creds(), AccessResponse::READ, isRead, reply);
  if (!status) status = CheckWriting(visit, request.creds(), write, reply);
  if (status != 0) return status;
  const std::vector<Cell> cells = reader.Cells(write.key, visit.tablet().Find(write.key));
  const bool holds = request.has_family() && request.has_value()
                         ? !cells.empty() && cells.front().value == request.value()
                         : cells.empty();
  if (holds) status = visit.Apply({&write, 1});
  reply->set_executedput(holds && status == 0);
  return status;
}

// One row of a conditional update (procedure 8 or 9).
struct Update {
  const UpdateAndGetRequest::RowWithCondition* row;
  std::vector<RowWrite> writes = {};
  std::unique_ptr<Filter> filter = nullptr;
  int status = 0;  // EINVAL if its bytes are wrong
};

// Returns EINVAL if something is wrong with the whole request.
int DecodeUpdates(const UpdateAndGetRequest& request, std::string_view payload,
                  const Schema& schema, std::vector<Update>* updates) {
  const bool isJson = schema.attr.json();
  // With one status for all rows, the reply couldn't say that some were applied before one was
  // refused.
  if (!isJson && request.rows_size() > 1) return EINVAL;
  PayloadReader in(payload);
  for (const UpdateAndGetRequest::RowWithCondition& row : request.rows()) {
    if (row.mutations().empty() || (isJson && row.mutations_size() > 1)) return EINVAL;
    Update& update = updates->emplace_back(Update{&row});
    const uint32_t length = row.filtermsglength();
    std::string_view bytes;
    for (const CompressedRow& mutation : row.mutations()) {
      bytes = in.Take(mutation.payloadlength());
      RowWrite& write = update.writes.emplace_back();
      if (Decode(mutation, bytes, &write, isJson ? std::optional(length) : std::nullopt) != 0 ||
          write.key != update.writes.front().key) {
        update.status = EINVAL;
      }
    }
    if (!isJson) bytes = in.Take(length);
    if (update.status != 0 || in.failed()) continue;
    FilterMsg condition;
    if (!condition.ParseFromString(std::string(bytes.substr(bytes.size() - length))) ||
        Filter::Make(condition, schema, &update.filter) != 0) {
      return EINVAL;
    }
  }
  return in.IsUsedUp() ? 0 : EINVAL;
}

int RunUpdate(int procedure, const CredentialsMsg& creds, const Update& update, Visit* visit,
              UpdateAndGetResponse* reply, bool* holds) {
  if (update.status != 0) return update.status;
  const std::string_view key = update.writes.front().key;
  if (const int refusal = visit->CheckKey(procedure, key)) return refusal;
  const bool isJson = procedure == JsonUpdateAndGetProc;
  const bool mustBeMissing = !isJson && !update.filter && update.row->checkfornonexist();
  const bool hasCondition = update.filter || mustBeMissing;
  RowReader reader(visit->schema(), visit->now());
  const auto isRead = [&](int family) { return hasCondition && reader.Wants(family); };
  int status =
      reader.Prepare(isJson ? RowConstraint::default_instance() : update.row->checkconstraint(),
                     update.filter.get());
  if (!status) status = visit->CheckAccess(creds, AccessResponse::READ, isRead, reply);
  for (const RowWrite& write : update.writes) {
    if (!status) status = CheckWriting(*visit, creds, write, reply);
  }
  if (status != 0) return status;
  *holds = !hasCondition || reader.Holds(key, visit->tablet().Find(key)) != mustBeMissing;
  return *holds ? visit->Apply(update.writes) : 0;
}

template <int Procedure>
int UpdateAndGet(const TableServer& server, const UpdateAndGetRequest& request,
                 UpdateAndGetResponse* reply, Call& call) {
  constexpr bool isJson = Procedure == JsonUpdateAndGetProc;
  std::string room;
  const auto payload =
      Open(call.bulkIn, request.has_putencryptkey() ? &request.putencryptkey() : nullptr,
           request.encryptedlength(), &room);
  Visit visit(server.tables);
  if (const int refusal = visit.Enter(server, request.tablet())) return refusal;
  visit.CompareSchemas(request, reply);
  if (!payload || visit.schema().attr.json() != isJson) return EINVAL;
  std::vector<Update> updates;
  if (const int error = DecodeUpdates(request, *payload, visit.schema(), &updates)) return error;
  std::set<std::string_view> postponed;  // keys of rows that got EAGAIN, as in a put
  for (const Update& update : updates) {
    const std::string_view key = update.writes.front().key;
    bool holds = true;
    const int status = postponed.count(key)
                           ? EAGAIN
                           : RunUpdate(Procedure, request.creds(), update, &visit, reply, &holds);
    if (status == EAGAIN) postponed.insert(key);
    if (!isJson && status != 0) return status;
    UpdateAndGetResponse::Row* row = reply->add_rows();
    // The two procedures give this status opposite meanings.
    row->set_conditionstatus(isJson ? !holds : holds);
    row->set_updatestatus(isJson && !holds ? EINVAL : status);  // no update, so it means nothing
  }
  return 0;
}

}  // namespace

void ServeWrites(const TableServer& server) {
  server.Teach<PutRequest, PutResponse>(PutProc, Put);
  server.Teach<IncrementRequest, IncrementResponse>(IncrementProc, Increment);
  server.Teach<AppendRequest, AppendResponse>(AppendProc, Append);
  server.Teach<CheckAndPutRequest, CheckAndPutResponse>(CheckAndPutProc, CheckAndPut);
  server.Teach<UpdateAndGetRequest, UpdateAndGetResponse>(UpdateAndGetProc,
                                                          UpdateAndGet<UpdateAndGetProc>);
  server.Teach<UpdateAndGetRequest, UpdateAndGetResponse>(JsonUpdateAndGetProc,
                                                          UpdateAndGet<JsonUpdateAndGetProc>);
}

}  // namespace vorl::fs::standin
