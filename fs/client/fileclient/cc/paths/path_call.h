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
struct NewDirs;

// The fid of the name at the end of a walk. If the name is a volume link, the walk has gone on to
// the volume's root, `walked`, and the answer is the link's own fid.
Fid OwnFid(const FidMsg& walked, const ClientFileAttr& attr);

// One operation on one path. The path may lead on into another cluster; then the operation goes on
// there, and client() and path() change.
//
//   PathCall call(client, path);
//   return call.Run({.lookUp = [&] { return call.LookUp(true, &fid); },
//                    .act = [&] { return call.client()->Readlink(&fid, text, size); }});
//
// Lives on its caller's stack.
class PathCall {
 public:
  struct Steps {
    // `lookUp` finds the file, and `act` does the operation's work. Both answer 0 or an error code,
    // which may be negative.
    std::function<int()> lookUp;
    std::function<int()> act = nullptr;
    // If a step's error ends the operation, one of these is called with the code, to log it.
    std::function<void(int)> lookUpFailed = nullptr;
    std::function<void(int)> actFailed = nullptr;

    bool follows = true;  // go on in another cluster if the path leads there
    // After ENOENT or ESTALE from a step, the path cache may have been out of date, or another
    // client has just replaced the file. Then the operation begins again, at most so many times.
    int retriesLookUp = 0;
    int retriesAct = 1;
    // Null, or points to a flag that `act` sets if a server may have done the work though its reply
    // was lost. Then `act` isn't called again, for it could do the work to another file, too.
    const bool* replyLost = nullptr;
    bool limitsLength = true;  // refuse a path of more than MaxPathLen characters
  };

  PathCall(ClusterClient* client, std::string_view path);

  // Does the operation. Answers 0 or a positive error code.
  int Run(const Steps& steps);

  // The steps use the methods below. What these answer changes when the path leads on into another
  // cluster.

  ClusterClient* client() const { return client_; }
  // The path in the cluster of client(), without "/vorl/NAME" for that cluster. It has no needless
  // slashes, and no "." except at the end.
  const char* path() const { return path_.c_str(); }
  // What stands before the last slash of path(), and behind it.
  std::string parent() const { return path_.substr(0, path_.rfind('/')); }
  const char* leaf() const { return path() + (path_.rfind('/') + 1); }
  bool HasPlainLeaf() const;
  bool followed() const { return follows_ > 0; }
  // FidCache::Purges() from before the look-up. If it has grown, the file that the look-up has
  // found may have moved since.
  uint64_t purges() const { return purges_; }
  // Whether the last walk went by the file's own path, and not through a link or "..".
  bool direct() const;

  int LookUp(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr = nullptr);
  // Use this instead of LookUp before you change the file. It doesn't go by the path cache, for
  // another client may have moved the file that is cached, and made a new one at this path.
  int LookUpAnew(bool resolveLast, FidMsg* fid, ClientFileAttr* fattr = nullptr);
  // Finds the directory before the last name. Use this before you change that name.
  int LookUpParent(FidMsg* fid);
  // Finds the last name in its directory. Asks the server, and follows no symbolic link.
  int LookUpLeaf(const FidMsg& parent, FidMsg* fid, ClientFileAttr* fattr);
  // A step that walks the path without these functions passes this to the walk. If the path leaves
  // the cluster, the walk stores there where it goes on.
  char** trail();
  // After PathLeavesCluster: where the path goes on in the other cluster. WalksTrail lacks the last
  // name if only its directory was looked up.
  std::string WholeTrail() const;
  const char* WalksTrail() const { return trail_ ? trail_ : ""; }

  // Makes the directory before the last name, if `dirs.onTheWay` is set. Else it must exist.
  int MakeParent(const NewDirs& dirs, FidMsg* fid);
  int MakeDirectory(const NewDirs& dirs, FidMsg* fid);
  // Makes the last name in `parent`, like ClusterClient::Create or CreateDevice, and brings the
  // path cache up to date.
  Inode* MakeLeaf(const FidMsg& parent, const ClientFileAttr& fattr, int* err,
                  ClientFileAttr* existing, bool isDevice = false,
                  uint64_t* nameSizeInBytes = nullptr);

  // Drops the path and its parent from the path cache. Streams that are open on these files go on.
  void Forget() const;
  // Call this after the paths of `calls` have been removed or renamed. Drops them, and all paths
  // below them, from the path cache of `client`.
  static void Purge(ClusterClient* client, const std::vector<PathCall*>& calls);
  void Purge(ClusterClient* client) { Purge(client, {this}); }

  PathCall(const PathCall&) = delete;
  PathCall& operator=(const PathCall&) = delete;
  ~PathCall();

 private:
  void SetPath(std::string_view path);
  int Walk(const char* path, bool resolveLast, FidMsg* fid, ClientFileAttr* fattr);
  int Follow();

  ClusterClient* client_;  // once a path was followed, this call has a connection of this client
  std::string path_;
  uint64_t purges_ = 0;
  char* trail_ = nullptr;
  bool trailLacksLeaf_ = false;
  bool metSymlink_ = false;
  int follows_ = 0;
};

}  // namespace vorl::fs
