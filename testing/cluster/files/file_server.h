#pragma once

#include <cerrno>
#include <functional>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/files/inodes.h"
#include "testing/cluster/node.h"

namespace vorl::fs::standin {

// One node as a file server. The functions that teach the node its procedures use this.
struct FileServer {
  enum Kind { Reads, Updates };

  Node* node;
  int number;  // in the catalog
  Inodes* inodes;

  // Returns 0 if this server may answer a request for this container, else the reply's status.
  int Gate(uint32_t cid, Kind kind) const {
    const Catalog::Role role = inodes->catalog().RoleOf(static_cast<int>(cid), number);
    if (role == Catalog::Role::None) return ENODEV;
    if (kind == Reads || role == Catalog::Role::Master) return 0;
    return role == Catalog::Role::Snapshot ? EROFS : ESRCH;
  }
  int Gate(const FidMsg& fid, Kind kind) const { return Gate(fid.cid(), kind); }

  // These teach the node a procedure. `where` returns the fid or container that a request is for.
  // If this server may not answer for it, the request is refused. Else `answer` runs with the
  // tree's lock, and returns the reply's status.
  template <class Request, class Reply, class Where>
  void Read(int procedure, Where where,
            int (*answer)(const Inodes&, const Request&, Reply*)) const {
    Teach<Request, Reply>(procedure, Reads, where, [=, inodes = inodes](auto& request, auto reply) {
      const Inodes::Reading hold(inodes);
      return answer(*inodes, request, reply);
    });
  }
  template <class Request, class Reply, class Where>
  void Update(int procedure, Where where, int (*answer)(Inodes*, const Request&, Reply*)) const {
    Teach<Request, Reply>(procedure, Updates, where,
                          [=, inodes = inodes](auto& request, auto reply) {
                            const Inodes::Changing hold(inodes);
                            return answer(inodes, request, reply);
                          });
  }
  // The same, but `answer` runs without the tree's lock.
  template <class Request, class Reply, class Where, class Answer>
  void Teach(int procedure, Kind kind, Where where, Answer answer) const {
    node->Handle<Request, Reply>(
        FileServerProgramId, procedure, [=, self = *this](const Request& request, Reply* reply) {
          const int refusal = self.Gate(std::invoke(where, request), kind);
          reply->set_status(refusal != 0 ? refusal : answer(request, reply));
        });
  }
};

void ServeLookups(const FileServer& server);  // file_lookups.cc
void ServeChanges(const FileServer& server);  // file_changes.cc

}  // namespace vorl::fs::standin
