import static com.vorl.testing.Check.equal;

import com.vorl.fs.jni.*;
import com.vorl.security.UnixUserGroupHelper;
import com.vorl.testing.*;
import java.util.List;
import java.util.concurrent.Executors;
import java.util.function.ToIntFunction;

public class JniTwoUsersTest {
  static final VorlClient vorl = new VorlClient();
  static final UnixUserGroupHelper host = new UnixUserGroupHelper();
  static final String me = host.getLoggedinUsername();
  static long client;

  public static void main(String[] arguments) throws Exception {
    try (Standin cluster = new Standin("--secure"); Client open = new Client()) {
      client = open.handle;
      new Tree(client).mkdirs("/all");
      List<VorlUserInfo> users = List.of(open.impersonate("daemon"), open.impersonate("bin"));
      equal("a uid", host.getUserId("bin"), users.get(1).uid);
      equal("its groups", host.getGroups("bin"), users.get(1).gids);

      var threads = Executors.newFixedThreadPool(2);
      try {
        var first = threads.submit(() -> takeTurns("/all/a", users));
        var second = threads.submit(() -> takeTurns("/all/b", users));
        first.get();
        second.get();
      } finally {
        threads.shutdown();
      }
      rights(users.get(0), users.get(1));
      bytesAreGuarded(users.get(0), users.get(1));
      usersWhoThrow();
    }
  }

  static long create(String path, int mode, ErrorValue error, VorlUserInfo user) {
    return vorl.create(client, path, 0, mode, true, false, false, (short) 1, 0, false, error, user);
  }

  static void takeTurns(String prefix, List<VorlUserInfo> users) {
    Tree tree = new Tree(client);
    for (int i = 0; i < 30; i++) {
      VorlUserInfo user = i % 3 == 2 ? null : users.get(i % 3);
      long file = create(prefix + i, 0600, null, user);

      VorlUserInfo own = new VorlUserInfo();
      own.userName = "whoever";
      equal("GetUserInfo", 0, vorl.GetUserInfo(client, own));
      equal("the uid of who isn't impersonated", host.getUserId(me), own.uid);

      Page[] pages = Tree.pages(0, 10, false);
      equal("write", 0, VorlClient.writeRPC(client, file, pages, 0, false, user));
      Tree.release(pages);
      // getattr binds another user before the client sends the written bytes.
      equal("the owner", user == null ? me : user.userName,
          vorl.getattr(client, prefix + i, false, null, null, users.get((i + 1) % 2)).owner);
      tree.close(file);
    }
  }

  static void rights(VorlUserInfo owner, VorlUserInfo other) {
    equal("mkdirs", 0,
        vorl.mkdirs(client, "/all/private", 0, 0700, false, 0, null, false, false, owner));
    vorl.createSymlink(client, "/to", "/all/private/link", false, 0, 0, 0, null, owner);
    equal("the owner's rights", 5, vorl.getuserpermission(client, "/all/private", 5, null, owner));
    equal(
        "for whom the thread served last", "/to", vorl.readlink(client, "/all/private/link", null));
    equal("the other's rights", 0, vorl.getuserpermission(client, "/all/private", 5, null, other));

    VorlUserInfo own = new VorlUserInfo();
    own.userName = me;
    equal("GetUserInfo", 0, vorl.GetUserInfo(client, own));
    ErrorValue error = new ErrorValue();
    equal("still for the other", null, vorl.readlink(client, "/all/private/link", error));
    equal("its error", 13, error.error);

    own.userName = null;
    equal("GetUserInfo without a name", -1, vorl.GetUserInfo(client, own));
    equal("without a client", -1, vorl.GetUserInfo(0, owner));
    own.impersonated = true;
    own.userName = own.fullUserName = "no such user";
    equal("of a stranger", 22, vorl.GetUserInfo(client, own));
    own.fullUserName = "bin";
    equal("by the full name", 0, vorl.GetUserInfo(client, own));
    equal("its uid", other.uid, own.uid);
  }

  /**
   * An open file's handle gives no rights: each call has the rights of its own user and his groups.
   */
  static void bytesAreGuarded(VorlUserInfo owner, VorlUserInfo other) {
    long file = create("/all/guarded", 0640, null, owner);
    Page[] pages = Tree.pages(0, 10, false);
    ToIntFunction<VorlUserInfo> read = user
        -> VorlClient.readRPC(client, file, pages, 0, null, null, null, null, null, null, user);
    equal("the owner writes", 0, VorlClient.writeRPC(client, file, pages, 0, true, owner));
    equal("and reads", ~10, read.applyAsInt(owner));
    equal("another reads", Integer.MAX_VALUE, read.applyAsInt(other));

    VorlUserInfo member = new VorlUserInfo();
    member.impersonated = true;
    member.uid = other.uid;
    member.gids = new int[] {other.gids[0], owner.gids[0]};
    equal("as one of the file's group", ~10, read.applyAsInt(member));
    equal("he writes", 13, VorlClient.writeRPC(client, file, pages, 0, true, member));
    equal("the close", 13, VorlClient.closeFile(client, file));
    Tree.release(pages);

    new Tree(client).close(create("/all/kept", 0400, null, member));
    String group = host.getGroupname(owner.gids[0]);
    equal("he gives a file to his second group", 0,
        vorl.setattr(client, "/all/kept", Tree.USER | Tree.GROUP, other.userName, group, 0, 0, -1,
            (short) 0, false, null, 0, false, false, null, member));
    JNIFileStatus kept = new Tree(client).stat("/all/kept");
    equal("its owners", other.userName + ":" + group, kept.owner + ":" + kept.group);
    ErrorValue error = new ErrorValue();
    equal("he overwrites what he has made read-only", 0L,
        vorl.create(
            client, "/all/kept", 0, 0, true, false, true, (short) 1, 0, false, error, member));
    equal("its error", 13, error.error);
  }

  /** An impersonated user, one of whose methods throws. */
  static class Thrower extends VorlUserInfo {
    final int which;

    Thrower(int which) {
      this.which = which;
      userName = "bin";
    }

    <T> T answer(int method, T value) {
      if (method == which) throw new IllegalStateException("who knows");
      return value;
    }

    public boolean IsImpersonatedUser() { return answer(0, true); }
    public int GetUserID() { return answer(1, 2); }
    public int[] GetGroupIDList() { return answer(2, new int[] {2}); }
    public byte[] GetEncryptedImpersonationMsg() { return answer(3, null); }
    public void SetGroupIDList(int[] gids) { answer(4, null); }
    public void SetUserID(int uid) { answer(5, null); }
  }

  static void usersWhoThrow() {
    for (int method = 0; method < 6; method++) {
      equal("GetUserInfo, method " + method, -1, vorl.GetUserInfo(client, new Thrower(method)));
      if (method > 3) continue;
      ErrorValue error = new ErrorValue();
      equal(
          "create, method " + method, 0L, create("/all/thrown", 0600, error, new Thrower(method)));
      equal("its error", 1, error.error);
    }
    equal("the file", null, new Tree(client).stat("/all/thrown"));
  }
}
