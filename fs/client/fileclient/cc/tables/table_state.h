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
// Owned by the inode, for as long as the inode stands for this table. The destructor may run under
// the open-file table's mutex. So never call the open-file table with a lock that the destructor
// takes. Any thread that has a reference to the inode, or a pin, may use this object.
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

  // The kind of the table, which is known once its schema is loaded.

  bool json() const { return json_; }
  bool quibra() const { return quibra_; }  // a stream
  bool clientCompression() const { return clientCompression_; }
  bool hasSecondaryIndex() const { return hasSecondaryIndex_; }
  void setTableAttr(const TableAttr& attr);
  OpenBasicAttrs getTableBasicAttrs() const;

  // Totals as of the last refresh of the schema.
  TableBasicStats getStats() const;
  // Gives each tablet in `resp` an equal share of these totals.
  void PopulateTabletStats(TabletLookupResponse* resp) const;

  // The schema (schema.cc).

  // Never null. Loaded once the table is open.
  SchemaRef schema() const;
  uint64_t schemaVersion() const { return schemaVersion_; }
  uint64_t schemaVersionPri() const { return schemaVersionPri_; }
  bool needsSchemaRefresh() const;
  int UseCachedOrGetSchema();
  // Asks the server for the schema. After an error the old one stays.
  int UpdateSchema();
  // For callers that need no schema themselves. Does nothing while another thread is in this
  // function: the server that has the schema may hang, and would hold up one caller after the
  // other.
  void UpdateSchemaUnlessUnderWay();
  // If the schema lacks the family, the next two functions refresh it once. GetFamilyId() answers
  // 0, or ENOENT and sets `*id` to 0.
  int GetFamilyId(const char* name, uint32_t* id);
  std::optional<std::string> GetFamilyName(uint32_t id);
  // Like GetFamilyName(), but the text lasts as long as this object. Null without such a family.
  const std::string* GetKeptFamilyName(uint32_t id);
  // Empty unless the schema is newer than `callersVersion`.
  std::string GetSerializedSchemaBytes(uint64_t callersVersion) const;
  // Refreshes the schema, with `useCached` only if it has expired. Then answers the schema, which
  // is the old one if the refresh has failed.
  std::string GetFreshSerializedSchemaBytes(bool useCached);

  // The sticky error: the failure of rows that nobody waited for.

  void set_periodic_flush_failed(int err) { periodicFlushError_ = err; }
  // Answers the sticky error and clears it. So whatever calls this must report the error.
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
  std::atomic<bool> isUpdateUnderWay_{false};

  mutable std::mutex mtx_;  // guards all below; taken before the lock of indexInfo_
  SchemaRef schema_ = std::make_shared<const TableSchema>();
  uint64_t lastSchemaUpdateTime_ = 0;  // steady ms
  TableBasicStats tableBasicStats_;
  std::set<std::string> keptFamilyNames_;
};

}  // namespace vorl::fs
