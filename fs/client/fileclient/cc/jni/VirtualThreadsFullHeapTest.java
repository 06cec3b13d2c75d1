import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.*;
import com.vorl.security.UnixUserGroupHelper;
import com.vorl.testing.*;
import java.nio.ByteBuffer;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.HexFormat;
import java.util.List;
import java.util.Set;
import java.util.concurrent.FutureTask;
import java.util.stream.Collectors;
import java.util.stream.IntStream;
import java.util.stream.Stream;

/**
 * Natives without a user, on virtual threads: each acts for the user of its own thread's last call,
 * whichever threads were served between the two. All virtual threads here share one thread of the
 * system.
 *
 * <p>An older Java looks for a newer one, and has that run the test.
 */
public class VirtualThreadsFullHeapTest {
  static final int FIRST_VERSION = 21, SKIPPED = 77;

  static final VorlClient vorl = new VorlClient();
  static Standin cluster;
  static long client;
  static final ErrorValue error = new ErrorValue();

  public static void main(String[] arguments) throws Exception {
    if (Runtime.version().feature() < FIRST_VERSION) System.exit(runWithNewerJava());
    System.setProperty("jdk.virtualThreadScheduler.parallelism", "1");
    System.setProperty("jdk.virtualThreadScheduler.maxPoolSize", "1");
    try (Standin standin =
             new Standin("--secure", "--servers", "1", "--json-table", "/t", "--stream", "/s:1");
        Client open = new Client()) {
      cluster = standin;
      client = open.handle;
      new Tree(client).link("/link", "/to");
      new Tree(client).file("/file", "text");
      cluster.type("put /letters a A");
      VorlUserInfo user = open.impersonate("daemon"), other = open.impersonate("bin");
      for (Native method : natives(new Table(open, "/t"))) {
        onVirtualThread(() -> actsForItsCaller(method, user, other));
      }
    }
  }

  static int runWithNewerJava() throws Exception {
    List<Path> homes = new ArrayList<>();
    if (System.getenv("JAVA_HOME") != null) homes.add(Path.of(System.getenv("JAVA_HOME")));
    try (var others = Files.list(Path.of(System.getProperty("java.home")).getParent())) {
      others.forEach(homes::add);
    }
    for (Path home : homes) {
      Path release = home.resolve("release"), java = home.resolve("bin/java");
      if (!Files.exists(release) || !Files.exists(home.resolve("bin/javac"))) continue;
      String version = Files.readString(release).replaceAll("(?s).*JAVA_VERSION=\"(\\d+).*", "$1");
      if (!version.matches("\\d+") || Integer.parseInt(version) < FIRST_VERSION) continue;
      System.out.println("With " + java);
      List<String> command =
          new ArrayList<>(List.of(java.toString(), "--enable-native-access=ALL-UNNAMED"));
      command.addAll(List.of(ProcessHandle.current().info().arguments().get()));
      return new ProcessBuilder(command).inheritIO().start().waitFor();
    }
    System.out.println("Skipped: there is no Java " + FIRST_VERSION + " here, nor a later one");
    return SKIPPED;
  }

  /** Returns once the work is done. Java 17 compiles this, too. */
  static void onVirtualThread(Runnable work) {
    try {
      FutureTask<?> task = new FutureTask<>(work, null);
      Thread.class.getMethod("startVirtualThread", Runnable.class).invoke(null, task);
      task.get();
    } catch (Exception failure) {
      throw new IllegalStateException(failure);
    }
  }

  /** A native without a user, a request that it makes, and the field that tells for whom. */
  record Native(String name, int program, int procedure, int credentials, Runnable call) {
    List<String> requests() {
      return cluster.type("requests " + procedure + " " + program);
    }

    /** Each user's number, and those of his groups. */
    Set<List<Long>> users() {
      int before = requests().size();
      call.run();
      return requests()
          .stream()
          .skip(before)
          .map(request -> Proto.parse(HexFormat.of().parseHex(request)))
          .map(request -> request.message(credentials))
          .map(user -> Stream.concat(user.numbers(1).stream(), user.numbers(2).stream()).toList())
          .collect(Collectors.toSet());
    }
  }

  static List<Native> natives(Table table) {
    byte[] none = {};
    Proto tablet =
        Proto.parse(vorl.gettablets(client, "/t", none, none, false, false, null, null)).message(2);
    String fid = String.join(
        ".", IntStream.of(1, 2, 3).mapToObj(i -> "" + tablet.message(1).number(i)).toList());
    return List.of(new Native("readlink", Standin.FILES, Tree.READLINK, 3,
                       () -> vorl.readlink(client, "/link", null)),
        new Native("getBlockInfo", Standin.FILES, Tree.WALK, 3,
            () -> vorl.getBlockInfo(client, "/file", 0, 1, true, false, null)),
        new Native("scanKV", Standin.FILES, Tree.SCAN, 5,
            () -> vorl.scanKV(client, "/letters", null, null, 0, false, null)),
        new Native("tabletstat", Standin.TABLES, 7, 2, () -> vorl.tabletstat(client, fid, null)),
        new Native("UpdateRecordRPC", Standin.TABLES, Table.JSON_UPDATE, 4,
            ()
                -> VorlTableTools.UpdateRecordRPC(client, table.handle,
                    ByteBuffer.wrap(new byte[] {1}), new ByteBuffer[1], new int[] {1}, null, true,
                    new VorlUpdateAndGet())));
  }

  static int call(VorlUserInfo user) {
    error.error = 0;
    vorl.getuserpermission(client, "/", 5, error, user);
    return error.error;
  }

  static void actsForItsCaller(Native method, VorlUserInfo user, VorlUserInfo other) {
    UnixUserGroupHelper host = new UnixUserGroupHelper();
    List<Long> process = method.users().iterator().next();
    equal(method.name + ", a thread's first call",
        (long) host.getUserId(host.getLoggedinUsername()), process.get(0));
    int group = 4711; // this host doesn't know that the user belongs to it
    QuibraJniAdmin admin = new QuibraJniAdmin();
    long othersAdmin = admin.OpenAdmin(other);
    for (boolean isProcess : new boolean[] {false, true, false}) {
      VorlUserInfo pooled = new VorlUserInfo();
      pooled.impersonated = !isProcess;
      pooled.uid = user.uid;
      pooled.gids = new int[] {group};
      equal("a call with a user", 0, call(pooled));
      pooled.impersonated = true;
      pooled.uid = other.uid;
      pooled.gids = other.gids;
      admin.CreateTopic(othersAdmin, "/s:t", 1);
      onVirtualThread(() -> call(other));
      equal(method.name, Set.of(isProcess ? process : List.of((long) user.uid, (long) group)),
          method.users());
    }
    admin.CloseAdmin(othersAdmin);

    VorlUserInfo tooLarge = new VorlUserInfo();
    tooLarge.impersonated = true;
    tooLarge.msg = new byte[(int) (Runtime.getRuntime().maxMemory() / 5 * 2)]; // no room for a copy
    equal("a call whose user can't be kept", 1, call(tooLarge));
    equal(method.name + " after it", Set.of(), method.users());
  }
}
