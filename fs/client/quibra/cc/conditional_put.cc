#include "fs/client/quibra/cc/conditional_put.h"

#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/common/arena.h"

namespace vorl::fs {

int PutOnCondition(Inode* stream, FilterMsg* condition, JsonRecord* record, bool isChangelog,
                   bool* executed, bool* replyLost) {
  *executed = *replyLost = false;
  for (;;) {
    Arena arena(ArenaDbg::TagQuibra);
    int* errors = nullptr;
    bool* done = nullptr;
    PutDoubts doubts;
    int err = jsonCheckAndPut(&arena, stream, &condition, &record, 1, &errors, &done, isChangelog,
                              &doubts);
    *replyLost |= doubts.replyLost;
    if (doubts.wasBusy) continue;
    if (err == 0) err = errors[0];
    *executed = err == 0 && done[0];
    return err;
  }
}

}  // namespace vorl::fs
