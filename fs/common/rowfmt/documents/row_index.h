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

// Prints every row index that is written. For a debugger to set.
inline bool traceRowIndex = false;

// The index of one document. Document::RowColSerialize fills a new one.
class RowIndexInfo {
 public:
  // In ascending order; they live as long as this does.
  std::vector<StringRef> rowIdxKeys_;
  std::vector<RowIndexEntry> rowIdx_;  // of each key
  RowIndexHeader rowIdxHeader;

  // For the writer: when the document's header has been written.
  void Start(const Document& doc, bool storeFullTs);

  // For the writer: before a field is written at this offset, and after. Whether
  // the field got an entry.
  bool PushAndSave(DocKeyValue* field, uint32_t offset, const DocumentSerializeContext& ctx);
  void Pop() { qualifierChain_.pop_back(); }

  void Print() const;

 private:
  void AddEntry(const DocKeyValue& field, uint32_t offset, const DocumentSerializeContext& ctx);

  Arena arena_;
  std::vector<DocKeyValue*> qualifierChain_;  // the fields being written, outermost first
  uint32_t saveAfterOffset_ = 0;              // of the last entry
};

// The stamps of a node in an index, and back. They are written beside `parent`.
void SetStamps(const TimeDescriptor& node, const TimeAndUniq& parent, bool storeFullTs,
               RowIndexNodeInfo* info);
void GetStamps(const RowIndexNodeInfo& info, TimeDescriptor* node);

}  // namespace vorl::fs
