// The merge of document versions.
//
// A field may have been set, changed inside, deleted and set again in any of the
// versions; nothing but the stamps tells what happened when. So for each field,
// from the root down: what kind of value was it set to last, when was it deleted
// last, and which versions are newer than that? These are merged.
#include <algorithm>
#include <cstdio>
#include <vector>

#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/projection.h"

namespace vorl::fs {
namespace {

// If two values were set at the same time, the one whose kind comes later here counts.
enum Kind { kScalar, kDocument, kArray };

Kind KindOf(const DocKeyValue& field) {
  const FIELDTYPE type = field.GetType();
  return type == FIELD_TYPE_ARRAY ? kArray : type == FIELD_TYPE_DOCUMENT ? kDocument : kScalar;
}

bool HasGreaterValue(const DocKeyValue& a, const DocKeyValue& b) {
  if (a.GetType() != b.GetType()) return a.GetType() > b.GetType();
  return a.GetValue() && a.GetValue()->IsComparable() && a.GetValue()->CompareTo(b.GetValue()) > 0;
}

void TakeOlder(const TimeAndUniq& stamp, TimeAndUniq* oldest) {
  if (stamp.IsValid() && (!oldest->IsValid() || stamp < *oldest)) *oldest = stamp;
}

void TakeNewer(const TimeAndUniq& stamp, TimeAndUniq* newest) {
  *newest = std::max(*newest, stamp);
}

// Whether all fields of the document are only changes inside older values.
bool IsOnlyChanged(const Document& doc) {
  for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
    if (doc.GetKeyValueAtIndex(i)->GetCreateTime().IsValid()) return false;
  }
  return doc.GetNumChild() > 0;
}

// A field, and the input that it comes from.
struct Version {
  DocKeyValue* field;
  size_t input;
};

// The result of merging the versions of a field.
struct Fate {
  Kind kind = kScalar;
  size_t numLeft = 0;  // how many versions still count; Judge moves these to the front
  TimeAndUniq created = {}, updated = {}, deleted = {};
};

void SetStamps(const Fate& fate, TimeDescriptor* node) {
  node->SetCreateTime(fate.created);
  node->SetUpdateTime(fate.updated);
  node->SetDeleteTime(fate.deleted);
}

// Finds out what the merge of a field's versions gives. Moves the versions that still count to the
// front of the list. The first of them is then the one in which the field was created.
Fate Judge(std::vector<Version>* versions, const TimeAndUniq& deletedAround) {
  // When a value of each kind was last set, and when fields inside it were last changed.
  TimeAndUniq set[3], changed[3];
  Fate fate;
  fate.deleted = deletedAround;
  for (const Version& version : *versions) {
    const DocKeyValue& field = *version.field;
    const Kind kind = KindOf(field);
    TakeNewer(field.GetDeleteTime(), &fate.deleted);
    if (field.GetCreateTime().IsValid()) {
      TakeNewer(field.GetUpdateTime(), &set[kind]);
    } else if (kind != kScalar) {
      TakeNewer(field.GetUpdateTime(), &changed[kind]);
    }
  }

  const TimeAndUniq lastSet = *std::max_element(set, set + 3);
  if (!lastSet.IsValid()) {
    fate.kind = changed[kArray] > changed[kDocument] ? kArray : kDocument;
  } else {
    fate.kind = set[kArray] == lastSet ? kArray : set[kDocument] == lastSet ? kDocument : kScalar;
    // If an array's elements were changed after the field was last set, the field becomes an array.
    if (changed[kArray] > lastSet) fate.kind = kArray;
    for (const Kind kind : {kScalar, kDocument, kArray}) {
      if (kind != fate.kind) TakeNewer(set[kind], &fate.deleted);
    }
  }
  fate.updated = std::max(set[fate.kind], changed[fate.kind]);

  const auto begin = versions->begin();
  const auto end = std::partition(begin, versions->end(), [&](const Version& version) {
    const DocKeyValue& field = *version.field;
    return KindOf(field) == fate.kind && field.GetUpdateTime() >= fate.deleted &&
           (fate.kind != kScalar || field.GetCreateTime().IsValid());
  });
  fate.numLeft = static_cast<size_t>(end - begin);
  for (auto it = begin; it != end; ++it) TakeOlder(it->field->GetCreateTime(), &fate.created);
  const auto rank = [&](const Version& version) {
    return std::pair(version.field->GetCreateTime() != fate.created,
                     version.field->getOrderOfField());
  };
  const auto origin = std::min_element(
      begin, end, [&](const Version& a, const Version& b) { return rank(a) < rank(b); });
  if (origin != end) std::iter_swap(begin, origin);
  return fate;
}

// Numbers the fields in the order of their creation. Each input knows the order of its own fields.
// So the next fields of all inputs are compared, and the one that was created first gets the next
// number. Returns how many fields there are.
uint32_t NumberAsCreated(std::vector<Version> fields) {
  std::sort(fields.begin(), fields.end(), [](const Version& a, const Version& b) {
    return std::pair(a.input, a.field->getOrderOfField()) <
           std::pair(b.input, b.field->getOrderOfField());
  });
  struct Queue {
    const Version *next, *end;

    bool operator<(const Queue& other) const {
      const DocKeyValue &a = *next->field, &b = *other.next->field;
      return std::pair(a.GetCreateTime(), a.getOrderOfField()) <
             std::pair(b.GetCreateTime(), b.getOrderOfField());
    }
  };
  std::vector<Queue> queues;
  for (const Version& version : fields) {
    if (queues.empty() || queues.back().next->input != version.input) {
      queues.push_back({&version, &version});
    }
    queues.back().end = &version + 1;
  }
  uint32_t place = 0;
  while (!queues.empty()) {
    const auto first = std::min_element(queues.begin(), queues.end());
    first->next->field->setOrderOfField(place++);
    if (++first->next == first->end) queues.erase(first);
  }
  return place;
}

// Gives each field of a merged document its place among the others.
void NumberFields(std::span<const Version> fields, bool isOneInput, bool insertionOrder) {
  const auto isKnown = [](const Version& version) {
    return version.field->getOrderOfField() != DocKeyValue::kUnknownOrder;
  };
  uint32_t next = 0;
  if (!isOneInput && insertionOrder) {
    std::vector<Version> known;
    std::copy_if(fields.begin(), fields.end(), std::back_inserter(known), isKnown);
    next = NumberAsCreated(std::move(known));
  } else {
    for (const Version& version : fields) {
      if (!isKnown(version)) continue;
      if (!isOneInput) version.field->setOrderOfField(next);
      next = std::max(next, version.field->getOrderOfField()) + 1;
    }
  }
  for (const Version& version : fields) {
    if (!isKnown(version)) version.field->setOrderOfField(next++);
  }
}

std::string TextOf(const Document& doc) {
  std::string text(65536, '\0');
  uint32_t length = 0;
  doc.ToString(text.data(), text.size(), &length, true);
  text.resize(length);
  return text;
}

void PrintInputs(const RowColReducer::Options& options, std::span<Document* const> docs) {
  for (size_t i = 0; i < options.fields.size(); ++i) {
    const StringRef& path = options.fields[i];
    printf("Reducer Projection Field #%zu, %.*s\n", i, static_cast<int>(path.size_), path.data_);
  }
  printf("Reduce keepDeletes_ %u", options.keepDeletes);
  printf("Reducer input numdocs %zu\n", docs.size());
  printf("Reducer isReplWithProjection_ %u\n", options.getDeletes && !options.fields.empty());
  printf("Reducer IsOldReadForSI %u,\n", options.siOldDoc != nullptr);
  for (size_t i = 0; i < docs.size(); ++i) {
    printf("Reducer DOC #%zu\n %s\n", i, TextOf(*docs[i]).c_str());
  }
}

void PrintResult(const Document* merged) {
  if (merged) {
    printf("REDUCED DOC %s\n", TextOf(*merged).c_str());
  } else {
    printf("Reducer output is NULL");
  }
}

}  // namespace

// One run of Reduce. Lives on Reduce's stack, and takes no more of it for documents that nest
// deeply.
class DocumentMerge {
 public:
  DocumentMerge(const RowColReducer& reducer, Arena* arena, RowMeta* meta)
      : r_(reducer),
        options_(reducer.options_),
        filter_(reducer.jsonFilterCB_),
        arena_(arena),
        meta_(meta) {}

  int Run(std::vector<Document*> docs, Document** merged);

 private:
  // One of the documents that are being merged. Its fields in front of `next` have been merged
  // already.
  struct Input {
    Document* doc;
    bool hasDeletes;  // whether the whole version has deletes, even outside `doc`
    uint32_t next = 0;

    DocKeyValue* NextField();
  };

  // Documents that are being merged: the roots, or the values of one field.
  struct Level {
    Document* merged;
    const Projection* wanted;
    TimeAndUniq deleted;  // fields that aren't newer than this are deleted
    size_t firstInput = 0;
    Version field = {};
    Fate fate = {};  // of the field
    size_t firstMerged = 0;
    size_t nextWanted = 0;
  };

  int ReadWantedFields();
  void DropExpired(std::vector<Document*>* docs) const;
  static Fate JudgeRoots(std::vector<Document*>* docs);
  int MergeRoots(const std::vector<Document*>& docs, const Fate& fate, Document** merged);
  Document* ForSecondaryIndex(const Document& merged) const;

  void OpenLevel(Level level);
  const Projection* NextField();
  void MergeField(const Projection& wanted);
  void MergeNested(Fate fate, const Projection& wanted);
  void EndField(DocKeyValue* merged, size_t input);
  void CloseLevel();
  bool HasPlace(const Level& level) const;

  DocKeyValue* NewField(const DocKeyValue& like, DocValue* value) const;
  DocKeyValue* NewField(const DocKeyValue& like, DocValue* value, const Fate& fate) const;
  DocKeyValue* NewestScalar(Fate fate) const;
  DocKeyValue* NewDelete(const DocKeyValue& like, const TimeAndUniq& deleted);
  DocKeyValue* DeleteForCopy(const Projection& wanted, const TimeAndUniq& deleted);
  Document* Pick(const Document& from, const Projection& wanted) const;

  // Whether only some elements of an array are wanted. Which ones these are can't be told before
  // the whole array has been merged.
  static bool PicksElements(const Level& level) {
    return level.merged->IsArray() && !level.wanted->below.empty();
  }

  bool IsForgotten(const TimeAndUniq& deleted) const {
    return static_cast<int64_t>(deleted.time_) < options_.minDelEntryTS;
  }

  // Whether a node goes into the result with everything below it.
  bool StaysWhole(const Fate& fate, const Projection& wanted, bool hasDeletes) const {
    return fate.numLeft == 1 && fate.deleted <= fate.created && wanted.below.empty() &&
           (options_.keepDeletes || !hasDeletes) &&
           static_cast<int64_t>(fate.created.time_) > options_.minDelEntryTS && !filter_;
  }

  const RowColReducer& r_;
  const RowColReducer::Options& options_;
  const JsonReducerCallbacks* const filter_;
  Arena* const arena_;
  RowMeta* const meta_;

  Projection wanted_;
  const Projection everything_;
  bool isForCopy_ = false;   // the result is for a copy that has only the wanted fields
  bool hasPicked_ = false;   // the result has single elements of an array
  bool hasDeletes_ = false;  // in the inputs or in the result

  std::vector<Level> levels_;      // outermost first
  std::vector<Input> inputs_;      // of all levels
  std::vector<Version> merged_;    // of all levels: the fields of their results
  std::vector<Version> versions_;  // of the field that is being merged
  Document* root_ = nullptr;       // the result, once all has been merged
};

DocKeyValue* DocumentMerge::Input::NextField() {
  while (next < doc->GetNumChild()) {
    if (DocKeyValue* field = doc->GetKeyValueAtIndex(next)) return field;
    ++next;
  }
  return nullptr;
}

int DocumentMerge::Run(std::vector<Document*> docs, Document** merged) {
  *merged = nullptr;
  if (const int err = ReadWantedFields()) return err;
  if (options_.minCellTS > 0) DropExpired(&docs);
  const Fate fate = JudgeRoots(&docs);
  if (docs.empty()) return 0;
  if (r_.cellTSRange_) {
    r_.cellTSRange_->Widen(static_cast<int64_t>(fate.updated.time_));
    if (fate.created.IsValid()) r_.cellTSRange_->Widen(static_cast<int64_t>(fate.created.time_));
  }
  if (!fate.created.IsValid()) {
    if (!options_.keepDeletes || (fate.deleted.IsValid() && IsForgotten(fate.deleted))) return 0;
    if (meta_ && fate.deleted.IsValid()) meta_->hasDeletes_ = true;
  }
  if (StaysWhole(fate, wanted_, docs[0]->HasDeletes())) {
    *merged = docs[0];
    return 0;
  }
  return MergeRoots(docs, fate, merged);
}

int DocumentMerge::ReadWantedFields() {
  const auto& fields = options_.fields;
  isForCopy_ = options_.getDeletes && !fields.empty();
  if (options_.siOldDoc && options_.fieldPathIndex.size() != fields.size()) return EINVAL;
  const bool intoArrays = options_.isFinalReduce && !isForCopy_ && !options_.siOldDoc;
  for (const StringRef& path : fields) {
    if (const int err = wanted_.Add(path, intoArrays)) return err;
  }
  return 0;
}

// Drops the documents that have expired, as Options::ttl tells. The limit moves back until no
// document that is kept needs an older one.
void DocumentMerge::DropExpired(std::vector<Document*>* docs) const {
  auto limit = static_cast<uint64_t>(options_.minCellTS);
  const auto ttl = static_cast<uint64_t>(options_.ttl);
  for (bool moved = true; moved;) {
    moved = false;
    for (const Document* doc : *docs) {
      const uint64_t created = doc->GetCreateTime().time_;
      if (doc->GetUpdateTime().time_ < limit || !created) continue;
      const uint64_t needed = created > ttl ? created - ttl : 0;
      if (needed >= limit) continue;
      limit = needed;
      moved = true;
    }
  }
  std::erase_if(*docs, [&](const Document* doc) { return doc->GetUpdateTime().time_ < limit; });
}

Fate DocumentMerge::JudgeRoots(std::vector<Document*>* docs) {
  Fate fate;
  for (const Document* doc : *docs) {
    TakeNewer(doc->GetUpdateTime(), &fate.updated);
    TakeNewer(doc->GetDeleteTime(), &fate.deleted);
  }
  std::erase_if(*docs, [&](const Document* doc) { return doc->GetUpdateTime() < fate.deleted; });
  fate.numLeft = docs->size();
  for (const Document* doc : *docs) TakeOlder(doc->GetCreateTime(), &fate.created);
  return fate;
}

int DocumentMerge::MergeRoots(const std::vector<Document*>& docs, const Fate& fate,
                              Document** merged) {
  const bool isArray = docs[0]->IsArray();
  for (Document* doc : docs) {
    if (doc->IsArray() != isArray) return EINVAL;
    if (const int err = doc->EnsureFullyDecoded()) return err;
    hasDeletes_ |= doc->HasDeletes();
    inputs_.push_back({doc, doc->HasDeletes()});
  }
  OpenLevel({Document::Alloc(arena_, true, isArray), &wanted_, fate.deleted});
  while (!levels_.empty()) {
    if (const Projection* wanted = NextField()) {
      MergeField(*wanted);
    } else {
      CloseLevel();
    }
  }
  if (!root_) return 0;
  root_->SetRowTs(fate.updated);
  SetStamps(fate, root_);
  root_->SetHasDeletes(options_.keepDeletes && hasDeletes_);
  root_->SetCreatedWithJsonProjectionWithArray(hasPicked_);
  *merged = options_.siOldDoc ? ForSecondaryIndex(*root_) : root_;
  return 0;
}

Document* DocumentMerge::ForSecondaryIndex(const Document& merged) const {
  Document* doc = options_.siOldDoc;
  for (size_t i = 0; i < options_.fields.size(); ++i) {
    StringRef path = options_.fields[i];
    if (path.view().ends_with("[]")) path.size_ -= 2;
    const DocKeyValue* found = merged.GetKeyValueAtPath(path.data_, path.size_);
    if (!found) continue;
    const std::string number = std::to_string(options_.fieldPathIndex[i]);
    const StringRef name = StringRef::CopyMem(StringRef(std::string_view(number)), arena_);
    DocKeyValue* field = DocKeyValue::Alloc(arena_, false);
    field->SetKeyValue(name.data_, name.size_, found->GetValue());
    field->CopyTimes(*found);
    doc->AppendElement(field, true);
  }
  if (!doc->GetNumChild()) return nullptr;
  doc->CopyTimes(merged);
  doc->SetRowTs(merged.GetRowTs());
  doc->SetHasDeletes(merged.HasDeletes());
  doc->SortChildren();
  return doc;
}

// Begins a level. Its inputs are in `inputs_` already, from `firstInput` on.
void DocumentMerge::OpenLevel(Level level) {
  for (size_t i = level.firstInput; i < inputs_.size(); ++i) inputs_[i].doc->SortChildren();
  level.firstMerged = merged_.size();
  levels_.push_back(level);
}

// Fills versions_ with the versions of the next field. Answers what is wanted of it, or null when
// there are no more fields.
const Projection* DocumentMerge::NextField() {
  versions_.clear();
  Level& level = levels_.back();
  if (level.wanted->below.empty() || PicksElements(level)) {
    for (size_t i = level.firstInput; i < inputs_.size(); ++i) {
      DocKeyValue* field = inputs_[i].NextField();
      if (!field) continue;
      const int order = versions_.empty() ? 0 : field->CompareKey(versions_[0].field);
      if (order < 0) versions_.clear();
      if (order <= 0) versions_.push_back({field, i});
    }
    for (const Version& version : versions_) ++inputs_[version.input].next;
    return versions_.empty() ? nullptr : &everything_;
  }
  while (level.nextWanted < level.wanted->below.size()) {
    const Projection& wanted = level.wanted->below[level.nextWanted++];
    if (wanted.isElement) continue;
    for (size_t i = level.firstInput; i < inputs_.size(); ++i) {
      const Document& doc = *inputs_[i].doc;
      const int32_t slot = doc.FindElement(wanted.name.data(), wanted.name.size());
      if (slot >= 0) versions_.push_back({doc.GetKeyValueAtIndex(slot), i});
    }
    if (!versions_.empty()) return &wanted;
    if (isForCopy_ && level.deleted.IsValid()) {
      merged_.push_back({DeleteForCopy(wanted, level.deleted), level.firstInput});
    }
  }
  return nullptr;
}

void DocumentMerge::MergeField(const Projection& wanted) {
  if (filter_ && filter_->StartNode(filter_->ctx, versions_[0].field) != 0) return;
  const TimeAndUniq& deletedAround = levels_.back().deleted;
  const Fate fate = Judge(&versions_, deletedAround);
  const Version field = versions_[0];
  const bool isAllWanted = wanted.below.empty();
  DocKeyValue* merged = nullptr;
  if (!fate.created.IsValid() && !options_.keepDeletes) {
    // The field was deleted, or was only changed inside a value that no version has set.
  } else if (fate.numLeft && fate.kind != kScalar) {
    return MergeNested(fate, wanted);
  } else if (isForCopy_ && !isAllWanted) {
    merged = DeleteForCopy(wanted, std::max(fate.deleted, fate.updated));
  } else if (fate.numLeft && isAllWanted) {
    merged = NewestScalar(fate);
  } else if (isForCopy_ ||
             (options_.keepDeletes && fate.deleted > deletedAround && !IsForgotten(fate.deleted))) {
    merged = NewDelete(*field.field, fate.deleted);
  }
  EndField(merged, field.input);
}

void DocumentMerge::EndField(DocKeyValue* merged, size_t input) {
  if (merged) merged_.push_back({merged, input});
  if (filter_) filter_->StopNode(filter_->ctx);
}

// The value that was set last. If there are several, the greatest of them.
DocKeyValue* DocumentMerge::NewestScalar(Fate fate) const {
  const DocKeyValue* newest = nullptr;
  for (size_t i = 0; i < fate.numLeft; ++i) {
    const DocKeyValue* field = versions_[i].field;
    if (field->GetUpdateTime() != fate.updated) continue;
    if (!newest || HasGreaterValue(*field, *newest)) newest = field;
  }
  fate.deleted = options_.keepDeletes ? newest->GetDeleteTime() : TimeAndUniq();
  return NewField(*versions_[0].field, newest->GetValue(), fate);
}

void DocumentMerge::MergeNested(Fate fate, const Projection& wanted) {
  const Version field = versions_[0];
  const TimeAndUniq deleted = fate.deleted;
  const bool staysWhole = StaysWhole(fate, wanted, inputs_[field.input].hasDeletes);
  if (deleted == levels_.back().deleted && !isForCopy_) fate.deleted = {};
  if (staysWhole) {
    return EndField(NewField(*field.field, field.field->GetValue(), fate), field.input);
  }
  const size_t firstInput = inputs_.size();
  for (size_t i = 0; i < fate.numLeft; ++i) {
    const auto [nested, input] = versions_[i];
    inputs_.push_back({nested->GetValue()->GetDocument(), inputs_[input].hasDeletes});
  }
  Document* merged = Document::Alloc(arena_, false, fate.kind == kArray);
  OpenLevel({merged, &wanted, deleted, firstInput, field, fate});
}

void DocumentMerge::CloseLevel() {
  Level level = levels_.back();
  const auto fields = std::span(merged_).subspan(level.firstMerged);
  const bool isOneInput = inputs_.size() - level.firstInput == 1;
  if (!level.merged->IsArray()) NumberFields(fields, isOneInput, options_.insertionOrder);
  for (const Version& version : fields) level.merged->AppendElement(version.field, false);
  level.merged->SortChildren();
  merged_.resize(level.firstMerged);
  inputs_.resize(level.firstInput);
  levels_.pop_back();

  if (PicksElements(level)) {
    level.merged = Pick(*level.merged, *level.wanted);
    hasPicked_ = true;
  }
  if (levels_.empty()) {
    root_ = HasPlace(level) ? level.merged : nullptr;
    return;
  }
  if (isForCopy_ && IsOnlyChanged(*level.merged)) level.fate.created = {};
  DocKeyValue* field = HasPlace(level)
                           ? NewField(*level.field.field, level.merged->AsDocValue(), level.fate)
                           : nullptr;
  EndField(field, level.field.input);
}

// Whether the merged document becomes a part of the result. Even a document without fields may.
bool DocumentMerge::HasPlace(const Level& level) const {
  if (level.merged->GetNumChild() || level.wanted->below.empty()) return true;
  return (options_.keepDeletes || (options_.isFinalReduce && options_.readAllCFs)) &&
         (!isForCopy_ || level.deleted.IsValid());
}

// Copies the wanted parts of a merged document or array. An index in a wanted path counts the
// elements that the merged array has. The copy of an element gets its index as its key.
Document* DocumentMerge::Pick(const Document& from, const Projection& wanted) const {
  Document* picked = Document::Alloc(arena_, from.IsRoot(), from.IsArray());
  for (const Projection& below : wanted.below) {
    if (below.isElement != from.IsArray()) continue;
    const char* name = below.name.data();
    const auto length = static_cast<uint32_t>(below.name.size());
    const uint32_t slot = from.IsArray() ? ArrayIndexDescriptor::IndexFromText(name, length)
                                         : static_cast<uint32_t>(from.FindElement(name, length));
    const DocKeyValue* field = slot < from.GetNumChild() ? from.GetKeyValueAtIndex(slot) : nullptr;
    if (!field) continue;
    DocValue* value = field->GetValue();
    if (!below.below.empty()) {
      if (!value->IsDocument()) continue;
      Document* inside = Pick(*value->GetDocument(), below);
      if (!inside->GetNumChild()) continue;
      value = inside->AsDocValue();
    }
    DocKeyValue* copy = NewField(*field, value);
    if (from.IsArray()) copy->SetArrayAbsIndexAndValue(slot, value);
    picked->AppendElement(copy, false);
  }
  picked->SortChildren();
  return picked;
}

DocKeyValue* DocumentMerge::NewField(const DocKeyValue& like, DocValue* value) const {
  DocKeyValue* field = DocKeyValue::Alloc(arena_, like.IsArrayElement());
  if (like.IsArrayElement()) {
    field->SetArrayKeyValue(like.GetArrayIndexDescriptor(), value);
  } else {
    field->SetKeyValue(like.GetKey(), like.GetKeyLen(), value);
  }
  field->setOrderOfField(like.getOrderOfField());
  field->CopyTimes(like);
  return field;
}

DocKeyValue* DocumentMerge::NewField(const DocKeyValue& like, DocValue* value,
                                     const Fate& fate) const {
  DocKeyValue* field = NewField(like, value);
  SetStamps(fate, field);
  return field;
}

// Makes a delete. When the result is merged with older versions later, it tells that the field is
// gone.
DocKeyValue* DocumentMerge::NewDelete(const DocKeyValue& like, const TimeAndUniq& deleted) {
  hasDeletes_ = true;
  if (isForCopy_ && meta_) meta_->replHasDeletes_ = true;
  DocValue* value = DocValue::Alloc(arena_);
  value->SetNull();
  return NewField(like, value, {.updated = deleted, .deleted = deleted});
}

// Makes deletes for the wanted fields at or below `wanted`.
DocKeyValue* DocumentMerge::DeleteForCopy(const Projection& wanted, const TimeAndUniq& deleted) {
  DocKeyValue* field = DocKeyValue::Alloc(arena_, false);
  field->SetKeyValue(wanted.name.data(), static_cast<uint32_t>(wanted.name.size()), nullptr);
  field->setOrderOfField(DocKeyValue::kUnknownOrder);
  if (wanted.below.empty()) return NewDelete(*field, deleted);
  Document* nested = Document::Alloc(arena_, false, false);
  for (const Projection& below : wanted.below) {
    nested->AppendElement(DeleteForCopy(below, deleted), true);
  }
  nested->SortChildren();
  field->SetDocument(nested);
  field->SetUpdateTime(deleted);
  return field;
}

int RowColReducer::Reduce(Arena* arena, std::span<Document* const> docs, RowMeta* meta,
                          Document** merged) const {
  if (printJsonDocs) PrintInputs(options_, docs);
  const int err = DocumentMerge(*this, arena, meta).Run({docs.begin(), docs.end()}, merged);
  if (printJsonDocs) PrintResult(*merged);
  return err;
}

int RowColReducer::ReduceJson(Arena* arena, std::span<const StringRef> bufs,
                              std::span<const RowColTime> defTS, Document** merged) const {
  *merged = nullptr;
  std::vector<Document*> docs;
  for (size_t i = 0; i < bufs.size(); ++i) {
    Document* doc = docs.emplace_back(Document::Alloc(arena, true, false));
    if (i < defTS.size() && defTS[i].isInitialized_) {
      doc->SetRowTs({static_cast<uint64_t>(defTS[i].entryTS_), defTS[i].msUniq_});
    }
    ByteReader in(bufs[i].data_, static_cast<uint32_t>(bufs[i].size_));
    if (const int err = doc->ParseFromRowCol(&in, /*fullDecode=*/false)) {
      printf("Failed to decode the document from rowcol, err %u\n", err);
      return err;
    }
  }
  return Reduce(arena, docs, nullptr, merged);
}

}  // namespace vorl::fs
