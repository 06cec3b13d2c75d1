import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Standin.FILES;
import static com.vorl.testing.Tree.*;

import com.vorl.fs.jni.*;
import com.vorl.testing.*;
import java.util.List;
import java.util.function.IntSupplier;

/** Creating, renaming and removing, and what each leaves behind. */
public class JniChangesTest {
  static final VorlClient vorl = new VorlClient();
  static Standin cluster;
  static long client;
  static Tree tree;

  public static void main(String[] arguments) {
    try (Standin standin = new Standin("--servers", "1"); Client open = new Client()) {
      cluster = standin;
      client = open.handle;
      tree = new Tree(client);
      createMeetsWhatExists();
      fidForms();
      hardLinks();
      renames();
      lostReplies();
      removalsFollowNoLink();
      onlyABatchedRemovalGoesOn();
      counts();
      volumes();
    }
  }

  /** The files below a directory, without the directory's path. */
  static String below(String dir) {
    return String.join(" ", cluster.type("tree " + dir)).replace(dir + "/", "");
  }

  static int remove(String path, boolean recursive, boolean batched) {
    return vorl.remove(client, path, recursive, batched, null, null);
  }

  static int rename(String from, String to) { return vorl.rename(client, from, to, null, null); }

  static void createMeetsWhatExists() {
    record Case(String what, String leaf, boolean append, boolean overwrite, int truncation,
        boolean handle, int error, String left) {}
    int made = 0;
    for (Case c : List.of(new Case("neither", "f", false, false, 0, false, 17, "old"),
             new Case("append", "f", true, false, 0, true, 17, "old"),
             new Case("overwrite", "f", false, true, 0, true, 17, ""),
             new Case("both", "f", true, true, 0, true, 17, ""),
             new Case("a failed truncation", "f", false, true, 13, false, 13, "old"),
             new Case("a directory", "d", false, true, 0, false, 21, "old"),
             new Case("a link to the file", "l", false, true, 0, false, 17, "old"))) {
      for (boolean byFid : List.of(false, true)) {
        if (byFid && c.append) continue;
        String dir = "/create" + ++made, what = c.what + (byFid ? " by fid: " : ": ");
        tree.file(dir + "/f", "old");
        tree.mkdirs(dir + "/d");
        tree.link(dir + "/l", dir + "/f");
        if (c.truncation != 0) cluster.fault(FILES, SETATTR, "status=" + c.truncation);
        ErrorValue error = new ErrorValue();
        long file = byFid
            ? vorl.createFid2(client, tree.fid(dir), c.leaf, 0, 0644, 0, c.overwrite, error, null)
            : vorl.create(client, dir + "/" + c.leaf, 0, 0644, true, c.append, c.overwrite,
                  (short) 1, 0, false, error, null);
        equal(what + "a handle", c.handle, file != 0);
        equal(what + "error", byFid && c.handle ? 0 : c.error, error.error);
        if (file != 0) tree.close(file);
        equal(what + "the bytes", c.left, tree.text(dir + "/f"));
        equal(what + "it is closed", 0, vorl.truncate(client, dir + "/f", 0, null, null));
      }
    }
  }

  static void fidForms() {
    String dir = tree.mkdirs("/fids");
    tree.file("/fids/file", "");
    tree.link("/fids/toFile", "/fids/file");
    tree.link("/fids/toDir", "/fids");
    record Case(String path, int ofCreate, int ofMkdirs) {}
    for (Case c : List.of(new Case("x/y/f", 0, 17), new Case("x/g", 0, 17), new Case("x/y/", 17, 0),
             new Case("z/", 0, 0), new Case("file", 17, 17), new Case("file/a", 20, 20),
             new Case("toFile/a", 20, 20), new Case("toFile/", 17, 17),
             new Case("toDir/x//h", 0, 17), new Case("", 22, 22), new Case(null, 22, 22))) {
      ErrorValue error = new ErrorValue();
      long file = vorl.createFid(client, dir, c.path, 0, 0755, 0, error, null);
      equal("createFid " + c.path, c.ofCreate, error.error);
      equal("its handle", c.ofCreate == 0 && !c.path.endsWith("/"), file != 0);
      if (file != 0) tree.close(file);
      error = new ErrorValue();
      String fid = vorl.mkdirsFid(client, dir, c.path, 0, 0755, false, 0, error, null);
      equal("mkdirsFid " + c.path, c.ofMkdirs, error.error);
      equal("its fid", c.ofMkdirs == 0 ? tree.fid("/fids/" + c.path) : null, fid);
    }
    String made = vorl.mkdirsFid(client, dir, "a/b", CHUNK_SIZE, 0700, false, 1 << 20, null, null);
    equal("new directories", tree.fid("/fids/a/b"), made);
    equal("their chunks", 1L << 20, tree.stat("/fids/a").chunkSize);
    equal("the tree", "a a/b file toDir toFile x x/g x/h x/y x/y/f z", below("/fids"));

    ErrorValue error = new ErrorValue();
    equal("half a fid", 0L, vorl.createFid(client, "1.2", "f", 0, 0, 0, error, null));
    equal("its error", 22, error.error);
    InodeAttributes signed =
        vorl.openFidWithParams(client, "-5.-1.2 and more", null, 8192, 9, null, null);
    equal("a fid with signs", List.of(-5, -1, 2, 8192L, 9L),
        List.of(signed.cid, signed.cinum, signed.uniq, signed.chunksize, signed.filesize));
    tree.close(signed.filePtr);
  }

  static void hardLinks() {
    tree.file("/hard/f", "one file");
    tree.mkdirs("/hard/d");
    record Case(String from, String to, int error) {}
    for (Case c : List.of(new Case("f", "g", 0), new Case("f", "d", 0), new Case("d", "e", 21),
             new Case("f", "g", 17), new Case("f", "g/h", 20), new Case("f", "no/h", 2))) {
      ErrorValue error = new ErrorValue();
      vorl.createHardlink(client, "/hard/" + c.from, "/hard/" + c.to, error, null);
      equal("link " + c, c.error, error.error);
    }
    equal("the tree", "d d/f f g", below("/hard"));
    equal("the names", 3, tree.stat("/hard/d/f").nlink);

    tree.link("/hard/link", "/hard/f");
    vorl.createHardlink(client, "/hard/link", "/hard/twin", null, null);
    equal("a second name of a link", "/hard/f", tree.stat("/hard/twin").symlink);

    long file = tree.open("/hard/f").filePtr;
    equal("removing a name of an open file", 0, remove("/hard/g", false, false));
    equal("and moving another", 0, rename("/hard/d/f", "/hard/g"));
    equal("it is still written", 0, tree.write(file, 0, "the".getBytes()));
    tree.close(file);
    equal("truncating through a link", 0, vorl.truncate(client, "/hard/link", 5, null, null));
    equal("its bytes", "the f", tree.text("/hard/g"));
  }

  static void renames() {
    tree.file("/moves/d/f", "f");
    tree.link("/via", "/moves");
    equal(
        "it is cached", true, tree.stat("/moves/d/f") != null && tree.stat("/moves//d/f") != null);
    equal("through a link, with slashes", 0, rename("/via/d/", "/via/e/"));
    equal("the old path", null, tree.stat("/moves/d/f"));
    equal("the old path in other words", null, tree.stat("/moves//d/f"));
    equal("into the root", 0, rename("/moves/e", "/"));
    equal("there", "f", tree.text("/e/f"));
    equal("into a dot", 0, rename("/e/f", "/moves/."));
    equal("into a dot that isn't there", 22, rename("/moves/f", "/moves/no/."));
    equal("to no path", 22, rename("/moves/f", "e"));
    tree.file("/moves/g", "g");
    cluster.fault(FILES, RENAME, "status=116 times=4");
    equal("stale, with another file at the destination", 116, rename("/moves/f", "/moves/g"));
    String moved = tree.fid("/moves/f");
    equal("that one is cached", true, tree.stat("/moves/g") != null);
    equal("over a file", 0, rename("/moves/f", "/moves/g"));
    equal("what it is now", moved, tree.fid("/moves/g"));
    equal("what isn't there, onto what is", 2, rename("/moves/f", "/moves/g"));
    equal("removing through a link", 0, remove("/via/g/", false, false));
    equal("its own path", null, tree.stat("/moves/g"));
  }

  static void lost(String what, int procedure, IntSupplier change) {
    int before = cluster.calls(FILES, procedure);
    cluster.fault(FILES, procedure, "lost");
    equal(what + " with a lost reply", 0, change.getAsInt());
    // Before a native sends a rename or remove again, it looks whether the first request has done
    // it.
    boolean looks = List.of(RENAME, UNLINK, RMDIR).contains(procedure);
    equal(what + ": sent", looks ? 1 : 2, cluster.calls(FILES, procedure) - before);
  }

  static void lostReplies() {
    tree.mkdirs("/lost/into");
    tree.mkdirs("/lost/dir/sub");
    tree.link("/lost/link", "/lost/dir");
    lost("create", CREATE, () -> VorlClient.closeFile(client, tree.create("/lost/file", -1)));
    for (String name : List.of("link", "file", "dir")) {
      lost("rename of a " + name, RENAME, () -> rename("/lost/" + name, "/lost/" + name + "2"));
      lost("move of a " + name, RENAME, () -> rename("/lost/" + name + "2", "/lost/into"));
    }
    equal("the tree", "into into/dir2 into/dir2/sub into/file2 into/link2", below("/lost"));

    vorl.createHardlink(client, "/lost/into/file2", "/lost/twin", null, null);
    lost("remove of one of two names", UNLINK, () -> remove("/lost/twin", false, false));
    lost("remove of a file", UNLINK, () -> remove("/lost/into/file2", false, false));
    lost("remove of a link", UNLINK, () -> remove("/lost/into/link2", false, false));
    lost("remove of a directory", RMDIR, () -> remove("/lost/into/dir2/sub", false, false));
    equal("the tree", "into into/dir2", below("/lost"));
    for (boolean batched : List.of(false, true)) {
      for (int procedure : List.of(UNLINK, RMDIR)) {
        tree.file("/lost/tree/d/f", "");
        cluster.fault(FILES, procedure, "lost");
        equal("a lost reply within a tree", 0, remove("/lost/tree", true, batched));
        equal("the tree", "into into/dir2", below("/lost"));
      }
    }

    String[] volume = cluster.type("volume shot /shot").get(0).split(" ");
    IntSupplier snapshot = ()
        -> vorl.createSnapshot(client, "shot", Integer.parseInt(volume[0]),
            Integer.parseInt(volume[1]), "monday", false, 0, null, null);
    lost("a snapshot", SNAPSHOT, snapshot);
    equal("it is there", true, tree.stat("/shot/.snapshot/monday").isDir);
    equal("a second of that name", 17, snapshot.getAsInt());
    equal("one by nobody", 22,
        vorl.createSnapshot(client, "shot", Integer.parseInt(volume[0]),
            Integer.parseInt(volume[1]), "friday", false, 0, "no such user", null));
  }

  static void removalsFollowNoLink() {
    tree.file("/outside/d/f", "stays");
    cluster.type("volume linked /linked");
    tree.file("/linked/f", "stays");
    cluster.type("volume removed");
    final int volumeLookup = 5;
    cluster.fault(Standin.LOCATION, volumeLookup, "status=2 times=999");
    String top = tree.mkdirs("/top");
    record Case(String what, IntSupplier removal, int result, String left) {}
    final String all = "t t/d t/d/f t/d/out t/lost t/out t/vol";
    for (Case c : List.of(new Case("not recursive", () -> remove("/top/t", false, true), 39, all),
             new Case("recursive", () -> remove("/top/t", true, false), 0, ""),
             new Case("batched", () -> remove("/top/t", true, true), 0, ""),
             new Case("by name", () -> vorl.removeFid(client, top, "t", null, null), 0, ""),
             new Case("by fid",
                 () -> vorl.removeFid(client, tree.fid("/top/t"), null, null, null), 0, "t"),
             new Case("the link",
                 () -> remove("/top/t/out/", true, false), 0, all.replace(" t/out", "")),
             new Case("the link by fid",
                 ()
                     -> vorl.removeFid(client, tree.fid("/top/t"), "out", null, null),
                 0, all.replace(" t/out", "")),
             new Case("the volume link",
                 () -> remove("/top/t/vol", true, true), 0, all.replace(" t/vol", "")),
             new Case("a link to no volume",
                 () -> remove("/top/t/lost", false, false), 0, all.replace(" t/lost", "")),
             new Case("..", () -> vorl.removeFid(client, top, "..", null, null), 22, all),
             new Case(".", () -> vorl.removeFid(client, top, ".", null, null), 22, all),
             new Case("a path", () -> vorl.removeFid(client, top, "t/out/d", null, null), 22, all),
             new Case("no name", () -> vorl.removeFid(client, top, "", null, null), 22, all),
             new Case("no fid", () -> vorl.removeFid(client, null, "t", null, null), 22, all))) {
      tree.file("/top/t/d/f", "goes");
      tree.link("/top/t/out", "/outside");
      tree.link("/top/t/d/out", "/outside/d");
      equal("createVolLink", 0,
          vorl.createVolLink(client, "linked", "/top/t/vol", true, false, null));
      equal("createVolLink", 0,
          vorl.createVolLink(client, "removed", "/top/t/lost", true, false, null));
      equal("it is cached", true, tree.stat("/top/t/d/f") != null);
      equal(c.what, c.result, c.removal.getAsInt());
      equal(c.what + ": left", c.left, below("/top"));
      equal(c.what + ": still known", c.left.contains("t/d/f"), tree.stat("/top/t/d/f") != null);
      equal(c.what + ": outside", "d d/f f", below("/outside") + " " + below("/linked"));
      equal("clearing", 0, vorl.removeFid(client, top, null, null, null));
    }
    cluster.type("heal");
  }

  static void onlyABatchedRemovalGoesOn() {
    tree.file("/stuck/a", "");
    tree.file("/stuck/b", "");
    cluster.fault(FILES, UNLINK, "status=2");
    equal(
        "2 for a file that stays", 2, vorl.removeFid(client, tree.fid("/stuck"), null, null, null));
    cluster.fault(FILES, UNLINK, "status=13 times=2");
    equal("a removal that is refused a file", 13, remove("/stuck", true, false));
    equal("what it leaves", "a b", below("/stuck"));
    equal("a batched one", 39, remove("/stuck", true, true));
    equal("what that leaves", "a", below("/stuck"));
  }

  static List<Long> count(String path) {
    VorlFileCount n = vorl.fileCount(client, path, null, null);
    return List.of(
        n.total, n.directories, n.regular, n.symlinks, n.vollinks, n.devices, n.kvstores, n.size);
  }

  static void counts() {
    // These are more entries than fit into one page of a listing.
    for (int i = 0; i < 4100; i++) cluster.type(String.format("entry /count/a/b %s file", hex(i)));
    for (int i = 0; i < 5; i++) tree.link("/count/a/link" + i, "/outside");
    for (int i = 0; i < 4; i++) cluster.type("entry /count " + hex(i) + " device 1 2");
    for (int i = 0; i < 2; i++) cluster.type("put /count/kv" + i + " key value");
    equal("createVolLink", 0, vorl.createVolLink(client, "linked", "/count/vol", true, true, null));
    equal("the tree", List.of(4115L, 3L, 4100L, 5L, 1L, 4L, 2L, 0L), count("/count"));
    equal("a link", List.of(1L, 0L, 0L, 1L, 0L, 0L, 0L, 0L), count("/count/a/link0"));

    cluster.fault(FILES, READDIR, "status=116 times=2");
    equal("a directory that has gone", 1L, count("/count").get(0));
    cluster.fault(FILES, READDIR, "status=13");
    ErrorValue error = new ErrorValue();
    equal("one that is closed", null, vorl.fileCount(client, "/count", error, null));
    equal("its error", 13, error.error);
  }

  static String hex(int number) {
    return java.util.HexFormat.of().formatHex(("n" + number).getBytes());
  }

  static String pathOf(String path) {
    JNIFileStatus file = tree.stat(path);
    return vorl.getPathFromFid(client, null, file.cid, file.cinum, file.uniq, null);
  }

  static void volumes() {
    cluster.type("volume loose");
    tree.mkdirs("/mnt");
    JNIFileStatus mnt = tree.stat("/mnt");
    equal("mount without a slash", -1, vorl.mountVolume(client, "loose", "here", null, null, 0755));
    equal("mount without a parent", 2,
        vorl.mountVolume(client, "loose", "/no/here", null, null, 0755));
    equal("mount by nobody", 22,
        vorl.mountVolume(client, "loose", "/mnt/here", "no such user", null, 0755));
    equal("mount", 0, vorl.mountVolume(client, "loose", "/mnt/here", null, null, 0755));
    tree.file("/mnt/here/d/f", "in the volume");
    tree.link("/mnt/here/l", "/mnt");
    equal("the path of a fid", "/mnt/here/d/f", pathOf("/mnt/here/d/f"));
    equal("the path of a link", null, pathOf("/mnt/here/l"));

    equal("a link without a slash", -1,
        vorl.createVolLink(client, "loose", "link", true, false, null));
    equal("a link without a parent", 2,
        vorl.createVolLink(client, "loose", "/no/link", true, false, null));
    equal("a link", 0, vorl.createVolLink(client, "loose", "/mnt/link", true, false, null));
    equal("through it", "in the volume", tree.text("/mnt/link/d/f"));
    equal("unlink without a slash", -1, vorl.deleteVolLink(client, "link", null));
    equal("unlink without a parent", -1, vorl.deleteVolLink(client, "/no/link", null));
    equal("unlink", 0, vorl.deleteVolLink(client, "/mnt/link", null));
    equal("through it", null, tree.stat("/mnt/link/d/f"));
    equal("unlink again", 2, vorl.deleteVolLink(client, "/mnt/link", null));

    equal("unmount without a slash", -1,
        vorl.unmountVolume(client, "loose", "xhere", null, mnt.cid, mnt.cinum, mnt.uniq, null));
    equal("unmount by nobody", 22,
        vorl.unmountVolume(
            client, "loose", "/mnt/here", "no such user", mnt.cid, mnt.cinum, mnt.uniq, null));
    equal("it is cached", true, tree.stat("/mnt/here/d/f") != null);
    equal("unmount", 0,
        vorl.unmountVolume(client, "loose", "/mnt/here", null, mnt.cid, mnt.cinum, mnt.uniq, null));
    equal("what was in it", null, tree.stat("/mnt/here/d/f"));
  }
}
