#include "fs/client/fileclient/cc/volcache.h"

#include <errno.h>

#include "fs/client/fileclient/cc/cidcache.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/proto/rada.pb.h"

namespace vorl::fs {

// Nothing is kept yet: each look-up asks anew.
int VolCache::GetCidForVolume(const char* volname, VolLinkAttributeType vtype, uint32_t* volcid,
                              const FidMsg*, bool needZkInfo, bool needRadaInfo) {
  constexpr RadaPolicy Policy = {.procedure = rada::ContainerRootLookupProc,
                                 .function = "GetCidForVolume",
                                 .what = "Lookup of a volume"};
  ClusterClient& client = *cidCache_->client();
  rada::ContainerRootLookupRequest request;
  request.set_rootpath(volname);
  request.set_wantmirror(vtype == VolLinkAttrTypeMirror);
  if (needZkInfo) request.set_needzkinfo(true);
  if (needRadaInfo) request.set_wantradaips(true);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  rada::ContainerRootLookupResponse reply;
  if (const int err = cidCache_->rada().MakeRADARpcCall(Policy, request, &reply)) return err;
  *volcid = reply.container().containerid();
  if (!cidCache_->AddContainerInfo(*volcid, reply.container(), false, reply.ismirror(), nullptr,
                                   false)) {
    return ENOENT;
  }
  return 0;
}

void VolCache::RemoveVolume(const char*) {}

void VolCache::RemoveVolumeEntryForCid(uint32_t) {}

}  // namespace vorl::fs
