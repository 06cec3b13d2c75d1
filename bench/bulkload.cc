// The bulk load: spill files beside LevelDB's tables, and whole loads beside writing a plain file.

#include <leveldb/env.h>
#include <leveldb/table_builder.h>
#include <malloc.h>

#include <chrono>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "bench/java_process.h"
#include "bench/standin_process.h"
#include "bench/table.h"
#include "fs/client/fileclient/cc/bulkload/bulk_loader.h"
#include "fs/client/fileclient/cc/data/inode.h"
#include "fs/common/rowfmt/cells/reduce_emitter.h"
#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/db/spill_writer.h"
#include "testing/cluster/tables/acknowledge.h"
#include "testing/cluster/tables/table_service.h"

using namespace vorl::fs;
using standin::Cluster;
using vorl::bench::JavaProcess;
using vorl::bench::Keep;
using vorl::bench::Must;
using vorl::bench::StandinProcess;
using vorl::bench::Table;

namespace {

constexpr uint64_t MiB = 1 << 20;
constexpr size_t KeySize = 16, RowSize = 1000;

// Makes keys of 16 digits, the numbers from 0 on.
class Keys {
 public:
  StringRef Next() {
    for (char* digit = text_ + KeySize; ++*--digit > '9';) *digit = '0';
    return {text_, KeySize};
  }
  static std::string Of(uint64_t number) {
    return std::to_string(10'000'000'000'000'000 + number).substr(1);
  }

 private:
  char text_[KeySize + 1] = "000000000000000/";
};

struct MemoryFile : leveldb::WritableFile {
  leveldb::Status Append(const leveldb::Slice& more) override {
    bytes.append(more.data(), more.size());
    return {};
  }
  leveldb::Status Close() override { return {}; }
  leveldb::Status Flush() override { return {}; }
  leveldb::Status Sync() override { return {}; }

  std::string bytes;
};

struct PlainFamilies final : TableSchemaBase {
  const SchemaFamily* FindFamily(int) const override { return nullptr; }
  bool ClientCompression() const override { return false; }
};

void InMemory(Table* table) {
  constexpr int Rows = 20'000;  // a spill of the full mode
  std::vector<std::string> keys;
  for (int i = 0; i < Rows; ++i) keys.push_back(Keys::Of(7 * i));
  const std::string value(100 - KeySize, 'v'), keyEntry(SpillKeyEntryDesc::SizeWith(1), 'e');

  MemoryFile file;
  const auto peer = [&](const std::string& each) {
    leveldb::Options options;
    options.block_size = SpillBlockSize;
    options.compression = leveldb::kNoCompression;
    file.bytes.clear();
    leveldb::TableBuilder builder(options, &file);
    for (const std::string& key : keys) builder.Add(key, each);
    Must(builder.Finish().ok(), "LevelDB has failed");
  };
  const auto spill = [&] {
    const uint32_t families[] = {1};
    const PlainFamilies schema;
    FamilyInfoBuilder times(families);
    Spill rows(families, &schema, true, nullptr, false);
    for (const std::string& key : keys) {
      rows.StartRow(StringRef(key));
      rows.AddData(1, StringRef(value), nullptr);
      times.Widen(1, {5, 5});
      rows.FinishRow({});
    }
    SpillWriter writer;
    bool isNew;
    Must(writer.Init(&rows, &times, {}, &isNew) == 0, "no layout");
    writer.UpdateSpillFid(&FidMsg::default_instance());
    for (SpillWriteRegion r; !r.writeDone;) Must(writer.GetNextWriteRegion(&r) == 0, "no region");
  };
  const auto index = [&] {
    LDBTableBuilder builder(SpillBlockSize);
    for (const std::string& key : keys) builder.Add(StringRef(key), StringRef(keyEntry));
    Keep(builder.Finish());
  };
  table->Row("a spill of 100 B rows | LevelDB", "M/s", Rows / 1e6, spill, [&] { peer(value); });
  table->Row("  its key index alone", "M/s", Rows / 1e6, index, [&] { peer(keyEntry); });
}

double Seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double StatusMiB(const std::string& name) {
  std::ifstream status("/proc/self/status");
  double kib = 0;
  for (std::string word; status >> word && word != name;) {
  }
  status >> kib;
  return kib / 1024;
}

// Returns families of one cell each, back to back. Their values are words that can be compressed.
std::string Families(size_t count) {
  std::mt19937 random;
  std::string all;
  const PrinterCB append = [](void* to, const uint8_t* bytes, uint64_t length) {
    static_cast<std::string*>(to)->append(reinterpret_cast<const char*>(bytes), length);
  };
  for (size_t i = 0; i < count; ++i) {
    std::string text;
    while (text.size() < RowSize) text += "word" + std::to_string(random() % 300) + ' ';
    RowColEncoder encoder;
    encoder.Init(append, &all);
    encoder.PutColumn("q", 1);
    encoder.PutValue(kRowColDefaultVersion, true);
    encoder.PutBinary(text.data(), RowSize - KeySize - 15);
  }
  Must(all.size() == count * (RowSize - KeySize), "a row has another size");
  return all;
}

class Loads {
 public:
  explicit Loads(Table* table)
      : table_(*table), rows_((table->instant() ? 8 : 1024) * MiB / RowSize) {
    standin_.Run([](Cluster& cluster) {
      cluster.tables().DropImports(true);
      standin::AcknowledgePutsOnly(&cluster.server());
      return true;
    });
  }

  void Memory(bool full);
  void Speed(const char* what, bool full, FileCompressionType compression);
  void RemoteCalls();
  void FromJava();

 private:
  static constexpr size_t Different = 1000;  // how many rows differ; then they repeat

  std::string NewTable(bool full, FileCompressionType compression = FCT_OFF, int tablets = 1);
  void Load(const std::string& path, uint64_t rows);
  double WriteFile(FileCompressionType compression);
  void DelayImports(int millis, int times);
  int Imports() {
    return standin_.Calls(ImportSegmentProc, DBServerProgramId) +
           standin_.Calls(ImportBucketProc, DBServerProgramId);
  }

  Table& table_;
  const uint64_t rows_;
  StandinProcess standin_{{.servers = 1}};
  const std::unique_ptr<ClusterClient> client_ = standin_.Connect();
  const std::string families_ = Families(Different);
  int tables_ = 0;
};

std::string Loads::NewTable(bool full, FileCompressionType compression, int tablets) {
  const auto path = [](int number) { return "/t" + std::to_string(number); };
  const FidMsg fid = standin_
                         .Run([=, number = ++tables_, rows = rows_](Cluster& cluster) {
                           standin::TableOptions options;
                           options.attr.set_bulkload(full);
                           for (int i = 1; i < tablets; ++i) {
                             options.splitKeys.push_back(Keys::Of(rows * i / tablets));
                           }
                           return Fid(cluster.tables().Create(path(number), options));
                         })
                         .ToMsg();
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_compression(compression);
  Must(client_->CreateColumnFamily(&fid, "f", family) == 0, "no family");
  return path(tables_);
}

void Loads::Load(const std::string& path, uint64_t rows) {
  int err = 0;
  Inode* const table = client_->OpenTable(path.c_str(), nullptr, &err);
  BulkLoader loader;
  Must(table && loader.Init(client_.get(), table, {}) == 0, "no loader");
  constexpr int Length = RowSize - KeySize;
  Keys keys;
  BulkLoadRow row;
  row.nFam = 1;
  for (uint64_t i = 0; i < rows; ++i) {
    row.key = keys.Next();
    row.famInfos[0] = {1, Length, {&families_[i % Different * Length], Length}, {}};
    Must(loader.AppendRow(&row) == 0, "a row was refused");
  }
  Must(loader.FinishBulkLoad() == 0, "a load has failed");
  client_->Close(table, true);
}

double Loads::WriteFile(FileCompressionType compression) {
  standin_.Run([=](Cluster& cluster) {
    return cluster.files().MakeFile("/file", {}, {.compressor = compression}).cid();
  });
  const double seconds = Seconds([&] {
    int err = 0;
    Inode* const file = client_->Open("/file", &err, true, nullptr);
    Must(file, "no file");
    const iovec piece = {const_cast<char*>(families_.data()), MiB / 2};
    for (uint64_t at = 0; at < rows_ * RowSize; at += piece.iov_len) {
      Must(client_->WriteBuffered(file, at, piece.iov_len, 1, &piece) > 0, "a write has failed");
    }
    Must(client_->Close(file, true) == 0, "a close has failed");
  });
  standin_.Run([](Cluster& cluster) { return cluster.files().Remove("/file"), true; });
  client_->DeletePathFromCache("/file");
  return seconds;
}

void Loads::DelayImports(int millis, int times) {
  standin_.Run([=](Cluster& cluster) {
    cluster.server().Heal();
    if (times == 0) return false;
    for (const int procedure : {ImportSegmentProc, ImportBucketProc}) {
      cluster.server().Inject(DBServerProgramId, procedure,
                              {.times = times, .delayMillis = millis});
    }
    return true;
  });
}

void Loads::Memory(bool full) {
  const std::string path = NewTable(full);
  DelayImports(table_.instant() ? 1 : 1000, 4);
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;  // resets the peak, VmHWM
  const double before = StatusMiB("VmRSS:");
  Load(path, rows_);
  table_.Print(full ? "imports stall: at most | growth, full" : "  incremental", "MiB", 256,
               StatusMiB("VmHWM:") - before);
  DelayImports(0, 0);
}

void Loads::Speed(const char* what, bool full, FileCompressionType compression) {
  double load = 1e99, write = 1e99;
  for (int rounds = table_.instant() ? 1 : 3; rounds > 0; --rounds) {
    const std::string path = NewTable(full, compression);
    load = std::min(load, Seconds([&] { Load(path, rows_); }));
    write = std::min(write, WriteFile(compression));
  }
  const double megabytes = rows_ * RowSize / 1e6;
  table_.Print(what, "MB/s", megabytes / load, megabytes / write);
}

void Loads::RemoteCalls() {
  constexpr int Tablets = 4;
  constexpr uint64_t RowsOfSpill = 2 * MiB / RowSize + 1;
  const auto files = [&] { return standin_.Calls(CreateDanglingWithTimeoutProc); };
  const auto lookups = [&] { return standin_.Calls(TabletLookupProc, DBServerProgramId); };
  const std::string path = NewTable(true, FCT_OFF, Tablets);
  int filesBefore = files(), importsBefore = Imports();
  const int lookupsBefore = lookups();
  Load(path, rows_);
  const int spills = Tablets * ((rows_ / Tablets + RowsOfSpill - 1) / RowsOfSpill);
  table_.Print("spills | files created", "", spills, files() - filesBefore);
  table_.Print("spills | imports", "", spills, Imports() - importsBefore);
  table_.Print("tablets | look-ups", "", Tablets, lookups() - lookupsBefore);

  DelayImports(table_.instant() ? 1 : 100, INT32_MAX);
  filesBefore = files(), importsBefore = Imports();
  Load(NewTable(true), rows_);
  table_.Print("imports of 100 ms: spills in each | at least", "",
               1.0 * (files() - filesBefore) / (Imports() - importsBefore), 8);
  DelayImports(0, 0);
}

void Loads::FromJava() {
  JavaProcess java("JavaLoad.java");
  double best[2] = {1e99, 1e99};
  for (int rounds = table_.instant() ? 1 : 3; rounds > 0; --rounds) {
    for (const bool load : {true, false}) {
      const std::string order =
          (load ? "load " : "put ") + NewTable(load) + " " + std::to_string(rows_);
      best[load] = std::min(best[load], Seconds([&] { java.Ask(order); }));
    }
  }
  const double megabytes = rows_ * RowSize / 1e6;
  table_.Print("from Java: loaded | as buffered puts", "MB/s", megabytes / best[true],
               megabytes / best[false]);
}

}  // namespace

int main(int argc, char** argv) {
  Table table(argc, argv, "bulk load");
  Loads loads(&table);
  InMemory(&table);
  loads.Memory(true);
  loads.Memory(false);
  loads.Speed("1 GiB of 1 KB rows, full | a file", true, FCT_OFF);
  loads.Speed("  with LZ4", true, FCT_LZ4);
  loads.Speed("  incremental", false, FCT_OFF);
  loads.Speed("  incremental, with LZ4", false, FCT_LZ4);
  loads.RemoteCalls();
  loads.FromJava();
}
