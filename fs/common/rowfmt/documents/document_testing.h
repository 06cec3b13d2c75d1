/*
 * Builds documents for tests, by hand or at random, and turns them into bytes. The hand-made ones
 * grow from a root: helpers append a field allocated from the arena of the document it goes into,
 * and return the field, value or nested document for the caller to fill. RandomDocuments does the
 * same with choices drawn from a seeded generator, and recurses for nested documents.
 * OnASmallStack runs a piece of work where deep recursion or large frames would overflow.
 */
#pragma once

#include <pthread.h>

#include <cmath>
#include <functional>
#include <random>
#include <string>
#include <string_view>

#include "fs/common/rowfmt/documents/document_context.h"

// Documents for tests.
namespace vorl::fs {

inline std::string Bytes(std::initializer_list<int> bytes) {
  return std::string(bytes.begin(), bytes.end());
}

// The sink of a ByteWriter. `text` is the pointer handed to the writer together with this
// function, so it must point to a std::string.
inline void AppendToString(void* text, const uint8_t* bytes, uint64_t length) {
  static_cast<std::string*>(text)->append(reinterpret_cast<const char*>(bytes), length);
}

// The serialized document, or an empty string if it can't be written.
inline std::string Serialize(Document* doc, bool storeFullTs, RowIndexInfo* rowIndex = nullptr) {
  std::string out;
  ByteWriter writer(AppendToString, &out);
  // What was written before a failure is dropped, so a caller never gets half a document.
  return doc->RowColSerialize(&writer, storeFullTs, rowIndex) == 0 ? out : std::string();
}

// Adds a field at the end, with the stamps that a client gives it. The name isn't copied; in an
// array it is the index.
inline DocKeyValue* AddField(Document* doc, std::string_view name) {
  DocKeyValue* field = DocKeyValue::AllocWithValue(doc->GetArena(), doc->IsArray());
  // The name and the value are set together, so the field's own value is passed back in to keep
  // it. The characters of `name` must live as long as the field.
  field->SetKeyValue(name.data(), static_cast<uint32_t>(name.size()), field->GetValue());
  field->SetCreateTimeValid();
  field->SetUpdateTimeValid();
  doc->AppendElement(field, !doc->IsArray());
  return field;
}

inline DocValue* Add(Document* doc, std::string_view name) {
  return AddField(doc, name)->GetValue();
}

// The nested document is attached while it is still empty. The parent refers to the same object,
// so fields added later through the returned pointer appear in the parent too.
inline Document* AddNested(Document* doc, std::string_view name, bool isArray) {
  Document* nested = Document::Alloc(doc->GetArena(), false, isArray);
  AddField(doc, name)->SetDocument(nested);
  return nested;
}

// Runs `work` on half of the stack that a Java thread has. Sanitizers make every frame more than
// twice as large.
inline void OnASmallStack(const std::function<void()>& work) {
#ifdef __SANITIZE_ADDRESS__
  constexpr size_t kStack = 1024 * 1024;
#else
  constexpr size_t kStack = 512 * 1024;
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  pthread_t thread;
  // It captures nothing, because pthread_create takes a plain function pointer; `work` comes in
  // through the argument.
  const auto run = [](void* arg) -> void* {
    (*static_cast<const std::function<void()>*>(arg))();
    return nullptr;
  };
  VORL_ASSERT(
      pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&work)) == 0);
  // `work` is passed by address, so it must not go away before the thread has ended.
  pthread_join(thread, nullptr);
}

// Makes random documents, which have values of every type, and every kind of key and stamp.
class RandomDocuments {
 public:
  // One value in `longOnes` may be very long.
  RandomDocuments(Arena* arena, unsigned seed, uint32_t longOnes = 81)
      : arena_(arena), random_(seed), longOnes_(longOnes) {}

  // The 3 allows nested documents up to three levels below the root. Stamps in all levels are
  // drawn around the same row stamp.
  Document* Make() {
    Document* root = Document::Alloc(arena_, true, false);
    const TimeAndUniq row = {uint64_t{1700000000000} + Below(1 << 20), Below(3)};
    root->SetRowTs(row);
    root->SetCreateTime(row);
    root->SetUpdateTime(Near(row));
    Fill(root, row, 3);
    return root;
  }

  // Gives 0 to limit - 1. The limit must not be 0, as that would divide by zero.
  uint32_t Below(uint32_t limit) { return random_() % limit; }

 private:
  // The random shift makes small numbers turn up as well as large ones: a shift of 28 leaves 0 to
  // 15.
  uint32_t AnySize() { return static_cast<uint32_t>(random_()) >> Below(32); }

  // Adds 0 to 11 fields, so empty documents occur as well. `levels` says how many more levels may
  // be nested below this one.
  void Fill(Document* doc, const TimeAndUniq& row, uint32_t levels) {
    for (uint32_t i = Below(12); i > 0; --i) {
      DocKeyValue* field = DocKeyValue::AllocWithValue(arena_, doc->IsArray());
      if (doc->IsArray()) {
        *field->GetArrayIndexDescriptor() = Key(row);
      } else {
        // Seven names in eight have 1 to 20 characters; the others have 0 to 399, so a name can be
        // empty.
        const StringRef name = Text(Below(8) ? 1 + Below(20) : Below(400));
        field->SetKeyValue(name.data_, static_cast<uint32_t>(name.size_), field->GetValue());
      }
      if (Below(4)) field->SetCreateTime(Near(row));
      field->SetUpdateTime(Near(row));
      if (!Below(4)) field->SetDeleteTime(Near(row));
      SetValue(field, row, levels);
      doc->AppendElement(field, !doc->IsArray());
    }
  }

  // A stamp that is the same, close by, far away or unknown.
  TimeAndUniq Near(const TimeAndUniq& stamp) {
    // The distances go past the signed ranges of 8, 16 and 32 bits: 300, 70000 and 2^33. Row times
    // start at 1700000000000, so the negative ones can't take a time below zero.
    const int64_t kDistances[] = {
        0, 0, 0, 1, -5, 300, -300, 70000, -70000, 1 << 30, int64_t{1} << 33};
    if (!Below(8)) return kPlaceholderStamp;
    return {stamp.time_ + kDistances[Below(std::size(kDistances))],
            Below(4) ? stamp.uniq_ : AnySize()};
  }

  // A third of the keys are absolute, a third are associative and made from an index below 300,
  // and a third are associative with a stamp and 0 to 4 random bytes.
  ArrayIndexDescriptor Key(const TimeAndUniq& row) {
    if (!Below(3)) return ArrayIndexDescriptor::Absolute(random_());
    if (Below(2)) return ArrayIndexDescriptor::AssociativeFromIndex(Below(300));
    ArrayIndexDescriptor key;
    key.type_ = ArrayIndexTypeAssociative;
    key.index_ = Near(row);
    key.uniqSize_ = Below(5);
    for (int i = 0; i < key.uniqSize_; ++i) key.uniq_[i] = random_();
    return key;
  }

  StringRef Text(uint32_t length) {
    std::string text(length, 'x');
    for (char& c : text) c = 'a' + Below(26);
    // The local string ends with this call, so the caller gets a copy that lives in the arena.
    return StringRef::CopyMem(StringRef(std::string_view(text)), arena_);
  }

  void SetValue(DocKeyValue* field, const TimeAndUniq& row, uint32_t levels) {
    DocValue* value = field->GetValue();
    const int64_t number =
        static_cast<int64_t>((uint64_t{random_()} << 32 | random_()) >> Below(64));
    // With 81, one length in 81 is drawn from below 70000. Of the others, eight in nine are below
    // 20 and the rest below 400.
    const StringRef text = Text(Below(Below(longOnes_) ? Below(9) ? 20 : 400 : 70000));
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data_);
    const auto length = static_cast<uint32_t>(text.size_);
    // Relies on the numbering of the types: fifteen plain ones in a row from FIELD_TYPE_NULL, then
    // the two nested ones. With no levels left only the plain ones can be drawn, which ends the
    // recursion.
    switch (const uint32_t type = FIELD_TYPE_NULL + Below(levels ? 17 : 15)) {
      case FIELD_TYPE_NULL:
        return value->SetNull();
      case FIELD_TYPE_BOOL:
        return value->SetBool(Below(2));
      case FIELD_TYPE_UTF8:
        return value->SetUtf8({bytes, length});
      case FIELD_TYPE_INT8:
        return value->SetInt8(number);
      case FIELD_TYPE_INT16:
        return value->SetInt16(number);
      case FIELD_TYPE_INT32:
        return value->SetInt32(number);
      case FIELD_TYPE_INT64:
        return value->SetInt64(number);
      case FIELD_TYPE_FLOAT:
        // Powers of two keep the number exact and finite: the largest, 1.5 * 2^59, is far inside
        // the range of a float.
        return value->SetFloat(std::ldexp(1.5f, Below(60)));
      case FIELD_TYPE_DOUBLE:
        return value->SetDouble(std::ldexp(-1.25, Below(900)));
      case FIELD_TYPE_DECIMAL: {
        auto* decimal = static_cast<DecimalValue*>(arena_->AllocateAligned(sizeof(DecimalValue)));
        *decimal = {AnySize(), AnySize(), length, reinterpret_cast<const int8_t*>(bytes)};
        return value->SetDecimal(decimal);
      }
      case FIELD_TYPE_DATE:
        return value->SetDate(number);
      case FIELD_TYPE_TIME:
        return value->SetTime(number);
      case FIELD_TYPE_TIMESTAMP:
        return value->SetTimestamp(-number);
      case FIELD_TYPE_INTERVAL:
        return value->SetInterval(number);
      case FIELD_TYPE_BINARY:
        return value->SetBinary({bytes, length});
      default: {
        Document* nested = Document::Alloc(arena_, false, type == FIELD_TYPE_ARRAY);
        Fill(nested, row, levels - 1);
        field->SetDocument(nested);
      }
    }
  }

  Arena* const arena_;
  // Each draw moves the generator on, so one more or one fewer call to it changes what a given
  // seed makes from there on.
  std::mt19937 random_;
  const uint32_t longOnes_;
};

}  // namespace vorl::fs
