#pragma once

#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/get_handle.h"
#include "fs/client/fileclient/cc/tables/table_state.h"

namespace vorl::fs {

// Gets of one table that go on together, in the order of their sends. It deletes itself.
class VoduZOGetHandle::Group final : public ClientAsyncHandle {
 public:
  // `tablet` is null if it isn't known.
  explicit Group(std::vector<VoduZOGetHandle*>&& gets, TabletRef tablet = nullptr,
                 bool isSplit = true)
      : gets_(std::move(gets)), tablet_(std::move(tablet)), isSplit_(isSplit) {}

  ServerName Server() override;
  void doWork() override;
  // Makes a group for each tablet that is known, and one for all others. Each is queued for
  // its server, but the first runs here if it can.
  static void Split(const std::vector<VoduZOGetHandle*>& gets, const WorkItem& whole);

 private:
  struct Part {
    TabletRef tablet;
    std::vector<VoduZOGetHandle*> gets = {};
    Group* group = nullptr;
  };
  static std::vector<Part> FindParts(const std::vector<VoduZOGetHandle*>& gets);

  ~Group() = default;

  TabletCache& tablets() const { return gets_.front()->vdbInode->inode->table().tablets(); }
  int KeepOneTablet();
  int Read();
  int ReadRows();
  void PutBackAllButFirst();

  std::vector<VoduZOGetHandle*> gets_;
  const TabletRef tablet_;
  const bool isSplit_;
};

}  // namespace vorl::fs
