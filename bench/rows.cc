/*
 * Times the encoding and decoding of cells beside protobuf, of documents beside libbson, and of
 * compressed bodies beside bare LZ4. Each section prepares its input outside the timed code, then
 * hands the table pairs of functors, one for either side. Encoded bytes lie in an arena or in a
 * reused buffer until they are copied, so they must be read before that memory goes or is written
 * again.
 */
#include <bson/bson.h>
#include <lz4.h>
#include <malloc.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "bench/cells.pb.h"
#include "bench/table.h"
#include "fs/common/compress/compression_type.h"
#include "fs/common/compress/compressor.h"
#include "fs/common/rowfmt/cells/parsed_row.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/rowfmt/documents/document_context.h"
#include "fs/server/db/write_context.h"

// Rows of tables and documents beside other formats with the same data.
namespace vorl::fs {
namespace {

using bench::Keep;

// Unlike assert this also works with NDEBUG, so the calls made in its argument are never compiled
// away.
void Check(bool ok) {
  if (!ok) abort();
}

// ---- Documents, beside libbson: sub-documents of 20 fields.

constexpr int kFields = 20;
constexpr std::string_view kText = "a short text";

struct Names {
  std::vector<std::string> subdocuments, fields;

  // The names are made ahead, so that timed code doesn't build strings. Those of sub-documents
  // have seven digits, 1000000 to 1026999 at the largest count here, and the fields run from
  // field10 to field29. BsonAddFields relies on the equal length of the field names: it measures
  // one and uses that for five.
  explicit Names(int numSubdocuments) {
    for (int i = 0; i < numSubdocuments; ++i) subdocuments.push_back(std::to_string(1000000 + i));
    for (int i = 0; i < kFields; ++i) fields.push_back("field" + std::to_string(10 + i));
  }
};

void AddFields(Document* doc, const Names& names) {
  for (int i = 0; i < kFields; i += 5) {
    const std::string* name = &names.fields[i];
    // Each call hands out the next name, so the order of the five sets decides which field gets
    // which type. Twenty fields make four such groups; kFields must stay a multiple of five.
    const auto next = [&] { return StringRef(std::string_view(*name++)); };
    doc->set(next(), StringRef(kText));
    doc->set(next(), static_cast<int64_t>(i));
    doc->set(next(), static_cast<int64_t>(i));
    doc->set(next(), kText.data(), kText.size());
    doc->set(next(), true);
  }
}

// The returned bytes lie in the document's arena.
StringRef Serialize(Document* root) {
  // The size is worked out first because the sink's buffer is fixed. The same context goes through
  // both passes and has to be set up before them.
  DocumentSerializeContext ctx;
  root->InitContext(false, &ctx);
  const uint32_t size = root->GetRowColSerializedSizeWithCtx(&ctx);
  BufferSink sink(root->GetArena()->Allocate(size), size);
  ByteWriter writer(AppendBytes, &sink);
  Check(root->RowColSerializeWithCtx(&writer, &ctx) == 0);
  return {reinterpret_cast<const char*>(sink.data), size};
}

StringRef Write(const Names& names, Arena* arena) {
  Document* root = Document::Alloc(arena, true, false);
  for (const std::string& name : names.subdocuments) {
    Document* doc = Document::Alloc(arena, false, false);
    AddFields(doc, names);
    root->set(StringRef(std::string_view(name)), doc);
  }
  return Serialize(root);
}

void Write(const Names& names) {
  // The bytes lie in this arena, so Keep has to see them before it goes. Freeing the arena is part
  // of the time, as bson_destroy is on the other side.
  Arena arena;
  Keep(Write(names, &arena));
}

void Parse(const StringRef& bytes, bool fullDecode) {
  Arena arena;
  Document* doc = Document::Alloc(&arena, true, false);
  ByteReader in(bytes.data_, static_cast<uint32_t>(bytes.size_));
  Check(doc->ParseFromRowCol(&in, fullDecode) == 0);
  Keep(doc);
}

void BsonAddFields(bson_t* doc, const Names& names) {
  for (int i = 0; i < kFields; i += 5) {
    const std::string* name = &names.fields[i];
    const int length = static_cast<int>(name->size());
    bson_append_utf8(doc, name[0].data(), length, kText.data(), kText.size());
    bson_append_int32(doc, name[1].data(), length, i);
    bson_append_int64(doc, name[2].data(), length, i);
    bson_append_double(doc, name[3].data(), length, i);
    bson_append_bool(doc, name[4].data(), length, true);
  }
}

// The caller owns the result and must free it with bson_destroy.
bson_t* BsonWrite(const Names& names) {
  bson_t* root = bson_new();
  for (const std::string& name : names.subdocuments) {
    bson_t doc;
    // While the child is open it writes into the root's buffer, so the root mustn't be appended to
    // until the matching end.
    bson_append_document_begin(root, name.data(), static_cast<int>(name.size()), &doc);
    BsonAddFields(&doc, names);
    bson_append_document_end(root, &doc);
  }
  return root;
}

// A callback that returns true stops the walk, and bson_iter_visit_all then returns true as well;
// hence the two negations. A nested walk that stops so ends the outer one too. Without this
// callback the nested documents would be stepped over unread.
bool BsonVisit(const bson_t* doc) {
  bson_visitor_t visitor = {};
  visitor.visit_document = [](const bson_iter_t*, const char*, const bson_t* nested, void*) {
    return !BsonVisit(nested);
  };
  bson_iter_t it;
  return bson_iter_init(&it, doc) && !bson_iter_visit_all(&it, &visitor, nullptr);
}

void Documents(bench::Table* table) {
  const struct {
    const char* size;
    int numSubdocuments;
  } kSizes[] = {{"1 KB", 3}, {"100 KB", 270}, {"10 MB", 27000}};
  for (const auto& [size, numSubdocuments] : kSizes) {
    const Names names(numSubdocuments);
    Arena arena;
    const StringRef ours = Write(names, &arena);
    bson_t* theirs = BsonWrite(names);
    // 27,000 sub-documents of 20 fields are 0.54 million fields.
    const double fields = numSubdocuments * kFields / 1e6;
    const std::string what = std::string("document of ") + size;
    table->Row((what + ", fields built and written").c_str(), "M/s", fields, [&] { Write(names); },
               [&] { bson_destroy(BsonWrite(names)); });
    table->Row((what + ", fields parsed").c_str(), "M/s", fields, [&] { Parse(ours, true); },
               [&] { Check(BsonVisit(theirs)); });
    bson_destroy(theirs);
  }
  const Names few(3), many(27000);
  Arena arena;
  const StringRef small = Write(few, &arena), large = Write(many, &arena);
  // The amount is one document on both sides, whatever its number of fields. The row thus shows
  // how much size matters when fields aren't fully decoded: 27,000 sub-documents against 3.
  table->Row(
      "10 MB parsed lazily, beside 1 KB", "M/s", 1e-6, [&] { Parse(large, false); },
      [&] { Parse(small, false); });
}

// ---- Compressed bodies, beside bare LZ4 over the same blocks.

std::string WriteNumbers(int count) {
  Arena arena;
  Document* root = Document::Alloc(&arena, true, false);
  const Names names(count);
  // The fixed seed gives the same numbers, and so the same input, in each run.
  std::mt19937 random(1);
  for (const std::string& name : names.subdocuments) {
    root->set(StringRef(std::string_view(name)), static_cast<int64_t>(random()));
  }
  return Serialize(root).ToString();
}

struct Lz4Blocks {
  std::vector<std::string> blocks;

  void Compress(const std::string& bytes) {
    blocks.clear();
    // LZ4_COMPRESSBOUND is the worst case for one chunk, so compression can't run out of room. The
    // bytes are copied into a string, which frees the buffer for the next chunk.
    char block[LZ4_COMPRESSBOUND(CompressChunkSize)];
    for (size_t i = 0; i < bytes.size(); i += CompressChunkSize) {
      const int length = static_cast<int>(std::min<size_t>(CompressChunkSize, bytes.size() - i));
      blocks.emplace_back(block, LZ4_compress_default(&bytes[i], block, length, sizeof(block)));
    }
  }
  // Each block is offered a full chunk of space, even a short last one. This is why Bodies makes
  // the output one chunk longer than the document.
  void Decompress(std::string* out) const {
    char* end = out->data();
    for (const std::string& block : blocks) {
      end +=
          LZ4_decompress_safe(block.data(), end, static_cast<int>(block.size()), CompressChunkSize);
    }
  }
};

void Bodies(bench::Table* table) {
  const std::string doc = WriteNumbers(50000);
  const StringRef bytes{std::string_view(doc)};
  const double size = doc.size() / 1e6;
  Lz4Blocks theirs;
  table->Row(
      "body of 1 MB compressed | liblz4", "MB/s", size,
      [&] {
        Arena arena;
        Keep(Document::CompressSerializedDoc(bytes, CompressionType::LZ4, &arena));
      },
      [&] { theirs.Compress(doc); });

  Arena arena;
  const StringRef ours = Document::CompressSerializedDoc(bytes, CompressionType::LZ4, &arena);
  std::string out(doc.size() + CompressChunkSize, '\0');
  // The blocks that liblz4 decompresses here were left by the row above, so the two rows can't
  // change places.
  table->Row(
      "body of 1 MB decompressed | liblz4", "MB/s", size,
      [&] {
        uint32_t used;
        Check(Document::DecompressSerializedDoc(ours, reinterpret_cast<uint8_t*>(out.data()),
                                                static_cast<uint32_t>(out.size()), &used) == 0);
      },
      [&] { theirs.Decompress(&out); });
}

// ---- Cells of binary tables, beside protobuf messages.

// One family of a row, with one version in each column.
class CellRow {
 public:
  static constexpr int64_t kVersion = 1700000000000;

  // The 64 bytes beside the data leave room for a name of nine characters and for what the format
  // adds. Twenty columns of 1024 bytes get 21,760 bytes.
  CellRow(int numColumns, size_t dataSize)
      : data_(dataSize, 'x'), buffer_(numColumns * (dataSize + 64)) {
    for (int i = 0; i < numColumns; ++i) names_.push_back("column" + std::to_string(100 + i));
  }

  // The result points into buffer_, which the next Write or WriteMessage overwrites; Cells
  // therefore copies both encodings before it reads them. After encoding, context.i is the number
  // of bytes written.
  StringRef Write() {
    WriteContext context{buffer_.data(), static_cast<uint32_t>(buffer_.size())};
    RowColEncoder encoder;
    encoder.Init(WriteContextPrinter, &context);
    for (const std::string& name : names_) {
      encoder.PutColumn(name.data(), name.size());
      encoder.PutValue(kVersion, true);
      encoder.PutBinary(data_.data(), data_.size());
    }
    return Written(context.i);
  }

  // Makes a new message for each row, as for a request.
  StringRef WriteMessage() {
    bench::CellFamily message;
    for (const std::string& name : names_) {
      bench::CellFamily::Column* column = message.add_columns();
      column->set_name(name);
      bench::CellFamily::Value* value = column->add_values();
      value->set_version(kVersion);
      value->set_data(data_);
    }
    // ByteSizeLong also stores the sizes that SerializeWithCachedSizesToArray relies on, so it
    // must come first, with no change to the message in between.
    const size_t size = message.ByteSizeLong();
    message.SerializeWithCachedSizesToArray(buffer_.data());
    return Written(size);
  }

 private:
  StringRef Written(size_t size) const {
    return {reinterpret_cast<const char*>(buffer_.data()), size};
  }

  std::vector<std::string> names_;
  const std::string data_;
  std::vector<uint8_t> buffer_;
};

void Cells(bench::Table* table) {
  constexpr int kColumns = 20;
  for (const int size : {16, 1024}) {
    CellRow cells(kColumns, size);
    const std::string what = "cells of " + std::to_string(size) + " bytes, ";
    table->Row((what + "written").c_str(), "M/s", kColumns / 1e6, [&] { Keep(cells.Write()); },
               [&] { Keep(cells.WriteMessage()); });

    // Both sides read row after row into the same memory.
    const std::string ours = cells.Write().ToString(), theirs = cells.WriteMessage().ToString();
    RowColDecoder decoder;
    decoder.Init(&RowColToParsedRow, false);
    ParsedRow row;
    bench::CellFamily message;
    table->Row((what + "read").c_str(), "M/s", kColumns / 1e6,
               [&] {
                 row.Clear(ours.data());
                 Check(decoder.Decode(ours.data(), ours.size(), &row) == 0);
                 Keep(row);
               },
               [&] {
                 Check(message.ParseFromString(theirs));
                 Keep(message);
               });
  }
}

}  // namespace
}  // namespace vorl::fs

int main(int argc, char** argv) {
  // Neither side gives its memory back between two rounds: the time that the kernel takes for fresh
  // pages would hide everything else.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_THRESHOLD, 1 << 30);

  vorl::bench::Table table(argc, argv, "rows");
  vorl::fs::Cells(&table);
  vorl::fs::Documents(&table);
  vorl::fs::Bodies(&table);
}
