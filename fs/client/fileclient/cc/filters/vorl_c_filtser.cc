/*
 * Turns a filter text into a tree of filters and answers the root's message. FilterParser reads
 * the text once, with filters going on one stack and operators on another; an operator is applied
 * when a weaker one arrives, its group is closed or the text ends. FilterSerializer keeps the last
 * filter as the root in topFilter_, which parseFilter must have set before the message can be
 * fetched or released.
 */
#include "fs/client/fileclient/cc/filters/vorl_c_filtser.h"

#include <iterator>

#include "fs/common/assert.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::FiltersVorlCFiltser;

// The most filters within each other. They are built and freed by recursion, and 1000 levels need
// little of a Java thread's stack.
constexpr int kMaxDepth = 1000;

using Filter = std::unique_ptr<VorlCFilter>;

// The parser compares operators by address, so it holds pointers to these constants and never
// copies.
struct Operator {
  std::string_view text;
  int precedence;  // the lowest binds tightest
  bool infix;
  // Makes a filter of one filter, or of two and more if `infix` is set.
  Filter (*combine)(FilterVector filters);
  TraceFormat<> tooFewFilters;
};

constexpr Operator kOperators[] = {
    {"OR", 3, true,
     [](FilterVector filters) -> Filter {
       return std::make_unique<FilterList>(FilterListProto::MUST_PASS_ONE, std::move(filters));
     },
     "Incorrect input string - an OR needs two filters - last one"},
    {"AND", 2, true,
     [](FilterVector filters) -> Filter {
       return std::make_unique<FilterList>(FilterListProto::MUST_PASS_ALL, std::move(filters));
     },
     "Incorrect input string - an AND needs two filters - last one"},
    {"SKIP", 1, false,
     [](FilterVector filters) -> Filter {
       return std::make_unique<WrapperFilter<SkipFilterProto>>("SkipFilter", 0xf3df8d05,
                                                               std::move(filters[0]));
     },
     "Incorrect input string - a SKIP wraps a filter"},
    {"WHILE", 1, false,
     [](FilterVector filters) -> Filter {
       return std::make_unique<WrapperFilter<WhileMatchFilterProto>>("WhileMatchFiter", 0xa96ebe5a,
                                                                     std::move(filters[0]));
     },
     "Incorrect input string - a WHILE wraps a filter"},
};

// Its `combine` is for a parenthesis that is never closed: the filter behind it stays as it is.
constexpr Operator kLeftParen = {
    "(", 0, false, [](FilterVector filters) -> Filter { return std::move(filters[0]); },
    "Incorrect Filter String"};

// A blank or '(' has to follow, so an operator can't end the text, and the test of `end` also
// guards text[end]. An infix operator can't open the text or a group. A tab doesn't count as a
// blank here.
bool StandsAt(const Operator& op, std::string_view text, size_t at) {
  const size_t end = at + op.text.size();
  if (end >= text.size() || text.substr(at, op.text.size()) != op.text) return false;
  if (text[end] != ' ' && text[end] != '(') return false;
  if (at == 0) return !op.infix;
  const char before = text[at - 1];
  return before == ' ' || before == ')' || (before == '(' && !op.infix);
}

// Parses one text, with a stack of operators and a stack of filters.
class FilterParser {
 public:
  // Answers the filters that are left, of which the last is the root. Answers none after a failure.
  FilterVector Parse(std::string_view text);

 private:
  bool PushFilter(std::string_view text, size_t* at);
  bool PushOperator(const Operator& op);
  bool CloseGroup();
  bool ApplyTop();

  std::vector<const Operator*> operators_;
  // In the order of the text, so an operator's operands are the last ones.
  FilterVector filters_;
};

const Operator* FindOperator(std::string_view text, size_t at) {
  for (const Operator& op : kOperators) {
    if (StandsAt(op, text, at)) return &op;
  }
  return nullptr;
}

FilterVector FilterParser::Parse(std::string_view text) {
  bool good = true;
  // What is nothing else is taken for a filter, so that branch comes last. PushFilter skips the
  // arguments too, so parentheses within them are not seen here.
  for (size_t at = 0; good && at < text.size();) {
    if (text[at] == ' ' || text[at] == '\t') {
      ++at;
    } else if (text[at] == '(') {
      operators_.push_back(&kLeftParen);
      ++at;
    } else if (const Operator* op = FindOperator(text, at)) {
      good = PushOperator(*op);
      at += op->text.size();
    } else if (text[at] == ')') {
      good = CloseGroup();
      ++at;
    } else {
      good = PushFilter(text, &at);
    }
  }
  while (good && !operators_.empty()) good = ApplyTop();
  return good ? std::move(filters_) : FilterVector();
}

bool FilterParser::PushFilter(std::string_view text, size_t* at) {
  size_t length;
  Filter filter = VorlCFilter::extractFilter(text, *at, &length);
  if (!filter) {
    GTRACE(TableFilter, ERROR, "Error extracting filter %d", *at);
    return false;
  }
  filters_.push_back(std::move(filter));
  *at += length;
  return true;
}

// Operators of the same kind stay on the stack, so that ApplyTop makes one list of their filters.
bool FilterParser::PushOperator(const Operator& op) {
  // A parenthesis has precedence 0 and would be applied too, so it is ruled out by address. In "a
  // AND b OR c", 2 < 3 applies AND before OR is pushed; in "a OR b AND c", OR waits.
  while (!operators_.empty() && operators_.back() != &kLeftParen &&
         operators_.back()->precedence < op.precedence) {
    if (!ApplyTop()) return false;
  }
  operators_.push_back(&op);
  return true;
}

bool FilterParser::CloseGroup() {
  if (operators_.empty()) return false;
  while (operators_.back() != &kLeftParen) {
    if (!ApplyTop()) return false;
    if (operators_.empty()) {
      GTRACE(TableFilter, ERROR, "Mismatched parenthesis");
      return false;
    }
  }
  // Goes without its `combine`, so an empty group is no failure by itself.
  operators_.pop_back();
  return true;
}

bool FilterParser::ApplyTop() {
  const Operator* op = operators_.back();
  size_t count = op->infix ? 2 : 1;
  operators_.pop_back();
  // For "a OR b OR c" the second OR raises `count` to 3, which makes one list.
  for (; op->infix && !operators_.empty() && operators_.back() == op; ++count) {
    operators_.pop_back();
  }
  // Must come before the subtraction below, which could otherwise point before the first filter.
  if (filters_.size() < count) {
    GTRACE(TableFilter, ERROR, op->tooFewFilters);
    return false;
  }
  const auto first = filters_.end() - count;
  FilterVector operands(std::make_move_iterator(first), std::make_move_iterator(filters_.end()));
  filters_.erase(first, filters_.end());
  filters_.push_back(op->combine(std::move(operands)));
  // Checked after each step, so a tree is at most one level too deep when the parse gives up.
  if (filters_.back()->depth() <= kMaxDepth) return true;
  GTRACE(TableFilter, ERROR, "More than %d filters within each other", kMaxDepth);
  return false;
}

}  // namespace

FilterMsg* FilterSerializer::parseFilter() {
  FilterVector filters = FilterParser().Parse(parseArray_);
  if (filters.empty()) return nullptr;
  topFilter_ = std::move(filters.back());
  filters.pop_back();
  // Null if an argument makes no sense, though topFilter_ is set even then.
  FilterMsg* message = topFilter_->getFilterMsg();

  if (!filters.empty()) {
    GTRACE(TableFilter, ERROR, "Stack still has %d - ", filters.size());
    for (size_t i = 0; i < filters.size(); ++i) {
      // Counts from the filter next to the root: for "a b c", 0 is b and 1 is a.
      GTRACE(TableFilter, ERROR, " %d: %s", i, filters[filters.size() - 1 - i]->filterName());
    }
  }
  return message;
}

FilterMsg* FilterSerializer::getFilterMsg() {
  VORL_ASSERT(topFilter_ != nullptr);
  return topFilter_->getFilterMsg();
}

// The filter itself stays, so getFilterMsg can build the message again.
void FilterSerializer::releaseFilterMsg() {
  VORL_ASSERT(topFilter_ != nullptr);
  topFilter_->releaseFilterMsg();
}

}  // namespace vorl::fs
