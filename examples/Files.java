// Opens a client, writes a file through pages, lists its directory and reads it back.
//
//   VORL_HOME=$(mktemp -d) java @build/release/java.args examples/Files.java

import com.vorl.fs.jni.*;
import com.vorl.testing.Client;
import com.vorl.testing.Standin;
import java.nio.charset.StandardCharsets;
import java.util.Arrays;

public class Files {
  static final VorlClient vorl = new VorlClient();
  static final ErrorValue error = new ErrorValue();
  static final VorlUserInfo user = null; // null: the user of this process

  public static void main(String[] arguments) {
    try (Standin cluster = new Standin()) {
      long client = vorl.OpenClient2(Client.clusterName(), Client.addresses(), null, false,
          new ClientInitParams(), System.getProperty("vorl.buildVersion"),
          System.getProperty("vorl.patchVersion"), true);
      check("opening a client", client != 0);

      byte[] text = "All work and no play.\n".repeat(1000).getBytes(StandardCharsets.UTF_8);
      write(client, "/notes/work.txt", text);
      System.out.println("Wrote " + text.length + " bytes.");
      vorl.createSymlink(
          client, "/notes/work.txt", "/notes/latest", false, 0, 0755, 0, error, user);
      list(client, "/notes");
      check("comparing", Arrays.equals(text, read(client, "/notes/latest")));
      System.out.println("Read them back through the link: identical.");
      vorl.CloseClient(client);
    }
  }

  static void check(String what, boolean done) {
    if (!done) throw new IllegalStateException(what + " failed, error " + error.error);
  }

  /**
   * Makes pages for the first `length` bytes of a file. A server on this host reads and fills them
   * in place.
   */
  static Page[] allocate(int length) {
    Page[] pages = new Page[(length + Page.SIZE - 1) / Page.SIZE];
    for (int i = 0; i < pages.length; i++) {
      pages[i] = new Page();
      pages[i].allocateByteBuf(Page.SIZE, true, false);
      pages[i].pageId = i;
      pages[i].validLen = Math.min(Page.SIZE, length - i * Page.SIZE);
    }
    return pages;
  }

  static void write(long client, String path, byte[] bytes) {
    long file =
        vorl.create(client, path, 0, 0644, true, false, true, (short) 3, 0, true, error, user);
    check("create", file != 0);
    Page[] pages = allocate(bytes.length);
    for (Page page : pages) page.bbuf.put(0, bytes, (int) page.pageId * Page.SIZE, page.validLen);
    check("write", VorlClient.writeRPC(client, file, pages, 0, false, user) == 0);
    for (Page page : pages) page.releaseMemory(page.bbuf, true, false);
    // Only a successful close says that the servers have the bytes.
    check("close", VorlClient.closeFile(client, file) == 0);
  }

  static void list(long client, String dir) {
    JNIFileStatus[] entries = vorl.readdirplus(client, dir, false, false, false, null, error, user);
    check("listing", entries != null);
    for (JNIFileStatus entry : entries) {
      System.out.printf("  %04o %-8s %6d  %s%s%n", entry.mode, entry.owner, entry.length,
          entry.path, entry.symlink == null ? "" : " -> " + entry.symlink);
    }
  }

  static byte[] read(long client, String path) {
    InodeAttributes file = vorl.open(client, path, 0, error, user);
    check("open", file != null);
    Page[] pages = allocate((int) file.filesize);
    int got = VorlClient.readRPC(
        client, file.filePtr, pages, 0, null, null, null, null, error, null, user);
    // If a read meets the end of the file, readRPC returns ~count in place of the count.
    check("read", got == ~file.filesize);
    byte[] bytes = new byte[~got];
    for (Page page : pages) {
      page.bbuf.get(0, bytes, (int) page.pageId * Page.SIZE, page.validLen);
      page.releaseMemory(page.bbuf, true, false);
    }
    VorlClient.closeFile(client, file.filePtr);
    return bytes;
  }
}
