import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.*;
import com.vorl.kvstore.KvStoreClient;
import com.vorl.testing.*;
import java.util.ArrayList;
import java.util.List;

/** Here a KvStoreClient starts the library, without an option record. */
public class JniKvStoreTest {
  static final KvStoreClient kv = new KvStoreClient();
  static final VorlClient vorl = new VorlClient();
  static final byte[] NO_MESSAGE = {10, 5};
  static Standin cluster;

  public static void main(String[] arguments) throws Exception {
    Check.bearsNothing(KvStoreClient.class, 0, "OpenClient");
    try (Standin standin = new Standin("--servers", "1")) {
      cluster = standin;
      int port = Integer.parseInt(cluster.type("port 0").get(0));
      equal("a name for an address", 0L, kv.OpenClientWithCid(null, 1, "localhost", port));
      long direct = kv.OpenClientWithCid(null, 1, "127.0.0.1", port);
      stores(direct);
      Tree tree = new Tree(direct);
      tree.file("/direct", "by the first client");
      equal("remove of a file", 22, kv.remove(direct, "/direct"));
      kv.CloseClient(direct);

      try (Client client = new Client()) {
        tree = new Tree(client.handle);
        tree.file("/later", "by a later one");
        equal("the files", "by the first client, by a later one",
            tree.text("/direct") + ", " + tree.text("/later"));
        equal("the mode of a store's parent", (short) 0750, tree.stat("/a/b").mode);
        scans(client.handle, tree);
      }
      long local = kv.OpenClient(null);
      equal("a client of this host's server", true, local != 0);
      kv.CloseClient(local);
    }
  }

  static void stores(long client) {
    for (int type : List.of(-1, 4))
      equal("key type " + type, 22, kv.create(client, "/no/store", 0750, type));
    for (String path : new String[] {null, "", "store", "/no/"})
      equal("create " + path, 22, kv.create(client, path, 0750, 1));
    equal("create", 0, kv.create(client, "/a/b/store", 0750, 2));
    equal("again", 17, kv.create(client, "/a/b/store", 0750, 2));
    equal("the tree", List.of("/a", "/a/b", "/a/b/store", "/vorl"), cluster.type("tree /"));
    byte[] fid = kv.lookup(client, "/a/b/store");
    equal("its type", 2, kv.gettype(client, fid));
    byte[] spoilt = java.util.Arrays.copyOf(fid, fid.length + 1);
    spoilt[fid.length] = 10;
    equal("the type of a spoilt fid", 0, kv.gettype(client, spoilt));
    kv.setNoDelete(client, 1, true);
    kv.setNoDelete(client, 999, true);

    equal("remove of a directory", 22, kv.remove(client, "/a/b"));
    equal("remove without a slash", 22, kv.remove(client, "a"));
    equal("remove of null", -1, kv.remove(client, null));
    equal("remove", 0, kv.remove(client, "/a/b/store"));
    equal("again", 2, kv.remove(client, "/a/b/store"));
    equal("its fid", null, kv.lookup(client, "/a/b/store"));
    equal("its type", 0, kv.gettype(client, fid));
  }

  static byte[] key(String text) {
    return text == null  ? null
        : text.isEmpty() ? new byte[0]
                         : new Proto().add(1, 3).add(4, text).bytes();
  }

  static String values(List<Proto> entries) {
    return String.join("", entries.stream().map(entry -> entry.text(2)).toList());
  }

  static void scans(long client, Tree tree) {
    for (char c = 'a'; c <= 'j'; c++)
      cluster.type("put /letters " + c + " " + Character.toUpperCase(c));
    String byFid = "/.vorl::fid::" + tree.fid("/letters");
    record Case(String path, String start, String end, int most, String values) {}
    for (Case c : List.of(new Case("/letters", null, null, 0, "ABCDEFGHIJ"),
             new Case("/letters", "", "", 5, "ABCDE"), new Case("/letters", "c", "h", 0, "CDEFGH"),
             new Case(byFid, "i", null, -1, "I"))) {
      equal(c.toString(), c.values,
          values(Proto
                  .parse(vorl.scanKV(client, c.path, key(c.start), key(c.end), c.most, false, null))
                  .messages(1)));
    }

    byte[] fid = kv.lookup(client, "/letters"), start = key("b");
    List<Proto> entries = new ArrayList<>();
    for (boolean more = true; more;) {
      Proto page = Proto.parse(vorl.scankvgivenfid(client, fid, start, key("i"), null));
      entries.addAll(page.messages(2));
      start = page.message(3).bytes();
      more = page.number(4) != 0;
    }
    equal("page by page", "BCDEFGHI", values(entries));

    ErrorValue[] errors = new ErrorValue[5];
    java.util.Arrays.setAll(errors, i -> new ErrorValue());
    equal("what doesn't parse", new byte[5][],
        new byte[][] {vorl.scanKV(client, "/letters", NO_MESSAGE, null, 0, false, errors[0]),
            vorl.scanKV(client, "/letters", null, NO_MESSAGE, 0, false, errors[1]),
            vorl.scankvgivenfid(client, NO_MESSAGE, key("a"), null, errors[2]),
            vorl.scankvgivenfid(client, fid, NO_MESSAGE, null, errors[3]),
            vorl.scankvgivenfid(client, fid, key("a"), NO_MESSAGE, errors[4])});
    for (ErrorValue error : errors) equal("its error", 22, error.error);
  }
}
