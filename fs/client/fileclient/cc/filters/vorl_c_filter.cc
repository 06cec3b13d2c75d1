#include "fs/client/fileclient/cc/filters/vorl_c_filter.h"

#include <cerrno>

#include "fs/client/fileclient/cc/filters/vorl_c_comparator.h"
#include "fs/client/fileclient/cc/filters/vorl_c_filter_kinds.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::FiltersVorlCFilter;

constexpr size_t kMaxNameLength = 100;

// A filter that was written with its name and its arguments.
class NamedFilter : public VorlCFilter {
 public:
  NamedFilter(const FilterKind& kind, FilterArguments args)
      : VorlCFilter(kind.name, kind.hashCode), kind_(kind), args_(std::move(args)) {}

 protected:
  bool Serialize(std::string* state) override { return kind_.Serialize(args_, state); }

 private:
  const FilterKind& kind_;
  const FilterArguments args_;
};

// Whether the quote at `at` isn't the first of two. Within quotes, two quotes stand for one.
bool isQuoteUnescaped(std::string_view text, size_t at) {
  return at + 1 == text.size() || text[at + 1] != '\'';
}

// Finds the first closing parenthesis outside quotes.
size_t FindEnd(std::string_view text, size_t at) {
  bool quoted = false;
  for (; at < text.size(); ++at) {
    if (text[at] == ')' && !quoted) return at;
    if (text[at] != '\'') continue;
    if (isQuoteUnescaped(text, at)) {
      quoted = !quoted;
    } else {
      ++at;
    }
  }
  return text.npos;
}

// TakeQuotedArgument and TakePlainArgument read the argument at `*at`, and move `*at` behind the
// character that ends it.
int TakeQuotedArgument(std::string_view text, size_t* at, FilterArguments* args) {
  const size_t open = *at;
  std::string value;
  for (size_t i = open + 1; i < text.size(); ++i) {
    if (text[i] != '\'') {
      if (i + 1 == text.size()) return EINVAL;
    } else if (isQuoteUnescaped(text, i)) {
      GTRACE(TableFilter, DEBUG, "add1 %d %d\n", open, i);
      args->push_back(std::move(value));
      *at = i + 2;
      return 0;
    } else {
      ++i;
    }
    value += text[i];
  }
  *at = open + 1;  // the quote is never closed: skip it
  return 0;
}

int TakePlainArgument(std::string_view text, size_t* at, FilterArguments* args) {
  const size_t end = text.find_first_of("\t ),", *at);
  if (end == text.npos) return EINVAL;
  GTRACE(TableFilter, DEBUG, " add2 %d %d\n", *at, end);
  args->emplace_back(text.substr(*at, end - *at));
  *at = end + 1;
  return 0;
}

int getFilterArguments(std::string_view text, size_t at, size_t end, FilterArguments* args) {
  GTRACE(TableFilter, DEBUG, "args %d %d\n", at, end);
  int err = 0;
  while (err == 0 && at < end) {
    if (std::string_view(" \t(),").find(text[at]) != text.npos) {
      ++at;
    } else {
      err = text[at] == '\'' ? TakeQuotedArgument(text, &at, args)
                             : TakePlainArgument(text, &at, args);
    }
  }
  return err;
}

// Answers null if no filter has this name, or if a filter text can't use it.
const FilterKind* FindKind(std::string_view text, size_t start, size_t nameEnd) {
  const std::string_view name = text.substr(start, nameEnd - start);
  if (name.size() > kMaxNameLength) {
    GTRACE(TableFilter, ERROR, "Invalid filter name '%s'", text.substr(start));
    return nullptr;
  }
  const FilterKind* kind = FindFilterKind(name);
  if (!kind) GTRACE(TableFilter, ERROR, "Invalid filter name '%s'", name);
  return kind && kind->build ? kind : nullptr;
}

}  // namespace

std::unique_ptr<VorlCFilter> VorlCFilter::extractFilter(std::string_view text, size_t start,
                                                        size_t* filterLen) {
  const size_t end = FindEnd(text, start), nameEnd = text.find_first_of(" \t(", start);
  if (end == text.npos || nameEnd == text.npos) {
    GTRACE(TableFilter, ERROR, "Invalid filter format");
    return nullptr;
  }
  const FilterKind* kind = FindKind(text, start, nameEnd);
  if (!kind) return nullptr;

  GTRACE(TableFilter, DEBUG, "cur %d %d %d\n", start, nameEnd, end + 1);
  FilterArguments args;
  if (const int err = getFilterArguments(text, nameEnd, end + 1, &args)) {
    GTRACE(TableFilter, ERROR, "Error extracting filter : %s(%d)", STRERROR(err), err);
    return nullptr;
  }
  *filterLen = end + 1 - start;
  return std::make_unique<NamedFilter>(*kind, std::move(args));
}

FilterMsg* VorlCFilter::getFilterMsg() {
  if (!retFilterMsg_) {
    std::string state;
    if (!Serialize(&state)) return nullptr;
    retFilterMsg_ = std::make_unique<FilterMsg>();
    retFilterMsg_->set_id(FilterId(hashCode_));
    retFilterMsg_->set_serializedstate(std::move(state));
  }
  return retFilterMsg_.get();
}

// Moves the inner filter's message into `message`, so that it isn't kept twice. The inner filter
// builds it again if need be.
bool VorlCFilter::TakeInnerMessage(VorlCFilter* inner, FilterMsg* message) {
  FilterMsg* built = inner->getFilterMsg();
  if (!built) {
    GTRACE(TableFilter, ERROR, "ERROR:Could not retrieve the inner filter message");
    return false;
  }
  message->Swap(built);
  inner->releaseFilterMsg();
  return true;
}

bool FilterList::Serialize(std::string* state) {
  GTRACE(TableFilter, DEBUG, "FilterList: %d filters", filtList_.size());
  FilterListProto message;
  message.set_operator_(opType_);
  for (const auto& filter : filtList_) {
    if (!TakeInnerMessage(filter.get(), message.add_filters())) return false;
  }
  return message.SerializeToString(state);
}

}  // namespace vorl::fs
