import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Table.columns;
import static com.vorl.testing.Table.getOf;
import static com.vorl.testing.Table.incrementOf;
import static com.vorl.testing.Table.keyPrefix;
import static com.vorl.testing.Table.results;

import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.IndexSyncStateTracker;
import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlRowConstraint;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.HashSet;
import java.util.HexFormat;
import java.util.List;
import java.util.concurrent.CompletableFuture;
import java.util.function.Consumer;
import java.util.function.IntSupplier;
import java.util.function.Supplier;
import java.util.stream.IntStream;

/** Gets and scans, and the users for whom they are made. */
public class JniTableReadsTest {
  static final int ROWS = 40000;
  static Standin cluster;
  static Client client;
  static Table table;

  public static void main(String[] arguments) throws Exception {
    try (Standin standin = new Standin("--servers", "1", "--secure", "--json-table", "/j");
        Client opened = new Client(); Table t = Table.create(opened, "/t", 20, key(30000))) {
      cluster = standin;
      client = opened;
      table = t;
      VorlPut[] puts = new VorlPut[ROWS];
      Arrays.setAll(puts, i -> new Puts(ASYNC_PUT, key(i)).cell(1, "q", "v" + i).build());
      equal("put", 0, table.write(puts));
      longScan();
      sharedScanner();
      ranges();
      gets();
      constraints();
      schema();
      users();
      rowsThatMissJavaComeAgain();
      scannerKeepsWhatItNeeds();
      trackerKeepsWhatItNeeds();
    }
  }

  static String key(int number) { return "k" + (100000 + number); }

  static void longScan() {
    long scanner = GetScanner(table.client, table.handle, new VorlScan(), null);
    int seen = 0, steps = 0;
    for (VorlResult[] step; seen <= ROWS; steps++) {
      step = results(32768);
      equal("step", 0, ScanNext(table.client, table.handle, scanner, 100000, step, null));
      if (step[0].bufBytes == null) break;
      for (int i = 0; step[i].bufBytes != null; i++, seen++) {
        Row row = Row.of(step[i]);
        equal("row " + seen, key(seen) + " 1:q=v" + seen, row.key() + " " + row.values());
      }
    }
    equal("rows", ROWS, seen);
    equal("a step for each reply", cluster.calls(Standin.TABLES, Table.SCAN), steps);
    equal("close", 0, ScannerClose(table.client, table.handle, scanner));
  }

  static void sharedScanner() {
    long scanner = GetScanner(table.client, table.handle, new VorlScan(), null);
    Supplier<List<String>> reader = () -> {
      List<String> keys = new ArrayList<>();
      for (int before = -1; before < keys.size();) {
        before = keys.size();
        VorlResult[] step = results(50);
        equal("step", 0, ScanNext(table.client, table.handle, scanner, 50, step, null));
        for (VorlResult result : step) {
          if (result.bufBytes != null) keys.add(Row.of(result).key());
        }
      }
      return keys;
    };
    CompletableFuture<List<String>> other = CompletableFuture.supplyAsync(reader);
    List<String> keys = reader.get();
    keys.addAll(other.join());
    equal("rows of two threads, and different ones", List.of(ROWS, ROWS),
        List.of(keys.size(), new HashSet<>(keys).size()));
    equal("close", 0, ScannerClose(table.client, table.handle, scanner));
  }

  static void ranges() {
    VorlScan scan = new VorlScan();
    scan.startRow = bytes(key(29998));
    scan.stopRow = bytes(key(30001));
    equal("a range", List.of(key(29998), key(29999), key(30000)),
        table.scan(scan).stream().map(Row::key).toList());
    scan.filter = keyPrefix("k13");
    equal("filtered", List.of(key(30000)), table.scan(scan).stream().map(Row::key).toList());

    scan = new VorlScan();
    scan.startRow = bytes("z");
    scan.shouldFlush = true;
    Puts wide = new Puts(SYNC_PUT, "z");
    for (int family = 1; family <= 20; family++) wide.cell(family, "q", "v".repeat(family));
    table.buffer(wide.build());
    List<Row.Cell> cells = table.scan(scan).get(0).cells();
    equal("a buffered row of many families",
        IntStream.rangeClosed(1, 20).mapToObj(i -> i + "v".repeat(i)).toList(),
        cells.stream().map(cell -> cell.family() + cell.value()).toList());

    long scanner = GetScanner(table.client, table.handle, new VorlScan(), null);
    VorlResult[] step = Arrays.copyOf(results(3), 4);
    equal("a negative step", 0, ScanNext(table.client, table.handle, scanner, -1, step, null));
    equal("a short step", 0, ScanNext(table.client, table.handle, scanner, 2, step, null));
    equal("its end", Arrays.asList(key(1), null),
        Arrays.asList(Row.of(step[1]).key(), step[2].bufBytes));
    equal("close", 0, ScannerClose(table.client, table.handle, scanner));
  }

  static void gets() {
    for (boolean multiGet : new boolean[] {false, true}) {
      VorlGet[] gets = new VorlGet[1000];
      Arrays.setAll(gets, i -> getOf(key(i * 7919 % ROWS)));
      gets[5].key = bytes("missing");
      gets[6].filter = keyPrefix("z");
      gets[7].filter = new byte[0];
      gets[8].result.keyLength = 99;
      gets[9].key = bytes("buffered " + multiGet);
      table.buffer(
          new Puts(SYNC_PUT, "buffered " + multiGet).cell(1, "q", "v" + 9 * 7919 % ROWS).build());
      gets[998] = null;
      int before = cluster.calls(Standin.TABLES, Table.MULTI_GET);
      equal("gets", 0, table.get(multiGet, gets));
      equal("in calls for many tablets", multiGet,
          cluster.calls(Standin.TABLES, Table.MULTI_GET) > before);
      equal("a get's keyLength", 99, gets[8].result.keyLength);
      gets[8].result.keyLength = 0;
      for (int i = 0; i < 998; i++) {
        equal("get " + i, i == 5 || i == 6 ? "" : "1:q=v" + i * 7919 % ROWS,
            Row.of(gets[i].result).values());
      }
      equal("behind a null", null, gets[999].result.bufBytes);
      equal("a second FreeArena", -22, FreeArena(table.client, table.handle, gets[0].arenaAddr));
    }
    VorlGet encoded = getOf(key(0));
    encoded.isEncodedResult = true;
    equal("a document from a binary table", 22, table.get(false, encoded));
    equal("leaves nothing to free", 0L, encoded.arenaAddr);
  }

  static Proto lastRequest(int procedure) {
    List<String> requests = cluster.type("requests " + procedure);
    return Proto.parse(HexFormat.of().parseHex(requests.get(requests.size() - 1)));
  }

  static VorlRowConstraint changed(
      VorlRowConstraint constraint, Consumer<VorlRowConstraint> change) {
    change.accept(constraint);
    return constraint;
  }

  static Proto family(int id, String... names) {
    Proto family = new Proto().add(1, id);
    for (String name : names) family.add(2, name);
    return family;
  }

  static Proto paths(String... names) {
    return new Proto().add(3, 1).add(4, family(1, names)).add(6, false).add(7, false).add(9, false);
  }

  static void constraints() {
    try (Table json = new Table(client, "/j")) {
      record Case(String what, Table table, VorlRowConstraint constraint, Proto sent) {}
      for (Case c :
          List.of(new Case("all", table, new VorlRowConstraint(), new Proto().add(3, 1)),
              new Case("the least time", table,
                  changed(new VorlRowConstraint(), r -> r.minStamp = Long.MIN_VALUE),
                  new Proto().add(1, Long.MIN_VALUE).add(3, 1)),
              new Case("times and versions", table,
                  changed(new VorlRowConstraint(),
                      r -> {
                        r.minStamp = 0;
                        r.maxStamp = 9;
                        r.maxVersions = 4;
                        r.getDeletes = r.idOnlyProjection = true;
                      }),
                  new Proto().add(1, 0).add(2, 9).add(3, 4).add(5, true)),
              new Case("columns as they come", table,
                  changed(columns(1, "b", "a.b", "a"),
                      r -> {
                        r.numFamilies = 3;
                        r.families = new int[] {3, 1, 2, 9};
                        r.columnsPerFamily = new int[] {1, 0, 2, 9};
                      }),
                  new Proto()
                      .add(3, 1)
                      .add(4, family(3, "b"))
                      .add(4, family(1))
                      .add(4, family(2, "a.b", "a"))),
              new Case(
                  "paths inside another", json, columns(1, "a.b", "a", "a.b.c", "a"), paths("a")),
              new Case("paths side by side", json, columns(1, "ab", "c.d", "a", "c.d.e"),
                  paths("a", "ab", "c.d")),
              new Case(
                  "a malformed path", json, columns(1, "b", "a..", "b"), paths("b", "a..", "b")),
              new Case("flags", json, changed(new VorlRowConstraint(), r -> {
                r.readAllCfs = r.readAllComponents = true;
                r.componentsOrdinalProjected = new int[] {4, 2, 7};
                r.numComponentsOrdinalProjected = 2;
              }), new Proto().add(3, 1).add(6, true).add(7, false).add(8, 4).add(8, 2).add(9, true)))) {
        VorlGet get = getOf("k");
        get.rowConstraint = c.constraint;
        c.table.get(false, get);
        equal(c.what, c.sent.bytes(), lastRequest(Table.GET).message(3).message(2).bytes());
      }
    }
  }

  static void schema() {
    long c = table.client, t = table.handle;
    ErrorValue error = new ErrorValue();
    equal("a family's name", "f2", GetColumnFamilyName(c, t, 2, error));
    equal("a family's id", 3, GetColumnFamilyId(c, t, "f3", error));
    equal("their error", 0, error.error);
    equal("an unknown id", null, GetColumnFamilyName(c, t, 77, error));
    equal("its error", 2, error.error);
    error.error = 0;
    equal("an unknown name", List.of(0, 2),
        List.of(GetColumnFamilyId(c, t, "x", error), error.error));
    Proto schema = Proto.parse(GetSchema(c, t, 0));
    equal("families", 20, schema.messages(4).size());
    equal("a schema that the caller has", null, GetSchema(c, t, schema.number(3)));
  }

  static void users() {
    long c = table.client, t = table.handle;
    long process = lastRequest(Table.GET).message(4).number(1);
    VorlUserInfo daemon = client.impersonate("daemon"), bin = client.impersonate("bin");
    VorlScan scan = new VorlScan();
    scan.startRow = bytes("z");
    for (VorlUserInfo user : List.of(daemon, bin)) {
      VorlPut[] put = {new Puts(SYNC_PUT, "u").cell(1, "q", "v").build()};
      record Case(int procedure, int credentials, IntSupplier call) {}
      for (Case k : List.of(new Case(Table.PUT, 5,
                                ()
                                    -> PutOrDeleteRPC(c, t, put, false, false, false, user)
                                    + table.buffer() + table.flush()),
               new Case(Table.GET, 4,
                   () -> GetRPC(c, t, new VorlGet[] {getOf("u")}, false, false, user)),
               new Case(Table.INCREMENT, 6,
                   () -> IncrementRPC(c, t, incrementOf("u", columns(1, "n"), 1), false, user)),
               new Case(Table.UPDATE, 4,
                   ()
                       -> UpdateAndGetRPC(
                           c, t, bytes("u"), true, true, columns(1), null, put, false, user)),
               new Case(Table.SCAN, 8, () -> {
                 long scanner = GetScanner(c, t, scan, user);
                 return ScanNext(c, t, scanner, 1, results(1), null) + ScannerClose(c, t, scanner);
               }))) {
        table.buffer(); // binds the process's user
        equal("procedure " + k.procedure, 0, k.call.getAsInt());
        equal("the user of procedure " + k.procedure, (long) user.uid,
            lastRequest(k.procedure).message(k.credentials).number(1));
      }
      GetRPC(c, t, new VorlGet[] {getOf("u")}, false, false, user);
      table.result("u");
      equal("nobody, after him", process, lastRequest(Table.GET).message(4).number(1));
    }
  }

  static void rowsThatMissJavaComeAgain() throws InterruptedException {
    long c = table.client, t = table.handle;
    int before = cluster.calls(Standin.TABLES, Table.SCAN);
    cluster.fault(Standin.TABLES, Table.SCAN, "held");
    long scanner = GetScanner(c, t, new VorlScan(), null);
    VorlResult[] step = results(3);
    CompletableFuture<Integer> first =
        CompletableFuture.supplyAsync(() -> ScanNext(c, t, scanner, 3, step, null));
    while (cluster.calls(Standin.TABLES, Table.SCAN) == before) Thread.sleep(1);
    step[1] = null;
    while (!first.isDone()) cluster.type("release");
    equal("a step that has lost a result", 22, first.join());
    VorlResult[] again = results(3);
    equal("the next one", 0, ScanNext(c, t, scanner, 3, again, null));
    equal("its first row", Row.of(step[0]).key(), Row.of(again[0]).key());
    equal("the row that was lost", true, again[1].bufBytes != null);
    equal("close", 0, ScannerClose(c, t, scanner));
  }

  static void trackerKeepsWhatItNeeds() throws InterruptedException {
    cluster.type("lag /t");
    equal("put", 0, table.write(new Puts(SYNC_PUT, "late").cell(1, "q", "v").build()));
    IndexSyncStateTracker tracker = new IndexSyncStateTracker();
    try (Client own = new Client(); Table closed = new Table(own, "/t")) {
      equal("a tracker", 0,
          CreateJNISyncStateTracker(closed.client, closed.handle, tracker, Table.keys(""),
              Table.keys(""), Long.MAX_VALUE));
    }
    cluster.type("catchup /t");
    for (; !tracker.haveIndexesSynced; Thread.sleep(1)) {
      equal("check", 0, CheckIndexSyncState(tracker, tracker.jniPtr));
    }
    equal("the last of the client", 0, ReleaseJNISyncStateTracker(tracker.jniPtr));
  }

  static void scannerKeepsWhatItNeeds() {
    Client own = new Client();
    Table closed = new Table(own, "/t");
    long scanner = GetScanner(closed.client, closed.handle, new VorlScan(), null);
    closed.close();
    own.close();
    for (int i = 0; i < 10; i++) {
      VorlResult[] step = results(5000);
      equal("a step", 0, ScanNext(closed.client, closed.handle, scanner, 5000, step, null));
      equal("it has rows", true, step[0].bufBytes != null);
    }
    equal("the last of the client", 0, ScannerClose(closed.client, closed.handle, scanner));
  }
}
