import static com.vorl.fs.jni.VorlTableTools.*;
import static com.vorl.testing.Check.equal;

import com.vorl.testing.Client;
import com.vorl.testing.Standin;
import java.nio.ByteBuffer;

/** Classes of another version, which lack fields, are refused without an exception. */
public class JniTableClassesTest {
  static class OldTracker {
    long estimatedWaitMs;
    boolean haveIndexesSynced;
  }

  /** A class of the program's own, which has the fields in another order. */
  static class OwnTracker {
    long padding = 7, estimatedWaitMs, jniPtr;
    boolean haveIndexesSynced;
  }

  public static void main(String[] arguments) throws Exception {
    try (Standin cluster = new Standin("--table", "/t:f", "--json-table", "/j");
        Client client = new Client()) {
      long c = client.handle;
      long t = client.vorl.opentable(c, "/t", null, null),
           j = client.vorl.opentable(c, "/j", null, null);
      Object stranger = "no field of the kind";
      byte[][] none = {};
      equal("a get", -22, GetRPC(c, t, new Object[] {stranger}, false, false, null));
      equal("a scan", 0L, GetScanner(c, t, stranger, null));
      equal("an increment", -22, IncrementRPC(c, t, stranger, false, null));
      equal("an update", -22,
          UpdateRecordRPC(c, j, ByteBuffer.allocate(1), new ByteBuffer[1], new int[] {1}, null,
              false, stranger));
      equal("a tracker", 22, CreateJNISyncStateTracker(c, t, new OldTracker(), none, none, 0));

      OwnTracker own = new OwnTracker();
      equal("a sound one", 0, CreateJNISyncStateTracker(c, t, own, none, none, 0));
      equal("a check", 22, CheckIndexSyncState(new OldTracker(), own.jniPtr));
      equal("a sound check", 0, CheckIndexSyncState(own, own.jniPtr));
      equal("its fields", true, own.haveIndexesSynced && own.padding == 7);
      equal("requests", 0, cluster.calls(Standin.TABLES, 2, 3, 4, 9));
    }
  }
}
