#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/quibraserver.pb.h"

// The record of a topic: a document in the family "topicMeta" of the topic's row.
//
//   topicUniq   integer    1 at first, one more for each creation after a deletion
//   updateSeq   integer    one more with each write, which fails if another came first
//   isDeleted   boolean
//   feedIds     integers   its partitions
//   tag         document   for a change log:
//     columnFamilyIds, columnFamilyNames, columnFamilyJsonPaths     arrays of one length
//     upstreamDesc   clusterName, tablePath, tableUuid, isPaused, idx,
//                    replicaIdxInUpstream, multiversion (an integer)
namespace vorl::fs {

class Arena;
class DocValue;
class JsonRecord;

// The names of families and fields.
inline const QuibraInternalDefaults& quibraInternalDefaults() {
  return QuibraInternalDefaults::default_instance();
}

// The record lies in the arena, and points into `topicKey` and `te`.
JsonRecord* TopicMetaEntryToJsonRec(std::string_view topicKey, const QuibraTopicMetaEntry& te,
                                    Arena* arena);
// Answers false if the record can't be decoded. Each partition gets `maxSeqFiller` in
// PerFeedMaxSeqNum.
bool JsonRecToTopicMeta(JsonRecord* jrec, int64_t maxSeqFiller, QuibraTopicMetaEntry* te);

// Answers nothing if `value` is null or no integer.
std::optional<int64_t> IntegerOf(const DocValue* value);

// Merges the column families of `cfListA` and of the tag `mtTagB` into `newTag`. Both lists have to
// ascend by id, and so does the merged one. Answers true if `newTag` has a family that the old tag
// lacks, or another name for one.
bool MergeColumnFamily(const ColumnFamily* cfListA, int asize,
                       const QuibraTopicMetaEntryTag& mtTagB, QuibraTopicMetaEntryTag* newTag);

// Filters, and conditions of puts.

FilterMsg BuildRowFilter(const FilterComparatorProto& comparison);
FilterMsg BuildFilterList(FilterListProto::OperatorProto op, const FilterMsg& first,
                          const FilterMsg& second);

// Makes the condition that the row exists, or with `ifExists` false, that it doesn't. The row may
// have any families.
void BuildFilterForDocExistence(FilterMsg* filter, bool ifExists);
void BuildFilterForLongValueMatch(FilterMsg* filter, CompareOpProto op, uint32_t familyId,
                                  std::string_view fieldName, int64_t lvalue);
// A row passes if it passes at least one of the two filters.
void BuildFilterUnion(FilterMsg* dfilter, const FilterMsg& sfilter1, const FilterMsg& sfilter2);

}  // namespace vorl::fs
