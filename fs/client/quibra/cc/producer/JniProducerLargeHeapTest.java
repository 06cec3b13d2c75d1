import static com.vorl.testing.Check.equal;
import static java.nio.charset.StandardCharsets.UTF_8;

import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import com.vorl.testing.Standin;
import java.util.Arrays;

/**
 * Sends more messages than may wait for their callbacks, under a lock that these take, too. The
 * sends would still end in steps for a small heap, but only after half a minute.
 */
public class JniProducerLargeHeapTest {
  static final int CALLS = 2000, AT_ONCE = 100, MOST_MILLIS = 15_000;
  static int calledBack;

  static class Producer extends QuibraJniProducer {
    @Override
    protected synchronized void handleJniCallbacks(
        int count, long[] offsets, QuibraProducerResult[] results, int partition, int error) {
      if (error == 0) calledBack += count;
    }
  }

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--servers", "1", "--stream", "/s:1")) {
      Producer producer = new Producer();
      long handle = producer.OpenProducer(
          "p", 300, true, /*parallelFlushersPerPartition=*/true, 32 << 20, 10, 300_000, null, null);
      String message = "/s:t"
          + "v".repeat(100);
      byte[] bytes = message.repeat(AT_ONCE).getBytes(UTF_8);
      int[] ends = new int[3 * AT_ONCE];
      Arrays.setAll(ends, i -> (i / 3 + i % 3 / 2) * message.length() + (i % 3 == 2 ? 0 : 4));
      QuibraProducerResult[] results = new QuibraProducerResult[AT_ONCE];
      Arrays.setAll(results, i -> new QuibraProducerResult());
      long start = System.nanoTime();
      synchronized (producer) {
        for (int i = 0; i < CALLS; ++i) {
          equal("send", 0,
              producer.Send(
                  handle, 0, bytes, bytes.length, ends, new int[AT_ONCE], results, AT_ONCE));
        }
      }
      long millis = (System.nanoTime() - start) / 1_000_000;
      equal("the sends end soon", true, millis < MOST_MILLIS);
      producer.CloseProducer(handle);
      equal("stored", CALLS * AT_ONCE, calledBack);
    }
  }
}
