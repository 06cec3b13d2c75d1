// Fields of documents: found, set and removed by their names, indexes and paths.
#include <cstdio>
#include <string_view>

#include "fs/common/rowfmt/documents/document.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {
namespace {

std::string_view NameOf(const DocKeyValue& field) {
  return {field.GetKey(), field.GetKeyLen()};
}

// Binary search. A removed field leaves a hole; if the middle is one, the first field behind it is
// compared.
int32_t FindSorted(const Document& doc, std::string_view name) {
  uint32_t low = 0, high = doc.GetNumChild();
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    uint32_t slot = middle;
    while (slot < high && !doc.GetKeyValueAtIndex(slot)) ++slot;
    const int order = slot < high ? name.compare(NameOf(*doc.GetKeyValueAtIndex(slot))) : -1;
    if (order == 0) return static_cast<int32_t>(slot);
    if (order < 0) {
      high = middle;
    } else {
      low = slot + 1;
    }
  }
  return -1;
}

template <class Matches>
int32_t FindFirst(const Document& doc, const Matches& matches) {
  for (uint32_t slot = 0; slot < doc.GetNumChild(); ++slot) {
    const DocKeyValue* child = doc.GetKeyValueAtIndex(slot);
    if (child && matches(*child)) return static_cast<int32_t>(slot);
  }
  return -1;
}

DocKeyValue* ChildAt(const Document& doc, int32_t slot) {
  return slot < 0 ? nullptr : doc.GetKeyValueAtIndex(static_cast<uint32_t>(slot));
}

// One component of a field path.
struct Component {
  const char* name = nullptr;
  uint32_t length = 0;
  JsonFieldNameParserFieldType type = JsonFieldTypeScalar;

  int Next(JsonFieldNameParser* path) { return path->GetNextField(&name, &length, &type); }
  bool IsLast() const { return type == JsonFieldTypeScalar; }

  int32_t FindIn(const Document& doc) const {
    return doc.IsArray() ? doc.FindElement(ArrayIndexDescriptor::IndexFromText(name, length))
                         : doc.FindElement(name, length);
  }
  int32_t FindByNameIn(const Document& doc) const { return doc.FindElement(name, length); }
};

// Finds the field at a path. If `entireArray` isn't null, the path may end in "[]": then
// *entireArray is set to the array, and the answer is null.
DocKeyValue* Lookup(const Document* doc, JsonFieldNameParser* path, const Document** entireArray) {
  for (;;) {
    Component component;
    if (component.Next(path)) {
      puts("Failed to parse the fieldname.");
      return nullptr;
    }
    if (entireArray && path->isEntireArray()) {
      if (component.IsLast()) {
        *entireArray = doc;
      } else {
        puts("Array IN() was used followed by subfield.");
      }
      return nullptr;
    }
    DocKeyValue* field = ChildAt(*doc, component.FindIn(*doc));
    if (!field || component.IsLast()) return field;
    const FIELDTYPE needed =
        component.type == JsonFieldTypeArray ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT;
    if (field->GetType() != needed) return nullptr;
    doc = field->GetValue()->GetDocument();
  }
}

// The document or array in a field, or null. The path may go on into either one, be it with a name
// or with an index.
Document* NestedIn(const DocKeyValue& field) {
  return field.GetValue() && field.GetValue()->IsDocument() ? field.GetValue()->GetDocument()
                                                            : nullptr;
}

constexpr uint8_t Create = TimeDescriptor::CreateTime, Update = TimeDescriptor::UpdateTime,
                  Delete = TimeDescriptor::DeleteTime, None = 0;

// A way to put a value at a path: how existing fields are found, and which stamps are set in each
// node on the way (the members below `find`).
struct InsertRule {
  const char* parseError;
  // Finds an existing field. If this is null, none is looked for, and all fields on the path are
  // added.
  int32_t (Component::*find)(const Document&) const;
  uint8_t root;
  uint8_t passed;        // an existing field that the path goes through
  uint8_t made;          // a field that is added on the way
  uint8_t madeDocument;  // the document or array in an added field
  uint8_t target;        // the field at the path's end
};

constexpr InsertRule kSet = {
    .parseError = "Failed to parse the fieldname",
    .find = &Component::FindIn,
    .root = Create | Update | Delete,
    .passed = Create | Update,
    .made = Create | Update,
    .madeDocument = Create | Update,
    .target = Create | Update,
};
constexpr InsertRule kAdd = {
    .parseError = "Failed to parse the fieldname 2",
    .find = nullptr,
    .root = Create | Update,
    .passed = None,
    .made = Create | Update,
    .madeDocument = None,
    .target = Create | Update | Delete,
};
constexpr InsertRule kDelete = {
    .parseError = "Failed to parse the fieldname",
    .find = &Component::FindByNameIn,
    .root = Update,
    .passed = None,
    .made = Update,
    .madeDocument = None,
    .target = Update | Delete,
};

DocKeyValue* Find(const Document& doc, const Component& component, const InsertRule& rule) {
  if (!rule.find) return nullptr;
  // While a document is built, its names mostly come in order.
  if (!doc.IsArray() && doc.IsBehindLast(component.name, component.length)) return nullptr;
  return ChildAt(doc, (component.*rule.find)(doc));
}

// Whether the path goes through a field whose value can hold no fields. `component` has been read
// from `path` already.
bool IsBlocked(const Document* doc, Component component, JsonFieldNameParser path,
               const InsertRule& rule) {
  while (!component.IsLast()) {
    const DocKeyValue* field = Find(*doc, component, rule);
    if (!field) return false;
    doc = NestedIn(*field);
    if (!doc) return true;
    if (component.Next(&path)) return false;
  }
  return false;
}

// Appends a field. If `value` is null, the field gets a new value in the same piece of memory.
DocKeyValue* Append(Document* doc, const Component& component, DocValue* value, uint8_t stamps,
                    bool setOrder) {
  DocKeyValue* field = value ? DocKeyValue::Alloc(doc->GetArena(), doc->IsArray())
                             : DocKeyValue::AllocWithValue(doc->GetArena(), doc->IsArray());
  field->SetKeyValue(component.name, component.length, value ? value : field->GetValue());
  field->SetTimesValid(stamps);
  doc->AppendElement(field, setOrder);
  return field;
}

// Puts *value at the path. If it is null, makes a new value there, which the caller has to set.
int Insert(Document* doc, JsonFieldNameParser* path, DocValue** value, const InsertRule& rule) {
  for (bool isFirst = true;; isFirst = false) {
    Component component;
    if (const int err = component.Next(path)) {
      puts(rule.parseError);
      return err;
    }
    if (isFirst && !component.IsLast() && IsBlocked(doc, component, *path, rule)) return EINVAL;
    if (doc->IsRoot()) doc->SetTimesValid(rule.root);
    DocKeyValue* field = Find(*doc, component, rule);
    if (component.IsLast()) {
      if (field) {
        if (!*value) *value = DocValue::Alloc(doc->GetArena());
        field->SetKeyValue(component.name, component.length, *value);
        field->SetTimesValid(rule.target);
      } else {
        *value = Append(doc, component, *value, rule.target, true)->GetValue();
      }
      return 0;
    }
    if (field) {
      field->SetTimesValid(rule.passed);
    } else {
      const bool isArray = component.type == JsonFieldTypeArray;
      Document* nested = Document::Alloc(doc->GetArena(), false, isArray);
      nested->SetTimesValid(rule.madeDocument);
      // An array that is added on the way gets no order number: the number stays 0.
      field = Append(doc, component, nested->AsDocValue(), rule.made, !isArray);
    }
    doc = NestedIn(*field);
  }
}

}  // namespace

int32_t Document::FindElement(const char* name, uint32_t length) const {
  const std::string_view wanted(name, length);
  if (isArray_ || !(names_ & NameBit(name, length))) return -1;
  if (sorted_) return FindSorted(*this, wanted);
  return FindFirst(*this, [&](const DocKeyValue& child) { return NameOf(child) == wanted; });
}

// Associative keys don't tell an element's place in the array. In an array with such keys, the
// index is the number of the slot.
int32_t Document::FindElement(uint32_t index) const {
  if (!isArray_) return -1;
  const DocKeyValue* first = ChildAt(*this, FindFirst(*this, [](auto&) { return true; }));
  if (!first) return -1;
  if (first->GetArrayIndexDescriptor()->type_ != ArrayIndexTypeAssociative) {
    return FindElementInArray(index);
  }
  return index < GetNumChild() && GetKeyValueAtIndex(index) ? static_cast<int32_t>(index) : -1;
}

int32_t Document::FindElementInArray(uint32_t index) const {
  return FindFirst(*this, [&](const DocKeyValue& child) {
    return static_cast<uint32_t>(child.GetArrayIndexDescriptor()->index_.time_) == index;
  });
}

// A key without a position matches every position.
int32_t Document::FindElementInArray(const ArrayIndexDescriptor& key) const {
  return FindFirst(*this, [&](const DocKeyValue& child) {
    const ArrayIndexDescriptor& other = *child.GetArrayIndexDescriptor();
    if (other.type_ != key.type_ || other.index_ != key.index_) return false;
    if (!key.uniqSize_ || !other.uniqSize_) return true;
    return key.uniqSize_ == other.uniqSize_ && !memcmp(key.uniq_, other.uniq_, key.uniqSize_);
  });
}

DocKeyValue* Document::GetKeyValueAtOrderIndex(uint32_t order) const {
  return ChildAt(*this, FindFirst(*this, [&](const DocKeyValue& child) {
    return child.getOrderOfField() == order;
  }));
}

DocKeyValue* Document::GetKeyValueAt(const DocKeyValue* field, bool* bad) const {
  *bad = field->IsArrayElement() != isArray_;
  if (*bad) return nullptr;
  if (!isArray_) return ChildAt(*this, FindElement(field->GetKey(), field->GetKeyLen()));
  const ArrayIndexDescriptor& key = *field->GetArrayIndexDescriptor();
  return ChildAt(*this, key.type_ == ArrayIndexTypeAssociative
                            ? FindElementInArray(key)
                            : FindElement(static_cast<uint32_t>(key.index_.time_)));
}

const DocKeyValue* Document::GetKeyValueAtPath(JsonFieldNameParser* path) const {
  return Lookup(this, path, nullptr);
}

const DocKeyValue* Document::GetKeyValueAtPath(const char* path, uint32_t length) const {
  JsonFieldNameParser parser(StringRef(path, length));
  return GetKeyValueAtPath(&parser);
}

DocKeyValue* Document::GetMutableKeyValueAtPath(JsonFieldNameParser* path) {
  return Lookup(this, path, nullptr);
}

DocKeyValue* Document::GetMutableKeyValueAtPath(const char* path, uint32_t length) {
  JsonFieldNameParser parser(StringRef(path, length));
  return GetMutableKeyValueAtPath(&parser);
}

DocValue* Document::GetValueAtPath(JsonFieldNameParser* path) {
  const Document* entireArray = nullptr;
  const DocKeyValue* field = Lookup(this, path, &entireArray);
  if (entireArray) return const_cast<Document*>(entireArray)->AsDocValue();
  return field ? field->GetValue() : nullptr;
}

DocValue* Document::GetValueAtPath(const char* path, uint32_t length) {
  JsonFieldNameParser parser(StringRef(path, length));
  return GetValueAtPath(&parser);
}

void Document::createOrInsertElement(JsonFieldNameParser* path, DocValue* value) {
  Insert(this, path, &value, kSet);
}

// Flattened, for this sets most fields: the compiler then knows the rule, and looks each name up
// without a call.
[[gnu::flatten]] DocValue* Document::NewValueAt(const StringRef& path) {
  JsonFieldNameParser parser(path);
  DocValue* value = nullptr;
  Insert(this, &parser, &value, kSet);
  return value;
}

int Document::AddElement(JsonFieldNameParser* path, DocValue* value) {
  return Insert(this, path, &value, kAdd);
}

void Document::setDelete(JsonFieldNameParser* path, DocValue* value) {
  Insert(this, path, &value, kDelete);
}

void Document::setDelete(const StringRef& path) {
  JsonFieldNameParser parser(path);
  DocValue* value = nullptr;
  if (Insert(this, &parser, &value, kDelete) == 0) value->SetNull();
}

int Document::DeleteElement(JsonFieldNameParser* path) {
  for (Document* doc = this; doc;) {
    Component component;
    if (const int err = component.Next(path)) {
      puts("Failed to parse the fieldname in delete");
      return err;
    }
    const int32_t slot = component.FindIn(*doc);
    if (slot < 0) return 0;
    if (component.IsLast()) {
      doc->RemoveChild(static_cast<uint32_t>(slot));
      return 0;
    }
    doc = NestedIn(*ChildAt(*doc, slot));
  }
  return 0;
}

}  // namespace vorl::fs
