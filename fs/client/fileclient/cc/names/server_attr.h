#pragma once

namespace vorl::fs {

class ClusterClient;
class Fid;
struct ClientFileAttr;

// As ClusterClient::DoGetAttr, but the size is the server's, whatever is still to be sent.
int GetAttrOfServer(ClusterClient* client, const Fid& fid, ClientFileAttr* fattr);

}  // namespace vorl::fs
