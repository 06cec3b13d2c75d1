// The two procedures by which a tablet adopts spill files.
#include "testing/cluster/tables/gate.h"
#include "testing/cluster/tables/spill_reader.h"

namespace vorl::fs::standin {
namespace {

// One file of a request.
struct Offer {
  const FidMsg& file;
  const std::string& startKey;
  const std::string& endKey;
  const SpillMapEntry* entry;  // as the request has it; null if it has none
};

bool WasImported(Tables* tables, const FidMsg& file) {
  std::lock_guard<std::mutex> hold(tables->importedMtx);
  return tables->imported.count(Tables::KeyOf(file)) > 0;
}

std::optional<ImportAnswer> TakeScripted(Table* table) {
  std::lock_guard<std::mutex> hold(table->faultsMtx);
  if (table->importAnswers.empty()) return std::nullopt;
  const ImportAnswer answer = table->importAnswers.front();
  table->importAnswers.pop_front();
  return answer.status == 0 ? std::nullopt : std::optional(answer);
}

// Merges a spill file into the tablet. Throws SpillBreach if something is wrong with the file.
void Merge(const FileTree& files, const Offer& offer, Visit* visit) {
  const std::optional<AttrMsg> attr = files.Stat(offer.file);
  if (!attr || attr->type() != FTRegular ||
      (attr->subtype() != FSTRegSpill && attr->subtype() != FSTRegSortedBucket)) {
    throw SpillBreach("there is no such spill file");
  }
  if (Tables::KeyOf(attr->parent()) != Tables::KeyOf(visit->tablet().table->fid)) {
    throw SpillBreach("the file's parent isn't the table");
  }
  const std::string bytes = files.Read(offer.file);
  const SpillReader spill(bytes, visit->schema());
  FidMsg named = spill.entry().fid();
  if (attr->subtype() == FSTRegSortedBucket && named.cid() == UINT32_MAX) {
    named.set_cid(offer.file.cid());
  }
  if (Tables::KeyOf(named) != Tables::KeyOf(offer.file)) {
    throw SpillBreach("the entry names another file");
  }
  spill.CheckKeys(offer.startKey, offer.endKey);
  if (offer.entry) spill.CheckEntry(*offer.entry);
  if (visit->Apply(spill.rows()) != 0) throw SpillBreach("a put of these rows would be refused");
}

// Returns the answer for one file. `visit` is null if the tablet is gone and the file was imported
// before.
ImportAnswer Import(const TableServer& server, const Offer& offer, Visit* visit) {
  Tables* const tables = server.tables;
  if (WasImported(tables, offer.file)) return {0};
  const Tablet& tablet = visit->tablet();
  if (const auto scripted = TakeScripted(tablet.table.get())) return *scripted;
  if (!tablet.Holds(offer.startKey)) return {ERANGE};
  if (!tablet.Holds(offer.endKey) && offer.endKey > offer.startKey) return {EBADFD, tablet.endKey};
  if (offer.file.cid() != tablet.fid.cid()) return {EBADFD};
  try {
    if (!tables->dropsImports) Merge(tables->files(), offer, visit);
  } catch (const std::runtime_error& breach) {
    server.node->Complain(std::string("import: ") + breach.what());
    return {EINVAL};
  }
  tables->files().Discard(offer.file);
  std::lock_guard<std::mutex> hold(tables->importedMtx);
  tables->imported.insert(Tables::KeyOf(offer.file));
  return {0};
}

int ImportSegments(const TableServer& server, const ImportSegmentRequest& request,
                   ImportSegmentResponse* reply, Call&) {
  Visit visit(server.tables);
  const int refusal = visit.Enter(server, request.tablet(), Visit::Import);
  if (refusal != 0 && refusal != ESTALE) return refusal;
  for (const ImportSegment& segment : request.segments()) {
    const SpillMapEntry& entry = segment.smentry();
    if (!WasImported(server.tables, entry.fid()) && (refusal || !visit.schema().attr.bulkload())) {
      reply->clear_segments();
      return refusal ? refusal : EOPNOTSUPP;
    }
    const Offer offer = {entry.fid(), segment.startkey(), segment.endkey(), &entry};
    const ImportAnswer answer = Import(server, offer, refusal ? nullptr : &visit);
    ImportSegmentStatus* status = reply->add_segments();
    status->set_status(answer.status);
    if (answer.splitKey) status->set_splitkey(*answer.splitKey);
  }
  return 0;
}

int ImportBucket(const TableServer& server, const ImportBucketRequest& request,
                 ImportBucketResponse* reply, Call&) {
  Visit visit(server.tables);
  // A table that is being loaded in full refuses a bucket, as it refuses a put.
  const int refusal = visit.Enter(server, request.tablet(), Visit::Bucket);
  if (refusal) return WasImported(server.tables, request.bucketfid()) ? 0 : refusal;
  const ImportAnswer answer =
      Import(server, {request.bucketfid(), request.startkey(), request.endkey(), nullptr}, &visit);
  if (answer.splitKey) reply->set_splitkey(*answer.splitKey);
  return answer.status;
}

}  // namespace

void ServeImports(const TableServer& server) {
  server.Teach<ImportSegmentRequest, ImportSegmentResponse>(ImportSegmentProc, ImportSegments);
  server.Teach<ImportBucketRequest, ImportBucketResponse>(ImportBucketProc, ImportBucket);
}

}  // namespace vorl::fs::standin
