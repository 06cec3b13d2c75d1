#pragma once

#include <cctype>
#include <charconv>
#include <string>

#include "fs/common/rowfmt/documents/document_testing.h"

// Versions of documents as text, for tests:
//
//   +1~3 a+1=5 b+1~3={c+3=x} d=[0+1=7] e-2
//
// is a document that was created at 1 and updated at 3, in ms after kEpoch; its field b has the
// same stamps. "-2" is a delete stamp. A stamp that isn't written is absent. Only an update stamp
// is left out when it is the same as the create stamp, or the same as the delete stamp if there is
// no create stamp.
namespace vorl::fs {

class VersionText {
 public:
  static constexpr int64_t kEpoch = 1000;

  static Document* Read(const std::string& text, Arena* arena) {
    Document* doc = Document::Alloc(arena, true, false);
    VersionText reader(StringRef::CopyMem(StringRef(text), arena));
    reader.ReadStamps(doc);
    doc->SetRowTs(doc->GetUpdateTime());
    reader.ReadFields(doc);
    return doc;
  }

  static std::string Write(const Document* doc) {
    return doc ? Stamps(*doc) + Fields(*doc, " ") : "(nothing)";
  }

 private:
  explicit VersionText(const StringRef& text) : p_(text.data_), end_(p_ + text.size_) {}

  bool At(char c) const { return p_ < end_ && *p_ == c; }
  bool Skip(char c) {
    const bool there = At(c);
    p_ += there;
    return there;
  }
  std::string_view Word() {
    const char* start = p_;
    while (p_ < end_ && std::isalnum(*p_)) ++p_;
    return {start, static_cast<size_t>(p_ - start)};
  }
  TimeAndUniq Stamp() {
    TimeAndUniq stamp;
    p_ = std::from_chars(p_, end_, stamp.time_).ptr;
    stamp.time_ += kEpoch;
    return stamp;
  }

  void ReadStamps(TimeDescriptor* node) {
    if (Skip('+')) node->SetCreateTime(Stamp());
    node->SetUpdateTime(node->GetCreateTime());
    if (Skip('~')) node->SetUpdateTime(Stamp());
    if (Skip('-')) node->SetDeleteTime(Stamp());
    if (!node->GetUpdateTime().IsValid()) node->SetUpdateTime(node->GetDeleteTime());
  }

  void ReadFields(Document* doc) {
    while (Skip(' ') || std::isalnum(p_ < end_ ? *p_ : 0)) {
      DocKeyValue* field = DocKeyValue::AllocWithValue(doc->GetArena(), doc->IsArray());
      const std::string_view name = Word();
      field->SetKeyValue(name.data(), name.size(), field->GetValue());
      ReadStamps(field);
      ReadValue(field);
      doc->AppendElement(field, true);
    }
  }

  void ReadValue(DocKeyValue* field) {
    if (!Skip('=')) return field->GetValue()->SetNull();
    if (At('{') || At('[')) {
      Document* nested = Document::Alloc(field->GetArena(), false, *p_++ == '[');
      ReadFields(nested);
      ++p_;
      return field->SetDocument(nested);
    }
    const std::string_view word = Word();
    int64_t number = 0;
    if (std::from_chars(word.data(), word.end(), number).ptr == word.end()) {
      field->GetValue()->SetInt64(number);
    } else {
      field->GetValue()->SetUtf8(field->GetArena(), StringRef(word));
    }
  }

  static std::string Stamps(const TimeDescriptor& node) {
    const TimeAndUniq &created = node.GetCreateTime(), &updated = node.GetUpdateTime(),
                      &deleted = node.GetDeleteTime();
    std::string text;
    if (created.IsValid()) text += '+' + std::to_string(created.time_ - kEpoch);
    if (updated != (created.IsValid() ? created : deleted)) {
      text += '~' + std::to_string(updated.time_ - kEpoch);
    }
    if (deleted.IsValid()) text += '-' + std::to_string(deleted.time_ - kEpoch);
    return text;
  }

  static std::string Fields(const Document& doc, const char* before) {
    std::string text;
    for (uint32_t i = 0; i < doc.GetNumChild(); ++i) {
      const DocKeyValue* field = doc.GetKeyValueAtIndex(i);
      text += before;
      before = " ";
      text += field->IsArrayElement()
                  ? std::to_string(field->GetArrayIndexDescriptor()->index_.time_)
                  : std::string(field->GetKey(), field->GetKeyLen());
      text += Stamps(*field) + Value(*field->GetValue());
    }
    return text;
  }

  static std::string Value(const DocValue& value) {
    switch (value.type) {
      case FIELD_TYPE_NULL:
        return "";
      case FIELD_TYPE_INT64:
        return '=' + std::to_string(value.INT64Value());
      case FIELD_TYPE_UTF8:
        return '=' + std::string(reinterpret_cast<const char*>(value.value.v_utf8.data),
                                 value.value.v_utf8.len);
      case FIELD_TYPE_ARRAY:
        return "=[" + Fields(*value.GetDocument(), "") + ']';
      default:
        return "={" + Fields(*value.GetDocument(), "") + '}';
    }
  }

  const char* p_;
  const char* const end_;
};

}  // namespace vorl::fs
