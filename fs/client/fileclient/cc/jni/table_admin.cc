// Tables, their attributes and their families.

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/jni/admin_call.h"
#include "fs/client/fileclient/cc/jni/table_fields.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/tableops/api_common.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniTableAdmin;

// Copies the keys out of Java, in the order of the array, so that createtable can point into them
// while the request runs. After a failure the list is incomplete, and createtable doesn't use it
// because the error is set.
std::vector<std::string> ReadSplitKeys(AdminCall* call, jobjectArray jsplitKeys) {
  JNIEnv* const env = call->env();
  std::vector<std::string> keys;
  // The error is tested first, so that no more JNI calls are made once a key has failed.
  for (jsize i = 0; !call->err() && i < LengthOf(env, jsplitKeys); ++i) {
    const JavaLocal<jbyteArray> key(env, env->GetObjectArrayElement(jsplitKeys, i));
    // A Java array may hold null elements. Such a key is an error and isn't skipped, since the
    // table would otherwise get fewer splits than were asked for.
    call->Need(key, "CreateTable failed, could not get split key");
    keys.push_back(CopyJavaBytes(env, key));
  }
  return keys;
}

// Answers "host:port" of the container's master, or null if it isn't known.
jstring MasterOf(const AdminCall& call, uint32_t cid) {
  const char* host = nullptr;
  uint16_t port = 0;
  call.client()->cidCache_.GetHostsPortsForCid(cid, nullptr, nullptr, &host, &port);
  // The cache may leave the host null or empty, and both mean that it isn't known. The table
  // exists by this time, so this is logged but doesn't make the call fail.
  if (!host || !*host) {
    GTRACE(JniCommon, ERROR, "CreateTable, Could not get server info for cid ");
    return nullptr;
  }
  // The parentheses make a string of the colon and the port first; `host + ':'` would be pointer
  // arithmetic. For "node1" and 5000 the text is "node1:5000".
  const jstring text = NewJavaString(call.env(), host + (':' + std::to_string(port)));
  // If Java couldn't make the string, its exception would be thrown when the native returns.
  // Cleared, it leaves just a null result, like an unknown master.
  ClearJavaException(call.env());
  return text;
}

// What creating and modifying a family differ in: the operation and the texts for the log. The
// type of `change` is taken from the create function, so the modify function must have the same
// signature.
struct FamilyChange {
  decltype(&apiCommonCreateColumnFamily) change;
  AdminCall::Complaint noPath, noName, noFamily, badFamily;
};

// Checks and parses the arguments, then runs `native.change` on the open table. The callers pass a
// temporary FamilyChange, which lives until this returns, so the lambda may refer to it.
void ChangeFamily(const FamilyChange& native, JNIEnv* env, jlong clntPtr, jstring jtpath,
                  jstring jcfname, jbyteArray jschfamily, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath), name(env, jcfname);
  ColumnFamilyAttr family;
  call.Need(path, native.noPath);
  call.Need(name, native.noName);
  // Tested apart from Parse() so that the log tells a missing family from a malformed one.
  call.Need(jschfamily, native.noFamily);
  call.Parse(jschfamily, &family, native.badFamily);
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return native.change(call.client(), fid, name.c_str(), &family);
  });
}

}  // namespace

VORL_CLIENT(jlong, opentable)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jpath);
  call.Need(path, "OpenTable failed, could not get path name ");
  if (call.err()) return 0;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI OpenTable -- %s", path.c_str());
  // The table is opened only once the user is bound, so that the open is done for that user. After
  // a failure the handle is 0.
  Inode* const table = call.Bind(userInfo) ? nullptr : call.Open(path);
  GTRACE(JniCommon, DEBUG, "-- Exit JNI OpenTable -- %s, inode %p, err %lld", path.c_str(), table,
         call.err());
  // The pointer itself is Java's handle: it comes back as `filePtr`, and TableCall casts it to an
  // Inode again. So it isn't put in a BorrowedTable, as lookupkv does with its table.
  return reinterpret_cast<jlong>(table);
}

VORL_CLIENT(jlong, opentablewithfid)
(JNIEnv* env, jobject, jlong clntPtr, jstring indexFid, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString fid(env, indexFid);
  call.Need(fid, "OpenTable failed, could not get indexFid ");
  if (call.BindUser(userInfo)) return 0;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI OpenTable -- %s", fid.c_str());
  Inode* const table = call.OpenWithFid(fid);
  // Traced before the error is reset below, so the log still shows why an open failed.
  GTRACE(JniCommon, DEBUG, "-- Exit JNI OpenTable -- %s, inode %p, err %lld", fid.c_str(), table,
         call.err());
  call.Outcome(0);  // Java looks only at the handle here, and not at the error
  return reinterpret_cast<jlong>(table);
}

VORL_CLIENT(jstring, createtable)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jstring juser, jbyteArray jattr,
 jbyteArray jaces, jint mode, jobjectArray jsplitKeys, jboolean needServerInfo, jint auditValue,
 jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jpath), user(env, juser);
  call.Need(path, "CreateTable failed, could not get path name ");
  // The user name is optional. Only a name that was passed but couldn't be converted is an error.
  call.Need(user || !juser, "CreateTable failed, could not get user name ");
  if (call.err()) return nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI CreateTable -- %s", path.c_str());
  const std::vector<std::string> keys = ReadSplitKeys(&call, jsplitKeys);
  call.BindUser(userInfo);
  TableAttr attr;
  TableAces aces;
  call.Parse(jattr, &attr, "CreateTable failed, TableAttr could not be parsed.");
  call.Parse(jaces, &aces, "CreateTable failed, TableAces could not be parsed.");

  FidMsg fid;
  // One test covers all the steps above, from the split keys to the two messages, whose own
  // results aren't looked at.
  if (!call.err()) {
    // These are views into `keys`, so `keys` must stay alive and unchanged until the table is
    // created. Without split keys, a null pointer and a count of 0 are passed.
    const std::vector<StringRef> splitKeys(keys.begin(), keys.end());
    call.Outcome(apiCommonCreateTable(call.client(), path.c_str(), &fid, user.c_str(), mode, &attr,
                                      &aces, keys.empty() ? nullptr : splitKeys.data(), keys.size(),
                                      auditValue));
  }
  // `fid` is filled in by a successful create, so its container may be looked up only then.
  const jstring master = needServerInfo && !call.err() ? MasterOf(call, fid.cid()) : nullptr;
  GTRACE(JniCommon, DEBUG, "-- Exit JNI CreateTable -- %s, err %lld", path.c_str(), call.err());
  // Null can mean a failure, a master that isn't known, or that Java didn't ask for it. Only
  // `errorValue` tells the first from the others.
  return master;
}

VORL_CLIENT(void, createcolumnfamily)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jstring jcfname, jbyteArray jschfamily,
 jobject errorValue, jobject userInfo) {
  ChangeFamily({apiCommonCreateColumnFamily, "CreateColumnFamily failed, could not get path name ",
                "CreateColumnFamily failed, could not get column name ",
                "CreateColumnFamily failed, could not get SchemaFamily",
                "CreateColumnFamily failed, schemaFamily could not be parsed."},
               env, clntPtr, jtpath, jcfname, jschfamily, errorValue, userInfo);
}

VORL_CLIENT(void, modifycolumnfamily)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jstring jcfname, jbyteArray jschfamily,
 jobject errorValue, jobject userInfo) {
  ChangeFamily({apiCommonModifyColumnFamily, "ModifyColumnFamily failed, could not get path name ",
                "ModifyColumnFamily failed, could not get column name ",
                "ModifyColumnFamily failed, could not get SchemaFamily",
                "ModifyColumnFamily failed, schemaFamily could not be parsed."},
               env, clntPtr, jtpath, jcfname, jschfamily, errorValue, userInfo);
}

VORL_CLIENT(void, deletecolumnfamily)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jstring jcfname, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath), name(env, jcfname);
  call.Need(path, "DeleteColumnFamily failed, could not get path name ");
  call.Need(name, "DeleteColumnFamily failed, could not get column name ");
  // No attributes are needed to delete a family, so this doesn't go through ChangeFamily.
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return apiCommonDeleteColumnFamily(call.client(), fid, name.c_str());
  });
}

VORL_CLIENT(jbyteArray, listcolumnfamily)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jboolean wantAces, jboolean useCached,
 jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  call.Need(path, "ListColumnFamily failed, could not get path name ");
  ColumnFamilyScanResponse families;
  std::string schema;
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    // With `wantAces` the families come from a request by the client, and `useCached` has no
    // effect. Otherwise the open table supplies its schema, already serialized.
    if (wantAces) return call.client()->ListColumnFamily(fid, true, false, &families);
    // This branch answers 0 whatever it gets, so an empty schema reaches Java as null without an
    // error.
    schema = table->table().GetFreshSerializedSchemaBytes(useCached);
    return 0;
  });
  if (wantAces) return call.Reply(families);
  return schema.empty() ? nullptr : call.Reply(StringRef(schema));
}

VORL_CLIENT(jbyteArray, gettablebasicattrs)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtablePath, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtablePath);
  // Tests Java's own reference first, so that the log tells a null path from one that couldn't be
  // converted.
  call.Need(jtablePath, "GetTableBasicAttrs failed, table path cannot be null");
  call.Need(path, "GetTableBasicAttrs failed, could not get table path");
  OpenBasicAttrs attrs;
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg*) {
    // Copied out of the table, because the reply is built after OnTable() has returned and must
    // not depend on the table then.
    attrs = table->table().getTableBasicAttrs();
    return 0;
  });
  return call.Reply(attrs);
}

VORL_CLIENT(void, modifytableattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jattr, jbyteArray jaces,
 jboolean genUuid, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  TableAttr attr;
  TableAces aces;
  call.Need(path, "ModifyTableAttr failed, could not get path name ");
  // Both are required, so a caller who wants to change only one still has to pass a message for
  // the other.
  call.Need(jattr && jaces, "ModifyTableAttr failed, could not get AttrNameValue");
  call.Parse(jattr, &attr, "ModifyTableAttr failed, Attr could not be parsed.");
  call.Parse(jaces, &aces, "ModifyTableAttr failed, Aces could not be parsed.");
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    uint64_t version = 0;
    const int err = call.client()->ModifyTableAttr(fid, &attr, &aces, genUuid, &version);
    // Tables that are already open go on with the new schema version. It is passed on only after
    // success, as `version` may otherwise still be 0.
    if (!err) call.client()->RefreshSchemaOnAllTablets(table, version);
    return err;
  });
}

VORL_CLIENT(jbyteArray, gettableattr)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  call.Need(path, "ListTableAttr failed, could not get path name ");
  GetTableSchemaResponse reply;
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    const int err = call.client()->GetTableAttr(fid, /*wantUpstreams=*/false, &reply);
    // Reading the attributes also updates the open table with what the server sent. After a
    // failure this is skipped, or an empty reply could replace good attributes.
    if (!err) table->table().setTableAttr(reply.attr());
    return err;
  });
  return call.Reply(reply);
}

// Takes no user, so it acts for the user to whom the thread is bound.
VORL_CLIENT(jbyteArray, lookupkv)
(JNIEnv* env, jobject, jlong clntPtr, jstring jpath, jbyteArray jkey, jobject errorValue) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jpath);
  KvStoreKey key;
  call.Need(path, "LookupKV failed, could not get path name ");
  call.Need(jkey, "LookupKV failed, could not get key ");
  call.Parse(jkey, &key, "LookupKV failed, KvStoreKey could not be parsed.");
  // Stands in for the BindUser() of the other natives. OnTable() needs a `userInfo`, which this
  // native doesn't get, so the steps are written out here.
  if (call.CheckClient()) return nullptr;
  GTRACE(JniCommon, DEBUG, " --- Enter JNI LookupKV -- %s", path.c_str());
  KvstoreLookupResponse reply;
  // If the open fails, the lookup is skipped and the call goes straight to Reply().
  if (const BorrowedTable table{call.Open(path)}) {
    const FidMsg fid = table->fid().ToMsg();
    call.Outcome(call.client()->LookupKV(&fid, &key, &reply));
  }
  return call.Reply(reply);
}

}  // namespace vorl::fs
