/*
 * Reads Java gets and scans into native requests, and stores the rows that come back in Java
 * result objects. Gets and scans share VorlJniRowConstraint, which compares the counts that Java
 * gives with the arrays they describe before it relies on them. Scanned rows, compressed rows and
 * the rows of gets all end in FillResult(), which makes one byte array and notes where each family
 * starts in it. VorlJniGet::Read() must run before setResult() and SetArenaHandle(), for they use
 * the environment, array and index that it keeps.
 */
#include "fs/client/fileclient/cc/jni/read_adapters.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <vector>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/rowfmt/documents/field_path.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniReadAdapters;

// Java's value for "no lower bound". It isn't the smallest number, which is a bound like any other.
constexpr int64_t NoMinStamp = -INT64_MAX;

// Answers false so that a check can log and fail in one expression.
bool Refuse(const char* why) {
  GTRACE(JniCommon, ERROR, "Invalid read request: %s", why);
  return false;
}

// Sorts field paths as the servers need them for their search, and drops paths that lie inside
// others.
void SortAndPrune(google::protobuf::RepeatedPtrField<std::string>* paths) {
  const auto isValid = [](const std::string& path) {
    return JsonFieldNameParser::IsValid(path.data(), path.size());
  };
  // One invalid path leaves the whole list as it was, neither sorted nor pruned.
  if (!std::all_of(paths->begin(), paths->end(), isValid)) return;
  std::sort(paths->begin(), paths->end(), [](const std::string& a, const std::string& b) {
    return CompareJsonColumns(a.data(), a.size(), b.data(), b.size());
  });
  // The first `kept` elements are the result so far. After the sort it is enough to compare each
  // path with the last of them. Of a, a.b and c, the second lies inside a and is passed over, c is
  // swapped to place 1, and the remaining element is cut off.
  int kept = 0;
  for (int i = 0; i < paths->size(); ++i) {
    bool isInside = false;
    if (kept > 0) {
      const std::string &path = paths->Get(i), &last = paths->Get(kept - 1);
      int32_t order;
      JsonFieldNameComparator::CanIncludeField(path.data(), path.size(), last.data(), last.size(),
                                               &isInside, &order);
    }
    if (!isInside) paths->SwapElements(kept++, i);
  }
  paths->DeleteSubrange(kept, paths->size() - kept);
}

struct ResultRow {
  const char* bytes;
  std::optional<uint32_t> keyLength = std::nullopt;  // a get's row comes without its key
  int numFamilies = 0;
  bool isDelete = false;
};

// Stores a row in a Java VorlResult. `familyAt(i)` answers the ID and length of family i. Answers
// 0, EINVAL if `result` is null, or ENOMEM.
template <class FamilyAt>
int FillResult(JNIEnv* env, const ResultFieldsInfo& ids, jobject result, const ResultRow& row,
               FamilyAt familyAt) {
  if (!result) return EINVAL;
  // IDs and offsets share one block, with the offsets from `cfIds + count` on. Up to 16 families
  // need no heap.
  constexpr int UsualFamilies = 16;
  jint usual[2 * UsualFamilies];
  const int count = row.isDelete ? 0 : row.numFamilies;
  std::vector<jint> unusual(count > UsualFamilies ? 2 * size_t(count) : 0);
  jint* const cfIds = unusual.empty() ? usual : unusual.data();
  jint* const offsets = cfIds + count;
  // Offsets count from the start of the byte array, where the key, if there is one, comes before
  // the first family. A key of 4 bytes and families of 10 and 6 give the offsets 4 and 14 and a
  // total of 20.
  int64_t total = row.keyLength.value_or(0);
  for (int i = 0; i < count; ++i) {
    const std::pair<int32_t, uint32_t> family = familyAt(i);
    cfIds[i] = family.first;
    offsets[i] = total;
    total += family.second;
  }

  // Each array is made only if the one before it was, because JNI allows hardly any calls while an
  // exception is pending. So for a row that isn't a delete, `offsetArray` alone proves that all
  // three exist. A total beyond INT32_MAX ends as ENOMEM too. Up to here no field of the Java
  // object has been changed.
  const jbyteArray bytes = total <= INT32_MAX ? env->NewByteArray(total) : nullptr;
  const jintArray idArray = bytes && !row.isDelete ? env->NewIntArray(count) : nullptr;
  const jintArray offsetArray = idArray ? env->NewIntArray(count) : nullptr;
  if (row.isDelete ? !bytes : !offsetArray) return ClearJavaException(env), ENOMEM;
  if (total > 0) {
    env->SetByteArrayRegion(bytes, 0, total, reinterpret_cast<const jbyte*>(row.bytes));
  }
  if (row.isDelete) {
    env->SetBooleanField(result, ids.FID_RESULTisRowDel, true);
  } else {
    env->SetIntArrayRegion(idArray, 0, count, cfIds);
    env->SetIntArrayRegion(offsetArray, 0, count, offsets);
    env->SetObjectField(result, ids.FID_RESULTcfIds, idArray);
    env->SetObjectField(result, ids.FID_RESULTfamilyOffsets, offsetArray);
  }
  env->SetObjectField(result, ids.FID_RESULTbufBytes, bytes);
  env->SetIntField(result, ids.FID_RESULTbufSize, total);
  if (row.keyLength) env->SetIntField(result, ids.FID_RESULTkeyLength, *row.keyLength);
  return 0;
}

template <class Families>
auto FamilyIn(const Families& families) {
  // Holds only a reference, so `families` must outlive the function answered here.
  return [&families](int i) {
    return std::pair<int32_t, uint32_t>(families[i].id(), families[i].length());
  };
}

// How many local references FillResult() leaves behind. Its callers make a frame for them.
constexpr int ResultReferences = 8;

}  // namespace

bool VorlJniRowConstraint::Read(JNIEnv* env, jobject object, jfieldID field,
                                const TableState& table) {
  return Read(env, JavaLocal<>(env, env->GetObjectField(object, field)), table);
}

bool VorlJniRowConstraint::Read(JNIEnv* env, jobject constraint, const TableState& table) {
  if (!constraint) return Refuse("no row constraint");
  const auto* ids = RCFieldsInfo::GetInfo(env);
  if (!ids) return false;
  if (setMaxVersions) msg_.set_maxversions(env->GetIntField(constraint, ids->FID_RCmaxVersions));
  const jlong minStamp = env->GetLongField(constraint, ids->FID_RCminStamp);
  const jlong maxStamp = env->GetLongField(constraint, ids->FID_RCmaxStamp);
  // A bound that limits nothing is left unset in the message.
  if (minStamp != NoMinStamp) msg_.set_mintimestamp(minStamp);
  if (maxStamp != INT64_MAX) msg_.set_maxtimestamp(maxStamp);
  if (env->GetBooleanField(constraint, ids->FID_RCgetDeletes)) msg_.set_getdeletes(true);

  const LocalFrame frame(env, 8);
  if (!frame) return ClearJavaException(env), false;
  if (table.json() && !ReadDocumentFlags(env, constraint, *ids, table.quibra())) return false;
  return ReadColumns(env, constraint, *ids, table.json());
}

bool VorlJniRowConstraint::ReadDocumentFlags(JNIEnv* env, jobject constraint,
                                             const RCFieldsInfo& ids, bool isQuibra) {
  msg_.set_idonlyprojection(env->GetBooleanField(constraint, ids.FID_RCidOnlyProjection));
  msg_.set_readallcfs(!isQuibra && env->GetBooleanField(constraint, ids.FID_RCreadAllCfs));
  msg_.set_readallcomponents(env->GetBooleanField(constraint, ids.FID_RCreadAllComponents));
  const jint count = env->GetIntField(constraint, ids.FID_RCnumComponentsOrdinalProjected);
  std::vector<jint> ordinals;
  if (!ReadLeadingInts(env, constraint, ids.FID_RCcomponentsOrdinalProjected, std::max(count, 0),
                       &ordinals)) {
    return Refuse("fewer projected components than their count");
  }
  msg_.mutable_indexordinalsprojected()->Add(ordinals.begin(), ordinals.end());
  return true;
}

bool VorlJniRowConstraint::ReadColumns(JNIEnv* env, jobject constraint, const RCFieldsInfo& ids,
                                       bool isJson) {
  const jint numFamilies = env->GetIntField(constraint, ids.FID_RCnumFamilies);
  const jint numColumns = env->GetIntField(constraint, ids.FID_RCnumColumns);
  if (numFamilies == 0) return numColumns == 0 || Refuse("columns without families");
  std::vector<jint> families, counts;
  if (!ReadLeadingInts(env, constraint, ids.FID_RCfamilies, numFamilies, &families) ||
      !ReadLeadingInts(env, constraint, ids.FID_RCcolumnsPerFamily, numFamilies, &counts)) {
    return Refuse("numFamilies doesn't fit its arrays");
  }
  const auto columns =
      static_cast<jobjectArray>(env->GetObjectField(constraint, ids.FID_RCcolumns));
  const jsize length = LengthOf(env, columns);
  // A `numColumns` of 0 passes with any length, for the loop below goes by the array's own length.
  if (numColumns != 0 && numColumns != length) return Refuse("numColumns doesn't fit columns");

  jsize position = 0;
  for (jint i = 0; i < numFamilies; ++i) {
    // Written as a subtraction because position + counts[i] could overflow. If 3 of 5 columns are
    // used up, a count of 3 is refused, as only 2 are left.
    if (counts[i] < 0 || counts[i] > length - position) {
      return Refuse("columnsPerFamily doesn't fit columns");
    }
    Qualifier* const family = msg_.add_qualifiers();
    family->set_family(families[i]);
    for (jint j = 0; j < counts[i]; ++j) {
      // Each name's reference ends with its turn of the loop, since the frame made in Read() is
      // only meant for 8.
      const JavaLocal<jbyteArray> name(env, env->GetObjectArrayElement(columns, position++));
      if (!name) return Refuse("a column without a name");
      family->add_qualifiers(CopyJavaBytes(env, name));
    }
    // Only the names of JSON tables are treated as field paths. After this, numColumns() may count
    // fewer columns than Java gave.
    if (isJson) SortAndPrune(family->mutable_qualifiers());
  }
  return true;
}

int64_t VorlJniRowConstraint::numColumns() const {
  int64_t count = 0;
  for (const Qualifier& family : msg_.qualifiers()) count += family.qualifiers_size();
  return count;
}

int VorlJniResult::parseScannedRow(ScannedRow& row, ParsedRow&, bool) {
  const LocalFrame frame(jniEnv_, ResultReferences);
  if (!frame) return ClearJavaException(jniEnv_), ENOMEM;
  // `next_` moves on even if the row can't be stored, but not if the frame fails. Rows therefore
  // go to the results in the order of the calls, and extractResult() uses the same counter.
  return FillResult(jniEnv_, ids_, jniEnv_->GetObjectArrayElement(results_, next_++),
                    {row.data, row.keyLength, row.families}, [&row](int i) {
                      return std::pair<int32_t, uint32_t>(row.fIds[i], row.fLengths[i]);
                    });
}

int VorlJniResult::extractResult(const char* startRow, const CompressedRow* row) {
  const LocalFrame frame(jniEnv_, ResultReferences);
  if (!frame) return ClearJavaException(jniEnv_), -1;
  // `startRow` must point to the key, with the families' bytes right behind it. Errors all become
  // -1 here, while parseScannedRow() tells EINVAL from ENOMEM.
  const int err =
      FillResult(jniEnv_, ids_, jniEnv_->GetObjectArrayElement(results_, next_++),
                 {startRow, row->compressedkeylength(), row->families_size(), row->isdelete()},
                 FamilyIn(row->families()));
  return err ? -1 : 0;
}

bool VorlJniGet::Read(JNIEnv* env, jobjectArray gets, jsize index, jobject get,
                      const TableState& table) {
  jniEnv_ = env;
  // Keeps the array and an index, not a reference to the get itself, so a large batch doesn't need
  // a local reference for each get. The array must stay valid until the last setResult() or
  // SetArenaHandle().
  gets_ = gets;
  index_ = index;
  const auto* ids = GetFieldsInfo::GetInfo(env, get);
  if (!ids || !(resultIds_ = ResultFieldsInfo::GetInfo(env))) return false;
  // Tested now so that a get without a result object is refused before its row arrives. The
  // reference isn't kept; setResult() fetches the object again.
  if (!JavaLocal<>(env, env->GetObjectField(get, ids->FID_GETresult))) {
    return Refuse("no result object");
  }
  isEncodedResult_ = env->GetBooleanField(get, ids->FID_GETisEncoded);
  key_.Read(env, get, ids->FID_GETkey);
  return jniGetFilterMsg(env, get, ids->FID_GETfilter, &filter_) &&
         constraint_.Read(env, get, ids->FID_GETrowConstraint, table);
}

int VorlJniGet::setResult(const iovec* payload, const GetResponse::Row& row, bool isJson, Arena*) {
  if (isEncodedResult_ && !isJson) {
    GTRACE(JniCommon, ERROR, "Byte buffer cannot be encoded in Java layer for binary tables.");
    return EINVAL;
  }
  const LocalFrame frame(jniEnv_, ResultReferences);
  if (!frame) return ClearJavaException(jniEnv_), ENOMEM;
  const jobject get = jniEnv_->GetObjectArrayElement(gets_, index_);
  const auto* ids = GetFieldsInfo::GetInfo(jniEnv_, get);
  if (!ids) return EINVAL;
  // A row without values leaves `payload` alone. The null is never read, because FillResult()
  // copies nothing when the total is 0.
  const char* const bytes =
      row.values().empty() ? nullptr : static_cast<const char*>(payload->iov_base) + row.offset();
  // No key length is given, so the first family starts at offset 0 and the result's key length
  // field isn't written.
  return FillResult(jniEnv_, *resultIds_, jniEnv_->GetObjectField(get, ids->FID_GETresult),
                    {.bytes = bytes, .numFamilies = row.values_size()}, FamilyIn(row.values()));
}

void VorlJniGet::SetArenaHandle(jlong handle) const {
  const JavaLocal<> get(jniEnv_, jniEnv_->GetObjectArrayElement(gets_, index_));
  if (const auto* ids = GetFieldsInfo::GetInfo(jniEnv_, get)) {
    jniEnv_->SetLongField(get, ids->FID_GETarenaAddr, handle);
  }
}

bool VorlJniScan::Read(JNIEnv* env, jobject scan, const TableState& table) {
  const auto* ids = ScanFieldsInfo::GetInfo(env, scan);
  if (!ids) return false;
  startRow_.Read(env, scan, ids->FID_SCANstartRow);
  stopRow_.Read(env, scan, ids->FID_SCANstopRow);
  shouldFlush_ = env->GetBooleanField(scan, ids->FID_SCANshouldFlush);
  shouldDecompress_ = env->GetBooleanField(scan, ids->FID_SCANshouldDecompress);
  return jniGetFilterMsg(env, scan, ids->FID_SCANfilter, &filter_) &&
         constraint_.Read(env, scan, ids->FID_SCANrowConstraint, table);
}

}  // namespace vorl::fs
