import static com.vorl.fs.jni.VorlPut.ASYNC_DELETE;
import static com.vorl.fs.jni.VorlPut.ASYNC_DELETE_EXACT;
import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.BUFFERED_DELETE;
import static com.vorl.fs.jni.VorlPut.BUFFERED_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_DELETE;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Row.text;
import static com.vorl.testing.Table.document;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlKeyValue;
import com.vorl.fs.jni.VorlPut;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.lang.ref.WeakReference;
import java.nio.ByteBuffer;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.Map;
import java.util.TreeMap;
import java.util.concurrent.CompletableFuture;
import java.util.concurrent.CopyOnWriteArrayList;
import java.util.concurrent.atomic.AtomicInteger;
import java.util.concurrent.locks.ReentrantLock;
import java.util.function.Consumer;
import java.util.function.Function;

/** What puts write, and how Java learns of their end. */
public class JniTablePutsTest {
  static Standin cluster;
  static Client client;
  static Table table;

  public static void main(String[] arguments) throws Exception {
    ClientInitParams options = new ClientInitParams();
    options.dbPutThresholdSec = 3600;
    options.dbPutThresholdMB = 8;
    try (Standin standin = new Standin("--servers", "1", "--json-table", "/j");
        Client opened = new Client(options); Table t = Table.create(opened, "/t", 2)) {
      cluster = standin;
      client = opened;
      table = t;
      goldenBytes();
      rowsAfterwards();
      oddCells();
      manyCells();
      sizesAreMeasured();
      documents();
      chains();
      unrulyCallbacks();
      callbacksTakeAsMuchMemoryAsAllowed();
      callbacksCloseWhatIsGone();
      volumeMadeAnew();
      referencesEnd();
      lostPutsAreTold();
      equal("complaints", List.of(), cluster.type("complaints"));
    }
  }

  static void goldenBytes() {
    for (int type : new int[] {SYNC_PUT, ASYNC_PUT, BUFFERED_PUT}) {
      VorlPut put = new Puts(type, "golden" + type).cell(1, "q", 5, "v").build();
      put.tableUuid = bytes("uuid" + type);
      equal("put", 0, table.write(put));
      equal("bytes of type " + type, "840100719005000000000000000176",
          HexFormat.of().formatHex(table.result("golden" + type).bufBytes));
      equal("uuid", "uuid" + type, lastRows().get(0).text(9));
    }
    equal("there is a time of the last update", true, GetLastUpdateTime(table.handle) > 0);
  }

  static List<Proto> lastRows() {
    List<String> requests = cluster.type("requests " + Table.PUT);
    return Proto.parse(HexFormat.of().parseHex(requests.get(requests.size() - 1))).messages(3);
  }

  static void rowsAfterwards() {
    String all = "1:a@3=a3 1:a@2=a2 1:a@1=a1 1:b@2=b2 2:c@2=c2";
    int[] puts = {SYNC_PUT, ASYNC_PUT, BUFFERED_PUT};
    int[] deletes = {SYNC_DELETE, ASYNC_DELETE, BUFFERED_DELETE};
    int[] serialized = {SYNC_DELETE, BUFFERED_DELETE};
    int[] exact = {ASYNC_DELETE_EXACT};
    Consumer<VorlKeyValue> justThis = cell -> cell.deleteColumn = true;
    record Case(String what, int[] types, Consumer<Puts> cells, String row) {}
    for (Case c : List.of(
             new Case("columns out of order", puts,
                 p
                 -> p.cell(2, "z", 1, "z")
                     .cell(2, "\u00e4", 1, "u")
                     .cell(2, "", 1, "e")
                     .cell(2, "d", 1, ""),
                 "1:a@3=a3 1:a@2=a2 1:a@1=a1 1:b@2=b2 2:@1=e 2:c@2=c2 2:d@1= 2:z@1=z 2:\u00e4@1=u"),
             new Case("a column named twice", puts,
                 p
                 -> p.cell(2, "d", 1, "old").cell(2, "e", 1, "e").cell(2, "d", 2, "new"),
                 all + " 2:d@2=new 2:d@1=old 2:e@1=e"),
             new Case("a further version", puts,
                 p
                 -> p.cell(2, "e", 2, "new")
                     .cell(2, "other", 1, "old")
                     .with(k -> k.firstCell = false)
                     .cell(2, "d", 1, "d")
                     .with(k -> k.lastCell = false),
                 all + " 2:d@1=d 2:e@2=new 2:e@1=old"),
             new Case("one timestamp twice", puts,
                 p
                 -> p.cell(2, "e", 1, "first").cell(2, "e", 1, "second").cell(2, "d", 1, "d"),
                 all + " 2:d@1=d 2:e@1=second"),
             new Case("up to a version", deletes,
                 p -> p.cell(1, "a", 2, ""), "1:a@3=a3 1:b@2=b2 2:c@2=c2"),
             new Case("deletes out of order", deletes,
                 p
                 -> p.cell(1, "b", "").cell(1, "a", 1, "").cell(1, "a", 2, ""),
                 "1:a@3=a3 2:c@2=c2"),
             new Case("a family", deletes, p -> p.cell(1, "", 2, ""), "1:a@3=a3 2:c@2=c2"),
             new Case("a column and its family", deletes,
                 p -> p.cell(1, "b", "").cell(1, "", 1, "").cell(2, "", ""), "1:a@3=a3 1:a@2=a2"),
             new Case("one version", serialized,
                 p -> p.cell(1, "a", 2, "").with(justThis), "1:a@3=a3 1:a@1=a1 1:b@2=b2 2:c@2=c2"),
             new Case("both kinds in a column", serialized,
                 p
                 -> p.cell(1, "a", 3, "").with(justThis).cell(1, "a", 1, ""),
                 "1:a@2=a2 1:b@2=b2 2:c@2=c2"),
             new Case("a version of the empty name", serialized,
                 p -> p.cell(1, "", 2, "").with(justThis), all),
             new Case("two versions", exact,
                 p -> p.cell(1, "a", 1, "").cell(1, "a", 3, ""), "1:a@2=a2 1:b@2=b2 2:c@2=c2"),
             new Case("no name", exact,
                 p
                 -> p.cell(1, "", 2, "").cell(2, "c", 2, ""),
                 "1:a@3=a3 1:a@2=a2 1:a@1=a1 1:b@2=b2"),
             new Case("the row", new int[] {17, 18, 19}, p -> {}, "1:a@3=a3"))) {
      for (int type : c.types) {
        String key = c.what + " " + type;
        equal(key, 0,
            table.write(new Puts(SYNC_PUT, key)
                    .cell(1, "a", 3, "a3")
                    .cell(1, "a", 2, "a2")
                    .cell(1, "a", 1, "a1")
                    .cell(1, "b", 2, "b2")
                    .cell(2, "c", 2, "c2")
                    .build()));
        Puts change = new Puts(type, key);
        c.cells.accept(change);
        VorlPut put = change.build();
        put.rowTimeStamp = 2;
        if (put.numCells == 0) put.numFamilies = -1; // not looked at
        equal(key, 0, table.write(put));
        equal(key + ", status", 0, put.status);
        equal(key, c.row, table.row(key).versions());
      }
    }
  }

  static long checksumOf(int... versions) {
    Puts row = new Puts(SYNC_PUT, "versions");
    for (int version : versions) row.cell(1, "q", version, "v".repeat(version));
    equal("put", 0, table.write(row.build()));
    return lastRows().get(0).number(1);
  }

  static void oddCells() {
    equal("the newest version goes first", checksumOf(3, 2, 1), checksumOf(1, 3, 2));

    Puts crowded = new Puts(SYNC_PUT, "crowded");
    for (int i = 0; i < 100; i++) crowded.cell(1, "q" + i % 2, 1, "" + i);
    equal("put", 0, table.write(crowded.build()));
    equal("the last of one timestamp", "1:q0=98 1:q1=99", table.row("crowded").values());

    VorlPut put = new Puts(SYNC_PUT, "odd").cell(2, "", 1, "nameless").build();
    put.numFamilies = 2;
    put.families = new int[] {1, 2};
    put.cellsPerFamily = new int[] {0, 1};
    equal("put", 0, table.write(put));
    equal("delete", 0,
        table.write(
            new Puts(ASYNC_DELETE_EXACT, "odd").cell(2, "", 1, "").cell(2, "x", 1, "").build()));
    equal("behind an empty family, and not deleted", "2:=nameless", table.row("odd").values());
  }

  static void manyCells() {
    for (int type : new int[] {SYNC_PUT, ASYNC_PUT}) {
      Puts row = new Puts(type, "wide" + type);
      Map<String, String> expected = new TreeMap<>();
      for (int i = 0; i < 2000; i++) {
        String value = ("" + i).repeat(i % 500 == 7 ? 70000 : i % 100);
        expected.put("q" + i, value);
        row.cell(1, "q" + i, value);
      }
      equal("a wide row", 0, table.write(row.build()));
      Map<String, String> found = new TreeMap<>();
      for (Row.Cell cell : table.row("wide" + type).cells())
        found.put(cell.qualifier(), cell.value());
      equal("its cells are the same", true, expected.equals(found));
    }
  }

  static void sizesAreMeasured() {
    int before = cluster.calls(Standin.TABLES, Table.PUT);
    for (int i = 0; i < 6; i++) {
      VorlPut liar = new Puts(SYNC_PUT, "liar" + i).cell(1, "q", "v".repeat(50000)).build();
      liar.rowTotalBytes = liar.numCells = 0;
      equal("a row that claims nothing", 0, table.buffer(liar));
    }
    equal("flush", 0, table.flush());
    equal("requests for 300 KB", before + 3, cluster.calls(Standin.TABLES, Table.PUT));

    VorlPut keyless = new Puts(SYNC_PUT, "").cell(1, "q", "no key").build();
    keyless.key = null;
    equal("a null key", 0, table.write(keyless));
    equal("is the empty one", "1:q=no key", table.row("").values());
  }

  static void documents() {
    try (Table json = new Table(client, "/j")) {
      ByteBuffer slice = ByteBuffer.allocate(30)
                             .slice(5, 20)
                             .position(3)
                             .put(document('a', 0x31313131))
                             .flip()
                             .position(3);
      ByteBuffer direct = ByteBuffer.allocateDirect(20)
                              .position(2)
                              .put(document('a', 0x32323232))
                              .flip()
                              .position(2);
      record Case(String what, ByteBuffer piece, String holds) {}
      for (Case c :
          List.of(new Case("a slice", slice, "a1111"), new Case("direct", direct, "a2222"),
              new Case("an empty piece", ByteBuffer.allocate(4).position(4), "a2222"),
              new Case("null", null, null))) {
        AtomicInteger done = new AtomicInteger();
        VorlPut put =
            new Puts(ASYNC_PUT, "doc").piece(1, c.piece).done(p -> done.incrementAndGet()).build();
        equal(c.what, 0, json.buffer(put));
        if (c.piece != null) c.piece.clear().put(new byte[c.piece.capacity()]);
        equal(c.what, List.of(0, 1, 0), List.of(json.flush(), done.get(), put.status));
        String stored = text(json.result("doc").bufBytes);
        equal(c.what + " is stored", true,
            c.holds == null ? !stored.contains("a2222") : stored.contains(c.holds));
      }

      ByteBuffer piece = ByteBuffer.wrap(document('a', 0x33333333));
      equal("put", 0,
          json.write(new Puts(SYNC_PUT, "second")
                  .piece(7, ByteBuffer.allocate(0))
                  .piece(1, piece)
                  .build()));
      equal("a piece behind an empty one", new int[] {1}, json.result("second").cfIds);
      Puts wide = new Puts(SYNC_PUT, "wide");
      for (int family = 1; family <= 300; family++) wide.piece(family, piece);
      equal("more pieces than references, before a null", 22, json.write(wide.build(), null));
    }
  }

  static VorlPut told(int type, String key, List<String> chains) {
    return new Puts(type, key)
        .cell(1, "q", key)
        .done(first -> {
          StringBuilder chain = new StringBuilder("" + first.status);
          for (VorlPut put = first; put != null; put = put.next)
            chain.append(' ').append(text(put.key));
          chains.add(chain.toString());
        })
        .build();
  }

  static void chains() throws InterruptedException {
    List<String> chains = new CopyOnWriteArrayList<>();
    VorlPut a = told(ASYNC_PUT, "a", chains), b = told(BUFFERED_PUT, "b", chains),
            c = told(ASYNC_PUT, "c", chains);
    VorlPut empty = told(ASYNC_PUT, "empty", chains);
    empty.numFamilies = 0;
    b.status = c.status = 99;
    cluster.type("hold");
    equal("put", 0, table.buffer(c, told(SYNC_PUT, "ab", chains), a, empty, b));
    Arrays.fill(c.keyvals[0].value, (byte) '!');
    int before = cluster.calls(Standin.TABLES, Table.PUT);
    CompletableFuture<Integer> flush = CompletableFuture.supplyAsync(table::flush);
    while (cluster.calls(Standin.TABLES, Table.PUT) == before) Thread.sleep(1);
    equal("chains before the reply", List.of(), chains);
    while (!flush.isDone()) cluster.type("release");
    equal("flush", 0, flush.join());
    equal("one chain", List.of("0 a b c"), chains);
    equal("the status of the others", List.of(99, 99), List.of(b.status, c.status));
    equal("a row whose array was used again", "1:q=c", table.row("c").values());

    cluster.type("refuse /t 13");
    table.buffer(a, b);
    equal("a flush says nothing of them", 0, table.flush());
    equal("a shorter chain", List.of("0 a b c", "13 a b"), chains);

    VorlPut[] mutation = {new Puts(SYNC_DELETE, "c").cell(1, "q", "").build(),
        new Puts(SYNC_PUT, "c").cell(2, "r", "w").build()};
    equal("a row mutation", 0,
        PutOrDeleteRPC(table.client, table.handle, mutation, true, true, true, null));
    equal("its row", "2:r=w", table.row("c").values());

    Arrays.setAll(
        mutation, i -> new Puts(SYNC_PUT, "m").cell(1, "q" + i, "v".repeat(99999)).build());
    equal("a large one", 0,
        PutOrDeleteRPC(table.client, table.handle, mutation, true, true, true, null));
    equal("its parts in one request", 2, lastRows().size());
  }

  static void unrulyCallbacks() {
    for (int i = 0; i < 20; i++) {
      String key = "unruly" + i;
      List<String> seen = new CopyOnWriteArrayList<>();
      equal("put", 0,
          table.write(new Puts(ASYNC_PUT, key)
                  .cell(1, "q", "v")
                  .done(put -> {
                    seen.add(table.row(key).values());
                    throw new IllegalStateException("on purpose");
                  })
                  .build()));
      equal("what a callback reads", List.of("1:q=v"), seen);
    }
    Table own = Table.create(client, "/closed", 1);
    AtomicInteger closed = new AtomicInteger(-1);
    equal("a put whose callback closes its table", 0,
        own.write(new Puts(ASYNC_PUT, "k")
                .cell(1, "q", "v")
                .done(put -> closed.set(VorlClient.closeFile(own.client, own.handle)))
                .build()));
    equal("that close", 0, closed.get());
  }

  /** Beyond that, a put waits. But its callbacks can't return before, so it goes on by and by. */
  static void callbacksTakeAsMuchMemoryAsAllowed() {
    new Client().close(); // it doesn't bring back the default
    ReentrantLock lock = new ReentrantLock();
    VorlPut[] rows = new VorlPut[240];
    Arrays.setAll(rows,
        i
        -> new Puts(ASYNC_PUT, "much" + i)
            .cell(1, "q", "v".repeat(100_000))
            .done(put -> {
              lock.lock();
              lock.unlock();
            })
            .build());
    long start = System.nanoTime();
    lock.lock();
    equal("put", 0, table.buffer(rows));
    lock.unlock();
    equal("it has waited", true, System.nanoTime() - start > 1_000_000_000);
    equal("flush", 0, table.flush());
  }

  /**
   * A put's callback closes a table that is gone, while a flush waits for the table's put buffers.
   * That last close ends the buffers.
   */
  static void callbacksCloseWhatIsGone() {
    Table.create(client, "/gone", 1).close();
    for (int i = 0; i < 40; i++) {
      boolean isGoneBefore = i % 2 == 0;
      Table own = new Table(client, "/gone");
      CompletableFuture<Integer> status = new CompletableFuture<>();
      Consumer<VorlPut> close = put -> {
        VorlClient.closeFile(own.client, own.handle);
        status.complete(put.status);
      };
      equal("put", 0, own.buffer(new Puts(ASYNC_PUT, "k").cell(1, "q", "v").done(close).build()));
      cluster.fault(Standin.TABLES, Table.PUT, "status=116 times=99");
      cluster.fault(Standin.TABLES, Table.LOOKUP, "status=116 times=99");
      if (isGoneBefore) {
        cluster.fault(Standin.TABLES, Table.GET, "status=116 times=99");
        equal("a get", 116,
            GetRPC(own.client, own.handle, new Object[] {Table.getOf("k")}, false, false, null));
      }
      equal("flush", 0, own.flush());
      equal("the put's end", 116, status.getNow(null));
      cluster.type("heal");
    }
  }

  /**
   * The volume of an open table is removed. The table's natives answer 2 (ENOENT) until its path
   * leads to another table, and 116 (ESTALE) from then on.
   */
  static void volumeMadeAnew() {
    VorlPut put = new Puts(SYNC_PUT, "k").cell(1, "q", "v").build();
    cluster.type("volume anew /anew");
    Table old = Table.create(client, "/anew/t", 1);
    equal("put", 0, old.write(put));
    cluster.type("volume anew");
    // The table is gone now, but the client still has its path cached.
    client.vorl.deleteVolLink(client.handle, "/anew", null);
    cluster.type("volume anew /anew");
    equal("without another", 2, Math.abs(old.get(false, Table.getOf("k"))));
    Table.create(client, "/anew/t", 1).close();
    equal("in a new one", 116, old.get(false, Table.getOf("k")));
    old.close();
    try (Table now = new Table(client, "/anew/t")) {
      equal("put", 0, now.write(put));
    }
  }

  static WeakReference<VorlPut> send(VorlPut put, VorlPut behind, int code) {
    equal("put", code, table.buffer(put, behind));
    return new WeakReference<>(put);
  }

  static void referencesEnd() {
    Function<Integer, VorlPut> row = type -> new Puts(type, "weak").cell(1, "q", "v").build();
    WeakReference<VorlPut> awaited = send(row.apply(1), row.apply(0), 0);
    List<WeakReference<VorlPut>> others = List.of(send(row.apply(0), row.apply(0), 0),
        send(row.apply(1), null, 22), send(new Puts(ASYNC_PUT, "empty").build(), row.apply(0), 0));
    System.gc();
    for (WeakReference<VorlPut> other : others)
      equal("a put that awaits nothing", null, other.get());
    equal("one that awaits its end is kept", true, awaited.get() != null);
    equal("flush", 0, table.flush());
    System.gc();
    equal("and then let go", null, awaited.get());
  }

  static void lostPutsAreTold() {
    VorlPut doomed = new Puts(SYNC_PUT, "doomed").cell(1, "q", "v").build();
    cluster.type("refuse /t 13");
    equal("a put that waits", 13, table.write(doomed));
    equal("is told once", 0, table.flush());

    cluster.type("refuse /t 13");
    table.buffer(doomed);
    table.result("doomed");
    ErrorValue error = new ErrorValue();
    client.vorl.gettableattr(client.handle, "/t", error, null);
    equal("gettableattr", 0, error.error);
    client.vorl.lookupkv(client.handle, "/t", new Proto().add(1, 3).add(4, "k").bytes(), error);
    equal("the writer's next put", 5, table.buffer(doomed));
    equal("and the one after it", 0, table.write(doomed));

    cluster.type("refuse /t 13");
    table.buffer(doomed);
    VorlPut[] beside = {new Puts(SYNC_PUT, "beside").cell(1, "q", "v").build(),
        new Puts(SYNC_PUT, "behind").cell(1, "q", "v").build()};
    equal("puts in the same buffer", 13, table.write(beside));
    equal("leaves the news to the other's flush", 13, table.flush());

    Consumer<VorlPut> loseOne = put -> {
      cluster.type("refuse /t 13");
      table.buffer(doomed);
      table.result("doomed");
    };
    equal("a put during which one is lost", 5,
        table.write(new Puts(ASYNC_PUT, "beside").cell(1, "q", "v").done(loseOne).build()));
    equal("has taken the news", 0, table.flush());

    Table second = new Table(client, "/t");
    cluster.type("refuse /t 13");
    second.buffer(doomed);
    equal("closeFile", 13, VorlClient.closeFile(second.client, second.handle));
  }
}
