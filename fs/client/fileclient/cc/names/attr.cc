// Reading and changing attributes, and asking for rights.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/core/ticket_monitor.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodetab.h"
#include "fs/client/fileclient/cc/data/pieces.h"
#include "fs/client/fileclient/cc/data/pool_work.h"
#include "fs/client/fileclient/cc/location/cidcache.h"
#include "fs/client/fileclient/cc/location/impatience.h"
#include "fs/client/fileclient/cc/names/fidcache.h"
#include "fs/client/fileclient/cc/names/server_attr.h"
#include "fs/common/errors.h"
#include "fs/common/trace/trace.h"
#include "fs/proto/fileserver.pb.h"

namespace vorl::fs {

// The attributes of volumes' roots as they were last known, by container. Owned by its client.
class RootAttrs {
 public:
  // Waits for the questions that have begun, a few seconds at most.
  ~RootAttrs() {
    closing_ = true;
    for (auto& [cid, root] : roots_) root.question = nullptr;
  }

  PlainFileAttr Of(const Fid& fid) {
    std::lock_guard<std::mutex> hold(mtx_);
    return roots_[fid.cid()].attrs;
  }
  // Set `isAnswer` if the look itself has asked a quick server.
  void Note(const Fid& fid, const PlainFileAttr& attrs, bool isAnswer) {
    std::lock_guard<std::mutex> hold(mtx_);
    Root& root = roots_[fid.cid()];
    root.attrs = attrs;
    if (isAnswer) root.patience = Patience;
  }
  // Call this when this client has changed them.
  void NoteChange(const Fid& fid, const PlainFileAttr& attrs) {
    std::lock_guard<std::mutex> hold(mtx_);
    Root& root = roots_[fid.cid()];
    root.attrs = attrs;
    ++root.numChanges;
  }
  // Call this in a hurry, if all known servers are marked as slow. Asks them on another thread.
  // Waits a bit longer than they have needed last, or only for a moment if they haven't answered.
  // Answers their code, and fills `fattr`. If their answer comes later, this answers EAGAIN, and
  // the next look knows the attributes.
  int AskAside(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);

 private:
  using RealTime = std::chrono::steady_clock;
  using Millis = std::chrono::milliseconds;
  // How long a look waits for the servers: first, and if they haven't answered the last question.
  static constexpr Millis Patience{100}, LittlePatience{20};

  struct Question {
    Question(std::function<int(PlainFileAttr*)> ask, Millis patience, const PoolTerms& terms)
        : waitUntil(RealTime::now() + patience),
          work([this, ask = std::move(ask)] { code = ask(&attrs); }, terms) {}

    // Whether the servers have answered. Waits for that until `waitUntil`.
    bool IsAnswered() const {
      const auto rest = std::chrono::ceil<Millis>(waitUntil - RealTime::now());
      return work.EndsWithin(std::max(rest, Millis(0)).count());
    }

    const RealTime::time_point waitUntil;
    int code = EAGAIN;
    PlainFileAttr attrs;  // if the code is 0
    PoolWork work;        // the last member, so it ends first
  };
  struct Root {
    PlainFileAttr attrs;
    uint64_t numChanges = 0;
    Millis patience = Patience;
    std::shared_ptr<Question> question;  // the last one; null if there was none
  };

  int Ask(ClusterClient* client, const Fid& fid, Root* root, PlainFileAttr* attrs);

  std::atomic<bool> closing_{false};
  std::mutex mtx_;
  std::map<uint32_t, Root> roots_;  // guarded by mtx_; no root is ever removed
};

RootAttrs* NewRootAttrs() {
  return new RootAttrs;
}

void RoomDeleter::operator()(RootAttrs* attrs) const {
  delete attrs;
}

namespace {

constexpr auto ThisFile = TraceFile::NamesAttr;

int SendGetattr(ClusterClient* client, const FidMsg& fid, const char* username, const char* words,
                GetattrResponse* reply, bool fromMaster = false, RequestSteps* steps = nullptr) {
  const RequestPolicy Policy = {
      .procedure = GetattrProc, .name = "GetattrProc", .readsFromMaster = fromMaster};
  GetattrRequest request;
  *request.mutable_node() = fid;
  if (const int err = client->AddCredentials(request.mutable_creds(), username)) return err;
  if (const int err = Send(client, Policy, fid, request, reply, {.words = words, .steps = steps})) {
    return err;
  }
  if (!reply->has_attr()) return EINVAL;
  GTRACE(Client, DEBUG, "mtime = %llu", reply->attr().mtime().sec());
  return 0;
}

// Asks the server for the attributes of `fid`. If the caller knows only container and number of the
// inode, fills in its generation, too. `asked` receives when the server was asked.
int FetchAttr(ClusterClient* client, FidMsg* fid, const char* username, GetattrResponse* reply,
              WriteStamp* asked) {
  GTRACE(Client, DEBUG, "<DoGetAttr: fid %llu.%llu.%llu", FID_ARGS(*fid));
  NotesSending sending(client->itab_.get(), asked);
  const int err = SendGetattr(client, *fid, username, "Getattr", reply, false, &sending);
  if (err == 0 && fid->uniq() == 0) fid->set_uniq(reply->attr().childuniq());
  GTRACE(Client, DEBUG, "<Exit DoGetAttr: fid %llu.%llu.%llu err %d", FID_ARGS(*fid), err);
  return err;
}

// Lets a read fail rather than ask the location service for another server, which might take long.
class KnownServersOnly final : public RequestSteps {
 public:
  KnownServersOnly(ClusterClient* client, const Fid& fid) : client_(client), cid_(fid.cid()) {}

  void AfterPolicy(const Attempt&, int* result, bool* again) override {
    if (!*again || !client_->cidCache_.GetKnownBindings(cid_, /*isUpdate=*/false).empty()) return;
    *again = false;
    *result = EAGAIN;
  }

 private:
  ClusterClient* const client_;
  const uint32_t cid_;
};

// The steps around a truncation to `size` of a file that had `before` bytes.
//
// Once a reply was lost, other clients may have appended to what the truncation has left, and a
// repeat would cut that off. So the file's size is looked up before each further attempt. If it
// lies between `size` and `before`, the truncation was done.
class CutsOnce final : public RequestSteps {
 public:
  CutsOnce(ClusterClient* client, const FidMsg& file, uint64_t size, uint64_t before,
           SetattrResponse* reply)
      : client_(client), file_(file), size_(size), before_(before), reply_(reply) {}

  bool wasDone() const { return wasDone_; }

  int BeforeAttempt(Attempt*) override {
    if (!replyLost_) return 0;
    GetattrResponse now;
    if (const int err = SendGetattr(client_, file_, nullptr, "Getattr", &now, true)) {
      return err == EAGAIN ? err : 0;  // a soft mount has tried enough
    }
    const uint64_t size = now.attr().size();
    if (size <= size_ || size >= before_) return 0;
    wasDone_ = true;
    *reply_->mutable_attr() = now.attr();
    return EEXIST;
  }
  bool EndsWith(Attempt* attempt) override {
    replyLost_ |= attempt->lostReply();
    return false;
  }

 private:
  ClusterClient* const client_;
  const FidMsg& file_;
  const uint64_t size_, before_;
  SetattrResponse* const reply_;
  bool replyLost_ = false;
  bool wasDone_ = false;
};

int SendSetattr(ClusterClient* client, SetattrRequest* req, SetattrResponse* resp, int mask,
                bool* replyLost, RequestSteps* steps = nullptr) {
  constexpr RequestPolicy Policy = {.procedure = SetattrSUProc,
                                    .name = "SetattrSUProc",
                                    .olderProcedure = SetattrProc,
                                    .olderName = "SetattrProc",
                                    .isUpdate = true};
  if (const int err = client->AddCredentials(req->mutable_creds())) return err;
  const int err = Send(
      client, Policy, req->node(), *req, resp,
      {.words = "Setattr fattr mask ", .number = mask, .steps = steps, .replyLost = replyLost});
  GTRACE(Client, DEBUG, "<SetAttr: mask %d err %d ", mask, err);
  const bool changesRights = mask & (ModeBit | UserBit | GroupBit);
  const bool isNoDirectory = resp->has_attr() && resp->attr().type() != FTDirectory;
  if (changesRights && !isNoDirectory && (err == 0 || *replyLost)) {
    client->fidCache_->PurgeBelow(req->node());
  }
  return err;
}

// Call this if a change has failed, but a server may have made it although its reply was lost.
// Brings the caches up to date. What can't be learnt now, the next open of the file asks for.
void NoteUnheardChange(ClusterClient* client, const Fid& fid, const ClientFileAttr& change) {
  InodeTab& itab = *client->itab_;
  const bool truncates = change.mask & TruncateBit;
  itab.IncrementVersion(fid, truncates ? change.fileSize : 0);
  itab.OutdateAttrs(fid);
  if (truncates) {
    itab.Truncated(fid, std::nullopt);
    itab.AwaitCrossedWrites(fid);
  }
  RefreshAttrs(client, fid, truncates);
}

int FillChange(const ClientFileAttr& fattr, SetattrMsg* sattr) {
  const int mask = fattr.mask;
  if (((mask & ModeBit) && fattr.mode == -1) || ((mask & UserBit) && fattr.uid == -1) ||
      ((mask & GroupBit) && fattr.gid == -1)) {
    return EINVAL;
  }
  // New files in a directory get its chunk size. With a wrong one they would refuse all bytes.
  if ((mask & ChunkSizeBit) && !IsValidChunkSize(fattr.chunkSize)) return EINVAL;
  if (mask & TruncateBit) {
    sattr->set_size64(fattr.fileSize);
    sattr->set_setservermtime(true);
    sattr->set_setserverctime(true);
  }
  if (mask & ModeBit) sattr->set_mode(fattr.mode);
  if (mask & UserBit) sattr->set_uid(fattr.uid);
  if (mask & GroupBit) sattr->set_gid(fattr.gid);
  if (mask & MtimeBit) {
    SetMillis(fattr.mtime, sattr->mutable_mtime());
  } else if (mask & ServerMtimeBit) {
    sattr->set_setservermtime(true);
  }
  if (mask & AtimeBit) SetMillis(fattr.atime, sattr->mutable_atime());
  if (mask & ServerCtimeBit) sattr->set_setserverctime(true);
  if (mask & WireSecureBit) sattr->set_wiresecurityenabled(fattr.wireSecurityEnabled);
  if (mask & CompressBit) sattr->set_cancompress(fattr.canCompress);
  if (mask & ChunkSizeBit) sattr->set_chunksize(fattr.chunkSize);
  if (mask & CompressorTypeBit) sattr->set_compressortype(fattr.compressorType);
  if (mask & AuditBit) sattr->set_audit(fattr.audit);
  return 0;
}

}  // namespace

int ClusterClient::GetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username) {
  GTRACE(Client, DEBUG, ">Getattr: fid %llu.%llu.%llu", FID_ARGS(*fid));
  if (itab_->FillFattrFromInodeCache(*fid, fattr)) {
    GTRACE(Client, DEBUG, ">Getattr: attributes filled from cache");
    return 0;
  }
  WriteStamp asked = NoStamp;
  GetattrResponse reply;
  if (const int err = FetchAttr(this, fid, username, &reply, &asked)) return err;
  itab_->CacheThisInode(*fid, reply.attr(), asked);
  if (fattr) itab_->NoteAttrs(*fid, reply.attr(), asked, fattr);
  return 0;
}

int ClusterClient::DoGetAttr(FidMsg* fid, ClientFileAttr* fattr, const char* username) {
  WriteStamp asked = NoStamp;
  GetattrResponse reply;
  if (const int err = FetchAttr(this, fid, username, &reply, &asked)) return err;
  itab_->NoteAttrs(*fid, reply.attr(), asked, fattr);
  return 0;
}

void RefreshAttrs(ClusterClient* client, const Fid& fid, bool truncated) {
  FidMsg node = fid.ToMsg();
  WriteStamp asked = NoStamp;
  GetattrResponse reply;
  if (FetchAttr(client, &node, nullptr, &reply, &asked) != 0) {
    if (truncated) client->itab_->DoubtSize(fid);
    return;
  }
  client->itab_->CacheThisInode(fid, reply.attr(), asked);
  if (truncated && reply.attr().has_size()) {
    client->itab_->SettleSize(fid, reply.attr().size(), asked);
  }
}

int RootAttrs::Ask(ClusterClient* client, const Fid& fid, Root* root, PlainFileAttr* attrs) {
  std::unique_lock<std::mutex> lock(mtx_);
  const uint64_t before = root->numChanges;
  lock.unlock();
  // By now there may be a quick server, or none is known any more. Then the next look asks itself.
  if (closing_ || client->cidCache_.HasQuickServer(fid.cid())) return EAGAIN;
  const RealTime::time_point begun = RealTime::now();
  const Impatience hurry;
  KnownServersOnly steps(client, fid);
  GetattrResponse reply;
  const int err = SendGetattr(client, fid.ToMsg(), nullptr, "Getattr", &reply, false, &steps);
  lock.lock();
  if (err == 0) {
    GetAttrFromMsg(reply.attr(), attrs);
    attrs->fid = fid;
    // This client may have changed the attributes since it has asked for them.
    if (root->numChanges == before) {
      root->attrs = *attrs;
    } else {
      *attrs = root->attrs;
    }
  }
  // The next answer may take as long as this one, or a bit longer.
  const auto twice = std::chrono::ceil<Millis>(2 * (RealTime::now() - begun));
  root->patience = err == EAGAIN ? LittlePatience : std::max(Patience, twice);
  return err;
}

int RootAttrs::AskAside(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr) {
  const WriteStamp asked = client->itab_->Stamp();
  std::unique_lock<std::mutex> lock(mtx_);
  Root& root = roots_[fid.cid()];
  const std::shared_ptr<Question> last = root.question;
  lock.unlock();
  if (last && !last->IsAnswered()) return EAGAIN;

  // The last answer may be older than this look. So there is a new question, for all the looks that
  // have waited for the last one.
  lock.lock();
  const bool isOwn = root.question == last;
  if (isOwn) {
    // Not in the lane of the scans, so that the questions always get threads, too.
    root.question = std::make_shared<Question>(
        [=, this, root = &root](PlainFileAttr* attrs) { return Ask(client, fid, root, attrs); },
        root.patience,
        PoolTerms{.lane = WriteQueue::Files, .server = {client, fid.cid()}, .pool = g_ScanQueue});
  }
  const std::shared_ptr<Question> question = root.question;
  lock.unlock();
  if (!question->IsAnswered()) return EAGAIN;
  if (!isOwn && question->code != EAGAIN) {
    // The servers answer. But they may tell each user something else.
    FidMsg node = fid.ToMsg();
    const int err = client->DoGetAttr(&node, fattr);
    // The cache has what the question was told. Since then, another client may have changed rights.
    const PlainFileAttr& cached = question->attrs;
    if (err == 0 && (fattr->mode != cached.mode || fattr->uid != cached.uid ||
                     fattr->gid != cached.gid || fattr->hasAce != cached.hasAce)) {
      client->itab_->OutdateAttrs(fid);
    }
    return err;
  }
  if (question->code == 0) {
    ClientFileAttr now;
    static_cast<PlainFileAttr&>(now) = question->attrs;
    static_cast<PlainFileAttr&>(*fattr) = now;
    client->itab_->CreateOrUpdate(
        fid, {.fattr = &now, .asked = asked, .touch = true, .updateIfCreated = true});
  }
  return question->code;
}

int AskForRootAttr(ClusterClient* client, const Fid& root, ClientFileAttr* fattr) {
  RootAttrs& attrs = *client->rootAttrs_;
  FidMsg node = root.ToMsg();
  const bool isCached = client->GetAttrFromCache(&node, fattr) == 0;
  if (!isCached) {
    const bool isKnown = attrs.Of(root).valid;
    const Impatience hurry(/*needsAnswer=*/!isKnown);
    if (isKnown) {
      CidCache& cache = client->cidCache_;
      int server, err;  // looks the servers up, for they may be marked
      if (!cache.GetBinding(root.cid(), /*isUpdate=*/false, &server, &err)) {
        if (client->securityEnabled_) TicketMonitor::LookIfFileWasRead();
        return err;
      }
      if (cache.IsSlow(server)) return attrs.AskAside(client, root, fattr);
    }
    if (const int err = client->GetAttr(&node, fattr)) return err;
  }
  attrs.Note(root, *fattr, /*isAnswer=*/!isCached);
  return 0;
}

int GetRootAttr(ClusterClient* client, const Fid& root, ClientFileAttr* fattr) {
  const int err = AskForRootAttr(client, root, fattr);
  if (err != EAGAIN) return err;
  const PlainFileAttr known = client->rootAttrs_->Of(root);
  if (!known.valid) return err;
  static_cast<PlainFileAttr&>(*fattr) = known;
  return 0;
}

int GetAttrOfServer(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr) {
  FidMsg node = fid.ToMsg();
  WriteStamp asked = NoStamp;
  GetattrResponse reply;
  if (const int err = FetchAttr(client, &node, nullptr, &reply, &asked)) return err;
  GetAttrFromMsg(reply.attr(), fattr);
  fattr->fid = node;
  return 0;
}

int ClusterClient::GetAttrFromCache(const FidMsg* fid, ClientFileAttr* fattr) {
  GTRACE(Client, DEBUG, ">GetattrFromCache: fid %llu.%llu.%llu", FID_ARGS(*fid));
  const bool known = itab_->FillFattrFromInodeCache(*fid, fattr);
  GTRACE(Client, DEBUG, "<GetattrFromCache: fid %llu.%llu.%llu", FID_ARGS(*fid));
  return known ? 0 : 1;
}

int ClusterClient::GetFileSizeFromCache(const FidMsg* fid, uint64_t* filesize) {
  return itab_->FileSizeFromCache(*fid, filesize);
}

int ClusterClient::GetFileSize(const FidMsg* fid, uint64_t* fileSize, const char* username) {
  *fileSize = 0;
  GTRACE(Client, DEBUG, ">GetFileSize: fid %llu.%llu.%llu", FID_ARGS(*fid));
  GetattrResponse reply;
  if (const int err = SendGetattr(this, *fid, username, "Getattr: GetFileSize", &reply)) return err;
  *fileSize = reply.attr().size();
  return 0;
}

int ClusterClient::SetAttr(const FidMsg* fid, const ClientFileAttr* fattr, bool perm,
                           ClientFileAttr* retAttr, bool flush) {
  const int mask = fattr->mask;
  if (mask == 0) {
    FidMsg node = *fid;
    return retAttr ? GetAttr(&node, retAttr) : 0;
  }
  SetattrRequest request;
  *request.mutable_node() = *fid;
  if (const int err = FillChange(*fattr, request.mutable_sattr())) return err;
  const bool truncates = mask & TruncateBit;
  if (truncates) request.set_checkpermsforowner(perm);
  request.set_needrespattrs(true);
  // A write error isn't answered here. It stays with the file, for its writers.
  const int unwritten = truncates || flush ? itab_->FlushBuffers(*fid) : 0;

  const WriteStamp asked = itab_->Stamp();
  SetattrResponse reply;
  bool replyLost = false;
  ClientFileAttr before;  // empty if this client doesn't know them for sure
  if (truncates && !unwritten) itab_->FillFattrFromInodeCache(*fid, &before);
  // If there is nothing to cut off, all bytes that lie behind `fileSize` after a lost reply come
  // from other clients. So the truncation isn't repeated then, however many bytes these are.
  const bool cuts = mask != TruncateBit || !before.valid || fattr->fileSize < before.fileSize;
  CutsOnce once(this, *fid, fattr->fileSize, cuts ? before.fileSize : UINT64_MAX, &reply);
  int err = SendSetattr(this, &request, &reply, mask, &replyLost, truncates ? &once : nullptr);
  if (once.wasDone()) err = 0;
  // Do this after a failure, too: a server may have cut the file although its reply was lost.
  if (truncates) fidmap_->ClearAllEntriesForFid(*fid);
  if (err) {
    GTRACE(Client, ERROR, "Setattr failed, error %s(%lld), Fid %llu.%llu.%llu", STRERROR(err), err,
           FID_ARGS(*fid));
    if (replyLost) NoteUnheardChange(this, *fid, *fattr);
    return err;
  }
  if (!reply.has_attr()) return EINVAL;

  if (truncates) {
    // IncrementVersion needs the file's old end, which Truncated replaces.
    itab_->IncrementVersion(*fid, fattr->fileSize);
    itab_->Truncated(*fid, fattr->fileSize);
  } else if (mask & (ModeBit | UserBit | GroupBit)) {
    itab_->IncrementVersion(*fid, 0);
  }
  itab_->CacheThisInode(*fid, reply.attr(), asked);
  if (truncates &&
      (itab_->AwaitCrossedWrites(*fid) || itab_->HasWrittenSince(*fid, asked) || once.wasDone())) {
    RefreshAttrs(this, *fid, /*truncated=*/true);
  }
  if (retAttr) itab_->NoteAttrs(*fid, reply.attr(), asked, retAttr);
  if (ClientFileAttr now; Fid(*fid).IsRoot()) {
    itab_->NoteAttrs(*fid, reply.attr(), asked, &now);
    rootAttrs_->NoteChange(*fid, now);
  }
  GTRACE(Client, DEBUG, "Setattr: exit %lld", 0);
  return 0;
}

int ClusterClient::DoSetAttr(SetattrRequest* req, SetattrResponse* resp, int mask) {
  bool replyLost = false;
  return SendSetattr(this, req, resp, mask, &replyLost);
}

int ClusterClient::GetUserPermission(const FidMsg* fid, int accessBitsIn, int* accessBitsOut) {
  constexpr RequestPolicy Policy = {.procedure = PermissionProc, .name = "GetUserPermission"};
  GTRACE(Client, DEBUG, "GetUserPermission: enter %llu.%llu.%llu with access bits %lld",
         FID_ARGS(*fid), accessBitsIn);
  PermissionRequest request;
  *request.mutable_fid() = *fid;
  request.set_access(accessBitsIn);
  if (const int err = AddCredentials(request.mutable_creds())) return err;

  PermissionResponse reply;
  const int err = Send(this, Policy, *fid, request, &reply,
                       {.words = "GetUserPermission accesbitsin ", .number = accessBitsIn});
  if (err) {
    GTRACE(Client, ERROR, "PermissionProc failed, error %s(%lld), Fid %llu.%llu.%llu",
           STRERROR(err), err, FID_ARGS(*fid));
  } else {
    *accessBitsOut = reply.access();
  }
  GTRACE(Client, DEBUG, "PermissionProc: exit %lld", err);
  return err;
}

int ClusterClient::hasAccess(const FidMsg* fid, int accessBits) {
  int granted = 0;
  if (const int err = GetUserPermission(fid, accessBits, &granted)) return err;
  return granted == accessBits ? 0 : EACCES;
}

}  // namespace vorl::fs
