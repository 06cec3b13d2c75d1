// Rows of JSON tables.
#include <cerrno>

#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/family_split.h"
#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/rows.h"

namespace vorl::fs::standin {
namespace {

int Write(Document* doc, std::string* bytes) {
  ByteWriter writer(PrintToString, bytes);
  return doc->RowColSerialize(&writer, true);
}

// Copies a document, but with another stamp for its row. All its other stamps are relative to that
// one.
int Restamp(std::string_view bytes, const TimeAndUniq& stamp, std::string* stamped) {
  uint8_t head[RootTimeDescriptor::kMaxSize + sizeof(uint64_t)] = {};
  bytes.copy(reinterpret_cast<char*>(head), RootTimeDescriptor::kMaxSize);
  RootTimeDescriptor root;
  const size_t length = root.ParseFromRowCol(head) - head;
  if (length > bytes.size() || root.version_ != 0) return EINVAL;
  root.timeStamp_ = stamp;
  root.hasDeletes_ = false;
  PrintToString(stamped, head, root.RowColSerialize(head) - head);
  stamped->append(bytes.substr(length));
  return 0;
}

// Whether field `i` comes in the order that the merge takes for granted.
bool IsInOrder(const Document& doc, uint32_t i) {
  return i == 0 || doc.IsArray() ||
         doc.GetKeyValueAtIndex(i - 1)->CompareKey(doc.GetKeyValueAtIndex(i)) < 0;
}

// Returns the key's stamp if the field is an array element that keeps its key when others come and
// go. Returns null for any other field.
TimeAndUniq* KeyStamp(const DocKeyValue& field) {
  ArrayIndexDescriptor* key = field.GetArrayIndexDescriptor();
  return key && key->type_ == ArrayIndexTypeAssociative ? &key->index_ : nullptr;
}

bool IsSetAt(const TimeAndUniq& stamp, const TimeDescriptor& node) {
  return node.GetCreateTime() == stamp && node.GetUpdateTime() == stamp &&
         (!node.GetDeleteTime().IsValid() || node.GetDeleteTime() == stamp);
}

// Whether all fields were set at this stamp, so that their bytes can be stored as they are.
bool AreSetAt(const TimeAndUniq& stamp, const Document& doc) {
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    const DocKeyValue& field = *doc.GetKeyValueAtIndex(i);
    if (field.GetOpType() != OP_NONE || !IsInOrder(doc, i) || !IsSetAt(stamp, field)) return false;
    if (const TimeAndUniq* key = KeyStamp(field); key && *key != stamp) return false;
    const DocValue& value = *field.GetValue();
    if (value.IsDocument() && !AreSetAt(stamp, *value.GetDocument())) return false;
  }
  return true;
}

void StampNode(const TimeAndUniq& stamp, TimeDescriptor* node) {
  if (node->GetCreateTime().IsValid()) node->SetCreateTime(stamp);
  if (node->GetUpdateTime().IsValid()) node->SetUpdateTime(stamp);
  if (node->GetDeleteTime().IsValid()) node->SetDeleteTime(stamp);
}

int StampFields(const TimeAndUniq& stamp, Document* doc) {
  for (uint32_t i = 0; i < doc->GetNumChild(); ++i) {
    DocKeyValue* field = doc->GetKeyValueAtIndex(i);
    if (field->GetOpType() > OP_SET || !IsInOrder(*doc, i)) return EINVAL;
    StampNode(stamp, field);
    // A key with a stamp names an element that the client has read. A new element's key has none.
    if (TimeAndUniq* key = KeyStamp(*field); key && !key->IsValid()) *key = stamp;
    if (!field->GetValue()->IsDocument()) continue;
    if (const int error = StampFields(stamp, field->GetValue()->GetDocument())) return error;
  }
  return 0;
}

bool IsSent(int family, const Document& doc) {
  return family == Schema::DefaultFamily || doc.FindElement(kdummyKeyName, kdummyKeyLen) >= 0;
}

// Returns a document with the stamps of the stored one, but without fields.
std::string Emptied(std::string_view stored) {
  Arena arena;
  std::string bytes;
  Write(Document::ParseDocumentHeader(&arena, *ParseDocument(stored, false, &arena)), &bytes);
  return bytes;
}

}  // namespace

int MergeDocument(const Schema& schema, const SchemaFamily& family, const TimeAndUniq& stamp,
                  std::string_view write, std::string_view old, std::string* next,
                  FamilyBytes::Shape* shape) {
  if (const int error = Restamp(write, stamp, next)) return error;
  Arena arena;
  Document* doc = ParseDocument(*next, true, &arena);
  if (!doc) return EINVAL;
  if ((old.empty() || doc->GetDeleteTime().IsValid()) && IsSetAt(stamp, *doc) &&
      AreSetAt(stamp, *doc)) {
    if (!IsSent(family.id(), *doc)) *shape = FamilyBytes::Hidden;
    return 0;
  }

  // Parse the write again, with its own row stamp: with the new one, the keys of its arrays would
  // name other elements.
  doc = ParseDocument(write, true, &arena);
  if (!doc || StampFields(stamp, doc) != 0) return EINVAL;
  StampNode(stamp, doc);
  doc->SetRowTs(stamp);
  // Without this mark the merge would take the document whole, with changes inside parts that don't
  // exist.
  doc->SetHasDeletes(true);
  std::vector<Document*> versions = {doc};
  if (!old.empty()) versions.push_back(ParseDocument(old, true, &arena));
  if (!versions.back()) return EINVAL;
  RowColReducer reducer;
  reducer.InitRCReducer({.minCellTS = OldestLiving(family, stamp.time_),
                         .ttl = std::max<int64_t>(family.ttl(), 0),
                         .insertionOrder = schema.attr.insertionorder()});
  Document* merged;
  std::string bytes;
  if (reducer.Reduce(&arena, versions, nullptr, &merged) != 0) return EINVAL;
  if (merged && Write(merged, &bytes) != 0) return EINVAL;
  if (merged && !IsSent(family.id(), *merged)) *shape = FamilyBytes::Hidden;
  next->swap(bytes);
  return 0;
}

bool HasExpired(const SchemaFamily& family, int64_t now, std::string_view document) {
  if (family.ttl() <= 0) return false;
  Arena arena;
  const Document* doc = ParseDocument(document, false, &arena);
  return static_cast<int64_t>(doc->GetUpdateTime().time_) < OldestLiving(family, now);
}

std::vector<FamilyBytes> RowReader::Living(std::string_view row) const {
  std::vector<FamilyBytes> living;
  while (!row.empty()) {
    const FamilyBytes stored = TakeFamily(&row);
    if (stored.shape == FamilyBytes::Hidden) continue;
    if (!HasExpired(*schema_.Family(stored.id), now_, stored.bytes)) living.push_back(stored);
  }
  return living;
}

bool RowReader::Passes(std::string_view key, std::span<const FamilyBytes> living) const {
  Filter::Marks none;
  return !filter_ || filter_->Passes({key, {}, living}, &none);
}

std::string RowReader::Project(const FamilyBytes& family) const {
  std::vector<StringRef> paths;
  for (const std::string_view path : wanted_.at(family.id)) paths.emplace_back(path);
  RowColReducer reducer;
  reducer.InitRCReducer(
      {.fields = paths, .isFinalReduce = true, .readAllCFs = constraint_->readallcfs()});
  Arena arena;
  const StringRef stored[] = {StringRef(family.bytes)};
  Document* left;
  std::string bytes;
  if (reducer.ReduceJson(&arena, stored, {}, &left) == 0 && left && IsSent(family.id, *left)) {
    Write(left, &bytes);
  }
  return bytes;
}

void RowReader::ReadDocument(std::string_view key, std::string_view row, std::string* payload,
                             Index* index) const {
  const std::vector<FamilyBytes> living = Living(row);
  if (living.empty() || !Passes(key, living)) return;
  for (const FamilyBytes& family : living) {
    if (constraint_->idonlyprojection() || !Wants(family.id)) continue;
    if (wanted_.empty() || wanted_.at(family.id).empty()) {
      Send(family.id, family.bytes, payload, index);
    } else {
      Send(family.id, Project(family), payload, index);
    }
  }
  // A client would take a row without any family for a missing one.
  if (index->empty() && (constraint_->idonlyprojection() || constraint_->readallcfs())) {
    Send(Schema::DefaultFamily, Emptied(living.front().bytes), payload, index);
  }
}

}  // namespace vorl::fs::standin
