import com.vorl.fs.jni.QuibraJniAdmin;
import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Check;
import com.vorl.testing.Standin;
import java.io.ByteArrayOutputStream;
import java.lang.ref.WeakReference;
import java.nio.charset.StandardCharsets;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;
import java.util.concurrent.BlockingQueue;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;
import java.util.concurrent.atomic.AtomicBoolean;
import java.util.concurrent.locks.LockSupport;
import java.util.function.Consumer;

public final class JniProducerTest {
  static final int EINVAL = 22, EDEADLK = 35, PUT = 1;
  static final long NEVER = 1L << 50;

  /** Writes its callbacks down as "count partition error". */
  static class Producer extends QuibraJniProducer {
    final BlockingQueue<String> calls = new LinkedBlockingQueue<>();
    final BlockingQueue<String> topics = new LinkedBlockingQueue<>();
    volatile Runnable afterCallback = () -> {};
    long handle;

    Producer open(long metadataAge, VorlUserInfo user) {
      handle = OpenProducer(null, 300, true, false, 32 << 20, NEVER, metadataAge, null, user);
      return this;
    }

    @Override
    protected void handleJniCallbacks(
        int count, long[] offsets, QuibraProducerResult[] results, int partition, int error) {
      super.handleJniCallbacks(count, offsets, results, partition, error);
      calls.add(count + " " + partition + " " + error);
      afterCallback.run();
    }

    @Override
    protected void handleJniTopicMetadata(String names, int[] lengths, int[] counts, int count) {
      topics.add(names + Arrays.toString(lengths) + Arrays.toString(counts) + count);
      throw new IllegalStateException();
    }

    List<String> takeCalls() {
      List<String> taken = new ArrayList<>();
      calls.drainTo(taken);
      return taken;
    }
  }

  /** The arguments of one Send. */
  static final class Records {
    byte[] bytes = {};
    int[] ends = {}, partitions = {};
    QuibraProducerResult[] results = {};
    int size, count;

    Records add(int times, String topic, int partition, String key, String value) {
      ByteArrayOutputStream out = new ByteArrayOutputStream();
      out.writeBytes(bytes);
      ends = Arrays.copyOf(ends, 3 * (count + times));
      partitions = Arrays.copyOf(partitions, count + times);
      results = Arrays.copyOf(results, count + times);
      for (; times > 0; times--, count++) {
        int piece = 3 * count;
        for (String text : List.of(topic, key, value)) {
          out.writeBytes(text.getBytes(StandardCharsets.UTF_8));
          ends[piece++] = out.size();
        }
        partitions[count] = partition;
        results[count] = new QuibraProducerResult();
      }
      bytes = out.toByteArray();
      size = bytes.length;
      return this;
    }

    int send(Producer from, long handle, long id) {
      return from.Send(handle, id, bytes, size, ends, partitions, results, count);
    }

    int send(Producer from) { return send(from, from.handle, 1); }
  }

  static Records some(int count, String topic) {
    return new Records().add(count, topic, 0, "", "value");
  }

  static void groups(Producer p) {
    Records many = some(500, "/s:t");
    Check.equal("send", 0, many.send(p));
    Arrays.fill(many.bytes, (byte) 0);
    Check.equal("flush", 0, p.Flush(p.handle));
    Check.equal("its groups", List.of("400 0 0", "100 0 0"), p.takeCalls());
    for (int i = 0; i < 500; i++) Check.equal("an offset", (long) i, many.results[i].offset);

    Producer other = new Producer();
    some(2, "/s:t").send(p);
    some(1, "/s:t").send(p);
    some(4, "/s:t").send(other, p.handle, 2);
    some(5, "/s:t").send(p);
    p.Flush(p.handle);
    Check.equal("runs of one producer", List.of("3 0 0", "5 0 0"), p.takeCalls());
    Check.equal("and of another", List.of("4 0 0"), other.takeCalls());
  }

  /** A program may do something once for all results of a call, like a commit. */
  static void slowCallbacks(Standin cluster, Producer p) {
    p.afterCallback = () -> LockSupport.parkNanos(10_000_000);
    cluster.fault(Standin.TABLES, PUT, "held");
    new Records().add(100, "/s:t", 0, "", "x".repeat(2 << 10)).send(p);
    cluster.type("release");
    p.Flush(p.handle);
    Check.equal("slow callbacks", List.of("64 0 0", "36 0 0"), p.takeCalls());
    p.afterCallback = () -> {};
  }

  static void refusals(Producer p) {
    Records mixed = new Records()
                        .add(1, p.GetDefaultClusterPath(p.handle) + "/s:mixed", -1, "abc", "")
                        .add(1, "/s:mixed", 10, "", "")
                        .add(1, "no name", 0, "", "")
                        .add(1, "/s:mixed", -2, "", "")
                        .add(1, "/s:mixed", 9, "", "x".repeat(2 << 20));
    Check.equal("send", 0, mixed.send(p));
    p.Flush(p.handle);
    Check.equal("the calls", List.of("2 9 0", "3 -1 22"), p.takeCalls().stream().sorted().toList());
    Check.equal("the offsets", new long[] {0, -1, -1, -1, 1},
        Arrays.stream(mixed.results).mapToLong(result -> result.offset).toArray());

    Check.equal("partitions", 10, p.GetTopicInfo(p.handle, "/s:mixed"));
    Check.equal("of no stream", -EINVAL, p.GetTopicInfo(p.handle, "/none:t"));
    Check.equal("of no name", -EINVAL, p.GetTopicInfo(p.handle, null));
  }

  static void arraysThatDoNotFit(Standin cluster, Producer p) {
    List<Consumer<Records>> mistakes = List.of(r
        -> r.bytes = null,
        r
        -> r.ends = null,
        r
        -> r.partitions = null,
        r
        -> r.results = null,
        r
        -> r.size++,
        r
        -> r.size--,
        r
        -> r.size = -1,
        r
        -> r.count++,
        r
        -> r.count = -1,
        r
        -> r.count = 0x55555556,
        r
        -> r.ends = Arrays.copyOf(r.ends, 5),
        r
        -> r.partitions = new int[1],
        r -> r.results = new QuibraProducerResult[1], r -> r.ends[0] = -1, r -> r.ends[4] = 1);
    int puts = cluster.calls(Standin.TABLES, PUT);
    for (int i = 0; i < mistakes.size(); i++) {
      Records records = some(2, "/s:t");
      mistakes.get(i).accept(records);
      Check.equal("mistake " + i, EINVAL, records.send(p));
    }
    Check.equal("no records", 0, new Records().send(p));
    p.Flush(p.handle);
    Check.equal("callbacks", List.of(), p.takeCalls());
    Check.equal("puts", puts, cluster.calls(Standin.TABLES, PUT));
  }

  static void failures(Standin cluster, Producer p) {
    int[] flushed = {0};
    p.afterCallback = () -> {
      flushed[0] = p.Flush(p.handle);
      throw new IllegalStateException();
    };
    cluster.fault(Standin.TABLES, PUT, "status=95");
    Records records = some(401, "/s:t").add(1, "", 0, "", "");
    Check.equal("send", 0, records.send(p));
    p.Flush(p.handle);
    Check.equal("callbacks that throw", List.of("1 -1 22", "400 0 95", "1 0 95"), p.takeCalls());
    Check.equal("a failed record's offset", -1L, records.results[400].offset);
    Check.equal("their flush", EDEADLK, flushed[0]);
    p.afterCallback = () -> {};
  }

  static void deadHandles(Producer p) {
    for (long handle : new long[] {0, p.handle, 8, new QuibraJniAdmin().OpenAdmin(null)}) {
      Records records = some(2, "/s:t");
      Check.equal("send", EINVAL, records.send(p, handle, 1));
      Check.equal("its callback", List.of("2 -1 22"), p.takeCalls());
      Check.equal("its offset", -1L, records.results[1].offset);
      Check.equal("flush", handle == 0 ? 0 : EINVAL, p.Flush(handle));
      Check.equal("partitions", -EINVAL, p.GetTopicInfo(handle, "/s:t"));
      Check.equal("the path", null, p.GetDefaultClusterPath(handle));
      p.CloseProducer(handle);
    }
  }

  /** If a user can't be bound, nothing is sent as another user instead. */
  static void aUserWhoCannotBeBound(Standin cluster) {
    AtomicBoolean readable = new AtomicBoolean(true);
    VorlUserInfo user = new VorlUserInfo() {
      @Override
      public boolean IsImpersonatedUser() {
        if (!readable.get()) throw new IllegalStateException();
        return true;
      }
    };
    user.userName = user.fullUserName = "nobody";
    Producer p = new Producer().open(NEVER, user);
    some(1, "/s:t").send(p);
    readable.set(false);
    int puts = cluster.calls(Standin.TABLES, PUT);
    some(2, "/s:unknown").send(p);
    p.CloseProducer(p.handle);
    Check.equal("his records", List.of("2 -1 22", "1 0 -22"), p.takeCalls());
    Check.equal("his puts", puts, cluster.calls(Standin.TABLES, PUT));
  }

  /** Answers the objects that the library must no longer hold after this close. */
  static List<WeakReference<Object>> closesInItsCallback() throws InterruptedException {
    VorlUserInfo user = new VorlUserInfo();
    Check.equal("a user without a name", 0L, new Producer().open(NEVER, user).handle);
    user.userName = user.fullUserName = "nobody";
    user.impersonated = true;
    Producer p = new Producer().open(0, user);
    Records records = some(1, "/s:his").add(1, "/s:his", 1, "", "");
    records.send(p);
    for (int i = 0; i < 2; i++) {
      Check.equal("news of topics", "/s:his[6][10]1", p.topics.poll(1, TimeUnit.MINUTES));
    }
    p.afterCallback = () -> p.CloseProducer(p.handle);
    p.Flush(p.handle);
    Check.equal("both are told", 2, p.takeCalls().size());
    Check.equal("written", 0L, records.results[1].offset);
    Check.equal("closed", EINVAL, p.Flush(p.handle));
    return List.of(
        new WeakReference<>(p), new WeakReference<>(user), new WeakReference<>(records.results));
  }

  public static void main(String[] args) throws Exception {
    try (Standin cluster = new Standin("--secure", "--servers", "1", "--stream", "/s:10")) {
      Producer p = new Producer().open(NEVER, null);
      Check.equal("the path", "/vorl/standin", p.GetDefaultClusterPath(p.handle));
      groups(p);
      slowCallbacks(cluster, p);
      refusals(p);
      arraysThatDoNotFit(cluster, p);
      failures(cluster, p);
      some(3, "/s:t").send(p);
      p.CloseProducer(p.handle);
      Check.equal("what waited at the close", List.of("3 0 0"), p.takeCalls());
      deadHandles(p);
      aUserWhoCannotBeBound(cluster);

      for (WeakReference<Object> held : closesInItsCallback()) {
        for (int i = 0; held.get() != null && i < 600; i++) {
          System.gc();
          Thread.sleep(i);
        }
        Check.equal("still held", null, held.get());
      }
      Check.bearsNothing(QuibraJniProducer.class);
    }
  }
}
