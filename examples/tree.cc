// A client makes a tree of directories, mounts a volume in it and takes a snapshot of the volume.
// Then the master dies. The client removes a directory, and lists the volume and the snapshot.

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "examples/connect.h"
#include "fs/client/fileclient/cc/core/client.h"
#include "fs/client/fileclient/cc/core/file_attr.h"
#include "fs/common/errors.h"
#include "testing/cluster/cluster.h"

using namespace vorl::fs;

namespace {

// Prints the outcome and ends the program at the first error, so each later step can count on the
// ones before it.
void Step(int err, const std::string& what) {
  printf("  %-44s %s\n", what.c_str(), err ? STRERROR(err) : "done");
  if (err) exit(1);
}

// The result is the fid of the last directory in the path. main() uses it as the parent for later
// calls.
FidMsg MakeDirs(ClusterClient* client, const std::string& path) {
  FidMsg fid;
  Step(client->TraverseAndCreateDirs(path.c_str(), nullptr, {.mode = 0755}, &fid), "make " + path);
  return fid;
}

// The directory is read only if the lookup has succeeded, and one line reports whichever of the
// two has failed.
void Show(ClusterClient* client, const std::string& path) {
  FidMsg dir;
  std::vector<ClientFileAttr> entries;
  int err = client->LookupFid(path.c_str(), &dir, /*resolve_last=*/true);
  if (!err) err = client->Readdir(&dir, path.c_str(), &entries);
  Step(err, "list " + path);
  for (const ClientFileAttr& entry : entries) printf("      %s\n", entry.name.c_str());
}

}  // namespace

int main() {
  standin::Cluster cluster({.servers = 3});
  cluster.AddVolume({.name = "photos"}, {0, 1, 2});
  const auto client = Connect();

  const FidMsg home = MakeDirs(client.get(), "/home/ann");
  Step(client->MountVolume(&home, "photos", "/home/ann/photos", "photos", nullptr, 0755),
       "mount a volume at /home/ann/photos");
  // This must follow the mount: the path now leads into the volume, so photos.cid() is a container
  // of the volume and gives the snapshot its volume id.
  const FidMsg photos = MakeDirs(client.get(), "/home/ann/photos");
  MakeDirs(client.get(), "/home/ann/photos/summer/sea");
  MakeDirs(client.get(), "/home/ann/photos/winter");
  const char* const myself = nullptr;
  // The snapshot comes after summer and winter are made and before summer is removed. So the last
  // two lists should differ: summer is gone from the volume but still in monday.
  Step(client->createSnapshot("photos", cluster.VolumeIdOf(photos.cid()), photos.cid(), "monday",
                              false, 0, myself),
       "take the snapshot monday");

  printf("\n  The master dies.\n\n");
  cluster.KillServer(0);

  Step(client->Rmdirs(&photos, "summer"), "remove summer with all in it");
  Show(client.get(), "/home/ann/photos");
  Show(client.get(), "/home/ann/photos/.snapshot/monday");
  return 0;
}
