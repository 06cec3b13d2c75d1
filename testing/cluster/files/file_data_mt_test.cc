#include <gmock/gmock.h>
#include <sys/shm.h>

#include <cerrno>
#include <functional>
#include <future>
#include <random>
#include <thread>

#include "fs/common/compress/compressor.h"
#include "testing/cluster/files/blocks.h"
#include "testing/cluster/files/contents.h"
#include "testing/cluster/files/files_testing.h"
#include "testing/cluster/seal.h"

namespace vorl::fs::standin {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr uint64_t ChunkSize = 128 << 10;

std::string Text(size_t size) {
  std::string text;
  for (int i = 0; text.size() < size; ++i) text += "line " + std::to_string(i * i) + " of a text\n";
  return text.substr(0, size);
}

std::string Packed(uint32_t type, const std::string& page) {
  std::string block(2 * PageLen, 0);
  block.resize(CompressPage(type, page.data(), block.data(), block.size()));
  return block;
}

TEST(Blocks, ChecksumsGoByThePlaceInTheFid) {
  EXPECT_EQ(BlockChecksum("A", 101), 0x4100u);
  EXPECT_EQ(BlockChecksum("\x01\x02\x03\x84\x10", 0), 0x84030211u);
  const std::string bytes = RandomBytes(1001);
  uint32_t sum = 0;
  for (size_t i = 0; i < bytes.size(); ++i) sum ^= BlockChecksum(bytes.substr(i, 1), 7 + i);
  EXPECT_EQ(BlockChecksum(bytes, 7), sum);
}

TEST(Blocks, CodecsAgreeWithTheLibrarys) {
  const std::string noise = RandomBytes(PageLen / 2);
  for (const uint32_t type : {FCT_OLDLZF, FCT_LZF, FCT_LZ4, FCT_ZLIB}) {
    for (const std::string& page : {Text(PageLen), std::string(PageLen, 0), noise + noise}) {
      std::string ours = Packed(type, page), theirs(PageLen, 0), back(PageLen, 1);
      const iovec in = {ours.data(), ours.size()}, out = {theirs.data(), theirs.size()};
      EXPECT_EQ(Compressor::Decompress(type, &in, 1, back.data(), PageLen), int{PageLen}) << type;
      EXPECT_TRUE(back == page) << type;

      uint16_t length;
      uint32_t crc;
      if (Compressor::Compress(type, page.data(), PageLen, &out, 1, &length, &crc) != 0) continue;
      theirs.resize(length);
      back.assign(PageLen, 1);
      EXPECT_EQ(BlockChecksum(theirs, 0), crc);
      EXPECT_TRUE(DecompressPage(type, theirs, back.data()) && back == page) << type;
    }
    char out[PageLen];
    EXPECT_EQ(CompressPage(type, RandomBytes(PageLen).data(), out, PageLen * 7 / 8), 0u) << type;
  }
}

TEST(Blocks, DamagedOnesStayInsideTheirPage) {
  std::mt19937 random(1);
  std::vector<char> page(PageLen);
  for (const uint32_t type : {FCT_LZF, FCT_LZ4, FCT_ZLIB}) {
    const std::string good = Packed(type, Text(PageLen));
    EXPECT_FALSE(DecompressPage(type, good + std::string(2, 0), page.data())) << type;
    for (int i = 0; i < 300; ++i) {
      std::vector<char> block(good.begin(), good.begin() + 1 + random() % (good.size() - 1));
      EXPECT_FALSE(DecompressPage(type, {block.data(), block.size()}, page.data())) << type;
      block.assign(good.begin(), good.end());
      block[random() % block.size()] = static_cast<char>(random());
      DecompressPage(type, {block.data(), block.size()}, page.data());
    }
  }
}

TEST(Contents, BehaveLikeAString) {
  std::mt19937 random(1);
  Contents contents;
  std::string model;
  for (int i = 0; i < 1000; ++i) {
    const auto number = [&] {
      return random() % 5 * PageLen + (random() % 2) * (random() % PageLen);
    };
    const size_t at = number(), count = number();
    if (i % 3 == 0) {
      contents.Resize(at);
      model.resize(at);
    } else if (count > 0) {
      model.resize(std::max(model.size(), at + count));
      model.replace(at, count, count, static_cast<char>(i | 1));
      contents.Write(at, model.substr(at, count));
    }
    const size_t from = number(), wanted = number();
    ASSERT_TRUE(contents.Read(from, wanted) == model.substr(std::min(from, model.size()), wanted))
        << i;
  }
  const uint64_t resizes = contents.resizes();
  contents.Resize(0);
  Contents::Patch late(0, 1);
  late.Append("x");
  EXPECT_FALSE(contents.Apply(&late, resizes));
  EXPECT_FALSE(contents.Look(0, 1, resizes));
}

class FileBytes : public FileServersTest {
 protected:
  static constexpr int PoolPages = 4;

  struct Sent {
    WriteFileRequest request;
    std::string payload;
  };

  FileBytes() { shmctl(segment_, IPC_RMID, nullptr); }
  ~FileBytes() override { shmdt(pool_); }

  // Makes the request for a write. Compresses whole pages if `type` is given.
  static Sent ToWrite(const FidMsg& fid, uint64_t offset, const std::string& bytes, int type = -1) {
    Sent sent;
    WriteFileRequest& request = sent.request;
    *request.mutable_fid() = fid;
    request.set_offset(offset);
    request.set_count(bytes.size());
    request.set_isremote(true);
    request.set_needrespattrs(true);
    request.set_checkpermsforowner(true);
    request.set_compressortype(std::max(type, 1));
    for (size_t done = 0, length; done < bytes.size(); done += length) {
      length = std::min(PageLen - (offset + done) % PageLen, bytes.size() - done);
      WriteRequestBlockInfo* info = request.add_blockinfo();
      info->set_iscompressed(type >= 0 && length == PageLen);
      const std::string raw = bytes.substr(done, length);
      const std::string block = info->iscompressed() ? Packed(type, raw) : raw;
      info->set_length(block.size());
      info->set_crc(BlockChecksum(block, offset + done));
      sent.payload += block;
    }
    return sent;
  }

  // Moves the payload into shared memory, and names each block there in two pieces.
  void ToSameHost(Sent* sent) {
    sent->request.set_isremote(false);
    sent->request.set_shmsegid(segment_);
    sent->payload.copy(pool_, sent->payload.size());
    sent->payload.clear();
    uint32_t at = 0;
    for (WriteRequestBlockInfo& block : *sent->request.mutable_blockinfo()) {
      for (const uint32_t length : {1u, block.length() - 1}) {
        ShmIovec* piece = block.add_shmiov();
        piece->set_base(at);
        piece->set_len(length);
        at += length;
      }
    }
  }

  static void Encrypt(Sent* sent) {
    sent->request.mutable_datakey()->set_key(RandomBytes(KeyLen));
    sent->payload = Seal(sent->request.datakey().key(), sent->payload);
    sent->request.set_encryptedlength(sent->payload.size());
  }

  WriteFileResponse Send(const Sent& sent, int procedure = FileWriteMCProc) {
    return Ask<WriteFileResponse>(procedure, sent.request, sent.payload);
  }

  static ReadFileRequest ToRead(const FidMsg& fid, uint64_t offset, uint32_t count) {
    ReadFileRequest request;
    *request.mutable_fid() = fid;
    request.set_offset(offset);
    request.set_count(count);
    request.set_isremote(true);
    request.set_maxcompressortype(FCT_ZLIB);
    request.set_checkpermsforowner(true);
    return request;
  }

  struct Got {
    ReadFileResponse reply;
    std::string bytes;
    std::string blocks;  // of each block: its length, or "z" and the compressor if it is compressed
  };
  Got Read(const ReadFileRequest& request, int procedure = FileReadMCProc) {
    Got got;
    std::string payload;
    got.reply = Ask<ReadFileResponse>(procedure, request, {}, &payload);
    if (got.reply.has_datakey()) {
      EXPECT_EQ(got.reply.encryptedlength(), payload.size());
      payload = Unseal(got.reply.datakey().key(), payload).value();
    }
    for (const ReadResponseBlockInfo& info : got.reply.blockinfo()) {
      std::string block = payload.substr(0, info.length()), page(PageLen, 0);
      payload.erase(0, info.length());
      EXPECT_EQ(BlockChecksum(block, request.offset() + got.bytes.size()), info.crc());
      if (info.iscompressed()) {
        EXPECT_TRUE(DecompressPage(info.compressortype(), block, page.data()));
        block = page.substr(0, got.reply.count() - got.bytes.size());
      }
      got.bytes += block;
      got.blocks += info.iscompressed() ? 'z' + std::to_string(info.compressortype()) + ' '
                                        : std::to_string(info.length()) + ' ';
    }
    EXPECT_EQ(payload, "");
    EXPECT_EQ(got.bytes.size(), got.reply.count());
    return got;
  }

  AllocateFidResponse Allocate(const FidMsg& file, uint64_t chunk) {
    AllocateFidRequest request;
    *request.mutable_primaryfid() = file;
    request.set_chunkindex(chunk);
    request.set_checkpermsforowner(true);
    return Ask<AllocateFidResponse>(AllocateFidProc, request);
  }

  GetFidMapResponse MapOf(const FidMsg& file, uint64_t first, uint32_t count) {
    GetFidMapRequest request;
    *request.mutable_primaryfid() = file;
    request.set_chunkindex(first);
    request.set_nchunks(count);
    return Ask<GetFidMapResponse>(GetFidMapProc, request);
  }

  static std::vector<uint32_t> ContainersIn(const GetFidMapResponse& map) {
    std::vector<uint32_t> containers;
    for (const FidMsg& fid : map.fid()) containers.push_back(fid.cid());
    return containers;
  }

  // Sends a write that the server holds back until EndDelays().
  std::future<int> SendDelayed(const Sent& sent) {
    Node& node = cluster_.server();
    node.Inject(FileServerProgramId, FileWriteMCProc, {.delayMillis = Fault::Long});
    auto status = std::async(std::launch::async, [this, sent] { return Send(sent).status(); });
    EXPECT_TRUE(node.WaitForDelayed(++delayed_));
    return status;
  }

  int delayed_ = 0;
  const FidMsg file_ = files_.MakeFile("/f", "", {.uid = Ann, .chunkSize = ChunkSize});
  const int segment_ = shmget(IPC_PRIVATE, PoolPages* PageLen, IPC_CREAT | 0600);
  char* const pool_ = static_cast<char*>(shmat(segment_, nullptr, 0));
};

TEST_F(FileBytes, ChunksAreSpreadAndGoWithATruncation) {
  const uint32_t second = cluster_.AddContainer({0});
  const auto first = Allocate(file_, 0);
  EXPECT_EQ(first.cinfo().containerid(), static_cast<int>(second));
  EXPECT_EQ(Show(Allocate(file_, 0).fid()), Show(first.fid()));
  const FidMsg third = Allocate(file_, 2).fid();
  EXPECT_THAT(MapOf(file_, 0, 64).fid(), IsEmpty());

  EXPECT_TRUE(Send(ToWrite(third, 5, "end")).islastfilelet());
  EXPECT_EQ(files_.Stat("/f").size(), 2 * ChunkSize + 8);
  EXPECT_THAT(ContainersIn(MapOf(file_, 0, 64)), ElementsAre(second, 0, 1));
  EXPECT_THAT(ContainersIn(MapOf(file_, 1, 1)), ElementsAre(0));
  EXPECT_THAT(MapOf(file_, UINT64_MAX, 64).fid(), IsEmpty());

  const std::string mtime = files_.Stat("/f").mtime().SerializeAsString();
  const auto earlier = Send(ToWrite(first.fid(), 70'000, "start"));
  EXPECT_FALSE(earlier.islastfilelet());
  EXPECT_EQ(earlier.postopattr().size(), 2 * ChunkSize + 8);
  EXPECT_EQ(earlier.postopattr().mtime().SerializeAsString(), mtime);

  const Snapshot snapshot = cluster_.AddSnapshot("vorl.cluster.root", "s");
  files_.Truncate("/f", 70'002);
  EXPECT_EQ(Send(ToWrite(third, 0, "x")).status(), ESTALE);
  EXPECT_EQ(Read(ToRead(third, 0, 1)).reply.status(), ESTALE);
  files_.Truncate("/f", 3 * ChunkSize);
  EXPECT_THAT(ContainersIn(MapOf(file_, 0, 64)), ElementsAre(second, 0, 0));
  EXPECT_EQ(Read(ToRead(first.fid(), 70'000, 4)).bytes, std::string("st\0\0", 4));

  const auto old = MapOf(files_.FidOf("/.snapshot/s/f"), 0, 64);
  ASSERT_EQ(old.snapmap_size(), 2);
  EXPECT_EQ(old.snapmap(0).rwcid(), second);
  EXPECT_EQ(old.snapmap(0).snapcid(), static_cast<uint32_t>(snapshot.containers.at(second)));
  EXPECT_EQ(Read(ToRead(old.fid(2), 5, 100)).bytes, "end");
  EXPECT_EQ(Send(ToWrite(old.fid(2), 0, "x")).status(), EROFS);

  files_.Remove("/f");
  EXPECT_EQ(Read(ToRead(first.fid(), 70'000, 1)).reply.status(), ESTALE);
}

TEST_F(FileBytes, ComeInEveryWay) {
  const std::string text = Text(2 * PageLen + 100);
  for (const int type : {-1, 1, 2, 3}) {
    for (const std::string way : {"plain", "encrypted", "same host"}) {
      const std::string path = '/' + way + std::to_string(type);
      Sent sent = ToWrite(files_.MakeFile(path, "", {.chunkSize = 0}), 81'900, text, type);
      if (way == "encrypted") Encrypt(&sent);
      if (way == "same host") ToSameHost(&sent);
      EXPECT_EQ(Send(sent, type == 1 ? FileWriteProc : FileWriteMCProc).status(), 0) << path;
      EXPECT_TRUE(files_.Read(path) == std::string(81'900, 0) + text) << path;
    }
  }
  EXPECT_THAT(cluster_.server().Complaints(), IsEmpty());
}

TEST_F(FileBytes, BadWritesChangeNothing) {
  const FidMsg chunk = Allocate(file_, 0).fid();
  const FidMsg flat = files_.MakeFile("/flat", "", {.chunkSize = 0});
  const auto piece = [](Sent* s) { return s->request.mutable_blockinfo(0)->mutable_shmiov(1); };
  const struct {
    const char* what;
    std::function<void(Sent*)> change;
    int status;
  } cases[] = {
      {"the last block's checksum", [](Sent* s) { s->payload.back() ^= 1; }, EBADE},
      {"checksums of another place", [](Sent* s) { s->request.set_offset(11); }, EBADE},
      {"ciphertext", [](Sent* s) { Encrypt(s), s->payload[20] ^= 1; }, EBADE},
      {"a page that changed", [&](Sent* s) { ToSameHost(s), pool_[5] ^= 1; }, EBADE},
      {"a directory", [&](Sent* s) { *s->request.mutable_fid() = files_.FidOf("/"); }, EISDIR},
      {"the count", [](Sent* s) { s->request.set_count(1); }, EINVAL},
      {"a short payload", [](Sent* s) { s->payload.pop_back(); }, EINVAL},
      {"a long payload", [](Sent* s) { s->payload += 'x'; }, EINVAL},
      {"the encrypted length", [](Sent* s) { Encrypt(s), s->payload += 'x'; }, EINVAL},
      {"the key", [](Sent* s) { Encrypt(s), s->request.mutable_datakey()->set_key("k"); }, EINVAL},
      {"beyond the primary", [&](Sent* s) { *s = ToWrite(file_, 65'535, "ab"); }, EINVAL},
      {"below the first chunk", [&](Sent* s) { *s = ToWrite(chunk, 65'535, "ab"); }, EINVAL},
      {"beyond the chunk", [&](Sent* s) { *s = ToWrite(chunk, ChunkSize - 1, "ab"); }, EINVAL},
      {"an overflow", [&](Sent* s) { *s = ToWrite(flat, UINT64_MAX, "ab"); }, EINVAL},
      {"too much payload", [&](Sent* s) { *s = ToWrite(flat, 0, Text(131'073)); }, EINVAL},
      {"too many bytes", [&](Sent* s) { *s = ToWrite(flat, 0, std::string(524'289, 0), 2); },
       EINVAL},
      {"the wrong codec",
       [&](Sent* s) { *s = ToWrite(flat, 0, Text(PageLen), 2), s->request.set_compressortype(3); },
       EINVAL},
      {"a compressed block astride",
       [&](Sent* s) { *s = ToWrite(flat, 0, Text(PageLen), 2), s->request.set_offset(4); }, EINVAL},
      {"no such segment", [&](Sent* s) { ToSameHost(s), s->request.set_shmsegid(-1); }, EINVAL},
      {"outside the segment",
       [&](Sent* s) { ToSameHost(s), piece(s)->set_base((PoolPages - 1) * PageLen + 100); },
       EINVAL},
      {"a long piece", [&](Sent* s) { ToSameHost(s), piece(s)->set_len(2 * PageLen); }, EINVAL},
      {"a short piece", [&](Sent* s) { ToSameHost(s), piece(s)->set_len(1); }, EINVAL},
  };
  for (const auto& c : cases) {
    Sent sent = ToWrite(file_, 10, Text(10'000));
    c.change(&sent);
    const size_t before = cluster_.server().Complaints().size();
    EXPECT_EQ(Send(sent).status(), c.status) << c.what;
    EXPECT_EQ(cluster_.server().Complaints().size() - before, c.status == EINVAL ? 1u : 0)
        << c.what;
  }
  EXPECT_EQ(Send(ToWrite(flat, 0, Text(PageLen), FCT_LZ4), FileWriteProc).status(), EINVAL);
  EXPECT_EQ(files_.Stat("/f").size() + files_.Stat("/flat").size(), 0u);
}

TEST_F(FileBytes, AreOnlyForThoseWithTheRight) {
  files_.Change("/f", {.mode = 0400});
  Sent sent = ToWrite(file_, 0, "x");
  user_ = Ann;
  EXPECT_EQ(Send(sent).status(), EACCES);
  EXPECT_EQ(Allocate(file_, 1).status(), EACCES);
  sent.request.set_checkpermsforowner(false);
  EXPECT_EQ(Send(sent).status(), 0);
  EXPECT_EQ(Read(ToRead(file_, 0, 1)).bytes, "x");
  user_ = Bob;
  EXPECT_EQ(Send(sent).status(), EACCES);
  EXPECT_EQ(Read(ToRead(file_, 0, 1)).reply.status(), EACCES);
  EXPECT_EQ(MapOf(file_, 0, 64).status(), EACCES);

  user_ = Ann;
  server_ = 1;
  EXPECT_EQ(Send(sent).status(), ESRCH);
  EXPECT_EQ(Read(ToRead(file_, 0, 1)).bytes, "x");
  server_ = 3;
  EXPECT_EQ(Read(ToRead(file_, 0, 1)).reply.status(), ENODEV);
}

TEST_F(FileBytes, GoOutInABlockForEachPage) {
  files_.Write("/f", 0, Text(10'000));
  files_.Write("/f", 70'000, "middle");
  files_.Write("/f", ChunkSize, Text(10'000));
  const struct {
    const char* what;
    uint64_t offset;  // in the file
    uint32_t count;
    FileCompressionType compressor;
    int procedure;
    const char* blocks;
  } cases[] = {
      {"astride", 8190, 100, FCT_OFF, FileReadMCProc, "2 98 "},
      {"zeros up to the primary's end", 65'500, 100, FCT_OFF, FileReadMCProc, "36 "},
      {"zeros up to the chunk's end", ChunkSize - 8200, 9000, FCT_OFF, FileReadMCProc, "8 8192 "},
      {"the file's end", ChunkSize + 8000, 9000, FCT_OFF, FileReadMCProc, "192 1808 "},
      {"behind it", ChunkSize + 20'000, 1, FCT_OFF, FileReadMCProc, ""},
      {"only whole pages", 1, 3 * PageLen, FCT_LZ4, FileReadMCProc, "8191 z2 z2 1 "},
      {"a last page", ChunkSize, 3 * PageLen, FCT_ZLIB, FileReadMCProc, "z3 z3 "},
      {"an old client", 0, PageLen, FCT_ZLIB, FileReadProc, "z0 "},
  };
  for (const bool secure : {false, true}) {
    for (const auto& c : cases) {
      files_.Change("/f", {.compressor = c.compressor, .wireSecurity = secure});
      const Got got =
          Read(ToRead(files_.FidAt("/f", c.offset), c.offset % ChunkSize, c.count), c.procedure);
      EXPECT_EQ(got.reply.status(), 0) << c.what;
      EXPECT_EQ(got.blocks, c.blocks) << c.what;
      EXPECT_TRUE(got.bytes == files_.Read("/f", c.offset, got.bytes.size())) << c.what;
      EXPECT_EQ(got.reply.has_datakey(), secure && !got.bytes.empty()) << c.what;
    }
  }
}

TEST_F(FileBytes, AreReadByName) {
  const FidMsg file = files_.MakeFile("/d/e/g", "hello");
  ReadFileRequest request = ToRead({}, 1, 100);
  request.clear_fid();
  *request.mutable_dirfid() = files_.FidOf("/d");
  request.set_filepath("e/g");
  request.set_needrespattrs(true);
  const Got got = Read(request);
  EXPECT_EQ(got.bytes, "ello");
  EXPECT_EQ(got.reply.attr().size(), 5u);
  EXPECT_EQ(Show(got.reply.child()), Show(file));
  request.set_filepath("g");
  EXPECT_EQ(Read(request).reply.status(), ENOENT);
}

TEST_F(FileBytes, AreReadIntoTheClientsPages) {
  const std::string text = Text(20'000);
  files_.Write("/f", 0, text);
  files_.Change("/f", {.compressor = FCT_LZ4, .wireSecurity = true});
  ReadFileRequest request = ToRead(file_, 101, 2 * PageLen);
  request.set_isremote(false);
  request.set_shmsegid(segment_);
  request.add_shmindex(3);
  request.add_shmindex(0);
  const auto ask = [&] { return Ask<ReadFileResponse>(FileReadMCProc, request); };
  EXPECT_EQ(ask().status(), EINVAL);
  request.add_shmindex(PoolPages);
  EXPECT_EQ(ask().status(), EINVAL);
  request.set_shmindex(2, -1);
  EXPECT_EQ(ask().status(), EINVAL);
  std::string expected(PoolPages * PageLen, 0);
  EXPECT_TRUE(std::string(pool_, expected.size()) == expected);

  request.set_shmindex(2, 1);
  const auto reply = ask();
  EXPECT_FALSE(reply.isremote());
  ASSERT_EQ(reply.blockinfo_size(), 3);
  EXPECT_EQ(reply.blockinfo(0).crc(), BlockChecksum(text.substr(101, PageLen - 101), 101));
  text.copy(&expected[3 * PageLen + 101], PageLen - 101, 101);
  text.copy(&expected[0], PageLen + 101, PageLen);
  EXPECT_TRUE(std::string(pool_, expected.size()) == expected);

  cluster_.fileService().AnswerReadsInPayload(true);
  const Got got = Read(request);
  EXPECT_TRUE(got.reply.isremote());
  EXPECT_FALSE(got.reply.has_datakey());
  EXPECT_EQ(got.blocks, "8091 8192 101 ");
}

TEST_F(FileBytes, WritesThatOverlapAreComplainedOf) {
  const auto held = SendDelayed(ToWrite(file_, 0, std::string(64, 'a')));
  const auto beside = SendDelayed(ToWrite(file_, 64, "b"));
  const auto elsewhere = SendDelayed(ToWrite(files_.MakeFile("/g"), 0, "c"));
  EXPECT_EQ(Send(ToWrite(file_, 65, "d")).status(), 0);
  EXPECT_EQ(Send(ToWrite(file_, 65, "e")).status(), 0);
  EXPECT_THAT(cluster_.server().Complaints(), IsEmpty());
  // This write is no copy of the first one, although it has the same checksum.
  EXPECT_EQ(Send(ToWrite(file_, 0, std::string(64, 'f'))).status(), 0);
  cluster_.server().EndDelays();
  EXPECT_THAT(cluster_.server().Complaints(), ElementsAre(HasSubstr("same bytes")));
}

TEST_F(FileBytes, ALateCopyOfAWriteUndoesNothing) {
  const Sent first = ToWrite(file_, 0, "old");
  auto late = SendDelayed(first);
  EXPECT_EQ(Send(first).status(), 0);
  EXPECT_EQ(Send(ToWrite(file_, 0, "new")).status(), 0);
  cluster_.server().EndDelays();
  EXPECT_EQ(late.get(), 0);
  EXPECT_EQ(files_.Read("/f"), "new");
  EXPECT_EQ(Send(first).status(), 0);
  EXPECT_EQ(files_.Read("/f"), "old");
  EXPECT_THAT(cluster_.server().Complaints(), IsEmpty());
}

TEST_F(FileBytes, ManyWriteWhileOneTruncates) {
  std::vector<std::thread> threads;
  for (const uint64_t chunk : {1, 2, 3}) {
    threads.emplace_back([this, chunk] {
      for (int i = 0; i < 50; ++i) {
        const FidMsg fid = Allocate(file_, chunk).fid();
        EXPECT_THAT(Send(ToWrite(fid, 0, Text(20'000))).status(), testing::AnyOf(0, ESTALE));
        const std::string bytes = Read(ToRead(fid, 0, 20'000)).bytes;
        EXPECT_TRUE(bytes.empty() || bytes == Text(20'000));
        if (chunk == 1) files_.Truncate("/f", 0);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace vorl::fs::standin
