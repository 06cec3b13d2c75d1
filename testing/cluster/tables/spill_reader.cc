#include "testing/cluster/tables/spill_reader.h"

#include <algorithm>
#include <cstring>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_reducer.h"

namespace vorl::fs::standin {
namespace {

constexpr uint64_t HeaderLen = 12, MaxEntryLen = 2016, FirstRegion = 512 << 10, Unit = 64 << 10;
constexpr size_t RestartInterval = 5, MaxValues = 64, MaxInlineLen = 160, BloomLen = 1000;
constexpr std::string_view EmptyBlock("\0\0\0\0\1\0\0\0", 8);

void Need(bool holds, const char* otherwise) {
  if (!holds) throw SpillBreach(otherwise);
}

uint64_t RoundedUp(uint64_t offset) {
  return (offset + Unit - 1) / Unit * Unit;
}

uint64_t LittleEndian(std::string_view bytes) {
  uint64_t number = 0;
  for (size_t i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
  return number;
}

// Takes pieces off the front of `left`. Throws with the text `tooShort` if `left` ends early.
struct Cursor {
  std::string_view left;
  const char* tooShort;

  std::string_view Take(uint64_t length) {
    Need(length <= left.size(), tooShort);
    const std::string_view taken = left.substr(0, length);
    left.remove_prefix(length);
    return taken;
  }
  uint32_t Fixed(int length = 4) { return LittleEndian(Take(length)); }
  uint64_t Varint() {
    uint64_t number = 0;
    for (int shift = 0;; shift += 7) {
      Need(shift < 35, "a varint has more than five bytes");
      const uint64_t byte = Fixed(1);
      number |= (byte & 0x7F) << shift;
      if (byte < 0x80) return number;
    }
  }
  // Reads `count` lengths, and behind them a record of each length.
  std::vector<std::string_view> Records(size_t count) {
    Cursor lengths = {Take(4 * count), tooShort};
    std::vector<std::string_view> records;
    while (records.size() < count) records.push_back(Take(lengths.Fixed()));
    return records;
  }
};

template <class Message>
Message Parsed(std::string_view bytes, const char* otherwise) {
  Message message;
  Need(message.ParseFromArray(bytes.data(), bytes.size()), otherwise);
  return message;
}

struct BlockEntry {
  std::string key;
  std::string_view value;
};

std::vector<BlockEntry> ReadBlock(std::string_view block) {
  Need(block.size() >= EmptyBlock.size(), "a block is shorter than an empty one");
  const uint64_t count = LittleEndian(block.substr(block.size() - 4));
  Need(count >= 1 && 4 * count + 4 <= block.size(), "a block's count of restarts doesn't fit it");
  const size_t length = block.size() - 4 * count - 4;
  Cursor in = {block.substr(0, length), "an entry runs past its block"};
  Cursor restarts = {block.substr(length, 4 * count), "a block has too few restarts"};
  if (length == 0) Need(restarts.Fixed() == 0, "an empty block has a restart behind its start");

  std::vector<BlockEntry> entries;
  while (!in.left.empty()) {
    const bool restartsHere = entries.size() % RestartInterval == 0;
    if (restartsHere) {
      Need(restarts.Fixed() == length - in.left.size(), "a restart isn't at every fifth entry");
    }
    const std::string_view last = entries.empty() ? std::string_view() : entries.back().key;
    const uint64_t shared = in.Varint(), own = in.Varint(), valueLength = in.Varint();
    Need(shared <= (restartsHere ? 0 : last.size()), "a key shares more than it can");
    std::string key = std::string(last.substr(0, shared)).append(in.Take(own));
    Need(entries.empty() || key > last, "the keys of a block don't rise");
    entries.push_back({std::move(key), in.Take(valueLength)});
  }
  Need(restarts.left.empty(), "a block has too many restarts");
  return entries;
}

void CheckRowIndex(std::string_view record) {
  Cursor in = {record, "a row index is cut short"};
  Parsed<RowIndexHeader>(in.Take(in.Fixed()), "a row index's header doesn't parse");
  for (const BlockEntry& entry : ReadBlock(in.left)) {
    Parsed<RowIndexEntry>(entry.value, "an entry of a row index doesn't parse");
  }
}

void NeedZeros(std::string_view file, uint64_t from, uint64_t to) {
  Need(file.substr(0, to).find_first_not_of('\0', from) == file.npos,
       "something is written between the file's areas");
}

uint64_t Murmur(std::string_view bytes) {
  constexpr uint64_t Factor = 0xC6A4A7935BD1E995;
  uint64_t hash = 0xDEADF00D ^ bytes.size() * Factor;
  for (; bytes.size() >= 8; bytes.remove_prefix(8)) {
    const uint64_t word = LittleEndian(bytes.substr(0, 8)) * Factor;
    hash = (hash ^ (word ^ word >> 47) * Factor) * Factor;
  }
  if (!bytes.empty()) hash = (hash ^ LittleEndian(bytes)) * Factor;
  hash = (hash ^ hash >> 47) * Factor;
  return hash ^ hash >> 47;
}

}  // namespace

bool BloomHas(std::string_view filter, uint32_t bitsPerKey, std::string_view key) {
  const uint64_t hash = Murmur(key);
  std::string bytes;
  for (int shift = 0; shift < 64; shift += 8) bytes.push_back(static_cast<char>(hash >> shift));
  const uint64_t step = Murmur(bytes);
  const uint64_t probes = std::clamp<uint64_t>(bitsPerKey * 0.69, 1, 30);
  for (uint64_t i = 0; i < probes && !filter.empty(); ++i) {
    const uint64_t bit = (hash + i * step) % (8 * filter.size());
    if (!(filter[bit / 8] >> bit % 8 & 1)) return false;
  }
  return !filter.empty();
}

SpillReader::SpillReader(std::string_view file, const Schema& schema) : schema_(schema) {
  Cursor in = {file, "the file ends within its header, key index, entry or filter"};
  Need(in.Take(4) == "SPIL", "the magic is wrong");
  const uint32_t indexLength = in.Fixed();
  in.Take(1);  // the spill's index, which the server chooses
  smeSize_ = in.Fixed(2);
  Need(in.Fixed(1) == 0, "the header's unused byte is used");
  Need(smeSize_ <= MaxEntryLen, "the entry is longer than its place");
  const std::string_view index = in.Take(indexLength);
  entry_ = Parsed<SpillMapEntry>(in.Take(smeSize_), "the entry doesn't parse");
  Need(entry_.keyidxoffset() == HeaderLen && entry_.keyidxlength() == indexLength,
       "entry and header differ on where the key index is");
  Need(entry_.keyidxfmtversion() == 1 || entry_.keyidxfmtversion() == 2,
       "the key entries have another version");
  Need(!entry_.has_bloom() && !entry_.has_usage() && !entry_.has_smesize(),
       "the file's entry has what only a request brings");
  Need(!entry_.has_backingbucketfid(), "the values lie in another file");
  Need(entry_.hasrowmetainfo() == (schema.attr.json() && !entry_.families().empty()) &&
           entry_.hasrowmetainfo() == entry_.has_basetime(),
       "documents, and only they, need row meta info and its base time");
  Need(!entry_.has_bloomlength() || entry_.bloomoffset() == in.left.data() - file.data(),
       "the filter doesn't follow the entry");
  const std::string_view filter = in.Take(entry_.bloomlength());

  ReadRegions(file, file.size() - in.left.size(),
              HeaderLen + indexLength + MaxEntryLen + filter.size());
  ReadKeyIndex(index);
  for (const Region& region : regions_) {
    Need(region.hasValues, "a family of the entry has no value");
    Need(region.left.empty(), "a region is longer than its values");
  }
  for (const RowWrite& row : rows_) {
    Need(!entry_.has_bloomlength() || BloomHas(filter, entry_.bloombitsperkey(), row.key),
         "a key isn't in the file's bloom filter");
  }
}

void SpillReader::ReadRegions(std::string_view file, uint64_t indexEnd, uint64_t reserved) {
  uint64_t end = indexEnd, next = reserved < FirstRegion ? FirstRegion : RoundedUp(reserved);
  for (const SpillMapEntry::FamilyEntry& family : entry_.families()) {
    const SchemaFamily* known = schema_.Family(family.id());
    Need(known, "a family isn't the table's");
    for (const Region& other : regions_) Need(other.family->id() != family.id(), "a family twice");
    const TimeRange& range = family.timerange();
    Need(range.has_mints() && range.has_maxts() && range.mints() <= range.maxts(),
         "a family has no time range");
    regions_.push_back({&family, {}});
    Need(family.has_offset() == (family.length() > 0), "a region lacks its place or its length");
    if (family.length() == 0) continue;

    const bool isCompressed = known->has_compression() && known->compression() != FCT_OFF;
    const uint64_t start = isCompressed ? RoundedUp(next) : next;
    Need(family.offset() == start, "a region isn't where it belongs");
    Need(start + family.length() <= file.size(), "the file ends within a region");
    NeedZeros(file, end, start);
    regions_.back().left = file.substr(start, family.length());
    end = start + family.length();
    next = isCompressed ? RoundedUp(end) : end;
  }
  NeedZeros(file, end, file.size());
}

void SpillReader::ReadKeyIndex(std::string_view index) {
  Cursor in = {index, "a block runs past the key index"};
  const std::vector<BlockEntry> handles = ReadBlock(in.Take(entry_.ldbidxlength()));
  const size_t dataLength = in.left.size();
  const std::string* separator = nullptr;
  for (const BlockEntry& handle : handles) {
    Need(handle.value.size() == 8, "a handle hasn't eight bytes");
    Need(LittleEndian(handle.value.substr(0, 4)) == dataLength - in.left.size(),
         "the data blocks don't follow each other");
    std::vector<BlockEntry> rows = ReadBlock(in.Take(LittleEndian(handle.value.substr(4))));
    Need(!rows.empty(), "a data block is empty");
    Need(!separator || *separator < rows.front().key, "a separator reaches into the next block");
    Need(rows.back().key <= handle.key, "a separator lies below a key of its block");
    separator = &handle.key;
    for (BlockEntry& row : rows) ReadRow(std::move(row.key), row.value);
  }
  Need(in.left == EmptyBlock, "the key index doesn't end with an empty block");
}

SpillReader::Region& SpillReader::RegionOf(int family) {
  for (Region& region : regions_) {
    if (region.family->id() == family) return region;
  }
  throw SpillBreach("a value's family isn't in the entry");
}

void SpillReader::ReadRow(std::string key, std::string_view keyEntry) {
  Cursor in = {keyEntry, "a key entry is cut short"};
  const uint32_t word = in.Fixed();
  const size_t count = word & 0x3FF, inlineLength = word >> 10 & 0x3FF;
  Need(count >= 1 && count <= MaxValues, "a row has no value, or too many");
  Need(inlineLength <= MaxInlineLen, "an inline area is too long");
  Need(word >> 20 == 0, "a descriptor's unused bits are used");
  Cursor values = {in.Take(12 * count), in.tooShort};
  const std::string_view inlined = in.Take(inlineLength);

  RowWrite& row = rows_.emplace_back(RowWrite{keys_.emplace_back(std::move(key))});
  size_t rowIndexes = 0;
  std::string used(inlineLength, false);
  while (row.families.size() < count) {
    const uint32_t head = values.Fixed();
    const uint64_t offset = values.Fixed(), length = values.Fixed();
    const int id = head & 0x3FFFFFFF;
    rowIndexes += head >> 30 & 1;
    for (const FamilyBytes& other : row.families) Need(other.id != id, "a row has a family twice");
    Need(length > 0, "a value is empty");
    Region& region = RegionOf(id);
    region.hasValues = true;
    if (head >> 31) {
      Need(offset + length <= inlineLength, "a value lies outside the inline area");
      Need(used.find(true, offset) >= offset + length, "inlined values overlap");
      used.replace(offset, length, length, true);
      row.families.push_back({id, inlined.substr(offset, length)});
    } else {
      Need(length <= region.left.size(), "a value lies outside its region");
      Need(offset == region.family->length() - region.left.size(),
           "the values of a region don't follow each other");
      row.families.push_back({id, region.left.substr(0, length)});
      region.left.remove_prefix(length);
    }
    if (!schema_.attr.json()) CheckCells(row.families.back());
  }
  Need(used.find('\0') == used.npos, "an inline area is longer than its values");

  for (const std::string_view record : in.Records(rowIndexes)) CheckRowIndex(record);
  const std::vector<std::string_view> metaInfo = in.Records(entry_.hasrowmetainfo() ? count : 0);
  for (size_t i = 0; i < metaInfo.size(); ++i) CheckMetaInfo(metaInfo[i], row.families[i].bytes);
  Need(in.left.empty(), "a key entry is longer than its sections");
}

void SpillReader::CheckCells(const FamilyBytes& value) {
  const TimeRange& range = RegionOf(value.id).family->timerange();
  RowColParseCtx in(value.bytes.data(), value.bytes.size());
  for (;;) {
    Need(RowColParseNext(&in) == 0, "a value is no cell stream");
    if (in.state == RowColParseCtx::kFinished) return;
    if (in.state == RowColParseCtx::kFoundBaseTS || in.state == RowColParseCtx::kFoundField ||
        in.value.type == kRowColMap) {
      continue;
    }
    const int64_t time = in.rctime.cellTS_;
    // A cell without a time gets that of the import, which isn't known yet.
    Need(time == kRowColDefaultVersion ? range.mints() <= 0 && range.maxts() == INT64_MAX
                                       : range.mints() <= time && time <= range.maxts(),
         "a cell lies outside its family's time range");
  }
}

void SpillReader::CheckMetaInfo(std::string_view record, std::string_view document) const {
  RowIndexHeader header;
  Need(RowColDecoder::DecodeRowIndexHeader(document.data(), document.size(), &header) == 0,
       "a value is no document");
  const RowIndexHeader stored = Parsed<RowMetaInfo>(record, "row meta info doesn't parse").rih();
  const RowTime& base = header.baserowtime();
  Need(stored.baserowtime().has_time() &&
           entry_.basetime() - stored.baserowtime().time() == base.time() &&
           stored.baserowtime().uniq() == base.uniq(),
       "row meta info has another base time than its document");
  for (const auto timeOf : {&RowIndexNodeInfo::createtime, &RowIndexNodeInfo::updatetime,
                            &RowIndexNodeInfo::deletetime}) {
    const RowTime& before = (stored.rootinfo().*timeOf)();
    const RowTime& time = (header.rootinfo().*timeOf)();
    Need(base.time() - before.time() == time.time() && base.uniq() - before.uniq() == time.uniq(),
         "row meta info has other stamps than its document");
  }
}

void SpillReader::CheckKeys(std::string_view startKey, std::string_view endKey) const {
  Need(!rows_.empty(), "the spill has no rows");
  Need(rows_.front().key == startKey, "StartKey isn't the first key");
  Need(rows_.back().key == endKey, "EndKey isn't the last key");
}

void SpillReader::CheckEntry(const SpillMapEntry& sent) const {
  Need(sent.smesize() == smeSize_, "SmeSize isn't the header's");
  Need(sent.usage().numrows() == std::ssize(rows_), "NumRows isn't the number of rows");
  Need(sent.bloom().size() == BloomLen, "the bloom filter has another length");
  Need(sent.bloombitsperkey() == 8 * BloomLen / std::max<size_t>(rows_.size(), 1),
       "BloomBitsPerKey doesn't fit the number of rows");
  for (const RowWrite& row : rows_) {
    Need(BloomHas(sent.bloom(), sent.bloombitsperkey(), row.key),
         "a key isn't in the bloom filter");
  }
  SpillMapEntry rest = sent;
  rest.clear_bloom();
  rest.clear_usage();
  rest.clear_smesize();
  Need(rest.SerializeAsString() == entry_.SerializeAsString(),
       "the request's entry isn't the file's");
}

}  // namespace vorl::fs::standin
