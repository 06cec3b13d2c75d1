#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "testing/cluster/files/file_server.h"
#include "testing/cluster/files/open_writes.h"
#include "testing/cluster/files/segments.h"

namespace vorl::fs::standin {

// The procedures of the file servers that concern chunks and bytes. They hold the
// tree's lock only to find a file: bytes are checked, coded and copied without it.
//
// One for all servers of a cluster, owned by its FileService.
class FileData {
 public:
  explicit FileData(Inodes* inodes) : inodes_(inodes) {}

  void Serve(const FileServer& server);
  void AnswerReadsInPayload(bool inPayload) { readsInPayload_ = inPayload; }

 private:
  // These return the reply's status, and throw Breach (file_data.cc) for a request that no client
  // may send.
  int Read(const FileServer& server, int procedure, const ReadFileRequest& request,
           ReadFileResponse* reply, Call& call);
  int Write(const FileServer& server, int procedure, const WriteFileRequest& request,
            WriteFileResponse* reply, Call& call);

  std::shared_ptr<OpenWrites::Write> BeginWrite(Node* node, const WriteFileRequest& request,
                                                const std::string& payload);
  std::shared_ptr<const Segment> Attach(int id);

  Inodes* const inodes_;
  Segments segments_;
  OpenWrites writes_;
  std::atomic<bool> readsInPayload_ = false;
};

}  // namespace vorl::fs::standin
