#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/proto/common.pb.h"
#include "testing/cluster/catalog.h"

namespace vorl::fs {
class KvStoreKey;
}

namespace vorl::fs::standin {

class Inodes;

// What a test says of a file or directory. If it says nothing: files have mode 0644,
// directories 0755, both belong to this process's user, and the rest is inherited.
struct FileOptions {
  std::optional<uint32_t> mode = {};
  std::optional<uint32_t> uid = {};
  std::optional<uint32_t> gid = {};
  std::optional<uint64_t> chunkSize = {};              // a volume's root has 256 MiB
  std::optional<FileCompressionType> compressor = {};  // a volume's root has FCT_OFF
  std::optional<bool> wireSecurity = {};
  int cid = 0;  // the volume's container to make it in; 0: its directory's
};

// The files of a cluster, which all its file servers share. With this class a test builds and
// inspects them without a client, and with all rights:
//
//   standin::Cluster cluster;
//   standin::FileTree& files = cluster.files();
//   files.MakeFile("/a/b/f", "hello");                       // makes /a and /a/b, too
//   files.MakeDir("/home/ann", {.mode = 0700, .uid = 1001});
//   files.MakeSymlink("/a/link", "/home/ann");
//   files.MakeVolume("/vol", "projects");
//   files.MakeDir("/far", {.cid = cluster.AddContainer()});  // a walk stops there
//   cluster.AddSnapshot("projects", "monday");               // /vol/.snapshot/monday
//   ... a client does its work ...
//   EXPECT_EQ(files.List("/a"), (std::vector<std::string>{"b", "link"}));
//   EXPECT_EQ(files.Stat("/a/b/f").size(), 5u);
//
// Paths start at the cluster's root, which belongs to this process's user and holds /vorl. They
// lead through mounts and other volume links. A path that ends at a mount names the root of its
// volume; one that ends at another volume link names the link. A symbolic link is never followed.
//
// A method that can't do its work throws std::system_error, with the errno and the path. Any thread
// may use the tree.
class FileTree : private Catalog::Watcher {
 public:
  // The tree follows the catalog: each volume that is added there gets a root directory and is
  // mounted at its `mountDir`, and each snapshot is a copy of its volume.
  explicit FileTree(Catalog* catalog);
  ~FileTree() override;

  // Building. These methods also make missing directories on the way, without options.

  // A directory that exists already gets the options.
  FidMsg MakeDir(const std::string& path, const FileOptions& options = {});
  FidMsg MakeFile(const std::string& path, std::string_view bytes = {},
                  const FileOptions& options = {});
  FidMsg MakeSymlink(const std::string& path, const std::string& target);
  FidMsg MakeDevice(const std::string& path, FileSubType kind, int major, int minor);
  void MakeHardLink(const std::string& path, const std::string& existing);
  // Makes a volume and mounts it at `path`. Returns its root directory, which gets the options.
  FidMsg MakeVolume(const std::string& path, const std::string& volume,
                    const FileOptions& options = {});
  // VolLinkAttrTypeDefault mounts the volume. Links of other types may name a volume that doesn't
  // exist.
  FidMsg MakeVolumeLink(const std::string& path, const std::string& volume,
                        VolLinkAttributeType type = VolLinkAttrTypeWritable, bool hidden = false);
  FidMsg MakeKvFile(const std::string& path, FSKeyType keyType, const FileOptions& options = {});
  // Makes the link /vorl/NAME. A client's path through this link goes on in that cluster.
  void AddOtherCluster(const std::string& name);

  // Changing, as another client would.

  void Change(const std::string& path, const FileOptions& options);
  void Write(const std::string& path, uint64_t offset, std::string_view bytes);
  void Write(const FidMsg& file, uint64_t offset, std::string_view bytes);
  void Truncate(const std::string& path, uint64_t size);
  void SetXAttr(const std::string& path, const std::string& name, const std::string& value);
  void Put(const std::string& kvFile, const KvStoreKey& key, const std::string& value);
  void Rename(const std::string& from, const std::string& to);
  // Removes all that is below the path, too. A mounted volume is unmounted and keeps its files.
  void Remove(const std::string& path);

  // Inspecting.

  bool Exists(const std::string& path) const;
  FidMsg FidOf(const std::string& path) const;
  AttrMsg Stat(const std::string& path) const;
  // Returns nothing if the file is gone.
  std::optional<AttrMsg> Stat(const FidMsg& fid) const;
  // Names in alphabetical order, hidden ones too, without "." and "..".
  std::vector<std::string> List(const std::string& path) const;
  // Returns the full path of everything below `path`, mounted volumes included, in alphabetical
  // order.
  std::vector<std::string> ListAll(const std::string& path) const;
  std::string ReadLink(const std::string& path) const;
  std::optional<std::string> XAttr(const std::string& path, const std::string& name) const;
  // Returns fewer bytes than `count` if the file ends earlier. Holes are zeros.
  std::string Read(const std::string& path, uint64_t offset = 0, uint64_t count = UINT64_MAX) const;
  std::string Read(const FidMsg& file, uint64_t offset = 0, uint64_t count = UINT64_MAX) const;
  // Returns the fid that holds the byte at `offset`. Its container is 0 if the chunk doesn't exist.
  FidMsg FidAt(const std::string& path, uint64_t offset) const;

  // Changing how all file servers behave.

  // If `replaces` is false, a rename onto an existing file fails with EEXIST.
  void SetRenameReplaces(bool replaces);

  // The methods below are for other services. They return 0 or an errno like a file server, but
  // don't check which server was asked.

  struct NewFile {
    FileType type = FTKvstore;
    FileSubType subtype = FSTKvTable;
    SetattrMsg sattr = {};  // the caller owns the file if this names no owner
    // If true, the file gets no name yet; procedure 104 of program 28 can give it one later. Then
    // `directory` may be any file: the new file only inherits from it and lies in its container.
    bool nameless = false;
  };
  // If the name exists, returns EEXIST, and `fid` is the file that has the name.
  int Create(const CredentialsMsg& creds, const FidMsg& directory, const std::string& name,
             const NewFile& file, FidMsg* fid);
  int Change(const CredentialsMsg& creds, const FidMsg& fid, const SetattrMsg& sattr);
  // Removes a file that has no name. Returns EBUSY if it has one.
  int Discard(const FidMsg& fid);
  // Returns a fid that no file has or will have.
  FidMsg NewFid(int cid);
  // Calls `listener` for each table (type 5, subtype 1 or 10) that has lost its last name or was
  // discarded: without the tree's lock, and before the client that removed it gets its reply.
  void OnTableRemoved(std::function<void(const FidMsg&)> listener);

 private:
  friend class FileService;

  void VolumeAdded(const Volume& volume) override;
  void SnapshotAdded(const Snapshot& snapshot) override;
  void SnapshotRemoved(const Snapshot& snapshot) override;

  const std::unique_ptr<Inodes> inodes_;
};

}  // namespace vorl::fs::standin
