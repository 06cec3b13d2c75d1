import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Table.keys;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.GatewaySource;
import com.vorl.fs.jni.IPPort;
import com.vorl.fs.jni.IndexSyncStateTracker;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.security.UnixUserGroupHelper;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.lang.reflect.Method;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.Map;
import java.util.function.Function;
import java.util.stream.IntStream;

/** A table's life, with each native that administers it. */
public class JniTableAdminTest {
  static final VorlClient vorl = new VorlClient();
  static final byte[] NONE = {}, DAMAGED = {10, 5, 1};
  static Standin cluster;
  static long c;
  static ErrorValue e = new ErrorValue();

  public static void main(String[] arguments) throws Exception {
    ClientInitParams options = new ClientInitParams();
    options.dbTableSchemaTTLMillis = 1;
    try (Standin standin = new Standin("--other", "far"); Client client = new Client(options)) {
      cluster = standin;
      c = client.handle;
      create();
      families();
      attributes();
      rights();
      try (Table table = new Table(client, "/t")) {
        statistics(table);
        tablets();
        replicas(table);
        indexSync(table);
      }
      upstreams();
      gateways();
      keysAndValues();
      refusals();
      longHostName();
      equal("complaints", List.of(), cluster.type("complaints"));
    }
  }

  static void stored(String what, int error) {
    equal("the error of " + what, error, e.error);
    e = new ErrorValue();
  }

  static Proto reply(String what, byte[] bytes) {
    stored(what, 0);
    return Proto.parse(bytes);
  }

  static String fidText(Proto fid) {
    return fid.number(1) + "." + fid.number(2) + "." + fid.number(3);
  }

  static void create() {
    byte[][] splits = keys("b", "c", "c\0x", "d", "e", "f", "g", "h", "i", "j", "k");
    String master = vorl.createtable(
        c, "/t", null, new Proto().add(3, 512).bytes(), NONE, 0640, splits, true, -1, e, null);
    stored("createtable", 0);
    equal(master + " is a host and port", true, master.matches(".+:[0-9]+"));
    equal("no server's name", null,
        vorl.createtable(c, "/plain", null, NONE, NONE, 0640, null, false, -1, e, null));
    stored("createtable without splits", 0);
    vorl.createtable(c, "/plain", null, NONE, NONE, 0640, null, true, -1, e, null);
    stored("createtable again", 17);
    vorl.createtable(c, "/u", null, NONE, NONE, 0640, new byte[1][], false, -1, e, null);
    stored("a null split key", 22);
  }

  static void longHostName() {
    String host = "h".repeat(200);
    cluster.type("hostname " + host);
    try (Client other = new Client()) {
      String master =
          vorl.createtable(other.handle, "/far", null, NONE, NONE, 0640, null, true, -1, e, null);
      equal(master + " is whole", true, master.matches(host + ":[0-9]+"));
    }
  }

  static void families() {
    for (String name : List.of("f", "g")) vorl.createcolumnfamily(c, "/t", name, NONE, e, null);
    vorl.modifycolumnfamily(
        c, "/t", "f", new Proto().add(1, new Proto().add(3, 7)).bytes(), e, null);
    vorl.deletecolumnfamily(c, "/t", "g", e, null);
    stored("changing families", 0);
    vorl.deletecolumnfamily(c, "/t", "g", e, null);
    stored("a family that is gone", 2);
    List<Proto> withAces =
        reply("with ACEs", vorl.listcolumnfamily(c, "/t", true, false, e, null)).messages(5);
    List<Proto> plain =
        reply("without", vorl.listcolumnfamily(c, "/t", false, false, e, null)).messages(5);
    for (List<Proto> families : List.of(withAces, plain)) {
      equal("families", List.of("f 7"),
          families.stream().map(f -> f.message(1).text(2) + " " + f.message(1).number(3)).toList());
    }
  }

  static void attributes() {
    int refreshes = cluster.calls(Standin.TABLES, 17);
    vorl.modifytableattr(c, "/t", new Proto().add(6, 9).bytes(), NONE, false, e, null);
    equal("tablets that were told", refreshes + 12, cluster.calls(Standin.TABLES, 17));
    Proto schema = reply("gettableattr", vorl.gettableattr(c, "/t", e, null));
    equal("size of regions, spills, mode", List.of(512L, 9L, 0640L),
        List.of(schema.message(4).number(3), schema.message(4).number(6), schema.number(5) & 0777));
  }

  static byte[] aces(String who) {
    return new Proto().add(1, new Proto().add(1, 1).add(2, who)).bytes();
  }

  /** All requests of this procedure that the servers have seen, as one text. */
  static String requests(int procedure) {
    return Row.text(
        HexFormat.of().parseHex(String.join("", cluster.type("requests " + procedure))));
  }

  static void rights() {
    vorl.mkdirs(c, "/open", 0, 0777, false, 0, e, false, false, null);
    vorl.createtable(c, "/open/t", "bin", NONE, aces("u:first"), 0777, null, false, -1, e, null);
    equal("its rights", true, requests(20).contains("u:first"));
    equal("its owner", (long) new UnixUserGroupHelper().getUserId("bin"),
        reply("gettableattr", vorl.gettableattr(c, "/open/t", e, null)).number(6));
    vorl.modifytableattr(c, "/t", NONE, aces("u:second"), false, e, null);
    stored("modifytableattr", 0);
    equal("new rights", true, requests(23).contains("u:second"));
  }

  static List<Long> figures(byte[] stats) {
    Proto read = reply("statistics", stats);
    return List.of(read.number(1), read.number(2), read.number(3));
  }

  static void statistics(Table table) {
    for (int i = 0; i < 1200; i++) {
      table.buffer(
          new Puts(SYNC_PUT, (char) ('a' + i % 12) + "" + i).cell(1, "q", "value").build());
    }
    equal("flush", 0, table.flush());
    vorl.listcolumnfamily(c, "/t", false, false, e, null);
    List<Long> all = figures(vorl.gettablestats(c, "/t", null, e, null));
    equal("rows and tablets", List.of(1200L, 12L), List.of(all.get(0), all.get(2)));
    equal("it has bytes", true, all.get(1) > 0);
    equal("the whole range", all,
        figures(vorl.getscanrangestats(c, "/t", null, NONE, NONE, e, null)));
    equal("a quarter", List.of(300L, all.get(1) / 4, 3L),
        figures(vorl.getscanrangestats(c, "/t", null, bytes("d"), bytes("f5"), e, null)));

    Proto huge = new Proto().add(7, new Proto().add(1, 3L << 61).add(2, -4));
    cluster.fault(Standin.TABLES, 33, "times=99 adding " + HexFormat.of().formatHex(huge.bytes()));
    vorl.listcolumnfamily(c, "/t", false, false, e, null);
    equal("a quarter of nearly 2^64", List.of(3L << 59, -4L >>> 2, 3L),
        figures(vorl.getscanrangestats(c, "/t", null, bytes("d"), bytes("f5"), e, null)));
    cluster.type("heal");
  }

  static List<Proto> tablets(String start, String end, boolean usage, boolean prefetch) {
    return reply(
        "gettablets", vorl.gettablets(c, "/t", bytes(start), bytes(end), usage, prefetch, e, null))
        .messages(2);
  }

  static void tablets() {
    record Case(String end, boolean usage, boolean prefetch, int listed, long withUsage) {}
    for (Case k : List.of(new Case("c\0y", true, false, 12, 4),
             new Case("c\0a", true, false, 12, 3), new Case("", true, false, 12, 1),
             new Case("z", false, false, 12, 0), new Case("b5", true, true, 2, 2))) {
      List<Proto> listed = tablets("", k.end, k.usage, k.prefetch);
      equal(k.toString(), List.of(k.listed, k.withUsage),
          List.of(listed.size(), listed.stream().filter(tablet -> tablet.has(4)).count()));
    }
    String first = fidText(tablets("", "", false, false).get(0).message(1));
    equal("rows of a tablet", 100L,
        reply("tabletstat", vorl.tabletstat(c, first, e)).message(2).number(3));
    vorl.splittableregion(c, first, false, e);
    equal("tablets after a split", 13, tablets("", "", false, false).size());
    vorl.packtableregion(c, first, 1, e);
    equal("compactions", 1, cluster.calls(Standin.TABLES, 103));
    vorl.mergetableregion(c, first, e);
    equal("tablets after a merge", 12, tablets("", "", false, false).size());

    String[] many = IntStream.range(100, 160).mapToObj(i -> "" + i).toArray(String[] ::new);
    vorl.createtable(c, "/many", null, NONE, NONE, 0640, keys(many), false, -1, e, null);
    equal("a page", 50,
        reply("many", vorl.gettablets(c, "/many", NONE, NONE, false, false, e, null))
            .messages(2)
            .size());
  }

  static List<Proto> replicas(boolean indexes) {
    return reply(
        "listtablereplicas", vorl.listtablereplicas(c, "/t", false, false, true, indexes, e, null))
        .messages(2);
  }

  static void replicas(Table table) {
    Function<String, Proto> at = path -> new Proto().add(1, "far").add(2, path);
    int refreshes = cluster.calls(Standin.TABLES, 17);
    equal("a replica", 3, vorl.addtablereplica(c, "/t", at.apply("/r").bytes(), NONE, e, null));
    vorl.edittablereplica(
        c, "/t", "far", "/r", "", false, new Proto().add(5, true).bytes(), e, null);
    equal("tablets that were told", refreshes + 24, cluster.calls(Standin.TABLES, 17));
    equal("it is paused", 1L, replicas(false).get(0).number(5));
    List<String> listings = cluster.type("requests 64");
    equal("a check of rights is skipped", 0L,
        Proto.parse(HexFormat.of().parseHex(listings.get(listings.size() - 1))).number(6));
    vorl.removetablereplica(c, "/t", at.apply("/r").bytes(), e, null);
    equal("replicas", List.of(), replicas(false));

    equal("an index before", false, HasSecondaryIndex(c, table.handle));
    Proto index = at.apply("/i").add(13, "voduzo.si").add(19, new Proto().add(2, "byName"));
    equal("an index", 2, vorl.addtablereplica(c, "/t", index.bytes(), null, e, null));
    vorl.gettableattr(c, "/t", e, null);
    equal("an index afterwards", true, HasSecondaryIndex(c, table.handle));
    equal("its flag", 1L,
        reply("gettablebasicattrs", vorl.gettablebasicattrs(c, "/t", e, null)).number(2));

    String fid = fidText(replicas(true).get(0).message(19).message(1));
    long opened = vorl.opentablewithfid(c, fid, e, null);
    equal("closing the index", 0, VorlClient.closeFile(c, opened));
    equal("its rows", 0L, figures(vorl.gettablestats(c, "/t", fid, e, null)).get(0));
    equal("its tablets", 1,
        reply("by fid", vorl.gettabletswithfid(c, fid, NONE, NONE, false, true, e, null))
            .messages(2)
            .size());
    for (String bad : List.of("nonsense", "1.2.3")) {
      equal("open of " + bad, 0L,
          vorl.opentablewithfid(
              c, bad.replace("1.2", fid.substring(0, fid.indexOf('.')) + ".9999"), e, null));
      stored("open of " + bad, 0);
    }
    equal("the tablets of no fid", null,
        vorl.gettabletswithfid(c, "nonsense", NONE, NONE, false, true, e, null));
    stored("no fid", 22);
  }

  static void indexSync(Table table) throws InterruptedException {
    cluster.type("lag /t");
    equal("put", 0, table.write(new Puts(SYNC_PUT, "e").cell(1, "q", "v").build()));
    IndexSyncStateTracker tracker = new IndexSyncStateTracker();
    equal("no ranges", 0,
        CreateJNISyncStateTracker(c, table.handle, tracker, keys(), keys(), Long.MAX_VALUE));
    equal("are synced", List.of(0, true, Long.MAX_VALUE),
        List.of(CheckIndexSyncState(tracker, tracker.jniPtr), tracker.haveIndexesSynced,
            tracker.estimatedWaitMs));
    ReleaseJNISyncStateTracker(tracker.jniPtr);

    equal("a tracker", 0,
        CreateJNISyncStateTracker(
            c, table.handle, tracker, keys("d", "j"), keys("g", "j5"), Long.MAX_VALUE));
    while (!requests(122).contains("j5")) Thread.sleep(1);
    equal("behind", List.of(0, false),
        List.of(CheckIndexSyncState(tracker, tracker.jniPtr), tracker.haveIndexesSynced));
    equal("it tells how long", true, tracker.estimatedWaitMs < 5000);
    IndexSyncStateTracker early = new IndexSyncStateTracker();
    equal("one for older rows", 0,
        CreateJNISyncStateTracker(c, table.handle, early, keys("d"), keys("g"), 1));
    for (; !early.haveIndexesSynced; Thread.sleep(1)) {
      equal("its check", 0, CheckIndexSyncState(early, early.jniPtr));
    }
    ReleaseJNISyncStateTracker(early.jniPtr);
    cluster.type("split /t e5");
    cluster.type("catchup /t");
    while (!tracker.haveIndexesSynced) {
      Thread.sleep(10);
      equal("check", 0, CheckIndexSyncState(tracker, tracker.jniPtr));
    }
    equal("release", 0, ReleaseJNISyncStateTracker(tracker.jniPtr));

    cluster.fault(Standin.TABLES, 122, "status=13");
    equal("a doomed tracker", 0,
        CreateJNISyncStateTracker(c, table.handle, tracker, keys("d"), keys("d1"), 0));
    while (CheckIndexSyncState(tracker, tracker.jniPtr) == 0) Thread.sleep(1);
    tracker.estimatedWaitMs = 77;
    equal("its end", List.of(13, 77L),
        List.of(CheckIndexSyncState(tracker, tracker.jniPtr), tracker.estimatedWaitMs));
    ReleaseJNISyncStateTracker(tracker.jniPtr);
    cluster.type("heal");
  }

  static void upstreams() {
    byte[] upstream = new Proto().add(1, "far").add(2, "/up").bytes();
    vorl.addtableupstream(c, "/t", upstream, e, null);
    equal("an upstream", "/up",
        reply("listing", vorl.listtableupstreams(c, "/t", e, null)).message(2).text(2));
    vorl.removetableupstream(c, "/t", upstream, e, null);
    equal("none", false, reply("listing", vorl.listtableupstreams(c, "/t", e, null)).has(2));
  }

  static void gateways() {
    GatewaySource source = new GatewaySource();
    for (String path : List.of("/t", "/missing")) {
      source.source = 99;
      equal("no gateways", null, VorlClient.getGatewayIps(c, path, null, false, source, e, null));
      stored("no gateways for " + path, 2);
      equal("their source", 0, source.source);
    }
    cluster.type("gateways :7 10.0.0.1,200.0.0.2:65535 :8");
    IPPort[] gateways = VorlClient.getGatewayIps(c, "/t", "far", true, source, e, null);
    stored("getGatewayIps", 0);
    equal("gateways",
        new Object[] {new int[0], 0, new int[] {0x0a000001, 0xc8000002}, 65535, new int[0], 0},
        Arrays.stream(gateways).flatMap(g -> List.of(g.ips, g.port).stream()).toArray());
    equal("their source", 3, source.source);
  }

  static void keysAndValues() {
    cluster.type("put /t key value");
    cluster.type("put /store key value");
    Function<String, byte[]> key = name -> new Proto().add(1, 3).add(4, name).bytes();
    equal(
        "a value", "value", reply("lookupkv", vorl.lookupkv(c, "/t", key.apply("key"), e)).text(2));
    equal("no value", null, vorl.lookupkv(c, "/t", key.apply("other"), e));
    stored("no value", 2);
    vorl.lookupkv(c, "/store", key.apply("key"), e);
    stored("a store that is no table", 22);
  }

  /**
   * Calls a native with this path and sound arguments, except for argument `odd`, which is `value`.
   * Answers the error that it has stored.
   */
  static int errorOf(Method method, long client, String path, int odd, Object value)
      throws ReflectiveOperationException {
    Map<Class<?>, Object> sound = Map.of(long.class, client, String.class, "name", byte[].class,
        NONE, boolean.class, false, int.class, 1, ErrorValue.class, e = new ErrorValue());
    Object[] values = Arrays.stream(method.getParameterTypes()).map(sound::get).toArray();
    if (method.getName().endsWith("stats") || method.getName().equals("createtable"))
      values[2] = null;
    values[1] = path;
    if (odd > 0) values[odd] = value;
    method.invoke(vorl, values);
    return e.error;
  }

  static void refusals() throws ReflectiveOperationException {
    VorlUserInfo unreadable = new VorlUserInfo() {
      @Override
      public boolean IsImpersonatedUser() {
        throw new IllegalStateException();
      }
    };
    int natives = 0;
    for (Method method : VorlClient.class.getMethods()) {
      String name = method.getName();
      if (!name.matches(".*(table|columnfamily|scanrange|Gateway|lookupkv).*")) continue;
      natives++;
      Class<?>[] types = method.getParameterTypes();
      boolean byFid = name.matches(".*(fid|region|tabletstat)");
      String subject = byFid ? "2049.16.2" : "/t";
      equal(name + " of null", 22, errorOf(method, c, null, 0, null));
      equal(name + " without a client", 22, errorOf(method, 0, subject, 0, null));
      if (types[types.length - 1] == VorlUserInfo.class) {
        equal(name + " for nobody", 1, errorOf(method, c, subject, types.length - 1, unreadable));
      }
      for (int i = 2; i < types.length; i++) {
        if (types[i] != byte[].class) continue;
        boolean isOptional = name.equals("addtablereplica") && i == 3;
        if (!isOptional)
          equal(name + " with null at " + i, 22, errorOf(method, c, subject, i, null));
        if (!name.matches("gettablets.*|getscanrangestats")) {
          equal(name + " with damage at " + i, 22, errorOf(method, c, subject, i, DAMAGED));
        }
      }
      if (byFid) {
        equal(
            name + " of no fid", name.startsWith("open") ? 0 : 22, errorOf(method, c, "", 0, null));
      } else if (!name.matches("createtable|getGatewayIps")) {
        equal(name + " of what is missing", 2, errorOf(method, c, "/missing", 0, null));
        equal(name + " in another cluster", 136, errorOf(method, c, "/vorl/far/t", 0, null));
        equal(name + ": " + e.trailpath + " leads there", true, e.trailpath.endsWith("far/t"));
      }
    }
    equal("natives", 27, natives);
  }
}
