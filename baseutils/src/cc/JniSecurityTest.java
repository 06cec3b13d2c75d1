import com.vorl.fs.jni.RpcNative;
import com.vorl.security.JNISecurity;
import com.vorl.security.JNISecurity.MutableErr;
import com.vorl.testing.Check;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;
import java.util.HexFormat;
import java.util.function.Function;

public class JniSecurityTest {
  private static final int RADA_KEY = 0, SERVER_KEY = 1, CLUSTER_KEY = 3;
  private static final int ENOENT = 2, EINVAL = 22, EBADMSG = 74;
  private static final long YEAR_2100 = 4102444800L;

  public static void main(String[] args) throws Exception {
    readsOptions();
    encrypts();
    keepsKeys();
    wrapsEntriesOfFiles();
    makesTickets();
    keepsTickets();
    Check.bearsNothing(JNISecurity.class);
  }

  private static void readsOptions() throws Exception {
    refuses("IsSecurityEnabled: NULL cluster name", () -> JNISecurity.IsSecurityEnabled(null));
    refuses("GetClusterOption: NULL cluster name", () -> JNISecurity.GetClusterOption("c", null));
    refuses(
        "SetClusterOption: NULL cluster name", () -> JNISecurity.SetClusterOption("c", "k", null));
    Check.equal("IsParsingDone", false, JNISecurity.IsParsingDone());
    String early = "JNISecurity_GetRadaPrincipal: called before Parsing Done";
    Check.fails(IllegalArgumentException.class, early, () -> JNISecurity.GetRadaPrincipal("home"));

    JNISecurity.SetParsingDone();
    Check.equal("IsParsingDone", true, JNISecurity.IsParsingDone());
    Check.equal("secure", 0, JNISecurity.SetClusterOption("home", "secure", "true"));
    Check.equal("an option that isn't", EINVAL, JNISecurity.SetClusterOption("home", "x", "true"));
    Check.equal("home is secure", true, JNISecurity.IsSecurityEnabled("home"));
    Check.equal("away is secure", false, JNISecurity.IsSecurityEnabled("away"));
    JNISecurity.SetClusterOption("home", "kerberosEnable", "true");
    Check.equal("home has Kerberos", true, JNISecurity.IsKerberosEnabled("home"));
    JNISecurity.SetClusterOption("home", "disableReplayDetection", "true");
    Check.equal("home trusts", true, JNISecurity.IsReplayDetectionDisabled("home"));
    JNISecurity.SetClusterOption("home", "radaPrincipal", "rada/home");
    Check.equal("its principal", "rada/home", JNISecurity.GetRadaPrincipal("home"));
    Check.equal("its port", 7443, JNISecurity.GetRadaHttpsPort("home"));
    Check.equal("as text", "7443", JNISecurity.GetClusterOption("home", "radaHttpsPort"));
    Check.equal("what isn't", null, JNISecurity.GetClusterOption("home", "x"));

    // The JVM has a UTF-8 of its own, which encodes this name in other bytes than the file does.
    String principal = "rada/\u00e9\ud83d\ude00";
    Path conf = Path.of(System.getenv("VORL_HOME"), "conf");
    Files.createDirectories(conf);
    Files.writeString(
        conf.resolve("vorl-clusters.conf"), "filed 10.0.0.1 radaPrincipal=" + principal);
    RpcNative.createBindingFor(0x0a000001, 7222, "filed", RADA_KEY);
    Check.equal("a principal of the file", principal, JNISecurity.GetRadaPrincipal("filed"));
    Check.equal("the same", principal, JNISecurity.GetClusterOption("filed", "radaPrincipal"));
  }

  private static void refuses(String message, Runnable call) {
    Check.fails(IllegalArgumentException.class, "JNISecurity_" + message + " argument", call);
  }

  private static void encrypts() {
    byte[] key = new byte[32];
    for (byte i = 0; i < key.length; ++i) key[i] = i;
    byte[] abc = bytes("abc");
    byte[] known = hex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeffd9037fb0ba3ff2a485864f02eee7f2959bf71b");
    Check.equal("decrypted", abc, succeeds(err -> JNISecurity.Decrypt(key, known, err)));
    known[20] ^= 1;
    fails("a changed byte", EINVAL, err -> JNISecurity.Decrypt(key, known, err));
    fails("too few bytes", EINVAL, err -> JNISecurity.Decrypt(key, new byte[31], err));
    fails("a short key", EINVAL, err -> JNISecurity.Encrypt(new byte[31], abc, err));

    byte[] block = new byte[100];
    JNISecurity.GenerateRandomBlock(block);
    Check.equal("a random block is zeros", false, Arrays.equals(block, new byte[100]));
    long number = JNISecurity.GenerateRandomNumber();
    Check.equal("a number comes twice", false, number == JNISecurity.GenerateRandomNumber());
    for (byte[] plain : new byte[][] {{}, {7}, block}) {
      byte[] encrypted = succeeds(err -> JNISecurity.Encrypt(key, plain, err));
      Check.equal("size", JNISecurity.GetEncryptedSize(plain.length), encrypted.length);
      Check.equal("size", JNISecurity.GetDecryptedSize(encrypted.length), plain.length);
      Check.equal("and back", plain, succeeds(err -> JNISecurity.Decrypt(key, encrypted, err)));
    }
    Check.equal("SHA-256", hex("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"),
        JNISecurity.GetHash(99, abc));
  }

  private static void keepsKeys() {
    byte[] key = new byte[32];
    JNISecurity.GenerateRandomBlock(key);
    Check.equal("SetKey", 0, JNISecurity.SetKeyInternal(CLUSTER_KEY, key));
    Check.equal("the key", key, succeeds(err -> JNISecurity.GetKeyInternal(CLUSTER_KEY, err)));
    fails("no such key", ENOENT, err -> JNISecurity.GetKeyInternal(SERVER_KEY, err));
    fails("no such type", EINVAL, err -> JNISecurity.GetKeyInternal(4, err));
  }

  private static void wrapsEntriesOfFiles() throws Exception {
    Path root = Path.of(System.getenv("VORL_HOME"));
    Files.createDirectories(root.resolve("conf"));
    Files.write(root.resolve("conf/vorlfilekey"), new byte[32]);
    byte[] key = message(new byte[32]);
    byte[] entry = succeeds(err -> JNISecurity.EncodeDataForWritingToKeyFile(key, err));
    Check.equal("unwrapped", key, succeeds(err -> JNISecurity.DecodeDataFromKeyFile(entry, err)));
    fails("half an entry", EINVAL, err -> JNISecurity.DecodeDataFromKeyFile(bytes("AAAA"), err));

    Path file = root.resolve("key");
    Files.write(file, entry);
    Check.equal("SetKeyFile", 0, JNISecurity.SetKeyFileInternal(RADA_KEY, file.toString()));
    Check.equal(
        "its key", new byte[32], succeeds(err -> JNISecurity.GetKeyInternal(RADA_KEY, err)));
    Check.equal("no file", ENOENT, JNISecurity.SetKeyFileInternal(RADA_KEY, root + "/none"));
  }

  private static void makesTickets() {
    fails("no end", EINVAL, err -> makeTicket(0, null, err));
    fails("no key", ENOENT, err -> makeTicket(YEAR_2100, null, err));
    JNISecurity.SetKeyInternal(SERVER_KEY, new byte[32]);
    byte[] forOneHost = succeeds(err -> makeTicket(YEAR_2100, new int[] {0x0a000001}, err));
    byte[] sealed = firstField(forOneHost);
    byte[] ticket = succeeds(err -> JNISecurity.DecryptTicketInternal(sealed, err));
    // Between `user` and `rights`, the ticket has its key and its times.
    String says = HexFormat.of().formatHex(ticket);
    String user = "0a0c08e807106410652203616e6e", rights = "28901c3001408180805048e90750665801";
    Check.equal(
        "it says all that was asked for", true, says.startsWith(user) && says.endsWith(rights));
    succeeds(err -> JNISecurity.DecryptTicketInternal2(sealed, err, 0x0a000001));
    fails(
        "another host", EINVAL, err -> JNISecurity.DecryptTicketInternal2(sealed, err, 0x0a000002));

    byte[] renewed = succeeds(
        err -> JNISecurity.RenewTicketAndKeyInternal(SERVER_KEY, forOneHost, YEAR_2100, err));
    Check.equal("renewed without a change", false, Arrays.equals(forOneHost, renewed));
    fails("rubbish", EBADMSG,
        err -> JNISecurity.RenewTicketAndKeyInternal(SERVER_KEY, bytes("?"), 1, err));
    byte[] sameKey = succeeds(err
        -> JNISecurity.GenerateTicketAndKeyUsingServerKeyInternal(
            SERVER_KEY, new byte[32], null, 7, new int[] {8}, YEAR_2100, 0, true, err));
    succeeds(err -> JNISecurity.DecryptTicketInternal(firstField(sameKey), err));
  }

  private static byte[] makeTicket(long end, int[] ips, MutableErr err) {
    return JNISecurity.GenerateTicketAndKeyInternal(SERVER_KEY, "ann", 1000, new int[] {100, 101},
        end, 3600, true, false, true, ips, new int[] {1001}, new int[] {102}, err);
  }

  private static void keepsTickets() throws Exception {
    byte[] ticket = succeeds(err -> makeTicket(YEAR_2100, null, err));
    Check.equal("SetTicket", 0, JNISecurity.SetTicketAndKeyInternal(CLUSTER_KEY, "home", ticket));
    Check.equal(
        "rubbish", EBADMSG, JNISecurity.SetTicketAndKeyInternal(CLUSTER_KEY, "home", bytes("?")));
    Check.equal("no type", EINVAL, JNISecurity.SetTicketAndKeyInternal(4, "home", ticket));
    JNISecurity.UseClusterTicketAsServerTicketInternal();
    for (int type : new int[] {CLUSTER_KEY, SERVER_KEY}) {
      Check.equal("the ticket", ticket,
          succeeds(err -> JNISecurity.GetTicketAndKeyForClusterInternal(type, "home", err)));
    }
    fails("no ticket", ENOENT,
        err -> JNISecurity.GetTicketAndKeyForClusterInternal(RADA_KEY, "home", err));

    byte[] entry = succeeds(err -> JNISecurity.EncodeDataForWritingToKeyFile(ticket, err));
    Path file = Path.of(System.getenv("VORL_HOME"), "tickets");
    Files.writeString(file, "filed " + new String(entry, StandardCharsets.US_ASCII));
    Check.equal("a file", 0, JNISecurity.SetTicketAndKeyFileInternal(file.toString()));
    Check.equal("its ticket", ticket,
        succeeds(err -> JNISecurity.GetTicketAndKeyForClusterInternal(SERVER_KEY, "filed", err)));
    Check.equal("no file", ENOENT, JNISecurity.SetTicketAndKeyFileInternal("/no/such/file"));
    Check.equal("the user's file", System.getenv("VORL_TICKETFILE_LOCATION"),
        JNISecurity.GetUserTicketAndKeyFileLocation());
  }

  private static byte[] succeeds(Function<MutableErr, byte[]> call) {
    MutableErr err = new MutableErr();
    byte[] result = call.apply(err);
    Check.equal("error code", 0, err.GetValue());
    return result;
  }

  private static void fails(String what, int code, Function<MutableErr, byte[]> call) {
    MutableErr err = new MutableErr();
    Check.equal(what, null, call.apply(err));
    Check.equal(what, code, err.GetValue());
  }

  /** A message whose first field is `content`, of less than 128 bytes. */
  private static byte[] message(byte[] content) {
    byte[] message = new byte[content.length + 2];
    message[0] = 1 << 3 | 2;
    message[1] = (byte) content.length;
    System.arraycopy(content, 0, message, 2, content.length);
    return message;
  }

  /** Returns the content of a message's first field, which may have up to 16383 bytes. */
  private static byte[] firstField(byte[] message) {
    boolean isLong = message[1] < 0;
    int start = isLong ? 3 : 2;
    int length = isLong ? message[1] & 127 | message[2] << 7 : message[1];
    return Arrays.copyOfRange(message, start, start + length);
  }

  private static byte[] bytes(String text) { return text.getBytes(StandardCharsets.UTF_8); }

  private static byte[] hex(String digits) { return HexFormat.of().parseHex(digits); }
}
