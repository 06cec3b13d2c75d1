import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Standin.FILES;
import static com.vorl.testing.Tree.*;

import com.vorl.fs.jni.*;
import com.vorl.kvstore.KvStoreClient;
import com.vorl.testing.*;
import java.util.List;
import java.util.function.IntFunction;

/** Every native that takes a path, with everything that can happen to a path. */
public class JniPathsTest {
  static final VorlClient vorl = new VorlClient();
  static final int UNTOUCHED = -7;
  static final byte[] NO_BYTES = {};
  static Standin cluster;
  static long client;
  static Tree tree;

  public static void main(String[] arguments) throws Exception {
    bearNothing(0);
    try (Standin standin = new Standin("--servers", "1", "--other", "far");
        Client open = new Client()) {
      cluster = standin;
      client = open.handle;
      tree = new Tree(client);
      for (Native call : natives()) outcomes(call);
      oddPaths();
      othersBindTheirUser();
      openFileOutlivesRetries();
      staleParents();
      bearNothing(client);
    }
  }

  static void bearNothing(long handle) throws Exception {
    Check.bearsNothing(VorlClient.class, handle, "CloseClient");
    Check.bearsNothing(Page.class);
    // Without arguments, this class's OpenClient would connect to any server on this host.
    if (handle != 0) Check.bearsNothing(KvStoreClient.class, handle, "CloseClient", "OpenClient");
  }

  interface Call {
    Object run(String path, ErrorValue error, VorlUserInfo user);
  }

  /** These turn an error code, or 0 for success, into what a native answers. */
  static final IntFunction<Object> CODE = error -> error;
  static final IntFunction<Object> PRESENT = error -> error == 0;
  static final IntFunction<Object> NOTHING = error -> null;
  static final IntFunction<Object> RIGHTS = error -> error == 0 ? 1 : 0;

  /**
   * `leaf` is the name of the file that make() prepares for the native. With the name "new", there
   * is no such file: the native itself makes it.
   */
  record Native(String name, String leaf, int procedure, int tries, IntFunction<Object> result,
      Object resultOfNull, int errorOfNull, Call call) {
    boolean takesUser() {
      return !List.of("readlink", "getBlockInfo", "scanKV").contains(name);
    }
  }

  static boolean closed(long file) {
    if (file != 0) tree.close(file);
    return file != 0;
  }

  static List<Native> natives() {
    return List.of(new Native("getattr", "f", WALK, 1, PRESENT, false, UNTOUCHED,
                       (p, e, u) -> vorl.getattr(client, p, false, null, e, u) != null),
        new Native("open", "f", WALK, 1, PRESENT, false, 22,
            (p, e, u) -> {
              InodeAttributes file = vorl.open(client, p, 0, e, u);
              return file != null && closed(file.filePtr);
            }),
        new Native("truncate", "f", SETATTR, 1, CODE, 22, 22,
            (p, e, u) -> vorl.truncate(client, p, 0, e, u)),
        new Native("create", "new", CREATE, 2, PRESENT, false, 22,
            (p, e, u)
                -> closed(vorl.create(
                    client, p, 0, 0644, true, false, false, (short) 1, 0, false, e, u))),
        new Native("mkdirs", "new", MKDIR, 2, CODE, 22, 22,
            (p, e, u) -> vorl.mkdirs(client, p, 0, 0755, false, 0, e, false, false, u)),
        new Native("createSymlink", "new", SYMLINK, 2, NOTHING, null, 22,
            (p, e, u) -> {
              vorl.createSymlink(client, "/to", p, false, 0, 0755, 0, e, u);
              return null;
            }),
        new Native("readlink", "link", READLINK, 2, PRESENT, false, UNTOUCHED,
            (p, e, u) -> "/target".equals(vorl.readlink(client, p, e))),
        new Native("createHardlink", "f", HARDLINK, 1, NOTHING, null, 1,
            (p, e, u) -> {
              vorl.createHardlink(client, p, p + "2", e, u);
              return null;
            }),
        new Native("remove", "f", UNLINK, 1, CODE, -1, 22,
            (p, e, u) -> vorl.remove(client, p, false, false, e, u)),
        new Native("rename", "f", RENAME, 2, CODE, -1, 1,
            (p, e, u) -> vorl.rename(client, p, p + "2", e, u)),
        new Native("fileCount", "d", WALK, 1, PRESENT, false, 22,
            (p, e, u) -> vorl.fileCount(client, p, e, u) != null),
        new Native("readdirlite", "d", READDIR, 2, PRESENT, false, 22,
            (p, e, u) -> vorl.readdirlite(client, p, 0, 0, 0, 0, 0, false, null, e, u) != null),
        new Native("readdirplus", "d", READDIR, 2, PRESENT, false, 22,
            (p, e, u) -> vorl.readdirplus(client, p, false, false, false, null, e, u) != null),
        new Native("setattr", "f", SETATTR, 2, CODE, -1, UNTOUCHED,
            (p, e, u)
                -> vorl.setattr(client, p, MODE, null, null, 0, 0, 0600, (short) 0, false, null, 0,
                    false, false, e, u)),
        new Native("setxattr", "f", SETXATTR, 2, CODE, -1, UNTOUCHED,
            (p, e, u) -> vorl.setxattr(client, p, "user.b", NO_BYTES, e, u)),
        new Native("getxattr", "marked", GETXATTR, 2, PRESENT, false, UNTOUCHED,
            (p, e, u) -> vorl.getxattr(client, p, "user.a", e, u) != null),
        new Native("removexattr", "marked", REMOVEXATTR, 2, CODE, -1, UNTOUCHED,
            (p, e, u) -> vorl.removexattr(client, p, "user.a", e, u)),
        new Native("listxattr", "marked", LISTXATTR, 2, PRESENT, false, UNTOUCHED,
            (p, e, u) -> vorl.listxattr(client, p, e, u) != null),
        new Native("getace", "marked", GETXATTR, 2, PRESENT, false, UNTOUCHED,
            (p, e, u) -> vorl.getace(client, p, e, u) != null),
        new Native("setace", "f", SETXATTR, 2, CODE, -1, UNTOUCHED,
            (p, e, u) -> vorl.setace(client, p, NO_BYTES, true, null, e, u)),
        new Native("delace", "marked", REMOVEXATTR, 2, CODE, -1, UNTOUCHED,
            (p, e, u) -> vorl.delace(client, p, e, u)),
        new Native("getuserpermission", "f", PERMISSION, 2, RIGHTS, 0, 22,
            (p, e, u) -> vorl.getuserpermission(client, p, 1, e, u)),
        new Native("getBlockInfo", "f", WALK, 1, PRESENT, false, UNTOUCHED,
            (p, e, u) -> vorl.getBlockInfo(client, p, 0, 1, true, false, e) != null),
        new Native("scanKV", "kv", SCAN, 2, PRESENT, false, 22,
            (p, e, u) -> vorl.scanKV(client, p, null, null, 0, false, e) != null));
  }

  static int made = 0;

  /**
   * Makes a file in a new directory, and answers its path. Where possible, the client isn't used
   * for it, so that it has cached nothing.
   */
  static String make(String leaf) {
    String dir = "/case" + ++made, path = dir + "/" + leaf;
    cluster.type("entry " + dir + " 66 file");
    if (leaf.equals("d")) cluster.type("entry " + path + " 66 file");
    if (leaf.equals("kv")) cluster.type("put " + path + " key value");
    if (leaf.equals("link")) tree.link(path, "/target");
    if (leaf.equals("marked")) {
      tree.file(path, "");
      equal("setxattr", 0, vorl.setxattr(client, path, "user.a", new byte[1], null, null));
      equal("setace", 0,
          vorl.setace(client, path, new Proto().add(2, true).bytes(), true, null, null, null));
    }
    return path;
  }

  static ErrorValue untouched() {
    ErrorValue error = new ErrorValue();
    error.error = UNTOUCHED;
    return error;
  }

  static void expect(Native call, String what, String path, VorlUserInfo user, Object result,
      int error, int calls) {
    what = call.name + ", " + what + ": ";
    ErrorValue told = untouched();
    int before = cluster.calls(FILES, call.procedure);
    equal(what + "result", result, call.call.run(path, told, user));
    equal(what + "error", error == 0 ? UNTOUCHED : error, told.error);
    equal(what + "trail", error == 136 ? "/vorl/far/a/b" : null, told.trailpath);
    equal(what + "fid", null, told.fid);
    if (calls >= 0) equal(what + "calls", calls, cluster.calls(FILES, call.procedure) - before);
  }

  static void expect(Native call, String what, String path, int error, int calls) {
    expect(call, what, path, null, call.result.apply(error), error, calls);
  }

  static class Thrower extends VorlUserInfo {
    @Override
    public boolean IsImpersonatedUser() {
      throw new IllegalStateException("who knows");
    }
  }

  static void outcomes(Native call) {
    expect(call, "fine", make(call.leaf), 0, 1);
    expect(call, "null", null, null, call.resultOfNull, call.errorOfNull, 0);
    expect(call, "empty", "", 22, 0);
    expect(call, "absent", "/no/such/path", 2, -1);
    expect(call, "in another cluster", "/vorl/far/a/b", 136, -1);
    if (call.takesUser()) {
      expect(
          call, "a user who throws", make(call.leaf), new Thrower(), call.result.apply(-1), 1, 0);
    }
    for (int times = 1; times <= call.tries; times++) {
      String path = make(call.leaf);
      // A request is sent a second time before it counts as stale.
      cluster.fault(FILES, call.procedure, "status=116 times=" + 2 * times);
      boolean recovers = times < call.tries;
      expect(call, "stale " + times + " times", path, recovers ? 0 : 116,
          2 * times + (recovers ? 1 : 0));
    }
    equal(call.name + " without an error object", call.result.apply(2),
        call.call.run("/no/such/path", null, null));
  }

  static Native named(String name) {
    return natives().stream().filter(call -> call.name.equals(name)).findAny().get();
  }

  static void oddPaths() {
    tree.file("/odd/f", "");
    tree.link("/odd/away", "/vorl/far/a");
    List<String> before = cluster.type("tree /");
    for (String name : List.of("create", "createSymlink", "remove", "rename")) {
      for (String path : List.of("odd", "/", "/odd/.", "/odd/..", "/vorl/standin")) {
        expect(named(name), path, path, 22, 0);
      }
      expect(named(name), "behind a link", "/odd/away/b", 136, 0);
    }
    expect(named("create"), "a slash at the end", "/odd/new/", 22, 0);
    expect(named("createSymlink"), "a slash at the end", "/odd/new/", 22, 0);
    expect(named("createHardlink"), "no slash", "odd", 22, 0);
    expect(named("mkdirs"), "no slash", "odd", 22, 0);
    expect(named("mkdirs"), "the root", "/", 0, 0);
    expect(named("mkdirs"), "too long", "/a".repeat(2048), 22, 0);
    expect(named("mkdirs"), "a file", "/odd/f", 17, 1);
    expect(named("mkdirs"), "behind a link", "/odd/away/b", 136, 0);
    expect(named("fileCount"), "behind a link", "/odd/away/b", 136, -1);
    equal("the tree", before, cluster.type("tree /"));

    ErrorValue error = untouched();
    equal("mkdirs of a link", 136,
        vorl.mkdirs(client, "/odd/away", 0, 0, false, 0, error, true, true, null));
    equal("its trail and fid", "/vorl/far/a 0.0.0", error.trailpath + " " + error.fid);
    equal(
        "mkdirs", 0, vorl.mkdirs(client, "/odd/x/y//", 0, 0755, false, 0, error, true, true, null));
    equal("its fid", tree.fid("/odd/x/y"), error.fid);
    equal(
        "a destination far away", 136, vorl.rename(client, "/odd/f", "/odd/away/b/c", error, null));
    equal("its parent's trail", "/vorl/far/a/b", error.trailpath);
  }

  /**
   * Natives that must bind their own user. If one doesn't, it succeeds here as the user of an
   * earlier call.
   */
  static void othersBindTheirUser() {
    String[] volume = cluster.type("volume bound /bound/mount").get(0).split(" ");
    cluster.type("volume loose");
    equal("a link", 0, vorl.createVolLink(client, "bound", "/bound/link", true, false, null));
    tree.mkdirs("/bound/d");
    long file = tree.create("/bound/f", -1);
    String dir = tree.fid("/bound");
    JNIFileStatus at = tree.stat("/bound");
    VorlUserInfo user = new Thrower();

    equal("openFid", null, vorl.openFid(client, dir, "f", null, null, user));
    equal("openFidWithParams", null, vorl.openFidWithParams(client, dir, null, 0, 0, null, user));
    equal("adviseFile", -1, VorlClient.adviseFile(client, file, 0, 0, 0, user));
    equal("createFid", 0L, vorl.createFid(client, dir, "new", 0, 0644, 0, null, user));
    equal("mkdirsFid", null, vorl.mkdirsFid(client, dir, "d", 0, 0755, false, 0, null, user));
    equal("removeFid", 1, vorl.removeFid(client, dir, "d", null, user));
    equal(
        "getPathFromFid", null, vorl.getPathFromFid(client, null, at.cid, at.cinum, at.uniq, user));
    equal("getContainerInfo", null, vorl.getContainerInfo(client, new int[] {1}, null, user));
    equal(
        "createVolLink", -1, vorl.createVolLink(client, "bound", "/bound/new", true, false, user));
    equal("deleteVolLink", -1, vorl.deleteVolLink(client, "/bound/link", user));
    equal("mountVolume", -1, vorl.mountVolume(client, "loose", "/bound/new", null, user, 0755));
    equal("unmountVolume", -1,
        vorl.unmountVolume(client, "bound", "/bound/mount", null, at.cid, at.cinum, at.uniq, user));
    equal("createSnapshot", -1,
        vorl.createSnapshot(client, "bound", Integer.parseInt(volume[0]),
            Integer.parseInt(volume[1]), "s", false, 0, null, user));
    tree.close(file);
  }

  static void openFileOutlivesRetries() {
    long file = tree.create("/open/f", -1);
    ErrorValue error = new ErrorValue();
    equal("getace", null, vorl.getace(client, "/open/f", error, null));
    equal("its error", 2, error.error);
    equal("writing after it", 0, tree.write(file, 0, "kept".getBytes()));
    tree.close(file);
    equal("the file", "kept", tree.text("/open/f"));
  }

  /** Another client has replaced directories that this client has cached. */
  static void staleParents() {
    try (Client other = new Client()) {
      Runnable replace = () -> {
        for (String dir : List.of("/from", "/to")) {
          tree.mkdirs(dir);
          equal("remove", 0, vorl.remove(other.handle, dir, true, false, null, null));
          cluster.type("entry " + dir + " 66 file");
        }
      };
      replace.run();
      equal("rename", 0, vorl.rename(client, "/from/f", "/to/g", null, null));
      equal("its work", List.of("/to/f", "/to/g"), cluster.type("tree /to"));
      replace.run();
      tree.link("/to/link", "/target");
      equal("remove", 0, vorl.remove(client, "/from/f", false, false, null, null));
    }
  }
}
