#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/admin_handle.h"
#include "fs/client/fileclient/cc/libhbase/op_handle.h"
#include "fs/proto/dbserver.pb.h"

namespace vorl::fs {

enum class VDB_REPL_OP_TYPE {
  REPLICA_ADD,
  UPSTREAM_ADD,
  REPLICA_REMOVE,
  UPSTREAM_REMOVE,
  REPLICA_PAUSE,
  REPLICA_RESUME,
  REPLICA_EDIT,
  REPLICA_LIST,
  UPSTREAM_LIST,
  SETUP_AUTO,
};

// As callers and as servers name them.
inline constexpr std::pair<hb_compression_type_t, FileCompressionType> ReplCompressions[] = {
    {off, FCT_OFF}, {lzf, FCT_LZF}, {lz4, FCT_LZ4}, {zlib, FCT_ZLIB}};

// What a caller has set.
struct VoduZOReplParam {
  const char* table = nullptr;  // these three are borrowed
  const char* replica = nullptr;
  const char* newreplica = nullptr;
  std::optional<bool> pause, sync, throttle, encrpt;
  std::optional<hb_compression_type_t> compress;
  bool multimaster = false;
  bool ereplica = false;  // use a replica table that exists
  bool refreshnow = false;
  bool allowAllCf = false;
  std::map<std::string, std::set<std::string>> cfmap;  // no qualifiers: the whole family
};

// The table that a listing is about.
struct ListedTable {
  std::shared_ptr<VoduZOConnectionHandle> connection;
  std::string cluster;
  std::string tbl;
  bool uflag = false;  // its upstreams are listed, not its replicas
};

// A listing's iterator, for the time of its callback.
struct TableListResponse final : HandleOfType<VDB_HANDLE_TYPE::REPL_ITERATOR> {
  ListedTable of;
  TableReplicaListResponse rlistResp;
  TableUpstreamListResponse ulistResp;
  int iter = 0;
};

struct ReplStats final : HandleOfType<VDB_HANDLE_TYPE::REPL_STATS> {
  TableReplicaStatus status;
};

struct ReplColumn final : HandleOfType<VDB_HANDLE_TYPE::REPL_COLUMN> {
  std::string family;
  std::optional<std::string> qualifier;
};

// An entry of a listing, and all that getters have handed out.
struct TableDesc {
  struct ColumnList {
    std::deque<ReplColumn> columns;
    std::vector<hb_repl_column_t> handles;
  };

  ListedTable of;
  TableReplicaDesc replica;
  TableUpstreamDesc upstream;
  ReplStats stats;
  std::string path;
  std::string uuid;
  std::deque<ColumnList> columnLists;  // one more whenever the columns have changed
  bool columnsAreListed = false;       // the last of these is up to date
};

// A replication request. Three kinds are made with a caller's descriptor, which is this
// same object; those of the others are the library's, and go when they have run.
class VoduZOReplHandle final : public VoduZOOpHandle {
 public:
  using Callback = std::variant<hb_repl_add_replica_cb, hb_repl_add_upstream_cb,
                                hb_repl_list_replica_cb, hb_repl_list_upstream_cb>;

  // All that a callback is handed, whichever its form.
  struct Answer {
    void Report(int err, hb_repl_desc_iter_t iterator = nullptr) const;

    Callback cb;
    void* userContext = nullptr;
    hb_admin_t admin = nullptr;
    hb_repl_desc_t descriptor = nullptr;
    const char* table = nullptr;
    const char* replica = nullptr;
    bool refreshnow = false;
  };

  static bool Is(const VoduZOHandle& handle) { return IsOp(handle, VDB_OPERATION_TYPE::REPL); }

  VoduZOReplHandle() : VoduZOOpHandle(VDB_OPERATION_TYPE::REPL) {}

  // 0, or the code that the caller is to report.
  int Enqueue(VoduZOAdminHandle* admin, VDB_REPL_OP_TYPE type, const Answer& answer);
  void doWork() override;

  VoduZOReplParam param;
  bool gFlag = false;  // it comes from a listing
  TableDesc tdc;

 private:
  VoduZOAdminHandle* vdbAdmin = nullptr;
  VDB_REPL_OP_TYPE replType = {};
  Answer answer_;
};

}  // namespace vorl::fs
