// Replicas and upstreams of a table, and the gateways that serve them.

#include <vector>

#include "fs/client/fileclient/cc/jni/admin_call.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::JniReplicaAdmin;

// The signatures have to match the Java class: "[I" is an int array and "I" a single int, so an
// IPPort has room for many addresses but just one port.
struct IPPortFieldsInfo : JavaIds {
  static const IPPortFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<IPPortFieldsInfo>(env, "com/vorl/fs/jni/IPPort",
                                       "IPPortFieldsInfo: Unable to obtain the IPPort class");
  }

  using JavaIds::JavaIds;
  const jmethodID JMID_Ctor =
      Method("<init>", "()V",
             "IPPortFieldsInfo: Unable to obtain constructor of the IPPort class from Java");
  const jfieldID JFID_ips =
      Field("ips", "[I",
            "IPPortFieldsInfo: Unable to obtain hosts field ID of the IPPort class from Java");
  const jfieldID JFID_port =
      Field("port", "I",
            "IPPortFieldsInfo: Unable to obtain port field ID of the IPPort class from Java");
};

// ListGateways writes the source into an object that Java passes in, so JFID_source serves an out
// parameter and not a returned object.
struct GatewaySourceFieldsInfo : JavaIds {
  static const GatewaySourceFieldsInfo* GetInfo(JNIEnv* env) {
    return IdsOfName<GatewaySourceFieldsInfo>(
        env, "com/vorl/fs/jni/GatewaySource",
        "GatewaySourceFieldsInfo: Unable to obtain the GatewaySourceFieldsInfo class");
  }

  using JavaIds::JavaIds;
  const jmethodID JMID_Ctor = Method("<init>", "()V",
                                     "GatewaySourceFieldsInfo: Unable to obtain constructor of the "
                                     "GatewaySourceFieldsInfo class from Java");
  const jfieldID JFID_source = Field("source", "I",
                                     "GatewaySourceFieldsInfo: Unable to obtain source field ID of "
                                     "the GatewaySourceFieldsInfo class from Java");
};

using Gateway = std::vector<uint64_t>;  // address << 32 | port

// Makes one IPPort from one gateway and puts it at `index`. The upper half of each packed value
// becomes an address and the lower 16 bits the port: 0x0A000001000004D2 gives the address
// 0x0A000001 and the port 0x04D2, or 1234. A failure is left in `call`, where the loop in
// ListGateways finds it.
void AddGateway(AdminCall* call, const IPPortFieldsInfo& ids, const Gateway& gateway,
                jobjectArray array, jsize index) {
  JNIEnv* const env = call->env();
  const JavaLocal<> object(env, env->NewObject(ids.type, ids.JMID_Ctor));
  // A failed NewObject leaves a Java exception pending, and few JNI functions may be called in
  // that state. It is cleared here because the null object already tells Need() of the failure.
  ClearJavaException(env);
  call->Need(object, "getGatewayIps failed, could not create IPPort java object");
  std::vector<jint> addresses;
  // Java has no unsigned int, so an address with its top bit set arrives negative: 0xC0A80001
  // becomes -1062731775. The bits stay the same.
  for (const uint64_t packed : gateway) addresses.push_back(packed >> 32);
  const JavaLocal<> ips(env, NewJavaInts(env, addresses));
  call->Need(ips, "getGatewayIps failed, could not create Int array");
  // Both objects have to exist from here on, since JNI doesn't accept a null object in
  // SetObjectField or SetIntField.
  if (call->err()) return;
  env->SetObjectField(object, ids.JFID_ips, ips);
  // The port comes from the first entry alone, and those of the other entries aren't looked at. An
  // empty gateway gets port 0, as there is no gateway[0] to read.
  env->SetIntField(object, ids.JFID_port, gateway.empty() ? 0 : gateway[0] & UINT16_MAX);
  env->SetObjectArrayElement(array, index, object);
}

// Answers an array of IPPort objects. After a failure in mid-array, it holds the gateways up to
// there.
jobjectArray ListGateways(AdminCall* call, const char* file, const char* cluster, bool skipCache,
                          jobject jsource, jobject userInfo) {
  JNIEnv* const env = call->env();
  const auto* ids = IPPortFieldsInfo::GetInfo(env);
  const auto* sourceIds = GatewaySourceFieldsInfo::GetInfo(env);
  call->Need(ids && sourceIds, "getGatewayIps failed, could not find its classes");
  // The code below uses `ids` and `sourceIds` without a check of its own, so it relies on this
  // return for a failed lookup as well as for a failed bind.
  if (call->BindUser(userInfo)) return nullptr;

  std::vector<Gateway> gateways;
  int source = 0;
  call->Outcome(call->client()->GetGatewayIps(cluster, file, skipCache, &gateways, &source));
  // Comes before the error check, so Java gets the source even if the request failed; it is 0 if
  // the client set none. Java may pass a null `jsource` if it doesn't want to know.
  if (jsource) env->SetIntField(jsource, sourceIds->JFID_source, source);
  if (call->err()) return nullptr;
  // The request can succeed and still bring no gateways. Java then gets ENOENT and null, never an
  // array of length 0.
  if (gateways.empty()) {
    GTRACE(JniCommon, INFO, "getGatewayIps: Did not get any gateway IP addresses from server");
    call->Outcome(ENOENT);
    return nullptr;
  }
  const jobjectArray array = env->NewObjectArray(gateways.size(), ids->type, nullptr);
  call->Need(array, "getGatewayIps failed, could not create IPPort array");
  // The error is tested before each element, so a failed NewObjectArray ends the loop before
  // AddGateway could see a null array. Elements that aren't reached keep the null that the array
  // was made with.
  for (size_t i = 0; i < gateways.size() && !call->err(); ++i) {
    AddGateway(call, *ids, gateways[i], array, i);
  }
  return array;
}

}  // namespace

// Answers whether the servers support this kind of replica (direct copy, changelog or index) and
// have it enabled. It does so after a failure, too.
VORL_CLIENT(jint, addtablereplica)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jreplicadesc,
 jbyteArray jautosetupinfo, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  TableReplicaDesc desc;
  TableReplAutoSetupInfo setup;
  call.Need(path, "AddTableReplica failed, could not get path name ");
  call.Need(jreplicadesc, "AddTableReplica failed, could not get TableReplicaDesc");
  call.Parse(jreplicadesc, &desc, "AddTableReplica failed, TableReplicaDesc could not be parsed.");
  // The setup info is optional. If Java passes null, the client gets a null pointer below and not
  // an empty message, so the two cases stay distinct.
  if (jautosetupinfo) {
    call.Parse(jautosetupinfo, &setup,
               "AddTableReplica failed, TableReplAutoSetupInfo could not be parsed.");
  }
  // These start at 0, so a call that fails before the client fills them in answers 0 for each kind
  // of replica.
  int directCopy = 0, changeLog = 0, index = 0;
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    uint64_t version = 0;
    const int err = call.client()->AddTableReplica(fid, desc, jautosetupinfo ? &setup : nullptr,
                                                   &version, &directCopy, &changeLog, &index);
    // The tablets are refreshed to the schema version that the change has just produced. After a
    // failure `version` may still be 0, so nothing is refreshed.
    if (!err) call.client()->RefreshSchemaOnAllTablets(table, version);
    return err;
  });
  // The class names are declared as default values of protobuf fields, so the default instance is
  // enough to read them and no message has to be filled.
  const DBInternalDefaults& names = DBInternalDefaults::default_instance();
  if (desc.replicaclassname() == names.replicaclassnameforchangelog()) return changeLog;
  // Direct copy is the fallback: a class name that is neither the changelog's nor the index's ends
  // here, and so does the empty name of a descriptor that was never parsed.
  return desc.replicaclassname() == names.replicaclassnameforsindex() ? index : directCopy;
}

VORL_CLIENT(void, edittablereplica)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jstring jcname, jstring jrpath,
 jstring jtopicname, jboolean jallowallcfs, jbyteArray jreplicadesc, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath), cluster(env, jcname), replica(env, jrpath),
      topic(env, jtopicname);
  TableReplicaDesc desc;
  call.Need(path, "EditTableReplica failed, could not get path name ");
  call.Need(jreplicadesc, "EditTableReplica failed, could not get TableReplicaDesc");
  // Cluster and path pick the replica to edit and are passed apart from the descriptor, so both
  // are required even if the descriptor is complete.
  call.Need(cluster && replica,
            "EditTableReplica failed, either clustername or replica-path not provided");
  // Java has to pass a topic even if it has none to set; an empty string stands for that.
  call.Need(topic, "EditTableReplica failed, topic name not provided");
  call.Parse(jreplicadesc, &desc, "EditTableReplica failed, TableReplicaDesc could not be parsed.");
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    uint64_t version = 0;
    // An empty topic becomes a null pointer: "" is passed as nullptr, while "orders" is passed as
    // it is.
    const int err = call.client()->EditTableReplica(fid, cluster.c_str(), replica.c_str(),
                                                    *topic.c_str() ? topic.c_str() : nullptr,
                                                    jallowallcfs, desc, &version);
    if (!err) call.client()->RefreshSchemaOnAllTablets(table, version);
    return err;
  });
}

VORL_CLIENT(void, removetablereplica)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jreplicadesc, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  TableReplicaDesc desc;
  call.Need(path, "RemoveTableReplica failed, could not get path name ");
  call.Need(jreplicadesc, "RemoveTableReplica failed, could not get TableReplicaDesc");
  call.Parse(jreplicadesc, &desc,
             "RemoveTableReplica failed: TableReplicaDesc could not be parsed.");
  // RemoveTableReplica() hands back no schema version, so there is none to refresh the tablets to,
  // as add and edit do.
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return call.client()->RemoveTableReplica(fid, desc);
  });
}

VORL_CLIENT(jbyteArray, listtablereplicas)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jboolean wantStats,
 jboolean skipFieldsReadPermCheck, jboolean refreshNow, jboolean getSindexes, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  call.Need(path, "ListtableReplicas failed, could not get path name ");
  // Declared outside the lambda because the reply is turned into a Java array only after OnTable()
  // has returned.
  TableReplicaListResponse reply;
  call.OnTable(path, userInfo, [&](Inode* table, const FidMsg* fid) {
    // The schema version that the open table knows goes along with the request, which is why this
    // lambda needs the inode and not just the fid.
    return call.client()->ListTableReplicas(fid, wantStats, skipFieldsReadPermCheck, refreshNow,
                                            getSindexes, table->table().schemaVersion(), &reply);
  });
  return call.Reply(reply);
}

VORL_CLIENT(void, addtableupstream)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jupstreamdesc, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  TableUpstreamDesc desc;
  call.Need(path, "AddTableUpstream failed, could not get path name ");
  call.Need(jupstreamdesc, "AddTableUpstream failed, could not get TableUpstreamDesc");
  call.Parse(jupstreamdesc, &desc,
             "AddTableUpstream failed, TableUpstreamDesc could not be parsed.");
  // Only the fid is used of the open table: no schema version comes back, so the inode has no part
  // in this.
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return call.client()->AddTableUpstream(fid, desc, nullptr);
  });
}

VORL_CLIENT(void, removetableupstream)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jbyteArray jupstreamdesc, jobject errorValue,
 jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  TableUpstreamDesc desc;
  call.Need(path, "RemoveTableUpstream failed, could not get path name ");
  call.Need(jupstreamdesc, "RemoveTableUpstream failed, could not get TableUpstreamDesc");
  call.Parse(jupstreamdesc, &desc,
             "RemoveTableUpstream failed: TableUpstreamDesc could not be parsed.");
  // The whole parsed descriptor tells which upstream to remove; there is no separate cluster or
  // path as in edittablereplica.
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return call.client()->RemoveTableUpstream(fid, desc);
  });
}

VORL_CLIENT(jbyteArray, listtableupstreams)
(JNIEnv* env, jobject, jlong clntPtr, jstring jtpath, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString path(env, jtpath);
  call.Need(path, "ListtableUpstreams failed, could not get path name ");
  TableUpstreamListResponse reply;
  call.OnTable(path, userInfo, [&](Inode*, const FidMsg* fid) {
    return call.client()->ListTableUpstreams(fid, &reply);
  });
  // Reached after a failure too, with `reply` as the failed step left it.
  return call.Reply(reply);
}

VORL_CLIENT(jobjectArray, getGatewayIps)
(JNIEnv* env, jclass, jlong clntPtr, jstring jfile, jstring jdstCluster, jboolean skipCache,
 jobject jsource, jobject errorValue, jobject userInfo) {
  AdminCall call(env, clntPtr, errorValue);
  const JavaString file(env, jfile), cluster(env, jdstCluster);
  call.Need(file, "getGatewayIps failed, could not get file path");
  // A null cluster name from Java is allowed. This fails only if Java did pass a name and it
  // couldn't be converted.
  call.Need(cluster || !jdstCluster, "getGatewayIps failed, could not get cluster name");
  // Leaves before the first trace line, which already needs the file's path.
  if (call.err()) return nullptr;
  GTRACE(JniCommon, DEBUG, " -- Enter JNI getGatewayIps -- %s", file.c_str());
  const jobjectArray gateways =
      ListGateways(&call, file.c_str(), cluster.c_str(), skipCache, jsource, userInfo);
  GTRACE(JniCommon, DEBUG, "-- Exit JNI getGatewayIps -- %s, err %lld", file.c_str(), call.err());
  // An array that isn't null doesn't prove success: it may be filled only in part, so Java has to
  // look at `errorValue` as well.
  return gateways;
}

}  // namespace vorl::fs
