#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/core/client_testing.h"
#include "fs/client/fileclient/cc/core/settings.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/trace/trace.h"
#include "testing/cluster/tables/table_service.h"

namespace vorl::fs {

// Changes a setting of the process for as long as this object lives.
template <class T>
struct Changed {
  Changed(Setting<T>& setting, std::type_identity_t<T> value)
      : setting(setting), before(setting.exchange(value)) {}
  ~Changed() { setting = before; }
  Setting<T>& setting;
  const T before;
};

// What the work writes to the log.
inline std::string LogOf(const std::function<void()>& work) {
  testing::internal::CaptureStderr();
  work();
  GT.load()->Flush();
  return testing::internal::GetCapturedStderr();
}

// A client, and tables that stay open until the rig ends.
struct TableRig : ClientRig {
  using ClientRig::ClientRig;
  ~TableRig() {
    for (Inode* inode : open_) client_->Close(inode, true);
  }

  Inode* OpenTable(const std::string& path) {
    int err = 0;
    Inode* const inode = client_->OpenTable(path.c_str(), nullptr, &err);
    EXPECT_EQ(0, err) << path;
    if (inode) open_.push_back(inode);
    return inode;
  }
  // Makes a table on the servers, and opens it.
  Inode* MakeTable(const std::string& path,
                   const standin::TableOptions& options = {.families = {{"f"}}}) {
    servers_.Create(path, options);
    return OpenTable(path);
  }
  static FidMsg FidOf(const Inode* table) { return table->primaryFid().ToMsg(); }

  int TableCalls(int procedure) { return Calls(procedure, DBServerProgramId); }
  void InjectIntoTables(int procedure, const standin::Fault& fault) {
    Inject(procedure, fault, DBServerProgramId);
  }
  template <class Reply>
  void ForgeInTables(int procedure, std::function<void(Reply*)> change, int times = 1) {
    InjectIntoTables(procedure,
                     {.times = times, .forge = standin::Change<Reply>(std::move(change))});
  }
  // Ends the delays of calls until `work` is done, also of calls that reach the servers later.
  void EndDelaysUntil(const std::future<void>& work) {
    do {
      for (int i = 0; i < options_.servers; ++i) cluster_.server(i).EndDelays();
    } while (work.wait_for(std::chrono::milliseconds(1)) == std::future_status::timeout);
  }
  template <class Request>
  std::vector<Request> TableRequests(int procedure) {
    return Requests<Request>(procedure, DBServerProgramId);
  }

  standin::TableService& servers_ = cluster_.tables();
  std::vector<Inode*> open_;
};

class TableTest : public testing::Test, protected TableRig {};

}  // namespace vorl::fs
