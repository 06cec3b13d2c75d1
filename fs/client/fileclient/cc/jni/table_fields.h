/*
 * Looks up the JNI IDs through which native code reaches the fields of Java's table objects, and
 * offers helpers that read such fields. Each struct does its lookups in its member initializers,
 * so constructing one resolves all the IDs of its class. Callers get an instance from GetInfo, by
 * class name for the first four structs and by the object at hand for the others, and must test it
 * for null before use. They then pass single IDs to JNI or to the helpers at the end.
 */
#pragma once

#include <jni.h>

#include <cstdint>
#include <string>

#include "baseutils/src/cc/jni_support.h"
#include "fs/client/fileclient/cc/jni/java_ids.h"

// The fields of the Java classes for tables. Each GetInfo answers null, with a log line,
// for a class that lacks one.
namespace vorl::fs {

class FilterMsg;

// Java's own method signatures name these four classes, so an object that Java passes is always one
// of them. That is why the class is found by its name.

struct KVFieldsInfo : JavaIds {
  static const KVFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<KVFieldsInfo>(env, "com/vorl/fs/jni/VorlKeyValue");
  }

  using JavaIds::JavaIds;
  const jfieldID FID_KVtimestamp = Field("timestamp", "J");
  const jfieldID FID_KVbytebuf = Field("serializedKeyValue", "[B");
  const jfieldID FID_KVcoffset = Field("columnOff", "I");
  const jfieldID FID_KVclength = Field("columnLen", "I");
  const jfieldID FID_KVvoffset = Field("valueOff", "I");
  const jfieldID FID_KVvlength = Field("valueLen", "I");
  const jfieldID FID_KVvalue = Field("value", "[B");
  const jfieldID FID_KVqualifier = Field("qualifier", "[B");
  const jfieldID FID_KVfirstCell = Field("firstCell", "Z");
  const jfieldID FID_KVlastCell = Field("lastCell", "Z");
  const jfieldID FID_KVdeleteColumn = Field("deleteColumn", "Z");
};

struct PutFieldsInfo : JavaIds {
  static const PutFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<PutFieldsInfo>(env, "com/vorl/fs/jni/VorlPut");
  }

  using JavaIds::JavaIds;
  // A class is spelled with slashes between an L and a semicolon, so this signature means
  // VorlKeyValue[].
  const jfieldID FID_PUTkeyvals = Field("keyvals", "[Lcom/vorl/fs/jni/VorlKeyValue;");
  const jfieldID FID_PUTnumCells = Field("numCells", "I");
  const jfieldID FID_PUTnumFamilies = Field("numFamilies", "I");
  const jfieldID FID_PUTkey = Field("key", "[B");
  const jfieldID FID_PUTfamilies = Field("families", "[I");
  const jfieldID FID_PUTcellsPerFamily = Field("cellsPerFamily", "[I");
  const jfieldID FID_PUTrowTotalBytes = Field("rowTotalBytes", "J");
  const jfieldID FID_PUTstatus = Field("status", "I");
  const jfieldID FID_PUTtype = Field("type", "B");
  const jfieldID FID_PUTrowTimeStamp = Field("rowTimeStamp", "J");
  // The type is VorlPut itself, so one put can refer to another.
  const jfieldID FID_PUTnext = Field("next", "Lcom/vorl/fs/jni/VorlPut;");
  const jfieldID FID_PUTtableUuid = Field("tableUuid", "[B");
  const jfieldID FID_PUTisEncoded = Field("isEncoded", "Z");
  const jfieldID FID_PUTencBuffers = Field("encBuffers", "[Ljava/nio/ByteBuffer;");
  const jfieldID FID_PUTencPositions = Field("encPositions", "[I");
  const jfieldID FID_PUTencLimits = Field("encLimits", "[I");
  // The signature stands for a method without parameters that returns void. Methods have IDs of
  // their own kind, which field accessors do not take.
  const jmethodID JMID_done = Method("done", "()V");
};

struct RCFieldsInfo : JavaIds {
  static const RCFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<RCFieldsInfo>(env, "com/vorl/fs/jni/VorlRowConstraint");
  }

  using JavaIds::JavaIds;
  const jfieldID FID_RCfamilies = Field("families", "[I");
  const jfieldID FID_RCcolumnsPerFamily = Field("columnsPerFamily", "[I");
  // This is byte[][]. Each element is an array object of its own, and fetching it makes another
  // local reference.
  const jfieldID FID_RCcolumns = Field("columns", "[[B");
  const jfieldID FID_RCnumFamilies = Field("numFamilies", "I");
  const jfieldID FID_RCnumColumns = Field("numColumns", "I");
  const jfieldID FID_RCmaxVersions = Field("maxVersions", "I");
  const jfieldID FID_RCminStamp = Field("minStamp", "J");
  const jfieldID FID_RCmaxStamp = Field("maxStamp", "J");
  const jfieldID FID_RCgetDeletes = Field("getDeletes", "Z");
  const jfieldID FID_RCidOnlyProjection = Field("idOnlyProjection", "Z");
  const jfieldID FID_RCreadAllCfs = Field("readAllCfs", "Z");
  const jfieldID FID_RCcomponentsOrdinalProjected = Field("componentsOrdinalProjected", "[I");
  const jfieldID FID_RCnumComponentsOrdinalProjected = Field("numComponentsOrdinalProjected", "I");
  const jfieldID FID_RCreadAllComponents = Field("readAllComponents", "Z");
};

struct ResultFieldsInfo : JavaIds {
  static const ResultFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<ResultFieldsInfo>(env, "com/vorl/fs/jni/VorlResult");
  }

  using JavaIds::JavaIds;
  const jfieldID FID_RESULTbufBytes = Field("bufBytes", "[B");
  const jfieldID FID_RESULTbufSize = Field("bufSize", "I");
  const jfieldID FID_RESULTkeyLength = Field("keyLength", "I");
  const jfieldID FID_RESULTfamilyOffsets = Field("familyOffsets", "[I");
  const jfieldID FID_RESULTcfIds = Field("cfIds", "[I");
  // The Java field is called isDelete, unlike the constant. Only the string has to match Java.
  const jfieldID FID_RESULTisRowDel = Field("isDelete", "Z");
  // The signature names the declared type of the field. The object in it may be of a subclass, as
  // direct and heap buffers are.
  const jfieldID FID_RESULTbbuf = Field("bbuf", "Ljava/nio/ByteBuffer;");
};

// An object of the other classes may be of any class that has these fields. GetInfo answers null if
// the object is null.

template <class Record>
struct FieldsOfAnyClass : JavaIds {
  // The derived struct names itself as Record, so this one function returns the right type for
  // each of them. The lookup starts from the object, not from a class name.
  static const Record* GetInfo(JNIEnv* env, jobject object) { return IdsOf<Record>(env, object); }
  using JavaIds::JavaIds;
};

struct GetFieldsInfo : FieldsOfAnyClass<GetFieldsInfo> {
  using FieldsOfAnyClass::FieldsOfAnyClass;
  // The object that holds this field may be of any class, but the field must be declared as
  // exactly this type. RCFieldsInfo has the IDs for reading what it refers to.
  const jfieldID FID_GETrowConstraint =
      Field("rowConstraint", "Lcom/vorl/fs/jni/VorlRowConstraint;");
  const jfieldID FID_GETkey = Field("key", "[B");
  // ResultFieldsInfo has the IDs for the object in this field.
  const jfieldID FID_GETresult = Field("result", "Lcom/vorl/fs/jni/VorlResult;");
  const jfieldID FID_GETarenaAddr = Field("arenaAddr", "J");
  const jfieldID FID_GETfilter = Field("filter", "[B");
  // Java calls this field isEncodedResult, whereas the similar constant in PutFieldsInfo looks up
  // isEncoded.
  const jfieldID FID_GETisEncoded = Field("isEncodedResult", "Z");
};

struct ScanFieldsInfo : FieldsOfAnyClass<ScanFieldsInfo> {
  using FieldsOfAnyClass::FieldsOfAnyClass;
  const jfieldID FID_SCANrowConstraint =
      Field("rowConstraint", "Lcom/vorl/fs/jni/VorlRowConstraint;");
  const jfieldID FID_SCANstartRow = Field("startRow", "[B");
  const jfieldID FID_SCANstopRow = Field("stopRow", "[B");
  const jfieldID FID_SCANbatch = Field("batch", "I");
  const jfieldID FID_SCANcaching = Field("caching", "I");
  const jfieldID FID_SCANfilter = Field("filter", "[B");
  const jfieldID FID_SCANshouldFlush = Field("shouldFlush", "Z");
  const jfieldID FID_SCANshouldDecompress = Field("shouldDecompress", "Z");
};

struct IncFieldsInfo : FieldsOfAnyClass<IncFieldsInfo> {
  using FieldsOfAnyClass::FieldsOfAnyClass;
  const jfieldID FID_INCRrowConstraint =
      Field("rowConstraint", "Lcom/vorl/fs/jni/VorlRowConstraint;");
  const jfieldID FID_INCRkey = Field("key", "[B");
  // This is long[], so its elements go through the long array calls. ReadLeadingInts is for int[]
  // only.
  const jfieldID FID_INCRdeltas = Field("deltas", "[J");
  const jfieldID FID_INCRnewValues = Field("newValues", "[J");
  const jfieldID FID_INCRtimestamp = Field("timestamp", "J");
};

struct UpdateAndGetFieldsInfo : FieldsOfAnyClass<UpdateAndGetFieldsInfo> {
  using FieldsOfAnyClass::FieldsOfAnyClass;
  const jfieldID FID_UAGstatus = Field("status", "I");
  const jfieldID FID_UAGnumSuccess = Field("numSuccess", "I");
  const jfieldID FID_UAGnumFailed = Field("numFailed", "I");
  const jfieldID FID_UAGopType = Field("opType", "B");
  const jfieldID FID_UAGconditionSuccess = Field("conditionSuccess", "Z");
};

struct IndexSyncStateTrackerFieldsInfo : FieldsOfAnyClass<IndexSyncStateTrackerFieldsInfo> {
  using FieldsOfAnyClass::FieldsOfAnyClass;
  // The lookups of this struct pass a message of their own as a third argument.
  const jfieldID JFID_estimatedWaitMs =
      Field("estimatedWaitMs", "J",
            "IndexSyncStateTrackerFieldsInfo: Unable to obtain estimatedWaitMs field ID of the "
            "IndexSyncStateTracker class from Java");
  const jfieldID JFID_jniPtr =
      Field("jniPtr", "J",
            "IndexSyncStateTrackerFieldsInfo: Unable to obtain jniPtr field ID of the "
            "IndexSyncStateTracker class from Java");
  const jfieldID JFID_haveIndexesSynced =
      Field("haveIndexesSynced", "Z",
            "IndexSyncStateTrackerFieldsInfo: Unable to obtain haveIndexesSynced field ID of the "
            "IndexSyncStateTracker class from Java");
};

// Functions that read fields and arrays. A null array counts as an empty one.

inline jsize LengthOf(JNIEnv* env, jarray array) {
  // JNI does not allow GetArrayLength on null, hence the test.
  return array ? env->GetArrayLength(array) : 0;
}
// The size comes from the array, so zero bytes inside it are kept and do not end the string.
std::string CopyJavaBytes(JNIEnv* env, jbyteArray bytes);
// Answers an empty string for a null field and for an array of length 0 alike. A caller that must
// tell them apart has to look at the field itself.
std::string jniGetKey(JNIEnv* env, jobject object, jfieldID field);
// Answers false if the field's bytes are no filter.
bool jniGetFilterMsg(JNIEnv* env, jobject object, jfieldID field, FilterMsg* filter);

// Reads the first `count` elements of an array. False if it has fewer. Leaves a local reference to
// the array.
template <class Vector>
bool ReadLeadingInts(JNIEnv* env, jobject object, jfieldID field, jint count, Vector* ints) {
  // A count of 0 succeeds without looking at the field and leaves *ints unchanged, so a vector
  // that held elements keeps them. A negative count fails.
  if (count <= 0) return count == 0;
  const auto array = static_cast<jintArray>(env->GetObjectField(object, field));
  // The count is at least 1 here, so a null array has too few elements.
  if (!array) return false;
  // GetIntArrayRegion throws, and copies nothing, if the array has fewer elements. So for a few
  // elements we needn't ask for the length first, which would cost as much as the copy.
  constexpr jint Few = 16, Unread = INT32_MIN;
  // For larger counts the length is asked first, so that a count far beyond the array's length
  // does not make the vector allocate for nothing.
  if (count > Few && env->GetArrayLength(array) < count) return false;
  ints->assign(count, Unread);
  env->GetIntArrayRegion(array, 0, count, ints->data());
  // The last element shows whether the copy took place. If it changed, no exception is pending and
  // the answer is true. If it is still INT32_MIN, either the call threw or the array really holds
  // that value there, and only the exception tells which. With {7, 8} and a count of 3 nothing is
  // copied, the exception is cleared and the answer is false. With {7, INT32_MIN} and a count of 2
  // there is no exception, so the answer is true.
  return ints->back() != Unread || !ClearJavaException(env);
}

}  // namespace vorl::fs
