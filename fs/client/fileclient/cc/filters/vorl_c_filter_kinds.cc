#include "fs/client/fileclient/cc/filters/vorl_c_filter_kinds.h"

#include <locale.h>
#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "fs/client/fileclient/cc/filters/vorl_c_comparator.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/dbfilters.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::FiltersVorlCFilterKinds;

using Args = FilterArguments;

// ---- These convert single arguments. They answer 0, or -1 if the text is wrong.

int getBool(const std::string& text, bool* value) {
  const auto is = [&](std::string_view word) {
    return text.size() == word.size() && strncasecmp(text.data(), word.data(), word.size()) == 0;
  };
  *value = is("true");
  return *value || is("false") ? 0 : -1;
}

// Accepts digits only.
int getLong(const std::string& text, int64_t* value) {
  if (text.empty() || text.size() > 20 || text[0] == '-') return -1;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, *value);
  return error == std::errc() && stop == end ? 0 : -1;
}

// Reads the text as far as it is a number: "abc" is 0.
int getInt(const std::string& text, int32_t* value) {
  if (text.empty() || text.size() > 10) return -1;
  *value = static_cast<int32_t>(strtol(text.c_str(), nullptr, 10));
  return 0;
}

// Doesn't use sscanf, which reads 0.5 as 0 where the host's locale has a comma.
int getFloat(const std::string& text, float* value) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  if (!plain || text.size() > 20) return -1;
  char* stop;
  *value = strtof_l(text.c_str(), &stop, plain);
  return stop == text.c_str() ? -1 : 0;
}

// ---- Fields.

template <class Message, class Value>
struct Field {
  void (Message::*set)(Value);
  TraceFormat<Value> line;
  TraceFormat<> error;
};

template <class Message, class Value>
bool Set(Message* message, const std::string& text, int (*convert)(const std::string&, Value*),
         const Field<Message, Value>& field) {
  Value value;
  if (convert(text, &value) != 0) {
    GTRACE(TableFilter, ERROR, field.error);
    return false;
  }
  GTRACE(TableFilter, DEBUG, field.line, value);
  (message->*field.set)(value);
  return true;
}

// An empty argument leaves the field unset.
template <class Message, class Value>
bool SetIfGiven(Message* message, const std::string& text,
                int (*convert)(const std::string&, Value*), const Field<Message, Value>& field) {
  return text.empty() || Set(message, text, convert, field);
}

template <class Message>
bool SetTextIfGiven(Message* message, const std::string& text, std::string* (Message::*field)(),
                    TraceFormat<std::string> line) {
  if (text.empty()) return false;
  GTRACE(TableFilter, DEBUG, line, text);
  *(message->*field)() = text;
  return true;
}

bool SetComparison(const std::string& op, const std::string& comparator,
                   FilterComparatorProto* proto) {
  return (op.empty() || setCompareOp(proto, op) == 0) &&
         (comparator.empty() || setComparatorProto(proto->mutable_comparator(), comparator) == 0);
}

// ---- These fill the messages of the filters. They get as many arguments as FilterKind says.

// For filters whose message has no fields. Their arguments are ignored.
template <class Message>
bool FillNothing(const Args&, Message*) {
  return true;
}

template <class Message>
bool FillComparison(const Args& args, Message* message) {
  return SetComparison(args[0], args[1], message->mutable_filtercomparator());
}

template <class Message>
bool FillPrefix(const Args& args, Message* message) {
  SetTextIfGiven(message, args[0], &Message::mutable_prefix, "Prefix: %s");
  return true;
}

template <class Message>
bool FillLimit(const Args& args, Message* message) {
  return SetIfGiven(message, args[0], getInt,
                    {&Message::set_limit, "Limit: %d", "Could not retrieve limit"});
}

bool FillPagination(const Args& args, ColumnPaginationFilterProto* message) {
  return FillLimit(args, message) && SetIfGiven(message, args[1], getInt,
                                                {&ColumnPaginationFilterProto::set_offset,
                                                 "Offset: %d", "Could not retrieve offset"});
}

// The arguments that say whether a bound belongs to the range are read only if there is that bound.
bool FillRange(const Args& args, ColumnRangeFilterProto* message) {
  using Message = ColumnRangeFilterProto;
  if (SetTextIfGiven(message, args[0], &Message::mutable_mincolumn, "Min: %s") &&
      !Set(message, args[1], getBool,
           {&Message::set_mincolumninclusive, "Min included: %d\n",
            "Could not retrieve minInclusive"})) {
    return false;
  }
  return !SetTextIfGiven(message, args[2], &Message::mutable_maxcolumn, "Max: %s") ||
         Set(message, args[3], getBool,
             {&Message::set_maxcolumninclusive, "Max included: %d\n",
              "Could not retrieve maxInclusive"});
}

template <class Message>
void SetReferenceColumn(Message* message, const Args& args) {
  SetTextIfGiven(message, args[0], &Message::mutable_columnfamily, "Family: %s");
  SetTextIfGiven(message, args[1], &Message::mutable_columnqualifier, "Qualifier: %s");
}

// Up to three arguments may follow those for the column. A comparator is read only if it is the
// last.
bool FillDependentColumn(const Args& args, DependentColumnFilterProto* message) {
  if (args.size() < 2) {
    GTRACE(TableFilter, ERROR, "Filter '%s' num args %d invalid, expected %d",
           "DependentColumnFilter", args.size(), 2);
    return false;
  }
  SetReferenceColumn(message, args);
  if (args.size() >= 3 &&
      !Set(message, args[2], getBool,
           {&DependentColumnFilterProto::set_dropdependentcolumn, "DropDependentColumn: %d",
            "Could not retrieve dropDependentColumn"})) {
    return false;
  }
  FilterComparatorProto* comparison = message->mutable_filtercomparator();
  if (args.size() >= 4 && !args[3].empty() && setCompareOp(comparison, args[3]) != 0) return false;
  if (args.size() == 5 && setComparatorProto(comparison->mutable_comparator(), args[4]) != 0) {
    return false;
  }
  GTRACE(TableFilter, DEBUG, " cf=%s qual=%s", message->columnfamily(), message->columnqualifier());
  GTRACE(TableFilter, DEBUG, " compOp=%d", comparison->compareop());
  return true;
}

bool FillQualifiers(const Args& args, FirstKeyValueMatchingQualifiersFilterProto* message) {
  for (const std::string& qualifier : args) {
    GTRACE(TableFilter, DEBUG, "Qualifier: %s", qualifier);
    message->add_qualifiers(qualifier);
  }
  return true;
}

// A mask has a digit for each byte of its key: 0 must match, 1 may differ.
bool AddFuzzyKey(const std::string& key, std::string mask, FuzzyRowFilterProto* message) {
  if (key.empty() || mask.empty()) {
    GTRACE(TableFilter, ERROR, "Unable to read row-key(length: %d), fuzzy info(length: %d)",
           key.size(), mask.size());
    return false;
  }
  if (key.size() != mask.size()) {
    GTRACE(TableFilter, ERROR,
           "The length of row-key(length: %d) and fuzzy info byte array(length: %d) are not equal",
           key.size(), mask.size());
    return false;
  }
  if (mask.find_first_not_of("01") != mask.npos) {
    GTRACE(TableFilter, ERROR, "Fuzzy info byte array incorrect, only '0's and '1's allowed");
    return false;
  }
  for (char& digit : mask) digit -= '0';
  BytesBytesPairProto* pair = message->add_fuzzykeysdata();
  pair->set_first(key);
  pair->set_second(std::move(mask));
  return true;
}

bool FillFuzzyRow(const Args& args, FuzzyRowFilterProto* message) {
  if (args.empty() || args.size() % 2 != 0) {
    GTRACE(TableFilter, ERROR,
           "Error: Filter '%s' num args %d invalid, expected non-zero multiple of 2",
           "FuzzyRowFilter", args.size());
    return false;
  }
  for (size_t i = 0; i < args.size(); i += 2) {
    if (!AddFuzzyKey(args[i], args[i + 1], message)) return false;
  }
  return true;
}

bool FillStop(const Args& args, InclusiveStopFilterProto* message) {
  SetTextIfGiven(message, args[0], &InclusiveStopFilterProto::mutable_stoprowkey,
                 "Stop row-key: %s");
  return true;
}

bool FillKeyOnly(const Args& args, KeyOnlyFilterProto* message) {
  if (args.size() > 1) {
    GTRACE(TableFilter, ERROR, "Filter '%s' num args %d invalid, expected %d", "KeyOnlyFilter",
           args.size(), 1);
    return false;
  }
  return args.empty() ||
         Set(message, args[0], getBool,
             {&KeyOnlyFilterProto::set_lenasval, "LenAsVal: %d", "Could not lenAsVal"});
}

bool FillPrefixes(const Args& args, MultipleColumnPrefixFilterProto* message) {
  Args sorted = args;
  std::sort(sorted.begin(), sorted.end());
  for (const std::string& prefix : sorted) {
    GTRACE(TableFilter, DEBUG, "Qualifier Prefix: %s", prefix);
    message->add_sortedprefixes(prefix);
  }
  return true;
}

bool FillPage(const Args& args, PageFilterProto* message) {
  message->set_rowsaccepted(0);  // the server goes on counting from here
  return SetIfGiven(
      message, args[0], getLong,
      {&PageFilterProto::set_pagesize, "Page Size: %d", "Could not retrieve page size"});
}

bool FillRandomRow(const Args& args, RandomRowFilterProto* message) {
  return SetIfGiven(message, args[0], getFloat,
                    {&RandomRowFilterProto::set_chance, "Chance: %f", "Could not retrieve chance"});
}

bool FillSingleColumn(const char* name, const Args& args, SingleColumnValueFilterProto* message) {
  using Message = SingleColumnValueFilterProto;
  if (args.size() != 4 && args.size() != 6) {
    GTRACE(TableFilter, ERROR, "ERROR: Filter '%s' num args %d invalid, expected 4 or 6\n", name,
           args.size());
    return false;
  }
  SetReferenceColumn(message, args);
  if (!SetComparison(args[2], args[3], message->mutable_filtercomparator())) return false;
  if (args.size() == 4) return true;
  return Set(message, args[4], getBool,
             {&Message::set_filterifmissing, "FilterIfMissing: %d",
              "Could not retrieve filterIfMissing"}) &&
         Set(message, args[5], getBool,
             {&Message::set_latestversiononly, "LatestVersionOnly: %d",
              "Could not retrieve latestVersionOnly"});
}

bool FillSingleColumnValue(const Args& args, SingleColumnValueFilterProto* message) {
  return FillSingleColumn("SingleColumnValueFilter", args, message);
}

bool FillSingleColumnValueExclude(const Args& args, SingleColumnValueExcludeFilterProto* message) {
  return FillSingleColumn("SingleColumnValueExcludeFilter", args,
                          message->mutable_singlecolumnvaluefilter());
}

bool FillTimestamps(const Args& args, TimestampsFilterProto* message) {
  return std::all_of(args.begin(), args.end(), [&](const std::string& timestamp) {
    return Set(
        message, timestamp, getLong,
        {&TimestampsFilterProto::add_timestamps, "Timestamp: %d", "Could not retrieve timestamp"});
  });
}

// ---- All names.

template <class Message>
bool BuildWith(bool (*fill)(const Args&, Message*), const Args& args, std::string* state) {
  Message message;
  return fill(args, &message) && message.SerializeToString(state);
}

template <auto fill>
bool Build(const Args& args, std::string* state) {
  return BuildWith(fill, args, state);
}

constexpr FilterKind::WrongNumber kError = "ERROR: Filter '%s' num args %d invalid, expected %d";
constexpr FilterKind::WrongNumber kErrorLine =
    "ERROR: Filter '%s' num args %d invalid, expected %d\n";
constexpr FilterKind::WrongNumber kPaginationError =
    "Error: Filter '%s' num args %d invalid, expected %d\n";

// The numbers are those of the server's filter classes.
constexpr FilterKind kKinds[] = {
    {"ColumnCountGetFilter", 0x186c38c3, Build<FillLimit<ColumnCountGetFilterProto>>, 1,
     kErrorLine},
    {"ColumnPaginationFilter", 0x8285f556, Build<FillPagination>, 2, kPaginationError},
    {"ColumnPrefixFilter", 0x9c81c84e, Build<FillPrefix<ColumnPrefixFilterProto>>, 1, kError},
    {"ColumnRangeFilter", 0x1aad36f1, Build<FillRange>, 4, kErrorLine},
    {"DependentColumnFilter", 0x1327171f, Build<FillDependentColumn>},
    {"FamilyFilter", 0x80e32faa, Build<FillComparison<FamilyFilterProto>>, 2, kError},
    {"FirstKeyOnlyFilter", 0xf1482e61, Build<FillNothing<FirstKeyOnlyFilterProto>>},
    {"FirstKeyValueMatchingQualifiersFilter", 0x27a7bb52, Build<FillQualifiers>},
    {"FuzzyRowFilter", 0xd5cd0f36, Build<FillFuzzyRow>},
    {"InclusiveStopFilter", 0xe73dbdb8, Build<FillStop>, 1, kError},
    {"KeyOnlyFilter", 0xbe2b7415, Build<FillKeyOnly>},
    {"MultipleColumnPrefixFilter", 0x4705b87e, Build<FillPrefixes>},
    {"PageFilter", 0x36affe15, Build<FillPage>, 1},
    {"PrefixFilter", 0xe560ec58, Build<FillPrefix<PrefixFilterProto>>, 1},
    {"QualifierFilter", 0xe56c8254, Build<FillComparison<QualifierFilterProto>>, 2},
    {"RandomRowFilter", 0x69918e01, Build<FillRandomRow>, 1},
    {"RowFilter", 0x469dbd04, Build<FillComparison<RowFilterProto>>, 2},
    {"SingleColumnValueFilter", 0x3d83d73d, Build<FillSingleColumnValue>},
    {"SingleColumnValueExcludeFilter", 0x8f3d668d, Build<FillSingleColumnValueExclude>},
    {"TimestampsFilter", 0xf97998a3, Build<FillTimestamps>},
    {"ValueFilter", 0xac0ecadb, Build<FillComparison<ValueFilterProto>>, 2, kError},
    // Operators and comparators have names, but a text can't use them as filters.
    {"FilterList"},
    {"SkipFilter"},
    {"WhileMatchFiter"},
    {"IndexRowFilter"},
    {"BinaryComparator"},
    {"BinaryPrefixComparator"},
    {"BitComparator"},
    {"NullComparator"},
    {"RegexStringComparator"},
    {"SubstringComparator"},
};

}  // namespace

bool FilterKind::Serialize(const FilterArguments& args, std::string* state) const {
  const int found = static_cast<int>(args.size());
  if (numArguments != kAnyNumber && found != numArguments) {
    GTRACE(TableFilter, ERROR, wrongNumber, name, found, numArguments);
    return false;
  }
  return build(args, state);
}

const FilterKind* FindFilterKind(std::string_view name) {
  const auto found = std::find_if(std::begin(kKinds), std::end(kKinds),
                                  [&](const FilterKind& kind) { return kind.name == name; });
  return found == std::end(kKinds) ? nullptr : found;
}

}  // namespace vorl::fs
