// Removing a directory with all that is in it.
//
// The levels of the descent lie on the heap, for a tree may be deeper than any stack.

#include <cerrno>
#include <deque>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/progress.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {
namespace {

constexpr auto ThisFile = TraceFile::NamesRemoveTree;

constexpr uint32_t BatchEntries = 16384;
constexpr uint32_t BatchBytes = 65536;

// Whether this is a plain name. Anything else would lead out of the directory, or to another name
// in it.
bool IsPlainName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\0", 2)) == std::string_view::npos;
}

// Whether this is a link to something outside the tree. A mount is part of the tree.
bool IsLink(const ClientFileAttr& attr) {
  return attr.fileType == FTSymlink || (attr.volAttr && !IsEmptiedFirst(attr));
}

class TreeRemoval {
 public:
  enum Way { WholeListings, Batches };

  TreeRemoval(ClusterClient* client, Way way) : client_(client), batched_(way == Batches) {}

  int Run(const FidMsg& parent, const char* name) {
    levels_.emplace_back(parent, name);
    for (;;) {
      const Outcome outcome = Step(&levels_.back());
      if (!outcome) continue;
      if (const Outcome end = Leave(*outcome)) return *end;
    }
  }

 private:
  using Outcome = std::optional<int>;  // nothing while there is more to do
  using Key = std::tuple<uint32_t, uint32_t, uint32_t>;

  struct Entry {
    std::string name;
    Fid self;
    bool mayHoldOthers;  // a directory, or what may be a mount
  };

  struct Level {
    Level(const FidMsg& in, const char* called)
        : parent(in), named(called), name(called ? called : "") {}

    const FidMsg parent;
    const bool named;  // false: the level is `parent` itself, which isn't removed
    const std::string name;
    std::optional<FidMsg> dir;  // set once the directory has been entered
    FidMsg self;                // what has the name: for a mount the link, not `dir`
    std::vector<Entry> entries;
    size_t next = 0;
    uint64_t cookie = 0;
    PageProgress progress;
    bool mayRetry = true;  // until the first listing has come
    bool listedAll = false;
  };

  Outcome Step(Level* level) {
    if (!level->dir) return Enter(level);
    if (level->next < level->entries.size()) {
      const Entry& entry = level->entries[level->next++];
      if (!entry.mayHoldOthers)
        return EntryEnded(*level, entry.name, Unlink(*level->dir, entry.name, entry.self));
      levels_.emplace_back(*level->dir, entry.name.c_str());
      return {};
    }
    if (!level->listedAll) return List(level);
    if (!level->named) return 0;
    return client_->Rmdir(&level->parent, level->name.c_str(), &level->self);
  }

  // Ends the deepest level with this result, and then the levels above that have ended by it.
  Outcome Leave(int err) {
    for (;;) {
      const std::string name = levels_.back().name;
      Forget(&levels_.back());
      levels_.pop_back();
      if (levels_.empty()) return err;
      if (!EntryEnded(levels_.back(), name, err)) return {};
    }
  }

  Outcome Enter(Level* level) {
    const char* const name = level->name.c_str();
    if (batched_) {
      GTRACE(Client, DEBUG, "Rmdirsbatched : Dir %s, ParentFid %llu.%llu.%llu", name,
             FID_ARGS(level->parent));
    } else {
      GTRACE(Client, DEBUG, "rmdirs : Dir %s, ParentFid %llu.%llu.%llu", name,
             FID_ARGS(level->parent));
    }
    FidMsg dir = level->parent;
    if (level->named) {
      ClientFileAttr attr;
      int err = LookUpEntry(client_, level->parent, name, &level->self, &attr);
      if (err) return LookupFailed(*level, err);
      if (IsLink(attr)) return Unlink(level->parent, level->name, level->self);
      dir = level->self;
      if (attr.volAttr) {
        err = client_->LookupFid(name, &dir, /*resolve_last=*/false, {.startFid = &level->parent});
        // A mount without a volume holds nothing.
        if (err == ENOENT) return Unlink(level->parent, level->name, level->self);
        if (err) return LookupFailed(*level, err);
      }
    }
    if (!entered_.emplace(FID_ARGS(dir)).second) return ELOOP;
    level->dir = dir;
    return {};
  }

  void Forget(Level* level) {
    if (level->dir) entered_.erase(Key(FID_ARGS(*level->dir)));
    level->dir.reset();
  }

  Outcome List(Level* level) {
    level->entries.clear();
    level->next = 0;
    const int err = batched_ ? ListBatch(level) : ListWhole(level);
    const bool retry = level->mayRetry && level->named && (err == ENOENT || err == ESTALE);
    level->mayRetry = false;
    if (retry) {
      client_->DeletePathFromCache(level->name.c_str());
      Forget(level);
    } else if (err) {
      return ListingFailed(*level, err);
    }
    return {};
  }

  int ListWhole(Level* level) {
    std::vector<ClientFileAttr> attrs;
    if (const int err =
            client_->ReaddirLite(&*level->dir, level->name.c_str(), &attrs,
                                 /*showHidden=*/false, /*count=*/0, /*cookie=*/0, true)) {
      return err;
    }
    for (ClientFileAttr& attr : attrs) {
      const bool isVolLink = attr.fileType == FTVolLink;
      level->entries.push_back(
          {std::move(attr.name), attr.fid, isVolLink || attr.fileType == FTDirectory});
    }
    level->listedAll = true;
    return 0;
  }

  int ListBatch(Level* level) {
    constexpr RequestPolicy Policy = {.procedure = ReaddirProc, .name = "ReaddirProc"};
    ReaddirRequest request;
    *request.mutable_parent() = *level->dir;
    request.set_cookie(level->cookie);
    request.set_needrespattrschild(false);
    request.set_needrespattrsparent(false);
    request.set_dironlyattrs(true);
    request.set_dircount(BatchEntries);
    request.set_bytecount(BatchBytes);
    if (const int err = client_->AddCredentials(request.mutable_creds())) return err;

    ReaddirResponse reply;
    if (const int err = Send(client_, Policy, *level->dir, request, &reply,
                             {.words = "Readdir name ", .of = level->name.c_str()})) {
      return err;
    }
    for (const ReaddirEnt& entry : reply.ent()) {
      level->cookie = entry.cookie();
      if (!IsPlainName(entry.name())) continue;
      GTRACE(Client, DEBUG, "Readdirplus: Entry name \"%s\" fid %llu.%llu.%llu cookie 0x%llx",
             entry.name(), FID_ARGS(entry.node()), entry.cookie());
      level->entries.push_back({entry.name(), entry.node(), entry.attr().type() == FTDirectory});
    }
    level->listedAll = reply.eod();
    return reply.eod() || level->progress.GoesOn(level->cookie != request.cookie()) ? 0 : EIO;
  }

  int Unlink(const FidMsg& dir, const std::string& name, const Fid& file) {
    const FidMsg self = file.ToMsg();
    GTRACE(Client, DEBUG, "Unlink: File %s in fid %llu.%llu.%llu", name, FID_ARGS(dir));
    return client_->Unlink(&dir, name.c_str(), &self);
  }

  bool HasGone(const FidMsg& dir, const std::string& name) const {
    CredentialsMsg creds;
    std::optional<Fid> file;
    return client_->AddCredentials(&creds) == 0 &&
           AskMaster(client_, creds, dir, name.c_str(), &file) == 0 && !file;
  }

  // Tells what the result for an entry means for its directory. Answers nothing if the directory's
  // removal goes on.
  Outcome EntryEnded(const Level& level, const std::string& name, int err) const {
    // The entry may have been removed by a request whose reply was lost, or by another client.
    if (err == 0 || (err == ENOENT && !batched_ && HasGone(*level.dir, name))) return {};
    if (batched_) {
      GTRACE(Client, ERROR,
             "Rmdirs unlink failed for entry %s, rpc error %s(%lld) fid %llu.%llu.%llu", name,
             STRERROR(err), err, FID_ARGS(level.parent));
      return {};
    }
    GTRACE(Client, ERROR, "Rmdirs failed for dir/file %s, rpc error %lld fid %llu.%llu.%llu", name,
           err, FID_ARGS(level.parent));
    return err;
  }

  int LookupFailed(const Level& level, int err) const {
    if (batched_) {
      TRACE_FAILED_LOOKUP(
          err, "Rmdirsbatched failed for dir %s, Lookup rpc error %s(%lld) fid %llu.%llu.%llu",
          level.name, STRERROR(err), err, FID_ARGS(level.parent));
    } else {
      TRACE_FAILED_LOOKUP(err,
                          "Rmdirs failed for dir %s, Lookup rpc error %s(%lld) fid %llu.%llu.%llu",
                          level.name, STRERROR(err), err, FID_ARGS(level.parent));
    }
    return err;
  }

  int ListingFailed(const Level& level, int err) const {
    if (batched_) {
      TRACE_FAILED_LOOKUP(
          err, "Rmdirsbatched readdir failed for dir %s rpc error %s(%lld) fid %llu.%llu.%llu",
          level.name, STRERROR(err), err, FID_ARGS(level.parent));
    } else {
      GTRACE(Client, ERROR,
             "Rmdirs failed for dir %s,Readdirplus rpc error %s(%lld) fid %llu.%llu.%llu",
             level.name, STRERROR(err), err, FID_ARGS(level.parent));
    }
    return err;
  }

  ClusterClient* const client_;
  const bool batched_;
  std::deque<Level> levels_;  // a level stays in its place while others come and go
  std::set<Key> entered_;     // the directories of levels_
};

int RemoveTree(ClusterClient* client, TreeRemoval::Way way, const FidMsg& parent,
               const char* name) {
  // The look-up would take ".." or "link/dir" for a path, and the directory there would be emptied.
  if (name && !IsPlainName(name)) return EINVAL;
  return TreeRemoval(client, way).Run(parent, name);
}

}  // namespace

int ClusterClient::Rmdirs(const FidMsg* parentFid, const char* name) {
  return RemoveTree(this, TreeRemoval::WholeListings, *parentFid, name);
}

int ClusterClient::RmdirsBatched(const FidMsg* parentFid, const char* name) {
  return RemoveTree(this, TreeRemoval::Batches, *parentFid, name);
}

}  // namespace vorl::fs
