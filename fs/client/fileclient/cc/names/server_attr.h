#pragma once

namespace vorl::fs {

class ClusterClient;
class Fid;
class FidMsg;
struct ClientFileAttr;

// As ClusterClient::DoGetAttr, but the size is the server's, whatever is still to be sent.
int GetAttrOfServer(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);

// After a truncation that a write has crossed, or that nobody has heard of: only the server knows
// what came of it. If it can't be asked, the size stays as it is.
void RefreshSize(ClusterClient* client, const Fid& fid);

// What the name itself is, for who removes it. Goes through no link, and needs no volume: of a
// volume link it tells fid and type, and fills `volAttr`.
int LookUpEntry(ClusterClient* client, const FidMsg& dir, const char* name, FidMsg* fid,
                ClientFileAttr* fattr);
// Whether that is a directory, or a mount, which counts as one.
bool IsEmptiedFirst(const ClientFileAttr& entry);

}  // namespace vorl::fs
