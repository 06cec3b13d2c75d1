// Access control entries: one rule for each type of access, in the attribute "ace".

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include <cstring>
#include <map>

#include "fs/client/fileclient/cc/jni/file_attributes.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniFileAces;

constexpr int AceNameLen = sizeof AceName - 1;

// Answers whether our schema lacks the entry's access type. Such a type is parsed as an unknown
// field, and the entry then reads as AceRead.
bool IsOfForeignType(const FileACE& ace) {
  using google::protobuf::internal::WireFormatLite;
  const std::string& unknown = ace.unknown_fields();
  google::protobuf::io::CodedInputStream in(reinterpret_cast<const uint8_t*>(unknown.data()),
                                            unknown.size());
  while (const uint32_t tag = in.ReadTag()) {
    if (WireFormatLite::GetTagFieldNumber(tag) == FileACE::kAccessTypeFieldNumber) return true;
    if (!WireFormatLite::SkipField(&in, tag)) break;
  }
  return false;
}

// Merges `input` into the file's current entries. For each type, the last entry of `input` counts,
// else the first of `current`. The result is in the order of the types.
FileACEs Merged(const FileACEs& input, const FileACEs& current) {
  std::map<int, const FileACE*> byType;
  for (int i = 0; i < input.aces_size(); ++i) {
    const FileACE& ace = input.aces(i);
    GTRACE(JniCommon, DEBUG, "setace %d: accessType %d ace %s", i, ace.accesstype(), ace.boolexp());
    if (!IsOfForeignType(ace)) byType[ace.accesstype()] = &ace;
  }
  for (const FileACE& ace : current.aces()) {
    if (!IsOfForeignType(ace)) byType.emplace(ace.accesstype(), &ace);
  }
  FileACEs merged;
  for (const auto& [type, ace] : byType) *merged.add_aces() = *ace;
  if (current.has_noinherit()) merged.set_noinherit(current.noinherit());
  if (input.has_noinherit()) merged.set_noinherit(input.noinherit());
  if (input.has_preservemodebits()) merged.set_preservemodebits(input.preservemodebits());
  return merged;
}

// Reads the file's current entries. Another client may change them before we write the merged ones:
// nothing prevents that.
int ReadCurrentAces(AttributeCall* call, FileACEs* current) {
  GetXAttrResponse stored;
  const int err = call->GetXAttrJNI(AceName, &stored, "setace: getxattr");
  call->trailpath();  // clears it: Java gets no trail path from this step
  // The file has no entries yet if the server itself answers ENOENT. The same error without a
  // server's answer only means that no server was found.
  if (err) return call->Outcome(err == ENOENT && stored.status() == ENOENT ? 0 : err);
  if (current->ParseFromString(stored.value())) return 0;
  return call->Refuse("MergeCurrentFileAces failed, Current FileACEs could not be parsed", EIO);
}

// Stores the entries `value`. `hintPath` may be null.
int WriteAces(AttributeCall* call, const std::string& value, const char* hintPath) {
  ClusterClient* const client = call->client();
  PathCall path(client, call->name());
  FidMsg fid, hint;
  const char* lookedUp;
  const auto lookUp = [&] {
    if ((lookedUp = hintPath)) {
      if (const int err = client->LookupFid(hintPath, &hint, /*resolve_last=*/false,
                                            {.trailpath = path.trail()})) {
        return err;
      }
    }
    lookedUp = call->name();
    return path.LookUpAnew(/*resolveLast=*/false, &fid);
  };
  const auto write = [&] {
    return client->SetXAttr(&fid, AceName, AceNameLen, value.data(), value.size(),
                            hintPath ? &hint : nullptr);
  };
  const auto failed = [&](int err) {
    if (err == ENOSYS) {
      GTRACE(JniCommon, ERROR,
             "FileAce feature is not supported. Please enable RADA feature - "
             "\"kefs.feature.fileace.support\"");
    } else {
      GTRACE(JniCommon, DEBUG, "setace: setxattr failed for file %s, %s(%lld)", call->name(),
             STRERROR(err), err);
    }
  };
  return call->Run(&path, {.lookUp = lookUp,
                           .act = write,
                           .lookUpFailed = ON_FAILURE(
                               DEBUG, "setace: File %s, LookupFid rpc error = %lld", lookedUp, err),
                           .actFailed = failed});
}

}  // namespace

VORL_CLIENT(jbyteArray, getace)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jobject errorValue, jobject userInfo) {
  AttributeCall call("getace", env, clntPtr, path, errorValue);
  GetXAttrResponse response;
  if (call.Begin(userInfo) || call.GetXAttrJNI(AceName, &response, "getace: getxattr")) {
    return nullptr;
  }
  return NewJavaBytes(env, response);
}

VORL_CLIENT(jint, setace)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jbyteArray jaces, jboolean isSet,
 jstring hintAcePath, jobject errorValue, jobject userInfo) {
  AttributeCall call("setace", env, clntPtr, path, errorValue);
  if (const int err = call.Begin(userInfo)) return err;
  const JavaString hint(env, hintAcePath);
  if (hintAcePath) {
    if (IsMissing(hint, "setace failed, could not get hintace path")) return -1;
    if (call.RequireNotEmpty(
            hint, "setace failed, invalid hintace path, hintace path name length of 0")) {
      return call.err();
    }
  }
  FileACEs input, current;
  if (!ParseJavaBytes(env, jaces, &input)) {
    return call.Refuse("setace failed, FileACEs could not be parsed.");
  }
  if (!isSet && ReadCurrentAces(&call, &current)) return call.err();

  const FileACEs output = Merged(input, current);
  const std::string value = output.SerializeAsString();
  GTRACE(JniCommon, DEBUG, "setace %s xvalLen %d numAces %d %d", call.name(), value.size(),
         input.aces_size() + current.aces_size(), output.aces_size());
  return WriteAces(&call, value, hint.c_str());
}

VORL_CLIENT(jint, delace)
(JNIEnv* env, jobject, jlong clntPtr, jstring path, jobject errorValue, jobject userInfo) {
  AttributeCall call("delace", env, clntPtr, path, errorValue);
  if (const int err = call.Begin(userInfo)) return err;
  return call.Act({.failure = "delace: removexattr"}, [&](const FidMsg* fid) {
    return call.client()->RemoveXAttr(fid, AceName, AceNameLen);
  });
}

}  // namespace vorl::fs
