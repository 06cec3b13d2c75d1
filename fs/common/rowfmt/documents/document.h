#pragma once

#include <new>

#include "fs/common/rowfmt/byte_cursor.h"
#include "fs/common/rowfmt/documents/array_index.h"
#include "fs/common/rowfmt/documents/doc_value.h"
#include "fs/common/rowfmt/documents/field_name.h"
#include "fs/common/rowfmt/documents/json_record_base.h"
#include "fs/common/rowfmt/documents/time_descriptor.h"

// JSON documents.
//
// A Document is a node of a tree: the root, a nested document or an array. Its
// children are DocKeyValues (a name or an array index, three stamps, an order
// number), each with one DocValue; a value of type DOCUMENT or ARRAY points to
// the next Document.
//
// Memory. All of it lives in one Arena and dies with it; nothing is freed or
// moved before. Names, strings, binary values and decimals' digits are NOT
// copied: they point to the caller's bytes (a name into the path that set it),
// or into the buffer that was parsed, and those must live as long as the
// document. CopyToArena makes a document that borrows nothing.
//
// A removed child leaves a null in the child list; every walk skips it.
// Nothing here locks: a document belongs to one thread at a time.
//
// Where things are:
//
//   byte_cursor       reading and writing bytes, PrinterCB
//   time_descriptor   stamps           array_index      keys of array elements
//   size_descriptor   packed lengths   doc_value        types and values
//   document          the tree: nodes, children
//   document_context  what one size pass, write or parse carries along
//   document_write, document_parse     the row format
//   document_sort     the order of fields
//   field_path        paths such as a.b[3].c
//   document_ops      fields by their names, indexes and paths
//   document_record   Document as a JsonRecordBase; json_record is the other one
//   document_copy, document_text       copies and equality; the printed form
//   document_check    what callers may assert about a document
//   doc_value_compare, doc_value_cast  values compared; values cast for indexes
//   body_compression  bodies in compressed chunks
//   family_split      a document as its column families store it
//   document_merge    versions of a document (RowColReducer); projection: what is wanted of it
//   row_index_key, row_index           where to begin reading inside a large document
//   partial_decode                     documents from parts of their bytes
namespace vorl::fs {

struct DocumentSerializeContext;
struct JsonParserCallbacks;
class GatheredWriter;
class JsonFieldNameParser;
class JsonRecord;
class RowIndexHeader;
class RowIndexInfo;

// The greatest depth of a document. Functions that walk a document by recursion have half of a Java
// thread's stack for this. A deeper document is neither written nor read.
inline constexpr uint32_t kMaxDocumentDepth = 1000;

// A field of a document, or an element of an array.
class DocKeyValue : public TimeDescriptor {
 public:
  DocKeyValue(Arena* arena, bool isArrayElement)
      : TimeDescriptor(arena), isArrayElement_(isArrayElement) {}

  static DocKeyValue* Alloc(Arena* arena, bool isArrayElement);

  // Allocates the field together with a value that isn't set yet, and an array element's key too.
  static DocKeyValue* AllocWithValue(Arena* arena, bool isArrayElement);

  // In an array the name is a decimal number.
  void SetKeyValue(const char* name, uint32_t length, DocValue* value) {
    if (isArrayElement_) {
      SetArrayAbsIndexAndValue(ArrayIndexDescriptor::IndexFromText(name, length), value);
      return;
    }
    key_ = name;
    keySize_ = length;
    value_ = value;
  }
  void SetArrayAbsIndexAndValue(uint32_t index, DocValue* value);
  void SetArrayKeyValue(ArrayIndexDescriptor* key, DocValue* value);
  void SetValue(DocValue* value) { value_ = value; }
  void SetDocument(Document* doc);  // makes a new value that holds `doc`

  const char* GetKey() const { return isArrayElement_ ? nullptr : key_; }
  uint32_t GetKeyLen() const { return keySize_; }
  DocValue* GetValue() const { return value_; }
  uint32_t GetValueLen() const { return valueSize_; }
  FIELDTYPE GetType() const { return value_ ? value_->type : FIELD_TYPE_EOD; }
  OPTYPE GetOpType() const { return value_->opType; }
  bool IsArrayElement() const { return isArrayElement_; }
  ArrayIndexDescriptor* GetArrayIndexDescriptor() const {
    return isArrayElement_ ? arrayIndexDescriptor_ : nullptr;
  }

  // The place where the field was inserted into its document.
  static constexpr uint32_t kUnknownOrder = INT32_MAX;
  uint32_t getOrderOfField() const { return orderOfField_; }
  void setOrderOfField(uint32_t order) { orderOfField_ = order; }
  bool HasProjectedField() const { return hasProjectedField_; }
  void SetHasProjectedField(bool v) { hasProjectedField_ = v; }

  // Whether this is a deleted field, as an update stores it.
  bool IsDelete() const { return GetType() == FIELD_TYPE_NULL && MarksDeletion(); }

  // document_sort.cc
  int32_t CompareKey(const DocKeyValue* other) const;
  static bool Comparator(const DocKeyValue* a, const DocKeyValue* b);

  // document_copy.cc
  DocKeyValue* CopyToArena(Arena* arena, uint32_t depth = 0) const;

  // doc_value_cast.cc
  DocValue* CastTo(uint32_t castType, uint32_t castStringLength, Arena* arena) const;

  // document_text.cc: prints the field to buffer + *offset and moves *offset behind the text. The
  // text is for people, and is cut when little room is left.
  void ToString(char* buffer, uint32_t length, uint32_t* offset, bool detail) const;
  void printOrder() const;

  // document_write.cc
  uint64_t GetRowColSerializedSize(DocumentSerializeContext* ctx);
  int RowColSerialize(GatheredWriter* out, DocumentSerializeContext* ctx) const;

  // document_parse.cc: these read a field that comes from AllocWithValue. ParseHead reads all that
  // stands before the value, ParseValue the value.
  int ParseHead(ByteReader* in, const DocumentSerializeContext& ctx, Siblings* siblings);
  int ParseValue(ByteReader* in, DocumentSerializeContext* ctx);

 private:
  friend class Document;

  uint64_t GetValueSize() const;
  const uint8_t* ParseDescriptors(const uint8_t* p, const DocumentSerializeContext& ctx,
                                  Siblings* siblings);

  bool isArrayElement_;
  bool hasProjectedField_ = false;
  uint32_t keySize_ = 0;
  union {
    const char* key_ = nullptr;
    ArrayIndexDescriptor* arrayIndexDescriptor_;
  };
  DocValue* value_ = nullptr;
  uint32_t valueSize_ = 0;  // the value's length, when it was last measured or parsed
  uint32_t orderOfField_ = 0;
};

inline DocKeyValue* DocKeyValue::AllocWithValue(Arena* arena, bool isArrayElement) {
  struct Field {
    DocKeyValue field;
    DocValue value;
  };
  struct Element {
    DocKeyValue field;
    DocValue value;
    ArrayIndexDescriptor key;
  };
  if (isArrayElement) {
    auto* all = new (arena->AllocateAligned(sizeof(Element))) Element{{arena, true}, {}, {}};
    all->field.SetArrayKeyValue(&all->key, &all->value);
    return &all->field;
  }
  auto* both = new (arena->AllocateAligned(sizeof(Field))) Field{{arena, false}, {}};
  both->field.value_ = &both->value;
  return &both->field;
}

// A node: its own stamps and its children. Only a root has a row's stamp.
class Document final : public JsonRecordBase, public TimeDescriptor {
 public:
  Document(Arena* arena, bool isRoot, bool isArray);
  static Document* Alloc(Arena* arena, bool isRoot, bool isArray);

  bool IsRoot() const { return isRoot_; }
  void SetRoot(bool v) { isRoot_ = v; }
  bool IsArray() const { return isArray_; }
  bool IsSorted() const { return sorted_; }
  DocValue* AsDocValue() { return &asDocValue_; }  // the document seen as a value

  const TimeAndUniq& GetRowTs() const { return rootTimeDescriptor_.timeStamp_; }
  void SetRowTs(const TimeAndUniq& stamp) { rootTimeDescriptor_.timeStamp_ = stamp; }
  bool HasDeletes() const { return rootTimeDescriptor_.hasDeletes_; }
  void SetHasDeletes(bool v) { rootTimeDescriptor_.hasDeletes_ = v; }

  bool HasProjectedField() const { return hasProjectedField_; }
  void SetHasProjectedField(bool v) { hasProjectedField_ = v; }
  bool GetCreatedWithJsonProjectionWithArray() const { return fromArrayProjection_; }
  void SetCreatedWithJsonProjectionWithArray(bool v) { fromArrayProjection_ = v; }

  // The children, each in a slot. The slot of a removed child still counts, and holds null.
  uint32_t GetNumChild() const { return docInfo_.full.numChild_; }
  DocKeyValue* GetKeyValueAtIndex(uint32_t slot) const { return docInfo_.full.child_[slot]; }
  void SetKeyValueAtIndex(uint32_t slot, DocKeyValue* child) { docInfo_.full.child_[slot] = child; }
  void RemoveChild(uint32_t slot) { SetKeyValueAtIndex(slot, nullptr); }

  // Adds a child, which must have its name already. With `setOrder` the child remembers the slot
  // that it gets. Names that come in order keep the document sorted.
  void AppendElement(DocKeyValue* child, bool setOrder) {
    if (!isArray_) {
      sorted_ = IsBehindLast(child->key_, child->keySize_);
      names_ |= NameBit(child->key_, child->keySize_);
    }
    if (setOrder) child->orderOfField_ = GetNumChild();
    AppendSlot(child);
  }

  // Whether the document is sorted, and stays so if a field with this name is added at the end.
  // Then it has no such field yet. Not for arrays.
  bool IsBehindLast(const char* name, uint32_t length) const {
    if (GetNumChild() == 0) return true;
    const DocKeyValue* last = GetKeyValueAtIndex(GetNumChild() - 1);
    if (!sorted_ || !last) return false;
    const uint64_t before = NamePrefix(last->key_, last->keySize_);
    const uint64_t now = NamePrefix(name, length);
    return before != now
               ? before < now
               : std::string_view(last->key_, last->keySize_) < std::string_view(name, length);
  }

  // document_ops.cc: these find one child and answer its slot, or -1.
  int32_t FindElement(const char* name, uint32_t length) const;
  int32_t FindElement(uint32_t index) const;
  int32_t FindElementInArray(uint32_t index) const;
  int32_t FindElementInArray(const ArrayIndexDescriptor& key) const;
  DocKeyValue* GetKeyValueAtOrderIndex(uint32_t order) const;

  // Takes a field of another version of this document, and answers the child that has the same key
  // here. Sets *bad if only one of the two versions is an array.
  DocKeyValue* GetKeyValueAt(const DocKeyValue* field, bool* bad) const;

  // document_ops.cc: these answer what lies at a field path, or null if there is nothing.
  const DocKeyValue* GetKeyValueAtPath(JsonFieldNameParser* path) const;
  const DocKeyValue* GetKeyValueAtPath(const char* path, uint32_t length) const;
  DocKeyValue* GetMutableKeyValueAtPath(JsonFieldNameParser* path);
  DocKeyValue* GetMutableKeyValueAtPath(const char* path, uint32_t length);
  DocValue* GetValueAtPath(JsonFieldNameParser* path);
  DocValue* GetValueAtPath(const char* path, uint32_t length);

  // document_ops.cc: changes at a field path. Documents and arrays on the way are
  // made when they are missing; a path through any other value changes nothing.
  // A malformed path changes what lies before the mistake.
  void createOrInsertElement(JsonFieldNameParser* path, DocValue* value);
  // Call this only if the document has no field at the path: AddElement doesn't look for one.
  int AddElement(JsonFieldNameParser* path, DocValue* value);
  int DeleteElement(JsonFieldNameParser* path);

  // Marks in an update that the stored field has to be deleted; `value` is a NULL. In an array this
  // appends an element.
  void setDelete(JsonFieldNameParser* path, DocValue* value);
  void setDelete(const StringRef& path);

  // document_record.cc
  using JsonRecordBase::set;
  void set(const StringRef& path, const void* bytes, uint32_t length) override;
  void set(const StringRef& path, int64_t v) override;
  void set(const StringRef& path, int8_t v);
  void set(const StringRef& path, bool v) override;
  void set(const StringRef& path, const std::string& text) override;
  void set(const StringRef& path, const StringRef& text) override;
  void set(const StringRef& path, JsonRecordBase* record) override;
  void set(const StringRef& path, Document* doc);
  void set(const StringRef& path, DocValue* value);
  void setArray(const StringRef& path, JsonValue** values, int32_t count) override;
  DocValue* getValue(const StringRef& path) override;
  const BinaryValue* getBytes(const StringRef& path) override;
  const StringValue* getString(const StringRef& path) override;
  int getLong(const StringRef& path, int64_t* out) override;
  int getInt8(const StringRef& path, int8_t* out);
  int getBoolean(const StringRef& path, bool* out) override;
  int getArraySize(const StringRef& path, int32_t* out) override;  // removed elements count
  Document* getArrayDoc(const StringRef& path);
  int deleteField(const StringRef& path) override;
  Document* getDocument() override { return this; }
  void print(bool detail) override;

  // Only a JsonRecord has these. A Document has nothing to answer.
  int64_t getTimeStamp() override { return 0; }
  JsonValue** getArray(const StringRef&) override { return nullptr; }
  JsonValue** getArrayAndSize(const StringRef&, int32_t*) override { return nullptr; }
  void destroy() override {}

  // The JsonRecord to which this document belongs, if it was set as one.
  JsonRecord* GetJsonCtx() const { return jsonCtx_; }
  void SetJsonCtx(JsonRecord* record) { jsonCtx_ = record; }

  // document_sort.cc
  void SortChildren();
  void SortRecursive(uint32_t depth = 0);  // leaves out what is too deep or can't be read

  // document_copy.cc: both go down to kMaxDocumentDepth. A deeper document can't be written, nor
  // can its copy. Two documents are equal only if their fields are in the same order.
  Document* CopyToArena(Arena* arena, uint32_t depth = 0) const;
  bool Equals(const Document* other, uint32_t depth = 0) const;

  // document_text.cc: like DocKeyValue::ToString.
  void ToString(char* buffer, uint32_t length, uint32_t* offset, bool detail) const;
  void printChildOrder() const;

  // document_check.cc
  static int ValidateOrderOfField(const Document* doc);
  int ValidateNoAbsIndex() const;

  // document_write.cc
  //
  // A document is measured, then written. Sizes that were measured hold for one
  // context and as long as nobody changes the document:
  //
  //   DocumentSerializeContext ctx;
  //   doc->InitContext(storeFullTs, &ctx);
  //   uint32_t size = doc->GetRowColSerializedSizeWithCtx(&ctx);
  //   ...
  //   doc->RowColSerializeWithCtx(&writer, &ctx);
  //
  // The calls without a context measure anew each time.
  void InitContext(bool storeFullTs, DocumentSerializeContext* ctx) const;
  uint32_t GetRowColSerializedSize(bool storeFullTs);  // 0: it can't be written
  uint32_t GetRowColSerializedSizeWithCtx(DocumentSerializeContext* ctx);
  int RowColSerialize(ByteWriter* out, bool storeFullTs, RowIndexInfo* rowIndexInfo = nullptr);
  int RowColSerializeWithCtx(ByteWriter* out, DocumentSerializeContext* ctx);

  // document_parse.cc
  //
  // Without fullDecode only the header is read. The body stays as it is until EnsureFullyDecoded,
  // and the children can't be used before. In this case `in` must hold just this document, for a
  // write copies all of its bytes.
  int ParseFromRowCol(ByteReader* in, bool fullDecode, JsonParserCallbacks** callbacks = nullptr,
                      uint32_t numCallbacks = 0);
  int ParseFromRowColWithCtx(ByteReader* in, DocumentSerializeContext* ctx);
  int ParseDocHeader(ByteReader* in, DocumentSerializeContext* ctx);
  int ParseDocBody(ByteReader* in, DocumentSerializeContext* ctx);
  int EnsureFullyDecoded();
  bool IsFullyDecoded() const { return isFullyDecoded_; }

  // body_compression.cc: compresses the body of a serialized document. The result lies in the
  // arena; it is `doc` itself if that is too short, too long or compressed already.
  static StringRef CompressSerializedDoc(const StringRef& doc, uint32_t compressionType,
                                         Arena* arena);

  // These uncompress such a document. They answer 0 or an error code. Give DecompressSerializedDoc
  // room for 8192 bytes more than the size that ComputeSizePostUncompression tells.
  static int ComputeSizePostUncompression(const StringRef& doc, bool* compressed, uint32_t* size);
  static int DecompressSerializedDoc(const StringRef& doc, uint8_t* out, uint32_t outSize,
                                     uint32_t* used);

  // row_index.cc
  static int ParseRowIndexHeaderFromRowCol(ByteReader* in, RowIndexHeader* header);
  void ParseFromRowIndexHeader(const RowIndexHeader& header);

  // Makes an empty root with the stamps of `source`.
  static Document* ParseDocumentHeader(Arena* arena, const Document& source);

 private:
  friend class DocKeyValue;

  struct FullyDecodedDocInfo {
    DocKeyValue** child_;
    uint32_t numAllocChild_;
    uint32_t numChild_;
  };
  struct PartiallyDecodedDocInfo {
    const uint8_t* buf_;  // the whole serialized document
    uint32_t bufLen_;
    uint32_t bufOffset_;  // of its body
  };

  // Puts a value that isn't set yet at the path, and answers it. Answers null if the path can't
  // have a value.
  DocValue* NewValueAt(const StringRef& path);

  void AppendSlot(DocKeyValue* child) {
    FullyDecodedDocInfo& info = docInfo_.full;
    if (info.numChild_ == info.numAllocChild_) GrowChildList();
    info.child_[info.numChild_++] = child;
  }
  void GrowChildList();
  int ParseField(ByteReader* in, DocumentSerializeContext* ctx, Siblings* siblings);
  int ParseFields(ByteReader* in, DocumentSerializeContext* ctx);
  int ParseCompressedBody(ByteReader* in, DocumentSerializeContext* ctx);
  bool StoredHeaderIsCurrent() const;
  uint64_t MeasureBody(DocumentSerializeContext* ctx);
  int WriteStored(ByteWriter* out, const DocumentSerializeContext& ctx) const;
  int WriteHeader(GatheredWriter* out, const DocumentSerializeContext& ctx, bool compressed) const;
  int WriteBody(GatheredWriter* out, DocumentSerializeContext* ctx);

  union {
    FullyDecodedDocInfo full = {nullptr, 0, 0};
    PartiallyDecodedDocInfo partial;
  } docInfo_;
  DocValue asDocValue_;
  JsonRecord* jsonCtx_ = nullptr;
  // The NameBit of every child; if a name's bit is clear, no child has the name.
  uint64_t names_ = 0;
  RootTimeDescriptor rootTimeDescriptor_;
  uint32_t bodySize_ = 0;                 // the body's size, when it was last measured
  uint32_t uncompressedDocBodySize_ = 0;  // the uncompressed size of a compressed body
  bool isRoot_;
  bool isArray_;
  bool sorted_ = false;
  bool isFullyDecoded_ = true;
  bool hasProjectedField_ = false;
  bool fromArrayProjection_ = false;
};

}  // namespace vorl::fs
