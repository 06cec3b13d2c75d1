/*
 * Answers requests for a container's root fid from the catalog, or with ENODEV if this server
 * lacks the container; the handler keeps `this`, so the service must outlive its use.
 */
#include "testing/cluster/file_service.h"

#include <cerrno>

#include "fs/proto/fileserver.pb.h"

namespace vorl::fs::standin {

void FileService::Serve(Node* node, int server) const {
  node->Handle<GetRootRequest, GetRootResponse>(
      FileServerProgramId, GetRootProc,
      [this, server](const GetRootRequest& request, GetRootResponse* reply) {
        const int cid = static_cast<int>(request.cid());
        reply->set_status(catalog_->IsOn(cid, server) ? 0 : ENODEV);
        if (reply->status() == 0) *reply->mutable_fid() = Catalog::RootOf(cid);
      });
}

}  // namespace vorl::fs::standin
