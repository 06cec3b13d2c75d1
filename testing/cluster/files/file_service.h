#pragma once

#include <memory>
#include <mutex>

#include "testing/cluster/files/file_tree.h"
#include "testing/cluster/node.h"

namespace vorl::fs::standin {

class FileData;

// What file servers answer (program 28), all from one tree. Every procedure answers ENODEV on a
// server without the container, EROFS to a change in a snapshot, ESRCH to a change that isn't sent
// to the master, ESTALE for an unknown fid, and EACCES or EPERM by mode bits and `creds`. A read or
// write that breaks the rules of the protocol gets EINVAL, and the reason goes to Node::Complaints.
// There is also a complaint if a client has two writes to the same bytes under way at once. A write
// that a Fault delays is under way, too.
//
// It has to outlive its nodes, like all services.
class FileService {
 public:
  // A scan of a key-value file or a directory answers at most this number of pairs at a time.
  static constexpr int ScanPageLen = 4;

  explicit FileService(FileTree* tree);
  ~FileService();

  // Makes the node a file server. `number` is the node's number in the catalog.
  void Serve(Node* node, int number);

  // If `inPayload` is true, reads that ask for their bytes in shared memory get them behind the
  // reply instead.
  void AnswerReadsInPayload(bool inPayload);

 private:
  Inodes* const inodes_;
  const std::unique_ptr<FileData> data_;
  std::mutex snapshotMtx_;  // held while a snapshot is taken; locked before the tree's lock
};

}  // namespace vorl::fs::standin
