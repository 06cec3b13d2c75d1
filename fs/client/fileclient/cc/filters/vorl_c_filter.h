#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbfilters.pb.h"

namespace vorl::fs {

// A filter of a get or a scan. The server applies it; this class only makes the message that
// describes it.
//
// Only one thread at a time may use it. A filter owns the filters within it.
class VorlCFilter {
 public:
  virtual ~VorlCFilter() = default;
  VorlCFilter(const VorlCFilter&) = delete;
  VorlCFilter& operator=(const VorlCFilter&) = delete;

  // Reads the expression that begins at `start`, such as PrefixFilter('row'), and sets `filterLen`
  // to its length. Answers its filter, or null if there is no valid one.
  static std::unique_ptr<VorlCFilter> extractFilter(std::string_view text, size_t start,
                                                    size_t* filterLen);

  // Answers the filter's message, or null if its arguments don't make sense. The message is built
  // at the first call and belongs to the filter.
  FilterMsg* getFilterMsg();

  // Frees the message. The next getFilterMsg builds an equal one.
  void releaseFilterMsg() { retFilterMsg_.reset(); }

  std::string_view filterName() const { return filterName_; }
  int depth() const { return depth_; }  // 1 if it has no filters within

 protected:
  // `name` must be a constant. `hashCode` is the number of this kind of filter.
  VorlCFilter(std::string_view name, uint32_t hashCode, int depth = 1)
      : filterName_(name), hashCode_(hashCode), depth_(depth) {}

  // Writes the message of this kind of filter to `state`. False if the arguments don't make sense.
  virtual bool Serialize(std::string* state) = 0;

  static bool TakeInnerMessage(VorlCFilter* inner, FilterMsg* message);

 private:
  const std::string_view filterName_;
  const uint32_t hashCode_;
  const int depth_;
  std::unique_ptr<FilterMsg> retFilterMsg_;
};

using FilterVector = std::vector<std::unique_ptr<VorlCFilter>>;

// Several filters that AND or OR joins: F AND G AND H.
class FilterList : public VorlCFilter {
 public:
  FilterList(FilterListProto::OperatorProto opType, FilterVector filters)
      : VorlCFilter("FilterList", 0xa42ebf64, DepthAround(filters)),
        opType_(opType),
        filtList_(std::move(filters)) {}

 protected:
  bool Serialize(std::string* state) override;

 private:
  static int DepthAround(const FilterVector& filters) {
    int depth = 0;
    for (const auto& filter : filters) depth = std::max(depth, filter->depth());
    return depth + 1;
  }

  const FilterListProto::OperatorProto opType_;
  const FilterVector filtList_;  // in the order of the text
};

// A filter behind SKIP or WHILE: SKIP F.
template <class Message>
class WrapperFilter : public VorlCFilter {
 public:
  WrapperFilter(std::string_view name, uint32_t hashCode, std::unique_ptr<VorlCFilter> inner)
      : VorlCFilter(name, hashCode, inner->depth() + 1), inner_(std::move(inner)) {}

 protected:
  bool Serialize(std::string* state) override {
    Message message;
    return TakeInnerMessage(inner_.get(), message.mutable_filter()) &&
           message.SerializeToString(state);
  }

 private:
  const std::unique_ptr<VorlCFilter> inner_;
};

}  // namespace vorl::fs
