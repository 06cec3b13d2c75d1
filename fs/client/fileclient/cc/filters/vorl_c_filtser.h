#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/filters/vorl_c_filter.h"

namespace vorl::fs {

// Reads the filter language of gets and scans:
//
//   PrefixFilter('row') AND (QualifierFilter(=, 'binary:q') OR SKIP ValueFilter(!=, 'binary:0'))
//
// SKIP and WHILE apply to the filter that follows them and bind tightest, then AND, then OR. They
// are written in capitals and stand between blanks or parentheses. In a quoted argument '' is a
// quote.
//
// Owned by the request that it filters, and used by one thread at a time.
class FilterSerializer {
 public:
  // The text must stay valid until parseFilter has returned. It needs no terminator.
  FilterSerializer(const char* text, uint32_t length)
      : parseArray_(text ? std::string_view(text, length) : std::string_view()) {}

  // Call this once. Answers the message of the filter, which belongs to this object. Null if the
  // text isn't a filter; then the log says why.
  FilterMsg* parseFilter();

  // Call these only after parseFilter has succeeded. getFilterMsg answers the same message, or
  // builds an equal one if it has been released.
  FilterMsg* getFilterMsg();
  void releaseFilterMsg();

 private:
  const std::string_view parseArray_;
  std::unique_ptr<VorlCFilter> topFilter_;
};

}  // namespace vorl::fs
