import static java.nio.charset.StandardCharsets.UTF_8;

import com.vorl.fs.jni.NativeData;
import com.vorl.fs.jni.QuibraJniListener;
import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import com.vorl.testing.Standin;
import java.io.ByteArrayOutputStream;
import java.util.List;
import java.util.concurrent.atomic.AtomicInteger;

/**
 * Sends clicks to a topic without waiting for each, and reads them back as the only member of a
 * group. It starts a stand-in cluster of its own in VORL_HOME.
 */
public class Streams {
  static final int CLICKS = 10000;
  static final String TOPIC = "/logs:clicks";

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin("--stream", "/logs:4")) {
      produce();
      consume();
    }
  }

  static void check(String what, int code) {
    if (code != 0) throw new IllegalStateException(what + " has failed with " + code);
  }

  static void produce() {
    QuibraJniProducer producer = new QuibraJniProducer();
    long p = producer.OpenProducer("shop", 300, /*hardMount=*/true,
        /*parallelFlushersPerPartition=*/false, 32 << 20, 3000, 300_000, null, null);
    check("opening the producer", p == 0 ? -1 : 0);
    AtomicInteger stored = new AtomicInteger();
    for (int i = 0; i < CLICKS; i++) {
      // The library calls done() on a thread of its own.
      QuibraProducerResult result = new QuibraProducerResult() {
        @Override
        protected void done(int error, int partition, long offset) {
          if (error == 0) stored.incrementAndGet();
        }
      };
      send(producer, p, "user" + i % 1000, "click number " + i, result);
    }
    producer.CloseProducer(p); // returns after the last callback
    check("storing all clicks", CLICKS - stored.get());
    System.out.println(stored + " clicks are stored.");
  }

  /**
   * Sends one record. A call of Send() may also take many: their bytes and ends then follow each
   * other.
   */
  static void send(
      QuibraJniProducer producer, long p, String key, String value, QuibraProducerResult result) {
    ByteArrayOutputStream bytes = new ByteArrayOutputStream();
    int[] ends = new int[3];
    int piece = 0;
    for (String text : List.of(TOPIC, key, value)) {
      bytes.writeBytes(text.getBytes(UTF_8));
      ends[piece++] = bytes.size();
    }
    int[] byKey = {-1};
    check("a send",
        producer.Send(p, 0, bytes.toByteArray(), bytes.size(), ends, byKey,
            new QuibraProducerResult[] {result}, 1));
  }

  static void consume() {
    QuibraJniListener listener = new QuibraJniListener();
    long l = listener.OpenListener("reader", "readers", 300, /*hardMount=*/true,
        /*autoCommitEnabled=*/false, 1000, 300_000, 1 << 20, 1, 500, "earliest", null, 32 << 20,
        false, null);
    check("opening the consumer", l == 0 ? -1 : 0);
    check("subscribing", listener.SubscribeTopics(l, new String[] {TOPIC}, null));
    NativeData polled = new NativeData();
    for (int read = 0; read < CLICKS;) {
      check("a poll", listener.Poll(l, 1000, polled));
      read += print(polled);
    }
    check("the commit", listener.CommitAll(l, /*sync=*/true, null)); // closing commits nothing
    listener.CloseListener(l);
  }

  /** Prints user 42's clicks. Returns how many clicks of all users were polled. */
  static int print(NativeData polled) {
    long[] numbers = polled.long_data;
    int messages = 0;
    // NativeData describes the order of these numbers.
    for (int at = 0; at < numbers.length;) {
      long partition = numbers[at + 4];
      check("reading partition " + partition, (int) numbers[at + 5]);
      long count = numbers[at + 6];
      at += 7;
      for (long i = 0; i < count; i++, at += 8) {
        String user = text(polled, at + 2);
        if (user.equals("user42")) {
          System.out.printf("partition %d, offset %d  %s: %s%n", partition, numbers[at], user,
              text(polled, at + 4));
        }
      }
      messages += count;
    }
    return messages;
  }

  static String text(NativeData data, int at) {
    return new String(
        data.byte_data, (int) data.long_data[at + 1], (int) data.long_data[at], UTF_8);
  }
}
