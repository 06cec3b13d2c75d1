#pragma once

#include <vector>

#include "fs/common/rowfmt/documents/document.h"
#include "fs/proto/dbserver.pb.h"

// Where to begin reading inside a large document.
//
// While a document is written, an entry is made about every 64 KiB: the offset at
// which a field begins, its key (row_index_key.h), and the stamps of the field
// and of the fields around it, from the outermost in. Stamps in the bytes are
// relative to those around them, so these are what a reader needs to begin there.
// All stamps are what a reader of the whole document would see.
namespace vorl::fs {

// More bytes than this lie between two entries, and before the first.
inline constexpr uint32_t kRowIndexInterval = 65536;

// If set, every row index that is written is also printed. Set this in a debugger.
inline bool traceRowIndex = false;

// The index of one document. Document::RowColSerialize fills a new one.
class RowIndexInfo {
 public:
  // The keys, in ascending order. They live as long as this object.
  std::vector<StringRef> rowIdxKeys_;
  std::vector<RowIndexEntry> rowIdx_;  // one for each key
  RowIndexHeader rowIdxHeader;

  // The writer calls this when it has written the document's header.
  void Start(const Document& doc, bool storeFullTs);

  // The writer calls PushAndSave before it writes a field at this offset, and Pop after it.
  // PushAndSave answers whether the field got an entry.
  bool PushAndSave(DocKeyValue* field, uint32_t offset, const DocumentSerializeContext& ctx);
  void Pop() { qualifierChain_.pop_back(); }

  void Print() const;

 private:
  void AddEntry(const DocKeyValue& field, uint32_t offset, const DocumentSerializeContext& ctx);

  Arena arena_;
  std::vector<DocKeyValue*> qualifierChain_;  // the fields being written, outermost first
  uint32_t saveAfterOffset_ = 0;              // the last entry's offset, or 0
};

// SetStamps puts a node's stamps into an index entry, as a reader of the document will see them:
// they are written relative to `parent`. GetStamps takes them out again.
void SetStamps(const TimeDescriptor& node, const TimeAndUniq& parent, bool storeFullTs,
               RowIndexNodeInfo* info);
void GetStamps(const RowIndexNodeInfo& info, TimeDescriptor* node);

}  // namespace vorl::fs
