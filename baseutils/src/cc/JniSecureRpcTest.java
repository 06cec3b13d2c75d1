import com.vorl.fs.jni.RpcNative;
import com.vorl.fs.jni.RpcRequestContext;
import com.vorl.security.JNISecurity;
import com.vorl.security.JNISecurity.MutableErr;
import com.vorl.security.VorlSecurityException;
import com.vorl.testing.Check;
import java.nio.charset.StandardCharsets;

/** A server of a secure cluster, which calls itself through a socket. */
public class JniSecureRpcTest {
  private static final int PROGRAM = 9001;
  private static final int LOCALHOST = 0x7f000001, SERVER_KEY = 1, CLUSTER_KEY = 3, USER = 1234;
  private static final int ENOENT = 2;
  private static final long YEAR_2100 = 4102444800L;

  public static void main(String[] args) throws Exception {
    JNISecurity.SetClusterOption("home", "secure", "true");
    for (int type : new int[] {SERVER_KEY, CLUSTER_KEY}) {
      JNISecurity.SetKeyInternal(type, new byte[32]);
      byte[] ticket = JNISecurity.GenerateTicketAndKeyInternal(type, "ann", USER, new int[] {5},
          YEAR_2100, 0, true, false, false, null, null, null, new MutableErr());
      JNISecurity.SetTicketAndKeyInternal(type, "home", ticket);
    }

    int port = RpcNative.initAndExport(0, "home", new int[] {PROGRAM});
    Thread server = new Thread(JniSecureRpcTest::serve);
    server.setDaemon(true);
    server.start();
    long binding = RpcNative.createBindingForIpsWithSrcPort(
        new int[] {LOCALHOST}, port, 1, "home", SERVER_KEY);
    Check.equal("the first call", "ann true, for others false", call(binding));
    Check.equal("the next call", "ann true, for others true", call(binding));
    long fromAfar = RpcNative.createBindingForIpsWithSrcPort(
        new int[] {LOCALHOST}, port, 2, "home", CLUSTER_KEY);
    Check.equal("another cluster", "ann true, for others true, from afar", call(fromAfar));

    blacklists(binding, port);
    asksForKeys(binding);
  }

  private static String call(long binding) {
    return new String(RpcNative.sendRequest(binding, PROGRAM, 1, new byte[1]));
  }

  /**
   * Answers each call with the caller's name, as its credentials and its ticket tell it. Lets the
   * caller act for others from then on.
   */
  private static void serve() {
    for (;;) {
      RpcRequestContext call = new RpcRequestContext();
      RpcNative.waitForRequest(call);
      String ticket = text(RpcNative.getTicketFromContext(call.binding));
      String caller = text(call.credsArray).contains("ann") ? "ann " : "nobody ";
      String reply = caller + ticket.contains("ann") + ", for others " + call.allowsImpersonation
          + (call.isCrossClusterCall ? ", from afar" : "");
      RpcNative.setAllowImpersonation(call.binding);
      RpcNative.sendReply(call.binding, call.context, reply.getBytes());
    }
  }

  private static String text(byte[] message) {
    return new String(message, StandardCharsets.ISO_8859_1);
  }

  private static void blacklists(long binding, int port) {
    int[] users = {USER};
    long[] now = {System.currentTimeMillis() + 1000};
    refuses("BlacklistAndCloseConnections: No user ids to be blacklisted.",
        () -> JNISecurity.BlacklistAndCloseConnections(null, now, false));
    refuses("BlacklistAndCloseConnections: No blacklisting times specified.",
        () -> JNISecurity.BlacklistAndCloseConnections(users, new long[0], false));
    refuses("BlacklistAndCloseConnections: "
            + "Number of user ids does not equal number of blacklist times passed",
        () -> JNISecurity.BlacklistAndCloseConnections(new int[3], new long[2], false));

    JNISecurity.BlacklistAndCloseConnections(users, now, false);
    // The next call needs a new connection, on which the server looks at its ticket. On the old one
    // it might fail before that.
    RpcNative.closeBinding(binding);
    Check.fails(VorlSecurityException.class,
        "Unable to communicate with 127.0.0.1:" + port
            + ". Retry after obtaining a new ticket using vorllogin",
        () -> call(binding));
    JNISecurity.RemoveFromBlacklist(users);
    Check.equal("pardoned", "ann true, for others false", call(binding));
  }

  private static void asksForKeys(long binding) {
    long[] radas = {binding};
    refuses("PopulateServerKeyAndTicket: NULL cluster name argument",
        () -> JNISecurity.PopulateServerKeyAndTicket(radas, null));
    refuses("PopulateServerKeyAndTicket: No Bindings passed in argument",
        () -> JNISecurity.PopulateServerKeyAndTicket(new long[0], "home"));
    Check.equal("has it", 0, JNISecurity.PopulateServerKeyAndTicket(radas, "home"));
    JNISecurity.SetClusterOption("away", "secure", "true");
    Check.equal("may not ask", ENOENT, JNISecurity.PopulateServerKeyAndTicket(radas, "away"));
  }

  private static void refuses(String message, Runnable call) {
    Check.fails(IllegalArgumentException.class, "JNISecurity_" + message, call);
  }
}
