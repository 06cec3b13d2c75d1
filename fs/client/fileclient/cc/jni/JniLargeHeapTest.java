import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.VorlPut;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.Arrays;
import java.util.concurrent.locks.ReentrantLock;

/**
 * Puts more rows than a table may have with a small heap, under a lock that done() takes, too.
 * These calls would still end if there was room for no more, but only after half a minute.
 */
public class JniLargeHeapTest {
  static final int SIZE = 100_000, MOST_MILLIS = 15_000;

  /** Answers how long that took, in ms. */
  static long put(Table table, ReentrantLock lock, int count) {
    VorlPut[] rows = new VorlPut[count];
    Arrays.setAll(rows,
        i
        -> new Puts(VorlPut.ASYNC_PUT, "k" + i)
            .cell(1, "q", "v".repeat(SIZE))
            .done(first -> {
              lock.lock();
              lock.unlock();
            })
            .build());
    long start = System.nanoTime();
    equal("put", 0, table.buffer(rows));
    return (System.nanoTime() - start) / 1_000_000;
  }

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--servers", "1"); Client client = new Client();
        Table table = Table.create(client, "/t", 1)) {
      ReentrantLock lock = new ReentrantLock();
      lock.lock();
      equal("the load has room", true, put(table, lock, 1100) < MOST_MILLIS);
      equal("more than an eighth of the heap waits", true, put(table, lock, 300) > 500);
      lock.unlock();
      equal("flush", 0, table.flush());
    }
  }
}
