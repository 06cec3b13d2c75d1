import com.vorl.fs.jni.NativeData;
import com.vorl.fs.jni.QuibraJniAdmin;
import com.vorl.fs.jni.QuibraJniListener;
import com.vorl.fs.jni.QuibraJniProducer;
import com.vorl.fs.jni.QuibraProducerResult;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Check;
import com.vorl.testing.Proto;
import com.vorl.testing.Standin;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.List;
import java.util.concurrent.BlockingQueue;
import java.util.concurrent.CompletableFuture;
import java.util.concurrent.LinkedBlockingQueue;
import java.util.concurrent.TimeUnit;

public final class JniListenerTest {
  static final int ENOENT = 2, EINTR = 4, E2BIG = 7, EINVAL = 22, EDEADLK = 35, ENOMSG = 42;
  static final int ARGUMENTS_INVALID = 9, JSON_UPDATE = 9;
  static final int FETCH = 1, HEARTBEAT = 3, SUBSCRIBE = 4, ACKNOWLEDGE = 5;
  static final long MINUTE = 60_000;
  static final String[] T = {"/s:t"}, TT = {"/s:t", "/s:t"};
  static final int[] FIRST = {0};
  static final QuibraJniListener listener = new QuibraJniListener();

  static long open(String group, String reset, int maxBytes, Object user) {
    return listener.OpenListener(null, group, 300, true, false, 1000, 300_000, maxBytes, 1, 500,
        reset, "/s", 1 << 20, false, user);
  }

  static long open(String group) { return open(group, "earliest", 1 << 20, null); }

  static void send(String producerName, int partition, String key, String value) {
    QuibraJniProducer producer = new QuibraJniProducer();
    long handle =
        producer.OpenProducer(producerName, 300, true, true, 1 << 20, 3000, MINUTE, "", null);
    byte[] bytes = ("/s:t" + key + value).getBytes();
    producer.Send(handle, 1, bytes, bytes.length, new int[] {4, 4 + key.length(), bytes.length},
        new int[] {partition}, new QuibraProducerResult[] {new QuibraProducerResult()}, 1);
    producer.CloseProducer(handle);
  }

  /** The partitions as text: "/s:t-0 /s:t-1". */
  static String partitions(NativeData list) {
    List<String> names = new ArrayList<>();
    for (int i = 0; i < list.long_data.length; i += 5) {
      names.add(text(list, i) + ":" + text(list, i + 2) + "-" + list.long_data[i + 4]);
    }
    names.sort(null);
    return String.join(" ", names);
  }

  static String text(NativeData data, int at) {
    return new String(data.byte_data, (int) data.long_data[at + 1], (int) data.long_data[at]);
  }

  /** Notes each callback, and throws. */
  static class Events implements QuibraJniListener.RebalanceCallback,
                                 QuibraJniListener.CommitCallback, QuibraJniListener.Names {
    final BlockingQueue<String> told = new LinkedBlockingQueue<>();

    void note(String event) {
      told.add(event);
      throw new IllegalStateException("this is to be cleared");
    }
    String next() throws InterruptedException { return told.poll(1, TimeUnit.MINUTES); }

    public void onPartitionsAssigned(NativeData list) { note("+ " + partitions(list)); }
    public void onPartitionsRevoked(NativeData list) { note("- " + partitions(list)); }
    public void onComplete(NativeData list, long[] offsets, int error) {
      note(partitions(list) + " " + Arrays.toString(offsets) + " " + error);
    }
    public void SetStringArrayElements(String names, int[] lengths, int[] counts, int count) {
      told.add(
          names + " " + Arrays.toString(lengths) + " " + Arrays.toString(counts) + " " + count);
    }
  }

  static long position(long handle) {
    NativeData value = new NativeData();
    Check.equal("position", 0, listener.QueryPosition(handle, "/s:t", 0, value));
    Check.equal("bytes beside a value", null, value.byte_data);
    return value.long_data[0];
  }

  static void polls() {
    // With these settings a poll waits for all three messages.
    long handle = listener.OpenListener("", null, 300, true, false, 0, 0, 10, 15, (int) MINUTE,
        "earliest", null, 1 << 20, false, null);
    NativeData data = new NativeData();
    Check.equal("no assignment", 0, listener.AssignmentList(handle, data));
    Check.equal("its arrays", List.of(0, 0), List.of(data.long_data.length, data.byte_data.length));
    Check.equal(
        "assign", 0, listener.AssignFeeds(handle, new String[] {"/vorl/standin/s:t"}, FIRST));
    listener.AssignmentList(handle, data);
    Check.equal("a list's numbers", new long[] {2, 0, 1, 2, 0}, data.long_data);
    Check.equal("its bytes", "/st", new String(data.byte_data));

    Check.equal("a negative time-out", EINVAL, listener.Poll(handle, -1, data));
    Check.equal("no place for the result", EINVAL, listener.Poll(handle, MINUTE, "text"));
    Check.equal("poll", 0, listener.Poll(handle, MINUTE, data));
    Check.equal("a poll's bytes", "k0v0ann\0v1k2bob\0/st", new String(data.byte_data));
    for (int time : new int[] {8, 16, 24}) {
      Check.equal(
          "a time", true, Math.abs(data.long_data[time] - System.currentTimeMillis()) < 1e6);
      data.long_data[time] = 0;
    }
    Check.equal("its numbers",
        new long[] {2, 16, 1, 18, 0, 0, 3, 0, 0, 2, 0, 2, 2, 3, 4, 1, 0, 0, 0, 2, 8, 3, 4, 2, 0, 2,
            10, 0, 0, 3, 12},
        data.long_data);
    Check.equal("the position", 3L, position(handle));

    listener.AssignFeeds(handle, T, new int[] {1});
    listener.Poll(handle, MINUTE, data);
    Check.equal("an error's numbers", new long[] {2, 0, 1, 2, 1, E2BIG, 0}, data.long_data);
    Check.equal("pause", 0, listener.Pause(handle, T, new int[] {1}));
    CompletableFuture<Integer> poll =
        CompletableFuture.supplyAsync(() -> listener.Poll(handle, Long.MAX_VALUE, data));
    while (!poll.isDone()) listener.Wakeup(handle);
    Check.equal(
        "a poll that is woken", List.of(EINTR, 0), List.of(poll.join(), data.long_data.length));
    Check.equal("resume", 0, listener.Resume(handle, T, new int[] {1}));
    listener.Poll(handle, MINUTE, data);
    Check.equal("the error again", (long) E2BIG, data.long_data[5]);
    listener.CloseListener(handle);
  }

  static void offsets() throws Exception {
    long handle = open("offsets", "Earliest", 1 << 20, null);
    Events events = new Events();
    NativeData data = new NativeData();
    listener.AssignFeeds(handle, T, FIRST);
    Check.equal("any other word is latest", 3L, position(handle));
    Check.equal("no cursor", ENOMSG, listener.QueryCursor(handle, "/s:t", 0, data));
    Check.equal("no topic", EINVAL, listener.QueryCursor(handle, "/s:", 0, data));
    for (long[] seek : new long[][] {{-1, 0}, {Long.MAX_VALUE, 3}, {2, 2}}) {
      Check.equal("seek", 0, listener.Seek(handle, T, FIRST, new long[] {seek[0]}));
      Check.equal("after a seek to " + seek[0], seek[1], position(handle));
    }

    long[] one = {1};
    Check.equal("fewer names", EINVAL, listener.Seek(handle, T, new int[2], new long[2]));
    Check.equal("more names", EINVAL, listener.Pause(handle, TT, FIRST));
    Check.equal(
        "fewer offsets", EINVAL, listener.Commit(handle, TT, new int[2], one, true, events));
    Check.equal("no offsets", EINVAL, listener.Seek(handle, T, FIRST, null));
    Check.equal("no name", EINVAL, listener.AssignFeeds(handle, new String[1], FIRST));
    Check.equal("a bad name", EINVAL, listener.AssignFeeds(handle, new String[] {"t"}, FIRST));
    Check.equal("below 0", EINVAL, listener.Commit(handle, T, FIRST, new long[] {-1}, true, null));
    Check.equal("no method", EINVAL, listener.Commit(handle, T, FIRST, one, true, "text"));
    Check.equal("no method", EINVAL, listener.CommitAll(handle, true, "text"));
    Check.equal("after all these", 2L, position(handle));

    Check.equal("commit", 0, listener.Commit(handle, T, FIRST, one, false, events));
    one[0] = 99;
    Check.equal("its callback", "/s:t-0 [1] 0", events.next());
    listener.Poll(handle, MINUTE, data);
    Check.equal("commit all", 0, listener.CommitAll(handle, true, events));
    Check.equal("its callback", "/s:t-0 [3] 0", events.told.poll());
    listener.CloseListener(handle);

    handle = open("offsets");
    Check.equal("the cursor", 0, listener.QueryCursor(handle, "/s:t", 0, data));
    Check.equal("the cursor", new long[] {3}, data.long_data);
    listener.CloseListener(handle);
  }

  static void subscriptions(String group) throws Exception {
    long handle = open(group);
    Events events = new Events() {
      @Override
      public void onPartitionsRevoked(NativeData list) {
        told.add("in a callback: " + listener.Unsubscribe(handle));
        super.onPartitionsRevoked(list);
      }
    };
    Check.equal("no list", EINVAL, listener.SubscriptionList(handle, events));
    Check.equal("no name", EINVAL, listener.SubscribeTopics(handle, new String[1], events));
    Check.equal("no methods", EINVAL, listener.SubscribeTopics(handle, T, "text"));
    Check.equal("subscribe", 0, listener.SubscribeTopics(handle, T, events));
    Check.equal("assigned", "+ /s:t-0 /s:t-1", events.next());
    Check.equal("the list", 0, listener.SubscriptionList(handle, events));
    Check.equal("the list", "/s:t [4] null 1", events.next());
    Check.equal("unsubscribe", 0, listener.Unsubscribe(handle));
    Check.equal("revoked", List.of("in a callback: " + EDEADLK, "- /s:t-0 /s:t-1"),
        List.of(events.next(), events.next()));

    Events pattern = new Events();
    Check.equal("a pattern", 0, listener.SubscribeRegex(handle, "/s:u.*", pattern));
    Check.equal("its topic", "+ /s:uv-0", pattern.next());
    listener.CloseListener(handle);
  }

  static void listings() throws Exception {
    long handle = open(null);
    Events events = new Events();
    Check.equal("partitions", 2, listener.GetTopicInfo(handle, "/s:t"));
    Check.equal("a missing topic", -ENOENT, listener.GetTopicInfo(handle, "/s:w"));
    Check.equal("no name", -EINVAL, listener.GetTopicInfo(handle, null));
    Check.equal("the default stream", 0, listener.GetTopicsFromStream(handle, null, events));
    Check.equal("its topics", "/s:t/s:uv [4, 5] [2, 1] 2", events.next());
    Check.equal("no place for them", EINVAL, listener.GetTopicsFromStream(handle, "/s", "text"));
    listener.CloseListener(handle);
  }

  static final class Member implements QuibraJniListener.JoinCallback {
    final long handle = open("joiners");
    final BlockingQueue<Proto> elections = new LinkedBlockingQueue<>();
    volatile String id = "";

    void join() {
      Proto desc = new Proto().add(2, id).add(4, new Proto().add(1, "range"));
      Proto response = Proto.parse(listener.Join(handle, desc.bytes(), this));
      if (response.number(1) == 0) id = response.text(2);
    }
    public void onJoin(byte[] info) { elections.add(Proto.parse(info)); }
    public void onRejoin(byte[] info) { join(); }
    Proto next() throws InterruptedException { return elections.poll(1, TimeUnit.MINUTES); }
  }

  static long joinStatus(long handle, byte[] desc, Object callback) {
    return Proto.parse(listener.Join(handle, desc, callback)).number(1);
  }

  static void joins() throws Exception {
    Member first = new Member(), second = new Member();
    Check.equal(
        "no message", 0L + ARGUMENTS_INVALID, joinStatus(first.handle, new byte[] {-1}, first));
    Check.equal(
        "no methods", 0L + ARGUMENTS_INVALID, joinStatus(first.handle, new byte[0], "text"));
    first.join();
    long generation = first.next().number(4);
    second.join();
    for (Member member : List.of(first, second)) {
      Proto info = member.next();
      Check.equal("a later generation", true, info.number(4) > generation);
      Check.equal("its members", List.of(first.id, second.id).stream().sorted().toList(),
          info.messages(2).stream().map(m -> m.text(1)).sorted().toList());
    }
    listener.CloseListener(first.handle);
    listener.CloseListener(second.handle);
  }

  static void closing() throws Exception {
    long handle = open("closing");
    listener.AssignFeeds(handle, new String[] {"/s:uv"}, FIRST);
    CompletableFuture<Integer> poll = CompletableFuture.supplyAsync(
        () -> listener.Poll(handle, Long.MAX_VALUE, new NativeData()));
    listener.CommitAll(handle, false,
        (QuibraJniListener.CommitCallback) (list, offsets,
            error) -> listener.CloseListener(handle));
    Check.equal("a poll that waits", EINVAL, poll.get());
    for (long dead : new long[] {handle, 8, 0}) {
      Check.equal("a dead handle", EINVAL, listener.CommitAll(dead, true, null));
      Check.equal("a dead handle", -EINVAL, listener.GetTopicInfo(dead, "/s:t"));
      Check.equal("a dead handle", 0L + ARGUMENTS_INVALID, joinStatus(dead, new byte[0], null));
      listener.CloseListener(dead);
    }
  }

  static void users(Standin cluster) throws Exception {
    VorlUserInfo user = new VorlUserInfo();
    Check.equal("a user without a name", 0L, open(null, "earliest", 1 << 20, user));
    user.userName = user.fullUserName = "nobody";
    user.impersonated = true;
    long handle = open("his", "earliest", 1 << 20, user);
    NativeData data = new NativeData();
    listener.SubscribeTopics(handle, T, null);
    Check.equal("his poll", 0, listener.Poll(handle, MINUTE, data));
    Check.equal("its error", 0L, data.long_data[5]);
    Check.equal("his commit", 0, listener.CommitAll(handle, true, null));
    // The library's own threads have made these calls. Each pair is a procedure, and the field of
    // its request that has the credentials.
    List<String> updates = cluster.type("requests " + JSON_UPDATE);
    Proto last = Proto.parse(HexFormat.of().parseHex(updates.get(updates.size() - 1)));
    Check.equal("the user of an update", 65534L, last.message(4).number(1));
    for (int[] call : new int[][] {{FETCH, 3}, {SUBSCRIBE, 10}, {ACKNOWLEDGE, 5}, {HEARTBEAT, 4}}) {
      List<Proto> his = List.of();
      for (int i = 0; his.isEmpty() && i < 600; i++) {
        his = cluster.type("requests " + call[0] + " " + Standin.STREAMS)
                  .stream()
                  .map(request -> Proto.parse(HexFormat.of().parseHex(request)))
                  .filter(request -> call[0] == FETCH || request.text(2).equals("his"))
                  .toList();
        Thread.sleep(i);
      }
      long uid = his.get(his.size() - 1).message(call[1]).number(1);
      Check.equal("the user of a stream server's procedure " + call[0], 65534L, uid);
    }
    listener.CloseListener(handle);
  }

  public static void main(String[] args) throws Exception {
    try (Standin cluster = new Standin("--secure", "--servers", "1", "--stream", "/s:2")) {
      send("ann", 0, "k0", "v0");
      send("ann", 0, "", "v1");
      send("bob", 0, "k2", "");
      send("bob", 1, "", "more than ten bytes");
      QuibraJniAdmin admin = new QuibraJniAdmin();
      long adminHandle = admin.OpenAdmin(null);
      admin.CreateTopic(adminHandle, "/s:uv", 1);
      admin.CloseAdmin(adminHandle);

      polls();
      offsets();
      subscriptions("");
      subscriptions("g");
      listings();
      joins();
      closing();
      users(cluster);
      Check.bearsNothing(QuibraJniListener.class);
    }
  }
}
