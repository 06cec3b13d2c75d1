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
// SKIP and WHILE apply to what follows them and bind tightest, then AND, then OR.
// They are written in capitals and stand between blanks or parentheses. In a
// quoted argument '' is a quote.
//
// Owned by the request that it filters, and used by one thread at a time.
class FilterSerializer {
 public:
  // The text is borrowed until it has been parsed; it needs no terminator.
  FilterSerializer(const char* text, uint32_t length)
      : parseArray_(text ? std::string_view(text, length) : std::string_view()) {}

  // To be called once. Null when the text isn't a filter; the log says why. The
  // message stays this object's own.
  FilterMsg* parseFilter();

  // After a parse that succeeded: the same message, or an equal one once it has
  // been released.
  FilterMsg* getFilterMsg();
  void releaseFilterMsg();

 private:
  const std::string_view parseArray_;
  std::unique_ptr<VorlCFilter> topFilter_;
};

}  // namespace vorl::fs
