import static com.vorl.fs.jni.VorlPut.ASYNC_PUT;
import static com.vorl.fs.jni.VorlPut.SYNC_PUT;
import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;
import static com.vorl.testing.Row.bytes;
import static com.vorl.testing.Row.text;
import static com.vorl.testing.Table.getOf;
import static com.vorl.testing.Table.results;

import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.VorlGet;
import com.vorl.fs.jni.VorlKeyValue;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlScan;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.HashSet;
import java.util.List;
import java.util.Map;
import java.util.Random;
import java.util.Set;
import java.util.concurrent.ConcurrentHashMap;
import java.util.concurrent.ExecutorService;
import java.util.concurrent.Executors;
import java.util.concurrent.Future;
import java.util.concurrent.atomic.AtomicInteger;

/** Writers and readers at work while replies are lost, servers die and tablets split. */
public class JniTableModelTest {
  static final int THREADS = 4, BATCH = 20;
  static final int SEED = setting("VORL_SOAK_SEED", 1), FAULTS = setting("VORL_SOAK_FAULTS", 24);

  static Table table;
  static volatile boolean ending;
  static final AtomicInteger batches = new AtomicInteger();
  static final Set<String> attempted = ConcurrentHashMap.newKeySet();
  static final Set<String> safe = ConcurrentHashMap.newKeySet();
  /** Keys of rows that a successful call has taken. Those in `awaited` must get a callback. */
  static final Set<String> awaited = ConcurrentHashMap.newKeySet(),
                           unheard = ConcurrentHashMap.newKeySet();
  static final Map<String, Integer> chained = new ConcurrentHashMap<>();
  static final AtomicInteger stickyErrors = new AtomicInteger();

  static int setting(String name, int otherwise) {
    return System.getenv(name) == null ? otherwise : Integer.parseInt(System.getenv(name));
  }

  public static void main(String[] arguments) throws Exception {
    ClientInitParams options = new ClientInitParams();
    options.dbPutBufSize = 4096;
    try (Standin cluster = new Standin(); Client client = new Client(options);
        Table t = Table.create(client, "/t", 1)) {
      table = t;
      // In the first round no row may be lost. In the second, servers refuse some rows, and the
      // client must report that.
      for (boolean refuses : new boolean[] {false, true}) {
        round(cluster, refuses);
        verify(refuses);
      }
      equal("complaints", List.of(), cluster.type("complaints"));
      if (System.getenv("VORL_SOAK_FAULTS") != null) {
        System.out.println("soak: " + FAULTS + " faults, " + attempted.size() + " checked");
      }
    }
  }

  static void round(Standin cluster, boolean refuses) throws Exception {
    ending = false;
    ExecutorService pool = Executors.newFixedThreadPool(THREADS);
    List<Future<?>> workers = new ArrayList<>();
    for (int i = 0; i < THREADS; i++) {
      Worker worker = new Worker(refuses ? THREADS + i : i);
      workers.add(pool.submit(worker::run));
    }
    Random random = new Random(SEED + (refuses ? 1000 : 0));
    try {
      for (int i = 0;
          i < (FAULTS + (refuses ? 1 : 0)) / 2 && workers.stream().noneMatch(Future::isDone); i++) {
        fault(cluster, random, refuses && i % 2 == 0 ? -1 : random.nextInt(5),
            i + (refuses ? "b" : "a"));
        int goal = batches.get() + 2 * THREADS;
        while (batches.get() < goal && workers.stream().noneMatch(Future::isDone)) Thread.sleep(1);
      }
    } finally {
      ending = true;
      pool.shutdown();
    }
    for (Future<?> worker : workers) worker.get();
    while (table.flush() != 0) stickyErrors.incrementAndGet();
  }

  static void fault(Standin cluster, Random random, int kind, String unique) {
    String key = (100 + random.nextInt(900)) + unique;
    int server = random.nextInt(3);
    if (kind == -1) cluster.type("refuse /t 13");
    if (kind == 0) cluster.type("split /t " + key);
    if (kind == 1) cluster.type("move /t " + key);
    if (kind == 2) cluster.type("refuse /t 11 3");
    if (kind == 3) cluster.fault(Standin.TABLES, 1 + random.nextInt(3), "lost server=" + server);
    if (kind == 4) {
      cluster.type("kill " + server);
      cluster.type("revive " + server);
    }
  }

  static String valueOf(String key) { return key.repeat(3); }

  static void done(VorlPut first) {
    for (VorlPut put = first; put != null; put = put.next) {
      chained.merge(text(put.key), 1, Integer::sum);
      if (first.status == 0) safe.add(text(put.key));
    }
  }

  static class Worker {
    final int number;
    final Random random;
    final List<String> written = new ArrayList<>();
    int rows;

    Worker(int number) {
      this.number = number;
      random = new Random(SEED * 100 + number);
    }

    void run() {
      for (; !ending; batches.incrementAndGet()) {
        put();
        if (!written.isEmpty()) read(written.get(random.nextInt(written.size())));
      }
    }

    void put() {
      int type = random.nextInt(3);
      boolean waits = random.nextBoolean();
      VorlPut[] puts = new VorlPut[BATCH];
      List<String> keys = new ArrayList<>();
      for (int i = 0; i < BATCH; i++) {
        String key = (100 + random.nextInt(900)) + "-" + number + "-" + rows++;
        keys.add(key);
        puts[i] =
            new Puts(type, key).cell(1, "q", valueOf(key)).done(JniTableModelTest::done).build();
      }
      attempted.addAll(keys);
      int err = waits ? table.write(puts) : table.buffer(puts);
      for (VorlPut put : puts) {
        VorlKeyValue cell = put.keyvals[0];
        Arrays.fill(type == ASYNC_PUT ? cell.value : cell.serializedKeyValue, (byte) '!');
      }
      if (!passed(err, 13)) return;
      (type != SYNC_PUT ? awaited : waits ? safe : unheard).addAll(keys);
      if (type == SYNC_PUT && waits) written.addAll(keys);
    }

    /**
     * Answers whether a call has succeeded. It may fail with the code `borne`, or with 5, by which
     * the client reports a lost put; any other code fails the test.
     */
    boolean passed(int err, int borne) {
      if (Math.abs(err) == 5)
        stickyErrors.incrementAndGet();
      else if (err != borne)
        equal("a call", 0, err);
      return err == 0;
    }

    void read(String key) {
      VorlGet get = getOf(key);
      if (passed(table.get(random.nextBoolean(), get), 0)) {
        equal("get of " + key, "1:q=" + valueOf(key), Row.of(get.result).values());
      }
      VorlScan scan = new VorlScan();
      scan.startRow = bytes(key);
      long scanner = GetScanner(table.client, table.handle, scan, null);
      if (!passed(scanner == 0 ? 5 : 0, 0)) return;
      VorlResult[] step = results(1);
      if (passed(ScanNext(table.client, table.handle, scanner, 1, step, null), 0)) {
        equal("scan from " + key, key, Row.of(step[0]).key());
      }
      while (!passed(ScannerClose(table.client, table.handle, scanner), 0)) continue;
    }
  }

  static void verify(boolean refuses) {
    Set<String> stored = new HashSet<>();
    for (Row row : table.scan(new VorlScan())) {
      equal(row.key() + " was put, and is seen once", true,
          attempted.contains(row.key()) && stored.add(row.key()));
      // A row that was sent twice has two versions.
      equal(row.key(), valueOf(row.key()), row.cells().get(0).value());
    }
    for (String key : awaited) equal("chains with " + key, 1, chained.get(key));
    chained.forEach((key, chains) -> equal("chains with " + key, 1, chains));
    for (String key : safe) equal(key + " is stored", true, stored.contains(key));
    if (!refuses) equal("all rows are stored", attempted.size(), stored.size());
    if (!refuses) equal("lost puts", 0, stickyErrors.get());
    equal("rows that are missing were told of", true,
        stored.containsAll(unheard) || stickyErrors.get() > 0);
  }
}
