/*
 * Rebuilds documents from byte ranges and reduces them to the wanted fields. For each read,
 * DecodePartialJsonDocFromBuffer places a reader and calls ParseDocFromPartialRowCol, which either
 * skips the document's header or opens the documents around the index entry, and then parses
 * fields until the input or the root ends. PartialParse keeps the open documents as a stack,
 * around_, which decides where a field is added, its depth and its parent's time. In the end a
 * reducer merges the parts into one document.
 */
#include "fs/common/rowfmt/documents/partial_decode.h"

#include <algorithm>
#include <cstdio>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/common/rowfmt/documents/row_index_key.h"

namespace vorl::fs {
namespace {

// The bytes that a value takes, once its field's header has been read.
uint32_t ValueLength(const DocKeyValue& field) {
  const FIELDTYPE type = field.GetType();
  if (const uint32_t width = FixedWidth(type)) return width;
  return type == FIELD_TYPE_NULL || type == FIELD_TYPE_BOOL ? 0 : field.GetValueLen();
}

// Reads a part of a document. It may begin inside nested documents, and then goes on behind their
// ends.
class PartialParse {
 public:
  PartialParse(ByteReader* in, Arena* arena, const RowIndexHeader& header, const StringRef& target)
      : in_(in), arena_(arena), root_(Document::Alloc(arena, true, false)), target_(target) {
    root_->ParseFromRowIndexHeader(header);
    root_->InitContext(true, &ctx_);
    ctx_.targetKey = target;
  }

  Document* root() const { return root_; }

  int SkipHeader();
  int OpenDocumentsAround(const RowIndexEntry* entry, const StringRef& entryKey);
  int ParseFields();

 private:
  Document* innermost() const {
    return around_.empty() ? root_ : around_.back()->GetValue()->GetDocument();
  }
  int Open(DocKeyValue* field);
  int ParseField();
  bool EnclosesTarget(const DocKeyValue& field);

  ByteReader* const in_;
  Arena* const arena_;
  Document* const root_;
  const StringRef target_;
  DocumentSerializeContext ctx_;
  std::vector<DocKeyValue*> around_;  // fields whose documents are open, outermost first
  TimeDescriptor::Siblings siblings_;
};

int PartialParse::SkipHeader() {
  // A compressed document can't be read in parts, for all offsets are those of the uncompressed
  // one.
  if (in_->Left() && in_->buf[in_->i] & RootTimeDescriptor::kHasCompression) return EINVAL;
  // Parses into a document that is thrown away, only to move the reader on: the root already has
  // its data from the row index header.
  DocumentSerializeContext ctx;
  return Document::Alloc(arena_, true, false)->ParseDocHeader(in_, &ctx);
}

int PartialParse::OpenDocumentsAround(const RowIndexEntry* entry, const StringRef& entryKey) {
  const int numLevels = static_cast<int>(getNumLevels(entryKey));
  // The key a\0b has 3 levels, so the entry needs 2 ancestors, the root at 0 and a at 1. The loop
  // opens a but not b, for the reader stands before b itself.
  if (!entry || entry->ancestorsinfo_size() < numLevels - 1) return EINVAL;
  const char* name = entryKey.data_;
  for (int level = 1; level < numLevels - 1; ++level) {
    const char* end = std::find(name, entryKey.data_ + entryKey.size_, '\0');
    DocKeyValue* field = DocKeyValue::AllocWithValue(arena_, false);
    field->SetKeyValue(name, static_cast<uint32_t>(end - name), field->GetValue());
    field->setOrderOfField(DocKeyValue::kUnknownOrder);
    GetStamps(entry->ancestorsinfo(level), field);
    if (const int err = Open(field)) return err;
    name = end + 1;
  }
  return 0;
}

int PartialParse::Open(DocKeyValue* field) {
  if (around_.size() == kMaxDocumentDepth) return EINVAL;
  // Must come before push_back, or innermost would be the field's own document and the field would
  // be added to itself.
  innermost()->AppendElement(field, false);
  field->SetDocument(Document::Alloc(arena_, false, false));
  around_.push_back(field);
  siblings_ = {};
  return 0;
}

int PartialParse::ParseFields() {
  while (in_->Left()) {
    if (in_->buf[in_->i] != FIELD_TYPE_EOD) {
      const int err = ParseField();
      // Input that ends within a field is normal for a part, so what was read before stands.
      if (err) return err == kPartialInput ? 0 : err;
      continue;
    }
    // An end mark with no open document is that of the root, and what lies behind it isn't read.
    if (around_.empty()) return 0;
    in_->Take(1);
    around_.pop_back();
    siblings_ = {};
  }
  return 0;
}

// Answers kPartialInput if the input ends within the field.
int PartialParse::ParseField() {
  // Set again for each field, as around_ may have changed. Fields at the root take the row's time
  // as their parent's.
  ctx_.parentTs = around_.empty() ? &ctx_.rowTs : &around_.back()->GetUpdateTime();
  ctx_.depth = static_cast<uint32_t>(around_.size());
  DocKeyValue* field = DocKeyValue::AllocWithValue(arena_, false);
  if (const int err = field->ParseHead(in_, ctx_, &siblings_)) return err;
  if (ValueLength(*field) > in_->Left()) {
    // With 200 bytes left, a document of 500 that holds the target is opened, and ParseFields goes
    // on with its first fields. Any other field that is cut short ends the parse.
    return EnclosesTarget(*field) ? Open(field) : kPartialInput;
  }
  if (field->ParseValue(in_, &ctx_) != 0) return EINVAL;
  innermost()->AppendElement(field, false);
  return 0;
}

bool PartialParse::EnclosesTarget(const DocKeyValue& field) {
  if (field.GetType() != FIELD_TYPE_DOCUMENT) return false;
  const StringRef key = getStackKey(arena_, around_, &field, ctx_, true);
  // For the target a\0b the key a fits, as the byte behind it is '\0'. The target ab doesn't,
  // though it starts with a. The size check comes first and keeps the index within the target.
  return target_.size_ > key.size_ && target_.data_[key.size_] == '\0' &&
         target_.view().starts_with(key.view());
}

}  // namespace

uint32_t getNumLevels(const StringRef& key) {
  return static_cast<uint32_t>(std::count(key.data_, key.data_ + key.size_, '\0')) + 2;
}

Document* ParseDocFromPartialRowCol(ByteReader* in, Arena* arena, const RowIndexEntry* entry,
                                    const StringRef& entryKey, const StringRef& targetKey,
                                    const RowIndexHeader& header, uint32_t readOffset) {
  PartialParse parse(in, arena, header, targetKey);
  int err = readOffset ? parse.OpenDocumentsAround(entry, entryKey) : parse.SkipHeader();
  if (!err) err = parse.ParseFields();
  return err ? nullptr : parse.root();
}

int RowColDecoder::DecodePartialJsonDocFromBuffer(Arena* arena, const FamilyConstraint& wanted,
                                                  std::span<const PartialReadInfo> reads,
                                                  const TimeAndUniq* rowTs, bool insertionOrder,
                                                  Document** out) {
  *out = nullptr;
  if (reads.size() > wanted.fields.size()) return EINVAL;
  const PartialReadInfo* bytes = nullptr;  // the last read that has bytes
  std::vector<Document*> parts;
  // reads[i] belongs to fields[i]. There may be fewer reads than fields, and the reducer still
  // gets all fields.
  for (size_t i = 0; i < reads.size(); ++i) {
    const PartialReadInfo& read = reads[i];
    if (!read.skipRead) bytes = &read;
    if (!bytes || !read.rowIdxHdr) return EINVAL;
    ByteReader in(bytes->buf.data_, static_cast<uint32_t>(bytes->buf.size_), true);
    // With bytes from 70000 on, a read at 70100 starts at position 100. The subtraction is
    // unsigned, so an offset before the bytes wraps round to a large number, which the next check
    // is there to refuse.
    in.i = read.readOffset - bytes->readOffset;
    if (in.i > in.size) return EINVAL;
    const StringRef target = convertToComparable(wanted.fields[i], arena);
    parts.push_back(ParseDocFromPartialRowCol(&in, arena, read.startRIE, read.startKey, target,
                                              *read.rowIdxHdr, read.readOffset));
    if (!parts.back()) return EINVAL;
  }
  RowColReducer reducer;
  reducer.InitRCReducer({.familyId = wanted.familyId,
                         .fields = wanted.fields,
                         .insertionOrder = insertionOrder,
                         .isFinalReduce = true});
  const int err = reducer.Reduce(arena, parts, nullptr, out);
  if (err) printf("Failed to reduce %zu docs, err %u\n", parts.size(), err);
  // The reduce may leave nothing, and then there is no document to stamp. Otherwise the caller's
  // row time replaces the one that the document has.
  if (*out && rowTs) (*out)->SetRowTs(*rowTs);
  return err;
}

}  // namespace vorl::fs
