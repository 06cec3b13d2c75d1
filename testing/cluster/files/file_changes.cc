// The procedures of a file server that change names and attributes.

#include <cerrno>

#include "testing/cluster/files/file_server.h"

namespace vorl::fs::standin {
namespace {

// Counts bytes: a target of 4095 is accepted, one of 4096 gets ENAMETOOLONG.
constexpr size_t MaxTargetLen = 4095;

// Describes in the reply the entry that was made, or the one that has the name already. Returns
// `error`.
template <class Request, class Reply>
int TellOfEntry(const Inodes& inodes, int error, const Inode* entry, const Request& request,
                Reply* reply) {
  // From here on `entry` is dereferenced, so callers must have set it both on success and on
  // EEXIST. With any other error it may still be null, and the reply stays empty.
  if (error != 0 && error != EEXIST) return error;
  entry->fid.CopyTo(reply->mutable_child());
  if (request.needrespattrs()) {
    entry->Describe(reply->mutable_postchildattr());
    // The parent isn't checked for null: an entry was just made or found in it, under the same
    // request.
    inodes.Find(request.parent())->Describe(reply->mutable_postparentattr());
  }
  // Compiled only for requests that have this field, so one template serves all the procedures
  // that make an entry.
  if constexpr (requires { request.needcontainersize(); }) {
    if (request.needcontainersize()) {
      reply->set_containernumblocks(inodes.BlocksOf(request.parent().cid()));
    }
  }
  return error;
}

// Passes on the fields that these requests have in common. Callers start with a null `entry` and
// may use it only after success or EEXIST.
template <class Request>
int Make(Inodes* inodes, const Request& request, FileType type, Inode** entry) {
  return inodes->Make(request.creds(), request.parent(), request.name(), type, request.sattr(),
                      entry);
}

// For types that need nothing beyond what Make() sets. The type is a template argument so that
// each instance has the plain signature that ServeChanges() registers.
template <FileType type, class Request, class Reply>
int MakeEmpty(Inodes* inodes, const Request& request, Reply* reply) {
  Inode* entry = nullptr;
  const int error = Make(inodes, request, type, &entry);
  return TellOfEntry(*inodes, error, entry, request, reply);
}

int MakeDevice(Inodes* inodes, const CreateDevRequest& request, CreateDevResponse* reply) {
  // Checked before anything is made, so a bad request leaves no entry behind. The range relies on
  // the order of the enum's values.
  if (request.subtype() < FSTDevPipe || request.subtype() > FSTDevChar) return EINVAL;
  Inode* device = nullptr;
  const int error = Make(inodes, request, FTDevice, &device);
  // On EEXIST `device` is the entry that had the name already, perhaps of another type. It is
  // described in the reply but must keep its attributes.
  if (error == 0) {
    device->attr.set_subtype(request.subtype());
    device->attr.set_major(request.major());
    device->attr.set_minor(request.minor());
  }
  return TellOfEntry(*inodes, error, device, request, reply);
}

int MakeSymlink(Inodes* inodes, const SymlinkRequest& request, SymlinkResponse* reply) {
  // Both checks of the target come before Make(), so a refused request leaves no link without a
  // target.
  if (request.symname().empty()) return ENOENT;
  if (request.symname().size() > MaxTargetLen) return ENAMETOOLONG;
  Inode* link = nullptr;
  const int error = Make(inodes, request, FTSymlink, &link);
  // Only a new link gets the target; an existing entry stays as it was.
  if (error == 0) link->target = request.symname();
  return TellOfEntry(*inodes, error, link, request, reply);
}

// Doesn't go through TellOfEntry(), since it fills in only the child's fid. The rule is the same:
// an existing entry is reported along with EEXIST.
int MakeKvFile(Inodes* inodes, const CreateKvstoreRequest& request, CreateKvstoreResponse* reply) {
  Inode* store = nullptr;
  const int error = Make(inodes, request, FTKvstore, &store);
  if (error == 0 || error == EEXIST) store->fid.CopyTo(reply->mutable_child());
  return error;
}

// Makes a file that has no name yet; Connect() can give it one later. There is no name to clash
// with, so EEXIST can't arise here.
int MakeDangling(Inodes* inodes, const CreateDanglingWithTimeoutRequest& request,
                 CreateDanglingWithTimeoutResponse* reply) {
  if (request.ftype() != FTRegular && request.ftype() != FTKvstore) return EINVAL;
  // The parent may be any file, also a table, and may lie in another container.
  const Inode* parent = inodes->Find(request.parent());
  // A request may leave out the parent, but one that it names must exist.
  if (request.has_parent() && !parent) return ESTALE;
  Inode* file = inodes->MakeNameless(request.creds(), request.cid(), request.ftype(),
                                     request.sattr(), parent);
  file->attr.set_subtype(request.fsubtype());
  // The file remembers its parent by fid only. This adds no name to the parent.
  if (parent) parent->fid.CopyTo(file->attr.mutable_parent());
  file->fid.CopyTo(reply->mutable_child());
  if (request.needrespattrs()) file->Describe(reply->mutable_postchildattr());
  return 0;
}

// Gives a nameless file its first name. The caller must own the file, also when it merely repeats
// an earlier request.
int Connect(Inodes* inodes, const DirConnectRequest& request, DirConnectResponse*) {
  const Inode* file = inodes->Find(request.child());
  if (!file) return ESTALE;
  if (!Caller(request.creds()).Owns(*file)) return EPERM;
  // A file that already has a name can't be connected a second time. Only a request for exactly
  // its first place counts as a repeat and succeeds, without calling Link() again.
  if (!file->places.empty()) {
    // The client may ask again if it has lost the reply.
    const bool isThere = file->places.front() == Inode::Place{request.parent(), request.name()};
    return isThere ? 0 : EINVAL;
  }
  return inodes->Link(request.creds(), request.parent(), request.name(), request.child());
}

int MakeHardLink(Inodes* inodes, const HardLinkRequest& request, HardLinkResponse* reply) {
  const Inode* file = inodes->Find(request.sourcefid());
  // A file without a name can't get one through a hard link; Connect() is for that. A missing
  // source and a directory both go on to Link(), which has to refuse the missing one, because
  // `file` is dereferenced after success.
  if (file && file->places.empty() && !file->directory) return ENOENT;
  const int error = inodes->Link(request.creds(), request.targetdirfid(), request.linkname(),
                                 request.sourcefid());
  if (error != 0 || !request.needrespattrs()) return error;
  // Described after Link(), so that the reply shows the source and the directory as they are now.
  file->Describe(reply->mutable_postsourceattr());
  inodes->Find(request.targetdirfid())->Describe(reply->mutable_posttargetdirattr());
  return 0;
}

// Takes only links of the default type, while LinkVolume() below takes only the others. So each
// procedure refuses the other's requests with EINVAL.
int Mount(Inodes* inodes, const VolMountRequest& request, VolMountResponse* reply) {
  if (request.sattr().vollinkattr().type() != VolLinkAttrTypeDefault) return EINVAL;
  Inode* link = nullptr;
  const int error = inodes->LinkVolume(request.creds(), request.parent(), request.name(),
                                       request.volname(), request.sattr(), &link);
  return TellOfEntry(*inodes, error, link, request, reply);
}

int LinkVolume(Inodes* inodes, const VolLinkAddRequest& request, VolLinkAddResponse* reply) {
  if (request.sattr().vollinkattr().type() == VolLinkAttrTypeDefault) return EINVAL;
  // Unlike Mount(), this requires that the volume's root can be found before it makes the link.
  if (!inodes->RootOf(request.volname())) return ENOENT;
  Inode* link = nullptr;
  const int error = inodes->LinkVolume(request.creds(), request.parent(), request.name(),
                                       request.volname(), request.sattr(), &link);
  return TellOfEntry(*inodes, error, link, request, reply);
}

// Serves four procedures that differ only in `removal`, which tells Inodes::Remove() what kind of
// entry the caller means to remove.
template <Inodes::Removal removal, class Request, class Reply>
int Remove(Inodes* inodes, const Request& request, Reply* reply) {
  const int error = inodes->Remove(request.creds(), request.parent(), request.name(), removal);
  if (error != 0 || !request.needrespattrs()) return error;
  // Looked up after the removal, so the attributes include its effect on the parent.
  inodes->Find(request.parent())->Describe(reply->mutable_postparentattr());
  return 0;
}

int Rename(Inodes* inodes, const RenameRequest& request, RenameResponse* reply) {
  const int error = inodes->Rename(request.creds(), request.srcparent(), request.srcname(),
                                   request.dstparent(), request.dstname());
  if (error != 0 || !request.needrespattrs()) return error;
  // Both parents are described only after the whole rename. If they are the same directory, both
  // parts of the reply show the same final state.
  inodes->Find(request.srcparent())->Describe(reply->mutable_postsrcparentattr());
  inodes->Find(request.dstparent())->Describe(reply->mutable_postdstparentattr());
  return 0;
}

// Serves both SetattrProc and SetattrSUProc. The inode is described after the change, so the reply
// holds the new attributes.
int SetAttributes(Inodes* inodes, const SetattrRequest& request, SetattrResponse* reply) {
  Inode* inode = inodes->Find(request.node());
  if (!inode) return ESTALE;
  const int error =
      inodes->Change(request.creds(), inode, request.sattr(), request.checkpermsforowner());
  if (error == 0 && request.needrespattrs()) inode->Describe(reply->mutable_attr());
  return error;
}

// Finds the inode and checks whether the caller may change this attribute. "ace" takes ownership
// and fails with EPERM; any other name takes write permission and fails with EACCES. `*inode` is
// set even if the permission check fails, so callers must look at the error first.
template <class Request>
int FindForXAttr(Inodes* inodes, const Request& request, Inode** inode) {
  *inode = inodes->Find(request.node());
  if (!*inode) return ESTALE;
  if (request.name().empty()) return EINVAL;
  const Caller caller = request.creds();
  if (request.name() == "ace") return caller.Owns(**inode) ? 0 : EPERM;
  return caller.May(Caller::Write, **inode, false) ? 0 : EACCES;
}

int SetXAttr(Inodes* inodes, const SetXAttrRequest& request, SetXAttrResponse*) {
  Inode* inode;
  if (const int error = FindForXAttr(inodes, request, &inode)) return error;
  // Makes the attribute or replaces its value; an existing name is no error.
  inode->xattrs[request.name()] = request.value();
  inode->StampChanged();
  return 0;
}

int RemoveXAttr(Inodes* inodes, const RemoveXAttrRequest& request, RemoveXAttrResponse*) {
  Inode* inode;
  if (const int error = FindForXAttr(inodes, request, &inode)) return error;
  // Returns before the stamp: if there was nothing to remove, the inode doesn't count as changed.
  if (inode->xattrs.erase(request.name()) == 0) return ENOENT;
  inode->StampChanged();
  return 0;
}

}  // namespace

// Ties each procedure number to its function. The member pointer picks the request's field that
// names the fid or container concerned, so it must fit the request type of that function.
void ServeChanges(const FileServer& server) {
  using Removal = Inodes::Removal;
  // Both numbers get the same function, so the server treats the two procedures alike. The same
  // goes for the two that make directories.
  for (const int procedure : {SetattrProc, SetattrSUProc}) {
    server.Update(procedure, &SetattrRequest::node, SetAttributes);
  }
  server.Update(CreateProc, &CreateRequest::parent,
                MakeEmpty<FTRegular, CreateRequest, CreateResponse>);
  for (const int procedure : {MkdirProc, MkdirSUProc}) {
    server.Update(procedure, &MkdirRequest::parent,
                  MakeEmpty<FTDirectory, MkdirRequest, MkdirResponse>);
  }
  server.Update(CreateDevProc, &CreateDevRequest::parent, MakeDevice);
  server.Update(SymlinkProc, &SymlinkRequest::parent, MakeSymlink);
  server.Update(CreateKvstoreProc, &CreateKvstoreRequest::parent, MakeKvFile);
  // Goes by the container and not by the parent, which may be absent or lie in another container.
  server.Update(CreateDanglingWithTimeoutProc, &CreateDanglingWithTimeoutRequest::cid,
                MakeDangling);
  server.Update(DirConnectProc, &DirConnectRequest::parent, Connect);
  // Goes by the directory that gets the new name, not by the source file.
  server.Update(HardLinkProc, &HardLinkRequest::targetdirfid, MakeHardLink);
  server.Update(VolMountProc, &VolMountRequest::parent, Mount);
  server.Update(VolLinkAddProc, &VolLinkAddRequest::parent, LinkVolume);
  server.Update(UnlinkProc, &UnlinkRequest::parent,
                Remove<Removal::File, UnlinkRequest, UnlinkResponse>);
  server.Update(RmdirProc, &RmdirRequest::parent,
                Remove<Removal::Directory, RmdirRequest, RmdirResponse>);
  server.Update(VolUnmountProc, &VolUnmountRequest::parent,
                Remove<Removal::Mount, VolUnmountRequest, VolUnmountResponse>);
  server.Update(VolLinkRemoveProc, &VolLinkRemoveRequest::parent,
                Remove<Removal::VolumeLink, VolLinkRemoveRequest, VolLinkRemoveResponse>);
  // A rename names two directories; the one that receives the entry is used here.
  server.Update(RenameProc, &RenameRequest::dstparent, Rename);
  server.Update(SetXAttrProc, &SetXAttrRequest::node, SetXAttr);
  server.Update(RemoveXAttrProc, &RemoveXAttrRequest::node, RemoveXAttr);
}

}  // namespace vorl::fs::standin
