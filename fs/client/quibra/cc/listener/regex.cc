#include "fs/client/quibra/cc/listener/regex.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/scanned_row.h"
#include "fs/client/quibra/cc/listener/key_scan.h"
#include "fs/client/quibra/cc/listener/subscribe.h"
#include "fs/client/quibra/cc/topicrecord.h"
#include "fs/common/trace/trace.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::ListenerRegex;

constexpr char RegexComparator[] = "e2d7ba40";

FilterMsg PopulateFilterMsgWithRegex(std::string_view pattern, CompareOpProto compareOp) {
  RegexStringComparatorProto regex;
  regex.set_pattern(std::string(pattern));
  regex.set_isutf8(true);
  FilterComparatorProto comparison;
  comparison.set_compareop(compareOp);
  comparison.mutable_comparator()->set_name(RegexComparator);
  comparison.mutable_comparator()->set_serializedcomparator(regex.SerializeAsString());
  return BuildRowFilter(comparison);
}

}  // namespace

std::string AnchoredKeyPattern(std::string_view topicPattern) {
  if (topicPattern.starts_with('^')) topicPattern.remove_prefix(1);
  return '^' + QuibraKeyFormat::EncodeTopicMetaKey(topicPattern, /*isRegex=*/true) + '$';
}

FilterMsg RegexFilter(std::string_view regexToUse, std::string_view regexBlacklist) {
  const FilterMsg wanted = PopulateFilterMsgWithRegex(regexToUse, EQUAL);
  if (regexBlacklist.empty()) return wanted;
  return BuildFilterList(FilterListProto::MUST_PASS_ALL,
                         PopulateFilterMsgWithRegex(regexBlacklist, NOT_EQUAL), wanted);
}

std::optional<RegexSubscription> RegexSubscription::ParseAndValidate(std::string_view path) {
  path = GetNormalizedStreamName(path);
  std::string_view stream, pattern;
  bool isRegex;
  if (const int err = CheckFullPathIsValid(path, &stream, &pattern, &isRegex)) {
    GTRACE(StreamsListener, ERROR,
           "RegexSubscription for %s failed with %d while checking full path", PrintableName(path),
           err);
    return std::nullopt;
  }
  return RegexSubscription{std::string(path), std::string(stream), AnchoredKeyPattern(pattern)};
}

int Subscriptions::SubscribeRegex(std::string_view regexTopic, const char* topicBlacklist,
                                  RebalanceCallbackRef callback) {
  return Replace(RegexKind, std::move(callback), [&] {
    regexTopicSubscription_ = RegexSubscription::ParseAndValidate(regexTopic);
    if (!regexTopicSubscription_) return EINVAL;
    GTRACE(StreamsListener, DEBUG, "Added regex subscription for %s",
           regexTopicSubscription_->regexFullPath);
    if (topicBlacklist) regexTopicBlacklist_ = RegexSubscription::ParseAndValidate(topicBlacklist);
    if (regexTopicBlacklist_) {
      GTRACE(StreamsListener, DEBUG, "Added regex blacklist subscription for %s",
             regexTopicBlacklist_->regexFullPath);
    }
    return 0;
  });
}

// Subscribes to the topics that match the pattern now. Topics are only added here, never removed.
void Subscriptions::FetchTopicsForRegexAndSubscribe() {
  ListenerLock lock = listener_->Lock();
  if (!regexTopicSubscription_ || listener_->closedLocked()) return;
  const uint64_t change = numChanges_;
  const RegexSubscription regex = *regexTopicSubscription_;
  const FilterMsg filter =
      RegexFilter(regex.regexTopicNameWithPrefix,
                  regexTopicBlacklist_ ? regexTopicBlacklist_->regexTopicNameWithPrefix : "");
  lock.unlock();

  const auto subscribe = [&](const ScannedRow& row) {
    std::string_view topic;
    if (!QuibraKeyFormat::DecodeTopicMetaKey(row.key().view(), &topic)) return 0;
    const std::string name = FullTopicName(regex.streamName, topic);
    GTRACE(StreamsListener, DEBUG, "Regex subscribe %s, found matching topic %s",
           regex.regexFullPath, name);
    const ListenerLock hold = listener_->Lock();
    if (listener_->closedLocked() || change != numChanges_) return EINVAL;
    // A name with a slash would be taken for a topic of another stream.
    if (CheckTopicNameIsValid(topic) == 0) AddTopicLocked(name);
    return 0;
  };
  StreamScope stream(listener_, regex.streamName);
  int err = stream.cause();
  if (stream.error()) {
    GTRACE(StreamsListener, ERROR,
           "Cannot get inode (err %d), cannot process regex subscription %s", stream.error(),
           regex.regexFullPath);
  } else {
    GTRACE(StreamsListener, DEBUG, "Fetch topic for regex : %s",
           PrintableName(regex.regexTopicNameWithPrefix));
    err = ScanKeyRange(stream, QuibraKeyFormat::EncodeTopicMetaBoundaries(), filter,
                       "regex subscription " + regex.regexFullPath, subscribe);
  }
  // If the servers refuse the pattern, they will refuse it again.
  const bool isRefused = err == EINVAL && !stream.error();
  if (err == 0 || isRefused || GivesUp(err)) return;
  const ListenerLock again = listener_->Lock();
  RefreshLaterLocked(regex.streamName, ListenerImpl::RetryMillis);
}

}  // namespace vorl::fs
