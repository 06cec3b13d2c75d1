import com.vorl.fs.jni.ClientInitParams;
import com.vorl.fs.jni.ErrorValue;
import com.vorl.fs.jni.QuibraJniAdmin;
import com.vorl.fs.jni.VorlUserInfo;
import com.vorl.testing.Check;
import com.vorl.testing.Client;
import com.vorl.testing.Standin;
import java.nio.ByteBuffer;
import java.util.ArrayList;
import java.util.List;
import java.util.function.Function;

public final class JniAdminTest {
  static final int ENOENT = 2, EEXIST = 17, EINVAL = 22, ESTALE = 116, STAT = 2;
  static final int USERS_ARE_KEPT = 1; // seconds
  static final QuibraJniAdmin admin = new QuibraJniAdmin();

  static int varint(ByteBuffer in) {
    int low = in.get();
    return low >= 0 ? low : low & 127 | varint(in) << 7;
  }

  /** The values of a message's field: numbers and byte arrays. */
  static List<Object> field(byte[] message, int number) {
    List<Object> values = new ArrayList<>();
    for (ByteBuffer in = ByteBuffer.wrap(message); in.hasRemaining();) {
      int tag = varint(in);
      Object value = varint(in);
      if (tag % 8 == 2) in.get((byte[]) (value = new byte[(int) value]));
      if (tag / 8 == number) values.add(value);
    }
    return values;
  }

  static byte[] answer(Function<ErrorValue, byte[]> call) {
    ErrorValue error = new ErrorValue();
    error.error = -7;
    byte[] bytes = call.apply(error);
    Check.equal("the error of a success", -7, error.error);
    return bytes;
  }

  static void refused(String what, int code, Function<ErrorValue, byte[]> call) {
    ErrorValue error = new ErrorValue();
    Check.equal(what, null, call.apply(error));
    Check.equal(what, code, error.error);
  }

  static void topics(long handle) {
    Check.equal("create", 0, admin.CreateTopic(handle, "/s:t", 2));
    Check.equal("create again", EEXIST, admin.CreateTopicWithDefaultFeeds(handle, "/s:t"));
    Check.equal("grow", 0, admin.EditTopic(handle, "/s:t", 4));
    byte[] grown = answer(e -> admin.GetTopicMetaEntry(handle, "/s:t", e));
    Check.equal("its partitions", List.of(0, 1, 2, 3), field(grown, 4));
    Check.equal("delete", 0, admin.DeleteTopic(handle, "/s:t"));
    Check.equal("anew", 0, admin.CreateTopicWithDefaultFeeds(handle, "/s:t"));
    byte[] anew = answer(e -> admin.GetTopicMetaEntry(handle, "/s:t", e));
    Check.equal("its uniq", List.of(2), field(anew, 1));
    Check.equal("the stream's default", List.of(0, 1, 2), field(anew, 4));
    refused("a missing topic", ENOENT, e -> admin.GetTopicMetaEntry(handle, "/s:u", e));
    refused("no name", EINVAL, e -> admin.GetTopicMetaEntry(handle, null, e));
    Check.equal("no name", EINVAL, admin.DeleteTopic(handle, null));
    Check.equal("no place for the error", null, admin.GetTopicMetaEntry(handle, "/s:u", "text"));
  }

  static void statistics(Standin cluster, long handle) {
    byte[] stat = answer(e -> admin.StatTopicFeed(handle, "/s:t", 2, true, e));
    Check.equal("the partition", List.of(2), field(stat, 11));
    byte[] fid = (byte[]) field(stat, 12).get(0);
    int cid = (int) field(fid, 1).get(0), cinum = (int) field(fid, 2).get(0);
    int uniq = (int) field(fid, 3).get(0);
    answer(e -> admin.StatFeedsOnTablet(handle, "/s", cid, cinum, uniq, e, null));
    refused("another tablet", ESTALE,
        e -> admin.StatFeedsOnTablet(handle, "/s", cid, cinum, uniq + 1, e, null));

    VorlUserInfo unreadable = new VorlUserInfo() {
      @Override
      public boolean IsImpersonatedUser() {
        throw new IllegalStateException();
      }
    };
    int calls = cluster.calls(Standin.STREAMS, STAT);
    refused("a user who can't be bound", EINVAL,
        e -> admin.StatFeedsOnTablet(handle, "/s", cid, cinum, uniq, e, unreadable));
    Check.equal("calls for him", calls, cluster.calls(Standin.STREAMS, STAT));
  }

  static void deadHandles(long closed) {
    Check.equal("no handle", 0, admin.CreateTopic(0, "/s:u", 1));
    refused("no handle", EINVAL, e -> admin.GetTopicMetaEntry(0, "/s:t", e));
    for (long handle : new long[] {closed, 8}) {
      Check.equal("a dead handle", EINVAL, admin.CreateTopic(handle, "/s:u", 1));
      refused("a dead handle", EINVAL, e -> admin.StatTopicFeed(handle, "/s:t", 0, false, e));
      admin.CloseAdmin(handle);
    }
  }

  static void users() throws InterruptedException {
    VorlUserInfo user = new VorlUserInfo();
    Check.equal("a user without a name", 0L, admin.OpenAdmin(user));
    user.userName = user.fullUserName = "nobody";
    user.impersonated = true;
    long handle = admin.OpenAdmin(user);
    Check.equal("his uid", 65534, user.uid);
    int[] groups = user.gids;
    user.gids = new int[] {77};
    Thread.sleep(USERS_ARE_KEPT * 1000);
    Check.equal("his topic", 0, admin.CreateTopic(handle, "/s:his", 1));
    Check.equal("he has been looked up again", groups[0], user.gids[0]);
    admin.CloseAdmin(handle);
  }

  public static void main(String[] args) throws Exception {
    ClientInitParams options = new ClientInitParams();
    options.uidCacheTimeoutSeconds = USERS_ARE_KEPT;
    try (Standin cluster = new Standin("--secure", "--servers", "1", "--stream", "/s:3");
        Client first = new Client(options)) {
      long handle = admin.OpenAdmin(null);
      topics(handle);
      statistics(cluster, handle);
      admin.CloseAdmin(handle);
      deadHandles(handle);
      users();
      Check.bearsNothing(QuibraJniAdmin.class);
    }
  }
}
