import static com.vorl.fs.jni.VorlTableTools.BulkLoaderAppend;
import static com.vorl.fs.jni.VorlTableTools.BulkLoaderAppendEncoded;
import static com.vorl.fs.jni.VorlTableTools.BulkLoaderClose;
import static com.vorl.fs.jni.VorlTableTools.GetBulkLoader;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.VorlEncodedPut;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.nio.ByteBuffer;
import java.util.Arrays;
import java.util.Collections;
import java.util.HexFormat;
import java.util.List;
import java.util.function.Consumer;
import java.util.function.ToIntFunction;
import java.util.stream.IntStream;

/** The natives of a bulk load. */
public class BulkLoadTest {
  static final int EINVAL = 22, BULK_LOAD = 9, SCHEMA = 22, SEGMENTS = 106, BUCKET = 108,
                   CREATE_DANGLING = 44, RESOLVE_USER = 194;
  // The cell q=v with the timestamp 5.
  static final byte[] CELL = HexFormat.of().parseHex("84010071900500000000000000"
      + "0176");

  static Standin cluster;
  static Client client;

  record Load(Table table, long handle) {
    Load(Table table) {
      this(table, GetBulkLoader(table.client, table.handle, null, null));
    }

    int append(VorlPut... puts) {
      return BulkLoaderAppend(table.client, table.handle, handle, puts, null);
    }
    int encoded(Object... puts) {
      return BulkLoaderAppendEncoded(table.client, table.handle, handle, puts);
    }
    int close() {
      return BulkLoaderClose(table.client, table.handle, handle);
    }
  }

  public static void main(String[] args) {
    ClientInitParams options = new ClientInitParams();
    options.resolveUserAtServer = true;
    try (Standin standin = new Standin("--secure", "--json-table", "/documents");
        Client c = new Client(options)) {
      cluster = standin;
      client = c;
      puts(true);
      puts(false);
      documents();
      badRows();
      badHandles();
      aLoaderKeepsWhatItNeeds();
      aLoadIsForWhoBeganIt();
      aLoadBeginsWhileNoUserCanBeLookedUp();
      aRemovedTableEndsItsLoad();
    }
  }

  static void setBulkLoad(String path, boolean on) {
    ErrorValue error = new ErrorValue();
    client.vorl.modifytableattr(client.handle, path, new Proto().add(BULK_LOAD, on).bytes(),
        new byte[0], false, error, null);
    equal("modifytableattr", 0, error.error);
  }

  static VorlPut put(String key) {
    return new Puts(VorlPut.SYNC_PUT, key).cell(1, "q", "v").build();
  }

  static VorlEncodedPut encoded(String key, ByteBuffer... records) {
    VorlEncodedPut put = new VorlEncodedPut();
    put.key = bytes(key);
    put.nFamilies = records.length;
    put.familyIdList = IntStream.rangeClosed(1, records.length).toArray();
    put.recordList = records;
    return put;
  }

  static ByteBuffer direct(byte[] bytes) {
    return ByteBuffer.allocateDirect(bytes.length).put(bytes);
  }

  /** A heap buffer with `bytes` from its position to its limit, and other bytes around them. */
  static ByteBuffer heap(byte[] bytes) {
    return ByteBuffer.allocate(bytes.length + 9)
        .put(5, bytes)
        .position(3)
        .slice()
        .position(2)
        .limit(2 + bytes.length);
  }

  static List<String> keys(Table table, long from, long to) {
    VorlScan scan = new VorlScan();
    scan.rowConstraint.minStamp = from;
    scan.rowConstraint.maxStamp = to;
    return table.scan(scan).stream().map(Row::key).toList();
  }

  static void puts(boolean full) {
    String path = "/puts-" + full;
    try (Table table = Table.create(client, path, 2, "h", "p")) {
      setBulkLoad(path, full);
      int before = cluster.calls(Standin.TABLES, full ? SEGMENTS : BUCKET);
      Load load = new Load(table, GetBulkLoader(table.client, table.handle, bytes("uuid"), null));
      VorlPut[] many = new VorlPut[500];
      Arrays.setAll(many, i -> put("a" + (1000 + i)));
      equal("without timestamps", 0, load.append(many));
      equal("mixed", 0,
          load.append(new Puts(VorlPut.ASYNC_PUT, "i").cell(1, "q", 7, "dated").build(),
              new Puts(VorlPut.SYNC_DELETE_ROW, "j").build(),
              new Puts(VorlPut.BUFFERED_PUT, "k")
                  .cell(2, "b", "x".repeat(70_000))
                  .cell(1, "a", 8, "dated")
                  .build()));
      // Only the first delete of a whole row may be logged. CMakeLists.txt lets the test fail on a
      // second line.
      equal("another delete", 0, load.append(new Puts(VorlPut.SYNC_DELETE_ROW, "l").build()));
      equal("encoded cells", 0, load.encoded(encoded("q", heap(CELL), direct(CELL)), encoded("r")));
      equal("close", 0, load.close());
      equal("imports", 3, cluster.calls(Standin.TABLES, full ? SEGMENTS : BUCKET) - before);
      for (String request : cluster.type("requests " + SEGMENTS)) {
        equal("the uuid", true, request.contains(HexFormat.of().formatHex(bytes("uuid"))));
      }

      setBulkLoad(path, false);
      equal("dated rows", List.of("i", "k", "q"), keys(table, 1, 100));
      equal("the others", 501, keys(table, 100, Long.MAX_VALUE).size());
      equal("two families",
          "1:a=dated 2:b="
              + "x".repeat(70_000),
          table.row("k").values());
      equal("the encoded row", "1:q@5=v 2:q@5=v", table.row("q").versions());
    }
  }

  static List<Proto> requests(int procedure) {
    return cluster.type("requests " + procedure)
        .stream()
        .map(request -> Proto.parse(HexFormat.of().parseHex(request)))
        .toList();
  }

  static void documents() {
    try (Table table = new Table(client, "/documents")) {
      setBulkLoad("/documents", true);
      long began = System.currentTimeMillis();
      Load load = new Load(table);
      equal("a put", EINVAL, load.append(put("a")));
      equal("a put of a document", EINVAL,
          load.append(
              new Puts(VorlPut.SYNC_PUT, "a").piece(1, heap(Table.document('n', 1))).build()));
      equal("both kinds of buffers", 0,
          load.encoded(encoded("a", heap(Table.document('n', 1001))),
              encoded("b", direct(Table.document('n', 1002))),
              encoded("c", heap(Table.document('n', 1003)))));
      equal("close", 0, load.close());
      List<Proto> families = requests(SEGMENTS)
                                 .stream()
                                 .flatMap(request -> request.messages(3).stream())
                                 .map(segment -> segment.message(1))
                                 .filter(entry -> entry.has(17)) // HasRowMetaInfo
                                 .map(entry -> entry.message(7))
                                 .toList();
      Proto times = families.get(0).message(5);
      equal("they have the time of the append", true,
          began <= times.number(1) && times.number(2) <= System.currentTimeMillis());
      setBulkLoad("/documents", false);
      load = new Load(table);
      equal("a null record", 0, load.encoded(encoded("c", (ByteBuffer) null)));
      equal("close", 0, load.close());

      for (int i = 0; i < 2; i++) {
        byte[] number = Arrays.copyOfRange(Table.document('n', 1001 + i), 7, 11);
        String stored = Row.text(table.result(i == 0 ? "a" : "b").bufBytes);
        equal("document " + i, true, stored.contains(Row.text(number)));
      }
      equal("the deleted one", 0, table.result("c").bufSize);
    }
  }

  /** `closed` is what closing the load answers: 0 if the load goes on without the bad row. */
  record BadRow(String what, int code, int closed, ToIntFunction<Load> call) {}

  static ToIntFunction<Load> changedPut(Consumer<VorlPut> change) {
    VorlPut put = put("b");
    change.accept(put);
    return load -> load.append(put);
  }

  static ToIntFunction<Load> changed(Consumer<VorlEncodedPut> change) {
    VorlEncodedPut put = encoded("b", heap(CELL), direct(CELL));
    change.accept(put);
    return load -> load.encoded(put);
  }

  static ByteBuffer[] copies(int count, ByteBuffer buffer) {
    ByteBuffer[] buffers = new ByteBuffer[count];
    Arrays.fill(buffers, buffer);
    return buffers;
  }

  static void badRows() {
    Puts wide = new Puts(VorlPut.SYNC_PUT, "b");
    for (int id = 1; id <= 65; id++) wide.cell(id, "q", "v");
    ByteBuffer large = ByteBuffer.allocateDirect(32 << 20);
    BadRow[] cases = {
        new BadRow("no puts", EINVAL, 0, load -> load.append()),
        new BadRow("null for them", EINVAL, 0, load -> load.append((VorlPut[]) null)),
        new BadRow("a null put", EINVAL, 0, load -> load.append(null, put("c"))),
        new BadRow("65 families", EINVAL, 0, load -> load.append(wide.build())),
        new BadRow("more cells than it has", EINVAL, 0, changedPut(put -> put.cellsPerFamily[0]++)),
        new BadRow(
            "a value beyond its array", EINVAL, 0, changedPut(put -> put.keyvals[0].valueLen = 99)),
        new BadRow("keys out of order", EINVAL, EINVAL, load -> load.append(put("c"), put("b"))),
        new BadRow("an unknown family", EINVAL, EINVAL, changedPut(put -> put.families[0] = 66)),

        new BadRow("no encoded puts", 0, 0, load -> load.encoded()),
        new BadRow("null for those", EINVAL, 0, load -> load.encoded((Object[]) null)),
        new BadRow(
            "a null encoded put", EINVAL, 0, load -> load.encoded(null, encoded("c", heap(CELL)))),
        new BadRow("another class", EINVAL, 0, load -> load.encoded("text")),
        new BadRow("no key", EINVAL, 0, changed(put -> put.key = null)),
        new BadRow("no ids", EINVAL, 0, changed(put -> put.familyIdList = null)),
        new BadRow("no records", EINVAL, 0, changed(put -> put.recordList = null)),
        new BadRow("a negative count", EINVAL, 0, changed(put -> put.nFamilies = -1)),
        new BadRow("too few ids", EINVAL, 0, changed(put -> put.familyIdList = new int[1])),
        new BadRow(
            "too few records", EINVAL, 0, changed(put -> put.recordList = copies(1, heap(CELL)))),
        new BadRow(
            "65 records", EINVAL, 0, load -> load.encoded(encoded("b", copies(65, heap(CELL))))),
        new BadRow("2 GiB", 7, 0, load -> load.encoded(encoded("b", copies(64, large)))),
        new BadRow("a null record", EINVAL, 0, changed(put -> put.recordList[1] = null)),
        new BadRow(
            "an empty record", -EINVAL, 0, changed(put -> put.recordList[1] = heap(new byte[0]))),
        new BadRow("a buffer that hides its array", EINVAL, 0,
            changed(put -> put.recordList[1] = heap(CELL).asReadOnlyBuffer())),
        new BadRow("a family twice", EINVAL, EINVAL, changed(put -> put.familyIdList[1] = 1)),
        new BadRow("a direct buffer with room to spare", EINVAL, EINVAL,
            changed(put -> put.recordList[1] = ByteBuffer.allocateDirect(99).put(CELL).flip())),
    };
    try (Table table = Table.create(client, "/bad", 64)) {
      for (BadRow bad : cases) {
        Load load = new Load(table);
        equal(bad.what, 0, load.append(put("a")));
        equal(bad.what, bad.code, bad.call.applyAsInt(load));
        equal(bad.what + ", the next row", 0, load.append(put("z")));
        equal(bad.what + ", close", bad.closed, load.close());
        equal(bad.what + ", rows", List.of("a", "z"), keys(table, 0, Long.MAX_VALUE));
      }

      Load load = new Load(table);
      equal("a size that lies", 0, changedPut(put -> put.rowTotalBytes = 0).applyAsInt(load));
      equal("64 records", 0, load.encoded(encoded("c", copies(64, heap(CELL)))));
      equal("close", 0, load.close());
      equal("its cells", 64, table.row("c").cells().size());
    }
  }

  static void badHandles() {
    try (Table table = Table.create(client, "/handles", 1)) {
      Load closed = new Load(table);
      equal("close", 0, closed.close());
      for (long handle : new long[] {0, -1, 13, closed.handle, table.handle}) {
        Load load = new Load(table, handle);
        equal("append to " + handle, EINVAL, load.append(put("a")));
        equal("encoded to " + handle, EINVAL, load.encoded(encoded("a", heap(CELL))));
        equal("close of " + handle, EINVAL, load.close());
      }

      Load load = new Load(table);
      VorlPut[] puts = {put("a")};
      equal("no table", 0L, GetBulkLoader(table.client, 0, null, null));
      equal("no table", EINVAL, BulkLoaderAppend(table.client, 0, load.handle, puts, null));
      equal(
          "no table", EINVAL, BulkLoaderAppendEncoded(table.client, 0, load.handle, new Object[0]));
      equal("no table", -EINVAL, BulkLoaderClose(table.client, 0, load.handle));

      VorlUserInfo refused = new VorlUserInfo() {
        @Override
        public boolean IsImpersonatedUser() {
          throw new IllegalStateException();
        }
      };
      equal("an unknown user", -1L, GetBulkLoader(table.client, table.handle, null, refused));
      equal("an unknown user", -1,
          BulkLoaderAppend(table.client, table.handle, load.handle, puts, refused));

      equal("a row", 0, load.append(puts));
      cluster.fault(Standin.TABLES, BUCKET, "status=28");
      equal("a failed import", 28, load.close());
      cluster.fault(Standin.TABLES, SCHEMA, "status=13");
      equal("a failed start", 0L, new Load(table).handle);
      cluster.type("release");
    }
  }

  /** From now on, the location service answers this once, whichever user is looked up. */
  static void resolveTo(int uid, String grant) {
    Proto user = new Proto().add(1, uid).add(2, uid).add(10, grant);
    byte[] found = new Proto().add(1, 0).add(2, user).bytes();
    cluster.fault(Standin.LOCATION, RESOLVE_USER, "adding " + HexFormat.of().formatHex(found));
  }

  /** Grants expire. So a load shows the one that its user has by now. */
  static void aLoadIsForWhoBeganIt() {
    resolveTo(5005, "old");
    VorlUserInfo first = client.impersonate("ann");
    resolveTo(5006, "other");
    VorlUserInfo second = client.impersonate("bob");
    try (Table table = Table.create(client, "/users", 1, "owned")) {
      for (boolean encoded : new boolean[] {true, false}) {
        resolveTo(5005, "new");
        Load load = new Load(table, GetBulkLoader(table.client, table.handle, null, first));
        VorlPut[] puts = {put("own")};
        equal("a row", 0, BulkLoaderAppend(table.client, table.handle, load.handle, puts, second));
        int before = cluster.calls(Standin.TABLES, BUCKET);
        puts[0] = put("owner");
        equal("another", 0,
            encoded ? load.encoded(encoded("owner", heap(CELL)))
                    : BulkLoaderAppend(table.client, table.handle, load.handle, puts, first));
        while (cluster.calls(Standin.TABLES, BUCKET) == before) Thread.onSpinWait();
        equal("close", 0, load.close());
      }
      equal("who has imported", Collections.nCopies(4, "5005 new"),
          requests(BUCKET)
              .stream()
              .filter(request -> request.text(4).startsWith("own"))
              .map(request -> request.message(2))
              .map(user -> user.number(1) + " " + user.text(10))
              .toList());
    }
  }

  static void aLoadBeginsWhileNoUserCanBeLookedUp() {
    resolveTo(5005, "old");
    VorlUserInfo user = client.impersonate("ann");
    try (Table table = Table.create(client, "/early", 1, "owned")) {
      cluster.fault(Standin.LOCATION, RESOLVE_USER, "held");
      Load load = new Load(table, GetBulkLoader(table.client, table.handle, null, user));
      cluster.type("heal");
      equal("close", 0, load.close());
    }
  }

  static void aRemovedTableEndsItsLoad() {
    try (Table table = Table.create(client, "/removed", 1, "b");
        Table other = Table.create(client, "/other", 1); Client remover = new Client()) {
      Load load = new Load(table);
      equal("a row", 0, load.append(put("a")));
      equal("remove", 0, remover.vorl.remove(remover.handle, "/removed", false, false, null, null));
      cluster.fault(Standin.FILES, CREATE_DANGLING, "held"); // no worker is to notice it first
      equal("one for the next tablet", 116, load.append(put("b")));
      cluster.type("release");
      equal("the table is known to be gone", EINVAL, load.append(put("c")));
      equal("close", -EINVAL, load.close());
      equal("so is the loader", EINVAL, new Load(other, load.handle).close());
    }
  }

  static void aLoaderKeepsWhatItNeeds() {
    try (Table table = Table.create(client, "/kept", 1)) {
      Load load;
      try (Client other = new Client(); Table same = new Table(other, "/kept")) {
        load = new Load(same);
        equal("before", 0, load.append(put("a")));
      }
      equal("after", 0, load.encoded(encoded("b", heap(CELL))));
      equal("close", 0, load.close());
      equal("rows", List.of("a", "b"), keys(table, 0, Long.MAX_VALUE));
    }
  }
}
