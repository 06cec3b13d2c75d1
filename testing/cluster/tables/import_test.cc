#include "testing/cluster/files/file_tree.h"
#include "testing/cluster/tables/spill_reader.h"
#include "testing/cluster/tables/table_servers_testing.h"

namespace vorl::fs::standin {
namespace {

using namespace std::literals;

// The key index of a spill file with one row, "k1". The row has 100 bytes at the start of family
// 1's region.
constexpr std::string_view KeyIndex =
    "\x00\x01\x08l\0\0\0\0\x1d\0\0\0\0\0\0\0\1\0\0\0"
    "\x00\x02\x10k1\1\0\0\0\1\0\0\0\0\0\0\0\x64\0\0\0\0\0\0\0\1\0\0\0"
    "\0\0\0\0\1\0\0\0"sv;

std::string FilterWith(std::initializer_list<int> bits) {
  std::string filter(1000, '\0');
  for (const int bit : bits) filter[bit / 8] |= 1 << bit % 8;
  return filter;
}

TEST(Bloom, ProbesTheBitsThatServersDo) {
  constexpr int FourProbes = 6;
  EXPECT_TRUE(BloomHas(FilterWith({4589, 1955, 6937, 3919}), FourProbes, "k1"));
  EXPECT_FALSE(BloomHas(FilterWith({4589, 1955, 6937}), FourProbes, "k1"));
  EXPECT_TRUE(BloomHas(FilterWith({7680, 1617, 3170, 5107}), FourProbes, "row-0001"));
}

class Imports : public TableServers {
 protected:
  void MakeTable(bool isBulkLoad) {
    TableAttr attr;
    attr.set_bulkload(isBulkLoad);
    Make({.families = {{"f"}}, .splitKeys = {"m"}, .attr = attr});
  }

  template <class Reply, class Request>
  Reply AskFileServer(int procedure, Request request, const FidMsg& at, const std::string& bulk) {
    request.mutable_creds()->set_uid(0);
    return PlainClient(cluster_.server(MasterOf(at)).port())
        .Call<Reply>(FileServerProgramId, procedure, request, bulk);
  }

  // Makes a spill file in the container of `beside`. Its bytes are written by hand here.
  ImportSegment MakeSpill(const FidMsg& beside, FileSubType subtype = FSTRegSpill) {
    CreateDanglingWithTimeoutRequest create;
    create.set_cid(beside.cid());
    create.set_ftype(FTRegular);
    create.set_fsubtype(subtype);
    *create.mutable_parent() = table_;
    const FidMsg file = AskFileServer<CreateDanglingWithTimeoutResponse>(
                            CreateDanglingWithTimeoutProc, create, beside, {})
                            .child();

    ImportSegment segment;
    segment.set_startkey("k1");
    segment.set_endkey("k1");
    SpillMapEntry* entry = segment.mutable_smentry();
    *entry->mutable_fid() = file;
    entry->set_bloombitsperkey(8000);
    entry->set_ldbidxlength(20);
    entry->set_keyidxoffset(12);
    entry->set_keyidxlength(KeyIndex.size());
    entry->set_keyidxfmtversion(2);
    SpillMapEntry::FamilyEntry* family = entry->add_families();
    family->set_id(1);
    family->set_offset(512 << 10);
    family->set_length(100);
    family->mutable_timerange()->set_mints(5);
    family->mutable_timerange()->set_maxts(5);

    const std::string stored = entry->SerializeAsString();
    std::string bytes = "SPIL\x39\0\0\0\0"s + char(stored.size()) + "\0\0"s;
    bytes.append(KeyIndex).append(stored).resize(512 << 10);
    bytes += CellStream("q 5=" + value_);
    cluster_.files().Write(file, 0, bytes);

    entry->set_smesize(stored.size());
    entry->mutable_usage()->set_numrows(1);
    entry->set_bloom(std::string(1000, '\xFF'));
    return segment;
  }

  // Offers a file to a tablet. Returns the file's status and its split key, or the status of the
  // whole request in brackets.
  std::string Offer(const FidMsg& tablet, const ImportSegment& segment, bool asBucket) {
    const auto text = [](const auto& answer) {
      return std::to_string(answer.status()) + answer.splitkey();
    };
    if (asBucket) {
      auto request = To<ImportBucketRequest>(tablet);
      *request.mutable_bucketfid() = segment.smentry().fid();
      request.set_startkey(segment.startkey());
      request.set_endkey(segment.endkey());
      return text(Ask<ImportBucketResponse>(ImportBucketProc, request));
    }
    auto request = To<ImportSegmentRequest>(tablet);
    *request.add_segments() = segment;
    const auto reply = Ask<ImportSegmentResponse>(ImportSegmentProc, request);
    return reply.status() ? '[' + std::to_string(reply.status()) + ']' : text(reply.segments(0));
  }

  const std::string value_ = std::string(86, 'v');
};

TEST_F(Imports, AdoptAFileOnceAndOnlyWhereItBelongs) {
  for (const bool asBucket : {false, true}) {
    SCOPED_TRACE(asBucket);
    MakeTable(!asBucket);
    const FidMsg gone = TabletOf("k1");
    const ImportSegment elsewhere = MakeSpill(gone);
    tables_.Move(table_, "k1");
    const FidMsg tablet = TabletOf("k1");
    const ImportSegment spill = MakeSpill(tablet);
    const auto endingAt = [&](const char* key) {
      ImportSegment changed = spill;
      changed.set_endkey(key);
      return changed;
    };

    EXPECT_EQ(asBucket ? "[95]" : "95", Offer(tablet, spill, !asBucket));
    EXPECT_EQ(asBucket ? "116" : "[116]", Offer(gone, elsewhere, asBucket));
    EXPECT_EQ("77", Offer(tablet, elsewhere, asBucket));
    EXPECT_EQ("34", Offer(TabletOf("m"), spill, asBucket));
    EXPECT_EQ("77m", Offer(tablet, endingAt("m"), asBucket));
    EXPECT_EQ("22", Offer(tablet, endingAt("k2"), asBucket));
    tables_.ScriptImports(table_, {{EBUSY}, {0}});
    EXPECT_EQ("16", Offer(tablet, spill, asBucket));
    EXPECT_TRUE(tables_.Keys(table_).empty());

    EXPECT_EQ("0", Offer(tablet, spill, asBucket));
    EXPECT_EQ(value_, tables_.GetCell(table_, "k1", "f", "q"));
    tables_.Delete(table_, "k1");
    tables_.Move(table_, "k1");
    EXPECT_EQ("0", Offer(tablet, spill, asBucket)) << "as after a lost reply";
    EXPECT_TRUE(tables_.Keys(table_).empty());
  }
}

TEST_F(Imports, RefuseAFileThatIsNotTheOneMeant) {
  MakeTable(true);
  const FidMsg tablet = TabletOf("k1");
  const auto reason = [&](const ImportSegment& segment) {
    EXPECT_EQ("22", Offer(tablet, segment, false));
    const std::vector<std::string> all = cluster_.server(MasterOf(tablet)).Complaints();
    return all.empty() ? "" : all.back();
  };

  ImportSegment spill = MakeSpill(tablet);
  spill.mutable_smentry()->mutable_fid()->set_uniq(spill.smentry().fid().uniq() + 1);
  EXPECT_EQ("import: there is no such spill file", reason(spill));
  spill = MakeSpill(tablet);
  cluster_.files().Write(spill.smentry().fid(), 0,
                         cluster_.files().Read(MakeSpill(tablet).smentry().fid()));
  EXPECT_EQ("import: the entry names another file", reason(spill));
  EXPECT_EQ("import: there is no such spill file", reason(MakeSpill(tablet, FSTInval)));
  spill = MakeSpill(tablet);
  spill.mutable_smentry()->mutable_usage()->set_numrows(2);
  EXPECT_EQ("import: NumRows isn't the number of rows", reason(spill));

  const FidMsg table = table_;
  MakeTable(true);
  EXPECT_EQ("import: the file's parent isn't the table", reason(MakeSpill(tablet)));
  EXPECT_TRUE(tables_.Keys(table).empty());
}

}  // namespace
}  // namespace vorl::fs::standin
