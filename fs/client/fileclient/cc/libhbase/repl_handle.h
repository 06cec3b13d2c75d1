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

// The compressions, as the program and as the servers name them.
inline constexpr std::pair<hb_compression_type_t, FileCompressionType> ReplCompressions[] = {
    {off, FCT_OFF}, {lzf, FCT_LZF}, {lz4, FCT_LZ4}, {zlib, FCT_ZLIB}};

// What the program has set in a descriptor, or given to a request.
struct VoduZOReplParam {
  const char* table = nullptr;  // the three texts are borrowed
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

// The table whose replicas or upstreams are listed.
struct ListedTable {
  std::shared_ptr<VoduZOConnectionHandle> connection;
  std::string cluster;
  std::string tbl;
  bool uflag = false;  // the upstreams are listed, not the replicas
};

// A list of replicas or upstreams, with the program's place in it. Exists during the callback only.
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

// An entry of a TableListResponse, and all that the getters have handed out for it.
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
  bool columnsAreListed = false;       // the last of columnLists is up to date
};

// A replication request, or the descriptor behind an hb_repl_desc_t. Three kinds of requests are
// sent with a descriptor that the program has filled in: then this one object is both. For all
// other requests the library makes an object, and deletes it when the request has run.
class VoduZOReplHandle final : public VoduZOOpHandle {
 public:
  using Callback = std::variant<hb_repl_add_replica_cb, hb_repl_add_upstream_cb,
                                hb_repl_list_replica_cb, hb_repl_list_upstream_cb>;

  // What the callback will be given. Which of these it gets depends on the kind of callback.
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

  // Answers 0, or the code that the caller must report.
  int Enqueue(VoduZOAdminHandle* admin, VDB_REPL_OP_TYPE type, const Answer& answer);
  void doWork() override;

  VoduZOReplParam param;
  bool gFlag = false;  // this descriptor comes from a list of replicas or upstreams
  TableDesc tdc;

 private:
  VoduZOAdminHandle* vdbAdmin = nullptr;
  VDB_REPL_OP_TYPE replType = {};
  Answer answer_;
};

}  // namespace vorl::fs
