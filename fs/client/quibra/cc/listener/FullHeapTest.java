import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.NativeData;
import com.vorl.fs.jni.QuibraJniListener;
import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import com.vorl.fs.jni.RpcNative;
import com.vorl.fs.jni.RpcRequestContext;
import com.vorl.fs.jni.VorlIncrement;
import com.vorl.fs.jni.VorlPut;
import com.vorl.fs.jni.VorlResult;
import com.vorl.fs.jni.VorlScan;
import com.vorl.fs.jni.VorlTableTools;
import com.vorl.testing.Client;
import com.vorl.testing.FullHeap;
import com.vorl.testing.Puts;
import com.vorl.testing.Row;
import com.vorl.testing.Standin;
import com.vorl.testing.Table;
import java.util.Arrays;
import java.util.concurrent.CountDownLatch;
import java.util.concurrent.TimeUnit;
import java.util.function.IntSupplier;

/**
 * If Java's heap is full for a while, nothing is lost: results and callbacks come once there is
 * memory. A method needs memory when it is called for the first time, so each has been called
 * before the heap is full.
 */
public final class FullHeapTest {
  static final int ENOMEM = 12, PROGRAM = 9001, SERVER_KEY = 1, LOCALHOST = 0x7f000001;
  static final long MINUTE = 60_000;
  static final String[] TOPIC = {"/s:t"};
  static final int[] FIRST = {0};

  /** Runs a step, and gives the library the time to run into the full heap. */
  static void whileFull(Runnable step) throws InterruptedException {
    Thread.sleep(1);
    try (FullHeap full = new FullHeap()) {
      step.run();
      Thread.sleep(1000);
    }
  }

  static void await(String what, CountDownLatch called) throws InterruptedException {
    equal(what, true, called.await(1, TimeUnit.MINUTES));
  }

  /**
   * This is the first work of the library's threads, so Java has to register them with a full
   * heap.
   */
  static void puts(Table table) throws InterruptedException {
    CountDownLatch done = new CountDownLatch(2);
    VorlPut[] put = {
        new Puts(VorlPut.ASYNC_PUT, "row").cell(1, "q", "v").done(p -> done.countDown()).build()};
    put[0].done();
    VorlPut[] none = {};
    VorlTableTools.PutOrDeleteRPC(table.client, table.handle, none, false, true, false, null);
    whileFull(()
                  -> VorlTableTools.PutOrDeleteRPC(
                      table.client, table.handle, put, false, true, false, null));
    await("a put's callback", done);
  }

  static void scans(Table table) {
    for (String key : new String[] {"a", "b"}) {
      equal("put", 0,
          table.write(new Puts(VorlPut.SYNC_PUT, key).cell(1, "q", "v".repeat(200_000)).build()));
    }
    long scanner = VorlTableTools.GetScanner(table.client, table.handle, new VorlScan(), null);
    VorlResult[] row = Table.results(1);
    int err = VorlTableTools.ScanNext(table.client, table.handle, scanner, 0, row, null);
    equal("a step for no row", 0, err);
    for (int free : new int[] {0, 100_000}) {
      try (FullHeap full = new FullHeap(free)) {
        err = VorlTableTools.ScanNext(table.client, table.handle, scanner, 1, row, null);
      }
      equal("a step without memory", ENOMEM, err);
    }
    for (char key : "ab".toCharArray()) {
      err = VorlTableTools.ScanNext(table.client, table.handle, scanner, 1, row, null);
      equal("a step", 0, err);
      equal("its row", key, (char) row[0].bufBytes[0]);
    }
    VorlTableTools.ScannerClose(table.client, table.handle, scanner);
  }

  static volatile boolean isFull;

  /** A change is answered only once, so the answer must not be lost. */
  static void updates(Table table) throws InterruptedException {
    String[] columns = new String[1000];
    Arrays.setAll(columns, i -> "n" + i);
    long[] fives = new long[columns.length], tens = new long[columns.length];
    Arrays.fill(fives, 5);
    Arrays.fill(tens, 10);
    VorlIncrement increment = Table.incrementOf("n", Table.columns(1, columns), fives);
    VorlPut append = new Puts(VorlPut.SYNC_PUT, "x").cell(1, "q", "v").build();
    IntSupplier increments =
        () -> VorlTableTools.IncrementRPC(table.client, table.handle, increment, true, null);
    IntSupplier appends =
        () -> VorlTableTools.AppendRPC(table.client, table.handle, append, true, true, null);
    equal("increment", 0, increments.getAsInt());
    equal("append", 0, appends.getAsInt());

    int err;
    try (FullHeap full = new FullHeap()) {
      err = increments.getAsInt();
    }
    equal("an increment without memory", ENOMEM, err);
    equal("the next one", 0, increments.getAsInt());
    equal("its values", tens, increment.newValues);

    int[] result = {-1};
    Thread other = new Thread(() -> {
      while (!isFull) Thread.onSpinWait();
      result[0] = appends.getAsInt();
    });
    other.start();
    whileFull(() -> isFull = true);
    other.join();
    equal("an append that waits for memory", 0, result[0]);
    equal("its value", "vv", Row.text(append.keyvals[0].value));
  }

  /** The arguments of a send: for each result, one message to the first partition of "/s:t". */
  record Messages(byte[] bytes, int[] ends, int[] partitions, QuibraProducerResult... results) {
    static Messages of(int length, QuibraProducerResult... results) {
      byte[] bytes = new byte[results.length * (4 + length)];
      int[] ends = new int[3 * results.length];
      for (int i = 0, end = 0; i < ends.length;) {
        System.arraycopy("/s:t".getBytes(), 0, bytes, end, 4);
        ends[i++] = end += 4;
        ends[i++] = end;
        ends[i++] = end += length;
      }
      return new Messages(bytes, ends, new int[results.length], results);
    }
  }

  static final QuibraJniProducer producer = new QuibraJniProducer();
  static final QuibraJniListener consumer = new QuibraJniListener();
  static long sender, reader;

  static void send(Messages m) {
    producer.Send(
        sender, 1, m.bytes, m.bytes.length, m.ends, m.partitions, m.results, m.results.length);
  }

  static class Result extends QuibraProducerResult {
    Result(CountDownLatch called) { this.called = called; }

    @Override
    protected void done(int error, int partition, long offset) {
      called.countDown();
    }

    final CountDownLatch called;
  }

  static void records() throws InterruptedException {
    CountDownLatch called = new CountDownLatch(11);
    Result[] results = new Result[10];
    Arrays.setAll(results, i -> new Result(called));
    send(Messages.of(1, new Result(called)));
    producer.Flush(sender);
    Messages ten = Messages.of(1, results);
    whileFull(() -> send(ten));
    await("a record's callback", called);
  }

  static void commits() throws InterruptedException {
    CountDownLatch called = new CountDownLatch(2);
    QuibraJniListener.CommitCallback callback = (partitions, offsets, error) -> called.countDown();
    callback.onComplete(null, null, 0);
    consumer.Commit(0, null, null, null, false, null);
    long[] offsets = {0};
    whileFull(() -> consumer.Commit(reader, TOPIC, FIRST, offsets, false, callback));
    await("a commit's callback", called);
  }

  static void rebalances() throws InterruptedException {
    CountDownLatch assigned = new CountDownLatch(2);
    QuibraJniListener.RebalanceCallback callback = new QuibraJniListener.RebalanceCallback() {
      @Override
      public void onPartitionsAssigned(NativeData partitions) {
        assigned.countDown();
      }
      @Override
      public void onPartitionsRevoked(NativeData partitions) {}
    };
    consumer.Unsubscribe(reader);
    consumer.SubscribeTopics(reader, TOPIC, callback);
    while (assigned.getCount() > 1) Thread.sleep(10);
    consumer.Unsubscribe(reader);
    whileFull(() -> consumer.SubscribeTopics(reader, TOPIC, callback));
    await("a rebalance's callback", assigned);
  }

  static void polls() {
    consumer.Seek(reader, TOPIC, FIRST, new long[] {Long.MAX_VALUE});
    send(Messages.of(100_000, new QuibraProducerResult(), new QuibraProducerResult()));
    producer.Flush(sender);
    NativeData data = new NativeData();
    consumer.Poll(0, 0, data);
    try (FullHeap full = new FullHeap()) {
      consumer.Poll(reader, MINUTE, data);
      throw new AssertionError("a result without memory");
    } catch (OutOfMemoryError expected) {
    }
    for (long offset : new long[] {11, 12}) {
      equal("poll", 0, consumer.Poll(reader, MINUTE, data));
      equal("its first message", offset, data.long_data[7]);
    }
  }

  static void serve() {
    RpcRequestContext call = new RpcRequestContext();
    for (;;) {
      try {
        byte[] request = RpcNative.waitForRequest(call);
        RpcNative.sendReply(call.binding, call.context, request);
      } catch (OutOfMemoryError full) {
      }
    }
  }

  /** A process that calls this one is told at once that there is no memory for its request. */
  static void requests() {
    int port = RpcNative.initAndExport(0, null, new int[] {PROGRAM});
    Thread server = new Thread(FullHeapTest::serve);
    server.setDaemon(true);
    server.start();
    long binding = RpcNative.createBindingForIps(new int[] {LOCALHOST}, port, null, SERVER_KEY);
    byte[] message = new byte[1 << 20], reply;
    equal("an echo", message, RpcNative.sendRequest(binding, PROGRAM, 1, message));
    try (FullHeap full = new FullHeap()) {
      reply = RpcNative.sendRequest(binding, PROGRAM, 1, message);
    }
    equal("without memory", null, reply);
    equal("an echo again", message, RpcNative.sendRequest(binding, PROGRAM, 1, message));
  }

  public static void main(String[] arguments) throws Exception {
    try (Standin cluster = new Standin("--servers", "1", "--stream", "/s:1")) {
      requests();
      try (Client client = new Client(); Table table = Table.create(client, "/t", 1)) {
        puts(table);
        scans(table);
        updates(table);
      }
      sender = producer.OpenProducer("me", 300, true, true, 32 << 20, 10, MINUTE, null, null);
      reader = consumer.OpenListener("me", "group", 300, true, false, 1000, MINUTE, 1 << 20, 1, 500,
          "earliest", null, 8 << 20, false, null);
      equal("partitions of the new topic", 1, producer.GetTopicInfo(sender, TOPIC[0]));
      consumer.AssignFeeds(reader, TOPIC, FIRST);
      records();
      commits();
      polls();
      rebalances();
      producer.CloseProducer(sender);
      consumer.CloseListener(reader);
    }
  }
}
