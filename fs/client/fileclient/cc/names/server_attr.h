#pragma once

#include "fs/client/fileclient/cc/core/request.h"
#include "fs/client/fileclient/cc/data/inodetab.h"

namespace vorl::fs {

struct ClientFileAttr;

// For a request whose reply tells a file's size. Notes in `asked` when the request was sent. If it
// is repeated, only the last time counts: the reply may be newer than those to requests that were
// sent in between.
class NotesSending final : public RequestSteps {
 public:
  NotesSending(InodeTab* itab, WriteStamp* asked) : itab_(itab), asked_(asked) {}
  int BeforeAttempt(Attempt*) override {
    *asked_ = itab_->Stamp();
    return 0;
  }

 private:
  InodeTab* const itab_;
  WriteStamp* const asked_;
};

// Does the same as ClusterClient::DoGetAttr, but answers the size that the server has, without the
// bytes that this client still has to send.
int GetAttrOfServer(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);

// Answers the attributes of a volume's root. While the volume is down, doesn't wait for it: then
// these are the attributes that were last known, or if there are none, the answer is EAGAIN.
// Doesn't wait long for a server that hangs either, unless no attributes are known and no server
// answers.
int GetRootAttr(ClusterClient* client, const Fid& root, ClientFileAttr* fattr);
// Does the same, but doesn't fall back on what was last known: while the volume's servers are late,
// down or busy, the answer is EAGAIN.
int AskForRootAttr(ClusterClient* client, const Fid& root, ClientFileAttr* fattr);

// Call this after a change whose outcome isn't known. Asks the server for the file's attributes,
// and caches them. Set `truncated` if the file may have been truncated: then bytes that were
// written before no longer count for its size. If the server can't be asked, the next open of the
// file does it.
void RefreshAttrs(ClusterClient* client, const Fid& fid, bool truncated);

// Looks up what has a name. Follows no link: for a volume link it answers the fid and type of the
// link itself, and fills `volAttr`. The volume needn't exist.
int LookUpEntry(ClusterClient* client, const FidMsg& dir, const char* name, FidMsg* fid,
                ClientFileAttr* fattr);
// Call this with a volume link in the directory `dir`. Lets `entry` describe the root of the
// volume, and doesn't wait if that is down. With `asksServer`, cached attributes count only then.
// ENOENT: there is no such volume. After any other error `entry` has the attributes of the link,
// and the fid of the root if that is known. A listing still tells it: a program that mirrors the
// directory would take a missing entry for a removed one.
int EnterVolume(ClusterClient* client, const FidMsg& dir, ClientFileAttr* entry,
                bool asksServer = false);
// Whether `entry` must be emptied before it is removed: a directory or a mounted volume.
bool IsEmptiedFirst(const ClientFileAttr& entry);

}  // namespace vorl::fs
