#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/tables/index_info.h"
#include "fs/client/fileclient/cc/tables/put_buffers.h"
#include "fs/client/fileclient/cc/tables/schema.h"
#include "fs/client/fileclient/cc/tables/tablet_cache.h"
#include "fs/client/fileclient/cc/tables/tablet_map.h"

namespace vorl::fs {

// All that a client keeps of one table: `inode->table()`.
//
// Owned by the inode, and there for as long as that stands for this table. Its end may
// come under the open-file table's mutex, so no lock that it takes then is held while
// that is called. Any thread that has a reference to the inode, or a pin, may use it.
class TableState {
 public:
  explicit TableState(Inode* inode);
  ~TableState();

  Inode* inode() const { return inode_; }
  const Fid& fid() const { return inode_->primaryFid(); }
  ClusterClient* client() const { return inode_->iTab()->client(); }

  TabletCache& tablets() { return tablets_; }
  PrefetchedTabletMap& tabletMap() { return tabletMap_; }
  IndexInfoCache& indexInfo() { return indexInfo_; }
  PutBuffers& puts() { return puts_; }

  // What kind of table it is; known once it has a schema.

  bool json() const { return json_; }
  bool quibra() const { return quibra_; }  // a stream
  bool clientCompression() const { return clientCompression_; }
  bool hasSecondaryIndex() const { return hasSecondaryIndex_; }
  void setTableAttr(const TableAttr& attr);
  OpenBasicAttrs getTableBasicAttrs() const;

  // Totals as of the last refresh of the schema.
  TableBasicStats getStats() const;
  // Gives each tablet an equal share of them.
  void PopulateTabletStats(TabletLookupResponse* resp) const;

  // The schema (schema.cc).

  // Never null; an open table's is loaded.
  SchemaRef schema() const;
  uint64_t schemaVersion() const { return schemaVersion_; }
  uint64_t schemaVersionPri() const { return schemaVersionPri_; }
  bool needsSchemaRefresh() const;
  int UseCachedOrGetSchema();
  // Asks the server. After an error all is as it was.
  int UpdateSchema();
  // These two refresh it once for a family that it lacks. 0, or ENOENT with the id 0.
  int GetFamilyId(const char* name, uint32_t* id);
  std::optional<std::string> GetFamilyName(uint32_t id);
  // The same, good for as long as this object; or null.
  const std::string* GetKeptFamilyName(uint32_t id);
  // Empty unless there is a newer one.
  std::string GetSerializedSchemaBytes(uint64_t callersVersion) const;
  // What is known after a refresh, even if that fails.
  std::string GetFreshSerializedSchemaBytes(bool useCached);

  // The sticky error: the failure of rows that nobody waited for.

  void set_periodic_flush_failed(int err) { periodicFlushError_ = err; }
  // Only who hands it to his caller takes it.
  int check_and_clear_periodic_flush();

 private:
  void Install(SchemaRef schema, const TableAttr& attr);
  template <class Key>
  std::optional<SchemaFamily> FindOrRefresh(Key key);

  Inode* const inode_;
  TabletCache tablets_;
  PrefetchedTabletMap tabletMap_;
  IndexInfoCache indexInfo_;
  PutBuffers puts_;

  std::atomic<bool> json_{false};
  std::atomic<bool> quibra_{false};
  std::atomic<bool> clientCompression_{false};
  std::atomic<bool> hasSecondaryIndex_{false};
  std::atomic<uint64_t> schemaVersion_{0};
  std::atomic<uint64_t> schemaVersionPri_{0};
  std::atomic<int> periodicFlushError_{0};

  mutable std::mutex mtx_;  // guards all below; taken before the lock of indexInfo_
  SchemaRef schema_ = std::make_shared<const TableSchema>();
  uint64_t lastSchemaUpdateTime_ = 0;  // steady ms
  TableBasicStats tableBasicStats_;
  std::set<std::string> keptFamilyNames_;
};

}  // namespace vorl::fs
