import com.vorl.security.UnixUserGroupHelper;
import com.vorl.testing.Check;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;

public class JniUsersTest {
  private static final UnixUserGroupHelper HOST = new UnixUserGroupHelper();
  private static final int NOBODY = 4004004;

  public static void main(String[] args) throws Exception {
    Check.equal("root's uid", 0, HOST.getUserId("root"));
    Check.equal("uid 0", "root", HOST.getUsername(0));
    Check.equal("root's group", 0, HOST.getGroups("root")[0]);
    int mail = HOST.getGroupId("mail");
    Check.equal("and back", "mail", HOST.getGroupname(mail));

    refuses("Missing username", () -> HOST.getUserId(null));
    refuses("Unknown username", () -> HOST.getUserId("no such user"));
    refuses("Unknown username", () -> HOST.getGroups("no such user"));
    refuses("Missing group name", () -> HOST.getGroupId(null));
    refuses("Unknown groupname", () -> HOST.getGroupId("no such group"));
    refuses("Unknown uid", () -> HOST.getUsername(NOBODY));
    refuses("Unknown gid", () -> HOST.getGroupname(NOBODY));
    refuses("Unknown username", () -> HOST.setUID("no such user"));
    Check.bearsNothing(UnixUserGroupHelper.class);

    if (HOST.getLoggedinUsername().equals("root")) becomesAnotherUser();
    refuses("Cannot setuid for the process", () -> HOST.setUID("root"));
  }

  /**
   * Root's rights must be gone from all threads: from this one, and from the one that started the
   * JVM.
   */
  private static void becomesAnotherUser() throws IOException {
    int uid = HOST.getUserId("daemon");
    int gid = HOST.getGroups("daemon")[0];
    HOST.setUID("daemon");
    Check.equal("the user", "daemon", HOST.getLoggedinUsername());
    for (String thread : new String[] {"thread-self", "self"}) {
      String status = Files.readString(Path.of("/proc", thread, "status"));
      Check.equal("uids", four(uid), line("Uid", status));
      Check.equal("gids", four(gid), line("Gid", status));
      Check.equal("further groups", "" + gid, line("Groups", status));
    }
  }

  private static String four(int id) {
    return String.join("\t", "" + id, "" + id, "" + id, "" + id);
  }

  private static String line(String name, String status) {
    return status.replaceAll("(?s).*\n" + name + ":\t([^\n]*).*", "$1").strip();
  }

  private static void refuses(String message, Runnable call) {
    Check.fails(SecurityException.class, message, call);
  }
}
