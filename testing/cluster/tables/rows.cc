#include "testing/cluster/tables/rows.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/rowfmt/documents/projection.h"
#include "testing/cluster/tables/filters.h"

namespace vorl::fs::standin {
namespace {

struct [[gnu::packed]] FamilyHead {
  int32_t id;
  uint32_t length;
  FamilyBytes::Shape shape;
};

void AddFamily(const FamilyBytes& family, std::string* row) {
  if (family.bytes.empty()) return;
  const FamilyHead head = {family.id, static_cast<uint32_t>(family.bytes.size()), family.shape};
  row->append(reinterpret_cast<const char*>(&head), sizeof head).append(family.bytes);
}

int WriteFamily(const Schema& schema, const TimeAndUniq& stamp, const FamilyBytes& write,
                std::string_view old, std::string* next) {
  const SchemaFamily& family = *schema.Family(write.id);
  std::string_view behind = old;
  while (!behind.empty()) {
    std::string_view rest = behind;
    if (TakeFamily(&rest).id >= write.id) break;
    behind = rest;
  }
  const std::string_view before = old.substr(0, old.size() - behind.size());
  std::string_view stored;
  if (std::string_view rest = behind; !rest.empty()) {
    const FamilyBytes found = TakeFamily(&rest);
    if (found.id == write.id) stored = found.bytes, behind = rest;
  }

  thread_local std::string merged;
  merged.clear();
  FamilyBytes::Shape shape = FamilyBytes::Plain;
  const int error = schema.attr.json()
                        ? MergeDocument(schema, family, stamp, write.bytes, stored, &merged, &shape)
                        : MergeCells(family, stamp.time_, write.bytes, stored, &merged, &shape);
  if (error != 0 || merged.size() > INT32_MAX) return EINVAL;
  // Makes a new string, so that it takes no more memory than it has to.
  std::string row;
  row.reserve(before.size() + sizeof(FamilyHead) + merged.size() + behind.size());
  row.append(before);
  AddFamily({write.id, merged, shape}, &row);
  row.append(behind);
  next->swap(row);
  return 0;
}

}  // namespace

const SchemaFamily* Schema::Family(int id) const {
  for (const ColumnFamilyAttr& family : families) {
    if (family.schfamily().id() == id) return &family.schfamily();
  }
  return nullptr;
}

FamilyBytes TakeFamily(std::string_view* row) {
  FamilyHead head;
  memcpy(&head, row->data(), sizeof head);
  const FamilyBytes family = {head.id, row->substr(sizeof head, head.length), head.shape};
  row->remove_prefix(sizeof head + head.length);
  return family;
}

int ApplyWrite(const Schema& schema, const TimeAndUniq& stamp, const RowWrite& write,
               std::string_view old, std::string* next) {
  std::string row;
  std::string_view current = old;
  if (write.deleteUpTo && schema.attr.json()) {
    current = {};
  } else if (write.deleteUpTo) {
    const std::string deletion = FamilyDelete(*write.deleteUpTo);
    for (std::string_view rest = old; !rest.empty(); current = row) {
      const FamilyBytes family = {TakeFamily(&rest).id, deletion};
      if (const int error = WriteFamily(schema, stamp, family, current, &row)) return error;
    }
  }
  for (const FamilyBytes& family : write.families) {
    if (!schema.Family(family.id)) return EINVAL;
    if (family.bytes.empty()) continue;
    if (const int error = WriteFamily(schema, stamp, family, current, &row)) return error;
    current = row;
  }
  if (current.data() != row.data()) row = current;
  next->swap(row);
  return 0;
}

std::string Compacted(const Schema& schema, int64_t now, std::string_view row) {
  std::string left;
  while (!row.empty()) {
    const FamilyBytes stored = TakeFamily(&row);
    const SchemaFamily* family = schema.Family(stored.id);
    if (!family) continue;
    if (!schema.attr.json()) {
      AddFamily({stored.id, LivingCells(*family, now, stored.bytes), stored.shape}, &left);
    } else if (!HasExpired(*family, now, stored.bytes)) {
      AddFamily(stored, &left);
    }
  }
  left.shrink_to_fit();
  return left;
}

int RowReader::Prepare(const RowConstraint& constraint, Filter* filter) {
  constraint_ = &constraint;
  filter_ = filter;
  for (const Qualifier& family : constraint.qualifiers()) {
    if (!schema_.Family(family.family())) return EINVAL;
    std::vector<std::string_view>& names = wanted_[family.family()];
    names.insert(names.end(), family.qualifiers().begin(), family.qualifiers().end());
  }
  for (const Qualifier& family : constraint.qualifiers()) {
    if (family.qualifiers().empty()) wanted_[family.family()].clear();
  }
  for (auto& [family, names] : wanted_) {
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    if (!schema_.attr.json()) continue;
    for (const std::string_view path : names) {
      if (Projection().Add(StringRef(path), true) != 0) return EINVAL;
    }
  }
  return 0;
}

void RowReader::Send(int family, std::string_view bytes, std::string* payload, Index* index) {
  if (bytes.empty()) return;
  payload->append(bytes);
  FamilyValueIndex* entry = index->Add();
  entry->set_id(family);
  entry->set_length(bytes.size());
}

void RowReader::Read(std::string_view key, std::string_view row, std::string* payload,
                     Index* index) const {
  schema_.attr.json() ? ReadDocument(key, row, payload, index)
                      : ReadCells(key, row, payload, index);
  // A server may also name families in which the row has nothing.
  if (index->empty()) return;
  const auto isNamed = [index](int id) {
    return std::any_of(index->begin(), index->end(),
                       [id](const auto& one) { return one.id() == id; });
  };
  for (const ColumnFamilyAttr& family : schema_.families) {
    const int id = family.schfamily().id();
    if (Wants(id) && !isNamed(id)) index->Add()->set_id(id);
  }
}

bool RowReader::Holds(std::string_view key, std::string_view row) const {
  if (schema_.attr.json()) {
    const std::vector<FamilyBytes> living = Living(row);
    return filter_ ? Passes(key, living) : !living.empty();
  }
  if (!filter_ || !Unfiltered(row).empty()) return !Cells(key, row).empty();
  Filter::Marks none;
  return filter_->Passes({key}, &none);
}

}  // namespace vorl::fs::standin
