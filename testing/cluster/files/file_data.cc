#include "testing/cluster/files/file_data.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <set>
#include <stdexcept>
#include <string_view>

#include "testing/cluster/files/blocks.h"
#include "testing/cluster/seal.h"

namespace vorl::fs::standin {
namespace {

constexpr uint64_t MaxWritePayload = 128 << 10, MaxWriteCount = 512 << 10;
constexpr uint64_t MaxReadCount = 256 << 20;
constexpr uint32_t MaxChunksInMap = 4096;
constexpr uint64_t NoEnd = UINT64_MAX;

// Thrown for a request that breaks the protocol. The client gets EINVAL, and the node complains.
struct Breach : std::runtime_error {
  using runtime_error::runtime_error;
};

void Require(bool holds, const char* orElse) {
  if (!holds) throw Breach(orElse);
}

// The part of a file that one fid holds, as it was while the tree's lock was held.
struct Extent {
  Fid file;
  bool isChunk = false;
  std::shared_ptr<Contents> contents;
  uint64_t resizes = 0;
  uint64_t base = 0;                      // where in the file the fid's offset 0 is
  uint64_t begin = 0, end = MaxFileSize;  // the offsets that the fid has
  std::optional<uint32_t> compressor;
  bool wireSecurity = false;
};

int CheckRegular(const Inode* inode) {
  if (!inode) return ESTALE;
  if (inode->contents) return 0;
  return inode->directory ? EISDIR : EINVAL;
}

// Finds the extent of an inode, which is a file or one of its chunks.
int FindExtent(const Inodes& inodes, const Inode* inode, Caller caller, Caller::Right right,
               bool checkOwner, Extent* extent) {
  const bool isChunk = inode && inode->Is(FTFilelet);
  const Inode* file = isChunk ? inodes.Find(inode->attr.parent()) : inode;
  if (const int error = CheckRegular(file)) return error;
  if (!caller.May(right, *file, checkOwner)) return EACCES;

  *extent = {};
  extent->file = file->fid;
  extent->isChunk = isChunk;
  extent->contents = file->contents;
  extent->resizes = file->contents->resizes();
  const uint64_t chunkSize = file->attr.chunksize();
  if (isChunk) {
    extent->base = inode->chunkNumber * chunkSize;
    extent->begin = PrimaryLen - std::min(extent->base, PrimaryLen);
    extent->end = std::min(chunkSize, MaxFileSize - extent->base);
  } else if (chunkSize != 0) {
    extent->end = PrimaryLen;
  }
  if (file->attr.cancompress()) extent->compressor = file->attr.compressortype();
  extent->wireSecurity = file->attr.wiresecurityenabled();
  return 0;
}

// Chunks.

int GetFidMap(const Inodes& inodes, const GetFidMapRequest& request, GetFidMapResponse* reply) {
  const Inode* file = inodes.Find(request.primaryfid());
  if (const int error = CheckRegular(file)) return error;
  if (!Caller(request.creds()).May(Caller::Read, *file, false)) return EACCES;

  const uint64_t size = file->contents->usage().size, chunkSize = file->attr.chunksize();
  const uint64_t all = chunkSize == 0 || size <= PrimaryLen ? 0 : (size - 1) / chunkSize + 1;
  const uint64_t first = std::min(request.chunkindex(), all);
  const uint64_t end = std::min(all, first + std::min(request.nchunks(), MaxChunksInMap));
  std::set<uint32_t> containers;
  for (uint64_t number = first; number < end; ++number) {
    const auto chunk = file->chunks.find(number);
    const Fid fid = chunk == file->chunks.end() ? Fid() : chunk->second;
    fid.CopyTo(reply->add_fid());
    if (inodes.OriginOf(fid.cid) == 0 || !containers.insert(fid.cid).second) continue;
    SnapMapEntry* entry = reply->add_snapmap();
    entry->set_snapcid(fid.cid);
    entry->set_rwcid(inodes.OriginOf(fid.cid));
  }
  reply->set_eof(end == all);
  return 0;
}

int AllocateFid(Inodes* inodes, const AllocateFidRequest& request, AllocateFidResponse* reply) {
  Inode* file = inodes->Find(request.primaryfid());
  if (const int error = CheckRegular(file)) return error;
  if (!Caller(request.creds()).May(Caller::Write, *file, request.checkpermsforowner())) {
    return EACCES;
  }
  if (file->attr.chunksize() == 0) return EINVAL;
  if (request.chunkindex() > MaxFileSize / file->attr.chunksize()) return EFBIG;
  const Fid fid = inodes->Allocate(file, request.chunkindex());
  fid.CopyTo(reply->mutable_fid());
  if (inodes->catalog().Locate(static_cast<int>(fid.cid), reply->mutable_cinfo()) != 0) {
    reply->clear_cinfo();
  }
  return 0;
}

// Reads.

// Finds the file that a read names by its path. Follows neither links nor mounts.
int FindByName(const Inodes& inodes, const ReadFileRequest& request, Inode** inode) {
  *inode = inodes.Find(request.dirfid());
  if (!*inode) return ESTALE;
  for (const std::string& name : SplitPath(request.filepath())) {
    if (const int error = inodes.Lookup(request.creds(), (*inode)->fid, name, inode)) return error;
  }
  return 0;
}

int FindForRead(const Inodes& inodes, const ReadFileRequest& request, Extent* extent,
                ReadFileResponse* reply) {
  const Inodes::Reading hold(&inodes);
  Inode* inode = inodes.Find(request.fid());
  if (const int error = request.has_dirfid() ? FindByName(inodes, request, &inode) : 0)
    return error;
  if (const int error = FindExtent(inodes, inode, request.creds(), Caller::Read,
                                   request.checkpermsforowner(), extent)) {
    return error;
  }
  if (request.needrespattrs()) {
    inodes.Find(extent->file)->Describe(reply->mutable_attr());
    extent->file.CopyTo(reply->mutable_child());
  }
  return 0;
}

// The part of one page that a read returns.
struct Share {
  const char* page;
  uint64_t position;  // where `bytes` begin in the fid
  std::string_view bytes;
};

std::vector<Share> SharesOf(const Contents::View& view, uint64_t offset) {
  std::vector<Share> shares;
  shares.reserve(view.pages.size());
  const uint64_t end = offset + view.count;
  for (const Contents::Page& page : view.pages) {
    const char* bytes = Contents::BytesOf(page);
    const size_t at = offset % PageLen, length = std::min(PageLen - at, end - offset);
    shares.push_back({bytes, offset, {bytes + at, length}});
    offset += length;
  }
  return shares;
}

ReadResponseBlockInfo* AddBlock(std::string_view bytes, uint64_t position,
                                ReadFileResponse* reply) {
  ReadResponseBlockInfo* block = reply->add_blockinfo();
  block->set_length(bytes.size());
  block->set_crc(BlockChecksum(bytes, position));
  return block;
}

void PutIntoSegment(const std::vector<Share>& shares, const Segment& segment,
                    const ReadFileRequest& request, ReadFileResponse* reply) {
  Require(static_cast<size_t>(request.shmindex_size()) >= shares.size(), "too few pages");
  const auto pageAt = [&](int index) { return segment.At(int64_t{index} * PageLen, PageLen); };
  for (const int index : request.shmindex()) Require(pageAt(index), "a page outside the segment");
  for (const Share& share : shares) {
    char* page = pageAt(request.shmindex(reply->blockinfo_size()));
    share.bytes.copy(page + share.position % PageLen, share.bytes.size());
    AddBlock(share.bytes, share.position, reply);
  }
}

// Makes the payload of a reply. Compresses only pages that lie wholly below `rangeEnd`, even if the
// file ends in them. If the range ends with the file, `rangeEnd` is NoEnd.
std::string ToPayload(const std::vector<Share>& shares, std::optional<uint32_t> compressor,
                      uint64_t rangeEnd, ReadFileResponse* reply) {
  std::string payload;
  payload.reserve(reply->count());
  for (const Share& share : shares) {
    char packed[PageLen];
    size_t length = 0;
    if (compressor && share.position % PageLen == 0 && share.position + PageLen <= rangeEnd) {
      length = CompressPage(*compressor, share.page, packed, share.bytes.size() * 7 / 8);
    }
    const std::string_view bytes = length == 0 ? share.bytes : std::string_view(packed, length);
    payload += bytes;
    ReadResponseBlockInfo* block = AddBlock(bytes, share.position, reply);
    if (length == 0) continue;
    block->set_iscompressed(true);
    if (*compressor > FCT_LZF) block->set_compressortype(*compressor);
  }
  return payload;
}

// Writes.

void CheckLimits(int procedure, const WriteFileRequest& request) {
  uint64_t travelling = 0, count = 0;
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    Require(block.length() > 0 && block.length() <= PageLen, "a block of no or too many bytes");
    if (block.iscompressed()) {
      Require((request.offset() + count) % PageLen == 0, "a compressed block that is no page");
      Require(request.compressortype() <= (procedure == FileWriteMCProc ? FCT_ZLIB : FCT_LZF),
              "a compressor that the procedure doesn't know");
    }
    travelling += block.length();
    count += block.iscompressed() ? PageLen : block.length();
  }
  Require(count == request.count(), "blocks that don't add up to its count");
  Require(count <= MaxWriteCount && travelling <= MaxWritePayload, "too many bytes");
}

// Returns the blocks of a write one after the other, in the form in which they were sent.
class BlockSource {
 public:
  // Takes the blocks from the segment, or from the payload if `segment` is null.
  BlockSource(std::string_view payload, const Segment* segment)
      : payload_(payload), segment_(segment) {}

  // The bytes are valid until the next call.
  std::string_view Next(const WriteRequestBlockInfo& block) {
    if (segment_) return Gather(block);
    Require(block.length() <= payload_.size(), "too short a payload");
    const std::string_view bytes = payload_.substr(0, block.length());
    payload_.remove_prefix(bytes.size());
    return bytes;
  }
  bool AtEnd() const { return payload_.empty(); }

 private:
  // Copies the block, for the client can change its pages between our check and our use.
  std::string_view Gather(const WriteRequestBlockInfo& block) {
    size_t length = 0;
    for (const ShmIovec& piece : block.shmiov()) {
      const char* bytes = segment_->At(piece.base(), piece.len());
      Require(bytes, "a piece outside the segment");
      Require(piece.len() <= block.length() - length, "pieces that are longer than their block");
      memcpy(gathered_ + length, bytes, piece.len());
      length += piece.len();
    }
    Require(length == block.length(), "pieces that are shorter than their block");
    return {gathered_, length};
  }

  std::string_view payload_;
  const Segment* const segment_;
  char gathered_[PageLen];
};

int Decode(const WriteFileRequest& request, std::string_view payload, const Segment* segment,
           Contents::Patch* patch) {
  std::optional<std::string> plain;
  if (request.has_datakey()) {
    Require(request.datakey().key().size() == KeyLen, "a key of the wrong length");
    Require(request.encryptedlength() == payload.size(), "a wrong encrypted length");
    plain = Unseal(request.datakey().key(), payload);
    if (!plain) return EBADE;
    payload = *plain;
  }
  BlockSource source(payload, segment);
  uint64_t position = request.offset();
  for (const WriteRequestBlockInfo& block : request.blockinfo()) {
    std::string_view bytes = source.Next(block);
    if (BlockChecksum(bytes, position) != block.crc()) return EBADE;
    char page[PageLen];
    if (block.iscompressed()) {
      Require(DecompressPage(request.compressortype(), bytes, page), "a block that is garbled");
      bytes = {page, PageLen};
    }
    patch->Append(bytes);
    position += bytes.size();
  }
  Require(source.AtEnd(), "too long a payload");
  return 0;
}

int FindForWrite(const Inodes& inodes, const WriteFileRequest& request, Extent* extent) {
  const Inodes::Reading hold(&inodes);
  if (const int error = FindExtent(inodes, inodes.Find(request.fid()), request.creds(),
                                   Caller::Write, request.checkpermsforowner(), extent)) {
    return error;
  }
  Require(request.offset() >= extent->begin && request.offset() <= extent->end &&
              request.count() <= extent->end - request.offset(),
          "bytes that its fid doesn't hold");
  return 0;
}

void TellOfWrite(const Inodes& inodes, const Extent& extent, const WriteFileRequest& request,
                 WriteFileResponse* reply) {
  reply->set_count(request.count());
  reply->set_islastfilelet(extent.contents->usage().size <= extent.base + extent.end);
  const Inodes::Reading hold(&inodes);
  Inode* file = inodes.Find(extent.file);
  if (!file) return;
  // A write to a chunk before the last one doesn't set the file's times: the client does.
  if (reply->islastfilelet() || !extent.isChunk) file->StampModified();
  if (request.needrespattrs()) file->Describe(reply->mutable_postopattr());
}

// Teaches the node a procedure whose calls have bulk data. `answer` returns the reply's status.
template <class Request, class Reply, class Answer>
void TeachWithBytes(const FileServer& server, int procedure, Answer answer) {
  server.node->Handle<Request, Reply>(
      FileServerProgramId, procedure,
      [node = server.node, answer](const Request& request, Reply* reply, Call& call) {
        int status = EINVAL;
        try {
          status = answer(request, reply, call);
        } catch (const Breach& breach) {
          node->Complain("a " + request.GetTypeName() + " with " + breach.what());
        }
        if (status != 0) reply->Clear();
        reply->set_status(status);
      });
}

}  // namespace

void FileData::Serve(const FileServer& server) {
  server.Read(GetFidMapProc, &GetFidMapRequest::primaryfid, GetFidMap);
  server.Update(AllocateFidProc, &AllocateFidRequest::primaryfid, AllocateFid);
  server.Teach<AdviseFileRequest, AdviseFileResponse>(
      AdviseFileProc, FileServer::Reads, &AdviseFileRequest::fid, [](auto&, auto) { return 0; });
  for (const int procedure : {FileReadProc, FileReadMCProc}) {
    TeachWithBytes<ReadFileRequest, ReadFileResponse>(
        server, procedure, std::bind_front(&FileData::Read, this, server, procedure));
  }
  for (const int procedure : {FileWriteProc, FileWriteMCProc}) {
    TeachWithBytes<WriteFileRequest, WriteFileResponse>(
        server, procedure, std::bind_front(&FileData::Write, this, server, procedure));
    server.node->WatchDelayed(FileServerProgramId, procedure,
                              [this, node = server.node](const Frame& frame) {
                                WriteFileRequest request;
                                if (!request.ParseFromString(frame.message)) request.Clear();
                                return BeginWrite(node, request, frame.bulk);
                              });
  }
}

std::shared_ptr<const Segment> FileData::Attach(int id) {
  std::shared_ptr<const Segment> segment = segments_.Attach(id);
  Require(segment != nullptr, "a segment that can't be attached");
  return segment;
}

int FileData::Read(const FileServer& server, int procedure, const ReadFileRequest& request,
                   ReadFileResponse* reply, Call& call) {
  const FidMsg& where = request.has_dirfid() ? request.dirfid() : request.fid();
  if (const int refusal = server.Gate(where, FileServer::Reads)) return refusal;
  Require(request.count() <= MaxReadCount, "too many bytes");

  Extent extent;
  uint64_t offset, count;
  std::optional<Contents::View> view;
  do {
    if (const int error = FindForRead(*inodes_, request, &extent, reply)) return error;
    Require(request.offset() >= extent.begin, "bytes that its fid doesn't hold");
    if (extent.base % PageLen != 0) return EINVAL;  // the chunk's pages aren't the file's pages
    offset = std::min(request.offset(), extent.end);
    count = std::min<uint64_t>(request.count(), extent.end - offset);
    view = extent.contents->Look(extent.base + offset, count, extent.resizes);
  } while (!view);

  reply->set_count(view->count);
  reply->set_eof(view->eof);
  reply->set_isremote(request.isremote() || readsInPayload_);
  const std::vector<Share> shares = SharesOf(*view, offset);
  if (!reply->isremote()) {
    Require(request.has_shmsegid(), "no segment");
    PutIntoSegment(shares, *Attach(request.shmsegid()), request, reply);
    return 0;
  }
  // A client that asks for its bytes in shared memory expects them uncompressed.
  std::optional<uint32_t> compressor = request.isremote() ? extent.compressor : std::nullopt;
  const uint32_t known = procedure == FileReadMCProc ? request.maxcompressortype() : 0;
  if (compressor && *compressor > known) compressor = FCT_LZF;
  call.bulkOut = ToPayload(shares, compressor, view->eof ? NoEnd : offset + count, reply);
  if (request.isremote() && extent.wireSecurity && !call.bulkOut.empty()) {
    reply->mutable_datakey()->set_key(RandomBytes(KeyLen));
    call.bulkOut = Seal(reply->datakey().key(), call.bulkOut);
    reply->set_encryptedlength(call.bulkOut.size());
  }
  return 0;
}

std::shared_ptr<OpenWrites::Write> FileData::BeginWrite(Node* node, const WriteFileRequest& request,
                                                        const std::string& payload) {
  bool collides;
  std::shared_ptr<OpenWrites::Write> write = writes_.Begin(request, payload, &collides);
  if (collides) {
    node->Complain("two writes to the same bytes under way at once, the later one of " +
                   std::to_string(request.count()) + " at " + std::to_string(request.offset()));
  }
  return write;
}

int FileData::Write(const FileServer& server, int procedure, const WriteFileRequest& request,
                    WriteFileResponse* reply, Call& call) {
  if (const int refusal = server.Gate(request.fid(), FileServer::Updates)) return refusal;
  const auto write = call.watched ? std::static_pointer_cast<OpenWrites::Write>(call.watched)
                                  : BeginWrite(server.node, request, call.bulkIn);
  CheckLimits(procedure, request);
  Require(request.isremote() || request.has_shmsegid(), "no segment");
  const auto segment = request.isremote() ? nullptr : Attach(request.shmsegid());

  // If a truncation has removed the chunk meanwhile, nothing is written, and this looks again.
  for (;;) {
    Extent extent;
    if (const int error = FindForWrite(*inodes_, request, &extent)) return error;
    Contents::Patch patch(extent.base + request.offset(), request.count());
    if (const int error = Decode(request, call.bulkIn, segment.get(), &patch)) return error;
    const auto apply = [&] { return extent.contents->Apply(&patch, extent.resizes); };
    if (!writes_.ApplyOnce(write.get(), apply)) continue;
    TellOfWrite(*inodes_, extent, request, reply);
    return 0;
  }
}

}  // namespace vorl::fs::standin
