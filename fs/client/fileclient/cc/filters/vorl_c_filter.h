#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/dbfilters.pb.h"

namespace vorl::fs {

// A filter of a get or a scan. The server applies it; here it only becomes the
// message that tells the server so.
//
// One thread at a time. A filter owns the filters within it.
class VorlCFilter {
 public:
  virtual ~VorlCFilter() = default;
  VorlCFilter(const VorlCFilter&) = delete;
  VorlCFilter& operator=(const VorlCFilter&) = delete;

  // The filter whose expression, such as PrefixFilter('row'), begins at `start`;
  // null when none does. `filterLen` gets the length of the expression.
  static std::unique_ptr<VorlCFilter> extractFilter(std::string_view text, size_t start,
                                                    size_t* filterLen);

  // Null when the filter's arguments don't make sense. Built when first asked for;
  // stays the filter's own.
  FilterMsg* getFilterMsg();

  // Frees the message. Who asks again gets an equal one.
  void releaseFilterMsg() { retFilterMsg_.reset(); }

  std::string_view filterName() const { return filterName_; }
  int depth() const { return depth_; }  // 1 without filters within

 protected:
  // `name` is a constant, `hashCode` the number of the kind.
  VorlCFilter(std::string_view name, uint32_t hashCode, int depth = 1)
      : filterName_(name), hashCode_(hashCode), depth_(depth) {}

  // The message of this kind.
  virtual bool Serialize(std::string* state) = 0;

  static bool TakeInnerMessage(VorlCFilter* inner, FilterMsg* message);

 private:
  const std::string_view filterName_;
  const uint32_t hashCode_;
  const int depth_;
  std::unique_ptr<FilterMsg> retFilterMsg_;
};

using FilterVector = std::vector<std::unique_ptr<VorlCFilter>>;

// F AND G AND H; F OR G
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
  const FilterVector filtList_;  // as in the text
};

// SKIP F; WHILE F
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
