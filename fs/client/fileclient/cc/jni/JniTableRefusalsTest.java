import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.BUFFERED_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Table.columns;
import static com.vorl.testing.Table.document;
import static com.vorl.testing.Table.getOf;
import static com.vorl.testing.Table.incrementOf;
import static com.vorl.testing.Table.keyPrefix;
import static com.vorl.testing.Table.keys;
import static com.vorl.testing.Table.results;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.IndexSyncStateTracker;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlKeyValue;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlRowConstraint;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlTableTools;
import com.vorl.fs.jni.VorlUpdateAndGet;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Check;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.lang.reflect.Array;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.nio.ByteBuffer;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.Collections;
import java.util.List;
import java.util.function.Consumer;

/** What each native answers when it can't do its work. */
public class JniTableRefusalsTest {
  static Standin cluster;
  static Client client;
  static Table cells, documents;
  static long scanner;
  static int witnesses;

  /** Calls a native with sound arguments, apart from these three. */
  interface Call {
    long with(long clntPtr, long filePtr, VorlUserInfo user);
  }

  /** What a native answers in each case. Null if it doesn't check that. */
  record Native(String name, boolean ofDocuments, long noTable, Integer sticky, boolean takesUser,
      Integer otherKind, Call call) {}

  static final List<Native> NATIVES = List.of(
      new Native("PutOrDeleteRPC", false, 22, 5, true, 22,
          (c, t, u) -> PutOrDeleteRPC(c, t, new VorlPut[] {put(SYNC_PUT)}, true, true, false, u)),
      new Native("GetRPC", false, -22, 5, true, null,
          (c, t, u) -> GetRPC(c, t, new VorlGet[] {getOf("k")}, false, false, u)),
      new Native(
          "GetScanner", false, 0, 0, true, null, (c, t, u) -> GetScanner(c, t, new VorlScan(), u)),
      new Native("ScanNext", false, -22, -5, true, null,
          (c, t, u) -> ScanNext(c, t, scanner, 1, results(1), u)),
      new Native(
          "ScannerClose", false, -22, -5, false, null, (c, t, u) -> ScannerClose(c, t, scanner)),
      new Native("FreeArena", false, -22, null, false, null, (c, t, u) -> FreeArena(c, t, 0)),
      new Native("IncrementRPC", false, -22, -5, true, -95,
          (c, t, u) -> IncrementRPC(c, t, incrementOf("k", columns(1, "n"), 1), false, u)),
      new Native("AppendRPC", false, -22, -5, true, 95,
          (c, t, u) -> AppendRPC(c, t, put(SYNC_PUT), false, false, u)),
      new Native("CheckAndPutOrDeleteRPC", false, -22, -5, true, -95,
          (c, t, u)
              -> CheckAndPutOrDeleteRPC(
                  c, t, bytes("k"), true, 1, bytes("q"), null, put(SYNC_PUT), false, u)),
      new Native("UpdateAndGetRPC", false, -22, -5, true, null,
          (c, t, u)
              -> UpdateAndGetRPC(c, t, bytes("k"), true, true, columns(1), null,
                  new VorlPut[] {put(SYNC_PUT)}, false, u)),
      new Native("CheckAndReplaceOrDeleteRPC", true, -22, -5, false, -95,
          (c, t, u) -> new Update().replace(c, t)),
      new Native(
          "CheckAndMutateRPC", true, -22, -5, false, -95, (c, t, u) -> new Update().mutate(c, t)),
      new Native(
          "UpdateRecordRPC", true, -22, -5, false, -95, (c, t, u) -> new Update().update(c, t)));

  static class Update {
    ByteBuffer key = ByteBuffer.wrap(bytes("k"));
    ByteBuffer[] records = {ByteBuffer.wrap(document('a', 1))};
    int[] families = {1};
    ByteBuffer condition = ByteBuffer.wrap(keyPrefix("k"));
    VorlUpdateAndGet outcome = new VorlUpdateAndGet();

    int replace(long c, long t) {
      return CheckAndReplaceOrDeleteRPC(
          c, t, key, records, families, null, condition, true, false, outcome);
    }
    int mutate(long c, long t) {
      return CheckAndMutateRPC(c, t, key, records, families, null, condition, true, outcome);
    }
    int update(long c, long t) {
      return UpdateRecordRPC(c, t, key, records, families, null, true, outcome);
    }
  }

  public static void main(String[] arguments) throws Exception {
    ClientInitParams options = new ClientInitParams();
    options.dbPutThresholdSec = 3600;
    try (Standin standin = new Standin("--servers", "1", "--table", "/t:f,g", "--json-table", "/j");
        Client opened = new Client(options); Table t = new Table(opened, "/t");
        Table j = new Table(opened, "/j")) {
      cluster = standin;
      client = opened;
      cells = t;
      documents = j;
      scanner = GetScanner(t.client, t.handle, new VorlScan(), null);
      withoutRequests(JniTableRefusalsTest::badTablesAndUsers);
      stickyErrors();
      withoutRequests(JniTableRefusalsTest::badRows);
      withoutRequests(JniTableRefusalsTest::badDocuments);
      withoutRequests(JniTableRefusalsTest::badReads);
      withoutRequests(JniTableRefusalsTest::badUpdates);
      withoutRequests(JniTableRefusalsTest::badHandles);
      Check.bearsNothing(VorlTableTools.class);
      for (Table table : List.of(t, j)) bearsNothingButHandles(table);
      staleTable();
    }
  }

  static VorlPut put(int type) {
    return new Puts(type, "k").cell(1, "q", "v").cell(1, "r", "w").build();
  }

  static VorlPut sound(Table table, String key) {
    Puts row = new Puts(SYNC_PUT, key);
    return (
        table == cells ? row.cell(1, "q", "v") : row.piece(1, ByteBuffer.wrap(document('a', 1))))
        .build();
  }

  static int requests() { return cluster.calls(Standin.TABLES, 1, 2, 3, 4, 5, 6, 8, 9, 10); }

  /** Checks that refused calls send no request, and don't harm a row that was buffered before. */
  static void withoutRequests(Runnable refusals) {
    String key = "witness " + witnesses++;
    int before = requests();
    for (Table table : List.of(cells, documents)) equal(key, 0, table.buffer(sound(table, key)));
    refusals.run();
    equal("requests beside " + key, before, requests());
    for (Table table : List.of(cells, documents)) {
      equal("flush of " + key, 0, table.flush());
      equal("families of " + key, table == cells ? 2 : 1, table.result(key).cfIds.length);
      equal("families of the refused row", 0, table.result("k").cfIds.length);
    }
  }

  static void badTablesAndUsers() {
    VorlUserInfo unreadable = new VorlUserInfo() {
      @Override
      public boolean IsImpersonatedUser() {
        throw new IllegalStateException();
      }
    };
    long c = client.handle;
    long file = client.vorl.create(
        c, "/file", 0, 0644, true, false, false, (short) 3, 0, false, new ErrorValue(), null);
    equal("a file is open", true, file != 0);
    for (Native n : NATIVES) {
      long own = (n.ofDocuments ? documents : cells).handle;
      long other = (n.ofDocuments ? cells : documents).handle;
      equal(n.name + " without a client", n.noTable, n.call.with(0, own, null));
      equal(n.name + " without a table", n.noTable, n.call.with(c, 0, null));
      equal(n.name + " of a file", n.noTable, n.call.with(c, file, null));
      if (n.takesUser) equal(n.name + " for nobody", -1L, n.call.with(c, own, unreadable));
      if (n.otherKind != null) {
        equal(n.name + " of the other kind", (long) n.otherKind, n.call.with(c, other, null));
      }
    }
    for (long table : new long[] {0, file}) {
      ErrorValue ofName = new ErrorValue(), ofId = new ErrorValue();
      equal("GetSchema", null, GetSchema(c, table, 0));
      equal("GetColumnFamilyName", null, GetColumnFamilyName(c, table, 1, ofName));
      equal("GetColumnFamilyId", 0, GetColumnFamilyId(c, table, "f", ofId));
      equal("their errors", List.of(22, 22), List.of(ofName.error, ofId.error));
    }
    equal("FlushPuts", -22, FlushPuts(c, 0));
    equal("closeFile", 0, VorlClient.closeFile(c, file));
  }

  static void makeSticky(Table table) {
    cluster.type("refuse " + (table == cells ? "/t" : "/j") + " 13");
    equal("a doomed row", 0, table.buffer(sound(table, "doomed")));
    table.result("doomed");
  }

  static void stickyErrors() {
    for (Native n : NATIVES) {
      if (n.sticky == null) continue;
      Table table = n.ofDocuments ? documents : cells;
      makeSticky(table);
      int before = requests();
      equal(n.name + " after a lost put", (long) n.sticky,
          n.call.with(table.client, table.handle, null));
      equal("flush after " + n.name, 0, table.flush());
      equal("requests of " + n.name, before, requests());
    }
    makeSticky(cells);
    equal("FlushPuts after a lost put", 13, cells.flush());
    equal("the scanner is still open", 0,
        ScanNext(cells.client, cells.handle, scanner, 0, results(0), null));
  }

  record Damage<T>(String what, int code, Consumer<T> apply) {}

  static void badRows() {
    List<Damage<VorlPut>> ofAll = List.of(new Damage<>("type 29", 22, p -> p.type = 29),
        new Damage<>("type -1", 22, p -> p.type = -1),
        new Damage<>("negative numFamilies", 22, p -> p.numFamilies = -1),
        new Damage<>("numFamilies beyond both", 22, p -> p.numFamilies = Integer.MAX_VALUE),
        new Damage<>("no families", 22, p -> p.families = null),
        new Damage<>("short cellsPerFamily", 22, p -> p.cellsPerFamily = new int[0]),
        new Damage<>("negative cells", 22, p -> p.cellsPerFamily[0] = -1),
        new Damage<>("cells beyond keyvals", 22, p -> p.cellsPerFamily[0] = 3),
        new Damage<>("a sum that wraps", 22,
            p -> {
              p.numFamilies = 3;
              p.families = new int[] {1, 2, 1};
              p.cellsPerFamily = new int[] {Integer.MAX_VALUE, Integer.MAX_VALUE, 3};
            }),
        new Damage<>("no keyvals", 22, p -> p.keyvals = null),
        new Damage<>("a null cell", 22, p -> p.keyvals[1] = null),
        new Damage<>("a cell without arrays", 22, p -> p.keyvals[1] = new VorlKeyValue()),
        new Damage<>("a name of 64 KiB", 22, p -> {
          p.keyvals[1].serializedKeyValue = p.keyvals[1].qualifier =
              new byte[p.keyvals[1].columnLen = 1 << 16];
        }), new Damage<>("4 GiB + 1, stated", 7, p -> p.rowTotalBytes = (1L << 32) + 1));
    List<Damage<VorlPut>> ofSlices =
        List.of(new Damage<>("a name before its array", 22, p -> p.keyvals[1].columnOff = -1),
            new Damage<>("a negative name", 22, p -> p.keyvals[1].columnLen = -1),
            new Damage<>("a name that wraps", 22, p -> p.keyvals[1].columnLen = Integer.MAX_VALUE));
    List<Damage<VorlPut>> ofValues = List.of(new Damage<>("a bad value", 22, p -> {
      p.keyvals[1].value = null;
      p.keyvals[1].valueLen += 2;
    }), new Damage<>("2 GiB, measured", 7, p -> {
      VorlKeyValue cell = p.keyvals[0];
      cell.value = cell.serializedKeyValue = new byte[cell.valueLen = 16 << 20];
      cell.valueOff = 0;
      p.keyvals = Collections.nCopies(p.cellsPerFamily[0] = 128, cell).toArray(p.keyvals);
    }));

    for (int type : new int[] {0, 1, 2, 20, 24, 25, 28}) {
      List<Damage<VorlPut>> damages = new ArrayList<>(ofAll);
      if (put(type).keyvals[0].serializedKeyValue != null) damages.addAll(ofSlices);
      if (type <= BUFFERED_PUT) damages.addAll(ofValues);
      for (Damage<VorlPut> damage : damages) {
        VorlPut bad = put(type);
        damage.apply.accept(bad);
        refuseRow(damage.what + ", type " + type, damage.code, bad);
      }
    }
    VorlPut headless = put(ASYNC_PUT);
    headless.keyvals[0].firstCell = false;
    refuseRow("a version without a column", 22, headless);
    equal("a null row", 22, cells.write(put(SYNC_PUT), null));
    equal("no rows", 22, cells.write((VorlPut[]) null));
    equal("an empty list", 0, cells.write());
    equal("an append of another type", -22,
        AppendRPC(cells.client, cells.handle, put(ASYNC_PUT), true, true, null));
  }

  static void refuseRow(String what, int code, VorlPut bad) {
    long c = cells.client, t = cells.handle;
    int signed = code == 22 ? -22 : code;
    equal("put of " + what, code, cells.write(put(SYNC_PUT), bad));
    equal("update of " + what, code,
        UpdateAndGetRPC(c, t, bad.key, true, true, columns(1), null,
            new VorlPut[] {put(SYNC_PUT), bad}, true, null));
    equal("check-and-put of " + what, signed,
        CheckAndPutOrDeleteRPC(c, t, bad.key, true, 1, bytes("q"), null, bad, true, null));
    if (bad.type == SYNC_PUT)
      equal("append of " + what, signed, AppendRPC(c, t, bad, true, true, null));
  }

  static void badDocuments() {
    for (Damage<VorlPut> damage :
        List.<Damage<VorlPut>>of(new Damage<>("no buffers", 22, p -> p.encBuffers = null),
            new Damage<>("too few buffers", 22, p -> p.encBuffers = new ByteBuffer[0]),
            new Damage<>("too few positions", 22, p -> p.encPositions = new int[0]),
            new Damage<>("no limits", 22, p -> p.encLimits = null),
            new Damage<>("a negative position", 22, p -> p.encPositions[0] = -1),
            new Damage<>("a position behind the limit", 22, p -> p.encPositions[0] = 13),
            new Damage<>("a limit beyond a slice", 22,
                p -> p.encBuffers[0] = ByteBuffer.allocate(99).slice(1, 11)),
            new Damage<>("a limit beyond a direct buffer", 22,
                p -> p.encBuffers[0] = ByteBuffer.allocateDirect(11)),
            new Damage<>(
                "a hidden array", 22, p -> p.encBuffers[0] = p.encBuffers[0].asReadOnlyBuffer()))) {
      VorlPut bad = sound(documents, "k");
      damage.apply.accept(bad);
      equal(damage.what, damage.code, documents.write(sound(documents, "k"), bad));
    }
  }

  static void badReads() {
    long c = cells.client, t = cells.handle;
    for (Damage<VorlRowConstraint> damage : List.<Damage<VorlRowConstraint>>of(
             new Damage<>("columns without families", -22, r -> r.numFamilies = 0),
             new Damage<>("negative families", -22, r -> r.numFamilies = -1),
             new Damage<>("too many families", -22, r -> r.numFamilies = 2),
             new Damage<>("no counts", -22, r -> r.columnsPerFamily = null),
             new Damage<>("a negative count", -22, r -> r.columnsPerFamily[0] = -1),
             new Damage<>("a count beyond the names", -22, r -> r.columnsPerFamily[0] = 2),
             new Damage<>("a wrong numColumns", -22, r -> r.numColumns = 2),
             new Damage<>("no names", -22, r -> r.columns = null),
             new Damage<>("a null name", -22, r -> r.columns[0] = null))) {
      VorlRowConstraint bad = columns(1, "q");
      damage.apply.accept(bad);
      refuseConstraint(damage.what, bad);
    }
    refuseConstraint("no constraint", null);

    VorlGet get = getOf("k");
    get.rowConstraint.numComponentsOrdinalProjected = 1;
    equal("components that aren't there", -22, documents.get(false, get));
    VorlScan scan = new VorlScan();
    scan.filter = get.filter = new byte[] {10, 5, 1};
    equal("a get's damaged filter", -22, cells.get(true, getOf("k"), get));
    equal("a scan's damaged filter", 0L, GetScanner(c, t, scan, null));
    get.filter = null;
    get.result = null;
    equal("no result", -22, cells.get(false, get));
    equal("no gets", -22, cells.get(false));
    equal("too few results", -22, ScanNext(c, t, scanner, 3, results(2), null));
    equal("a null result", -22, ScanNext(c, t, scanner, 3, Arrays.copyOf(results(2), 3), null));
    for (long[] deltas : new long[][] {null, {}, {1}, {1, 2, 3}}) {
      equal("deltas " + Arrays.toString(deltas), -22,
          IncrementRPC(c, t, incrementOf("k", columns(1, "a", "b"), deltas), true, null));
    }
    equal(
        "nothing to increment", -22, IncrementRPC(c, t, incrementOf("k", columns(1)), true, null));
  }

  static void refuseConstraint(String what, VorlRowConstraint bad) {
    long c = cells.client, t = cells.handle;
    VorlGet get = getOf("k");
    VorlScan scan = new VorlScan();
    get.rowConstraint = scan.rowConstraint = bad;
    equal("get with " + what, -22, cells.get(false, getOf("k"), get));
    equal("scan with " + what, 0L, GetScanner(c, t, scan, null));
    equal("increment with " + what, -22, IncrementRPC(c, t, incrementOf("k", bad, 1), true, null));
    equal("update with " + what, -22,
        UpdateAndGetRPC(
            c, t, bytes("k"), true, true, bad, null, new VorlPut[] {put(SYNC_PUT)}, true, null));
  }

  static void badUpdates() {
    long c = client.handle, j = documents.handle, t = cells.handle;
    ByteBuffer usedUp = ByteBuffer.wrap(document('a', 1)).position(12);
    for (Damage<Update> damage :
        List.<Damage<Update>>of(new Damage<>("no key", -22, u -> u.key = null),
            new Damage<>("a key that is used up", -22, u -> u.key = usedUp),
            new Damage<>("an empty direct key", -22, u -> u.key = ByteBuffer.allocateDirect(0)),
            new Damage<>("a hidden key", -22, u -> u.key = u.key.asReadOnlyBuffer()),
            new Damage<>("no records", -22, u -> u.records = null),
            new Damage<>("no families", -22, u -> u.families = null),
            new Damage<>("more families", -22, u -> u.families = new int[] {1, 2}),
            new Damage<>("a record that is used up", -22, u -> u.records[0] = usedUp),
            new Damage<>(
                "an empty direct record", -22, u -> u.records[0] = ByteBuffer.allocateDirect(0)),
            new Damage<>("no outcome", -22, u -> u.outcome = null))) {
      Update bad = new Update();
      damage.apply.accept(bad);
      equal(damage.what, List.of(-22, -22, -22),
          List.of(bad.replace(c, j), bad.mutate(c, j), bad.update(c, j)));
    }
    Update bad = new Update();
    bad.condition = usedUp;
    equal("a condition that is used up", -22, bad.mutate(c, j));
    for (ByteBuffer empty : List.of(ByteBuffer.allocate(0), ByteBuffer.allocateDirect(0))) {
      bad.condition = empty;
      equal("an empty condition", List.of(-22, -22), List.of(bad.replace(c, j), bad.mutate(c, j)));
    }

    VorlPut[] one = {put(SYNC_PUT)};
    byte[] key = bytes("k");
    equal(
        "no key", -22, UpdateAndGetRPC(c, t, null, true, true, columns(1), null, one, true, null));
    equal("a filter for what is missing", -22,
        UpdateAndGetRPC(c, t, key, true, true, columns(1), keyPrefix("k"), one, true, null));
    equal("no mutations", -22,
        UpdateAndGetRPC(c, t, key, true, true, columns(1), null, new VorlPut[0], true, null));
    equal("a null mutation", 22,
        UpdateAndGetRPC(c, t, key, true, true, columns(1), null, new VorlPut[1], true, null));
    equal("check-and-put without a key", -22,
        CheckAndPutOrDeleteRPC(c, t, null, true, 1, key, null, one[0], true, null));
  }

  static void badHandles() {
    long c = cells.client, t = cells.handle;
    IndexSyncStateTracker tracker = new IndexSyncStateTracker();
    equal("a tracker", 0, CreateJNISyncStateTracker(c, t, tracker, keys(), keys(), 0));
    equal("a tracker as a scanner", -22, ScanNext(c, t, tracker.jniPtr, 1, results(1), null));
    equal("its release", 0, ReleaseJNISyncStateTracker(tracker.jniPtr));
    equal("the scanner's close", 0, ScannerClose(c, t, scanner));
    for (long handle : new long[] {0, -1, 13, t, scanner, tracker.jniPtr}) {
      equal("ScanNext of " + handle, -22, ScanNext(c, t, handle, 1, results(1), null));
      equal("ScannerClose of " + handle, -22, ScannerClose(c, t, handle));
      equal("FreeArena of " + handle, handle == 0 ? 0 : -22, FreeArena(c, t, handle));
      equal("check of " + handle, 22, CheckIndexSyncState(tracker, handle));
      equal("release of " + handle, 0, ReleaseJNISyncStateTracker(handle));
    }
    tracker.jniPtr = 77;
    equal("a tracker without a table", 1,
        CreateJNISyncStateTracker(c, 0, tracker, keys(), keys(), 0));
    equal("more ends than starts", 1,
        CreateJNISyncStateTracker(c, t, tracker, keys("a"), keys("b", "c"), 0));
    equal("a null key", 22, CreateJNISyncStateTracker(c, t, tracker, keys("a"), new byte[1][], 0));
    equal("no keys", 22, CreateJNISyncStateTracker(c, t, tracker, null, keys(), 0));
    equal("the tracker object", 77L, tracker.jniPtr);
  }

  static void bearsNothingButHandles(Table table) throws ReflectiveOperationException {
    for (Method method : VorlTableTools.class.getMethods()) {
      Class<?>[] types = method.getParameterTypes();
      if (!Modifier.isStatic(method.getModifiers()) || types.length < 2 || types[0] != long.class)
        continue;
      Object[] values =
          Arrays.stream(types).map(type -> Array.get(Array.newInstance(type, 1), 0)).toArray();
      values[0] = table.client;
      values[1] = table.handle;
      method.invoke(null, values);
    }
  }

  /** After ESTALE, all natives but check-and-put and those for documents forget the table. */
  static void staleTable() {
    for (Native n : NATIVES) {
      if (n.ofDocuments || List.of("GetScanner", "ScannerClose", "FreeArena").contains(n.name))
        continue;
      Table table = new Table(client, "/t");
      long c = table.client, t = table.handle;
      scanner = GetScanner(c, t, new VorlScan(), null);
      for (int procedure : new int[] {1, 2, 3, 4, 5, 6, 8, 21}) {
        cluster.fault(Standin.TABLES, procedure, "status=116 times=99");
      }
      equal(n.name + " of a table that is gone", 116L, n.call.with(c, t, null));
      cluster.type("heal");
      equal("the handle after " + n.name, n.name.startsWith("CheckAndPut") ? 0 : -22,
          ScannerClose(c, t, scanner));
      table.close();
    }
  }
}
