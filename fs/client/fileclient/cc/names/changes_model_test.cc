// Random changes of files and directories, with results checked against a model in memory.

#include <algorithm>
#include <cerrno>
#include <map>
#include <random>

#include "fs/client/fileclient/cc/names/changes_testing.h"
#include "testing/cluster/soak.h"

namespace vorl::fs {
namespace {

using standin::Fault;

// Makes random changes in two volumes while servers fail, and compares the volumes with a tree in
// memory.
class Model : public Changes {
 protected:
  // Three servers leave two running while Disturb has one down. Everything under /outside is
  // reached only through the links that Make sets, so it must outlast their removal.
  Model() : Changes(3) {
    files_.MakeDir("/one");
    files_.MakeVolume("/two", "two");
    files_.MakeFile("/outside/keep");
    files_.MakeVolume("/outside/vol", "outside");
    files_.MakeFile("/outside/vol/keep");
  }

  size_t Below(size_t count) { return random_() % count; }

  // The list can't be empty, which would make Below divide by zero: /one and /two are in the tree
  // from the start, and Step takes out only paths below them.
  std::string AnyDirectory() {
    Names dirs;
    for (const auto& [path, type] : tree_) {
      if (type == FTDirectory) dirs.push_back(path);
    }
    return dirs[Below(dirs.size())];
  }

  // Takes `path` and all below it out of the model. Answers what it has taken, by the rests of the
  // paths behind `path`.
  std::map<std::string, FileType> Take(const std::string& path) {
    std::map<std::string, FileType> taken;
    // The slash added to both sides keeps siblings apart: taking /one/a matches /one/a and
    // /one/a/b, but would not match /one/ab. The rests kept are then "" and "/b". They are all
    // different, so emplace succeeds and each match is erased.
    std::erase_if(tree_, [&](const auto& entry) {
      if (!(entry.first + "/").starts_with(path + "/")) return false;
      return taken.emplace(entry.first.substr(path.size()), entry.second).second;
    });
    Purge(path.c_str());
    return taken;
  }

  // Four times in five one server gets a fault for one kind of request. Otherwise the dead server
  // comes back and a random one is killed, perhaps the same, so that at most one is down at a
  // time.
  void Disturb() {
    const int procedures[] = {MkdirSUProc, CreateProc, SymlinkProc, RenameProc,
                              UnlinkProc,  RmdirProc,  ReaddirProc, PathWalkPlusProc};
    const Fault faults[] = {
        {.loseReply = true, .hangUp = true}, {.status = 3}, {.status = 19}, {.status = 119}};
    if (Below(5) > 0) {
      const int procedure = procedures[Below(std::size(procedures))];
      cluster_.server(Below(3)).Inject(FileServerProgramId, procedure, faults[Below(4)]);
      return;
    }
    if (dead_ >= 0) cluster_.ReviveServer(dead_);
    cluster_.KillServer(dead_ = Below(3));
  }

  // If a reply was lost, the repeated request may find its own work, and fail with `orElse`.
  static void ExpectDone(int err, int orElse) { EXPECT_TRUE(err == 0 || err == orElse) << err; }

  // The caller has made sure that the path is free. Directories fill two of the five places in
  // `types`, so that the tree grows deep enough for moves.
  void Make(const FidMsg& dir, const std::string& dirPath, const std::string& name) {
    const std::string path = dirPath + "/" + name;
    const FileType types[] = {FTDirectory, FTDirectory, FTRegular, FTSymlink, FTVolLink};
    const FileType type = tree_[path] = types[Below(std::size(types))];
    if (type == FTDirectory) {
      EXPECT_EQ(Mkdirs(path.c_str(), "a"), 0);
      tree_[path + "/a"] = FTDirectory;
    } else if (type == FTRegular) {
      ClientFileAttr attr;
      attr.mode = 0644;
      int err = -1;
      // Unlike the links below, a file must give plain success even after a lost reply, since
      // Create knows its own file by the stamp.
      Inode* const inode = client_->Create(&dir, name.c_str(), &attr, path.c_str(), &err, &attr);
      EXPECT_EQ(err, 0);
      if (inode) client_->Close(inode, false);
    } else if (type == FTSymlink) {
      ExpectDone(client_->createSymlink(&dir, "/outside", name.c_str()), EEXIST);
    } else {
      ExpectDone(client_->createVolLink("outside", &dir, name.c_str(), true, false), EEXIST);
    }
  }

  void Remove(const FidMsg& dir, const std::string& path, const char* name) {
    const bool isFile = tree_[path] == FTRegular, batched = Below(2);
    // An accepted answer, 0 or ENOENT, doesn't prove that the path is gone, so the servers' tree
    // decides. The limit on repeats counts over the whole test, not for each call.
    do {
      ExpectDone(isFile    ? client_->Unlink(&dir, name)
                 : batched ? client_->RmdirsBatched(&dir, name)
                           : client_->Rmdirs(&dir, name),
                 ENOENT);
    } while (files_.Exists(path) && !HasFailure() && ++repeats_ < 10'000);
    Take(path);
  }

  void CompareListing(const std::string& dirPath) {
    ASSERT_EQ(List(dirPath.c_str()), 0);
    Names names;
    for (const ClientFileAttr& entry : listed_) names.push_back(entry.name);
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, files_.List(dirPath));
  }

  // A free name is filled. A taken one is moved to a name "c" if that is allowed, and removed
  // otherwise, so the tree keeps changing in both directions.
  void Step() {
    const std::string dirPath = AnyDirectory(), name(1, 'a' + Below(3));
    const std::string path = dirPath + "/" + name;
    ASSERT_EQ(Lookup(dirPath.c_str()), 0);
    // A copy is needed, as the later look-up of the target directory overwrites fid_.
    const FidMsg dir = fid_;
    if (Below(3) == 0) CompareListing(dirPath);
    if (!tree_.contains(path)) return Make(dir, dirPath, name);
    const std::string toPath = AnyDirectory(), to = toPath + "/c";
    // The target must be free, must not lie in the moved directory itself, and must be in the same
    // volume: the first four letters are "/one" or "/two".
    const bool movable = tree_[path] != FTVolLink && !tree_.contains(to) && !to.starts_with(path) &&
                         to.starts_with(path.substr(0, 4));
    if (!movable) return Remove(dir, path, name.c_str());
    ASSERT_EQ(Lookup(toPath.c_str()), 0);
    ExpectDone(client_->Rename(&dir, &fid_, name.c_str(), "c"), ENOENT);
    // Moving /one/a to /one/b/c turns the rest "/a" of /one/a/a into /one/b/c/a. The rest of the
    // moved path itself is empty.
    for (const auto& [tail, type] : Take(path)) tree_[to + tail] = type;
  }

  void Compare() {
    Names all;
    for (const std::string top : {"/one", "/two"}) {
      all.push_back(top);
      for (const std::string& path : files_.ListAll(top)) all.push_back(path);
    }
    Names expected;
    for (const auto& [path, type] : tree_) {
      expected.push_back(path);
      // The last name isn't followed, so a symlink must resolve to its own fid. A volume link
      // still leads to the root of its volume.
      ASSERT_EQ(Lookup(path.c_str(), false), 0) << path;
      EXPECT_EQ(Fid(fid_), Fid(files_.FidOf(type == FTVolLink ? "/outside/vol" : path))) << path;
    }
    standin::Soak::Checked(tree_.size());
    EXPECT_EQ(all, expected);
    // Removing a link, or a directory that holds one, must not reach through to what the link
    // leads to.
    EXPECT_EQ(files_.ListAll("/outside"),
              (Names{"/outside/keep", "/outside/vol", "/outside/vol/keep"}));
  }

  std::mt19937 random_{standin::SoakSeed()};
  std::map<std::string, FileType> tree_{{"/one", FTDirectory}, {"/two", FTDirectory}};
  int dead_ = -1;
  int repeats_ = 0;
};

TEST_F(Model, EveryPathResolvesAsItShould) {
  // A round that fails ends the run, because the model and the volumes may differ from then on.
  for (standin::Soak soak(60); !HasFailure() && soak.Next();) {
    Disturb();
    for (int i = 0; i < 4; ++i) Step();
    Compare();
  }
}

}  // namespace
}  // namespace vorl::fs
