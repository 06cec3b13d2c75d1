#include "testing/cluster/files/file_service.h"

#include <cerrno>

#include "testing/cluster/files/file_data.h"
#include "testing/cluster/files/file_server.h"

namespace vorl::fs::standin {
namespace {

int MayTakeSnapshot(const Inodes& inodes, const SnapVolumeV2Request& request) {
  const Inodes::Reading hold(&inodes);
  const Inode* root = inodes.Find(Fid(request.rwrootcid(), Inodes::RootInum, 0));
  if (!root) return EINVAL;
  if (!Caller(request.creds()).Owns(*root)) return EPERM;
  Inode* taken;
  const int error =
      inodes.Lookup(Caller::Root(), Fid(request.rwrootcid(), Inodes::SnapshotsInum, 0),
                    request.snapname(), &taken);
  return error == 0 ? EEXIST : error == ENOENT ? 0 : error;
}

int TakeSnapshot(const Inodes& inodes, const SnapVolumeV2Request& request,
                 SnapVolumeResponse* reply) {
  Catalog& catalog = inodes.catalog();
  const auto volume = catalog.FindVolume({.cid = static_cast<int>(request.rwrootcid())});
  if (!volume || static_cast<uint32_t>(volume->id) != request.volid()) return EINVAL;
  const int error = MayTakeSnapshot(inodes, request);
  if (error == EEXIST) {
    for (const Snapshot& snapshot : catalog.Snapshots(volume->id)) {
      if (snapshot.info.snapshotname() != request.snapname()) continue;
      *reply->mutable_snapshotinfo() = snapshot.info;
    }
  }
  if (error != 0) return error;

  rada::SnapshotInfo info;
  if (request.has_verifier()) info.set_verifier(request.verifier());
  if (request.has_expirationtime()) info.set_deletetime(request.expirationtime());
  info.set_ismirrorsnapshot(request.ismirrorsnapshot());
  *reply->mutable_snapshotinfo() = catalog.AddSnapshot(volume->name, request.snapname(), info).info;
  return 0;
}

}  // namespace

FileService::FileService(FileTree* tree)
    : inodes_(tree->inodes_.get()), data_(std::make_unique<FileData>(inodes_)) {}

FileService::~FileService() = default;

void FileService::AnswerReadsInPayload(bool inPayload) {
  data_->AnswerReadsInPayload(inPayload);
}

void FileService::Serve(Node* node, int number) {
  const FileServer server = {node, number, inodes_};
  ServeLookups(server);
  ServeChanges(server);
  data_->Serve(server);
  server.Teach<SnapVolumeV2Request, SnapVolumeResponse>(
      SnapVolumeV2Proc, FileServer::Updates, &SnapVolumeV2Request::rwrootcid,
      [this](const SnapVolumeV2Request& request, SnapVolumeResponse* reply) {
        std::lock_guard<std::mutex> hold(snapshotMtx_);
        return TakeSnapshot(*inodes_, request, reply);
      });
}

}  // namespace vorl::fs::standin
