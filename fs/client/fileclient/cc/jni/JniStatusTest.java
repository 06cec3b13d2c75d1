import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Standin.FILES;
import static com.vorl.testing.Standin.LOCATION;
import static com.vorl.testing.Tree.*;

import com.vorl.fs.jni.*;
import com.vorl.kvstore.KvStoreClient;
import com.vorl.security.UnixUserGroupHelper;
import com.vorl.testing.*;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.stream.Collectors;

/** What Java is told of files, and of where they lie. */
public class JniStatusTest {
  static final VorlClient vorl = new VorlClient();
  static final long MiB = 1 << 20;
  static Standin cluster;
  static long client;
  static Tree tree;

  public static void main(String[] arguments) throws Exception {
    try (Standin standin = new Standin("--servers", "2", "--table", "/table:f");
        Client open = new Client()) {
      cluster = standin;
      client = open.handle;
      tree = new Tree(client);
      statuses();
      changes();
      listings();
      longPaths();
      extendedAttributes();
      aces();
      blocks();
      lostPutsStayForTheirWriter(open);
      servers();
    }
  }

  /** Compares fields of the status, which are given as "name=value name=value". */
  static void has(JNIFileStatus status, String fields) throws Exception {
    for (String field : fields.split(" ")) {
      String name = field.split("=")[0];
      equal(status.path, field, name + "=" + JNIFileStatus.class.getField(name).get(status));
    }
  }

  static int setattr(
      String path, int mask, String user, String group, int mode, String compressor) {
    return vorl.setattr(client, path, mask, user, group, 1_000_000_123, 2_000_000_456, mode,
        (short) 0, true, compressor, MiB, true, true, null, null);
  }

  static void statuses() throws Exception {
    UnixUserGroupHelper host = new UnixUserGroupHelper();
    String me = host.getLoggedinUsername(), group = host.getGroupname(host.getGroups(me)[0]);
    tree.file("/s/file", "x".repeat(20000));
    vorl.createHardlink(client, "/s/file", "/s/twin", null, null);
    has(tree.stat("/s/file"),
        "compressed=false compressor=lzf wireSecurity=false audit=false hasAce=false");
    equal("setattr", 0,
        setattr("/s/file", MTIME | ATIME | MODE | COMPRESS | COMPRESSOR | CHUNK_SIZE | AUDIT, null,
            null, 0640, "zlib"));
    JNIFileStatus dir = tree.stat("/s"), file = tree.stat("/s/file");
    has(file,
        "length=20000 isDir=false isTable=false isFile=true chunkSize=1048576 mtime=1000000123"
            + " atime=2000000456 mode=416 symlink=null path=/s/file compressed=true compressor=zlib"
            + " cid=1 volume=null volCid=0 wireSecurity=false audit=true nlink=2 type=FTRegular"
            + " subType=FSTInval major=0 blocks=3 replication=2 owner=" + me + " group=" + group
            + " parentCid=1 parentCinum=" + dir.cinum + " parentUniq=" + dir.uniq);
    equal("its fid", "/s/file",
        vorl.getPathFromFid(client, null, file.cid, file.cinum, file.uniq, null));
    has(dir, "isDir=true isFile=false type=FTDirectory");
    has(tree.stat("/table"), "isTable=true isFile=false type=FTKvStore subType=FSTKvTable");

    cluster.type("entry /s 747479 device 4 7");
    has(tree.stat("/s/tty"), "type=FTDevice subType=FSTDevChar major=4 minor=7 isFile=false");
    tree.link("/s/link", "/s/file");
    has(tree.stat("/s/link"), "type=FTSymLink symlink=/s/file isFile=false");
    String root = cluster.type("volume projects /projects").get(0).split(" ")[1];
    equal("createVolLink", 0, vorl.createVolLink(client, "projects", "/s/vol", true, false, null));
    String ofLink = "volume=projects volLinkType=1 volCid=1 cinum=16 uniq=2 cid=" + root;
    for (int times = 0; times < 2; times++) has(tree.stat("/s/vol"), ofLink + " isDir=true");
    has(vorl.readdirplus(client, "/s", true, false, false, null, null, null)[4],
        ofLink + " type=FTVolLink");
    has(vorl.readdirplus(client, "/s", false, false, false, null, null, null)[4],
        "volume=null isDir=true");
    equal(
        "createVolLink", 0, vorl.createVolLink(client, "projects", "/s/hidden", false, true, null));
    equal("without what is hidden", 5,
        vorl.readdirplus(client, "/s", true, false, false, null, null, null).length);
    has(vorl.readdirplus(client, "/s", true, false, true, null, null, null)[5], "volLinkType=2");

    equal("the client's authority", Client.AUTHORITY,
        vorl.getattr(client, "/s", false, "", null, null).authority);
    has(vorl.getattr(client, "s/file", true, "mine", null, null),
        "path=/vorl/standin/s/file authority=mine");

    tree.stat("/s/file");
    int before = cluster.calls(FILES, WALK);
    tree.stat("/s/file");
    equal("walks for a cached path", 0, cluster.calls(FILES, WALK) - before);
  }

  static void changes() throws Exception {
    record Case(String what, int mask, String user, String group, int mode, String compressor,
        int result) {}
    int before = cluster.calls(FILES, SETATTR);
    for (Case c : List.of(new Case("nothing", 0, null, null, -1, null, 0),
             new Case("no owner", USER, null, null, -1, null, 22),
             new Case("no group", GROUP, null, null, -1, null, 22),
             new Case("no mode", MODE, null, null, -1, null, 22),
             new Case("a stranger", USER, "no such user", null, -1, null, 22),
             new Case("strangers", GROUP, null, "no such group", -1, null, 22),
             new Case("capitals", COMPRESSOR, null, null, -1, "LZ4", -1),
             new Case("a path for a fid", BY_FID | MODE, null, null, 0, null, 22))) {
      equal(c.what, c.result, setattr("/s/file", c.mask, c.user, c.group, c.mode, c.compressor));
    }
    equal("their calls", 0, cluster.calls(FILES, SETATTR) - before);
    equal("by fid", 0, setattr(tree.fid("/s/file"), BY_FID | WIRE_SECURE, null, null, -1, null));
    has(tree.stat("/s/file"), "wireSecurity=true mtime=1000000123");
    equal("a link's mode", 0, setattr("/s/link", MODE, null, null, 0600, null));
    has(tree.stat("/s/file"), "mode=384");
    equal("a link's time", 0, setattr("/s/link", MTIME, null, null, -1, null));
    has(tree.stat("/s/link"), "mtime=1000000123 mode=511");
  }

  static List<String> paths(JNIFileStatus[] entries) {
    return Arrays.stream(entries).map(entry -> entry.path).toList();
  }

  static void listings() throws Exception {
    record Name(String hex, String inJava) {}
    List<Name> names = List.of(new Name("f09f9880", "\ud83d\ude00"),
        new Name("eda0bdedb880", "\ud83d\ude00"), new Name("c3a4", "\u00e4"),
        new Name("ff", "\ufffd"), new Name("e282", "\ufffd\ufffd"), new Name("c080", "\0"));
    List<String> expected = new ArrayList<>();
    for (int i = 0; i < 1000; i++) {
      Name name = names.get(i % names.size());
      cluster.type(
          "entry /big " + HexFormat.of().formatHex((i + "-").getBytes()) + name.hex + " file");
      expected.add("/big/" + i + "-" + name.inJava);
    }
    for (int i = 0; i < 50; i++) {
      tree.link("/big/link" + i, "/to" + i);
      expected.add("/big/link" + i);
    }
    tree.mkdirs("/big/dir");
    expected.add("/big/dir");
    equal("Java's own form finds its file", true, tree.stat(expected.get(1)).isFile);

    JNIFileStatus big = tree.stat("/big");
    int links = cluster.calls(FILES, READLINK), walks = cluster.calls(FILES, WALK);
    JNIFileStatus[] entries =
        vorl.readdirplus(client, "/big/", false, false, false, "mine", null, null);
    equal("the names", expected, paths(entries));
    equal("a call for each link", 50, cluster.calls(FILES, READLINK) - links);
    equal("and no walk", true, cluster.calls(FILES, WALK) - walks <= 1);
    has(entries[1007], "symlink=/to7 authority=mine");
    equal("one text for an owner", true, entries[0].owner == entries[999].owner);
    String byFid = "/.vorl::fid::" + tree.fid("/big");
    has(vorl.readdirplus(client, byFid, false, true, false, null, null, null)[1050],
        "path=/vorl/standin/" + byFid + "/dir");
    equal("an empty directory", 0,
        vorl.readdirplus(client, "/big/dir", false, false, false, null, null, null).length);

    List<String> paged = new ArrayList<>();
    for (long cookie = 0; paged.size() < expected.size();
        cookie = entries[entries.length - 1].cookie) {
      entries = vorl.readdirlite(client, "/big", 0, 0, 0, 400, cookie, false, null, null, null);
      equal("a page", Math.min(400, expected.size() - paged.size()), entries.length);
      paged.addAll(paths(entries));
    }
    equal("the pages", expected, paged);
    entries = vorl.readdirlite(
        client, "/any", big.cid, big.cinum, big.uniq, -1, 0, false, null, null, null);
    JNIFileStatus dir = tree.stat("/big/dir");
    has(entries[1050],
        "path=/any/dir isDir=true isFile=false type=FTDirectory cid=1 cinum=" + dir.cinum
            + " uniq=" + dir.uniq + " mtime=" + dir.mtime);
    has(entries[0], "type=FTInval cid=0 mtime=0");
    equal("its authority", Client.AUTHORITY, entries[0].authority);
    ErrorValue error = new ErrorValue();
    equal("a stale fid", null,
        vorl.readdirlite(
            client, "/big", big.cid, big.cinum, big.uniq + 1, 0, 0, false, null, error, null));
    equal("its error", 116, error.error);
  }

  static void longPaths() {
    String dir = ("/"
               + "d".repeat(199))
                     .repeat(20),
           fits = dir + "/"
        + "f".repeat(94);
    tree.file(fits, "");
    equal("4095 characters and a prefix", "/vorl/standin/" + fits,
        vorl.readdirplus(client, dir, false, true, false, null, null, null)[0].path);
    tree.file(fits + "f", "");
    ErrorValue error = new ErrorValue();
    equal("one more", null, vorl.readdirplus(client, dir, false, false, false, null, error, null));
    equal("its error", 36, error.error);
  }

  static void extendedAttributes() {
    tree.file("/x", "");
    byte[] value = {'a', 0, 'b'};
    equal("set", 0, vorl.setxattr(client, "/x", "user.a", value, null, null));
    equal("get", "a\0b", Proto.parse(vorl.getxattr(client, "/x", "user.a", null, null)).text(2));
    equal(
        "list", List.of("user.a"), Proto.parse(vorl.listxattr(client, "/x", null, null)).texts(2));
    equal("remove", 0, vorl.removexattr(client, "/x", "user.a", null, null));
    equal("get again", null, vorl.getxattr(client, "/x", "user.a", null, null));
    for (String name : List.of("ace", "user.", "other.a")) {
      equal("set " + name, 22, vorl.setxattr(client, "/x", name, value, null, null));
      equal("remove " + name, 22, vorl.removexattr(client, "/x", name, null, null));
    }
    equal("no value", 22, vorl.setxattr(client, "/x", "user.a", null, null, null));
    equal("no name", -1, vorl.setxattr(client, "/x", null, value, null, null));
    equal("get without a name", null, vorl.getxattr(client, "/x", null, null, null));
    equal("remove without a name", -1, vorl.removexattr(client, "/x", null, null, null));
  }

  /**
   * Encodes access control entries. A word is "TYPE:rule" or ":rule". "N0" and "N1" set NoInherit,
   * and "P0" and "P1" set PreserveModeBits.
   */
  static byte[] encode(String aces) {
    Proto message = new Proto();
    for (String word : aces.split(" ")) {
      String[] parts = word.split(":");
      if (parts.length == 2) {
        Proto ace = parts[0].isEmpty() ? new Proto() : new Proto().add(1, Long.parseLong(parts[0]));
        message.add(1, ace.add(2, parts[1]));
      } else if (!word.isEmpty()) {
        message.add(word.charAt(0) == 'N' ? 2 : 3, word.charAt(1) == '1');
      }
    }
    return message.bytes();
  }

  static void aces() throws Exception {
    record Case(String what, boolean isSet, String given, String stored) {}
    for (Case c : List.of(
             new Case("the first, in order", false, "23:c 1:a 20:b N1 P1", "1:a 20:b 23:c N1 P1"),
             new Case("merged", false, "2:w 20:new", "1:a 2:w 20:new 23:c N1"),
             new Case("the later of two", false, "3:x 3:y N0", "1:a 2:w 3:y 20:new 23:c N0"),
             new Case(
                 "foreign types", false, "0:p 4:q 19:r 24:s 300:t", "1:a 2:w 3:y 20:new 23:c N0"),
             new Case("200 entries", false, "2:old ".repeat(198) + "2:last 21:end",
                 "1:a 2:last 3:y 20:new 21:end 23:c N0"),
             new Case("replaced, without a type", true, "1:a :b", ":b"),
             new Case("emptied", true, "", ""))) {
      equal(c.what, 0, vorl.setace(client, "/x", encode(c.given), c.isSet, "/s", null, null));
      equal(c.what + ": stored", new String(encode(c.stored)),
          Proto.parse(vorl.getace(client, "/x", null, null)).text(2));
    }
    equal("no message", 22, vorl.setace(client, "/x", new byte[] {10, 5}, true, null, null, null));
    equal("null", 22, vorl.setace(client, "/x", null, true, null, null, null));
    equal("an empty hint", 22, vorl.setace(client, "/x", new byte[0], true, "", null, null));
    equal("a hint that isn't there", 2,
        vorl.setace(client, "/x", new byte[0], true, "/no", null, null));
    equal("some again", 0, vorl.setace(client, "/x", encode("1:a"), true, null, null, null));
    cluster.fault(FILES, GETXATTR, "status=13");
    equal("a merge that can't read", 13,
        vorl.setace(client, "/x", encode("2:b"), false, null, null, null));
    cluster.type("heal");
    equal("it has changed nothing", new String(encode("1:a")),
        Proto.parse(vorl.getxattr(client, "/x", "ace", null, null)).text(2));
    has(vorl.readdirplus(client, "/", false, false, false, null, null, null)[6],
        "path=/x hasAce=true");
    equal("delace", 0, vorl.delace(client, "/x", null, null));
    tree.link("/toX", "/x");
    equal("those of a link", 0, vorl.setace(client, "/toX", encode("1:a"), true, null, null, null));
    equal("after both", null, vorl.getace(client, "/x", null, null));
  }

  /** Answers each piece of the file as "offset+length", with "?" if it has no fid. */
  static String pieces(String path, long start, long length, boolean usePrimaryFid) {
    ErrorValue error = new ErrorValue();
    JNIBlockLocation[] pieces =
        vorl.getBlockInfo(client, path, start, length, usePrimaryFid, false, error);
    if (pieces == null) return "none " + error.error;
    return Arrays.stream(pieces)
        .map(p -> p.offset + "+" + p.length + (p.cid == 0 ? "?" : ""))
        .collect(Collectors.joining(" "));
  }

  static void blocks() {
    final long chunk = 256 * MiB, size = 4 * chunk, most = Long.MAX_VALUE;
    long file = tree.create("/sparse", chunk);
    for (long offset : List.of(0L, MiB, chunk, size - 1))
      equal("write", 0, tree.write(file, offset, new byte[1]));
    tree.close(file);
    file = tree.create("/partial", chunk);
    equal("write", 0, tree.write(file, MiB, new byte[1]));
    tree.close(file);
    tree.file("/small", "small");
    tree.file("/empty", "");

    final String rest = " 268435456+268435456 536870912+268435456? 805306368+268435456";
    record Case(String path, long start, long length, boolean usePrimaryFid, String pieces) {}
    for (Case c : List.of(new Case("/sparse", 0, size, false, "0+268435456" + rest),
             new Case("/sparse", 0, size, true, "0+65536 65536+268369920" + rest),
             new Case("/sparse", 0, most, false, "0+268435456" + rest),
             new Case("/sparse", chunk - 10, 20, false, "268435446+10 268435456+10"),
             new Case("/sparse", size - 1, most, false, "1073741823+1"),
             new Case("/sparse", size, 1, false, "none 0"),
             new Case("/sparse", -1, 1, false, "none 22"),
             new Case("/sparse", 0, -1, false, "none 22"),
             new Case("/partial", 100, most, false, "100+268435356"),
             new Case("/partial", MiB, 50, false, "1048576+50"),
             new Case("/small", 2, most, false, "2+" + most),
             new Case("/empty", 0, 7, false, "none 0"), new Case("/empty", 0, 7, true, "0+7"),
             new Case("/empty", 1, 7, true, "none 0"), new Case("/s", 0, 7, false, "0+7"))) {
      equal(c.toString(), c.pieces, pieces(c.path, c.start, c.length, c.usePrimaryFid));
    }
    equal("the empty file is closed", 0, vorl.truncate(client, "/empty", 0, null, null));

    int asked = -cluster.calls(FILES, GETATTR);
    JNIBlockLocation[] pieces = vorl.getBlockInfo(client, "/sparse", 0, size, true, true, null);
    asked += cluster.calls(FILES, GETATTR);
    equal("the primary's fid", tree.fid("/sparse"),
        pieces[0].cid + "." + pieces[0].cinum + "." + pieces[0].uniq);
    equal("the first chunk stands for it", pieces[1].cinum,
        vorl.getBlockInfo(client, "/sparse", 0, 1, false, false, null)[0].cinum);
    equal("blocks of the primary and a hole", List.of(4L, 0L),
        List.of(pieces[0].diskBlocks, pieces[3].diskBlocks));
    equal("the three chunks are asked", 3, asked);
    equal("a hole's servers", pieces[0].names, pieces[3].names);
    equal("the master", pieces[0].hosts[0] + ":" + cluster.type("port 0").get(0), pieces[0].master);
    equal("it is one of them", true, List.of(pieces[0].names).contains(pieces[0].master));
    equal("and the container's", pieces[0].master, vorl.getServerForCid(client, 1, null));
    equal("the sparse file is closed", 0, vorl.truncate(client, "/sparse", 0, null, null));
  }

  static void lostPutsStayForTheirWriter(Client open) {
    try (Table table = new Table(open, "/table")) {
      cluster.type("refuse /table 13");
      table.buffer(new Puts(VorlPut.SYNC_PUT, "doomed").cell(1, "q", "v").build());
      table.result("doomed");
      equal("a table's pieces", "0+7", pieces("/table", 0, 7, false));
      equal("its fid", true, new KvStoreClient().lookup(client, "/table") != null);
      equal("a file in its place", 0L,
          vorl.create(client, "/table", 0, 0, true, true, true, (short) 1, 0, false, null, null));
      equal("the writer's flush", 13, table.flush());
    }
  }

  static void servers() {
    long[] expected = new long[2], servers = VorlClient.getFidServers(client, 1);
    for (int i = 0; i < 2; i++)
      expected[i] = 0x7f000001L << 32 | Long.parseLong(cluster.type("port " + i).get(0));
    Arrays.sort(expected);
    Arrays.sort(servers);
    equal("a container's servers", expected, servers);
    equal("those of none", null, VorlClient.getFidServers(client, 999));
    ErrorValue error = new ErrorValue();
    equal("the master of none", null, vorl.getServerForCid(client, 999, error));
    equal("its error", 2, error.error);
    equal("a container's record", 1,
        Proto.parse(vorl.getContainerInfo(client, new int[] {1}, null, null)).messages(2).size());

    final int clusterInfo = 61, connectString = 234;
    int before = cluster.calls(LOCATION, connectString);
    for (boolean cached : List.of(true, true, false, true)) {
      equal("the coordination service", "127.0.0.1:5181",
          VorlClient.getZkConnectString(client, cached));
    }
    equal("its calls", 2, cluster.calls(LOCATION, connectString) - before);

    JNIFsStatus space = vorl.getStatus(client);
    equal("the space", List.of(MiB * MiB, MiB * MiB),
        List.of(space.capacity, space.used + space.remaining));
    cluster.fault(LOCATION, clusterInfo, "status=13");
    equal("without an answer", null, vorl.getStatus(client));
  }
}
