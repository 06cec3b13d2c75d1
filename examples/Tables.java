import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Row.bytes;

import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.VorlClient;
import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlIncrement;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlScan;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.concurrent.atomic.AtomicInteger;
import java.util.function.Consumer;

/**
 * Makes a table with a family, puts rows into it without waiting for each, counts them, and reads
 * them back. It starts a stand-in cluster of its own in VORL_HOME.
 */
public class Tables {
  static final int ROWS = 10000;

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin(); Client client = new Client()) {
      long c = client.handle;
      ErrorValue error = new ErrorValue();
      byte[] defaults = {};
      byte[][] splitKeys = {bytes(key(ROWS / 2))};
      client.vorl.createtable(
          c, "/users", null, defaults, defaults, 0644, splitKeys, false, -1, error, null);
      client.vorl.createcolumnfamily(c, "/users", "contact", defaults, error, null);
      long table = client.vorl.opentable(c, "/users", error, null);
      int family = GetColumnFamilyId(c, table, "contact", error);
      check("making the table", error.error);

      put(c, table, family);
      increment(c, table, family);
      get(c, table, key(42));
      scan(c, table, key(ROWS / 2 - 2), key(ROWS / 2 + 2));
      check("closeFile", VorlClient.closeFile(c, table));
    }
  }

  static String key(int number) { return String.format("user%05d", number); }

  static void check(String what, int code) {
    if (code != 0) throw new IllegalStateException(what + " has failed with " + code);
  }

  static void put(long c, long table, int family) {
    AtomicInteger stored = new AtomicInteger(), chains = new AtomicInteger();
    // The library links puts that have left together into a chain. It calls only the first one's
    // callback, and sets only the first one's status.
    Consumer<VorlPut> done = first -> {
      chains.incrementAndGet();
      for (VorlPut put = first; put != null; put = put.next) {
        if (first.status == 0) stored.incrementAndGet();
      }
    };
    for (int i = 0; i < ROWS; i++) {
      VorlPut[] put = {new Puts(VorlPut.ASYNC_PUT, key(i))
              .cell(family, "mail", key(i) + "@example.org")
              .done(done)
              .build()};
      check("a put", PutOrDeleteRPC(c, table, put, false, false, false, null));
    }
    check("the flush", FlushPuts(c, table));
    check("storing all rows", ROWS - stored.get());
    System.out.println(stored + " rows are stored, and were reported in " + chains + " chains.");
  }

  static void increment(long c, long table, int family) {
    VorlIncrement count = new VorlIncrement();
    count.key = bytes("all");
    count.rowConstraint = Table.columns(family, "users");
    count.deltas = new long[] {ROWS};
    check("the increment", IncrementRPC(c, table, count, false, null));
    System.out.println("Their counter stands at " + count.newValues[0] + ".");
  }

  static void get(long c, long table, String key) {
    VorlGet get = new VorlGet();
    get.key = bytes(key);
    check("the get", GetRPC(c, table, new VorlGet[] {get}, false, false, null));
    check("FreeArena", FreeArena(c, table, get.arenaAddr));
    System.out.println("get   " + key + "  " + Row.of(get.result).values());
  }

  static void scan(long c, long table, String start, String stop) {
    VorlScan range = new VorlScan();
    range.startRow = bytes(start);
    range.stopRow = bytes(stop);
    long scanner = GetScanner(c, table, range, null);
    VorlResult[] step;
    do {
      // Each step gets new results: ScanNext doesn't tell how many it has filled, but the others'
      // bufBytes stay null.
      step = Table.results(100);
      check("a step of the scan", ScanNext(c, table, scanner, step.length, step, null));
      for (int i = 0; i < step.length && step[i].bufBytes != null; i++) {
        Row row = Row.of(step[i]);
        System.out.println("scan  " + row.key() + "  " + row.values());
      }
    } while (step[0].bufBytes != null);
    check("ScannerClose", ScannerClose(c, table, scanner));
  }
}
