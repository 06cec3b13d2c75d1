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

class Messages : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    google::protobuf::FileDescriptorSet set;
    std::ifstream in(VORL_DESCRIPTORS, std::ios::binary);
    ASSERT_TRUE(set.ParseFromIstream(&in)) << VORL_DESCRIPTORS;
    for (const auto& file : set.file()) ASSERT_NE(pool_.BuildFile(file), nullptr) << file.name();
  }

  static std::unique_ptr<Message> New(const std::string& type) {
    const auto* descriptor = pool_.FindMessageTypeByName("vorl.fs." + type);
    if (descriptor == nullptr) throw std::invalid_argument("no message " + type);
    return std::unique_ptr<Message>(factory_.GetPrototype(descriptor)->New());
  }

  static std::unique_ptr<Message> FromText(const std::string& type, const std::string& fields) {
    auto message = New(type);
    TextFormat::Parser parser;
    parser.AllowPartialMessage(true);
    EXPECT_TRUE(parser.ParseFromString(fields, message.get())) << type << " from " << fields;
    return message;
  }

  inline static DescriptorPool pool_;
  inline static google::protobuf::DynamicMessageFactory factory_;
};

std::string FromHex(const std::string& hex) {
  std::istringstream in(hex);
  std::string bytes;
  for (unsigned byte; in >> std::hex >> byte;) bytes.push_back(static_cast<char>(byte));
  return bytes;
}

std::string ToHex(const std::string& bytes) {
  std::string hex;
  char text[4];
  for (unsigned char byte : bytes) {
    snprintf(text, sizeof text, " %02X", byte);
    hex += text;
  }
  return hex.empty() ? hex : hex.substr(1);
}

struct WireCase {
  const char* what;
  const char* type;
  const char* fields;
  const char* bytes;
};

// Written as these bytes, and read back from them.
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

    // rada.proto
    {"nothing set, nothing written", "rada.ContainerLookupRequest", "", ""},
    {"negative status", "rada.ClusterInfoResponse", "Status: -1",
     "08 FF FF FF FF FF FF FF FF FF 01"},
    {"statistics are packed", "rada.DbNodeStats", "Durations: [1, 300]", "0A 03 01 AC 02"},
    {"empty entry of a list", "rada.FileServerContainerReportRequest",
     "Containers {} CompleteList: true", "AA 01 00 C0 01 01"},
    {"container ids are not packed", "rada.FSContainerDel", "ContainerIds: [1, 2]", "08 01 08 02"},
    {"command", "rada.FileServerCommand", "Work: RELINQUISH_ALL_VIRTUAL_IPS", "08 11"},

    // nfsmon.proto
    {"commands", "NFSMonRequest",
     "FileServerCmds { Work: TAKEOVER_VIRTUAL_IP } FileServerCmds { Work: TAKEOVER_VIRTUAL_IP }",
     "0A 02 08 0F 0A 02 08 0F"},

    // rpcheader.proto
    {"request header", "RpcHeader",
     "Version: 1 Epoch: 0x01020304 program_proc: 0x09290003 Sequence: 1 Callid: 2 Request: true "
     "Ipaddr: 0x7F000001",
     "08 01 15 04 03 02 01 1D 03 00 29 09 20 01 28 02 30 01 50 81 80 80 F8 07"},

    // dbserver.proto
    {"bloom offset has a fixed width", "SpillMapEntry", "BloomOffset: -1", "65 FF FF FF FF"},
    {"first ordering is not the default", "SIndexInfo",
     "missingAndNullOrdering: MissingAndNullFirst", "40 00"},
    {"replica status", "TableReplicaStatus", "ReplicaIdx: 3 PutsPending: 0 ReplicaType: INDEX",
     "08 03 30 00 50 01"},
    {"default prefix length", "DBInternalDefaults", "DBDeferMapPrefixLen: 2", "F0 07 02"},

    // dbfilters.proto
    {"page filter", "PageFilterProto", "PageSize: 10 RowsAccepted: 0", "08 0A 10 00"},
    {"timestamps are packed", "TimestampsFilterProto", "Timestamps: [1, 300]", "0A 03 01 AC 02"},
    {"chance is a float", "RandomRowFilterProto", "Chance: 0.5", "0D 00 00 00 3F"},

    // quibraserver.proto
    {"fetch that may not wait", "MessageFetchRequest", "CanWait: false", "28 00"},
    {"feed ids are not packed", "QuibraTopicMetaEntry", "FeedIds: [0, 1, 2]", "20 00 20 01 20 02"},
};

// What other writers may send for the same fields.
const WireCase kAccepted[] = {
    // common.proto
    {"unknown field", "FidMsg", "Cid: 5 Cinum: 16 Uniq: 1", "08 05 10 10 18 01 A0 06 05"},
    {"high address in five bytes", "IPAddress", "Host: -1062731510", "08 8A 82 A0 85 0C"},

    // rada.proto
    {"status alone", "rada.ContainerLookupResponse", "Status: 0", "08 00"},
    {"packed and single counts", "rada.DbNodeStats", "PutsCount: [5, 6, 7]", "12 02 05 06 10 07"},
    {"packed container ids", "rada.FSContainerDel", "ContainerIds: [1, 2]", "0A 02 01 02"},
    {"packed policies, one unknown", "rada.SnapshotPolicy",
     "CreatePolicy: [SnapshotCreateHourly, SnapshotCreateMonthly]", "0A 03 01 05 03"},
    {"unknown replication type", "rada.ContainerInfo", "", "68 05"},
    {"unknown cluster action", "rada.ClusterAceEntry", "Expr: 'A'", "08 02 12 01 41"},

    // fileserver.proto
    {"empty reply", "AdviseFileResponse", "", ""},
};

struct RefusedCase {
  const char* what;
  const char* type;
  const char* bytes;
};

const RefusedCase kRefused[] = {
    // rada.proto
    {"half a volume id inside a container", "rada.ContainerLookupResponse",
     "08 00 12 05 F2 01 02 08 01"},

    // rpcheader.proto
    {"header with an epoch only", "RpcHeader", "15 04 03 02 01"},

    // fileserver.proto
    {"reply without its status", "PathWalkPlusResponse", ""},
};

struct DefaultCase {
  const char* field;
  const char* value;
};

const DefaultCase kDefaults[] = {
    // common.proto
    {"AttrMsg.Type", "FTRegular"},
    {"SetattrMsg.SetServerCtime", "true"},
    {"SetattrMsg.CanCompress", "true"},
    {"IPAddress.SyncReplica", "true"},
    {"IPAddress.State", "VALID"},
    {"VorlClusterDefaults.ClusterRootName", "\"vorl.cluster.root\""},
    {"VorlClusterDefaults.SnapContainerMax", "2147483600"},
    {"VorlClusterDefaults.MirrorTimeSkewToleranceSec", "3600"},
    {"VorlClusterDefaults.RadaStoreName", "\"vorl.rada.internal\""},

    // rada.proto
    {"rada.ContainerInfo.Type", "CASCADE"},
    {"rada.ContainerLookupRequest.MaxContainers", "100"},
    {"rada.ContainerLookupRequest.IpType", "INTERNAL_ONLY"},
    {"rada.VolumeProperties.RootDirPerms", "493"},
    {"rada.VolumeProperties.MirrorThrottle", "true"},
    {"rada.VolumeProperties.LimitVolumeSpread", "true"},
    {"rada.VolumeProperties.CoalesceInterval", "60"},
    {"rada.VolumeProperties.Volumetype", "VTRW"},
    {"rada.SnapshotInfo.SnapshotInProgress", "true"},
    {"rada.FileServerHeartbeatRequest.Version2", "true"},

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

struct EnumCase {
  const char* name;
  const char* numbers;
};

// All the numbers of an enumeration that has gaps.
const EnumCase kEnums[] = {
    // rada.proto
    {"rada.RADAProg",
     "1-26 28-49 61-62 71-72 74 81 85-96 101-103 111-120 125-126 135-136 140-142 150-151 153-154 "
     "160-165 170 180-183 190-194 200-201 204-205 210-213 220-239 301"},
};

TEST_F(Messages, AreWrittenAsTheseBytes) {
  for (const WireCase& c : kWritten) {
    EXPECT_EQ(ToHex(FromText(c.type, c.fields)->SerializePartialAsString()), c.bytes) << c.what;
  }
}

TEST_F(Messages, AreReadFromBytes) {
  auto check = [](const WireCase& c) {
    auto message = New(c.type);
    ASSERT_TRUE(message->ParsePartialFromString(FromHex(c.bytes))) << c.what;
    EXPECT_TRUE(message->IsInitialized()) << c.what;
    message->DiscardUnknownFields();
    EXPECT_EQ(message->ShortDebugString(), FromText(c.type, c.fields)->ShortDebugString())
        << c.what;
  };
  for (const WireCase& c : kWritten) check(c);
  for (const WireCase& c : kAccepted) check(c);
}

TEST_F(Messages, AreRefusedWhenIncomplete) {
  for (const RefusedCase& c : kRefused) {
    auto message = New(c.type);
    EXPECT_FALSE(message->ParsePartialFromString(FromHex(c.bytes)) && message->IsInitialized())
        << c.what;
  }
}

TEST_F(Messages, ReadDefaultsFromAbsentFields) {
  for (const DefaultCase& c : kDefaults) {
    const FieldDescriptor* field = pool_.FindFieldByName(std::string("vorl.fs.") + c.field);
    ASSERT_NE(field, nullptr) << c.field;
    const Message* empty = factory_.GetPrototype(field->containing_type());
    std::string value;
    TextFormat::PrintFieldValueToString(*empty, field, -1, &value);
    EXPECT_EQ(value, c.value) << c.field;
  }
}

std::string Numbers(const EnumDescriptor& descriptor) {
  std::set<int> numbers;
  for (int i = 0; i < descriptor.value_count(); ++i) numbers.insert(descriptor.value(i)->number());
  std::string text;
  for (auto first = numbers.begin(); first != numbers.end();) {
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
    EXPECT_EQ(Numbers(*descriptor), c.numbers) << c.name;
  }
}

}  // namespace
}  // namespace vorl::fs
