import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Table.columns;
import static com.vorl.testing.Table.incrementOf;
import static com.vorl.testing.Table.results;

import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlIncrement;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlScan;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Table;
import java.io.BufferedReader;
import java.io.InputStreamReader;
import java.util.ArrayList;
import java.util.List;
import java.util.concurrent.CompletableFuture;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;
import java.util.concurrent.Future;
import java.util.concurrent.atomic.AtomicInteger;
import java.util.function.IntFunction;

/** Java's side of java_tables.cc. It does a piece of work for each line of input. */
public class JavaTables {
  static final int PER_CALL = 1000, KEY_LENGTH = 16;
  static final ExecutorService crew = Executors.newFixedThreadPool(8);

  static Client client;
  static Table table;
  static List<VorlPut[]> calls;
  static int rowBytes;
  static CompletableFuture<Void> stalled;

  static native void fill(VorlResult[] results, int rowBytes);
  static native long allocated();

  public static void main(String[] arguments) throws Exception {
    client = new Client();
    BufferedReader lines = new BufferedReader(new InputStreamReader(System.in));
    for (String line; (line = lines.readLine()) != null;) System.out.println(run(line.split(" ")));
    System.exit(0);
  }

  static Object run(String[] words) throws Exception {
    IntFunction<Integer> number = i -> Integer.parseInt(words[i]);
    if (words[0].equals("load")) System.load(words[1]);
    if (words[0].equals("rows")) prepare(words[1], number.apply(2), number.apply(3));
    if (words[0].equals("put")) put(number.apply(1));
    if (words[0].equals("get")) get(number.apply(1), number.apply(2));
    if (words[0].equals("increment")) increment(number.apply(1));
    if (words[0].equals("scan")) scan();
    if (words[0].equals("bare")) calls.forEach(call -> fill(results(PER_CALL), rowBytes + 13));
    if (words[0].equals("stall")) return stall();
    if (words[0].equals("resume")) stalled.join();
    return words[0].equals("references") ? references() : "";
  }

  static String key(int number) { return String.format("%016x", number * 0x9e3779b97f4a7c15L); }

  static void prepare(String path, int count, int bytes) {
    table = new Table(client, path);
    rowBytes = bytes;
    String value = "v".repeat(bytes - KEY_LENGTH - 1);
    calls = new ArrayList<>();
    for (int i = 0; i < count; i++) {
      if (i % PER_CALL == 0) calls.add(new VorlPut[PER_CALL]);
      calls.get(i / PER_CALL)[i % PER_CALL] = new Puts(VorlPut.ASYNC_PUT, key(i))
                                                  .cell(1, "q", value)
                                                  .done(first -> {
                                                    if (first.status != 0) System.exit(1);
                                                  })
                                                  .build();
    }
  }

  static void put(int threads) throws Exception {
    List<Future<?>> shares = new ArrayList<>();
    for (int thread = 0; thread < threads; thread++) {
      int first = thread;
      shares.add(crew.submit(() -> {
        for (int i = first; i < calls.size(); i += threads)
          equal("put", 0, table.buffer(calls.get(i)));
        equal("flush", 0, table.flush());
      }));
    }
    for (Future<?> share : shares) share.get();
  }

  static void get(int times, int perCall) {
    for (int i = 0; i < times; i++) {
      VorlGet[] gets = new VorlGet[perCall];
      for (int j = 0; j < perCall; j++) (gets[j] = new VorlGet()).key = calls.get(0)[j].key;
      equal("get", 0, GetRPC(table.client, table.handle, gets, false, false, null));
      equal("FreeArena", 0, FreeArena(table.client, table.handle, gets[0].arenaAddr));
    }
  }

  static void increment(int times) {
    VorlIncrement increment = incrementOf("counter", columns(1, "n"), 1);
    for (int i = 0; i < times; i++) {
      equal("increment", 0, IncrementRPC(table.client, table.handle, increment, false, null));
    }
  }

  static void scan() {
    long scanner = GetScanner(table.client, table.handle, new VorlScan(), null);
    VorlResult[] step = results(PER_CALL);
    int seen = 0;
    for (int filled = 1; filled > 0; seen += filled) {
      equal("scan", 0, ScanNext(table.client, table.handle, scanner, PER_CALL, step, null));
      for (filled = 0; filled < PER_CALL && step[filled].bufBytes != null; filled++) {
        step[filled] = new VorlResult();
      }
    }
    equal("rows", calls.size() * PER_CALL, seen);
    equal("close", 0, ScannerClose(table.client, table.handle, scanner));
  }

  /**
   * Puts rows until the library takes no more. Returns how many it has taken, and the bytes that
   * they cost.
   */
  static String stall() throws InterruptedException {
    AtomicInteger taken = new AtomicInteger();
    long before = allocated();
    stalled = CompletableFuture.runAsync(() -> {
      for (VorlPut[] call : calls) {
        equal("put", 0, table.buffer(call));
        taken.addAndGet(call.length);
      }
      equal("flush", 0, table.flush());
    }, crew);
    for (int seen = -1; seen != (seen = taken.get()) || seen == 0;) Thread.sleep(200);
    return taken + " " + (allocated() - before);
  }

  /** The virtual machine's own count of global references. */
  static String references() throws Exception {
    Object report = java.lang.management.ManagementFactory.getPlatformMBeanServer().invoke(
        new javax.management.ObjectName("com.sun.management:type=DiagnosticCommand"), "threadPrint",
        new Object[] {null}, new String[] {String[].class.getName()});
    return report.toString().replaceAll("(?s).*JNI global refs: ([0-9]+).*", "$1");
  }
}
