import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_DELETE;
import static com.vorl.fs.jni.VorlPut.SYNC_DELETE_ROW;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Row.text;
import static com.vorl.testing.Table.columns;
import static com.vorl.testing.Table.document;
import static com.vorl.testing.Table.incrementOf;
import static com.vorl.testing.Table.keyPrefix;
import static com.vorl.testing.Table.keys;

import com.vorl.fs.jni.VorlIncrement;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlUpdateAndGet;
import com.vorl.testing.Client;
import com.vorl.testing.Proto;
import com.vorl.testing.Puts;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.nio.ByteBuffer;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.function.Function;
import java.util.function.IntSupplier;

/** Changes of one row that wait for their answer. Before each, its tablet splits. */
public class JniTableUpdatesTest {
  static Standin cluster;
  static Table table, json;
  static long c, t, j;
  static int keys;

  public static void main(String[] arguments) throws Exception {
    try (Standin standin = new Standin("--table", "/t:f,g", "--json-table", "/j");
        Client client = new Client(); Table cells = new Table(client, "/t");
        Table documents = new Table(client, "/j")) {
      cluster = standin;
      table = cells;
      json = documents;
      c = client.handle;
      t = table.handle;
      j = json.handle;
      increments();
      appends();
      checkAndPuts();
      updates();
      documents();
      flagsAndFamilies();
      equal("complaints", List.of(), cluster.type("complaints"));
    }
  }

  /** Makes a row whose last put is still buffered, and whose tablet the client doesn't know yet. */
  static String newRow() {
    String key = "k" + (100 + keys++);
    equal("put", 0, table.write(new Puts(SYNC_PUT, key).cell(2, "other", "x").build()));
    cluster.type("split /t " + key);
    equal("put", 0, table.buffer(new Puts(SYNC_PUT, key).cell(1, "q", "old").build()));
    return key;
  }

  static void increments() {
    String key = newRow();
    VorlIncrement increment = incrementOf(key, columns(1, "b", "a"), 5, -7);
    for (long round = 1; round <= 2; round++) {
      equal("increment", 0, IncrementRPC(c, t, increment, true, null));
      equal("its values", new long[] {5 * round, -7 * round}, increment.newValues);
      equal("it has a time", true, increment.timestamp > 0);
    }
    increment = incrementOf(key, columns(1, "a", "q", "b"), 1, 1, 1);
    equal("a cell that is no counter", 22, IncrementRPC(c, t, increment, true, null));
    equal("the values beside it", new long[] {-13, 0, 11}, increment.newValues);
    for (String request : cluster.type("requests " + Table.INCREMENT)) {
      Proto constraint = Proto.parse(HexFormat.of().parseHex(request)).message(4);
      equal("ReadAllCFs", List.of(0L), constraint.numbers(6));
      equal("MaxVersions", false, constraint.has(3));
    }
  }

  static void appends() {
    for (boolean needResult : new boolean[] {true, false}) {
      String key = newRow();
      VorlPut append = new Puts(SYNC_PUT, key)
                           .cell(2, "z", "1")
                           .cell(1, "q", "2")
                           .cell(1, "a", "")
                           .with(cell -> {
                             cell.serializedKeyValue = null;
                             cell.qualifier = bytes("a");
                             cell.value = bytes("3");
                             cell.firstCell = false;
                           })
                           .build();
      equal("append", 0, AppendRPC(c, t, append, needResult, true, null));
      equal("the row", "1:a=3 1:q=old2 2:other=x 2:z=1", table.row(key).values());
      equal("new values",
          needResult ? keys("1", "old2", "3") : new byte[][] {null, null, bytes("3")},
          Arrays.stream(append.keyvals).map(cell -> cell.value).toArray());
      equal("it has a time", needResult, append.rowTimeStamp != Long.MAX_VALUE);
    }
  }

  static void checkAndPuts() {
    record Case(String what, int type, String column, String value, int status, String row) {}
    for (Case k :
        List.of(new Case("the value is there", SYNC_PUT, "q", "old", 1, "1:q=new 2:other=new"),
            new Case("the separate layout", ASYNC_PUT, "q", "old", 1, "1:q=new 2:other=new"),
            new Case("another value", SYNC_PUT, "q", "", 99, "1:q=old 2:other=x"),
            new Case("missing, as expected", SYNC_PUT, "r", null, 1, "1:q=new 2:other=new"),
            new Case("not missing", SYNC_PUT, "q", null, 99, "1:q=old 2:other=x"),
            new Case("a delete of the row", SYNC_DELETE_ROW, "q", "old", 1, ""))) {
      String key = newRow();
      VorlPut put = new Puts(k.type, key).cell(1, "q", "new").cell(2, "other", "new").build();
      put.status = 99;
      equal(k.what, 0,
          CheckAndPutOrDeleteRPC(c, t, bytes(key), true, 1, bytes(k.column),
              k.value == null ? null : bytes(k.value), put, true, null));
      equal(k.what + ", status", k.status, put.status);
      equal(k.what, k.row, table.row(key).values());
    }
    String key = newRow();
    VorlPut old = new Puts(SYNC_DELETE_ROW, key).build();
    old.rowTimeStamp = 2;
    equal("a delete up to a time", 0,
        CheckAndPutOrDeleteRPC(
            c, t, bytes(key), true, 1, bytes("q"), bytes("old"), old, true, null));
    equal("it was executed", 1, old.status);
    equal("what is newer", "1:q=old 2:other=x", table.row(key).values());
  }

  static void updates() {
    record Case(String what, String column, byte[] filter, boolean holds) {}
    for (Case k : List.of(new Case("a filter that passes", "q", keyPrefix("k"), true),
             new Case("one that doesn't", "q", keyPrefix("z"), false),
             new Case("missing, as expected", "r", null, true),
             new Case("not missing", "q", null, false))) {
      String key = newRow();
      VorlPut[] puts = new VorlPut[100];
      Arrays.setAll(puts, i -> new Puts(SYNC_PUT, key).cell(1, "q", "new").build());
      puts[99] = new Puts(SYNC_DELETE, key).cell(2, "other", "").build();
      puts[0].status = 99;
      equal(k.what, 0,
          UpdateAndGetRPC(c, t, bytes(key), true, k.filter == null, columns(1, k.column), k.filter,
              puts, true, null));
      equal(k.what + ", status", k.holds ? 1 : 0, puts[0].status);
      equal(k.what, k.holds ? "1:q=new" : "1:q=old 2:other=x", table.row(key).values());
    }
  }

  /** Answers the request that a call sends. The servers refuse the call without reading it. */
  static Proto sent(int procedure, IntSupplier call) {
    List<String> before = cluster.type("requests " + procedure);
    cluster.fault(Standin.TABLES, procedure, "status=13");
    equal("a refused call", 13, call.getAsInt());
    cluster.type("heal");
    List<String> requests = cluster.type("requests " + procedure);
    requests.removeAll(before);
    return Proto.parse(HexFormat.of().parseHex(requests.get(0)));
  }

  static void flagsAndFamilies() {
    VorlPut put = new Puts(SYNC_PUT, "flags").cell(1, "q", "v").build();
    Proto check = sent(Table.CHECK_AND_PUT,
        () -> CheckAndPutOrDeleteRPC(c, t, put.key, false, 1, null, new byte[0], put, true, null));
    equal("no family, no column, an empty value", List.of(false, false, true),
        List.of(check.has(4), check.has(5), check.has(6)));

    ByteBuffer key = slice(bytes("flags"));
    ByteBuffer[] records = {slice(document('a', 1)), null};
    int[] families = {4, 9};
    byte[] constraint = new Proto().add(3, 5).bytes();
    VorlUpdateAndGet out = new VorlUpdateAndGet();
    record Case(String what, long isMutation, IntSupplier call) {}
    for (Case k : List.of(new Case("replace", 0,
                              ()
                                  -> CheckAndReplaceOrDeleteRPC(c, j, key, records, families,
                                      constraint, null, true, false, out)),
             new Case("mutate", 1,
                 ()
                     -> CheckAndMutateRPC(c, j, key, records, families, constraint,
                         direct(keyPrefix("f")), true, out)),
             new Case("update", 1,
                 () -> UpdateRecordRPC(c, j, key, records, families, constraint, true, out)))) {
      Proto row = sent(Table.JSON_UPDATE, k.call).message(3);
      equal(k.what, List.of(k.isMutation, 5L, List.of(4L, 9L)),
          List.of(row.number(2), row.message(8).number(3),
              row.message(1).messages(7).stream().map(family -> family.number(1)).toList()));
    }
  }

  static ByteBuffer slice(byte[] bytes) {
    return ByteBuffer.allocate(bytes.length + 9)
        .slice(2, bytes.length + 5)
        .position(3)
        .put(bytes)
        .flip()
        .position(3);
  }

  /** A direct buffer. Its position is at its end, for the natives must ignore that. */
  static ByteBuffer direct(byte[] bytes) {
    return ByteBuffer.allocateDirect(bytes.length).put(bytes);
  }

  enum Kind { REPLACE, DELETE, MUTATE, UPDATE, DELETE_FAMILY }

  static void documents() {
    List<Function<byte[], ByteBuffer>> forms =
        List.of(JniTableUpdatesTest::slice, JniTableUpdatesTest::direct);
    int[] families = {1};
    for (Kind kind : Kind.values()) {
      for (int variant = 0; variant < 8; variant++) {
        boolean passes = variant < 4, holds = passes || kind.compareTo(Kind.UPDATE) >= 0;
        String key = "k" + (100 + keys++), what = kind + " " + variant;
        VorlPut old = new Puts(SYNC_PUT, key).piece(1, slice(document('a', 0x31313131))).build();
        // A row that is still buffered must reach the server before its update does.
        equal("put", 0, variant % 3 == 0 ? json.buffer(old) : json.write(old));
        cluster.type("split /j " + key);

        ByteBuffer id = forms.get(variant & 1).apply(bytes(key));
        Function<byte[], ByteBuffer> form = forms.get(variant >> 1 & 1);
        ByteBuffer[] records = {form.apply(document('a', 0x32323232))};
        byte[] filter = keyPrefix(passes ? "k" : "z");
        // If this native's condition lies in a heap buffer, the buffer's whole array counts.
        ByteBuffer whole = records[0].isDirect() ? direct(filter) : ByteBuffer.wrap(filter, 3, 1);
        VorlUpdateAndGet out = new VorlUpdateAndGet();
        out.status = 99;
        out.conditionSuccess = !holds;
        int err = -1;
        if (kind == Kind.REPLACE)
          err = CheckAndReplaceOrDeleteRPC(
              c, j, id, records, families, null, whole, true, false, out);
        if (kind == Kind.DELETE)
          err = CheckAndReplaceOrDeleteRPC(c, j, id, null, families, null, whole, true, true, out);
        if (kind == Kind.MUTATE)
          err = CheckAndMutateRPC(c, j, id, records, families, null, form.apply(filter), true, out);
        if (kind == Kind.UPDATE)
          err = UpdateRecordRPC(
              c, j, id, records, families, new Proto().add(3, 1).bytes(), true, out);
        if (kind == Kind.DELETE_FAMILY)
          err = UpdateRecordRPC(c, j, id, new ByteBuffer[1], families, null, true, out);

        equal(what, List.of(0, 0, holds, holds ? 1 : 0, holds ? 0 : 1),
            List.of(err, out.status, out.conditionSuccess, out.numSuccess, out.numFailed));
        String stored = text(json.result(key).bufBytes);
        equal(what + ", old and new", List.of(!holds, holds && !kind.name().startsWith("DELETE")),
            List.of(stored.contains("a1111"), stored.contains("a2222")));
      }
    }
    cluster.type("refuse /j 13");
    VorlUpdateAndGet out = new VorlUpdateAndGet();
    equal("a refused update", 13,
        UpdateRecordRPC(c, j, slice(bytes("k")), new ByteBuffer[1], families, null, true, out));
    equal("its outcome", List.of(13, 0, 1), List.of(out.status, out.numSuccess, out.numFailed));
  }
}
