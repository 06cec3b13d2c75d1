import com.vorl.fs.jni.RpcNative;
import com.vorl.fs.jni.RpcRequestContext;
import com.vorl.security.JNISecurity;
import com.vorl.security.VorlSecurityException;
import com.vorl.testing.Check;
import java.util.Arrays;
import java.util.stream.IntStream;
import java.util.stream.LongStream;

/** This process is client and server at once, in memory and through a socket. */
public class JniRpcTest {
  private static final int PROGRAM = 9001, LATER_PROGRAM = 9002, NO_PROGRAM = 9003;
  private static final int ECHO = 1, NOTHING = 2, REFUSE = 3, DESCRIBE = 4;
  private static final int LOCALHOST = 0x7f000001, SERVER_KEY = 1;
  private static final int TELL_PEERS_APART = 8;

  public static void main(String[] args) throws Exception {
    Check.fails(IllegalArgumentException.class, "No program can have the number 1",
        () -> RpcNative.initAndExport(0, null, new int[] {PROGRAM, 1}));
    Check.equal("a port beyond 16 bits", -22, RpcNative.init(70_000, null));
    int port = RpcNative.initAndExport(0, null, new int[] {PROGRAM});
    Check.equal("it listens", true, port > 0);
    int[] tooLate = {NO_PROGRAM};
    Check.equal("a second start", 77, RpcNative.initAndExport(77, null, tooLate));
    RpcNative.registerProgramId(LATER_PROGRAM);
    for (int i = 0; i < 2; ++i) {
      Thread server = new Thread(JniRpcTest::serve);
      server.setDaemon(true);
      server.start();
    }

    int[] here = {LOCALHOST};
    long inMemory = RpcNative.createBindingForIps(here, port, null, SERVER_KEY);
    long socket = RpcNative.createBindingForIpsWithSrcPort(here, port, 1, null, SERVER_KEY);
    for (long binding : new long[] {inMemory, socket}) {
      calls(binding);
      byte[] description = RpcNative.sendRequest(binding, PROGRAM, DESCRIBE, new byte[1]);
      String context = "9001.4, for others true, local " + (binding == inMemory);
      Check.equal("the context", context + ", peer 127.0.0.1", new String(description));
    }
    int beyond = 1 << 16;
    byte[] text = {1};
    Check.equal(
        "no such program", null, RpcNative.sendRequest(socket, beyond | PROGRAM, ECHO, text));
    Check.equal("procedure", null, RpcNative.sendRequest(socket, PROGRAM, beyond | ECHO, text));
    for (int wrong : new int[] {beyond | port, -1}) {
      Check.equal("port", 0L, RpcNative.createBindingFor(LOCALHOST, wrong, null, SERVER_KEY));
      long binding = RpcNative.createBindingForIpsWithSrcPort(here, port, wrong, null, SERVER_KEY);
      Check.equal("source port", 0L, binding);
    }
    bindsToPeers();
    needsTickets(port);
    Check.bearsNothing(RpcNative.class);
  }

  private static void calls(long binding) {
    IntStream.range(0, 2000).parallel().forEach(length -> {
      byte[] message = new byte[length + 1];
      Arrays.fill(message, (byte) length);
      int program = length % 2 == 0 ? PROGRAM : LATER_PROGRAM;
      Check.equal("echo", message, RpcNative.sendRequest(binding, program, ECHO, message));
    });
    byte[] large = new byte[1 << 20];
    Check.equal("a large echo", large, RpcNative.sendRequest(binding, PROGRAM, ECHO, large));
    byte[] empty = {};
    Check.equal("an empty reply", null, RpcNative.sendRequest(binding, PROGRAM, NOTHING, empty));
    Check.equal("refused", null, RpcNative.sendRequest(binding, PROGRAM, REFUSE, large));
    Check.equal("no program", null, RpcNative.sendRequest(binding, NO_PROGRAM, ECHO, large));
    RpcNative.closeBinding(binding);
    Check.equal("once more", large, RpcNative.sendRequest(binding, PROGRAM, ECHO, large));
  }

  private static void serve() {
    for (;;) {
      Check.equal("a description without fields", null, RpcNative.waitForRequest("nothing"));
      RpcRequestContext call = new RpcRequestContext();
      byte[] request = RpcNative.waitForRequest(call);
      switch (call.procedureId) {
        case ECHO -> RpcNative.sendReply(call.binding, call.context, request);
        case NOTHING -> RpcNative.sendReply(call.binding, call.context, new byte[0]);
        case DESCRIBE -> RpcNative.sendReply(call.binding, call.context, describe(call).getBytes());
        default -> RpcNative.rejectCall(call.binding, call.context);
      }
    }
  }

  private static String describe(RpcRequestContext call) {
    long ip = call.peerIpPort >>> 32;
    String credentials = "";
    if (call.credsArray != null) credentials = ", with credentials";
    return call.programId + "." + call.procedureId + credentials + ", for others "
        + call.allowsImpersonation + ", local " + call.isLocal + ", peer " + (ip >> 24) + "."
        + (ip >> 16 & 255) + "." + (ip >> 8 & 255) + "." + (ip & 255);
  }

  private static void bindsToPeers() {
    long binding = RpcNative.createBindingFor(0x0a000005, 5660, null, SERVER_KEY);
    Check.equal("its peer", 0x0a000005_0000_161cL, RpcNative.getIpPortFromBinding(binding));
    int[] ips = {0x0a000005};
    long same = RpcNative.createBindingForIps(ips, 5660, null, SERVER_KEY);
    Check.equal("the same peer's", binding, same);

    long apart = RpcNative.createBindingFor2(ips[0], 5660, null, SERVER_KEY, TELL_PEERS_APART);
    same = RpcNative.createBindingForIps2(ips, 5660, null, SERVER_KEY, TELL_PEERS_APART);
    Check.equal("the same flags", apart, same);
    long port7 = RpcNative.createBindingForIpsWithSrcPort(ips, 5660, 7, null, SERVER_KEY);
    long both =
        RpcNative.createBindingForIpsWithSrcPort2(ips, 5660, 7, null, SERVER_KEY, TELL_PEERS_APART);
    long count = LongStream.of(binding, apart, port7, both).distinct().count();
    Check.equal("bindings by flags and source ports", 4L, count);
    Check.equal("nobody's", 0L, RpcNative.createBindingForIps(new int[0], 5660, null, SERVER_KEY));
  }

  private static void needsTickets(int port) {
    JNISecurity.SetClusterOption("sealed", "secure", "true");
    long binding = RpcNative.createBindingFor(LOCALHOST + 1, port, "sealed", SERVER_KEY);
    Check.fails(VorlSecurityException.class,
        "You do not have a ticket to communicate with 127.0.0.2:" + port
            + ". Retry after obtaining a new ticket using vorllogin",
        () -> RpcNative.sendRequest(binding, PROGRAM, ECHO, new byte[1]));
  }
}
