#include "testing/cluster/stream_service.h"

#include <algorithm>
#include <deque>
#include <system_error>

#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/proto/quibraserver.pb.h"
#include "testing/cluster/stream_fetch.h"
#include "testing/cluster/stream_groups.h"
#include "testing/cluster/stream_keys.h"
#include "testing/cluster/tables/comparators.h"
#include "testing/cluster/tables/gate.h"

namespace vorl::fs::standin {
namespace {

// Fits the int8_t field "c" and a single varint byte, which is the two characters that a producer
// leaves room for in the key.
constexpr int MaxMessagesInRow = 64;
constexpr int Messages = Schema::DefaultFamily;
constexpr char TopicFamily[] = "topicMeta";

// Turns an error number into an exception, and does nothing for 0.
void Must(int error, const std::string& what) {
  if (error != 0) throw std::system_error(error, std::generic_category(), what);
}

StringRef Ref(std::string_view text) {
  return StringRef(text);
}

// A missing value gives an empty string, so ReadRow can't tell a message without a key from one
// with an empty key.
template <class Value>
std::string TextOf(const Value* value) {
  return value ? std::string(reinterpret_cast<const char*>(value->data), value->len) : "";
}

std::string BytesOf(Document* doc) {
  std::string bytes;
  ByteWriter writer(PrintToString, &bytes);
  Must(doc->RowColSerialize(&writer, false), "a document");
  return bytes;
}

// Returns what a stored row has in this family, which may be nothing.
std::string_view FamilyOf(std::string_view row, int id) {
  while (!row.empty()) {
    const FamilyBytes family = TakeFamily(&row);
    if (family.id == id) return family.bytes;
  }
  return {};
}

// Returns the field "c" of a row of messages, which counts them, or 0 if there is none. The field
// comes first, so the rest is mostly left unread.
int CountOf(std::string_view bytes) {
  Arena arena;
  ByteReader in(bytes.data(), bytes.size());
  DocumentSerializeContext context;
  if (bytes.empty() || Document::Alloc(&arena, true, false)->ParseDocHeader(&in, &context) != 0) {
    return 0;
  }
  // The shortcut needs uncompressed bytes whose first field is an int8. Otherwise, or if that
  // field isn't "c", the whole document is parsed below.
  if (!(bytes[0] & RootTimeDescriptor::kHasCompression) && in.Left() > 0 &&
      in.buf[in.i] == FIELD_TYPE_INT8) {
    DocKeyValue* first = DocKeyValue::AllocWithValue(&arena, false);
    TimeDescriptor::Siblings none;
    if (first->ParseHead(&in, context, &none) != 0 || first->ParseValue(&in, &context) != 0) {
      return 0;
    }
    if (std::string_view(first->GetKey(), first->GetKeyLen()) == "c") {
      return first->GetValue()->value.v_int8;
    }
  }
  int8_t count = 0;
  if (Document* doc = ParseDocument(bytes, true, &arena)) doc->getInt8(Ref("c"), &count);
  return count;
}

// The offset after a stored row's last message. A row without a count has one message.
int64_t EndOf(const PartitionKey& key, std::string_view row) {
  // The key's count is preferred, as it needs no parsing. A row at offset 100 with 5 messages ends
  // at 105.
  const int count = key.Count() > 0 ? key.Count() : CountOf(FamilyOf(row, Messages));
  return *key.offset + std::max(count, 1);
}

// Parses the key of a stored row of messages. Returns nothing for any other key.
std::optional<PartitionKey> StoredKey(std::string_view key) {
  std::optional<PartitionKey> parsed = PartitionKey::Of(key);
  // Leaves room to add any int count to the offset without overflow. It also rules out the
  // greatest offset, which marks a sent key.
  if (parsed && (!parsed->offset || *parsed->offset > INT64_MAX - INT32_MAX)) parsed.reset();
  return parsed;
}

// Parses the key with which a producer sends a new row. Returns nothing for any other key.
std::optional<PartitionKey> SentKey(std::string_view key) {
  std::optional<PartitionKey> parsed = PartitionKey::Of(key);
  if (parsed && parsed->offset != INT64_MAX) parsed.reset();
  return parsed;
}

// Returns the offset for a partition's next message. The partition's last row always lies in the
// tablet that its producers write to.
int64_t NextOffset(const Tablet& tablet, std::string_view sentKey, std::string_view prefix) {
  // The sent key is above all stored keys of its partition, so the row just before it is the
  // partition's last, if it has any. A last row at 128 with 10 messages gives 138.
  const auto behind = tablet.rows.lower_bound(sentKey);
  if (behind == tablet.rows.begin()) return 0;
  const auto& [key, row] = *std::prev(behind);
  const std::optional<PartitionKey> last = StoredKey(key);
  // The row before may belong to another partition or be no messages at all. Then the partition is
  // empty here and starts at 0.
  return last && last->prefix == prefix ? EndOf(*last, row) : 0;
}

// True if a tablet that starts at `key` would get a partition's next row without having its last.
bool CutsOffHead(const Tablet::Rows& rows, std::string_view key, std::string_view endKey) {
  const std::optional<PartitionKey> parsed = PartitionKey::Of(key);
  // At or before the first possible message, the whole partition lies behind the key and stays
  // together.
  if (!parsed || key <= MessageKey(parsed->prefix, 0)) return false;
  const std::string head = AppendKey(parsed->prefix);
  // The partition's next row would go to a different tablet than the one that starts at `key`.
  if (key > head || (!endKey.empty() && endKey <= head)) return false;
  // If a row of the partition follows the key, the new tablet gets the last row along with the
  // next one. With the last row at offset 64, a tablet may start at that row's key but not after
  // it.
  const auto next = rows.lower_bound(key);
  return next == rows.end() || !next->first.starts_with(parsed->prefix);
}

// Adds one row to its partition's entry. Rows must come in key order, because just the last entry
// is compared with the prefix, and the first row seen gives the lowest offset.
void AddRow(const PartitionKey& key, uint64_t keySize, std::string_view row,
            TopicFeedStatResponse* reply) {
  if (reply->feedinfos().empty() || reply->feedinfos().rbegin()->seqprefix() != key.prefix) {
    TopicFeedStatInfo* first = reply->add_feedinfos();
    first->set_seqprefix(std::string(key.prefix));
    first->set_feedid(key.partition);
    if (*key.offset > 0) first->set_minseq(*key.offset);
  }
  TopicFeedStatInfo& info = *reply->mutable_feedinfos()->rbegin();
  const std::string_view bytes = FamilyOf(row, Messages);
  bool isCompressed;
  uint32_t plainSize = 0;
  Document::ComputeSizePostUncompression(Ref(bytes), &isCompressed, &plainSize);
  // The physical size counts the bytes as stored, and the logical size counts them uncompressed.
  // Both include the key.
  info.set_physicalsize(info.physicalsize() + keySize + bytes.size());
  info.set_logicalsize(info.logicalsize() + keySize + plainSize);
  // An offset of 0 is left unset, here and for the lowest one above. A single message at offset 0
  // sets neither.
  if (const int64_t last = EndOf(key, row) - 1) info.set_maxseq(last);

  Arena arena;
  const Document* doc = ParseDocument(bytes, false, &arena);
  if (!doc) return;
  const int64_t time = doc->GetUpdateTime().time_;
  TimeRange* times = info.mutable_timerange();
  // An unset minimum reads as 0 and would always win, so it is checked for. The maximum needs no
  // such check.
  times->set_mints(times->has_mints() ? std::min(times->mints(), time) : time);
  times->set_maxts(std::max(times->maxts(), time));
}

// Sums up the rows of one tablet per partition. With exact statistics, the rows are those between
// the two keys. Otherwise the range is widened to whole partitions, as far as this tablet has
// them.
int Stat(const TableServer& server, const TopicFeedStatRequest& request,
         TopicFeedStatResponse* reply, Call&) {
  Visit visit(server.tables);
  if (const int refusal = visit.Enter(server, request.tabletfid())) return refusal;
  const Tablet& tablet = visit.tablet();
  const std::string &start = request.startkey(), &end = request.endkey();
  if (!visit.schema().attr.isquibratable()) return EINVAL;
  if (request.has_startkey() && !tablet.Holds(start)) return ERANGE;
  ScanResponse unsent;
  const auto isRead = [](int family) { return family == Messages; };
  if (visit.CheckAccess(request.creds(), AccessResponse::READ, isRead, &unsent)) return EACCES;

  const bool isExact = server.tables->exactStatistics;
  const std::optional<PartitionKey> first = PartitionKey::Of(start);
  // True if the start key lies in a partition or before its first row. Reading then begins at the
  // partition's prefix.
  const bool startsInside = !isExact && first && start <= AppendKey(first->prefix);
  for (auto row = tablet.rows.lower_bound(startsInside ? first->prefix : start);
       row != tablet.rows.end(); ++row) {
    const std::optional<PartitionKey> key = StoredKey(row->first);
    const bool isBehind = !end.empty() && row->first >= end;
    // Without exact statistics, reading goes on past the end key until a partition begins that
    // lies wholly behind it. Keys are sorted, so nothing after that is wanted.
    if (isBehind && (isExact || !key || MessageKey(key->prefix, 0) >= end)) break;
    if (key) AddRow(*key, row->first.size(), row->second, reply);
  }
  const bool hasRange = request.has_startkey() || request.has_endkey();
  // The range goes on in the next tablet, and the caller can ask again from this key.
  if (hasRange && !tablet.endKey.empty() && (end.empty() || tablet.endKey < end)) {
    reply->set_nextkey(tablet.endKey);
  }
  return 0;
}

// Returns nothing if the row, its family or its uniq is missing. A deleted topic is returned with
// isDeleted set, so callers have to check that.
std::optional<StreamTopic> ReadTopic(Tables* tables, const FidMsg& stream, std::string_view name) {
  const std::string key = TopicKey(name);
  Visit visit(tables);
  if (visit.Enter(stream, key) != 0) return std::nullopt;
  const ColumnFamilyAttr* family = FindFamily(visit.schema(), TopicFamily);
  const std::string_view bytes =
      family ? FamilyOf(visit.tablet().Find(key), family->schfamily().id()) : "";
  Arena arena;
  Document* doc = bytes.empty() ? nullptr : ParseDocument(bytes, true, &arena);
  int64_t uniq;
  if (!doc || doc->getLong(Ref("v.topicUniq"), &uniq) != 0) return std::nullopt;
  StreamTopic topic = {.uniq = static_cast<int>(uniq)};
  doc->getLong(Ref("v.updateSeq"), &topic.updateSeq);
  doc->getBoolean(Ref("v.isDeleted"), &topic.isDeleted);
  const Document* ids = doc->getArrayDoc(Ref("v.feedIds"));
  // A topic without the array has no partitions.
  for (uint32_t i = 0; ids && i < ids->GetNumChild(); ++i) {
    const DocValue& id = *ids->GetKeyValueAtIndex(i)->GetValue();
    if (id.GetType() == FIELD_TYPE_INT64) topic.partitions.push_back(id.value.v_int64);
  }
  return topic;
}

// Packs messages into one document: "m" has the messages, "c" their number and "p" the producer.
// The caller must pass no more than MaxMessagesInRow, since "c" is an int8_t.
std::string RowOf(std::span<const StreamMessage> messages, const std::string& producer) {
  Arena arena;
  std::vector<JsonValue*> elements;
  for (const StreamMessage& message : messages) {
    Document* element = Document::Alloc(&arena, false, false);
    if (!message.key.empty()) element->set(Ref("k"), message.key.data(), message.key.size());
    element->set(Ref("v"), message.value.data(), message.value.size());
    elements.push_back(element->AsDocValue());
  }
  Document* doc = Document::Alloc(&arena, true, false);
  doc->setArray(Ref("m"), elements.data(), elements.size());
  doc->set(Ref("c"), static_cast<int8_t>(messages.size()));
  doc->set(Ref("p"), producer);
  return BytesOf(doc);
}

// Appends the row's messages. They have consecutive offsets from the row's own, and share its time
// and producer. Throws EINVAL for a row that can't be read as messages.
void ReadRow(int64_t offset, std::string_view bytes, std::vector<StreamMessage>* messages) {
  Arena arena;
  Document* doc = ParseDocument(bytes, true, &arena);
  const Document* elements = doc ? doc->getArrayDoc(Ref("m")) : nullptr;
  Must(elements ? 0 : EINVAL, "a row without messages");
  for (uint32_t i = 0; i < elements->GetNumChild(); ++i) {
    const DocValue& value = *elements->GetKeyValueAtIndex(i)->GetValue();
    Must(value.IsDocument() ? 0 : EINVAL, "a message that is no document");
    Document* element = value.GetDocument();
    messages->push_back({TextOf(element->getBytes(Ref("k"))), TextOf(element->getBytes(Ref("v"))),
                         offset + i, static_cast<int64_t>(doc->GetUpdateTime().time_),
                         TextOf(doc->getString(Ref("p")))});
  }
}

}  // namespace

// Gives new rows their offsets. These follow from the rows that the tablet has, so they stay right
// when rows move to another tablet or server.
class StreamService::Hook : public StreamHook {
 public:
  explicit Hook(Tables* tables) : tables_(tables) {}

  // Sets the limit for partitions that have no entry yet, as an entry copies the limit when it is
  // made. Create calls this before anything is written.
  void Keep(const FidMsg& stream, uint64_t bytes) {
    std::lock_guard<std::mutex> hold(mtx_);
    limited_[KeyOf(stream)].limit = bytes;
  }

  // Refuses a new row if its topic is missing, deleted or has another uniq than the key. The flag
  // in the reply tells the producer that what it knows of the topic is old. Keys that aren't sent
  // keys pass.
  int Admit(const FidMsg& stream, const PutRequest&, int, const RowWrite& write,
            PutResponse* reply) override {
    const std::optional<PartitionKey> key = SentKey(write.key);
    if (!key) return 0;
    // Done here because trimming visits tablets itself, which Place can't do while it works on
    // one. The row now being written isn't counted yet, so a partition may stay above its limit
    // until the next write.
    Trim(stream, key->prefix);
    const std::optional<StreamTopic> topic = ReadTopic(tables_, stream, key->topic);
    if (topic && !topic->isDeleted && static_cast<uint32_t>(topic->uniq) == key->uniq) return 0;
    reply->set_topicmetaold(true);
    return ENOENT;
  }

  // Decides the final key of a new row and reports its offset under the write's number. The row
  // must be stored before the next one of the partition is placed, or both would get the same
  // offset.
  int Place(Tablet* tablet, int number, const RowWrite& write, std::string* stored,
            PutResponse* reply) override {
    const std::optional<PartitionKey> key = SentKey(write.key);
    if (!key) return 0;
    const bool hasRoomForCount = key->count == std::string_view("\0\0", 2);
    if (write.families.size() != 1 || write.families[0].id != Messages) return EINVAL;
    const int count = CountOf(write.families[0].bytes);
    // A sent key has either two zero bytes for the count or nothing at all. The stored key has a
    // count just in the first case.
    if (count < 1 || count > MaxMessagesInRow || (!hasRoomForCount && !key->count.empty())) {
      return EINVAL;
    }
    const int64_t offset = NextOffset(*tablet, write.key, key->prefix);
    *stored = MessageKey(key->prefix, offset, hasRoomForCount ? count : 0);
    reply->set_quibraseqnum(number, offset);

    std::lock_guard<std::mutex> hold(mtx_);
    // Only rows placed through here, in streams with a limit, are on the list that Trim works
    // from.
    if (Kept* kept = FindLocked(tablet->table->fid, key->prefix)) {
      kept->rows.emplace_back(*stored, write.families[0].bytes.size());
      kept->bytes += kept->rows.back().second;
    }
    return 0;
  }

  // A split that parted a partition's next row from its last would make NextOffset start again at
  // 0.
  bool AllowsSplit(const Tablet& tablet, std::string_view key) override {
    return !CutsOffHead(tablet.rows, key, tablet.endKey);
  }

  // Drops the oldest rows of a partition that has too many, but never its last one. The caller must
  // hold no lock.
  void Trim(const FidMsg& stream, std::string_view prefix) {
    // Each surplus row gets a visit of its own, since the rows may lie in different tablets. The
    // list's lock is released again before the visit, which keeps the order of locks.
    for (std::string key; !(key = TakeSurplus(stream, prefix)).empty();) {
      Visit visit(tables_);
      if (visit.Enter(stream, key) != 0) return;
      Tablet& tablet = visit.tablet();
      const auto row = tablet.rows.find(key);
      // The key plus a zero byte is the least key after this row. Asking whether a split is
      // allowed there tells whether the partition goes on behind it, so a tablet keeps the row
      // that its next offset depends on.
      if (row != tablet.rows.end() && AllowsSplit(tablet, key + '\0')) tablet.Erase(row);
    }
  }

 private:
  using FidKey = std::tuple<uint32_t, uint32_t, uint32_t>;
  struct Kept {
    uint64_t limit;
    uint64_t bytes = 0;
    std::deque<std::pair<std::string, uint64_t>> rows = {};  // keys and sizes
  };
  struct Limited {
    uint64_t limit;
    // The transparent comparator finds a string_view without making a string.
    std::map<std::string, Kept, std::less<>> partitions;  // by prefix
  };

  static FidKey KeyOf(const FidMsg& fid) { return {fid.cid(), fid.cinum(), fid.uniq()}; }

  // Returns null for a stream that keeps all rows.
  Kept* FindLocked(const FidMsg& stream, std::string_view prefix) {
    const auto limited = limited_.find(KeyOf(stream));
    if (limited == limited_.end()) return nullptr;
    auto& partitions = limited->second.partitions;
    auto found = partitions.find(prefix);
    // A partition is added when it is first used, with the limit of its stream.
    if (found == partitions.end())
      found = partitions.emplace(prefix, Kept{limited->second.limit}).first;
    return &found->second;
  }

  // Takes the oldest row off the list if the partition has too many. Returns its key, or "".
  std::string TakeSurplus(const FidMsg& stream, std::string_view prefix) {
    std::lock_guard<std::mutex> hold(mtx_);
    Kept* kept = FindLocked(stream, prefix);
    // With a limit of 100 and rows of 60 and 50 bytes, the first is given up and 50 bytes remain.
    // A single row stays, however large it is. Sizes don't include the keys.
    if (!kept || kept->bytes <= kept->limit || kept->rows.size() < 2) return {};
    auto [key, bytes] = std::move(kept->rows.front());
    kept->rows.pop_front();
    kept->bytes -= bytes;
    return key;
  }

  Tables* const tables_;
  std::mutex mtx_;                     // locked after a tablet's lock
  std::map<FidKey, Limited> limited_;  // guarded by mtx_
};

StreamService::StreamService(TableService* tables)
    : tables_(tables),
      hook_(std::make_unique<Hook>(&tables->inside())),
      fetches_(std::make_unique<StreamFetches>(&tables->inside())),
      groups_(std::make_unique<StreamGroups>(tables, this)) {
  // The tables get a plain pointer, so they must take no writes after this service is gone.
  tables->inside().streamHook = hook_.get();
}

// Defined here, where the owned classes are complete types.
StreamService::~StreamService() = default;

void StreamService::Serve(Node* node, int number) {
  const TableServer server = {node, number, &tables_->inside()};
  server.Teach<TopicFeedStatRequest, TopicFeedStatResponse>(TopicFeedStatProc, Stat,
                                                            QuibraServerProgramId);
  fetches_->Serve(server);
  groups_->Serve(server);
}

// Drops what the server keeps in memory for its listeners and groups. The stored rows stay.
void StreamService::Forget(int server) {
  fetches_->ForgetListeners(server);
  groups_->ForgetGroups(server);
}

void StreamService::SetExactStatistics(bool exact) {
  tables_->inside().exactStatistics = exact;
}

FidMsg StreamService::Create(const std::string& path, const StreamOptions& options) {
  // There are no rows yet, so a split key inside a partition, after its first possible message, is
  // refused with EINVAL.
  for (const std::string& key : options.splitKeys) Must(CutsOffHead({}, key, "") ? EINVAL : 0, key);
  TableOptions table = {
      .splitKeys = options.splitKeys, .json = true, .wireSecurity = options.wireSecurity};
  for (const char* name : {TopicFamily, "cursors", "partitionAssigns"}) {
    table.families.push_back({.name = name, .jsonPath = name});
  }
  table.attr.set_isquibratable(true);
  table.attr.mutable_quibraattr()->set_autocreatetopics(options.autoCreate);
  table.attr.mutable_quibraattr()->set_defaultnumfeedspertopic(options.partitions);
  table.attr.set_clientcompression(options.compression != FCT_OFF);
  const FidMsg fid = tables_->Create(path, table);
  // A limit of UINT64_MAX means no limit. The stream then gets no entry, and the hook keeps no
  // list of its rows.
  if (options.keptBytes != UINT64_MAX) hook_->Keep(fid, options.keptBytes);

  const std::shared_ptr<Table> made = tables_->inside().FindTable(fid);
  Must(made ? 0 : ESTALE, path);
  std::lock_guard<std::mutex> hold(made->mtx);
  Schema next = *made->schema;
  // Sets the compression of all families, including the default one that isn't in the list above.
  // The copy is changed and then handed over as a whole, under the table's lock.
  for (ColumnFamilyAttr& family : next.families) {
    family.mutable_schfamily()->set_compression(options.compression);
  }
  made->ChangeLocked(std::move(next), tables_->Now());
  return fid;
}

std::optional<StreamTopic> StreamService::FindTopic(const FidMsg& stream,
                                                    const std::string& name) const {
  return ReadTopic(&tables_->inside(), stream, name);
}

// Writes the whole record, so fields of the old one that should last must be in `topic`.
void StreamService::PutTopic(const FidMsg& stream, const std::string& name,
                             const StreamTopic& topic) {
  Arena arena;
  std::vector<JsonValue*> ids;
  for (const int id : topic.partitions) {
    DocValue* value = DocValue::Alloc(&arena);
    value->SetInt64(id);
    ids.push_back(value);
  }
  Document* doc = Document::Alloc(&arena, true, false);
  doc->set(Ref("v.topicUniq"), int64_t{topic.uniq});
  doc->set(Ref("v.updateSeq"), topic.updateSeq);
  doc->set(Ref("v.isDeleted"), topic.isDeleted);
  doc->setArray(Ref("v.feedIds"), ids.data(), ids.size());
  tables_->Put(stream, TopicKey(name), {{TopicFamily, BytesOf(doc)}});
}

void StreamService::AddTopic(const FidMsg& stream, const std::string& name, int partitions) {
  StreamTopic topic;
  if (const std::optional<StreamTopic> old = FindTopic(stream, name)) {
    // A deleted topic comes back under the next uniq: 3 becomes 4. Its old rows have another
    // prefix, so offsets start at 0. A topic that still exists keeps its uniq and rows and gets
    // the new set of partitions.
    topic = {.uniq = old->uniq + old->isDeleted, .updateSeq = old->updateSeq + 1};
  }
  for (int id = 0; id < partitions; ++id) topic.partitions.push_back(id);
  PutTopic(stream, name, topic);
}

// Marks the record and leaves the message rows alone. The record has to stay, since AddTopic takes
// the next uniq from it.
void StreamService::DeleteTopic(const FidMsg& stream, const std::string& name) {
  std::optional<StreamTopic> topic = FindTopic(stream, name);
  Must(topic ? 0 : ENOENT, name);
  topic->isDeleted = true;
  ++topic->updateSeq;
  PutTopic(stream, name, *topic);
}

// Throws ENOENT if the topic has no record. A deleted topic still has its prefix.
std::string StreamService::PrefixOf(const FidMsg& stream, const std::string& topic,
                                    int partition) const {
  const std::optional<StreamTopic> found = FindTopic(stream, topic);
  Must(found ? 0 : ENOENT, topic);
  return PartitionPrefix(topic, partition, found->uniq);
}

// Writes messages as a producer would and returns the offset of the first. 150 messages make rows
// of 64, 64 and 22.
int64_t StreamService::Append(const FidMsg& stream, const std::string& topic, int partition,
                              const std::vector<StreamMessage>& messages,
                              const std::string& producer) {
  const std::string prefix = PrefixOf(stream, topic, partition);
  const std::string sent =
      tables_->inside().extendedStreamSupport ? AppendKey(prefix) : MessageKey(prefix, INT64_MAX);
  Must(messages.empty() ? EINVAL : 0, "no messages");
  // Comes before the visit below, because Trim needs the tablet's lock to be free.
  hook_->Trim(stream, prefix);
  Visit visit(&tables_->inside());
  Must(visit.Enter(stream, sent), topic);
  PutResponse offsets;
  for (std::span<const StreamMessage> left = messages; !left.empty();) {
    const auto taken = left.first(std::min<size_t>(left.size(), MaxMessagesInRow));
    left = left.subspan(taken.size());
    const std::string bytes = RowOf(taken, producer);
    RowWrite write = {sent, {{Messages, bytes}}};
    std::string key;
    // Place sets the offset by index, so the entry has to exist first.
    offsets.add_quibraseqnum(0);
    Must(hook_->Place(&visit.tablet(), offsets.quibraseqnum_size() - 1, write, &key, &offsets),
         topic);
    write.key = key;
    // Storing the row before the next round lets the next Place find it as the partition's last
    // and continue its offsets.
    Must(visit.Apply({&write, 1}), topic);
  }
  return offsets.quibraseqnum(0);
}

std::vector<StreamMessage> StreamService::Read(const FidMsg& stream, const std::string& topic,
                                               int partition) const {
  const std::string prefix = PrefixOf(stream, topic, partition);
  std::vector<StreamMessage> messages;
  // Goes from tablet to tablet. An end key that is empty or outside the partition doesn't start
  // with the prefix and ends the loop.
  for (std::string from = prefix; from.starts_with(prefix);) {
    Visit visit(&tables_->inside());
    Must(visit.Enter(stream, from), topic);
    const Tablet::Rows& rows = visit.tablet().rows;
    for (auto row = rows.lower_bound(from); row != rows.end(); ++row) {
      const std::optional<PartitionKey> key = StoredKey(row->first);
      if (!key || key->prefix != prefix) break;
      ReadRow(*key->offset, FamilyOf(row->second, Messages), &messages);
    }
    from = visit.tablet().endKey;
  }
  return messages;
}

}  // namespace vorl::fs::standin
