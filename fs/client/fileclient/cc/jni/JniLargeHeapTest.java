import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.VorlPut;
import com.vorl.testing.Client;
import com.vorl.testing.Puts;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.Arrays;

/**
 * Puts more rows in a call than a table may have with a small heap, under a lock that done() takes,
 * too. The call would still end if it had room for no more, but only after half a minute.
 */
public class JniLargeHeapTest {
  static final int ROWS = 1100, SIZE = 100_000, MOST_SECONDS = 15;

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--servers", "1"); Client client = new Client();
        Table table = Table.create(client, "/t", 1)) {
      Object lock = new Object();
      VorlPut[] rows = new VorlPut[ROWS];
      Arrays.setAll(rows,
          i
          -> new Puts(VorlPut.ASYNC_PUT, "k" + i)
                 .cell(1, "q", "v".repeat(SIZE))
                 .done(first -> {
                   synchronized (lock) {
                   }
                 })
                 .build());
      long start = System.nanoTime();
      synchronized (lock) {
        equal("put", 0, table.buffer(rows));
      }
      equal("the load has room", true, System.nanoTime() - start < MOST_SECONDS * 1_000_000_000L);
      equal("flush", 0, table.flush());
    }
  }
}
