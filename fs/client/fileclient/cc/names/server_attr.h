#pragma once

namespace vorl::fs {

class ClusterClient;
class Fid;
class FidMsg;
struct ClientFileAttr;

// As ClusterClient::DoGetAttr, but the size is the server's, whatever is still to be sent.
int GetAttrOfServer(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);

// After a change of which nobody knows what has come: has the cache take what the server tells.
// If it may have been a truncation, the size no longer counts what was written before. If the
// server can't be asked, who opens the file next does it.
void RefreshAttrs(ClusterClient* client, const Fid& fid, bool truncated);

// What the name itself is, for who removes it. Goes through no link, and needs no volume: of a
// volume link it tells fid and type, and fills `volAttr`.
int LookUpEntry(ClusterClient* client, const FidMsg& dir, const char* name, FidMsg* fid,
                ClientFileAttr* fattr);
// Whether that is a directory, or a mount, which counts as one.
bool IsEmptiedFirst(const ClientFileAttr& entry);

}  // namespace vorl::fs
