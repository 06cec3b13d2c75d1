#include "fs/common/rowfmt/documents/row_index.h"

#include <cinttypes>
#include <cstdio>

#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/common/rowfmt/documents/row_index_key.h"

namespace vorl::fs {
namespace {

void SetStamp(const TimeAndUniq& stamp, RowTime* time) {
  time->set_time(stamp.time_);
  time->set_uniq(stamp.uniq_);
}

TimeAndUniq GetStamp(const RowTime& time) {
  return {time.time(), time.uniq()};
}

void FillHeader(const Document& doc, bool storeFullTs, RowIndexHeader* header) {
  SetStamp(doc.GetRowTs(), header->mutable_baserowtime());
  SetStamps(doc, doc.GetRowTs(), storeFullTs, header->mutable_rootinfo());
  header->mutable_rootinfo()->set_hasdeletes(doc.HasDeletes());
}

void PrintStamp(const char* name, const RowTime& time) {
  printf("%s=%" PRIx64 ".%" PRIx32, name, time.time(), time.uniq());
}

void PrintStamps(const RowIndexNodeInfo& info) {
  PrintStamp("u", info.updatetime());
  PrintStamp(", d", info.deletetime());
  PrintStamp(", c", info.createtime());
}

}  // namespace

void SetStamps(const TimeDescriptor& node, const TimeAndUniq& parent, bool storeFullTs,
               RowIndexNodeInfo* info) {
  const auto asRead = [&](const TimeAndUniq& stamp) {
    return StampAsRead(stamp, parent, storeFullTs);
  };
  SetStamp(asRead(node.GetCreateTime()), info->mutable_createtime());
  SetStamp(asRead(node.GetUpdateTime()), info->mutable_updatetime());
  SetStamp(asRead(node.GetDeleteTime()), info->mutable_deletetime());
}

void GetStamps(const RowIndexNodeInfo& info, TimeDescriptor* node) {
  node->SetCreateTime(GetStamp(info.createtime()));
  node->SetUpdateTime(GetStamp(info.updatetime()));
  node->SetDeleteTime(GetStamp(info.deletetime()));
}

void RowIndexInfo::Start(const Document& doc, bool storeFullTs) {
  FillHeader(doc, storeFullTs, &rowIdxHeader);
}

bool RowIndexInfo::PushAndSave(DocKeyValue* field, uint32_t offset,
                               const DocumentSerializeContext& ctx) {
  StringRef key;
  if (offset - saveAfterOffset_ > kRowIndexInterval) {
    key = getStackKey(&arena_, qualifierChain_, field, ctx, false);
  }
  if (!key.empty()) {
    rowIdxKeys_.push_back(key);
    saveAfterOffset_ = offset;
    AddEntry(*field, offset, ctx);
  }
  qualifierChain_.push_back(field);
  return !key.empty();
}

void RowIndexInfo::AddEntry(const DocKeyValue& field, uint32_t offset,
                            const DocumentSerializeContext& ctx) {
  RowIndexEntry& entry = rowIdx_.emplace_back();
  entry.set_offset(offset);
  SetStamps(field, *ctx.parentTs, ctx.storeFullTs_, entry.add_ancestorsinfo());
  TimeAndUniq parent = ctx.rowTs;
  for (const DocKeyValue* ancestor : qualifierChain_) {
    SetStamps(*ancestor, parent, ctx.storeFullTs_, entry.add_ancestorsinfo());
    parent = StampAsRead(ancestor->GetUpdateTime(), parent, ctx.storeFullTs_);
  }
}

void RowIndexInfo::Print() const {
  for (size_t i = 0; i < rowIdx_.size(); ++i) {
    const StringRef& key = rowIdxKeys_[i];
    printf(" Entry %zu - key: ", i);
    fwrite(key.data_, 1, key.size_, stdout);
    printf(" (%" PRIu64 ") - offset %" PRIu64, key.size_, rowIdx_[i].offset());
    for (int j = 0; j < rowIdx_[i].ancestorsinfo_size(); ++j) {
      printf("(%d: ", j);
      PrintStamps(rowIdx_[i].ancestorsinfo(j));
      printf(") ");
    }
  }
  PrintStamp("(root: basetime", rowIdxHeader.baserowtime());
  printf(", hasDeletes=%u, ", rowIdxHeader.rootinfo().hasdeletes());
  PrintStamps(rowIdxHeader.rootinfo());
  printf(", bs=%zu) \n", rowIdxHeader.ByteSizeLong());
}

int Document::ParseRowIndexHeaderFromRowCol(ByteReader* in, RowIndexHeader* header) {
  Arena arena;
  Document doc(&arena, true, false);
  DocumentSerializeContext ctx;
  const int err = doc.ParseDocHeader(in, &ctx);
  if (!err) FillHeader(doc, true, header);
  return err;
}

void Document::ParseFromRowIndexHeader(const RowIndexHeader& header) {
  SetRowTs(GetStamp(header.baserowtime()));
  GetStamps(header.rootinfo(), this);
  SetHasDeletes(header.rootinfo().hasdeletes());
  sorted_ = true;
}

}  // namespace vorl::fs
