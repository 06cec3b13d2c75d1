#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/paths/api_support.h"

namespace vorl::fs {

class Fid;
class Inode;

// What a name itself stands for: a walk has gone on through a volume link.
Fid OwnFid(const FidMsg& walked, const ClientFileAttr& attr);

// One operation on one path: the cluster that it has got to, and the path there.
//
//   PathCall call(client, path);
//   return call.Run({.lookUp = [&] { return call.LookUp(true, &fid); },
//                    .act = [&] { return call.client()->Readlink(&fid, text, size); }});
//
// Lives on its caller's stack.
class PathCall {
 public:
  struct Steps {
    // Both answer a code of either sign.
    std::function<int()> lookUp;
    std::function<int()> act = nullptr;
    // For the log, with the code that ends the operation.
    std::function<void(int)> lookUpFailed = nullptr;
    std::function<void(int)> actFailed = nullptr;

    bool follows = true;  // a trail into another cluster
    // Each starts anew after its first ENOENT or ESTALE.
    bool retriesLookUp = false;
    bool retriesAct = true;
    // Set by an `act` that may have done its work without being heard. It would do it to another
    // file then, and isn't started anew.
    const bool* replyLost = nullptr;
    bool limitsLength = true;  // else only each walk has its limit
  };

  PathCall(ClusterClient* client, std::string_view path);

  // 0 or a positive code.
  int Run(const Steps& steps);

  // For the steps. All change with a follow.

  ClusterClient* client() const { return client_; }
  // Without "/vorl/NAME" of that client, needless slashes, or "." on the way.
  const char* path() const { return path_.c_str(); }
  // Before and behind the last slash.
  std::string parent() const { return path_.substr(0, path_.rfind('/')); }
  const char* leaf() const { return path() + (path_.rfind('/') + 1); }
  bool HasPlainLeaf() const;
  bool followed() const { return follows_ > 0; }
  // Of the path cache, before the look-up: what that has found may have moved since.
  uint64_t purges() const { return purges_; }
  // Whether the last walk went by the file's own path, and not through a link or "..".
  bool direct() const;

  int LookUp(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr = nullptr);
  // For who changes the file. Others may have moved the one that is cached, and made another.
  int LookUpAnew(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr = nullptr);
  // For who changes a name in there.
  int LookUpParent(FidMsg* fid);
  // Asks the server, and follows no symbolic link.
  int LookUpLeaf(const FidMsg& parent, FidMsg* fid, ClientFileAttr* fattr);
  // For a step that walks the whole path itself.
  char** trail();
  // After PathLeavesCluster: how the path goes on in the other cluster, and how far the walk
  // would have.
  std::string WholeTrail() const;
  const char* WalksTrail() const { return trail_ ? trail_ : ""; }

  struct NewDirs {
    int mask;
    int mode;
    bool compress;
    uint64_t chunkSize;
    bool onTheWay = true;  // else all but the last must be there
    uint64_t* nameSizeInBytes = nullptr;
  };
  // The parent is one of those on the way.
  int MakeParent(const NewDirs& dirs, FidMsg* fid);
  int MakeDirectory(const NewDirs& dirs, FidMsg* fid);
  // As ClusterClient::Create or CreateDevice, and sees to the path cache.
  Inode* MakeLeaf(const FidMsg& parent, const ClientFileAttr& fattr, int* err,
                  ClientFileAttr* existing, bool isDevice = false,
                  uint64_t* nameSizeInBytes = nullptr);

  // Drops path and parent from the path cache. Streams on them go on.
  void Forget() const;
  // After the names have gone or changed: drops them and all below from that client's cache.
  static void Purge(ClusterClient* client, const std::vector<PathCall*>& calls);
  void Purge(ClusterClient* client) { Purge(client, {this}); }

  PathCall(const PathCall&) = delete;
  PathCall& operator=(const PathCall&) = delete;
  ~PathCall() { free(trail_); }

 private:
  void SetPath(std::string_view path);
  int Walk(const char* path, bool resolveLast, FidMsg* fid, ClientFileAttr* fattr);
  int Follow();

  ClusterClient* client_;
  std::string path_;
  uint64_t purges_ = 0;
  char* trail_ = nullptr;
  bool trailLacksLeaf_ = false;
  bool metSymlink_ = false;
  int follows_ = 0;
};

}  // namespace vorl::fs
