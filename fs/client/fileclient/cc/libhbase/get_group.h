#pragma once

#include <tuple>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {

// Gets of one table that a worker handles together, in the order of their sends. Deletes itself at
// the end of doWork().
class VoduZOGetHandle::Group final : public ClientAsyncHandle {
 public:
  // `tablet` has the rows of all these gets; null if it isn't known. If `waitsForPuts` is false, no
  // put of these rows was under way when the gets were sent. If `isSplit` is false, the gets may be
  // of several known tablets, and doWork() first makes a group for each.
  Group(std::vector<VoduZOGetHandle*>&& gets, TabletRef tablet, bool waitsForPuts,
        bool isSplit = true)
      : gets_(std::move(gets)),
        first_(*gets_.front()),
        tablet_(std::move(tablet)),
        waitsForPuts_(waitsForPuts),
        isSplit_(isSplit) {}

  ServerName Server() override;
  void doWork() override;
  // Makes a group for each known tablet, and one for the gets whose tablet isn't known. Gets whose
  // own rows are being put have to wait for that, and get groups of their own. Queues all groups in
  // front, but runs the first one here if it may start at once.
  static void Split(const std::vector<VoduZOGetHandle*>& gets);

 private:
  struct Part {
    TabletRef tablet;
    bool waitsForPuts;
    std::vector<VoduZOGetHandle*> gets = {};
    Group* group = nullptr;
  };
  static std::vector<Part> FindParts(const std::vector<VoduZOGetHandle*>& gets);

  // Gets that have these in common can share a request: their open table, their tablet, and whether
  // they wait for puts.
  using Terms = std::tuple<const VoduZOTableInode*, const TabletEntry*, bool>;
  struct Growing;

  ~Group() = default;

  TabletCache& tablets() const { return first_.vdbInode->inode->table().tablets(); }
  Terms terms() const { return {first_.vdbInode.get(), tablet_.get(), waitsForPuts_}; }
  bool JoinAnother();
  void StopGrowing();
  int KeepOneTablet();
  int Read();
  int ReadRows();
  void EnqAllButFirst();

  std::vector<VoduZOGetHandle*> gets_;  // other threads may add some until StopGrowing()
  VoduZOGetHandle& first_;
  const TabletRef tablet_;
  const bool waitsForPuts_;
  const bool isSplit_;
  bool grows_ = false;  // other gets may join these
};

}  // namespace vorl::fs
