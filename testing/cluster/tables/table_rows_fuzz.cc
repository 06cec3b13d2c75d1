#include <cstdio>
#include <cstdlib>

#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/payload.h"

// Makes two writes of a family and a filter out of any bytes. Each write must be refused, or leave
// a row that can be read and that is a good write itself.
namespace {

using namespace vorl::fs;
using namespace vorl::fs::standin;

// Random bytes would never find these ids.
const char* const kFilterIds[] = {"a42ebf64", "f3df8d05", "a96ebe5a", "36affe15", "e560ec58",
                                  "e73dbdb8", "d5cd0f36", "469dbd04", "69918e01", "8cbdcd12",
                                  "80e32faa", "e56c8254", "9c81c84e", "4705b87e", "1aad36f1",
                                  "186c38c3", "8285f556", "f1482e61", "27a7bb52", "be2b7415",
                                  "f97998a3", "ac0ecadb", "3d83d73d", "8f3d668d", "1327171f"};

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return freopen("/dev/null", "w", stdout) ? 0 : 1;  // every refusal prints its reason
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 4) return 0;
  Schema schema;
  schema.attr.set_json(data[0] & 1);
  schema.attr.set_insertionorder(data[0] & 2);
  SchemaFamily* family = schema.families.emplace_back().mutable_schfamily();
  family->set_id(1);
  family->set_maxversions(data[0] >> 6);
  family->set_ttl(data[0] & 4);

  std::string_view rest(reinterpret_cast<const char*>(data) + 4, size - 4);
  std::string row;
  TimeAndUniq stamp = {1000, 0};
  for (const uint8_t length : {data[1], data[2]}) {
    const std::string_view bytes = rest.substr(0, length);
    rest.remove_prefix(bytes.size());
    RowChecksum(bytes);
    std::string next;
    ++stamp.uniq_;
    if (ApplyWrite(schema, stamp, {"k", {{1, bytes}}}, row, &next) == 0) row = next;
  }

  FilterMsg message;
  message.set_id(kFilterIds[data[3] % std::size(kFilterIds)]);
  message.set_serializedstate(std::string(rest));
  std::unique_ptr<Filter> filter;
  Filter::Make(message, schema, &filter);
  RowConstraint constraint;
  if (data[0] & 8) constraint.add_qualifiers()->set_family(1);
  if (data[0] & 8) constraint.mutable_qualifiers(0)->add_qualifiers("a");
  RowReader reader(schema, stamp.time_);
  reader.Prepare(constraint, filter.get());
  std::string sent, copy;
  RowReader::Index index;
  reader.Read("k", row, &sent, &index);
  if (ApplyWrite(schema, stamp, {"k", {{1, sent}}}, {}, &copy) != 0) abort();
  if (filter && Filter::Make(filter->Save(), schema, &filter) != 0) abort();
  return 0;
}
