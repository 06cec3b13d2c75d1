#pragma once

#include "fs/proto/dbserver.pb.h"
#include "testing/cluster/node.h"

namespace vorl::fs::standin {

// From now on the node answers 0 for every row of a put and keeps none, so that a benchmark
// measures only the sender of the puts.
inline void AcknowledgePutsOnly(Node* node) {
  node->Handle<PutRequest, PutResponse>(
      DBServerProgramId, PutProc, [](const PutRequest& request, PutResponse* reply, Call&) {
        reply->set_status(0);
        reply->mutable_rowstatus()->Resize(request.compressedrows_size(), 0);
      });
}

}  // namespace vorl::fs::standin
