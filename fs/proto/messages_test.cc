// The wire form of the messages, as bytes and defaults that peers and stored
// files rely on.
//
// The rows are held against the schema files as protoc compiled them, so a new
// row is one line of text: a type within vorl.fs, its fields in protobuf's text
// format, its bytes in hex. Each table has a section for each schema file.
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <memory>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>

namespace vorl::fs {
namespace {

using google::protobuf::DescriptorPool;
using google::protobuf::EnumDescriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::TextFormat;

// Makes messages at run time from the schema's descriptors, so that a row can name its type as a
// string. SetUpTestSuite fills pool_ once before the first test; New looks a type up there and has
// factory_ make an empty message of it, and FromText fills such a message from a row's text. After
// that the tests just look things up in the pool, so they can run in whatever order.
class Messages : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    google::protobuf::FileDescriptorSet set;
    std::ifstream in(VORL_DESCRIPTORS, std::ios::binary);
    ASSERT_TRUE(set.ParseFromIstream(&in)) << VORL_DESCRIPTORS;
    // BuildFile returns null for a file whose imports are not yet in the pool, so the set has to
    // contain the imports too, each ahead of the files that use it.
    for (const auto& file : set.file()) ASSERT_NE(pool_.BuildFile(file), nullptr) << file.name();
  }

  // A type is given without vorl.fs, as in rada.DbNodeStats for vorl.fs.rada.DbNodeStats. The
  // caller owns the result, while the prototype it is made from stays with factory_, so the
  // message must be gone before factory_ is.
  static std::unique_ptr<Message> New(const std::string& type) {
    const auto* descriptor = pool_.FindMessageTypeByName("vorl.fs." + type);
    // Thrown rather than returned as null, because the callers use the result at once. It ends the
    // test, so the rows after a misspelt type are not checked.
    if (descriptor == nullptr) throw std::invalid_argument("no message " + type);
    return std::unique_ptr<Message>(factory_.GetPrototype(descriptor)->New());
  }

  // A text that does not parse is reported with its type, but the message is returned all the
  // same, perhaps filled in part. The caller goes on with it, so one bad row can show up as two
  // failures.
  static std::unique_ptr<Message> FromText(const std::string& type, const std::string& fields) {
    auto message = New(type);
    TextFormat::Parser parser;
    // Without this the parser would refuse a text that leaves out a required field. Here such a
    // text still gives a message, and AreReadFromBytes asks IsInitialized on its own.
    parser.AllowPartialMessage(true);
    EXPECT_TRUE(parser.ParseFromString(fields, message.get())) << type << " from " << fields;
    return message;
  }

  // Must be declared before factory_: the factory's prototypes refer to descriptors in this pool,
  // and static members are destroyed in reverse order, so the pool goes last.
  inline static DescriptorPool pool_;
  // Owns the prototypes that it hands out, which is why the tests don't delete what GetPrototype
  // returns.
  inline static google::protobuf::DynamicMessageFactory factory_;
};

// Turns 08 E8 07 into three bytes. They must be separated by blanks: 08E8 would be read as one
// number and cut to its last byte, E8. An empty text gives an empty string, the form of a message
// with nothing set. Reading stops without an error at the first thing that isn't hex.
std::string FromHex(const std::string& hex) {
  std::istringstream in(hex);
  std::string bytes;
  for (unsigned byte; in >> std::hex >> byte;) bytes.push_back(static_cast<char>(byte));
  return bytes;
}

// The reverse of FromHex, with capital letters and one blank between bytes. The rows of kWritten
// have to be spelt the same way, as the results are compared as text.
std::string ToHex(const std::string& bytes) {
  std::string hex;
  char text[4];
  // As unsigned char, 0xFF is passed to %X as 255; a signed char would be passed as -1 and give
  // FFFFFFFF, which does not fit into text.
  for (unsigned char byte : bytes) {
    snprintf(text, sizeof text, " %02X", byte);
    hex += text;
  }
  // Drops the blank in front of the first byte. For an empty string substr(1) would throw, so a
  // message without bytes is returned as it is.
  return hex.empty() ? hex : hex.substr(1);
}

// One message in two forms. In the first row, 08 05 is field 1 with the value 5: the tag is the
// field number times 8 plus the wire type, here 1 * 8 + 0. Then 10 10 is field 2 with 16, and 18
// 01 is field 3 with 1. Giving a field another number changes its tag, and the row fails.
struct WireCase {
  const char* what;
  const char* type;
  // Empty when no known field is expected to be set, as for an empty reply or one whose single
  // value is unknown.
  const char* fields;
  // In kWritten this is the exact output of the serializer. In kAccepted it is input only, so it
  // may hold forms that the serializer would not choose.
  const char* bytes;
};

// These messages are written as these bytes, and read back from them.
const WireCase kWritten[] = {
    // common.proto
    {"file identifier", "FidMsg", "Cid: 5 Cinum: 16 Uniq: 1", "08 05 10 10 18 01"},
    {"attributes start at field 2", "AttrMsg", "Type: FTDirectory", "10 02"},
    {"name of a linked volume", "AttrMsg", "Volname: 'v'", "8A 01 01 76"},
    {"false where true is the default", "SetattrMsg", "SetServerCtime: false", "48 00"},
    {"high address takes ten bytes", "IPAddress", "Host: -1062731510",
     "08 8A 82 A0 85 FC FF FF FF FF 01"},
    {"ports are not packed", "Server", "ExternalPorts: [7222, 7223]", "80 01 B6 38 80 01 B7 38"},
    {"a default that is set is written", "VorlClusterDefaults", "SnapContainerMax: 2147483600",
     "68 D0 FF FF FF 07"},
    {"access-control entry of a directory", "FileACE", "AccessType: AceReadDir BoolExp: 'abc'",
     "08 14 12 03 61 62 63"},
    {"volume link", "VolLinkAttrMsg", "Type: VolLinkAttrTypeMirror Hidden: true", "18 02 20 01"},

    // security.proto
    {"caller", "CredentialsMsg", "Uid: 1000 Gids: [10, 20] IsPrivilegedProcess: false",
     "08 E8 07 10 0A 10 14 30 00"},
    {"first key type takes two bytes as well", "TicketDescriptor", "KeyType: RadaKey", "08 00"},
    {"ticket", "Ticket",
     "UserCreds { Uid: 5 } UserKey { Key: 'k' } ExpiryTime: 1 CreationTimeSec: 2 "
     "MaxRenewalDurationSec: 3 IsExternal: true CanUserImpersonate: true Ips: 4 ImpersonatedUids: "
     "5 ImpersonatedGids: 6 IsTenant: true",
     "0A 02 08 05 12 03 0A 01 6B 18 01 20 02 28 03 30 01 38 01 40 04 48 05 50 06 58 01"},
    {"entry of a ticket file", "TicketAndKey",
     "EncryptedTicket: 't' UserKey { Key: 'k' } UserCreds { Uid: 5 } ExpiryTime: 1 "
     "CreationTimeSec: 2 MaxRenewalDurationSec: 3 CanUserImpersonate: true Ips: 4 "
     "ImpersonatedUids: 5 ImpersonatedGids: 6 IsTenant: true",
     "0A 01 74 12 03 0A 01 6B 1A 02 08 05 20 01 28 02 30 03 38 01 40 04 48 05 50 06 58 01"},

    // error.proto
    {"error of an index", "ExtendedError", "Ecode: ErrIndexRowKeyEncoderEncodingIsTooLong",
     "08 9A 08"},

    // rada.proto
    {"nothing set, nothing written", "rada.ContainerLookupRequest", "", ""},
    {"negative status", "rada.ClusterInfoResponse", "Status: -1",
     "08 FF FF FF FF FF FF FF FF FF 01"},
    {"statistics are packed", "rada.DbNodeStats", "Durations: [1, 300]", "0A 03 01 AC 02"},
    {"empty entry of a list", "rada.FileServerContainerReportRequest",
     "Containers {} CompleteList: true", "AA 01 00 C0 01 01"},
    {"container ids are not packed", "rada.FSContainerDel", "ContainerIds: [1, 2]", "08 01 08 02"},
    {"command", "rada.FileServerCommand", "Work: RELINQUISH_ALL_VIRTUAL_IPS", "08 11"},
    {"heartbeat of a client", "rada.FileServerHeartbeatRequest",
     "FileServerId: 7 Creds {} NfsServer: true NfsClientHeartbeat: true",
     "08 07 4A 00 50 01 80 01 01"},
    {"snapshots in a report are numbered from 11", "rada.FileServerContainerReportRequest",
     "SnapshotContainers { SnapshotContainerId: 1 }", "B2 01 02 58 01"},
    {"the one figure that is a double", "rada.ClusterInfoResponse", "ClusterCpuUsed: 0.5",
     "99 01 00 00 00 00 00 00 E0 3F"},

    // nfsmon.proto
    {"commands", "NFSMonRequest",
     "FileServerCmds { Work: TAKEOVER_VIRTUAL_IP } FileServerCmds { Work: TAKEOVER_VIRTUAL_IP }",
     "0A 02 08 0F 0A 02 08 0F"},

    // rpcheader.proto
    {"request header", "RpcHeader",
     "Version: 1 Epoch: 0x01020304 program_proc: 0x09290003 Sequence: 1 Callid: 2 Request: true "
     "Ipaddr: 0x7F000001",
     "08 01 15 04 03 02 01 1D 03 00 29 09 20 01 28 02 30 01 50 81 80 80 F8 07"},

    // rpcadminserver.proto
    {"binding has a fixed width", "RpcConnectionInfo", "Binding: 1 Sock: 3",
     "09 01 00 00 00 00 00 00 00 20 03"},

    // fileserver.proto
    {"offset before count in a read", "ReadFileRequest", "offset: 8192 count: 5 shmindex: [3, 4]",
     "10 80 40 18 05 30 03 30 04"},
    {"count before offset in a write", "WriteFileRequest", "count: 5 offset: 8192",
     "10 05 18 80 40"},
    {"an empty key is a key", "KvStoreKey", "type: VarKey varkey: ''", "08 03 22 00"},

    // dbserver.proto
    {"bloom offset has a fixed width", "SpillMapEntry", "BloomOffset: -1", "65 FF FF FF FF"},
    {"first ordering is not the default", "SIndexInfo",
     "missingAndNullOrdering: MissingAndNullFirst", "40 00"},
    {"replica status", "TableReplicaStatus", "ReplicaIdx: 3 PutsPending: 0 ReplicaType: INDEX",
     "08 03 30 00 50 01"},
    {"default prefix length", "DBInternalDefaults", "DBDeferMapPrefixLen: 2", "F0 07 02"},
    {"time before the epoch", "TimeRange", "MinTS: -1 MaxTS: 0",
     "08 FF FF FF FF FF FF FF FF FF 01 10 00"},
    {"empty qualifier", "Qualifier", "Family: 0 Qualifiers: ''", "08 00 12 00"},
    {"delete of the row 'k'", "CompressedRow",
     "Crc: 0x6B PayloadLength: 1 CompressedKeyLength: 1 IsDelete: true", "08 6B 10 01 18 01 30 01"},
    {"row statuses are packed, sequence numbers are not", "PutResponse",
     "Status: 0 RowStatus: [0, 34] QuibraSeqNum: [5, 6]", "08 00 12 02 00 22 28 05 28 06"},
    {"amounts are packed", "IncrementRequest", "Amount: [-1, 2]",
     "2A 0B FF FF FF FF FF FF FF FF FF 01 02"},
    {"ordinals are not packed", "RowConstraint", "IndexOrdinalsProjected: [1, 2]", "40 01 40 02"},
    {"scan without a filter", "ScanRequest", "Filter {}", "4A 00"},
    {"paused replica", "TableReplicaDesc", "IsPaused: true", "28 01"},
    {"paused upstream", "TableUpstreamDesc", "ClusterName: 'c1' TablePath: '/t' IsPaused: true",
     "0A 02 63 31 12 02 2F 74 20 01"},
    {"container before table", "TableReplicaStatsRequest", "Cid: 7 TableFid {}", "08 07 12 00"},

    // dbfilters.proto
    {"page filter", "PageFilterProto", "PageSize: 10 RowsAccepted: 0", "08 0A 10 00"},
    {"timestamps are packed", "TimestampsFilterProto", "Timestamps: [1, 300]", "0A 03 01 AC 02"},
    {"chance is a float", "RandomRowFilterProto", "Chance: 0.5", "0D 00 00 00 3F"},
    {"range of columns", "ColumnRangeFilterProto",
     "MinColumn: 'a' MinColumnInclusive: true MaxColumn: 'c' MaxColumnInclusive: false",
     "0A 01 61 10 01 1A 01 63 20 00"},
    {"state of a stop row", "InclusiveStopFilterProto", "Done: true", "20 01"},
    {"rows that exist", "RowFilterProto",
     "FilterComparator { CompareOp: NOT_EQUAL ComparatorMode: CMP_VALUE"
     "  Comparator { Name: '8543f5eb' SerializedComparator: '' } }",
     "0A 12 08 03 12 0C 0A 08 38 35 34 33 66 35 65 62 12 00 18 01"},

    // quibraserver.proto
    {"fetch that may not wait", "MessageFetchRequest", "CanWait: false", "28 00"},
    {"feed ids are not packed", "QuibraTopicMetaEntry", "FeedIds: [0, 1, 2]", "20 00 20 01 20 02"},
    {"ports behind two-byte tags", "TopicFeedStatInfo", "ServerPorts: [5660, 5661]",
     "80 01 9C 2C 80 01 9D 2C"},
};

// Other forms that a peer may send for the same fields. They are read, but never written.
const WireCase kAccepted[] = {
    // common.proto
    {"unknown field", "FidMsg", "Cid: 5 Cinum: 16 Uniq: 1", "08 05 10 10 18 01 A0 06 05"},
    {"high address in five bytes", "IPAddress", "Host: -1062731510", "08 8A 82 A0 85 0C"},
    {"unknown subtype", "AttrMsg", "Mode: 1", "18 01 D8 01 0C"},

    // security.proto
    {"packed groups", "CredentialsMsg", "Gids: [10, 20, 30]", "12 02 0A 14 10 1E"},

    // rada.proto
    {"status alone", "rada.ContainerLookupResponse", "Status: 0", "08 00"},
    {"packed and single counts", "rada.DbNodeStats", "PutsCount: [5, 6, 7]", "12 02 05 06 10 07"},
    {"packed container ids", "rada.FSContainerDel", "ContainerIds: [1, 2]", "0A 02 01 02"},
    {"packed policies, one unknown", "rada.SnapshotPolicy",
     "CreatePolicy: [SnapshotCreateHourly, SnapshotCreateMonthly]", "0A 03 01 05 03"},
    {"unknown replication type", "rada.ContainerInfo", "", "68 05"},
    {"unknown cluster action", "rada.ClusterAceEntry", "Expr: 'A'", "08 02 12 01 41"},

    // rpcheader.proto
    {"packed addresses", "RpcHeader",
     "Version: 1 Epoch: 0 program_proc: 0 Sequence: 0 Callid: 0 Request: false Ipaddr: [1, 2]",
     "08 01 15 00 00 00 00 1D 00 00 00 00 20 00 28 00 30 00 52 02 01 02"},

    // fileserver.proto
    {"empty reply", "AdviseFileResponse", "", ""},
    {"unknown end of a walk", "PathWalkPlusResponse", "status: 0", "08 00 10 09"},

    // dbserver.proto
    {"unknown action", "AccessResponse", "Family: 2", "08 07 10 02"},
    {"bloom offset as a varint", "SpillMapEntry", "", "60 05"},
    {"packed field paths", "SIndexInfo.FieldInfo", "FieldPathIdx: [1, 2, 3]", "12 03 01 02 03"},

    // dbfilters.proto
    {"single timestamps", "TimestampsFilterProto", "Timestamps: [1, 300]", "08 01 08 AC 02"},
    {"unknown operator and mode", "FilterComparatorProto", "", "08 07 18 03"},

    // quibraserver.proto
    {"packed and single feed ids", "QuibraTopicMetaEntry", "FeedIds: [0, 1, 2]",
     "22 02 00 01 20 02"},
    {"unknown state of a group", "JoinGroupInfo", "", "08 0E"},
};

struct RefusedCase {
  const char* what;
  const char* type;
  const char* bytes;
};

// A row is refused in one of two ways. Text that claims 5 bytes where 2 follow, as in 0A 05 61 62,
// does not parse at all. The other rows parse, but a required field is missing, in the message
// itself or in one inside it. A value of the wrong wire type or an unknown number of an
// enumeration goes to the unknown fields, so its field counts as missing too.
const RefusedCase kRefused[] = {
    // common.proto
    {"time without its fraction inside attributes", "AttrMsg", "72 02 08 01"},
    {"half a cluster id inside a server's pool", "Server", "42 04 12 02 08 01"},

    // security.proto
    {"access-control entry for nobody", "AccessControlList", "0A 02 10 01"},

    // rada.proto
    {"half a volume id inside a container", "rada.ContainerLookupResponse",
     "08 00 12 05 F2 01 02 08 01"},
    {"command of no kind", "rada.FileServerHeartbeatResponse", "08 00 1A 00"},
    {"command of an unknown kind", "rada.FileServerHeartbeatResponse", "08 00 1A 02 08 63"},
    {"command of no kind for an instance", "rada.FileServerHeartbeatResponse", "A2 02 02 2A 00"},
    {"text longer than the message", "rada.ResolveUserRequest", "0A 05 61 62"},

    // rpcheader.proto
    {"header with an epoch only", "RpcHeader", "15 04 03 02 01"},
    {"neither request nor reply", "RpcHeader", "08 01 15 00 00 00 00 1D 00 00 00 00 20 00 28 00"},

    // fileserver.proto
    {"reply without its status", "PathWalkPlusResponse", ""},
    {"status as a string", "GetattrResponse", "0A 00"},
    {"half a time inside attributes", "CreateResponse", "08 00 1A 04 72 02 08 01"},

    // dbserver.proto
    {"new table without a status", "TableCreateResponse", "12 00"},
    {"segment without a status", "ImportSegmentResponse", "08 00 12 00"},
    {"tablet's reply without a status", "MultiTabletGetResponse", "08 00 12 00"},
};

// A field left out of a message is read as its default, so the default is part of what the bytes
// mean: after a change, files stored before it would be read as saying something else.
struct DefaultCase {
  const char* field;
  // As the text format prints it: the name of an enumeration's value, true or false, a number in
  // decimal, or a string with its quotes. Hence the escaped quotes in the rows for strings.
  const char* value;
};

const DefaultCase kDefaults[] = {
    // common.proto
    {"AttrMsg.Type", "FTRegular"},
    {"SetattrMsg.SetServerCtime", "true"},
    {"SetattrMsg.CanCompress", "true"},
    {"IPAddress.SyncReplica", "true"},
    {"IPAddress.State", "VALID"},
    {"Server.SyncReplica", "true"},
    {"Server.State", "VALID"},
    {"AlarmMsg.AlarmId", "CLUSTER_ALARM_UPGRADE_IN_PROGRESS"},
    {"VorlClusterDefaults.ClusterRootName", "\"vorl.cluster.root\""},
    {"VorlClusterDefaults.SnapContainerMax", "2147483600"},
    {"VorlClusterDefaults.SnapContainerMin", "256000048"},
    {"VorlClusterDefaults.MirrorTimeSkewToleranceSec", "3600"},
    {"VorlClusterDefaults.RadaStoreName", "\"vorl.rada.internal\""},

    // rada.proto
    {"rada.ContainerInfo.Type", "CASCADE"},
    {"rada.ContainerLookupRequest.MaxContainers", "100"},
    {"rada.ContainerLookupRequest.IpType", "INTERNAL_ONLY"},
    {"rada.ContainerOnFileServerFailRequest.Version2", "true"},
    {"rada.ReplicationPolicy.NumReplicas", "3"},
    {"rada.ReplicationPolicy.GuaranteedMinReplicas", "2"},
    {"rada.ReplicationPolicy.SyncReplicas", "true"},
    {"rada.VolumeLookupRequest.NeedsRootCid", "true"},
    {"rada.VolumeContainersMapRequest.NumContainers", "100"},
    {"rada.VolumeProperties.RootDirPerms", "493"},
    {"rada.VolumeProperties.MirrorThrottle", "true"},
    {"rada.VolumeProperties.LimitVolumeSpread", "true"},
    {"rada.VolumeProperties.CoalesceInterval", "60"},
    {"rada.VolumeProperties.Volumetype", "VTRW"},
    {"rada.SnapshotInfo.SnapshotInProgress", "true"},
    {"rada.FileServerHeartbeatRequest.Version2", "true"},
    {"rada.FSMasterForContainer.IfClean", "true"},
    {"rada.FSMasterForContainerInfo.IfClean", "true"},

    // rpcheader.proto
    {"RpcHeader.Version", "1"},

    // fileserver.proto
    {"PathWalkPlusResponse.pstatus", "WalkDone"},
    {"AdviseFileRequest.type", "ADVISE_FILE_WILLNEED"},
    {"SnapVolumeV2Request.matchfeaturelist", "true"},
    {"WriteFileRequest.writetype", "Unstable"},
    {"CreateDanglingWithTimeoutRequest.ftype", "FTRegular"},

    // dbserver.proto
    {"SIndexInfo.missingAndNullOrdering", "MissingAndNullLast"},
    {"SIndexInfo.MappingInfo.CastStringLength", "256"},
    {"PutRequest.PutType", "RecDefault"},
    {"RowConstraint.MaxVersions", "1"},
    {"TabletLookupRequest.LookupAbove", "true"},
    {"TabletCompactRequest.Type", "ForcedCompactionDefault"},
    {"DBInternalDefaults.ReplicaClassNameForSIndex", "\"voduzo.si\""},
    {"DBInternalDefaults.DBDeferMapPrefixLen", "2"},
    {"DBInternalDefaults.SavedKeyForTableIAttr", "\"\""},

    // dbfilters.proto
    {"RegexStringComparatorProto.IsUTF8", "true"},

    // quibraserver.proto
    {"QuibraInfoRequest.cmd", "PARTITION_COUNTERS"},
    {"QuibraInternalDefaults.KeySeqInfinityValue", "9223372036854775807"},
    {"QuibraInternalDefaults.RowKeyTypeBinary", "15"},
    {"QuibraInternalDefaults.KeyFmtSeq", "\"%016llx\""},
    {"QuibraInternalDefaults.MaxMsgsPerRow", "64"},
    {"QuibraInternalDefaults.KeyTopicEnd", "\":\""},
    {"QuibraConfigDefaults.ClientID", "\"client.id\""},
    {"QuibraConfigDefaults.HardMount", "\"fs.vorl.hardmount\""},
};

// Numbers, not names, are what is sent, so a value may be renamed without touching its row here,
// but not renumbered.
struct EnumCase {
  const char* name;
  // In the form that Numbers makes: ascending, with neighbours joined, so that 101 and 102 become
  // 101-102.
  const char* numbers;
};

// For each enumeration that has gaps, all its numbers.
const EnumCase kEnums[] = {
    // common.proto
    {"VorlProgramId", "28 30-33 35-37 667 777 2345-2346 3001 4001"},
    {"FileSubType", "0-10 15"},
    {"FileCompressionType", "0-3 31"},
    {"FSAccessType", "1-3 20-23"},
    {"VolumeActions", "0 4-9 12 16-18"},
    {"FSAuditOperations", "1-34 63"},
    {"ContainerReplType", "1-2 99"},
    {"AlarmId", "2-3 6-7 9 11-21 31-54 56 60-70 101-102 151"},

    // error.proto
    {"ErrorCode", "0 1001-1005 1010-1014 1016 1050-1053"},

    // rada.proto
    {"rada.RADAProg",
     "1-26 28-49 61-62 71-72 74 81 85-96 101-103 111-120 125-126 135-136 140-142 150-151 153-154 "
     "160-165 170 180-183 190-194 200-201 204-205 210-213 220-239 301"},
    {"rada.FileServerCommand.FileServerWork", "1-19 21-27"},
    {"rada.ClusterActions", "0 4-8"},

    // fileserver.proto
    {"FSProg", "1-6 8-49 63-76 78-82 85-88 90-97 100-104 110-112 121-130 141-157 180-181 9999"},
    {"AccessBits", "0-2 4 8 16 32 63"},
    {"XAttrType", "65 82-85 115"},

    // dbserver.proto
    {"DBProg", "1-10 17 20-24 30-33 50-52 60-66 68-72 75-77 85 90-93 100-110 120-122"},
    {"DBAccessType", "0-8 21-28 41-45"},
    {"TestEventRequest.Cmd", "1-5 11-15"},

    // dbfilters.proto
    {"ComparatorModeProto", "0-2 4-5"},

    // quibraserver.proto
    {"QuibraProg", "1-6 101"},
};

TEST_F(Messages, AreWrittenAsTheseBytes) {
  for (const WireCase& c : kWritten) {
    // SerializePartialAsString does not insist on required fields, so a row that lacks one still
    // shows its bytes here and fails in AreReadFromBytes. The order of the fields in the text does
    // not matter, as protobuf writes them by field number.
    EXPECT_EQ(ToHex(FromText(c.type, c.fields)->SerializePartialAsString()), c.bytes) << c.what;
  }
}

TEST_F(Messages, AreReadFromBytes) {
  // The ASSERT inside leaves just this lambda, so a row that does not parse does not keep the rest
  // from being checked.
  auto check = [](const WireCase& c) {
    auto message = New(c.type);
    ASSERT_TRUE(message->ParsePartialFromString(FromHex(c.bytes))) << c.what;
    EXPECT_TRUE(message->IsInitialized()) << c.what;
    // Fields and enumeration numbers that the schema does not know are kept by the parser and
    // would be printed below. In the row of the unknown field, A0 06 05 is field 100 with the
    // value 5, and it has to vanish before the comparison.
    message->DiscardUnknownFields();
    // The text shows which fields are set and not just their values: Status: 0 is printed when it
    // was read and missing when it was not, so a lost field can't pass as a default.
    EXPECT_EQ(message->ShortDebugString(), FromText(c.type, c.fields)->ShortDebugString())
        << c.what;
  };
  // The rows of kWritten are used here as well, so that each is tested in both directions.
  for (const WireCase& c : kWritten) check(c);
  for (const WireCase& c : kAccepted) check(c);
}

TEST_F(Messages, AreRefusedWhenIncomplete) {
  for (const RefusedCase& c : kRefused) {
    auto message = New(c.type);
    // These are the two checks that ParseFromString makes in one. Failing either of them is
    // enough, and IsInitialized is not asked after a failed parse.
    EXPECT_FALSE(message->ParsePartialFromString(FromHex(c.bytes)) && message->IsInitialized())
        << c.what;
  }
}

TEST_F(Messages, ReadDefaultsFromAbsentFields) {
  for (const DefaultCase& c : kDefaults) {
    const FieldDescriptor* field = pool_.FindFieldByName(std::string("vorl.fs.") + c.field);
    // An ASSERT, since the next line uses the descriptor; a misspelt name therefore ends the test.
    ASSERT_NE(field, nullptr) << c.field;
    // The prototype serves as the empty message: nothing is set in it, and it belongs to factory_,
    // so it needs no owner here.
    const Message* empty = factory_.GetPrototype(field->containing_type());
    std::string value;
    // The index -1 is for fields that aren't repeated. For a field that isn't set, reflection
    // reads the default from the schema, and that is what gets printed.
    TextFormat::PrintFieldValueToString(*empty, field, -1, &value);
    EXPECT_EQ(value, c.value) << c.field;
  }
}

// Of the numbers 1, 2 and 99, the first round of the loop moves last from 1 to 2 and adds 1-2; the
// second finds 99 alone and adds it after a blank, which gives 1-2 99.
std::string Numbers(const EnumDescriptor& descriptor) {
  // A set, because the schema need not list its values in ascending order, and two names may share
  // one number, which should be counted once.
  std::set<int> numbers;
  for (int i = 0; i < descriptor.value_count(); ++i) numbers.insert(descriptor.value(i)->number());
  std::string text;
  for (auto first = numbers.begin(); first != numbers.end();) {
    // Becomes the end of the run that begins at first. The loop asks for the end of the set before
    // it looks at the next number, as end() must not be dereferenced.
    auto last = first;
    while (std::next(last) != numbers.end() && *std::next(last) == *last + 1) ++last;
    if (!text.empty()) text += ' ';
    text += std::to_string(*first);
    if (last != first) text += '-' + std::to_string(*last);
    first = std::next(last);
  }
  return text;
}

TEST_F(Messages, EnumerationsHaveTheseNumbers) {
  for (const EnumCase& c : kEnums) {
    const EnumDescriptor* descriptor = pool_.FindEnumTypeByName(std::string("vorl.fs.") + c.name);
    ASSERT_NE(descriptor, nullptr) << c.name;
    // The whole list is compared, so an added number fails the row just as a removed one does.
    EXPECT_EQ(Numbers(*descriptor), c.numbers) << c.name;
  }
}

}  // namespace
}  // namespace vorl::fs
