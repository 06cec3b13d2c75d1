/*
 * Converts a topic's metadata between the protobuf message QuibraTopicMetaEntry and a JSON record,
 * merges lists of column families, and builds filter messages. Writing nests one document in
 * another, with the values and the record in the caller's arena. Reading looks up the same field
 * names in turn and copies what it finds into the entry. The merge is a single pass over two lists
 * that share an order by id. Filters are built from the inside out: an inner message is serialized
 * to bytes, which become the state of an outer message under an id.
 */
#include "fs/client/quibra/cc/topicrecord.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <span>
#include <vector>

#include "fs/common/quibra/quibrakeyformat.h"
#include "fs/common/rowfmt/documents/json_record.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::CcTopicrecord;

// Each id belongs to one message type: RowFilterId to RowFilterProto, ConditionFilterId to
// ConditionFilterProto, FilterListId to FilterListProto. Wrap doesn't check the pairing, so a
// caller has to pass the id that fits its state.
constexpr char RowFilterId[] = "469dbd04", ConditionFilterId[] = "8cbdcd12",
               FilterListId[] = "a42ebf64";
constexpr char NullComparator[] = "8543f5eb", ValueComparator[] = "45a94888";

// The names are the default values of a protobuf message's fields. They sit in its shared default
// instance, so a StringRef to one stays valid after the calling function returns.
const QuibraInternalDefaults& Names() {
  return quibraInternalDefaults();
}

// Writing.

Document* NewDocument(Arena* arena) {
  // Not a root, because the document is meant to become a field of another one.
  return Document::Alloc(arena, /*isRoot=*/false, /*isArray=*/false);
}

// `fill` sets the value of one item.
template <class Items, class Fill>
void SetArray(Document* doc, const std::string& name, const Items& items, Fill fill) {
  // Only this vector of pointers is local. The values themselves are allocated in the document's
  // arena and outlive the call. An empty `items` still sets the field, as an array of size 0.
  std::vector<JsonValue*> values;
  for (const auto& item : items) fill(values.emplace_back(JsonValueAlloc(doc->GetArena())), item);
  doc->setArray(StringRef(name), values.data(), values.size());
}

Document* UpstreamDocument(const TableUpstreamDesc& desc, Arena* arena) {
  Document* const doc = NewDocument(arena);
  // Fields that the message doesn't have are left out of the document, so a reader can tell them
  // from fields set to 0 or false. The value argument is evaluated either way, which is harmless
  // as a protobuf getter returns the default for an unset field.
  const auto set = [doc](bool has, const std::string& name, auto value) {
    if (has) doc->set(StringRef(name), value);
  };
  const QuibraInternalDefaults& names = Names();
  set(desc.has_clustername(), names.ftopictagupstreamdescclustername(),
      StringRef(desc.clustername()));
  set(desc.has_tablepath(), names.ftopictagupstreamdesctablepath(), StringRef(desc.tablepath()));
  set(desc.has_tableuuid(), names.ftopictagupstreamdesctableuuid(), StringRef(desc.tableuuid()));
  set(desc.has_ispaused(), names.ftopictagupstreamdescispaused(), desc.ispaused());
  set(desc.has_idx(), names.ftopictagupstreamdescidx(), int64_t{desc.idx()});
  set(desc.has_replicaidxinupstream(), names.ftopictagupstreamdescreplicaidxinupstream(),
      int64_t{desc.replicaidxinupstream()});
  set(desc.has_multiversion(), names.ftopictagupstreamdescmultiversion(),
      int64_t{desc.multiversion()});
  return doc;
}

// For traces only. The pointer leads into `family` and is good only while its path isn't changed.
const char* PathOrNull(const ColumnFamily& family) {
  return family.has_jsonpath() ? family.jsonpath().c_str() : "NULL";
}

Document* TagDocument(const QuibraTopicMetaEntryTag& tag, Arena* arena) {
  Document* const doc = NewDocument(arena);
  const auto& families = tag.srccolumnfamilymap();
  bool hasPaths = false;
  for (const ColumnFamily& family : families) {
    GTRACE(StreamsClient, DEBUG, "scfm->jrec: id(%d) name(%s) path(%s)", family.id(), family.name(),
           PathOrNull(family));
    // One family with a path is enough to write the array of paths for them all.
    hasPaths |= family.has_jsonpath();
  }
  GTRACE(StreamsClient, DEBUG, "jrec has scfm size (%d) hasjson(%d)", families.size(), hasPaths);
  if (!families.empty()) {
    SetArray(doc, Names().ftopictagcolumnfamilyids(), families,
             [](JsonValue* value, const ColumnFamily& family) { value->SetInt64(family.id()); });
    SetArray(doc, Names().ftopictagcolumnfamilynames(), families,
             [arena](JsonValue* value, const ColumnFamily& family) {
               value->SetUtf8(arena, family.name());
             });
  }
  if (hasPaths) {
    // Goes over all families, not just those with a path, since ReadFamilies matches the arrays by
    // index and rejects unequal lengths. With families 1 and 2, of which only 1 has a path, the
    // array still gets two entries, the second being the default of jsonpath().
    SetArray(doc, Names().ftopictagcolumnfamilyjsonpaths(), families,
             [arena](JsonValue* value, const ColumnFamily& family) {
               value->SetUtf8(arena, family.jsonpath());
             });
  }
  if (tag.has_upstreamdesc()) {
    doc->set(StringRef(Names().ftopictagupstreamdesc()),
             UpstreamDocument(tag.upstreamdesc(), arena));
  }
  return doc;
}

// Reading. Each of these functions answers nothing if the value is missing or has another type.

const DocValue* Field(Document* doc, const std::string& name) {
  return doc->getValue(StringRef(name));
}

// Stricter than IntegerOf: a narrower integer type counts as missing here.
std::optional<int64_t> Long(const DocValue* value) {
  return value && value->type == FIELD_TYPE_INT64 ? IntegerOf(value) : std::nullopt;
}

std::optional<bool> Boolean(const DocValue* value) {
  if (!value || value->type != FIELD_TYPE_BOOL) return {};
  return value->BoolValue();
}

// Copies the bytes by their stated length, so the result doesn't depend on a terminating zero or
// on the document's lifetime.
std::optional<std::string> Text(const DocValue* value) {
  if (!value || value->type != FIELD_TYPE_UTF8) return {};
  const StringValue& text = value->value.v_utf8;
  return std::string(reinterpret_cast<const char*>(text.data), text.len);
}

Document* Nested(const DocValue* value) {
  return value && value->type == FIELD_TYPE_DOCUMENT ? value->GetDocument() : nullptr;
}

using Values = std::vector<const DocValue*>;
std::optional<Values> Elements(const DocValue* value) {
  if (!value || !value->IsArray()) return {};
  const Document* const array = value->GetDocument();
  Values values;
  for (uint32_t i = 0; i < array->GetNumChild(); ++i) {
    const DocKeyValue* const element = array->GetKeyValueAtIndex(i);
    // A missing element keeps its place as a null, so that equal indexes in parallel arrays still
    // mean the same family. Long, Text and IntegerOf all take a null.
    values.push_back(element ? element->GetValue() : nullptr);
  }
  return values;
}

void ReadUpstream(Document* doc, QuibraTopicMetaEntry* te) {
  const QuibraInternalDefaults& names = Names();
  // Makes a missing text, one of another type and an empty one look alike, so that none of them
  // sets a field below.
  const auto text = [doc](const std::string& name) { return Text(Field(doc, name)).value_or(""); };
  TableUpstreamDesc desc;
  if (auto v = text(names.ftopictagupstreamdescclustername()); !v.empty()) desc.set_clustername(v);
  if (auto v = text(names.ftopictagupstreamdesctablepath()); !v.empty()) desc.set_tablepath(v);
  if (auto v = text(names.ftopictagupstreamdesctableuuid()); !v.empty()) desc.set_tableuuid(v);
  if (auto v = Boolean(Field(doc, names.ftopictagupstreamdescispaused()))) desc.set_ispaused(*v);
  if (auto v = IntegerOf(Field(doc, names.ftopictagupstreamdescidx()))) desc.set_idx(*v);
  if (auto v = IntegerOf(Field(doc, names.ftopictagupstreamdescreplicaidxinupstream()))) {
    desc.set_replicaidxinupstream(*v);
  }
  // UpstreamDocument writes this flag as the integer 0 or 1, but a boolean is accepted too. Any
  // integer other than 0 reads as true.
  const DocValue* const multiversion = Field(doc, names.ftopictagupstreamdescmultiversion());
  if (auto v = Boolean(multiversion)) desc.set_multiversion(*v);
  if (auto v = IntegerOf(multiversion)) desc.set_multiversion(*v != 0);
  // A message with no field set has size 0. In that case the entry gets no upstream description,
  // rather than an empty one that would make has_upstreamdesc() true.
  if (desc.ByteSizeLong() > 0) *te->mutable_tag()->mutable_upstreamdesc() = desc;
}

bool ReadFamilies(Document* tag, QuibraTopicMetaEntry* te) {
  const auto ids = Elements(Field(tag, Names().ftopictagcolumnfamilyids()));
  const auto names = Elements(Field(tag, Names().ftopictagcolumnfamilynames()));
  const auto paths = Elements(Field(tag, Names().ftopictagcolumnfamilyjsonpaths()));
  // No ids is traced as an error yet accepted, because TagDocument writes no arrays for a tag
  // without families. Once there are ids, names are required, while paths stay optional.
  if (!ids) {
    GTRACE(StreamsClient, ERROR, "json record->src column family err(%d): no cfs", EINVAL);
    return true;
  }
  if (!names) {
    GTRACE(StreamsClient, ERROR,
           "json record->src column family err(%d): has %d ids, but no cf names", EINVAL,
           ids->size());
    return false;
  }
  if (!paths) {
    GTRACE(StreamsClient, INFO,
           "json record->src column family err(%d):has %d ids, but no cf paths", EINVAL,
           ids->size());
  }
  // The loop indexes all arrays by the position in `ids`, so a shorter one would be read past its
  // end. For example, 3 ids with 2 names fail here, before any family is added.
  if (names->size() != ids->size() || (paths && paths->size() != ids->size())) return false;
  for (size_t i = 0; i < ids->size(); ++i) {
    const auto id = IntegerOf((*ids)[i]);
    const auto name = Text((*names)[i]);
    const auto path = paths ? Text((*paths)[i]) : std::nullopt;
    // If paths are present, each family needs one of type text. Families before the bad one have
    // already been added, so after a false answer the entry may be partly filled.
    if (!id || !name || (paths && !path)) return false;
    ColumnFamily* const family = te->mutable_tag()->add_srccolumnfamilymap();
    family->set_id(*id);
    family->set_name(*name);
    if (path) family->set_jsonpath(*path);
    GTRACE(StreamsClient, DEBUG, "json record->src column family: id(%d) name(%s) path(%s)",
           family->id(), family->name(), PathOrNull(*family));
  }
  return true;
}

// Callback for ByteWriter. `arg` has to be a std::string; output is appended, so it may arrive in
// several pieces.
void RowPrinter(void* arg, const uint8_t* bytes, uint64_t length) {
  static_cast<std::string*>(arg)->append(reinterpret_cast<const char*>(bytes), length);
}

FilterMsg Wrap(const char* id, const google::protobuf::MessageLite& state) {
  FilterMsg filter;
  filter.set_id(id);
  filter.set_serializedstate(state.SerializeAsString());
  return filter;
}

}  // namespace

std::optional<int64_t> IntegerOf(const DocValue* value) {
  // Relies on the order of the type constants: whatever lies between FIELD_TYPE_INT8 and
  // FIELD_TYPE_INT64 is taken for an integer.
  if (!value || value->type < FIELD_TYPE_INT8 || value->type > FIELD_TYPE_INT64) return {};
  return value->INT64Value();
}

JsonRecord* TopicMetaEntryToJsonRec(std::string_view topicKey, const QuibraTopicMetaEntry& te,
                                    Arena* arena) {
  Document* const doc = NewDocument(arena);
  doc->set(StringRef(Names().ftopicuniq()), int64_t{te.topicuniq()});
  doc->set(StringRef(Names().ftopicupdateseq()), int64_t{te.updateseq()});
  doc->set(StringRef(Names().ftopicisdeleted()), te.isdeleted());
  GTRACE(StreamsClient, DEBUG, "Set meta feedlistsze %d", te.feedids_size());
  SetArray(doc, Names().ftopicfeedids(), te.feedids(),
           [](JsonValue* value, int id) { value->SetInt64(id); });
  if (te.has_tag()) doc->set(StringRef(Names().ftopictag()), TagDocument(te.tag(), arena));

  // Built in place in arena memory, so the caller must not delete it; the record must not be used
  // once the arena is gone.
  auto* const record = new (arena->AllocateAligned(sizeof(JsonRecord)))
      JsonRecord(topicKey.data(), topicKey.size(), arena, /*isRoot=*/true, /*isArray=*/false,
                 /*createDocument=*/true);
  record->getDocument()->set(StringRef(Names().cftopicmeta()), doc);
  return record;
}

bool JsonRecToTopicMeta(JsonRecord* jrec, int64_t maxSeqFiller, QuibraTopicMetaEntry* te) {
  Document* const doc = Nested(Field(jrec->getDocument(), Names().cftopicmeta()));
  if (!doc) return false;
  // Cleared only after the metadata document is found. If that is missing, `te` keeps its old
  // content; later failures leave it partly filled.
  te->Clear();
  if (auto v = Long(Field(doc, Names().ftopicuniq()))) te->set_topicuniq(*v);
  if (auto v = Long(Field(doc, Names().ftopicupdateseq()))) te->set_updateseq(*v);
  if (auto v = Boolean(Field(doc, Names().ftopicisdeleted()))) te->set_isdeleted(*v);

  // A missing list, or a field that is no array, counts as a topic without partitions and isn't a
  // failure.
  const Values feeds = Elements(Field(doc, Names().ftopicfeedids())).value_or(Values());
  GTRACE(StreamsClient, DEBUG, "Get meta feedlistsze %d", feeds.size());
  for (const DocValue* feed : feeds) {
    // An element that is no integer becomes -1 and goes through the same check as any other
    // number.
    const int64_t id = IntegerOf(feed).value_or(-1);
    if (!QuibraKeyFormat::IsFeedId(id)) return false;
    te->add_feedids(id);
    // Keeps the two lists parallel, one entry for each partition. Two partitions with a filler of
    // 0 give {0, 0}.
    te->add_perfeedmaxseqnum(maxSeqFiller);
  }

  const DocValue* const tagValue = Field(doc, Names().ftopictag());
  if (!tagValue) return true;
  Document* const tag = Nested(tagValue);
  if (!tag) return false;
  const DocValue* const upstream = Field(tag, Names().ftopictagupstreamdesc());
  if (!upstream) return true;
  if (!Nested(upstream)) return false;
  ReadUpstream(Nested(upstream), te);
  return ReadFamilies(tag, te);
}

bool MergeColumnFamily(const ColumnFamily* cfListA, int asize,
                       const QuibraTopicMetaEntryTag& mtTagB, QuibraTopicMetaEntryTag* newTag) {
  // `newTag` must not be the same object as `mtTagB`, nor own the families in `cfListA`, or they
  // would be lost here before they are read.
  newTag->Clear();
  const auto take = [newTag](const ColumnFamily& family, const char* from) {
    GTRACE(StreamsClient, DEBUG, "add cf name(%s) jpath(%s) id(%s) from %s", family.name(),
           family.jsonpath(), std::to_string(family.id()), from);
    // Returns the copy inside `newTag`, so a caller can adjust it without touching the source.
    return &(*newTag->add_srccolumnfamilymap() = family);
  };
  const auto& stored = mtTagB.srccolumnfamilymap();
  auto old = stored.begin();
  bool differs = false;
  // Stored ids 1, 3, 5 and given ids 2, 3 run like this: 1 comes from the tag, 2 from the list, 3
  // from both, and 5 in the loop at the end. The result is 1, 2, 3, 5, and the answer is true
  // because of 2. Lists out of order break this: given 3, 2 with a stored 2, id 2 would be added
  // twice.
  for (const ColumnFamily& given : std::span(cfListA, asize)) {
    while (old != stored.end() && old->id() < given.id()) take(*old++, "tag");
    // `old` stays where it is, since its greater id may match the next given family.
    if (old == stored.end() || old->id() != given.id()) {
      take(given, "list");
      differs = true;
      continue;
    }
    ColumnFamily* const both = take(given, "list and tag");
    if (old->has_jsonpath()) both->set_jsonpath(given.jsonpath());
    if (old->name() != given.name()) {
      GTRACE(StreamsClient, DEBUG, "cf change name from %s to %s", old->name(), given.name());
      differs = true;
    }
    // Steps past the matched family, which would otherwise be added again from the tag.
    ++old;
  }
  while (old != stored.end()) take(*old++, "tag");
  // Stored families that the list lacks are kept, and don't count as a difference.
  return differs;
}

FilterMsg BuildRowFilter(const FilterComparatorProto& comparison) {
  RowFilterProto row;
  *row.mutable_filtercomparator() = comparison;
  return Wrap(RowFilterId, row);
}

// The parts are complete filters with their own ids, so a list can itself be part of another list.
FilterMsg BuildFilterList(FilterListProto::OperatorProto op, const FilterMsg& first,
                          const FilterMsg& second) {
  FilterListProto list;
  list.set_operator_(op);
  *list.add_filters() = first;
  *list.add_filters() = second;
  return Wrap(FilterListId, list);
}

void BuildFilterForDocExistence(FilterMsg* filter, bool ifExists) {
  FilterComparatorProto comparison;
  // Existence is expressed as a comparison with null: a row that exists is NOT_EQUAL to it, an
  // absent one is EQUAL.
  comparison.set_compareop(ifExists ? NOT_EQUAL : EQUAL);
  comparison.mutable_comparator()->set_name(NullComparator);
  comparison.mutable_comparator()->set_serializedcomparator("");
  comparison.set_comparatormode(CMP_VALUE);
  *filter = BuildRowFilter(comparison);
}

void BuildFilterForLongValueMatch(FilterMsg* filter, CompareOpProto op, uint32_t familyId,
                                  std::string_view fieldName, int64_t lvalue) {
  // Needed only until the document is serialized; the bytes then belong to `value`, so nothing in
  // the filter points into this arena.
  Arena arena;
  Document* const doc = Document::Alloc(&arena, /*isRoot=*/true, /*isArray=*/false);
  // The number is serialized inside a document, which needs some field name. The field to compare
  // is named by the condition's field path instead.
  doc->set(StringRef("X"), lvalue);
  BinaryComparatorProto value;
  ByteWriter writer(RowPrinter, value.mutable_comparable());
  doc->RowColSerialize(&writer, /*storeFullTs=*/false);

  ConditionFilterProto condition;
  condition.set_familyid(familyId);
  condition.set_fieldpath(std::string(fieldName));
  // Points into `condition`, so it has to be filled before Wrap serializes the condition. With
  // EQUAL and 7, the condition asks for a field equal to 7.
  FilterComparatorProto* const comparison = condition.mutable_filtercomparator();
  comparison->set_compareop(op);
  comparison->mutable_comparator()->set_name(ValueComparator);
  comparison->mutable_comparator()->set_serializedcomparator(value.SerializeAsString());
  *filter = Wrap(ConditionFilterId, condition);
}

// The result is complete before it is assigned, so `dfilter` may be one of the two sources. This
// allows unions to be chained: join b into a, then c into a.
void BuildFilterUnion(FilterMsg* dfilter, const FilterMsg& sfilter1, const FilterMsg& sfilter2) {
  *dfilter = BuildFilterList(FilterListProto::MUST_PASS_ONE, sfilter1, sfilter2);
}

}  // namespace vorl::fs
