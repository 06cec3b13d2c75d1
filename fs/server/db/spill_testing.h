#pragma once

#include <map>
#include <string>
#include <vector>

#include "fs/common/rowfmt/cells/reduce_emitter.h"
#include "fs/server/db/spill_writer.h"

namespace vorl::fs {

inline FidMsg TestFid(uint32_t cid, uint32_t cinum = 33, uint32_t uniq = 44) {
  FidMsg fid;
  fid.set_cid(cid);
  fid.set_cinum(cinum);
  fid.set_uniq(uniq);
  return fid;
}

// A schema with the families 1, 2 and so on. `kinds` has a letter for each: p for a plain one, m
// for in-memory, c for compressed, o for compression that is off, and g for one that is gone.
class TestSchema final : public TableSchemaBase {
 public:
  explicit TestSchema(std::string_view kinds) {
    for (const char kind : kinds) {
      ids.push_back(ids.size() + 1);
      if (kind == 'g') continue;
      SchemaFamily& family = families_[ids.back()];
      family.set_inmemory(kind == 'm');
      if (kind == 'c' || kind == 'o') family.set_compression(kind == 'c' ? FCT_LZ4 : FCT_OFF);
    }
  }

  const SchemaFamily* FindFamily(int id) const override {
    const auto found = families_.find(id);
    return found == families_.end() ? nullptr : &found->second;
  }
  bool ClientCompression() const override { return clientCompression; }

  std::vector<uint32_t> ids;
  bool clientCompression = false;

 private:
  std::map<int, SchemaFamily> families_;
};

// A spill, and its file in memory.
struct TestSpill {
  using Values = std::vector<std::pair<int, std::string>>;

  explicit TestSpill(std::string_view kinds, bool json = false, bool v2 = true,
                     const FidMsg* backing = nullptr)
      : schema(kinds), times(schema.ids), spill(schema.ids, &schema, v2, backing, json) {}

  void Add(const std::string& key, const Values& values) {
    spill.StartRow(StringRef(key));
    for (const auto& [id, value] : values) spill.AddData(id, StringRef(value), nullptr);
    spill.FinishRow({});
  }

  // Writes the spill into `file`. At each flush, tells the writer that the file has got 10 blocks.
  int Write(const SpillWriter::Options& options = {}, const FidMsg& fid = TestFid(7)) {
    file.clear();
    regions.clear();
    if (const int err = writer.Init(&spill, &times, options, &isNewFile)) return err;
    if (isNewFile) writer.UpdateSpillFid(&fid);
    for (SpillWriteRegion r; !r.writeDone;) {
      if (const int err = writer.GetNextWriteRegion(&r)) return err;
      if (r.needFlush) writer.AddSpillUsageNumBlocks(0, 10);
      if (r.len == 0) continue;
      regions.push_back(r);
      std::string bytes;
      for (const iovec& chunk : std::span(r.iovs, r.numIov)) {
        bytes.append(static_cast<const char*>(chunk.iov_base), chunk.iov_len);
      }
      VORL_ASSERT(bytes.size() == r.len);
      if (file.size() < r.offset + r.len) file.resize(r.offset + r.len);
      file.replace(r.offset, r.len, bytes);
    }
    writer.FreeMem();
    return 0;
  }
  const SpillMapEntry& entry() const { return writer.GetSpillMapEntry(); }

  TestSchema schema;
  FamilyInfoBuilder times;
  Spill spill;
  SpillWriter writer;
  bool isNewFile = false;
  std::string file;
  // The regions that have been written, without those that had no bytes. Their `iovs` are no longer
  // valid.
  std::vector<SpillWriteRegion> regions;
};

// Makes bytes of a text such as "00ff 10".
inline std::string FromHex(std::string_view hex) {
  std::string digits, bytes;
  for (const char c : hex) {
    if (c != ' ') digits += c;
  }
  for (size_t i = 0; i < digits.size(); i += 2)
    bytes += std::stoi(digits.substr(i, 2), nullptr, 16);
  return bytes;
}

}  // namespace vorl::fs
