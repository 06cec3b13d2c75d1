#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/quibraserver.pb.h"

// The record of a topic: a document in the family "topicMeta" of the topic's row.
//
//   topicUniq   integer    1 at first, one more for each creation after a deletion
//   updateSeq   integer    one more with each write, which is made on condition of the last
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
// False if it can't be decoded. Each partition gets `maxSeqFiller` in PerFeedMaxSeqNum.
bool JsonRecToTopicMeta(JsonRecord* jrec, int64_t maxSeqFiller, QuibraTopicMetaEntry* te);

// Nothing for null, and for a value that is no integer.
std::optional<int64_t> IntegerOf(const DocValue* value);

// Both lists ascend by id, and so does that of `newTag`. True if it differs from the tag's.
bool MergeColumnFamily(const ColumnFamily* cfListA, int asize,
                       const QuibraTopicMetaEntryTag& mtTagB, QuibraTopicMetaEntryTag* newTag);

// Filters, and conditions of puts.

FilterMsg BuildRowFilter(const FilterComparatorProto& comparison);
FilterMsg BuildFilterList(FilterListProto::OperatorProto op, const FilterMsg& first,
                          const FilterMsg& second);

// It asks for the row, whatever families that has.
void BuildFilterForDocExistence(FilterMsg* filter, bool ifExists);
void BuildFilterForLongValueMatch(FilterMsg* filter, CompareOpProto op, uint32_t familyId,
                                  std::string_view fieldName, int64_t lvalue);
// Either of the two.
void BuildFilterUnion(FilterMsg* dfilter, const FilterMsg& sfilter1, const FilterMsg& sfilter2);

}  // namespace vorl::fs
